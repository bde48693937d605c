// Changing rows through a cursor: WHERE CURRENT OF, SQLSetPos and SQLBulkOperations.
#include <cstring>

#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

// Each test opens its own connection, fills a table, changes rows through a cursor and checks the
// outcome strings, which join the result to its SQLSTATEs, and then the table or the log of driver
// calls. The CurrentOf tests use two statements: one holds the named cursor, the other changes the
// row it stands on. The RowOperations tests use one statement, whose bound buffers give the new
// values, and run once per connection string. Many expectations rest on these three rows: a text
// of 4 characters but 8 bytes in UTF-8, a NULL and a short text.
constexpr char kTable[] =
    "CREATE TABLE t (a INTEGER, b VARCHAR(4)); INSERT INTO t VALUES (1, 'éééé'); INSERT INTO t "
    "VALUES (2, NULL);"
    "INSERT INTO t VALUES (3, 'z')";

// The name is set before the query runs, so the cursor opens under it. The default query ends in
// FOR UPDATE because a positioned statement refuses a cursor without it with 34000.
void openCursor(Statement& query, const char* name,
                const char* sql = "SELECT * FROM t FOR UPDATE") {
  ASSERT_EQ(query(SQLSetCursorNameW(query, Wide(name), SQL_NTS)), "ok");
  ASSERT_EQ(query.run(sql), "ok");
}

TEST(CursorNames, AreGeneratedOrChosenAndUnique) {
  Connection connection;
  Statement first(connection), second(connection);
  SQLWCHAR name[32];
  EXPECT_EQ(first(SQLGetCursorNameW(first, name, 32, nullptr)), "error HY015");
  first.run("SELECT 1");
  SQLGetCursorNameW(first, name, 32, nullptr);
  EXPECT_THAT(narrow(name), testing::MatchesRegex("SQL_CUR[0-9A-F]{16}"));
  EXPECT_EQ(first(SQLSetCursorNameW(first, Wide("taken"), SQL_NTS)), "ok");
  // The first statement holds "taken" throughout, so the second can't have it, but "Taken" differs
  // in case and is accepted. "SQLCURx" has a reserved beginning, while "SQL_CU" stops one letter
  // short of one.
  for (const auto& [chosen, outcome] :
       std::map<std::string, std::string>{{"", "error HY090"},
                                          {"SQLCURx", "error 34000"},
                                          {"SQL_CU", "ok"},
                                          {"taken", "error 34000"},
                                          {"Taken", "ok"},
                                          {std::string(27, 'n'), "error 34000"}}) {
    EXPECT_EQ(second(SQLSetCursorNameW(second, Wide(chosen), SQL_NTS)), outcome) << chosen;
  }
}

TEST(CurrentOf, SearchesForTheRowAndPreparesAgainOnlyForOtherNulls) {
  for (const char* keywords :
       {"", "With=prepareEmulatedText", "Without=wideDriverHooks", "IACP=4"}) {
    Connection connection(keywords);
    connection.run(std::string(kTable) + "; INSERT INTO t VALUES (4, '€')");
    Statement query(connection), update(connection);
    openCursor(query, "c");
    connection.control.take();
    SQLINTEGER next = 10;
    update.bind(1, &next);
    ASSERT_EQ(update.prepare("UPDATE t SET a = ? WHERE CURRENT OF C"), "ok");
    // The new value is bound by address, so raising next is enough for the following execution.
    // The fourth row has values in both columns like the third, so four executions need only three
    // prepares.
    for (; query.fetch() == "ok"; next += 10)
      EXPECT_EQ(update.execute(), "ok") << keywords << update.message();
    // A NULL can't be found with an equals sign, so the text of the search depends on which old
    // values are NULL. Both forms of the condition are 7 characters wide, hence the spaces before
    // the marker.
    const std::string start = "prepare UPDATE t SET a = ? WHERE (\"a\" =     ?) AND (\"b\" ";
    EXPECT_EQ(connection.control.take("prepare"),
              (Lines{start + "=     ?)", start + "IS NULL)", start + "=     ?)"}))
        << keywords;
    EXPECT_EQ(connection.rows("SELECT a FROM t"), "10;20;30;40");
  }
}

