// Reading and writing digit records.
// A record holds the significant digits and how many of them stand before the point:
//
//   12.5   "125", 2       1200   "12", 4       0.005   "5", -2
#include "odbc/framework/conversion/digits.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/digits.h"
#include "platform/packed_decimal.h"

namespace odbc {
namespace {

using platform::PackedDecimal;

using platform::isDigit;

bool fail(SqlState state) {
  refuse(state);
  return false;
}

// Drops the zeros at the end, and gives zero its one form.
void tidy(BaseDigitRecord& number) {
  while (number.digitCount > 0 && number.digits[number.digitCount - 1] == '0') --number.digitCount;
  if (number.digitCount > 0) return;
  number.digits[0] = '0';
  number.digitCount = number.pointPosition = 1;
  number.negative = 0;
}

void begin(BaseDigitRecord& number, bool negative, bool approximate = false) {
  number.digitCount = 0;
  number.negative = negative;
  number.approximate = approximate;
}

bool finish(BaseDigitRecord& number, int64_t pointPosition) {
  if (number.digitCount > 0 && (pointPosition < INT16_MIN || pointPosition > INT16_MAX)) {
    return fail(SqlState::k22003);
  }
  number.pointPosition = pointPosition;
  tidy(number);
  return true;
}

// The digit that stands `place` places after the first; zero outside the record.
char digitAt(const BaseDigitRecord& number, int place) {
  return place >= 0 && place < number.digitCount ? number.digits[place] : '0';
}

// From to_chars' scientific notation: "d.ddde+dd".
void readScientific(const char* text, const char* end, BaseDigitRecord& number) {
  number.digitCount = 0;
  for (; *text != 'e'; ++text) {
    if (*text != '.') number.digits[number.digitCount++] = *text;
  }
  int exponent = 0;
  for (const char* digit = text + 2; digit < end; ++digit) exponent = 10 * exponent + *digit - '0';
  number.pointPosition = (text[1] == '-' ? -exponent : exponent) + 1;
}

// Keeps `count` digits. Nines that the carry passes become zeros and are simply left off: "1996" to
// three digits is "2", and "9996" is "1" with the point one place further.
void roundTo(BaseDigitRecord& number, int count) {
  if (number.digitCount <= count) return;
  if (number.digits[count] >= '5') {
    while (count > 0 && number.digits[count - 1] == '9') --count;
    if (count == 0) {
      number.digits[count++] = '0';
      ++number.pointPosition;
    }
    ++number.digits[count - 1];
  }
  number.digitCount = count;
}

// Counts all that it is given, and keeps what fits.
class CountingWriter {
 public:
  explicit CountingWriter(std::span<char> room) : room_(room) {}
  void put(char unit) {
    if (length_ < room_.size()) room_[length_] = unit;
    ++length_;
  }
  void put(std::string_view text) {
    if (length_ < room_.size()) text.copy(&room_[length_], room_.size() - length_);
    length_ += text.size();
  }
  void putZeros(int count) {
    for (; count > 0; --count) put('0');
  }
  size_t length() const { return length_; }

