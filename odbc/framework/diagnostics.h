// The diagnostics of a handle as the application reads them: records with row and column numbers,
// the header fields, the prefix that names the driver, and the states of ODBC 2.
//
// An ODBC function runs inside `call` of its connection, statement or descriptor, and so inside
// `BaseErrorList::serve` or `resume`, which make the handle's list the current one of the thread.
// Throughout the framework, and in every hook, a function that answers false has posted why.
#pragma once

#include <string>
#include <type_traits>

#include "odbc/base/errors.h"
#include "odbc/framework/return_code.h"
#include "odbc/framework/string_arguments.h"
#include "platform/scoped_value.h"

namespace odbc {

class BaseConnection;

class BaseError final : public KvError {
 public:
  using KvError::KvError;
  // By row, then lost connections, row markers, errors and warnings.
  int compare(const KvError& other) const override;

  SQLLEN rowNumber = SQL_NO_ROW_NUMBER;
  SQLINTEGER columnNumber = SQL_NO_COLUMN_NUMBER;
  bool fromDataSource = false;  // its text names its origin already
};

// The five characters of a record's SQLSTATE.
std::u16string_view stateOf(const KvError& record);
// Rewrites a state of ODBC 3, reported by `function`, into that of ODBC 2.
std::u16string mapToOdbc2State(std::u16string_view state, SQLUSMALLINT function);

// Posts an error with the parameters of its message, and answers false.
template <typename... Parameters>
bool postFailure(SqlState state, MessageId id = message::kDefault, const Parameters&... values) {
  [[maybe_unused]] KvError& record = basePostError(state, id);
  (record.addParam(values), ...);
  return false;
}

// The same where a return code is wanted.
inline ReturnCode postError(SqlState state, MessageId id = message::kDefault) {
  basePostError(state, id);
  return ReturnCode::kError;
}

// These post what the data source reported. A `stateText` of five characters goes before `state`.
KvError& basePostErrorText(SqlState state, int64_t nativeCode, std::u16string_view text,
                           std::u16string_view stateText = {}, bool fromDataSource = false);
KvError& basePostWarningText(SqlState state, int64_t nativeCode, std::u16string_view text,
                             std::u16string_view stateText = {}, bool fromDataSource = false);

// Turns the exception in flight into a diagnostic.
void postCurrentException() noexcept;

// Runs `body`, which answers an ODBC return code or a bool. An exception gives SQL_ERROR.
template <typename Body>
ReturnCode guarded(Body&& body) noexcept {
  try {
    if constexpr (std::is_same_v<decltype(body()), bool>) {
      return successIf(body());
    } else {
      return body();
    }
  } catch (...) {
    postCurrentException();
    return ReturnCode::kError;
  }
}

class BaseErrorList final : public KvErrorList {
 public:
  // `connection` is null for the list of an environment.
  explicit BaseErrorList(BaseConnection* connection) : KvErrorList(connection) {}

  // Runs `body` as the ODBC function `function` and answers its return code: a success with records
  // is SQL_SUCCESS_WITH_INFO, and a failure without an error gets HY000.
  template <typename Body>
  ReturnCode serve(SQLUSMALLINT function, Body&& body) noexcept {
    clear();
    return resume(function, body);
  }
  // The same for a function that goes on where it left off: its records so far stay.
  template <typename Body>
  ReturnCode resume(SQLUSMALLINT function, Body&& body) noexcept {
    function_ = function;
    const KvErrorScope scope(*this);
    const ReturnCode result = guarded(body);
    rowNumber = SQL_NO_ROW_NUMBER;
    columnNumber = SQL_NO_COLUMN_NUMBER;
    return empty() && result != ReturnCode::kError ? result : conclude(result);
  }

  // The function that was served last.
  SQLUSMALLINT function() const { return function_; }

  ReturnCode getDiagRec(SQLSMALLINT number, BaseOutString state, SQLINTEGER* nativeCode,
                        BaseOutString text, bool odbc2);
  ReturnCode getDiagField(SQLSMALLINT number, SQLSMALLINT field, BaseOutString value, bool odbc2);

  // Makes warnings of the records from `first` on.
  void demoteSince(size_t first);
  // Whether one of the records from `first` on has that state.
  bool hasStateSince(size_t first, std::u16string_view state) const;

  std::unique_ptr<KvError> newError(MessageId id, std::u16string_view text, Severity severity,
                                    SqlState state, int64_t nativeCode) override;
  std::u16string messageText(MessageId id) override;

  // What new records are tagged with; both count from 1.
  SQLLEN rowNumber = SQL_NO_ROW_NUMBER;
  SQLINTEGER columnNumber = SQL_NO_COLUMN_NUMBER;
  // The header of a statement's list.
  SQLINTEGER dynamicFunctionCode = SQL_DIAG_UNKNOWN_STATEMENT;
  SQLLEN rowCount = 0;
  SQLLEN cursorRowCount = 0;

 private:
  BaseConnection* connection() const { return static_cast<BaseConnection*>(owner()); }
  ReturnCode conclude(ReturnCode result) noexcept;
  const KvError* recordAt(int number);
  std::u16string driverName() const;
  std::u16string messageWithPrefix(const KvError& record) const;
  ReturnCode concludeMessage(bool cut) const;

  SQLUSMALLINT function_ = 0;
};

// The list of the function that is running on this thread.
inline BaseErrorList& currentDiagnostics() {
  return static_cast<BaseErrorList&>(*kvThreadErrorList());
}

using platform::ScopedValue;

}  // namespace odbc
