// The kernel lists them in /proc/self/mountinfo, with no blanks inside a field:
//
//   98 27 0:52 / /home/ann/server rw,nosuid - fuse.sshfs ann@server: rw,user_id=1000,group_id=1000
#include "platform/mounts.h"

#include <sys/sysmacros.h>

#include <sstream>

#include "platform/file.h"

namespace platform {

std::vector<Mount> readMounts() {
  std::vector<Mount> mounts;
  std::istringstream list(tryReadFile("/proc/self/mountinfo").value_or(""));
  for (std::string line; std::getline(list, line);) {
    std::istringstream words(line);
    uint64_t number, parent;
    unsigned major, minor;
    char colon;
    if (words >> number >> parent >> major >> colon >> minor)
      mounts.push_back({number, makedev(major, minor), line.substr(line.rfind(' ') + 1)});
  }
  return mounts;
}

uint64_t mountNumberOf(int descriptor, const char* path) {
  struct statx facts {};
  statx(descriptor, path, AT_EMPTY_PATH, STATX_MNT_ID, &facts);
  return facts.stx_mnt_id;
}

}  // namespace platform
