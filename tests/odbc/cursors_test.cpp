// Results: scrolling over them, limits, the catalog, cancelling and threads.
#include <atomic>
#include <thread>

#include "platform/text.h"
#include "tests/odbc/site.h"
#include "tests/odbc/tap.h"

namespace stack {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

// Moves the cursor and gives the first two columns as "a,b". Any outcome but a plain "ok", even a
// warning, is returned in place of the row.
std::string rowAt(Statement& statement, SQLSMALLINT orientation, SQLLEN offset = 0) {
  const std::string outcome = statement.fetch(orientation, offset);
  if (outcome != "ok") return outcome;
  // The first column is read in a statement of its own, because the order in which the operands of
  // + are evaluated is not fixed and the columns are to be read from left to right.
  const std::string first = statement.text(1);
  return first + ',' + statement.text(2);
}

TEST(Cursors, ATextWithoutMarkersGoesWithItsExecution) {
  const Site site;
  Connected connection(site.store());
  Statement statement(connection);
  // Made only after the connection, so that the verbs of connecting are not among those taken
  // below.
  Tap tap;
  statement.run("SELECT 1");
  EXPECT_EQ(statement.rows(), "1");
  // There is no separate verb for preparing: the text travels with the execution.
  EXPECT_THAT(tap.take(), ElementsAre(Verb::ExecDirect, Verb::Fetch));
  statement.close();
  EXPECT_EQ(statement.run("SELECT * FROM absent"), "error 42S02");
  EXPECT_THAT(statement.message(),
              AllOf(StartsWith("[QRM DORV][ODBC Tabulon Data File Local driver][Lumenforge"),
                    HasSubstr("absent")));
}

TEST(Cursors, AStaticCursorIsACopy) {
  const Site site;
  Connected connection(site.provider());
  connection.script("series s 50000");
  fillTable(connection);
  Statement statement(connection);
  statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  ASSERT_EQ(statement.run("SELECT half, label FROM s"), "ok");
  EXPECT_EQ(statement.rowCount(), 50000);
  // The rows are numbered from 0, so the last of 50000 is row 49999, and half of that is 24999 in
  // whole numbers.
  EXPECT_EQ(rowAt(statement, SQL_FETCH_LAST), "24999,row 49999");
  // Positions count from 1 but the labels from 0: position 1234 is row 1233, whose half is 616.
  EXPECT_EQ(rowAt(statement, SQL_FETCH_ABSOLUTE, 1234), "616,row 1233");
  EXPECT_EQ(rowAt(statement, SQL_FETCH_RELATIVE, 50000), "no data");
  statement.close();

  statement.prepare("SELECT id, s FROM t");
  // The update comes after the execution and before the rows are read. The first round must
  // therefore still show the old values, and only the second execution sees the 'x'.
  for (const char* rows : {"1,c;2,NULL;3,a;4,b", "1,x;2,x;3,x;4,x"}) {
    statement.execute();
    connection.run("UPDATE t SET s = 'x'");
    EXPECT_EQ(statement.rows(), rows);
    statement.close();
  }

  Connected without(site.provider("DisableStaticCursor=1"));
  Statement forward(without);
  forward.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  // The static cursor is replaced by a forward-only one with a warning. Fetching the next row
  // works, while going back to the first is refused.
  EXPECT_EQ(forward.run("SELECT id, s FROM t"), "info 01S02");
  EXPECT_EQ(rowAt(forward, SQL_FETCH_NEXT), "1,x");
  EXPECT_EQ(rowAt(forward, SQL_FETCH_FIRST), "error HY106");
}

TEST(Cursors, ARowsetThatWouldOverlapTheStartBeginsThere) {
  const Site site;
  Connected connection(site.provider());
  fillTable(connection);
  Statement statement(connection);
  statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  statement.set(SQL_ATTR_ROW_ARRAY_SIZE, 9);
  SQLULEN fetched = 0;
  statement.point(SQL_ATTR_ROWS_FETCHED_PTR, &fetched);
  ASSERT_EQ(statement.run("SELECT id FROM t"), "ok");
  // Nine rows back from the end lies before the first of the four rows, but no further than the
  // rowset of nine is long. The rowset then begins at the first row, with a warning, and holds
  // four rows.
  EXPECT_EQ(statement.fetch(SQL_FETCH_ABSOLUTE, -9), "info 01S06");
  EXPECT_EQ(fetched, 4);
  // Ten is more than the rowset's size, so the same request now ends before the start and gives no
  // row.
  EXPECT_EQ(statement.fetch(SQL_FETCH_ABSOLUTE, -10), "no data");
}

TEST(Cursors, TheScrollOptionsOfOdbc2ChooseOne) {
  const Site site;
  Connected connection(site.store(), SQL_OV_ODBC2);
  connection.run("CREATE TABLE t (a INTEGER)");
  connection.run("INSERT INTO t VALUES ((1), (2), (3))");
  Statement query(connection);
  const auto choose = [&](SQLLEN keysetSize) {
    // The last argument is the size of the rowset, which is why the arrays below have two
    // elements.
    return query(SQLSetScrollOptions(query, SQL_CONCUR_READ_ONLY, keysetSize, 2));
  };
  EXPECT_EQ(choose(SQL_SCROLL_DYNAMIC), "info 01S02");
  EXPECT_EQ(choose(SQL_SCROLL_STATIC), "ok");
  SQLINTEGER values[2] = {};
  SQLULEN count = 0;
  SQLUSMALLINT states[2];
  query.bindColumn(1, SQL_C_LONG, values);
  ASSERT_EQ(query.run("SELECT a FROM t"), "ok");
  // The last rowset of two among the rows 1, 2 and 3 holds 2 and 3.
  EXPECT_EQ(query(SQLExtendedFetch(query, SQL_FETCH_LAST, 0, &count, states)), "ok");
  EXPECT_THAT(values, testing::ElementsAre(2, 3));
  // The options can't be changed while the cursor is open. The refused call must leave it as it
  // was, so it can still go back to the first row.
  EXPECT_THAT(choose(SQL_SCROLL_FORWARD_ONLY), StartsWith("error"));
  EXPECT_EQ(query(SQLExtendedFetch(query, SQL_FETCH_FIRST, 0, &count, states)), "ok");
  EXPECT_THAT(values, testing::ElementsAre(1, 2));
}

TEST(Cursors, AStaticCursorCutsLongValuesBetweenCharacters) {
  const Site site;
  Connected connection(site.provider("SSCLCBL=1"));
  connection.run("CREATE TABLE t (a WLONGVARCHAR, b LONGVARCHAR)");
  // In UTF-8 the last character takes the bytes 1024 to 1026. It must go as a whole: the result
  // keeps the 1023 letters and no part of it.
  connection.run("INSERT INTO t VALUES (N'" + std::string(1023, 'x') + "€', NULL)");
  Statement statement(connection);
  statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  EXPECT_EQ(statement.run("SELECT * FROM t"), "info 01000");
  EXPECT_EQ(statement.rows(), std::string(1023, 'x') + ",NULL");
}

TEST(Cursors, AKeysetSeesChangesButNoNewRows) {
  const Site site(kKeyset);
  Connected connection(site.provider());
  fillTable(connection);
  Statement statement(connection);
  ASSERT_EQ(statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_KEYSET_DRIVEN), "ok");
  SQLINTEGER least = 1;
  SQLUSMALLINT status;
  statement.bind(1, &least);
  statement.point(SQL_ATTR_ROW_STATUS_PTR, &status);
  // In the order of s the rows are 3 with 'a', 4 with 'b' and 1 with 'c'. Row 2 is left out
  // because its s is NULL, hence the count of 3.
  statement.prepare("SELECT s, id FROM t WHERE id >= ? AND s IS NOT NULL ORDER BY 1");
  ASSERT_EQ(statement.execute(), "ok") << statement.message();
  EXPECT_EQ(statement.rowCount(), 3);
  connection.run("UPDATE t SET s = 'z' WHERE id = 3");
  connection.run("DELETE FROM t WHERE id = 4");
  connection.run("INSERT INTO t VALUES (5, 'e')");
  // The new row 5 is not in the set, so the last is still row 1.
  EXPECT_EQ(rowAt(statement, SQL_FETCH_LAST), "c,1");
  statement.fetch(SQL_FETCH_PRIOR);
  // The deleted row keeps its place in the set and is reported through its status.
  EXPECT_EQ(status, SQL_ROW_DELETED);
  // Row 3 shows its new value but stays first, although 'z' would now sort last.
  EXPECT_EQ(rowAt(statement, SQL_FETCH_PRIOR), "z,3");
  statement.close();

