// Which calls a provider gets while a query runs, and that every query which it starts is ended.
#include "tests/engine/provider/fixture.h"

#include "platform/paths.h"

namespace {

// Runs statements against a scripted test provider and compares the calls that it logs with an
// expected list. Connecting sets up two series, s with 250 rows and u with 25, and a table o whose
// k holds 1, 1, 2 and 99. Tests change the options before they connect, and connect again after a
// further change. Reading the log also empties it, so each expectation covers what happened since
// the one before.
class CallsTest : public ProviderTest {
 protected:
  void connect(const std::string& script) {
    ProviderTest::connect(
        "series s 250; series u 25;" + script,
        {"CREATE TABLE o (id INTEGER, k INTEGER)", "CREATE INDEX o_id ON o (id)",
         "CREATE INDEX o_k ON o (k)", "INSERT INTO o VALUES ((1, 1), (2, 1), (3, 2), (4, 99))"});
  }

  // The calls on tables since the last time, in one line.
  std::string calls() {
    std::string line;
    // Events of other kinds stay out, so a test sees no more than these six.
    for (const std::string& event :
         events({"start", "select", "fetch", "update", "close", "end"})) {
      line += (line.empty() ? "" : ", ") + event;
    }
    return line;
  }
  // Reads the whole result first, so the calls that end the query are in the line as well.
  std::string callsOf(const std::string& sql) {
    rows(sql);
    return calls();
  }
  // Counts the selects of one table, which shows how many outer rows or blocks had to ask for its
  // rows anew.
  size_t selectsOf(const std::string& table, const std::string& sql) {
    rows(sql);
    return events({"select " + table}).size();
  }
};
INSTANTIATE_TEST_SUITE_P(, CallsTest, testing::Values(LIBRARY_FOLDER "/libtest_provider.so"));

TEST_P(CallsTest, ComeInTheOrderOfThePlan) {
  // Without this the planner could swap the tables, and the expected lists depend on the order in
  // FROM.
  options.config.joinInQueryOrder = 1;
  connect("mode search");
  const char* const cases[][2] = {
      {"SELECT id FROM o WHERE 1 = 0", "start o, end o"},
      {"SELECT id FROM o WHERE id = 1 OR id = 2", "start o, select o, end o"},
      {"SELECT id FROM o WHERE id = 1 OR k = 2", "start o, select o, select o, end o"},
      // A change that could move a row from one pass into another is one pass.
      {"UPDATE o SET id = id WHERE id = 1 OR k = 2", "start o, update o, end o"},
      {"SELECT id FROM o WHERE k IN (SELECT half FROM u)",
       "start u, select u, start o, select o, end u, end o"},
      {"SELECT id FROM o WHERE id < 3 AND EXISTS (SELECT x FROM u WHERE half = k)",
       "start o, select o, start u, select u, end u, start u, select u, end u, end o"},
      // Wherever it stands, what is cheap comes first.
      {"SELECT x FROM u WHERE EXISTS (SELECT id FROM o WHERE k = half) AND half = 1",
       "start u, select u, start o, select o, end o, start o, select o, end o, end u"},
      // The second outer row has the key of the first.
      {R"(SELECT id, label FROM o, u WHERE u.num = k)",
       "start o, start u, select o, select u, select u, select u, end o, end u"},
      // A NULL row can't meet the next ON.
      {R"(SELECT id FROM o LEFT JOIN u ON u.num = k LEFT JOIN s ON s.half = u.half WHERE id = 4)",
       "start o, start u, start s, select o, select u, end o, end u, end s"},
  };
  // In the last case the row with k 99 finds no match in u, so u.half is NULL and s is started and
  // ended without a select. In the join before it, the four outer rows have three different keys
  // and make three selects of u.
  for (const auto& [sql, expected] : cases) EXPECT_EQ(callsOf(sql), expected) << sql;
}

TEST_P(CallsTest, OfABlockJoinAreOneForEachBlock) {
  options.config.joinInQueryOrder = 1;
  const std::string join = "SELECT u.x, s.x FROM u, s WHERE s.half = u.half";
  connect("mode blockjoin");
  // The 25 outer rows go out in three blocks, with one select of s for each.
  EXPECT_EQ(selectsOf("s", join), 3u);
  // The further condition is no equality, and here each of the 25 outer rows needs its own select.
  EXPECT_EQ(selectsOf("s", join + " AND s.x > u.x"), 25u);
  connect("mode tablerowset");
  // The rows of a single select are kept and serve all outer rows.
  EXPECT_EQ(selectsOf("s", join), 1u);
  // A row set that outgrows its memory serves its block only.
  options.config.cacheMemoryKilobytes = 1;
  connect("mode tablerowset");
  EXPECT_EQ(selectsOf("s", join), 3u);
  // However often s is asked, the join must stay whole: 25 rows of u with two matches each are 50.
  EXPECT_EQ(rows(join).size(), 50u);
}

// A provider that can look nothing up is asked for all its rows, once.
TEST_P(CallsTest, OfATableWithoutLookupsServeAllOuterRows) {
  options.config.joinInQueryOrder = 1;
  // Block joins are supported, even on other conditions than equality, but the comparison
  // operators are withdrawn. So s can't be narrowed down by a key.
  connect(
      "mode fetch; support BLOCK_JOIN; info ALLOW_BLOCK_JOIN_ON_NON_EQUAL_COND 1;"
      "support -OP_EQUAL; support -OP_GREATER; support -OP_SMALLER; support -OP_BETWEEN");
  // Four shapes that depend on the outer row: EXISTS, a count, an outer join with OR, and a join
  // beside a subquery. A select for each row or block would give more than 1.
  for (const char* sql :
       {"SELECT x FROM u WHERE EXISTS (SELECT * FROM s WHERE s.half = u.half)",
        "SELECT x FROM u WHERE num > (SELECT COUNT(*) FROM s WHERE s.num > u.num)",
        "SELECT u.x FROM u LEFT JOIN s ON s.num = u.num OR s.half = u.num",
        "SELECT u.x FROM u, s WHERE s.half = u.half AND EXISTS (SELECT * FROM o WHERE k = u.num)"})
    EXPECT_EQ(selectsOf("s", sql), 1u) << sql;
  // One row is enough.
  EXPECT_EQ(callsOf("SELECT id FROM o WHERE EXISTS (SELECT * FROM s WHERE num > 5)"),
            "start s, select s, start o, select o, close s, end s, end o");
}

TEST_P(CallsTest, OfACursorComeWhenItsRowsAreNeeded) {
  connect("mode fetch");
  Statement statement(*database, "SELECT x FROM s");
  EXPECT_EQ(statement.execute(), 100);
  // The select has already delivered these 100 rows, so reading them causes no further call.
  for (int row = 0; row < 100; ++row) ASSERT_TRUE(statement.fetch());
  EXPECT_EQ(calls(), "start s, select s");
  // Row 101 is the first that the provider still holds, and it brings the next block.
  ASSERT_TRUE(statement.fetch());
  EXPECT_EQ(calls(), "fetch s");
  // 150 rows have not been fetched yet, so the first run is closed and ended before the new one
  // starts.
  statement.execute();
  EXPECT_EQ(calls(), "close s, end s, start s, select s");
  // The 250 rows come as 100, 100 and 50, which takes two fetches after the select. Nothing is
  // left with the provider then, so there is no close.
  EXPECT_EQ(statement.rows().size(), 250u);
  EXPECT_EQ(calls(), "fetch s, fetch s, end s");
}

// The provider refuses a query that is started twice, or ended while it holds rows.
TEST_P(CallsTest, EndEveryQueryAfterAFailureAndTheStatementRunsAgain) {
  // Blocks of one row make many fetches, so that an error can strike in the middle of a result.
  options.config.fetchBlockSize = 1;
  options.config.joinInQueryOrder = 1;
  connect("mode search+fetch");
  Statement statement(*database,
                      "SELECT s.x FROM s, u WHERE u.half = s.half AND s.half IN (SELECT k FROM o) "
                      "AND EXISTS (SELECT id FROM o WHERE k = u.half)");
  statement.execute();
  const Strings expected = statement.rows();
  // The values 1 and 2 of k are found in both series. Each has two rows in s and two in u, so the
  // result has 2 * 2 * 2 = 8 rows.
  ASSERT_EQ(expected.size(), 8u);
  for (const std::string place : {"start u", "select s", "row u, after 30", "fetch u, after 2",
                                  "select o, after 2", "end o", "end s"}) {
    script("at " + place + ", error");
    // Depending on the place, the error comes from executing or only from reading the rows, so
    // both stand in one expression.
    EXPECT_THROW((statement.execute(), statement.rows()), support::EngineError) << place;
    // The same statement runs again without being prepared anew. A query left open by the failure
    // would make the provider refuse this start.
    statement.execute();
    EXPECT_EQ(statement.rows(), expected) << place;
  }
}

TEST_P(CallsTest, DoNotBeginWhenAConstantFails) {
  connect("mode search");
  for (const char* sql :
       {"SELECT id FROM o WHERE k + 1 / 0 = 1", "UPDATE o SET k = MOD(1, 0) WHERE id = 0"}) {
    // 22012 is the SQLSTATE for a division by zero. The update fails too, although no row has id
    // 0.
    EXPECT_THAT(errorOf(sql), HasSubstr("22012")) << sql;
    EXPECT_EQ(calls(), "") << sql;
  }
  // A constant in a branch of CASE may fail only when a row gets there, and the row with id 1
  // takes the other branch.
  EXPECT_THAT(rows("SELECT CASE WHEN id = 1 THEN 7 ELSE 1 / 0 END FROM o WHERE id = 1"),
              ElementsAre("7"));
}

TEST_P(CallsTest, CloseTheRowsThatACancelLeavesWithTheProvider) {
  connect("mode fetch");
  Statement statement(*database, "SELECT x FROM s");
  statement.execute();
  statement.check(api().LFDS_cancel(database->handle(), statement.handle()));
  EXPECT_THROW(statement.rows(), support::EngineError);
  // What is left must not pass for the end of the result.
  EXPECT_THROW(statement.fetch(), support::EngineError);
  statement.execute();
  // The log is read once for both runs. It shows that the first was closed and ended before the
  // second started.
  EXPECT_EQ(calls(), "start s, select s, close s, end s, start s, select s");
}

TEST_P(CallsTest, OfAProcedureMayFillTheDiskCache) {
  const platform::TemporaryFolder cache;
  options.cacheFolder = cache.path();
  // Two kilobytes are too few for the 250 rows, so the procedure's result has to go to disk.
  options.config.cacheMemoryKilobytes = 2;
  connect("procedure p, rows s");
  EXPECT_EQ(rows("{CALL p}"), rows("SELECT * FROM s"));
  // With a folder that doesn't exist the same call must fail, which proves that the result does
  // use the disk.
  options.cacheFolder = cache.pathOf("missing");
  connect("procedure p, rows s");
  EXPECT_THAT(errorOf("{CALL p}"), HasSubstr("Error initializing the disk cache"));
}

TEST(ProviderTrace, CountsTheRowsThatACallDelivered) {
  // Declared before the database, so the folder is removed only after the database is closed.
  const platform::TemporaryFolder logs;
  support::ScratchDatabase db({.providerModule = LIBRARY_FOLDER "/libtest_provider.so",
                               .traceFile = logs.pathOf("log"),
                               .traceOption = 2},
                              {.properties = "series s 37"});
  db.rows("SELECT half FROM s");
  EXPECT_NE(platform::readFile(logs.pathOf("log")).find("ResultRows=37"), std::string::npos);
}

}  // namespace
