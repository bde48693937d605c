// The doors through which callers convert one value, and ask what class it has.
#include <bit>
#include <limits>

#include "backend/valformat/field.h"
#include "backend/valformat/formats.h"
#include "platform/text.h"
#include "valformat/texts.h"

using valformat::readValue;
using valformat::writeValue;

namespace {

constexpr int64_t kWidestField = 32767;

int writeCapped(const void* value, int64_t type, int64_t width, int64_t decimals, char* text) {
  const int error = writeValue(value, type, std::min(width, kWidestField), decimals, text);
  // IOCV_NO_CONVERTER leaves the part past kWidestField as it was, except for YMDHMS, where it is
  // blanked whatever the error.
  const bool isWritten = error != IOCV_NO_CONVERTER || type == FMT_YMDHMS;
  if (isWritten && width > kWidestField) std::fill(text + kWidestField, text + width, ' ');
  return error;
}

int readCapped(const char* text, int64_t type, int64_t width, int64_t decimals, void* value) {
  // The value of the first kWidestField characters is stored even when the result becomes
  // IOCV_FIELD_TOO_WIDE. An error of the reader itself takes precedence.
  const int error = readValue(text, type, std::min(width, kWidestField), decimals, value);
  return error == IOCV_OK && width > kWidestField ? IOCV_FIELD_TOO_WIDE : error;
}

// Whose fields may hold zero bytes.
constexpr bool isBinary(int type) {
  return type == FMT_IB || type == FMT_PIB || type == FMT_P || type == FMT_PK || type == FMT_RB;
}

template <typename Bits, typename Real>
IocvValueClass classOf(Real value) {
  // The sign bit is asked for, since a comparison with 0 can't tell -0 from 0 or see the sign of a
  // NaN.
  const bool isNegative = std::signbit(value);
  if (std::isinf(value)) return isNegative ? IOCV_NEGATIVE_INFINITY : IOCV_POSITIVE_INFINITY;
  if (!std::isnan(value)) return value == 0 && isNegative ? IOCV_NEGATIVE_ZERO : IOCV_ORDINARY;
  if (!isNegative) return IOCV_POSITIVE_NAN;
  // Compared as bits because a NaN equals nothing, itself included. The negative quiet NaN without
  // payload is what x86 arithmetic gives for an invalid operation such as 0/0.
  const bool hasPayload =
      std::bit_cast<Bits>(value) != std::bit_cast<Bits>(-std::numeric_limits<Real>::quiet_NaN());
  return hasPayload ? IOCV_NEGATIVE_NAN : IOCV_INDEFINITE;
}

}  // namespace

// The field ends at the shorter of the two lengths. There is no cap at kWidestField on this path,
// unlike in the doors that go through writeCapped().
void OBOCV(const void* value, const int64_t* type, const int64_t* width, const int64_t* decimals,
           char* text, int64_t* error, const int64_t* textLength) {
  *error = writeValue(value, *type, std::min(*width, *textLength), *decimals, text);
}

void OBICV(const char* text, const int64_t* type, const int64_t* width, const int64_t* decimals,
           void* value, int64_t* error, const int64_t* textLength) {
  *error = readValue(text, *type, std::min(*width, *textLength), *decimals, value);
}

// A field that begins before its text counts as empty.
void OBOCVN(const void* value, const int64_t* type, const int64_t* width, const int64_t* decimals,
            char* text, const int64_t* position, int64_t* error) {
  *error =
      *position < 1 ? IOCV_OK : writeCapped(value, *type, *width, *decimals, text + *position - 1);
}

// Positions count from 1. One below 1 still stores a value, the one that an empty text gives,
// while OBOCVN then writes nothing.
void OBICVN(const char* text, const int64_t* position, const int64_t* type, const int64_t* width,
            const int64_t* decimals, void* value, int64_t* error) {
  *error = *position < 1 ? readValue(text, *type, 0, *decimals, value)
                         : readCapped(text + *position - 1, *type, *width, *decimals, value);
}

void OBOCVEXT(const void* value, const int64_t* type, const int64_t* width, const int64_t* decimals,
              char* text, int64_t* error, const int64_t* textLength) {
  OBOCV(value, type, width, decimals, text, error, textLength);
}

void OBICVEXT(const char* text, const int64_t* type, const int64_t* width, const int64_t* decimals,
              void* value, int64_t* error, const int64_t* textLength) {
  OBICV(text, type, width, decimals, value, error, textLength);
}

int IocvConvertOutput(const OBS* value, int type, int decimals, char* text, int width) {
  return writeCapped(value, type, width, decimals, text);
}

int IocvConvertInput(const char* text, unsigned width, int type, int decimals, OBS* value) {
  return readCapped(text, type, width, decimals, value);
}

long FromString(const char* text, const DORV_Format& format, OBS* value) {
  const int type = format.GetType();
  // The currency formats have no reader in the format table, so their texts are read as F.
  const bool isCurrency = type >= FMT_CCA && type <= FMT_CCE;
  // A text may end early at a zero byte. In binary fields such a byte is data, so there the full
  // width has to be present.
  const size_t width = isBinary(type) ? format.GetWidth() : strnlen(text, format.GetWidth());
  const int error = IocvConvertInput(text, unsigned(width), isCurrency ? FMT_F : type,
                                     format.GetDecimals(), value);
  if (format.IsString()) {
    // The first cell boundary at or after the bytes that so many characters fill; AHEX spends two
    // on a byte. With cells of 8 bytes, 3 characters under A20 give 8 and 20 give 24, so bytes 8
    // to 23 are blanked. Hence `value` needs room for whole cells.
    const auto cellsEnd = [&](size_t characters) {
      const size_t bytes = type == FMT_AHEX ? characters / 2 : characters;
      return value->STRING + (bytes + sizeof(OBS) - 1) / sizeof(OBS) * sizeof(OBS);
    };
    std::fill(cellsEnd(width), cellsEnd(format.GetWidth()), ' ');
  }
  return error;
}

long ToString(const OBS* value, const DORV_Format& format, char* text) {
  return IocvConvertOutput(value, format.GetType(), format.GetDecimals(), text, format.GetWidth());
}

std::string ToString(const OBS* value, const DORV_Format& format) {
  std::string text(format.GetWidth(), ' ');
  ToString(value, format, text.data());
  // Trimmed before the test below, which takes any blank for the one behind a day count. With the
  // sign then in front, "-01:02:03" becomes "-0 01:02:03".
  text = platform::trim(text);
  // A DTIME shows 0 days as blanks, without which "01:02:03" is a day and two hours.
  if (format.GetType() == FMT_DTIME && text.find(':') != text.npos && text.find(' ') == text.npos)
    text.insert(text.starts_with('-'), "0 ");
  return text;
}

int64_t FTYPLR(const double* value) { return classOf<uint64_t>(*value); }
int64_t FTYPSR(const float* value) { return classOf<uint32_t>(*value); }
// Only a NaN is bad here; infinities are not.
int64_t QBADL(const double* value) { return std::isnan(*value) ? IOCV_TRUE : IOCV_FALSE; }
int64_t QBADS(const float* value) { return std::isnan(*value) ? IOCV_TRUE : IOCV_FALSE; }
