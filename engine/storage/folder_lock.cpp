// Taking the folder's lock. flock can't wait for a limited time, so a waiter asks again and again,
// and looks at its statement in between.
//
// flock keeps no queue either: readers that overlap would keep a writer out for ever. So a waiter
// claims the next turn, and whoever comes later lets it go first. The claim is a shared record lock
// on the folder, which excludes nobody but can be seen. Only fairness depends on it.
//
// When only strangers hold the folder's lock, a writer takes a detour (lock_detour.h). Whoever gets
// the folder's lock meanwhile sees the claim and the detour, and waits. Readers can't leave such a
// mark, and may be strangers themselves. So a writer first gives those who are at it time to end,
// and a reader that took longer finds out.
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
#include "platform/file_status.h"
#include "platform/lock_holders.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kFirstPause = 20us, kLongestPause = 1000us;
// For whoever has no time-out: the usual one of a login, and what a large change may take.
constexpr auto kLongestWait = 15s, kLongestWaitForWork = 300s, kBetweenLooks = 1s;

// Whoever has claimed the turn may have been stopped, so nobody stands back for good.
constexpr int kMostPausesForAnother = 100;
constexpr auto kDeafnessToClaims = 10s;

constexpr auto kBetweenJudgements = 50ms, kLongForReaders = 1000ms;
// After a stranger has been found, who will hardly be gone at the next statement.
constexpr auto kAlert = 10s;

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

bool mayWriteIn(const platform::Account& account, const std::string& folder) {
  if (platform::hasRight(account, folder, W_OK)) return true;
  using Entries = std::filesystem::recursive_directory_iterator;
  std::error_code error;
  for (Entries entry(folder, std::filesystem::directory_options::skip_permission_denied, error);
       !error && entry != Entries(); entry.increment(error))
    if (platform::hasRight(account, entry->path(), W_OK)) return true;
  return false;
}

}  // namespace

// Pauses, each time for longer.
class FolderLock::Wait {
 public:
  Wait(const FolderLock& lock, DamStmt* statement) : lock_(lock), statement_(statement) {}