TEST(CurrentOf, ChangesNoOtherRow) {
  Connection connection;
  // The column name contains a quote, which has to be doubled in SQL. Taken as an unescaped LIKE
  // pattern, the first value would also match the second, as both end in a backslash.
  connection.run(
      "CREATE TABLE t (\"a\"\"b\" NVARCHAR(3) LIKEONLY); INSERT INTO t VALUES ('%_\\'); INSERT "
      "INTO t VALUES ('xy\\'); INSERT INTO t VALUES ('q')");
  Statement similar(connection), query(connection), change(connection);
  // Two open cursors whose names differ only in case: the exact match must win. The other one
  // stands on the second row, which would be deleted if the wrong cursor were taken.
  openCursor(similar, "C");
  openCursor(query, "c");
  similar.fetch();
  similar.fetch();
  query.fetch();
  change.prepare("DELETE FROM t WHERE CURRENT OF c");
  EXPECT_EQ(change.execute(), "ok");
  EXPECT_EQ(change.diagnostic(SQL_DIAG_DYNAMIC_FUNCTION_CODE), SQL_DIAG_DYNAMIC_DELETE_CURSOR);
  // The cursor still stands on the row that was just deleted, so the search finds nothing and says
  // so instead of reporting success.
  EXPECT_EQ(change.execute(), "no data 01001");

  query.fetch();
  connection.control.fail("read", "08S01");
  EXPECT_EQ(change.execute(), "error 08S01");
  EXPECT_THAT(change.message(),
              HasSubstr("search clause for CURRENT-OF-CURSOR emulation, column 1."));
  query.close();
  // The new result has the value of a row in the table but doesn't come from it, so the prepared
  // DELETE must refuse it. Freeing the statement doesn't make it turn to the cursor "C" either,
  // which is still open.
  query.run("SELECT 'q'");
  query.fetch();
  EXPECT_EQ(change.execute(), "error 34000");
  query.free();
  EXPECT_EQ(change.execute(), "error 34000");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "xy\\;q");
}

TEST(CurrentOf, FindsTheRowByATextOfAnyLength) {
  Connection connection;
  connection.run(
      "CREATE TABLE t (k VARCHAR(65535), n INTEGER); INSERT INTO t VALUES ('a', 1); "
      "INSERT INTO t VALUES ('b', 1)");
  Statement query(connection), change(connection);
  openCursor(query, "c");
  query.fetch();
  // Both rows have n = 1, so only k tells them apart. A search that left out the long column would
  // delete both.
  EXPECT_EQ(change.run("DELETE FROM t WHERE CURRENT OF c"), "ok") << change.message();
  EXPECT_EQ(connection.rows("SELECT k FROM t"), "b");
}

// A key declared NUMERIC is one in SQLite.
TEST(CurrentOf, FindsTheRowByAWholeDouble) {
  Connection connection;
  connection.run(
      "CREATE TABLE t (k DOUBLE, n INTEGER); INSERT INTO t VALUES (1, 1); INSERT INTO t VALUES (2, "
      "1); INSERT INTO t VALUES (0.5, 2); INSERT INTO t VALUES (NULL, 3)");
  Statement query(connection), change(connection);
  openCursor(query, "c");
  SQLINTEGER next = 10;
  change.bind(1, &next);
  ASSERT_EQ(change.prepare("UPDATE t SET n = ? WHERE CURRENT OF c"), "ok");
  for (; query.fetch() == "ok"; next += 10) EXPECT_EQ(change.execute(), "ok") << change.message();
  // The first two rows share n = 1. Without k in the search, the first UPDATE would change both of
  // them and the second would find no row.
  EXPECT_EQ(connection.rows("SELECT n FROM t"), "10;20;30;40");
}

