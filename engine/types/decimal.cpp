// Exact decimal arithmetic. Operations whose operands are small work in 128 bits; the others in an
// integer wide enough for any exact intermediate result, which is then rounded once.
//
// A Decimal is a coefficient times a power of ten: 12.5 is {125, -1} and 0.03 is {3, -2}. To add
// them, the first is shifted to the exponent of the second: {1250 + 3, -2}, which is 12.53.
#include "engine/types/decimal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "engine/base/errors.h"
#include "engine/base/settings.h"
#include "engine/base/trace.h"
#include "engine/types/conversion.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

using Unsigned = unsigned __int128;

constexpr auto kPowers = [] {
  std::array<__int128, Decimal::kMaxDigits + 1> powers{1};
  for (size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}();
constexpr __int128 kLimit = kPowers.back();
constexpr int kSmallDigits = 18;         // fit into 64 bits
constexpr int kLargestExponent = 99999;  // written ones beyond it count as it

using platform::isDigit;
Unsigned magnitudeOf(__int128 n) { return n < 0 ? -n : n; }
bool isSmall(__int128 n) { return n == static_cast<int64_t>(n); }

int digitCount(Unsigned n) {
  return std::upper_bound(kPowers.begin(), kPowers.end(), static_cast<__int128>(n)) -
         kPowers.begin();
}

std::string_view takeDigits(std::string_view& text) {
  const std::string_view digits(text.begin(), std::find_if_not(text.begin(), text.end(), isDigit));
  text.remove_prefix(digits.size());
  return digits;
}

bool take(std::string_view& text, char c) {
  if (!text.starts_with(c)) return false;
  text.remove_prefix(1);
  return true;
}

// True for a minus.
bool takeSign(std::string_view& text) { return !take(text, '+') && take(text, '-'); }

// It may be the locale's.
bool takePoint(std::string_view& text) {
  return take(text, '.') || (!text.empty() && take(text, settings().decimalPoint));
}

bool isDecimalText(std::string_view text) {
  if (text.empty() || text[0] == 'e' || text[0] == 'E') return false;
  takeSign(text);
  takeDigits(text);
  if (takePoint(text)) takeDigits(text);
  if (take(text, 'E') || take(text, 'e')) {
    takeSign(text);
    takeDigits(text);
  }
  return text.empty();
}

struct Quotient {
  __int128 digits;
  int places;  // behind the point; negative if there is no room for them
};

// Long division, many digits at a time, with 38 digits at most, of which `most` stand behind the
// point. It ends where nothing is left, as mostly soon after a division by 100.
Quotient smallQuotient(uint64_t dividend, uint64_t divisor, int most) {
  constexpr int kFirstStep = 6, kStep = 19;
  uint64_t rest = dividend % divisor;
  Unsigned digits = dividend / divisor;
  most = std::min(most, Decimal::kMaxDigits - digitCount(digits));
  if (most < 0) return {0, most};
  int places = 0;
  while (rest && places < most) {
    const int step = std::min(most - places, places == 0 ? kFirstStep : kStep);
    const auto power = static_cast<uint64_t>(kPowers[step]);
    const Unsigned shifted = Unsigned{rest} * power;
    digits = digits * power + shifted / divisor;
    rest = shifted % divisor;
    places += step;
  }
  if (rest >= divisor - rest && ++digits == Unsigned{kLimit}) digits /= 10, --places;
  return {static_cast<__int128>(digits), places};
}

// The digits of `n` at the end of `buffer`.
std::string_view digitsOf(Unsigned n, ShortText& buffer) {
  char* start = std::end(buffer.bytes);
  for (; n > UINT64_MAX; n /= 10) *--start = '0' + n % 10;
  for (uint64_t rest = n; rest; rest /= 10) *--start = '0' + rest % 10;
  return {start, std::end(buffer.bytes)};
}

}  // namespace

// An unsigned integer of 448 bits, or 134 digits: room for 38 digits shifted by kLongestShift.
struct Decimal::Wide {
  // When the exponents of a sum lie further apart, the smaller operand can't reach the 38 digits
  // that are kept of the larger.
  static constexpr int kLongestShift = 80;
  std::array<uint64_t, 7> limbs;  // lowest first

  explicit Wide(Unsigned n) : limbs{static_cast<uint64_t>(n), static_cast<uint64_t>(n >> 64)} {}
  Unsigned low() const { return Unsigned{limbs[1]} << 64 | limbs[0]; }
  bool fits() const {
    return std::all_of(limbs.begin() + 2, limbs.end(), [](uint64_t limb) { return !limb; }) &&
           low() < Unsigned{kLimit};
  }
  bool isBelow(const Wide& other) const {
    return std::lexicographical_compare(limbs.rbegin(), limbs.rend(), other.limbs.rbegin(),
                                        other.limbs.rend());
  }

