// Packed decimals are built and read through their digits as text.
#include "svclayer/runtime/conversions.h"

#include <locale.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <utility>

#include "platform/digits.h"
#include "platform/packed_decimal.h"
#include "platform/text.h"

using namespace svclayer;

namespace {

// Converts between numbers as text, binary numbers, packed decimals and UTF-16 or UTF-8 text,
// reporting the outcome as a result code. Number texts are consumed from the front by Scanner, and
// packed output goes through NibbleWriter half a byte at a time. Doubles and 32-bit integers
// become packed decimals by way of text, so CONV_StringToPacked holds the rules for digits,
// padding and sign for all three. Two packed forms are kept apart: the CVPBCD form carries
// precision and scale in its first two bytes, the plain one returns its digit counts through
// parameters.
constexpr size_t kLongestNumber = 999;
// An odd count, so with the sign it fills 64 bytes exactly.
constexpr size_t kMaxPrecision = 127;
using platform::PackedDecimal;
constexpr std::string_view kDigits = "0123456789";

std::string_view blanksOf(uint32_t options) {
  if (options & kTabIsBlank) return options & kLineFeedIsBlank ? " \t\n" : " \t";
  return options & kLineFeedIsBlank ? " \n" : " ";
}

// Consumes a text from its front.
struct Scanner {
  std::string_view rest;

  // Returns the run it removed. If nothing else follows, the run is the whole rest.
  std::string_view skip(std::string_view characters) {
    const std::string_view run = rest.substr(0, rest.find_first_not_of(characters));
    rest.remove_prefix(run.size());
    return run;
  }
  std::string_view digits() {
    size_t count = 0;
    while (count < rest.size() && platform::isDigit(rest[count])) ++count;
    // exchange hands back the old text while `rest` already stands behind the digits, so the
    // result is a view into the caller's text and no copy.
    return std::exchange(rest, rest.substr(count)).substr(0, count);
  }
  bool accept(char character) {
    const bool isNext = rest.starts_with(character);
    // The bool counts as 0 or 1 characters.
    rest.remove_prefix(isNext);
    return isNext;
  }
  // Takes at most one sign: in "+-5" the plus is consumed and the minus stays in the text.
  bool acceptMinus() { return !accept('+') && accept('-'); }
  bool acceptExponent(uint32_t options) {
    if (!accept('E') && !accept('e') &&
        !(options & kAllowExponentD && (accept('D') || accept('d'))))
      return false;
    // One space may stand between the letter and the exponent, as in "1E 5".
    accept(' ');
    return true;
  }
};

// On overflow the target keeps its old value.
template <typename Narrow>
uint32_t storeIfInRange(Narrow* target, int64_t value) {
  if (!std::in_range<Narrow>(value)) return kNumberOverflow;
  *target = static_cast<Narrow>(value);
  return kConverted;
}

// Writes digits one after the other, two a byte.
class NibbleWriter {
 public:
  explicit NibbleWriter(uint8_t* bytes) : bytes_(bytes) {}
  void put(uint8_t nibble) {
    uint8_t& byte = bytes_[count_ / 2];
    // The first half of a byte overwrites it whole and the second is merged in, so the buffer need
    // not be cleared beforehand: 1 gives 10 hex, then 2 gives 12 hex.
    byte = count_++ % 2 == 0 ? nibble << 4 : byte | nibble;
  }
  void put(std::string_view digits) {
    for (char digit : digits) put(static_cast<uint8_t>(digit - '0'));
  }

 private:
  uint8_t* bytes_;
  size_t count_ = 0;
};

// Shortens the view at one end and returns how many zeros went, from which CONV_StringToCVPBCD
// gets a negative scale.
size_t dropZeros(std::string_view& digits, bool leading) {
  const size_t before = digits.size();
  while (leading && digits.starts_with('0')) digits.remove_prefix(1);
  while (!leading && digits.ends_with('0')) digits.remove_suffix(1);
  return before - digits.size();
}

}  // namespace

