// Arithmetic for each family of types.
#include "engine/types/arithmetic.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

template <class Number>
Number apply(Arithmetic op, const Number& a, const Number& b) {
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
  const Real x = apply(op, a, b);
  if (std::isinf(x) && std::isfinite(a) && std::isfinite(b)) failOutOfRange();
  return Value::ofDouble(x, type);
}

Value integerResult(__int128 n, XoType type) {
  if (type == SQL_BIT) return Value::ofInteger(n > 0, type);
  if (n != static_cast<int64_t>(n) || !fitsInteger(n, type)) failOutOfRange();
  return Value::ofInteger(n, type);
}

[[gnu::cold]] void traceRounding(const Decimal& number, int scale) {
  Arena arena;
  const Value before = number.toValue(SQL_NUMERIC, arena);
  const Value after = number.rounded(scale).toValue(SQL_NUMERIC, arena);
  if (before.text() == after.text()) return;
  TRACE(TM_INFORMATION,
        "xo_round_num() Numeric value is being rounded. Original Value:<%s>. Scale:<%d>",
        before.text(), scale);
  TRACE(TM_INFORMATION, "xo_round_num() Numeric value after rounding:<%s>", after.text());
}

Value exactResult(const Decimal& number, XoType type, Arena& arena, int scale) {
  if (isDecimal(type)) {
    if (scale <= 0) return number.toValue(type, arena);
    if (tracing(TM_INFORMATION)) traceRounding(number, scale);
    return number.rounded(scale).toValue(type, arena);
  }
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

Value compute(Arithmetic op, XoType type, const Value& a, const Value& b, Arena& arena, int scale) {
  if (isInteger(type)) return integerResult(apply<__int128>(op, a.integer, b.integer), type);
  if (type == SQL_REAL) return floatingResult<float>(op, a.floating(), b.floating(), type);
  if (isFloating(type)) return floatingResult(op, a.floating(), b.floating(), type);
  if (isDecimal(type))
    return exactResult(apply(op, Decimal::parse(a.text()), Decimal::parse(b.text())), type, arena,
                       scale);
  if (isText(type) && op == Arithmetic::Add) return concatenate(type, a, b, arena);
  refuseOperation(op, type);
}

Value negate(const Value& number, Arena& arena) {
  if (number.isNull()) return number;
  if (isFloating(number.type)) return Value::ofDouble(-number.floating(), number.type);
  return compute(Arithmetic::Subtract, number.type,
                 isInteger(number.type) ? Value::ofInteger(0) : Value::ofText("0"), number, arena);
}

double withoutNoise(Arithmetic op, double a, double b, double result) {
  static constexpr auto kPowers = [] {
    std::array<double, 23> powers{1};  // all that are exact
    for (size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
    return powers;
  }();
  constexpr double kDigitsPerBit = 0.30103, kNoise = 0x1p-51;
  const bool isSum = op == Arithmetic::Add || op == Arithmetic::Subtract;
  const double largest = isSum ? std::max(std::abs(a), std::abs(b)) : std::abs(result);
  if (!(largest > 0)) return result;
  // 1 / 7.0 is to stay what it is, and few quotients seem to have 12 digits by chance.
  const int digits = op == Arithmetic::Divide ? 12 : 15;
  const int places = digits - 1 - static_cast<int>(std::floor(std::ilogb(largest) * kDigitsPerBit));
  if (places < 0 || places >= std::ssize(kPowers)) return result;
  const double unit = kPowers[places], decimal = std::nearbyint(result * unit) / unit;
  return std::abs(decimal - result) <= largest * kNoise ? decimal : result;
}

void Sum::addAny(XoType type, const Value& number) {
  if (isFloating(type)) {
    addReal(number.floating());
  } else {
    exact_ =
        exact_ + (isInteger(number.type) ? Decimal(number.integer) : Decimal::parse(number.text()));
  }
}

Value Sum::total(XoType type, Arena& arena, int scale) const {
  if (!isFloating(type)) return exactResult(exact_, type, arena, scale);
  return Value::ofDouble(withoutNoise(Arithmetic::Add, real(), 0, real()), type);
}

Value Sum::average(XoType type, int64_t count, Arena& arena, int scale) const {
  if (isFloating(type)) return Value::ofDouble(real() / count, type);
  return exactResult(exact_ / Decimal(count), type, arena, scale);
}

}  // namespace engine
