// The function table as a host uses it, on the built-in store. What needs a provider's help, such
// as transactions and procedures, is tested with the test provider.

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "platform/file.h"
#include "platform/text.h"
#include "sqlengine.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Texts = std::vector<std::string>;

// Drives the engine through its public entries. start() builds the environment, hands it the
// configuration and trace settings, and allocates a connection; connect() calls start(), opens the
// built-in store in a temporary folder and allocates the one statement that the helpers share. A
// test that wants another config, logFile or verbosity must set it before either call. execute()
// returns the status for tests that expect a failure, run() demands success, and rows() and
// value() turn the result into text that can be compared.
class FunctionTable : public testing::Test {
 protected:
  // Frees only the environment; the connection and statement get no calls of their own. Where a
  // test never calls start(), env is still null here, which the entry answers with an error
  // status.
  ~FunctionTable() override { LFDS_free_env(env); }

  // The configuration and the trace settings go in before LFDS_init, so that starting up is
  // already traced. The environment and the connection each get the log file and the level
  // separately. An ASSERT that fails here leaves only this function, and the test body goes on.
  void start() {
    ASSERT_EQ(LFDS_alloc_env(&env), 0);
    LFDS_set_env_info(env, LFDS_ENV_INFO_SQL_ENGINE_CONFIG, &config, 0, 0);
    LFDS_set_env_info(env, LFDS_ENV_INFO_LOGFILE, logFile.c_str(), LFDS_NTS, 0);
    LFDS_set_env_info(env, LFDS_ENV_INFO_LOGOPTION, nullptr, 0, verbosity);
    ASSERT_EQ(LFDS_init(env, u"", u"", u""), 0);
    ASSERT_EQ(LFDS_alloc_connect(env, &conn), 0);
    LFDS_set_connect_info(conn, LFDS_CONN_INFO_LOGFILE, logFile.c_str(), LFDS_NTS, 0);
    LFDS_set_connect_info(conn, LFDS_CONN_INFO_LOGOPTION, nullptr, 0, verbosity);
  }

  void connect(const char16_t* properties = u"") {
    start();
    // The password holds the word "hush", which the trace tests search for. The same properties
    // are passed for two arguments. If this fails, error() is called while stmt is still null.
    ASSERT_EQ(LFDS_connect(conn, u"test", u"", u"hush1", u"", u"LFCSV",
                           platform::toUtf16(folder.path()).c_str(), u"", properties, properties,
                           nullptr),
              0)
        << error();
    ASSERT_EQ(LFDS_alloc_stmt(conn, &stmt), 0);
  }

  // "SQLSTATE text" of the oldest error.
  std::string error() {
    // Reading an error also removes it, so a second call moves on to the next one and at last
    // returns "none". Any status but 0 from LFDS_error gives "none" as well.
    char16_t state[LFDS_SQLSTATE_SIZE], message[LFDS_MESSAGE_SIZE];
    if (LFDS_error(env, conn, stmt, state, nullptr, message) != 0) return "none";
    return platform::toUtf8(state) + " " + platform::toUtf8(message);
  }

  LFDS_STATUS execute(const std::string& sql) {
    return LFDS_execute_immed_stmt(stmt, platform::toUtf16(sql).c_str(), nullptr);
  }
  // A failure is reported with the engine's message but ends only this helper, not the test that
  // called it.
  void run(const std::string& sql) { ASSERT_EQ(execute(sql), 0) << error(); }

  std::string value(int column) {
    int16_t type, indicator;
    const void* data;
    int64_t length;
    // A failure comes back as the error text in place of a value, so a test can match the message
    // with the same call.
    if (LFDS_get_colval(stmt, column, 0, &type, &indicator, &data, &length) != 0) return error();
    if (indicator == LFDS_NULL_DATA) return "NULL";
    // The buffer is read according to the reported type. Wide text is read up to its terminator,
    // without regard to length; types not named here are taken as characters, exactly length bytes
    // of them.
    switch (type) {
      case LFDS_TYPE_INTEGER: return std::to_string(*static_cast<const int32_t*>(data));
      case LFDS_TYPE_SMALLINT: return std::to_string(*static_cast<const int16_t*>(data));
      case LFDS_TYPE_WCHAR:
      case LFDS_TYPE_WVARCHAR: return platform::toUtf8(static_cast<const char16_t*>(data));
      default: return {static_cast<const char*>(data), static_cast<size_t>(length)};
    }
  }

