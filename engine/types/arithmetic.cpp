// Arithmetic for each family of types.
#include "engine/types/arithmetic.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

// A Decimal has 38 digits, so 1e38 is the first power of ten that it cannot hold: 1e19 * 1e19
// fails.
constexpr double kLeastBeyondDecimals = 1e38;

template <class Number>
Number apply(Arithmetic op, const Number& a, const Number& b) {
  // Division leaves the switch so that the divisor is tested first. Only the built-in number types
  // need that test here, since dividing Decimals reports a zero divisor itself.
  switch (op) {
    case Arithmetic::Add: return a + b;
    case Arithmetic::Subtract: return a - b;
    case Arithmetic::Multiply: return a * b;
    case Arithmetic::Divide: break;
  }
  if constexpr (!std::is_same_v<Number, Decimal>) {
    if (b == 0) fail(Message::DivisionByZero);
  }
  return a / b;
}

template <class Real>
Value floatingResult(Arithmetic op, Real a, Real b, XoType type) {
  // For REAL the work is done in float, so a result too large for a float becomes infinite here
  // and fails, though a double could hold it. An infinite operand is no overflow and passes
  // through.
  const Real x = apply(op, a, b);
  if (std::isinf(x) && std::isfinite(a) && std::isfinite(b)) failOutOfRange();
  return Value::ofDouble(x, type);
}

// Takes 128 bits so that no operation on two 64-bit operands can wrap before the check: the least
// BIGINT divided by -1 gives 2^63, which changes in the cast to 64 bits and fails. A BIT has no
// overflow: 1 + 1 is 1, and 0 - 1 is 0.
Value integerResult(__int128 n, XoType type) {
  if (type == SQL_BIT) return Value::ofInteger(n > 0, type);
  if (n != static_cast<int64_t>(n) || !fitsInteger(n, type)) failOutOfRange();
  return Value::ofInteger(n, type);
}

// Writes both numbers as texts in an arena of its own, and stays silent when the texts agree
// because nothing was lost.
[[gnu::cold]] void traceRounding(const Decimal& number, const Decimal& rounded, int scale) {
  Arena arena;
  const Value before = number.toValue(SQL_NUMERIC, arena);
  const Value after = rounded.toValue(SQL_NUMERIC, arena);
  if (before.text() == after.text()) return;
  TRACE(TM_INFORMATION,
        "xo_round_num() Numeric value is being rounded. Original Value:<%s>. Scale:<%d>",
        before.text(), scale);
  TRACE(TM_INFORMATION, "xo_round_num() Numeric value after rounding:<%s>", after.text());
}

// `form` matters to decimals only. For an integer type the fraction is dropped before the range is
// checked.
Value resultOf(const Decimal& number, XoType type, Arena& arena, DecimalForm form = {}) {
  if (isDecimal(type)) return form.write(number, type, arena);
  if (isFloating(type)) return Value::ofDouble(number.toDouble(), type);
  const std::optional<int64_t> whole = number.toInteger();
  if (!whole) failOutOfRange();
  return integerResult(*whole, type);
}

[[noreturn]] void refuseOperation(Arithmetic op, XoType type) {
  TRACE(TM_ERROR,
        isWideText(type) ? "arithwcha() Invalid arithmetic operation:%d on WCHAR type data."
        : isText(type)   ? "arithcha() Invalid arithmetic operation:%d on CHAR type data."
                       : "dam_evaluate_val_exp(): Arithmetic Evaluator function is not set for the "
                         "value expression",
        op);
  failWithText(Message::General,
               formatted("Invalid arithmetic operation:%d on data of type:%d.", op, type));
}

// `size` counts bytes but the limit counts units, so a wide text may take twice as many bytes as a
// narrow one. The zero bytes at the end are not part of the length.
Value concatenate(XoType type, const Value& a, const Value& b, Arena& arena) {
  const size_t size = a.text().size() + b.text().size();
  if (const size_t units = isWideText(type) ? size / sizeof(char16_t) : size;
      units > kMaxMadeText) {
    addTextTooLong(units);
    throw Failure{};
  }
  char* text = arena.allocateArray<char>(size + kTerminatorSize);
  std::fill_n(std::copy_n(b.bytes, b.length, std::copy_n(a.bytes, a.length, text)), kTerminatorSize,
              0);
  return Value::pointingTo(text, size, type);
}

}  // namespace

void addTextTooLong(uint64_t units) {
  addErrorWithState("22001", formatted("A text of %ld characters is too long. The limit is %ld.",
                                       units, kMaxMadeText));
}

