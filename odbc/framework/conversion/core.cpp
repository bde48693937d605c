// The conversion core. A number is read into one of three working forms (an integer, a double or a
// digit record) and written from that form as the target's kind; each form has one routine for
// that.
#include "odbc/framework/conversion/core.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <utility>

#include "odbc/base/numbers.h"
#include "odbc/framework/conversion/date_time.h"
#include "odbc/framework/conversion/digits.h"
#include "odbc/framework/conversion/transcoding.h"
#include "platform/computed_numbers.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace odbc {
namespace {

using enum BaseValueKind;

bool isIntegerKind(BaseValueKind kind) { return kind >= kBit && kind <= kUInt64; }

bool isUnsignedKind(BaseValueKind kind) {
  return kind == kBit || kind == kUInt8 || kind == kUInt16 || kind == kUInt32 || kind == kUInt64;
}

std::optional<Written> writeWholeText(std::string_view text, const TargetValue& target,
                                      const ConversionRules& rules) {
  return writeCutText(text, text.size(), target, rules);
}

template <class Integer>
std::optional<Written> writeInRange(__int128 value, const TargetValue& target,
                                    Integer maximum = std::numeric_limits<Integer>::max()) {
  if (value < std::numeric_limits<Integer>::min() || value > maximum)
    return refuse(SqlState::k22003);
  return writeFixed(target, static_cast<Integer>(value));
}

// Writes a value of one source as the target asks.
class NumberWriter {
 public:
  NumberWriter(BaseValueKind sourceKind, const TargetValue& target, const ConversionRules& rules)
      : sourceKind_(sourceKind), target_(target), rules_(rules) {}

  std::optional<Written> writeInteger(__int128 value) const {
    switch (target_.kind) {
      case kBit: return writeInRange<uint8_t>(value, target_, 1);
      case kSInt8: return writeInRange<int8_t>(value, target_);
      case kUInt8: return writeInRange<uint8_t>(value, target_);
      case kSInt16: return writeInRange<int16_t>(value, target_);
      case kUInt16: return writeInRange<uint16_t>(value, target_);
      case kSInt32: return writeInRange<int32_t>(value, target_);
      case kUInt32: return writeInRange<uint32_t>(value, target_);
      case kSInt64: return writeInRange<int64_t>(value, target_);
      case kUInt64: return writeInRange<uint64_t>(value, target_);
      case kFloat: return writeFixed(target_, static_cast<float>(value));
      case kDouble: return writeFixed(target_, static_cast<double>(value));
      case kChar: {
        char text[24];
        char* end = value < 0 ? std::to_chars(text, std::end(text), int64_t(value)).ptr
                              : std::to_chars(text, std::end(text), uint64_t(value)).ptr;
        return writeWholeText({text, end}, target_, rules_);
      }
      default:
        if (isDateTimeKind(target_.kind)) return writeDateTimeOfNumber(value, target_);
        return writeDigits(digitsOfInteger(value < 0 ? -value : value, value < 0));
    }
  }

  std::optional<Written> writeDouble(double value) const {
    if (target_.kind == kDouble) return writeFixed(target_, value);
    if (target_.kind == kFloat) {
      if (std::fabs(value) > FLT_MAX) return refuse(SqlState::k22003);
      return writeFixed(target_, static_cast<float>(value));
    }
    if (!std::isfinite(value)) return writeSpecial(value);
    if (isDateTimeKind(target_.kind)) return writeDateTimeOfNumber(value, target_);
    if (!isIntegerKind(target_.kind)) return writeDigits(digitsOf(value));
    if (std::fabs(value) >= 0x1p64) return refuse(SqlState::k22003);
    // R declares its doubles as the column's type.
    if (rules_.purpose == Purpose::kParameter) value = platform::wholeIfNearly(value);
    const double whole = std::trunc(value);
    const bool isCut = whole != value;
    const bool mayBeCut = rules_.sendsOdbc3() && target_.kind != kBit;
    const auto written =
        writeWholePart(static_cast<__int128>(whole), value < 0, isCut && !mayBeCut);
    if (written && isCut && mayBeCut) noteCutNumber();
    return written;
  }

  std::optional<Written> writeDigits(BaseDigitRecord number) const {
    if (target_.kind == kChar) return writeNumberText(number, target_, rules_);
    if (target_.kind == kPackedDecimal || target_.kind == kDigitRecord) return writeDecimal(number);
    if (isIntegerKind(target_.kind)) {
      // Perl and PHP write out what they have computed, such as 98.9999999999995 or 99.0000003.
      if (rules_.purpose == Purpose::kParameter) roundToScale(number, platform::kPlacesBeforeCut);
      const auto magnitude = scaledMagnitude(number, 0);
      if (!magnitude || *magnitude >> 64) return refuse(SqlState::k22003);
      const bool reportsFraction =
          target_.kind < kSInt64 || rules_.purpose != Purpose::kParameter || sourceKind_ == kChar;
      return writeWholePart(number.negative ? -*magnitude : *magnitude, number.negative,
                            reportsFraction && hasFraction(number));
    }
    if (target_.kind == kBinary || target_.kind == kGuid) return refuse(SqlState::k07006);
    const auto value = doubleOfDigits(number);
    return value ? writeDouble(*value) : std::nullopt;
  }

