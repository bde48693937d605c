#include "engine/distributed/odbc/driver_manager.h"

#include <algorithm>
#include <array>

#include "engine/base/errors.h"
#include "platform/library.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr char kLibrary[] = "libodbc.so.2";

DriverManager load() {
  const auto library = platform::Library::load(kLibrary);
  if (!library)
    failWithText(Message::General,
                 formatted("%s cannot be loaded: %s", kLibrary, library.reason()));
  DriverManager functions;
#define FUNCTION(name)                                                    \
  if (!(functions.name = library.find<decltype(SQL##name)>("SQL" #name))) \
    failWithText(Message::General, formatted("%s lacks SQL%s.", kLibrary, #name));
  DRIVER_MANAGER_FUNCTIONS(FUNCTION)
#undef FUNCTION
  library.pin();
  return functions;
}

}  // namespace

const DriverManager& odbc() {
  static const DriverManager functions = load();
  return functions;
}

OdbcHandle::OdbcHandle(SQLSMALLINT type, const std::u16string& database, const OdbcHandle* parent)
    : type_(type), database_(database) {
  if (SQL_SUCCEEDED(odbc().AllocHandle(type, parent ? parent->handle_ : nullptr, &handle_))) return;
  if (parent) parent->failWithDiagnostics();
  failWithText(Message::General, formatted("Database %ls: unixODBC cannot be started.", database));
}

OdbcHandle::Diagnostics OdbcHandle::diagnostics() const {
  constexpr SQLSMALLINT kMostRecords = 4;
  std::string sqlState = "HY000", text;
  for (SQLSMALLINT record = 1; record <= kMostRecords; ++record) {
    char16_t state[SQL_SQLSTATE_SIZE + 1] = {}, message[2 * SQL_MAX_MESSAGE_LENGTH] = {};
    SQLINTEGER native;
    SQLSMALLINT length;
    if (!SQL_SUCCEEDED(odbc().GetDiagRecW(
            type_, handle_, record, reinterpret_cast<SQLWCHAR*>(state), &native,
            reinterpret_cast<SQLWCHAR*>(message), std::size(message) - 1, &length))) {
      break;
    }
    if (record == 1 && state[0]) sqlState = platform::toUtf8(state);
    text += " " + platform::toUtf8(message);
  }
  // PostgreSQL says with 57P01 and its neighbours that it has ended the connection. MariaDB's
  // driver calls a lost one a lack of memory where a change sets autocommit, and a general error
  // where the server has ended it for being idle.
  constexpr int kServerGone = 2006, kServerLost = 2013, kReadError = 5013, kWriteError = 5014;
  const bool isLost = std::ranges::count(
      std::array{kServerGone, kServerLost, kReadError, kWriteError}, nativeError());
  const bool isUnclear = sqlState == "HY000" || sqlState == "HY001";
  if (sqlState.starts_with("57P0") || (isUnclear && isLost)) sqlState = "08S01";
  // So newer versions of MariaDB say that others have changed a row since the transaction began.
  constexpr int kRecordHasChanged = 1020;
  if (isUnclear && nativeError() == kRecordHasChanged) sqlState = "40001";
  // PostgreSQL has a state of its own for a missing column, and SQLite's driver has none.
  if (sqlState == "42703" || (isUnclear && text.find("no such column") != text.npos))
    sqlState = sqlStateOf(Message::ColumnNotFound);
  if (text.empty()) text = " its driver has failed without a message.";
  return {sqlState, formatted("Database %ls:%s", database_, text)};
}

int OdbcHandle::nativeError() const {
  SQLWCHAR state[SQL_SQLSTATE_SIZE + 1];
  SQLINTEGER native = 0;
  SQLSMALLINT length;
  odbc().GetDiagRecW(type_, handle_, 1, state, &native, nullptr, 0, &length);
  return native;
}

void OdbcHandle::fail(const Diagnostics& found, bool isFinal) const {
  // An application takes the classes 00 and 01 for success. Class 08 tells it, or its pool, to
  // connect anew, and only that gets a lost database back.
  const bool misleads = found.sqlState.starts_with("00") || found.sqlState.starts_with("01");
  std::string text = found.text;
  if (isFinal && found.isOfConnection())
    text +=
        " (The connection was lost before the answer came, so the changes may be stored or not.)";
  failWithState(misleads ? "HY000" : found.sqlState, text);
}

}  // namespace engine