  void pause() {
    if (isOver()) fail();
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
  bool isOver() {
    if (statement_ && (statement_->deadline || statement_->cancelled))
      return statement_->isAskedToStop();
    const auto now = Clock::now();
    if (now < mayEnd_) return false;
    if (!statement_ || now > start_ + kLongestWaitForWork || !lock_.mark_.rival().empty())
      return true;
    mayEnd_ = now + kBetweenLooks;
    const auto holders = lock_.holders();
    return !holders.empty() && std::ranges::all_of(holders, &platform::LockHolder::isStopped);
  }

  [[noreturn]] void fail() const {
    if (statement_ && statement_->cancelled) statement_->checkCancelAndTimeout();
    const auto holders = lock_.holders();
    const std::string rival = lock_.mark_.rival();
    failWithText(Message::QueryTimeout,
                 formatted("The time ran out while %s held the lock of the folder <%s>",
                           !rival.empty()    ? "the machine " + rival
                           : holders.empty() ? "another process"
                                             : describe(holders.front()),
                           lock_.folder_.path()));
  }

  const FolderLock& lock_;
  DamStmt* const statement_;
  const Clock::time_point start_ = Clock::now();
  Clock::time_point mayEnd_ = start_ + kLongestWait;
  Clock::time_point nextJudgement_ = isAlert() ? start_ : start_ + kBetweenJudgements;
  std::chrono::microseconds pause_ = kFirstPause;
};

FolderLock::FolderLock(const std::string& folder, Purpose purpose, DamStmt* statement)
    : folder_(platform::File::tryOpen(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY)),
      unshared_(folder_.descriptor()),
      isOnNetwork_(platform::isOnNetwork(folder_.descriptor())),
      purpose_(purpose),
      mark_(folder_, isOnNetwork_),
      detour_(folder_) {
  const platform::FileStatus& status = unshared_.status();
  if (!status) {
    if (purpose == kChange) failToOpen(folder, folder_ ? errno : cause_);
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
  using enum platform::File::Lock;
  if (!folder_.tryLock(purpose_ == kRead ? kShared : kExclusive)) return false;
  if (purpose_ == kRead || mark_.tryTake()) return true;
  folder_.unlock();
  return false;
}

void FolderLock::waitForTurn(DamStmt* statement) {
  static std::atomic<Clock::time_point> deafToClaimsUntil{Clock::time_point()};
  unlock();
  Wait turn(*this, statement);
  for (int pauses = 0; isTurnClaimed(folder_) && Clock::now() > deafToClaimsUntil.load();
       ++pauses) {
    if (pauses == kMostPausesForAnother) deafToClaimsUntil = Clock::now() + kDeafnessToClaims;
    turn.pause();
  }
  recordLock(folder_, F_OFD_SETLK, F_RDLCK);  // our own claim
  try {
    for (Wait wait(*this, statement); !tryTake(wait);) wait.pause();
  } catch (...) {
    recordLock(folder_, F_OFD_SETLK, F_UNLCK);
    throw;
  }
  // On a detour it stays, so that whoever gets the folder's lock looks round.
  if (!detour_.isTaken()) recordLock(folder_, F_OFD_SETLK, F_UNLCK);
}

bool FolderLock::tryTake(Wait& wait) {
  since_ = fileTime();
  if (!tryLock())
    return wait.isTimeToJudge() && isOnlyHeldByStrangers(wait) &&
           (purpose_ == kRead ? !detour_.isInUse() : tryDetour(wait));
  if (!detour_.isInUse()) return true;
  unlock();
  return false;
}

void FolderLock::unlock() {
  mark_.leave();
  folder_.unlock();
}

std::vector<platform::LockHolder> FolderLock::holders() const {
  // While somebody is on the detour, it isn't the strangers that others wait for.
  const auto onDetour = detour_.holders();
  return onDetour.empty() || detour_.isTaken() ? platform::lockHolders(folder_.descriptor())
                                               : onDetour;
}

bool FolderLock::isOnlyHeldByStrangers(const Wait& wait) const {
  const auto holders = platform::lockHolders(folder_.descriptor());
  // Asked later, since whoever changes the folder locks that first.
  if (holders.empty() || mark_.isTaken()) return false;
  const auto isStranger = [&](const platform::LockHolder& holder) {
    return holder.process != getpid() &&
           (holder.isDead || holder.accounts.empty() ||
            std::ranges::any_of(holder.accounts, [&](const platform::Account& account) {
              return !mayWriteIn(account, folder_.path());
            }));
  };
  if (!std::ranges::all_of(holders, isStranger)) return false;
  // An ordinary reader's lock is a shared one, and soon gone.
  if (!wait.isLong() && std::ranges::none_of(holders, &platform::LockHolder::isExclusive))
    return false;
  alertUntil = Clock::now() + kAlert;
  return true;
}

bool FolderLock::tryDetour(Wait& wait) {
  if (!detour_.tryTake(kTimeForOthers)) return false;
  try {
    std::this_thread::sleep_for(kTimeForReaders);
    // Somebody may have got the folder's lock just before he could see us.
    while (!tryLock() && !(isOnlyHeldByStrangers(wait) && mark_.tryTake())) wait.pause();
  } catch (...) {
    detour_.leave();
    throw;
  }
  return true;
}

void FolderLock::confirm() const {
  if (held_ && purpose_ == kRead && timeSince(since_) >= kTimeForReaders &&
      detour_.hasBeenInUseSince(since_))
    failWithText(Message::General,
                 formatted("The folder <%s> was changed while a file was being opened. Try again.",
                           folder_.path()));
}

void FolderLock::confirmChange(std::string_view file) const {
  for (FolderLock* lock = innermostLock; lock; lock = lock->outer_)
    if (lock->device_ == device_ && lock->inode_ == inode_) lock->mark_.confirm(std::string(file));
}

template <class Question>
bool FolderLock::isAnyMark(Question question) const {
  for (const FolderLock* lock = innermostLock; lock; lock = lock->outer_)
    if (lock->device_ == device_ && lock->inode_ == inode_ && (lock->mark_.*question)())
      return true;
  return false;
}

bool FolderLock::mayBeLost() const { return isAnyMark(&ChangeMark::mayBeLost); }

bool FolderLock::mustShowWork() const { return isAnyMark(&ChangeMark::mustShowWork); }

void FolderLock::showWork() const {
  for (FolderLock* lock = innermostLock; lock; lock = lock->outer_)
    if (lock->device_ == device_ && lock->inode_ == inode_) lock->mark_.showWork();
}

FolderLock::~FolderLock() {
  if (!held_) return;
  FolderLock** link = &innermostLock;
  while (*link != this) link = &(*link)->outer_;
  *link = outer_;
  if (detour_.isTaken()) {
    detour_.leave();
    recordLock(folder_, F_OFD_SETLK, F_UNLCK);
  }
  mark_.leave();
  // Closing is not enough: a child forked meanwhile shares the descriptor.
  platform::changeFileLock(folder_.descriptor(), LOCK_UN);
}

}  // namespace engine
