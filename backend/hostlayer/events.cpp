// Mutexes and events. Their state is plain data that works at any address and outlives a process
// that dies in the middle of using it; so named and unnamed ones differ only in where it lies.
#include "hostlayer/events.h"

#include <dlfcn.h>

#include <map>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "backend/hostlayer/shared_memory.h"
#include "backend/hostlayer/waiting.h"
#include "platform/file.h"
#include "platform/system_log.h"

namespace hostlayer {
namespace {

// A mutex that its holder may take again, and that is free when its holder has died.
class RobustMutex {
 public:
  RobustMutex() {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    pthread_mutex_init(&mutex_, &attributes);
    pthread_mutexattr_destroy(&attributes);
  }

  void lock() {
    if (pthread_mutex_lock(&mutex_) == EOWNERDEAD) pthread_mutex_consistent(&mutex_);
  }
  void unlock() { pthread_mutex_unlock(&mutex_); }

 private:
  pthread_mutex_t mutex_;
};

class EventState {
 public:
  EventState(bool manualReset, bool signalled) : isManual_(manualReset), isSignalled_(signalled) {}

  void signal() {
    const std::lock_guard lock(mutex_);
    ++signals_;
    if (isManual_) {
      isSignalled_ = true;
      if (waiters_ > 0) wakeSleepers(signals_);
    } else {
      handOver();
    }
  }

  void unsignal() {
    const std::lock_guard lock(mutex_);
    isSignalled_ = false;
  }

  void wait(Deadline deadline) {
    std::unique_lock lock(mutex_);
    if (isSignalled_) {
      isSignalled_ = isManual_;
      return;
    }
    const Waiter waiter(*this, lock);
    const int signalsBefore = signals_;
    // A waiter passes for a signal that came while it waited, even if that has been reset since.
    while (isManual_ ? signals_ == signalsBefore : !takeSignal()) {
      if (Clock::now() >= deadline) return;
      const int signals = signals_;
      lock.unlock();
      sleepCancellablyWhile(signals_, signals, deadline);
      lock.lock();
    }
  }

 private:
  // Counts a waiter. One that is cancelled may have been woken for a signal, which goes to another.
  class Waiter {
   public:
    Waiter(EventState& event, std::unique_lock<RobustMutex>& lock) : event_(event), lock_(lock) {
      ++event_.waiters_;
    }
    ~Waiter() {
      const bool isCancelled = !lock_;
      if (isCancelled) lock_.lock();
      --event_.waiters_;
      if (!isCancelled || event_.handedOver_ == 0) return;
      --event_.handedOver_;
      event_.handOver();
    }

   private:
    EventState& event_;
    std::unique_lock<RobustMutex>& lock_;
  };

  // Gives a signal of an auto-reset event to one sleeper, or keeps it. Only the kernel knows
  // whether there is one: our count still has those whose process has died.
  void handOver() {
    if (waiters_ > 0 && wakeSleepers(signals_, 1) > 0)
      ++handedOver_;
    else
      isSignalled_ = true;
  }

  bool takeSignal() {
    if (handedOver_ > 0) return handedOver_--;
    return std::exchange(isSignalled_, false);
  }

  RobustMutex mutex_;
  const bool isManual_;
  bool isSignalled_;
  int waiters_ = 0;     // at least as many as there are
  int handedOver_ = 0;  // signals of an auto-reset event that waiters have yet to pick up
  std::atomic<int> signals_ = 0;
};

// A `State` in shared memory or, with an empty name, in this object.
template <typename State>
class Placed {
 public:
  template <typename... Arguments>
  explicit Placed(const std::string& name, Arguments... arguments) {
    if (name.empty()) {
      state_ = &own_.emplace(arguments...);
      return;
    }
    shared_.emplace(name, sizeof(State), [&](void* block) { new (block) State(arguments...); });
    state_ = static_cast<State*>(shared_->data());
  }

  State* state() const { return state_; }
  // Why there is no state.
  int error() const { return shared_->error(); }

