// The rule of it all: wherever its tables lie, a query has the rows that it has on the built-in
// store. The queries are those on which the databases disagree with the engine or with each other.
#include <functional>
#include <random>
#include <regex>

#include "tests/engine/distributed/fixture.h"

namespace {

// One entry for each table, in the order a, b, c, so that the index of an entry is also the index
// of its home in a Layout. The rows are chosen for their edges: a NULL in each column of a but its
// id, b.a_id = 9 that no row of a has, and 0.30000000000000004, which a conversion by 15 digits
// would make 0.3.
const Texts kTables[] = {
    {"CREATE TABLE a (id INTEGER, m INTEGER, x DOUBLE PRECISION, s VARCHAR(20), d DATE)",
     "INSERT INTO a VALUES (1, 7, 0.30000000000000004, 'Ann', '2020-01-31')",
     "INSERT INTO a VALUES (2, -7, 2.5, 'ann', '2021-06-01')",
     "INSERT INTO a VALUES (3, NULL, NULL, NULL, NULL)",
     "INSERT INTO a VALUES (4, 2, 1e300, 'O''N 佐藤 {d} ?', '1999-12-31')",
     "INSERT INTO a VALUES (5, 2, 3, '12', '2020-01-31')"},
    {"CREATE TABLE b (id INTEGER, a_id INTEGER, m INTEGER, s VARCHAR(20))",
     "INSERT INTO b VALUES (1, 1, 1, 'Ann')", "INSERT INTO b VALUES (2, 1, 2, 'x')",
     "INSERT INTO b VALUES (3, 4, NULL, 'O''N 佐藤 {d} ?')",
     "INSERT INTO b VALUES (4, NULL, 2, NULL)", "INSERT INTO b VALUES (5, 9, 7, 'x')"},
    {"CREATE TABLE c (id INTEGER, b_id INTEGER, p NUMERIC(6, 2))",
     "INSERT INTO c VALUES (1, 1, 2.5)", "INSERT INTO c VALUES (2, 3, 2)",
     "INSERT INTO c VALUES (3, 3, 1.25)", "INSERT INTO c VALUES (4, NULL, NULL)"}};

// No rows are written beside the queries, since the built-in store gives them. A new query with
// ORDER BY must leave no ties open, because its rows are then compared in the order in which they
// come. Without those words the rows are sorted first, so their order is free.
const char* const kQueries[] = {
    "SELECT * FROM a",
    "SELECT (m + id) * 2, m - -1, id - (m - 1), -m, m / 2, x / 2, m * 1.5 FROM a",
    "SELECT -x * 0 FROM a",
    "SELECT id FROM a WHERE m / 2 = 3 OR m / 2 = -3",
    "SELECT id FROM a WHERE 1 / (m - 2) = 0",
    "SELECT id FROM a WHERE 1 / (m - 2) = 0 AND s LIKE 'ann'",
    "SELECT id FROM a WHERE 1 / (m - 2) = 0 OR id = id",
    "SELECT id FROM a WHERE x = 0.30000000000000004 OR x = 1e300",
    "SELECT id FROM a WHERE m > 1.5 AND m < '7'",
    "SELECT id FROM a WHERE s = 12 OR s = 'O''N 佐藤 {d} ?' OR s = 'a\\'",
    "SELECT s + '!' FROM a WHERE s + 'x' = 'Annx'",
    "SELECT 'a\\ ', CASE m WHEN 2 THEN '\\ ' END FROM a",
    "SELECT id FROM a WHERE s LIKE 'AN%'",
    "SELECT id, d + 1 FROM a WHERE d + INTERVAL '1' DAY = {d '2020-02-01'}",
    "SELECT id FROM a WHERE d >= '2020-01-31' AND d < {ts '2021-06-01 00:00:01'}",
    "SELECT id FROM a WHERE d BETWEEN CAST('2020-01-31' AS TIMESTAMP) AND NOW()",
    "SELECT id FROM a WHERE d > CAST('2020-01-30 23:00:00' AS TIMESTAMP) OR NOW() < d",
    "SELECT id FROM a WHERE (m = 2 AND LENGTH(s) = 2) OR (m = 7 AND LENGTH(s) = 3)",
    "SELECT id FROM a WHERE m NOT IN (7, NULL) OR m NOT BETWEEN -1 AND 6",
    "SELECT id FROM a WHERE id > 1 AND s NOT BETWEEN 'B' AND 'b'",
    "SELECT CASE WHEN m > 2 THEN 'big' WHEN m IS NULL THEN NULL ELSE s END, CASE m WHEN 2 THEN 1 "
    "END FROM a",
    "SELECT m, id FROM a ORDER BY m, id DESC",
    "SELECT id FROM a ORDER BY x DESC",
    "SELECT TOP 2 id FROM a ORDER BY m + id DESC, 1",
    "SELECT TOP 2 UPPER(s) FROM a WHERE id > 0 AND (m = 2 OR id > 9 AND m = CAST('x' AS INTEGER))",
    "SELECT COUNT(*), COUNT(m), COUNT(DISTINCT m), SUM(-m), MIN(s), MAX(d), MIN(x) FROM a",
    "SELECT COUNT(*), SUM(m), AVG(m) FROM a WHERE id > 9",
    "SELECT AVG(m), AVG(-id) FROM b",
    "SELECT s FROM b GROUP BY s HAVING AVG(m) = 4",
    "SELECT s, AVG(m) FROM b GROUP BY s ORDER BY 2, 1 DESC",
    "SELECT m FROM b GROUP BY m ORDER BY COUNT(*) DESC, m",
    "SELECT DISTINCT COUNT(*) FROM b WHERE s LIKE '%' GROUP BY s",
    "SELECT COUNT(*) FROM b WHERE s LIKE 'X'",
    "SELECT DISTINCT m FROM a ORDER BY m DESC",
    "SELECT m FROM a UNION SELECT m FROM b UNION ALL SELECT id FROM c ORDER BY 1",
    "SELECT a.id, b.id FROM a, b WHERE a.id = b.a_id",
    "SELECT a.id, b.id FROM a, b WHERE a.s = b.s AND a.m > b.m",
    "SELECT a.id, b.id FROM a JOIN b ON a.m < b.m",
    "SELECT COUNT(*) FROM a, b, c",
    "SELECT p.id, q.id FROM a p, a q WHERE p.m = q.m AND p.id + 1 = q.id",
    "SELECT a.id, b.id FROM a LEFT JOIN b ON a.id = b.a_id AND b.m = 2",
    "SELECT a.id, b.id FROM a LEFT JOIN b ON a.id = b.a_id AND a.m = 7",
    "SELECT a.id, b.id FROM a LEFT JOIN b ON a.id = b.a_id AND b.s LIKE 'X'",
    "SELECT a.id, b.id FROM a LEFT JOIN b ON ABS(a.m) + ABS(a.m) > b.m",
    "SELECT a.id, b.id FROM a LEFT JOIN b ON b.m < CASE b.id WHEN 1 THEN a.m ELSE a.m END",
    "SELECT a.id FROM a LEFT JOIN b ON a.id = b.a_id WHERE b.m IS NULL",
    "SELECT a.id, b.id FROM a LEFT JOIN b ON a.id = b.a_id WHERE b.m = 2",
    "SELECT a.id, b.id, c.id FROM a LEFT JOIN b ON a.id = b.a_id LEFT JOIN c ON c.b_id = b.id",
    "SELECT a.id, b.id, c.id FROM a LEFT JOIN b ON a.id = b.a_id JOIN c ON c.b_id = b.id",
    "SELECT a.id, b.id, c.id FROM a JOIN b ON a.id = b.a_id + 0 LEFT JOIN c ON c.b_id = b.id AND "
    "c.id > a.id",
    "SELECT a.id, b.id, c.id FROM a, b LEFT JOIN c ON c.b_id = b.id WHERE a.m = b.m",
    "SELECT a.id, b.id, c.id FROM c, a, b WHERE b.id = c.b_id (+) AND a.m = b.m",
    "SELECT a.s, COUNT(b.id) FROM a LEFT JOIN b ON a.id = b.a_id GROUP BY a.s ORDER BY 2, 1",
    "SELECT id FROM a WHERE id IN (SELECT a_id FROM b)",
    "SELECT id FROM a WHERE id NOT IN (SELECT a_id FROM b)",
    "SELECT id FROM a WHERE m NOT IN (SELECT m FROM b WHERE id > 9)",
    "SELECT id FROM a WHERE m NOT IN (SELECT s FROM b WHERE id < 3)",
    "SELECT id FROM a WHERE m = (SELECT MAX(m) FROM b) AND m NOT IN (SELECT id FROM c)",
    "SELECT id FROM a WHERE m = (SELECT MAX(m) FROM b) AND m <> ALL (SELECT id FROM c)",
    "SELECT id FROM a WHERE id IN (SELECT TOP 1 a_id FROM b WHERE a_id = 1 OR a_id = 4)",
    "SELECT id FROM a WHERE id IN (SELECT a_id FROM b UNION SELECT b_id FROM c)",
    "SELECT id FROM a WHERE id IN (SELECT a_id FROM b) OR s LIKE '1%'",
    "SELECT id FROM a WHERE m > ALL (SELECT id FROM c) OR id < ANY (SELECT b_id FROM c)",
    "SELECT id FROM a WHERE m > ALL (SELECT m FROM b WHERE id > 9)",
    "SELECT id FROM c WHERE EXISTS (SELECT * FROM c d WHERE d.p > ALL (SELECT e.id - 9 FROM b e, b "
    "f, "
    "b g, b h WHERE EXISTS (SELECT * FROM b WHERE id = 1)))",
    "SELECT id FROM a WHERE m > ANY (SELECT m FROM b WHERE id > 9)",
    "SELECT id FROM a WHERE m = (SELECT m FROM b)",
    "SELECT id FROM a WHERE id > (SELECT AVG(m) FROM b WHERE id < 3)",
    "SELECT id FROM a WHERE NOT EXISTS (SELECT * FROM b WHERE b.a_id = a.id)",
    "SELECT id FROM a WHERE m > (SELECT MIN(m) FROM a z WHERE z.id > a.id)",
    "SELECT id FROM a WHERE NOT EXISTS (SELECT * FROM b WHERE ABS(b.m) = ABS(a.m) AND b.id < 9)",
    "SELECT id FROM a WHERE m > (SELECT MIN(b.m) FROM b WHERE UPPER(b.s) = UPPER(a.s))",
    "SELECT id FROM a WHERE EXISTS (SELECT * FROM b WHERE UPPER(b.s) = UPPER(a.s) AND b.m <> a.m "
    "AND "
    "b.id > 1)",
    "SELECT id FROM a WHERE id <> (SELECT TOP 1 a_id FROM b WHERE b.m + 0 = a.m)",
    "SELECT a.id FROM a, b WHERE a.id = b.a_id AND EXISTS (SELECT 1 FROM c WHERE c.b_id = b.id AND "
    "c.id < a.id)",
    "SELECT t.m, b.id FROM (SELECT m, COUNT(*) AS k FROM a GROUP BY m) t, b WHERE t.k = b.m",
    "SELECT id FROM a WHERE 1 = 2 OR NULL IS NULL",
    "SELECT id, p * 2 - id, p / 5 FROM c WHERE p > 1.25 AND p + 0.5 <> id",
    "SELECT SUM(p), MAX(p), COUNT(DISTINCT p) FROM c",
    "SELECT CAST(x * -1 * 0 AS VARCHAR(9)) FROM a",
    "SELECT a.id, c.id FROM a, c WHERE a.x = c.p OR a.m = c.p",
    "SELECT a.id, c.id FROM a, c WHERE a.m = c.p",
};

// The rows, in order only if the query asks for it. A failure on the data is an outcome too; any
// other differs from connection to connection.
Texts outcome(support::Connection& connection, const std::string& sql) {
  // Both connections pass through the same steps, so a failure must become a value that can be
  // compared, not an exception that ends the test at the first query.
  try {
    Texts rows = connection.rows(sql);
    // Zeros at the end of a fraction are a matter of the column's type, and SQLite has no decimals.
    static const std::regex kZeros(R"((\.\d*[1-9])0+\b|\.0+\b)");
    // So 2.50 becomes 2.5, and 2.00 becomes 2, because the second alternative leaves $1 empty. A
    // number without a point, such as 10, keeps its zero, and so does 2.05, where the zero is not
    // at the end of a word.
    for (std::string& row : rows) row = std::regex_replace(row, kZeros, "$1");
    // The words are looked for anywhere in the text, so an ORDER BY within a subquery would also
    // keep the rows unsorted.
    if (sql.find("ORDER BY") == sql.npos) std::ranges::sort(rows);
    return rows;
  } catch (const support::EngineError& error) {
    // An SQLSTATE of a class that begins with 2, such as 22 for a division by zero, comes from the
    // data. The other test finds `m = (SELECT m FROM b)`, whose subquery has five rows. It minds
    // capitals, so `= (SELECT MAX(m)` is not excused.
    const bool expected = error.sqlState.starts_with("2") || sql.find("= (SELECT m") != sql.npos;
    // The address of the connection makes this text unlike that of the other connection. A query
    // that both refuse with the same message therefore still fails the comparison, and a mistake
    // in a query can't pass for agreement.
    return {expected ? "fails"
                     : std::string(error.what()) + std::to_string(uintptr_t(&connection))};
  }
}

// One round of the test: where the tables lie and how the client connects. The numbers in `homes`
// are indexes into kNames, `settings` goes to the sections of the list of databases, and
// `configuration` becomes the text of lfsql.ini.
struct Layout {
  std::array<int, 3> homes;  // of a, b and c
  const char* settings = "";
  const char* configuration = "";
};

// Fills the built-in store once, then moves the three tables from layout to layout and compares
// the outcome of each query on both sides. There are 16 layouts: seven that spread the tables over
// databases, and three for each database that holds them all.
TEST_F(Distributed, QueriesHaveTheRowsOfTheBuiltInStore) {
  // It lives through all the layouts and is only read after it is filled, so its rows are the
  // fixed measure for each of them.
  support::ScratchDatabase store;
  for (const Texts& table : kTables) {
    for (const std::string& sql : table) store.execute(sql);
  }
  // The first three keep all tables apart, and each table visits each database once. In the next
  // three b and c lie together, and in the last a and c do, so that a join can be within one
  // database while the third table is elsewhere.
  std::vector<Layout> layouts = {{{0, 1, 2}}, {{1, 2, 0}}, {{2, 0, 1}}, {{0, 1, 1}},
                                 {{1, 2, 2}}, {{2, 0, 0}}, {{0, 2, 0}}};
  // The three layouts of one home must stay neighbours in the list, since the loop below builds
  // the tables anew only when `homes` differs from the layout before.
  for (const int home : {0, 1, 2}) {
    layouts.push_back({{home, home, home}, "SqlSyntaxType=1"});
    layouts.push_back({{home, home, home},
                       "SqlSyntaxType=3\nUseUnicodeLiteralPrefix=1",
                       "[DQP]\nTranslationMode=0"});
    layouts.push_back({{home, home, home}, "SqlSyntaxType=4", "[DQP]\nPushdownMode=0"});
  }
  // These must be set before connect, which makes the engine from `options`. With blocks of two,
  // the five rows of a or b can't come in one, so the passage from block to block is tried even on
  // tables as small as these.
  options.config.joinBlockSize = 2;
  options.config.fetchBlockSize = 2;
  // Some old clients ask for this, and x = NULL then means x IS NULL.
  servers().execute("pg", {"ALTER ROLE test SET transform_null_equals = on"});
  for (size_t number = 0; number < layouts.size(); ++number) {
    const auto& [homes, settings, configuration] = layouts[number];
    // Layouts 7, 8 and 9, for example, all have the homes {0, 0, 0}: the tables are made for 7 and
    // stay for the other two. This holds only as long as no query in kQueries changes a row.
    if (number == 0 || homes != layouts[number - 1].homes) {
      // connect would close the old connection too, but only after the tables had been dropped
      // under it. In the first round there is none, and reset does nothing.
      connection.reset();
      servers().clear();
      // Table i goes to the database homes[i]: with {1, 2, 0}, a lies in kNames[1], b in kNames[2]
      // and c in kNames[0].
      for (size_t i = 0; i < homes.size(); ++i) servers().execute(kNames[homes[i]], kTables[i]);
    }
    // Each layout needs an engine of its own, even where the tables stay, because the settings and
    // the configuration are given when it is made. It must also come after the ALTER ROLE, which
    // PostgreSQL applies only to sessions that begin later.
    connect(servers().sections(settings), configuration);
    for (const char* sql : kQueries) {
      EXPECT_EQ(outcome(*connection, sql), outcome(store, sql))
          << sql << "\nin " << testing::PrintToString(homes) << ' ' << settings << ' '
          << configuration;
    }
  }
}

// Two texts are equal if they are written alike, whatever a column's language takes for equal, and
// whoever compares them.
TEST_F(Distributed, ATextConditionFindsTheSameRowsWhereverItIsComputed) {
  // Pairs that some collation takes for equal or sorts unlike their bytes: other capitals, an
  // umlaut and its bare letter, ß and ss, a hyphen that may be skipped, and 9 and 10, which sort
  // differently as numbers. None has a quote, so `word` needs no escapes.
  const Texts words = {"K\u00F6ln", "k\u00F6ln", "K\u00D6LN",   "\u00C4rmel", "Arm", "arm",
                       "Zug",       "de Vries",  "stra\u00DFe", "strasse",    "a-b", "ab",
                       "Ab",        "9",         "10",          "x"};
  // With a fixed seed each run of the same program makes the same conditions, so a failure can be
  // repeated. A new call of `random`, or another order of the calls, changes all the conditions
  // after it.
  std::mt19937 random(1);
  const auto any = [&](const Texts& texts) { return texts[random() % texts.size()]; };
  const auto word = [&] { return "'" + any(words) + "'"; };
  Texts values;
  // 32 rows, in which s goes through the words twice and r is drawn. r is NULL where i is a
  // multiple of 9, that is in rows 0, 9, 18 and 27. k is 1 throughout, so that the join with `one`
  // keeps each row exactly once.
  for (size_t i = 0; i < 2 * words.size(); ++i)
    values.push_back("(" + std::to_string(i) + ", 1, '" + words[i % words.size()] + "', " +
                     (i % 9 ? word() : "NULL") + ")");
  // It is a std::function because the condition within AND or OR calls it again. That ends soon:
  // one call in ten makes two more, which is 0.2 on average. The sign $ stands for the table until
  // `on` puts a name there.
  const std::function<std::string()> condition = [&]() -> std::string {
    const std::string column = any({"s", "r"});
    switch (random() % 10) {
      case 0: return column + " IN (" + word() + ", " + word() + ")";
      case 1: return column + " NOT IN (" + word() + ", " + word() + ")";
      case 2: return column + any({" ", " NOT "}) + "BETWEEN " + word() + " AND " + word();
      case 3: return "CASE " + column + " WHEN " + word() + " THEN 1 ELSE 0 END = 1";
      case 4:
        // s is never NULL, so NOT IN has an answer for this list. With r in its place, one NULL in
        // the list would make NOT IN true for no row.
        return column + any({" IN ", " NOT IN "}) + "(SELECT s FROM $ WHERE s < " + word() + ")";
      // MAX passes over the NULLs of r. If no r is less than the word, the subquery is NULL and
      // the condition finds nothing, on either side.
      case 5: return column + " = (SELECT MAX(r) FROM $ WHERE r < " + word() + ")";
      // The brackets keep the two conditions together wherever the result is put. Without them an
      // OR in here would come apart beside the AND of the queries below.
      case 6: return "(" + condition() + any({" AND ", " OR "}) + condition() + ")";
      case 7: return "s" + any({" = ", " < ", " <> "}) + "r";
      // The cases 8 and 9 both come here, so two conditions in ten are plain comparisons, and two
      // of the five operators are an equals sign.
      default: return column + any({" = ", " = ", " <> ", " < ", " >= "}) + word();
    }
  };
  Texts queries, changes;
  // Each of the 60 conditions gives one change and six queries, that is 60 changes and 360
  // queries, and the six fixed ones after the loop make 366.
  for (int i = 0; i < 60; ++i) {
    const std::string given = condition();
    // k is 1 already, so the change leaves the table as it was for the next one. What can be
    // compared is the number of rows that it reports, which is the number that the condition
    // found.
    changes.push_back("UPDATE $ SET k = 1 WHERE " + given);
    // No text is longer than 99, so the OR adds no row. It only puts a function beside the
    // comparison, which may change who computes the whole. The LIKE narrows the rows, on top of
    // whatever the condition finds.
    for (const std::string& where :
         {given, given + " OR LENGTH(s) > 99", given + " AND s LIKE 'k%'"}) {
      queries.push_back("SELECT id FROM $ WHERE " + where);
      // `one` lies in another database than the table, so this form of the condition is tried
      // within a join across two databases. Its single row has k = 1 and so removes nothing.
      queries.push_back("SELECT id FROM $, one WHERE one.k = $.k AND (" + where + ")");
    }
  }
  for (const char* query :
       {"SELECT s, COUNT(*) FROM $ GROUP BY s HAVING s < 'b' OR COUNT(*) > 2",
        "SELECT DISTINCT s FROM $", "SELECT DISTINCT s FROM $ ORDER BY s",
        "SELECT COUNT(DISTINCT s), MIN(s), MAX(r) FROM $", "SELECT COUNT(*) FROM $ GROUP BY s, r",
        "SELECT x.id, y.id FROM $ x, $ y WHERE x.s = y.r AND x.id < 9"})
    queries.push_back(query);

  const auto on = [](const std::string& table, std::string sql) {
    // The loop ends because no table name has a $ in it. `sql` is a copy, so the query in the list
    // keeps its signs for the next table.
    for (size_t at; (at = sql.find('$')) != sql.npos;) sql.replace(at, 1, table);
    return sql;
  };
  const auto rowsOf = [](support::Connection& connection, const std::string& sql) {
    Texts rows = connection.rows(sql);
    // The sort makes the two sides comparable, whose order is free without ORDER BY. It also means
    // that the order of the one query that has an ORDER BY is not what is compared here.
    std::ranges::sort(rows);
    return rows;
  };
  support::ScratchDatabase store;
  store.execute("CREATE TABLE t (id INTEGER, k INTEGER, s VARCHAR(20), r VARCHAR(20))");
  store.execute("CREATE TABLE one (k INTEGER)");
  store.execute("INSERT INTO one VALUES (1)");
  for (const std::string& row : values) store.execute("INSERT INTO t VALUES " + row);
  // A database comes up several times because the collation belongs to the columns, so the table
  // must be made anew for each. Some of these ignore capitals, some also umlauts, and BINARY
  // compares bytes as the expected result does.
  for (const auto& [name, collation] : {std::pair<std::string, std::string>{"pg", R"("de-x-icu")"},
                                        {"pg", R"("en-x-icu")"},
                                        {"maria", "utf8mb4_german2_ci"},
                                        {"maria", "latin1_swedish_ci"},
                                        {"maria", "utf8mb4_general_ci"},
                                        {"lite", "BINARY"},
                                        {"lite", "NOCASE"}}) {
    servers().clear();
    const std::string type = " VARCHAR(20) COLLATE " + collation;
    // Only s has an index, so that a database can find a value of s by the order of its collation,
    // while it has to look at each r.
    Texts setup = {"CREATE TABLE t (id INTEGER, k INTEGER, s" + type + ", r" + type + ")",
                   "CREATE INDEX by_s ON t (s)"};
    for (const std::string& row : values) setup.push_back("INSERT INTO t VALUES " + row);
    servers().execute(name, setup);
    // It must be a database other than that of t, or the join would not cross databases. For pg
    // and maria that is lite, and for lite it is pg.
    servers().execute(name == "lite" ? "pg" : "lite",
                      {"CREATE TABLE one (k INTEGER)", "INSERT INTO one VALUES (1)"});
    connect(servers().sections());
    for (const std::string& query : queries)
      EXPECT_EQ(rowsOf(*connection, on("t", query)), rowsOf(store, on("t", query)))
          << query << " by " << collation;
    // The changes come after the queries, but neither disturbs the other, as k keeps its value.
    // The store and the database must report the same count.
    for (const std::string& change : changes)
      EXPECT_EQ(connection->execute(on("t", change)), store.execute(on("t", change)))
          << change << " by " << collation;
    // The store ignores blanks at the end of a text, but nobody else here does.
    servers().execute(name, {"INSERT INTO t VALUES (99, 1, 'Zug ', 'Zug')"});
    // Row 99 differs in s from 'Zug' only by a blank at its end. It exists in the database alone,
    // so it must come after all the comparisons with the store, and its answer is stated here. The
    // second condition is true for no further row and only moves the comparison.
    for (const char* where : {"s = 'Zug'", "s = 'Zug' OR LENGTH(s) > 99", "s = r", "s IN ('Zug')"})
      EXPECT_THAT(rows(std::string("SELECT id FROM t WHERE id = 99 AND (") + where + ")"),
                  testing::IsEmpty())
          << where << " by " << collation;
  }
}

// But some columns are declared so, and then nobody is missing whose address has other capitals in
// another database.
TEST_F(Distributed, AColumnThatIgnoresCaseDoesSoBesideAnyText) {
  // The bracket stays open on purpose, and CREATE COLLATION below closes it after `deterministic =
  // false`. By level 2, ICU tells accents apart but not capitals. Only a collation that is not
  // deterministic lets PostgreSQL take two different byte strings for equal.
  const std::string collation = "\"none\" (provider = icu, locale = 'und-u-ks-level2', ";
  // `mail` is a domain over a domain over CITEXT, so its behaviour shows only to who follows both
  // steps to the base type. Its CHECK also refuses the empty text.
  servers().execute("pg", {"CREATE EXTENSION citext", "CREATE DOMAIN address AS CITEXT",
                           "CREATE DOMAIN mail AS address CHECK (VALUE <> '')",
                           "CREATE COLLATION " + collation + "deterministic = false)"});
  // The first address has a partner in t only if capitals are ignored, and the second has none at
  // all. The counts below rest on this.
  const std::string rowsOfOther = " VALUES (1, 'ANNA@x.org'), (2, 'carl')";
  for (const std::string name : kNames)
    servers().execute(name, {"CREATE TABLE other (id INTEGER, mail VARCHAR(20))",
                             "INSERT INTO other" + rowsOfOther});
  for (const std::string type : {"CITEXT", "mail", "VARCHAR(20) COLLATE \"none\""}) {
    // Two rows with k = 1 differ in capitals alone, and the row with k = 2 is like no address in
    // `other`. A comparison by bytes would thus find one or none of the first two, where 2 is
    // expected.
    servers().execute("pg",
                      {"DROP TABLE IF EXISTS t", "CREATE TABLE t (k INTEGER, mail " + type + ")",
                       "INSERT INTO t VALUES (1, 'Anna@x.org'), (1, 'anna@x.org'), (2, 'b')"});
    // The table was made anew with another type for the column, so each type begins with a new
    // connection.
    connect(servers().sections());
    for (const std::string where :
         {"mail = 'ANNA@X.ORG'", "mail = 'ANNA@X.ORG' OR LENGTH(mail) > 99",
          "IFNULL(mail, '') = 'ANNA@X.ORG'", "IFNULL(mail, '') = 'ANNA@X.ORG' OR LENGTH(mail) > 99",
          "mail IN ('c', 'anna@X.org')", "mail <> 'B'", "mail NOT IN ('B', 'c')", "mail < 'B'",
          "mail BETWEEN 'ANN' AND 'aO'", "CASE mail WHEN 'ANNA@x.org' THEN 1 END = 1",
          "CASE WHEN k < 9 THEN mail ELSE 'none' END = 'ANNA@X.ORG'",
          "CASE WHEN k < 9 THEN mail ELSE CAST(k AS VARCHAR) END = 'ANNA@X.ORG'",
          "DECODE(k, 1, mail, 2, 'none') = 'ANNA@X.ORG'"})
      EXPECT_THAT(rows("SELECT COUNT(*) FROM t WHERE " + where), testing::ElementsAre("2"))
          << where << " of " << type;
    // The two spellings form one group, and b the other. The same query follows with a condition
    // on LENGTH, so that the grouping is also tried behind a function.
    EXPECT_THAT(rows("SELECT COUNT(*) FROM t GROUP BY mail"), testing::SizeIs(2)) << type;
    EXPECT_THAT(rows("SELECT COUNT(*) FROM t WHERE LENGTH(mail) > 0 GROUP BY mail"),
                testing::SizeIs(2))
        << type;
    // The two spellings are equal to the column and share the least place, and the one that was
    // inserted first is expected.
    EXPECT_THAT(rows("SELECT MIN(mail), MAX(mail) FROM t"), testing::ElementsAre("Anna@x.org|b"))
        << type;
    EXPECT_THAT(rows("SELECT k FROM t GROUP BY k HAVING MAX(mail) = 'ANNA@X.ORG'"),
                testing::ElementsAre("1"))
        << type;
    // The value of a parameter is not in the text of the query, so the comparison without regard
    // to capitals has to reach it by another way than the literals above.
    support::Statement query(*connection, "SELECT k FROM t WHERE mail = ?");
    query.bind(0, "ANNA@x.org");
    query.execute();
    EXPECT_THAT(query.rows(), testing::ElementsAre("1", "1")) << type;
    for (const std::string name : kNames) {
      SCOPED_TRACE(type + " beside a text of " + name);
      const std::string o = name + ".other o";
      // The column stands on either side of the equals sign and the tables in either order, since
      // the rule must not depend on which text comes first. Row 1 of `other` meets both spellings,
      // which gives 2 each time. In the LEFT JOIN, `o.id = 1` drops the rows without a partner.
      for (const std::string& from :
           {"t, " + o + " WHERE t.mail = o.mail", o + ", t WHERE t.mail = o.mail",
            "t, " + o + " WHERE o.mail = t.mail", o + ", t WHERE o.mail = t.mail",
            "t LEFT JOIN " + o + " ON o.mail = t.mail WHERE o.id = 1",
            "t WHERE mail IN (SELECT mail FROM " + o + ")",
            "t WHERE EXISTS (SELECT * FROM " + o + " WHERE o.mail = t.mail)",
            "t WHERE mail = (SELECT mail FROM " + o + " WHERE id = 1)"})
        EXPECT_THAT(rows("SELECT COUNT(*) FROM " + from), testing::ElementsAre("2")) << from;
      for (const std::string where : {"mail NOT IN (SELECT mail FROM t)",
                                      "NOT EXISTS (SELECT * FROM t WHERE t.mail = o.mail)",
                                      "mail <> ALL (SELECT mail FROM t) OR LENGTH(mail) > 99"})
        EXPECT_THAT(rows("SELECT id FROM " + o + " WHERE " + where), testing::ElementsAre("2"))
            << where;
      // Only what a database compares in the same way does it delete by.
      EXPECT_EQ(connection->execute("DELETE FROM t WHERE mail NOT IN (SELECT mail FROM " + o + ")"),
                1);
      // The DELETE before took b away, the one address that `other` lacks. It is put back so that
      // the next database finds the three rows again.
      EXPECT_EQ(connection->execute("INSERT INTO t VALUES (2, 'b')"), 1);
      // HYC00 is the SQLSTATE of ODBC for a feature that is not implemented. The refusal must
      // leave the table whole, since the next statement deletes one row of it.
      EXPECT_THAT(errorOf("DELETE FROM " + name + ".other WHERE mail NOT IN (SELECT mail FROM t)"),
                  testing::HasSubstr("HYC00"));
      // The way round the refusal: the addresses are compared in a SELECT, and the DELETE goes by
      // id, about which all the databases agree. It takes carl alone.
      EXPECT_EQ(connection->execute("DELETE FROM " + name + ".other WHERE id IN (SELECT id FROM " +
                                    o + " WHERE mail NOT IN (SELECT mail FROM t))"),
                1);
      // `other` is made only once, before the loop over the types, so what was deleted has to
      // return for the types that follow.
      EXPECT_EQ(connection->execute("INSERT INTO " + name + ".other VALUES (2, 'carl')"), 1);
    }
  }
}

// Also of letters beyond ASCII, whether the text beside it is narrow, as SQLite's, or wide.
TEST_F(Distributed, AColumnThatIgnoresCaseDoesSoForAllLetters) {
  // SØREN and Søren differ in Ø and ø too, which a change of capitals within ASCII would leave
  // unequal.
  servers().execute("pg", {"CREATE COLLATION \"none\" (provider = icu, locale = 'und-u-ks-level2', "
                           "deterministic = false)",
                           "CREATE TABLE t (name VARCHAR(20) COLLATE \"none\")",
                           "INSERT INTO t VALUES ('SØREN'), ('Bo')"});
  for (const std::string name : kNames)
    servers().execute(name, {"CREATE TABLE other (id INTEGER, name VARCHAR(20))",
                             "INSERT INTO other VALUES (1, 'Søren'), (2, 'Zoë')"});
  connect(servers().sections());
  for (const std::string name : kNames) {
    // Each condition asks which names of `other` have no like in t. Søren has one, so Zoë with id
    // 2 remains. In the UNION a plain 'x' comes first, which must not decide how the names after
    // it are compared.
    for (const std::string where :
         {"name NOT IN (SELECT name FROM t)", "name <> (SELECT name FROM t WHERE name <> 'Bo')",
          "name NOT IN (SELECT 'x' FROM t UNION SELECT name FROM t)",
          "name <> ALL (SELECT name FROM t) OR LENGTH(name) > 99",
          "NOT EXISTS (SELECT * FROM t WHERE t.name = o.name)"})
      EXPECT_THAT(rows("SELECT id FROM " + name + ".other o WHERE " + where),
                  testing::ElementsAre("2"))
          << where << " in " << name;
    // Whichever query of a UNION is first.
    const std::string ofOther = "SELECT name FROM " + name + ".other", ofT = "SELECT name FROM t";
    // Both orders are tried because the type of a UNION could otherwise be taken from its first
    // query alone, once a plain text and once the column that ignores capitals.
    for (const auto& [first, second] : {std::pair(ofOther, ofT), {ofT, ofOther}}) {
      // Four names go in, and three come out: Søren and SØREN are one, beside Zoë and Bo.
      EXPECT_THAT(rows(first + " UNION " + second), testing::SizeIs(3)) << first;
      const std::string all = "(" + first + " UNION ALL " + second + ")";
      EXPECT_THAT(rows("SELECT COUNT(*) FROM " + all + " u GROUP BY name"), testing::SizeIs(3))
          << first;
      // UNION ALL keeps both spellings as rows of their own, and a third spelling finds them both.
      EXPECT_THAT(rows("SELECT name FROM " + all + " u WHERE name = 'søren'"), testing::SizeIs(2))
          << first;
    }
  }
}

// Which its cache of what a correlated subquery has found would take for one.
TEST_F(Distributed, TwoCodesThatMariaDbTakesForEqualHaveTheirOwnAnswers) {
  // To this collation the three codes in k are equal, and so all would share the answer found for
  // AB1, for which a row exists in a.
  servers().execute(
      "maria", {"CREATE TABLE k (code VARCHAR(9) COLLATE utf8mb4_general_ci)",
                "CREATE TABLE a (code VARCHAR(9) COLLATE utf8mb4_general_ci)",
                "INSERT INTO k VALUES ('AB1'), ('ab1'), ('Ab1')", "INSERT INTO a VALUES ('AB1')"});
  connect(servers().sections());
  // Written alike is only AB1, so the other two have no partner and are returned. `code = 'x'` is
  // true for none and adds nothing to the rows.
  EXPECT_THAT(rows("SELECT code FROM k WHERE NOT EXISTS (SELECT * FROM a WHERE a.code = k.code) OR "
                   "code = 'x'"),
              testing::UnorderedElementsAre("ab1", "Ab1"));
}

// Takes each database in turn: writes one row through parameters, reads it back as text, and then
// finds it again by the same values, so that a value changed on either way would show.
TEST_F(Distributed, ValuesOfEveryTypeGoThereAndBack) {
  // 9010 bytes in UTF-8: the last characters take two, three, four and one. The backslash at the
  // very end would swallow the closing quote in a language that takes it for an escape.
  const std::string longText = std::string(9000, 'x') + "ø佐𝄞\\";
  for (const std::string name : kNames) {
    const std::string bytes = name == "pg" ? "BYTEA" : "BLOB";
    // A DATETIME of MariaDB without a number keeps whole seconds only, and the .125 below would be
    // lost.
    const std::string stamp = name == "maria" ? "DATETIME(3)" : "TIMESTAMP";
    servers().execute(name, {"CREATE TABLE t (id SMALLINT, big BIGINT, exact NUMERIC(12,3), x "
                             "DOUBLE PRECISION, yes BOOLEAN, d DATE, "
                             "clock TIME, stamp " +
                             stamp + ", s TEXT, data " + bytes + ")"});
    connect(servers().sections());
    const std::string table = name + ".t";
    support::Statement insert(*connection,
                              "INSERT INTO " + table + " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
    // Nine values for the first nine parameters, and the tenth is bound apart as bytes. The BIGINT
    // is beyond what a DOUBLE holds exactly, and the date lies before 1900.
    const Texts values = {
        "1",     "-9223372036854775807", "-123456789.125", "0.1234567890123456",
        "1",     "1899-12-31",           "23:59:58",       "2024-02-29 13:05:09.125",
        longText};
    for (size_t i = 0; i < values.size(); ++i) insert.bind(i, values[i]);
    // 702 bytes. The length 2 has to be given, since the zero byte would otherwise end the text
    // before it began.
    insert.bind(9, std::string("\0\xFF", 2) + std::string(700, 'A'), LFDS_TYPE_VARBINARY);
    insert.execute();
    connection->execute("INSERT INTO " + table + " (id) VALUES (2)");
    // An empty text is not NULL, and the third row expected below shows it as nothing between two
    // bars.
    connection->execute("INSERT INTO " + table + " (id, s) VALUES (3, '')");

    std::string first;
    for (const std::string& value : values) first += value + "|";
    // Bytes come back as 0x and two hexadecimal digits each. An A is 41, so the 700 of them follow
    // the first two bytes as 700 times 41.
    first += "0x00FF";
    for (int i = 0; i < 700; ++i) first += "41";
    EXPECT_THAT(rows("SELECT * FROM " + table + " ORDER BY id"),
                testing::ElementsAre(first, "2|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL",
                                     "3|NULL|NULL|NULL|NULL|NULL|NULL|NULL||NULL"))
        << name;
    support::Statement query(*connection,
                             "SELECT id FROM " + table +
                                 " WHERE big = ? AND exact = ? AND x = ? AND yes = ? AND d = ? "
                                 "AND clock = ? AND stamp = ? AND s = ? AND id < ?");
    // values[0] is the id, which this query doesn't compare with equals, so each value goes to the
    // parameter one place before its own: values[1] to 0 and values[8] to 7.
    for (size_t i = 1; i < values.size(); ++i) query.bind(i - 1, values[i]);
    // Were 1.5 cut to the type of the SMALLINT column, id < 1 would find no row.
    query.bind(8, "1.5");
    query.execute();
    EXPECT_THAT(query.rows(), testing::ElementsAre("1")) << name;
    // The CAST to TIME drops the half second, so the result is 23:59:58 and equals the stored
    // time.
    EXPECT_THAT(rows("SELECT id FROM " + table +
                     " WHERE clock = CAST({ts '2024-02-29 23:59:58.5'} AS TIME)"),
                testing::ElementsAre("1"))
        << name;
  }
}

// From PostgreSQL to MariaDB, on to SQLite and back, with rows long and short in turn. Some are
// longer than a driver's or our own buffers, or than the longest text that is sent.
TEST_F(Distributed, LongTextsAndBytesArriveWholeInEveryRow) {
  const std::string columns = "(id INTEGER, s TEXT, few VARCHAR(100), data ";
  // 201 rows, of which s grows with i * i up to 40,000 characters or 120,000 bytes, and data up to
  // 80,000 bytes. The remainders by 9, 101 and 7 put NULLs and short values between the long ones,
  // so that a remnant of a long value in a short row would show.
  servers().execute(
      "pg", {"CREATE TABLE t " + columns + "BYTEA)",
             "INSERT INTO t SELECT i, CASE i % 9 WHEN 0 THEN NULL ELSE repeat('佐', i * i) END, "
             "repeat('Ø', i % 101), CASE i % 7 WHEN 0 THEN NULL ELSE decode(repeat('00ff', i * i), "
             "'hex') END FROM generate_series(0, 200) i",
             "CREATE TABLE back " + columns + "BYTEA)"});
  // A TEXT of MariaDB ends at 65,535 bytes, which is too short for the longest rows, so the
  // columns are of the MEDIUM types.
  servers().execute("maria", {"CREATE TABLE m (id INTEGER, s MEDIUMTEXT, few VARCHAR(100), data "
                              "MEDIUMBLOB)"});
  servers().execute("lite", {"CREATE TABLE l " + columns + "BLOB)"});
  connect(servers().sections());
  // The order is a chain, as each step reads what the step before has filled. A value damaged
  // anywhere on the way is still damaged in `back`.
  for (const char* step : {"m SELECT * FROM t", "l SELECT * FROM m", "back SELECT * FROM l"})
    EXPECT_EQ(connection->execute(std::string("INSERT INTO ") + step), 201) << step;
  servers().execute("pg", {"CREATE VIEW same AS SELECT * FROM t INTERSECT SELECT * FROM back"});
  connect(servers().sections());
  // INTERSECT takes two NULLs for equal and removes doubles, of which there are none since the ids
  // differ. So 201 means that each row came back as it left.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM same"), testing::ElementsAre("201"));
  // s is NULL where i is a multiple of 9, which is 23 times from 0 to 198, and a NULL joins with
  // nothing: 201 - 23 = 178. The other texts differ in length, so each meets only its own copy.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM m, l WHERE m.s = l.s"), testing::ElementsAre("178"));
}

// What the databases' drivers would pad, cut, narrow or saturate on the way.
TEST_F(Distributed, DriversChangeNoValueInSilence) {
  // The values wait for particular conversions: 'ab' is shorter than CHAR(5), é is one character
  // of two bytes, and the greatest BIGINT plus the 1 of the second row is more than 64 bits hold.
  const Texts table = {"CREATE TABLE t (id INTEGER, c CHAR(5), s VARCHAR(20), big BIGINT)",
                       "INSERT INTO t VALUES (1, 'ab', 'a', 9223372036854775807)",
                       "INSERT INTO t VALUES (2, 'é', 'b', 1)"};
  for (const std::string name : kNames) servers().execute(name, table);
  // 4294967295 is the greatest OID and would be -1 in a signed integer. `twins` has two columns
  // that differ only in capitals, and the array of `tags` is a text of more than 300 characters.
  servers().execute(
      "pg", {"CREATE TABLE prices (cents NUMERIC(9, 2), bare NUMERIC, vast NUMERIC(500, 400), "
             "picture OID)",
             "INSERT INTO prices VALUES (2, 0.123456789, 1.25, 4294967295)",
             "CREATE TABLE twins (\"A\" INTEGER, a INTEGER)", "CREATE TABLE tags (words TEXT[])",
             "INSERT INTO tags VALUES (ARRAY[repeat('a', 300)])"});
  // SQLite keeps whatever it is given when the declared type doesn't fit, so an INTEGER here can
  // hold 0.5, '' or 'NA'. 9007199254740993 is 2^53 + 1, which no DOUBLE holds. In `odd`, abs of
  // the least integer fails as soon as it is computed.
  servers().execute(
      "lite", {"CREATE TABLE loose (untyped, exact DECIMAL(9, 2))",
               "INSERT INTO loose VALUES (5, 9.5), (6, 10.5), (5.0, NULL)",
               "CREATE TABLE clock (ms INTEGER, user BIGINT UNSIGNED)",
               "INSERT INTO clock VALUES (1700000000000, 7)", "CREATE TABLE halves (x INTEGER)",
               "INSERT INTO halves VALUES (0.5), (1.5)",
               "CREATE TABLE sales (id, region UUID, price MONEY)",
               "INSERT INTO sales VALUES (9007199254740993, 'N', 95), (1, 'S', "
               "1000), (2, 'E', 200), (3, 'W', '')",
               "CREATE TABLE ages (k INTEGER, age INTEGER, born DATE, income DOUBLE)",
               "INSERT INTO ages VALUES (1, 30, '1994-02-28', 2.5), (2, '', '', ''), "
               "(3, 50, '1974-02-28', 3), (4, NULL, NULL, NULL)",
               "CREATE TABLE marks (mark INTEGER, k INTEGER, seen TIMESTAMP)",
               "INSERT INTO marks VALUES ('NA', 1, 'NA'), (1, 2, '2024-02-29 13:05:09')",
               "CREATE TABLE visits (day DATE, k INTEGER)",
               "INSERT INTO visits VALUES ('2024-02-29', 2), ('2024-02-29 00:00:00', 1), "
               "('2024-03-01', 0)",
               "CREATE TABLE holidays (day DATE, name VARCHAR(4), port SMALLINT)",
               "INSERT INTO holidays VALUES ('2024-02-29', 'Leap day', 50000)",
               "CREATE VIEW odd AS SELECT region, abs(-9223372036854775807 - 1) AS x FROM sales",
               "CREATE VIEW sums AS SELECT region, SUM(price) AS \"𝄞\" FROM sales "
               "GROUP BY region"});
  // The greatest value of each unsigned type, each of them beyond the signed type of the same
  // width.
  servers().execute(
      "maria",
      {"CREATE TABLE tops (t TINYINT UNSIGNED, s SMALLINT UNSIGNED, "
       "m MEDIUMINT UNSIGNED, i INTEGER UNSIGNED, b BIGINT UNSIGNED)",
       "INSERT INTO tops VALUES (255, 65535, 16777215, 4294967295, "
       "18446744073709551615)",
       "CREATE TABLE `MØDE` (`DØGN` INTEGER)", "INSERT INTO `MØDE` VALUES (7)",
       "CREATE TABLE floats (f FLOAT(7, 2))", "INSERT INTO floats VALUES (12345.67), (0.1)",
       "CREATE TABLE keyed (id INTEGER AUTO_INCREMENT PRIMARY KEY)"});
  connect(servers().sections());
  using testing::ElementsAre;
  for (const std::string name : kNames) {
    SCOPED_TRACE(name);
    const std::string t = name + ".t";
    // PostgreSQL gives a CHAR(5) with blanks up to its length, and 'ab' must still equal the 'ab'
    // of a database that gives none. é must match as well, so both rows are found.
    EXPECT_THAT(rows("SELECT COUNT(*) FROM pg.t p JOIN " + t + " q ON p.c = q.c"),
                ElementsAre("2"));
    EXPECT_THAT(rows("SELECT MIN(c) FROM " + t), ElementsAre("ab"));
    // The low byte of U+0127 is a quote.
    const std::string hostile = " WHERE s = N'𝄞ħ OR ħħ=ħ'";
    // All of `hostile` after WHERE is one comparison with a text that no row has. If its
    // characters were cut to their low bytes, each ħ would be a quote and the condition would
    // become true for all rows.
    EXPECT_THAT(rows("SELECT id FROM " + t + " \"𝄞Ģ\"" + hostile), ElementsAre());
    connection->execute("DELETE FROM " + t + hostile);
    // The DELETE with the same condition must have found nothing either, so both rows are still
    // there.
    EXPECT_THAT(rows("SELECT COUNT(*) FROM " + t), ElementsAre("2"));
    // 9223372036854775807 + 1 has to be an error, not the greatest value again or a negative one.
    EXPECT_THROW(rows("SELECT SUM(big) FROM " + t), support::EngineError);

    support::Statement query(*connection, "SELECT id FROM " + t + " WHERE s = ?");
    query.bind(0, std::string("a\0x", 3));
    // Cut at the zero byte, the text would be 'a' and find row 1. The comma puts both calls into
    // one expression, as the error may come from the execution or from the reading.
    EXPECT_THROW((query.execute(), query.rows()), support::EngineError);
  }
  EXPECT_THAT(rows("SELECT cents / 3, bare + 1, vast, picture FROM prices"),
              ElementsAre("0.666666666667|1.123456789|1.25|4294967295"));
  // 6 / 7 * 1000, where the division comes first and is endless. The digits that it gets are
  // multiplied by 2000 afterwards, so too few of them would show in the result.
  EXPECT_THAT(rows("SELECT 3 / 7.0 * cents * 1000 FROM prices"), ElementsAre("857.14285714285714"));
  // One row of each table takes part, so the sum is the value itself, with all nine places.
  EXPECT_THAT(rows("SELECT SUM(bare) FROM prices, lite.t WHERE id = 1"),
              ElementsAre("0.123456789"));
  // Only `bare` is given, so `cents` is NULL in the new rows. That keeps them out of the source of
  // the second INSERT and lets the next query tell them from the first row.
  for (const std::string item : {"cents / 7", "cents / 3 * 3"})
    connection->execute("INSERT INTO prices (bare) SELECT " + item +
                        " FROM prices WHERE cents = 2");
  // 2 / 7 has 24 places, and 2 / 3 * 3 is exactly 2, not a row of nines.
  EXPECT_THAT(rows("SELECT bare FROM prices WHERE cents IS NULL ORDER BY 1"),
              ElementsAre("0.285714285714285714285714", "2"));
  // '5' finds both 5 and 5.0, and of their rows one has NULL in `exact`, which sorts first.
  EXPECT_THAT(rows("SELECT exact FROM loose WHERE untyped = '5' ORDER BY 1"),
              ElementsAre("NULL", "9.5"));
  // As texts, 9.5 would be greater than 10.5.
  EXPECT_THAT(rows("SELECT MAX(exact) FROM loose"), ElementsAre("10.5"));
  EXPECT_THAT(rows("SELECT DISTINCT untyped FROM loose ORDER BY 1"), ElementsAre("5", "6"));
  // The price '' of W must not count as more than 100, though SQLite places any text above any
  // number. The view is asked as well, since its sum has no declared type to go by. As texts, 1000
  // would also come before 200.
  for (const char* table : {"price FROM sales WHERE price", "\"𝄞\" FROM sums WHERE \"𝄞\""}) {
    EXPECT_THAT(rows("SELECT region, " + std::string(table) + " > 100 ORDER BY 2"),
                ElementsAre("E|200", "S|1000"));
  }
  // Each condition is true for row 3 alone. Row 2 has empty texts for its values, which SQLite
  // would put above 40 and, as a text, before 1980.
  for (const std::string condition :
       {"age > 40", "age <> 30", "NOT age BETWEEN 1 AND 40", "born < {d '1980-01-01'}",
        "age = (SELECT MAX(age) FROM ages)"})
    EXPECT_THAT(rows("SELECT k FROM ages WHERE " + condition), ElementsAre("3")) << condition;
  // An empty text in a column of numbers counts as a missing value, so row 2 is found beside the
  // real NULL of row 4.
  EXPECT_THAT(rows("SELECT k FROM ages WHERE age IS NULL ORDER BY k"), ElementsAre("2", "4"));
  // With ABS, which stays here, the engine reads the columns themselves.
  for (const char* condition : {"", "WHERE ABS(k) > 0 "}) {
    // ABS(k) > 0 is true for each row, so the answers must be the same with it and without it.
    const std::string ages = " FROM ages " + std::string(condition);
    EXPECT_THAT(
        rows("SELECT age, born, income" + ages + "ORDER BY age DESC"),
        ElementsAre("50|1974-02-28|3", "30|1994-02-28|2.5", "NULL|NULL|NULL", "NULL|NULL|NULL"));
    // The empty text and the NULL form one group, not two.
    EXPECT_THAT(rows("SELECT age, COUNT(*)" + ages + "GROUP BY age ORDER BY 1"),
                ElementsAre("NULL|2", "30|1", "50|1"));
    EXPECT_THAT(rows("SELECT DISTINCT age" + ages), testing::SizeIs(3));
    EXPECT_THAT(rows("SELECT MAX(age)" + ages), ElementsAre("50"));
    EXPECT_THAT(rows("SELECT MIN(born)" + ages), ElementsAre("1974-02-28"));
  }
  for (const char* missing :
       {"age = ''", "income IN (1, ' ')", "age < '2024-01-05'", "IFNULL(age, '') = ''",
        "k IN (SELECT k FROM (SELECT DISTINCT k, age FROM ages) x WHERE age = '')"}) {
    // Such a text can't be a value of the column. A DELETE must not guess what was meant, so it
    // fails before it removes a row, and the table is used on below.
    EXPECT_THAT(errorOf("DELETE FROM ages WHERE " + std::string(missing)),
                testing::HasSubstr("is not a number."));
  }
  std::string nested = "SELECT id AS k FROM pg.t";
  // Each level uses k three times and wraps the level before. To put the expression in the place
  // of each k would make 3^20 copies, about 3.5 billion, so it must not be unfolded. The value
  // stays what it was, since k + k - k is k.
  for (int i = 0; i < 20; ++i) nested = "SELECT DISTINCT k + k - k AS k FROM (" + nested + ") x";
  EXPECT_THAT(rows(nested + " WHERE k = 1"), ElementsAre("1"));
  support::Statement younger(*connection, "DELETE FROM ages WHERE income < ?");
  // The error may come from the binding or from the execution, so both stand in one expression.
  EXPECT_THROW((younger.bind(0, std::string("2024-01-05")), younger.execute()),
               support::EngineError);
  // The list holds a missing age, so NOT IN is unknown where k isn't found, and no row is counted.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM ages WHERE k NOT IN (SELECT age FROM ages)"),
              ElementsAre("0"));
  // Here the list is 1, 2, 3, 4 without a NULL, but the ages of rows 2 and 4 are missing and can't
  // be said to be outside it. 30 and 50 are.
  EXPECT_THAT(rows("SELECT k FROM ages WHERE age NOT IN (SELECT k FROM ages) ORDER BY k"),
              ElementsAre("1", "3"));
  // Two missing ages don't join with each other, so only rows 1 and 3 meet themselves. The second
  // text brings in one row from another database, which multiplies nothing but takes the join out
  // of SQLite.
  for (const std::string other : {"", ", pg.t WHERE id = 1"})
    EXPECT_THAT(rows("SELECT a.k FROM ages a JOIN ages b ON a.age = b.age" + other + " ORDER BY 1"),
                ElementsAre("1", "3"));
  // Only 30 and 50 count: the sum is 80 and the mean is 40. If the empty text were 0, COUNT would
  // be 3 and the mean less than 27.
  EXPECT_THAT(rows("SELECT COUNT(age), AVG(age), SUM(age) + 1, MAX(age) + 1, AVG(age * 2), "
                   "AVG(CASE WHEN k < 4 THEN age END) FROM ages "
                   "HAVING SUM(age) < 90 AND MAX(age) < 90"),
              ElementsAre("2|40|81|51|80|40"));
  // A text that is no number, as R writes a missing one, is greater than any to SQLite, or 0.
  servers().execute("lite", {"UPDATE ages SET age = 'NA', born = 'NA' WHERE k = 2"});
  // Row 2 now holds NA. SQLite would find it greater than 40 and would compute NA + 1 as 1, which
  // is not 31, so each condition would return row 2 as well if left to SQLite's rules.
  for (const char* condition : {"age > 40", "age + 1 <> 31", "age = (SELECT MAX(age) FROM ages)"})
    EXPECT_THAT(rows("SELECT k FROM ages WHERE " + std::string(condition)), ElementsAre("3"));
  // Unlike the empty text, NA is not taken for a missing value here.
  EXPECT_THAT(rows("SELECT k FROM ages WHERE age IS NULL"), ElementsAre("4"));
  // `mark` holds a text in one row, but nobody asks for the column, so it must not make the query
  // fail.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM marks WHERE ABS(k) > 0"), ElementsAre("2"));
  for (const char* test : {"", " AND ABS(m.k) > 0"}) {
    EXPECT_THAT(rows("SELECT k FROM ages WHERE EXISTS (SELECT * FROM marks m, pg.t WHERE m.k = "
                     "ages.k AND id = 1" +
                     std::string(test) + ") ORDER BY k"),
                ElementsAre("1", "2"));
  }
  // The text NA is no time, and its row is not returned, though SQLite itself has a value there.
  EXPECT_THAT(rows("SELECT k FROM marks WHERE seen IS NOT NULL"), ElementsAre("2"));
  // To give the value or to compute with it is another matter than to compare it: each of these
  // would have to make something of NA, and fails with the value in its message instead.
  for (const char* item : {"age", "age + 1", "AVG(age * 1.5)", "SUM(k + age)", "COUNT(born)"}) {
    EXPECT_THAT(errorOf("SELECT " + std::string(item) + " FROM ages"),
                testing::HasSubstr("its value <"))
        << item;
  }
  // Both new values come from the old row, as SQL has it. In row 3, k becomes the old age 50 and
  // not 100, and in row 4 it becomes the missing age.
  connection->execute("UPDATE ages SET age = age * 2, k = CASE WHEN k > 2 THEN age ELSE k END");
  EXPECT_THAT(rows("SELECT k FROM ages ORDER BY k"), ElementsAre("NULL", "1", "2", "50"));
  // The doubling must leave NA as it is. SQLite alone would store 0 in its place.
  EXPECT_THAT(errorOf("SELECT age FROM ages"), testing::HasSubstr("its value <NA>"));
  // As a text, '2024-02-29 00:00:00' is greater than '2024-02-29' and would be left out, though it
  // is the same day.
  const std::string onDay = " FROM visits WHERE day <= {d '2024-02-29'}";
  // Both spellings of the day form one group, which is given as a date.
  EXPECT_THAT(rows("SELECT day, COUNT(*)" + onDay + " GROUP BY day"), ElementsAre("2024-02-29|2"));
  EXPECT_THAT(rows("SELECT day, k FROM visits ORDER BY 1, 2"),
              ElementsAre("2024-02-29|1", "2024-02-29|2", "2024-03-01|0"));
  EXPECT_THAT(rows("SELECT DISTINCT day FROM visits"), testing::SizeIs(2));
  // `day` is found under its other spelling, and the values beyond their types come whole: 'Leap
  // day' has eight characters in a VARCHAR(4), and 50000 is more than a SMALLINT holds.
  EXPECT_THAT(rows("SELECT * FROM holidays WHERE day IN (SELECT day FROM visits WHERE k = 1)"),
              ElementsAre("2024-02-29|Leap day|50000"));
  // The same condition that a SELECT can answer is refused for a DELETE, with a message about the
  // WHERE clause.
  EXPECT_THAT(errorOf("DELETE" + onDay), testing::HasSubstr("WHERE clause"));
  // To look for such a value takes some time in a large table, in which another program may store
  // one.
  servers().execute("lite", {"CREATE TABLE days (day DATE)",
                             "WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
                             "WHERE i < 300000) INSERT INTO days SELECT '2024-02-28' FROM n"});
  // The first count sees only plain dates. Then a row with a time is stored past the connection,
  // and the second count must find it, though the table was already looked through.
  for (const char* count : {"0", "1"}) {
    EXPECT_THAT(rows("SELECT COUNT(*) FROM days WHERE day = {d '2024-02-29'}"), ElementsAre(count));
    servers().execute("lite", {"INSERT INTO days VALUES ('2024-02-29 00:00:00')"});
  }
  // Only `region` may be asked of SQLite. Were x asked for as well, abs would overflow and the
  // whole query would fail.
  EXPECT_THAT(rows("SELECT region FROM odd WHERE region < 'F'"), ElementsAre("E"));
  servers().execute(
      "lite", {"CREATE TABLE seen (ms TEXT)", "INSERT INTO seen VALUES ('1700000000000'), ('12')"});
  // 1700000000000 doesn't fit the 32 bits of an INTEGER. The message names the setting that helps,
  // both where the value is read and where it is only joined by.
  for (const char* query :
       {"SELECT ms FROM clock", "SELECT 1 FROM seen, clock WHERE seen.ms = clock.ms"})
    EXPECT_THAT(errorOf(query), testing::HasSubstr("BigInt=1")) << query;
  // The column says INTEGER but holds 0.5 and 1.5. Together they make 2, and their mean is 1, so
  // here the result is whole and can be given.
  EXPECT_THAT(rows("SELECT SUM(x), AVG(x) FROM halves"), ElementsAre("2|1"));
  for (const char* item : {"SUM(x)", "AVG(x)"}) {
    // With 1.5 alone the result is a fraction, which must not be cut to an INTEGER in silence.
    EXPECT_THAT(errorOf("SELECT " + std::string(item) + " FROM halves WHERE x > 1"),
                testing::HasSubstr("value <1.5>"));
  }
  connection->execute("UPDATE clock SET user = user + 1");
  EXPECT_THAT(rows("SELECT user FROM clock"), ElementsAre("8"));
  EXPECT_THAT(rows("SELECT id FROM sales WHERE region = 'N'"), ElementsAre("9007199254740993"));
  EXPECT_THAT(rows("SELECT words FROM tags"), ElementsAre('{' + std::string(300, 'a') + '}'));
  EXPECT_THAT(rows("SELECT words FROM tags WHERE words = 'a'"), ElementsAre());
  EXPECT_THAT(rows("SELECT * FROM tops"),
              ElementsAre("255|65535|16777215|4294967295|18446744073709551615"));
  EXPECT_THAT(rows("SELECT \"DØGN\" FROM \"MØDE\""), ElementsAre("7"));
  // A FLOAT holds neither 12345.67 nor 0.1 exactly, so a comparison in DOUBLE would find none of
  // them.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM floats WHERE f IN (12345.67, 0.1)"), ElementsAre("2"));
  // 255 - 256, 65535 - 65536 and 16777215 - 4294967295. By default MariaDB refuses a negative
  // result of unsigned numbers, but the columns are wider signed numbers here.
  EXPECT_THAT(rows("SELECT t - 256, s - 65536, m - i FROM tops"), ElementsAre("-1|-1|-4278190080"));
  // 22003 is the SQLSTATE for a number out of range.
  for (const std::string beyond : {"b - 1", "t * -1"})
    EXPECT_EQ(connection->errorOf("SELECT " + beyond + " FROM tops").sqlState, "22003") << beyond;
  // Names are compared without regard to capitals, so `a` could be either column, and the wrong
  // one might be changed.
  EXPECT_THAT(errorOf("UPDATE twins SET a = 1"), testing::HasSubstr("two columns named a"));
  // This is one INSERT of two rows. MariaDB by default makes a new key for 0 as for NULL, but the
  // 0 must be stored as it is, and only the NULL gets the 1.
  connection->execute("INSERT INTO keyed VALUES ((0), (NULL))");
  EXPECT_THAT(rows("SELECT id FROM keyed ORDER BY id"), ElementsAre("0", "1"));
}

// As SQLite's own functions write it, so that its other programs find it.
TEST_F(Distributed, SqliteGetsNoFractionOfAWholeSecond) {
  // The view gives the characters that are stored, since a TIMESTAMP read through the connection
  // would not show how it is written.
  servers().execute("lite", {"CREATE TABLE t (at TIMESTAMP)",
                             "CREATE VIEW texts AS SELECT CAST(at AS TEXT) AS stored FROM t"});
  connect(servers().sections());
  for (const char* time : {"13:05:09", "13:05:09.250"}) {
    const std::string stored = std::string("2024-02-29 ") + time;
    connection->execute("DELETE FROM t");
    connection->execute("INSERT INTO t VALUES ({ts '" + stored + "'})");
    // The first row came from a literal, and this copies it by way of the column, so both ways of
    // writing are compared with the same text.
    connection->execute("INSERT INTO t SELECT at FROM t");
    EXPECT_THAT(rows("SELECT stored FROM texts"), testing::ElementsAre(stored, stored));
  }
}

// RODBC gives up where one counts no row.
TEST_F(Distributed, AnUpdateCountsTheRowsThatItLeavesAsTheyAre) {
  for (const std::string name : kNames)
    servers().execute(name, {"CREATE TABLE t (k INTEGER)", "INSERT INTO t VALUES (1)"});
  connect(servers().sections());
  // k is 1 already. MariaDB by default counts only the rows that an UPDATE really changes, which
  // would be 0.
  for (const std::string name : kNames)
    EXPECT_EQ(connection->execute("UPDATE " + name + ".t SET k = 1"), 1) << name;
}

// To a database, 1.10 is 1.1, and 2.90 makes an INTEGER 3.
TEST_F(Distributed, ADecimalHasTheZerosOfItsTypeAndIsntRoundedIntoAnInteger) {
  for (const std::string name : {"pg", "maria"})
    servers().execute(
        name, {"CREATE TABLE t (k INTEGER, p DECIMAL(8, 2))", "INSERT INTO t VALUES (1, 2.90)"});
  connect(servers().sections());
  for (const std::string table : {"pg.t", "maria.t"}) {
    // 2.90 * 1.10 has 2 + 2 places, so the text is 3.1900 and not 3.19.
    EXPECT_THAT(rows("SELECT x || '' FROM (SELECT SUM(p * 1.10) x FROM " + table + ") y"),
                testing::ElementsAre("3.1900"));
    // p is 2.90 and would go into an INTEGER column, so the statement is refused. That k is still
    // 1 shows in the last query.
    EXPECT_THAT(errorOf("UPDATE " + table + " SET k = CASE WHEN k = 1 THEN p ELSE 0 END"),
                testing::HasSubstr("new values"));
    // The 5 becomes 5.00 by the type of p, and this is allowed because no digit is lost.
    connection->execute("UPDATE " + table + " SET p = CASE WHEN k = 1 THEN 5 ELSE p END");
    EXPECT_THAT(rows("SELECT * FROM " + table), testing::ElementsAre("1|5.00"));
  }
}

// Four places more than the column's, as MariaDB usually gives, would make 0 and 1 of these.
TEST_F(Distributed, MariaDbsAveragesHaveAllPlaces) {
  // p is 0.1 in the first row and 0 in the other 20,000, and k is 0 in the first and 1 in the
  // others.
  servers().execute("maria", {"CREATE TABLE t (p DECIMAL(5, 1), k INTEGER)",
                              "INSERT INTO t SELECT (seq = 1) / 10, seq > 1 FROM seq_1_to_20001",
                              "CREATE VIEW thirds AS SELECT p / 3 AS third FROM t WHERE p > 0"});
  connect(servers().sections());
  // 0.1 / 20001 is 0.00000499975. The mean of k is 20000 / 20001, about 0.99995, which as an
  // INTEGER is cut to 0, while a rounding to four places before that would make it 1.
  EXPECT_THAT(rows("SELECT AVG(p), AVG(k) FROM t"), testing::ElementsAre("0.00000499975|0"));
  // But its own divisions stay as they are.
  EXPECT_THAT(rows("SELECT DISTINCT third FROM thirds WHERE third = 0.03333"),
              testing::ElementsAre("0.03333"));
}

// PostgreSQL's AVG alone would have four places here.
TEST_F(Distributed, PostgreSqlComputesAnAverageOfDecimalsWithAllPlaces) {
  servers().execute("pg", {"CREATE VIEW v AS SELECT CAST(3e12 + CASE WHEN n > 1 THEN 0 ELSE 0.01 "
                           "END AS NUMERIC(15, 2)) AS p FROM generate_series(1, 3) n"});
  // The dumps are needed for textsOf, which reads from them what was sent to the databases.
  connectWithDumps(servers().sections());
  // The mean must be computed in the database, which shows in the texts sent, and must still have
  // the places that the next check asks for.
  EXPECT_THAT(textsOf("SELECT AVG(p), AVG(-p) FROM v"), testing::Each(testing::HasSubstr("AVG")));
  EXPECT_THAT(rows("SELECT AVG(p), AVG(-p) FROM v"),
              testing::ElementsAre("3000000000000.003333333333|-3000000000000.003333333333"));
}

// SQLite wouldn't find a number that has become a text, and a postal code would lose its zero.
TEST_F(Distributed, AColumnOfSqlitesWithoutATypeKeepsWhatItIsGiven) {
  servers().execute("lite", {"CREATE TABLE t (value)",
                             "CREATE VIEW kinds AS SELECT quote(value) AS kind FROM t"});
  connect(servers().sections());
  // Both statements are prepared once and used in each round, while the column changes from
  // numbers to texts and back under them. What is stored has to follow the type of the bound
  // value, not what the column held at the start.
  support::Statement insert(*connection, "INSERT INTO t VALUES (?)");
  support::Statement update(*connection, "UPDATE t SET value = ?");
  // The driver sends a BIGINT as CHAR.
  for (const auto& [value, type, stored] : {std::tuple("1984", LFDS_TYPE_INTEGER, "1984"),
                                            {"1735000000000", LFDS_TYPE_CHAR, "1735000000000"},
                                            {"7.5", LFDS_TYPE_DOUBLE, "7.5"},
                                            {"7", LFDS_TYPE_DOUBLE, "7.0"},
                                            {"01234", LFDS_TYPE_VARCHAR, "'01234'"},
                                            {"dark", LFDS_TYPE_VARCHAR, "'dark'"}}) {
    // Whatever it holds by then.
    for (const char* before : {"1", "'a'"}) {
      connection->execute("DELETE FROM t");
      // `before` is at once a literal of SQL and what quote() shows of it, so the same text serves
      // for the INSERT and for the check.
      connection->execute("INSERT INTO t VALUES (" + std::string(before) + ")");
      insert.bind(0, value, type);
      insert.execute();
      // quote() shows a number bare and a text within quotes, so '01234' with its zero is told
      // from 1234, and 7 from 7.0.
      EXPECT_THAT(rows("SELECT kind FROM kinds"), testing::ElementsAre(before, stored));
      update.bind(0, value, type);
      update.execute();
      EXPECT_THAT(rows("SELECT kind FROM kinds"), testing::ElementsAre(stored, stored));
    }
  }
  // Literals follow the same rule as parameters: 1968 is a number, '01968' a text that keeps its
  // zero, and the CAST to NUMERIC gives 7.0.
  connection->execute("UPDATE t SET value = 1968");
  connection->execute("INSERT INTO t VALUES ('01968')");
  connection->execute("INSERT INTO t VALUES (CAST(7 AS NUMERIC(9)))");
  EXPECT_THAT(rows("SELECT DISTINCT kind FROM kinds"),
              testing::UnorderedElementsAre("1968", "'01968'", "7.0"));
}

// Fills `copy` from t by several kinds of query and compares what quote() says of both, so that
// the kind of each value counts and not only how it reads. After that come the cases that can't be
// exact and are refused.
TEST_F(Distributed, ACopyOfSqlitesColumnsWithoutATypeIsExact) {
  const std::string kinds = " AS SELECT id, quote(value) AS kind FROM ";
  // The values of t cover an integer, the same number as a real, a text with a quote, bytes, a sum
  // that 15 digits don't tell, NULL and the empty text.
  servers().execute(
      "lite", {"CREATE TABLE t (id INTEGER, value, name)", "CREATE TABLE pictures (picture BLOB)",
               "CREATE VIEW seen AS SELECT quote(picture) AS kind FROM pictures",
               "CREATE TABLE copy (id INTEGER, value, name, note TEXT)",
               "INSERT INTO t VALUES (1, 7, 'a'), (2, 7.0, 'a'), (3, 'it''s', 'a'), "
               "(4, x'00ff', 'a'), (5, 0.1 + 0.2, 'a'), (6, NULL, 'a'), (7, '', 'a')",
               "CREATE VIEW given" + kinds + "t", "CREATE VIEW copied" + kinds + "copy"});
  connect(servers().sections());
  const std::vector<std::string> given = rows("SELECT kind FROM given ORDER BY id");
  // Without this, two empty results would agree in all the comparisons below.
  EXPECT_THAT(given, testing::SizeIs(7));
  // The engine tests texts of such a column itself, and joins by what SQLite can't compute.
  for (const char* rest :
       {"", " WHERE name = 'a'", " LEFT JOIN copy c ON c.id = t.id AND UCASE(c.name) = 'A'",
        " WHERE UCASE(name) = 'A' AND (value IS NOT NULL OR id = 6)",
        " WHERE value < 100 OR value = 'it''s' OR id > 3"}) {
    connection->execute("DELETE FROM copy");
    // Each `rest` keeps all seven rows exactly once. In the LEFT JOIN, `copy` was just emptied, so
    // no row finds a partner there.
    connection->execute("INSERT INTO copy (id, value, name) SELECT t.* FROM t" + std::string(rest));
    EXPECT_EQ(rows("SELECT kind FROM copied ORDER BY id"), given) << rest;
  }
  // `name = value` takes the old value, not the NULL set beside it. The values so pass through
  // another column and return with the next statement, and must still be of the same kind.
  connection->execute("UPDATE copy SET value = NULL, name = value");
  connection->execute("UPDATE copy SET value = name");
  EXPECT_EQ(rows("SELECT kind FROM copied ORDER BY id"), given);
  connection->execute("UPDATE copy SET note = value");
  // Into a column of type TEXT the values go as texts, in which 7 and 7.0 still differ.
  EXPECT_THAT(rows("SELECT note FROM copy WHERE id < 4 ORDER BY id"),
              testing::ElementsAre("7", "7.0", "it's"));
  // In these queries the values pass through a DISTINCT, a CASE or a UNION, where the kind of each
  // single value would be lost, so the INSERT is refused with the name of the column.
  for (const char* query : {"SELECT DISTINCT t.*, '' FROM t",
                            "SELECT id, CASE id WHEN 1 THEN 5 ELSE value END, name, '' FROM t",
                            "SELECT * FROM (SELECT id, 'a' AS value, name, '' FROM t "
                            "UNION ALL SELECT t.*, '' FROM t)"})
    EXPECT_THAT(errorOf("INSERT INTO copy " + std::string(query)),
                testing::ContainsRegex("<value> .*holds? numbers and texts"));
  for (const char* change : {"INSERT INTO pictures SELECT value FROM t WHERE id = 4",
                             "UPDATE pictures SET picture = (SELECT value FROM t WHERE id = 4)"}) {
    // The first change inserts the only row of `pictures` and the second updates that row, so one
    // value is expected after each.
    connection->execute(change);
    EXPECT_THAT(rows("SELECT kind FROM seen"), testing::ElementsAre("X'00FF'")) << change;
  }
  // A title isn't one of the numbers that PHP gives as texts.
  for (const char* change : {"INSERT INTO copy (value) SELECT value FROM t WHERE id = 1",
                             "UPDATE copy SET value = (SELECT value FROM t WHERE id = 1)"}) {
    // The text '1984' comes from a column of a table, and `copy` has a number already, so this
    // would be the moment to take it for a number by mistake.
    servers().execute("lite", {"UPDATE t SET value = '1984' WHERE id = 1", "DELETE FROM copy",
                               "INSERT INTO copy (value) VALUES (300)"});
    connection->execute(change);
    EXPECT_THAT(rows("SELECT kind FROM copied"), testing::Contains("'1984'")) << change;
  }
}

// PHP and Perl give numbers as texts.
TEST_F(Distributed, ANumberThatComesAsATextMakesNoTextsOfTheNumbersInAColumnOfSqlites) {
  servers().execute("lite", {"CREATE TABLE hits (visits)", "INSERT INTO hits VALUES (95), (1000)"});
  connect(servers().sections());
  support::Statement insert(*connection, "INSERT INTO hits VALUES (?)");
  const auto add = [&](const char* visits) {
    insert.bind(0, visits);
    insert.execute();
  };
  // The column holds only numbers, and each of these reads the same as a number and as a text, so
  // they may join the numbers.
  for (const char* visits : {"1", "-2", "0.5"}) add(visits);
  connection->execute("UPDATE hits SET visits = visits + 1");
  // After the UPDATE the values are sorted as numbers. As texts, 96 would come first, and 1001
  // after 2.
  EXPECT_THAT(rows("SELECT visits FROM hits ORDER BY visits DESC"),
              testing::ElementsAre("1001", "96", "2", "1.5", "-1"));
  add("1.10");  // as a version has it
  // As a number it would be 1.1 and its zero gone, so it stays a text and is found as it was
  // written.
  EXPECT_THAT(rows("SELECT visits FROM hits WHERE visits = '1.10'"), testing::ElementsAre("1.10"));
}

// As a text, it would refuse the first UPDATE of a counter.
TEST_F(Distributed, AnEmptyColumnOfSqlitesIsNumbersToWhoComputesWithIt) {
  servers().execute("lite", {"CREATE TABLE hits (page, visits)", "CREATE TABLE cart (n, price)"});
  connect(servers().sections());
  // A column without a type and without rows gives no hint of its kind, so the multiplication
  // decides, and the sum of nothing is NULL.
  EXPECT_THAT(rows("SELECT SUM(\"n\" * price) FROM cart"), testing::ElementsAre("NULL"));
  support::Statement count(*connection, "UPDATE hits SET visits = visits + ? WHERE page = 'home'");
  // The first round runs on an empty table and changes nothing. At its end the row with 0 is
  // inserted, so the next two rounds of the same prepared statement count 1 and 2.
  for (const char* expected : {"NULL", "1", "2"}) {
    count.bind(0, "1", LFDS_TYPE_INTEGER);
    count.execute();
    EXPECT_THAT(rows("SELECT SUM(visits) FROM hits"), testing::ElementsAre(expected));
    if (expected == std::string("NULL")) connection->execute("INSERT INTO hits VALUES ('home', 0)");
  }
  // The plus with a text joins texts, so this column of the same table is not a number to its
  // user.
  EXPECT_THAT(rows("SELECT page + '!' FROM hits"), testing::ElementsAre("home!"));
  connection->execute("INSERT INTO hits VALUES ('news', 'none')");
  EXPECT_THAT([&] { connection->execute("UPDATE hits SET visits = visits + 1"); },
              testing::ThrowsMessage<support::EngineError>(
                  testing::HasSubstr("Column <visits> may hold numbers and texts")));
  // A CAST of the column alone isn't accepted either, and the message shows the form with a
  // subquery that is.
  for (const std::string number : {"CAST(visits AS INTEGER) + 1", "CAST(visits AS DOUBLE) + 1"})
    EXPECT_THAT([&] { connection->execute("UPDATE hits SET visits = " + number); },
                testing::ThrowsMessage<support::EngineError>(
                    testing::HasSubstr("SET visits = (SELECT " + number)));
  const std::string home = " FROM hits WHERE page = 'home'";
  // The form that the message advises, for the one row of home: 2 becomes 3, and the text 'none'
  // of the other row is not touched.
  connection->execute("UPDATE hits SET visits = (SELECT CAST(visits AS INTEGER) + 1" + home +
                      ") WHERE page = 'home'");
  EXPECT_THAT(rows("SELECT visits" + home), testing::ElementsAre("3"));
  EXPECT_THAT([&] { connection->execute("DELETE FROM hits WHERE visits > '100'"); },
              testing::ThrowsMessage<support::EngineError>(
                  testing::HasSubstr("'100' can be a number or a text")));
}

// As texts, 1000 would be less than 95.
TEST_F(Distributed, ColumnsOfSqlitesWithoutAClearTypeAreNumbersUnlessTheyHoldATextToo) {
  servers().execute("lite",
                    {"CREATE TABLE t (x MONEY)", "CREATE VIEW v AS SELECT x + 0 AS x FROM t",
                     "CREATE VIEW texts AS SELECT x || '' AS x FROM t",
                     "CREATE VIEW mixed AS SELECT IFNULL(x, 'NA') AS x FROM t ORDER BY x",
                     "CREATE TABLE imported (x TEXT)", "INSERT INTO imported VALUES ('300')",
                     "CREATE VIEW both AS SELECT x FROM t UNION ALL SELECT x FROM imported",
                     "CREATE TABLE wide (x, a, b, c, d, e, f, g, h)",
                     "INSERT INTO wide (x, h) VALUES (95, 'NA'), (1000, 7)"});
  connect(servers().sections());
  // The steps build on one another, so their order matters. After 95 and 1000 the highest is 1000,
  // then NA takes the place of 95 and the question has no clear answer, and with NA gone it has
  // one again. An empty string stands for the refusal.
  for (const auto& [change, highest] : {std::pair("INSERT INTO t VALUES (NULL)", "NULL"),
                                        {"INSERT INTO t VALUES (95)", "95"},
                                        {"INSERT INTO t VALUES (1000)", "1000"},
                                        {"UPDATE t SET x = 'NA' WHERE x = 95", ""},
                                        {"UPDATE t SET x = NULL WHERE x = 'NA'", "1000"},
                                        {"DELETE FROM t", "NULL"}}) {
    connection->execute(change);
    if (*highest)
      EXPECT_THAT(rows("SELECT MAX(x) FROM t"), testing::ElementsAre(highest)) << change;
    else
      EXPECT_THAT(errorOf("SELECT MAX(x) FROM t"), testing::HasSubstr("may mean either"));
  }
  EXPECT_THAT(rows("SELECT SUM(x) FROM t"), testing::ElementsAre("NULL"));
  connection->execute("INSERT INTO t VALUES ((95), (1000))");
  EXPECT_THAT(rows("SELECT MAX(x) FROM v"), testing::ElementsAre("1000"));
  // A text beside such a column is refused with the advice to use CAST, and the next query follows
  // the advice.
  EXPECT_THAT(errorOf("SELECT x FROM t WHERE x = 'NA'"), testing::HasSubstr("CAST to VARCHAR"));
  EXPECT_THAT(rows("SELECT x FROM t WHERE CAST(x AS VARCHAR) = 'NA'"), testing::IsEmpty());
  // Here the view has made texts of the numbers, so 95 is greater than 1000, and the next query
  // counts only 95 as above '2'.
  EXPECT_THAT(rows("SELECT MAX(x) FROM texts"), testing::ElementsAre("95"));
  EXPECT_THAT(rows("SELECT COUNT(CASE WHEN x > '2' THEN x END) FROM texts"),
              testing::ElementsAre("1"));
  // One half of the view has a column of type TEXT, whose '300' is still compared with 100 as a
  // number and returned.
  EXPECT_THAT(rows("SELECT x FROM both WHERE x > 100"), testing::ElementsAre("1000", "300"));
  EXPECT_THAT(rows("SELECT MAX(x) FROM wide"), testing::ElementsAre("1000"));
  EXPECT_THAT(errorOf("SELECT MIN(h) FROM wide"), testing::HasSubstr("may mean either"));
  connection->execute("INSERT INTO t VALUES (NULL)");
  EXPECT_THAT(errorOf("SELECT MAX(x) FROM mixed"), testing::HasSubstr("may mean either"));
}

// Near 10^18 two neighbouring DOUBLEs are 128 apart, so the three keys in `post` would all be the
// same one. Each check below gives another answer once they are rounded.
TEST_F(Distributed, KeysOf64BitsInAnSqliteColumnWithoutATypeAreIntegers) {
  servers().execute("lite", {"CREATE TABLE post (id, answers)",
                             "INSERT INTO post VALUES (999999999999999998, NULL), "
                             "(1000000000000000001, 999999999999999998), (1000000000000000002, 7)",
                             "CREATE TABLE done (id)"});
  connect(servers().sections());
  const std::string isDone = "DELETE FROM post WHERE id IN (SELECT id FROM done)";
  // `done` is still empty, so nothing may be deleted, whatever type the list seems to have.
  EXPECT_EQ(connection->execute(isDone), 0);
  // A DOUBLE would name the neighbours, too.
  servers().execute("lite", {"INSERT INTO done VALUES ('1000000000000000003')"});
  // The list now holds a key as a text, and the DELETE is refused with a type in the message that
  // tells such keys apart.
  EXPECT_THAT(errorOf(isDone), testing::HasSubstr("NUMERIC(38, 10)"));
  EXPECT_THAT(rows("SELECT MAX(id) FROM post"), testing::ElementsAre("1000000000000000002"));
  EXPECT_THAT(rows("SELECT answers FROM post WHERE id > 1000000000000000001"),
              testing::ElementsAre("7"));
  // Only the second row names the key of the first. With rounded keys, it would have matched each
  // of the three.
  EXPECT_THAT(rows("SELECT a.id FROM post a, post q WHERE a.answers = q.id"),
              testing::ElementsAre("1000000000000000001"));
  // As PHP gives a number.
  connection->execute("INSERT INTO post VALUES ('1000000000000000003', '1.50')");
  EXPECT_THAT(rows("SELECT MAX(id) FROM post"), testing::ElementsAre("1000000000000000003"));
  connection->execute("DELETE FROM post WHERE id < 1000000000000000002");
  // The key that came as a text is in order behind its neighbour, and 1.50 keeps its zero.
  EXPECT_THAT(rows("SELECT id, answers FROM post ORDER BY id"),
              testing::ElementsAre("1000000000000000002|7", "1000000000000000003|1.50"));
  // Beside a fraction, no number holds them all.
  connection->execute("INSERT INTO post VALUES (0.5, NULL)");
  EXPECT_THAT(errorOf("SELECT MAX(id) FROM post"), testing::HasSubstr("Use CAST"));
  // The comparison with a whole number still works beside the 0.5, and tells the key from the one
  // directly below it.
  for (const char* key : {"1000000000000000002", "CAST('1000000000000000002' AS BIGINT)"})
    EXPECT_THAT(rows("SELECT id FROM post WHERE id > " + std::string(key)),
                testing::ElementsAre("1000000000000000003"));
  // 20892376000000000 is large but a DOUBLE holds it exactly, so unlike a key it may stand beside
  // 95.5.
  servers().execute("lite", {"CREATE TABLE stats (gdp)",
                             "INSERT INTO stats VALUES (20892376000000000), (95.5), (1000)"});
  EXPECT_THAT(rows("SELECT gdp FROM stats ORDER BY gdp"),
              testing::ElementsAre("95.5", "1000", "2.0892376e+16"));
}

// In one column there are numbers, a text that reads as a number and texts that don't. A
// comparison with a number finds the first two and leaves out the rest, and where the column would
// have to be of one kind, the query is refused.
TEST_F(Distributed, NumbersAmongTextsInAnSqliteColumnAreComparedWithNumbersAsSuch) {
  servers().execute("lite",
                    {"CREATE TABLE t (id INTEGER, x, most REAL)",
                     "INSERT INTO t VALUES (1, 95, 90), (2, 1000, 90), (3, 5, 90), (4, 'n/a', 90), "
                     "(5, '150', 200), (6, NULL, 90), (7, 7.0, 90), (8, '', 90), (9, '150 kg', 90)",
                     "CREATE TABLE halves (x)", "INSERT INTO halves VALUES (2.5), (5), ('n/a')",
                     "CREATE TABLE imported (x)", "INSERT INTO imported VALUES ('95'), ('1000')",
                     "CREATE TABLE price (x MONEY)", "INSERT INTO price VALUES ('9.90'), ('n/a')"});
  connect(servers().sections());
  support::Statement above(*connection, "SELECT id FROM t WHERE x > ?");
  above.bind(0, "100", LFDS_TYPE_INTEGER);
  // 1000 is a number and '150' reads as one, so rows 2 and 5 are found. 'n/a', '' and '150 kg' are
  // not, though SQLite puts each text above each number.
  above.execute();
  EXPECT_THAT(above.rows(), testing::ElementsAre("2", "5"));
  support::Statement upTo(*connection, "SELECT id FROM t WHERE x BETWEEN 6 AND ?");
  upTo.bind(0, "100", LFDS_TYPE_INTEGER);
  upTo.execute();
  EXPECT_THAT(upTo.rows(), testing::ElementsAre("1", "7"));
  // Some conditions look for a text taken for a number by mistake. In row 8, id - 8 is 0, which ''
  // would equal, and in row 9, id + 141 is 150, which '150 kg' would. Only 7.0 = 7 is really
  // equal. Against 'm' the values are compared as texts, and only 'n/a' is greater.
  for (const auto& [condition, found] :
       {std::pair("x > 100", std::vector<std::string>{"2", "5"}),
        {"100 < x", {"2", "5"}},
        {"x BETWEEN 6 AND 100", {"1", "7"}},
        {"120 BETWEEN most AND x", {"2"}},
        {"x < 7", {"3"}},
        {"x = 7.0 OR x IN (95.0, 'n/a')", {"1", "4", "7"}},
        {"x > most", {"1", "2"}},
        {"x > (SELECT MIN(most) FROM t)", {"1", "2", "5"}},
        {"x = id OR x = id - 8 OR x = id + 141", {"7"}},
        {"x IN (SELECT id - 8 FROM t UNION SELECT id FROM t)", {"3", "7"}},
        {"EXISTS (SELECT 1 FROM t low WHERE low.id = 1 AND low.most < d.x)", {"1", "2", "5"}},
        {"x > 'm'", {"4"}}}) {
    // The same within a subquery, through which the column must still be known as one of mixed
    // values.
    for (const char* source : {"t", "(SELECT id, x, most FROM t)"})
      EXPECT_EQ(rows("SELECT id FROM " + std::string(source) + " d WHERE " + condition), found)
          << condition << " in " << source;
  }
  // The group of 90 has 1000 alone above 100, and the group of 200 has the text '150'.
  EXPECT_THAT(rows("SELECT most, COUNT(CASE WHEN x > 100 THEN 1 END) FROM t GROUP BY most"),
              testing::ElementsAre("90|1", "200|1"));
  // The id is 5, so the 5 is equal to it and 2.5 is not. 'n/a' can't be compared with a number,
  // and so is not found by the negations either.
  for (const char* condition : {"x <> id", "NOT x = id", "x NOT IN (SELECT id FROM t)"})
    EXPECT_THAT(rows("SELECT x FROM halves, (SELECT id FROM t WHERE id = 5) five WHERE " +
                     std::string(condition)),
                testing::ElementsAre("2.5"))
        << condition;
  // Here a value is computed with, passes through a function, or is compared after a step that
  // hides the column. Whether '95' is then a number or a text would change the answer, so each
  // must fail and none may choose.
  for (const char* query :
       {"SELECT MAX(CASE WHEN id < 4 THEN x END) FROM t",
        "SELECT SUM(x) FROM t",
        "SELECT x * 2 FROM t",
        "SELECT ABS(x) FROM t",
        "SELECT IFNULL(x, 0) + 1 FROM t",
        "SELECT id FROM t WHERE x > (SELECT x FROM t WHERE id = 1)",
        "SELECT CASE x WHEN 7.0 THEN 1 END FROM t",
        "SELECT DECODE(x, 5, 'five') FROM t",
        "SELECT id FROM t WHERE IFNULL(x, 'none') <> 5",
        "SELECT id FROM t WHERE 150 IN (SELECT x FROM t WHERE id > 8)",
        "SELECT x FROM (SELECT DISTINCT x FROM t) WHERE x > 100",
        "SELECT x FROM (SELECT DISTINCT x FROM imported) WHERE x > 100",
        "SELECT x * 2 FROM imported",
        "SELECT x * x FROM imported",
        "SELECT SUM(x) FROM imported",
        "SELECT CASE x WHEN 'a' THEN 1 ELSE x END FROM imported",
        "SELECT CASE x WHEN 95.0 THEN 1 END FROM imported",
        "SELECT x + x FROM imported",
        "SELECT x FROM imported ORDER BY ABS(x)",
        "SELECT MAX(ROUND(x, 1)) FROM imported",
        "SELECT COUNT(*) FROM imported HAVING MAX(x) > 100",
        "SELECT COUNT(*) FROM imported HAVING MAX(x) = 95",
        "SELECT DECODE(x, 95, 1, 0) FROM imported",
        "SELECT x FROM (SELECT IFNULL(x, '0') AS x FROM imported) WHERE x > 100",
        "SELECT SUM(IFNULL(x, '0')) FROM imported",
        "SELECT x FROM t GROUP BY x HAVING x > 100"})
    EXPECT_THAT(errorOf(query), testing::HasSubstr("may mean either")) << query;
  // As a text, '1000' would be less than '95' and hardly above '100'. Compared directly with a
  // number, the column needs no CAST.
  EXPECT_THAT(rows("SELECT x FROM imported WHERE x > 100"), testing::ElementsAre("1000"));
  EXPECT_THAT(rows("SELECT x + ' of ' + x FROM imported WHERE x < 100"),
              testing::ElementsAre("95 of 95"));
  support::Statement price(*connection, "SELECT x FROM imported WHERE x = ?");
  connection->execute("INSERT INTO imported VALUES ('12.50')");
  // The number 12.5 finds the text '12.50', which is returned as it is written.
  price.bind(0, "12.5", LFDS_TYPE_DOUBLE);
  price.execute();
  EXPECT_THAT(price.rows(), testing::ElementsAre("12.50"));
  support::Statement distinct(*connection,
                              "SELECT x FROM (SELECT DISTINCT x FROM imported) WHERE x > ?");
  distinct.bind(0, "100", LFDS_TYPE_INTEGER);
  // The type of the parameter is known only after the binding, so the statement can be prepared,
  // and the refusal comes when it is executed.
  EXPECT_THAT([&] { distinct.execute(); },
              testing::ThrowsMessage<support::EngineError>(testing::HasSubstr("may mean either")));
  EXPECT_THAT(errorOf("SELECT SUM(x) FROM halves"), testing::HasSubstr("WHERE x < 1E99"));
  EXPECT_THAT(errorOf("SELECT SUM(y) FROM (SELECT DISTINCT x AS y FROM halves)"),
              testing::HasSubstr("inside the query"));
  connection->execute("INSERT INTO halves VALUES (-1)");
  // The form that the message above advises: x < 1E99 keeps each number, also the negative one,
  // and leaves out 'n/a'. So 2.5 + 5 - 1 = 6.5.
  EXPECT_THAT(rows("SELECT SUM(CAST(x AS DOUBLE)) FROM halves WHERE x < 1E99"),
              testing::ElementsAre("6.5"));
  // A number that 15 digits don't tell is found again.
  servers().execute("lite", {"INSERT INTO price VALUES (20.1 + 0.3)"});
  EXPECT_THAT(rows("SELECT x FROM price WHERE x = "
                   "(SELECT MAX(CAST(x AS DOUBLE)) FROM price WHERE x < 1E99)"),
              testing::ElementsAre("20.400000000000002"));
  // LIKE sees 7.0 as a text, and the outer IN has to find that value and 'n/a' again by comparing
  // the column with itself.
  EXPECT_EQ(connection->execute("UPDATE t SET most = 1 WHERE x IN "
                                "(SELECT x FROM t WHERE x LIKE '7%' OR x LIKE 'n%')"),
            2);
  connection->execute("DELETE FROM t WHERE x > 100");
  // Rows 2 and 5, with 1000 and '150', are gone. The texts that are no numbers stay, since a
  // DELETE by x > 100 must not take them.
  EXPECT_THAT(rows("SELECT id FROM t"), testing::ElementsAre("1", "3", "4", "6", "7", "8", "9"));
  EXPECT_THAT(rows("SELECT x FROM halves WHERE CAST(x AS VARCHAR) > '2.5' ORDER BY x"),
              testing::ElementsAre("5", "n/a"));
  // The column of type MONEY made the number 9.9 of '9.90' when it was stored, and 'n/a' stayed a
  // text.
  EXPECT_THAT(rows("SELECT x FROM price WHERE x IN (9.9, 'n/a')"),
              testing::ElementsAre("9.9", "n/a"));
  // All three conditions hold a text that reads as a number, also with a sign, or with a blank
  // before it and an exponent: 99E-1 is 9.9. Its meaning is open, so the query is refused.
  for (const char* condition : {"x = '9.9'", "x <> '+9.90'", "x NOT IN ('n/a', '\t99E-1')"})
    EXPECT_THAT(errorOf("SELECT x FROM price WHERE " + std::string(condition)),
                testing::HasSubstr("can be a number"))
        << condition;
  servers().execute("lite", {"CREATE TABLE list (code TEXT)", "INSERT INTO list VALUES ('9.90')"});
  // '9.90' in a column of texts and 9.9 in one of mixed values may be the same or not. The CAST
  // after the loop settles it, and the row is found.
  for (const char* query : {"SELECT x FROM price, list WHERE x = code",
                            "SELECT x FROM price WHERE x NOT IN (SELECT code FROM list)",
                            "SELECT x FROM price, list WHERE x = RTRIM(code)",
                            "SELECT code FROM list WHERE code NOT IN (SELECT x FROM price)"})
    EXPECT_THAT(errorOf(query), testing::HasSubstr("may mean either")) << query;
  EXPECT_THAT(rows("SELECT x FROM price, list WHERE x = CAST(code AS DOUBLE)"),
              testing::ElementsAre("9.9"));
  // As PHP gives a number.
  for (const auto& [query, number] : {std::pair("SELECT id FROM t WHERE x < ?", "100"),
                                      {"SELECT x FROM price WHERE x = ?", "9.90"}}) {
    support::Statement statement(*connection, query);
    // The type of the binding is a text here and its value a number, which is refused as soon as
    // it is bound.
    EXPECT_THAT([&] { statement.bind(0, number, LFDS_TYPE_VARCHAR); },
                testing::ThrowsMessage<support::EngineError>(
                    testing::HasSubstr("can be a number or a text")))
        << query;
  }
}

// PostgreSQL finds one however it is written, SQLite only as it is stored.
TEST_F(Distributed, SqliteKeepsAUuidAsItIsWritten) {
  // The three keys are written with capitals, without hyphens and in small letters. `orders`
  // copies them as they are, so a join finds all three only if none is rewritten on the way.
  servers().execute(
      "lite", {"CREATE TABLE customer (id UUID PRIMARY KEY)", "CREATE TABLE orders (customer UUID)",
               "INSERT INTO customer VALUES ('A0EEBC99-9C0B-4EF8-BB6D-6BB9BD380A11'), "
               "('b0eebc999c0b4ef8bb6d6bb9bd380a12'), ('c0eebc99-9c0b-4ef8-bb6d-6bb9bd380a13')",
               "INSERT INTO orders SELECT id FROM customer"});
  connect(servers().sections());
  for (const char* query :
       {"SELECT id FROM customer, orders WHERE customer = id",
        "SELECT id FROM customer LEFT JOIN orders ON customer = id AND id > 'A' WHERE customer > "
        "''",
        "SELECT customer FROM orders WHERE customer IN (SELECT id FROM customer WHERE id > 'A')"})
    EXPECT_THAT(rows(query), testing::SizeIs(3)) << query;
}

// 9007199254740993 is 2^53 + 1, and as a DOUBLE it would become the even number below it. One side
// has two decimal places and the other is a BIGINT, so they must be compared exactly and without
// regard to the .00.
TEST_F(Distributed, ADecimalWithPlacesFindsALongKey) {
  servers().execute(
      "pg", {"CREATE TABLE d (k NUMERIC(24, 2))", "INSERT INTO d VALUES (9007199254740993)"});
  servers().execute("lite",
                    {"CREATE TABLE b (k BIGINT)", "INSERT INTO b VALUES (9007199254740993)"});
  connect(servers().sections());
  EXPECT_THAT(rows("SELECT b.k FROM d, b WHERE d.k = b.k"),
              testing::ElementsAre("9007199254740993"));
  // A text may have an exponent.
  connection->execute("INSERT INTO d VALUES (12)");
  EXPECT_THAT(rows("SELECT k FROM d WHERE k = '1.2e+01' OR k = '.0'"),
              testing::ElementsAre("12.00"));
}

// The two keys in `post` are neighbours, while DOUBLEs of that size are 256 apart. If they were
// rounded anywhere between here and SQLite, the DELETE below would take both.
TEST_F(Distributed, SqlitesNumericKeepsEachDigitOfAKey) {
  // The long keys lie where a short look could miss them: behind 200 small numbers in `since`, in
  // the middle in `alone`, and behind two views, one of which names the other with a capital.
  // `measured` has a fraction beside a large number.
  servers().execute(
      "lite", {"CREATE TABLE post (id NUMERIC, day DATE)",
               "CREATE TABLE archive (id DECIMAL(20, 0), day DATE)",
               "INSERT INTO post VALUES (1750000000000000000, '2024-05-01'), "
               "(1750000000000000001, '2023-12-30')",
               "CREATE VIEW news AS SELECT id FROM post",
               "CREATE VIEW latest AS SELECT * FROM News", "CREATE TABLE since (id NUMERIC)",
               "WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n WHERE "
               "x < 200) INSERT INTO since SELECT x FROM n",
               "INSERT INTO since SELECT id FROM post", "CREATE TABLE alone (id NUMERIC)",
               "INSERT INTO alone SELECT CASE id WHEN 78 THEN 1750000000000000001 ELSE id END FROM "
               "since WHERE id < 201",
               "CREATE TABLE measured (value NUMERIC)",
               "INSERT INTO measured VALUES (1.75), (20800000000000000)",
               "CREATE VIEW shown AS SELECT value FROM measured"});
  connect(servers().sections());
  for (const std::string table : {"post", "latest", "since"})
    EXPECT_THAT(rows("SELECT id FROM " + table + " WHERE id = 1750000000000000001"),
                testing::ElementsAre("1750000000000000001"))
        << table;
  // To read the column is refused once the long key comes up, while a sum of it may be given.
  EXPECT_THAT(errorOf("SELECT id FROM alone"), testing::HasSubstr("no DOUBLE"));
  EXPECT_THAT(rows("SELECT SUM(id) FROM alone"), testing::SizeIs(1));
  // The large number is left out by the condition, and the fraction must come whole, also through
  // the view.
  for (const std::string table : {"measured", "shown"})
    EXPECT_THAT(rows("SELECT SUM(value) FROM " + table + " WHERE value < 2"),
                testing::ElementsAre("1.75"))
        << table;
  connection->execute("INSERT INTO archive SELECT * FROM post WHERE day < '2024-01-01'");
  // Together with the row copied before, the archive now has the same key three times, come by a
  // SELECT, as a BIGINT and as a text.
  for (const int type : {LFDS_TYPE_BIGINT, LFDS_TYPE_VARCHAR}) {
    support::Statement insert(*connection, "INSERT INTO archive (id) VALUES (?)");
    insert.bind(0, "1750000000000000001", type);
    insert.execute();
  }
  connection->execute("DELETE FROM post WHERE id IN (SELECT id FROM archive)");
  // Only the key that is in the archive was deleted, and its neighbour is still there.
  EXPECT_THAT(rows("SELECT id FROM post"), testing::ElementsAre("1750000000000000000"));
  // One group of three shows that all three ways have stored the same value.
  EXPECT_THAT(rows("SELECT id, COUNT(*) FROM archive GROUP BY id"),
              testing::ElementsAre("1750000000000000001|3"));
  EXPECT_THAT(errorOf("INSERT INTO archive (id) VALUES ('n/a')"), testing::HasSubstr("'n/a'"));
  // As a decimal, too.
  connection->execute("UPDATE archive SET id = (SELECT MAX(CAST(id AS NUMERIC)) FROM archive)");
  EXPECT_THAT(rows("SELECT MIN(id) FROM archive"), testing::ElementsAre("1750000000000000001"));
}

// SQLite says the type of the first SELECT.
TEST_F(Distributed, AUnionOfNumbersAndTextsInAnSqliteViewIsNoColumnOfNumbers) {
  // Each view unites a column of numbers with one of texts in another way: in either order,
  // through another view, by WITH, or with a computed column. `parts` and `numbers` are for
  // comparison, the latter being the only one with numbers on both sides by type.
  servers().execute(
      "lite",
      {"CREATE TABLE old (id INTEGER, qty INTEGER)", "CREATE TABLE new (id INTEGER, qty TEXT)",
       "INSERT INTO old VALUES (1, 10)",
       "CREATE VIEW sales AS SELECT * FROM old UNION ALL SELECT * FROM new",
       "CREATE VIEW texts AS SELECT * FROM new UNION ALL SELECT * FROM old",
       "CREATE VIEW best AS SELECT * FROM sales",
       "CREATE VIEW computed AS SELECT * FROM new UNION ALL SELECT id, qty + 0 FROM old ORDER BY "
       "id",
       "CREATE VIEW within AS WITH a AS (SELECT * FROM old UNION ALL SELECT * FROM new) "
       "SELECT * FROM a",
       "CREATE TABLE named (id INTEGER, qty varchar(9), more)",
       "CREATE TABLE bare (id INTEGER, qty)", "INSERT INTO new VALUES (1, 'n/a')",
       "INSERT INTO bare VALUES (1, 10)",
       "CREATE VIEW computed_too AS SELECT id, qty FROM named UNION ALL SELECT id, qty + 0 FROM "
       "old",
       "CREATE VIEW typeless AS SELECT id, qty FROM named UNION ALL SELECT * FROM bare",
       "CREATE VIEW only_numbers AS SELECT * FROM computed WHERE qty <> 'n/a'",
       "CREATE VIEW parts AS SELECT * FROM new UNION ALL SELECT id, qty / 4.0 FROM old",
       "CREATE TABLE weighed (id INTEGER, kilos REAL)", "INSERT INTO weighed VALUES (2, 11)",
       "CREATE VIEW numbers AS SELECT * FROM old UNION ALL SELECT * FROM weighed"});
  connect(servers().sections());
  // An INTEGER and a REAL are both numbers, so the mean of 10 and 11 is given.
  EXPECT_THAT(rows("SELECT AVG(qty) FROM numbers"), testing::ElementsAre("10.5"));
  EXPECT_THAT(rows("SELECT qty FROM parts WHERE qty > 2"), testing::ElementsAre("2.5"));
  // The text 'n/a' that lies in these views must neither be found nor disturb the comparison with
  // numbers.
  for (const std::string view : {"texts", "computed", "computed_too", "typeless", "only_numbers"})
    EXPECT_THAT(rows("SELECT qty FROM " + view + " WHERE qty IN (10, 11)"),
                testing::ElementsAre("10"))
        << view;
  servers().execute("lite", {"DELETE FROM new"});
  // With `new` empty there are only numbers, and the sum has a clear meaning. With the next rows
  // it is refused.
  EXPECT_THAT(rows("SELECT SUM(qty) FROM sales"), testing::ElementsAre("10"));
  servers().execute("lite", {"INSERT INTO new VALUES (2, '40'), (3, '007')"});
  for (const std::string view : {"sales", "texts", "best", "within", "computed"}) {
    EXPECT_THAT(errorOf("SELECT SUM(qty) FROM " + view), testing::HasSubstr("Use CAST"));
    // With the CAST that the message advises, 10 + 40 + 7 is 57, and the ids give 6.
    EXPECT_THAT(rows("SELECT SUM(id), SUM(CAST(qty AS INTEGER)) FROM " + view),
                testing::ElementsAre("6|57"));
    // '007' is less than 15 as a number, and is returned with its zeros.
    EXPECT_THAT(rows("SELECT qty FROM " + view + " WHERE qty < 15 ORDER BY id"),
                testing::ElementsAre("10", "007"));
  }
}

// The totals are 1, 2, 4 and 8, so that a sum tells which invoices were found: 3 is 11 and 12a, 12
// is 13 and 14a, and 4 is 13 alone.
TEST_F(Distributed, TheInvoice12aAmongSqlitesNumbersFindsItsPayment) {
  servers().execute(
      "lite", {"CREATE TABLE invoice (nr INTEGER, total INTEGER)", "CREATE TABLE paid (nr INTEGER)",
               "INSERT INTO paid VALUES (11), ('12a')",
               "INSERT INTO invoice VALUES (11, 1), ('12a', 2), (13, 4), ('14a', 8)"});
  connect(servers().sections());
  const std::pair<const char*, const char*> sums[] = {
      {"JOIN paid p ON p.nr = i.nr", "3"},
      {"WHERE nr IN (SELECT nr FROM paid)", "3"},
      {"WHERE NOT EXISTS (SELECT * FROM paid p WHERE p.nr = i.nr)", "12"},
      // Another text is never NOT IN, since `WHERE nr IS NOT NULL` leaves out those of the list.
      {"WHERE nr NOT IN (SELECT nr FROM paid)", "4"},
      {"WHERE nr NOT IN (SELECT nr FROM paid WHERE nr IS NOT NULL)", "4"}};
  // 12a joins with 12a although the column says INTEGER, and it is not taken for the number 12.
  for (const auto& [condition, sum] : sums)
    EXPECT_THAT(rows("SELECT SUM(i.total) FROM invoice i " + std::string(condition)),
                testing::ElementsAre(sum))
        << condition;
  // Each of the four numbers and texts has a group of its own, and the texts don't fall together
  // as missing values.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM invoice GROUP BY nr"),
              testing::ElementsAre("1", "1", "1", "1"));
  // The texts come before the numbers: 12a, 14a, 11, 13.
  EXPECT_THAT(rows("SELECT total FROM invoice ORDER BY nr"),
              testing::ElementsAre("2", "8", "1", "4"));
  // A text such as NA isn't the greatest, nor is it stored for want of a number.
  EXPECT_THAT(rows("SELECT total FROM invoice WHERE nr IN (SELECT MAX(nr) FROM invoice)"),
              testing::ElementsAre("4"));
  // For 11 the greatest is 11. For 12a only the text itself matches, which is no greatest number,
  // so the new value is NULL.
  rows("UPDATE paid SET nr = (SELECT MAX(i.nr) FROM invoice i WHERE i.nr = paid.nr)");
  EXPECT_THAT(rows("SELECT nr FROM paid ORDER BY nr"), testing::ElementsAre("NULL", "11"));
  // All totals are below 11, so that row gets the greatest number, 13 and not 14a. The other row
  // is NULL, finds nothing and stays so.
  rows("UPDATE paid SET nr = (SELECT MAX(i.nr) FROM invoice i WHERE i.total < paid.nr)");
  EXPECT_THAT(rows("SELECT nr FROM paid WHERE nr > 0"), testing::ElementsAre("13"));
}