uint32_t CONV_Trim(char* text, uint8_t options) {
  std::string_view kept(text);
  // For a text of blanks only, find_last_not_of returns npos, and adding 1 wraps to 0, which keeps
  // nothing.
  if (options & kSkipTrailingBlanks)
    kept = kept.substr(0, kept.find_last_not_of(blanksOf(options)) + 1);
  if (options & kSkipLeadingBlanks)
    kept.remove_prefix(Scanner{kept}.skip(blanksOf(options)).size());
  // The kept part lies inside `text` itself and is moved to its front. It is never longer than the
  // original, so it fits with its terminator.
  platform::copyTerminated(kept, text, kept.size() + 1);
  return kConverted;
}

uint32_t CONV_RTrimLength(const char* text, uint32_t length) {
  // Gives 0 for blanks only or for length 0, by the same wrap from npos. Only spaces count as
  // blanks here.
  return static_cast<uint32_t>(std::string_view(text, length).find_last_not_of(' ') + 1);
}

uint32_t CONV_UTF8PrefixBytes(const char* text, uint32_t byteLimit, uint32_t characterLimit) {
  uint32_t bytes = 0;
  for (; bytes < byteLimit && characterLimit > 0; --characterLimit) {
    const uint8_t lead = text[bytes];
    // The length comes from the lead byte alone. A byte that cannot start a character counts as
    // one, so the loop always advances. With a limit of 2 characters, "a" and a two-byte letter
    // give 3.
    bytes += lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : 1;
  }
  return bytes;
}

uint32_t CONV_IsNumber(const char* text, uint32_t options, char decimalCharacter) {
  if (options & kUnchecked) return kConverted;
  Scanner scanner{text};
  if (options & kSkipLeadingBlanks) scanner.skip(blanksOf(options));
  // Blanks after the sign are accepted whatever the options say about leading ones, so "- 5" is a
  // number.
  if (scanner.accept('+') || scanner.accept('-')) scanner.skip(blanksOf(options));
  size_t digits = scanner.digits().size();
  if (options & kAllowFraction && scanner.accept(decimalCharacter))
    digits += scanner.digits().size();
  // Digits on either side of the point are enough: "5." and ".5" pass where a fraction is allowed,
  // a lone point does not.
  if (digits == 0) return kNotANumber;
  if (options & kAllowExponent && scanner.acceptExponent(options)) {
    scanner.acceptMinus();
    if (scanner.digits().empty()) return kNotANumber;
  }
  if (options & kSkipTrailingBlanks) scanner.skip(blanksOf(options));
  return scanner.rest.empty() ? kConverted : kNotANumber;
}

uint32_t CONV_StringToDouble(double* value, const char* text, uint32_t options,
                             char decimalCharacter) {
  if (CONV_IsNumber(text, options, decimalCharacter) != kConverted) return kNotANumber;
  Scanner scanner{text};
  // Bounds the copy below. Each character appended to `plain` stands for one consumed from the
  // text, so the copy is no longer than the text and leaves room for the terminator.
  if (scanner.rest.size() > kLongestNumber) return kTextTooLong;

  // The number is spelt out again as the C library reads it.
  char plain[kLongestNumber + 2];
  char* end = plain;
  const auto append = [&end](std::string_view part) {
    end = std::copy(part.begin(), part.end(), end);
  };
  scanner.skip(platform::kWhiteSpace);
  if (scanner.acceptMinus()) append("-");
  scanner.skip(platform::kWhiteSpace);
  append(scanner.digits());
  if (scanner.accept(decimalCharacter)) {
    append(".");
    append(scanner.digits());
  }
  if (scanner.acceptExponent(options)) {
    append(scanner.acceptMinus() ? "E-" : "E");
    append(scanner.digits());
  }
  *end = '\0';

  // The neutral locale makes strtod_l expect a point whatever the locale of the process. It is
  // created once and kept.
  static const locale_t neutral = newlocale(LC_ALL_MASK, "C", nullptr);
  // strtod_l sets errno only on an error, so an old value would be taken for one.
  errno = 0;
  const double number = strtod_l(plain, &end, neutral);
  // With kUnchecked a text without a number can come this far; strtod_l then stops where it began.
  if (end == plain) return kNotANumber;
  if (errno == ERANGE && std::isinf(number)) return kNumberOverflow;
  *value = number;
  // ERANGE is also reported for tiny results that are not zero, and those count as converted. On
  // underflow the zero has been stored, while on overflow the target is untouched.
  return errno == ERANGE && number == 0 ? kNumberUnderflow : kConverted;
}

