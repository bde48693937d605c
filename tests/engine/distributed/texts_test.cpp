// What the databases are sent: how many texts, in which syntax, and with which names and codes.
#include <regex>

#include "platform/text.h"
#include "tests/engine/distributed/fixture.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// Gives the tests two small databases whose rows hold the edge cases: in pg, a has the keys 1 to 4
// with one r that is NULL, and b has just the key 1; in lite, o has the key 2 twice and a row of
// NULLs. The tests mostly run a query through textsOf or textsDuring and compare what was sent,
// then check the rows, as a shorter text is of no use if it loses some.
class Sent : public Distributed {
 protected:
  void SetUp() override {
    Distributed::SetUp();
    servers().execute(
        "pg", {"CREATE TABLE a (k INTEGER NOT NULL, r VARCHAR(5))", "CREATE TABLE b (k INTEGER)",
               "INSERT INTO a VALUES (1, 'N'), (2, 'S'), (3, 'X'), (4, NULL)",
               "INSERT INTO b VALUES (1)"});
    servers().execute(
        "lite", {"CREATE TABLE o (k INTEGER, r VARCHAR(9))",
                 "INSERT INTO o VALUES (2, 'South'), (1, 'North'), (2, 'East'), (NULL, NULL)"});
  }

  // The database holds the code on the left and the engine shows the name on the right. X, which a
  // also holds, has no code and must pass unchanged. What is given as more follows the codes, so
  // it may open sections of its own.
  static std::string withCodes(const std::string& more = "") {
    return servers().sections("Functions=NOW()") + "[Codes pg.a.r]\nN=North\nS=South\nT=NOW\n" +
           more;
  }
};

TEST_F(Sent, AQueryOnOneDatabaseIsOneText) {
  connectWithDumps(servers().sections());
  // A and K are written with the names the database has, in small letters. NULLS LAST is needed
  // because PostgreSQL puts NULL first in a descending order, while the engine takes it as the
  // lowest value.
  EXPECT_THAT(
      textsOf("SELECT r, MAX(k) - MIN(k) FROM A WHERE K IN (SELECT k FROM b WHERE b.k < a.k + 1) "
              "GROUP BY r HAVING COUNT(*) > 0 ORDER BY 2 DESC"),
      ElementsAre(
          R"(Query(Pushdown Mode:select-list:order-by) to database:pg: SELECT "a"."r", (MAX ( "a"."k" ) - MIN ( "a"."k" )) )"
          R"(FROM "public"."a" WHERE ( "a"."k" IN (SELECT "b"."k" FROM "public"."b" WHERE ( "b"."k" < ("a"."k" + 1) )) ) )"
          R"(GROUP BY "a"."r" HAVING ( COUNT (*) > 0 ) ORDER BY 2 DESC NULLS LAST)"));
  textsDuring([&] {
    // The keys run from 1 to 4, hence 3. LIKE is not listed as a function here, so the second
    // query leaves work to the engine, which refuses set functions within expressions.
    EXPECT_THAT(rows("SELECT MAX(k) - MIN(k) FROM a"), ElementsAre("3"));
    EXPECT_THAT(errorOf("SELECT MAX(k) - MIN(k) FROM a WHERE r LIKE 'N'"),
                AllOf(HasSubstr("42000"), HasSubstr("Set functions in expressions")));
  });
}

TEST_F(Sent, TopIsPartOfTheTextUnlessTheEngineStillChoosesOrSorts) {
  connectWithDumps(servers().sections());
  // The database can choose the rows in these. That UPPER(r) is left to the engine does not
  // matter, as it changes neither which rows come nor their order.
  for (const std::string query : {"k FROM a", "UPPER(r) FROM a WHERE k > 1 ORDER BY k",
                                  "k, COUNT(*) FROM o GROUP BY k ORDER BY 2"})
    EXPECT_THAT(textsOf("SELECT TOP 2 " + query), ElementsAre(EndsWith(" LIMIT 2"))) << query;
  // Here the engine still filters, sorts, joins or groups after the rows arrive. A LIMIT 2 in the
  // text could cut off rows that belong in the result.
  for (const std::string query :
       {"k FROM a WHERE r LIKE 'N'", "k FROM a ORDER BY ABS(k)", "a.k FROM a, o WHERE a.k = o.k",
        "UPPER(r), COUNT(*) FROM a GROUP BY UPPER(r)"})
    EXPECT_THAT(textsOf("SELECT TOP 2 " + query), testing::Each(Not(HasSubstr("LIMIT")))) << query;
}

TEST_F(Sent, DeeplyNestedSubqueriesAreOneTextToo) {
  connectWithDumps(servers().sections());
  std::string sql = "SELECT k FROM b";
  // Each turn wraps the statement once more, so 24 turns give 25 nested SELECTs.
  for (int depth = 0; depth < 24; ++depth) sql = "SELECT k FROM b WHERE k IN (" + sql + ")";
  EXPECT_THAT(textsOf(sql), testing::SizeIs(1));
}

TEST_F(Sent, WithoutPushdownOnlyColumnsAreFetched) {
  // DISTINCT and ORDER BY stay with the engine in this mode, but the plain comparison k > 1 is
  // still sent.
  connectWithDumps(servers().sections("Schema=public\nUseTableOwner=1"), "[DQP]\nPushdownMode=0");
  EXPECT_THAT(
      textsOf("SELECT DISTINCT k FROM pg.a WHERE k > 1 ORDER BY 1"),
      ElementsAre(
          R"(Query(Non-Pushdown-Mode) to database:pg: SELECT "a"."k" FROM "public"."a" WHERE ( "a"."k" > 1 ))"));
}