// SQLite would put the number in the place of `year`, also in `period`, or of `total` in `share`.
TEST_F(Distributed, AYearInAnSqliteViewOfYearsFindsWhatIsMadeOfIt) {
  // `old` is empty, so the first SELECT gives `year` its name but no row. `period` is made of the
  // year as a text, and `share` divides by an integer, so both show if another kind of number is
  // put in the place of the column.
  servers().execute(
      "lite",
      {"CREATE TABLE old (day TEXT, paid INTEGER)", "CREATE TABLE new (day TEXT, paid INTEGER)",
       "INSERT INTO new VALUES ('03-05', 30), ('04-05', 90)",
       "CREATE VIEW years AS SELECT 2022 AS year, * FROM old UNION ALL SELECT 2023, * FROM new",
       "CREATE VIEW periods AS SELECT year, year || '-' || substr(day, 1, 2) AS period, paid "
       "FROM years",
       "CREATE VIEW totals AS SELECT day, SUM(paid * 1.0) AS total FROM new GROUP BY day",
       "CREATE VIEW shares AS SELECT total, total / 100 AS share FROM totals"});
  connect(servers().sections());
  // The total is the real number 90.0, and its share 0.9. With the integer 90 in its place, the
  // division would give 0 and the row would be lost.
  EXPECT_THAT(rows("SELECT COUNT(*) FROM shares WHERE total = 90 AND share > 0.5"),
              testing::ElementsAre("1"));
  // '04-05' gives the period 2023-04, with 90 paid. With 2023.0 in the place of the year it would
  // read 2023.0-04 and not be found.
  for (const std::string year : {"= 2023", "IN (2023)", "IN (SELECT MAX(year) FROM years)"})
    EXPECT_THAT(rows("SELECT SUM(paid) FROM periods WHERE period = '2023-04' AND year " + year),
                testing::ElementsAre("90"))
        << year;
  support::Statement sum(*connection,
                         "SELECT SUM(paid) FROM periods WHERE period = '2023-04' AND year = ?");
  // The same with a parameter that is a DOUBLE, which has to be compared with the year without
  // changing the period.
  sum.bind(0, "2023", LFDS_TYPE_DOUBLE);
  sum.execute();
  EXPECT_THAT(sum.rows(), testing::ElementsAre("90"));
}

