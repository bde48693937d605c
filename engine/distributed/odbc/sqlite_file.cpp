/*
 * Keeps one list, shared by the process, of the SQLite files it has open, each with its device,
 * inode and process number. A constructor adds an entry and the destructor unlinks it, both under
 * one mutex. A fork copies the list, so a child knows its parent's entries by their process
 * number.
 */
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

constinit std::mutex openFilesMutex;
// Holding the mutex across a fork keeps the child from inheriting it locked by a thread that it
// lacks, or a half-changed list.
const int watchesForks =
    pthread_atfork([] { openFilesMutex.lock(); }, [] { openFilesMutex.unlock(); },
                   [] { openFilesMutex.unlock(); });

}  // namespace

constinit SqliteFile::Open* SqliteFile::first_ = nullptr;

size_t SqliteFile::markIn(const std::string& connectString) {
  constexpr std::string_view kKeyword = "database=";
  const size_t found = platform::toLower(connectString).find(kKeyword);
  if (found == std::string::npos) return 0;
  const size_t start = found + kKeyword.size();
  // Without a ';' the count is huge, and substr stops at the end. "Database={/a.db};X=1" gives
  // "{/a.db}", trimmed below.
  const std::string value = connectString.substr(start, connectString.find(';', start) - start);
  const auto identity = identityOf(std::string(platform::trim(std::string_view(value), "{} ")));
  return identity ? identity->first * 31 + identity->second : 0;
}

SqliteFile::SqliteFile(const std::string& path) : path_(path) {
  const Identity identity = identityOf(path).value_or(Identity());
  const std::lock_guard lock(openFilesMutex);
  first_ = open_ = new Open{identity, getpid(), first_};
}

SqliteFile::~SqliteFile() {
  // The entry stays in the child's list, so isInherited() still finds it for later connections.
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
  // A name that is gone counts as not replaced.
  return present && *present != open_->identity;
}

// Without /proc nobody can tell.
bool SqliteFile::isReallyOpen() const {
  // stat follows these links to the open files themselves, even renamed ones.
  std::error_code error;
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd", error))
    if (identityOf(file.path()) == open_->identity) return true;
  return bool(error);
}

}  // namespace engine
