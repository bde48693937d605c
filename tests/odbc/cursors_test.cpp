// Results: scrolling over them, changing their rows, limits, the catalog, cancelling and threads.
#include <atomic>
#include <cstring>
#include <thread>

#include "platform/text.h"
#include "tests/odbc/site.h"
#include "tests/odbc/tap.h"

namespace stack {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

constexpr char kKeyset[] =
    "DataSourceKeysetName=id\nDataSourceKeysetSize=12\nDataSourceKeysetDataType=SQL_INTEGER";

void fill(Connection& connection) {
  connection.run("CREATE TABLE t (id INTEGER, s VARCHAR(9))");
  for (const char* row : {"1, 'c'", "2, NULL", "3, 'a'", "4, 'b'"})
    connection.run(std::string("INSERT INTO t VALUES (") + row + ")");
}

std::string rowAt(Statement& statement, SQLSMALLINT orientation, SQLLEN offset = 0) {
  const std::string outcome = statement.fetch(orientation, offset);
  if (outcome != "ok") return outcome;
  const std::string first = statement.text(1);
  return first + ',' + statement.text(2);
}

// By SQLSetPos and its kin.
void letRowsChange(Statement& query) {
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  query.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
}

TEST(Cursors, ATextWithoutMarkersGoesWithItsExecution) {
  const Site site;
  Connected connection(site.store());
  Statement statement(connection);
  Tap tap;
  statement.run("SELECT 1");
  EXPECT_EQ(statement.rows(), "1");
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
  fill(connection);
  Statement statement(connection);
  statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  ASSERT_EQ(statement.run("SELECT half, label FROM s"), "ok");
  EXPECT_EQ(statement.rowCount(), 50000);
  EXPECT_EQ(rowAt(statement, SQL_FETCH_LAST), "24999,row 49999");
  EXPECT_EQ(rowAt(statement, SQL_FETCH_ABSOLUTE, 1234), "616,row 1233");
  EXPECT_EQ(rowAt(statement, SQL_FETCH_RELATIVE, 50000), "no data");
  statement.close();

  statement.prepare("SELECT id, s FROM t");
  for (const char* rows : {"1,c;2,NULL;3,a;4,b", "1,x;2,x;3,x;4,x"}) {
    statement.execute();
    connection.run("UPDATE t SET s = 'x'");
    EXPECT_EQ(statement.rows(), rows);
    statement.close();
  }

  Connected without(site.provider("DisableStaticCursor=1"));
  Statement forward(without);
  forward.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  EXPECT_EQ(forward.run("SELECT id, s FROM t"), "info 01S02");
  EXPECT_EQ(rowAt(forward, SQL_FETCH_NEXT), "1,x");
  EXPECT_EQ(rowAt(forward, SQL_FETCH_FIRST), "error HY106");
}

TEST(Cursors, TheScrollOptionsOfOdbc2ChooseOne) {
  const Site site;
  Connected connection(site.store(), SQL_OV_ODBC2);
  connection.run("CREATE TABLE t (a INTEGER)");
  connection.run("INSERT INTO t VALUES ((1), (2), (3))");
  Statement query(connection);
  const auto choose = [&](SQLLEN keysetSize) {
    return query(SQLSetScrollOptions(query, SQL_CONCUR_READ_ONLY, keysetSize, 2));
  };
  EXPECT_EQ(choose(SQL_SCROLL_DYNAMIC), "info 01S02");
  EXPECT_EQ(choose(SQL_SCROLL_STATIC), "ok");
  SQLINTEGER values[2] = {};
  SQLULEN count = 0;
  SQLUSMALLINT states[2];
  query.bindColumn(1, SQL_C_LONG, values);
  ASSERT_EQ(query.run("SELECT a FROM t"), "ok");
  EXPECT_EQ(query(SQLExtendedFetch(query, SQL_FETCH_LAST, 0, &count, states)), "ok");
  EXPECT_THAT(values, testing::ElementsAre(2, 3));
  EXPECT_THAT(choose(SQL_SCROLL_FORWARD_ONLY), StartsWith("error"));
  EXPECT_EQ(query(SQLExtendedFetch(query, SQL_FETCH_FIRST, 0, &count, states)), "ok");
  EXPECT_THAT(values, testing::ElementsAre(1, 2));
}

TEST(Cursors, AStaticCursorCutsLongValuesBetweenCharacters) {
  const Site site;
  Connected connection(site.provider("SSCLCBL=1"));
  connection.run("CREATE TABLE t (a WLONGVARCHAR, b LONGVARCHAR)");
  connection.run("INSERT INTO t VALUES (N'" + std::string(1023, 'x') + "€', NULL)");
  Statement statement(connection);
  statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  EXPECT_EQ(statement.run("SELECT * FROM t"), "info 01000");
  EXPECT_EQ(statement.rows(), std::string(1023, 'x') + ",NULL");
}

TEST(Cursors, AKeysetSeesChangesButNoNewRows) {
  const Site site(kKeyset);
  Connected connection(site.provider());
  fill(connection);
  Statement statement(connection);
  ASSERT_EQ(statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_KEYSET_DRIVEN), "ok");
  SQLINTEGER least = 1;
  SQLUSMALLINT status;
  statement.bind(1, &least);
  statement.point(SQL_ATTR_ROW_STATUS_PTR, &status);
  statement.prepare("SELECT s, id FROM t WHERE id >= ? AND s IS NOT NULL ORDER BY 1");
  ASSERT_EQ(statement.execute(), "ok") << statement.message();
  EXPECT_EQ(statement.rowCount(), 3);
  connection.run("UPDATE t SET s = 'z' WHERE id = 3");
  connection.run("DELETE FROM t WHERE id = 4");
  connection.run("INSERT INTO t VALUES (5, 'e')");
  EXPECT_EQ(rowAt(statement, SQL_FETCH_LAST), "c,1");
  statement.fetch(SQL_FETCH_PRIOR);
  EXPECT_EQ(status, SQL_ROW_DELETED);
  EXPECT_EQ(rowAt(statement, SQL_FETCH_PRIOR), "z,3");
  statement.close();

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
    EXPECT_EQ(statement.get(SQL_ATTR_CURSOR_TYPE), SQL_CURSOR_KEYSET_DRIVEN);
  }
}