// As archives are, also before their first rows.
TEST_F(Distributed, AnSqliteTableWithoutTypesCanBePartOfAUnion) {
  // `paid` is made of `bill` while that is empty, and `old` has no row either, so neither types
  // nor values tell what their columns hold.
  servers().execute(
      "lite",
      {"CREATE TABLE bill (day DATE, total REAL)", "CREATE TABLE kept (day, total)",
       "CREATE TABLE paid AS SELECT * FROM bill", "INSERT INTO bill VALUES ('2024-02-05', 7)",
       "INSERT INTO kept VALUES ('2024-01-31', 5)", "CREATE TABLE movie (title, year, poster)",
       "CREATE TABLE old (title, year, poster)", "INSERT INTO movie VALUES ('Up', 2009, x'01')"});
  connect(servers().sections());
  // The empty table must take the types of the other, whichever comes first. Otherwise the year or
  // the picture would come as something else.
  for (const char* query : {"SELECT * FROM movie UNION ALL SELECT * FROM old",
                            "SELECT * FROM old UNION ALL SELECT * FROM movie"})
    EXPECT_THAT(rows(query), testing::ElementsAre("Up|2009|0x01")) << query;
  EXPECT_THAT(rows("SELECT day FROM paid WHERE day > '2024-02-01'"), testing::IsEmpty());
  // The column with a declared DATE decides, and the date that `kept` holds as a text agrees with
  // it.
  EXPECT_THAT(rows("SELECT * FROM paid UNION ALL SELECT * FROM bill UNION ALL SELECT * FROM kept"),
              testing::ElementsAre("2024-02-05|7", "2024-01-31|5"));
  connection->execute("INSERT INTO old VALUES ('a', '2009-05-29', NULL)");
  // `old` now has a year that is a text, while that of `movie` is a number. No type fits both, so
  // the UNION is refused.
  EXPECT_THAT(errorOf("SELECT year FROM movie UNION ALL SELECT year FROM old"),
              testing::HasSubstr("UNION do not match"));
}

