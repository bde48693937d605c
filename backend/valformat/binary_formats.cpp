// -123 is 85 FF as IB2, 12 3D as P2, 00 00 F6 C2 as RB4 and "0000F6C2" as RBHEX8. Integers have
// their least significant byte first. A narrow RB is the most significant end of a double, or up to
// four bytes of a float.
#include "backend/valformat/binary_formats.h"

#include <bit>
#include <limits>

#include "backend/valformat/digits.h"
#include "platform/digits.h"
#include "platform/packed_decimal.h"

namespace valformat {
namespace {

static_assert(std::endian::native == std::endian::little);

using platform::hexDigit, platform::hexValue, platform::PackedDecimal;

constexpr int kMaxRealHexDigits = 2 * sizeof(double);
constexpr int kPackedPlus = 0xF;  // the sign that we write; all but B and D are read as plus

// What a family of formats reports for values that it has no bytes for.
struct Refusals {
  IocvError notANumber, infinite, missing, negative, tooLarge;

  IocvError of(double value, bool isSigned) const {
    if (std::isnan(value)) return notANumber;
    if (std::isinf(value)) return infinite;
    if (value == kSystemMissing) return missing;
    return value < 0 && !isSigned ? negative : IOCV_OK;
  }
};
constexpr Refusals kIntegerRefusals{IOCV_BINARY_NAN, IOCV_BINARY_INFINITE, IOCV_BINARY_MISSING,
                                    IOCV_PIB_NEGATIVE, IOCV_BINARY_TOO_LARGE};
constexpr Refusals kPackedRefusals{IOCV_PACKED_NAN, IOCV_PACKED_INFINITE, IOCV_PACKED_MISSING,
                                   IOCV_PK_NEGATIVE, IOCV_PACKED_TOO_LARGE};

// Takes the last digit off a whole number. The base is a power of two, so that nothing is rounded.
int takeLastDigit(long double& whole, int base) {
  const long double rest = std::floor(whole / base);
  const int digit = int(whole - rest * base);
  whole = rest;
  return digit;
}

// Gives, one by one from the least significant, the bytes of an integer's two's complement.
class Negation {
 public:
  uint8_t operator()(uint8_t byte) {
    const int sum = uint8_t(~byte) + carry_;
    carry_ = sum >> 8;
    return uint8_t(sum);
  }