  // The remaining rows, each as these columns joined by blanks.
  Texts rows(std::initializer_list<int> columns = {0}) {
    Texts all;
    // LFDS_END_OF_BLOCK (101) only marks the border between two blocks and more rows may follow,
    // so it is skipped. LFDS_NO_DATA (100) alone ends the loop normally.
    for (LFDS_STATUS status; (status = LFDS_fetch_row(stmt)) != LFDS_NO_DATA;) {
      if (status == LFDS_END_OF_BLOCK) continue;
      // An error drops the rows gathered so far and returns its text as the only element, so that
      // a failed comparison shows the cause.
      if (status != 0) return {error()};
      std::string& row = all.emplace_back();
      // The blank depends on the row having text already, so an empty first value leaves no blank
      // in front of the second.
      for (const int column : columns) row += (row.empty() ? "" : " ") + value(column);
    }
    return all;
  }

  // Fills table t with 1 to count, one INSERT for each row.
  void makeNumbers(int count) {
    run("CREATE TABLE t (v INTEGER)");
    for (int n = 1; n <= count; ++n) run("INSERT INTO t VALUES (" + std::to_string(n) + ")");
  }

  platform::TemporaryFolder folder;
  // Needs folder to be initialized first, so it must stay declared after it. Members are destroyed
  // in reverse order and after the destructor's body, so the folder outlives the environment that
  // logs into it.
  std::string logFile = folder.pathOf("engine.log");
  int verbosity = 0;
  SqlEngineConfig config = SQL_ENGINE_CONFIG_DEFAULTS;
  LfdsEnv* env = nullptr;
  LfdsConn* conn = nullptr;
  LfdsStmt* stmt = nullptr;
};

// Deduces the parameter types from the entry's own signature and passes a value-initialized
// argument for each: null for a pointer, 0 for a number. This way entries with quite different
// signatures can be called by one macro.
template <class... Arguments>
LFDS_STATUS callWithNulls(LFDS_STATUS (*entry)(Arguments...)) {
  return entry(Arguments{}...);
}

TEST_F(FunctionTable, EveryEntryRefusesANullHandle) {
  LfdsFunctionTable table;
  ASSERT_EQ(LFDS_GetFunctions(nullptr, &table), 0);
// LFDS_SLOTS applies ENTRY to the named functions and EMPTY to the unused slots. The latter have
// no member name to use here, so the table is viewed as an array of pointers and indexed by slot.
#define ENTRY(name, parameters) EXPECT_EQ(callWithNulls(table.LFDS_##name), LFDS_ERROR) << #name;
#define EMPTY(slot) EXPECT_EQ(reinterpret_cast<void**>(&table)[slot], nullptr);
  LFDS_SLOTS(ENTRY, EMPTY)
}

TEST_F(FunctionTable, RefusesUnknownKeysAndWhatNeedsAConnect) {
  start();
  EXPECT_EQ(LFDS_set_env_info(env, 4, nullptr, 0, 0), LFDS_ERROR);
  for (const int key : {1, 2, 3, 4, 13, 19, 20, 22, 24, 26}) {
    EXPECT_EQ(LFDS_set_connect_info(conn, key, nullptr, 0, 0), LFDS_ERROR) << key;
  }
  // A known key is accepted before the connect, even with a null value, unlike the keys above.
  EXPECT_EQ(LFDS_set_connect_info(conn, LFDS_CONN_INFO_SOCKET, nullptr, 0, 0), 0);
  EXPECT_EQ(LFDS_commit(conn), LFDS_ERROR);
  EXPECT_EQ(LFDS_alloc_stmt(conn, &stmt), LFDS_ERROR);

  // start() has already initialized this environment, so a second LFDS_init must be refused.
  EXPECT_EQ(LFDS_init(env, u"", u"", u""), LFDS_ERROR);
  EXPECT_EQ(error(), "08001 [Lumenforge SDK SQL Engine]Data Source initialization has failed.");
  // Reading the message above has removed it, and the earlier refusals have left none behind it.
  EXPECT_EQ(error(), "none");
}

