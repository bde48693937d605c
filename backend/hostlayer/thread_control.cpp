// A thread is suspended by a signal, whose handler sleeps until the count of suspensions is 0
// again.
#include "backend/hostlayer/thread_control.h"

#include <cerrno>
#include <list>
#include <utility>

namespace hostlayer {
namespace {

// The last real-time signals are in use by Java and by debugging tools.
int suspendSignal() { return SIGRTMAX - 3; }

void maskSuspendSignal(int how) {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, suspendSignal());
  pthread_sigmask(how, &signals, nullptr);
}

}  // namespace

struct ThreadControl::Launch {
  std::shared_ptr<ThreadControl> control;
  std::function<void()> body;
};

// Lives on the thread, and reports its end however that comes.
struct ThreadControl::EndReporter {
  explicit EndReporter(std::shared_ptr<ThreadControl> control) : control(std::move(control)) {
    maskSuspendSignal(SIG_UNBLOCK);
  }

  ~EndReporter() {
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
    const std::lock_guard lock(control->mutex_);
    maskSuspendSignal(SIG_BLOCK);  // a late one would bring a pointer to a control that is gone
    control->hasThread_ = false;
    control->suspensions_ = 0;
    control->ended_.notify_all();
  }

  const std::shared_ptr<ThreadControl> control;
};

ThreadControl::~ThreadControl() {
  if (isJoinable_) pthread_detach(thread_);
}

void* ThreadControl::run(void* argument) {
  const std::unique_ptr<Launch> launch(static_cast<Launch*>(argument));
  const EndReporter reporter(launch->control);
  launch->control->hasThread();  // waits until `start` has recorded the thread
  launch->body();
  return nullptr;
}

bool ThreadControl::start(std::function<void()> body) {
  const std::lock_guard lock(mutex_);
  if (hasThread_) return false;
  if (std::exchange(isJoinable_, false)) pthread_detach(thread_);
  auto launch = std::make_unique<Launch>(shared_from_this(), std::move(body));
  if (pthread_create(&thread_, nullptr, run, launch.get()) != 0) return false;
  launch.release();
  hasThread_ = hasHadThread_ = isJoinable_ = true;
  return true;
}

bool ThreadControl::adoptCaller() {
  const std::lock_guard lock(mutex_);
  if (hasHadThread_) return false;
  thread_local std::list<EndReporter> reporters;
  reporters.emplace_back(shared_from_this());
  thread_ = pthread_self();
  hasThread_ = hasHadThread_ = true;
  autoDelete = false;
  return true;
}

bool ThreadControl::hasThread() const {
  const std::lock_guard lock(mutex_);
  return hasThread_;
}

bool ThreadControl::waitForEnd(Deadline deadline) {
  std::unique_lock lock(mutex_);
  if (hasThread_ && isCaller()) return false;
  if (!ended_.wait_until(lock, deadline, [this] { return !hasThread_; })) return false;
  if (!isJoinable_ || isCaller()) return true;
  isJoinable_ = false;
  const pthread_t thread = thread_;
  lock.unlock();
  const NoCancellation noCancellation;
  pthread_join(thread, nullptr);
  return true;
}

bool ThreadControl::cancel() {
  const std::lock_guard lock(mutex_);
  if (!hasThread_) return false;
  setSuspensions(0);
  return pthread_cancel(thread_) == 0;
}

bool ThreadControl::suspend() {
  static const bool isInstalled = [] {
    struct sigaction action = {};
    action.sa_sigaction = onSuspendSignal;
    action.sa_flags = SA_SIGINFO | SA_RESTART;
    sigfillset(&action.sa_mask);
    return sigaction(suspendSignal(), &action, nullptr) == 0;
  }();

  // With the mutex held until the thread stands still, it can't stand still with the mutex.
  std::unique_lock lock(mutex_);
  if (!hasThread_ || !isInstalled) return false;
  if (++suspensions_ > 1) return true;
  if (isCaller()) {
    const int resumptions = resumptions_;
    lock.unlock();
    standStill(resumptions);
    return true;
  }
  const int stopsBefore = stops_;
  if (pthread_sigqueue(thread_, suspendSignal(), sigval{.sival_ptr = this}) == 0) {
    const Deadline deadline = deadlineIn(kThreadPatienceMilliseconds);
    while (stops_ == stopsBefore && Clock::now() < deadline)
      sleepWhile(stops_, stopsBefore, deadline);
    if (stops_ != stopsBefore) return true;
  }
  setSuspensions(0);
  return false;
}

bool ThreadControl::resume() {
  const std::lock_guard lock(mutex_);
  if (suspensions_ > 0) setSuspensions(suspensions_ - 1);
  return hasThread_;
}

void ThreadControl::setSuspensions(int count) {
  suspensions_ = count;
  if (count > 0) return;
  ++resumptions_;
  wakeSleepers(resumptions_);
}

void ThreadControl::onSuspendSignal(int, siginfo_t* signal, void*) {
  if (signal->si_code != SI_QUEUE || signal->si_pid != getpid()) return;
  const int errorBefore = errno;
  auto& control = *static_cast<ThreadControl*>(signal->si_value.sival_ptr);
  const int resumptions = control.resumptions_;
  if (control.suspensions_ > 0) control.standStill(resumptions);
  errno = errorBefore;
}

// Ends with the first resumption. Should another suspension follow before the thread has woken,
// that has sent a signal of its own.
void ThreadControl::standStill(int resumptionsBefore) {
  ++stops_;
  wakeSleepers(stops_);
  while (resumptions_ == resumptionsBefore) sleepWhile(resumptions_, resumptionsBefore);
}

}  // namespace hostlayer
