// Values at addresses that need not be aligned, as in packets, packed records and callers' buffers.
#pragma once

#include <cstring>

namespace platform {

template <typename T>
[[gnu::always_inline]] inline T loadUnaligned(const void* address) {
  T value;
  std::memcpy(&value, address, sizeof value);
  return value;
}

}  // namespace platform