TEST_F(FunctionTable, TheTraceTellsOfStartAndConnectButOfNoPassword) {
  verbosity = 3;
  connect(u"Host=h;Password=hush2");
  // The status is ignored on purpose of the check: whether the statement succeeds does not matter,
  // only that its text reaches the trace without the password.
  execute("CREATE USER u IDENTIFIED BY 'hush3'");
  const std::string trace = platform::readFile(logFile);
  for (const char* line : {"Product Version: 6.00.0.003210", "Version  built on:Mar 16 2011",
                           "Query string length limit=32768 bytes",
                           "psDataSourceIPProperties=<Host=h;Password=********>",
                           "Support for IP_TABLE_SUPPORT_SELECT=1."}) {
    EXPECT_THAT(trace, HasSubstr(line));
  }
  // The connect argument, the property and the SQL literal hold hush1, hush2 and hush3, so their
  // common stem catches a leak from any of the three.
  EXPECT_THAT(trace, Not(HasSubstr("hush")));
}

TEST_F(FunctionTable, TheTraceFollowsAStatementThroughItsSteps) {
  verbosity = 3;
  // With blocks of two, the three rows of the first case need a second block. That one holds a
  // single row, hence NumResRows=1 in the expected lines.
  config.fetchBlockSize = 2;
  connect();
  makeNumbers(3);
  // Each case pairs a statement with lines that must appear in this order. Some statements are
  // meant to fail: 1 / (v - 1) divides by zero at v = 1, and 'x' is no INTEGER. The last shows
  // that a line break within a name is written as \x0A.
  const std::pair<const char*, Texts> cases[] = {
      {"SELECT v FROM t",
       {"LFDS_execute_immed_stmt() called.", "sqldrv_open_cursor() called.",
        "Returning row from already processed", "Calling IP to return pending result set",
        "IP has returned entire result set. NumResRows=1", "Returning row from newly processed",
        "Reached end of result set"}},
      {"SELECT 1 UNION SELECT 2",
       {"Result type of Union is 4. No Change.", "dam_execute_constant_query(StmtType=1) called."}},
      {"SELECT v + 1 FROM t GROUP BY v + 1", {"comparing literals of type:4."}},
      {"UPDATE t SET v = (SELECT MAX(u.v) FROM t u WHERE u.v = t.v)",
       {"Found Correlated column reference in Update Value Expression.",
        "sqldrv_commit(): Calling IP endTransaction()."}},
      {"SELECT 1 / (v - 1) FROM t", {"sqldrv_open_cursor() Error opening the cursor."}},
      {"INSERT INTO t VALUES ('x')", {"sqldrv_execute_stmt() Error executing query"}},
      {"SELECT v FROM \"a\nb\"",
       {"statmemt (SELECT v FROM \"a\\x0Ab\").", "Base table:a\\x0Ab not found."}},
  };
  for (const auto& [sql, lines] : cases) {
    // The log grows over all cases, so its size before the statement marks where this statement's
    // part begins.
    const size_t before = platform::readFile(logFile).size();
    // Rows are fetched only after a SELECT that succeeded; fetching is what produces the lines
    // about returned rows.
    if (execute(sql) == 0 && std::string_view(sql).starts_with("SELECT")) rows();
    const std::string trace = platform::readFile(logFile).substr(before);
    size_t at = 0;
    // Each search starts where the previous line was found, which enforces the order. Other trace
    // lines may stand between the expected ones.
    for (const std::string& line : lines)
      ASSERT_NE(at = trace.find(line, at), trace.npos) << line << " is not in its place in\n"
                                                       << trace;
  }
}

