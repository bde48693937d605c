// Scripts on an ODBC driver, through the driver manager. Every value is fetched as text.
#include <sql.h>
#include <sqlext.h>

#include <stdexcept>

#include "platform/file.h"
#include "platform/text.h"
#include "tools/sqltest/database.h"

namespace sqltest {
namespace {

// Runs statements through ODBC and gathers their results as text. The constructor of OdbcDatabase
// connects, and each run makes a statement handle of its own. Handle frees what it has allocated,
// and its check sorts return codes into success, no data and a Refusal with the diagnostics. In
// run a Refusal becomes the answer's error; in the constructor it goes on to the caller, so a
// failed connection does not count as a refused statement.
struct Refusal : std::runtime_error {
  using runtime_error::runtime_error;
};

// The driver manager would widen narrow text byte by byte.
SQLWCHAR* asArgument(const std::u16string& text) {
  // ODBC declares its input text without const. The pointer is good only while `text` lives, so a
  // temporary must be used up within the same full expression.
  return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text.c_str()));
}

class Handle {
 public:
  Handle(SQLSMALLINT type, SQLHANDLE parent) : type_(type) {
    if (!SQL_SUCCEEDED(SQLAllocHandle(type, parent, &handle_)))
      throw std::runtime_error("the driver manager gives no handle");
    // ODBC wants the version set before a connection handle is allocated from the environment.
    if (type == SQL_HANDLE_ENV)
      check(SQLSetEnvAttr(handle_, SQL_ATTR_ODBC_VERSION,
                          reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0));
  }
  // A copy would free the same handle twice.
  Handle(const Handle&) = delete;
  ~Handle() { SQLFreeHandle(type_, handle_); }

  operator SQLHANDLE() const { return handle_; }

  // False for SQL_NO_DATA.
  bool check(SQLRETURN status) const {
    if (status == SQL_NO_DATA || SQL_SUCCEEDED(status)) return status != SQL_NO_DATA;
    std::string lines;
    SQLCHAR state[SQL_SQLSTATE_SIZE + 1], message[4096];
    SQLINTEGER native;
    SQLSMALLINT length;
    // Records are numbered from 1, and asking for one past the last gives SQL_NO_DATA, which ends
    // the loop.
    for (int i = 1; SQL_SUCCEEDED(
             SQLGetDiagRec(type_, handle_, i, state, &native, message, sizeof message, &length));
         ++i) {
      lines.append(i > 1 ? "\n" : "").append(reinterpret_cast<char*>(state)) += ' ';
      lines += reinterpret_cast<char*>(message);
    }
    throw Refusal(lines.empty() ? "a failure without a diagnostic record" : lines);
  }

 private:
  SQLSMALLINT type_;
  SQLHANDLE handle_ = nullptr;
};

// SQLGetData gives a long value in pieces, each with a terminator. For 1500 bytes the first call
// gives 1023 and the length 1500; the second gives the other 477 and the length 477, which is
// below 1024 and ends the loop.
std::optional<std::string> valueOf(const Handle& statement, int column) {
  std::string value;
  char piece[1024];
  for (SQLLEN length;
       statement.check(SQLGetData(statement, column, SQL_C_CHAR, piece, sizeof piece, &length));) {
    if (length == SQL_NULL_DATA) return std::nullopt;
    value += piece;
    // SQL_NO_TOTAL is negative, so without its own test an unknown length would pass for that of
    // the last piece.
    if (length != SQL_NO_TOTAL && length < static_cast<SQLLEN>(sizeof piece)) break;
  }
  return value;
}

class OdbcDatabase final : public Database {
 public:
  explicit OdbcDatabase(std::string text) {
    constexpr std::string_view kFolderMark = "$FOLDER";
    for (size_t at; (at = text.find(kFolderMark)) != std::string::npos;)
      text.replace(at, kFolderMark.size(), folder_.path());
    connection_.check(SQLDriverConnectW(connection_, nullptr, asArgument(platform::toUtf16(text)),
                                        SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT));
    char name[64] = "";
    connection_.check(SQLGetInfo(connection_, SQL_DBMS_NAME, name, sizeof name, nullptr));
    takesUtf8_ = name == std::string_view("SQLite");
  }
  // A connection has to be closed before its handle can be freed, and this body runs before the
  // members are destroyed.
  ~OdbcDatabase() override { SQLDisconnect(connection_); }

  Answer run(const std::string& sql) override {
    Answer answer;
    // Made outside the try block: a missing handle is no answer of the database, so that exception
    // leaves run.
    const Handle statement(SQL_HANDLE_STMT, connection_);
    try {
      // No data: a change that met no row.
      if (!statement.check(execute(statement, sql))) return answer;
      SQLSMALLINT columns = 0;
      statement.check(SQLNumResultCols(statement, &columns));
      answer.columnCount = columns;
      // The row count is asked for when there is no result set; for a query it stays 0.
      if (!columns) statement.check(SQLRowCount(statement, &answer.rowsChanged));
      while (columns && statement.check(SQLFetch(statement)))
        for (int column = 1; column <= columns; ++column)
          answer.values.push_back(valueOf(statement, column));
    } catch (const Refusal& refusal) {
      answer.error = refusal.what();
    }
    return answer;
  }

 private:
  SQLRETURN execute(const Handle& statement, std::string sql) const {
    return takesUtf8_ ? SQLExecDirect(statement, reinterpret_cast<SQLCHAR*>(sql.data()), SQL_NTS)
                      : SQLExecDirectW(statement, asArgument(platform::toUtf16(sql)), SQL_NTS);
  }

  // SQLite's driver has no wide functions, and the driver manager would narrow a text by the
  // locale.
  bool takesUtf8_ = false;
  // Members are destroyed in reverse order: the connection goes before its environment, and the
  // folder last, when no connection can be using it.
  platform::TemporaryFolder folder_;
  Handle environment_{SQL_HANDLE_ENV, nullptr};
  Handle connection_{SQL_HANDLE_DBC, environment_};
};

}  // namespace

std::unique_ptr<Database> openOdbc(std::string connectionString) {
  return std::make_unique<OdbcDatabase>(std::move(connectionString));
}

}  // namespace sqltest
