#include "engine/distributed/odbc/sqlite_file.h"

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <mutex>
#include <optional>

#include "platform/text.h"

namespace engine {

// Connections may end later than whatever is destroyed as the program exits, so the list has
// nothing to destroy.
struct SqliteFile::Open {
  std::string path;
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

// Whether this process has the file open. Without /proc nobody can tell.
std::optional<bool> isOpenHere(const Identity& identity) {
  std::error_code error;
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd", error))
    if (identityOf(file.path()) == identity) return true;
  return error ? std::nullopt : std::optional(false);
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
  std::error_code error;
  return std::filesystem::canonical(platform::trim(std::string_view(value), "{} "), error);
}

size_t SqliteFile::markIn(const std::string& connectString) {
  const auto identity = identityOf(pathIn(connectString));
  return identity ? identity->first * 31 + identity->second : 0;
}

void SqliteFile::removeOldLogs(const std::string& path) {
  const std::optional<Identity> present = identityOf(path);
  const std::lock_guard lock(openFilesMutex);
  bool isReplaced = false;
  for (const Open* file = first_; present && file; file = file->next)
    isReplaced |= file->process == getpid() && file->path == path && file->identity != *present;
  if (!isReplaced || isOpenHere(*present) != false) return;
  for (const char* ending : {"-wal", "-shm", "-journal"}) {
    const std::string log = path + ending;
    const std::optional<Identity> identity = identityOf(log);
    if (identity && isOpenHere(*identity) == true) unlink(log.c_str());
  }
}

SqliteFile::SqliteFile(const std::string& path) : path_(path) {
  const Identity identity = identityOf(path).value_or(Identity());
  const std::lock_guard lock(openFilesMutex);
  first_ = open_ = new Open{path, identity, getpid(), first_};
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
  if (!present || *present == open_->identity) return false;
  removeOldLogs(path_);
  return true;
}

bool SqliteFile::isReallyOpen() const { return isOpenHere(open_->identity).value_or(true); }

}  // namespace engine