TEST(Cursors, RowsAreChangedThroughThem) {
  for (const SQLULEN cursorType : {SQL_CURSOR_STATIC, SQL_CURSOR_KEYSET_DRIVEN}) {
    const Site site(kKeyset);
    Connected connection(site.store());
    fill(connection);
    Statement statement(connection), positioned(connection);
    statement.set(SQL_ATTR_CURSOR_TYPE, cursorType);
    statement.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
    statement.set(SQL_ATTR_ROW_ARRAY_SIZE, 4);
    SQLSetCursorNameW(statement, Wide("rows"), SQL_NTS);
    char texts[4][9];
    SQLLEN lengths[4];
    statement.bindColumn(2, SQL_C_CHAR, texts, sizeof texts[0], lengths);
    ASSERT_EQ(statement.run("SELECT id, s FROM t FOR UPDATE"), "ok") << statement.message();
    ASSERT_EQ(statement.fetch(), "ok");

    lengths[1] = std::strlen(std::strcpy(texts[1], "new"));
    EXPECT_EQ(statement.setPos(2, SQL_UPDATE), "ok") << statement.message();
    EXPECT_EQ(statement.setPos(3, SQL_POSITION), "ok");
    EXPECT_EQ(positioned.run("DELETE FROM t WHERE CURRENT OF rows"), "ok") << positioned.message();
    connection.run("UPDATE t SET s = 'other' WHERE id = 4");
    EXPECT_THAT(statement.setPos(4, SQL_DELETE), HasSubstr("01001"));
    EXPECT_EQ(statement.setPos(4, SQL_REFRESH), "ok");
    EXPECT_STREQ(texts[3], cursorType == SQL_CURSOR_STATIC ? "b" : "other");
    EXPECT_EQ(connection.rows("SELECT * FROM t ORDER BY id"), "1,c;2,new;4,other");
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

  connection.script("mode fetch; at row s, after 50000, error");
  ASSERT_EQ(statement.run("SELECT label FROM s"), "ok");
  EXPECT_THAT(statement.rows(), testing::EndsWith(" error HY000"));
  statement.close();

  connection.script("at row s, sleep 5, always");
  statement.set(SQL_ATTR_QUERY_TIMEOUT, 1);
  std::string outcome = statement.run("SELECT SUM(x) FROM s");
  if (outcome == "ok") outcome = statement.fetch();
  EXPECT_EQ(outcome, "error HYT00");
  statement.close();

  // The time runs out a few rows before a block of them is full, and few blocks follow.
  connection.script("procedure p, rows s");
  statement.set(SQL_ATTR_ROW_ARRAY_SIZE, 100);
  for (const char* sql : {"SELECT label FROM s", "{CALL p}"}) {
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
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(direct.run("SELECT 1"), "ok");
    EXPECT_EQ(prepared.execute(), "ok");
    for (Statement* each : {&direct, &prepared}) EXPECT_EQ((*each)(SQLCancel(*each)), "ok");
  }
  EXPECT_EQ(direct.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC), "ok");
  EXPECT_EQ(direct.run("SELECT 1"), "ok");
}