 private:
  std::span<char> room_;
  size_t length_ = 0;
};

struct FixedForm {
  size_t essential;    // the sign and the integer part
  size_t significant;  // up to the last digit other than zero
  size_t length;
};

// -12.5 with a scale of 3 is "-12.500": 3 characters are essential, 5 significant, and 7 the
// length. There is no zero before the point: ".5".
FixedForm writeFixedForm(const BaseDigitRecord& number, int scale, std::span<char> room) {
  const std::string_view digits = digitsOf(number);
  const int point = number.pointPosition;
  const size_t integerDigits = std::clamp<int>(point, 0, digits.size());
  const int fractionDigits = std::max<int>(digits.size() - point, 0);
  CountingWriter writer(room);
  if (number.negative) writer.put('-');
  writer.put(digits.substr(0, integerDigits));
  writer.putZeros(point - integerDigits);
  FixedForm form{point > 0 ? writer.length() : 1, writer.length()};
  if (fractionDigits > 0 || scale > 0) writer.put('.');
  if (fractionDigits > 0) {
    writer.putZeros(-point);
    writer.put(digits.substr(integerDigits));
    form.significant = writer.length();
  }
  writer.putZeros(scale - fractionDigits);
  form.length = writer.length();
  return form;
}

}  // namespace

size_t writeScientificForm(const BaseDigitRecord& number, size_t digitCount, std::span<char> room) {
  CountingWriter writer(room);
  if (number.negative) writer.put('-');
  writer.put(number.digits[0]);
  if (digitCount > 1) writer.put('.');
  writer.put({number.digits + 1, digitCount - 1});
  writer.put('E');
  char exponent[8];
  writer.put({exponent, std::to_chars(exponent, std::end(exponent), number.pointPosition - 1).ptr});
  return writer.length();
}

bool parseNumberText(std::string_view text, BaseDigitRecord& number) {
  begin(number, text.starts_with('-'));
  if (number.negative || text.starts_with('+')) text = kvTrimLeft(text.substr(1));

  int64_t point = 0;
  bool sawDigit = false, sawPoint = false;
  const char *at = text.data(), *end = at + text.size();
  for (; at < end && (isDigit(*at) || (*at == '.' && !sawPoint)); ++at) {
    if (*at == '.') {
      sawPoint = true;
      continue;
    }
    sawDigit = true;
    // A leading zero is not stored. Behind the point, it moves the point.
    if (number.digitCount == 0 && *at == '0') {
      point -= sawPoint;
      continue;
    }
    if (number.digitCount == BaseDigitRecord::kCapacity - 1) return fail(SqlState::k22018);
    number.digits[number.digitCount++] = *at;
    point += !sawPoint;
  }
  if (at < end && (*at == 'E' || *at == 'e')) {
    if (++at + 1 < end && *at == '+' && isDigit(at[1])) ++at;
    int16_t exponent;
    const auto [next, error] = std::from_chars(at, end, exponent);
    if (error != std::errc()) return fail(SqlState::k22018);
    at = next;
    point += exponent;
    number.approximate = true;
  }
  return sawDigit && at == end ? finish(number, point) : fail(SqlState::k22018);
}

bool unpackDecimal(std::string_view bytes, int scale, BaseDigitRecord& number) {
  if (bytes.empty()) return fail(SqlState::k22018);
  const PackedDecimal packed(bytes, PackedDecimal::SignRule::kOnlyMinus);
  begin(number, packed.isNegative());
  const size_t places = packed.places();
  size_t place = packed.firstSignificantPlace();
  if (places - place > BaseDigitRecord::kCapacity) return fail(SqlState::k22003);
  for (; place < places; ++place) {
    const int digit = packed.digit(place);
    if (digit > 9) return fail(SqlState::k22018);
    number.digits[number.digitCount++] = '0' + digit;
  }
  return finish(number, number.digitCount - scale);
}

bool readDigitRecord(const BaseDigitRecord& given, BaseDigitRecord& number) {
  if (given.digitCount > BaseDigitRecord::kCapacity) return fail(SqlState::k22018);
  std::string_view digits = digitsOf(given);
  const size_t skipped = std::min(digits.find_first_not_of("0 "), digits.size());
  digits.remove_prefix(skipped);
  if (!std::all_of(digits.begin(), digits.end(), isDigit)) return fail(SqlState::k22018);
  begin(number, given.negative, given.approximate);
  number.digitCount = digits.copy(number.digits, digits.size());
  return finish(number, given.pointPosition - static_cast<int>(skipped));
}

BaseDigitRecord digitsOfInteger(UInt128 magnitude, bool negative, int scale) {
  BaseDigitRecord number;
  begin(number, negative);
  char* const limit = std::end(number.digits);
  const char* end = magnitude >> 64 ? std::to_chars(number.digits, limit, magnitude).ptr
                                    : std::to_chars(number.digits, limit, uint64_t(magnitude)).ptr;
  number.digitCount = end - number.digits;
  number.pointPosition = number.digitCount - scale;
  tidy(number);
  return number;
}

BaseDigitRecord digitsOfDouble(double value, int significantDigits) {
  BaseDigitRecord number;
  begin(number, value < 0, /*approximate=*/true);
  value = std::fabs(value);
  char text[32];
  constexpr auto kForm = std::chars_format::scientific;
  // The shortest digits are quickly had and round like the exact value, unless they stop exactly
  // halfway or are the few digits of a subnormal number.
  readScientific(text, std::to_chars(text, std::end(text), value, kForm).ptr, number);
  if ((number.digitCount == significantDigits + 1 && number.digits[significantDigits] == '5') ||
      std::fpclassify(value) == FP_SUBNORMAL) {
    constexpr int kFractionDigits = std::numeric_limits<double>::max_digits10 - 1;
    readScientific(text, std::to_chars(text, std::end(text), value, kForm, kFractionDigits).ptr,
                   number);
  }
  roundTo(number, significantDigits);
  tidy(number);
  return number;
}

std::optional<UInt128> scaledMagnitude(const BaseDigitRecord& number, int scale) {
  if (isZero(number)) return 0;
  const int places = number.pointPosition + scale;
  if (places > kMaxUInt128Digits) return std::nullopt;
  UInt128 magnitude = 0;
  for (int place = 0; place < places; ++place) {
    const unsigned digit = digitAt(number, place) - '0';
    if (place == kMaxUInt128Digits - 1 && magnitude > (~UInt128{0} - digit) / 10)
      return std::nullopt;
    magnitude = 10 * magnitude + digit;
  }
  return magnitude;
}

std::optional<double> doubleOfDigits(const BaseDigitRecord& number) {
  using Limits = std::numeric_limits<double>;
  const int exponent = number.pointPosition - 1;
  if (exponent < Limits::min_exponent10 || exponent > Limits::max_exponent10) {
    return refuse(SqlState::k22003);
  }
  char text[BaseDigitRecord::kCapacity + 16];  // a sign, a point and an exponent
  const size_t length = writeScientificForm(number, number.digitCount, text);
  double value;
  if (std::from_chars(text, text + length, value).ec != std::errc())
    return refuse(SqlState::k22003);
  return value;
}

bool cutToScale(BaseDigitRecord& number, int scale) {
  const int kept = number.pointPosition + scale;
  if (kept >= number.digitCount || isZero(number)) return false;
  number.digitCount = std::max(kept, 0);
  tidy(number);
  return true;
}

bool roundToScale(BaseDigitRecord& number, int scale) {
  const int kept = number.pointPosition + scale;
  if (kept < 0) return cutToScale(number, scale);
  if (kept >= number.digitCount || isZero(number)) return false;
  roundTo(number, kept);
  tidy(number);
  return true;
}

// The digits are aligned by the scale, not by the record: 12.5 with a scale of 2 in three bytes is
// 01 25 0C. `place` begins before the record's first digit, where all digits read as zero.
void packDecimal(const BaseDigitRecord& number, int scale, std::span<char> bytes) {
  int place = number.pointPosition + scale - (2 * static_cast<int>(bytes.size()) - 1);
  for (char& byte : bytes) {
    byte = (digitAt(number, place) - '0') << 4 | (digitAt(number, place + 1) - '0');
    place += 2;
  }
  bytes.back() =
      (bytes.back() & 0xF0) | (number.negative ? PackedDecimal::kMinus : PackedDecimal::kPlus);
}

std::optional<Written> writeNumberText(const BaseDigitRecord& number, const TargetValue& target,
                                       const ConversionRules& rules) {
  const size_t room = target.bytes.size();
  const int places = number.approximate ? 0 : filledPlaces(number, target.precision, target.scale);
  const FixedForm fixed = writeFixedForm(number, places, target.bytes);
  if (fixed.length <= room) return Written{fixed.length};

  // An exponent is tried before any digit is given up. If that form doesn't fit either, the shorter
  // of the two is cut: 1.2345E20 in eight characters is "1.234E20".
  if (number.approximate && number.pointPosition != 1) {
    const size_t full = writeScientificForm(number, number.digitCount, {});
    if (full <= room) return Written{writeScientificForm(number, number.digitCount, target.bytes)};
    if (fixed.length >= full || fixed.essential > room) {
      if (writeScientificForm(number, 1, {}) > room) return rules.reportNoRoom();
      const size_t digitCount = std::max<ptrdiff_t>(number.digitCount - (full - room), 1);
      if (!rules.reportLoss(SqlState::k22001)) return std::nullopt;
      return Written{writeScientificForm(number, digitCount, target.bytes), full};
    }
  }
  if (fixed.essential > room) return rules.reportNoRoom();
  if (fixed.significant > room && !rules.reportLoss(SqlState::k22001)) return std::nullopt;
  const bool dropsPoint =
      rules.purpose == Purpose::kParameter && room > 1 && target.bytes.back() == '.';
  return Written{room - dropsPoint, fixed.length};
}

}  // namespace odbc