  // The parameter was bound by address, so the next execution reads the new value without another
  // bind. It also builds a new set, which has row 5 and the new order.
  least = 3;
  ASSERT_EQ(statement.execute(), "ok") << statement.message();
  EXPECT_EQ(statement.rows(), "e,5;z,3");
  statement.close();

  // The first is seen from its text, the second only by the service.
  for (const char* query :
       {"SELECT DISTINCT id FROM t WHERE id = 3", "SELECT MAX(id) FROM t WHERE id < 4"}) {
    EXPECT_EQ(statement.run(query), "info 01S02") << query;
    EXPECT_EQ(statement.get(SQL_ATTR_CURSOR_TYPE), SQL_CURSOR_STATIC);
    EXPECT_EQ(statement.rows(), "3");
    statement.close();
    // The replacement lasts only as long as the open cursor. After closing, the type the
    // application asked for is in force again.
    EXPECT_EQ(statement.get(SQL_ATTR_CURSOR_TYPE), SQL_CURSOR_KEYSET_DRIVEN);
  }
}

TEST(Cursors, LimitsAndFailuresReachTheApplication) {
  const Site site;
  Connected connection(site.provider());
  connection.script("series s 100000");
  Statement statement(connection);
  statement.set(SQL_ATTR_MAX_ROWS, 2);
  statement.run("SELECT label FROM s");
  EXPECT_EQ(statement.rows(), "row 0;row 1");
  statement.close();
  statement.set(SQL_ATTR_MAX_ROWS, 0);

  // The failure comes in the middle of the rows, so the execution still succeeds and the error
  // must turn up while fetching.
  connection.script("mode fetch; at row s, after 50000, error");
  ASSERT_EQ(statement.run("SELECT label FROM s"), "ok");
  EXPECT_THAT(statement.rows(), testing::EndsWith(" error HY000"));
  statement.close();

  connection.script("at row s, sleep 5, always");
  statement.set(SQL_ATTR_QUERY_TIMEOUT, 1);
  std::string outcome = statement.run("SELECT SUM(x) FROM s");
  // The timeout may strike in the execution or in the first fetch, and both are right.
  if (outcome == "ok") outcome = statement.fetch();
  EXPECT_EQ(outcome, "error HYT00");
  statement.close();

  // The time runs out a few rows before a block of them is full, and few blocks follow.
  connection.script("procedure p, rows s");
  statement.set(SQL_ATTR_ROW_ARRAY_SIZE, 100);
  for (const char* sql : {"SELECT label FROM s", "{CALL p}"}) {
    // In blocks of 100, row 99090 falls into the one that ends at 99100, and only nine more blocks
    // follow. The pause of 1100 milliseconds is just over the timeout of one second set above. The
    // script is given anew for each of the two statements.
    connection.script("calm; at row s, after 99090, sleep 1100");
    ASSERT_EQ(statement.run(sql), "ok") << statement.message();
    while ((outcome = statement.fetch()) == "ok") continue;
    EXPECT_EQ(outcome, "error HYT00") << sql;
    statement.close();
  }
}

