// Preparing and executing: states, rewriting, parameters and their arrays, further results.
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

constexpr char kTable[] = "CREATE TABLE t (a INTEGER, b VARCHAR(3))";

TEST(Statements, KeepToTheirStates) {
  Connection connection;
  Statement statement(connection);
  EXPECT_EQ(statement(SQLCloseCursor(statement)), "error 24000");
  EXPECT_EQ(statement(SQLMoreResults(statement)), "no data");
  EXPECT_EQ(statement(SQLExecDirectW(statement, Wide("SELECT 1"), -7)), "error HY090");
  EXPECT_EQ(statement.fetch(), "error 24000");
  EXPECT_EQ(statement.paramData(), "error HY010");
  EXPECT_EQ(statement.putData("x"), "error HY010");

  EXPECT_EQ(statement.run("SELECT 1"), "ok");
  EXPECT_EQ(statement.text(1), "error 24000");
  EXPECT_EQ(statement.prepare("SELECT 2"), "error 24000");
  EXPECT_EQ(statement(SQLCloseCursor(statement)), "ok");
  EXPECT_EQ(statement.execute(), "error HY010");

  EXPECT_EQ(statement.prepare("nonsense"), "error 42000");
  EXPECT_EQ(statement.execute(), "error HY010");
  EXPECT_EQ(statement.prepare("SELECT 2"), "ok");
  connection.control.fail("execute", "40001");
  EXPECT_EQ(statement.execute(), "error 40001");
  EXPECT_EQ(statement.execute(), "ok");
  EXPECT_EQ(statement.execute(), "error 24000");
  EXPECT_EQ(statement.rows(), "2");
}

TEST(Statements, ALostConnectionTakesTheCursorWithIt) {
  Connection connection;
  Statement statement(connection);
  for (const bool isPrepared : {false, true}) {
    ASSERT_EQ(isPrepared ? statement.prepare("SELECT 1") : "ok", "ok");
    ASSERT_EQ(isPrepared ? statement.execute() : statement.run("SELECT 1"), "ok");
    connection.control.fail("close", "HY000");
    EXPECT_EQ(statement(SQLFreeStmt(statement, SQL_CLOSE)), "error HY000");
    connection.control.fail("close", "08S01");
    EXPECT_EQ(statement(SQLFreeStmt(statement, SQL_CLOSE)), "info 08S01");
    connection.control.fail("execute", "08S01");
    EXPECT_EQ(statement.run("SELECT 1"), "error 08S01");
  }
}

TEST(Statements, TheSameTextIsPreparedOnceWhereThatIsSafe) {
  for (const auto& [keywords, prepares] :
       {std::pair{"WA2=65536", 2u}, {"WA2=81920", 3u}, {"WA2=65536;Info=23:0", 3u}}) {
    Connection connection(keywords);
    Statement statement(connection);
    for (int round = 0; round < 3; ++round) {
      if (round == 2) statement.set(SQL_ATTR_NOSCAN, SQL_NOSCAN_ON);
      EXPECT_EQ(statement.prepare("SELECT 1"), "ok");
      EXPECT_EQ(statement.execute(), "ok");
    }
    EXPECT_EQ(connection.control.take("prepare").size(), prepares) << keywords;
  }
}

