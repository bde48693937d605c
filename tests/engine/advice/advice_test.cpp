// Who writes SQL as other databases understand it is told what it is here. To follow that to the
// letter gives the rows that the other database gives.
#include <gmock/gmock.h>

#include <map>
#include <regex>
#include <set>

#include "tests/support/databases/database_servers.h"
#include "tests/support/engine_client.h"
#include "tools/sqltest/database.h"

namespace {

using namespace std::string_literals;
using Rows = std::vector<std::string>;

// The engine's own table, so the test follows the advice that users get. refused is the text to
// take out and write is what goes in its place; an empty refused means advice for the statement as
// a whole, and an empty write means a row that these tests don't follow. keys stands for the row
// in the list of what was tried.
constexpr struct Advice {
  std::string_view keys, refused, write;
} kAdvice[] = {
#include "engine/base/advice.inc"
};

// With NULLs, ties, copies of rows, and values that a careless formula gets wrong.
constexpr const char* kTables[][3] = {
    {"t", "a INTEGER, b INTEGER, x DATE, name VARCHAR(20), active BOOLEAN",
     "(1, 20, '2024-01-31', 'Ann', TRUE), (2, 10, '2024-02-29', 'bob', FALSE), "
     "(2, 10, '2024-02-29', 'bob', FALSE), (2, 30, NULL, NULL, NULL), (3, 3, '2023-12-31', 'A', "
     "TRUE), (-5, NULL, '2023-01-01', 'Di', NULL), (NULL, 7, '2024-02-29', 'Ann', FALSE)"},
    {"u", "a INTEGER, b INTEGER", "(2, 21), (2, 21), (3, 3), (9, NULL), (NULL, 40)"},
    {"v", "a INTEGER, b INTEGER", "(2, 5), (3, NULL)"},
    {"texts", "x VARCHAR(40), a VARCHAR(20), b VARCHAR(20)",
     "('Ann-1', 'Ann', 'Lee'), ('a-b-c', 'a', NULL), ('abcdefgh', 'd', 'x'), ('-Ann ', NULL, 'y'), "
     "('q', 'a', 'a'), (NULL, 'z', NULL)"},
    {"numbers", "x DOUBLE PRECISION", "(1.25), (2.75), (2.75), (9), (-2.5), (0.5), (NULL)"},
    {"dates", "x DATE, a DATE, b DATE",
     "('2024-03-31', '2024-03-01', '2024-03-11'), ('2023-01-01', '2024-01-09', '2023-02-09'), "
     "('2020-12-31', '2020-02-29', NULL), ('2026-12-28', NULL, NULL), (NULL, NULL, NULL)"},
    {"stamps", "x TIMESTAMP", "('2024-03-15 13:05:09'), ('2024-01-31 23:59:59'), (NULL)"}};

// What the database calls the types of kTables.
std::string inDialectOf(const std::string& database, std::string sql) {
  // kTables names the types once; maria gets DATETIME for TIMESTAMP, here gets BIT for BOOLEAN,
  // and the other databases take the text as it is.
  if (database == "maria") sql = std::regex_replace(sql, std::regex("TIMESTAMP"), "DATETIME");
  if (database == "here") sql = std::regex_replace(sql, std::regex("BOOLEAN"), "BIT");
  return sql;
}

// One statement as a user of another database types it. sql must hold the refused text letter for
// letter, because the test finds the place to change by that text. If the advice is for the whole
// statement, written is needed too.
struct Typed {
  std::string database, sql;
  std::string written = {};  // where whole statements are advised, one that holds the advised one
  std::string meant = {};    // for the database, where none of the three knows `sql`
};
// Each statement is run as it stands in the database named, or as meant where that is given, and
// in the engine after following the advice; the rows must agree. For a new row of advice with a
// write text, add a statement here, or the last check of the test fails.
const Typed kTyped[] = {
    // Types and names
    {"pg", "SELECT CAST(active AS BOOLEAN) FROM t"},
    {"pg", "SELECT CAST(x AS TEXT) FROM texts"},
    {"maria", "SELECT CAST(x AS DATETIME) FROM dates"},
    {"lite", "SELECT CAST(x AS MONEY) FROM numbers"},
    {"lite", "SELECT CAST(x AS NVARCHAR(20)) FROM texts"},
    {"pg", "SELECT CAST(x AS CHARACTER VARYING(20)) FROM texts"},
    {"maria", "SELECT INT(x) FROM numbers", "", "SELECT FLOOR(x) FROM numbers"},
    {"maria", "SELECT `a` FROM t"},
    // Functions
    {"pg", "SELECT BTRIM(x) FROM texts"},
    {"pg", "SELECT TRIM(x) FROM texts"},
    {"pg", "SELECT CEIL(x) FROM numbers"},
    {"maria", "SELECT CHARINDEX('-', x) FROM texts", "", "SELECT LOCATE('-', x) FROM texts"},
    {"maria", "SELECT INSTR(x, '-') FROM texts"},
    {"maria", "SELECT LOCATE('-', x) FROM texts"},
    {"pg", "SELECT POSITION('-' IN x) FROM texts"},
    {"pg", "SELECT STRPOS(x, '-') FROM texts"},
    {"pg", "SELECT CHR(65)"},
    {"pg", "SELECT COALESCE(a, b) FROM t"},
    {"pg", "SELECT COALESCE(a, b, 0) FROM t"},
    {"maria", "SELECT CONCAT(a, b, x) FROM texts"},
    {"maria", "SELECT CONVERT(x, CHAR) FROM (SELECT REPEAT(x, 9) x FROM texts) q"},
    {"maria", "SELECT a FROM t WHERE x < GETDATE()", "", "SELECT a FROM t WHERE x < NOW()"},
    {"maria", "SELECT DATE(x) FROM stamps"},
    {"maria", "SELECT DATE_FORMAT(x, '%Y-%m') FROM stamps"},
    {"pg", "SELECT DATE_PART('year', x) FROM dates"},
    {"pg", "SELECT DATE_TRUNC('month', x) FROM dates"},
    {"pg", "SELECT DATE_TRUNC('month', x) FROM stamps"},
    {"maria", "SELECT DATEDIFF(b, a) FROM dates"},
    {"maria", "SELECT DATEPART(year, x) FROM dates", "", "SELECT YEAR(x) FROM dates"},
    {"maria", "SELECT DAY(x) FROM dates"},
    {"maria", "SELECT EOMONTH(x) FROM dates", "", "SELECT LAST_DAY(x) FROM dates"},
    {"maria", "SELECT LAST_DAY(x) FROM dates"},
    {"maria", "SELECT LAST_DAY(x) FROM stamps"},
    {"pg", "SELECT EXTRACT(YEAR FROM x) FROM dates"},
    {"maria", "SELECT IF(a > 1, 'yes', 'no') FROM t"},
    {"lite", "SELECT IIF(a > 1, 'yes', 'no') FROM t"},
    {"maria", "SELECT ISNULL(a) FROM t"},
    {"maria", "SELECT LEN(x) FROM texts", "", "SELECT CHAR_LENGTH(RTRIM(x)) FROM texts"},
    {"pg", "SELECT LN(x) FROM numbers WHERE x > 0"},
    {"pg", "SELECT LPAD(x, 5, '0') FROM texts"},
    {"maria", "SELECT LPAD(x, 5, '0') FROM (SELECT a x FROM t) q"},
    {"pg", "SELECT RPAD(x, 5, '-') FROM texts"},
    {"maria", "SELECT MID(x, 2, 3) FROM texts"},
    {"pg", "SELECT NULLIF(a, b) FROM t"},
    {"maria", "SELECT NZ(a, 0) FROM t", "", "SELECT IFNULL(a, 0) FROM t"},
    {"maria", "SELECT POW(x, 2) FROM numbers"},
    {"maria", "SELECT REPLICATE(x, 3) FROM texts", "", "SELECT REPEAT(x, 3) FROM texts"},
    {"lite", "SELECT ROUND(x) FROM numbers"},
    {"pg", "SELECT SPLIT_PART(x, '-', 1) FROM texts"},
    {"lite", "SELECT STRFTIME('%Y-%m', x) FROM dates"},
    {"lite", "SELECT SUBSTR(x, 2) || '.' FROM texts"},
    {"pg", "SELECT SUBSTRING(x, 2) || '.' FROM texts"},
    {"pg", "SELECT SUBSTRING(x FROM 2 FOR 3) FROM texts"},
    {"maria", "SELECT SUBSTRING_INDEX(x, '-', 1) FROM texts"},
    {"maria", "SELECT TIME(x) FROM stamps"},
    {"maria", "SELECT TIMESTAMP(x) FROM dates"},
    {"pg", "SELECT TO_CHAR(x, 'YYYY-MM') FROM stamps"},
    {"pg", "SELECT TRUNC(x) FROM numbers"},
    {"maria", "SELECT WEEKDAY(x) FROM dates"},
    {"maria", "SELECT WEEKOFYEAR(x) FROM dates"},
    {"pg", "SELECT COUNT(*) FILTER (WHERE a > 1) FROM t"},
    // Literals, signs and conditions
    {"pg", "SELECT a FROM t WHERE x = DATE '2024-02-29'"},
    {"pg", "SELECT x FROM stamps WHERE CAST(x AS TIME) < TIME '13:05:00'"},
    {"pg", "SELECT x FROM stamps WHERE x > TIMESTAMP '2024-02-29 13:05:00'"},
    {"maria", "SELECT x - INTERVAL 7 DAY FROM dates"},
    {"maria", "SELECT x - INTERVAL 7 DAY FROM stamps"},
    {"maria", "SELECT a % 2 FROM t"},
    {"pg", "SELECT x::DATE FROM stamps"},
    {"pg", "SELECT a ^ 2 FROM t"},
    {"maria", "SELECT a DIV 2 FROM t"},
    {"pg", "SELECT x FROM texts WHERE x ILIKE 'a%'"},
    {"pg", "SELECT b FROM t WHERE a ISNULL"},
    {"pg", "SELECT b FROM t WHERE a NOTNULL"},
    {"maria", "SELECT x FROM dates WHERE x LIKE '2024%'"},
    {"pg", "SELECT b - a FROM dates"},
    {"pg", "SELECT SUM(b - a) FROM dates"},
    {"pg", "SELECT x FROM dates WHERE b - a > 9"},
    {"pg", "SELECT x - INTERVAL '1' MONTH FROM dates"},
    // Queries
    {"pg", "SELECT t.b, u.b FROM t JOIN u USING (a)"},
    {"maria", "SELECT a FROM t ORDER BY a LIMIT 2"},
    {"pg", "SELECT ROUND(AVG(a), 2), SUM(a) * 1.0 / COUNT(a) FROM t",
     "SELECT ROUND(m, 2), s * 1.0 / c FROM (SELECT AVG(a * 1.0) m, SUM(a) s, COUNT(a) c FROM t) q"},
    {"maria", "SELECT a FROM t GROUP BY a ORDER BY SUM(b) / COUNT(b)",
     "SELECT a FROM (SELECT a, SUM(b) s, COUNT(b) c FROM t GROUP BY a) q ORDER BY s / c"},
    {"pg", "SELECT a, (SELECT b FROM u WHERE a = 1) FROM t",
     "SELECT a, m FROM t LEFT JOIN (SELECT b m FROM u WHERE a = 1) q ON 1 = 1"},
    {"maria", "SELECT CASE WHEN a > 1 THEN 'more' ELSE a END FROM t",
     "SELECT CASE WHEN a > 1 THEN 'more' ELSE CAST(a AS VARCHAR) END FROM t"},
    {"maria", "SELECT YEAR(x) k, COUNT(*) FROM t GROUP BY k",
     "SELECT YEAR(x) k, COUNT(*) FROM t GROUP BY YEAR(x)"},
    {"maria", "SELECT CASE WHEN a > 1 THEN 2 ELSE 1 END k, SUM(b) FROM t GROUP BY k",
     "SELECT k, SUM(b) FROM (SELECT CASE WHEN a > 1 THEN 2 ELSE 1 END k, b FROM t) q GROUP BY k"},
    {"maria", "SELECT a FROM t ORDER BY CASE WHEN a > 1 THEN 2 ELSE 1 END, a",
     "SELECT a FROM (SELECT a, CASE WHEN a > 1 THEN 2 ELSE 1 END k FROM t) q ORDER BY k, a"},
    {"maria", "SELECT a, COUNT(*) c FROM t GROUP BY a HAVING c > 1",
     "SELECT a, COUNT(*) c FROM t GROUP BY a HAVING COUNT(*) > 1"},
    {"lite", "SELECT a + 1 k FROM t WHERE k > 1",
     "SELECT k FROM (SELECT a + 1 k FROM t) q WHERE k > 1"},
    {"maria", "SELECT a FROM t WHERE name = \"Ann\""},
    {"maria", "SELECT a FROM t GROUP BY a HAVING CASE WHEN COUNT(*) > 1 THEN 1 END = 1",
     "SELECT a FROM (SELECT a, COUNT(*) c FROM t GROUP BY a) q WHERE c > 1"},
    {"pg", "SELECT t.a, u.b FROM t FULL JOIN u ON u.a = t.a",
     "SELECT t.a, u.b FROM t LEFT JOIN u ON u.a = t.a UNION ALL SELECT NULL, b FROM u WHERE NOT "
     "EXISTS (SELECT * FROM t WHERE t.a = u.a)"},
    {"pg", "SELECT t.a, v.b FROM t LEFT JOIN (u JOIN v ON v.a = u.a) ON u.a = t.a",
     "SELECT t.a, q.b FROM t LEFT JOIN (SELECT u.a, v.b FROM u JOIN v ON v.a = u.a) q ON q.a = "
     "t.a"},
    {"pg", "SELECT u.b, t.b FROM t RIGHT JOIN u ON t.a = u.a"},
};

// Tells whether the outermost query has an order. An ORDER BY in parentheses sorts a subquery and
// says nothing about the result: SELECT a FROM (SELECT a FROM t ORDER BY a) q counts as unordered.
// The search is for capitals.
bool isOrdered(std::string sql) {
  // Matches a pair of parentheses with none inside, so each turn peels off one level until none is
  // left.
  const std::regex innermost("\\([^()]*\\)");
  while (std::regex_search(sql, innermost)) sql = std::regex_replace(sql, innermost, "");
  return sql.find("ORDER BY") != sql.npos;
}

// Numbers to seven digits, a day without midnight, and an empty text as the store keeps it.
std::string plain(const std::optional<std::string>& given) {
  // Drops a midnight at the end with its fraction and zone, and trailing blanks: 2024-02-29
  // 00:00:00.000 becomes 2024-02-29, while 2024-01-31 23:59:59 stays whole.
  const std::regex loose("( 00:00:00([.]0+)?([+]00)?)? *$");
  const std::string value = std::regex_replace(given.value_or(""), loose, "");
  char *end, number[32];
  // strtod leaves end at the first character that isn't part of a number. 1.50 is read to its end
  // and becomes 1.5; 2024-02-29 stops at the first hyphen and stays text. Empty values are sorted
  // out first below, since they too would count as read to the end and pass for 0.
  snprintf(number, sizeof number, "%.7g", std::strtod(value.c_str(), &end));
  return value.empty() ? "NULL" : *end ? value : number;
}

// Keeps databases by name, each with the tables of kTables. The engine is there for every test;
// the others are started by the one test that compares rows. gtest makes a new object for each
// test, so emptied tables don't carry over.
class Advised : public testing::Test {
 protected:
  Advised() { add("here", sqltest::openEngine({}, {})); }

