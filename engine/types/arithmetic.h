// The four operations on numbers, and + on texts. Nothing wraps: a result outside its type fails
// with "Numeric value out of range." (22003), a zero divisor with "Division by zero." (22012).
#pragma once

#include <cmath>
#include <optional>

#include "engine/base/errors.h"
#include "engine/types/arena.h"
#include "engine/types/decimal.h"
#include "engine/types/value.h"

namespace engine {

// The units of the longest text that + or a function makes. A column keeps far less.
inline constexpr int64_t kMaxMadeText = 4'000'000;
// Records that a text is longer than that.
void addTextTooLong(uint64_t units);

enum class Arithmetic : uint8_t { Add = 1, Subtract, Multiply, Divide };

// Whether values of the type can be operands at all.
constexpr bool hasArithmetic(XoType t) { return isNumber(t) || isText(t) || isDateTime(t); }

// `a` op `b` for literals of the family of `type`, which is the type of the result. For dates see
// arithtsm.
Value compute(Arithmetic op, XoType type, const Value& a, const Value& b, Arena& arena);
Decimal compute(Arithmetic op, const Decimal& a, const Decimal& b);

Value negate(const Value& number, Arena& arena);

// A Decimal on its way to the next step of an expression.
Value unrounded(const Decimal& number, Arena& arena);
// The number as exact arithmetic takes it. A DOUBLE is the shortest decimal that reads back as it,
// which is what the user wrote. None for a text, and for what no decimal can hold, as NaN.
std::optional<Decimal> exactValue(const Value& number);

// How a finished decimal is written: rounded to the places of its type, which are also shown where
// they are zeros.
struct DecimalForm {
  int places = -1;  // all that it has
  Rounding rounding = Rounding::HalfAwayFromZero;

  Value write(const Decimal& number, XoType type, Arena& arena) const;
};

// The running sum of SUM and AVG. It needs no memory beside itself, and all zero bytes are an empty
// sum.
class Sum {
 public:
  // DOUBLEs are added as such, and all other numbers exactly.
  void add(const Value& number) {
    if (number.type == SQL_DOUBLE) {
      addReal(number.floating());
    } else {
      addAny(number);
    }
  }
  // A DOUBLE that stands for a decimal, too.
  void addExactly(const Value& number);
  // Fails when the total is outside `type`.
  Value total(XoType type, Arena& arena, DecimalForm form = {}) const;
  // The total over `count`, which is above 0. Integers are cut toward zero.
  Value average(XoType type, int64_t count, Arena& arena, DecimalForm form = {}) const;

 private:
  void addAny(const Value& number);
  // Keeps what each addition rounds off, which of many amounts would become a cent.
  void addReal(double number) {
    const double sum = real_ + number;
    if (std::isinf(sum) && std::isfinite(number) && std::isfinite(real_)) [[unlikely]]
      failOutOfRange();
    const bool isSmaller = std::abs(number) < std::abs(real_);
    roundedOff_ += isSmaller ? (real_ - sum) + number : (number - sum) + real_;
    real_ = sum;
  }
  double real() const { return std::isfinite(real_) ? real_ + roundedOff_ : real_; }

  Decimal exact_;  // integers too
  double real_ = 0;
  double roundedOff_ = 0;
};

}  // namespace engine
