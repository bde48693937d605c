/*
 * Keeps writers apart by a locked file, .detour, and remembers by .detour.last when it was last
 * left. A writer takes it with tryTake, and leave renames the file, which gives up the name but
 * not yet the lock. Others ask isInUse, which also renames a file that nobody has locked any more.
 */
#include "engine/storage/lock_detour.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "engine/storage/writers_file.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/paths.h"

namespace engine {
namespace {

constexpr char kDetour[] = ".detour", kLastDetour[] = ".detour.last";

std::chrono::nanoseconds durationOf(const timespec& time) {
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace

// The precise clock runs ahead of file times: at 100.003 s a new file may be stamped 100.000 s,
// and would seem older than a moment noted just before.
timespec fileTime() {
  timespec now;
  clock_gettime(CLOCK_REALTIME_COARSE, &now);
  return now;
}

std::chrono::nanoseconds timeSince(const timespec& time) {
  return durationOf(fileTime()) - durationOf(time);
}

std::string LockDetour::pathOf(const char* name) const {
  return platform::joinPath(platform::lastingPathOf(folder_), name);
}

bool LockDetour::isInUse() const {
  if (faccessat(folder_.descriptor(), kDetour, F_OK, 0) != 0) return false;
  // One that a killed process has left is cleared away by the first who may.
  if (const auto left = lockedByNobody()) {
    // Renamed while `left` still has the lock, so nobody can take the file in between.
    leave();
    return false;
  }
  return !holders().empty();
}

std::vector<platform::LockHolder> LockDetour::holders() const {
  const auto file = platform::File::tryOpen(pathOf(kDetour), O_PATH | O_NOFOLLOW);
  if (!file) return {};
  return platform::lockHolders(file.descriptor());
}

bool LockDetour::hasBeenInUseSince(const timespec& time) const {
  const auto last = platform::FileStatus::ofEntry(pathOf(kLastDetour));
  return isInUse() || (last && durationOf(last.st_ctim) >= durationOf(time));
}

// The file, now locked, if nobody else had locked it.
platform::File LockDetour::lockedByNobody() const {
  const std::string path = pathOf(kDetour);
  platform::File file = platform::File::tryOpen(path, O_RDWR | O_NOFOLLOW | O_NONBLOCK);
  const bool isOurs =
      file && platform::changeFileLock(file.descriptor(), LOCK_EX | LOCK_NB) &&
      platform::FileStatus::ofEntry(path).isSameFile(platform::FileStatus::of(file.descriptor()));
  return isOurs ? std::move(file) : platform::File();
}

// With a pause of 500 ms, a detour left 200 ms ago is refused, and one left 600 ms ago can be
// taken.
bool LockDetour::tryTake(std::chrono::nanoseconds pause) {
  const auto last = platform::FileStatus::ofEntry(pathOf(kLastDetour));
  // A file's time can be a little ahead of the clock.
  if (last && std::chrono::abs(timeSince(last.st_ctim)) < pause) return false;
  file_ = makeWritersFile(folder_, kDetour);
  if (file_) unshared_.emplace(file_.descriptor());
  return isTaken();
}

// Replaces the previous .detour.last. Its change time then tells when the detour was left, while
// isTaken() stays true.
void LockDetour::leave() const { rename(pathOf(kDetour).c_str(), pathOf(kLastDetour).c_str()); }

}  // namespace engine