// SQLite tells no type of it, so it is a text.
TEST_F(Distributed, ATimeThatAnSqliteViewComputesIsNeverCut) {
  servers().execute("lite",
                    {"CREATE TABLE orders (id INTEGER, shipped DATE, placed TIMESTAMP)",
                     "INSERT INTO orders VALUES (1, '2024-01-05', '2024-01-02 00:00:00'), "
                     "(2, '2024-01-06', '2024-01-02 15:30:00.123456')",
                     "CREATE VIEW last AS SELECT id, MAX(placed) AS at, date(MAX(placed)) AS day "
                     "FROM orders GROUP BY id"});
  connect(servers().sections());
  const std::string first = "SELECT shipped FROM orders WHERE id = 1 UNION SELECT ";
  // The database is asked for dates, or for texts.
  for (const std::string distinct : {"", "DISTINCT "}) {
    // Both orders were placed on the same day, which a UNION gives once, beside the day of
    // shipping of order 1.
    EXPECT_THAT(rows(first + distinct + "day FROM last"),
                testing::ElementsAre("2024-01-02", "2024-01-05"));
    // `at` has a time of day, which a column of dates would lose. The query fails with the name of
    // the type that is needed.
    EXPECT_THAT(errorOf(first + distinct + "at FROM last"), testing::HasSubstr("TIMESTAMP"));
  }
  support::Statement same(*connection, "SELECT id FROM last WHERE at = ?");
  // The parameter has nine places and the stored text six. They are the same moment, though the
  // texts differ.
  same.bind(0, "2024-01-02 15:30:00.123456000", LFDS_TYPE_TIMESTAMP);
  same.execute();
  EXPECT_THAT(same.rows(), testing::ElementsAre("2"));
  support::Statement range(*connection, "SELECT id FROM last WHERE at BETWEEN ? AND ?");
  // A date as a bound means its midnight. So 00:00:00 on 2 January is still within the range, and
  // 15:30 of that day is not.
  range.bind(0, "2024-01-01", LFDS_TYPE_DATE);
  range.bind(1, "2024-01-02", LFDS_TYPE_DATE);
  range.execute();
  EXPECT_THAT(range.rows(), testing::ElementsAre("1"));
}

