// Carries a cancel or a time-out to a database. A cancel only sets a flag of the engine's
// statement, whose thread is meanwhile blocked in a driver; so a thread of the watch looks at the
// flag and the clock, and calls SQLCancel. It sleeps while no call runs.
#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "engine/base/statement.h"
#include "engine/distributed/odbc/driver_manager.h"

namespace engine {

class CancelWatch {
 public:
  CancelWatch() = default;
  ~CancelWatch();

  // Makes `call`, an ODBC call on `handle`. If it was ended for the statement's sake, this fails
  // with the engine's own error. So it does if the call has succeeded meanwhile, or the connection
  // was lost, unless `isFinal` says that nothing would undo what the call has changed.
  template <class Call>
  SQLRETURN run(DamStmt& statement, const OdbcHandle& handle, Call call, bool isFinal = false) {
    begin(statement, handle);
    const SQLRETURN status = call();
    if (!end()) return status;
    if (isFinal && (SQL_SUCCEEDED(status) || handle.diagnostics().isOfConnection())) return status;
    if (afterCancel) afterCancel();
    statement.checkCancelAndTimeout();
    return status;
  }

  // Another way to end the running call, for where SQLCancel doesn't. This makes ready for it, for
  // which it may take seconds, and returns what then does it, or nothing. It is set before the
  // first call, if at all, and called on the watch's thread.
  std::function<std::function<void()>()> prepareOtherCancel;
  // An idle statement of the connection, which is cancelled in place of the running one if it is
  // set. SQLite's driver interrupts all of them, but frees the result of the cancelled one, which
  // the running call may just be filling.
  SQLHSTMT cancelledInstead = SQL_NULL_HSTMT;
  // Called after each call that was cancelled, if it is set.
  std::function<void()> afterCancel;

 private:
  void begin(DamStmt& statement, SQLHSTMT handle);
  // Whether the call was cancelled.
  bool end();
  void watch();
  void leaveThreadOfParent();
  void cancelOtherwise(std::unique_lock<std::mutex>& lock);

  std::mutex mutex_;
  std::condition_variable wake_;
  const std::atomic<bool>* cancelled_ = nullptr;  // null between calls
  int64_t deadline_ = 0;
  SQLHSTMT handle_ = SQL_NULL_HSTMT;
  uint64_t calls_ = 0;
  bool fired_ = false, asleep_ = false, stopping_ = false;
  std::thread thread_;
  pid_t process_ = 0;  // which has the thread
};

}  // namespace engine
