// Mutexes and events, which the processes of one user can share under a name, and sleeping.
//
// Any text can be a name; a mutex and an event of the same name have nothing to do with each other.
// A named object lasts while some process has it open, and then starts afresh. If the system
// refuses to make it, waits return at once and signals do nothing; the system's log says why.
//
// The threads of a process may use its static objects until it ends, also after `main` has
// returned.
#pragma once

#include <memory>
#include <mutex>

namespace hostlayer {
class SharedEvent;
class SharedMutex;
}  // namespace hostlayer

#pragma GCC visibility push(default)

// Its holder may acquire it again. A holder that dies frees it, and so does the end of its process.
class Mutex {
 public:
  class Lock {
   public:
    explicit Lock(Mutex& mutex) : mutex_(mutex) { mutex_.Acquire(); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
    virtual ~Lock() { mutex_.Release(); }

   private:
    Mutex& mutex_;
  };

  explicit Mutex(const char* name = nullptr);
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;
  virtual ~Mutex();

  void Acquire();
  void Release();

 private:
  std::shared_ptr<hostlayer::SharedMutex> mutex_;
};

// A manual-reset event lets all waiters pass until `Unsignal`; an auto-reset one lets one pass.
class SynchEvent {
 public:
  // A named event that is open already keeps its kind and its state.
  explicit SynchEvent(bool manualReset = true, bool signalled = false, const char* name = nullptr);
  SynchEvent(const SynchEvent&) = delete;
  SynchEvent& operator=(const SynchEvent&) = delete;
  virtual ~SynchEvent();

  void Signal();
  void Unsignal();
  void WaitForSignal();
  // Doesn't tell whether the time ran out. 0xFFFFFFFF is no limit.
  void WaitForSignal(unsigned milliseconds);

  // Signals, and returns when another thread has called `Reply` on this object. Callers are served
  // one after the other.
  void SignalAndWaitForReply();
  void Reply();

  // Identifies the event within this process; null when it could not be made.
  void* Handle() const { return event_.get(); }

 protected:
  // The event that carries the reply, made when missing. It lives until `ClearReplyEvent`.
  SynchEvent* ReplyEvent();
  void ClearReplyEvent();

 private:
  std::shared_ptr<hostlayer::SharedEvent> event_;
  std::mutex signalLock_;
  std::recursive_mutex replyLock_;
  std::unique_ptr<SynchEvent> reply_;
};

// 0 or less gives up the rest of the time slice.
extern "C" void DORV_msleep(int milliseconds);

#pragma GCC visibility pop