  Wide& multiply(uint64_t factor) {
    Unsigned carry = 0;
    for (uint64_t& limb : limbs) {
      limb = carry += Unsigned{limb} * factor;
      carry >>= 64;
    }
    return *this;
  }
  Wide& shift(int digits) {
    for (; digits > 0; digits -= kSmallDigits) multiply(kPowers[std::min(digits, kSmallDigits)]);
    return *this;
  }
  // Subtracts for a `sign` of -1.
  Wide& add(const Wide& other, int sign = 1) {
    __int128 carry = 0;
    for (size_t i = 0; i < limbs.size(); ++i) {
      limbs[i] = carry += limbs[i] + sign * __int128{other.limbs[i]};
      carry >>= 64;
    }
    return *this;
  }
  // Long division, a limb at a time, or a bit at a time by a divisor of more than 64 bits. Returns
  // the remainder.
  Unsigned divide(Unsigned divisor) {
    const int step = divisor <= UINT64_MAX ? 64 : 1;  // bits that the remainder has room for
    Unsigned rest = 0;
    for (auto limb = limbs.rbegin(); limb != limbs.rend(); ++limb) {
      if (!rest && !*limb) continue;
      Unsigned quotient = 0;
      for (int bit = 64 - step; bit >= 0; bit -= step) {
        rest = rest << step | (*limb >> bit & ((Unsigned{1} << step) - 1));
        quotient = quotient << step | rest / divisor;
        rest %= divisor;
      }
      *limb = quotient;
    }
    return rest;
  }

  // This times ten to the `exponent`, rounded to 38 digits and to 38 places. Digits are dropped
  // from the end, so the last one dropped is the one that decides the rounding.
  Decimal result(bool negative, int exponent) {
    int dropped = 0;
    for (; !fits() || (exponent < -kMaxDigits && low()); ++exponent) dropped = divide(10);
    if (exponent < -kMaxDigits) return {};
    __int128 coefficient = low() + (dropped >= 5);
    if (!coefficient) return {};
    if (coefficient == kLimit) coefficient /= 10, ++exponent;
    if (digitCount(coefficient) + exponent > kMaxDigits) failOutOfRange();
    return {negative ? -coefficient : coefficient, exponent};
  }
};

// "120.50" has the head "120", the tail "5" and the magnitude 3; "0.005" has no head, the tail "5"
// and the magnitude -2.
DecimalDigits::DecimalDigits(std::string_view text) {
  while (take(text, ' ')) continue;
  negative = takeSign(text);
  while (take(text, '0')) continue;
  head = takeDigits(text);
  magnitude = head.size();
  if (takePoint(text)) {
    while (head.empty() && take(text, '0')) --magnitude;
    tail = takeDigits(text);
  }
  if (take(text, 'E') || take(text, 'e')) {
    const bool downward = takeSign(text);
    int exponent = 0;
    for (char c : takeDigits(text)) exponent = std::min(exponent * 10 + c - '0', kLargestExponent);
    magnitude += downward ? -exponent : exponent;
  }
  while (tail.ends_with('0')) tail.remove_suffix(1);
  while (tail.empty() && head.ends_with('0')) head.remove_suffix(1);
  if (size() == 0) magnitude = 0, negative = false;
}

int deccmp(std::string_view a, std::string_view b) {
  const DecimalDigits x(a), y(b);
  auto signOf = [](const DecimalDigits& d) { return d.negative ? -1 : d.size() > 0; };
  const int sign = signOf(x);
  if (sign != signOf(y)) return sign < signOf(y) ? -1 : 1;
  if (x.magnitude != y.magnitude) return x.magnitude < y.magnitude ? -sign : sign;
  for (size_t i = 0; i < x.size() && i < y.size(); ++i)
    if (x[i] != y[i]) return x[i] < y[i] ? -sign : sign;
  return x.size() == y.size() ? 0 : x.size() < y.size() ? -sign : sign;
}

// Refusals are details, not errors: a comparison may meet one in every row and still succeed.
bool validateNumeric(std::string_view text) {
  if (text.size() > kMaxDecimalText) {
    TRACE(TM_DETAIL, "xo_validate_numeric() Length:%d exceeds the maximum supported length:%d.",
          text.size(), kMaxDecimalText);
    return false;
  }
  while (take(text, ' ')) continue;
  while (text.ends_with(' ')) text.remove_suffix(1);
  if (isDecimalText(text)) return true;
  TRACE(TM_DETAIL,
        text.empty() ? "%s() Empty numeric value is not valid" : "%s() Value:<%s> is not valid",
        "xo_validate_numeric", text);
  return false;
}

