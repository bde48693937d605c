#include "engine/distributed/odbc/cancel_watch.h"

#include <unistd.h>

#include <new>

#include "platform/no_signals.h"

namespace engine {

CancelWatch::~CancelWatch() {
  leaveThreadOfParent();
  if (!thread_.joinable()) return;
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  wake_.notify_one();
  thread_.join();
}

void CancelWatch::begin(DamStmt& statement, SQLHSTMT handle) {
  leaveThreadOfParent();
  if (!thread_.joinable()) {
    process_ = getpid();
    const platform::NoSignals noSignals;
    thread_ = std::thread(&CancelWatch::watch, this);
  }
  const std::lock_guard lock(mutex_);
  cancelled_ = &statement.cancelled;
  deadline_ = statement.deadline;
  handle_ = handle;
  ++calls_;
  if (std::exchange(asleep_, false)) wake_.notify_one();
}

bool CancelWatch::end() {
  const std::lock_guard lock(mutex_);
  cancelled_ = nullptr;
  return std::exchange(fired_, false);
}

// A forked process, such as a daemon, inherits the watch but not its thread. That can't be joined
// there, and the destructor of a condition that it waits for would wait for it for ever. So they
// are begun anew without being destroyed.
void CancelWatch::leaveThreadOfParent() {
  if (!thread_.joinable() || process_ == getpid()) return;
  new (&thread_) std::thread;
  new (&mutex_) std::mutex;
  new (&wake_) std::condition_variable;
}

// The lock is held during SQLCancel, so the handle can't be freed or used again under it. The
// cancel is repeated, since one that comes before the driver has sent its text is lost.
void CancelWatch::watch() {
  constexpr std::chrono::milliseconds kInterval(50);
  std::unique_lock lock(mutex_);
  while (!wake_.wait_for(lock, kInterval, [&] { return stopping_; })) {
    if (!cancelled_) {
      asleep_ = true;
      wake_.wait(lock, [&] { return !asleep_ || stopping_; });
    } else if (*cancelled_ || (deadline_ && coarseMilliseconds() > deadline_)) {
      odbc().Cancel(cancelledInstead ? cancelledInstead : handle_);
      if (std::exchange(fired_, true) && prepareOtherCancel) cancelOtherwise(lock);
    }
  }
}

// Without the lock the call can end meanwhile, even if the database lets nobody else in.
void CancelWatch::cancelOtherwise(std::unique_lock<std::mutex>& lock) {
  const uint64_t call = calls_;
  lock.unlock();
  const std::function<void()> cancel = prepareOtherCancel();
  lock.lock();
  if (cancel && cancelled_ && calls_ == call) cancel();
}

}  // namespace engine
