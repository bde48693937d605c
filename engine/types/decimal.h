// NUMERIC and DECIMAL. At every boundary such a value is decimal text: blanks, a sign, digits with
// at most one point, an exponent. Texts are compared digit by digit. For arithmetic they become an
// integer of up to 38 digits and a power of ten; no double is involved anywhere.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/types/arena.h"
#include "engine/types/value.h"

namespace engine {

enum class Rounding : uint8_t { HalfAwayFromZero, TowardZero, Up, Down };

// So many have a quotient and an average. A computed number whose type has as many or more is
// written without zeros at its end: nobody has asked for those.
inline constexpr int kPlacesOfQuotient = 12;
// The place up to which zeros are written.
constexpr int shownZeros(int places) { return places < kPlacesOfQuotient ? places : 0; }

// Every result keeps at most 38 digits, rounded half away from zero. More than 38 before the point
// fail with "Numeric value out of range.".
class Decimal {
 public:
  static constexpr int kMaxDigits = 38;

  Decimal() = default;
  explicit Decimal(int64_t integer) : coefficient_(integer) {}
  // The number at the start of `text`; 0 when there is none.
  static Decimal parse(std::string_view text);

  friend Decimal operator+(const Decimal& a, const Decimal& b);
  friend Decimal operator-(const Decimal& a, const Decimal& b) { return a + -b; }
  friend Decimal operator*(const Decimal& a, const Decimal& b);
  friend Decimal operator/(const Decimal& a, const Decimal& b);  // fails for a zero divisor
  Decimal operator-() const { return {-coefficient_, exponent_}; }

  int sign() const { return (coefficient_ > 0) - (coefficient_ < 0); }
  // Keeps `places` digits after the point; below 0, it clears digits before it.
  Decimal rounded(int64_t places, Rounding rounding = Rounding::HalfAwayFromZero) const;
  // The same for a result, whose last digit may have been computed a little too low. To cut it is
  // `TowardZero`.
  Decimal fitted(int places, Rounding rounding) const;
  // The whole part, if that fits.
  std::optional<int64_t> toInteger() const;
  double toDouble() const;
  // Whether a DOUBLE of the same size would have digits that this one has no room for.
  bool isCutShort() const;
  // Plain text without exponent. Zeros fill its fraction up to `places`, as far as there is room.
  Value toValue(XoType type, Arena& arena, int places = 0) const;

 private:
  struct Wide;
  Decimal(__int128 coefficient, int exponent) : coefficient_(coefficient), exponent_(exponent) {}

  // Memory trees and arenas align to 8 bytes only.
  typedef __int128 Coefficient __attribute__((aligned(8)));
  Coefficient coefficient_ = 0;
  int exponent_ = 0;
};

// What a decimal text means: the value is 0.DIGITS times ten to the power of `magnitude`, where the
// digits are `head` and then `tail`, without zeros at either end. Zero has no digits and no sign.
// Equal numbers have equal digits, sign and magnitude, however they were written.
struct DecimalDigits {
  explicit DecimalDigits(std::string_view text);
  size_t size() const { return head.size() + tail.size(); }
  // The digits behind the point, up to the last that is not zero.
  int places() const {
    return std::clamp<int64_t>(std::ssize(head) + std::ssize(tail) - magnitude, 0,
                               Decimal::kMaxDigits);
  }
  char operator[](size_t i) const { return i < head.size() ? head[i] : tail[i - head.size()]; }

  std::string_view head, tail;
  int magnitude = 0;
  bool negative = false;
};

// Whether the digits before the point fit a NUMERIC(precision, scale). One without a precision has
// room for all.
inline bool fitsDecimal(std::string_view text, int precision, int scale) {
  return precision <= 0 || DecimalDigits(text).magnitude <= precision - std::max(scale, 0);
}

// Compares two decimal texts by their exact values.
int deccmp(std::string_view a, std::string_view b);

// The decimal with at most `scale` places. To cut it is `TowardZero`.
Value withPlaces(const Value& number, int scale, Arena& arena,
                 Rounding rounding = Rounding::HalfAwayFromZero);

// A decimal with the zeros at its end that a type of so many places shows; any other value, or
// below 0 places, as it is. Nothing is rounded.
Value withZeros(const Value& number, int places, Arena& arena);

// As withPlaces, but one that has fewer places is padded with zeros, up to 38 digits.
Value convertNumericText(const Value& value, int scale, Arena& arena,
                         Rounding rounding = Rounding::HalfAwayFromZero);

// A decimal without blanks around it, zeros before it and an exponent, of which a provider needn't
// know. One whose zeros have no room keeps its exponent.
Value plainDecimal(const Value& value, Arena& arena);

// Whether the text may be stored as a NUMERIC. A lone sign or point passes, and counts as 0. The
// locale's point passes too, and is replaced where the text becomes a value.
bool validateNumeric(std::string_view text);

}  // namespace engine