uint32_t CONV_StringToInt32(int32_t* value, const char* text, uint32_t options,
                            char decimalCharacter) {
  Scanner scanner{text};
  if (scanner.rest.size() > kLongestNumber) return kTextTooLong;
  // Only a number with an exponent goes through a double; any other is read exactly.
  if (CONV_IsNumber(text, options & ~kAllowExponent, decimalCharacter) != kConverted) {
    // Texts that are no number at all take this path too and are refused by CONV_StringToDouble.
    // "15E-1" gives 1.5, so 1 is stored and kFractionCut returned; "15E1" gives 150 exactly. An
    // underflow stores 0 and also counts as a cut fraction.
    double number = 0;
    const uint32_t result = CONV_StringToDouble(&number, text, options, decimalCharacter);
    if (result != kConverted && result != kNumberUnderflow) return result;
    if (number < INT32_MIN || number > INT32_MAX) return kNumberOverflow;
    *value = static_cast<int32_t>(number);
    return result == kConverted && *value == number ? kConverted : kFractionCut;
  }
  scanner.skip(platform::kWhiteSpace);
  const bool isNegative = scanner.acceptMinus();
  scanner.skip(platform::kWhiteSpace);
  const std::string_view whole = scanner.digits();
  const bool hasPoint = scanner.accept(decimalCharacter);
  if (whole.empty() && !hasPoint) return kNotANumber;
  // Wider than the target, so that the 2147483648 of "-2147483648" can be held before it is
  // negated.
  int64_t magnitude = 0;
  // Only the range error is tested. For ".5" there are no whole digits, from_chars reports an
  // invalid argument and the magnitude stays 0, which is the value wanted.
  if (std::from_chars(whole.begin(), whole.end(), magnitude).ec == std::errc::result_out_of_range ||
      storeIfInRange(value, isNegative ? -magnitude : magnitude) != kConverted)
    return kNumberOverflow;
  // Zeros behind the point lose nothing: "7.00" is converted, while "7.05" leaves a 5 and gives
  // kFractionCut.
  scanner.skip("0");
  return hasPoint && !scanner.digits().empty() ? kFractionCut : kConverted;
}

uint32_t CONV_FloatFromDouble(float* target, double value) {
  constexpr double kRoundsToInfinity =
      0x1.ffffffp127;  // halfway from the largest float to the next power of two
  // The halfway value itself rounds to infinity, hence >=. Anything between the largest float and
  // this bound is stored as the largest float, and a NaN passes through as NaN.
  if (std::fabs(value) >= kRoundsToInfinity) return kNumberOverflow;
  *target = static_cast<float>(value);
  return kConverted;
}

uint32_t CONV_Int16FromInt32(int16_t* target, int32_t value) {
  return storeIfInRange(target, value);
}
uint32_t CONV_Int8FromInt32(int8_t* target, int32_t value) { return storeIfInRange(target, value); }