Value withPlaces(const Value& number, int scale, Arena& arena, Rounding rounding) {
  if (DecimalDigits(number.text()).places() <= scale) return number;
  return Decimal::parse(number.text()).fitted(scale, rounding).toValue(number.type, arena);
}

Value withZeros(const Value& number, int places, Arena& arena) {
  if (!isDecimal(number.type) || !number.isLiteral() || number.isNull() || places < 0)
    return number;
  const int zeros = shownZeros(places);
  if (zeros == places && DecimalDigits(number.text()).places() == places) return number;
  return Decimal::parse(number.text()).toValue(number.type, arena, zeros);
}

Value convertNumericText(const Value& value, int scale, Arena& arena, Rounding rounding) {
  if (value.length == 0 || value.length > kMaxDecimalText) fail(Message::InvalidNumericLiteral);
  const bool hasExponent = value.text().find_first_of("eE") != std::string_view::npos;
  const Value plain = hasExponent ? Decimal::parse(value.text()).toValue(value.type, arena) : value;
  const Value number = withPlaces(plain, scale, arena, rounding);
  const std::string_view text = platform::trim(number.text());
  const char points[] = {'.', settings().decimalPoint, 0};
  const size_t point = std::min(text.find_last_of(points), text.size());
  const std::string_view fraction = text.substr(std::min(point + 1, text.size()), scale);
  const size_t first = std::min(text.find_first_of("123456789"), point);
  const size_t room = Decimal::kMaxDigits - std::min<size_t>(point - first, Decimal::kMaxDigits);
  const size_t places = std::max(fraction.size(), std::min<size_t>(scale, room));

  // Three more for a point, a zero and the terminator.
  char* const start = arena.allocateArray<char>(point + places + 3);
  const bool isNegativeZero = text.starts_with('-') && text.find_first_of("123456789") == text.npos;
  char* end = std::copy(text.begin() + isNegativeZero, text.begin() + point, start);
  if (places > 0) {
    *end++ = '.';
    end = std::fill_n(std::copy(fraction.begin(), fraction.end(), end), places - fraction.size(),
                      '0');
  } else if (end == start || end[-1] < '0') {
    // Nothing, or only a sign, is left of a text such as ".5".
    *end++ = '0';
  }
  *end = 0;
  return Value::ofText(std::string_view(start, end), value.type);
}

Value plainDecimal(const Value& value, Arena& arena) {
  if (value.isNull()) return value;
  if (value.text().find_first_of("eE") == std::string_view::npos) {
    std::string_view digits = platform::trim(value.text());
    const std::string_view sign = digits.starts_with('-') ? "-" : "";
    digits.remove_prefix(digits.starts_with('-') || digits.starts_with('+'));
    while (digits.size() > 1 && digits[0] == '0' && platform::isDigit(digits[1]))
      digits.remove_prefix(1);
    const std::string_view zero = digits.starts_with('.') ? "0" : "";
    return zero.empty() && sign.size() + digits.size() == value.text().size()
               ? value
               : copyText(std::string(sign).append(zero).append(digits), value.type, arena);
  }
  const DecimalDigits digits(value.text());
  const int64_t places = std::ssize(digits.head) + std::ssize(digits.tail) - digits.magnitude;
  return std::max<int64_t>(digits.magnitude, places) <= Decimal::kMaxDigits
             ? Decimal::parse(value.text()).toValue(value.type, arena)
             : value;
}

Decimal Decimal::parse(std::string_view text) {
  // Nearly all are plain, and short enough for 64 bits.
  if (text.size() <= kSmallDigits) {
    const bool negative = text.starts_with('-');
    const char *at = text.data() + negative, *const end = text.data() + text.size();
    const char* point = nullptr;
    int64_t digits = 0;
    for (; at < end; ++at) {
      if (isDigit(*at)) {
        digits = digits * 10 + (*at - '0');
      } else if (*at == '.' && !point) {
        point = at;
      } else {
        break;
      }
    }
    if (at == end)
      return {negative ? -digits : digits, point ? -static_cast<int>(end - point - 1) : 0};
  }
  const DecimalDigits digits(text);
  int count = std::min<size_t>(digits.size(), kMaxDigits);
  __int128 coefficient = 0;
  for (int i = 0; i < count; ++i) coefficient = coefficient * 10 + (digits[i] - '0');
  if (digits.size() > kMaxDigits && digits[count] >= '5' && ++coefficient == kLimit)
    coefficient /= 10, --count;
  return {digits.negative ? -coefficient : coefficient, digits.magnitude - count};
}

