// The path by which a process reaches a file that it has open, whatever has become of its name.
#pragma once

#include <string>

#include "platform/file.h"
#include "platform/paths.h"

namespace platform {

// It leads nowhere if /proc is not mounted.
inline std::string pathOfDescriptor(int descriptor) {
  return "/proc/self/fd/" + std::to_string(descriptor);
}

// Leads to the same folder even if another takes its name. Without /proc, the name has to do.
inline std::string lastingPathOf(const File& folder) {
  std::string path = pathOfDescriptor(folder.descriptor());
  return pathExists(path) ? path : folder.path();
}

}  // namespace platform