TEST(CurrentOf, FollowsACursorThatIsOpenedAgainOnTheSameColumns) {
  Connection connection;
  connection.run(kTable);
  Statement query(connection), change(connection);
  openCursor(query, "c");
  query.fetch();
  change.prepare("DELETE FROM t WHERE CURRENT OF c");
  // The DELETE is prepared once and looks at the cursor again at each execution. The first query
  // has the same columns, so row 3 goes; the second has them in another order and is refused, so
  // row 1 stays.
  for (const auto& [sql, outcome] : {std::pair{"SELECT * FROM t WHERE a = 3 FOR UPDATE", "ok"},
                                     {"SELECT b, a FROM t FOR UPDATE", "error 34000"}}) {
    query.close();
    ASSERT_EQ(query.run(sql), "ok");
    query.fetch();
    EXPECT_EQ(change.execute(), outcome) << sql;
  }
  EXPECT_EQ(connection.rows("SELECT a FROM t"), "1;2");
}

TEST(CurrentOf, NeedsACursorOnARowThatCanBeFound) {
  Connection connection("With=staticCursorEmulation;Info={44:1,167:0};SCLCBL=80");
  connection.run(std::string(kTable) +
                 "; CREATE TABLE u (l CLOB, v VARCHAR(200)); INSERT INTO u VALUES ('', '" +
                 std::string(99, 'v') + "')");
  Statement query(connection), change(connection);
  // Closes the cursor, opens it anew with the given query and moves it by that many fetches; with
  // 0 it stays before the first row. The message is added because several refusals share the state
  // 34000.
  const auto outcome = [&](const char* sql, int fetches) {
    query.close();
    openCursor(query, "c", sql);
    while (fetches--) query.fetch();
    const std::string table = std::strstr(sql, "FROM u") ? "u" : "t";
    const std::string result = change.run("DELETE FROM " + table + " WHERE CURRENT OF c");
    return result + ' ' + change.message();
  };
  EXPECT_EQ(change.run("DELETE FROM t WHERE CURRENT OF"), "error 42000");
  EXPECT_EQ(change.run("DELETE FROM t WHERE CURRENT OF c"), "error 34000");
  EXPECT_THAT(outcome("SELECT * FROM t", 1),
              testing::ContainsRegex("34000.*not a SELECT FOR UPDATE"));
  EXPECT_THAT(outcome("SELECT * FROM t FOR UPDATE", 0), HasSubstr("error 24000"));
  EXPECT_THAT(outcome("SELECT l FROM u FOR UPDATE", 1),
              testing::ContainsRegex("34000.*any columns useable"));
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 2);
  EXPECT_THAT(outcome("SELECT * FROM t FOR UPDATE", 1), HasSubstr("error HY109"));
  query.close();
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  // The text has 99 characters and the connection sets SCLCBL=80, so the static cursor must refuse
  // and name the setting to raise.
  EXPECT_THAT(outcome("SELECT v FROM u FOR UPDATE", 1),
              testing::ContainsRegex("error HY000.*StaticCursorLongColBuffLen"));
}

// Every way in which a row is changed: the driver's hooks, generated SQL with the driver's
// positioned statements or with a search, and the latter on the row cache.
class RowOperations : public testing::TestWithParam<const char*> {
 protected:
  // Leaves all three rows in the buffers and an empty log of driver calls. It uses EXPECT because
  // GoogleTest's ASSERT macros can't be used in a constructor.
  RowOperations() : connection_(GetParam()), query_(connection_) {
    connection_.run(kTable);
    query_.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
    query_.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
    query_.set(SQL_ATTR_ROW_ARRAY_SIZE, 3);
    query_.point(SQL_ATTR_ROW_STATUS_PTR, status_);
    query_.bindColumn(1, SQL_C_LONG, a_, 0, aLengths_);
    query_.bindColumn(2, SQL_C_CHAR, b_, sizeof b_[0], bLengths_);
    EXPECT_EQ(query_.run("SELECT a, b FROM t"), "ok");
    EXPECT_EQ(query_.fetch(), "ok");
    connection_.control.take();
  }
  std::string table() { return connection_.rows("SELECT * FROM t"); }
  std::vector<int> statuses() const { return {status_, status_ + 3}; }

