// A row is found by the words around the one at which a statement was refused, so that a slip
// elsewhere gets no advice by it.
#include "engine/base/advice.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

// Of `refused`, A|B is one of two words, # a number or a marker, ' a text, @ a name, #@ 2019_wave,
// _ any word, ^ the statement's beginning and $ its end; ... stands for all words up to the one
// that was refused. F ( is also found if the slip is within the parentheses of F, and F ( ) if F
// takes another number of arguments. The first row that fits is taken.
//
// `write` is SQL that works, given a table t with the columns that it names. A remark follows a
// semicolon, and @1 is the first word found.
struct Advice {
  std::string_view refused, write;
};

constexpr std::string_view kNoZone = "@1; it has no zone";
constexpr std::string_view kCase = "CASE WHEN a > 1 THEN 1 ELSE 0 END";
constexpr std::string_view kInsert = "INSERT INTO t (a, b) VALUES (1, 2)";
constexpr std::string_view kInsertNew =
    "INSERT INTO t (a) SELECT 5 FROM (SELECT COUNT(*) c FROM t WHERE a = 5) q WHERE c = 0";
constexpr std::string_view kInsertQuery = "INSERT INTO t (a) SELECT a FROM u";
constexpr std::string_view kJoin = "SELECT * FROM t JOIN u ON u.a = t.a";
constexpr std::string_view kNewTable =
    "CREATE TABLE copy (a INTEGER); then INSERT INTO copy SELECT a FROM t";
constexpr std::string_view kNextPage =
    "SELECT TOP 10 a FROM t WHERE a > 20 ORDER BY a; 20 was the last on the page before";
constexpr std::string_view kParameter = "?; a parameter has no name";
constexpr std::string_view kPosition = "POSITION('a', x) > 0; LIKE takes one literal or ?";
constexpr std::string_view kReserved = "\"@1\"; the word is reserved";
constexpr std::string_view kTop = "SELECT TOP 10 a FROM t ORDER BY a";
constexpr std::string_view kTotal =
    "SELECT a, SUM(b) FROM t GROUP BY a UNION ALL SELECT NULL, SUM(b) FROM t";

