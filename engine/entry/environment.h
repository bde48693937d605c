// A running engine: its settings, its providers, and its own connection to the built-in store,
// which keeps the schema database for every provider that has none. Environments share nothing, so
// they start and end in any order.
#pragma once

#include <optional>

#include "engine/base/context.h"
#include "engine/base/trace.h"
#include "engine/provider/loader.h"

namespace engine {

class Environment {
 public:
  // Fails, leaving nothing behind, when the built-in store doesn't start.
  Environment(Settings settings, const TraceOptions& trace);
  Environment(const Environment&) = delete;
  ~Environment();

  const Settings& settings() const { return settings_; }
  const ProviderTable& providers() const { return *providers_; }
  const ProviderConnection& schemaServer() const { return schemaServer_; }

 private:
  void applyLocale();
  void traceSettings();
  void initialiseEngine();

  Settings settings_;
  DamTls context_{settings_};
  std::optional<ProviderTable> providers_;
  ProviderConnection schemaServer_;
};

}  // namespace engine