 private:
  // As many digits as its text shows. But an account such as 4539578763621486 arrives whole.
  BaseDigitRecord digitsOf(double value) const {
    const int shown = sourceKind_ == kFloat ? kFloatDigits : kDoubleDigits;
    const BaseDigitRecord number = digitsOfDouble(value, shown);
    if (rules_.purpose != Purpose::kParameter || number.pointPosition <= shown) return number;
    return digitsOfDouble(
        value, std::min<int>(number.pointPosition, std::numeric_limits<double>::max_digits10));
  }

  std::optional<Written> writeWholePart(__int128 whole, bool negative, bool lostFraction) const {
    // Also -0.5, whose whole part would fit.
    if (negative && isUnsignedKind(target_.kind)) return refuse(SqlState::k22003);
    const auto written = writeInteger(whole);
    return written && lostFraction && !rules_.reportLoss(SqlState::k22001) ? std::nullopt : written;
  }

  // A number may lose digits on its way to a parameter, where a text is refused. ODBC 3 says
  // nothing of that, and ODBC 2 warns.
  void noteCutNumber() const {
    if (rules_.odbc2) basePostWarning(SqlState::k01S07);
  }

  std::optional<Written> writeSpecial(double value) const {
    if (target_.kind != kChar) return refuse(SqlState::k22003);
    constexpr uint64_t kQuietBit = uint64_t{1} << 51;
    const bool isQuiet = std::bit_cast<uint64_t>(value) & kQuietBit;
    const std::string_view text = std::isinf(value) ? "-1.#INF" : isQuiet ? "-1.#QNAN" : "-1.#SNAN";
    return writeWholeText(text.substr(!std::signbit(value)), target_, rules_);
  }

  std::optional<Written> writeDecimal(BaseDigitRecord number) const {
    const int precision = target_.precision, scale = target_.scale;
    if (precision != TargetValue::kAnyPrecision && !isZero(number)) {
      // With a scale of -2 only hundreds are kept, and nothing would be left of 42.
      const bool vanishes = scale < 0 && number.pointPosition <= -scale;
      const bool losesDigits = roundToScale(number, scale);
      const bool isTooLarge = !isZero(number) && number.pointPosition > precision - scale;
      if (isTooLarge || vanishes) return refuse(SqlState::k22003);
      if (losesDigits) {
        if (scale < 0 && rules_.purpose != Purpose::kParameter) return refuse(SqlState::k22003);
        if (rules_.sendsOdbc3() && sourceKind_ != kChar) {
          noteCutNumber();
        } else if (!rules_.reportLoss(SqlState::k22001)) {
          return std::nullopt;
        }
      }
    }
    if (target_.kind == kDigitRecord) {
      std::fill(number.digits + number.digitCount, std::end(number.digits), '\0');
      return writeFixed(target_, number);
    }
    const size_t length = precision / 2 + 1;
    if (precision < 0 || length > target_.bytes.size()) {
      return refuse(SqlState::k22003, message::kNumericOverflow);
    }
    packDecimal(number, scale, target_.bytes.first(length));
    return Written{length};
  }

  BaseValueKind sourceKind_;
  const TargetValue& target_;
  const ConversionRules& rules_;
};

// For each byte of a GUID, the place of its two digits in the text. The first three fields are
// numbers, whose low byte comes first in memory and last in the text.
constexpr std::pair<uint8_t, uint8_t> kGuidBytePlaces[] = {
    {3, 1},  {2, 3},  {1, 5},   {0, 7},   {5, 10},  {4, 12},  {7, 15},  {6, 17},
    {8, 20}, {9, 22}, {10, 25}, {11, 27}, {12, 29}, {13, 31}, {14, 33}, {15, 35}};
static_assert(std::endian::native == std::endian::little);

std::optional<Written> writeGuidText(std::string_view guid, const TargetValue& target,
                                     const ConversionRules& rules) {
  char text[] = "{........-....-....-....-............}";
  for (const auto& [byte, place] : kGuidBytePlaces) kvHexify(text + place, &guid[byte], 1);
  return writeWholeText(text, target, rules);
}

std::optional<Written> parseGuidText(std::string_view text, const TargetValue& target) {
  if (text.size() < kGuidTextLength || text[0] != '{') return refuse(SqlState::k22018);
  char guid[sizeof(SQLGUID)];
  for (const auto& [byte, place] : kGuidBytePlaces) {
    const int high = platform::hexValue(text[place]), low = platform::hexValue(text[place + 1]);
    if (high < 0 || low < 0) return refuse(SqlState::k22018, message::kInvalidHexDigit);
    guid[byte] = high << 4 | low;
  }
  return writeFixed(target, loadValue<SQLGUID>(guid));
}

std::optional<Written> convertText(const SourceValue& source, const TargetValue& target,
                                   const ConversionRules& rules) {
  AsciiText text;
  if (!text.read(source, rules)) return std::nullopt;
  if (target.kind == kGuid) return parseGuidText(text.view(), target);
  if (isDateTimeKind(target.kind)) return parseDateTimeText(text.view(), target, rules);
  BaseDigitRecord number;
  if (!parseNumberText(text.view(), number)) return std::nullopt;
  return NumberWriter(kChar, target, rules).writeDigits(number);
}

}  // namespace

