#include "engine/storage/change_mark.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <random>

#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/file_system.h"
#include "platform/lock_holders.h"
#include "platform/paths.h"

namespace engine {
namespace {

constexpr char kMarkFile[] = ".change";

bool changeRecordLock(const platform::File& file, short kind) {
  struct flock request {};
  request.l_type = kind;
  return fcntl(file.descriptor(), F_OFD_SETLK, &request) == 0;
}

}  // namespace

platform::File makeWritersFile(const platform::File& folder, const char* name) {
  const std::string place = platform::pathOfDescriptor(folder.descriptor());
  const std::string path = platform::joinPath(place, name);
  std::string draft;
  platform::File made = platform::File::tryOpen(place, O_RDWR | O_TMPFILE, 0600);
  if (!made) {  // not every file system can make a file without a name
    draft = path + '-' + std::to_string(std::random_device()());
    made = platform::File::tryOpen(draft, O_RDWR | O_CREAT | O_EXCL, 0600);
  }
  if (!made) return {};
  const bool isLocked = platform::changeFileLock(made.descriptor(), LOCK_EX | LOCK_NB);
  const auto like = platform::FileStatus::of(folder.descriptor());
  if (fchown(made.descriptor(), -1, like.st_gid) == 0)
    fchmod(made.descriptor(), S_IRUSR | S_IWUSR | (like.st_mode & (S_IWGRP | S_IWOTH)) * 3);
  const std::string from = draft.empty() ? platform::pathOfDescriptor(made.descriptor()) : draft;
  const bool isNamed =
      isLocked && linkat(AT_FDCWD, from.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0;
  if (!draft.empty()) unlink(draft.c_str());
  return isNamed ? std::move(made) : platform::File();
}

std::string ChangeMark::path() const {
  return platform::joinPath(platform::pathOfDescriptor(folder_.descriptor()), kMarkFile);
}

bool ChangeMark::tryTake() {
  if (file_) return true;
  if (!isOnNetwork_ && !platform::areProcessesHidden()) return true;
  const std::string path = this->path();
  const auto open = [&] { return platform::File::tryOpen(path, O_RDWR | O_NOFOLLOW | O_NONBLOCK); };
  platform::File file = open();
  bool isNew = false;
  if (!file && errno == ENOENT) {
    isNew = static_cast<bool>(makeWritersFile(folder_, kMarkFile));  // or another does so
    file = open();
  }
  if (!file) return true;
  if (changeRecordLock(file, F_WRLCK)) {
    unshared_.emplace(file.descriptor());
    file_ = std::move(file);
  } else if (errno == EAGAIN || errno == EACCES) {
    return false;
  }
  if (!isOnNetwork_ || (file_ && platform::isLockedOnServer(file_.descriptor()))) return true;
  if (!claim_) claim_.emplace(path, folder_, isNew);
  if (claim_->tryTake()) return true;
  leave();
  return false;
}

void ChangeMark::leave() {
  if (!file_) return;
  changeRecordLock(file_, F_UNLCK);  // closing is not enough, as for the folder's lock
  unshared_.reset();
  file_ = {};
}

bool ChangeMark::isTaken() const {
  return platform::isRecordLocked(platform::FileStatus::ofEntry(path()));
}

}  // namespace engine