TEST(Cursors, AStaticOneIsSavedAsXmlAndGoesOnWhereItStood) {
  const Site site;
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
  ASSERT_EQ(statement.fetch(), "ok");
  ASSERT_EQ(statement(SQLSetStmtAttrW(statement, odbc::SQL_ATTR_XML_SAVE_FILE, Wide(path + "rest"),
                                      platform::utf16Length(path))),
            "ok")
      << statement.message();
  const std::string saved = platform::readFile(path);
  for (const std::string& value : Lines{"佐藤&amp;😀", "12.50", longText, "3"})
    EXPECT_THAT(saved, HasSubstr('>' + value + "</"));
  EXPECT_EQ(std::system(("xmllint --noout " + path).c_str()), 0);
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
  EXPECT_THAT(column(SQLTablesW(s, empty, 0, empty, 0, empty, 0, all, 1), 4), HasSubstr(" table"));
  EXPECT_EQ(column(SQLTablesW(s, all, 1, empty, 0, empty, 0, none, 0), 1), "ok: schema");
  EXPECT_THAT(column(SQLTablesW(s, empty, 0, all, 1, empty, 0, none, 0), 2), "ok: lfuser");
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

  connection.script("at schema, error");
  EXPECT_THAT(s(SQLTablesW(s, none, 0, none, 0, none, 0, none, 0)), StartsWith("error"));
  EXPECT_EQ(s.run("SELECT COUNT(*) FROM child"), "ok");
  EXPECT_EQ(s.rows(), "0");
}

TEST(Threads, ACancelEndsOnlyItsOwnStatement) {
  const Site site;
  Connected connection(site.provider());
  connection.script("series s 2000000000");
  Statement slow(connection), waiting(connection);
  for (int round = 0; round < 5; ++round) {
    std::atomic<bool> done = false;
    std::thread canceller([&] {
      for (; !done; std::this_thread::sleep_for(std::chrono::milliseconds(1 + 5 * round)))
        SQLCancel(slow);
    });
    std::thread bystander([&] {
      EXPECT_EQ(waiting.run("SELECT 1"), "ok");
      EXPECT_EQ(waiting.rows(), "1");
      waiting.close();
    });
    SQLRETURN result = SQLExecDirectW(slow, Wide("SELECT MAX(x) FROM s"), SQL_NTS);
    if (result == SQL_SUCCESS) result = SQLFetch(slow);
    done = true;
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
    threads.emplace_back([&, number] {
      Connected own(site.store());
      for (int round = 1; round <= 20; ++round) {
        Connection& connection = round % 2 ? own : shared;
        Statement statement(connection);
        statement.bind(1, &number);
        EXPECT_EQ(statement.run("INSERT INTO t VALUES (?, N'😀')"), "ok") << statement.message();
        EXPECT_EQ(statement.run("SELECT COUNT(*), MAX(s) FROM t WHERE id = ?"), "ok");
        EXPECT_EQ(statement.rows(), std::to_string(round) + ",😀");
        statement.close();
        EXPECT_EQ(statement(SQLGetTypeInfoW(statement, SQL_ALL_TYPES)), "ok");
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(Cursors, ARowThatCannotBeToldFromAnotherIsNotChanged) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id INTEGER, x DOUBLE)");
  connection.run("CREATE TABLE w (id INTEGER, x DOUBLE)");
  connection.run("INSERT INTO t VALUES ((1, 0.5), (1, 0.7), (2, 0.5))");
  connection.run("INSERT INTO w SELECT * FROM t");
  Statement query(connection), change(connection);
  letRowsChange(query);
  SQLSetCursorNameW(query, Wide("c"), SQL_NTS);
  ASSERT_EQ(query.run("SELECT id, x FROM t FOR UPDATE"), "ok");
  query.fetch();
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "error HY000");
  EXPECT_THAT(query.message(), HasSubstr("More than one row"));
  query.fetch();
  EXPECT_EQ(change.run("UPDATE t SET x = 9 WHERE CURRENT OF c"), "error HY000");
  query.fetch();
  EXPECT_EQ(change.run("DELETE FROM w WHERE CURRENT OF c"), "error 34000");
  EXPECT_EQ(change.run("DELETE FROM \"T\" WHERE CURRENT OF c"), "ok");
  EXPECT_EQ(connection.rows("SELECT x FROM t") + '/' + connection.rows("SELECT id FROM w"),
            ".5;.7/1;1;2");

  query.close();
  SQLINTEGER ids[] = {7, 8};
  SQLUSMALLINT operations[] = {SQL_ROW_IGNORE, SQL_ROW_PROCEED};
  query.set(SQL_ATTR_ROW_ARRAY_SIZE, 2);
  query.point(SQL_ATTR_ROW_OPERATION_PTR, operations);
  query.bindColumn(1, SQL_C_LONG, ids);
  query.run("SELECT id FROM t");
  EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "ok");
  EXPECT_EQ(connection.rows("SELECT id FROM t"), "1;1;8");
}

TEST(Cursors, TheBookmarkOfAnAddedRowLeadsToNoOther) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id INTEGER)");
  connection.run("INSERT INTO t VALUES ((1), (2), (3))");
  Statement query(connection);
  letRowsChange(query);
  query.set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_VARIABLE);
  query.run("SELECT id FROM t");
  query.fetch();
  SQLINTEGER id = 4;
  char bookmark[20] = "";
  SQLLEN length = 0;
  query.bindColumn(0, SQL_C_VARBOOKMARK, bookmark, sizeof bookmark, &length);
  query.bindColumn(1, SQL_C_LONG, &id);
  EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "ok");
  EXPECT_EQ(length, 8);
  SQLFreeStmt(query, SQL_UNBIND);
  query.point(SQL_ATTR_FETCH_BOOKMARK_PTR, bookmark);
  EXPECT_EQ(query.fetch(SQL_FETCH_BOOKMARK), "no data");
  EXPECT_EQ(query.fetch(SQL_FETCH_NEXT), "no data");
  EXPECT_EQ(query.fetch(SQL_FETCH_PRIOR), "ok");
  EXPECT_EQ(query.text(1), "3");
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
  EXPECT_EQ(
      statement(SQLSetStmtAttrW(statement, kSaveAsXml, Wide(site.folder.pathOf("t.xml")), SQL_NTS)),
      "info 01004");
  EXPECT_THAT(statement.message(), HasSubstr("Column 2"));
}

