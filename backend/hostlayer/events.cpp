// Mutexes and events. Their state is plain data that works at any address and outlives a process
// that dies in the middle of using it; so named and unnamed ones differ only in where it lies.
#include "hostlayer/events.h"

#include <map>
#include <optional>
#include <string>
#include <thread>

#include "backend/hostlayer/shared_memory.h"
#include "backend/hostlayer/waiting.h"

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
    if (!isManual_ && handedOver_ < waiters_)
      ++handedOver_;
    else
      isSignalled_ = true;
    ++signals_;
    if (waiters_ > 0) wakeSleepers(signals_);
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
    while (isManual_ ? signals_ == signalsBefore : handedOver_ == 0) {
      if (Clock::now() >= deadline) return;
      const int signals = signals_;
      lock.unlock();
      sleepCancellablyWhile(signals_, signals, deadline);
      lock.lock();
    }
    if (!isManual_) --handedOver_;
  }

 private:
  // Counts a waiter, and keeps a signal that was handed to one that is cancelled.
  class Waiter {
   public:
    Waiter(EventState& event, std::unique_lock<RobustMutex>& lock) : event_(event), lock_(lock) {
      ++event_.waiters_;
    }
    ~Waiter() {
      if (!lock_) lock_.lock();
      if (event_.handedOver_ <= --event_.waiters_) return;
      --event_.handedOver_;
      event_.isSignalled_ = true;
    }

   private:
    EventState& event_;
    std::unique_lock<RobustMutex>& lock_;
  };

  RobustMutex mutex_;
  const bool isManual_;
  bool isSignalled_;
  int waiters_ = 0;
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
    if (!object->state()) return nullptr;
    opened[name] = object;
  }
  return object;
}

}  // namespace

class SharedMutex {
 public:
  explicit SharedMutex(const std::string& name) : placed_(name) {}
  // A held mutex is in its holder's list for the kernel, and must not vanish from under it.
  ~SharedMutex() {
    while (holder_ == std::this_thread::get_id()) release();
  }

  RobustMutex* state() const { return placed_.state(); }

  void acquire() {
    state()->lock();
    if (holder_.exchange(std::this_thread::get_id()) != std::this_thread::get_id()) holds_ = 0;
    ++holds_;
  }

  void release() {
    if (holder_ != std::this_thread::get_id()) return;
    if (--holds_ == 0) holder_ = std::thread::id();
    state()->unlock();
  }

 private:
  Placed<RobustMutex> placed_;
  std::atomic<std::thread::id> holder_;
  std::atomic<int> holds_ = 0;
};

class SharedEvent {
 public:
  SharedEvent(const std::string& name, bool manualReset, bool signalled)
      : placed_(name, manualReset, signalled) {}

  EventState* state() const { return placed_.state(); }

 private:
  Placed<EventState> placed_;
};

}  // namespace hostlayer

using namespace hostlayer;

Mutex::Mutex(const char* name) : mutex_(openObject<SharedMutex>("mutex", name)) {}

Mutex::~Mutex() = default;

void Mutex::Acquire() {
  if (mutex_) mutex_->acquire();
}

void Mutex::Release() {
  if (mutex_) mutex_->release();
}

SynchEvent::SynchEvent(bool manualReset, bool signalled, const char* name)
    : event_(openObject<SharedEvent>("event", name, manualReset, signalled)) {}

SynchEvent::~SynchEvent() = default;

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
