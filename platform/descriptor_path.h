// The path by which a process reaches a file that it has open, whatever has become of its name.
#pragma once

#include <string>

namespace platform {

// It leads nowhere if /proc is not mounted.
inline std::string pathOfDescriptor(int descriptor) {
  return "/proc/self/fd/" + std::to_string(descriptor);
}

}  // namespace platform