TEST_F(FunctionTable, TheTraceNamesAKeyAndShowsOnlyAHarmlessValue) {
  verbosity = 3;
  connect();
  // For the token the trace may show the key's name only, while the client application is shown
  // with its value. Key 99 is unknown and is traced as an unsupported type.
  LFDS_set_connect_info(conn, LFDS_CONN_INFO_SESSION_TOKEN, "hush", LFDS_NTS, 0);
  LFDS_set_connect_info(conn, LFDS_CONN_INFO_CLIENT_APPLICATION, "report", LFDS_NTS, 0);
  LFDS_get_connect_info(conn, 99, nullptr, 0, nullptr, nullptr);
  EXPECT_THAT(platform::readFile(logFile),
              testing::AllOf(HasSubstr("(LFDS_CONN_INFO_SESSION_TOKEN) returns. return Status=0"),
                             HasSubstr("(LFDS_CONN_INFO_CLIENT_APPLICATION=report) called."),
                             HasSubstr("(Unsupported Type) returns. return Status=-1"),
                             Not(HasSubstr("hush"))));
}

TEST_F(FunctionTable, WhatSucceedsWritesNothingAtTheLevelOfErrors) {
  verbosity = 1;
  connect();
  makeNumbers(3);
  run("CREATE VIEW w AS SELECT v FROM t WHERE v > 1");
  // The view holds 2 and 3, so v + 1 gives 3 and 4, and only 3 is in t.
  run("SELECT t.v FROM t, w WHERE t.v = w.v + 1");
  EXPECT_THAT(rows(), ElementsAre("3"));
  EXPECT_EQ(LFDS_close_cursor(stmt), 0);
  EXPECT_EQ(LFDS_commit(conn), 0);
  // A log file that was never created counts as empty, so both outcomes pass.
  EXPECT_EQ(platform::tryReadFile(logFile).value_or(""), "");
}

TEST_F(FunctionTable, ATraceFileThatCannotBeWrittenFailsNothing) {
  verbosity = 1;
  // The path cannot be opened, as its folder does not exist and its last part is 5000 characters
  // long. The trace is then expected on the standard error stream, so the capture must begin
  // before connect().
  logFile = folder.pathOf("missing/" + std::string(5000, 'x'));
  testing::internal::CaptureStderr();
  connect();
  EXPECT_EQ(execute("SELECT * FROM nowhere"), LFDS_ERROR);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("Base table:nowhere not found."));
}

TEST_F(FunctionTable, ALongMessageIsCutToTheCallersBuffer) {
  connect();
  // The literal after the complete condition makes this a syntax error, and its 5000 characters
  // would overflow the message buffer if the text were not cut.
  ASSERT_EQ(execute("SELECT a FROM t WHERE a = 1 '" + std::string(5000, 'x') + "'"), LFDS_ERROR);
  const std::string text = error();
  EXPECT_THAT(text, StartsWith("42000 [Lumenforge SDK SQL Engine]Syntax error in SQL statement."));
  // The 6 are the five characters of the SQLSTATE and the blank that error() adds.
  EXPECT_LE(text.size(), 6u + 2048);
}

TEST_F(FunctionTable, FetchesInBlocksUpToTheSmallerOfTopAndMaximumRows) {
  config.fetchBlockSize = 2;
  connect();
  makeNumbers(5);
  run("SELECT v FROM t");
  std::vector<int> statuses;
  for (int i = 0; i < 9; ++i) statuses.push_back(LFDS_fetch_row(stmt));
  // Five rows in blocks of two: two rows and 101, two rows and 101, then one row and 100. Fetching
  // past the end repeats 100 and is no error.
  EXPECT_THAT(statuses, ElementsAre(0, 0, 101, 0, 0, 101, 0, 100, 100));

  ASSERT_EQ(LFDS_prepare_stmt(stmt, u"SELECT TOP 3 v FROM t"), 0);
  // The smaller limit wins: 2 against TOP 3 gives 2 rows and 4 gives 3. A maximum of 0 means no
  // limit, so TOP alone decides.
  for (const auto& [maxRows, expected] : {std::pair{2, 2u}, {0, 3u}, {4, 3u}}) {
    LFDS_set_stmt_info(stmt, LFDS_STMT_INFO_MAX_ROWS, nullptr, 0, maxRows);
    ASSERT_EQ(LFDS_execute_stmt(stmt, nullptr), 0);
    EXPECT_EQ(rows().size(), expected);
  }
}