TEST_F(Sent, EachJoinSyntax) {
  // The entry for a syntax stands at its number less one. Syntax 2 has none, as it is tried apart
  // below. The second condition is written turned round, "c"."k" > "b"."k", with the joined table
  // on the left.
  const char* const expected[] = {
      R"("public"."a" LEFT OUTER JOIN "public"."b" ON ( "b"."k" = "a"."k" ) LEFT OUTER JOIN "public"."b" "c" ON ( "c"."k" > "b"."k" ))",
      nullptr,
      R"({OJ ("public"."a" LEFT OUTER JOIN "public"."b" ON ( "b"."k" = "a"."k" )) LEFT OUTER JOIN "public"."b" "c" ON ( "c"."k" > "b"."k" ) })",
      R"(("public"."a" LEFT OUTER JOIN "public"."b" ON ( "b"."k" = "a"."k" )) LEFT OUTER JOIN "public"."b" "c" ON ( "c"."k" > "b"."k" ))"};
  const std::string sql = "SELECT a.k FROM a LEFT JOIN b ON a.k = b.k LEFT JOIN b c ON b.k < c.k";
  for (const int syntax : {1, 3, 4}) {
    connectWithDumps(servers().sections("SqlSyntaxType=" + std::to_string(syntax)));
    EXPECT_THAT(textsOf(sql), ElementsAre(EndsWith(std::string("FROM ") + expected[syntax - 1])));
  }
  // No database here takes "(+)".
  connectWithDumps(servers().sections("SqlSyntaxType=2"));
  // The database refuses the text, so the error is ignored and what counts is that the text was
  // sent in this form.
  EXPECT_THAT(
      textsDuring([&] { errorOf(sql); }),
      ElementsAre(EndsWith(
          R"(FROM "public"."a", "public"."b", "public"."b" "c" WHERE ( "a"."k" = "b"."k" (+) ) AND ( "b"."k" < "c"."k" (+) ))")));
  // An inner join needs no "(+)" and therefore works in this syntax too. Only the key 1 is in both
  // tables, which gives N.
  textsDuring([&] { EXPECT_THAT(rows("SELECT r FROM a JOIN b ON a.k = b.k"), ElementsAre("N")); });
}

TEST_F(Sent, ABlockOfKeysIsAnInListAndAnEmptyOneNoCall) {
  connectWithDumps(servers().sections());
  // The keys of o are 2, 1, 2 and NULL. The list has each value once and no NULL, since NULL
  // equals nothing.
  EXPECT_THAT(textsOf("SELECT a.r FROM o LEFT JOIN a ON a.k = o.k"),
              ElementsAre(HasSubstr("database:lite"), EndsWith(R"(WHERE ( "a"."k" IN (1, 2) ))")));
  // The only key left is NULL, so there is nothing to ask pg for, and the one text is that to
  // lite.
  EXPECT_THAT(textsOf("SELECT a.r FROM o LEFT JOIN a ON a.k = o.k WHERE o.k IS NULL"),
              testing::SizeIs(1));
  // The subquery finds no row, and a comparison with ALL of nothing is true, so the condition for
  // the last text becomes one that each row meets.
  EXPECT_THAT(textsOf("SELECT k FROM a WHERE k > ALL (SELECT k FROM o WHERE k > 5)").back(),
              EndsWith("( 1=1 )"));
}

TEST_F(Sent, AComputedKeyTakesNoTextForEachRow) {
  // Adds the keys 3 to 60, so that o has 62 rows with 60 different keys.
  servers().execute("lite",
                    {"WITH RECURSIVE s(k) AS (SELECT 3 UNION SELECT k + 1 FROM s WHERE k < 60) "
                     "INSERT INTO o SELECT k, NULL FROM s"});
  // All 60 keys fit into one block, so the plain join needs two texts, one for each table.
  options.config.joinBlockSize = 100;
  options.config.cacheMemoryKilobytes = 1;
  connectWithDumps(servers().sections());
  const std::string join = "SELECT COUNT(a.k) FROM o LEFT JOIN a ON ";
  Texts expected, counted;
  // The plain equality is the measure for the other forms. It counts 5: the keys 1, 3 and 4 once,
  // and 2 twice.
  textsDuring([&] { expected = rows(join + "a.k = o.k"); });
  // Each of these hides the key in an expression but pairs the same rows, so neither the count nor
  // the number of texts may change.
  for (const std::string on : {"a.k = o.k + 0", "CAST(o.k AS INTEGER) = a.k", "o.k = a.k + 0",
                               "ABS(o.k) = ABS(a.k)", "a.k = o.k AND a.k + o.k > 1"}) {
    EXPECT_THAT(textsDuring([&] { counted = rows(join + on); }), testing::SizeIs(2)) << on;
    EXPECT_EQ(counted, expected) << on;
  }
  // Now the outer side has 20000 rows, many times a block of 100, and still each table is read
  // once.
  servers().execute("pg", {"INSERT INTO b SELECT generate_series(2, 20000)"});
  EXPECT_THAT(textsOf("SELECT COUNT(*) FROM b LEFT JOIN o ON ABS(o.k) = ABS(b.k)"),
              testing::SizeIs(2));
  // The inner rows are read by the first run of a subquery, and again to be kept.
  const std::string exists = "SELECT COUNT(*) FROM o WHERE EXISTS (SELECT * FROM a WHERE ";
  // No row of a has a key above 9, so this also covers an inner table that gives nothing.
  EXPECT_THAT(textsOf(exists + "a.k > 9 AND ABS(a.k) = ABS(o.k))"), testing::SizeIs(3));
  // EXISTS counts rows of o rather than pairs, but as the keys in a are unique, that is 5 as well.
  for (const std::string where : {"ABS(a.k) = ABS(o.k)", "a.k > 0 AND UPPER(a.k) = o.k + 0",
                                  "ABS(a.k) = ABS(o.k) AND a.k <> o.k + 1"}) {
    EXPECT_THAT(textsDuring([&] { counted = rows(exists + where + ")"); }), testing::SizeIs(3))
        << where;
    EXPECT_EQ(counted, expected) << where;
  }
}

