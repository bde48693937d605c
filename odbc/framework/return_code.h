// What an ODBC function answers. Most other functions of the framework answer a bool, whose false
// is the failure, while 0 is ODBC's success. So the code is a type of its own: neither is taken for
// the other. It becomes a number only where the driver manager calls (entry_points.cpp).
#pragma once

#include "odbc/framework/odbc_api.h"

namespace odbc {

enum class ReturnCode : SQLRETURN {
  kSuccess = SQL_SUCCESS,
  kSuccessWithInfo = SQL_SUCCESS_WITH_INFO,
  kNoData = SQL_NO_DATA,
  kNeedData = SQL_NEED_DATA,
  kStillExecuting = SQL_STILL_EXECUTING,
  kError = SQL_ERROR,
};

constexpr SQLRETURN toOdbc(ReturnCode code) { return static_cast<SQLRETURN>(code); }
constexpr bool succeeded(ReturnCode code) { return SQL_SUCCEEDED(toOdbc(code)); }
constexpr ReturnCode successIf(bool done) {
  return done ? ReturnCode::kSuccess : ReturnCode::kError;
}

}  // namespace odbc