// unixODBC then takes the cursor for closed, and refuses to close it.
TEST(Cursors, ACancelledStatementExecutesAnew) {
  const Site site;
  Connected connection(site.store());
  Statement direct(connection), prepared(connection);
  prepared.prepare("SELECT 1");
  // The second round only succeeds if the cancel has really closed both cursors, the direct one
  // and the prepared one.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(direct.run("SELECT 1"), "ok");
    EXPECT_EQ(prepared.execute(), "ok");
    for (Statement* each : {&direct, &prepared}) EXPECT_EQ((*each)(SQLCancel(*each)), "ok");
  }
  // This attribute can't be set while a cursor is open, so it proves once more that the cancel has
  // closed it.
  EXPECT_EQ(direct.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC), "ok");
  EXPECT_EQ(direct.run("SELECT 1"), "ok");
}

TEST(Cursors, AStaticOneIsSavedAsXmlAndGoesOnWhereItStood) {
  const Site site;
  // With this limit the value of 20,000 letters must arrive whole, which the search in the saved
  // file checks.
  Connected connection(site.provider("SSCLCBL=64"));
  const std::string longText(20'000, 'z'), path = site.folder.pathOf("größe.xml");
  connection.run("CREATE TABLE t (id INTEGER, s WVARCHAR(9), pay NUMERIC(9,2), l LONGVARCHAR)");
  connection.run("INSERT INTO t VALUES (1, N'佐藤&😀', 12.5, NULL)");
  Statement statement(connection);
  statement.bind(1, SQL_C_CHAR, SQL_LONGVARCHAR, longText.size(), longText.c_str());
  ASSERT_EQ(statement.run("INSERT INTO t VALUES (2, 'b', NULL, ?)"), "ok");
  statement.close();
  ASSERT_EQ(statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC), "ok");
  ASSERT_EQ(statement.run("SELECT id, s, pay, l, id+1 FROM t"), "ok");
  // Puts the cursor on the first row before saving, so that the end of the test can tell whether
  // saving has moved it.
  ASSERT_EQ(statement.fetch(), "ok");
  // The text goes on after the path, so the file is only found under its right name if the length
  // that is passed is respected.
  ASSERT_EQ(statement(SQLSetStmtAttrW(statement, odbc::SQL_ATTR_XML_SAVE_FILE, Wide(path + "rest"),
                                      platform::utf16Length(path))),
            "ok")
      << statement.message();
  const std::string saved = platform::readFile(path);
  // The ampersand is escaped, 12.5 has the two decimals of its column, the long value is complete
  // and 3 is id+1 of the second row.
  for (const std::string& value : Lines{"佐藤&amp;😀", "12.50", longText, "3"})
    EXPECT_THAT(saved, HasSubstr('>' + value + "</"));
  // Needs xmllint on the machine. It ends with 0 only if the file is well-formed.
  EXPECT_EQ(std::system(("xmllint --noout " + path).c_str()), 0);
  // The cursor still stands on the first row and can be read there, and the next fetch goes on to
  // the second.
  EXPECT_EQ(statement.text(2), "佐藤&😀");
  EXPECT_EQ(rowAt(statement, SQL_FETCH_NEXT), "2,b");
}