  // Declared before the statement, so that it is constructed first and destroyed last.
  Connection connection_;
  Statement query_;
  SQLINTEGER a_[3];
  // 12 bytes hold the longest text, 8 bytes and its terminator, so the fetch cuts nothing unless a
  // test binds a smaller size.
  char b_[3][12];
  SQLLEN aLengths_[3], bLengths_[3];
  SQLUSMALLINT status_[3];
};

// The first string is compared literally in DoNotWriteBackAValueThatTheFetchHasCut to tell the
// driver's hooks from generated SQL. Change it in both places.
INSTANTIATE_TEST_SUITE_P(, RowOperations,
                         testing::Values("Info=167:73287",
                                         "With={positionedUpdate,positionedDelete};Info=43:9", "",
                                         "With=staticCursorEmulation;Info={44:1,167:0,29:blank}"));

TEST_P(RowOperations, UpdateDeleteAndRefreshOneRow) {
  a_[1] = 20;
  std::strcpy(b_[1], "new");
  bLengths_[1] = SQL_NTS;
  EXPECT_EQ(query_.setPos(2, SQL_UPDATE), "ok") << query_.message();
  EXPECT_EQ(query_.rowCount(), 3);  // of the query
  EXPECT_EQ(query_.setPos(3, SQL_DELETE), "ok") << query_.message();
  EXPECT_EQ(query_.diagnostic(SQL_DIAG_ROW_COUNT), 1);
  // The DELETE has left the statement on row 3, which can't be read any more. Changing it by
  // number fails in the same way.
  EXPECT_EQ(query_.text(1), "error HY109");
  EXPECT_EQ(query_.setPos(3, SQL_UPDATE), "error HY109");
  EXPECT_EQ(statuses(), (std::vector{SQL_ROW_SUCCESS, SQL_ROW_UPDATED, SQL_ROW_DELETED}));

  a_[0] = 99;
  // Row 0 stands for the whole rowset. The deleted row is passed over without an error, and the
  // buffers of the others get the stored values back.
  EXPECT_EQ(query_.setPos(0, SQL_REFRESH), "ok");
  EXPECT_EQ(a_[0], 1);
  a_[0] = 99;
  // An ignored column isn't written, so 99 stays in the buffer only and a remains 1, while b
  // becomes NULL.
  aLengths_[0] = SQL_COLUMN_IGNORE;
  bLengths_[0] = SQL_NULL_DATA;
  EXPECT_EQ(query_.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(table(), "1,NULL;20,new");
}

TEST_P(RowOperations, AddRowsAndKeepTheDiagnosticsOfEachFailure) {
  std::strcpy(b_[0], "too long");
  bLengths_[0] = SQL_NTS;
  bLengths_[2] = -9;
  // Row 1 has 8 characters for a column of 4, and row 3 has an invalid length. Row 2 is added
  // between them, so the call succeeds in part, and the second record must name row 3.
  EXPECT_EQ(query_(SQLBulkOperations(query_, SQL_ADD)), "info 22001 HY090");
  EXPECT_EQ(query_.diagnostic(SQL_DIAG_ROW_NUMBER, 2), 3);
  EXPECT_EQ(statuses(), (std::vector{SQL_ROW_ERROR, SQL_ROW_ADDED, SQL_ROW_ERROR}));
  aLengths_[1] = bLengths_[1] = SQL_COLUMN_IGNORE;
  bLengths_[2] = 500;  // as after a fetch that cut the value
  // Row 2 now has no column left to insert. The length 500 exceeds the 12 bytes of row 3's buffer,
  // which marks its text as incomplete. With no row added, the whole call is an error.
  EXPECT_EQ(query_(SQLBulkOperations(query_, SQL_ADD)), "error 22001 21S02 HY090");
  EXPECT_EQ(table(), "1,éééé;2,NULL;3,z;2,NULL");
}

TEST_P(RowOperations, DoNotWriteBackAValueThatTheFetchHasCut) {
  // The driver's hooks get all columns, and generated SQL has those that were changed.
  const bool getsAll = std::string_view(GetParam()) == "Info=167:73287";
  // The text needs 9 bytes with its terminator, so only that size holds it whole. With 5 or 8, SQL
  // of the changed columns can leave it out, but the hooks would write the cut text and must
  // refuse. With 0 every variant refuses.
  for (const SQLLEN bytes : {0, 5, 8, 9}) {
    query_.bindColumn(2, SQL_C_CHAR, b_, bytes, bLengths_);
    query_.fetch(SQL_FETCH_FIRST);
    EXPECT_EQ(query_.setPos(1, SQL_UPDATE),
              bytes > 8 || (bytes > 0 && !getsAll) ? "ok" : "error HY090")
        << bytes;
  }
  query_.bindColumn(2, SQL_C_CHAR, b_, 8, bLengths_);
  query_.fetch(SQL_FETCH_FIRST);
  // The length variable still says 8 from the fetch, which doesn't fit into 8 bytes with a
  // terminator. The new text therefore counts as the beginning of a longer one and is refused.
  std::strcpy(b_[0], "new");
  EXPECT_EQ(query_.setPos(1, SQL_UPDATE), "error HY090");
  EXPECT_EQ(table(), "1,éééé;2,NULL;3,z");
}

TEST_P(RowOperations, TakeDataAtExecution) {
  aLengths_[0] = bLengths_[0] = bLengths_[2] = SQL_DATA_AT_EXEC;
  SQLINTEGER sent = 7;
  SQLPOINTER token;
  EXPECT_EQ(query_.setPos(1, SQL_UPDATE), "need data");
  EXPECT_EQ(query_.paramData(&token), "need data");
  // Without a bind offset, the token for row 1 is the address of its buffer, by which the
  // application knows which value is wanted.
  EXPECT_EQ(token, a_);
  SQLPutData(query_, &sent, 0);
  EXPECT_EQ(query_.paramData(), "need data");
  // The two pieces are joined into one value of 4 characters, just what the column holds.
  EXPECT_EQ(query_.putData("üü"), "ok");
  EXPECT_EQ(query_.putData("üü"), "ok");
  EXPECT_EQ(query_.paramData(), "ok");

  // Column a of row 1 comes from its buffer again, which still holds 1, as the 7 was sent from
  // another variable. Only b of rows 1 and 3 asks for data; row 2 is added on the way between
  // them.
  aLengths_[0] = 0;
  EXPECT_EQ(query_(SQLBulkOperations(query_, SQL_ADD)), "need data");
  for (const char* text : {"p", "q"}) {
    EXPECT_EQ(query_.paramData(), "need data");
    query_.putData(text);
  }
  EXPECT_EQ(query_.paramData(), "ok");
  EXPECT_EQ(table(), "7,üüüü;2,NULL;3,z;1,p;2,NULL;3,q");
  EXPECT_EQ(query_.fetch(SQL_FETCH_FIRST), "ok");
}

TEST_P(RowOperations, SayWhichRowsAreMissingThoughDataCameAtExecution) {
  std::strcpy(b_[0], "too long");
  bLengths_[0] = SQL_NTS;
  bLengths_[1] = SQL_DATA_AT_EXEC;
  for (const bool isRefused : {false, true}) {
    // Row 1 fails before the walk stops for row 2, so its error goes out with this call. The last
    // call can only repeat the row number, with the warning 01S01.
    EXPECT_EQ(query_(SQLBulkOperations(query_, SQL_ADD)), "need data 22001");
    EXPECT_EQ(query_.paramData(), "need data");
    EXPECT_EQ(query_.putData(isRefused ? "too long" : "p"), isRefused ? "error 22001" : "ok");
    if (!isRefused) {
      EXPECT_EQ(query_.paramData(), "info 01S01");
      EXPECT_EQ(query_.diagnostic(SQL_DIAG_ROW_NUMBER, 1), 1);
    }
    // A refused piece ends the whole walk: row 2 and row 3, which was never reached, are marked as
    // failed too. Only the first pass has added rows.
    EXPECT_EQ(statuses(), isRefused ? std::vector(3, SQL_ROW_ERROR)
                                    : (std::vector{SQL_ROW_ERROR, SQL_ROW_ADDED, SQL_ROW_ADDED}));
  }
  EXPECT_EQ(table(), "1,éééé;2,NULL;3,z;2,p;3,z");
  EXPECT_EQ(query_.fetch(SQL_FETCH_FIRST), "ok");
}

TEST(RowTokens, HaveTheBindOffsetByAWorkaround) {
  for (const auto& [keywords, element] : {std::pair{"", 0}, {";WA2=8", 1}}) {
    Connection connection(std::string("Info=146:65537") + keywords);
    connection.run(kTable);
    Statement query(connection);
    // The offset moves both bindings by one element, so the length used is the second, which asks
    // for data. Only with the workaround does the token move along to the second value.
    SQLLEN values[2], lengths[2] = {0, SQL_DATA_AT_EXEC}, offset = sizeof(SQLLEN);
    query.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
    query.point(SQL_ATTR_ROW_BIND_OFFSET_PTR, &offset);
    query.bindColumn(1, SQL_C_SBIGINT, values, 0, lengths);
    query.run("SELECT a FROM t");
    EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "need data");
    SQLPOINTER token;
    query.paramData(&token);
    EXPECT_EQ(token, &values[element]);
  }
}

