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

// Each with the beginning of what is to be written.
constexpr char kSlips[] = R"(
SELECT a FROM t UNION (SELECT a FROM u UNION SELECT b FROM u) --> SELECT a FROM t UNION
SELECT CASE WHEN a > 1 THEN 1 END g, COUNT(*) FROM t GROUP BY g --> SELECT k, COUNT(*) FROM
SELECT a FROM t ORDER BY CASE WHEN a > 1 THEN 1 END --> SELECT a, CASE WHEN a > 1
SELECT a, COUNT(*) c FROM t GROUP BY a HAVING c > 1 --> SELECT a, COUNT(*) c FROM t
SELECT * FROM t LEFT JOIN (u JOIN v ON u.a = v.a) ON t.a = u.a --> SELECT * FROM t LEFT JOIN
SELECT * FROM t RIGHT JOIN u ON t.a = u.a --> SELECT * FROM u LEFT JOIN t
SELECT * FROM t FULL JOIN u ON t.a = u.a --> SELECT t.a, u.b FROM t LEFT
SELECT COUNT(t.*) FROM t --> COUNT(t.a)
SELECT starts - starts FROM t --> DATEDIFF(day, a, b)
SELECT a FROM u UNION SELECT name FROM t --> SELECT CAST(a AS VARCHAR)
SELECT * FROM 2019_wave --> "2019_wave"
SELECT a FROM t EXCEPT SELECT a FROM u --> SELECT a FROM t WHERE NOT
WITH q AS (SELECT a FROM t) SELECT * FROM q --> SELECT a FROM (SELECT a
SELECT POSITION('n' IN name) FROM t --> POSITION('a', x)
SELECT SUBSTRING(name FROM 1 FOR 2) FROM t --> SUBSTRING(x, 2, 3)
SELECT a FROM t ORDER BY a FETCH FIRST 2 ROWS ONLY --> SELECT TOP 10 a FROM t
SELECT a FROM t WHERE x LIKE '2024%' --> CAST(x AS VARCHAR) LIKE
CREATE TABLE made (a MONEY) --> NUMERIC(10, 2)
CREATE TABLE made (a INT(11)) --> INT
SELECT STDDEV(a) FROM t --> SELECT SQRT(s / (c - 1))
CREATE TABLE made (a TEXT) --> VARCHAR(2000)
SELECT a FROM t ORDER BY a LIMIT 2 OFFSET 1 --> SELECT TOP 10 a FROM t
SELECT order, group FROM t --> "order"
SELECT interval - 1 FROM t --> "interval"
SELECT a FROM (SELECT 1 FROM t) AS t (a) --> SELECT k FROM (SELECT a AS
SELECT RANK() OVER (ORDER BY a) FROM t --> SELECT p.a, SUM(q.b) FROM t
SELECT COUNT(*) FILTER (WHERE a > 1) FROM t --> SUM(CASE WHEN a > 1 THEN a
INSERT INTO t (id, " name") VALUES (1, 2) --> "a"
SELECT TRIM(name) FROM t --> LTRIM(RTRIM(x))
SELECT ROUND(1.5) --> ROUND(x, 0)
SELECT IF(a > 1, 'b', 'c') FROM t --> CASE WHEN a > 1 THEN 'yes'
SELECT IF(a % 2 = 1, 'b', 'c') FROM t --> MOD(a, b)
SELECT {d '2024-02-29'} + INTERVAL 1 DAY --> x + INTERVAL '1' DAY
SELECT CAST('2024-02-29' AS DATETIME) --> TIMESTAMP
SELECT a FROM t CROSS JOIN u --> SELECT * FROM t, u
SELECT * FROM t NATURAL JOIN u --> SELECT * FROM t JOIN u ON
SELECT COUNT(DISTINCT a, b) FROM t --> SELECT COUNT(*) FROM
SELECT DISTINCT ON (a) a, b FROM t --> SELECT a, MIN(b) FROM t
SELECT a::text FROM t --> CAST(x AS DATE)
SELECT a FROM t WHERE a == 1 --> a = b
SELECT a FROM t WHERE a = 1 && b = 2 --> a = 1 AND b = 2
SELECT a FROM t WHERE x > DATE '2024-01-01' --> {d '2024-02-29'}
SELECT a FROM t WHERE x > TIMESTAMP '2024-01-01 00:00:00' --> {ts '2024-02-29 13:05:00'}
SELECT a FROM t WHERE active IS TRUE --> a = 1
SELECT a FROM t WHERE active IS NOT TRUE --> a = 0
SELECT a FROM t WHERE name ILIKE 'a%' --> UCASE(x) LIKE 'A%'
SELECT a FROM t WHERE name ~ 'a' --> x LIKE 'a%'
SELECT a FROM t WHERE name LIKE CONCAT('a', '%') --> POSITION('a', x) > 0
SELECT a FROM t INTERSECT SELECT a FROM u --> SELECT a FROM t WHERE
SELECT a FROM t ORDER BY a NULLS LAST --> SELECT a, CASE WHEN a IS
SELECT a, SUM(b) FROM t GROUP BY a WITH ROLLUP --> SELECT a, SUM(b) FROM t
INSERT INTO t (a) SELECT a FROM t UNION SELECT a FROM u --> INSERT INTO t (a) SELECT a
INSERT INTO t (a) VALUES (4 + 5) --> INSERT INTO t (a) SELECT 4
INSERT IGNORE INTO t (a) VALUES (1) --> INSERT INTO t (a) SELECT 5
UPDATE t SET b = u.b FROM u WHERE u.a = t.a --> UPDATE t SET b = (SELECT b
DELETE t WHERE a = 1 --> DELETE FROM t WHERE a = 1
DELETE FROM t x WHERE x.a = 1 --> DELETE FROM t WHERE a IN
TRUNCATE TABLE t --> DELETE FROM t
SELECT a INTO w FROM t --> CREATE TABLE copy (a
CREATE OR REPLACE VIEW v AS SELECT 1 a --> DROP VIEW v
DROP TABLE IF EXISTS w --> SELECT table_name FROM
SHOW COLUMNS FROM t --> SELECT column_name FROM
SELECT * FROM (SELECT TOP 1 a FROM t ORDER BY a) q --> SELECT a FROM t WHERE b =
SELECT a FROM t; SELECT b FROM t --> SELECT a FROM t
SELECT a FROM t WHERE name = “Ann” --> 'a'
CREATE TABLE made (id SERIAL) --> INSERT INTO t (a) SELECT
SELECT a, b, FROM t --> SELECT a, b FROM t
SELECT CONCAT(a, b, x) FROM t --> CONCAT(a, CONCAT(b, x))
SELECT DATEDIFF(x, x) FROM t --> DATEDIFF(day, x, CURDATE())
SELECT INT(a) FROM t --> FLOOR(x)
SELECT SUBSTR(x, 2) FROM t --> SUBSTRING(x, 2,
SELECT DATE_ADD(x, 1) FROM t --> DATEADD(day, 1, x)
SELECT CDBL(x) FROM t --> CAST(x AS DOUBLE)
SELECT CEIL(a) FROM t --> CEILING(x)
SELECT CHR(65) FROM t --> NCHAR(65)
SELECT CLNG(x) FROM t --> CAST(x AS INTEGER)
SELECT COALESCE(a, b, 0) FROM t --> IFNULL(a, IFNULL(b, 0))
SELECT STR(a) FROM t --> CAST(x AS VARCHAR)
SELECT TO_CHAR(x, 'YYYY-MM') FROM t --> CAST(x AS VARCHAR(7))
SELECT EXTRACT(YEAR FROM x) FROM t --> YEAR(x)
SELECT DATE_SUB(x, 1) FROM t --> DATEADD(day, -1, x)
SELECT DAY(x) FROM t --> DAYOFMONTH(x)
SELECT LAST_DAY(x) FROM t --> DATEADD(day, -1,
SELECT TRUNC(a) FROM t --> TRUNCATE(x, 0)
SELECT GETDATE() FROM t --> NOW()
SELECT GREATEST(a, b) FROM t --> CASE WHEN a > b OR b IS
SELECT LEAST(a, b) FROM t --> CASE WHEN a < b OR b IS
SELECT LEN(x) FROM t --> CHAR_LENGTH(RTRIM(x))
SELECT LN(a) FROM t --> LOG(x)
SELECT LPAD(a, 5, '0') FROM t --> LEFT(CONCAT(REPEAT('0', 5 -
SELECT NULLIF(a, 0) FROM t --> CASE WHEN a = b THEN NULL
SELECT POW(a, 2) FROM t --> POWER(x, 2)
SELECT RANDOM() FROM t --> RAND(a)
SELECT REPLICATE('a', 3) FROM t --> REPEAT(x, 3)
SELECT RPAD(a, 5, ' ') FROM t --> LEFT(CONCAT(x, REPEAT(' ',
SELECT TIME(x) FROM t --> CAST(x AS TIME)
SELECT NVARCHAR(x) FROM t --> WVARCHAR(10)
CREATE TABLE made (a BOOLEAN) --> BIT
CREATE TABLE made (a BLOB) --> LONGVARBINARY
CREATE TABLE made (a INT UNSIGNED) --> INTEGER
SELECT * FROM public.t --> "public"
SELECT a FROM t WHERE active --> active = 1
SELECT a FROM t WHERE NOT active --> active = 0
SELECT a > 1 FROM t --> CASE WHEN a > 1 THEN 1 ELSE
SELECT a FROM t WHERE (a, b) IN (SELECT a, b FROM u) --> EXISTS (SELECT * FROM u
SELECT MAX(a) - MIN(a) FROM t --> SELECT s / c FROM (SELECT
SELECT (SELECT MAX(a) FROM u) FROM t --> SELECT a, m FROM t, (SELECT
SELECT a & b FROM t --> a || b
SELECT a ** 2 FROM t --> POWER(a, 2)
SELECT a FROM t WHERE a ISNULL --> a IS NULL
SELECT FIRST(a) FROM t --> MIN(a)
CREATE INDEX ON t (a) --> CREATE INDEX i ON t (a)
CREATE TABLE made (a CHARACTER VARYING(10)) --> VARCHAR(10)
INSERT INTO t (a) VALUES 1 --> INSERT INTO t (a, b) VALUES
INSERT INTO t (a) (SELECT a FROM u) --> INSERT INTO t (a) SELECT a
INSERT INTO t (a, x) VALUES (1, CURRENT_DATE) --> CURRENT_DATE()
INSERT INTO t (a) VALUES (DEFAULT) --> INSERT INTO t (b) VALUES (1)
UPDATE t SET a = a + 1, b = NULL WHERE a = 1 LIMIT 1 --> DELETE FROM t WHERE a IN
UPDATE t SET active = NOT active --> 1 - a
SELECT STRING_AGG(name, ',') FROM t --> SELECT a, x FROM t ORDER BY
SELECT MEDIAN(a) FROM t --> SELECT AVG(m * 1.0) FROM
SELECT 'it\'s' --> 'it''s'
SELECT CONVERT(VARCHAR(10), x, 120) FROM t --> CAST(x AS VARCHAR(10))
SELECT a // 2 FROM t --> a / b
SELECT a, COUNT(*) count FROM t GROUP BY a ORDER BY count DESC --> "count"
SELECT a FROM t WHERE order = 1 --> "order"
SELECT * FROM group --> "group"
CREATE TABLE made (a INTEGER, left INTEGER) --> "left"
SELECT a FROM t WHERE a = MAX(a) --> SELECT a FROM t GROUP BY a
SELECT a, SUM(b) s FROM t GROUP BY a ORDER BY s + 1 --> SELECT a FROM (SELECT a,
ALTER TABLE t ADD COLUMN c INTEGER --> CREATE TABLE copy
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
  std::istringstream slips(kSlips + 1);
  for (std::string slip; std::getline(slips, slip);) {
    const size_t arrow = slip.find(" --> ");
    const std::string error = database.errorOf(slip.substr(0, arrow));
    const std::string advice = advisedBy(error);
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