TEST(Catalog, EveryFunctionAnswers) {
  const Site site;
  Connected connection(site.provider());
  connection.run("CREATE TABLE größe (id INTEGER PRIMARY KEY, s VARCHAR(9))");
  connection.run("CREATE TABLE child (p INTEGER REFERENCES größe (id))");
  connection.script("procedure p, in a INTEGER");
  Statement s(connection);
  // Takes the result of a catalog call and gives its outcome, a colon and the chosen column of
  // each row. It ends by closing the cursor, so that the next call can use the same statement.
  const auto column = [&](SQLRETURN result, int number) {
    std::string values = s(result) + ':';
    while (SQLFetch(s) == SQL_SUCCESS) values += ' ' + s.text(number);
    s.close();
    return platform::toLower(values);
  };
  Wide table("größe"), empty(""), all("%");
  SQLWCHAR* const none = nullptr;
  EXPECT_EQ(
      column(SQLTablesW(s, none, 0, none, 0, Wide("gr%"), SQL_NTS, Wide("'TABLE'"), SQL_NTS), 3),
      "ok: größe");
  // A "%" in one argument with empty strings in the others asks for a list instead of tables: here
  // of the table types, and in the next two calls of the catalogs and the schemas.
  EXPECT_THAT(column(SQLTablesW(s, empty, 0, empty, 0, empty, 0, all, 1), 4), HasSubstr(" table"));
  EXPECT_EQ(column(SQLTablesW(s, all, 1, empty, 0, empty, 0, none, 0), 1), "ok: schema");
  EXPECT_THAT(column(SQLTablesW(s, empty, 0, all, 1, empty, 0, none, 0), 2), "ok: lfuser");
  // 4 and 12 are the type codes SQL_INTEGER and SQL_VARCHAR.
  EXPECT_EQ(column(SQLColumnsW(s, none, 0, none, 0, table, SQL_NTS, none, 0), 5), "ok: 4 12");
  for (SQLWCHAR* any : std::initializer_list<SQLWCHAR*>{none, empty})
    EXPECT_EQ(column(SQLPrimaryKeysW(s, any, 0, any, 0, table, SQL_NTS), 4), "ok: id");
  EXPECT_EQ(
      column(SQLForeignKeysW(s, none, 0, none, 0, table, SQL_NTS, none, 0, none, 0, none, 0), 8),
      "ok: p");
  EXPECT_THAT(
      column(SQLStatisticsW(s, none, 0, none, 0, table, SQL_NTS, SQL_INDEX_UNIQUE, SQL_ENSURE), 9),
      testing::EndsWith(" id"));
  EXPECT_THAT(column(SQLSpecialColumnsW(s, SQL_BEST_ROWID, none, 0, none, 0, table, SQL_NTS, 0,
                                        SQL_NULLABLE),
                     2),
              StartsWith("ok:"));
  EXPECT_EQ(column(SQLProceduresW(s, none, 0, none, 0, Wide("p"), SQL_NTS), 3), "ok: p");
  EXPECT_EQ(column(SQLProcedureColumnsW(s, none, 0, none, 0, Wide("p"), SQL_NTS, none, 0), 4),
            "ok: a");
  EXPECT_EQ(column(SQLGetTypeInfoW(s, SQL_NUMERIC), 6), "ok: precision,scale");
  // The service knows no privileges.
  EXPECT_EQ(s(SQLTablePrivilegesW(s, none, 0, none, 0, table, SQL_NTS)), "error IM001");
  EXPECT_EQ(s(SQLColumnPrivilegesW(s, none, 0, none, 0, table, SQL_NTS, all, 1)), "error IM001");

  // Makes the provider fail when it is asked for its schema. The catalog call must report that,
  // and the same statement must work again right afterwards.
  connection.script("at schema, error");
  EXPECT_THAT(s(SQLTablesW(s, none, 0, none, 0, none, 0, none, 0)), StartsWith("error"));
  EXPECT_EQ(s.run("SELECT COUNT(*) FROM child"), "ok");
  EXPECT_EQ(s.rows(), "0");
}