// As it compares no times there, SQLite would otherwise give each row with every other.
TEST_F(Sent, TablesThatOnlyTheEngineCanPairAreReadOneByOne) {
  // The two texts differ in case only, so they match after UPPER, and the times are equal. With
  // p.k < q.k just the pair of 1 and 2 is left, which gives q.k = 2.
  servers().execute("lite",
                    {"CREATE TABLE t (k INTEGER, s TEXT, at TIMESTAMP)",
                     "INSERT INTO t VALUES (1, 'x', '2024-02-29'), (2, 'X', '2024-02-29')"});
  connectWithDumps(servers().sections());
  for (const std::string pair : {"p.at = q.at", "UPPER(p.s) = UPPER(q.s)"}) {
    const std::string sql = "SELECT q.k FROM t p, t q WHERE p.k < q.k AND " + pair;
    // The texts end with the table, so even p.k < q.k is left to the engine. Sent on its own, it
    // would make the database pair the rows.
    EXPECT_THAT(textsOf(sql),
                ElementsAre(EndsWith(R"(FROM "t" "p")"), EndsWith(R"(FROM "t" "q")")));
    textsDuring([&] { EXPECT_THAT(rows(sql), ElementsAre("2")); });
  }
}

// The two lists of keys would otherwise ask for every pair of their rows.
TEST_F(Sent, TablesThatAnotherDatabasesRowsLinkAreReadOneByOne) {
  connectWithDumps(servers().sections());
  const std::string join = "SELECT a.r FROM o, a, b WHERE a.k = o.k AND ";
  // In the second case b is also linked to a, in their own database, but the key from o reaches
  // both tables and they are still read apart.
  for (const std::string pair : {"b.k = o.k", "b.k = o.k AND b.k = a.k"}) {
    EXPECT_THAT(textsOf(join + pair),
                ElementsAre(HasSubstr("database:lite"), HasSubstr(R"(FROM "public"."a" WHERE)"),
                            HasSubstr(R"(FROM "public"."b" WHERE)")));
    // Only the key 1 is in all three tables.
    textsDuring([&] { EXPECT_THAT(rows(join + pair), ElementsAre("N")); });
  }
  // Without a link from b to o, the condition between a and b joins them within pg, so one text to
  // lite and one to pg are enough.
  EXPECT_THAT(textsOf(join + "b.k = a.k"), testing::SizeIs(2));
}

// As a key of data files is. PostgreSQL would read the whole table for 1.0, and MariaDB compare
// each row with the whole list.
TEST_F(Sent, ADoubleFindsIntegersByTheirIndex) {
  // 9007199254740993 is 2 to the power of 53 plus 1, the first whole number that a double cannot
  // hold. It rounds to 9007199254740992.
  servers().execute("pg", {"CREATE TABLE w (i INTEGER, big BIGINT)",
                           "INSERT INTO w VALUES (1, 1), (2, 9007199254740993)",
                           "CREATE TABLE g (x DOUBLE PRECISION)", "INSERT INTO g VALUES (1), (2)"});
  // This table stays empty, as only the text sent to it is looked at.
  servers().execute("maria", {"CREATE TABLE m (i INTEGER)"});
  servers().execute("lite", {"CREATE TABLE f (x DOUBLE)", "INSERT INTO f VALUES (1), (2)",
                             "CREATE TABLE l (i INTEGER, big BIGINT)",
                             "INSERT INTO l VALUES (1, 1), (2, 9007199254740993)"});
  connectWithDumps(servers().sections());
  for (const std::string key : {"i", "big"}) {
    // The doubles 1.0 and 2.0 must be written as whole numbers, so that an index on the integer
    // column can serve.
    EXPECT_THAT(textsOf("SELECT w.i FROM f, w WHERE f.x = w." + key).back(),
                EndsWith("IN (1, 2) )"));
  }
  EXPECT_THAT(textsOf("SELECT m.i FROM f, m WHERE f.x = m.i").back(), EndsWith("IN (1, 2) )"));
  // The name is checked right up to IN, since a function or CAST around the column would keep its
  // index from being used.
  EXPECT_THAT(textsOf("SELECT l.i FROM g, l WHERE g.x = l.big").back(),
              EndsWith("\"l\".\"big\" IN (1, 2) )"));
  // From here on, several integers are the same double.
  servers().execute("lite", {"INSERT INTO f VALUES (9007199254740992)"});
  servers().execute("pg", {"INSERT INTO g VALUES (9007199254740992)"});
  textsDuring([&] {
    EXPECT_THAT(rows("SELECT w.i FROM f, w WHERE f.x = w.big ORDER BY w.i"), ElementsAre("1", "2"));
    EXPECT_THAT(rows("SELECT l.i FROM g, l WHERE g.x = l.big ORDER BY l.i"), ElementsAre("1", "2"));
  });
}