TEST(Statements, TheDriverGetsATextThatItCanTake) {
  for (const auto& [keywords, text, sent] :
       std::initializer_list<std::tuple<const char*, const char*, Lines>>{
           {"Without=forUpdateSupported",
            "SELECT a FROM t FOR UPDATE",
            {"prepare SELECT a FROM t "}},
           {"With=forUpdateManualCommitOnly",
            "SELECT a FROM t FOR UPDATE",
            {"prepare SELECT a FROM t "}},
           {"WA=2147483648", "SELECT a FROM t", {"prepare SELECT a FROM t FOR UPDATE"}},
           {"WA=2147483648", "SELECT 1", {"prepare SELECT 1 FOR UPDATE", "prepare SELECT 1 "}},
           {"WA=131072", "SELECT \"a\" FROM t", {"prepare SELECT `a` FROM t"}},
           {"WA2=1",
            "SELECT `a` FROM `t` WHERE b = '`'",
            {"prepare SELECT a FROM t WHERE b = '`'"}},
           {"WA=1073741824", "SELECT * FROM t ORDER BY b", {"prepare SELECT * FROM t ORDER BY b"}},
           {"Without=wideDriverHooks",
            "SELECT 'é😀', ?, {d '2020-01-01'}, ?",
            {"prepare SELECT 'é😀', ?, '2020-01-01', ?"}}}) {
    Connection connection(keywords);
    connection.run(kTable);
    Statement statement(connection);
    statement.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
    statement.prepare(text);
    EXPECT_EQ(connection.control.take("prepare"), sent) << keywords;
  }
}

TEST(Statements, TheDriverMayAskForAnotherRound) {
  Connection connection;
  Statement statement(connection);
  const SQLINTEGER value = 5;
  statement.bind(1, &value);
  connection.control.fail("settled", "");
  EXPECT_EQ(statement.run("SELECT ?"), "ok");
  EXPECT_EQ(connection.control.take("prepare").size(), 2u);
  EXPECT_EQ(statement.rows(), "5");
}

TEST(Statements, ColumnsAddedForSortingStayHidden) {
  Connection connection("WA=1073741824");
  connection.run(std::string(kTable) + "; INSERT INTO t VALUES (1, 'x')");
  Statement statement(connection);
  ASSERT_EQ(statement.run("SELECT a FROM t ORDER BY b"), "ok");
  EXPECT_EQ(connection.control.take("prepare"), Lines{"prepare SELECT a ,b FROM t ORDER BY 2 "});
  statement.fetch();
  EXPECT_EQ(statement.text(2), "error 07009");
  EXPECT_EQ(statement.text(1), "1");
}

TEST(Statements, WorkaroundsChangeWhatClosingAndResettingLeave) {
  for (const bool on : {false, true}) {
    Connection connection(on ? "WA=40;WA2=16" : "");
    Statement statement(connection);
    statement.run(kTable);
    EXPECT_EQ(statement.rowCount(), on ? 1 : -1);

    SQLINTEGER value = 5, fetched = 0;
    statement.bind(1, &value);
    statement.bindColumn(1, SQL_C_LONG, &fetched);
    statement.close();
    statement.run("SELECT ?");
    statement.fetch();
    EXPECT_EQ(fetched, on ? 0 : 5);
    statement.close();
    SQLFreeStmt(statement, SQL_RESET_PARAMS);
    EXPECT_EQ(statement.run("SELECT ?"), on ? "ok" : "error 07001");
  }
}

TEST(Statements, WalkThroughSeveralResults) {
  Connection connection;
  connection.run(kTable);
  Statement statement(connection);
  statement.prepare("INSERT INTO t VALUES (1, 'x'); SELECT b, a FROM t; DELETE FROM t");
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(statement.execute(), "ok");
    EXPECT_EQ(statement(SQLMoreResults(statement)), "ok");
    EXPECT_EQ(statement.rows(), "x,1");
    EXPECT_EQ(statement(SQLMoreResults(statement)), "ok");
    EXPECT_EQ(statement.rowCount(), 1);
    EXPECT_EQ(statement.fetch(), "error 24000");
    EXPECT_EQ(statement(SQLMoreResults(statement)), "no data");
  }
  EXPECT_EQ(statement.run("UPDATE t SET a = 1"), "no data");
}

