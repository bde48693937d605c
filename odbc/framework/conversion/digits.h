// Exact decimal numbers as digit records: read from text, packed decimals and binary numbers, and
// written as those again. A record that comes from here has no zeros at either end of its digits.
// A function that answers false or nothing has posted an error.
#pragma once

#include "odbc/framework/conversion/core.h"

namespace odbc {

using UInt128 = unsigned __int128;

inline constexpr int kMaxUInt128Digits = 39;
inline constexpr int kDoubleDigits = 15, kFloatDigits = 7;  // that their texts show

inline std::string_view digitsOf(const BaseDigitRecord& number) {
  return {number.digits, number.digitCount};
}
inline bool isZero(const BaseDigitRecord& number) { return number.digits[0] == '0'; }
inline bool hasFraction(const BaseDigitRecord& number) {
  return number.digitCount > number.pointPosition;
}

// A sign, digits with one point, and an exponent; blanks may follow the sign.
[[nodiscard]] bool parseNumberText(std::string_view text, BaseDigitRecord& number);
[[nodiscard]] bool unpackDecimal(std::string_view bytes, int scale, BaseDigitRecord& number);
// From a record of a driver's, which may have zeros and blanks to spare.
[[nodiscard]] bool readDigitRecord(const BaseDigitRecord& given, BaseDigitRecord& number);
// magnitude / 10^scale; the scale lies well within 16 bits.
BaseDigitRecord digitsOfInteger(UInt128 magnitude, bool negative, int scale = 0);
// A finite value, rounded half up to so many significant digits.
BaseDigitRecord digitsOfDouble(double value, int significantDigits);

// The magnitude times 10^scale, without what is then still a fraction; nothing, and no diagnostic,
// beyond 128 bits.
std::optional<UInt128> scaledMagnitude(const BaseDigitRecord& number, int scale);
std::optional<double> doubleOfDigits(const BaseDigitRecord& number);
// These drop the digits after the first `scale` of the fraction, and answer whether there were any.
bool cutToScale(BaseDigitRecord& number, int scale);
bool roundToScale(BaseDigitRecord& number, int scale);
// Fills `bytes` with a number that fits them at this scale.
void packDecimal(const BaseDigitRecord& number, int scale, std::span<char> bytes);

// With an exponent and the first `digitCount` digits, as far as it fits. Answers the whole length.
size_t writeScientificForm(const BaseDigitRecord& number, size_t digitCount, std::span<char> room);
// The places up to which zeros fill a number, so that it has no more digits than `size`.
inline int filledPlaces(const BaseDigitRecord& number, int size, int scale) {
  const int before = isZero(number) ? 0 : std::max<int>(number.pointPosition, 0);
  return size > 0 ? std::min(scale, std::max(size - before, 0)) : scale;
}
// Fixed notation, an exact number padded to the target's scale. An approximate number that doesn't
// fit so may be written with an exponent.
std::optional<Written> writeNumberText(const BaseDigitRecord& number, const TargetValue& target,
                                       const ConversionRules& rules);

}  // namespace odbc