// Many tables have no other key, and the engine would read them whole to join them.
TEST_F(Sent, AUuidFindsPostgreSqlsRowsByItsIndex) {
  const std::string known = "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11";
  const std::string other = "00000000-0000-0000-0000-000000000000";
  // In both tables the first row's s is the second row's id, and the second row's s is no UUID at
  // all.
  for (const std::string table : {"u", "v"}) {
    servers().execute("pg", {"CREATE TABLE " + table + " (id UUID, s VARCHAR(40))",
                             "INSERT INTO " + table + " VALUES ('" + known + "', '" + other +
                                 "'), ('" + other + "', 'A0')"});
  }
  servers().execute("lite", {"CREATE TABLE w (s VARCHAR(40))",
                             "INSERT INTO w VALUES ('" + known + "'), ('A0'), (NULL)"});
  connectWithDumps(servers().sections());
  // Both sides are UUIDs of one database, so the join is sent as it stands.
  EXPECT_THAT(textsOf("SELECT COUNT(*) FROM u, v WHERE u.id = v.id"),
              ElementsAre(EndsWith(R"("v"."id" = "u"."id" ))")));
  // Of the three values in w only one can be a UUID. PostgreSQL would refuse the whole statement
  // for 'A0', and NULL matches nothing, so neither is in the list.
  const std::string list = R"(WHERE ( "u"."id" IN (')" + known + "') )";
  EXPECT_THAT(textsOf("SELECT u.s FROM w, u WHERE u.id = w.s").back(), EndsWith(list));
  EXPECT_THAT(textsOf("SELECT u.s FROM u WHERE u.id IN (SELECT s FROM w)").back(), EndsWith(list));
  textsDuring([&] {
    // PostgreSQL has no equality between UUID and VARCHAR. The row whose id is all zeros is found
    // by v.s, and the 'A0' in v.s must match nothing rather than raise an error.
    EXPECT_THAT(rows("SELECT u.s FROM u, v WHERE u.id = v.s"), ElementsAre("A0"));
    EXPECT_THAT(rows("SELECT s FROM u WHERE id IN (SELECT s FROM v)"), ElementsAre("A0"));
  });
}

// As a program gives the keys that it has gathered.
TEST_F(Sent, ALongListOfValuesGoesInPartsToo) {
  // The last group of a UUID has 12 digits: 8 are here and n, from 1000 to 3999, adds the other 4.
  const std::string start = "00000000-0000-0000-0000-00000000";
  servers().execute("pg", {"CREATE EXTENSION citext",
                           "CREATE TABLE u (id UUID PRIMARY KEY, mail CITEXT UNIQUE, k INTEGER)",
                           "INSERT INTO u SELECT CAST('" + start +
                               "' || n AS UUID), 'Anna' || n || '@x.org', n "
                               "FROM generate_series(1000, 3999) n"});
  // Well below the 700 literals and the 2000 markers used below, so that both are longer than one
  // block.
  options.config.joinBlockSize = 400;
  connectWithDumps(servers().sections());
  for (const auto& [column, before, after] :
       {std::array<std::string, 3>{"id", start, ""}, {"mail", "anna", "@X.org"}}) {
    std::string values, markers;
    for (int n = 1000; n < 3000; ++n) {
      // The literals stop at 1699 while the markers go on to 2999.
      if (n < 1700)
        values += (values.empty() ? "'" : ", '") + before + std::to_string(n) + after + "'";
      markers += markers.empty() ? "?" : ", ?";
    }
    const std::string query = "SELECT COUNT(*), MAX(k) FROM u WHERE " + column + " IN (";
    Texts found;
    // Literals are part of the statement and go in one text although they are more than a block.
    EXPECT_THAT(textsDuring([&] { found = rows(query + values + ") AND k > 1000"); }),
                ElementsAre(HasSubstr(" IN ('")));
    // Of the 700 keys, k > 1000 drops the first, which leaves 699 with 1699 as the highest.
    EXPECT_THAT(found, ElementsAre("699|1699")) << column;
    support::Statement prepared(*connection, query + markers + ")");
    for (int n = 1000; n < 3000; ++n) prepared.bind(n - 1000, before + std::to_string(n) + after);
    // 2000 bound values in blocks of 400 make 5 texts. COUNT and MAX must then be put together
    // over all of them.
    EXPECT_THAT(textsDuring([&] {
                  prepared.execute();
                  found = prepared.rows();
                }),
                testing::SizeIs(5));
    EXPECT_THAT(found, ElementsAre("2000|2999")) << column;
  }
}

