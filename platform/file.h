// Open files. A transfer is done whole or fails: interrupted and short system calls are resumed,
// and every failure is a std::system_error whose code is the errno and whose text names the file.
// Nothing is buffered here, and no descriptor is inherited by a child program.
#pragma once

#include <fcntl.h>

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

namespace platform {

// As open(2), for whoever needs a bare descriptor. With O_NONBLOCK, a FIFO never keeps the caller
// waiting, and a program that has a lease on the file, as file servers do for their clients, only
// for a moment. If it doesn't give that up, the error is EWOULDBLOCK. A relative path starts at
// `folder`, a descriptor.
int openDescriptor(const std::string& path, int flags, unsigned permissions, int folder = AT_FDCWD);

// Owns one descriptor. The "At" transfers don't use the file position, so threads may share them.
class File {
 public:
  File() = default;
  // Takes over a descriptor that is open. `path` only serves the error texts.
  File(int descriptor, std::string path) : descriptor_(descriptor), path_(std::move(path)) {}
  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;
  ~File();

  // `flags` are as for openDescriptor; `permissions` apply to a new file, less the umask.
  static File open(const std::string& path, int flags = O_RDONLY, unsigned permissions = 0666);
  // The same without an exception: a failure gives a closed file and leaves its reason in errno.
  static File tryOpen(const std::string& path, int flags = O_RDONLY, unsigned permissions = 0666);
  // A private file without a name, which vanishes when it is closed or the process dies. The
  // default folder is temporaryFolder().
  static File temporary(const std::string& folder = {});

  explicit operator bool() const { return descriptor_ >= 0; }
  int descriptor() const { return descriptor_; }
  const std::string& path() const { return path_; }

  // Returns the bytes read, fewer than `size` only at the end of the file.
  size_t read(void* target, size_t size);
  size_t readAt(uint64_t offset, void* target, size_t size) const;
  // Takes the end of the file for a failure (EIO).
  void readExactlyAt(uint64_t offset, void* target, size_t size) const;
  // What is longer than `most` is an error (EFBIG).
  std::string readRest(size_t most = SIZE_MAX);

  void write(const void* bytes, size_t size);
  void write(std::string_view bytes) { write(bytes.data(), bytes.size()); }
  void writeAt(uint64_t offset, const void* bytes, size_t size) const;

  // Returns the new position.
  uint64_t seek(int64_t offset, int whence = SEEK_SET);
  uint64_t size() const;
  // Where something stands that takes up room on the disk, from `offset` on; before it there are
  // only zeros. The size if there is nothing. Moves the file position.
  uint64_t skipHole(uint64_t offset) const;
  void resize(uint64_t size);
  // Fails if the disk has no room for that many bytes. After it, writing them needs no further room
  // on most file systems.
  void reserve(uint64_t size);
  // Returns when the data is on the disk.
  void sync() const;
  // Fails if something that was written has been refused late, as a file server may do for want of
  // room. `close` and `sync` do the same; this costs nothing on a disk, and the file stays open.
  void settle() const;

  // An advisory lock on the whole file that belongs to this File, so it also keeps out other
  // threads. It ends with `unlock` or with the File.
  enum class Lock { kShared, kExclusive };
  void lock(Lock kind);
  bool tryLock(Lock kind);
  // Waits no longer than that for a holder, which may be frozen.
  bool tryLock(Lock kind, std::chrono::milliseconds patience);
  void unlock();

  // As `settle`, which the destructor can't do.
  void close();
  // Leaves the descriptor open, for whoever has it by now.
  int release() { return std::exchange(descriptor_, -1); }

 private:
  bool changeLock(int operation);

  int descriptor_ = -1;
  std::string path_;
};

// Copies the bytes between two offsets to the same place in another file, which doesn't append.
// Both are descriptors. The two files share blocks where the file system can.
void copyBytes(int from, int to, uint64_t start, uint64_t end);

// Returns when the names in a folder are on the disk, as far as the folder can be opened. A file
// that has been synced can still lose a new name in a power cut.
void syncFolder(const std::string& folder);
// The same in two steps, the second of which needs no memory.
File openToSync(const std::string& folder);
void syncFolder(const File& opened);

std::string readFile(const std::string& path);
// Gives nothing when the file cannot be read.
std::optional<std::string> tryReadFile(const std::string& path);
void writeFile(const std::string& path, std::string_view content);
// Readers, and a crash, see the old content or the new. An existing file keeps its rights, as
// platform/successor.h says; with `like` it gets those of that file.
void replaceFile(const std::string& path, std::string_view content, const std::string& like = {});

// The system's text for an errno value.
std::string systemErrorText(int number);

// Lets the process have that many files open, as far as its hard limit allows. Never lowers it.
void reserveFileHandles(unsigned count);

// A fresh folder that is removed with all its content when this object goes.
class TemporaryFolder {
 public:
  TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
  ~TemporaryFolder();

  const std::string& path() const { return path_; }
  std::string pathOf(std::string_view name) const;
  // Creates a file in the folder and returns its path.
  std::string write(std::string_view name, std::string_view content) const;

 private:
  std::string path_;
};

}  // namespace platform
