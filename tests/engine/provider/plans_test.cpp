// What the engine's plans make of a provider: the order and the number of its calls.
#include "tests/engine/provider/fixture.h"

namespace {

// Runs queries against the test provider and checks its log for how the engine planned them: the
// join order, the number of selects, the index and steps handed over, and statements passed on
// whole. A test sets the engine's options first, because connect() reads them when it opens a new
// database with the given script. It then runs SQL and reads the log through events(), which moves
// past all the lines it reads, matching or not, so each check must ask for all the kinds it needs
// in one call.
class Plans : public ProviderTest {
 protected:
  // The tables in the order of their first calls.
  std::string orderOf(const std::string& sql) {
    // Drops what earlier statements logged, so that the order comes from this query alone.
    events();
    rows(sql);
    std::string order;
    for (const std::string& event : events({"select"})) {
      // The last character of a select event stands for the table, so this works for one-letter
      // names. Repeated calls for an inner table add nothing: selects of c, a, a give "ca".
      if (order.find(event.back()) == order.npos) order += event.back();
    }
    return order;
  }
};
ON_BOTH_WIDTHS(Plans);

TEST_P(Plans, TablesAreAskedForInTheChosenOrder) {
  const Strings tables = {
      "CREATE TABLE a (id INTEGER PRIMARY KEY, x INTEGER)",
      "CREATE TABLE b (id INTEGER PRIMARY KEY, x INTEGER)",
      "CREATE TABLE c (x INTEGER, y INTEGER)",
      "CREATE TABLE d (x INTEGER, y INTEGER)",
      "CREATE TABLE e (x INTEGER)",
      "INSERT INTO d VALUES (1, 1)",
      "INSERT INTO e VALUES (1)",
      "CREATE TABLE f (a INTEGER REFERENCES a (id), b INTEGER REFERENCES b (id), x INTEGER)",
      "INSERT INTO a VALUES (1, 1)",
      "INSERT INTO b VALUES (1, 1)",
      "INSERT INTO c VALUES (1, 1)",
      "INSERT INTO f VALUES (1, 1, 1)"};
  options.config.joinOrderUsingSearchCondition = -1;  // or it would overrule the provider
  // c is written first, but the condition on a's primary key makes a come first: "ac". The hint in
  // the second case and joinInQueryOrder at the end both turn this into "ca".
  const std::string keyed = "SELECT 1 FROM c, a WHERE c.x = a.x AND a.id = 1";
  const std::string referring = "SELECT 1 FROM f, a WHERE f.a = a.id";
  const std::string star = "SELECT 1 FROM a, b, f WHERE f.a = a.id AND f.b = b.id";
  // Each case holds provider options, a query and the expected order. Pairs that share a query
  // show what one option decides: the referenced table a comes before f until JOINORDER_USING_FKEY
  // is 0, which leaves the written order "fa".
  for (const auto& [script, sql, order] :
       {std::tuple<std::string, std::string, std::string>{"", keyed, "ac"},
        {"", keyed + " HINT JOIN (c, a)", "ca"},
        {"", star + " AND b.id = 1", "bfa"},
        {"option JOINORDER_USING_SEARCHCONDITION 0", star + " AND b.id = 1", "abf"},
        {"", referring, "af"},
        {"option JOINORDER_USING_FKEY 0", referring, "fa"},
        {"option JOINORDER_USING_STARJOIN 1", star, "fab"},
        {"", "SELECT 1 FROM b, c WHERE b.id = c.x", "cb"},
        {"", "SELECT 1 FROM c, d, e WHERE c.x = e.x AND e.x = d.x", "ced"},
        {"", "SELECT 1 FROM c LEFT JOIN a ON c.x = a.x AND a.id = 1", "ca"}}) {
    // The options are part of the connect properties, so each case needs a new connection and
    // creates its tables again.
    connect("mode index;" + script, tables);
    EXPECT_EQ(orderOf(sql), order) << script << ": " << sql;
  }
  options.config.joinInQueryOrder = 1;
  connect("mode index", tables);
  EXPECT_EQ(orderOf(keyed), "ca");
}

TEST_P(Plans, JoinsSaveCalls) {
  // With 20 outer rows, blocks of 4 make 20 / 4 = 5 calls for the inner table in blockjoin mode. A
  // scan takes one call per outer row, and a search takes 10, the number of different values of
  // o.half.
  options.config.joinBlockSize = 4;
  for (const auto& [mode, calls] : {std::pair{"scan", 20},
                                    {"search", 10},
                                    {"blockjoin", 5},
                                    {"tablerowset", 1},
                                    {"joinrowsets", 0}}) {
    connect("series o 20; series i 50; mode " + std::string(mode));
    // half is num / 2 without the remainder, so the outer rows hold 0 to 9 twice each. All 20 find
    // a partner, and the sum is 2 * 45 = 90, whichever mode does the join.
    EXPECT_THAT(rows("SELECT COUNT(*), SUM(i.num) FROM o LEFT JOIN i ON i.num = o.half"),
                ElementsAre("20|90"));
    EXPECT_EQ(events({"select i"}).size(), calls) << mode;
  }
}

TEST_P(Plans, TheProviderGetsTheBestIndexAndTheStepsItMayTake) {
  connect("mode index+steps; series s 9",
          {"CREATE TABLE t (a INTEGER, b INTEGER)", "CREATE INDEX one ON t (a)",
           "CREATE INDEX two ON t (a, b)"});
  rows("SELECT * FROM t WHERE a = 1 AND b IN (2, 3)");
  // Index two covers the conditions on both a and b, while one covers a alone.
  EXPECT_THAT(events({"using"}), ElementsAre("using two"));
  // The nine rows have half from 0 to 4. Row 8 alone has 4, and of rows 6 and 7, which share 3,
  // the first one read is returned.
  EXPECT_THAT(rows("SELECT TOP 2 num FROM s ORDER BY half DESC"), ElementsAre("8", "6"));
  EXPECT_THAT(events({"by", "top"}), ElementsAre("by steps s", "top 2"));
  // The count of 2 needs both rows of the first group, so the provider hears of the steps but not
  // of the limit.
  EXPECT_THAT(rows("SELECT TOP 1 half, COUNT(*) FROM s GROUP BY half"), ElementsAre("0|2"));
  EXPECT_THAT(events({"by", "top"}), ElementsAre("by steps s"));
  // The order is by an expression, so the provider is asked for a plain scan and gets no limit, as
  // the row wanted is the last of the nine.
  EXPECT_THAT(rows("SELECT TOP 1 num FROM s ORDER BY 0 - num"), ElementsAre("8"));
  EXPECT_THAT(events({"by", "top"}), ElementsAre("by scan s"));
}

// This provider reads no blanks and no exponents in the DECIMALs that it compares.
TEST_P(Plans, ANumberReachesTheProviderAsAPlainDecimal) {
  connect("mode lists", {"CREATE TABLE t (m DECIMAL(20, 8))", "INSERT INTO t VALUES (5)",
                         "CREATE TABLE codes (code VARCHAR(9))",
                         "INSERT INTO codes VALUES ((' 5'), ('5   '), ('05'), ('5e0'))"});
  // The hint reads codes first, so each text is turned into a number that the provider compares
  // with m. All four spellings must arrive as 5.
  EXPECT_THAT(rows("SELECT code FROM codes, t WHERE m = code HINT JOIN QUERY ORDER"),
              testing::SizeIs(4));
  EXPECT_EQ(database->execute("INSERT INTO t SELECT code FROM codes"), 4);
  Statement query(*database, "SELECT m FROM t WHERE m > ? AND m < ?");
  // Both bounds are given with exponents. The upper one has 17 digits before the point, more than
  // the 12 that m can hold, and must still compare correctly. All five rows, the first one and the
  // four inserted, lie between the bounds.
  query.bind(0, "2e-05", LFDS_TYPE_DOUBLE);
  query.bind(1, "1.2345678901234568e+16", LFDS_TYPE_DOUBLE);
  query.execute();
  EXPECT_THAT(query.rows(), testing::SizeIs(5));
}

TEST_P(Plans, ARowThatSeveralPassesFindIsChangedOnce) {
  connect("mode search", {"CREATE TABLE t (a INTEGER, b INTEGER, num INTEGER)",
                          "CREATE INDEX ta ON t (a)", "CREATE INDEX tb ON t (b)",
                          "INSERT INTO t VALUES (1, 1, 0)", "INSERT INTO t VALUES (1, 5, 0)"});
  // The row (1, 1) meets both conditions and can be found through either index, but counts once: 2
  // rows, not 3.
  EXPECT_EQ(database->execute("UPDATE t SET num = num + 1 WHERE a = 1 OR b = 1"), 2);
  // Setting b to 1 makes the row that was (1, 5) match the second condition after the first has
  // already found it. It must not be changed again, so num ends at 2 in both rows, one step per
  // statement.
  EXPECT_EQ(database->execute("UPDATE t SET a = 2, b = 1, num = num + 1 WHERE a = 1 OR b = 1"), 2);
  EXPECT_THAT(rows("SELECT num FROM t"), ElementsAre("2", "2"));
}

TEST_P(Plans, APassThroughConnectionGetsEveryStatementWhole) {
  for (const std::string engineFinishes : {"1", "0"}) {
    SCOPED_TRACE(engineFinishes);
    connect("series s 5; support PASSTHROUGH_QUERY; option POST_PROCESSING " + engineFinishes,
            {"CREATE TABLE t (a INTEGER, b VARCHAR(9))"});
    // The columns are listed in reverse, so parameter 0 is b and parameter 1 is a.
    Statement insert(*database, "INSERT INTO t (b, a) VALUES (?, ?)");
    for (const char* number : {"1", "2", "3", "9"}) {
      insert.bind(0, "x");
      insert.bind(1, number);
      EXPECT_EQ(insert.execute(), 1);
    }
    // This turns 2 and 3 into 3 and 4. The delete then removes 1 and finds no 7, which leaves 3, 4
    // and 9 for the queries below.
    EXPECT_EQ(database->execute("UPDATE t SET a = a + 1, b = NULL WHERE a BETWEEN 2 AND 3"), 2);
    EXPECT_EQ(database->execute("DELETE FROM t WHERE a IN (1, 7)"), 1);
    // s ends at 4, so 9 has no partner and its label is NULL.
    EXPECT_THAT(rows("SELECT a + 1, label FROM t LEFT JOIN s ON num = a ORDER BY a DESC"),
                ElementsAre("10|NULL", "5|row 4", "4|row 3"));
    EXPECT_THAT(rows("SELECT TOP 1 num, b FROM s INNER JOIN t ON num = a WHERE NOT (half < 2)"),
                ElementsAre("4|NULL"));
    // A start event would fail this too, since it does not begin with "by passthrough".
    EXPECT_THAT(events({"by", "start"}), testing::Each(testing::StartsWith("by passthrough")));
    EXPECT_THAT(rows("SELECT COUNT(*) FROM LF_TABLES WHERE table_name = 't'"), ElementsAre("1"));
    EXPECT_THAT(rows("SELECT 1 + 1"), ElementsAre("2"));
    // The grouped query and the unions below are checked only with POST_PROCESSING 1.
    if (engineFinishes == "0") continue;
    // The subquery counts 3 and 4, so a group needs two rows. The group of half 2 holds just row 4
    // and drops out.
    EXPECT_THAT(rows("SELECT half, COUNT(*) FROM s GROUP BY half HAVING COUNT(*) >= (SELECT "
                     "COUNT(*) FROM t INNER JOIN s ON num = a)"),
                ElementsAre("0|2", "1|2"));
    // TOP 1 limits the first branch alone, giving 3 before the 0, 1 and 2 of the second. ORDER BY
    // 1 then sorts the whole union.
    const std::string all = "SELECT TOP 1 a FROM t UNION ALL SELECT num FROM s WHERE num < 3";
    EXPECT_THAT(rows(all), ElementsAre("3", "0", "1", "2"));
    EXPECT_THAT(rows(all + " ORDER BY 1"), ElementsAre("0", "1", "2", "3"));
  }
}

}  // namespace