TEST_P(RowOperations, RefuseWhatTheCursorCannotDo) {
  EXPECT_EQ(query_.setPos(4, SQL_POSITION), "error HY107");
  EXPECT_EQ(query_.setPos(0, SQL_POSITION), "error HY109");
  EXPECT_EQ(query_.setPos(0, SQL_DELETE), "error HYC00");
  EXPECT_EQ(query_.setPos(1, 9), "error HYC00");
  EXPECT_EQ(query_(SQLSetPos(query_, 1, SQL_POSITION, SQL_LOCK_EXCLUSIVE)), "error HYC00");
  EXPECT_EQ(query_(SQLBulkOperations(query_, SQL_DELETE_BY_BOOKMARK)), "error HYC00");
  // The rowset fetched before still has 3 rows, but the buffers now count as 2, so row 3 has no
  // place to be refreshed into.
  query_.set(SQL_ATTR_ROW_ARRAY_SIZE, 2);
  EXPECT_EQ(query_.setPos(3, SQL_REFRESH), "error HY107");
  SQLFreeStmt(query_, SQL_UNBIND);
  EXPECT_EQ(query_.setPos(1, SQL_UPDATE), "error 21S02");
  query_.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_READ_ONLY);
  EXPECT_EQ(query_.setPos(1, SQL_DELETE), "error HY092");
  // The three rows were fetched at once, so this fetch goes past the end and leaves no rowset to
  // work on.
  query_.fetch();
  EXPECT_EQ(query_.setPos(1, SQL_REFRESH), "error 24000");
}