Decimal compute(Arithmetic op, const Decimal& a, const Decimal& b) { return apply(op, a, b); }

// Does not convert: both operands must already be in the representation of `type`. REAL has to be
// tested before the other floating types, or it would be computed as a double.
Value compute(Arithmetic op, XoType type, const Value& a, const Value& b, Arena& arena) {
  if (isInteger(type)) return integerResult(apply<__int128>(op, a.integer, b.integer), type);
  if (type == SQL_REAL) return floatingResult<float>(op, a.floating(), b.floating(), type);
  if (isFloating(type)) return floatingResult(op, a.floating(), b.floating(), type);
  if (isDecimal(type))
    return resultOf(apply(op, Decimal::parse(a.text()), Decimal::parse(b.text())), type, arena);
  if (isText(type) && op == Arithmetic::Add) return concatenate(type, a, b, arena);
  refuseOperation(op, type);
}

// A floating number changes its sign directly, which also turns 0 into -0. The others are
// subtracted from zero and so get the range check: the SMALLINT -32768 fails, as 32768 does not
// fit.
Value negate(const Value& number, Arena& arena) {
  if (number.isNull()) return number;
  if (isFloating(number.type)) return Value::ofDouble(-number.floating(), number.type);
  if (number.type == kUnrounded) return unrounded(-*exactValue(number), arena);
  return compute(Arithmetic::Subtract, number.type,
                 isInteger(number.type) ? Value::ofInteger(0) : Value::ofText("0"), number, arena);
}

// Stores the Decimal's own bytes, not a text, so that exactValue can read them back without
// parsing or rounding. The value is good only until `arena` takes its bytes back.
Value unrounded(const Decimal& number, Arena& arena) {
  return Value::pointingTo(copyBytes(&number, sizeof number, arena), sizeof number, kUnrounded);
}

std::optional<Decimal> exactValue(const Value& number) {
  if (number.type == kUnrounded) return *reinterpret_cast<const Decimal*>(number.bytes);
  if (isInteger(number.type)) return Decimal(number.integer);
  if (isDecimal(number.type)) return Decimal::parse(number.text());
  // Written as a negated "less than" so that NaN, for which each comparison is false, is turned
  // away together with infinities and numbers from 1e38 up.
  if (!isFloating(number.type) || !(std::abs(number.floating()) < kLeastBeyondDecimals)) return {};
  ShortText buffer;
  char *const start = buffer.bytes, *end = std::end(buffer.bytes);
  // A REAL is spelled from its float. Widened first, 0.1 would come out as 0.10000000149011612.
  end = (number.type == SQL_REAL ? std::to_chars(start, end, number.single)
                                 : std::to_chars(start, end, number.real))
            .ptr;
  return Decimal::parse({start, end});
}

Value DecimalForm::write(const Decimal& number, XoType type, Arena& arena) const {
  // Negative places mean that the number keeps the digits it has, with neither rounding nor added
  // zeros.
  if (places < 0) return number.toValue(type, arena);
  const Decimal result = number.fitted(places, rounding);
  if (tracing(TM_INFORMATION)) traceRounding(number, result, places);
  return result.toValue(type, arena, shownZeros(places));
}

void Sum::addAny(const Value& number) {
  if (isFloating(number.type)) {
    addReal(number.floating());
  } else {
    addExactly(number);
  }
}

// What no decimal can hold, such as 1e300 or NaN, joins the sum of doubles instead. `number` must
// therefore be a number, not a text.
void Sum::addExactly(const Value& number) {
  if (const std::optional<Decimal> exact = exactValue(number)) {
    exact_ = exact_ + *exact;
  } else {
    addReal(number.floating());
  }
}

// Without a share of doubles the exact sum is rounded once, here, and not at each addition.
Value Sum::total(XoType type, Arena& arena, DecimalForm form) const {
  if (!isFloating(type) || real() == 0) return resultOf(exact_, type, arena, form);
  return Value::ofDouble(exact_.toDouble() + real(), type);
}

// Divides before fitting the result to the type, so integers whose sum is too large for BIGINT can
// still have an average.
Value Sum::average(XoType type, int64_t count, Arena& arena, DecimalForm form) const {
  if (!isFloating(type) || real() == 0) return resultOf(exact_ / Decimal(count), type, arena, form);
  return Value::ofDouble((exact_.toDouble() + real()) / count, type);
}

}  // namespace engine
