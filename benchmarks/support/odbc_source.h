// What the benchmarks that go through the driver manager share: a connection, a stopwatch, and the
// two ways of fetching rows of two integers, a double and a short text.
#pragma once

#include <sql.h>
#include <sqlext.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

namespace bench {

// Opens a connection through the driver manager, runs statements on it, and fetches their rows
// either in bound blocks or value by value. A Source owns the environment and the connection, and
// each Statement frees its own handle, so statements should go before their Source. Both fetches
// fill the same Row and return the same sum for the same rows, which lets callers compare drivers
// and paths.
inline constexpr SQLULEN kBlockRows = 1000;

// ODBC passes integer attributes in a pointer argument; the value itself is the pointer, and
// nothing is read through it.
inline SQLPOINTER number(SQLULEN value) { return reinterpret_cast<SQLPOINTER>(value); }
inline SQLCHAR* text(const std::string& string) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(string.c_str()));
}

// Throws with the handle's first diagnostic.
inline void check(SQLRETURN result, SQLSMALLINT type, SQLHANDLE handle) {
  // SQL_SUCCESS_WITH_INFO passes, so a mere warning from connecting or executing doesn't stop a
  // benchmark.
  if (result != SQL_ERROR) return;
  SQLCHAR message[1024] = "";
  SQLGetDiagRec(type, handle, 1, nullptr, nullptr, message, sizeof message, nullptr);
  throw std::runtime_error(reinterpret_cast<char*>(message));
}

struct FreeStatement {
  void operator()(SQLHSTMT statement) const { SQLFreeHandle(SQL_HANDLE_STMT, statement); }
};
using Statement = std::unique_ptr<void, FreeStatement>;

class Source {
 public:
  explicit Source(const std::string& connectString) : connectString_(connectString) {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
    // The version must be set before a connection is allocated in this environment.
    SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, number(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
    check(SQLDriverConnect(connection_, nullptr, text(connectString), SQL_NTS, nullptr, 0, nullptr,
                           SQL_DRIVER_NOPROMPT),
          SQL_HANDLE_DBC, connection_);
  }
  // A copy would free the same handles a second time.
  Source(const Source&) = delete;
  ~Source() {
    SQLDisconnect(connection_);
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment_);
  }

  const std::string& connectString() const { return connectString_; }
  SQLHDBC connection() const { return connection_; }
  Statement prepare(const std::string& sql) { return start(SQLPrepare, sql); }
  Statement run(const std::string& sql) { return start(SQLExecDirect, sql); }

 private:
  // SQLPrepare and SQLExecDirect have the same signature, so one function serves both.
  Statement start(decltype(SQLPrepare)* function, const std::string& sql) {
    SQLHSTMT handle;
    SQLAllocHandle(SQL_HANDLE_STMT, connection_, &handle);
    // Takes the handle before the check, so that a failing statement is freed when `check` throws,
    // after its diagnostic has been read.
    Statement statement(handle);
    check(function(handle, text(sql), SQL_NTS), SQL_HANDLE_STMT, handle);
    return statement;
  }

  const std::string connectString_;
  SQLHENV environment_;
  SQLHDBC connection_;
};

template <class Work>
double bestSeconds(Work work, int repeats = 3) {
  std::chrono::duration<double> best = std::chrono::hours(1);
  while (repeats-- > 0) {
    const auto start = std::chrono::steady_clock::now();
    work();
    // The type is named because the clock's difference has another duration type, and `std::min`
    // needs both to be the same.
    best = std::min<decltype(best)>(best, std::chrono::steady_clock::now() - start);
  }
  return best.count();
}

inline long peakKilobytes() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

// The row 4, 28, 1.0, "north" gives 4 + 84 + 1 + 110 * 5 = 639.
struct Row {
  // Different for any other row, near enough.
  double checksum() const { return id + 3.0 * amount + ratio + label[0] * lengths[3]; }

  SQLINTEGER id, amount;
  double ratio;
  char label[24];
  SQLLEN lengths[4];
};

// Calls SQLBindCol or SQLGetData for every column.
inline void forColumns(decltype(SQLGetData)* function, SQLHSTMT statement, Row& row) {
  function(statement, 1, SQL_C_LONG, &row.id, sizeof row.id, &row.lengths[0]);
  function(statement, 2, SQL_C_LONG, &row.amount, sizeof row.amount, &row.lengths[1]);
  function(statement, 3, SQL_C_DOUBLE, &row.ratio, sizeof row.ratio, &row.lengths[2]);
  function(statement, 4, SQL_C_CHAR, row.label, sizeof row.label, &row.lengths[3]);
}

// Both fetch all rows and return the sum of their checksums.
inline double inBlocks(SQLHSTMT statement) {
  // The statement keeps the addresses of `rows` and `fetched` after the return, so it must not be
  // fetched from again.
  std::vector<Row> rows(kBlockRows);
  SQLULEN fetched = 0;
  // Binds by row: the driver finds a column of row i by adding i * sizeof(Row) to the address
  // bound for row 0.
  SQLSetStmtAttr(statement, SQL_ATTR_ROW_BIND_TYPE, number(sizeof(Row)), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, number(kBlockRows), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
  forColumns(SQLBindCol, statement, rows[0]);
  double sum = 0;
  while (SQL_SUCCEEDED(SQLFetchScroll(statement, SQL_FETCH_NEXT, 0))) {
    // Only `fetched` rows are new: 2,500 rows come as 1000, 1000 and 500, and the rest of the last
    // block still holds older rows.
    for (SQLULEN i = 0; i < fetched; ++i) sum += rows[i].checksum();
  }
  return sum;
}

inline double rowByRow(SQLHSTMT statement) {
  double sum = 0;
  // No column is bound, so SQLFetch only moves to the next row and SQLGetData then copies each
  // value.
  for (Row row; SQL_SUCCEEDED(SQLFetch(statement)); sum += row.checksum()) {
    forColumns(SQLGetData, statement, row);
  }
  return sum;
}

}  // namespace bench