// SQLite has no small letter for Ä.
TEST_F(Sent, ATextIsSoughtInAnyCaseByAFewKeys) {
  servers().execute("pg", {"CREATE EXTENSION citext", "CREATE TABLE u (k INTEGER, name CITEXT)",
                           "INSERT INTO u VALUES (1, 'Anna'), (2, 'ANNA'), (3, 'Ärmel')"});
  servers().execute(
      "lite", {"CREATE TABLE c (name TEXT)", "INSERT INTO c VALUES ('aNNa'), ('ÄRMEL'), ('Bob')"});
  connectWithDumps(servers().sections());
  const std::string join = "SELECT COUNT(*) FROM u, c WHERE u.name = c.name";
  Texts found;
  // Anna and ANNA become one key in small letters, which finds aNNa in c. Joined back, it pairs
  // with both rows of u, hence 2.
  EXPECT_THAT(textsDuring([&] { found = rows(join + " AND k < 3"); }).back(),
              EndsWith(R"(WHERE ( LOWER("c"."name") IN ('anna') ))"));
  EXPECT_THAT(found, ElementsAre("2"));
  // With Ärmel among the keys, LOWER in SQLite would leave the Ä of ÄRMEL as it is and the row
  // would be missed. So c is read whole and the engine compares, which gives the third pair.
  EXPECT_THAT(textsDuring([&] { found = rows(join); }).back(), EndsWith(R"(FROM "c")"));
  EXPECT_THAT(found, ElementsAre("3"));
  // So many that no text has room for them.
  servers().execute("pg", {"DELETE FROM u WHERE k = 3",
                           "INSERT INTO u SELECT 4, 'Name ' || i FROM generate_series(1, 9000) i"});
  EXPECT_THAT(textsDuring([&] { found = rows(join); }).back(), EndsWith(R"(FROM "c")"));
  // None of the 9000 new names is in c, so the two pairs for aNNa are left.
  EXPECT_THAT(found, ElementsAre("2"));
}

TEST_F(Sent, ATypeThatTheEngineLacksIsGroupedByItsDatabase) {
  const std::string known = "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11";
  // Both databases get the same four rows: open twice, done once and one of NULLs. One list of
  // expected rows thus serves for both.
  servers().execute(
      "pg", {"CREATE TYPE state AS ENUM ('open', 'done')",
             "CREATE TABLE e (s state, yes BOOLEAN, id UUID, host INET)",
             "INSERT INTO e VALUES ('open', true, '" + known + "', '10.0.0.1'), " +
                 "('done', false, '" + known + "', '10.0.0.1'), " + "('open', true, '" + known +
                 "', '10.0.0.1'), (NULL, NULL, NULL, NULL)"});
  servers().execute("maria", {"CREATE TABLE e (s ENUM('open', 'done'), yes BIT, id UUID)",
                              "INSERT INTO e VALUES ('open', 1, '" + known + "'), ('done', 0, '" +
                                  known + "'), ('open', 1, '" + known + "'), (NULL, NULL, NULL)"});
  connectWithDumps(servers().sections());
  for (const std::string table : {"pg.e", "maria.e"})
    for (const auto& [query, expected] : std::vector<std::pair<std::string, Texts>>{
             {"s, COUNT(*) FROM $ GROUP BY s", {"NULL|1", "done|1", "open|2"}},
             {"s FROM $ GROUP BY s HAVING s = 'open'", {"open"}},
             {"DISTINCT s FROM $", {"NULL", "done", "open"}},
             {"COUNT(DISTINCT s), COUNT(DISTINCT yes), COUNT(DISTINCT id) FROM $", {"2|2|1"}},
             {"s FROM $ WHERE s <> 'open' OR id NOT IN ('" + known + "', 'x')", {"done"}},
             {"TOP 2 s FROM $ WHERE yes = 0 OR s <> 'x' ORDER BY s", {"done", "open"}},
             {"yes, COUNT(*) FROM $ GROUP BY yes ORDER BY yes", {"NULL|1", "0|1", "1|2"}},
             {"DISTINCT id, yes FROM $ ORDER BY id", {"NULL|NULL", known + "|0", known + "|1"}}}) {
      // The $ stands for the table; it is escaped because a bare $ means the end of the text in a
      // regular expression.
      const std::string sql = "SELECT " + std::regex_replace(query, std::regex(R"(\$)"), table);
      Texts found;
      // One text with such a word in it shows that the database did the grouping or choosing,
      // instead of handing over all its rows.
      EXPECT_THAT(textsDuring([&] { found = rows(sql); }),
                  ElementsAre(testing::ContainsRegex("DISTINCT|GROUP BY|WHERE|LIMIT")))
          << sql;
      // The order is not compared. Still, TOP 2 tells by which order the rows were chosen: as
      // texts, done comes before open, while the order of the type's values would give open twice.
      EXPECT_THAT(found, testing::UnorderedElementsAreArray(expected)) << sql;
    }
}

TEST_F(Sent, OnlyListedFunctionsAreWritten) {
  // Each half of the OR has a part that needs a function, so the conditions cannot simply be cut
  // at the top AND.
  const std::string sql = "SELECT k FROM a WHERE (k = 1 AND ABS(k) = 1) OR (k = 2 AND r LIKE 's')";
  connectWithDumps(servers().sections());
  // Without the functions each half shrinks to its comparison of k, and the two become one list.
  // It may let too many rows through but none too few, and the engine checks the rest.
  EXPECT_THAT(textsOf(sql), ElementsAre(EndsWith(R"(WHERE ( "a"."k" IN (1, 2) ))")));
  // Small letters, a space after the comma and parentheses after a name are all accepted in the
  // list.
  connectWithDumps(servers().sections("Functions=abs, LIKE,CAST,NOW(),TIMESTAMPADD"));
  EXPECT_THAT(textsOf(sql),
              ElementsAre(AllOf(HasSubstr(R"(ABS("a"."k"))"), HasSubstr("LIKE 's'"))));
  EXPECT_THAT(textsOf("SELECT CAST(k AS NUMERIC(9, 2)), NOW() FROM a"),
              ElementsAre(HasSubstr(R"(SELECT CAST("a"."k" AS NUMERIC(9, 2)), NOW() FROM)")));
  // The interval's name is a string from the statement, and no part of this one may reach the
  // text.
  EXPECT_THAT(
      textsDuring([&] { errorOf("SELECT TIMESTAMPADD('day, 1); DROP', k, NOW()) FROM a"); }),
      ElementsAre(Not(HasSubstr("DROP"))));
}

