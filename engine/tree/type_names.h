// The names of types that come without one. A provider may have its own, which hold while one of
// its statements is validated.
#pragma once

#include <cstdint>

#include "engine/types/xo_types.h"

namespace engine {

// Until the end of the scope, this thread asks `naming` first. It may be null, or answer null.
class TypeNameScope {
 public:
  using Naming = const char*(int16_t code);
  explicit TypeNameScope(Naming* naming);
  TypeNameScope(const TypeNameScope&) = delete;
  ~TypeNameScope();

 private:
  Naming* outer_;
};

// Null for an unknown code.
const char* defaultTypeName(XoType code);

}  // namespace engine
