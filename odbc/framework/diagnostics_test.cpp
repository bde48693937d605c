// Diagnostics as an application reads them.
#include "odbc/framework/diagnostics.h"

#include "odbc/framework/string_arguments.h"
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

using namespace odbc;

// Checks diagnostics from both sides: through the ODBC entry points on a connection of the test
// driver, and directly on a BaseErrorList without a connection. The helpers put a call's outcome
// into words, as "ok", "info" or "error" with the state, and message() gives the text of the
// record. Where a list is used directly, serve has to run the body first, since it makes the list
// current and sorts it at the end.
TEST(Diagnostics, NameTheirOrigin) {
  Connection connection;
  Environment& environment = connection.environment;
  SQLINTEGER value;
  EXPECT_EQ(
      environment(SQLGetEnvAttr(environment, SQL_ATTR_CONNECTION_POOLING, &value, 0, nullptr)),
      "error HYC00");
  // The list of an environment has no connection, so the second bracket holds neither a name nor
  // the word "driver".
  EXPECT_EQ(environment.message(), "[QRM DORV][ODBC ]Optional feature not implemented.");

  Statement statement(connection);
  EXPECT_EQ(statement.execute(), "error HY010");
  // Now the driver is named, but this error has no native code and so no bracket for the DBMS.
  EXPECT_EQ(statement.message(), "[QRM DORV][ODBC Test driver]Function sequence error.");
  EXPECT_EQ(statement.run("SELECT * FROM nowhere"), "error 42S02");
  // The native code 4711, checked below, is what brings in "[Memory]".
  EXPECT_EQ(statement.message(), "[QRM DORV][ODBC Test driver][Memory]No table nowhere.");
  EXPECT_EQ(statement.diagnostic(SQL_DIAG_NATIVE, 1), 4711);
  for (const auto& [field, expected] :
       std::map<int, std::string>{{SQL_DIAG_SQLSTATE, "42S02"},
                                  {SQL_DIAG_CLASS_ORIGIN, "ISO 9075"},
                                  {SQL_DIAG_SERVER_NAME, "Default"},
                                  {SQL_DIAG_CONNECTION_NAME, "Brightmoss ODBC Test driver"}}) {
    SQLWCHAR text[64];
    SQLSMALLINT bytes;
    EXPECT_EQ(SQLGetDiagFieldW(SQL_HANDLE_STMT, statement, 1, field, text, sizeof text, &bytes),
              SQL_SUCCESS);
    EXPECT_EQ(narrow(text), expected);
    // SQLGetDiagField counts bytes, two for each UTF-16 unit: "42S02" gives 10.
    EXPECT_EQ(bytes, 2 * static_cast<int>(expected.size()));
  }
  // Record 0 is the header, which has no SQLSTATE. A negative number, below, is merely a record
  // that does not exist.
  EXPECT_EQ(SQLGetDiagFieldW(SQL_HANDLE_STMT, statement, 0, SQL_DIAG_SQLSTATE, nullptr, 0, nullptr),
            SQL_ERROR);
  EXPECT_EQ(SQLGetDiagFieldW(SQL_HANDLE_STMT, statement, -1, SQL_DIAG_NATIVE, nullptr, 0, nullptr),
            SQL_NO_DATA);
}

TEST(Diagnostics, ACutMessageReportsItsFullLength) {
  // Both connections cut the text in the same way; the keywords of the second only turn the return
  // code into a plain success.
  for (const auto& [keywords, expected] :
       {std::pair{"", SQL_SUCCESS_WITH_INFO}, {"WA=33554432", SQL_SUCCESS}}) {
    Connection connection(keywords);
    Statement statement(connection);
    statement.execute();
    // Ten units hold nine characters and the terminator, which is just "[QRM DORV".
    SQLWCHAR text[10];
    SQLSMALLINT length;
    EXPECT_EQ(SQLGetDiagRecW(SQL_HANDLE_STMT, statement, 1, nullptr, nullptr, text, 10, &length),
              expected);
    EXPECT_EQ(narrow(text), "[QRM DORV");
    // SQLGetDiagRec counts characters, and the length is that of the whole message, so an
    // application can tell how large a buffer it needs.
    EXPECT_EQ(length, static_cast<int>(statement.message().size()));
    // This function cannot read the header, so number 0 is an error here.
    EXPECT_EQ(SQLGetDiagRecW(SQL_HANDLE_STMT, statement, 0, nullptr, nullptr, text, 10, &length),
              SQL_ERROR);
  }
}

TEST(Diagnostics, TheHeaderDescribesTheLastExecution) {
  Connection connection("Info=168:4096");
  connection.run("CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (1); INSERT INTO t VALUES (2)");
  Statement statement(connection);
  statement.set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
  // Each entry holds the statement, its function code, the row count and the cursor's row count.
  // The UPDATE changes both rows and has no cursor; the SELECT finds two rows in its cursor and
  // leaves the row count at 0. The last two report -1, a count that is not available.
  for (const auto& [sql, code, rows, cursorRows] :
       std::initializer_list<std::tuple<const char*, int, int, int>>{
           {"UPDATE t SET a = 3", SQL_DIAG_UPDATE_WHERE, 2, 0},
           {"SELECT * FROM t", SQL_DIAG_SELECT_CURSOR, 0, 2},
           {"{call copy(1)}", SQL_DIAG_CALL, -1, 0},
           {"CREATE TABLE u (a BIT)", SQL_DIAG_CREATE_TABLE, -1, 0}}) {
    EXPECT_EQ(statement.run(sql), "ok");
    EXPECT_EQ(statement.diagnostic(SQL_DIAG_DYNAMIC_FUNCTION_CODE), code) << sql;
    EXPECT_EQ(statement.diagnostic(SQL_DIAG_ROW_COUNT), rows) << sql;
    EXPECT_EQ(statement.diagnostic(SQL_DIAG_CURSOR_ROW_COUNT), cursorRows) << sql;
    // The SELECT leaves a cursor open, which would stand in the way of the next execution on this
    // statement.
    statement.close();
  }
}