TEST_F(Sent, WhatIsDueIsFoundThere) {
  // One date is long past and the other far ahead, so exactly one row is deleted in each database.
  const Texts table = {"CREATE TABLE bills (due DATE)",
                       "INSERT INTO bills VALUES ('2020-01-31'), ('9999-12-31')"};
  for (const char* name : {"pg", "maria"}) servers().execute(name, table);
  connect(servers().sections());
  for (const std::string name : {"pg", "maria"})
    EXPECT_EQ(connection->execute("DELETE FROM " + name + ".bills WHERE due < NOW()"), 1) << name;
}

// With a CAST around it, a query for the few new orders reads all.
TEST_F(Sent, AnEnumOfMariaDbsIsFoundByItsIndex) {
  // MariaDB takes a number compared with an ENUM as the position of a value, so s = 2 would mean
  // 'new' here. The text must therefore have '2' in quotes.
  servers().execute("maria", {"CREATE TABLE e (s ENUM('2', 'new'))", "INSERT INTO e VALUES ('2')"});
  connectWithDumps(servers().sections());
  EXPECT_THAT(textsOf("SELECT s FROM e WHERE s = 2"),
              ElementsAre(HasSubstr(R"("e"."s" = '2' AND)")));
  textsDuring([&] {
    EXPECT_EQ(connection->execute("UPDATE e SET s = s"), 1);  // an unchanged row is saved
    EXPECT_EQ(connection->execute("DELETE FROM e WHERE s <> 'new'"), 1);
  });
}

TEST_F(Sent, LongListsAndBlocksKeepWithinTheLimit) {
  servers().execute("pg", {"INSERT INTO b SELECT generate_series(2, 20000)"});
  // Together with the 2, 1 and 2 from SetUp, the keys 3 to 9000 make 9001 rows that have a key.
  // The row of NULLs is not counted.
  servers().execute("lite",
                    {"WITH RECURSIVE s(k) AS (SELECT 3 UNION SELECT k + 1 FROM s WHERE k < 9000) "
                     "INSERT INTO o SELECT k, NULL FROM s"});
  // As large as b itself, so the block size does not limit the length of a text here.
  options.config.joinBlockSize = 20000;
  connect(servers().sections());
  EXPECT_THAT(rows("SELECT COUNT(*) FROM o WHERE k IN (SELECT k FROM b)"), ElementsAre("9001"));
  EXPECT_THAT(rows("SELECT COUNT(o.k) FROM b LEFT JOIN o ON o.k = b.k"), ElementsAre("9001"));
  std::string list = "1";
  // Besides 1, none of the 5301 values is in a table. The list takes 31801 characters as written,
  // and about 37100 with the space after the comma that the sent texts have.
  for (int i = 0; i < 5300; ++i) list += "," + std::to_string(70000 + i);
  const std::string in = " IN (" + list + ")";
  EXPECT_THAT(rows("SELECT r, COUNT(*) FROM a WHERE k" + in + " GROUP BY r"), ElementsAre("N|1"));
  // The list belongs to the join and not to the WHERE. So the row with a.k = 2 stays although 2 is
  // not in the list, with NULL for b.k, even though b has a 2.
  EXPECT_THAT(rows("SELECT a.k, b.k FROM a LEFT JOIN b ON b.k = a.k AND b.k" + in +
                   " WHERE a.k < 3 ORDER BY 1"),
              ElementsAre("1|1", "2|NULL"));
  EXPECT_THAT(rows("SELECT r FROM o WHERE k = 1 AND k IN (SELECT k FROM a WHERE k" + in + ")"),
              ElementsAre("North"));
  EXPECT_EQ(connection->execute("DELETE FROM a WHERE k" + in), 1);
  // The keys 1 to 7999 are 7999 rows, and the second 2 makes them 8000.
  EXPECT_EQ(connection->execute("DELETE FROM o WHERE k IN (SELECT k FROM b WHERE k < 8000)"), 8000);
}