TEST(Cursors, AValueThatWasFetchedCutIsNotWrittenBack) {
  const Site site;
  const std::string text(1500, 'x');
  for (const SQLULEN maxLength : {0, 5}) {
    Connected connection(site.store(maxLength ? "" : "SSCLCBL=1"));
    connection.run("CREATE TABLE t (a INTEGER, b LONGVARCHAR)");
    connection.run("INSERT INTO t VALUES (1, '" + text + "')");
    connection.run("INSERT INTO t VALUES (3, '" + text.substr(0, 500) + "')");
    Statement query(connection);
    letRowsChange(query);
    query.set(SQL_ATTR_MAX_LENGTH, maxLength);
    SQLINTEGER a;
    char b[2000];
    SQLLEN length;
    query.bindColumn(1, SQL_C_LONG, &a);
    query.bindColumn(2, SQL_C_CHAR, b, sizeof b, &length);
    EXPECT_EQ(query.run("SELECT * FROM t"), maxLength ? "ok" : "info 01000");
    EXPECT_EQ(query.fetch(), "ok");
    EXPECT_EQ(length, maxLength ? 5 : 1024);
    a = 2;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    EXPECT_EQ(connection.rows("SELECT * FROM t WHERE a = 2"), "2," + text);
    b[0] = 'y';
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
    query.fetch();
    b[0] = 'y';
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), maxLength ? "info 01004" : "ok");
    query.close();
    connection.run("DROP TABLE t");
  }
}

TEST(Cursors, AColumnThatIsOnlyBoundKeepsItsValue) {
  const Site site;
  for (const auto& [type, value, cType] :
       std::initializer_list<std::tuple<std::string, std::string, SQLSMALLINT>>{
           {"DOUBLE", "0.30000000000000004", SQL_C_CHAR},
           {"NUMERIC(20, 4)", "1234567890123456.7891", SQL_C_DOUBLE},
           {"TIMESTAMP", "{ts '2020-01-02 03:04:05.678'}", SQL_C_TYPE_DATE},
           {"VARCHAR(9)", "'a€'", SQL_C_CHAR},  // the application's code page lacks it
           {"VARCHAR(9)", "NULL", SQL_C_CHAR}}) {
    Connected plain(site.store()), latin(site.store("IACP=4"));
    plain.run("CREATE TABLE t (a INTEGER, b " + type + ")");
    plain.run("INSERT INTO t VALUES (1, " + value + ")");
    Statement query(latin);
    letRowsChange(query);
    SQLINTEGER a;
    char b[50];
    SQLLEN length;
    query.bindColumn(1, SQL_C_LONG, &a);
    query.bindColumn(2, cType, b, sizeof b, &length);
    query.run("SELECT * FROM t");
    query.fetch();
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << type;
    a = 2;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << type;
    const std::string same = value == "NULL" ? "b IS NULL" : "b = " + value;
    EXPECT_EQ(plain.rows("SELECT a FROM t WHERE " + same), "2") << type;
    query.close();
    plain.run("DROP TABLE t");
  }
}

