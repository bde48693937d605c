// Whether something is mounted on a file or a folder. Device numbers cannot tell: a bind mount may
// have its parent's.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

namespace platform {

// Kernels before 5.8 don't say, which gives false.
inline bool isMountPoint(int descriptor) {
  struct statx facts;
  return statx(descriptor, "", AT_EMPTY_PATH, 0, &facts) == 0 &&
         facts.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

}  // namespace platform