// CREATE TABLE AS makes such a column of a BLOB.
TEST_F(Distributed, BinaryValuesInColumnsOfSqlitesWithoutAClearTypeComeAsTheyAre) {
  // In `wide`, `mixed` has a number, bytes and an empty value in one column, beside many columns
  // that hold the same pictures.
  servers().execute("lite",
                    {"CREATE TABLE photo (id INTEGER, picture BLOB)",
                     "INSERT INTO photo VALUES (1, NULL), (2, x'4100ff'), (3, '')",
                     "CREATE TABLE copy AS SELECT * FROM photo",
                     "CREATE TABLE wide AS SELECT id, picture, picture AS a, picture AS b, "
                     "picture AS c, picture AS d, picture AS e, picture AS f, picture AS g, "
                     "CASE id WHEN 1 THEN 7 ELSE picture END AS mixed FROM photo"});
  connect(servers().sections());
  // What the column of type BLOB gives is the measure for its copies, whose columns have no such
  // type.
  const std::vector<std::string> pictures = rows("SELECT picture FROM photo WHERE id = 2");
  for (const std::string table : {"copy", "wide"})
    EXPECT_EQ(rows("SELECT picture FROM " + table + " WHERE id = 2"), pictures) << table;
  EXPECT_THAT(rows("SELECT c.id FROM copy c, wide w WHERE c.picture = w.picture AND w.id = 2"),
              testing::ElementsAre("2"));
  // Where numbers and bytes share a column, it is read as texts, and the bytes are written as
  // SQLite writes a literal of them.
  EXPECT_THAT(rows("SELECT mixed FROM wide WHERE id < 3 ORDER BY id"),
              testing::ElementsAre("7", "X'4100FF'"));
  connection->execute("DELETE FROM photo");
  connection->execute("INSERT INTO photo SELECT * FROM copy");
  EXPECT_EQ(rows("SELECT picture FROM photo WHERE id = 2"), pictures);
  // Into a BLOB goes the narrow text 0x4100FF as three bytes, and 'none' as a text, since it has
  // no such form. The kinds are looked at below.
  connection->execute("UPDATE photo SET picture = '0x4100FF' WHERE id = 1");
  connection->execute("UPDATE photo SET picture = 'none' WHERE id = 3");
  // Python gives a wide text, which never says bytes.
  support::Statement insert(*connection, "INSERT INTO photo VALUES (4, ?)");
  // Four characters in UTF-16 of two bytes each, which read 0xFF. The length has to be given
  // because of the zero bytes.
  insert.bind(0, std::string("0\0x\0F\0F\0", 8), LFDS_TYPE_WVARCHAR);
  insert.execute();
  servers().execute("lite", {"CREATE VIEW kinds AS SELECT id, typeof(picture) kind FROM photo",
                             "CREATE VIEW shown AS SELECT * FROM photo"});
  EXPECT_EQ(rows("SELECT picture FROM shown WHERE id = 2"), pictures);
  // The first is blob because 0x4100FF was taken for bytes. The fourth has the same form but came
  // as a wide text, and so it stays a text.
  EXPECT_THAT(rows("SELECT kind FROM kinds ORDER BY id"),
              testing::ElementsAre("blob", "blob", "text", "text"));
  servers().execute("lite", {"UPDATE copy SET picture = zeroblob(70000) WHERE id = 2"});
  // 70,000 bytes must come whole. Each gives two digits, so a result of no more than 70,000
  // characters would have been cut.
  EXPECT_THAT(rows("SELECT picture FROM copy WHERE id = 2"),
              testing::ElementsAre(testing::SizeIs(testing::Gt(70000))));
  servers().execute("lite", {"UPDATE copy SET picture = x'4100ff' WHERE id = 2"});
  connection->execute("UPDATE copy SET picture = 'none' WHERE id = 1");
  // One text in the column is enough to change how the bytes are given: with 'none' beside them
  // they come as X'4100FF', no longer in the form with 0x.
  EXPECT_THAT(rows("SELECT picture FROM copy WHERE id < 3 ORDER BY id"),
              testing::ElementsAre("none", "X'4100FF'"));
}