// The rows are those of a table without an index, which is read whole.
TEST_F(Sent, AListThatIsTooLongGoesInPartsToAColumnWithAnIndex) {
  // Three spellings for each number, differing in a capital or a space at the end. Whether they
  // are equal depends on the column's type and collation.
  const std::string names = "('name #'), ('Name #'), ('name # ')";
  // The last field counts the text that reads the list and those for its parts of 300. INTEGER has
  // 900 different values, which makes 3 + 1. The names for VARCHAR in pg are 2600, so 9 + 1.
  // CITEXT ignores the case and is left with 1800, so 6 + 1.
  const struct {
    std::string database, type, values, last;
    size_t texts;
  } cases[] = {{"pg", "INTEGER", "(#)", "NULL", 4},
               {"pg", "DATE", "('#-02-28')", "NULL", 4},
               {"pg", "VARCHAR(20)", names, "NULL", 10},
               {"maria", "VARCHAR(20) COLLATE utf8mb4_general_ci", names, "'Name 15Ł'", 10},
               {"maria", "VARCHAR(20) CHARACTER SET latin1", names, "'Name 15Ł'", 5},
               {"lite", "VARCHAR(20) COLLATE NOCASE", names, "NULL", 10},
               {"pg", "CITEXT", names, "NULL", 7}};
  const auto fill = [](const std::string& database, const std::string& table,
                       const std::string& type, const std::string& values) {
    servers().execute(
        database, {"DROP TABLE IF EXISTS " + table, "CREATE TABLE " + table + " (v " + type + ")",
                   "INSERT INTO " + table + " VALUES " + values});
  };
  servers().execute("pg", {"CREATE EXTENSION citext"});
  options.config.joinBlockSize = 300;
  for (const auto& [database, type, values, last, texts] : cases) {
    SCOPED_TRACE(database + " " + type);
    std::string listed = "(" + last + ")", all = "(NULL)";
    // Multiples of 5 are left out of the list if even and put in capitals if odd, so the list has
    // some values for 900 of the 1000 numbers.
    for (int i = 1000; i < 2000; ++i) {
      const std::string some =
          ", " + std::regex_replace(values, std::regex("#"), std::to_string(i));
      all += some;
      // A database may find 'name 1005' by 'NAME 1005'.
      listed += i % 5 ? some : i % 2 ? platform::toUpper(some) : "";
    }
    fill(database, "t", type, all);
    // The same rows without an index serve as the measure for the result.
    fill(database, "u", type, all);
    servers().execute(database, {"CREATE INDEX i ON t (v)"});
    const std::string other = database == "lite" ? "pg" : "lite";
    // Cuts the collation or character set off, as the other database may not know it. A type
    // without a space is taken whole.
    fill(other, "list", type.substr(0, type.find(' ')), listed);
    connectWithDumps(servers().sections());
    const std::string where = " WHERE v IN (SELECT v FROM " + other + ".list)";
    Texts found, expected;
    EXPECT_EQ(textsDuring([&] { found = rows("SELECT v FROM " + database + ".t" + where); }).size(),
              texts);
    textsDuring([&] { expected = rows("SELECT v FROM " + database + ".u" + where); });
    // The parts may bring the rows in another order. Duplicates are kept, so a row that two parts
    // find, say by 'name 1001' and 'Name 1001', would show as a difference.
    std::ranges::sort(found);
    std::ranges::sort(expected);
    EXPECT_EQ(found, expected);
  }
}

TEST_F(Sent, ATextThatLeavesOutConditionsStillJoinsItsTables) {
  connectWithDumps(servers().sections());
  // 2001 values that are to be excluded. Unlike an IN list, a NOT IN cannot be split into parts
  // whose rows are added up.
  std::string list = "9";
  for (int i = 0; i < 2000; ++i) list += "," + std::to_string(70000 + i);
  // Though the long condition may be left out, the join must not be, or the database would pair
  // each row of a with every row of b.
  EXPECT_THAT(textsOf("SELECT a.r FROM a, b WHERE a.k = b.k AND a.k NOT IN (" + list + ")"),
              ElementsAre(HasSubstr(R"("b"."k" = "a"."k")")));
}

TEST_F(Sent, NamesCannotChangeTheStatement) {
  // The table's name is Odd" -- with a quote and a comment sign, and a column has a quote and a
  // semicolon. Copied without doubling the quote, they would end the name early.
  servers().execute("pg", {R"(CREATE TABLE "Odd"" --" ("x""; y" INTEGER, "select" INTEGER))",
                           R"(INSERT INTO "Odd"" --" VALUES (1, 2))"});
  connect(servers().sections());
  // The names are given in other cases and in brackets, and the alias a" b has a quote of its own.
  EXPECT_THAT(rows(R"(SELECT [X"; y], "SELECT" FROM pg.[odd" --] [a" b] WHERE [x"; y] = 1)"),
              ElementsAre("1|2"));
}

TEST_F(Sent, CodesAreTranslatedBothWaysInEveryMode) {
  // The second configuration turns pushdown and translation mode off; the rows must be the same.
  for (const char* configuration : {"", "[DQP]\nTranslationMode=0\nPushdownMode=0"}) {
    connect(withCodes(), configuration);
    // The names must hold wherever r is used: sorted, compared, in LIKE, with a text added,
    // grouped, and joined with o, which stores the names themselves. East and NULL in o find no
    // partner, hence two NULLs in the last case.
    const std::pair<const char*, Texts> cases[] = {
        {"SELECT r FROM a ORDER BY r DESC", {"X", "South", "North", "NULL"}},
        {"SELECT k FROM a WHERE r IN ('North', 'X') ORDER BY k", {"1", "3"}},
        {"SELECT k FROM a WHERE r = 'South' OR ABS(k) = 9", {"2"}},
        {"SELECT k FROM a WHERE r LIKE '%orth' AND r + '!' = 'North!'", {"1"}},
        {"SELECT MIN(r) FROM a GROUP BY r HAVING r = 'South'", {"South"}},
        {"SELECT k FROM a WHERE r IN (SELECT r FROM o) ORDER BY k", {"1", "2"}},
        {"SELECT k FROM o WHERE r IN (SELECT r FROM a) ORDER BY k", {"1", "2"}},
        {"SELECT a.k FROM o LEFT JOIN a ON a.r = o.r ORDER BY 1", {"NULL", "NULL", "1", "2"}}};
    for (const auto& [sql, expected] : cases)
      EXPECT_EQ(rows(sql), expected) << sql << configuration;
    // One bound is a literal and the other a parameter, and both must be taken as names. X lies
    // beyond South and is not found.
    support::Statement query(*connection,
                             "SELECT k FROM a WHERE r BETWEEN 'North' AND ? ORDER BY k");
    query.bind(0, "South");
    query.execute();
    EXPECT_THAT(query.rows(), ElementsAre("1", "2"));
  }
  // The new row is stored as T, and NOW() in the condition below finds it by that code.
  connection->execute("INSERT INTO a VALUES (5, 'NOW')");
  EXPECT_EQ(connection->execute("UPDATE a SET r = 'South' WHERE r = 'North'"), 1);
  EXPECT_THAT(rows("SELECT k FROM a WHERE r = NOW()"), ElementsAre("5"));
  // Without the codes the stored values show: S for the row changed from North, and T for the
  // inserted one.
  connect(servers().sections());
  EXPECT_THAT(rows("SELECT r FROM a WHERE k IN (1, 5) ORDER BY k"), ElementsAre("S", "T"));
}

