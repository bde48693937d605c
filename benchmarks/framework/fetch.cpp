// What the framework's fetch costs: a million rows of two integers, a double and a short text come
// through the driver manager from the test driver, which generates them, and from SQLite's ODBC
// driver, which reads them from a table in memory. The goal is half of SQLite's time in bound
// blocks, no more than its time with SQLGetData, and memory that doesn't grow with the rows.
#include <sql.h>
#include <sqlext.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

constexpr long kRows = 1'000'000;
constexpr SQLULEN kBlockRows = 1000;
constexpr int kRepeats = 3;

SQLCHAR* text(const std::string& string) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(string.c_str()));
}

class Source {
 public:
  Source(const std::string& connectString, std::string query) : query_(std::move(query)) {
    SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment_);
    SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3),
                  0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment_, &connection_);
    connected_ = SQL_SUCCEEDED(SQLDriverConnect(connection_, nullptr, text(connectString), SQL_NTS,
                                                nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT));
  }
  ~Source() {
    SQLDisconnect(connection_);
    SQLFreeHandle(SQL_HANDLE_DBC, connection_);
    SQLFreeHandle(SQL_HANDLE_ENV, environment_);
  }
  bool connected() const { return connected_; }

  SQLHSTMT run(const std::string& sql) {
    SQLHSTMT statement;
    SQLAllocHandle(SQL_HANDLE_STMT, connection_, &statement);
    if (SQLExecDirect(statement, text(sql), SQL_NTS) == SQL_ERROR)
      throw std::runtime_error("failed: " + sql);
    return statement;
  }

  // The best time of the query and `fetch`, which answers the sum of the first column.
  double seconds(long (*fetch)(SQLHSTMT)) {
    double best = 1e9;
    for (int round = 0; round < kRepeats; ++round) {
      const auto start = std::chrono::steady_clock::now();
      const SQLHSTMT statement = run(query_);
      if (fetch(statement) != kRows * (kRows + 1) / 2)
        throw std::runtime_error("wrong rows: " + query_);
      SQLFreeHandle(SQL_HANDLE_STMT, statement);
      best = std::min(
          best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
  }

 private:
  SQLHENV environment_;
  SQLHDBC connection_;
  bool connected_;
  std::string query_;
};

struct Row {
  SQLINTEGER id, amount;
  double ratio;
  char label[24];
  SQLLEN lengths[4];
};

// Calls SQLBindCol or SQLGetData for every column.
void forColumns(decltype(SQLGetData)* function, SQLHSTMT statement, Row& row) {
  function(statement, 1, SQL_C_LONG, &row.id, sizeof row.id, &row.lengths[0]);
  function(statement, 2, SQL_C_LONG, &row.amount, sizeof row.amount, &row.lengths[1]);
  function(statement, 3, SQL_C_DOUBLE, &row.ratio, sizeof row.ratio, &row.lengths[2]);
  function(statement, 4, SQL_C_CHAR, row.label, sizeof row.label, &row.lengths[3]);
}

long inBlocks(SQLHSTMT statement) {
  std::vector<Row> rows(kBlockRows);
  SQLULEN fetched = 0;
  SQLSetStmtAttr(statement, SQL_ATTR_ROW_BIND_TYPE, reinterpret_cast<SQLPOINTER>(sizeof(Row)), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(kBlockRows), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
  forColumns(SQLBindCol, statement, rows[0]);
  long sum = 0;
  while (SQL_SUCCEEDED(SQLFetchScroll(statement, SQL_FETCH_NEXT, 0))) {
    for (SQLULEN i = 0; i < fetched; ++i) sum += rows[i].id;
  }
  return sum;
}

long rowByRow(SQLHSTMT statement) {
  long sum = 0;
  for (Row row; SQL_SUCCEEDED(SQLFetch(statement)); sum += row.id)
    forColumns(SQLGetData, statement, row);
  return sum;
}

long peakKilobytes() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

// The same rows as the test driver's. With `stepping` SQLite's driver doesn't read them all at
// once.
double sqliteSeconds(long (*fetch)(SQLHSTMT), bool stepping) {
  Source sqlite(std::string("DRIVER=SQLite3;Database=:memory:;StepAPI=") + (stepping ? '1' : '0'),
                "SELECT * FROM series");
  if (!sqlite.connected()) return 0;
  for (const std::string& sql :
       {std::string(
            "CREATE TABLE series (id INTEGER, amount INTEGER, ratio DOUBLE, label VARCHAR(16))"),
        "INSERT INTO series WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i "
        "< " +
            std::to_string(kRows) +
            ") SELECT i, i * 7 % 1000, i / 4.0, CASE i % 4 WHEN 0 THEN 'north' WHEN 1 THEN "
            "'east-south-east'"
            " WHEN 2 THEN 'south' ELSE 'north-west' END FROM n"}) {
    SQLFreeHandle(SQL_HANDLE_STMT, sqlite.run(sql));
  }
  return sqlite.seconds(fetch);
}

void report(const char* way, double ours, long (*fetch)(SQLHSTMT), double goal) {
  const double theirs = std::min(sqliteSeconds(fetch, true), sqliteSeconds(fetch, false));
  std::printf("%-26s %7.1f ms", way, 1000 * ours);
  if (theirs == 0) {
    std::puts("   (SQLite's ODBC driver is not installed)");
  } else {
    std::printf("   SQLite %7.1f ms   ratio %.2f (goal %.2f)\n", 1000 * theirs, ours / theirs,
                goal);
  }
}

}  // namespace

int main() {
  Source ours("DRIVER=" LIBRARY_FOLDER "/libtestdriver.so",
              "SELECT * FROM series(" + std::to_string(kRows) + ")");
  const SQLHSTMT warmUp = ours.run("SELECT * FROM series(1000)");
  inBlocks(warmUp);
  SQLFreeHandle(SQL_HANDLE_STMT, warmUp);
  const long before = peakKilobytes();
  const double blocks = ours.seconds(inBlocks), single = ours.seconds(rowByRow);
  std::printf("memory for a million rows beyond that for a thousand: %ld KB\n",
              peakKilobytes() - before);
  report("bound blocks of 1000 rows", blocks, inBlocks, 0.5);
  report("row by row, SQLGetData", single, rowByRow, 1);
}