constexpr Advice kAdvice[] = {
    // Names
    {"VARCHAR ( MAX", "VARCHAR(2000)"},
    {"#@", "\"@1\"; a name that begins with a digit stands in double quotes"},
    {"ALL|ANY|ASC|AVG|CALL|CASE|COLUMN|COUNT|DESC|FOR|FOREIGN|FROM|FULL|GROUP|INDEX|INTERVAL|LEFT|"
     "MAX|MIN|ORDER|PERCENT|PRIMARY|PUBLIC|RIGHT|SET|SUM|TO|TOP|UNIQUE|UNKNOWN "
     ",|)|.|=|<|>|<=|>=|<>|+|-|*|/|FROM|AS|IS|IN|LIKE|BETWEEN|ASC|DESC|INTEGER|INT|VARCHAR|NUMERIC|"
     "DOUBLE|DATE",
     kReserved},
    {"AVG|COUNT|DESC|INDEX|MAX|MIN|SUM $", kReserved},
    {"INTERVAL - #", kReserved},
    {"FROM|JOIN|INTO|UPDATE|TABLE|BY CASE|COLUMN|DESC|GROUP|INDEX|ORDER|PUBLIC|SET|TO|UNIQUE",
     "\"@2\"; the word is reserved"},

    // Functions that take another number of arguments elsewhere
    {"CONCAT ( )", "CONCAT(a, CONCAT(b, x))"},
    {"CONVERT ( )", "CAST(x AS VARCHAR(10))"},
    {"DATEDIFF ( )", "DATEDIFF(day, x, CURDATE())"},
    {"INT ( )", "FLOOR(x)"},
    {"LOCATE ( )", "POSITION('a', x)"},
    {"ROUND ( )", "ROUND(x, 0)"},
    {"SUBSTR|SUBSTRING ( )", "SUBSTRING(x, 2, CHAR_LENGTH(x))"},

    // Functions that go by another name, or whose arguments are written otherwise
    {"ADDDATE|DATE_ADD (", "DATEADD(day, 1, x)"},
    {"AGE|JULIANDAY (", "DATEDIFF(day, x, CURDATE())"},
    {"ARRAY_AGG|GROUP_CONCAT|LISTAGG|STRING_AGG (",
     "SELECT a, x FROM t ORDER BY a; your program joins the texts"},
    {"BTRIM|TRIM (", "LTRIM(RTRIM(x))"},
    {"CDATE|DATE|DATEVALUE|TO_DATE (", "CAST(x AS DATE)"},
    {"CDBL|TO_NUMBER|VAL (", "CAST(x AS DOUBLE)"},
    {"CEIL (", "CEILING(x)"},
    {"CHARINDEX|INSTR|POSITION|STRPOS (", "POSITION('a', x)"},
    {"CHR (", "NCHAR(65)"},
    {"CINT|CLNG (", "CAST(x AS INTEGER)"},
    {"COALESCE|NZ (", "IFNULL(a, IFNULL(b, 0))"},
    {"CSTR|STR (", "CAST(x AS VARCHAR)"},
    {"DATE_FORMAT|DATE_TRUNC|FORMAT|STRFTIME|TO_CHAR (",
     "CAST(x AS VARCHAR(7)); of a date this is the month, 2024-02"},
    {"DATE_PART|DATEPART|EXTRACT (", "YEAR(x); also MONTH, DAYOFMONTH, HOUR and the like"},
    {"DATE_SUB|SUBDATE (", "DATEADD(day, -1, x)"},
    {"DAY (", "DAYOFMONTH(x)"},
    {"EOMONTH|LAST_DAY (",
     "DATEADD(day, -1, DATEADD(month, 1, DATEADD(day, 1 - DAYOFMONTH(x), x)))"},
    {"FILTER (", "SUM(CASE WHEN a > 1 THEN a ELSE 0 END)"},
    {"FIRST|LAST (", "MIN(a)"},
    {"FIX|TRUNC (", "TRUNCATE(x, 0)"},
    {"GETDATE|SYSDATE (", "NOW()"},
    {"GREATEST (", "CASE WHEN a > b OR b IS NULL THEN a ELSE b END"},
    {"IF|IIF (", "CASE WHEN a > 1 THEN 'yes' ELSE 'no' END"},
    {"LEAST (", "CASE WHEN a < b OR b IS NULL THEN a ELSE b END"},
    {"LEN (", "CHAR_LENGTH(RTRIM(x))"},
    {"LN (", "LOG(x)"},
    {"LPAD (", "LEFT(CONCAT(REPEAT('0', 5 - LENGTH(x)), x), 5)"},
    {"MEDIAN|PERCENTILE_CONT (",
     "SELECT AVG(m * 1.0) FROM (SELECT DISTINCT p.a m FROM t p, (SELECT COUNT(a) c FROM t) n WHERE "
     "2 "
     "* (SELECT COUNT(*) FROM t q WHERE q.a < p.a) <= c AND 2 * (SELECT COUNT(*) FROM t q WHERE "
     "q.a > "
     "p.a) <= c) r"},
    {"MID|SUBSTR|SUBSTRING (", "SUBSTRING(x, 2, 3); this is 3 characters from the second on"},
    {"NULLIF (", "CASE WHEN a = b THEN NULL ELSE a END"},
    {"OVER (",
     "SELECT p.a, SUM(q.b) FROM t p, t q WHERE q.a <= p.a GROUP BY p.a; this is a running total, "
     "and with COUNT(*) a row's number"},
    {"POW (", "POWER(x, 2); the exponent is whole"},
    {"RAND|RANDOM (", "RAND(a)"},
    {"REPLICATE (", "REPEAT(x, 3)"},
    {"ROLLUP (", kTotal},
    {"RPAD (", "LEFT(CONCAT(x, REPEAT(' ', 5)), 5)"},
    {"SQR (", "SQRT(x)"},
    {"STDDEV|STDDEV_SAMP|STDEV (",
     "SELECT SQRT(s / (c - 1)) FROM (SELECT SUM((a - m) * (a - m)) s, COUNT(a) c FROM t, (SELECT "
     "AVG(a * 1.0) m FROM t) p) q"},
    {"TIME (", "CAST(x AS TIME)"},

    // Types
    {"AUTO_INCREMENT|AUTOINCREMENT|IDENTITY|SERIAL",
     "INSERT INTO t (a) SELECT IFNULL(m, 0) + 1 FROM (SELECT MAX(a) m FROM t) q; no column numbers "
     "its rows"},
    {"BIGINT|INT|INTEGER|SMALLINT|TIMESTAMP|TINYINT (", "@1; it takes no size"},
    {"BLOB|BYTEA", "LONGVARBINARY"},
    {"BOOL|BOOLEAN|YESNO", "BIT"},
    {"CLOB|ENUM|LONGTEXT|MEMO|STRING|TEXT", "VARCHAR(2000)"},
    {"CURRENCY|MONEY|NUMBER", "NUMERIC(10, 2)"},
    {"DATETIME", "TIMESTAMP"},
    {"NVARCHAR", "WVARCHAR(10)"},
    {"SIGNED|UNSIGNED", "INTEGER"},
    {"TIME|TIMESTAMP WITH|WITHOUT", kNoZone},
    {"VARYING", "VARCHAR(10)"},

    // Literals, signs and conditions
    {"% S", kParameter},
    {"% ( @ ) S", kParameter},
    {": @", kParameter},
    {": :", "CAST(x AS DATE)"},
    {"%|MOD _", "MOD(a, b)"},
    {"/ /", "a / b"},
    {"* *", "POWER(a, 2)"},
    {"& &", "a = 1 AND b = 2"},
    {"&", "a || b"},
    {"= =", "a = b"},
    {"“|”|‘|’|„|´", "'a'; texts stand in straight quotes"},
    {"' @ '", "'it''s'; a quote in a text is doubled"},
    {"`", "\"a\"; names stand in double quotes"},
    {"\" ... _", "\"a\"; no name begins with a blank"},
    {"DATE '", "{d '2024-02-29'}"},
    {"=|<|>|<=|>=|BETWEEN|AND # #", "{d '2024-02-29'}"},
    {"TIME '", "{t '13:05:00'}"},
    {"TIMESTAMP '", "{ts '2024-02-29 13:05:00'}"},
    {"INTERVAL #", "x + INTERVAL '1' DAY"},
    {"INTERVAL ' _", "x + INTERVAL '1' DAY"},
    {"CURRENT_DATE|CURRENT_TIME|CURRENT_TIMESTAMP ,|)", "@1()"},
    {"IS TRUE|FALSE", "a = 1"},
    {"IS NOT TRUE|FALSE", "a = 0"},
    {"ISNULL|NOTNULL", "a IS NULL"},
    {"ISNULL ( @ ) _", "a IS NULL"},
    {"= NOT", "1 - a"},
    {"NOT @ AND|OR|GROUP|ORDER|$", "@2 = 0"},
    {"WHERE|AND|OR @ AND|OR|GROUP|ORDER|$", "@2 = 1"},
    {"WHERE|AND|OR ( @ ,", "EXISTS (SELECT * FROM u WHERE u.a = t.a AND u.b = t.b)"},
    {"ILIKE", "UCASE(x) LIKE 'A%'"},
    {"REGEXP|RLIKE|SIMILAR|~", "x LIKE 'a%'"},
    {"CREATE TABLE @ AS|LIKE", kNewTable},
    {"LIKE @", kPosition},
    {"LIKE ' +", kPosition},
    {"LIKE ' ||", kPosition},

    // Queries
    {"^ WITH ... _", "SELECT a FROM (SELECT a FROM t) q; a view does for several queries"},
    {"; @", "SELECT a FROM t; only one statement at a time"},
    {", FROM", "SELECT a, b FROM t; no comma stands before FROM"},
    {"SELECT|, @ <|>|<=|>=|<>", kCase},
    {"SELECT|, @ BETWEEN|IN|IS|LIKE _", kCase},
    {"SELECT|, EXISTS (", kCase},
    {"AVG|COUNT|SUM ( @ =|<|>|<=|>=|<>", kCase},
    {"COUNT ( @ . *", "COUNT(t.a); a key is missing only where a join found nothing"},
    {"COUNT ( DISTINCT @ ,", "SELECT COUNT(*) FROM (SELECT DISTINCT a, b FROM t) q"},
    {"DISTINCT ON", "SELECT a, MIN(b) FROM t GROUP BY a"},
    {"CROSS JOIN ... _", "SELECT * FROM t, u"},
    {"NATURAL JOIN ... _", kJoin},
    {"USING (", kJoin},
    {"JOIN @ WHERE|GROUP|ORDER|$", kJoin},
    {"JOIN @ @ WHERE|GROUP|ORDER|$", kJoin},
    {") @ (", "SELECT k FROM (SELECT a AS k FROM t) q"},
    {") AS @ (", "SELECT k FROM (SELECT a AS k FROM t) q"},
    {"EXCEPT|MINUS SELECT|ALL|(",
     "SELECT a FROM t WHERE NOT EXISTS (SELECT * FROM u WHERE u.a = t.a)"},
    {"INTERSECT SELECT|ALL|(", "SELECT a FROM t WHERE EXISTS (SELECT * FROM u WHERE u.a = t.a)"},
    {"UNION|ALL ( ... UNION", "SELECT a FROM t UNION SELECT a FROM u UNION SELECT b FROM u"},
    {"WITH ROLLUP", kTotal},
    {"NULLS FIRST|LAST", "SELECT a, CASE WHEN a IS NULL THEN 1 ELSE 0 END k FROM t ORDER BY k, a"},
    {"^ DELETE|UPDATE ... LIMIT|ORDER", "DELETE FROM t WHERE a IN (SELECT TOP 10 a FROM t)"},
    {"LIMIT # ,|OFFSET", kNextPage},
    {"OFFSET #", kNextPage},
    {"LIMIT #", kTop},
    {"TOP (", kTop},
    {"FETCH FIRST|NEXT", kTop},
    {"( SELECT ... ORDER",
     "SELECT a FROM t WHERE b = (SELECT MAX(b) FROM t); only the whole statement ends in ORDER BY"},

    // Other statements
    {"^ INSERT ... UNION|ORDER",
     "INSERT INTO t (a) SELECT a FROM (SELECT a FROM t UNION SELECT a FROM u) q"},
    {"^ INSERT INTO @ ( SELECT", kInsertQuery},
    {"^ INSERT ... (", kInsertQuery},
    {"VALUES ( ... +|-|*|/|CASE|SELECT", "INSERT INTO t (a) SELECT 4 + 5"},
    {"DEFAULT ,|)", "INSERT INTO t (b) VALUES (1); the others get their defaults"},
    {"VALUES #", kInsert},
    {"^ INSERT ... SET", kInsert},
    {"INSERT IGNORE|OR", kInsertNew},
    {"ON CONFLICT|DUPLICATE", kInsertNew},
    {"^ INSERT @", kInsert},
    {"^ UPDATE ... FROM|INNER|JOIN|LEFT",
     "UPDATE t SET b = (SELECT b FROM u WHERE u.a = t.a) WHERE a IN (SELECT a FROM u)"},
    {"^ DELETE _", "DELETE FROM t WHERE a = 1"},
    {"^ DELETE FROM @ @", "DELETE FROM t WHERE a IN (SELECT a FROM u)"},
    {"^ TRUNCATE _", "DELETE FROM t"},
    {"INTO @ FROM", kNewTable},
    {"CREATE TEMP|TEMPORARY", kNewTable},
    {"CREATE OR", "DROP VIEW v; then CREATE VIEW"},
    {"ENGINE =", "CREATE TABLE copy (a INTEGER); it takes no options"},
    {"INDEX ON", "CREATE INDEX i ON t (a)"},
    {"TABLE|VIEW IF EXISTS|NOT", "SELECT table_name FROM lf_tables; it tells which there are"},
    {"^ SHOW TABLES", "SELECT table_name FROM lf_tables"},
    {"^ DESC|DESCRIBE|SHOW _", "SELECT column_name FROM lf_columns WHERE table_name = 't'"},
    {"^ BEGIN|COMMIT|ROLLBACK|START _",
     "nothing; your program's connection commits and rolls back"},

    // What is refused behind the parser
    {"ALTER TABLE",
     "CREATE TABLE copy (a INTEGER); then INSERT INTO copy SELECT a FROM t, and DROP TABLE t"},
    {"DATE LIKE", "CAST(x AS VARCHAR) LIKE '2024%'"},
    {"DATE - DATE", "DATEDIFF(day, a, b); this is b - a, also in another unit"},
    {"EXPRESSION SUM", "SELECT s / c FROM (SELECT SUM(a) s, COUNT(*) c FROM t) q"},
    {"ORDER BY SUM",
     "SELECT a FROM (SELECT a, SUM(b) s, COUNT(*) c FROM t GROUP BY a) q ORDER BY s / c"},
    {"WHERE SUM",
     "SELECT a FROM t GROUP BY a HAVING COUNT(*) > 1; one value is (SELECT MAX(a) FROM t)"},
    {"SELECT SUBQUERY",
     "SELECT a, m FROM t, (SELECT MAX(b) m FROM u) q; for one of each row, LEFT JOIN (SELECT a, "
     "MAX(b) "
     "m FROM u GROUP BY a) q ON q.a = t.a"},
    {"GROUP BY ALIAS|CASE",
     "SELECT k, COUNT(*) FROM (SELECT CASE WHEN a > 1 THEN 2 ELSE 1 END k FROM t) q GROUP BY k"},
    {"ORDER BY CASE", "SELECT a, CASE WHEN a > 1 THEN 2 ELSE 1 END k FROM t ORDER BY k"},
    {"HAVING ALIAS", "SELECT a, COUNT(*) c FROM t GROUP BY a HAVING COUNT(*) > 1"},
    {"HAVING CASE", "SELECT a FROM (SELECT a, COUNT(*) c FROM t GROUP BY a) q WHERE c > 1"},
    {"FULL JOIN",
     "SELECT t.a, u.b FROM t LEFT JOIN u ON u.a = t.a UNION ALL SELECT a, b FROM u WHERE NOT "
     "EXISTS "
     "(SELECT * FROM t WHERE t.a = u.a)"},
    {"LEFT JOIN (",
     "SELECT * FROM t LEFT JOIN (SELECT u.a, v.b FROM u JOIN v ON v.a = u.a) q ON q.a = t.a"},
    {"RIGHT JOIN",
     "SELECT * FROM u LEFT JOIN t ON t.a = u.a; of several tables, join the first ones in a view"},
    {"UNION OF @", "SELECT CAST(a AS @3) FROM t UNION SELECT CAST(b AS @3) FROM t"},
};