bool ConversionRules::reportLoss(SqlState errorState) const {
  if (sendsOdbc3()) {
    refuse(errorState);
    return false;
  }
  if (purpose != Purpose::kResultText) basePostWarning(SqlState::k01S07);
  return true;
}

std::nullopt_t ConversionRules::reportNoRoom() const {
  return refuse(sendsOdbc3() ? SqlState::k22001 : SqlState::k22003);
}

std::optional<Written> writeCutText(std::string_view text, size_t essential,
                                    const TargetValue& target, const ConversionRules& rules) {
  if (target.bytes.size() < essential) return rules.reportNoRoom();
  size_t length = text.copy(target.bytes.data(), target.bytes.size());
  if (length < text.size()) {
    // Cutting "12:30:00.000" after its seconds loses nothing.
    const bool isLoss = text.find_first_not_of(".0", length) != text.npos;
    if (isLoss && !rules.reportLoss(SqlState::k22001)) return std::nullopt;
    length -= rules.purpose == Purpose::kParameter && text[length - 1] == '.';
  }
  return Written{length, text.size()};
}

bool AsciiText::read(const SourceValue& source, const ConversionRules& rules) {
  if (source.encoding == kCodePageUtf8) {
    view_ = platform::trim(source.bytes, platform::kWhiteSpace);
    return true;
  }
  const auto done =
      baseTranscodeBytes(source.encoding, source.bytes, kCodePageUtf8, buffer_, rules.converters);
  if (!done) return false;
  view_ = {buffer_, done->length};
  if (done->truncated) {  // it may still be a short text that is padded with blanks
    if (!baseTranscodeAll(source.encoding, source.bytes, kCodePageUtf8, longText_,
                          rules.converters)) {
      return false;
    }
    view_ = longText_;
  }
  // Double-byte code pages have an ideographic blank.
  view_ = kvIsUtf16(source.encoding) ? platform::trim(view_, platform::kWhiteSpace)
                                     : kvTrimLeft(kvTrimRight(view_));
  if (view_.size() > kCapacity) view_ = "*";  // too long for a value: every parser refuses this
  return true;
}

std::optional<Written> baseConvertValue(const SourceValue& source, const TargetValue& target,
                                        const ConversionRules& rules) {
  if (source.bytes.size() < baseKindSize(source.kind)) return refuse(SqlState::k22018);
  const NumberWriter writer(source.kind, target, rules);
  BaseDigitRecord number;
  switch (source.kind) {
    case kChar: return convertText(source, target, rules);
    case kBit:
      if (source.as<uint8_t>() > 1) return refuse(SqlState::k22018);
      [[fallthrough]];
    case kUInt8: return writer.writeInteger(source.as<uint8_t>());
    case kSInt8: return writer.writeInteger(source.as<int8_t>());
    case kSInt16: return writer.writeInteger(source.as<int16_t>());
    case kUInt16: return writer.writeInteger(source.as<uint16_t>());
    case kSInt32: return writer.writeInteger(source.as<int32_t>());
    case kUInt32: return writer.writeInteger(source.as<uint32_t>());
    case kSInt64: return writer.writeInteger(source.as<int64_t>());
    case kUInt64: return writer.writeInteger(source.as<uint64_t>());
    case kFloat:
      // As bits: the way through a double would refuse an infinity.
      if (target.kind == kFloat) return writeFixed(target, source.as<uint32_t>());
      return writer.writeDouble(source.as<float>());
    case kDouble: return writer.writeDouble(source.as<double>());
    case kPackedDecimal:
      if (!unpackDecimal(source.bytes, source.scale, number)) return std::nullopt;
      return writer.writeDigits(number);
    case kDigitRecord:
      if (!readDigitRecord(source.as<BaseDigitRecord>(), number)) return std::nullopt;
      return writer.writeDigits(number);
    case kDate:
    case kTime:
    case kTimeWithFraction:
    case kTimestamp: {
      if (target.kind == kChar || isDateTimeKind(target.kind)) {
        return baseConvertDateTime(source, target, rules);
      }
      const double value = numberOfDateTime(source);
      return value == std::trunc(value) ? writer.writeInteger(value) : writer.writeDouble(value);
    }
    case kGuid:
      if (target.kind == kGuid) return writeFixed(target, source.as<SQLGUID>());
      if (target.kind == kChar) return writeGuidText(source.bytes, target, rules);
      break;
    case kBinary: break;
  }
  return refuse(SqlState::k07006);
}

}  // namespace odbc