TEST(RowLocks, AreHeldForOneRowAtATime) {
  Connection connection("With=positionedUpdate");
  connection.run(kTable);
  Statement query(connection);
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  query.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_LOCK);
  query.run("SELECT a FROM t");
  connection.control.take();
  query.fetch();
  query.fetch();
  query.close();
  // Each row is unlocked before the next is fetched, and closing the cursor releases the last one.
  EXPECT_EQ(connection.control.take(),
            (Lines{"fetchAt 1 locking", "unlock 1", "fetchAt 2 locking", "unlock 2", "close"}));
}

TEST(OwnRowOperations, LeaveTheFrameworkOnlyItsChecks) {
  Connection connection("OwnSetPos=1");
  connection.run(kTable);
  Statement query(connection);
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  query.run("SELECT a FROM t");
  query.fetch();
  connection.control.take();
  connection.control.fail("setPos", "40001", 1);
  // The rowset has one row, so the framework refuses row 2 itself and the driver's log doesn't
  // show that call. The other two reach the driver, and the failure set up above hits the second
  // of them.
  EXPECT_EQ(query.setPos(2, SQL_REFRESH), "error HY107");
  EXPECT_EQ(query.setPos(1, SQL_REFRESH), "ok");
  EXPECT_EQ(query.setPos(0, SQL_REFRESH), "error 40001");
  EXPECT_EQ(connection.control.take(), (Lines{"setPos 1", "setPos 0"}));
}

}  // namespace
}  // namespace testdriver
