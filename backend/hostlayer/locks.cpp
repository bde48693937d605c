// Critical sections, and the reader/writer lock.
#include "hostlayer/locks.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <thread>
#include <utility>

#include "backend/hostlayer/waiting.h"

// Critical sections pair a mutex with a count of its holds, and whatever holds are left are
// released on destruction. The reader/writer lock instead keeps a map from threads to holds and
// two queues, all guarded by a mutex that is held only briefly. A thread that must wait sleeps on
// a condition variable of its own until the last holder's release passes the lock on, to a waiting
// writer first.
CriticalSection::~CriticalSection() {
  while (holds_ > 0) CriticalSection::Release();
}

// Only the holder writes the count, so it needs no atomic addition.
inline void CriticalSection::countHolds(int change) {
  holds_.store(holds_.load(std::memory_order_relaxed) + change, std::memory_order_relaxed);
}

void CriticalSection::Acquire() {
  mutex_.lock();
  countHolds(1);
}

void CriticalSection::Release() {
  // Must come before the unlocking. Afterwards another thread could be changing the count, and one
  // of the two changes would be lost.
  countHolds(-1);
  mutex_.unlock();
}

CriticalSectionExt::~CriticalSectionExt() = default;

bool CriticalSectionExt::Try() {
  if (!mutex_.try_lock()) return false;
  countHolds(1);
  return true;
}

// Tells whether any thread holds the section, not whether the caller does.
bool CriticalSectionExt::IsAcquired() const { return holds_ > 0; }

// A thread that has to wait queues up, and the thread that frees the lock makes it a holder. So the
// lock is never free while somebody waits, and nobody can slip in between.
class CriticalSectionRW::State {
 public:
  enum class Patience { kTry, kWait };

  bool read(Patience patience) {
    std::unique_lock lock(mutex_);
    const std::thread::id self = std::this_thread::get_id();
    // A thread that already holds the lock gets it again even while writers wait; otherwise it and
    // the writer would wait for each other. New readers queue behind waiting writers, so a stream
    // of readers can't keep those out.
    if (holds_.contains(self) || (!isWriting_ && waitingWriters_.empty())) {
      ++holds_[self];
      return true;
    }
    if (patience == Patience::kWait) waitIn(waitingReaders_, 1, lock);
    return patience == Patience::kWait;
  }

  bool write(Patience patience) {
    std::unique_lock lock(mutex_);
    const std::thread::id self = std::this_thread::get_id();
    const bool isHolder = holds_.contains(self);
    // True when nobody but the caller holds the lock.
    if (holds_.size() == (isHolder ? 1 : 0)) {
      if (isWriting_ || !isHolder) ++holds_[self];  // an upgrade adds no hold
      isWriting_ = true;
      return true;
    }
    if (patience == Patience::kTry) return false;
    // A reader that must wait gives up its holds and gets the same number back as a writer: 2
    // before, 2 after. Two readers upgrading at once therefore don't block each other, but another
    // writer may have changed the data in between.
    waitIn(waitingWriters_, isHolder ? holds_.extract(self).mapped() : 1, lock);
    return true;
  }

  void release() {
    const std::lock_guard lock(mutex_);
    const auto own = holds_.find(std::this_thread::get_id());
    // A release by a thread that holds nothing is ignored. An upgraded lock stays a writer's until
    // its last hold is gone.
    if (own == holds_.end() || --own->second > 0) return;
    holds_.erase(own);
    if (holds_.empty()) handOff();
  }

 private:
  struct Waiter {
    std::thread::id thread;
    int holds;
    bool isAdmitted = false;
    std::condition_variable admitted;
  };
  using Queue = std::deque<Waiter*>;

  static void waitIn(Queue& queue, int holds, std::unique_lock<std::mutex>& lock) {
    // The queue points to `waiter` on this thread's stack, so the wait mustn't be abandoned before
    // the thread is admitted.
    const hostlayer::NoCancellation noCancellation;
    Waiter waiter{std::this_thread::get_id(), holds};
    queue.push_back(&waiter);
    waiter.admitted.wait(lock, [&] { return waiter.isAdmitted; });
  }

  void handOff() {
    isWriting_ = !waitingWriters_.empty();
    Queue& queue = isWriting_ ? waitingWriters_ : waitingReaders_;
    if (queue.empty()) return;
    Waiter& next = *queue.front();
    queue.pop_front();
    // The hold is entered on the waiter's behalf before it wakes, so no other thread finds the
    // lock free.
    holds_[next.thread] = next.holds;
    next.isAdmitted = true;
    // Notified with the mutex held: the waiter can't return and destroy its condition variable
    // before this call is done.
    next.admitted.notify_one();
  }

  std::mutex mutex_;
  std::map<std::thread::id, int> holds_;  // of the readers, or of the one writer
  bool isWriting_ = false;
  Queue waitingReaders_;
  Queue waitingWriters_;
};

CriticalSectionRW::CriticalSectionRW() : state_(std::make_unique<State>()) {}
CriticalSectionRW::~CriticalSectionRW() = default;

// Without a mode given, the lock is taken for writing.
void CriticalSectionRW::Acquire() { AcquireWrite(); }
void CriticalSectionRW::Release() { state_->release(); }
bool CriticalSectionRW::TryRead() { return state_->read(State::Patience::kTry); }
bool CriticalSectionRW::TryWrite() { return state_->write(State::Patience::kTry); }
void CriticalSectionRW::AcquireRead() { state_->read(State::Patience::kWait); }
void CriticalSectionRW::AcquireWrite() { state_->write(State::Patience::kWait); }
