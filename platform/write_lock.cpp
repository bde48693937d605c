#include "platform/write_lock.h"

#include <sys/file.h>

#include <cerrno>

#include "platform/trusted_file.h"

namespace platform {
namespace {

struct flock bytesAt(short type, int first, int count) {
  constexpr off_t kRightToWrite = off_t{1} << 62;
  struct flock bytes {};
  bytes.l_type = type;
  bytes.l_whence = SEEK_SET;
  bytes.l_start = kRightToWrite + first;
  bytes.l_len = count;
  return bytes;
}

}  // namespace

// Asks like a reader, whom the shared lock of a stranger doesn't concern.
bool isBeingChanged(int descriptor) {
  struct flock found = bytesAt(F_RDLCK, 1, 1);
  return fcntl(descriptor, F_OFD_GETLK, &found) == 0 && found.l_type != F_UNLCK;
}

bool WriteLock::take(const std::string& path, bool mayMake) {
  constexpr int kMostTries = 100;
  for (int tries = 0; tries < kMostTries; ++tries) {
    release();
    int descriptor = openToWrite(path, O_RDWR | O_NONBLOCK);
    if (descriptor < 0 && errno == EACCES) descriptor = openToWrite(path, O_WRONLY | O_NONBLOCK);
    // Only now: with O_CREAT, Linux may refuse the file of another user in a folder like /tmp.
    if (descriptor < 0 && errno == ENOENT && mayMake)
      descriptor = openToWrite(path, O_RDWR | O_NONBLOCK | O_CREAT);
    if (descriptor < 0) return false;
    file_ = KeptFile(File(descriptor, {}));
    unshared_.emplace(descriptor);
    if (!change(F_WRLCK, 0)) return false;
    // The writer before may have put another file in its place.
    if (status().isSameFile(FileStatus::of(path))) return status().st_size > 0 || keepReadersOut();
  }
  errno = EWOULDBLOCK;
  return false;
}

// Closing wouldn't do if a child has been made in between that shares the open file.
void WriteLock::release() {
  change(F_UNLCK, 0, 2);
  unshared_.reset();
  file_ = {};
}

bool WriteLock::change(short type, int first, int count) const {
  struct flock bytes = bytesAt(type, first, count);
  if (fcntl(descriptor(), F_OFD_SETLK, &bytes) == 0) return true;
  // Some sandboxes know no such locks. This one keeps only writers apart.
  if (errno == EINVAL)
    return changeFileLock(descriptor(), type == F_UNLCK ? LOCK_UN : LOCK_EX | LOCK_NB);
  if (errno == EACCES) errno = EWOULDBLOCK;
  return false;
}

}  // namespace platform
