#include "providers/datafiles/file_start.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <memory>
#include <vector>

namespace datafiles {
namespace {

bool isSame(const struct stat& file, const struct stat& other) {
  return file.st_ino == other.st_ino && file.st_dev == other.st_dev;
}

std::vector<int> openDescriptors() {
  std::vector<int> open;
  if (const std::unique_ptr<DIR, int (*)(DIR*)> all(opendir("/proc/self/fd"), closedir); all) {
    while (const dirent* each = readdir(all.get()))
      if (each->d_name[0] != '.') open.push_back(std::atoi(each->d_name));
    return open;
  }
  // A server may have put itself where there is no /proc.
  constexpr long kMost = 65536;
  for (int number = 0; number < std::min(sysconf(_SC_OPEN_MAX), kMost); ++number)
    if (fcntl(number, F_GETFD) >= 0) open.push_back(number);
  return open;
}

// Whether the process has a descriptor of the file that passes.
bool hasOpen(const struct stat& file, const std::function<bool(int)>& passes) {
  const auto isOf = [&](int descriptor) {
    struct stat other;
    return fstat(descriptor, &other) == 0 && isSame(file, other);
  };
  // Another thread may give the number to another file meanwhile.
  return std::ranges::any_of(openDescriptors(),
                             [&](int each) { return isOf(each) && passes(each) && isOf(each); });
}

}  // namespace

ssize_t readStart(const std::string& path, std::span<char> start) {
  ssize_t size = -1;
  const auto readsFrom = [&](int descriptor) {
    size = pread(descriptor, start.data(), start.size(), 0);
    return size >= 0;
  };
  struct stat status, now;
  // One that was replaced meanwhile may have left its number to the next that is written.
  while (stat(path.c_str(), &status) == 0 && hasOpen(status, readsFrom))
    if (stat(path.c_str(), &now) == 0 && isSame(now, status)) return size;

  const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return -1;
  readsFrom(file);
  const int error = errno;
  // What another thread has opened since, or opened only for writing, may be locked. Then this one
  // stays open, and is found the next time.
  if (fstat(file, &status) != 0 || !hasOpen(status, [file](int other) { return other != file; }))
    close(file);
  errno = error;
  return size;
}

}  // namespace datafiles
