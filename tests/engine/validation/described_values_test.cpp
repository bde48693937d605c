// Holds the values of random expressions against the types that they are described with. Clients
// size their buffers by these, and show a figure without its last digits if one is too narrow.
#include <gmock/gmock.h>

#include <random>

#include "tests/support/engine_client.h"

namespace {

using support::Statement;

// Runs a thousand random queries on a table of three rows and fails for a value that is wider than
// the precision and scale reported for its column. Expressions writes the SQL: query() picks a
// shape and fills it from number() or text(), which call themselves with a smaller depth until
// they reach a column or a literal. The choices come from one seeded generator, so a query depends
// on the draws before it. The test executes the query, reads the description of its column and
// hands the fetched values to fits(), while queries that the engine refuses are passed over.
constexpr char kTable[] =
    "CREATE TABLE t (bt BIT, ti TINYINT, si SMALLINT, i INTEGER, bi BIGINT, a NUMERIC(4, 0), "
    "m NUMERIC(6, 0), k NUMERIC(8, 0), p NUMERIC(7, 2), q NUMERIC(9, 5), d DECIMAL(5, 0), "
    "e DECIMAL(7, 3), r REAL, f DOUBLE, c CHAR(3), v VARCHAR(6), w WVARCHAR(4))";
// The largest and the smallest that a column holds, and what makes a quotient large.
constexpr char kRows[] =
    "INSERT INTO t VALUES ("
    "(1, 255, 32767, 2147483647, 9223372036854775807, 9999, 999999, 99999999, 99999.99, "
    "9999.99999, 99999, 9999.999, 98765.43, 123456.789, 'abc', 'abcdef', 'wxyz'), "
    "(1, 1, -32768, -2147483648, -9223372036854775807, -9999, 1, 99999999, -0.01, -0.00001, -1, "
    "-0.001, 0.001, 0.000123, '1', '-12.25', '7'), "
    "(1, 3, 7, 3, 1, 1200, 500, 20000000, 3, 0.00007, 7, 0.003, -3, 7, '-99', '3', '-1.5'))";

class Expressions {
 public:
  explicit Expressions(unsigned seed) : random_(seed) {}

  // Depth bounds the nesting, as x() goes one level down and depth 0 yields a leaf. Above that,
  // one call in six stops early, so shallow operands stand beside deep ones.
  std::string number(int depth) {
    if (depth == 0 || below(6) == 0) return leaf();
    const auto x = [&] { return number(depth - 1); };
    switch (below(16)) {
      case 0: return "ABS(" + x() + ")";
      // The places run from -2 to 6, so digits left of the point are rounded too: 1234 to -2
      // places is 1200.
      case 1: return "ROUND(" + x() + ", " + std::to_string(below(9) - 2) + ")";
      case 2: return "CEILING(" + x() + ")";
      case 3: return "CASE WHEN i > 0 THEN " + x() + " ELSE " + x() + " END";
      case 4: return "IFNULL(" + x() + ", " + x() + ")";
      case 5: return "DECODE(i, 3, " + x() + ", " + x() + ")";
      case 6: return "CAST(" + x() + " AS NUMERIC(12, " + std::to_string(below(5)) + "))";
      // Without the parentheses, a negative operand such as -0.125 would follow the sign directly,
      // and -- begins a comment in SQL.
      case 7: return "-(" + x() + ")";
      case 8: return "TRUNCATE(" + x() + ", " + std::to_string(below(9) - 2) + ")";
      // The draws 9 to 15 end here, seven of sixteen. The string serves as a table of operators,
      // in which * and / stand twice and so come twice as often as + or -.
      default: return "(" + x() + " " + "+-**//"[below(6)] + " " + x() + ")";
    }
  }

  std::string text(int depth) {
    if (depth == 0 || below(6) == 0) return pick({"c", "v", "w", "'lit'", "N'n'", "'x' "});
    const auto x = [&] { return text(depth - 1); };
    const auto n = [&] { return std::to_string(below(5) + 1); };
    switch (below(14)) {
      case 0: return "UCASE(" + x() + ")";
      // Nested calls multiply: two of them can ask for 5000 * 5000 copies, which is 25 million.
      case 1: return "REPEAT(" + x() + ", " + pick({"2", "5000"}) + ")";
      case 2: return "REPLACE(" + x() + ", " + x() + ", " + x() + ")";
      case 3: return "INSERT(" + x() + ", 1, " + n() + ", " + x() + ")";
      case 4: return "LEFT(" + x() + ", " + n() + ")";
      case 5: return "CASE WHEN i > 0 THEN " + x() + " ELSE " + x() + " END";
      case 6: return "IFNULL(" + x() + ", " + x() + ")";
      case 7: return "DECODE(i, 3, " + x() + ", " + x() + ")";
      // The depth is 1 here and not depth - 1, so the number stays small however deep the text
      // around it is.
      case 8: return "CAST(" + number(1) + " AS VARCHAR(45))";
      case 9: return "RTRIM(" + x() + ")";
      case 10: return "SUBSTRING(" + x() + ", 1, " + n() + ")";
      case 11: return "CONCAT(" + x() + ", " + x() + ")";
      default: return "(" + x() + " + " + x() + ")";
    }
  }

