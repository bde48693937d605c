// The system calls behind FileStatus.
#include "platform/file_status.h"

#include <sys/file.h>

#include <cerrno>
#include <chrono>

namespace platform {
namespace {

int64_t nanoseconds(const timespec& time) {
  return static_cast<int64_t>(uint64_t{1'000'000'000} * time.tv_sec + time.tv_nsec);
}

}  // namespace

FileStatus FileStatus::of(const std::string& path) {
  FileStatus status{};
  return ::stat(path.c_str(), &status) == 0 ? status : FileStatus{};
}

FileStatus FileStatus::ofEntry(const std::string& path) {
  FileStatus status{};
  return lstat(path.c_str(), &status) == 0 ? status : FileStatus{};
}

FileStatus FileStatus::of(int descriptor) {
  FileStatus status{};
  return fstat(descriptor, &status) == 0 ? status : FileStatus{};
}

FileVersion FileStatus::version() const { return {st_dev, st_ino, st_size, nanoseconds(st_mtim)}; }

FileStamp FileStatus::stamp() const { return {version(), nanoseconds(st_ctim), isSettled()}; }

bool FileStatus::isSettled() const {
  using namespace std::chrono;
  const duration<double> now = system_clock::now().time_since_epoch();
  // The time of modification can be set, and may lie in the future for good.
  const duration<double> changed(st_ctim.tv_sec + st_ctim.tv_nsec * 1e-9);
  // Some file systems know only whole seconds, or every other one.
  const milliseconds longestTick = st_ctim.tv_nsec == 0 ? 2s : 50ms;
  return now - changed > longestTick;
}

bool changeFileLock(int descriptor, int operation) {
  while (flock(descriptor, operation) != 0) {
    if (errno != EINTR) return false;
  }
  return true;
}

}  // namespace platform
