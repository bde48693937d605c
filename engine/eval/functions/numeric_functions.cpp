// The functions on numbers. Most work on doubles; those that cut or round follow the type of their
// first argument, and lose no digit of an integer or a NUMERIC. As in the C library, an argument
// outside a function's domain gives NaN or infinity and no error.
#include <cmath>
#include <numbers>

#include "engine/base/trace.h"
#include "engine/eval/functions/call.h"
#include "engine/types/arithmetic.h"

namespace engine {
namespace {

using std::numbers::pi;

// Implements the SQL functions on numbers and lists them in one table, which numericFunctions()
// hands out. A table entry points to a handler that takes a Call, fetches its arguments converted
// to the type it computes in, and returns a Value; a NULL argument comes back as the result before
// anything is computed. Functions of one double share the wrapper ofDouble. ABS, CEILING, FLOOR,
// ROUND and TRUNCATE go through followingType, which settles the type and passes the number on to
// absolute or round.
template <double (*function)(double)>
Value ofDouble(Call& call) {
  const Value x = call.argument(0, SQL_DOUBLE);
  return x.isNull() ? x : Value::ofDouble(function(x.real));
}

// The tangent of 0 is 0, so COT(0) is infinite and raises no error.
double cotangent(double x) { return 1 / std::tan(x); }
double radians(double angle) { return angle * pi / 180; }
double degrees(double angle) {
  // The product angle * 180 is computed before the division, so it is the product that must stay
  // finite. NaN fails the comparison and passes through.
  if (std::abs(angle) > std::numeric_limits<double>::max() / 180) failOutOfRange();
  return angle * 180 / pi;
}

Value power(Call& call) {
  const Value x = call.argument(0, SQL_DOUBLE);
  const Value n = x.isNull() ? x : call.argument(1, SQL_DOUBLE);
  if (n.isNull()) return n;
  const double result = std::pow(x.real, n.real);
  // Unlike the wrapped C functions, an infinite result is an error here: POWER(0, -1) fails. NaN
  // is still returned, as for POWER(-8, 0.5).
  if (std::isinf(result)) failOutOfRange();
  return Value::ofDouble(result);
}

// The signs of both arguments choose the quadrant: ATAN2(1, -1) is 3/4 pi, while the arc tangent
// of the quotient would be -1/4 pi. The order is y, then x.
Value arcTangent2(Call& call) {
  const Value y = call.argument(0, SQL_DOUBLE);
  const Value x = y.isNull() ? y : call.argument(1, SQL_DOUBLE);
  return x.isNull() ? x : Value::ofDouble(std::atan2(y.real, x.real));
}

Value sign(Call& call) {
  const Value x = call.argument(0, SQL_DOUBLE);
  // Both comparisons are false for zero and for NaN, so either gives 0.
  return x.isNull() ? x : Value::ofInteger((x.real > 0) - (x.real < 0));
}

// One step of a linear congruential generator: a whole number below 32768 that the seed decides.
Value random(Call& call) {
  const Value seed = call.argument(0, SQL_INTEGER);
  if (seed.isNull()) return seed;
  // Unsigned arithmetic wraps at 32 bits, so large and negative seeds are well defined. The shift
  // comes after the sum and the mask last: seed 1 gives 2745024, shifted by 16 bits 41, and the
  // mask leaves 41.
  return Value::ofDouble((static_cast<uint32_t>(seed.integer) * 214013 + 2531011) >> 16 & 0x7FFF);
}

// Cut to 19, 19.99 would have no cents.
Value wholeArgument(Call& call, int i) {
  // The raw value is examined, since the conversion to an integer at the end would already have
  // dropped the fraction.
  const Value& x = call.raw(i);
  const bool mayBeCut =
      isDecimal(x.type) || (isFloating(x.type) && x.floating() != std::trunc(x.floating()));
  // The displayed text has the last word: a floating-point number with a fraction is still
  // accepted if its text shows no decimal places.
  if (mayBeCut && DecimalDigits(displayText(x)).places() > 0) {
    failWithState("HY000", formatted("%s takes whole numbers. For others write a - b * "
                                     "TRUNCATE(a / b, 0).",
                                     call.node().name));
  }
  return call.argument(i, SQL_INTEGER);
}

Value modulo(Call& call) {
  const Value a = wholeArgument(call, 0);
  // If a is NULL, b is not looked at, so MOD(NULL, 1.5) is NULL and no error.
  const Value b = a.isNull() ? a : wholeArgument(call, 1);
  if (b.isNull()) return b;
  // This must come before the remainder, which is undefined for 0. The remainder takes the sign of
  // a: MOD(-7, 3) is -1.
  if (b.integer == 0) fail(Message::FunctionDivisionByZero, "mod");
  return Value::ofInteger(a.integer % b.integer);
}

// Runs `body` on the first argument, as an integer, a floating-point number or a NUMERIC, and on
// the second if there is one, which is an integer.
template <Value (*body)(const Value&, int64_t, Arena&)>
Value followingType(Call& call) {
  XoType type = call.declaredType(0);
  // Short text is computed as a DOUBLE. Long text keeps its type and is refused below, as are
  // TINYINT and BIT, although these hold numbers.
  if ((isText(type) && !isLong(type)) || !isScalar(type)) type = SQL_DOUBLE;
  if (!isNumber(type) || type == SQL_TINYINT || type == SQL_BIT) {
    TRACE(TM_ERROR, "%s() Result expression of type:%d is not supported",
          call.node().function->messageName, type);
    failWithState("HY000", formatted("%s takes no %s. Cast it to NUMERIC or INTEGER.",
                                     call.node().name, getSqlTypeName(type)));
  }
  const Value x = call.argument(0, type);
  // With one argument n is just x, so that a single NULL test serves both cases. That is why the
  // count is asked again below: CEILING(5) would otherwise pass 5 as the places, not 0.
  const Value n = x.isNull() || call.count() < 2 ? x : call.argument(1, SQL_INTEGER);
  return n.isNull() ? n : body(x, call.count() < 2 ? 0 : n.integer, call.arena());
}

Value absolute(const Value& x, int64_t, Arena& arena) {
  if (isFloating(x.type)) return Value::ofDouble(std::abs(x.floating()), x.type);
  if (isInteger(x.type)) return x.integer < 0 ? negate(x, arena) : x;
  // A NUMERIC is held as text, so dropping the minus sign keeps every digit and the scale:
  // "-12.50" becomes "12.50". Blanks before the sign go with it, and a minus with nothing behind
  // it is left alone.
  const std::string_view text = x.text();
  const size_t first = text.find_first_not_of(' ');
  return text[first] == '-' && first + 1 < text.size()
             ? Value::ofText(text.substr(first + 1), x.type)
             : x;
}

// Of a DOUBLE the 15 digits count that are shown. Half a cent may be computed a little too low, and
// 0.29 * 100 is 28.999999999999996.
template <Rounding rounding>
Value round(const Value& x, int64_t places, Arena& arena) {
  if (isInteger(x.type)) {
    // An integer has no decimals to round, so only negative places change it: ROUND(1250, -2) is
    // 1300.
    if (places >= 0) return x;
    const auto rounded = Decimal(x.integer).rounded(places, rounding).toInteger();
    // Rounding can leave the type's range: ROUND(32767, -1) is 32770, which no SMALLINT holds.
    if (!rounded || !fitsInteger(*rounded, x.type)) failOutOfRange();
    return Value::ofInteger(*rounded, x.type);
  }
  if (isDecimal(x.type))
    return Decimal::parse(x.text()).rounded(places, rounding).toValue(x.type, arena);
  const std::optional<Decimal> exact = exactValue(x);
  if (!exact) return x;
  // Some of the digits must be left to round by.
  constexpr double kMostShown = 1e12;
  // Below this limit at least three of the 15 shown digits lie behind the place rounded to.
  // ROUND(1.005, 2) works on the text 1.005 and gives 1.01; the exact binary value is slightly
  // less and would give 1. Larger products, and each REAL, are rounded from the exact value.
  const bool isShown = x.type != SQL_REAL && std::abs(x.real) * std::pow(10, places) < kMostShown;
  ShortText buffer;
  const Decimal number = isShown ? Decimal::parse(formatValue(x, buffer)) : *exact;
  return Value::ofDouble(number.rounded(places, rounding).toDouble(), x.type);
}

int64_t noPlaces(const ArgumentSizes&) { return 0; }
int64_t placesAsked(const ArgumentSizes& places) {
  // Negative places round before the decimal point, so ROUND(x, -2) declares none. If the last
  // argument has no known value, the largest size among the arguments serves.
  return places.last ? std::clamp<int64_t>(*places.last, 0, Decimal::kMaxDigits)
                     : largestSize(places);
}
constexpr ResultType kWholeFirst{kTypeOfFirst, noPlaces}, kRoundedFirst{kTypeOfFirst, placesAsked};

// CEILING, FLOOR, ROUND and TRUNCATE are one template and differ only in the direction of
// rounding; the first two take one argument and so round to 0 places. A result type that follows
// the first argument belongs with followingType, which returns its number in that type.
constexpr SqlScalarDesc kNumericFunctions[] = {
    {"MOD", modulo, SQL_INTEGER, 2, "mod", kComputed, numbersAt(1, 2)},
    {"ABS", followingType<absolute>, kTypeOfFirst, 1, "abs", kComputed, numbersAt(1)},
    {"CEILING", followingType<round<Rounding::Up>>, kWholeFirst, 1, "ceiling", kComputed,
     numbersAt(1)},
    {"FLOOR", followingType<round<Rounding::Down>>, kWholeFirst, 1, "floor", kComputed,
     numbersAt(1)},
    {"RAND", random, SQL_DOUBLE, 1, "rand", kComputed, numbersAt(1)},
    {"ACOS", ofDouble<::acos>, SQL_DOUBLE, 1, "acos", kComputed, numbersAt(1)},
    {"ASIN", ofDouble<::asin>, SQL_DOUBLE, 1, "asin", kComputed, numbersAt(1)},
    {"ATAN", ofDouble<::atan>, SQL_DOUBLE, 1, "atan", kComputed, numbersAt(1)},
    {"ATAN2", arcTangent2, SQL_DOUBLE, 2, "atan2", kComputed, numbersAt(1, 2)},
    {"COS", ofDouble<::cos>, SQL_DOUBLE, 1, "cos", kComputed, numbersAt(1)},
    {"COT", ofDouble<cotangent>, SQL_DOUBLE, 1, "cot", kComputed, numbersAt(1)},
    {"SIN", ofDouble<::sin>, SQL_DOUBLE, 1, "sin", kComputed, numbersAt(1)},
    {"DEGREES", ofDouble<degrees>, SQL_DOUBLE, 1, "degrees", kComputed, numbersAt(1)},
    {"EXP", ofDouble<::exp>, SQL_DOUBLE, 1, "exp", kComputed, numbersAt(1)},
    {"LOG", ofDouble<::log>, SQL_DOUBLE, 1, "log", kComputed, numbersAt(1)},
    {"LOG10", ofDouble<::log10>, SQL_DOUBLE, 1, "log10", kComputed, numbersAt(1)},
    {"PI", [](Call&) { return Value::ofDouble(pi); }, SQL_DOUBLE, 0},
    {"POWER", power, SQL_DOUBLE, 2, "power", kComputed, numbersAt(1, 2)},
    {"RADIANS", ofDouble<radians>, SQL_DOUBLE, 1, "radians", kComputed, numbersAt(1)},
    {"SQRT", ofDouble<::sqrt>, SQL_DOUBLE, 1, "sqrt", kComputed, numbersAt(1)},
    {"ROUND", followingType<round<Rounding::HalfAwayFromZero>>, kRoundedFirst, 2, "round",
     kComputed, numbersAt(1, 2)},
    {"TRUNCATE", followingType<round<Rounding::TowardZero>>, kRoundedFirst, 2, "truncate",
     kComputed, numbersAt(1, 2)},
    {"TAN", ofDouble<::tan>, SQL_DOUBLE, 1, "tan", kComputed, numbersAt(1)},
    {"SIGN", sign, SQL_INTEGER, 1, "sign", kComputed, numbersAt(1)},
};

}  // namespace

// The table has static storage, so the span stays valid as long as the program runs.
std::span<const SqlScalarDesc> numericFunctions() { return kNumericFunctions; }

}  // namespace engine
