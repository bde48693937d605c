// Taking the folder's lock. flock can't wait for a limited time, so a waiter asks again and again,
// and looks at its statement in between.
//
// flock keeps no queue either: readers that overlap would keep a writer out for ever. So a waiter
// claims the next turn, and whoever comes later lets it go first. The claim is a shared record lock
// on the folder, which excludes nobody but can be seen. Only fairness depends on it.
//
// When only strangers hold the folder's lock, a writer takes a detour: the lock of a file in the
// folder, which only those who may write there can make. Whoever gets the folder's lock meanwhile
// sees the claim and that file, and waits. Readers can't leave such a mark, and may be strangers
// themselves. So a writer first gives those who are at it time to end, and a reader that took
// longer finds out.
#include "engine/storage/folder_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "engine/base/errors.h"
#include "engine/base/statement.h"
#include "engine/base/strings.h"
#include "platform/access_list.h"
#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/lock_holders.h"
#include "platform/paths.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kFirstPause = 20us, kLongestPause = 1000us;
// For whoever has no statement, and so no time-out.
constexpr auto kLongestWait = 15s;

// Whoever has claimed the turn may have been stopped, so nobody stands back for good.
constexpr int kMostPausesForAnother = 100;
constexpr auto kDeafnessToClaims = 10s;

constexpr auto kBetweenJudgements = 50ms, kLongForReaders = 1000ms;
// After a stranger has been found, who will hardly be gone at the next statement.
constexpr auto kAlert = 10s;

constexpr char kDetour[] = ".detour", kLastDetour[] = ".detour.last";
constexpr auto kTimeForReaders = 200ms;
// From one detour to the next. All who wait look round at least once in it, so that busy writers
// don't keep the others out.
constexpr auto kTimeForOthers = kBetweenJudgements * 3 / 2;

std::atomic<Clock::time_point> alertUntil{Clock::time_point()};
bool isAlert() { return Clock::now() < alertUntil.load(); }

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

timespec fileTime() {
  timespec now;
  clock_gettime(CLOCK_REALTIME_COARSE, &now);
  return now;
}

auto durationOf(const timespec& time) {
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

bool mayWriteIn(const platform::Account& account, const std::string& folder) {
  if (platform::mayWrite(account, folder)) return true;
  using Entries = std::filesystem::recursive_directory_iterator;
  std::error_code error;
  for (Entries entry(folder, std::filesystem::directory_options::skip_permission_denied, error);
       !error && entry != Entries(); entry.increment(error))
    if (platform::mayWrite(account, entry->path())) return true;
  return false;
}

}  // namespace

// Pauses, each time for longer.
class FolderLock::Wait {
 public:
  Wait(const platform::File& folder, DamStmt* statement) : folder_(folder), statement_(statement) {}

  void pause() {
    if (statement_ ? statement_->isAskedToStop() : Clock::now() > start_ + kLongestWait) fail();
    usleep(pause_.count());
    pause_ = std::min(2 * pause_, std::chrono::microseconds(kLongestPause));
  }

  // Now and then, since it takes a while to find out who holds a lock.
  bool isTimeToJudge() {
    if (Clock::now() < nextJudgement_) return false;
    nextJudgement_ = Clock::now() + kBetweenJudgements;
    return true;
  }
  bool isLong() const { return Clock::now() > start_ + kLongForReaders || isAlert(); }

 private:
  [[noreturn]] void fail() const {
    if (statement_ && statement_->cancelled) statement_->checkCancelAndTimeout();
    const auto holders = platform::lockHolders(folder_.descriptor());
    failWithText(
        Message::QueryTimeout,
        format("The time ran out while %s held the lock of the folder <%s>",
               holders.empty() ? "another process" : describe(holders.front()), folder_.path()));
  }

  const platform::File& folder_;
  DamStmt* const statement_;
  const Clock::time_point start_ = Clock::now();
  Clock::time_point nextJudgement_ = isAlert() ? start_ : start_ + kBetweenJudgements;
  std::chrono::microseconds pause_ = kFirstPause;
};

FolderLock::FolderLock(const std::string& folder, Purpose purpose, DamStmt* statement)
    : folder_(platform::File::tryOpen(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY)),
      purpose_(purpose) {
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

  since_ = fileTime();
  if (!tryLock() || isTurnClaimed(folder_)) waitForTurn(statement);
  held_ = true;
  outer_ = std::exchange(innermostLock, this);
}

bool FolderLock::tryLock() {
  return folder_.tryLock(purpose_ == kRead ? platform::File::Lock::kShared
                                           : platform::File::Lock::kExclusive);
}

void FolderLock::waitForTurn(DamStmt* statement) {
  static std::atomic<Clock::time_point> deafToClaimsUntil{Clock::time_point()};
  folder_.unlock();
  Wait turn(folder_, statement);
  for (int pauses = 0; isTurnClaimed(folder_) && Clock::now() > deafToClaimsUntil.load();
       ++pauses) {
    if (pauses == kMostPausesForAnother) deafToClaimsUntil = Clock::now() + kDeafnessToClaims;
    turn.pause();
  }
  recordLock(folder_, F_OFD_SETLK, F_RDLCK);  // our own claim
  try {
    for (Wait wait(folder_, statement); !tryTake(wait);) wait.pause();
  } catch (...) {
    recordLock(folder_, F_OFD_SETLK, F_UNLCK);
    throw;
  }
  // On a detour it stays, so that whoever gets the folder's lock looks round.
  if (!detour_) recordLock(folder_, F_OFD_SETLK, F_UNLCK);
}

