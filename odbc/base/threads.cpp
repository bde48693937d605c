// The worker thread. A caller hands over one request and sleeps until the thread has cleared it.
#include "odbc/base/threads.h"

#include <optional>
#include <system_error>

#include "odbc/base/errors.h"
#include "platform/no_signals.h"

namespace odbc {

bool KvWorker::start() {
  const std::lock_guard guard(mutex_);
  if (state_ == State::kClosed) return false;
  if (state_ == State::kNew) {
    try {
      const platform::NoSignals noSignals;
      thread_ = std::thread(&KvWorker::threadMain, this);
    } catch (const std::system_error&) {
      return false;
    }
    threadId_ = thread_.get_id();
  }
  state_ = State::kActive;
  return true;
}

void KvWorker::idle() {
  const std::lock_guard guard(mutex_);
  if (state_ == State::kActive) state_ = State::kIdle;
}

void KvWorker::stop() {
  const std::lock_guard noCaller(callerMutex_);
  {
    const std::lock_guard guard(mutex_);
    state_ = State::kClosed;
  }
  changed_.notify_all();
  if (thread_.joinable()) thread_.join();
}

KvWorker::State KvWorker::state() const {
  const std::lock_guard guard(mutex_);
  return state_;
}

int64_t KvWorker::call(const std::function<int64_t()>& request) {
  std::unique_lock guard(mutex_);
  const bool isOwnThread = state_ != State::kClosed && std::this_thread::get_id() == threadId_;
  guard.unlock();
  if (isOwnThread) return request();

  const std::lock_guard onlyCaller(callerMutex_);
  guard.lock();
  if (state_ == State::kNew || state_ == State::kClosed) return -1;
  int64_t result = 0;
  std::exception_ptr failure;
  pending_ = [&, list = kvThreadErrorList()] {
    std::optional<KvErrorScope> scope;
    if (list) scope.emplace(*list);
    try {
      result = request();
    } catch (...) {
      failure = std::current_exception();
    }
  };
  changed_.notify_all();
  changed_.wait(guard, [this] { return !pending_; });
  if (failure) std::rethrow_exception(failure);
  return result;
}

void KvWorker::threadMain() {
  for (std::unique_lock guard(mutex_);;) {
    changed_.wait(guard, [this] { return pending_ || state_ == State::kClosed; });
    if (!pending_) return;
    guard.unlock();
    pending_();
    guard.lock();
    pending_ = nullptr;
    changed_.notify_all();
  }
}

}  // namespace odbc
