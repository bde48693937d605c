// The providers of one environment: the built-in store and at most one loaded module.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/memory_tree.h"
#include "engine/base/provider.h"
#include "platform/library.h"

namespace engine {

class ProviderTable {
 public:
  // Loads the module, if a path is given, and starts every provider. One that can't be loaded or
  // started is traced and left out, so that it fails only those who ask for it.
  ProviderTable(XmTree& tree, const DamIpInterface& builtIn, const std::string& modulePath);
  ProviderTable(const ProviderTable&) = delete;
  ~ProviderTable();

  // Null when no provider of this name runs.
  const DamIpInterface* getProviderFunction(std::string_view name) const;
  // Why the module doesn't run; empty if it does, or if there is none.
  const std::string& moduleFailure() const { return moduleFailure_; }

 private:
  bool ipRegisterInterface(const std::string& path, DamIpInterface& provider);
  void start(XmTree& tree, DamIpInterface provider);

  platform::Library library_;
  std::string moduleFailure_;
  std::vector<DamIpInterface> running_;
};

}  // namespace engine
