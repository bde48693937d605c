// Statements over time: asynchronous calls, cancelling, and threads that share a connection.
#include <atomic>
#include <functional>
#include <thread>

#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// What a session with every kind of resumable function shows and leaves behind.
Lines session(const std::string& keywords, bool asynchronous, int& waits) {
  Connection connection("With={asyncSupported,staticCursorEmulation};DescribeLate=1;" + keywords);
  connection.run("CREATE TABLE t (a INTEGER, b VARCHAR(9))");
  Statement s(connection);
  s.set(SQL_ATTR_ASYNC_ENABLE, asynchronous);
  Lines seen;
  const auto poll = [&](const std::function<SQLRETURN()>& function) {
    SQLRETURN result;
    while ((result = function()) == SQL_STILL_EXECUTING) ++waits;
    seen.push_back(s(result));
  };

  SQLINTEGER a[3] = {1, 2, 3};
  char b[3][4] = {"x", "", "z"};
  SQLLEN lengths[3] = {SQL_NTS, SQL_DATA_AT_EXEC, SQL_NTS};
  s.set(SQL_ATTR_PARAMSET_SIZE, 3);
  s.bind(1, a);
  s.bind(2, SQL_C_CHAR, SQL_VARCHAR, 9, b, lengths, sizeof b[0]);
  poll([&] { return SQLPrepareW(s, Wide("INSERT INTO t VALUES (?, ?)"), SQL_NTS); });
  poll([&] { return SQLExecute(s); });
  poll([&] { return SQLParamData(s, nullptr); });
  s.putData("too long");
  poll([&] { return SQLParamData(s, nullptr); });
  seen.push_back(std::to_string(s.rowCount()));

  s.set(SQL_ATTR_PARAMSET_SIZE, 1);
  s.set(SQL_ATTR_ROW_ARRAY_SIZE, 3);
  s.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  s.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
  s.bindColumn(1, SQL_C_LONG, a);
  s.bindColumn(2, SQL_C_CHAR, b, sizeof b[0], lengths);
  SQLSMALLINT columns = 0;
  poll([&] { return SQLPrepareW(s, Wide("SELECT * FROM t"), SQL_NTS); });
  poll([&] { return SQLNumResultCols(s, &columns); });
  poll([&] { return SQLExecute(s); });
  poll([&] { return SQLFetchScroll(s, SQL_FETCH_LAST, 0); });
  a[2] = 30;
  poll([&] { return SQLSetPos(s, 3, SQL_UPDATE, SQL_LOCK_NO_CHANGE); });
  poll([&] { return SQLSetPos(s, 1, SQL_DELETE, SQL_LOCK_NO_CHANGE); });
  poll([&] { return SQLBulkOperations(s, SQL_ADD); });
  poll([&] { return SQLMoreResults(s); });
  poll([&] { return SQLExecDirectW(s, Wide("SELECT * FROM nowhere"), SQL_NTS); });
  seen.push_back(std::to_string(columns) + ' ' + connection.rows("SELECT * FROM t"));
  return seen;
}

TEST(AsynchronousCalls, GiveWhatSynchronousOnesGive) {
  for (const char* keywords : {"ArrayMode=0", "ArrayMode=2;Info=167:73287", "Info={44:1,167:0}"}) {
    int waits = 0;
    const Lines expected = session(keywords, false, waits);
    EXPECT_EQ(waits, 0);
    EXPECT_EQ(expected, (Lines{"ok", "need data", "need data", "ok", "3", "ok", "ok", "ok",
                               "info 01004", "ok", "ok", "info HY090", "no data", "error 42S02",
                               "2 2,too long;30,z;1,x;30,z"}));
    EXPECT_EQ(session(keywords, true, waits), expected) << keywords;
    EXPECT_GT(waits, 10);
  }
}

TEST(AsynchronousCalls, AdmitOnlyPollingAndCancelling) {
  Connection connection("With=asyncSupported");
  Statement statement(connection);
  statement.set(SQL_ATTR_ASYNC_ENABLE, SQL_ASYNC_ENABLE_ON);
  EXPECT_EQ(statement.run("SELECT 1"), "executing");
  EXPECT_EQ(statement.fetch(), "error HY010");
  EXPECT_EQ(statement.run("ignored"), "executing");
  EXPECT_EQ(SQLCancel(statement), SQL_SUCCESS);
  EXPECT_EQ(statement.run("SELECT 1"), "error HY008");
  statement.set(SQL_ATTR_ASYNC_ENABLE, SQL_ASYNC_ENABLE_OFF);
  EXPECT_EQ(statement.run("SELECT 1"), "ok");
}