// Only the significant digits are stored, and the scale says where they stand:
//
//   "012.50"  03 01 12 5C      "1200"  02 FE 01 2C      "-0.05"  01 02 5D
uint32_t CONV_StringToCVPBCD(uint8_t* bcd, const char* text) {
  Scanner scanner{text};
  bool isNegative = scanner.acceptMinus();
  std::string_view whole = scanner.digits();
  std::string_view fraction = scanner.accept('.') ? scanner.digits() : "";
  if (!scanner.rest.empty()) return kNotANumber;

  dropZeros(whole, true);
  dropZeros(fraction, false);
  // Zeros at the end of the whole part may go only when no fraction follows: "1200" becomes 12
  // with scale -2, but "10.5" has to keep its 0. The scale is fixed here, before zeros at the
  // front of the fraction are dropped below, because those still count as places.
  const int64_t scale =
      fraction.empty() ? -static_cast<int64_t>(dropZeros(whole, false)) : fraction.size();
  if (whole.empty()) dropZeros(fraction, true);
  // Every form of zero, an empty text included, is stored as one digit 0 with scale 0 and a plus
  // sign, so "-0.00" gives 01 00 0C.
  if (whole.empty() && fraction.empty()) {
    whole = "0";
    isNegative = false;
  }
  const size_t precision = whole.size() + fraction.size();
  // The scale is stored as one signed byte, so a 1 followed by 130 zeros is refused although it
  // has a single digit.
  if (precision > kMaxPrecision || !std::in_range<int8_t>(scale)) return kNotANumber;

  bcd[0] = static_cast<uint8_t>(precision);
  bcd[1] = static_cast<uint8_t>(scale);
  NibbleWriter writer(bcd + 2);
  // With the sign, the digits must fill whole bytes.
  if (precision % 2 == 0) writer.put("0");
  writer.put(whole);
  writer.put(fraction);
  writer.put(isNegative ? PackedDecimal::kMinus : PackedDecimal::kPlus);
  return kConverted;
}

uint32_t CONV_CVPBCDToString(char* text, const uint8_t* bcd) {
  // An even precision has a leading zero.
  const PackedDecimal packed({reinterpret_cast<const char*>(bcd + 2), bcdSize(bcd[0]) - 2},
                             PackedDecimal::SignRule::kStrict);
  const size_t count = packed.places();
  // The byte is signed: FE means -2, two zeros to be added behind the digits.
  const int scale = static_cast<int8_t>(bcd[1]);
  if (!packed.hasValidSign()) return kNotANumber;
  // The digits are gathered here first, so `text` is untouched if one of them turns out to be
  // invalid.
  char buffer[UINT8_MAX];
  for (size_t i = 0; i < count; ++i) {
    if (packed.digit(i) > 9) return kNotANumber;
    buffer[i] = kDigits[packed.digit(i)];
  }
  std::string_view digits(buffer, count);
  dropZeros(digits, true);

  const auto append = [&text](std::string_view part) {
    text = std::copy(part.begin(), part.end(), text);
  };
  // How many digits stand before the point. Digits 125 with scale 1 give 2 and "12.5"; digit 5
  // with scale 2 gives -1 and "0.05"; digits 12 with scale -2 give "1200". There is no capacity to
  // check against, so the caller must leave room for the zeros that the scale adds.
  const int wholeDigits = static_cast<int>(digits.size()) - scale;
  // No digits are left when the value is zero, which is written as "0" without sign or scale.
  if (!digits.empty() && packed.isNegative()) append("-");
  if (digits.empty()) {
    append("0");
  } else if (scale <= 0) {
    append(digits);
    text = std::fill_n(text, -scale, '0');
  } else if (wholeDigits <= 0) {
    append("0.");
    text = std::fill_n(text, -wholeDigits, '0');
    append(digits);
  } else {
    append(digits.substr(0, wholeDigits));
    append(".");
    append(digits.substr(wholeDigits));
  }
  *text = '\0';
  return kConverted;
}