TEST(Diagnostics, AreOrderedByRowAndThenByGravity) {
  BaseErrorList list(nullptr);
  list.keepAll = true;
  list.serve(0, [&] {
    // Posted out of order on purpose. All have the severity of an error, so only row and state can
    // decide the order.
    for (const auto& [row, state] : {std::pair{3, SqlState::k08S01},
                                     {1, SqlState::k01004},
                                     {1, SqlState::kIM001},
                                     {1, SqlState::kHY000},
                                     {1, SqlState::k01S01},
                                     {1, SqlState::k08S01},
                                     {-1, SqlState::k01000}}) {
      // Tags the record posted next; -1 stands for no row.
      list.rowNumber = row;
      basePostError(state);
    }
    return false;
  });
  std::u16string states;
  for (const auto& record : list) states.append(stateOf(*record)) += u' ';
  // The record without a row leads, then row 1 follows in the order of ranks 0 to 4. The 08S01 of
  // row 3 comes last, since the row outweighs the rank.
  EXPECT_EQ(states, u"01000 08S01 01S01 HY000 IM001 01004 08S01 ");
}

TEST(Diagnostics, NoFailureGoesWithoutARecord) {
  BaseErrorList list(nullptr);
  // Room for the five characters of a state and the terminator.
  SQLWCHAR state[6];
  SQLSMALLINT length;
  const BaseOutString stateOutput(state, sizeof state, &length), noText(nullptr, 0, &length);
  // The exception passes through `guarded`, which leaves only the flag that memory ran out and no
  // record in the list.
  EXPECT_EQ(list.serve(0, []() -> bool { throw std::bad_alloc(); }), ReturnCode::kError);
  // A null buffer for the text does not count as a cut message, so this is a plain success.
  EXPECT_EQ(list.getDiagRec(1, stateOutput, nullptr, noText, false), ReturnCode::kSuccess);
  EXPECT_EQ(narrow(state), "HY001");
  // The flag takes number 1, so number 2 asks for the first record of a list that is empty.
  EXPECT_EQ(list.getDiagRec(2, stateOutput, nullptr, noText, false), ReturnCode::kNoData);

  Connection connection;
  Statement statement(connection);
  connection.control.fail("execute", "");
  // A failure still ends with an error: conclude posts HY000 when none is there.
  EXPECT_EQ(statement.run("SELECT 1"), "error HY000");
  // The exit hook can add a warning to a success, but cannot make a success of an error.
  connection.control.fail("exit", "");
  EXPECT_EQ(statement(SQLRowCount(statement, nullptr)), "info");
  ASSERT_EQ(statement.run("SELECT 1"), "ok");
  connection.control.fail("exit", "");
  connection.control.fail("rowCount", "08S01");
  // Both hooks fail in this call, and the error of the row count decides the result.
  EXPECT_EQ(statement(SQLRowCount(statement, nullptr)), "error 08S01");
}

TEST(Diagnostics, StatesHaveTheirOdbc2Forms) {
  // Covers the exact pairs (HY024, 42000), the prefix rules (HY010, 42S22), a state that stays as
  // it is (23000), and 07009, whose form depends on the function.
  for (const auto& [state, function, old] :
       std::initializer_list<std::tuple<const char16_t*, int, const char16_t*>>{
           {u"HY010", 0, u"S1010"},
           {u"HY024", 0, u"S1009"},
           {u"42S22", 0, u"S0022"},
           {u"42000", 0, u"37000"},
           {u"23000", 0, u"23000"},
           {u"07009", SQL_API_SQLGETDATA, u"S1002"},
           {u"07009", SQL_API_SQLDESCRIBEPARAM, u"S1093"},
           {u"07009", 0, u"07009"}}) {
    EXPECT_EQ(mapToOdbc2State(state, function), old);
  }
}

TEST(OutputStrings, KeepWithinTheBufferAndReportTheFullLength) {
  // The capacity is in bytes. At 5, one character and the terminator take 4 bytes, and the odd
  // byte stays untouched; at 1, only a single zero fits. The "#" marks show that nothing is
  // written beyond.
  for (const auto& [capacity, expected] : std::map<int, std::string>{{0, "########"},
                                                                     {1, ".#######"},
                                                                     {2, "..######"},
                                                                     {5, "A...####"},
                                                                     {6, "A.B...##"},
                                                                     {8, "A.B.C..."}}) {
    std::string buffer(8, '#');
    SQLSMALLINT length;
    BaseErrorList list(nullptr);
    // setText needs a current list for its warning, and serve turns that warning into
    // SQL_SUCCESS_WITH_INFO.
    const ReturnCode result = list.serve(0, [&, capacity = capacity] {
      BaseOutString(buffer.data(), capacity, &length).setText(u"ABC");
      return true;
    });
    // Makes the zero bytes visible, both the upper halves of the characters and the terminator.
    std::ranges::replace(buffer, '\0', '.');
    EXPECT_EQ(buffer, expected);
    EXPECT_EQ(length, 3);
    // Three characters and the terminator need 8 bytes; with less, the text is cut.
    EXPECT_EQ(result, capacity < 8 ? ReturnCode::kSuccessWithInfo : ReturnCode::kSuccess);
  }
}

}  // namespace
}  // namespace testdriver
