// The file ends in one more byte, which says that the setting up was finished.
#include "backend/hostlayer/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <filesystem>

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

bool isOursAlone(const platform::FileStatus& file) {
  return file && file.st_uid == geteuid() && (file.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

// Everybody may make files in /dev/shm, but only we in a folder of ours. Its name is "tabulon-UID",
// with a number behind it if another user has been there first. A folder that exists is taken even
// when a lower number has become free, since other processes use it.
std::string ownFolder() {
  std::string plain = "/dev/shm/tabulon-" + std::to_string(geteuid());
  const auto isOurs = [](const std::string& folder) {
    const auto status = platform::FileStatus::ofEntry(folder);
    return status.isFolder() && isOursAlone(status);
  };
  if (isOurs(plain)) return plain;
  std::string found;
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator("/dev/shm", ignored)) {
    const std::string path = entry.path();
    if (path.starts_with(plain + ".") && (found.empty() || path < found) && isOurs(path))
      found = path;
  }
  if (!found.empty()) return found;
  std::string folder = plain;
  for (int number = 1; mkdir(folder.c_str(), S_IRWXU) != 0 && errno == EEXIST && !isOurs(folder);)
    folder = plain + "." + std::to_string(number++);
  return folder;
}

// "mutex-a/b" is "mutex-a%2Fb".
std::string fileNameOf(std::string_view name) {
  std::string fileName;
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

bool stillHasItsName(int descriptor) { return platform::FileStatus::of(descriptor).st_nlink > 0; }

}  // namespace

SharedMemory::SharedMemory(std::string_view name, size_t size,
                           const std::function<void(void*)>& setUp)
    : path_(ownFolder() + "/" + fileNameOf(name)), size_(size) {
  const NoCancellation noCancellation;
  Outcome outcome;
  do {
    errno = EACCES;  // of a file that isn't ours alone
    outcome = open(setUp);
    if (outcome == Outcome::kRefused) error_ = errno;
    if (outcome != Outcome::kOpened) close();
  } while (outcome == Outcome::kTryAgain);
}

SharedMemory::Outcome SharedMemory::open(const std::function<void(void*)>& setUp) {
  constexpr int kFlags = O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW;
  descriptor_ = ::open(path_.c_str(), kFlags, S_IRUSR | S_IWUSR);
  if (descriptor_ < 0 || !isOursAlone(platform::FileStatus::of(descriptor_)))
    return Outcome::kRefused;
  const bool isAlone = lockIfAlone(descriptor_);
  if (!isAlone && !lockAsUser(descriptor_)) return Outcome::kRefused;
  if (!stillHasItsName(descriptor_)) return Outcome::kTryAgain;  // its last user has just left

  char isSetUp = 0;
  if (isAlone) {
    if (ftruncate(descriptor_, 0) != 0 || (errno = posix_fallocate(descriptor_, 0, size_)) != 0)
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
  descriptor_ = ::open(path_.c_str(), O_RDWR | O_CLOEXEC);
  if (descriptor_ >= 0 && lockIfAlone(descriptor_) && stillHasItsName(descriptor_))
    unlink(path_.c_str());
  close();
}

}  // namespace hostlayer