TEST(Cancelling, AnIdleStatementClosesItOnlyForOldApplications) {
  for (const auto& [keywords, version, closes] : {std::tuple{"", SQL_OV_ODBC3, false},
                                                  {"", SQL_OV_ODBC2, true},
                                                  {"WA2=262144", SQL_OV_ODBC3, true}}) {
    Connection connection(keywords, version);
    Statement statement(connection);
    statement.run("SELECT 1");
    EXPECT_EQ(statement(SQLCancel(statement)), closes ? "info 01S05" : "ok");
    EXPECT_EQ(statement.fetch(), closes ? "error 24000" : "ok");
  }
}

// After a cancel the driver manager may have forgotten the cursor, but none that comes later.
TEST(Cancelling, ACursorThatOpensLaterStaysOpen) {
  Connection connection;
  Statement statement(connection);
  EXPECT_EQ(statement(SQLCancel(statement)), "ok");
  EXPECT_EQ(statement.run("SELECT 1"), "ok");
  EXPECT_EQ(statement.run("SELECT 1"), "error 24000");
  EXPECT_EQ(statement(SQLCancel(statement)), "ok");
  EXPECT_EQ(statement.run("SELECT 1"), "ok");
}

class Threads : public testing::TestWithParam<const char*> {
 protected:
  Connection connection_{std::string("TCA=") + GetParam()};
};
INSTANTIATE_TEST_SUITE_P(, Threads,
                         testing::Values("THREADSAFE", "THREADPERCONNECTION", "THREADPERDRIVER"));

TEST_P(Threads, CancelARunningCall) {
  Statement statement(connection_);
  for (int round = 0; round < 20; ++round) {
    std::thread running([&] { EXPECT_EQ(statement.run("WAIT"), "error HY008"); });
    while (connection_.control.take("execute").empty()) std::this_thread::yield();
    EXPECT_EQ(SQLCancel(statement), SQL_SUCCESS);
    running.join();
  }
  EXPECT_EQ(statement.run("SELECT 1"), "ok");
}

TEST_P(Threads, CancelTheGeneratedSqlOfARowAndTheRowsAfterIt) {
  connection_.run("CREATE TABLE locked (a INTEGER)");
  Statement query(connection_);
  SQLINTEGER values[3] = {};
  query.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, std::size(values));
  query.bindColumn(1, SQL_C_LONG, values);
  ASSERT_EQ(query.run("SELECT a FROM locked"), "ok");
  connection_.control.take();
  std::jthread running([&] { EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "error HY008"); });
  while (connection_.control.take("execute").empty()) std::this_thread::yield();
  EXPECT_EQ(SQLCancel(query), SQL_SUCCESS);
}

TEST_P(Threads, ShareAConnection) {
  connection_.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
  std::atomic<int> working = 4;
  std::vector<std::jthread> threads;
  for (int id = 0; id < 4; ++id) {
    threads.emplace_back([&, name = 't' + std::to_string(id)] {
      connection_.run("CREATE TABLE " + name + " (a INTEGER)");
      for (int round = 0; round < 40; ++round) {
        OwnedHandle descriptor(SQL_HANDLE_DESC, connection_);
        Statement query(connection_), change(connection_);
        query.point(SQL_ATTR_APP_ROW_DESC, descriptor);
        SQLSetCursorNameW(query, Wide(name), SQL_NTS);
        EXPECT_EQ(change.run("INSERT INTO " + name + " VALUES (1)"), "ok");
        EXPECT_EQ(query.run("SELECT a FROM " + name + " FOR UPDATE"), "ok");
        descriptor.free();
        EXPECT_EQ(query.fetch(), "ok");
        EXPECT_EQ(change.run("DELETE FROM " + name + " WHERE CURRENT OF " + name), "ok");
      }
      --working;
    });
  }
  while (working) {
    EXPECT_EQ(SQLEndTran(SQL_HANDLE_ENV, connection_.environment, SQL_COMMIT), SQL_SUCCESS);
    EXPECT_EQ(connection_.set(SQL_ATTR_MAX_ROWS, 9), "ok");
    OwnedHandle(SQL_HANDLE_DBC, connection_.environment);
    std::this_thread::yield();
  }
}

}  // namespace
}  // namespace testdriver
