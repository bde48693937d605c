#include "engine/distributed/odbc/sqlite_file.h"

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <vector>

namespace engine {
namespace {

struct OpenFile {
  const SqliteFile* owner;
  std::pair<dev_t, ino_t> identity;
  pid_t process;
};

std::mutex openFilesMutex;
// Connections may end later than whatever is destroyed as the program exits.
std::vector<OpenFile>& openFiles = *new std::vector<OpenFile>;
const int watchesForks =
    pthread_atfork([] { openFilesMutex.lock(); }, [] { openFilesMutex.unlock(); },
                   [] { openFilesMutex.unlock(); });

}  // namespace

SqliteFile::SqliteFile(const std::string& path) {
  struct stat status = {};
  stat(path.c_str(), &status);
  identity_ = {status.st_dev, status.st_ino};
  const std::lock_guard lock(openFilesMutex);
  openFiles.push_back({this, identity_, getpid()});
}

SqliteFile::~SqliteFile() {
  const std::lock_guard lock(openFilesMutex);
  // Nobody can close it for a parent.
  std::erase_if(openFiles, [&](const OpenFile& file) {
    return file.owner == this && file.process == getpid();
  });
}

bool SqliteFile::isInherited() const {
  const std::lock_guard lock(openFilesMutex);
  return std::ranges::any_of(openFiles, [&](const OpenFile& file) {
    return file.identity == identity_ && file.process != getpid();
  });
}

}  // namespace engine
