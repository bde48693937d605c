// The section "CSV" of the configuration file, and the store's sample procedure.
#include "tests/engine/store/store_fixture.h"

#include <filesystem>

namespace store {
namespace {

struct Configuration {
  explicit Configuration(const std::string& keys) {
    options.configurationFile = home.write("lfsql.ini", "[CSV]\n" + keys + "\n");
  }
  platform::TemporaryFolder home;
  support::EngineOptions options;
};

template <class Work>
std::string printedBy(Work work) {
  testing::internal::CaptureStdout();
  EXPECT_NO_THROW(work());
  return testing::internal::GetCapturedStdout();
}

TEST(StoreConfiguration, ObservingModesPrintButChangeNoAnswer) {
  const std::pair<const char*, const char*> modes[] = {
      {"Verbose=1", "[CSV IP] Indexed processing using Index:i\n"},
      {"Verbose=1", "[CSV IP] Processing query on Table:t - return next set of results.\n"},
      {"Verbose=1\nTestMode=1", "[CSV IP] Block Join Test: IP Execute called with table <t> \n"},
      {"Verbose=1\nTestMode=2", "** Table Rowset option enabled **"},
      {"TestMode=3", "CondList2. TargetRow Status=1\n"},
      {"TestMode=4", "IP gets complete Condition list."},
      {"TestMode=8\nJoinOrder_UseFKEY=0", ""},
      {"TestMode=9", ""},
      {"TestMode=14", ""}};
  for (const auto& [keys, line] : modes) {
    SCOPED_TRACE(keys);
    Configuration configuration(keys);
    configuration.options.config.fetchBlockSize = 2;
    Store db(configuration.options);
    const std::string printed = printedBy([&] {
      db.execute("CREATE TABLE t (a INTEGER, b INTEGER)");
      db.execute("CREATE INDEX i ON t (a)");
      db.execute("CREATE INDEX j ON t (b)");
      db.execute("INSERT INTO t VALUES ((1, 2), (2, 3), (3, 1), (1, 3), (NULL, 9))");
      EXPECT_EQ(db.execute("UPDATE t SET a = a + 1, b = b + 1 WHERE a = 1 OR b = 3"), 3);
      EXPECT_EQ(db.execute("DELETE FROM t WHERE b > 8"), 1);
      EXPECT_THAT(db.rows("SELECT * FROM t"), ElementsAre("2|3", "3|4", "3|1", "2|4"));
      EXPECT_THAT(db.rows("SELECT b FROM t WHERE a = 3 /* why */"), ElementsAre("4", "1"));
      EXPECT_THAT(db.rows("SELECT b FROM t WHERE a = 2 OR b = 4 ORDER BY b"),
                  ElementsAre("3", "4", "4"));
      EXPECT_THAT(db.rows("SELECT x.a, y.b FROM t x, t y WHERE x.b = y.a ORDER BY 2"),
                  ElementsAre("2|1", "2|4"));
    });
    EXPECT_THAT(printed, HasSubstr(line));
  }
}

TEST(StoreConfiguration, FailingModesReportTheirErrors) {
  const struct {
    const char* keys;
    int count;
    const char* text;
  } modes[] = {{"TestMode=5", 1, "END_QUERY error check"},
               {"TestMode=10", 5, "Query has encountered error:4"},
               {"TestMode=15", 1, "AAAEnd."},
               {"TestMode=16", 1, "StartAAA"}};
  for (const auto& [keys, count, text] : modes) {
    Store db(Configuration(keys).options);
    db.execute("CREATE TABLE t (a INTEGER)");
    const support::EngineError error = db.errorOf("INSERT INTO t VALUES (1)");
    EXPECT_EQ(error.count, count) << keys;
    EXPECT_THAT(error.what(), HasSubstr(text));
    EXPECT_EQ(db.read("t.csv"), "") << keys;
  }
}

TEST(StoreConfiguration, TermsCanBeWithheld) {
  const char* sql = "SELECT INFO_TEXT FROM LF_INFO WHERE INFO_NUM IN (39, 42)";
  EXPECT_THAT(Store(Configuration("TestMode=11").options).rows(sql),
              ElementsAre("owner", Not("database")));
  EXPECT_THAT(Store(Configuration("TestMode=12").options).rows(sql),
              ElementsAre(Not("owner"), "database"));
}

TEST(StoreConfiguration, WithMultipleSchemasEachUserSeesHisOwnTables) {
  const Configuration configuration("MultipleSchema=1");
  Store ann(configuration.options, {.user = "Ann", .properties = "sales"});
  support::Connection bob(ann.engine(), {.folder = ann.folder.path(), .user = "Bob"});
  ann.execute("CREATE TABLE t (a INTEGER)");
  ann.execute("INSERT INTO t VALUES (1)");
  EXPECT_EQ(ann.read("ann/t.csv"), "!\"1\"\n");
  EXPECT_EQ(bob.errorOf("SELECT * FROM t").sqlState, "42S02");
  EXPECT_THAT(bob.rows("SELECT * FROM sales.Ann.t"), ElementsAre("1"));
}

TEST(StoreConfiguration, UserDataCanNameTheFieldOfAColumn) {
  const Configuration configuration("ValidateSchemaObjectInUse=1");
  Store db(configuration.options);
  db.execute("CREATE TABLE t (a INTEGER, b INTEGER)");
  db.execute("UPDATE LF_COLUMNS SET LF_USERDATA = '3' WHERE COLUMN_NAME = 'a'");
  db.execute("INSERT INTO t VALUES (1, 2)");
  EXPECT_EQ(db.read("t.csv"), "!\"\",\"2\",\"\",\"1\"\n");
  EXPECT_THAT(db.rows("SELECT * FROM t"), ElementsAre("1|2"));
}

TEST(StoreProcedure, UpdatesOneEmployee) {
  Store db;
  const std::string file = db.folder.write(
      "emp.csv",
      "!\"7\",\"Ann\",\"c\",\"d\",\"10\",\"f\",\"g\"\n!\"8\",\"Bob\",\"\",\"\",\"\",\"\",\"\"\n");
  db.execute("INSERT INTO LF_PROC VALUES ('SCHEMA', 'LFUSER', 'UPDATE_EMP', 3, 0, 1, NULL, 1, '" +
             file + "')");
  for (const char* column : {"'EMPNO', 1, 4", "'ENAME', 1, 12", "'SAL', 1, 8", "'NEWNO', 3, 4"})
    db.execute(
        std::string("INSERT INTO LF_PROCCOLUMNS VALUES ('SCHEMA', 'LFUSER', 'UPDATE_EMP', ") +
        column + ", 'T', 10, 10, 0, 10, 1, NULL, NULL)");
  const std::string printed = printedBy([&] {
    EXPECT_THAT(db.rows("{CALL update_emp(7, 'Anne', 12.5)}"), ElementsAre("7"));
    EXPECT_THAT(db.rows("{CALL update_emp(9, NULL, 1)}"), ElementsAre("9"));
  });
  EXPECT_THAT(
      printed,
      HasSubstr("[CSV IP]Param EMPNO, #1 = <9> Param ENAME, #2 = <NULL> Param SAL, #3 = <1> \n"));
  EXPECT_EQ(db.read("emp.csv"), R"(#"7","Ann","c","d","10","f","g"
!"8","Bob","","","","",""
!"7","Anne","c","d","12.5","f","g"
)");
}

TEST(StoreTrace, TellsWhatHappenedButNoSecret) {
  const platform::TemporaryFolder logs;
  support::EngineOptions options{
      .cacheFolder = logs.path(), .traceFile = logs.pathOf("log"), .traceOption = 4};
  options.config.fetchBlockSize = options.config.cacheBlockRows = 2;
  options.config.cacheMemoryKilobytes = 0;
  Store db(options, {.customProperties = "token=secret;key={a;secret}"});
  for (const char* sql :
       {"CREATE USR ann IDENTIFIED BY secret", "CRATE USER ann IDENTIFIED BY secret",
        "ALTER ann IDENTIFIED BY secret", "CREATE USER ann IDENTIFIED BY a secret",
        "CREATE USER ann IDENTIFED BY secret"}) {
    EXPECT_THAT(db.refusal(sql), Not(HasSubstr("secret")));
  }
  db.execute("CREATE USER ann IDENTIFIED BY my--secret");
  db.execute("CREATE TABLE t (a INTEGER)");
  db.execute("INSERT INTO t VALUES ((3), (1), (2))");
  db.rows("SELECT a FROM t ORDER BY a");
  support::Statement query(db, "SELECT a FROM t");
  db.engine().api().LFDS_cancel(db.handle(), query.handle());
  query.execute();
  query.rows();

  const std::string log = platform::readFile(options.traceFile);
  EXPECT_EQ(log.find("secret"), log.npos);
  for (const char* line : {"ORDER BY will be processed on disk", "marked for Cancel",
                           "cleared of Cancel", "entire result set. NumResRows=1"}) {
    EXPECT_NE(log.find(line), log.npos) << line;
  }
  using std::filesystem::perms;
  EXPECT_EQ(std::filesystem::status(options.traceFile).permissions(),
            perms::owner_read | perms::owner_write);
}

}  // namespace
}  // namespace store
