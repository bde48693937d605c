#include "providers/datafiles/file_start.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace datafiles {
namespace {

using Identity = std::pair<dev_t, ino_t>;
Identity identityOf(const struct stat& file) { return {file.st_dev, file.st_ino}; }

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

// Whether this process may have locked the file by another descriptor. Of several locks the system
// names only one, which may be another program's. Those of an open file, such as our own, have no
// process, and are safe.
bool mayBeLockedHere(int file) {
  struct flock lock = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
  if (fcntl(file, F_OFD_GETLK, &lock) == 0 && (lock.l_type == F_UNLCK || lock.l_pid < 0))
    return false;
  struct stat own;
  if (fstat(file, &own) != 0) return true;
  return std::ranges::any_of(openDescriptors(), [&](int each) {
    struct stat other;
    return each != file && fstat(each, &other) == 0 && identityOf(other) == identityOf(own);
  });
}

// The descriptors that stay open, for as long as need be. The library may be unloaded meanwhile,
// and threads may go on while the program ends, so this has nothing to destroy.
struct Kept {
  Identity identity;
  int descriptor = -1;
};
constinit std::mutex keepingMutex;
constinit std::array<Kept, 64> kept = {};

void closeUnlocked(Kept& file) {
  if (file.descriptor < 0 || mayBeLockedHere(file.descriptor)) return;
  close(file.descriptor);
  file = {};
}

void keep(int file) {
  struct stat status;
  const std::lock_guard lock(keepingMutex);
  std::ranges::for_each(kept, closeUnlocked);
  const auto free = std::ranges::find(kept, -1, &Kept::descriptor);
  if (free != kept.end() && fstat(file, &status) == 0) *free = {identityOf(status), file};
}

}  // namespace

ssize_t readStart(const std::string& path, std::span<char> start) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0) {
    const std::lock_guard lock(keepingMutex);
    const auto isIt = [&](const Kept& each) {
      return each.descriptor >= 0 && each.identity == identityOf(status);
    };
    if (const auto known = std::ranges::find_if(kept, isIt); known != kept.end()) {
      const ssize_t size = pread(known->descriptor, start.data(), start.size(), 0);
      closeUnlocked(*known);
      return size;
    }
  }
  const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return -1;
  const ssize_t size = read(file, start.data(), start.size());
  const int error = errno;
  if (mayBeLockedHere(file))
    keep(file);
  else
    close(file);
  errno = error;
  return size;
}

}  // namespace datafiles
