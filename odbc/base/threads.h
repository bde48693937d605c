// A lock that its owner can switch off, and a thread that runs calls for other threads.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>

namespace odbc {

// A recursive lock, for std::lock_guard, which may be made without effect.
class KvCriticalSection {
 public:
  explicit KvCriticalSection(bool locking = true) : locking_(locking) {}

  void lock() {
    if (locking_) mutex_.lock();
  }
  bool try_lock() { return !locking_ || mutex_.try_lock(); }
  void unlock() {
    if (locking_) mutex_.unlock();
  }

 private:
  std::recursive_mutex mutex_;
  const bool locking_;
};

// Runs calls on one thread of its own, one at a time, for clients that must always be entered by
// the same thread.
class KvWorker {
 public:
  enum class State { kNew, kActive, kIdle, kClosed };

  ~KvWorker() { stop(); }

  // Makes the worker active, starting its thread the first time. False when it is closed, or when
  // no thread can be had; nothing is posted.
  [[nodiscard]] bool start();
  void idle();
  // Ends the thread, after the call that is running. The worker is closed for good.
  void stop();
  State state() const;

  // Runs `request` on the worker's thread, with the caller's error list as the current one, and
  // answers its result or passes its exception on. A call from that thread itself runs at once.
  // Answers -1 when there is no thread.
  int64_t call(const std::function<int64_t()>& request);

 private:
  void threadMain();

  std::mutex callerMutex_;  // held for the whole of a call
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  State state_ = State::kNew;
  std::function<void()> pending_;
  std::thread thread_;
  std::thread::id threadId_;
};

}  // namespace odbc
