// While a scaled number is below 2^42 and its power of ten is exact, one multiplication and one
// comparison round it. Beyond that the product's error would show in the digits, so they are taken
// from the shortest decimal that stands for the double.
#include "backend/valformat/digits.h"

#include <array>
#include <bit>
#include <charconv>
#include <limits>

namespace valformat {
namespace {

constexpr int kShownDigits = 16;
constexpr int kAllDigits = std::numeric_limits<double>::max_digits10;
constexpr int kMaxExactPower = 22;
constexpr int kMaxExactDigits = 15;
constexpr int kDecimalsOfCloseRounding = 12;
constexpr double kWithoutFraction = 0x1p52;  // from here on every double is whole
// From here on a product is coarser than the tolerance, and can land on a half that the number
// doesn't reach: 38.2 * 10^14 gives 3820000000000000.5.
constexpr double kCoarseProduct = 0x1p42;

template <typename Number, size_t count>
constexpr std::array<Number, count> powersOfTen() {
  std::array<Number, count> powers{1};
  for (size_t i = 1; i < count; ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}
constexpr auto kPowers = powersOfTen<double, kMaxExactPower + 1>();
constexpr auto kWholePowers = powersOfTen<uint64_t, 20>();

double scaledExactly(double number, long scale) {
  return scale < 0 ? number / kPowers[-scale] : number * kPowers[scale];
}

int digitCount(uint64_t number) {
  constexpr int kLog2In4096ths = 1233;
  const int atLeast = std::bit_width(number) * kLog2In4096ths / 4096;
  return atLeast + (number >= kWholePowers[atLeast]);
}

// How far below `mark` a number counts as having reached it, where `lastDigit` is the unit kept.
double toleranceBelow(double mark, double lastDigit = 1) {
  constexpr uint64_t kUnitsInLastPlace = 4096;
  const double lowest = std::bit_cast<double>(std::bit_cast<uint64_t>(mark) - kUnitsInLastPlace);
  return std::min(mark - lowest, lastDigit / 1024);
}

// With many decimals, the units in the last place are those of one half and not of the number.
uint64_t roundSmall(double magnitude, bool isClose = false) {
  const int64_t whole = int64_t(magnitude);
  const double tolerance = toleranceBelow(isClose ? 0.5 : double(whole) + 0.5);
  return whole + (magnitude - double(whole) >= 0.5 - tolerance);
}

// significand * 10^exponent
struct Decimal {
  uint64_t significand = 0;
  int exponent = 0;
};

Decimal shortestDecimal(double magnitude) {
  char text[32];  // as in "1.25e+03"
  const char* const end =
      std::to_chars(text, std::end(text), magnitude, std::chars_format::scientific).ptr;
  Decimal decimal;
  const char* next = text;
  for (; *next != 'e'; ++next)
    if (isDigit(*next)) decimal.significand = decimal.significand * 10 + (*next - '0');
  std::from_chars(next + (next[1] == '+' ? 2 : 1), end, decimal.exponent);
  decimal.exponent -= digitCount(decimal.significand) - 1;
  return decimal;
}

Digits fromShortestDecimal(double magnitude, int scale, int mostDigits, bool rounds) {
  const auto [significand, exponent] = shortestDecimal(magnitude);
  const int count = digitCount(significand);
  const int zeros = exponent + scale;
  const int dropped = std::max({0, -zeros, count - mostDigits});
  if (dropped > count) return Digits();
  const uint64_t unit = kWholePowers[dropped];
  return Digits((significand + (rounds ? unit / 2 : 0)) / unit, zeros + dropped);
}

Digits roundedTo(int mostDigits, double magnitude, int scale) {
  if (std::abs(scale) <= kMaxExactPower) {
    const double scaled = scaledExactly(magnitude, scale);
    if (scaled < (scale == 0 ? kWithoutFraction : kCoarseProduct))
      return Digits(roundSmall(scaled, scale >= kDecimalsOfCloseRounding));
  }
  return fromShortestDecimal(magnitude, scale, mostDigits, true);
}

}  // namespace

Digits Digits::rounded(double magnitude, int scale) {
  return roundedTo(kShownDigits, magnitude, scale);
}

Digits Digits::roundedInFull(double magnitude, int scale) {
  if (scale == 0 && magnitude < double(kWholePowers.back()))
    return Digits(uint64_t(roundedWhole(magnitude)));
  return roundedTo(kAllDigits, magnitude, scale);
}

Digits Digits::cut(double magnitude, int scale) {
  return fromShortestDecimal(magnitude, scale, kAllDigits, false);
}

int Digits::count() const { return digitCount(significand_) + zeros_; }

long double Digits::value() const {
  return zeros_ == 0 ? significand_ : significand_ * std::pow(10.0L, zeros_);
}

int decimalExponent(double magnitude) {
  if (magnitude >= 1 && magnitude < kWithoutFraction) return digitCount(int64_t(magnitude)) - 1;
  const Decimal decimal = shortestDecimal(magnitude);
  return decimal.exponent + digitCount(decimal.significand) - 1;
}

double roundedWhole(double magnitude) {
  return magnitude < kWithoutFraction ? double(roundSmall(magnitude)) : magnitude;
}

double truncatedWhole(double magnitude, int decimals) {
  const double whole = std::floor(magnitude);
  const double lastDigit = 1 / kPowers[std::min(decimals, kMaxExactPower)];
  return whole + (1 - (magnitude - whole) <= toleranceBelow(whole + 1, lastDigit));
}

Reading DigitCollector::read(long exponent, bool isNegative) {
  double magnitude = 0;
  if (count_ <= kMaxExactDigits && std::abs(exponent) <= kMaxExactPower) {
    magnitude = scaledExactly(double(int64_t(whole_)), exponent);
  } else if (count_ > 0) {
    char* end = text_ + std::min<long>(count_, kKept);
    if (hasLostDigit_) *end++ = '1';
    exponent += count_ - (end - text_);
    *end++ = 'e';
    end = std::to_chars(end, std::end(text_), exponent).ptr;
    std::from_chars(text_, end, magnitude);
    if (!std::isnormal(magnitude)) return IOCV_EXPONENT_OUT_OF_RANGE;
  }
  return isNegative ? 0 - magnitude : magnitude;  // never -0, which would have no value label
}

double valueOfDigits(std::string_view digits, long decimals) {
  DigitCollector collector;
  collector.add(digits);
  const Reading reading = collector.read(-decimals);
  if (reading.error == IOCV_OK) return reading.value;
  const bool isLarge = long(digits.size() - digits.find_first_not_of('0')) > decimals;
  return isLarge ? std::numeric_limits<double>::infinity() : 0;
}

}  // namespace valformat
