#include "engine/storage/lock_detour.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/lock_holders.h"
#include "platform/paths.h"

namespace engine {
namespace {

constexpr char kDetour[] = ".detour", kLastDetour[] = ".detour.last";

std::chrono::nanoseconds durationOf(const timespec& time) {
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace

timespec fileTime() {
  timespec now;
  clock_gettime(CLOCK_REALTIME_COARSE, &now);
  return now;
}

std::chrono::nanoseconds timeSince(const timespec& time) {
  return durationOf(fileTime()) - durationOf(time);
}

std::string LockDetour::pathOf(const char* name) const {
  return platform::joinPath(platform::pathOfDescriptor(folder_.descriptor()), name);
}

bool LockDetour::isInUse() const {
  if (faccessat(folder_.descriptor(), kDetour, F_OK, 0) != 0) return false;
  // One that a killed process has left is cleared away by the first who may.
  if (const auto left = lockedByNobody()) {
    leave();
    return false;
  }
  const auto file = platform::File::tryOpen(pathOf(kDetour), O_PATH | O_NOFOLLOW);
  return file && !platform::lockHolders(file.descriptor()).empty();
}

bool LockDetour::hasBeenInUseSince(const timespec& time) const {
  const auto last = platform::FileStatus::ofEntry(pathOf(kLastDetour));
  return isInUse() || (last && durationOf(last.st_ctim) >= durationOf(time));
}

// The file, now locked, if nobody else had locked it.
platform::File LockDetour::lockedByNobody() const {
  const std::string path = pathOf(kDetour);
  platform::File file = platform::File::tryOpen(path, O_RDWR | O_NOFOLLOW);
  const bool isOurs =
      file && platform::changeFileLock(file.descriptor(), LOCK_EX | LOCK_NB) &&
      platform::FileStatus::ofEntry(path).isSameFile(platform::FileStatus::of(file.descriptor()));
  return isOurs ? std::move(file) : platform::File();
}

bool LockDetour::tryTake(std::chrono::nanoseconds pause) {
  const auto last = platform::FileStatus::ofEntry(pathOf(kLastDetour));
  // A file's time can be a little ahead of the clock.
  if (last && std::chrono::abs(timeSince(last.st_ctim)) < pause) return false;
  // It is locked before anybody can see it.
  platform::File made = platform::File::tryOpen(folder_.path(), O_RDWR | O_TMPFILE, 0600);
  if (!made || !platform::changeFileLock(made.descriptor(), LOCK_EX | LOCK_NB)) return false;
  // The folder's other writers may have to clear it away.
  const auto folder = platform::FileStatus::of(folder_.descriptor());
  if (fchown(made.descriptor(), -1, folder.st_gid) == 0)
    fchmod(made.descriptor(), S_IRUSR | S_IWUSR | (folder.st_mode & (S_IWGRP | S_IWOTH)) * 3);
  if (linkat(AT_FDCWD, platform::pathOfDescriptor(made.descriptor()).c_str(), AT_FDCWD,
             pathOf(kDetour).c_str(), AT_SYMLINK_FOLLOW) != 0)
    return false;
  file_ = std::move(made);
  return true;
}

void LockDetour::leave() const { rename(pathOf(kDetour).c_str(), pathOf(kLastDetour).c_str()); }

}  // namespace engine
