#include "engine/distributed/odbc/connection_end.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <future>
#include <mutex>
#include <system_error>
#include <thread>

#include "engine/distributed/odbc/driver_manager.h"
#include "platform/library.h"
#include "platform/no_signals.h"

namespace engine {
namespace {

constexpr std::chrono::seconds kUsualEnd(1);

void end(SQLHDBC connection, SQLHENV environment) {
  odbc().Disconnect(connection);
  odbc().FreeHandle(SQL_HANDLE_DBC, connection);
  odbc().FreeHandle(SQL_HANDLE_ENV, environment);
}

struct RunningEnds {
  std::mutex mutex;
  std::condition_variable changed;
  int count = 0;
  std::atomic<bool> areHeldUp = false;  // one was, and so will be the next
};

// The process gives those that were left alone a last moment when it exits. As they may take
// longer, this is never destroyed, and the library stays loaded.
RunningEnds& runningEnds() {
  static RunningEnds& ends = *[] {
    platform::Library::load(platform::ownLibraryPath()).pin();
    return new RunningEnds;
  }();
  static const struct Exit {
    ~Exit() {
      std::unique_lock lock(ends.mutex);
      ends.changed.wait_for(lock, kUsualEnd, [] { return ends.count == 0; });
    }
  } exit;
  return ends;
}

void count(int change) {
  RunningEnds& ends = runningEnds();
  const std::lock_guard lock(ends.mutex);
  ends.count += change;
  ends.changed.notify_all();
}

}  // namespace

void endConnection(SQLHDBC connection, SQLHENV environment) {
  std::promise<void> promise;
  const std::future<void> ended = promise.get_future();
  count(1);
  try {
    const platform::NoSignals noSignals;
    std::thread([=, promise = std::move(promise)]() mutable {
      end(connection, environment);
      promise.set_value();
      count(-1);
    }).detach();
  } catch (const std::system_error&) {  // no thread can be had
    end(connection, environment);
    return count(-1);
  }
  std::atomic<bool>& areHeldUp = runningEnds().areHeldUp;
  if (!areHeldUp && ended.wait_for(kUsualEnd) == std::future_status::timeout) areHeldUp = true;
}

}  // namespace engine
