// The operations of ExtNameStr on the file that it names.
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <ext/stdio_filebuf.h>
#include <fstream>
#include <optional>
#include <string_view>

#include "hostlayer/events.h"
#include "hostlayer/file_name.h"
#include "platform/file.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/text.h"
#include "platform/trusted_file.h"

namespace {

constexpr int kNewFilePermissions = 0666;
constexpr int kRetriesOfAConflict = 8;

int failWith(int error) {
  errno = error;
  return -1;
}

int closeAndFail(int descriptor, int error) {
  close(descriptor);
  return failWith(error);
}

bool onlyReads(int flags) { return (flags & (O_ACCMODE | O_TRUNC)) == O_RDONLY; }

// The flock operation for a share flag, 0 for none; nothing for an unknown flag.
std::optional<int> lockFor(int share, int flags) {
  switch (share) {
    case ExtNameStr::ShareDenyNone: return 0;
    case ExtNameStr::ShareDenyWrite: return onlyReads(flags) ? LOCK_SH : LOCK_EX;
    case ExtNameStr::ShareDenyAll:
    case ExtNameStr::ShareDenyRead: return LOCK_EX;
    default: return std::nullopt;
  }
}

// Cutting an empty file is not harmless: ext4 would then start writing it to disk when it is
// closed.
bool hasContentToCut(int descriptor) {
  const auto file = platform::FileStatus::of(descriptor);
  return file.isRegular() && file.st_size > 0;
}

// As open(2), but a conflict of locks is EWOULDBLOCK, and no stranger's link misleads a writer.
int openLocked(const std::string& path, int flags, int share, int permissions) {
  const std::optional<int> lock = lockFor(share, flags);
  if (!lock) return failWith(EINVAL);
  const int atFirst = *lock ? flags & ~O_TRUNC : flags;
  const int descriptor = onlyReads(flags) ? platform::openDescriptor(path, atFirst, permissions)
                                          : platform::openToWrite(path, atFirst, permissions);
  if (descriptor < 0 || !*lock) return descriptor;
  if (!platform::changeFileLock(descriptor, *lock | LOCK_NB))
    return closeAndFail(descriptor, errno);
  if ((flags & O_TRUNC) && hasContentToCut(descriptor) && ftruncate(descriptor, 0) != 0)
    return closeAndFail(descriptor, errno);
  return descriptor;
}

bool isConflict(int descriptor) { return descriptor < 0 && errno == EWOULDBLOCK; }

// The flags of open(2) for a mode of fopen(3).
std::optional<int> flagsOf(std::string_view mode) {
  mode = mode.substr(0, mode.find(','));
  const auto has = [mode](char letter) { return mode.find(letter) != mode.npos; };
  const int creating = (has('+') ? O_RDWR : O_WRONLY) | O_CREAT | (has('x') ? O_EXCL : 0);
  if (mode.starts_with('r')) return has('+') ? O_RDWR : O_RDONLY;
  if (mode.starts_with('w')) return creating | O_TRUNC;
  if (mode.starts_with('a')) return creating | O_APPEND;
  return std::nullopt;
}

// The mode of fopen(3) for that of a C++ stream; null for one that has none.
const char* modeTextOf(std::ios::openmode mode) {
  using std::ios;
  static constexpr std::pair<ios::openmode, const char*> kModes[] = {
      {ios::in, "r"},
      {ios::out, "w"},
      {ios::out | ios::trunc, "w"},
      {ios::out | ios::app, "a"},
      {ios::in | ios::out, "r+"},
      {ios::in | ios::out | ios::trunc, "w+"},
      {ios::in | ios::out | ios::app, "a+"},
  };
  for (const auto& [bits, text] : kModes) {
    if (bits == (mode & ~ios::binary)) return text;
  }
  return nullptr;
}

// A C++ stream that opens a file itself would leave the descriptor to child programs.
template <typename Stream>
bool openStream(const ExtNameStr& name, Stream& stream, std::ios::openmode mode) {
  const char* const modeText = modeTextOf(mode);
  if (!modeText || stream.is_open()) {
    errno = EINVAL;
    return false;
  }
  const int descriptor = name.Open(*flagsOf(modeText), kNewFilePermissions);
  if (descriptor < 0) return false;
  __gnu_cxx::stdio_filebuf<char> opened(descriptor, mode);
  if (!opened.is_open()) {
    closeAndFail(descriptor, errno);
    return false;
  }
  opened.pubimbue(stream.rdbuf()->getloc());
  stream.rdbuf()->swap(opened);
  stream.clear();
  return true;
}

}  // namespace

bool ExtNameStr::namesAFile() const {
  if (isIntact_ && utf8_.find('\0') == utf8_.npos) return true;
  errno = EILSEQ;
  return false;
}

bool ExtNameStr::Open(std::ifstream& stream, int mode) const {
  return openStream(*this, stream, static_cast<std::ios::openmode>(mode) | std::ios::in);
}

bool ExtNameStr::Open(std::ofstream& stream, int mode) const {
  return openStream(*this, stream, static_cast<std::ios::openmode>(mode) | std::ios::out);
}

int ExtNameStr::Open(int flags, int permissions) const {
  return Sopen(flags, ShareDenyNone, permissions);
}

int ExtNameStr::Sopen(int flags, int share, int permissions) const {
  if (!namesAFile()) return -1;
  const int descriptor = openLocked(GetU8(), flags, share, permissions);
  return isConflict(descriptor) ? failWith(EACCES) : descriptor;
}

std::FILE* ExtNameStr::fopen(const char* mode) const { return fsopen(mode, ShareDenyNone); }

std::FILE* ExtNameStr::fsopen(const char* mode, int share) const {
  const std::optional<int> flags = flagsOf(platform::viewOf(mode));
  if (!flags) errno = EINVAL;
  if (!flags || !namesAFile()) return nullptr;

  int retries = platform::viewOf(mode) == "r" ? kRetriesOfAConflict : 0;
  int descriptor;
  while (isConflict(descriptor = openLocked(GetU8(), *flags, share, kNewFilePermissions))) {
    if (retries-- == 0) {
      errno = EACCES;
      return nullptr;
    }
    DORV_msleep(1);
  }
  if (descriptor < 0) return nullptr;
  // fopen(3) starts a stream that only appends at the end of the file; fdopen(3) doesn't.
  if ((*flags & (O_ACCMODE | O_APPEND)) == (O_WRONLY | O_APPEND)) lseek(descriptor, 0, SEEK_END);
  std::FILE* const stream = fdopen(descriptor, mode);
  if (!stream) closeAndFail(descriptor, errno);
  return stream;
}

ExtNameStr::AccessValue ExtNameStr::Access(AccessType type) const {
  errno = 0;
  if (!namesAFile()) return AccessFailed;
  const int rights = (type & AccessRead ? R_OK : 0) | (type & AccessWrite ? W_OK : 0);
  if (faccessat(AT_FDCWD, GetU8Z(), rights, AT_EACCESS) == 0) return AccessAllowed;
  return errno == ENOENT || errno == ENOTDIR ? AccessNoFile : AccessFailed;
}

int ExtNameStr::remove() const { return namesAFile() ? unlink(GetU8Z()) : -1; }