TEST_F(FunctionTable, CallsInTheWrongOrderFailAndLeaveTheStatementUsable) {
  connect();
  makeNumbers(1);
  ASSERT_EQ(LFDS_prepare_stmt(stmt, u"SELECT v FROM t"), 0);
  EXPECT_EQ(LFDS_fetch_row(stmt), LFDS_ERROR);
  EXPECT_EQ(LFDS_close_cursor(stmt), LFDS_ERROR);
  ASSERT_EQ(LFDS_execute_stmt(stmt, nullptr), 0);
  // Columns count from 0. Column 0 exists but no row has been fetched yet, while column 1 is out
  // of range for this one-column result.
  EXPECT_THAT(value(0), HasSubstr("Invalid cursor state."));
  EXPECT_THAT(value(1), HasSubstr("Invalid column number."));
  // There is no further result, yet asking for it leaves the current one open, as the rows read
  // next show.
  EXPECT_EQ(LFDS_open_next_cursor(stmt, nullptr), LFDS_NO_DATA);
  EXPECT_THAT(rows(), ElementsAre("1"));

  EXPECT_EQ(LFDS_prepare_stmt(stmt, u"SELECT missing FROM t"), LFDS_ERROR);
  // The failed prepare has also discarded the statement prepared before it, so there is nothing
  // left to execute.
  EXPECT_EQ(LFDS_execute_stmt(stmt, nullptr), LFDS_ERROR);
  EXPECT_THAT(error(), HasSubstr("not been prepared"));

  run("SELECT v FROM t");
  EXPECT_EQ(LFDS_disconnect(conn), 0);
  // The handle may still be passed after the disconnect; the calls fail with an error status.
  EXPECT_EQ(LFDS_fetch_row(stmt), LFDS_ERROR);
  EXPECT_EQ(execute("SELECT v FROM t"), LFDS_ERROR);
}

TEST_F(FunctionTable, ParametersAreConvertedAndLastForOneExecution) {
  connect();
  run("CREATE TABLE p (b BIGINT, d NUMERIC(8,2), s VARCHAR(10), t DATE)");
  ASSERT_EQ(LFDS_prepare_stmt(stmt, u"INSERT INTO p VALUES (?, ?, ?, ?)"), 0) << error();
  int16_t type, scale;
  int64_t precision;
  // LFDS_get_paramspec counts parameters from 1, so 2 is the NUMERIC(8,2) column. LFDS_init_param
  // below counts from 0.
  ASSERT_EQ(LFDS_get_paramspec(stmt, 2, &type, nullptr, nullptr, &precision, &scale, nullptr), 0);
  EXPECT_EQ(std::tuple(type, precision, scale), std::tuple(LFDS_TYPE_NUMERIC, 8, 2));

  EXPECT_EQ(LFDS_init_param(stmt, 0, 0, "-9223372036854775808", LFDS_TYPE_CHAR, LFDS_NTS), 0);
  // The length of 3 cuts the text to "1.5", which the column's scale turns into 1.50.
  EXPECT_EQ(LFDS_init_param(stmt, 1, 0, "1.5 and more", LFDS_TYPE_CHAR, 3), 0);
  // The length is in bytes even for wide text: 10 bytes are five UTF-16 units, so the last letter
  // is left out.
  EXPECT_EQ(LFDS_init_param(stmt, 2, 0, u"größer", LFDS_TYPE_WVARCHAR, 10), 0);
  EXPECT_EQ(LFDS_init_param(stmt, 3, 0, "yesterday", LFDS_TYPE_CHAR, LFDS_NTS), LFDS_ERROR);
  EXPECT_EQ(LFDS_init_param(stmt, 3, 0, u"today", LFDS_TYPE_WCHAR, LFDS_NTS), LFDS_NOT_CONVERTED);
  // Neither attempt at the date has set the parameter. Its index 3 is named as 4 in the message.
  EXPECT_EQ(LFDS_execute_stmt(stmt, nullptr), LFDS_ERROR);
  EXPECT_THAT(error(), HasSubstr("Value for Parameter:4 is not specified."));

  // Only the missing parameter is supplied now. The other three have survived the execution that
  // was refused.
  EXPECT_EQ(LFDS_init_param(stmt, 3, LFDS_NULL_DATA, nullptr, LFDS_TYPE_CHAR, 0), 0);
  // An index beyond the last parameter is accepted and has no effect on the execution.
  EXPECT_EQ(LFDS_init_param(stmt, 9, 0, "surplus", LFDS_TYPE_CHAR, LFDS_NTS), 0);
  int64_t count = 0;
  ASSERT_EQ(LFDS_execute_stmt(stmt, &count), 0) << error();
  EXPECT_EQ(count, 1);
  // The successful execution has used up the values, so the next one needs them set again.
  EXPECT_EQ(LFDS_execute_stmt(stmt, nullptr), LFDS_ERROR);
  EXPECT_THAT(error(), StartsWith("07001"));

  run("SELECT * FROM p");
  EXPECT_THAT(rows({0, 1, 2, 3}), ElementsAre("-9223372036854775808 1.50 größe NULL"));
}