TEST(Cursors, ATextThatWasFetchedCutIsOnlyWrittenWhenItWasChanged) {
  const Site site;
  Connected connection(site.store());
  for (const bool hasLengths : {false, true}) {
    connection.run("CREATE TABLE t (a INTEGER, b VARCHAR(9), c VARCHAR(9), d WVARCHAR(9))");
    connection.run("INSERT INTO t VALUES (1, 'abcdef', 'aééé', N'aééé')");
    Statement query(connection);
    letRowsChange(query);
    SQLINTEGER a;
    char b[4], c[5];
    char16_t d[3];
    SQLLEN lengths[3];
    query.bindColumn(1, SQL_C_LONG, &a);
    query.bindColumn(2, SQL_C_CHAR, b, sizeof b, hasLengths ? &lengths[0] : nullptr);
    query.bindColumn(3, SQL_C_CHAR, c, sizeof c, hasLengths ? &lengths[1] : nullptr);
    query.bindColumn(4, SQL_C_WCHAR, d, sizeof d, hasLengths ? &lengths[2] : nullptr);
    query.run("SELECT * FROM t");
    EXPECT_EQ(query.fetch(), "info 01004 01004 01004");
    a = 2;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT * FROM t"), "2,abcdef,aééé,aééé");
    b[0] = 'x';
    lengths[0] = 3;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
    EXPECT_THAT(query.message(), HasSubstr("beginning of column 2"));
    EXPECT_EQ(connection.rows("SELECT * FROM t"), "2,xbc,aééé,aééé");
    query.close();
    connection.run("DROP TABLE t");
  }
}

TEST(Cursors, AChangeCanBeTakenBack) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (a INTEGER, b DOUBLE)");
  connection.run("INSERT INTO t VALUES (1, 1.5)");
  Statement query(connection);
  letRowsChange(query);
  SQLINTEGER a;
  double b;
  query.bindColumn(1, SQL_C_LONG, &a);
  query.bindColumn(2, SQL_C_DOUBLE, &b);
  query.run("SELECT * FROM t");
  query.fetch();
  for (const double value : {2.5, 1.5, 1.5, 2.5}) {
    b = value;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT b FROM t"), value == 1.5 ? "1.5" : "2.5");
  }
  query.fetch(SQL_FETCH_FIRST);
  EXPECT_EQ(b, 2.5);
  a = 7;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "7,2.5");
}

TEST(Cursors, ARowCanBeChangedAgainAfterASuccessOrAFailure) {
  for (const SQLULEN cursorType : {SQL_CURSOR_STATIC, SQL_CURSOR_KEYSET_DRIVEN}) {
    const Site site(kKeyset);
    Connected connection(site.store());
    fill(connection);
    Statement query(connection);
    letRowsChange(query);
    query.set(SQL_ATTR_CURSOR_TYPE, cursorType);
    char text[20];
    SQLLEN length;
    query.bindColumn(2, SQL_C_CHAR, text, sizeof text, &length);
    ASSERT_EQ(query.run("SELECT id, s, s || 'x', S FROM t"), "ok") << query.message();
    ASSERT_EQ(query.fetch(), "ok");
    for (const std::string value : {"b", "", "too long for it", "c", "d"}) {
      length = value.copy(text, sizeof text);
      EXPECT_EQ(query.setPos(1, SQL_UPDATE), value.size() > 9 ? "error 22001" : "ok") << value;
      const std::string stored = value.empty() ? "NULL" : value.size() > 9 ? "NULL" : value;
      EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 1"), stored);
    }
    length = SQL_DATA_AT_EXEC;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "need data");
    query.paramData();
    query.putData("e");
    query.putData("f");
    EXPECT_EQ(query.paramData(), "ok");
    query.fetch(SQL_FETCH_FIRST);
    EXPECT_STREQ(text, "ef");
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 1"), "ef");
    length = std::string("too long for it").copy(text, sizeof text);
    EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "error 22001");
    EXPECT_EQ(query.setPos(1, SQL_DELETE), "ok");
    EXPECT_EQ(connection.rows("SELECT COUNT(*) FROM t"), "3");
  }
}