 private:
  int carry_ = 1;
};

constexpr bool hasTopBit(char byte) { return byte & 0x80; }

Reading scaledDown(long double whole, int decimals, bool isNegative) {
  const long double power = decimals == 0 ? 1 : std::pow(10.0L, decimals);
  // Where both are doubles, dividing those rounds once and not twice.
  const bool isExact = double(whole) == whole && double(power) == power;
  const double magnitude = isExact ? double(whole) / double(power) : double(whole / power);
  if (whole != 0 && !std::isnormal(magnitude)) return IOCV_EXPONENT_OUT_OF_RANGE;
  return whole == 0 ? 0 : isNegative ? -magnitude : magnitude;
}

// Goes backwards, so that the field may begin where the bytes do.
void putHex(const char* bytes, Field field) {
  for (int column = field.width; column-- > 0;) {
    const uint8_t byte = bytes[column / 2];
    field.text[column] = hexDigit(column % 2 ? byte : byte / 16);
  }
}

// One byte for each whole pair of digits. False for a bad digit.
bool takeHex(std::string_view text, char* bytes) {
  for (size_t i = 0; i < text.size() / 2; ++i) {
    const int high = hexValue(text[2 * i]), low = hexValue(text[2 * i + 1]);
    if (high < 0 || low < 0) return false;
    bytes[i] = char(high * 16 + low);
  }
  return true;
}

template <typename Real>
void putUpperBytes(Real real, Field field) {
  const int count = std::min<int>(field.width, sizeof real);
  std::memcpy(field.end() - count, reinterpret_cast<char*>(&real + 1) - count, count);
}

template <typename Real>
Real fromUpperBytes(std::string_view bytes) {
  Real real = 0;
  std::ranges::copy_backward(bytes, reinterpret_cast<char*>(&real + 1));
  return real;
}

void padLastCell(char* cells, size_t length) {
  std::fill(cells + length, cells + (length + sizeof(OBS) - 1) / sizeof(OBS) * sizeof(OBS), ' ');
}

}  // namespace

IocvError writeInteger(double value, Format format, Field field) {
  field.fill(0);
  const bool isSigned = format.type == FMT_IB;
  if (const IocvError error = kIntegerRefusals.of(value, isSigned)) return error;
  long double whole = format.decimals == 0
                          ? roundedWhole(std::abs(value))
                          : Digits::roundedInFull(std::abs(value), format.decimals).value();
  if (std::isinf(whole)) return kIntegerRefusals.tooLarge;
  const bool isNegative = value < 0 && whole != 0;
  Negation negate;
  for (int i = 0; i < field.width; ++i) {
    const uint8_t byte = takeLastDigit(whole, 256);
    field.text[i] = char(isNegative ? negate(byte) : byte);
  }
  if (whole == 0 && (!isSigned || hasTopBit(field.end()[-1]) == isNegative)) return IOCV_OK;
  field.fill(0);
  return kIntegerRefusals.tooLarge;
}

Reading readInteger(std::string_view text, Format format) {
  if (text.empty()) return {};
  const bool isNegative = format.type == FMT_IB && hasTopBit(text.back());
  // The complement of a negative number's bytes is its magnitude less one.
  long double whole = 0;
  for (size_t i = text.size(); i-- > 0;)
    whole = whole * 256 + uint8_t(isNegative ? ~text[i] : text[i]);
  return scaledDown(whole + isNegative, format.decimals, isNegative);
}

IocvError writeIntegerInHex(double value, Format format, Field field) {
  if (isMissing(value)) {
    field.showMissing(value == kSystemMissing ? format.decimals : 0);
    return IOCV_OK;
  }
  long double whole = roundedWhole(std::abs(value));
  for (int i = field.width; i-- > 0;) field.text[i] = hexDigit(takeLastDigit(whole, 16));
  if (whole != 0 || value < 0) field.overflow();
  return value < 0 ? IOCV_PIBHEX_NEGATIVE : IOCV_OK;
}

Reading readIntegerInHex(std::string_view text, Format) {
  const size_t start = text.find_first_not_of(' ');
  if (start == text.npos) return {};
  long double whole = 0;
  for (const char digit : text.substr(start)) {
    if (hexValue(digit) < 0) return IOCV_BAD_HEX_DIGIT;
    whole = whole * 16 + hexValue(digit);
  }
  return scaledDown(whole, 0, false);
}

IocvError writePacked(double value, Format format, Field field) {
  const bool isSigned = format.type == FMT_P;
  IocvError error = kPackedRefusals.of(value, isSigned);
  Digits digits = Digits::roundedInFull(error ? 0 : std::abs(value), format.decimals);
  if (digits.count() > 2L * field.width - isSigned) {
    error = kPackedRefusals.tooLarge;
    digits = Digits();
  }
  const int sign = value < 0 && !error ? PackedDecimal::kMinus : kPackedPlus;
  for (int i = field.width; i-- > 0;) {
    const int low = isSigned && i == field.width - 1 ? sign : digits.takeLast();
    field.text[i] = char(digits.takeLast() * 16 + low);
  }
  return error;
}

Reading readPacked(std::string_view text, Format format) {
  if (text.empty()) return {};
  const PackedDecimal packed(text, PackedDecimal::SignRule::kBothMinuses);
  // Without a sign, its place holds one more digit.
  const bool hasSign = format.type == FMT_P && packed.digit(packed.places()) > 9;
  DigitCollector digits;
  for (size_t place = 0; place < packed.places() + !hasSign; ++place) {
    const int digit = packed.digit(place);
    if (digit > 9) return IOCV_BAD_PACKED_DIGIT;
    digits.add(digit);
  }
  Reading reading = digits.read(-format.decimals, packed.isNegative());
  if (format.type == FMT_P && !hasSign && !reading.error) reading.error = IOCV_BAD_PACKED_SIGN;
  return reading;
}

IocvError writeReal(double value, Format, Field field) {
  field.fill(0);
  if (isMissing(value)) value = -0.0;
  if (field.width > int(sizeof(float)))
    putUpperBytes(value, field);
  else
    putUpperBytes(float(value), field);
  return IOCV_OK;
}

Reading readReal(std::string_view text, Format) {
  if (text.empty()) return {};
  const double value = text.size() > sizeof(float)
                           ? fromUpperBytes<double>(text.substr(0, sizeof(double)))
                           : fromUpperBytes<float>(text);
  return std::isnan(value) ? kSystemMissing : value;
}

IocvError writeRealInHex(double value, Format format, Field field) {
  field.fill(field.width > kMaxRealHexDigits ? '0' : ' ');
  char bytes[sizeof(double)];
  const int count = std::min(field.width, kMaxRealHexDigits) / 2;
  writeReal(value, format, {bytes, count});
  putHex(bytes, field.part(0, 2 * count));
  return IOCV_OK;
}

int readRealInHex(std::string_view text, Format format, void* cell) {
  if (text.size() < 2) return IOCV_OK;
  Reading reading;
  if (!withoutBlanks(text).empty()) {
    text = text.substr(0, kMaxRealHexDigits);
    char bytes[sizeof(double)];
    reading =
        takeHex(text, bytes) ? readReal({bytes, text.size() / 2}, format) : IOCV_BAD_HEX_DIGIT;
  }
  return reading.store(cell);
}

int writeString(const void* cells, Format, Field field) {
  const std::string_view string(static_cast<const char*>(cells), field.width);
  size_t whole = 0;
  for (int length; whole < string.size() && (length = characterLength(string.substr(whole))) > 0;)
    whole += length;
  std::memmove(field.text, cells, whole);
  std::fill(field.text + whole, field.end(), ' ');
  return IOCV_OK;
}

int readString(std::string_view text, Format, void* cells) {
  if (text.empty()) return IOCV_OK;
  char* const string = static_cast<char*>(std::memmove(cells, text.data(), text.size()));
  IocvError error = IOCV_OK;
  for (size_t at = 0; at < text.size();) {
    const int length = characterLength({string + at, text.size() - at});
    if (length == 0) {
      string[at] = '!';
      error = IOCV_BAD_STRING_BYTE;
    }
    at += std::max(length, 1);
  }
  padLastCell(string, text.size());
  return error;
}

int writeStringInHex(const void* cells, Format, Field field) {
  putHex(static_cast<const char*>(cells), field);
  return IOCV_OK;
}

int readStringInHex(std::string_view text, Format, void* cells) {
  char* const string = static_cast<char*>(cells);
  const bool isValid = takeHex(text, string);
  if (!isValid) std::fill_n(string, text.size() / 2, ' ');
  padLastCell(string, text.size() / 2);
  return isValid ? IOCV_OK : IOCV_BAD_AHEX_DIGIT;
}

}  // namespace valformat
