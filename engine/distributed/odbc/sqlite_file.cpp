#include "engine/distributed/odbc/sqlite_file.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <mutex>
#include <optional>
#include <sstream>

#include "platform/file.h"
#include "platform/text.h"

namespace engine {

// Connections may end later than whatever is destroyed as the program exits, so the list has
// nothing to destroy.
struct SqliteFile::Open {
  std::pair<dev_t, ino_t> identity;
  pid_t process;
  Open* next;
};

namespace {

using Identity = std::pair<dev_t, ino_t>;

std::optional<Identity> identityOf(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status)) return std::nullopt;
  return Identity(status.st_dev, status.st_ino);
}

// By which this process has a file open. Without /proc nobody can tell, and it gives -1.
std::optional<int> descriptorOf(const Identity& identity) {
  std::error_code error;
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd", error))
    if (identityOf(file.path()) == identity) return std::stoi(file.path().filename());
  return error ? std::optional(-1) : std::nullopt;
}

// Whether an empty log was so from the beginning. Otherwise its index, `-shm`, would tell whoever
// joins it how many pages the old file has.
bool isUnused(const std::string& index, const Identity& identity) {
  enum { kFrames = 4, kPages, kNumbers };
  std::array<uint32_t, kNumbers> head;
  const std::optional<int> own = descriptorOf(identity);
  const platform::File file = own ? platform::File() : platform::File::tryOpen(index);
  return pread(own.value_or(file.descriptor()), head.data(), sizeof head, 0) == sizeof head &&
         head[kFrames] == 0 && head[kPages] == 0;
}

constinit std::mutex openFilesMutex;
const int watchesForks =
    pthread_atfork([] { openFilesMutex.lock(); }, [] { openFilesMutex.unlock(); },
                   [] { openFilesMutex.unlock(); });

}  // namespace

constinit SqliteFile::Open* SqliteFile::first_ = nullptr;

std::string SqliteFile::pathIn(const std::string& connectString) {
  constexpr std::string_view kKeyword = "database=";
  const size_t found = platform::toLower(connectString).find(kKeyword);
  if (found == std::string::npos) return {};
  const size_t start = found + kKeyword.size();
  const std::string value = connectString.substr(start, connectString.find(';', start) - start);
  std::error_code error;  // SQLite's logs lie beside the file that a link leads to
  return std::filesystem::canonical(platform::trim(std::string_view(value), "{} "), error);
}

size_t SqliteFile::markIn(const std::string& connectString) {
  const auto identity = identityOf(pathIn(connectString));
  return identity ? identity->first * 31 + identity->second : 0;
}

// In WAL mode each connection has a lock on the file, and one on the last byte, 128, of `-shm`. The
// system's list of locks is asked, since to open and close a file here would end SQLite's own. A
// journal has no locks, but is only there while a change runs.
SqliteFile::OldLog SqliteFile::oldLogAt(const std::string& path) {
  const auto shared = identityOf(path + "-shm"), journal = identityOf(path + "-journal");
  if (!shared && !journal) return OldLog::kNone;
  const auto file = identityOf(path);
  if (!file || descriptorOf(*file)) return OldLog::kNone;
  if (journal && descriptorOf(*journal)) return OldLog::kInUse;
  if (!shared) return OldLog::kNone;
  // As `7: POSIX  ADVISORY  READ 5099 fe:00:5661013 128 128`.
  const auto inList = [](const Identity& each) { return ":" + std::to_string(each.second) + " "; };
  const std::string ofFile = inList(*file), ofShared = inList(*shared);
  const std::string ofProcess = " " + std::to_string(getpid()) + " ";
  std::istringstream locks(platform::tryReadFile("/proc/locks").value_or(""));
  bool isOpen = false, isIdle = true, isOnlyOurs = true;
  for (std::string line; std::getline(locks, line);) {
    if (line.find(ofFile) != line.npos) return OldLog::kNone;
    if (line.find(ofShared) == line.npos) continue;
    isOpen |= line.ends_with(" 128");
    isIdle &= line.ends_with(" 128 128");
    isOnlyOurs &= line.find(ofProcess) != line.npos;
  }
  if (!isOpen) return OldLog::kNone;
  std::error_code error;
  const auto size = std::filesystem::file_size(path + "-wal", error);
  return isIdle && (error || size == 0) && (isOnlyOurs || isUnused(path + "-shm", *shared))
             ? OldLog::kIdle
             : OldLog::kInUse;
}

SqliteFile::SqliteFile(const std::string& path) : path_(path) {
  const Identity identity = identityOf(path).value_or(Identity());
  const std::lock_guard lock(openFilesMutex);
  first_ = open_ = new Open{identity, getpid(), first_};
}

SqliteFile::~SqliteFile() {
  if (open_->process != getpid()) return;  // nobody can close it for a parent
  const std::lock_guard lock(openFilesMutex);
  Open** place = &first_;
  while (*place != open_) place = &(*place)->next;
  *place = open_->next;
  delete open_;
}

bool SqliteFile::isInherited() const {
  const std::lock_guard lock(openFilesMutex);
  for (const Open* file = first_; file; file = file->next)
    if (file->identity == open_->identity && file->process != getpid()) return true;
  return false;
}

bool SqliteFile::isReplaced() const {
  const std::optional<Identity> present = identityOf(path_);
  return present && *present != open_->identity;
}

// The list lacks the locks of other containers, which must not lose their changes.
bool SqliteFile::hasLeftLog() const {
  if (oldLogAt(path_) == OldLog::kNone) return false;
  const platform::File file = platform::File::tryOpen(path_);
  struct flock lock = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
  return file && fcntl(file.descriptor(), F_GETLK, &lock) == 0 && lock.l_type == F_UNLCK;
}

bool SqliteFile::isReallyOpen() const { return descriptorOf(open_->identity).has_value(); }

}  // namespace engine