TEST(Statements, ColumnsThatOnlyAnEarlierResultHadMayStayBound) {
  Connection connection;
  Statement statement(connection);
  SQLINTEGER first = 0, second = 0;
  const auto fetched = [&] {
    const std::string status = statement.fetch();
    return status + ' ' + std::to_string(first) + ' ' + std::to_string(second);
  };
  statement.run("SELECT 1, 2; SELECT 3; SELECT 4, 5");
  statement.bindColumn(1, SQL_C_LONG, &first);
  statement.bindColumn(2, SQL_C_LONG, &second);
  EXPECT_EQ(fetched(), "ok 1 2");
  EXPECT_EQ(statement(SQLMoreResults(statement)), "ok");
  EXPECT_EQ(fetched(), "ok 3 2");
  EXPECT_EQ(statement(SQLMoreResults(statement)), "ok");
  EXPECT_EQ(fetched(), "ok 4 5");
  statement.close();
  statement.run("SELECT 6");
  EXPECT_EQ(fetched(), "ok 6 5");
  statement.bindColumn(3, SQL_C_LONG, &second);
  EXPECT_EQ(statement.fetch(), "error 07009");
}

TEST(Statements, AResultThatCannotBeChangedIsReadOnlyWhileItIsOpen) {
  Connection connection;
  Statement statement(connection);
  statement.set(SQL_ATTR_CONCURRENCY, SQL_CONCUR_VALUES);
  EXPECT_EQ(statement.run("SELECT 1"), "info 01S02");
  EXPECT_EQ(statement.get(SQL_ATTR_CONCURRENCY), SQLULEN{SQL_CONCUR_READ_ONLY});
  statement.close();
  EXPECT_EQ(statement.get(SQL_ATTR_CONCURRENCY), SQLULEN{SQL_CONCUR_VALUES});
}

TEST(Parameters, AreCheckedWhenTheyAreFirstUsed) {
  struct Case {
    const char* keywords;
    SQLSMALLINT cType, sqlType;
    SQLULEN size;
    SQLSMALLINT digits;
    SQLLEN length;
    const char* outcome;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"", SQL_C_LONG, SQL_TYPE_DATE, 0, 0, 0, "error 07006"},
           {"", SQL_C_CHAR, SQL_VARCHAR, 0, 0, 1, "ok"},
           {"", SQL_C_CHAR, SQL_VARCHAR, 0, 0, SQL_NULL_DATA, "ok"},
           {"WA=1048576", SQL_C_CHAR, SQL_VARCHAR, 0, 0, 1, "ok"},
           {"", SQL_C_CHAR, SQL_VARCHAR, 9, 0, -9, "error HY090"},
           {"WA=2097152", SQL_C_CHAR, SQL_VARCHAR, SQLULEN(-1), 0, 2001, "error 22001"},
           {"", SQL_C_CHAR, SQL_VARCHAR, 3, 0, SQL_NTS, "error 22001"},
           {"", SQL_C_CHAR, SQL_VARCHAR, 9, 0, SQL_DEFAULT_PARAM, "error 07S01"},
           {"With=defaultParameterSupported", SQL_C_CHAR, SQL_VARCHAR, 9, 0, SQL_DEFAULT_PARAM,
            "ok"},
           {"", SQL_C_CHAR, SQL_DECIMAL, 0, 0, 4, "ok"},
           {"WA=524288", SQL_C_CHAR, SQL_DECIMAL, 0, 0, 4, "ok"},
           {"", SQL_C_CHAR, SQL_DECIMAL, 9, -1, 4, "error HY021"},
           {"", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 16, 0, SQL_NTS, "ok"},
           {"", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 0, 0, SQL_NTS, "ok"},
           {"", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 11, 0, SQL_NTS, "ok"},
           {"", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 10, 3, SQL_NTS, "ok"},
           {"", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 23, 3, SQL_NTS, "ok"},
           {"", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 23, 9, SQL_NTS, "ok"},
           {"", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 23, 10, SQL_NTS, "error HY021"},
           {"", SQL_C_LONG, SQL_VARCHAR, 0, 0, 0, "ok"},
           {"", SQL_C_DOUBLE, SQL_DECIMAL, 0, 0, 0, "ok"},
           {"WA2=2", SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 24, 3, SQL_NTS, "ok"},
           {"Without=nativeParameters;Info=108:30", SQL_C_CHAR, SQL_LONGVARCHAR, 99, 0, 4,
            "info 01004"}}) {
    Connection connection(c.keywords);
    Statement statement(connection);
    char value[2001] = "2020-01-31 01:02:00";
    if (c.length > std::ssize(std::string_view(value))) std::ranges::fill(value, 'x');
    SQLLEN length = c.length;
    SQLBindParameter(statement, 1, SQL_PARAM_INPUT, c.cType, c.sqlType, c.size, c.digits, value, 0,
                     &length);
    EXPECT_EQ(statement.run("SELECT ?"), c.outcome)
        << c.keywords << ' ' << c.sqlType << ' ' << c.size << statement.message();
  }
}

