/*
 * Checks exact arithmetic, the writing of decimals, their conversion to double, running sums and
 * the comparison of decimal texts. Most cases sit in tables whose operands are texts, which are
 * converted or parsed before the work is done. Where a failure may be expected, outcomeOf turns
 * both a value and a thrown Failure into one string, so a result and an SQLSTATE can be compared
 * in the same way. Values point into arenas local to the test or the case.
 */
#include "engine/types/arithmetic.h"

#include <gtest/gtest.h>
#ifdef __x86_64__
#include <fpu_control.h>
#endif

#include "engine/base/errors.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

// The result as text, or the SQLSTATE of the failure.
template <class Work>
std::string outcomeOf(Work work) {
  // Errors left by earlier work would otherwise come first, and front() would report the wrong
  // SQLSTATE.
  currentErrors().clear();
  try {
    return displayText(work());
  } catch (const Failure&) {
    return std::exchange(currentErrors(), {}).front().sqlState;
  }
}

// The largest whole number a Decimal holds: adding 0.4 is rounded away, while 0.5 would carry into
// one digit more and fails.
const std::string kNines(Decimal::kMaxDigits, '9');

TEST(Arithmetic, IsExactOrFails) {
  // Results are rounded to 38 digits, halves away from zero. 1e37 - 0.05 would need 39 digits
  // ending in 95 and goes back up to 1e37; 1e37 - 0.06 ends in 94 and keeps its .9.
  const struct {
    XoType type;
    std::string a;
    char op;
    std::string b, result;
  } kCases[] = {
      {SQL_NUMERIC, "0.1", '+', "0.2", "0.3"},
      {SQL_NUMERIC, "1.50", '+', "1.50", "3"},
      {SQL_NUMERIC, "0.001", '-', "1e2", "-99.999"},
      {SQL_NUMERIC, "-5", '+', "5.0", "0"},
      {SQL_NUMERIC, kNines, '+', "0.4", kNines},
      {SQL_NUMERIC, kNines, '+', "0.5", "22003"},
      {SQL_NUMERIC, kNines, '+', kNines, "22003"},
      {SQL_NUMERIC, "1e37", '-', "0.05", "10000000000000000000000000000000000000"},
      {SQL_NUMERIC, "1e37", '-', "0.06", "9999999999999999999999999999999999999.9"},
      {SQL_NUMERIC, "1", '+', "1e-200", "1"},
      {SQL_NUMERIC, "1e200", '-', "1e200", "0"},
      {SQL_NUMERIC, "12345678901234567890.123", '*', "-98765432109876543.21",
       "-1219326311370217952249611949260778341.7"},
      {SQL_NUMERIC, "0." + kNines, '*', "0." + kNines, "0." + kNines.substr(1) + "8"},
      {SQL_NUMERIC, "1e19", '*', "1e19", "22003"},
      {SQL_NUMERIC, "5e-20", '*', "1e-19", "0." + std::string(37, '0') + "1"},
      {SQL_NUMERIC, "4e-20", '*', "1e-19", "0"},
      {SQL_NUMERIC, "-2", '/', "3", "-0." + std::string(37, '6') + "7"},
      {SQL_NUMERIC, "1", '/', "8", "0.125"},
      {SQL_NUMERIC, kNines, '/', "33333333333333333333333333333333333333", "3"},
      {SQL_NUMERIC, "0", '/', "7", "0"},
      {SQL_NUMERIC, "90", '/', "60.0", "1.5"},
      {SQL_NUMERIC, "1e10", '/', "0.07",
       "142857142857." + std::string("14285714285714285714285714")},
      {SQL_NUMERIC, "1e-20", '/', "6", "0.00000000000000000000166666666666666667"},
      {SQL_NUMERIC, "1", '/', "-0.00", "22012"},
      {SQL_TINYINT, "200", '/', "2", "100"},
      {SQL_TINYINT, "1", '-', "2", "22003"},
      {SQL_BIT, "1", '+', "1", "1"},
      {SQL_SMALLINT, "-32768", '/', "-1", "22003"},
      {SQL_BIGINT, "-9223372036854775808", '/', "-1", "22003"},
      {SQL_BIGINT, "4294967296", '*', "4294967296", "22003"},
      {SQL_DOUBLE, "1", '/', "0", "22012"},
      {SQL_WVARCHAR, "ä", '+', "b", "äb"},
  };
  for (const auto& c : kCases) {
    Arena arena;
    // Called inside the work given to outcomeOf, so a failing conversion would show as an SQLSTATE
    // too.
    auto operand = [&](const std::string& text) {
      return convert(Value::ofText(text), c.type, arena);
    };
    // The blank in front shifts the signs by one, because Add is 1: '+' is found at 1 and '/' at
    // 4.
    const auto op = static_cast<Arithmetic>(std::string_view(" +-*/").find(c.op));
    EXPECT_EQ(outcomeOf([&] { return compute(op, c.type, operand(c.a), operand(c.b), arena); }),
              c.result)
        << c.a << ' ' << c.op << ' ' << c.b;
  }
}

