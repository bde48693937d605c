// Who writes SQL as other databases understand it is told what to write here, and that works.
#include <gmock/gmock.h>

#include <sstream>

#include "tests/support/engine_client.h"

namespace {

constexpr const char* kTables[] = {
    "CREATE TABLE t (a INTEGER, b INTEGER, x DATE, name VARCHAR(9), active BIT, starts TIME)",
    "INSERT INTO t VALUES ((1, 20, '2024-02-29', 'Ann', TRUE, '08:00:00'), (2, 10, NULL, 'Bo', "
    "FALSE, NULL))",
    "CREATE TABLE u (a INTEGER, b INTEGER)",
    "CREATE VIEW v AS SELECT a, b FROM u",
    "CREATE TABLE numbers (x DOUBLE)",
    "CREATE TABLE texts (x VARCHAR(10), a DATE, b DATE)"};

class Database {
 public:
  Database() {
    for (const char* sql : kTables) connection_.execute(sql);
  }
  std::string errorOf(const std::string& sql) { return connection_.errorOf(sql).message; }
  bool runs(const std::string& sql) { return errorOf(sql).empty(); }

 private:
  static const support::Engine& engine() {
    static const support::Engine engine;
    return engine;
  }
  platform::TemporaryFolder folder_;
  support::Connection connection_{engine(), {.folder = folder_.path()}};
};

constexpr struct {
  std::string_view refused, write;
} kAdvice[] = {
#include "engine/base/advice.inc"
};

// Each with the beginning of what is to be written.
constexpr char kSlips[] = R"(
SELECT CASE WHEN a > 1 THEN 1 END g, COUNT(*) FROM t GROUP BY g --> SELECT k, SUM(b) FROM (SELECT
SELECT YEAR(x) y, COUNT(*) FROM t GROUP BY y --> SELECT YEAR(x) k
SELECT YEAR(x) y, COUNT(*) FROM t GROUP BY 1 --> SELECT YEAR(x) k
SELECT CASE WHEN a > 1 THEN 'more' ELSE a END FROM t --> CASE WHEN a > 1 THEN 'more' ELSE CAST(
SELECT a FROM t ORDER BY CASE WHEN a > 1 THEN 1 END --> SELECT a, CASE
SELECT a, COUNT(*) c FROM t GROUP BY a HAVING c > 1 --> SELECT a, COUNT(*) c
SELECT a + 1 k FROM t WHERE k > 2 --> SELECT k FROM (SELECT a + 1 k
SELECT w.a FROM t --> SELECT q.a FROM t q
SELECT a FROM t WHERE name = "Ann" --> 'a'
SELECT a FROM t WHERE b = 50,5 --> a = 50.5
SELECT a FROM t WHERE b > 10 AND < 5 --> a > 1 AND a < 5
SELECT MAX(a) - MIN(a) FROM t --> SELECT ROUND(m, 2), s * 1.0 / c
SELECT a, SUM(b) s FROM t GROUP BY a ORDER BY s + 1 --> SELECT a FROM (SELECT a,
SELECT a FROM t WHERE a = MAX(a) --> SELECT a FROM t GROUP BY a
SELECT a, (SELECT MAX(a) FROM u) FROM t --> SELECT a, m FROM t,
SELECT a FROM t UNION (SELECT a FROM u UNION SELECT b FROM u) --> SELECT a FROM t UNION
SELECT a FROM u UNION SELECT name FROM t --> SELECT CAST(a AS VARCHAR)
SELECT a FROM u UNION SELECT 1.5 FROM t --> SELECT CAST(a AS DOUBLE)
SELECT * FROM t LEFT JOIN (u JOIN v ON u.a = v.a) ON t.a = u.a --> SELECT * FROM t LEFT JOIN (SELECT
SELECT * FROM t RIGHT JOIN u ON t.a = u.a --> SELECT * FROM u LEFT JOIN t
SELECT * FROM t FULL OUTER JOIN u ON t.a = u.a --> SELECT t.a, u.b FROM t LEFT JOIN
SELECT * FROM t CROSS JOIN u WHERE t.a = 1 --> SELECT * FROM t, u
SELECT * FROM t x CROSS JOIN u y --> SELECT * FROM t, u
SELECT * FROM t JOIN u USING (a) --> SELECT * FROM t JOIN u ON
SELECT * FROM t x JOIN u y WHERE x.a = y.a --> SELECT * FROM t JOIN u ON
SELECT COUNT(t.*) FROM t --> COUNT(t.a)
SELECT a FROM (SELECT 1 FROM t) AS t (a) --> SELECT k FROM (SELECT a AS k
SELECT a FROM t EXCEPT SELECT a FROM u --> SELECT a FROM t WHERE NOT EXISTS
(SELECT a FROM t) INTERSECT (SELECT a FROM u) --> SELECT a FROM t WHERE EXISTS
WITH q AS (SELECT a FROM t) SELECT * FROM q --> SELECT a FROM (SELECT a FROM t) q
SELECT * FROM public.t --> SELECT * FROM t
INSERT INTO t (a) VALUES ((SELECT MAX(a) FROM t) + 1) --> INSERT INTO t (a) SELECT IFNULL(
SELECT a, ? FROM t --> SELECT a + 5
SELECT a FROM t LIMIT 2 --> SELECT TOP 10
SELECT a FROM t ORDER BY a LIMIT ? --> SELECT TOP 10
SELECT a FROM t ORDER BY a FETCH FIRST 2 ROWS ONLY --> SELECT TOP 10
SELECT a FROM t ORDER BY a LIMIT 2 OFFSET 1 --> SELECT TOP 10 a FROM t WHERE a > 20
SELECT * FROM (SELECT TOP 1 a FROM t WHERE a IS NOT NULL ORDER BY a) q --> SELECT a FROM t WHERE b = (SELECT MAX
SELECT starts - starts FROM t --> DATEDIFF(
SELECT a FROM t WHERE x LIKE '2024%' --> CAST(x AS VARCHAR) LIKE
SELECT a FROM t WHERE name LIKE '%' || name --> POSITION(
SELECT a FROM t WHERE x > DATE '2024-01-01' --> {d '
SELECT x + INTERVAL '1 day' AS y FROM t --> x + INTERVAL '1' DAY
SELECT a FROM t WHERE active AND a = 1 --> active = 1
SELECT a FROM t WHERE NOT active --> active = 0
SELECT a FROM t x WHERE x.a > 5 AND x.active --> x.active = 1
SELECT a FROM t GROUP BY a HAVING MAX(x) < CURDATE() - INTERVAL '2' YEAR --> DATEADD(
SELECT a > 1 FROM t --> CASE WHEN
SELECT EXISTS (SELECT * FROM t WHERE a > 1) --> SELECT COUNT(*)
SELECT a FROM t WHERE a = %(id)s --> ?
SELECT POSITION('n' IN name) FROM t --> POSITION(
SELECT SUBSTRING(name FROM 1 FOR 3) FROM t --> SUBSTRING(
SELECT IF(ABS(a) > 1 AND (b = 1), 'a', 'b') FROM t --> CASE WHEN
SELECT IF(a % 2 = 1, 'b', 'c') FROM t --> MOD(
SELECT TRIM(name) FROM t --> LTRIM(
SELECT ROUND(1.5) --> ROUND(x, 0)
SELECT STDDEV(a) FROM t --> SELECT a, SQRT(
SELECT RANK() OVER (ORDER BY a) FROM t --> SELECT p.a, SUM(
SELECT COUNT(*) * 100.0 / SUM(COUNT(*)) OVER () FROM t GROUP BY a --> SELECT a, 100.0
SELECT AVG(b) OVER (PARTITION BY a) FROM t --> SELECT t.a, t.b, s
SELECT SUM(IF(a = 1, 1, 0)) FROM t --> CASE WHEN
SELECT f1.1 FROM t --> "f1.1"
SELECT * FROM [2004-wave] --> "a"
SELECT * FROM 2019_wave --> "2019_wave"
SELECT 2019_income FROM t --> "2019_income"
SELECT * FROM Wave 2004 --> "Wave 2004"
SELECT * FROM wave-3 --> "wave-3"
SELECT order, group FROM t --> "order"
SELECT a, COUNT(*) count FROM t GROUP BY a ORDER BY count DESC --> "count"
SELECT * FROM group --> "group"
SELECT AVG(alter) FROM t --> "alter"
SELECT a FROM t WHERE alter > 30 GROUP BY a --> "alter"
SELECT interval - 1 FROM t --> "interval"
CREATE TABLE made (a INTEGER, left INTEGER) --> "left"
INSERT INTO t (id, " name") VALUES (1, 2) --> "a"
CREATE TABLE made (a MONEY) --> NUMERIC(
CREATE TABLE made (a INT(11)) --> INT
CREATE TABLE made (a TEXT) --> VARCHAR(2000)
CREATE TABLE made (a TIMESTAMP WITH TIME ZONE) --> TIMESTAMP
INSERT INTO t (a, x) VALUES (1, CURRENT_DATE) --> CURRENT_DATE()
INSERT INTO t (a) VALUES (4 + 5) --> INSERT INTO t (a) SELECT
UPDATE t SET b = u.b FROM u WHERE u.a = t.a --> UPDATE t SET b = (SELECT
ALTER TABLE t ADD COLUMN c INTEGER --> CREATE TABLE copy
INSERT OR REPLACE INTO t (a) VALUES (1) --> INSERT INTO t (a) SELECT 5
CREATE OR REPLACE VIEW w AS SELECT a FROM t --> DROP VIEW v
DROP TABLE IF EXISTS made --> SELECT table_name
SELECT * FROM nowhere --> SELECT table_name
DELETE FROM t x WHERE x.a = 9 --> DELETE FROM t WHERE t.a
COMMIT --> nothing
)";

// What stands between "Write" and a remark or the end.
std::string advisedBy(const std::string& error) {
  const size_t start = error.find(" Write ");
  if (start == error.npos) return "";
  const std::string advice = error.substr(start + 7);
  return advice.substr(0, std::min(advice.find(';'), advice.rfind('.')));
}

// It is a statement, an expression, a condition, a name or a type.
bool works(Database& database, const std::string& advice) {
  if (advice == "nothing" || advice == "?") return true;
  if (advice.starts_with("CREATE") || advice.starts_with("DROP")) return Database().runs(advice);
  if (database.runs(advice) || (advice[0] == '"' && database.runs("SELECT 1 AS " + advice)))
    return true;
  for (const std::string table : {"t", "numbers", "texts"})
    if (database.runs("SELECT " + advice + " FROM " + table) ||
        database.runs("SELECT 1 FROM " + table + " WHERE " + advice))
      return true;
  return Database().runs("CREATE TABLE made (x " + advice + ")");
}

TEST(Advice, WorksAsItStands) {
  Database database;
  for (const auto& [refused, write] : kAdvice) {
    // What quotes a word of the statement is among the slips below.
    const bool isWhole = write.find('@') == write.npos;
    EXPECT_TRUE(!isWhole || works(database, std::string(write.substr(0, write.find(';')))))
        << refused;
  }
}

TEST(Advice, IsGivenForTheSlip) {
  Database database;
  std::istringstream slips(kSlips + 1);
  for (std::string slip; std::getline(slips, slip);) {
    const size_t arrow = slip.find(" --> ");
    const std::string error = database.errorOf(slip.substr(0, arrow)), advice = advisedBy(error);
    EXPECT_THAT(advice, testing::StartsWith(slip.substr(arrow + 5))) << slip << '\n' << error;
    EXPECT_TRUE(works(database, advice)) << slip << '\n' << error;
  }
}

// Nothing is said of what the dialect has, or of a slip that is none of another database's.
TEST(Advice, IsNotGivenForOtherSlips) {
  Database database;
  for (const char* sql : {"SELECT a FROM t GROUP a", "SELECT a FROM t WHERE limit >",
                          "SELECT ROUND(AVG(a), 2 FROM t", "SELECT a FORM t", "SELECT a b c FROM t",
                          "SELECT a FROM t WHERE a IN (1, 2", "SELECT a FROM t WHERE text = 'a' b",
                          "SELECT a FROM t ORDER BY", "SELECT day date b FROM t"})
    EXPECT_EQ(advisedBy(database.errorOf(sql)), "") << sql;
}

}  // namespace
