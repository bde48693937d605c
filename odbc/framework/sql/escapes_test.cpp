// The default translation of escape clauses, seen through SQLNativeSql.
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

using Cases = std::initializer_list<std::pair<const char*, const char*>>;

// The translated text, or the end of the message.
std::string translated(Connection& connection, const std::string& text) {
  SQLWCHAR output[512];
  const SQLRETURN result =
      SQLNativeSqlW(connection, Wide(text), SQL_NTS, output, std::size(output), nullptr);
  // Anything but plain success is shown as the return code and state, followed by 22 characters of
  // the message. So "Invalid date escape." appears in the expected texts with two more spaces.
  return result == SQL_SUCCESS ? narrow(output)
                               : connection(result) + ' ' + connection.message().substr(28, 22);
}

TEST(Escapes, AreCheckedAndWordedByWideAndNarrowHooksAlike) {
  // The second round turns off the wide hooks, so each body goes to the narrow hook and back. Both
  // rounds must give the same texts.
  for (const char* keywords : {"", "Without=wideDriverHooks"}) {
    Connection connection(keywords);
    // The driver's wording shows what it was given: "f10_" is the function code and "kind9" the
    // interval kind, 8 for a year plus 1 for a month. Braces within quotes, clauses of other
    // vendors and a stray "}" must come out unchanged.
    for (const auto& [text, expected] :
         Cases{{"é {d '2020-01-31'} '{d x}' {T 01:02:03}", "é '2020-01-31' '{d x}' '01:02:03'"},
               {"{ts '2020-01-31 01:02:03.5'}", "'2020-01-31 01:02:03.5'"},
               {"{fn ucase({fn Concat('é}', b)})} {fn mine()}",
                "f18_ucase(f3_Concat('é}', b)) f0_mine()"},
               {"{fn locate(a, f(b, c))} {fn locate(a, b, 2)}",
                "f67_locate(a, f(b, c)) f10_locate(a, b, 2)"},
               {"{?=call p(?)} {escape '!'}", "? = CALL p(?) ESCAPE '!'"},
               {"{interval '1:2' hour(3) to minute} {interval -'1' month}",
                "kind18 '1:2' hour(3) to minute kind9 -'1' month"},
               {"--(* Vendor(Microsoft), product(ODBC) d '2020-01-31' *)--", "'2020-01-31'"},
               {"--(*vendor(Other),product(x) d 1*)-- {mine 1} }",
                "--(*vendor(Other),product(x) d 1*)-- {mine 1} }"},
               {"{d '2020-1-31'}", "error 42000 Invalid date escape.  "},
               {"{t '1:02:034'}", "error 42000 Invalid time escape.  "},
               {"{ts '2020-01-31 01:02:03.'}", "error 42000 Invalid timestamp esca"},
               {"{fn }", "error 42000 Invalid escape sequenc"},
               {"{d '2020-01-31'", "error 42000 Escape clause beginnin"},
               {"--(*product(ODBC) d 1*)--", "error 42000 Escape sequence malfor"},
               {"--(*vendor(Microsoft),product(ODBC) mine*)--",
                "error 42000 Unrecognizable ODBC SQ"}}) {
      EXPECT_EQ(translated(connection, text), expected);
    }
  }
}

// The join's condition moves into WHERE, so the old condition needs parentheses: without them,
// "AND p OR q" would let q alone admit a row.
TEST(Escapes, OuterJoinsTakeTheOlderForms) {
  const char* query =
      "SELECT * FROM {oj a LEFT OUTER JOIN b y ON a.k = y.k AND y.n >= a.n} WHERE p OR q ORDER BY "
      "1";
  // The comparisons name the tables in opposite order on purpose. The star must stand on the side
  // of a, whose rows are all kept, giving "*=" and then ">=*"; "(+)" must stand with y instead.
  for (const auto& [style, expected] : Cases{
           {"1",
            "SELECT * FROM a, OUTER (b y) WHERE a.k = y.k AND y.n >= a.n AND (p OR q) ORDER BY 1"},
           {"2", "SELECT * FROM a, b y WHERE a.k *= y.k AND y.n >=* a.n AND (p OR q) ORDER BY 1"},
           {"3",
            "SELECT * FROM a, b y WHERE a.k = y.k(+) AND y.n(+) >= a.n AND (p OR q) ORDER BY 1"}}) {
    Connection connection(std::string("OuterJoins=") + style);
    EXPECT_EQ(translated(connection, query), expected);
  }
  Connection starred("OuterJoins=2");
  // Two clauses in one FROM share a single WHERE. The right join puts its star on the right, and
  // the full join has one on both sides.
  EXPECT_EQ(translated(starred,
                       "SELECT 1 FROM {oj a RIGHT OUTER JOIN b ON a.k = b.k}, {oj c FULL OUTER "
                       "JOIN d ON c.k = d.k}"),
            "SELECT 1 FROM a, b, c, d WHERE a.k =* b.k AND (c.k *=* d.k)");
  Connection connection("OuterJoins=1");
  // A nested join becomes a nested OUTER, with the inner condition first, and the new WHERE has to
  // land before GROUP BY.
  EXPECT_EQ(translated(connection,
                       "SELECT 1 FROM {oj a LEFT OUTER JOIN b LEFT OUTER JOIN c ON b.k=c.k ON "
                       "a.k=b.k} GROUP BY x"),
            "SELECT 1 FROM a, OUTER (b, OUTER (c)) WHERE b.k=c.k AND a.k=b.k GROUP BY x");
  // A join without its ON is refused rather than passed on.
  EXPECT_EQ(translated(connection, "SELECT 1 FROM {oj a LEFT OUTER JOIN b}"),
            "error 42000 The keyword ON precedi");
}

}  // namespace
}  // namespace testdriver