TEST(Threads, ACancelEndsOnlyItsOwnStatement) {
  const Site site;
  Connected connection(site.provider());
  // So many rows that the query can't finish before a cancel reaches it.
  connection.script("series s 2000000000");
  Statement slow(connection), waiting(connection);
  for (int round = 0; round < 5; ++round) {
    std::atomic<bool> done = false;
    std::thread canceller([&] {
      // One cancel could come before the execution has begun and be lost, so it is repeated until
      // the main thread is done. The pause grows from 1 to 21 milliseconds over the rounds, so the
      // cancels arrive at different moments.
      for (; !done; std::this_thread::sleep_for(std::chrono::milliseconds(1 + 5 * round)))
        SQLCancel(slow);
    });
    std::thread bystander([&] {
      // Runs on the same connection while the cancels go out, and none of them may hit it.
      EXPECT_EQ(waiting.run("SELECT 1"), "ok");
      EXPECT_EQ(waiting.rows(), "1");
      waiting.close();
    });
    SQLRETURN result = SQLExecDirectW(slow, Wide("SELECT MAX(x) FROM s"), SQL_NTS);
    // The execution may return before the sum of the work is done, and then the cancel has to end
    // the fetch.
    if (result == SQL_SUCCESS) result = SQLFetch(slow);
    done = true;
    // The canceller is joined before the statement is closed, so that no late cancel falls into
    // the closing or into the next round.
    canceller.join();
    bystander.join();
    EXPECT_EQ(result, SQL_ERROR);
    slow.close();
  }
  EXPECT_EQ(connection.rows("SELECT 1"), "1");
}