TEST(Cursors, ARowIsFoundAgainAfterItsColumnHasCutAValue) {
  const Site site;
  Connected connection(site.store());
  for (const auto& [type, value, stored] :
       {std::tuple("NUMERIC(9, 2)", "1.239", "1.23"),
        {"TIMESTAMP", "2020-01-02 03:04:05.123456", "2020-01-02 03:04:05.123"}}) {
    connection.run(std::string("CREATE TABLE t (a INTEGER, b ") + type + ')');
    connection.run("INSERT INTO t VALUES ((1, NULL), (7, NULL))");
    Statement query(connection);
    letRowsChange(query);
    SQLINTEGER a;
    char b[30];
    SQLLEN length;
    query.bindColumn(1, SQL_C_LONG, &a);
    query.bindColumn(2, SQL_C_CHAR, b, sizeof b, &length);
    query.run("SELECT * FROM t");
    query.fetch();
    std::strcpy(b, value);
    length = SQL_NTS;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    for (const int next : {1, 1, 2}) {
      a = next;
      EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    }
    query.fetch(SQL_FETCH_FIRST);
    EXPECT_STREQ(b, stored);
    EXPECT_EQ(connection.rows("SELECT * FROM t"), std::string("2,") + stored + ";7,NULL");
    query.close();
    connection.run("DROP TABLE t");
  }
}

TEST(Cursors, ARowMayTakeMoreThanOnePositionedUpdate) {
  const Site site;
  Connected connection(site.store());
  for (const SQLULEN cursorType : {SQL_CURSOR_FORWARD_ONLY, SQL_CURSOR_STATIC}) {
    fill(connection);
    Statement query(connection), update(connection);
    query.set(SQL_ATTR_CURSOR_TYPE, cursorType);
    query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
    ASSERT_EQ(query.run("SELECT id, s, id + 1 FROM t FOR UPDATE"), "ok");
    query.fetch();
    EXPECT_EQ(update.run("UPDATE t SET \"S\" = 'x' WHERE CURRENT OF c"), "ok");
    EXPECT_EQ(update.run("UPDATE t SET s = s || 'y', id = 9 WHERE CURRENT OF c"), "ok");
    EXPECT_EQ(update.run("DELETE FROM t WHERE CURRENT OF c"), "error HY000");
    query.fetch();
    EXPECT_EQ(update.run("DELETE FROM t WHERE CURRENT OF c"), "ok");
    EXPECT_EQ(connection.rows("SELECT * FROM t"), "9,xy;3,a;4,b");
    query.close();
    connection.run("DROP TABLE t");
  }
}

// PHP's odbc_prepare asks for the parameters' types before the statement runs.
TEST(Cursors, APositionedUpdateDescribesItsParameters) {
  const Site site;
  Connected connection(site.store());
  fill(connection);
  Statement query(connection), update(connection);
  query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
  ASSERT_EQ(query.run("SELECT * FROM t FOR UPDATE"), "ok");
  ASSERT_EQ(update.prepare("UPDATE t SET s = ? WHERE CURRENT OF c"), "ok");
  SQLSMALLINT type = 0;
  EXPECT_EQ(update(SQLDescribeParam(update, 1, &type, nullptr, nullptr, nullptr)), "ok");
  EXPECT_EQ(type, SQL_VARCHAR);
  char text[] = "new";
  update.bind(1, SQL_C_CHAR, SQL_VARCHAR, 9, text);
  while (query.fetch() == "ok") {
    EXPECT_EQ(update.execute(), "ok") << update.message();
  }
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "1,new;2,new;3,new;4,new");
}

// A table of a provider keeps blanks that the built-in store doesn't tell apart.
TEST(Cursors, ARowIsFoundByItsTextWhateverBlanksTheApplicationSeesOrSends) {
  const Site site;
  Connected connection(site.provider());
  connection.run("CREATE TABLE t (v VARCHAR(3), w WVARCHAR(3), s CHAR(5))");
  connection.run("INSERT INTO t VALUES ('x', N'x', 'ab')");
  Statement query(connection);
  letRowsChange(query);
  char texts[3][9];
  for (int i = 0; i < 3; ++i) query.bindColumn(i + 1, SQL_C_CHAR, texts[i], sizeof texts[i]);
  ASSERT_EQ(query.run("SELECT * FROM t"), "ok");
  query.fetch();
  EXPECT_STREQ(texts[2], "ab   ");
  for (char* text : {texts[0], texts[1]}) std::strcpy(text, "yz      ");
  std::strcpy(texts[2], "yz");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  query.fetch(SQL_FETCH_FIRST);
  EXPECT_THAT(texts,
              ElementsAre(testing::StrEq("yz "), testing::StrEq("yz "), testing::StrEq("yz   ")));
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "ok");
  EXPECT_EQ(connection.rows("SELECT s FROM t"), "");
}