bool FolderLock::tryTake(Wait& wait) {
  since_ = fileTime();
  if (!tryLock())
    return wait.isTimeToJudge() && isOnlyHeldByStrangers(wait) &&
           (purpose_ == kRead ? !isDetourInUse() : tryDetour(wait));
  if (!isDetourInUse()) return true;
  folder_.unlock();
  return false;
}

bool FolderLock::isOnlyHeldByStrangers(const Wait& wait) const {
  const auto holders = platform::lockHolders(folder_.descriptor());
  const auto isStranger = [&](const platform::LockHolder& holder) {
    return holder.process != getpid() &&
           (holder.isDead || (holder.account && !mayWriteIn(*holder.account, folder_.path())));
  };
  if (holders.empty() || !std::ranges::all_of(holders, isStranger)) return false;
  // An ordinary reader's lock is a shared one, and soon gone.
  if (!wait.isLong() && std::ranges::none_of(holders, &platform::LockHolder::isExclusive))
    return false;
  alertUntil = Clock::now() + kAlert;
  return true;
}

std::string FolderLock::pathOf(const char* name) const {
  return platform::joinPath(platform::pathOfDescriptor(folder_.descriptor()), name);
}

bool FolderLock::isDetourInUse() const {
  if (faccessat(folder_.descriptor(), kDetour, F_OK, 0) != 0) return false;
  // One that a killed process has left is cleared away by the first who may.
  if (const auto left = lockedDetour()) {
    leaveDetour();
    return false;
  }
  const auto file = platform::File::tryOpen(pathOf(kDetour), O_PATH | O_NOFOLLOW);
  return file && !platform::lockHolders(file.descriptor()).empty();
}

// The file, if nobody else has locked it.
platform::File FolderLock::lockedDetour() const {
  const std::string path = pathOf(kDetour);
  platform::File file = platform::File::tryOpen(path, O_RDWR | O_NOFOLLOW);
  const bool isOurs =
      file && platform::changeFileLock(file.descriptor(), LOCK_EX | LOCK_NB) &&
      platform::FileStatus::ofEntry(path).isSameFile(platform::FileStatus::of(file.descriptor()));
  return isOurs ? std::move(file) : platform::File();
}

// Readers that have been slow look for the new name.
void FolderLock::leaveDetour() const {
  rename(pathOf(kDetour).c_str(), pathOf(kLastDetour).c_str());
}

bool FolderLock::tryDetour(Wait& wait) {
  const auto last = platform::FileStatus::ofEntry(pathOf(kLastDetour));
  // A file's time can be a little ahead of the clock.
  const auto sinceLast = durationOf(fileTime()) - durationOf(last.st_ctim);
  if (last && std::chrono::abs(sinceLast) < kTimeForOthers) return false;
  // It is locked before anybody can see it.
  platform::File made = platform::File::tryOpen(folder_.path(), O_RDWR | O_TMPFILE, 0600);
  if (!made || !platform::changeFileLock(made.descriptor(), LOCK_EX | LOCK_NB)) return false;
  // The folder's other writers may have to clear it away.
  const auto folder = platform::FileStatus::of(folder_.descriptor());
  if (fchown(made.descriptor(), -1, folder.st_gid) == 0)
    fchmod(made.descriptor(), S_IRUSR | S_IWUSR | (folder.st_mode & (S_IWGRP | S_IWOTH)) * 3);
  if (linkat(AT_FDCWD, platform::pathOfDescriptor(made.descriptor()).c_str(), AT_FDCWD,
             pathOf(kDetour).c_str(), AT_SYMLINK_FOLLOW) != 0)
    return false;
  try {
    std::this_thread::sleep_for(kTimeForReaders);
    // Somebody may have got the folder's lock just before he could see us.
    while (!folder_.tryLock(platform::File::Lock::kExclusive) && !isOnlyHeldByStrangers(wait))
      wait.pause();
  } catch (...) {
    leaveDetour();
    throw;
  }
  detour_ = std::move(made);
  return true;
}

void FolderLock::confirm() const {
  if (!held_ || purpose_ != kRead || durationOf(fileTime()) - durationOf(since_) < kTimeForReaders)
    return;
  const auto last = platform::FileStatus::ofEntry(pathOf(kLastDetour));
  if (isDetourInUse() || (last && durationOf(last.st_ctim) >= durationOf(since_)))
    failWithText(Message::General,
                 format("The folder <%s> was changed while a file was being opened. Try again.",
                        folder_.path()));
}

FolderLock::~FolderLock() {
  if (!held_) return;
  FolderLock** link = &innermostLock;
  while (*link != this) link = &(*link)->outer_;
  *link = outer_;
  if (detour_) {
    leaveDetour();
    recordLock(folder_, F_OFD_SETLK, F_UNLCK);
  }
  // Closing is not enough: a child forked meanwhile shares the descriptor.
  platform::changeFileLock(folder_.descriptor(), LOCK_UN);
}

}  // namespace engine
