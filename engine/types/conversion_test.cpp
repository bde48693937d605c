/*
 * Pins down what conversions accept, refuse and write, and that comparisons put values of
 * different types in one order. The conversion tests run through tables of a source, a target type
 * and an outcome, and read the results through displayText, so they also fix how values are
 * written. The order tests hold lists in ascending order and compare each value with each, so that
 * the place in the list is the expected answer. The last tests cover how two types combine and
 * what sizes foreign type names bring.
 */
#include "engine/types/conversion.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/base/context.h"
#include "engine/types/compare.h"

namespace engine {
namespace {

// The values point to the literals of the tests. Decimals are texts too, so a type such as
// SQL_NUMERIC makes one without a conversion.
Value text(std::string_view t, XoType type = SQL_VARCHAR) { return Value::ofText(t, type); }
Value wide(std::u16string_view t) { return Value::ofText(t); }

TEST(Conversion, TakesTheLocalesDecimalPointAndWritesAFullStop) {
  // The context carries these settings for as long as `scope` lives, and the conversions below
  // read their decimal point from there. Both comma and full stop are understood, and the full
  // stop is what gets written.
  Settings german;
  german.decimalPoint = ',';
  DamTls context{german};
  const ContextScope scope{context};
  Arena arena;
  for (XoType type : {SQL_DOUBLE, SQL_NUMERIC}) {
    EXPECT_EQ(displayText(convert(text("-1,5"), type, arena)), "-1.5");
    EXPECT_EQ(displayText(convert(text("2.5"), type, arena)), "2.5");
    Value zero;
    // Storing demands one whole number, so this shows that the comma is part of it and not
    // something that follows.
    EXPECT_EQ(convertForStoring(text("0,00"), type, arena, zero), Conversion::Done);
  }
  Value none;
  // With the comma as a point this is a number with two places, which an operand may not lose. It
  // is refused for being cut, not for being unreadable.
  EXPECT_EQ(convertOperand(text("19,99"), SQL_INTEGER, arena, none), Conversion::NotANumber);
}

TEST(Conversion, GivesTheValueOrSaysWhyNot) {
  using enum Conversion;
  // Rows that fail leave `shown` empty, as it isn't looked at. Many rows come in pairs that mark a
  // border: "2, or 3" is 2 but "19,99" is refused; -9223372036854775808 fits a BIGINT but
  // 9223372036854775808 doesn't; 19.99 * 100 becomes 1999 but 1998.999999 becomes 1998. An
  // exponent counts even before a unit: "1e3 kg" is 1000.
  const struct {
    Value from;
    XoType to;
    Conversion outcome;
    std::string_view shown = {};
  } kCases[] = {
      {text(" +12abc"), SQL_INTEGER, Done, "12"},
      {text("0.0"), SQL_INTEGER, Done, "0"},
      {text(""), SQL_INTEGER, Done, "NULL"},
      {text("abc"), SQL_INTEGER, BadText},
      {wide(u"0.00"), SQL_INTEGER, Done, "0"},
      {wide(u""), SQL_INTEGER, Done, "NULL"},
      {text("0 kg"), SQL_INTEGER, Done, "0"},
      {text("0%"), SQL_DOUBLE, Done, "0"},
      {text("12E"), SQL_NUMERIC, Done, "12"},
      {text("+912.50 kg"), SQL_NUMERIC, Done, "912.50"},
      {text("123.45-"), SQL_NUMERIC, BadText},
      {text("123.45 -\r"), SQL_DOUBLE, BadText},
      {text("0x1F"), SQL_DOUBLE, BadText},
      {text("-0x1F"), SQL_DOUBLE, BadText},
      {wide(u"00"), SQL_DOUBLE, Done, "0"},
      {text("2147483648"), SQL_INTEGER, OutOfRange},
      {text("9223372036854775808"), SQL_BIGINT, OutOfRange},
      {text("-9223372036854775808"), SQL_BIGINT, Done, "-9223372036854775808"},
      {text("1e999"), SQL_DOUBLE, OutOfRange},
      {text("information"), SQL_DOUBLE, BadText},
      {text("-INF"), SQL_DOUBLE, Done, "-INF"},
      {text("0x4142"), SQL_VARBINARY, Done, "0x4142"},
      {text("AB"), SQL_LONGVARBINARY, Done, "0x4142"},
      {text("0x414"), SQL_VARBINARY, BadText},
      {text("0x4G"), SQL_VARBINARY, BadText},
      {wide(u"A"), SQL_BINARY, Done, "0x4100"},
      {text(" -12.5e+3 "), SQL_NUMERIC, Done, "-12.5e+3"},
      {text("\t12.50\r"), SQL_NUMERIC, Done, "12.50"},
      {text("1e3 kg"), SQL_INTEGER, Done, "1000"},
      {text("12E5x"), SQL_NUMERIC, Done, "12E5"},
      {text("19,99"), SQL_NUMERIC, BadText},
      {text(" +1.234,50"), SQL_DOUBLE, BadText},
      {wide(u"1 000"), SQL_INTEGER, BadText},
      {text("1\u202F234,50"), SQL_DOUBLE, BadText},
      {text("5\u20AC"), SQL_INTEGER, Done, "5"},
      {text(" 1.5E+3 "), SQL_INTEGER, Done, "1500"},
      {wide(u"1e-3"), SQL_INTEGER, Done, "0"},
      {text("1e99"), SQL_BIGINT, OutOfRange},
      {text("nan"), SQL_DOUBLE, BadText},
      {text("2, or 3"), SQL_INTEGER, Done, "2"},
      {text(" -2 kg"), SQL_NUMERIC, Done, "-2"},
      {text("."), SQL_NUMERIC, BadDecimal},
      {text("-"), SQL_INTEGER, BadText},
      {wide(u"-"), SQL_DOUBLE, BadText},
      {text("-0.50"), SQL_INTEGER, Done, "0"},
      {text(".99"), SQL_SMALLINT, Done, "0"},
      {text("-kg"), SQL_NUMERIC, BadDecimal},
      {text("e5"), SQL_DECIMAL, BadDecimal},
      {text("-.e5"), SQL_DECIMAL, BadDecimal},
      {text("0.5", SQL_NUMERIC), SQL_INTEGER, Done, "0"},
      {text("1.5E+3", SQL_NUMERIC), SQL_SMALLINT, Done, "1500"},
      {Value::ofInteger(255), SQL_TINYINT, Done, "255"},
      {Value::ofInteger(-1), SQL_TINYINT, OutOfRange},
      {Value::ofInteger(2), SQL_BIT, OutOfRange},
      {Value::ofDouble(-2.5, SQL_REAL), SQL_INTEGER, Done, "-2"},
      {Value::ofDouble(19.99 * 100), SQL_INTEGER, Done, "1999"},
      {Value::ofDouble((1000.07 - 1000) * 100), SQL_INTEGER, Done, "7"},
      {Value::ofDouble(1998.999999), SQL_INTEGER, Done, "1998"},
      {Value::ofDouble(1704450645123.99), SQL_BIGINT, Done, "1704450645123"},
      {Value::ofDouble(4503599627370495.5), SQL_BIGINT, Done, "4503599627370495"},
      {Value::ofDouble(0x1p63), SQL_BIGINT, OutOfRange},
      {Value::ofDouble(NAN), SQL_INTEGER, OutOfRange},
      {Value::ofDouble(NAN), SQL_NUMERIC, BadDecimal},
      {Value::ofDouble(1e300), SQL_REAL, OutOfRange},
      {Value::ofDouble(-2e-5), SQL_DECIMAL, Done, "-0.00002"},
      {Value::ofDouble(1e300), SQL_DECIMAL, Done, "1e+300"},
      {Value::ofDouble(4539578763621486), SQL_DECIMAL, Done, "4539578763621486"},
      {Value::ofDouble(16777215, SQL_REAL), SQL_DECIMAL, Done, "16777215"},
      {Value::ofDouble(1e20), SQL_WCHAR, Done, "1E+20"},
      {Value::ofDouble(1.0 / 3, SQL_REAL), SQL_CHAR, Done, "0.3333333"},
      {Value::ofInteger(1), SQL_DATE, Unsupported},
      {text("AB", SQL_BINARY), SQL_CHAR, Unsupported},
  };
  for (const auto& [from, to, outcome, shown] : kCases) {
    // Names the row in a failure, which would otherwise show just the line of the check.
    SCOPED_TRACE(displayText(from) + " to " + getSqlTypeName(to));
    Arena arena;
    Value result;
    // A wrong outcome ends the whole test here, since the result couldn't be judged. The checks
    // below let the other rows go on.
    ASSERT_EQ(convertValue(from, to, arena, result), outcome);
    if (outcome != Done) continue;
    // The type is checked apart from the text because a NULL must have the type asked for as well,
    // as with the empty text.
    EXPECT_EQ(result.type, to);
    EXPECT_EQ(displayText(result), shown);
  }
}

TEST(Conversion, StoresATextThatIsOneWholeNumber) {
  using enum Conversion;
  // Here the text has to be one number, blanks aside, so "5 kg" and the empty text are refused,
  // though convertValue takes both. Fractions may still be cut: "1.5" is 1. But "-6.9999996" is
  // rounded before the cut and becomes -7. Decimals come out in plain form, and the longest one is
  // rounded at its end, from ...1083526 to ...1084.
  const struct {
    std::string_view from;
    XoType to;
    Conversion outcome;
    std::string_view shown = {};
  } kCases[] = {
      {" +5\r", SQL_NUMERIC, Done, "5"},
      {"1e3", SQL_NUMERIC, Done, "1000"},
      {"-007", SQL_NUMERIC, Done, "-7"},
      {"00.50", SQL_DECIMAL, Done, "0.50"},
      {"-.5", SQL_DECIMAL, Done, "-0.5"},
      {"0e3", SQL_DOUBLE, Done, "0"},
      {"1e-400", SQL_DOUBLE, Done, "0"},
      {"NAN", SQL_DOUBLE, Done, "NAN"},
      {"19.989999999999998436805981327779591083526611328125", SQL_DECIMAL, Done,
       "19.989999999999998436805981327779591084"},
      {"1.5", SQL_INTEGER, Done, "1"},
      {"-6.9999996", SQL_INTEGER, Done, "-7"},
      {"5 kg", SQL_INTEGER, NotANumber},
      {"", SQL_DOUBLE, NotANumber},
      {"-", SQL_NUMERIC, NotANumber},
  };
  for (const auto& [from, to, outcome, shown] : kCases) {
    SCOPED_TRACE(from);
    Arena arena;
    Value result;
    ASSERT_EQ(convertForStoring(text(from), to, arena, result), outcome);
    if (outcome != Done) continue;
    EXPECT_EQ(displayText(result), shown);
  }
}

TEST(Compare, OrdersValuesOfAllTypesExactly) {
  Arena arena;
  // "ac" in two pieces. It sorts after "ab " only if the comparison goes on into the second piece,
  // as the first is equal in both.
  DataChain* pieces = newChain(arena);
  appendPiece(*pieces, "a", 1, arena);
  appendPiece(*pieces, "c", 1, arena);
  // Neighbours are chosen to be hard to tell apart. 2^53 + 1 would be rounded to 2^53 as a double
  // and so seem equal. The DOUBLE 0.1 counts as the 0.1 it is written as, though its binary value
  // is a little more, and sorts before the slightly larger decimal. NaN ends the numbers, texts
  // follow, then bytes, where two of 0xFF come before three zeros because they are fewer.
  const Value ascending[] = {
      Value::ofDouble(-HUGE_VAL),
      text("-1e300", SQL_NUMERIC),
      text("-0.5", SQL_DECIMAL),
      Value::ofInteger(0, SQL_BIT),
      Value::ofDouble(0.1),
      text("0.10000000000000000000000000000001", SQL_NUMERIC),
      Value::ofDouble(0x1p53),
      Value::ofInteger((1ll << 53) + 1, SQL_BIGINT),
      Value::ofDouble(HUGE_VAL),
      Value::ofDouble(NAN),
      text("ab"),
      wide(u"ab "),
      Value::ofChain(pieces, SQL_LONGVARCHAR),
      text("\xFF\xFF", SQL_BINARY),
      text({"\0\0\0", 3}, SQL_VARBINARY),
  };
  for (const Value& a : ascending) {
    for (const Value& b : ascending) {
      const int order = compareValues(a, b);
      // Only the sign of an order is promised, so both sides are brought to -1, 0 or 1. The
      // addresses give the expected sign, since all values lie in one array. Each pair comes up in
      // both directions, and each value also meets itself.
      EXPECT_EQ((order > 0) - (order < 0), (&a > &b) - (&a < &b))
          << displayText(a) << " and " << displayText(b);
    }
  }
}

TEST(Compare, ArraysGoElementByElement) {
  const Value one = Value::ofInteger(1, SQL_INTEGER), two = Value::ofInteger(2, SQL_INTEGER);
  // An empty array comes first, and a NULL element sorts before a value. The first difference
  // decides, so {NULL, 2} comes before {1} although it is longer. Where one array begins the
  // other, the shorter one is first.
  std::vector<Value> ascending[] = {{}, {Value::null(SQL_INTEGER), two}, {one}, {one, two}, {two}};
  const auto orderOf = [](std::vector<Value>& a, std::vector<Value>& b) {
    // These headers are local and point into the vectors, so the values made from them are used
    // within this call alone.
    ValueArray x{2, int(a.size()), a.data()}, y{2, int(b.size()), b.data()};
    const XoType type = xo_make_array_type(SQL_INTEGER);
    return compareValues(Value::ofArray(&x, type), Value::ofArray(&y, type)) <=> 0;
  };
  // Again the position in the list is the expected order; both sides are results of <=>, so no
  // sign has to be worked out.
  for (auto& a : ascending)
    for (auto& b : ascending) EXPECT_EQ(orderOf(a, b), &a <=> &b);
}

// Each flag lifts just its own difference: "AB " and "ab" differ in case and in a blank, so one
// flag alone leaves them unequal. The last line needs both, and shows that case is ignored beyond
// ASCII too.
TEST(Compare, IgnoresCaseAndTrailingBlanksWhenTold) {
  EXPECT_EQ(compareValues(text("ab  "), text("ab"), kCompareIgnoresBlanks), 0);
  EXPECT_NE(compareValues(text("AB "), text("ab"), kCompareIgnoresBlanks), 0);
  EXPECT_NE(compareValues(text("AB "), text("ab"), kCompareIgnoresCase), 0);
  EXPECT_EQ(compareValues(wide(u"Ä "), wide(u"ä"), kCompareIgnoresCase | kCompareIgnoresBlanks), 0);
}

TEST(Types, CombineAlikeInEitherOrder) {
  // Runs through the numbers from one constant to the other. b starts at a because each step
  // already tries both orders.
  for (XoType a = SQL_WLONGVARCHAR; a <= SQL_VARCHAR; ++a)
    for (XoType b = a; b <= SQL_VARCHAR; ++b)
      EXPECT_EQ(commonType(a, b), commonType(b, a)) << a << ", " << b;
  // A text beside a number gives the number's type, a BIGINT beside a REAL the REAL, and a date
  // type with a time the TIMESTAMP. XO_TYPE_ANY gives way to the other type. An array type
  // combines with itself but not with a plain INTEGER.
  const int kCases[][3] = {
      {XO_TYPE_ANY, SQL_INTEGER, SQL_INTEGER},   {SQL_BIT, SQL_BIT, SQL_BIT},
      {SQL_TIMESTAMP, SQL_TIME, SQL_TIMESTAMP},  {SQL_BIGINT, SQL_REAL, SQL_REAL},
      {SQL_DOUBLE, SQL_REAL, SQL_DOUBLE},        {SQL_WVARCHAR, SQL_INTEGER, SQL_INTEGER},
      {SQL_LONGVARCHAR, SQL_CHAR, XO_TYPE_NONE}, {0x104, 0x104, 0x104},
      {0x104, SQL_INTEGER, XO_TYPE_NONE}};
  for (const auto& [a, b, common] : kCases) EXPECT_EQ(commonType(a, b), common) << a << ", " << b;
  // SQL_WCHAR is -8, and its array type lies 256 further from zero on the same side: -8 - 256 =
  // -264. The next line goes back.
  EXPECT_EQ(xo_make_array_type(SQL_WCHAR), -264);
  EXPECT_EQ(xo_get_element_type(-264), SQL_WCHAR);
}

TEST(Types, ForeignNamesBringTheirSizes) {
  auto sizes = [](std::string_view name) {
    // value() throws for a name that isn't mapped, which fails the test at once.
    const ResultSpec spec = mapResultSpecification(name).value();
    return std::tuple(spec.type, spec.length, spec.precision, spec.scale);
  };
  // The length counts bytes and the precision characters: 50 units of UTF-16 take 100 bytes. For
  // MONEY the 21 are its 19 digits with a sign and a point. The size given with TEXT is dropped,
  // and -1 stands in all three places.
  EXPECT_EQ(sizes("nvarchar(50)"), std::tuple(SQL_WVARCHAR, 100, 50, 0));
  EXPECT_EQ(sizes("MONEY"), std::tuple(SQL_NUMERIC, 21, 19, 4));
  EXPECT_EQ(sizes("TEXT(10)"), std::tuple(SQL_LONGVARCHAR, -1, -1, -1));
  EXPECT_FALSE(mapResultSpecification("UNKNOWN(5)"));
}

}  // namespace
}  // namespace engine