TEST(Parameters, MustAllBeBoundAndKeepTheirTypes) {
  for (const auto& [keywords, changed] : {std::pair{"", "error HY000"}, {"WA=536870912", "ok"}}) {
    Connection connection(keywords);
    connection.run(kTable);
    Statement statement(connection);
    const auto describe = [&](int parameter, SQLULEN* size) {
      return statement(SQLDescribeParam(statement, parameter, nullptr, size, nullptr, nullptr));
    };
    EXPECT_EQ(describe(1, nullptr), "error HY010");
    statement.prepare("INSERT INTO t VALUES (?, ?)");
    SQLULEN size;
    EXPECT_EQ(describe(2, &size), "ok");
    EXPECT_EQ(size, 3u);
    EXPECT_EQ(describe(3, nullptr), "error 07009");

    const SQLINTEGER a = 1;
    statement.bind(2, SQL_C_WCHAR, SQL_WVARCHAR, 3, u"é");
    EXPECT_EQ(statement.execute(), "error 07001");
    EXPECT_THAT(statement.message(), HasSubstr("for parameter 1."));
    statement.bind(1, &a);
    EXPECT_EQ(statement.execute(), "ok");
    statement.bind(2, SQL_C_WCHAR, SQL_WVARCHAR, 2, u"é");
    EXPECT_EQ(statement.execute(), "ok");
    statement.bind(2, SQL_C_WCHAR, SQL_WCHAR, 2, u"é");
    EXPECT_EQ(statement.execute(), changed);
    SQLFreeStmt(statement, SQL_RESET_PARAMS);
    EXPECT_EQ(statement.execute(), "error 07001");
  }
}

TEST(Parameters, OutputsAreReturnedOrReadAsNull) {
  for (const auto& [keywords, returned] :
       {std::pair{"", SQLLEN{4}},
        {"Without=outputParametersSupported;With=returnValueSupported", SQL_NULL_DATA}}) {
    Connection connection(keywords);
    Statement statement(connection);
    SQLINTEGER result = 0, input = 1234;
    char text[4] = "7";
    SQLLEN resultLength = SQL_DATA_AT_EXEC, inputLength = 0, textLength = SQL_NTS;
    SQLBindParameter(statement, 1, SQL_PARAM_OUTPUT, SQL_C_LONG, SQL_INTEGER, 0, 0, &result, 0,
                     &resultLength);
    statement.bind(2, SQL_C_LONG, SQL_INTEGER, 0, &input, &inputLength);
    SQLBindParameter(statement, 3, SQL_PARAM_INPUT_OUTPUT, SQL_C_CHAR, SQL_VARCHAR, 9, 0, text,
                     sizeof text, &textLength);
    EXPECT_EQ(statement.run("{? = call copy(?, ?)}"), returned > 0 ? "info 01004" : "ok");
    EXPECT_THAT(statement.message(), HasSubstr(returned > 0 ? "Error in parameter 3." : ""));
    EXPECT_EQ(connection.control.take("execute"), Lines{"execute 1234,7"});
    EXPECT_EQ(std::tuple(resultLength, inputLength, textLength),
              std::tuple(SQL_NULL_DATA, 0, returned));
    EXPECT_STREQ(text, returned > 0 ? "123" : "7");
    EXPECT_EQ(statement(SQLBindParameter(statement, 2, SQL_PARAM_OUTPUT, SQL_C_LONG, SQL_INTEGER, 0,
                                         0, &result, 0, nullptr)),
              returned > 0 ? "ok" : "error HY105");
  }
}

