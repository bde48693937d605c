#include "svclayer/service/request_watch.h"

#include <pthread.h>

#include <condition_variable>
#include <mutex>
#include <new>
#include <thread>

#include "platform/no_signals.h"
#include "svclayer/service/connection.h"

namespace svclayer {

class RequestWatch {
 public:
  // When this library is unloaded, or the process ends.
  ~RequestWatch() {
    {
      const std::lock_guard lock(mutex_);
      isEnding_ = true;
    }
    wake_.notify_one();
    if (thread_.joinable()) thread_.join();
  }

  void add(WatchedRequest& request) {
    const std::lock_guard lock(mutex_);
    request.next_ = first_;
    if (first_) first_->previous_ = &request;
    first_ = &request;
    if (!thread_.joinable()) start();
    if (std::exchange(isAsleep_, false)) wake_.notify_one();
  }

  void remove(WatchedRequest& request) {
    const std::lock_guard lock(mutex_);
    (request.previous_ ? request.previous_->next_ : first_) = request.next_;
    if (request.next_) request.next_->previous_ = request.previous_;
  }

 private:
  void start() {
    static const int forks = pthread_atfork(nullptr, nullptr, beginAnew);
    static_cast<void>(forks);
    if (isEnding_) return;
    const platform::NoSignals noSignals;
    try {
      thread_ = std::thread(&RequestWatch::run, this);
    } catch (const std::system_error&) {
      // Too many threads. The order is then heeded at the session's next request.
    }
  }

  // Each order is repeated until the request ends, since the engine can overhear one that comes
  // between two of its calls.
  void run() {
    constexpr std::chrono::milliseconds kBetweenLooks(250);
    std::unique_lock lock(mutex_);
    while (!isEnding_) {
      isAsleep_ = !first_;
      if (isAsleep_) wake_.wait(lock, [&] { return !isAsleep_ || isEnding_; });
      wake_.wait_for(lock, kBetweenLooks, [&] { return isEnding_; });
      for (WatchedRequest* each = first_; each; each = each->next_)
        if (each->connection_.events.isStopped()) each->connection_.interrupt();
    }
  }

  // In a forked child, which has neither the thread nor the requests.
  static void beginAnew();

  std::mutex mutex_;
  std::condition_variable wake_;
  WatchedRequest* first_ = nullptr;
  bool isAsleep_ = false, isEnding_ = false;
  std::thread thread_;
};

namespace {

RequestWatch watch;

}  // namespace

void RequestWatch::beginAnew() { new (&watch) RequestWatch; }

WatchedRequest::WatchedRequest(BREMCONN& connection) : connection_(connection) { watch.add(*this); }

WatchedRequest::~WatchedRequest() { watch.remove(*this); }

}  // namespace svclayer