// A static cursor still shows it, and another row may have its values by now.
TEST(Cursors, ARowThatWasDeletedStaysOutOfReach) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (s VARCHAR(9))");
  connection.run("INSERT INTO t VALUES (('x'), ('y'))");
  Statement query(connection), positioned(connection);
  letRowsChange(query);
  query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
  char text[9];
  query.bindColumn(1, SQL_C_CHAR, text, sizeof text);
  ASSERT_EQ(query.run("SELECT s FROM t FOR UPDATE"), "ok");
  query.fetch();
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "ok");
  query.fetch();
  std::strcpy(text, "x");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  query.fetch(SQL_FETCH_FIRST);
  EXPECT_EQ(query.setPos(1, SQL_DELETE), "info 01001");
  // Newer versions of unixODBC add the warning here, too.
  EXPECT_TRUE(positioned.run("DELETE FROM t WHERE CURRENT OF c").starts_with("no data"));
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "x");
}

TEST(Cursors, ARowChangeDoesNotUndoAPositionedUpdate) {
  const Site site;
  Connected connection(site.store());
  fill(connection);
  Statement query(connection), update(connection);
  letRowsChange(query);
  query(SQLSetCursorNameW(query, Wide("c"), SQL_NTS));
  SQLINTEGER id;
  char text[9];
  query.bindColumn(1, SQL_C_LONG, &id);
  query.bindColumn(2, SQL_C_CHAR, text, sizeof text);
  ASSERT_EQ(query.run("SELECT * FROM t FOR UPDATE"), "ok");
  query.fetch();
  std::strcpy(text, "x");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(update.run("UPDATE t SET s = 'y' WHERE CURRENT OF c"), "ok");
  id = 7;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 7"), "y");
}

TEST(Cursors, AKeysetWithALongColumnDoesNotUndoWhatSomebodyElseHasChanged) {
  const Site site(kKeyset);
  Connected connection(site.store());
  connection.run("CREATE TABLE t (id INTEGER, s VARCHAR(9), l LONGVARCHAR)");
  connection.run("INSERT INTO t VALUES (1, 'old', NULL)");
  Statement query(connection);
  letRowsChange(query);
  query.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_KEYSET_DRIVEN);
  SQLINTEGER id;
  char text[9];
  query.bindColumn(1, SQL_C_LONG, &id);
  query.bindColumn(2, SQL_C_CHAR, text, sizeof text);
  ASSERT_EQ(query.run("SELECT id, s, l FROM t"), "ok") << query.message();
  ASSERT_EQ(query.fetch(), "ok");
  connection.run("UPDATE t SET s = 'new', l = 'long' WHERE id = 1");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01001");
  EXPECT_EQ(query.text(3), "long");
  EXPECT_EQ(connection.rows("SELECT s FROM t WHERE id = 1"), "new");

  // The way back from the added row doesn't read this one anew.
  EXPECT_EQ(query.setPos(1, SQL_REFRESH), "ok");
  connection.run("UPDATE t SET s = 'newer'");
  EXPECT_EQ(query(SQLBulkOperations(query, SQL_ADD)), "ok");
  connection.run("DELETE FROM t WHERE s = 'new'");
  id = 2;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01001");
  EXPECT_EQ(connection.rows("SELECT id, s FROM t"), "1,newer");

  char longText[9];
  SQLLEN length;
  query.bindColumn(3, SQL_C_CHAR, longText, sizeof longText, &length);
  ASSERT_EQ(query.fetch(SQL_FETCH_FIRST), "ok");
  connection.run("UPDATE t SET l = 'longer'");
  std::strcpy(text, "last");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT s, l FROM t"), "last,longer");
  for (const std::string value : {"x", "long"}) {
    length = value.copy(longText, sizeof longText);
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
    EXPECT_EQ(connection.rows("SELECT l FROM t"), value);
  }

  // Of a value that is longer than the buffer, the application may want to keep just what it sees.
  connection.run("UPDATE t SET l = 'too long for it'");
  EXPECT_EQ(query.fetch(SQL_FETCH_FIRST), "info 01004");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  EXPECT_EQ(connection.rows("SELECT l FROM t"), "too long for it");
  length = sizeof longText - 1;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
  EXPECT_EQ(connection.rows("SELECT l FROM t"), "too long");

  query.bindColumn(3, SQL_C_CHAR, longText, 0);
  EXPECT_EQ(query.fetch(SQL_FETCH_FIRST), "info 01004");
  std::strcpy(longText, "brief");
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01004");
  EXPECT_EQ(connection.rows("SELECT l FROM t"), "brief");
}

