// The C library's checked inline forms would clash with the definitions below.
#undef _FORTIFY_SOURCE

#include "tests/engine/execution/faulty_disk.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>

namespace {

// The definitions of pread and pwrite below pass through transfer, which asks the current disk how
// much may move. The constructor sets this pointer and the destructor clears it, so disks can't be
// nested. While it is null, transfers keep their full size.
const FaultyDisk* current = nullptr;

ssize_t transfer(FaultyDisk::Direction direction, int descriptor, void* bytes, size_t size,
                 off_t offset) {
  const ssize_t allowed = current ? current->allowed(descriptor, direction, size) : size;
  if (allowed < 0) return errno = EIO, -1;
  // Calling pread or pwrite here would come straight back to the definitions below. A rule's 0
  // goes through as a transfer of no bytes.
  return syscall(direction == FaultyDisk::Direction::kRead ? SYS_pread64 : SYS_pwrite64, descriptor,
                 bytes, allowed, offset);
}

}  // namespace

FaultyDisk::FaultyDisk(std::string folder, Rule rule)
    : folder_(std::move(folder)), rule_(std::move(rule)) {
  current = this;
}

FaultyDisk::~FaultyDisk() { current = nullptr; }

ssize_t FaultyDisk::allowed(int descriptor, Direction direction, size_t size) const {
  // The link names even a file that has been unlinked, with a suffix after the path, so only the
  // start is compared.
  const std::string path =
      std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
  return path.starts_with(folder_) ? rule_(direction, size) : size;
}

extern "C" [[gnu::visibility("default")]] ssize_t pread(int descriptor, void* bytes, size_t size,
                                                        off_t offset) {
  return transfer(FaultyDisk::Direction::kRead, descriptor, bytes, size, offset);
}

extern "C" [[gnu::visibility("default")]] ssize_t pwrite(int descriptor, const void* bytes,
                                                         size_t size, off_t offset) {
  return transfer(FaultyDisk::Direction::kWrite, descriptor, const_cast<void*>(bytes), size,
                  offset);
}