// To read it after each change would take long, so that is done only for who compares the column.
TEST_F(Distributed, ALargeTableOfSqlitesIsLookedAtBeforeItsValuesAreCompared) {
  // 10,001 rows, in which x and y are NULL at first and so tell nothing of their kind.
  servers().execute("lite", {"CREATE TABLE t (id INTEGER PRIMARY KEY, x, y)",
                             "INSERT INTO t (id) WITH n (id) AS (SELECT 1 UNION ALL "
                             "SELECT id + 1 FROM n WHERE id < 10001) SELECT id FROM n",
                             "CREATE VIEW v AS SELECT id, x + 0 AS x FROM t"});
  connect(servers().sections());
  // Prepared while the column is empty and executed only at the end, when it has held texts and
  // then numbers.
  support::Statement remove(*connection, "DELETE FROM t WHERE x > ?");
  for (const auto& [query, before, after] :
       {std::tuple("SELECT COUNT(*) FROM t WHERE x > '200'", "0", "9801"),
        {"SELECT MAX(x) FROM t", "NULL", "10001"},
        {"SELECT MAX(x) FROM v", "NULL", "10001"},
        {"SELECT x + 0.5 FROM t WHERE id = 7", "NULL", "7.5"},
        {"SELECT x / 2.0 FROM t WHERE id = 7", "NULL", "3.5"},
        {"SELECT TOP 1 id FROM t ORDER BY x DESC", "1", "10001"}}) {
    connection->execute("UPDATE t SET x = NULL, y = NULL");
    // These changes go to SQLite past the connection, so the engine can't know of them. The SELECT
    // after them lets it see the column as one of texts, and then the text vanishes behind its
    // back.
    servers().execute("lite", {"UPDATE t SET x = 'a', y = 'a' WHERE id = 1"});
    rows("SELECT MAX(x), MAX(y) FROM t");
    servers().execute("lite", {"UPDATE t SET x = NULL, y = NULL"});
    // The column has only NULLs again, and an answer by what was seen last would treat it as
    // texts.
    EXPECT_THAT(rows(query), testing::ElementsAre(before)) << query;
    servers().execute("lite", {"UPDATE t SET x = id, y = id"});
    // Now x is the id, so '200' as a number leaves 10001 - 200 = 9801 rows above it, and the
    // highest is 10001 and not 9999, as it would be among texts.
    EXPECT_THAT(rows(query), testing::ElementsAre(after)) << query;
  }
  // Its first key of 64 bits is not rounded to the DOUBLE that the column was.
  const std::string key = "1234567890123456789";
  EXPECT_THAT(rows("SELECT MAX(y) FROM t"), testing::ElementsAre("10001"));
  servers().execute("lite", {"UPDATE t SET y = " + key + " WHERE id = 1"});
  // The column was one of DOUBLEs when last seen. The first query that meets the long key fails
  // and so learns of it, and the same query then gives all its digits.
  EXPECT_THAT(errorOf("SELECT y FROM t WHERE id = 1"), testing::HasSubstr("Prepare it again"));
  EXPECT_THAT(rows("SELECT y FROM t WHERE id = 1"), testing::ElementsAre(key));
  remove.bind(0, "200");
  // x is equal to the id in each row, so 200 rows are left, although the statement is older than
  // all these values.
  remove.execute();
  EXPECT_THAT(rows("SELECT COUNT(*) FROM t"), testing::ElementsAre("200"));
  // Who only reads a column learns it from its values, once.
  servers().execute("lite", {"UPDATE t SET x = 'a' WHERE id = 1"});
  EXPECT_THAT(errorOf("SELECT x FROM t WHERE id = 1"), testing::HasSubstr("Prepare it again"));
  EXPECT_THAT(rows("SELECT x FROM t WHERE id = 1"), testing::ElementsAre("a"));
}