TEST(Cursors, AShorterTextMayKeepTheLengthOfTheOldOne) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (a INTEGER, b VARCHAR(9))");
  connection.run("INSERT INTO t VALUES (12345, 'abcdef')");
  Statement query(connection);
  letRowsChange(query);
  char a[9];
  char16_t b[9];
  SQLLEN lengths[2];
  query.bindColumn(1, SQL_C_CHAR, a, sizeof a, &lengths[0]);
  query.bindColumn(2, SQL_C_WCHAR, b, sizeof b, &lengths[1]);
  query.run("SELECT * FROM t");
  query.fetch();
  for (const char* next : {"78", "6"}) {
    std::strcpy(a, next);
    std::copy_n(next, std::strlen(next) + 1, b);
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    EXPECT_EQ(connection.rows("SELECT a, b, CHAR_LENGTH(b) FROM t"),
              std::string(next) + ',' + next + ',' + std::to_string(std::strlen(next)));
  }
}

// Even if the cursor can't show the new value, or the buffer has no length.
TEST(Cursors, AChangeIsWrittenOnce) {
  const Site site;
  Connected connection(site.provider());
  connection.run("CREATE TABLE t (a INTEGER, b LONGVARCHAR, c BINARY(4))");
  connection.run("INSERT INTO t VALUES (1, 'short', CAST(0x01000203 AS BINARY(4)))");
  Statement query(connection);
  letRowsChange(query);
  SQLINTEGER a;
  std::string b(100'000, '\0');
  char c[4];
  query.bindColumn(1, SQL_C_LONG, &a);
  query.bindColumn(2, SQL_C_CHAR, b.data(), b.size());
  // Some programs declare more room than they have.
  query.bindColumn(3, SQL_C_BINARY, c, INT32_MAX);
  ASSERT_EQ(query.run("SELECT * FROM t"), "ok");
  query.fetch();
  std::fill_n(b.begin(), 70'000, 'x');
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
  EXPECT_EQ(connection.rows("SELECT CHAR_LENGTH(b), c FROM t"), "70000,01000203");
  connection.run("UPDATE t SET b = 'other'");
  a = 2;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "2,other,01000203");
  for (const char last : {4, 5}) {
    c[3] = last;
    EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok") << query.message();
    EXPECT_EQ(connection.rows("SELECT c FROM t"), "0100020" + std::to_string(last));
  }
}

TEST(Cursors, ANewValueForAComputedColumnIsNotForgottenInSilence) {
  const Site site;
  Connected connection(site.store());
  connection.run("CREATE TABLE t (a INTEGER, b INTEGER)");
  connection.run("INSERT INTO t VALUES (1, 2)");
  Statement query(connection);
  letRowsChange(query);
  SQLINTEGER values[2];
  char text[4];  // cut, as its terminator has no room
  SQLLEN length;
  query.bindColumn(1, SQL_C_LONG, &values[0]);
  query.bindColumn(2, SQL_C_LONG, &values[1]);
  query.bindColumn(3, SQL_C_CHAR, text, sizeof text, &length);
  query.run("SELECT a + 1, b, 'text' FROM t");
  query.fetch();
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "ok");
  values[0] = values[1] = 7;
  EXPECT_EQ(query.setPos(1, SQL_UPDATE), "info 01000");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "1,7");
}

TEST(Cursors, ARollbackOnTheStoreSaysWhatItKept) {
  const Site site;
  Connected connection(site.store());
  fill(connection);
  connection.set(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF);
  const auto endAfter = [&](const char* sql, SQLSMALLINT completion) {
    Statement(connection).run(sql);
    return connection(SQLEndTran(SQL_HANDLE_DBC, connection, completion));
  };
  // In a connection's first one, the driver manager asks about cursors before the warning is read.
  EXPECT_EQ(endAfter("DELETE FROM t WHERE id = 1", SQL_ROLLBACK), "info 01000");
  EXPECT_THAT(connection.message(), HasSubstr("kept"));
  EXPECT_EQ(endAfter("DELETE FROM t WHERE id = 9", SQL_ROLLBACK), "ok");
  EXPECT_EQ(endAfter("DELETE FROM t WHERE id = 2", SQL_COMMIT), "ok");
  EXPECT_EQ(endAfter("SELECT * FROM t", SQL_ROLLBACK), "ok");
}

}  // namespace
}  // namespace stack
