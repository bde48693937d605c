// The name of each module and its range of global message numbers, by module. The runtime and the
// catalogue's compiler both read it.
#pragma once

#include <cstdint>
#include <iterator>

namespace svclayer {

struct ModuleRow {
  const char* name;
  int32_t base;  // its global numbers are base + 1 to last
  int32_t last;
};

inline constexpr ModuleRow kModules[] = {
#include "svclayer/runtime/module_table.inc"
};
static_assert(std::size(kModules) == 98);

}  // namespace svclayer
