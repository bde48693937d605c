// What is mounted where. Device numbers alone cannot tell: a bind mount may have its parent's.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdint>
#include <string>
#include <vector>

namespace platform {

// Whether something is mounted on an open file or folder. Kernels before 5.8 don't say, which gives
// false.
inline bool isMountPoint(int descriptor) {
  struct statx facts;
  return statx(descriptor, "", AT_EMPTY_PATH, 0, &facts) == 0 &&
         facts.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

struct Mount {
  uint64_t number;
  dev_t device;         // of the file system. On btrfs and overlays, files themselves name others.
  std::string options;  // of the file system, as "rw,user_id=1000,group_id=1000"
};
// All that this process can reach by a path; none without /proc. There may be thousands, so this is
// too slow for every query.
std::vector<Mount> readMounts();

// The number of the mount by which an open file was reached, or with a path what statx(2) finds by
// it; 0 from kernels before 5.8.
uint64_t mountNumberOf(int descriptor, const char* path = "");

}  // namespace platform