Decimal operator+(const Decimal& a, const Decimal& b) {
  if (a.exponent_ < b.exponent_) return b + a;
  const int shift = a.exponent_ - b.exponent_;
  // The usual case fits into 128 bits and needs no rounding.
  if (b.exponent_ <= 0 && b.exponent_ >= -Decimal::kMaxDigits &&
      (shift == 0 || (shift <= kSmallDigits && isSmall(a.coefficient_)))) {
    __int128 sum;
    if (!__builtin_add_overflow(a.coefficient_ * kPowers[shift], b.coefficient_, &sum) &&
        sum > -kLimit && sum < kLimit)
      return {sum, b.exponent_};
  }
  // A long sum of thirds has no room for all digits of the next one.
  if (a.sign() == b.sign() && shift > 0 && b.exponent_ >= -Decimal::kMaxDigits &&
      magnitudeOf(a.coefficient_) >= Unsigned{kPowers[Decimal::kMaxDigits - 1]}) {
    const __int128 sum = a.coefficient_ + b.rounded(-a.exponent_).coefficient_;
    if (magnitudeOf(sum) < Unsigned{kLimit}) return {sum, a.exponent_};
  }
  Decimal::Wide x(magnitudeOf(a.coefficient_)), y(magnitudeOf(b.coefficient_));
  if (a.sign() == 0) return y.result(b.sign() < 0, b.exponent_);
  if (shift > Decimal::Wide::kLongestShift) return x.result(a.sign() < 0, a.exponent_);
  x.shift(shift);
  if (a.sign() == b.sign()) return x.add(y).result(a.sign() < 0, b.exponent_);
  if (x.isBelow(y)) return y.add(x, -1).result(b.sign() < 0, b.exponent_);
  return x.add(y, -1).result(a.sign() < 0, b.exponent_);
}

Decimal operator*(const Decimal& a, const Decimal& b) {
  const int exponent = a.exponent_ + b.exponent_;
  if (isSmall(a.coefficient_) && isSmall(b.coefficient_) && exponent <= 0 &&
      exponent >= -Decimal::kMaxDigits)
    return {a.coefficient_ * b.coefficient_, exponent};
  const Unsigned factor = magnitudeOf(b.coefficient_);
  Decimal::Wide low(magnitudeOf(a.coefficient_)), high = low;
  // `multiply` takes 64 bits: the factor goes in two halves, and 2^64 in two steps.
  high.multiply(factor >> 64).multiply(1ull << 32).multiply(1ull << 32);
  return low.multiply(factor).add(high).result(a.sign() != b.sign(), exponent);
}

Decimal operator/(const Decimal& a, const Decimal& b) {
  if (b.sign() == 0) fail(Message::DivisionByZero);
  const Unsigned dividend = magnitudeOf(a.coefficient_), divisor = magnitudeOf(b.coefficient_);
  const bool isNegative = a.sign() != b.sign();
  // 90 / 60.0 is 900 / 600.
  const int missing = std::clamp(a.exponent_ - b.exponent_, 0, kSmallDigits);
  const __int128 shifted = isSmall(a.coefficient_) ? a.coefficient_ * kPowers[missing] : kLimit;
  const int exponent = a.exponent_ - missing - b.exponent_;
  if (isSmall(shifted) && isSmall(b.coefficient_) && exponent <= 0) {
    const auto [digits, places] =
        smallQuotient(magnitudeOf(shifted), divisor, Decimal::kMaxDigits + exponent);
    if (places >= 0) return {isNegative ? -digits : digits, exponent - places};
  }
  // One digit more than a result keeps decides its rounding.
  const int shift = Decimal::kMaxDigits + 1 + digitCount(divisor) - digitCount(dividend);
  Decimal::Wide quotient(dividend);
  quotient.shift(shift).divide(divisor);
  return quotient.result(isNegative, a.exponent_ - b.exponent_ - shift);
}

Decimal Decimal::rounded(int64_t places, Rounding rounding) const {
  const int exponent = -std::clamp<int64_t>(places, -2 * kLargestExponent, 2 * kLargestExponent);
  const int dropped = exponent - exponent_;
  if (dropped <= 0) return *this;
  const bool dropsAll = dropped > kMaxDigits;
  __int128 kept = dropsAll ? 0 : coefficient_ / kPowers[dropped];
  const __int128 rest = dropsAll ? coefficient_ : coefficient_ % kPowers[dropped];
  switch (rounding) {
    case Rounding::HalfAwayFromZero:
      if (!dropsAll && magnitudeOf(rest) >= magnitudeOf(kPowers[dropped] / 2)) kept += sign();
      break;
    case Rounding::Up: kept += rest > 0; break;
    case Rounding::Down: kept -= rest < 0; break;
    case Rounding::TowardZero: break;
  }
  return {kept, kept ? exponent : 0};
}

