// The usual numbers are read by a state machine. It is lenient in old ways: grouping characters may
// stand anywhere before the point, "D" is an exponent letter too, and a sign alone starts an
// exponent, so "1.5-3" is 0.0015. It reads on after an error, and the last error is reported.
#include "backend/valformat/number_input.h"

#include <array>

#include "backend/valformat/digits.h"
#include "backend/valformat/number_output.h"
#include "backend/valformat/settings.h"

namespace valformat {
namespace {

constexpr int kMaxExponent = 999;

enum Class : uint8_t {
  kOther,
  kSign,
  kDigit,
  kGroup,
  kDollar,
  kLetter,
  kBlank,
  kPoint,
  kPercent,
  kClasses
};

enum State : uint8_t {
  kStart,  // also behind "$"
  kSigned,
  kWhole,
  kFraction,
  kAfterLetter,
  kLetterBlank,
  kExponentSign,
  kSignBlank,
  kExponent,
  kTrailing,
  // No states, but errors that leave the state as it is.
  kBad,
  kExtra,
};

// clang-format off
constexpr State kNext[kBad][kClasses] = {
  //other  sign           digit      group   dollar  letter        blank         point      percent
  {kBad,   kSigned,       kWhole,    kBad,   kStart, kBad,         kStart,       kFraction, kBad},
  {kBad,   kBad,          kWhole,    kBad,   kStart, kBad,         kSigned,      kFraction, kBad},
  {kBad,   kExponentSign, kWhole,    kWhole, kBad,   kAfterLetter, kTrailing,    kFraction, kTrailing},
  {kBad,   kExponentSign, kFraction, kBad,   kBad,   kAfterLetter, kTrailing,    kBad,      kTrailing},
  {kBad,   kExponentSign, kExponent, kBad,   kBad,   kBad,         kLetterBlank, kBad,      kBad},
  {kBad,   kExponentSign, kExponent, kBad,   kBad,   kBad,         kBad,         kBad,      kBad},
  {kBad,   kBad,          kExponent, kBad,   kBad,   kBad,         kSignBlank,   kBad,      kBad},
  {kBad,   kBad,          kExponent, kBad,   kBad,   kBad,         kBad,         kBad,      kBad},
  {kBad,   kBad,          kExponent, kBad,   kBad,   kBad,         kTrailing,    kBad,      kTrailing},
  {kExtra, kExtra,        kExtra,    kExtra, kExtra, kExtra,       kTrailing,    kExtra,    kBad},
};
// clang-format on

constexpr std::array<Class, 256> classesWith(char point) {
  std::array<Class, 256> classes{};
  const auto assign = [&](std::string_view characters, Class theirs) {
    for (const char character : characters) classes[uint8_t(character)] = theirs;
  };
  assign("+-", kSign);
  assign("0123456789", kDigit);
  assign("$", kDollar);
  assign("DEde", kLetter);
  assign(" ", kBlank);
  assign("%", kPercent);
  classes[uint8_t(point)] = kPoint;
  classes[uint8_t(otherMark(point))] = kGroup;
  return classes;
}
constexpr auto kClassesWithDot = classesWith('.');
constexpr auto kClassesWithComma = classesWith(',');

constexpr bool isGrouped(int type) {
  return type == FMT_COMMA || type == FMT_DOLLAR || type == FMT_DOT;
}

constexpr bool allows(int type, Class each) {
  if (each == kGroup) return isGrouped(type);
  if (each == kDollar) return type == FMT_DOLLAR;
  return each != kPercent || type == FMT_PCT;
}

}  // namespace

Reading readNumber(std::string_view text, Format format) {
  text = withoutBlanks(text);
  if (text.empty()) return {};
  const bool hasComma = isGrouped(format.type) ? format.type == FMT_DOT : settings().decimal == ',';
  const auto& classes = hasComma ? kClassesWithComma : kClassesWithDot;

  DigitCollector digits;
  State state = kStart;
  IocvError error = IOCV_OK;
  bool hasDigits = false, isNegative = false, isExponentNegative = false, impliesDecimals = true;
  long decimals = 0, exponent = 0;
  for (const char character : text) {
    const Class each = classes[uint8_t(character)];
    const State next = kNext[state][each];
    if (next >= kBad) {
      error = next == kBad ? IOCV_BAD_CHARACTER : IOCV_TEXT_AFTER_NUMBER;
      continue;
    }
    state = next;
    if (each == kDigit && state != kExponent) {
      digits.add(character - '0');
      hasDigits = true;
      decimals += state == kFraction;
    } else if (each == kDigit) {
      exponent = std::min<long>(exponent * 10 + (character - '0'), kMaxExponent + 1);
      if (exponent > kMaxExponent) error = IOCV_BAD_CHARACTER;
      impliesDecimals = false;
    } else if (each == kPoint) {
      impliesDecimals = false;
    } else if (character == '-') {
      (state == kSigned ? isNegative : isExponentNegative) = true;
    } else if (!allows(format.type, each)) {
      error = IOCV_BAD_CHARACTER;
    }
  }

  if (state >= kAfterLetter && state <= kSignBlank) return IOCV_BAD_CHARACTER;
  if (error != IOCV_OK) return error;
  if (!hasDigits)
    return text.size() == 1 && state != kFraction ? IOCV_BAD_CHARACTER : IOCV_NO_DIGITS;
  if (impliesDecimals) decimals = format.decimals;
  return digits.read((isExponentNegative ? -exponent : exponent) - decimals, isNegative);
}

Reading readZeroFilled(std::string_view text, Format format) {
  if (withoutBlanks(text).empty()) return {};
  if (!isAllDigits(text)) return IOCV_BAD_CHARACTER;
  DigitCollector digits;
  digits.add(text);
  return digits.read(-format.decimals);
}

Reading readZoned(std::string_view text, Format format) {
  text = withoutBlanks(text);
  if (text.empty()) return {};
  if (text == ".") return IOCV_BAD_CHARACTER;
  const size_t end = kZonedEnds.find(text.back());
  text.remove_suffix(1);
  const size_t point = text.find('.');
  const std::string_view whole = text.substr(0, point);
  const std::string_view fraction = point == text.npos ? "" : text.substr(point + 1);
  if (!isAllDigits(whole) || !isAllDigits(fraction)) return IOCV_BAD_CHARACTER;
  if (end == kZonedEnds.npos) return IOCV_BAD_ZONED_END;

  DigitCollector digits;
  digits.add(whole);
  digits.add(fraction);
  digits.add(int(end % 10));
  const long decimals = point == text.npos ? format.decimals : long(fraction.size()) + 1;
  return digits.read(-decimals, end >= kFirstNegativeZonedEnd);
}

}  // namespace valformat