  void startOtherDatabases() {
    servers_.emplace();
    for (const std::string name : support::DatabaseServers::kNames)
      add(name, sqltest::openOdbc(servers_->connectString(name)));
  }

  // The tables themselves stay, so the same statements can run again over no rows.
  void emptyAllTables() {
    for (const auto& [name, database] : databases_)
      for (const auto& table : kTables) change(name, "DELETE FROM "s + table[0]);
  }

  std::string errorOf(const std::string& sql) {
    return databases_["here"]->run(sql).error.value_or("");
  }

  // In their order if the statement has one.
  Rows rowsOf(const std::string& database, const std::string& sql) {
    // An error becomes a row with the statement in it, so it fails the comparison and shows in the
    // message.
    const sqltest::Answer answer = databases_[database]->run(sql);
    if (answer.error) return {sql + ": " + *answer.error};
    Rows rows;
    for (size_t i = 0; i < answer.values.size(); ++i) {
      // The values come in one flat list: with two columns, values 0 and 2 begin rows. The bar
      // closes a value, so 1 and 23 don't read like 12 and 3.
      if (i % answer.columnCount == 0) rows.emplace_back();
      rows.back() += plain(answer.values[i]) + '|';
    }
    // Without an order the databases may give their rows in a different sequence. Sorting keeps
    // copies of a row, so their number is still compared.
    if (!isOrdered(sql)) std::ranges::sort(rows);
    return rows;
  }