// Three rows for `kTable`, bound by column.
struct ParameterArray {
  explicit ParameterArray(Statement& statement) {
    statement.set(SQL_ATTR_PARAMSET_SIZE, 3);
    statement.point(SQL_ATTR_PARAM_STATUS_PTR, status);
    statement.point(SQL_ATTR_PARAMS_PROCESSED_PTR, &processed);
    statement.bind(1, SQL_C_DEFAULT, SQL_INTEGER, 0, a, nullptr, 100);
    statement.bind(2, SQL_C_CHAR, SQL_VARCHAR, 3, b, lengths, sizeof b[0]);
    statement.prepare("INSERT INTO t VALUES (?, ?)");
  }
  std::vector<int> statuses() const { return {status, status + 3}; }

  SQLINTEGER a[3] = {1, 2, 3};
  char b[3][4] = {"x", "", "zzz"};
  SQLLEN lengths[3] = {SQL_NTS, SQL_NULL_DATA, 2};
  SQLUSMALLINT status[3];
  SQLULEN processed = 0;
};

TEST(ParameterArrays, ArriveWholeInEveryMode) {
  const Lines once{"execute 1,x;2,NULL;3,zz"};
  for (const auto& [mode, executions] :
       std::map<std::string, Lines>{{"0", {"execute 1,x", "execute 2,NULL", "execute 3,zz"}},
                                    {"1", once},
                                    {"2", once},
                                    {"3", once}}) {
    for (const bool atExecution : {false, true}) {
      Connection connection("ArrayMode=" + mode);
      connection.run(kTable);
      Statement statement(connection);
      ParameterArray array(statement);
      if (atExecution) {
        array.lengths[2] = SQL_LEN_DATA_AT_EXEC(0);
        EXPECT_EQ(statement.execute(), "need data");
        EXPECT_EQ(statement.paramData(), "need data");
        statement.putData("zz");
      }
      EXPECT_EQ(atExecution ? statement.paramData() : statement.execute(), "ok") << mode;
      EXPECT_EQ(connection.control.take("execute"), executions) << mode;
      EXPECT_EQ(statement.rowCount() + array.processed, 6u);
      EXPECT_EQ(array.statuses(), std::vector(3, SQL_PARAM_SUCCESS));
    }
  }
}

TEST(ParameterArrays, MayBeBoundByRowWithAnOffset) {
  Connection connection("ArrayMode=2");
  connection.run(kTable);
  Statement statement(connection);
  struct {
    SQLINTEGER a;
    char b[4];
    SQLLEN length;
  } rows[] = {{9, "no", SQL_NTS}, {1, "x", SQL_NTS}, {2, "", SQL_NULL_DATA}};
  SQLLEN offset = sizeof rows[0];
  statement.set(SQL_ATTR_PARAMSET_SIZE, 2);
  statement.set(SQL_ATTR_PARAM_BIND_TYPE, sizeof rows[0]);
  statement.point(SQL_ATTR_PARAM_BIND_OFFSET_PTR, &offset);
  statement.bind(1, &rows[0].a);
  statement.bind(2, SQL_C_CHAR, SQL_VARCHAR, 3, rows[0].b, &rows[0].length, -1);
  EXPECT_EQ(statement.run("INSERT INTO t VALUES (?, ?)"), "ok");
  EXPECT_EQ(connection.control.take("column").size(), 2u);
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "1,x;2,NULL");
}