TEST_F(FunctionTable, ANewValueEndsTheCursorThatReadsTheOld) {
  // Blocks of one row keep the first cursor busy: rows are still unread when the parameter
  // changes.
  config.fetchBlockSize = 1;
  connect();
  makeNumbers(4);
  ASSERT_EQ(LFDS_prepare_stmt(stmt, u"SELECT v FROM t WHERE v > ?"), 0);
  LFDS_init_param(stmt, 0, 0, "0", LFDS_TYPE_CHAR, LFDS_NTS);
  ASSERT_EQ(LFDS_execute_stmt(stmt, nullptr), 0);
  LFDS_init_param(stmt, 0, 0, "3", LFDS_TYPE_CHAR, LFDS_NTS);
  EXPECT_EQ(LFDS_fetch_row(stmt), LFDS_ERROR);
  ASSERT_EQ(LFDS_execute_stmt(stmt, nullptr), 0);
  EXPECT_THAT(rows(), ElementsAre("4"));
  EXPECT_EQ(LFDS_execute_stmt(stmt, nullptr), LFDS_ERROR);
  EXPECT_THAT(error(), StartsWith("07001"));
}

TEST_F(FunctionTable, ACancelOrATimeOutEndsALongQueryAndNotTheNext) {
  connect();
  makeNumbers(100);
  // Six copies of 100 rows give 10^12 combinations, and as every v is positive no sum is below 0.
  // The query cannot finish within the test unless it is stopped.
  const char* endless =
      "SELECT COUNT(*) FROM t a, t b, t c, t d, t e, t f WHERE a.v + b.v + c.v + d.v + e.v + f.v < "
      "0";
  std::atomic<bool> ended = false;
  // The thread cannot tell when the query is running, so it repeats the cancel until the call has
  // returned.
  std::thread canceller([&] {
    while (!ended) LFDS_cancel(conn, stmt), std::this_thread::yield();
  });
  EXPECT_EQ(execute(endless), LFDS_ERROR);
  ended = true;
  // The join comes before the next statement, so that no late cancel can hit it and hide the
  // time-out expected there.
  canceller.join();
  EXPECT_THAT(error(), StartsWith("HY008"));

  // Here it is the only row that takes long.
  std::string slowText = "REPEAT('a', 4000000)";
  // A hundred nested calls over four million characters make a single value slow. The time-out
  // must therefore be noticed while one row is computed, not just between rows.
  for (int i = 0; i < 100; ++i) slowText = "REPLACE(" + slowText + ", 'a', 'a')";
  LFDS_set_stmt_info(stmt, LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0, 1);
  for (const std::string& sql : {std::string(endless), "SELECT CHAR_LENGTH(" + slowText + ")"}) {
    EXPECT_EQ(execute(sql), LFDS_ERROR);
    EXPECT_THAT(error(), StartsWith("HYT00"));
  }
  // The time-out is still set, but it counts anew for each execution.
  run("DELETE FROM t");
}