// Both columns hold a number at first and get a text between two executions. The query must notice
// the change in both in one attempt, and not fail once for each.
TEST_F(Distributed, BothColumnsOfAJoinGetTheirFirstTextAtOnce) {
  servers().execute(
      "lite", {"CREATE TABLE customer (code)", "CREATE TABLE orders (customer)",
               "INSERT INTO customer VALUES (1001)", "INSERT INTO orders SELECT * FROM customer",
               "CREATE VIEW customers AS SELECT code FROM customer",
               "CREATE VIEW ordered AS SELECT customer FROM orders"});
  connect(servers().sections());
  for (const char* count : {"1", "2"}) {
    // A new statement each time, on the same connection, so what the connection remembers of the
    // two columns is what is tried here.
    support::Statement join(*connection);
    join.execute("SELECT COUNT(*) FROM customers, ordered WHERE customer = code");
    EXPECT_THAT(join.rows(), testing::ElementsAre(count));
    // After the first round A17 is in both tables and joins with itself, which makes two rows with
    // 1001. What the second round adds is not read any more.
    servers().execute("lite",
                      {"INSERT INTO customer VALUES ('A17')", "INSERT INTO orders VALUES ('A17')"});
  }
}

// The statement is prepared for a column of type INTEGER, and the table is then replaced by one
// whose column takes fractions.
TEST_F(Distributed, AKeptInsertDoesNotCutWhatItsNewColumnTakes) {
  servers().execute("lite", {"CREATE TABLE t (x INTEGER)"});
  connect(servers().sections());
  support::Statement insert(*connection, "INSERT INTO t VALUES (?)");
  insert.bind(0, "1");
  insert.execute();
  servers().execute("lite", {"DROP TABLE t", "CREATE TABLE t (x MONEY)"});
  insert.bind(0, "1.50");
  // A conversion by the old type would store 1 and lose the half. An error tells the caller
  // instead.
  EXPECT_THROW(insert.execute(), support::EngineError);
  // Not that a text is no INTEGER, which would be said for ever.
  EXPECT_THAT([&] { insert.bind(0, "free"); },
              testing::ThrowsMessage<support::EngineError>(testing::HasSubstr("Prepare it again")));
}