  std::string query() {
    const bool isText = below(3) == 0;
    // isText is drawn once per query, which gives both halves of a UNION ALL the same kind of
    // value. SUM, AVG and the quotient call number() themselves and ignore it.
    const auto x = [&] { return isText ? text(3) : number(3); };
    switch (below(8)) {
      case 0: return "SELECT MAX(" + x() + ") FROM t";
      case 1: return "SELECT " + pick({"SUM", "AVG"}) + "(" + number(2) + ") FROM t";
      case 2: return "SELECT " + x() + " FROM t UNION ALL SELECT " + x() + " FROM t";
      case 3:
        return "SELECT " + number(1) + " / x FROM t, (SELECT DISTINCT " + number(2) +
               " x FROM t) y";
      default: return "SELECT " + x() + " FROM t";
    }
  }

 private:
  // The end must be above zero, so pick() needs a list that isn't empty. The standard fixes the
  // numbers that mt19937 yields, but not what its distributions make of them.
  int below(int end) { return static_cast<int>(random_() % end); }
  std::string pick(std::vector<std::string> all) { return all[below(all.size())]; }
  std::string leaf() {
    // The type of "3e2" is a DOUBLE, and beside a decimal it counts with the digits that it has.
    return pick({"bt", "ti", "si", "i", "bi", "a", "m", "k", "p", "q", "d", "e", "r", "f", "2",
                 "0.5", "3e2", "-0.125", "CAST(0.02 AS NUMERIC(5, 2))"});
  }

  // One draw more or less changes the queries that follow, so an edit to the methods above gives
  // the test other queries even with the same seed.
  std::mt19937 random_;
};

// Whether the value fits a buffer that is made for its type. A number of all 38 digits may have
// them on either side of the point.
bool fits(const std::string& value, int type, int64_t precision, int scale) {
  if (type == LFDS_TYPE_NUMERIC) {
    // Takes off the sign and a lone zero before the point, which don't count as digits: "-0.25"
    // loses two characters, "0.25" loses one, and both become ".25".
    const std::string number =
        value.substr(value.starts_with('-') + value.starts_with("-0.") + value.starts_with("0."));
    // Without a point, find() returns npos, and min() makes the whole length of it.
    const int64_t whole = std::min(number.find('.'), number.size()), size = number.size();
    // A scale allows one more character for the point. In NUMERIC(4, 2), "12.25" fits with 5
    // characters and 2 whole digits, while "123.4" is as long but has 3 whole digits where 4 - 2 =
    // 2 fit.
    return size <= precision + (scale > 0) && (precision == 38 || whole <= precision - scale);
  }
  const bool isText = type == LFDS_TYPE_CHAR || type == LFDS_TYPE_VARCHAR ||
                      type == LFDS_TYPE_WCHAR || type == LFDS_TYPE_WVARCHAR;
  // size() counts bytes, which are characters only as long as the rows and literals above stay
  // within ASCII.
  return !isText || static_cast<int64_t>(value.size()) <= precision;
}

TEST(DescribedValues, HaveRoomInTheirTypes) {
  support::ScratchDatabase database;
  database.execute(kTable);
  database.execute(kRows);
  constexpr int kQueries = 1000;
  Expressions expressions(1);
  int answered = 0;
  for (int i = 0; i < kQueries; ++i) {
    const std::string sql = expressions.query();
    try {
      Statement statement(database, sql);
      statement.execute();
      int16_t type = 0, nullable = 0, scale = 0;
      int32_t arraySize = 0;
      const LFDS_WCHAR* name = nullptr;
      int64_t precision = 0, length = 0;
      statement.check(database.engine().api().LFDS_get_colspec(
          statement.handle(), 0, &arraySize, &type, &nullable, &name, &precision, &length, &scale));
      while (statement.fetch()) {
        std::string value;
        if (!statement.appendValue(0, value)) continue;
        if (fits(value, type, precision, scale)) continue;
        ADD_FAILURE() << value << " is too wide for a type " << type << " (" << precision << ", "
                      << scale << "): " << sql;
        // One wide value is enough to report a query. Only the fetch loop ends here, so the query
        // still counts as answered.
        break;
      }
      ++answered;
    } catch (const support::EngineError&) {
      // Some divide by zero or leave a type's range.
    }
  }
  // Keeps the test from passing because the engine refused nearly everything: more than 500
  // queries must run to their end.
  EXPECT_GT(answered, kQueries / 2);
}

}  // namespace
