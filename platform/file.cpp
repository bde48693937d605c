// Every transfer runs through one loop that resumes it until it is whole.
#include "platform/file.h"

#include <sys/file.h>
#include <sys/resource.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/successor.h"

namespace platform {
namespace {

[[noreturn]] void fail(const char* action, const std::string& path, int number = errno) {
  throw std::system_error(number, std::generic_category(), std::string(action) + " " + path);
}

template <typename Call>
auto uninterrupted(Call call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

// Repeats `attempt`, after ever longer pauses, until it succeeds or the time is over.
template <typename Attempt>
bool succeedsWithin(std::chrono::milliseconds patience, Attempt attempt) {
  using namespace std::chrono;
  if (attempt()) return true;
  const auto deadline = steady_clock::now() + patience;
  for (microseconds pause(20); steady_clock::now() < deadline;
       pause = std::min<microseconds>(2 * pause, milliseconds(2))) {
    usleep(pause.count());
    if (attempt()) return true;
  }
  return false;
}

// Repeats `step(done)` until `size` bytes have moved or a step moves none.
template <typename Step>
size_t transfer(const char* action, const std::string& path, size_t size, Step step) {
  size_t done = 0;
  while (done < size) {
    const ssize_t moved = uninterrupted([&] { return step(done); });
    if (moved < 0) fail(action, path);
    if (moved == 0) break;
    done += moved;
  }
  return done;
}

// A program may run without its standard streams. What is still printed there would go into the
// file that has got such a number. So the file moves, and the number is taken for good.
int awayFromStandardStreams(int descriptor) {
  if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
  const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int cause = errno;
  const int nothing = ::open("/dev/null", O_RDWR | O_CLOEXEC);
  if (nothing < 0 || dup2(nothing, descriptor) < 0) ::close(descriptor);
  if (nothing > STDERR_FILENO) ::close(nothing);
  errno = cause;
  return moved;
}

// A file server first asks its client, who may have to send what he has written. If he has only
// just opened the file, Linux's NFS server asks him again after two seconds. Callers may hold a
// lock meanwhile.
constexpr std::chrono::seconds kPatienceWithLeases(5);

constexpr const char* kCannotRead = "Cannot read";
constexpr const char* kCannotWrite = "Cannot write";

}  // namespace

int openDescriptor(const std::string& path, int flags, unsigned permissions, int folder) {
  int descriptor = -1;
  succeedsWithin(kPatienceWithLeases, [&] {
    descriptor = uninterrupted(
        [&] { return ::openat(folder, path.c_str(), flags | O_CLOEXEC, permissions); });
    return descriptor >= 0 || errno != EWOULDBLOCK;
  });
  return awayFromStandardStreams(descriptor);
}

File::File(File&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)), path_(std::move(other.path_)) {}

File& File::operator=(File&& other) noexcept {
  File taken(std::move(other));
  std::swap(descriptor_, taken.descriptor_);
  path_.swap(taken.path_);
  return *this;
}

File::~File() {
  if (descriptor_ >= 0) ::close(descriptor_);
}

File File::tryOpen(const std::string& path, int flags, unsigned permissions) {
  std::string name = path;  // first: without memory, nobody would close the file
  const int descriptor = openDescriptor(path, flags, permissions);
  return {descriptor, std::move(name)};
}

File File::open(const std::string& path, int flags, unsigned permissions) {
  File file = tryOpen(path, flags, permissions);
  if (!file) fail("Cannot open", path);
  return file;
}

File File::temporary(const std::string& folder) {
  std::string place = folder.empty() ? temporaryFolder() : folder;
  if (File file = tryOpen(place, O_TMPFILE | O_RDWR | O_EXCL, 0600)) return file;
  // Not every file system can make a file without a name.
  std::string name = joinPath(place, "tmpXXXXXX");
  const int descriptor = awayFromStandardStreams(mkostemp(name.data(), O_CLOEXEC));
  if (descriptor < 0) fail("Cannot create a temporary file in", place);
  unlink(name.c_str());
  return {descriptor, std::move(place)};
}

size_t File::read(void* target, size_t size) {
  return transfer(kCannotRead, path_, size, [&](size_t done) {
    return ::read(descriptor_, static_cast<char*>(target) + done, size - done);
  });
}

size_t File::readAt(uint64_t offset, void* target, size_t size) const {
  return transfer(kCannotRead, path_, size, [&](size_t done) {
    return pread(descriptor_, static_cast<char*>(target) + done, size - done, offset + done);
  });
}

void File::readExactlyAt(uint64_t offset, void* target, size_t size) const {
  if (readAt(offset, target, size) != size) fail("Unexpected end of", path_, EIO);
}

std::string File::readRest(size_t most) {
  constexpr size_t kFirstPiece = 8192;
  size();  // asked anew, or a file that another machine has made longer could end too soon
  std::string content;
  for (size_t piece = kFirstPiece;; piece = content.size()) {
    const size_t start = content.size();
    content.resize(start + piece);
    content.resize(start + read(&content[start], piece));
    if (content.size() > most) fail(kCannotRead, path_, EFBIG);
    if (content.size() < start + piece) return content;
  }
}

void File::write(const void* bytes, size_t size) {
  const size_t written = transfer(kCannotWrite, path_, size, [&](size_t done) {
    return ::write(descriptor_, static_cast<const char*>(bytes) + done, size - done);
  });
  if (written != size) fail(kCannotWrite, path_, ENOSPC);
}

void File::writeAt(uint64_t offset, const void* bytes, size_t size) const {
  const size_t written = transfer(kCannotWrite, path_, size, [&](size_t done) {
    return pwrite(descriptor_, static_cast<const char*>(bytes) + done, size - done, offset + done);
  });
  if (written != size) fail(kCannotWrite, path_, ENOSPC);
}

uint64_t File::seek(int64_t offset, int whence) {
  const off_t position = lseek(descriptor_, offset, whence);
  if (position < 0) fail("Cannot seek in", path_);
  return position;
}

uint64_t File::size() const {
  // A network's file system remembers sizes for a moment, and another machine may have written.
  struct statx facts;
  if (statx(descriptor_, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_SIZE, &facts) == 0)
    return facts.stx_size;
  struct stat status;  // for systems that know or allow no statx
  if (fstat(descriptor_, &status) != 0) fail("Cannot examine", path_);
  return status.st_size;
}

uint64_t File::skipHole(uint64_t offset) const {
  const off_t found = lseek(descriptor_, offset, SEEK_DATA);
  if (found >= 0) return found;
  return errno == ENXIO ? std::max(offset, size()) : offset;  // not every file system can tell
}

void File::resize(uint64_t size) {
  if (uninterrupted([&] { return ftruncate(descriptor_, size); }) != 0) fail(kCannotWrite, path_);
}

void File::reserve(uint64_t size) {
  const uint64_t before = this->size();
  if (uninterrupted([&] { return fallocate(descriptor_, FALLOC_FL_KEEP_SIZE, 0, size); }) == 0 ||
      errno == EOPNOTSUPP || errno == ENOSYS)
    return;
  const int cause = errno;
  resize(before);  // which gives back what it has got
  fail(kCannotWrite, path_, cause);
}

void File::sync() const {
  if (uninterrupted([&] { return fsync(descriptor_); }) != 0) fail(kCannotWrite, path_);
}

bool File::changeLock(int operation) {
  if (changeFileLock(descriptor_, operation)) return true;
  if (errno != EWOULDBLOCK) fail("Cannot lock", path_);
  return false;
}

void File::lock(Lock kind) { changeLock(kind == Lock::kShared ? LOCK_SH : LOCK_EX); }
bool File::tryLock(Lock kind) {
  return changeLock((kind == Lock::kShared ? LOCK_SH : LOCK_EX) | LOCK_NB);
}
bool File::tryLock(Lock kind, std::chrono::milliseconds patience) {
  return succeedsWithin(patience, [&] { return tryLock(kind); });
}

void File::unlock() { changeLock(LOCK_UN); }

void File::settle() const {
  // Closing any descriptor of the file reports it.
  File copy(fcntl(descriptor_, F_DUPFD_CLOEXEC, 0), path_);
  if (!copy) fail(kCannotWrite, path_);
  copy.close();
}

void File::close() {
  if (descriptor_ >= 0 && ::close(std::exchange(descriptor_, -1)) != 0 && errno != EINTR)
    fail(kCannotWrite, path_);
}

void copyBytes(int from, int to, uint64_t start, uint64_t end) {
  off_t done = start;
  lseek(to, done, SEEK_SET);
  while (done < static_cast<off_t>(end)) {
    // The first is the one that shares blocks.
    ssize_t count = copy_file_range(from, &done, to, nullptr, end - done, 0);
    if (count <= 0) count = uninterrupted([&] { return sendfile(to, from, &done, end - done); });
    if (count <= 0) fail("Cannot copy", "a file", count == 0 ? EIO : errno);
  }
}

void syncFolder(const std::string& folder) { syncFolder(openToSync(folder)); }

File openToSync(const std::string& folder) {
  File opened = File::tryOpen(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY);
  if (!opened && errno == EIO) fail(kCannotWrite, folder);  // the disk has gone
  return opened;
}

void syncFolder(const File& opened) {
  // Some file systems can't do it.
  if (opened && uninterrupted([&] { return fsync(opened.descriptor()); }) != 0 && errno != EINVAL)
    fail(kCannotWrite, opened.path());
}

std::string readFile(const std::string& path) { return File::open(path).readRest(); }

std::optional<std::string> tryReadFile(const std::string& path) {
  try {
    if (File file = File::tryOpen(path)) return file.readRest();
  } catch (const std::system_error&) {
    // A folder opens but cannot be read.
  }
  return std::nullopt;
}

void writeFile(const std::string& path, std::string_view content) {
  File file = File::open(path, O_WRONLY | O_CREAT | O_TRUNC);
  file.write(content);
  file.close();
}

void replaceFile(const std::string& path, std::string_view content, const std::string& like) {
  Successor successor(path, like);
  successor.file().write(content);
  successor.takeOver();
}

std::string systemErrorText(int number) { return std::generic_category().message(number); }

TemporaryFolder::TemporaryFolder() : path_(joinPath(temporaryFolder(), "scratchXXXXXX")) {
  if (!mkdtemp(path_.data())) fail("Cannot create", path_);
}

TemporaryFolder::~TemporaryFolder() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

std::string TemporaryFolder::pathOf(std::string_view name) const { return joinPath(path_, name); }

std::string TemporaryFolder::write(std::string_view name, std::string_view content) const {
  const std::string path = pathOf(name);
  createFolders(std::string(folderOf(path)));
  writeFile(path, content);
  return path;
}

void reserveFileHandles(unsigned count) {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= count) return;
  limit.rlim_cur = count < limit.rlim_max ? count : limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace platform
