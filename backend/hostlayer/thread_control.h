// All that a ThreadHot knows of its thread. The thread owns it together with the object, so that it
// can report its end, and others can wait for that, when the object is gone already.
#pragma once

#include <condition_variable>
#include <csignal>
#include <functional>
#include <memory>
#include <mutex>

#include "backend/hostlayer/waiting.h"

namespace hostlayer {

// How long a thread is given to end or to stand still.
inline constexpr unsigned kThreadPatienceMilliseconds = 3000;

class ThreadControl : public std::enable_shared_from_this<ThreadControl> {
 public:
  ~ThreadControl();

  // These fail while there is a thread; `adoptCaller` also when there has been one.
  bool start(std::function<void()> body);
  bool adoptCaller();

  bool hasThread() const;
  // Whether no thread is left by then. A thread that would wait for itself gets false at once.
  bool waitForEnd(Deadline deadline);

  // These fail without a thread.
  bool cancel();
  bool suspend();
  bool resume();

  std::atomic<bool> autoDelete = false;

 private:
  struct Launch;
  struct EndReporter;
  static void* run(void* launch);
  static void onSuspendSignal(int, siginfo_t* signal, void*);

  bool isCaller() const { return pthread_equal(thread_, pthread_self()); }
  void standStill(int resumptionsBefore);
  void setSuspensions(int count);

  mutable std::mutex mutex_;
  std::condition_variable ended_;
  pthread_t thread_{};
  bool hasThread_ = false;
  bool hasHadThread_ = false;
  bool isJoinable_ = false;
  std::atomic<int> suspensions_ = 0;
  std::atomic<int> stops_ = 0;        // how often the thread has come to stand still
  std::atomic<int> resumptions_ = 0;  // how often it was let go
};

}  // namespace hostlayer