TEST(ParameterArrays, KeepTheRowsBeforeARefusedOne) {
  for (const std::string mode : {"0", "1", "0 at execution", "1 at execution", "1 too long"}) {
    SCOPED_TRACE(mode);
    Connection connection("ArrayMode=" + mode.substr(0, 1));
    connection.run(kTable);
    Statement statement(connection);
    ParameterArray array(statement);
    const bool atExecution = mode.size() > 1, tooLong = mode.ends_with("long");
    if (!tooLong) connection.control.fail("parameter", "22018", 5);
    if (atExecution) {
      array.lengths[2] = SQL_DATA_AT_EXEC;
      EXPECT_EQ(statement.execute(), "need data");
      EXPECT_EQ(statement.paramData(), "need data");
      EXPECT_EQ(statement.putData(tooLong ? "long" : "zz"), tooLong ? "error 22001" : "ok");
    }
    if (!tooLong) {
      EXPECT_EQ(atExecution ? statement.paramData() : statement.execute(), "error 22018");
    }
    EXPECT_EQ(statement.diagnostic(SQL_DIAG_ROW_NUMBER, 1), 3);
    EXPECT_EQ(array.processed, 3u);
    EXPECT_EQ(array.statuses(),
              (std::vector{SQL_PARAM_SUCCESS, SQL_PARAM_SUCCESS, SQL_PARAM_ERROR}));
    EXPECT_EQ(connection.rows("SELECT * FROM t"), "1,x;2,NULL");
  }
}

TEST(ParameterArrays, DoNotRepeatAStatementWithoutMarkers) {
  Connection connection;
  connection.run(kTable);
  Statement statement(connection);
  statement.set(SQL_ATTR_PARAMSET_SIZE, 3);
  EXPECT_EQ(statement.run("INSERT INTO t VALUES (1, 'x')"), "ok");
  EXPECT_EQ(connection.rows("SELECT * FROM t"), "1,x");
}

TEST(ParameterArrays, StopAtTheFirstFailingRow) {
  Connection connection;
  connection.run(kTable);
  Statement statement(connection);
  ParameterArray array(statement);
  connection.control.fail("execute", "23000", 1);
  EXPECT_EQ(statement.execute(), "error 23000");
  EXPECT_EQ(statement.diagnostic(SQL_DIAG_ROW_NUMBER, 1), 2);
  EXPECT_EQ(array.statuses(), (std::vector{SQL_PARAM_SUCCESS, SQL_PARAM_ERROR, SQL_PARAM_UNUSED}));
  statement.bind(2, SQL_C_CHAR, SQL_VARCHAR, 3, array.b, array.lengths, -1);
  EXPECT_EQ(statement.execute(), "error 07001");
}

TEST(ParameterArrays, GiveAutocommitBackHoweverTheyEnd) {
  for (const std::string ending :
       {"success", "failure", "data", "refused data", "cancel", "free"}) {
    Connection connection("Info=23:0");
    connection.run(kTable);
    Statement statement(connection);
    ParameterArray array(statement);
    if (ending == "failure") connection.control.fail("execute", "23000", 1);
    if (ending != "success" && ending != "failure") array.lengths[1] = SQL_DATA_AT_EXEC;
    if (statement.execute() == "need data") {
      EXPECT_EQ(connection.get(SQL_ATTR_AUTOCOMMIT), SQL_AUTOCOMMIT_OFF);
      if (ending == "cancel") SQLCancel(statement);
      if (ending == "free") statement.free();
      if (ending.ends_with("data")) {
        statement.paramData();
        if (statement.putData(ending == "data" ? "y" : "too long") == "ok") statement.paramData();
      }
    }
    EXPECT_EQ(connection.get(SQL_ATTR_AUTOCOMMIT), SQL_AUTOCOMMIT_ON) << ending;
    EXPECT_EQ(connection.control.take("commit").size(), 1u) << ending;
  }
}

}  // namespace
}  // namespace testdriver
