// Waits for a database that another program has locked. Most drivers do that well. SQLite's sleeps
// for up to 100 seconds, and neither SQLCancel nor a time-out ends that. So it is told to give up
// soon, and its calls are repeated here.
#pragma once

#include "engine/base/statement.h"
#include "engine/distributed/odbc/driver_manager.h"

namespace engine {

struct LockWait {
  static constexpr int64_t kMostMilliseconds = 100'000;

  // Makes `call`, an ODBC call on `handle`, until the database isn't locked. Before each further
  // time, `check` may throw.
  template <class Call, class Check>
  SQLRETURN run(const OdbcHandle& handle, Call call, Check check) const {
    for (const int64_t start = coarseMilliseconds();; check()) {
      const SQLRETURN status = call();
      const bool locked = status == SQL_ERROR && lockedError && handle.nativeError() == lockedError;
      if (!locked || coarseMilliseconds() - start > kMostMilliseconds) return status;
    }
  }

  int lockedError = 0;  // a native error; 0 leaves it all to the driver
};

}  // namespace engine