// By an index MariaDB finds what the column would store of a value, as 3 by 2.5.
TEST_F(Distributed, AValueThatAMariaDbColumnCannotHoldEqualsNone) {
  // The indexes matter, since by them a value would be converted to the type of the column before
  // it is looked up. The rows hold what the conversions would give: 3 for 2.5, 1.26 for 1.255, and
  // times on the whole second beside a half.
  servers().execute(
      "maria", {"CREATE TABLE t (k INTEGER, p DECIMAL(5, 2), late DATETIME, clock TIME, u INTEGER "
                "UNSIGNED, y YEAR, INDEX (k), INDEX (p), INDEX (late), INDEX (clock), INDEX (u))",
                "INSERT INTO t VALUES (3, 1.26, '2024-01-01 10:00:00', '10:00:00', 0, 2024), "
                "(2, 1.25, '2024-01-01 10:00:01', '10:00:01', 1, 2025)"});
  // The same values in another database, so that they come from a column and not from the text of
  // the query. '3a' would be 3 to a careless conversion.
  servers().execute("pg", {"CREATE TABLE o (p NUMERIC(6, 3), late TIMESTAMP, s VARCHAR(9))",
                           "INSERT INTO o VALUES (1.255, '2024-01-01 10:00:00.5', '3a')"});
  connect(servers().sections());
  // None of these values can be in its column, so no row may be found, whether the value is a
  // literal, a text, or comes from a subquery.
  for (const char* condition :
       {"k = 2.5", "k = '2.5'", "k = 2.5 OR k = 2.5", "k IN (2.5)", "p = 1.255",
        "clock = '10:00:00.5'", "late = {ts '2024-01-01 10:00:00.5'}",
        "late IN (SELECT late FROM o)", "p = ANY (SELECT p FROM o)", "p = (SELECT p FROM o)",
        "k IN (SELECT s FROM o)"})
    EXPECT_THAT(rows("SELECT k FROM t WHERE " + std::string(condition)), testing::IsEmpty())
        << condition;
  EXPECT_THAT(rows("SELECT p FROM o WHERE EXISTS (SELECT * FROM t WHERE t.late = o.late)"),
              testing::IsEmpty());
  // A value that the column can hold is found as ever.
  EXPECT_THAT(rows("SELECT k FROM t WHERE p = 1.25"), testing::ElementsAre("2"));
  // The sums are 2.76 and 2.75, and neither is in k. Rounded to 3 both would be, and NOT IN would
  // lose the rows.
  EXPECT_THAT(rows("SELECT p FROM t WHERE p + 1.5 NOT IN (SELECT k FROM t)"), testing::SizeIs(2));
  // So it does for a MIN or MAX.
  for (const auto& [query, row] :
       {std::pair{"MIN(k) FROM t WHERE k > 1.5", "2"},
        {"MIN(u) FROM t WHERE u > -1", "0"},
        {"MAX(y) FROM t WHERE y BETWEEN 2000 AND 9999", "2025"},
        {"MAX(k) FROM t WHERE k BETWEEN 1.5 AND 2.5", "2"},
        {"MAX(p) FROM t WHERE p <= 1.255", "1.25"},
        {"MAX(late) FROM t WHERE late < {ts '2024-01-01 10:00:01.5'}", "2024-01-01 10:00:01"}})
    EXPECT_THAT(rows(std::string("SELECT ") + query), testing::ElementsAre(row)) << query;
}

}  // namespace