TEST_F(FunctionTable, EachCatalogQueryRunsAndNumbersColumnsWithinTheirTable) {
  connect();
  run("CREATE TABLE ann.t (a INTEGER PRIMARY KEY, b INTEGER)");
  run("CREATE TABLE bob.t (c INTEGER, b INTEGER, \"it's\" INTEGER)");
  constexpr int16_t kAll = LFDS_NTS;

  ASSERT_EQ(LFDS_Columns_odbc3(stmt, nullptr, 0, nullptr, 0, u"t", kAll, nullptr, 0), 0) << error();
  // The numbers start again at 1 for each table, so b is 2 in both.
  EXPECT_THAT(rows({3, 16}), ElementsAre("a 1", "b 2", "c 1", "b 2", "it's 3"));
  // A filter on the column keeps the number it has in its table, 3 and not 1. The apostrophe in
  // the name must be matched as plain text.
  ASSERT_EQ(LFDS_Columns_odbc3(stmt, nullptr, 0, nullptr, 0, nullptr, 0, u"it's", kAll), 0)
      << error();
  EXPECT_THAT(rows({1, 3, 16}), ElementsAre("bob it's 3"));

  // The list of types may mix quoted and unquoted names.
  ASSERT_EQ(LFDS_Tables_odbc3(stmt, nullptr, 0, nullptr, 0, nullptr, 0, u"'TABLE', VIEW", kAll), 0);
  EXPECT_THAT(rows({1, 2}), ElementsAre("ann t", "bob t"));
  // An empty catalog and table with "%" as schema asks for the list of schemas. SYSTEM is among
  // them although no table was created in it here.
  ASSERT_EQ(LFDS_Tables_odbc3(stmt, u"", 0, u"%", 1, u"", 0, nullptr, 0), 0) << error();
  EXPECT_THAT(rows({0, 1}), ElementsAre("NULL ann", "NULL bob", "NULL SYSTEM"));
  ASSERT_EQ(LFDS_PrimaryKeys_odbc3(stmt, nullptr, 0, u"ann", kAll, u"t", kAll), 0) << error();
  EXPECT_THAT(rows({3, 4}), ElementsAre("a 1"));
  ASSERT_EQ(LFDS_TypeInfo_odbc3(stmt, 0), 0) << error();
  EXPECT_EQ(rows().size(), 21u);
  ASSERT_EQ(LFDS_TypeInfo_odbc3(stmt, LFDS_TYPE_BIGINT), 0);
  EXPECT_THAT(rows({0, 2}), ElementsAre("BIGINT 19"));

  // For the remaining catalog calls only the status is checked, so these show that the queries
  // run, not what they return.
  EXPECT_EQ(LFDS_Statistics_odbc3(stmt, nullptr, 0, nullptr, 0, u"t", kAll, 0, 0), 0) << error();
  EXPECT_EQ(LFDS_ForeignKeys_odbc3(stmt, nullptr, 0, nullptr, 0, u"t", kAll, nullptr, 0, nullptr, 0,
                                   nullptr, 0),
            0)
      << error();
  EXPECT_EQ(LFDS_SpecialColumns_odbc3(stmt, 1, nullptr, 0, nullptr, 0, u"t", kAll, 0, 1), 0)
      << error();
  EXPECT_EQ(LFDS_Procedures_odbc3(stmt, nullptr, 0, nullptr, 0, u"%", kAll), 0) << error();
  EXPECT_EQ(LFDS_ProcedureColumns_odbc3(stmt, nullptr, 0, nullptr, 0, u"%", kAll, u"x", kAll), 0)
      << error();
}

TEST_F(FunctionTable, InformationComesByNumberAndTheLimitsCanBeReadAtConnect) {
  config.readSqlMaxLimits = 1;
  connect();
  constexpr int16_t kDbmsName = 17;
  char16_t name[16];
  int16_t length = 0;
  ASSERT_EQ(LFDS_get_ds_info(conn, kDbmsName, name, sizeof name, &length), 0);
  // Sizes and lengths are in bytes: the ten characters give a length of 20, halved here.
  EXPECT_EQ(std::u16string(name, length / 2), u"Lumenforge");
  // 20 bytes would hold the ten characters but not the terminator, so the call fails.
  EXPECT_EQ(LFDS_get_ds_info(conn, kDbmsName, name, 20, &length), LFDS_ERROR);
  EXPECT_EQ(LFDS_get_ds_info(conn, 7777, name, sizeof name, &length), LFDS_ERROR);
  run("SELECT INFO_NAME FROM LF_INFO WHERE INFO_NUM IN (17, 47)");
  EXPECT_THAT(rows(), ElementsAre("SQL_DBMS_NAME", "SQL_USER_NAME"));
}

}  // namespace