 private:
  std::optional<State> own_;
  std::optional<SharedMemory> shared_;
  State* state_;
};

// Null when the object can't be made. A process maps each name once, because the kernel knows a
// held mutex by its address.
template <typename Object, typename... Arguments>
std::shared_ptr<Object> openObject(const char* kind, const char* name, Arguments... arguments) {
  if (!name || !*name) return std::make_shared<Object>("", arguments...);

  static std::mutex mutex;
  static auto& opened = *new std::map<std::string, std::weak_ptr<Object>>;
  const std::lock_guard lock(mutex);
  std::erase_if(opened, [](const auto& entry) { return entry.second.expired(); });
  std::shared_ptr<Object> object = opened[name].lock();
  if (!object) {
    object = std::make_shared<Object>(std::string(kind) + "-" + name, arguments...);
    if (!object->state()) {
      platform::writeSystemLog(LOG_ERR, std::string("The named ") + kind + " \"" + name +
                                            "\" cannot be made, and has no effect: " +
                                            platform::systemErrorText(object->error()));
      return nullptr;
    }
    opened[name] = object;
  }
  return object;
}

// The threads of a process may use its static objects until it ends, which is after their
// destructors. So what `owner` shows is kept if that is one.
void keepForStaticOwner(const void* owner, std::shared_ptr<void> object) {
  // Unlike dladdr, this takes no lock, which a thread that loads a library may hold while it waits.
  dl_find_object library;
  if (!object || _dl_find_object(const_cast<void*>(owner), &library) != 0) return;
  static std::mutex mutex;
  static auto& kept = *new std::vector<std::shared_ptr<void>>;
  const std::lock_guard lock(mutex);
  kept.push_back(std::move(object));
}

}  // namespace

// Lives on while it is held: the kernel frees it through its memory if the holder dies.
class SharedMutex : public std::enable_shared_from_this<SharedMutex> {
 public:
  explicit SharedMutex(const std::string& name) : placed_(name) {}

  RobustMutex* state() const { return placed_.state(); }
  int error() const { return placed_.error(); }

  void addOwner() { ++owners_; }
  // With the last of them go the caller's holds.
  void removeOwner() {
    if (--owners_ > 0) return;
    while (holder_ == std::this_thread::get_id()) release();
  }

  void acquire() {
    std::shared_ptr<SharedMutex> self = shared_from_this();
    state()->lock();
    if (holder_.exchange(std::this_thread::get_id()) != std::this_thread::get_id()) holds_ = 0;
    if (holds_++ == 0) held_ = std::move(self);
  }

  void release() {
    if (holder_ != std::this_thread::get_id()) return;
    std::shared_ptr<SharedMutex> self;
    if (--holds_ == 0) {
      self = std::move(held_);
      holder_ = std::thread::id();
    }
    state()->unlock();
  }

 private:
  Placed<RobustMutex> placed_;
  std::atomic<int> owners_ = 0;
  std::atomic<std::thread::id> holder_;
  std::atomic<int> holds_ = 0;
  std::shared_ptr<SharedMutex> held_;  // this, while it is held
};

class SharedEvent {
 public:
  SharedEvent(const std::string& name, bool manualReset, bool signalled)
      : placed_(name, manualReset, signalled) {}

  EventState* state() const { return placed_.state(); }
  int error() const { return placed_.error(); }

 private:
  Placed<EventState> placed_;
};

}  // namespace hostlayer

using namespace hostlayer;

Mutex::Mutex(const char* name) : mutex_(openObject<SharedMutex>("mutex", name)) {
  if (mutex_) mutex_->addOwner();
}

Mutex::~Mutex() {
  if (mutex_) mutex_->removeOwner();
  keepForStaticOwner(this, mutex_);
}

void Mutex::Acquire() {
  if (mutex_) mutex_->acquire();
}

void Mutex::Release() {
  if (mutex_) mutex_->release();
}

SynchEvent::SynchEvent(bool manualReset, bool signalled, const char* name)
    : event_(openObject<SharedEvent>("event", name, manualReset, signalled)) {}

SynchEvent::~SynchEvent() { keepForStaticOwner(this, event_); }

void SynchEvent::Signal() {
  // The thread that is woken may destroy this object at once.
  if (const auto event = event_) event->state()->signal();
}

void SynchEvent::Unsignal() {
  if (event_) event_->state()->unsignal();
}

void SynchEvent::WaitForSignal() {
  if (event_) event_->state()->wait(kNever);
}

void SynchEvent::WaitForSignal(unsigned milliseconds) {
  if (event_) event_->state()->wait(deadlineIn(milliseconds));
}

void SynchEvent::SignalAndWaitForReply() {
  const std::lock_guard lock(signalLock_);
  SynchEvent* const reply = ReplyEvent();
  Signal();
  reply->WaitForSignal();
  ClearReplyEvent();
}

void SynchEvent::Reply() {
  const std::lock_guard lock(replyLock_);
  ReplyEvent()->Signal();
}

SynchEvent* SynchEvent::ReplyEvent() {
  const std::lock_guard lock(replyLock_);
  if (!reply_) reply_ = std::make_unique<SynchEvent>(/*manualReset=*/false);
  return reply_.get();
}

void SynchEvent::ClearReplyEvent() {
  const std::lock_guard lock(replyLock_);
  reply_.reset();
}

void DORV_msleep(int milliseconds) {
  if (milliseconds > 0) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
  } else {
    pthread_testcancel();
    std::this_thread::yield();
  }
}
