// The system calls behind FileStatus.
#include "platform/file_status.h"

#include <sys/file.h>

#include <cerrno>

namespace platform {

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

FileVersion FileStatus::version() const {
  const uint64_t modified = uint64_t{1'000'000'000} * st_mtim.tv_sec + st_mtim.tv_nsec;
  return {st_dev, st_ino, st_size, static_cast<int64_t>(modified)};
}

bool changeFileLock(int descriptor, int operation) {
  while (flock(descriptor, operation) != 0) {
    if (errno != EINTR) return false;
  }
  return true;
}

}  // namespace platform
