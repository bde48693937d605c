// Taking the folder's lock. flock can't wait for a limited time, so a waiter asks again and again,
// and looks at its statement in between.
//
// flock keeps no queue either: readers that overlap would keep a writer out for ever. So a waiter
// claims the next turn, and whoever comes later lets it go first. The claim is a shared record lock
// on the folder, which excludes nobody but can be seen. Only fairness depends on it.
#include "engine/storage/folder_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>

#include "engine/base/statement.h"
#include "platform/file_status.h"

namespace engine {
namespace {

constexpr unsigned kFirstPauseMicroseconds = 20;
constexpr unsigned kLongestPauseMicroseconds = 1000;

// Whoever has claimed the turn may have been stopped, so nobody stands back for good.
constexpr int kMostPausesForAnother = 100;

thread_local FolderLock* innermostLock = nullptr;

// Returns the kind of lock that is in the way, for the command that asks.
int recordLock(const platform::File& folder, int command, short kind) {
  struct flock request {};
  request.l_type = kind;
  return fcntl(folder.descriptor(), command, &request) == 0 ? request.l_type : F_UNLCK;
}

bool isTurnClaimed(const platform::File& folder) {
  return recordLock(folder, F_OFD_GETLK, F_WRLCK) != F_UNLCK;
}

class Claim {
 public:
  explicit Claim(const platform::File& folder) : folder_(folder) {
    recordLock(folder_, F_OFD_SETLK, F_RDLCK);
  }
  Claim(const Claim&) = delete;
  ~Claim() { recordLock(folder_, F_OFD_SETLK, F_UNLCK); }

 private:
  const platform::File& folder_;
};

// Pauses, each time for longer, until `done` says so.
template <class Done>
void waitUntil(DamStmt* statement, Done done) {
  for (unsigned pause = kFirstPauseMicroseconds; !done();
       pause = std::min(2 * pause, kLongestPauseMicroseconds)) {
    if (statement) statement->checkCancelAndTimeout();
    usleep(pause);
  }
}

}  // namespace

FolderLock::FolderLock(const std::string& folder, Purpose purpose, DamStmt* statement)
    : folder_(platform::File::tryOpen(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY)) {
  const auto status =
      folder_ ? platform::FileStatus::of(folder_.descriptor()) : platform::FileStatus();
  if (!status) {
    if (purpose == kChange) fail(Message::CannotOpenFile, folder, errno);
    return;
  }
  device_ = status.st_dev;
  inode_ = status.st_ino;
  for (const FolderLock* held = innermostLock; held; held = held->outer_)
    if (held->device_ == device_ && held->inode_ == inode_) return;

  const auto kind =
      purpose == kRead ? platform::File::Lock::kShared : platform::File::Lock::kExclusive;
  int pauses = 0;
  waitUntil(statement,
            [&] { return pauses++ == kMostPausesForAnother || !isTurnClaimed(folder_); });
  if (!folder_.tryLock(kind)) {
    const Claim claim(folder_);
    waitUntil(statement, [&] { return folder_.tryLock(kind); });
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
  platform::changeFileLock(folder_.descriptor(), LOCK_UN);
}

}  // namespace engine
