#include "providers/datafiles/file_version.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <ctime>

namespace datafiles {
namespace {

// Whether the clock that has set this time has moved on since. Where a server's is ahead of ours,
// that is only known later than need be.
bool isSettled(const timespec& time) {
  // Some file systems know only whole seconds, or every other one.
  const double longestTick = time.tv_nsec == 0 ? 2 : 0.05;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return std::difftime(now.tv_sec, time.tv_sec) + (now.tv_nsec - time.tv_nsec) * 1e-9 > longestTick;
}

}  // namespace

// Whoever writes may set the time of modification, as when a copy keeps that of its original: back,
// or into the future for good. The other can't be set.
FileVersion::FileVersion(const struct stat& now)
    : facts_{now.st_mode,        std::int64_t(now.st_dev), std::int64_t(now.st_ino),
             now.st_size,        now.st_mtim.tv_sec,       now.st_mtim.tv_nsec,
             now.st_ctim.tv_sec, now.st_ctim.tv_nsec},
      isSettled_(isSettled(now.st_ctim)) {}

FileVersion::FileVersion(const std::string& path) {
  struct stat now;
  if (stat(path.c_str(), &now) == 0) *this = FileVersion(now);
}

FileVersion FileVersion::ofOpened(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return {};
  struct stat now;
  const bool isThere = fstat(file, &now) == 0;
  awaitWrites(file);
  close(file);
  return isThere ? FileVersion(now) : FileVersion();
}

// A write begins with the times, and may then be held up for long. To tell where a file has holes,
// these file systems wait for its end, though reading doesn't. On others a read itself waits, and
// the question may cost a sync, as on ZFS.
void FileVersion::awaitWrites(int descriptor) {
  static constexpr std::uint32_t kKinds[] = {EXT4_SUPER_MAGIC, TMPFS_MAGIC, BTRFS_SUPER_MAGIC,
                                             F2FS_SUPER_MAGIC, OVERLAYFS_SUPER_MAGIC};
  struct statfs facts;
  if (fstatfs(descriptor, &facts) == 0 &&
      std::ranges::count(kKinds, static_cast<std::uint32_t>(facts.f_type)) > 0)
    lseek(descriptor, 0, SEEK_DATA);
}

bool FileVersion::isRegularFile() const { return S_ISREG(facts_.front()); }

}  // namespace datafiles
