// Taking the folder's lock. flock can't wait for a limited time, so a waiter asks again and again,
// and looks at its statement in between.
#include "engine/catalog/folder_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "engine/base/statement.h"

namespace engine {
namespace {

constexpr unsigned kFirstPauseMicroseconds = 20;
constexpr unsigned kLongestPauseMicroseconds = 1000;

thread_local FolderLock* innermostLock = nullptr;

}  // namespace

FolderLock::FolderLock(const std::string& folder, Purpose purpose, DamStmt* statement)
    : folder_(platform::File::tryOpen(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY)) {
  struct stat status;
  if (!folder_ || fstat(folder_.descriptor(), &status) != 0) {
    if (purpose == kChange) fail(Message::CannotOpenFile, folder, errno);
    return;
  }
  device_ = status.st_dev;
  inode_ = status.st_ino;
  for (const FolderLock* held = innermostLock; held; held = held->outer_)
    if (held->device_ == device_ && held->inode_ == inode_) return;

  const auto kind =
      purpose == kRead ? platform::File::Lock::kShared : platform::File::Lock::kExclusive;
  for (unsigned pause = kFirstPauseMicroseconds; !folder_.tryLock(kind);
       pause = std::min(2 * pause, kLongestPauseMicroseconds)) {
    if (statement) statement->checkCancelAndTimeout();
    usleep(pause);
  }
  held_ = true;
  outer_ = std::exchange(innermostLock, this);
}

FolderLock::~FolderLock() {
  if (!held_) return;
  FolderLock** link = &innermostLock;
  while (*link != this) link = &(*link)->outer_;
  *link = outer_;
  // Closing is not enough: a child forked meanwhile shares the descriptor.
  flock(folder_.descriptor(), LOCK_UN);
}

}  // namespace engine