TEST(Decimal, IsFinishedWithThePlacesOfItsType) {
  // TowardZero is not a plain cut: 2.6666 becomes 2.66, but 2.9999999999, a hair below 3, becomes
  // 3.00.
  const struct {
    const char* number;
    DecimalForm form;
    const char* written;
  } kCases[] = {
      {"-0.996", {2}, "-1.00"},
      {"1234567890.55", {1}, "1234567890.6"},
      {"1.5", {}, "1.5"},
      {"0", {2}, "0.00"},
      {"0.05", {4}, "0.0500"},
      {"2.6666", {2, Rounding::TowardZero}, "2.66"},
      {"2.9999999999", {2, Rounding::TowardZero}, "3.00"},
      {"1.25", {kPlacesOfQuotient}, "1.25"},  // without zeros that nobody has asked for
  };
  for (const auto& [number, form, written] : kCases) {
    Arena arena;
    EXPECT_EQ(form.write(Decimal::parse(number), SQL_NUMERIC, arena).text(), written);
  }
}

// Even where it lies by a last digit beside the middle of two.
TEST(Decimal, BecomesTheNearestDouble) {
  // Between 2^52 and 2^53 doubles lie 1 apart, so this is halfway between ...497 and ...498. The
  // tie goes to the even ...498, and the two variants beside it must go up and down.
  const std::string middle = "4503599627370497.5";
  std::vector<std::string> numbers = {middle, middle + "0000000000000000000001",
                                      "4503599627370497.4999999999999999999999", "-0." + kNines};
  Arena arena;
  // Most of these quotients never end and so fill all the digits of a Decimal.
  for (int i = 3; i < 1000; ++i)
    numbers.emplace_back((Decimal(1000) / Decimal(i)).toValue(SQL_NUMERIC, arena).text());
  // strtod gives the reference. The check is a lambda because it runs again below with another
  // precision.
  const auto expectNearest = [&] {
    for (const std::string& number : numbers)
      EXPECT_EQ(Decimal::parse(number).toDouble(), std::strtod(number.c_str(), nullptr)) << number;
  };
  expectNearest();
#ifdef __x86_64__
  // Some programs have the processor compute long doubles with fewer digits.
  fpu_control_t usual, shorter;
  _FPU_GETCW(usual);
  shorter = (usual & ~_FPU_EXTENDED) | _FPU_DOUBLE;
  _FPU_SETCW(shorter);
  expectNearest();
  // The control word outlives the test, so it has to be put back for those that follow.
  _FPU_SETCW(usual);
#endif
}

// Of a long sum the last digits give way, and one rounding remains.
TEST(Sum, HasRoomForAnyNumberOfThirds) {
  Arena arena;
  Sum sum;
  // A third is cut after 38 digits, so 3000 of them make slightly less than 1000. Rounding the
  // total to the places of a quotient gives 1000, shown without zeros.
  const Decimal third = Decimal(1) / Decimal(3);
  for (int i = 0; i < 3000; ++i) sum.add(unrounded(third, arena));
  EXPECT_EQ(displayText(sum.total(SQL_NUMERIC, arena, {kPlacesOfQuotient})), "1000");
}

TEST(Sum, OnlyItsResultHasToFitTheType) {
  Arena arena;
  Sum sum;
  // The sum is about three times what BIGINT holds. total() fails, yet the average over 3 fits,
  // and over 4 the quotient ...855.25 loses its fraction.
  for (int i = 0; i < 3; ++i) sum.add(Value::ofInteger(INT64_MAX, SQL_BIGINT));
  EXPECT_EQ(outcomeOf([&] { return sum.total(SQL_BIGINT, arena); }), "22003");
  EXPECT_EQ(sum.average(SQL_BIGINT, 3, arena).integer, INT64_MAX);
  EXPECT_EQ(sum.average(SQL_BIGINT, 4, arena).integer, 6917529027641081855);
  Sum large;
  large.add(Value::ofDouble(1e308));
  // Doubles overflow while being added, not when the total is asked for. The comma supplies a
  // Value, since add() returns nothing.
  EXPECT_EQ(outcomeOf([&] { return large.add(Value::ofDouble(1e308)), Value(); }), "22003");
}

// Signs, leading zeros, a leading blank and exponents must not matter. The last case has more
// digits than a Decimal holds, so the texts may not be rounded before they are compared.
TEST(Decimal, TextsCompareByValue) {
  EXPECT_EQ(deccmp("007.50", " +75e-1"), 0);
  EXPECT_EQ(deccmp("-0", ".000"), 0);
  EXPECT_EQ(deccmp("100", "1e2"), 0);
  EXPECT_LT(deccmp("-10", "-9.99"), 0);
  EXPECT_LT(deccmp("0.05", "0.5"), 0);
  EXPECT_LT(deccmp(kNines + ".1", kNines + ".11"), 0);
}

}  // namespace
}  // namespace engine
