// An object with a thread of its own, and a server whose thread works through a queue.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

namespace hostlayer {
class ThreadControl;
}

using VUString = std::string;

#pragma GCC visibility push(default)

// Override `Run` and call `Start`. Make `Run` return before the object is destroyed. Once
// `HasThread` is false or a wait has succeeded, the thread doesn't touch the object again.
class ThreadHot {
 public:
  static constexpr unsigned kNoTimeLimit = 0xFFFFFFFF;

  ThreadHot();
  ThreadHot(const ThreadHot&) = delete;
  ThreadHot& operator=(const ThreadHot&) = delete;
  // Waits up to 3 seconds for the thread.
  virtual ~ThreadHot();

  // False when the object has a thread, or none can be made. The argument has no effect.
  bool Start(std::uint64_t = 0);
  // Adopts the calling thread. False when the object has or has had one.
  bool Attach();
  bool HasThread() const;

  // Cancels the thread, which unwinds at its next wait, sleep or I/O: a `catch (...)` in it has to
  // throw again. False when there is no thread, or it hasn't ended within 3 seconds.
  virtual bool Terminate();

  // Whether no thread is left after at most 3 seconds, or the time given.
  bool WaitForStop();
  bool WaitForStop(unsigned milliseconds);
  // Whether all threads ended in time; false when none of the objects has one.
  static bool WaitForMultipleThreads(ThreadHot* const* threads, int count,
                                     unsigned milliseconds = kNoTimeLimit);

  // The thread stands still, wherever it is, until each `Suspend` has had its `Resume`. False
  // without a thread. The first `Suspend` installs a handler for the signal SIGRTMAX - 3.
  bool Suspend();
  bool Resume();

  // With auto-delete the object deletes itself when `Run` returns.
  void SetAutoDelete(bool autoDelete);
  bool IsAutoDelete() const;

  // A hook for subclasses; does nothing here.
  virtual void WriteLog(const VUString& text) const;

 protected:
  // The thread's body, which calls `Run`.
  virtual unsigned Entry();
  // The work; returns 0 here.
  virtual unsigned Run();

 private:
  friend class RunnableServer;
  const std::shared_ptr<hostlayer::ThreadControl> control_;
};

class RunnableRequest {
 public:
  virtual ~RunnableRequest();
  virtual void Execute() = 0;
};

// Executes requests one by one, oldest first. Any thread may call.
class RunnableServer : public ThreadHot {
 public:
  RunnableServer();
  ~RunnableServer() override;

  // Returns whether the server is running.
  virtual bool Start();
  // Requests that haven't begun are deleted. False when the server wasn't running, or the worker
  // hasn't ended in time.
  virtual bool Stop(unsigned milliseconds);
  // Takes over the request. False, for null or a stopped server, leaves it with the caller.
  virtual bool Enqueue(RunnableRequest* request);
  bool Running() const;

 protected:
  // Waits for the next request, which the caller deletes. Null when the server is stopped.
  RunnableRequest* Dequeue();
  unsigned Run() override;

 private:
  bool stopRunning();

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::unique_ptr<RunnableRequest>> requests_;
  bool isRunning_ = false;
};

#pragma GCC visibility pop
