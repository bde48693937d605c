// ThreadHot over its ThreadControl, and the runnable server.
#include "hostlayer/threads.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "backend/hostlayer/thread_control.h"

using namespace hostlayer;

// Runs an object's Entry on a thread whose state lives in a shared ThreadControl, and builds a
// worker with a request queue on top. Calls that may outlive the object copy the shared pointer
// first, because the control stays valid after the object is deleted. The server guards its
// running flag and its queue with one mutex: clients append, and the worker takes from the front
// and executes outside the lock. To stop, the flag is cleared, the worker is woken, and its end is
// awaited.
ThreadHot::ThreadHot() : control_(std::make_shared<ThreadControl>()) {}

// If the thread itself deletes the object, the wait returns false at once instead of blocking on
// its own end.
ThreadHot::~ThreadHot() {
  const NoCancellation noCancellation;
  SetAutoDelete(false);
  WaitForStop();
}

bool ThreadHot::Start(std::uint64_t) {
  // With auto-delete the object may be gone before `start` returns.
  const std::shared_ptr<ThreadControl> control = control_;
  // The flag is read only after Entry has returned, so SetAutoDelete still counts while the thread
  // runs.
  return control->start([this, &autoDelete = control->autoDelete] {
    Entry();
    const NoCancellation noCancellation;
    if (autoDelete) delete this;
  });
}

bool ThreadHot::Attach() { return control_->adoptCaller(); }

bool ThreadHot::HasThread() const { return control_->hasThread(); }

bool ThreadHot::Terminate() {
  const std::shared_ptr<ThreadControl> control = control_;
  if (!control->cancel()) return false;
  pthread_testcancel();  // the thread may be the caller
  return control->waitForEnd(deadlineIn(kThreadPatienceMilliseconds));
}

bool ThreadHot::WaitForStop() { return WaitForStop(kThreadPatienceMilliseconds); }

bool ThreadHot::WaitForStop(unsigned milliseconds) {
  return std::shared_ptr(control_)->waitForEnd(deadlineIn(milliseconds));
}

// Null and threadless entries are skipped, and false is returned if none remain. All waits share
// one deadline: three threads and 100 ms take about 100 ms together, not 300.
bool ThreadHot::WaitForMultipleThreads(ThreadHot* const* threads, int count,
                                       unsigned milliseconds) {
  std::vector<std::shared_ptr<ThreadControl>> controls;
  for (int i = 0; i < count; ++i) {
    if (threads[i] && threads[i]->HasThread()) controls.push_back(threads[i]->control_);
  }
  const Deadline deadline = deadlineIn(milliseconds);
  const auto endsInTime = [&](const auto& control) { return control->waitForEnd(deadline); };
  return !controls.empty() && std::ranges::all_of(controls, endsInTime);
}

bool ThreadHot::Suspend() { return std::shared_ptr(control_)->suspend(); }

bool ThreadHot::Resume() { return std::shared_ptr(control_)->resume(); }

void ThreadHot::SetAutoDelete(bool autoDelete) { control_->autoDelete = autoDelete; }

bool ThreadHot::IsAutoDelete() const { return control_->autoDelete; }

void ThreadHot::WriteLog(const VUString&) const {}

unsigned ThreadHot::Entry() { return Run(); }

unsigned ThreadHot::Run() { return 0; }

RunnableRequest::~RunnableRequest() = default;

RunnableServer::RunnableServer() = default;

RunnableServer::~RunnableServer() {
  const NoCancellation noCancellation;
  SetAutoDelete(false);
  stopRunning();
  WaitForStop();
}

bool RunnableServer::Start() {
  const std::lock_guard lock(mutex_);
  // The lock is held across the start, so the worker's first Dequeue can't see the flag while it
  // is still false and quit.
  if (!isRunning_) isRunning_ = ThreadHot::Start();
  return isRunning_;
}

bool RunnableServer::stopRunning() {
  const std::lock_guard lock(mutex_);
  changed_.notify_all();
  return std::exchange(isRunning_, false);
}

bool RunnableServer::Stop(unsigned milliseconds) {
  // With auto-delete the object may be gone as soon as it has stopped running.
  const std::shared_ptr<ThreadControl> control = control_;
  return stopRunning() && control->waitForEnd(deadlineIn(milliseconds));
}

// On false the caller still owns the request; on true the server does.
bool RunnableServer::Enqueue(RunnableRequest* request) {
  const std::lock_guard lock(mutex_);
  if (!isRunning_ || !request) return false;
  requests_.emplace_back(request);
  changed_.notify_one();
  return true;
}

bool RunnableServer::Running() const {
  const std::lock_guard lock(mutex_);
  return isRunning_;
}

RunnableRequest* RunnableServer::Dequeue() {
  std::unique_lock lock(mutex_);
  // The flag is tested before the queue, so requests still waiting at a stop aren't handed out.
  changed_.wait(lock, [this] { return !isRunning_ || !requests_.empty(); });
  if (!isRunning_) return nullptr;
  RunnableRequest* const request = requests_.front().release();
  requests_.pop_front();
  return request;
}

unsigned RunnableServer::Run() {
  // Also a worker that is terminated leaves a stopped server without requests.
  struct Closing {
    ~Closing() {
      decltype(requests_) left;  // deleted outside the lock, since that runs the callers' code
      const std::lock_guard lock(server.mutex_);
      // Flag and queue change under one lock, so no Enqueue can slip a request in between.
      server.isRunning_ = false;
      left.swap(server.requests_);
    }
    RunnableServer& server;
  } const closing{*this};

  while (const std::unique_ptr<RunnableRequest> request{Dequeue()}) request->Execute();
  return 0;
}