 private:
  void add(const std::string& name, std::unique_ptr<sqltest::Database> database) {
    // change looks the database up by name, so it must be in the map first.
    databases_[name] = std::move(database);
    for (const auto& [table, columns, rows] : kTables) {
      change(name, inDialectOf(name, "CREATE TABLE "s + table + " (" + columns + ")"));
      change(name, "INSERT INTO "s + table + " VALUES " + rows);
    }
  }
  void change(const std::string& name, const std::string& sql) {
    // Throws, because a comparison over a table that wasn't made or filled would tell nothing.
    if (const auto error = databases_[name]->run(sql).error)
      throw std::runtime_error(sql + ": " + *error);
  }

  // Declared before databases_, so the connections are closed before the servers go.
  std::optional<support::DatabaseServers> servers_;
  std::map<std::string, std::unique_ptr<sqltest::Database>> databases_;
};

TEST_F(Advised, GivesTheRowsOfWhatWasTyped) {
  startOtherDatabases();
  std::set<std::string_view> followed;
  // Follows each refusal to the letter until there is none.
  auto follow = [&](const Typed& typed) {
    std::string sql = typed.sql;
    // One statement can be refused several times, so the changed text is run again until the
    // engine takes it.
    for (std::string error; !(error = errorOf(sql)).empty();) {
      // A row fits if its whole sentence stands in the error: a blank, refused, the word is, write
      // and a full stop, or Write and the text if refused is empty. The blank and the stop keep a
      // short text from matching inside a longer one.
      const Advice* const advice = std::ranges::find_if(kAdvice, [&](const Advice& row) {
        const std::string start(row.refused.empty() ? "Write" : row.refused);
        const char* const link = row.refused.empty() ? " " : " is ";
        return !row.write.empty() &&
               error.find(' ' + start + link + std::string(row.write) + '.') != error.npos;
      });
      // With an empty refused, find gives 0, so such a row counts as found.
      const size_t at = advice == std::end(kAdvice) ? sql.npos : sql.find(advice->refused);
      // Gives up if no row fits, if the refused text isn't in the statement, or if the statement
      // written by hand is refused as well, which would otherwise go round for ever.
      if (at == sql.npos || sql == typed.written) {
        ADD_FAILURE() << sql << '\n' << error;
        break;
      }
      followed.insert(advice->keys);
      // What follows a semicolon is a remark for the reader and doesn't go into the statement.
      const std::string write(advice->write.substr(0, advice->write.find(';')));
      if (!advice->refused.empty()) {
        // Changes just the first place; if the same text stands again further on, the next refusal
        // leads to it.
        sql.replace(at, advice->refused.size(), write);
      } else {
        // The statement is written by hand, but must hold the advised words, so that it can't
        // drift from the advice.
        EXPECT_NE(typed.written.find(write), sql.npos) << sql << '\n' << error;
        sql = typed.written;
      }
    }
    return sql;
  };
  // The second round runs over empty tables, where sums, counts and joins can differ though they
  // agreed on full ones.
  for (const bool empty : {false, true}) {
    if (empty) emptyAllTables();
    for (const Typed& typed : kTyped) {
      const std::string& known = typed.meant.empty() ? typed.sql : typed.meant;
      EXPECT_EQ(rowsOf("here", follow(typed)), rowsOf(typed.database, known)) << typed.sql;
    }
  }
  // Advice that no statement led to would be untested, so it fails here.
  for (const Advice& row : kAdvice)
    EXPECT_TRUE(row.write.empty() || followed.contains(row.keys)) << row.keys << " is never tried";
}

// A sentence tells what has nothing short in its place.
TEST_F(Advised, KnowsASlipByOneWord) {
  // A slip must be known whatever follows it, so some statements come several times: with a
  // semicolon, with AND or OR, or with ORDER BY behind it. Just the engine runs here; the other
  // databases aren't started.
  for (const auto& [sql, sentence] : {
           // The first entry spells out the pair so that the braces after it take its type.
           std::pair("SELECT SUM(b) OVER (PARTITION BY a) FROM t",
                     "There are no window functions."),
           {"SELECT GROUP_CONCAT(name ORDER BY name) FROM t", "The set functions are COUNT"},
           {"SELECT a FROM t WHERE x > NOW() - INTERVAL '7 days';", "is DATEADD(day, -7, x)"},
           {"SELECT a FROM t WHERE x > NOW() - INTERVAL '7 days' AND a = 1", "is DATEADD(day, -7"},
           {"SELECT a FROM t WHERE x > NOW() - INTERVAL '7 days' ORDER BY a", "is DATEADD(day, -7"},
           {"SELECT COUNT(DISTINCT x::DATE) FROM stamps", "is CAST(x AS DATE)"},
           {"SELECT a FROM t LIMIT 2;", "there is no OFFSET"},
           {"SELECT a FROM t WHERE name LIKE 'A%' LIMIT 2", "there is no OFFSET"},
           {"SELECT a FROM t WHERE active;", "a condition compares"},
           {"SELECT a FROM t WHERE active AND a > 1", "a condition compares"},
           {"SELECT a FROM t WHERE active OR a > 1", "a condition compares"},
           {"SELECT a FROM t WHERE active ORDER BY a", "comparisons such as active <> 0"},
           {"SELECT a FROM t WHERE active IS NOT TRUE", "NULL, which no other comparison finds"},
           {"SELECT a FROM t WHERE a == 1", "as a = 1.5 does"},
           {"SELECT t.b FROM t CROSS JOIN u", "a CROSS JOIN is a comma"},
           {"SELECT left, right FROM t", "in double quotes"},
           {"SELECT 1; SELECT 2", "Only one statement"},
           {"SELECT a FROM t WHERE a = %(id)s", "a parameter is a plain ?"},
           {"SELECT a FROM t WHERE a = :id", "a parameter is a plain ?"},
           {"INSERT INTO t (a) VALUES (4 + 5)", "VALUES takes"},
           {"SELECT 2019_income FROM t", "in double quotes"},
           {"SELECT * FROM 2019_wave", "in double quotes"},
           {"CREATE TABLE n (a INT(11))", "takes no size"},
           {"CREATE TABLE n (a TIMESTAMP WITHOUT TIME ZONE)", "Leave out WITHOUT TIME ZONE"},
           {"SELECT a FROM t WHERE name = “Ann”", "straight quotes"},
           {"SELECT * FROM wave-3", "in double quotes"},
           {"SELECT AVG(alter) FROM t", "in double quotes"},
           {"SELECT a FROM t WHERE MAX(a) = 1", "tested in HAVING"},
           {"SELECT a FROM nowhere", "lf_tables"},
       })
    EXPECT_THAT(errorOf(sql), testing::HasSubstr(sentence)) << sql;
}

TEST_F(Advised, IsToldNothingOfOtherSlips) {
  // These look like the slips above but are others. The pattern wants the name of a token, or
  // TRIM, then a full stop and at once a bracket, so a sentence of advice put in between fails the
  // test.
  for (const char* sql :
       {"SELECT ROUND(AVG(a), 2 FROM t", "SELECT TRIM(x, '-') FROM texts", "SELECT a FORM t",
        "SELECT a b c FROM t", "SELECT a FROM t WHERE text = 'a' b", "SELECT a date b FROM t",
        "SELECT a FROM t ORDER BY first last"})
    EXPECT_THAT(errorOf(sql), testing::ContainsRegex("(<[^>]*>|TRIM)[.][[]")) << sql;
}

}  // namespace