uint32_t CONV_StringToPacked(uint8_t* packed, const char* text, uint32_t capacity, int16_t* digits,
                             int16_t* fractionDigits) {
  Scanner scanner{text};
  // A capacity of 0 has to be refused here, since the computation of `room` below would wrap to a
  // huge number.
  if (scanner.rest.size() > kLongestNumber || capacity == 0) return kOutputFull;
  const bool isNegative = scanner.accept('-');
  const std::string_view whole = scanner.digits();
  const std::string_view fraction = scanner.accept('.') ? scanner.digits() : "";
  if (!scanner.rest.empty()) return kNotANumber;
  // Half a byte is kept for the sign. The room is therefore odd, and making the digit count odd
  // below cannot exceed it.
  const size_t room = 2 * size_t{capacity} - 1;
  if (whole.size() > room) return kOutputFull;

  // Whole digits must all fit, but fraction digits may be cut: with 2 bytes, "12.345" becomes 12
  // 3C and returns kFractionCut.
  const std::string_view kept = fraction.substr(0, room - whole.size());
  // The sign takes half a byte, so the number of digits is made odd.
  const size_t count = (whole.size() + kept.size()) | 1;
  NibbleWriter writer(packed);
  writer.put(whole);
  writer.put(kept);
  // The filling zero goes behind the digits as one more fraction digit, unlike in the CVPBCD form,
  // where it leads. "12" becomes 12 0C, with 3 digits of which 1 is a fraction digit.
  if (count > whole.size() + kept.size()) writer.put("0");
  writer.put(isNegative ? PackedDecimal::kMinus : PackedDecimal::kPlus);
  *digits = static_cast<int16_t>(count);
  *fractionDigits = static_cast<int16_t>(count - whole.size());
  return kept.size() < fraction.size() ? kFractionCut : kConverted;
}

uint32_t CONV_DoubleToPacked(uint8_t* packed, double value, uint32_t capacity, int16_t* digits,
                             int16_t* fractionDigits) {
  constexpr int kFractionDigits = 50;
  if (std::isinf(value)) return kNumberOverflow;
  if (std::isnan(value)) return kTextTooLong;
  // Fits the longest case: a minus, 309 whole digits, the point, 50 fraction digits and the
  // terminator. The 0 in the literal pays for the 309th digit.
  char text[std::numeric_limits<double>::max_exponent10 + kFractionDigits + sizeof "-0."];
  char* end =
      std::to_chars(text, std::end(text) - 1, value, std::chars_format::fixed, kFractionDigits).ptr;
  while (end[-1] == '0') --end;
  *end = '\0';
  return CONV_StringToPacked(packed, text, capacity, digits, fractionDigits);
}

uint32_t CONV_Int32ToPacked(uint8_t* packed, int32_t value, uint32_t capacity, int16_t* digits,
                            int16_t* fractionDigits) {
  // Cleared because to_chars writes no terminator. The size fits the longest value, the smallest
  // integer.
  char text[sizeof "-2147483648"] = {};
  std::to_chars(text, std::end(text) - 1, value);
  return CONV_StringToPacked(packed, text, capacity, digits, fractionDigits);
}

uint32_t CONV_WCharToUTF8_BytesNeeded(char16_t unit) {
  return static_cast<uint32_t>(platform::utf8Length({&unit, 1}));
}

uint32_t CONV_WCharToUTF8(char16_t unit, char* bytes, uint32_t capacity, uint32_t* needed) {
  *needed = CONV_WCharToUTF8_BytesNeeded(unit);
  return platform::toUtf8({&unit, 1}, {bytes, capacity}).read == 1 ? kConverted : kOutputFull;
}

uint32_t CONV_WChar16StrToUTF8(const char16_t* text, uint32_t unitLimit, char* bytes,
                               uint32_t capacity, uint32_t* written) {
  // The limit is tested before the unit is read, so a text without a terminator is not read beyond
  // it.
  size_t length = 0;
  while (length < unitLimit && text[length] != 0) ++length;
  const platform::Converted done = platform::toUtf8({text, length}, {bytes, capacity});
  *written = static_cast<uint32_t>(done.written);
  // Fewer units read than there were means the output ran out; `written` then gives the bytes of
  // the part that was converted.
  return done.read == length ? kConverted : kOutputFull;
}