auto piecesOf(std::string_view text, char separator) {
  return std::views::split(text, separator) | std::views::transform([](auto piece) {
           return std::string_view(piece.begin(), piece.end());
         });
}

bool standsFor(std::string_view word, std::string_view found) {
  const auto isFound = [&](auto each) { return platform::equalsIgnoreCase(each, found); };
  if (word == "_" || isFound(word) || std::ranges::any_of(piecesOf(word, '|'), isFound))
    return true;
  const bool isNumber = platform::isDigit(found[0]);
  if (word == "#@") return isNumber && found.find_first_not_of("0123456789.") != found.npos;
  if (word == "#") return isNumber || found == "?";
  if (word == "'") return found[0] == '\'';
  return word == "@" && (platform::isLetter(static_cast<unsigned char>(found[0])) ||
                         found[0] == '_' || found[0] == '"' || found[0] == '[');
}

// Whether the words from `at` on are those of `pattern`, and the refused one is among them.
bool fits(std::string_view pattern, std::span<const std::string> words, size_t at, size_t refused) {
  for (const std::string_view word : piecesOf(pattern, ' ')) {
    if (word == "...") {
      if (at > refused) return false;
      at = refused;
    } else if (at == words.size() || !standsFor(word, words[at++])) {
      return false;
    }
  }
  return at > refused;
}

}  // namespace

std::string adviceFor(std::span<const std::string> words, size_t refused) {
  for (const Advice& row : kAdvice)
    for (size_t start = 0; start <= refused; ++start) {
      if (!fits(row.refused, words, start, refused)) continue;
      std::string write(row.write);
      for (size_t at; (at = write.find('@')) != write.npos;)
        write.replace(at, 2, words[start + write[at + 1] - '1']);
      return " Write " + write + '.';
    }
  // The calls around it, from the inside out.
  int closed = 0;
  for (size_t at = refused; at-- > 1;) {
    closed += words[at] == ")" ? 1 : words[at] == "(" ? -1 : 0;
    if (closed >= 0) continue;
    closed = 0;
    const std::string advice = adviceFor(std::array{words[at - 1], words[at]}, 1);
    if (!advice.empty()) return advice;
  }
  return "";
}

std::string advised(std::string text, std::string_view refused) {
  std::vector<std::string> words;
  for (const std::string_view word : piecesOf(refused, ' ')) words.emplace_back(word);
  const std::string advice = adviceFor(words, 0);
  if (!advice.empty() && !text.ends_with('.')) text += '.';
  return text + advice;
}

}  // namespace engine