TEST(Threads, EightWorkAtOnceOnOwnConnectionsAndOnOne) {
  const Site site;
  Connected shared(site.store());
  shared.run("CREATE TABLE t (id INTEGER, s WVARCHAR(9))");
  std::vector<std::thread> threads;
  for (int number = 0; number < 8; ++number) {
    // The number is captured by value, so each thread binds the address of its own copy and not
    // that of the loop variable.
    threads.emplace_back([&, number] {
      Connected own(site.store());
      for (int round = 1; round <= 20; ++round) {
        // Odd rounds use the thread's own connection, even rounds the one shared by all eight.
        Connection& connection = round % 2 ? own : shared;
        Statement statement(connection);
        statement.bind(1, &number);
        EXPECT_EQ(statement.run("INSERT INTO t VALUES (?, N'😀')"), "ok") << statement.message();
        EXPECT_EQ(statement.run("SELECT COUNT(*), MAX(s) FROM t WHERE id = ?"), "ok");
        // Each thread counts only the rows with its own number, so the others don't disturb it.
        // After round 5, say, it finds five rows, three inserted through its own connection and
        // two through the shared one.
        EXPECT_EQ(statement.rows(), std::to_string(round) + ",😀");
        statement.close();
        EXPECT_EQ(statement(SQLGetTypeInfoW(statement, SQL_ALL_TYPES)), "ok");
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(Cursors, SavingACutValueSaysSo) {
  const Site site;
  Connected connection(site.provider("SSCLCBL=1"));
  connection.run("CREATE TABLE t (a INTEGER, b LONGVARCHAR)");
  connection.run("INSERT INTO t VALUES (1, '" + std::string(2000, 'x') + "')");
  Statement statement(connection);
  statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  statement.run("SELECT * FROM t");
  constexpr SQLINTEGER kSaveAsXml = 1053;
  // The file is written although a value was cut, but with a warning that names the column,
  // counted from 1.
  EXPECT_EQ(
      statement(SQLSetStmtAttrW(statement, kSaveAsXml, Wide(site.folder.pathOf("t.xml")), SQL_NTS)),
      "info 01004");
  EXPECT_THAT(statement.message(), HasSubstr("Column 2"));
}

TEST(Cursors, CreateSaysWhatHasNoEffect) {
  const Site site;
  Connected connection(site.store());
  Statement statement(connection);
  // NOT NULL and a constant default take effect, so they give no warning.
  EXPECT_EQ(statement.run("CREATE TABLE a (id INTEGER NOT NULL, s VARCHAR(9) DEFAULT 'new')"),
            "ok");
  EXPECT_EQ(
      statement.run("CREATE TABLE b (id INTEGER PRIMARY KEY, k INTEGER REFERENCES a CHECK (k > 1), "
                    "u VARCHAR(9) DEFAULT uuid())"),
      "info 01000");
  // The clauses are listed by alphabet and not in the order of the statement. The full stop in the
  // expected text makes sure that nothing follows them.
  EXPECT_THAT(statement.message(), HasSubstr(": CHECK, DEFAULT uuid(), PRIMARY KEY, REFERENCES."));
  EXPECT_EQ(statement.run("CREATE INDEX plain ON a (id)"), "ok");
  EXPECT_EQ(statement.run("CREATE UNIQUE INDEX single ON a (id)"), "info 01000");
  EXPECT_THAT(statement.message(), HasSubstr(": UNIQUE."));
}

TEST(Cursors, ARollbackFailsThatUndoesNothing) {
  const Site site;
  Connected connection(site.store());
  fillTable(connection);
  connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
  // The statement is a temporary that is gone before the transaction ends, so no open cursor takes
  // part in the ending.
  const auto endAfter = [&](const char* sql, SQLSMALLINT completion) {
    Statement(connection).run(sql);
    return connection(SQLEndTran(SQL_HANDLE_DBC, connection, completion));
  };
  // In a connection's first one, the driver manager asks about cursors before the error is read.
  EXPECT_EQ(endAfter("DELETE FROM t WHERE id = 1", SQL_ROLLBACK), "error HYC00");
  EXPECT_THAT(connection.message(), HasSubstr("has undone nothing"));
  // The failed rollback has still ended the transaction, so a second one finds nothing to undo and
  // succeeds.
  EXPECT_EQ(connection(SQLEndTran(SQL_HANDLE_DBC, connection, SQL_ROLLBACK)), "ok");
  // No row has the id 9, so nothing has changed and the rollback has nothing to fail on. The same
  // holds for the query below.
  EXPECT_EQ(endAfter("DELETE FROM t WHERE id = 9", SQL_ROLLBACK), "ok");
  EXPECT_EQ(endAfter("DELETE FROM t WHERE id = 2", SQL_COMMIT), "ok");
  EXPECT_EQ(endAfter("SELECT * FROM t", SQL_ROLLBACK), "ok");
  EXPECT_EQ(endAfter("DELETE FROM t WHERE id = 3", SQL_ROLLBACK), "error HYC00");
  // ODBC refuses to disconnect while a transaction is open, so this also shows that the last
  // failed rollback has ended its own.
  EXPECT_EQ(connection(SQLDisconnect(connection)), "ok");
}

}  // namespace
}  // namespace stack
