// The block is a POSIX shared-memory object. Its file ends in one more byte, which says that the
// setting up was finished.
#include "backend/hostlayer/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstdio>

#include "backend/hostlayer/waiting.h"
#include "hostlayer/strings.h"
#include "platform/file_status.h"

namespace hostlayer {
namespace {

constexpr size_t kLongestFileName = 200;

// FNV-1a. It has to be the same in every build, which std::hash need not be.
uint64_t hashOf(std::string_view text) {
  uint64_t hash = 0xCBF29CE484222325;
  for (const unsigned char byte : text) hash = (hash ^ byte) * 0x100000001B3;
  return hash;
}

// "mutex-a/b" of the user 1000 is "/tabulon-1000-mutex-a%2Fb".
std::string fileNameOf(std::string_view name) {
  std::string fileName = "/tabulon-" + std::to_string(geteuid()) + "-";
  for (const unsigned char byte : name) {
    char escaped[sizeof "%FF"];
    std::snprintf(escaped, sizeof escaped, DORVisalnum_8(byte) || byte == '-' ? "%c" : "%%%02X",
                  byte);
    fileName += escaped;
  }
  if (fileName.size() <= kLongestFileName) return fileName;
  return fileName.substr(0, kLongestFileName) + "." + std::to_string(hashOf(name));
}

// Unlike a flock, this kind of lock changes its type without being let go in between.
bool lockFile(int descriptor, short type, int command) {
  struct flock wholeFile = {.l_type = type, .l_whence = SEEK_SET};
  return TEMP_FAILURE_RETRY(fcntl(descriptor, command, &wholeFile)) == 0;
}
bool lockIfAlone(int descriptor) { return lockFile(descriptor, F_WRLCK, F_OFD_SETLK); }
bool lockAsUser(int descriptor) { return lockFile(descriptor, F_RDLCK, F_OFD_SETLKW); }

bool isOursAlone(int descriptor) {
  const auto file = platform::FileStatus::of(descriptor);
  return file && file.st_uid == geteuid() && (file.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

bool stillHasItsName(int descriptor) { return platform::FileStatus::of(descriptor).st_nlink > 0; }

}  // namespace

SharedMemory::SharedMemory(std::string_view name, size_t size,
                           const std::function<void(void*)>& setUp)
    : fileName_(fileNameOf(name)), size_(size) {
  const NoCancellation noCancellation;
  Outcome outcome;
  do {
    outcome = open(setUp);
    if (outcome != Outcome::kOpened) close();
  } while (outcome == Outcome::kTryAgain);
}

SharedMemory::Outcome SharedMemory::open(const std::function<void(void*)>& setUp) {
  descriptor_ = shm_open(fileName_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR);
  if (descriptor_ < 0 || !isOursAlone(descriptor_)) return Outcome::kRefused;
  const bool isAlone = lockIfAlone(descriptor_);
  if (!isAlone && !lockAsUser(descriptor_)) return Outcome::kRefused;
  if (!stillHasItsName(descriptor_)) return Outcome::kTryAgain;  // its last user has just left

  char isSetUp = 0;
  if (isAlone) {
    if (ftruncate(descriptor_, 0) != 0 || posix_fallocate(descriptor_, 0, size_) != 0)
      return Outcome::kRefused;
  } else if (pread(descriptor_, &isSetUp, 1, size_) != 1) {
    return Outcome::kTryAgain;  // the first user died while setting up
  }
  void* const mapped = mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor_, 0);
  if (mapped == MAP_FAILED) return Outcome::kRefused;
  data_ = mapped;
  if (isAlone) {
    setUp(data_);
    isSetUp = 1;
    if (pwrite(descriptor_, &isSetUp, 1, size_) != 1 || !lockAsUser(descriptor_))
      return Outcome::kRefused;
  }
  return Outcome::kOpened;
}

void SharedMemory::close() {
  if (data_) munmap(data_, size_);
  if (descriptor_ >= 0) ::close(descriptor_);
  data_ = nullptr;
  descriptor_ = -1;
}

SharedMemory::~SharedMemory() {
  if (!data_) return;
  const NoCancellation noCancellation;
  // A forked process shares our descriptor and its lock; only a new one tells whether we are alone.
  close();
  descriptor_ = shm_open(fileName_.c_str(), O_RDWR | O_CLOEXEC, 0);
  if (descriptor_ >= 0 && lockIfAlone(descriptor_) && stillHasItsName(descriptor_))
    shm_unlink(fileName_.c_str());
  close();
}

}  // namespace hostlayer