Decimal Decimal::fitted(int places, Rounding rounding) const {
  // For a difference of doubles keeps the error of its larger operands: 100 - 99.01 gives
  // 0.989999999999995.
  constexpr int kPlacesOfError = 4;
  return rounding == Rounding::TowardZero
             ? rounded(places + kPlacesOfError).rounded(places, rounding)
             : rounded(places, rounding);
}

std::optional<int64_t> Decimal::toInteger() const {
  const Decimal whole = rounded(0, Rounding::TowardZero);
  if (whole.sign() == 0) return 0;
  if (!isSmall(whole.coefficient_) || whole.exponent_ > kSmallDigits) return std::nullopt;
  const __int128 n = whole.coefficient_ * kPowers[whole.exponent_];
  return isSmall(n) ? std::optional<int64_t>(n) : std::nullopt;
}

// By way of a text such as "125e-01", which gives the nearest double; multiplying by a power of ten
// would round twice.
double Decimal::toDouble() const {
  if (sign() == 0) return 0;
  // Both are exact here, and so their quotient is rounded once.
  constexpr int64_t kMostExact = int64_t{1} << std::numeric_limits<double>::digits;
  constexpr int kMostExactPower = 22;
  if (exponent_ <= 0 && exponent_ >= -kMostExactPower && coefficient_ <= kMostExact &&
      coefficient_ >= -kMostExact)
    return static_cast<double>(static_cast<int64_t>(coefficient_)) /
           static_cast<double>(kPowers[-exponent_]);
  // Both are rounded to a long double, and so is their quotient, which is then off by less than
  // `error`. Nearly always one double is the nearest to all that it may be. A program may have set
  // its processor to compute with fewer digits: then `error` is lost in the quotient.
  if (exponent_ <= 0 && exponent_ >= -kMaxDigits) {
    const long double quotient =
        static_cast<long double>(coefficient_) / static_cast<long double>(kPowers[-exponent_]);
    const long double error = quotient * 4 * std::numeric_limits<long double>::epsilon();
    const long double least = quotient - error;
    const auto nearest = static_cast<double>(least);
    if (least != quotient && nearest == static_cast<double>(quotient + error)) return nearest;
  }
  ShortText digits, exponent;
  const std::string_view parts[] = {digitsOf(magnitudeOf(coefficient_), digits),
                                    exponent_ < 0 ? "e-0" : "e0",
                                    digitsOf(std::abs(exponent_), exponent)};
  char text[2 * sizeof(ShortText)];
  char* end = text;
  for (std::string_view part : parts) end = std::copy(part.begin(), part.end(), end);
  return sign() * parseDouble({text, end});
}

bool Decimal::isCutShort() const {
  return exponent_ <= -kMaxDigits &&
         magnitudeOf(coefficient_) < Unsigned{kPowers[std::numeric_limits<double>::max_digits10]};
}

Value Decimal::toValue(XoType type, Arena& arena, int places) const {
  const bool isPlain = exponent_ <= 0 && exponent_ >= -kMaxDigits;
  const Decimal number =
      isPlain ? *this : Wide(magnitudeOf(coefficient_)).result(sign() < 0, exponent_);
  Unsigned whole = magnitudeOf(number.coefficient_) * kPowers[std::max(number.exponent_, 0)];
  int behind = whole ? std::max(-number.exponent_, 0) : 0;  // the digits behind the point
  for (; behind < places && whole < Unsigned{kLimit / 10}; ++behind) whole *= 10;
  ShortText buffer, text;
  std::string_view digits = digitsOf(whole, buffer);
  for (; behind > places && digits.ends_with('0'); --behind) digits.remove_suffix(1);

  char* end = text.bytes;
  if (number.sign() < 0) *end++ = '-';
  const int missing = behind + 1 - static_cast<int>(digits.size());  // zeros in front
  end = std::ranges::copy(digits, std::fill_n(end, std::max(missing, 0), '0')).out;
  if (behind > 0) {
    std::copy_backward(end - behind, end, end + 1);
    *(end++ - behind) = '.';
  }
  return copyText(std::string_view(text.bytes, end), type, arena);
}

}  // namespace engine
