// An ODBC application for tests. Calling a handle with a return code puts the outcome into words,
// with the states of all diagnostics: `EXPECT_EQ(query(SQLFetch(query)), "info 01004")`. The ODBC
// functions are whichever the test program links, the driver's own or the driver manager's.
#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "odbc/framework/odbc_api.h"
#include "tests/support/driver/control.h"

namespace testdriver {

using Lines = std::vector<std::string>;
using testing::HasSubstr;

// UTF-8 text as an argument of a wide function.
class Wide {
 public:
  explicit Wide(const std::string& text);
  operator SQLWCHAR*() { return reinterpret_cast<SQLWCHAR*>(text_.data()); }

 private:
  std::u16string text_;
};
std::string narrow(const SQLWCHAR* text);

inline SQLPOINTER number(SQLULEN value) { return reinterpret_cast<SQLPOINTER>(value); }

// A handle that someone else frees.
struct Handle {
  operator SQLHANDLE() const { return handle; }
  // "ok", "info", "error", "no data", "need data" or "executing", then the states.
  std::string operator()(SQLRETURN result) const;
  std::string message(int record = 1) const;
  SQLLEN diagnostic(SQLSMALLINT field, int record = 0) const;

  SQLSMALLINT type;
  SQLHANDLE handle = nullptr;
};

struct OwnedHandle : Handle {
  OwnedHandle(SQLSMALLINT type, SQLHANDLE parent);
  OwnedHandle(const OwnedHandle&) = delete;
  ~OwnedHandle() { free(); }
  void free();
};

struct Environment : OwnedHandle {
  explicit Environment(SQLULEN version = SQL_OV_ODBC3);
};

// Control and environment come first, so that they outlive the handle.
struct ConnectionParts {
  Control control;
  Environment environment;
};

struct Connection : ConnectionParts, OwnedHandle {
  struct Later {};
  explicit Connection(Later, SQLULEN version = SQL_OV_ODBC3);
  // Connects to the test driver with further keywords.
  explicit Connection(const std::string& keywords = "", SQLULEN version = SQL_OV_ODBC3);
  ~Connection();

  std::string connect(const std::string& keywords, SQLUSMALLINT completion = SQL_DRIVER_NOPROMPT);
  // The same with a whole connection string, which may name any driver.
  std::string connectTo(const std::string& text, SQLUSMALLINT completion = SQL_DRIVER_NOPROMPT,
                        SQLHWND window = nullptr);
  std::string set(SQLINTEGER attribute, SQLULEN value);
  SQLULEN get(SQLINTEGER attribute);
  SQLUINTEGER info(SQLUSMALLINT type);
  std::string infoText(SQLUSMALLINT type);
  // Runs statements that must succeed, and forgets the log.
  void run(const std::string& sql);
  // A query's rows as "1,a;2,NULL".
  std::string rows(const std::string& sql);

  std::string completed;  // the output connection string
};

struct Statement : OwnedHandle {
  explicit Statement(Connection& connection) : OwnedHandle(SQL_HANDLE_STMT, connection) {}

  std::string prepare(const std::string& sql) {
    return (*this)(SQLPrepareW(handle, Wide(sql), SQL_NTS));
  }
  std::string execute() { return (*this)(SQLExecute(handle)); }
  std::string run(const std::string& sql) {
    return (*this)(SQLExecDirectW(handle, Wide(sql), SQL_NTS));
  }
  std::string fetch(SQLSMALLINT orientation = SQL_FETCH_NEXT, SQLLEN offset = 0) {
    return (*this)(SQLFetchScroll(handle, orientation, offset));
  }
  std::string setPos(SQLULEN row, SQLUSMALLINT operation) {
    return (*this)(SQLSetPos(handle, row, operation, SQL_LOCK_NO_CHANGE));
  }
  std::string paramData(SQLPOINTER* token = nullptr) {
    return (*this)(SQLParamData(handle, token));
  }
  std::string putData(std::string bytes) {
    return (*this)(SQLPutData(handle, bytes.data(), bytes.size()));
  }
  void close() { EXPECT_EQ(SQLFreeStmt(handle, SQL_CLOSE), SQL_SUCCESS); }

  std::string set(SQLINTEGER attribute, SQLULEN value) { return point(attribute, number(value)); }
  std::string point(SQLINTEGER attribute, void* value) {
    return (*this)(SQLSetStmtAttrW(handle, attribute, value, 0));
  }
  SQLULEN get(SQLINTEGER attribute);
  Handle descriptor(SQLINTEGER attribute) { return {SQL_HANDLE_DESC, number(get(attribute))}; }

  // These bind input parameters and columns, and must succeed.
  void bind(int parameter, SQLSMALLINT cType, SQLSMALLINT sqlType, SQLULEN size, const void* value,
            SQLLEN* length = nullptr, SQLLEN bufferLength = 0);
  void bind(int parameter, const SQLINTEGER* value) {
    bind(parameter, SQL_C_LONG, SQL_INTEGER, 0, value);
  }
  void bindColumn(int column, SQLSMALLINT cType, void* value, SQLLEN bytes = 0,
                  SQLLEN* length = nullptr);

  // A column of the current row, "NULL", or the outcome when that is not a plain success.
  std::string text(int column);
  // The remaining rows.
  std::string rows();
  SQLLEN rowCount();
};

}  // namespace testdriver