TEST_F(Sent, AnEnumMayHaveCodes) {
  servers().execute("pg", {"CREATE TYPE state AS ENUM ('o', 'd')", "CREATE TABLE e (s state)",
                           "INSERT INTO e VALUES ('o'), ('d')"});
  servers().execute("maria",
                    {"CREATE TABLE e (s ENUM('o', 'd'))", "INSERT INTO e VALUES ('o'), ('d')"});
  // The other names in o, such as South, are no value of the enum and must simply not match.
  servers().execute("lite", {"INSERT INTO o VALUES (5, 'open')"});
  connect(servers().sections() +
          "[Codes pg.e.s]\no=open\nd=done\n[Codes maria.e.s]\no=open\n"
          "d=done\n");
  for (const std::string table : {"pg.e", "maria.e"}) {
    // Sorted by the names, while the type itself has o before d.
    EXPECT_THAT(rows("SELECT s FROM " + table + " ORDER BY s"), ElementsAre("done", "open"));
    EXPECT_THAT(rows("SELECT s FROM " + table + " WHERE s = 'open'"), ElementsAre("open"));
    EXPECT_THAT(rows("SELECT s FROM " + table + " WHERE s IN (SELECT r FROM o)"),
                ElementsAre("open"));
    EXPECT_EQ(connection->execute("UPDATE " + table + " SET s = 'done' WHERE s = 'open'"), 1);
    EXPECT_EQ(connection->execute("INSERT INTO " + table + " VALUES ('open')"), 1);
    // The update turned the open row into a second done, and the insert added an open one.
    EXPECT_THAT(rows("SELECT s, COUNT(*) FROM " + table + " GROUP BY s ORDER BY s"),
                ElementsAre("done|2", "open|1"));
  }
}

TEST_F(Sent, ViewsAreReadFromTheirTrees) {
  // The alias and the literal in the first view contain the words where and group by, so looking
  // for these words in the text would cut the query in the wrong places.
  const std::string list = withCodes(
      "[View some]\nQuery=SELECT k AS \"group where\", r FROM pg.a WHERE r <> 'where group by' AND "
      "k < 3\n"
      "[View counts]\nQuery=SELECT a.r, COUNT(*) AS m FROM a, o WHERE a.k = o.k GROUP BY a.r\n"
      "[View deep]\nQuery=SELECT * FROM counts\n[View broken]\nQuery=SELECT nothing FROM a\n");
  connect(list);
  // The view joins two databases. The key 2 is in o twice, which gives South a count of 2, while
  // North has 1 and is dropped.
  EXPECT_THAT(rows("SELECT * FROM counts WHERE m > 1"), ElementsAre("South|2"));
  EXPECT_THAT(rows("SELECT \"group where\" FROM \"some\" WHERE r = 'North'"), ElementsAre("1"));
  EXPECT_THAT(errorOf("SELECT * FROM deep"),
              HasSubstr("Nested view definitions are not supported"));
  EXPECT_THAT(errorOf("SELECT * FROM broken"),
              AllOf(HasSubstr("Invalid definition for View:<broken>."), HasSubstr("nothing")));
  EXPECT_NE(errorOf("DELETE FROM counts"), "");
  connectWithDumps(list);
  // The name compared with the view's column is turned into the code of the table below it, and as
  // view and b are both in pg, one text does.
  EXPECT_THAT(
      textsOf("SELECT b.k FROM \"some\" s, b WHERE s.r = 'North' AND b.k = s.\"group where\""),
      ElementsAre(HasSubstr("= 'N'")));
}

// Needs empty tables only, so it uses the plain fixture and not the rows of Sent.
TEST_F(Distributed, TheTraceSaysWhatStaysWithTheEngine) {
  for (const char* name : {"pg", "lite"}) servers().execute(name, {"CREATE TABLE t (a INTEGER)"});
  options.traceFile = folder.pathOf("trace");
  options.traceOption = 3;
  connect(servers().sections());
  const std::pair<const char*, const char*> cases[] = {
      {"SELECT a FROM pg.t WHERE a IN (SELECT a FROM lite.t)",
       "Main Query has tables from other DBs."},
      {"SELECT a FROM pg.t WHERE a IN (SELECT x.a FROM pg.t x, lite.t y)",
       "Nested query has tables from multiple DBs."},
      {"SELECT x.a FROM pg.t x, pg.t y WHERE x.a + y.a = 3", "Merging pJoinExp with pWhereExp"},
      // MariaDB would list its keys in seconds.
      {"SELECT x.a FROM pg.t x, pg.t y WHERE x.a = y.a", "bSkipFkeyOrder=1"}};
  for (const auto& [sql, line] : cases) {
    // The trace grows with each query, so the search starts where it ended before this one.
    // Otherwise a line left by an earlier query could be found.
    const size_t before = platform::readFile(options.traceFile).size();
    rows(sql);
    EXPECT_NE(platform::readFile(options.traceFile).find(line, before), std::string::npos) << sql;
  }
}

}  // namespace
