// A number that is too long for its field gives up, in this order: the leading zero, grouping,
// decimals, the fixed form for one with an exponent, and a currency's prefix and suffix. Only then
// does it show as "*". So 1234567.891 is "$1,234,567.89" as DOLLAR13.2, "$1234567.89" as
// DOLLAR11.2, "$1234568" as DOLLAR9.2, "$1E+006" as DOLLAR7.2, and "1E+006" as DOLLAR6.2.
#include "backend/valformat/number_output.h"

#include <limits>

#include "backend/valformat/digits.h"
#include "backend/valformat/settings.h"
#include "hostlayer/contract.h"
#include "valformat/currencies.h"

namespace valformat {
namespace {

constexpr int kExponentDigits = 3;
constexpr int kExponentColumns = 2 + kExponentDigits;  // "E+003"
constexpr int kMaxMantissaDecimals = 15;
constexpr int kGroupDigits = 3;

// The columns of a point and these decimals.
constexpr int fractionColumns(int decimals) { return decimals > 0 ? decimals + 1 : 0; }

// The functions below write at the right end of a blank field. Those that return a bool leave it
// blank and return false when the number doesn't fit.

void putWithExponent(double value, int decimals, char point, bool alwaysHasPoint, Field field) {
  const double magnitude = std::abs(value);
  int exponent = magnitude == 0 ? 0 : decimalExponent(magnitude);
  Digits mantissa = Digits::rounded(magnitude, decimals - exponent);
  if (mantissa.count() > decimals + 1) {
    mantissa.takeLast();
    ++exponent;
  }
  Backwards out(field.end());
  out.putAll(Digits(std::abs(exponent)), kExponentDigits);
  out.put(exponent < 0 ? "E-" : "E+");
  out.putLast(mantissa, decimals);
  if (decimals > 0 || alwaysHasPoint) out.put(point);
  out.putAll(mantissa);
  if (value < 0) out.put('-');
}

bool putShortWithExponent(double value, int decimals, char point, Field field) {
  const int room = field.width - kExponentColumns - (value < 0);
  if (room < 1) return false;
  const int kept = std::clamp(room - 2, 0, std::min(decimals, kMaxMantissaDecimals));
  putWithExponent(value, kept, point, false, field);
  return true;
}

bool putPlain(double value, int decimals, char point, Field field) {
  const double magnitude = std::abs(value);
  const int room = field.width - (value < 0);
  int wholeDigits = magnitude < 1 ? 0 : decimalExponent(magnitude) + 1;
  int kept;
  Digits digits;
  for (;; ++wholeDigits) {  // a second time when rounding has carried
    if (wholeDigits > room) return putShortWithExponent(value, decimals, point, field);
    kept = std::clamp(room - wholeDigits - 1, 0, decimals);
    digits = Digits::rounded(magnitude, kept);
    if (digits.count() <= wholeDigits + kept) break;
  }
  const bool hasSign = value < 0 && !digits.isZero();
  const bool hasLeadingZero = settings().leadingZero && 1 + fractionColumns(decimals) <= room;
  Backwards out(field.end());
  out.putFraction(digits, kept, point);
  out.putAll(digits, kept == 0 || hasLeadingZero);
  if (hasSign) out.put('-');
  return true;
}

bool putGrouped(double magnitude, int decimals, char point, Field field) {
  const int kept = std::min(decimals, field.width - 1);
  Digits digits = Digits::rounded(magnitude, kept);
  const int wholeRoom = field.width - fractionColumns(kept);
  if (digits.count() - kept > wholeRoom - wholeRoom / (kGroupDigits + 1) ||
      digits.count() > std::numeric_limits<double>::max_exponent10)
    return false;
  Backwards out(field.end());
  out.putFraction(digits, kept, point);
  if (kept == 0 && digits.isZero()) out.put('0');
  for (int written = 0; !digits.isZero(); ++written) {
    if (written > 0 && written % kGroupDigits == 0) out.put(otherMark(point));
    out.putLast(digits, 1);
  }
  return true;
}

struct Style {
  std::string_view negativePrefix = "-";
  std::string_view prefix = "";
  std::string_view suffix = "";
  std::string_view negativeSuffix = "";
  char point = '.';
};

Style styleOf(int type) {
  if (type == FMT_COMMA) return {};
  if (type == FMT_DOLLAR) return {.prefix = "$"};
  if (type == FMT_DOT) return {.point = ','};
  REQUIRE(FMT_CCA <= type && type <= FMT_CCE);
  const customCurrency& currency = currencyFormat::GetCCX(type - FMT_CCA);
  Style style{currency.negativePrefix, currency.prefix, currency.suffix, currency.negativeSuffix,
              currency.decimalCharacter == "." ? '.' : ','};
  if (style.negativePrefix.empty() && style.prefix.empty() && style.suffix.empty() &&
      style.negativeSuffix.empty())
    style.negativePrefix = "-";
  return style;
}

// The columns of the negative suffix stay blank behind other numbers, so that all line up.
bool putStyled(double value, int decimals, const Style& style, Field field) {
  const bool isNegative = value < 0 && !Digits::rounded(-value, decimals).isZero();
  const std::string_view sign = isNegative ? style.negativePrefix : "";
  const size_t before = sign.size() + style.prefix.size();
  const size_t around = before + style.suffix.size() + style.negativeSuffix.size();
  if (around >= size_t(field.width)) return false;
  const Field number = field.part(int(before), field.width - int(around));
  if (!putGrouped(std::abs(value), decimals, style.point, number) &&
      !putPlain(std::abs(value), decimals, style.point, number))
    return false;

  Backwards front(std::find_if(number.text, number.end(), [](char each) { return each != ' '; }));
  front.put(style.prefix);
  front.put(sign);
  std::ranges::copy(style.suffix, number.end());
  if (isNegative) Backwards(field.end()).put(style.negativeSuffix);
  return true;
}

// Only the system-missing value stands where the point would.
void showMissingNumber(double value, int columnsBehindPoint, Field field) {
  field.showMissing(value == kSystemMissing ? columnsBehindPoint : 0);
}

}  // namespace

void writePlainWith(char point, double value, int decimals, Field field) {
  if (isMissing(value)) return showMissingNumber(value, decimals, field);
  field.fill(' ');
  if (!putPlain(value, decimals, point, field)) field.overflow();
}

IocvError writePlain(double value, Format format, Field field) {
  const char point = settings().decimal;
  if (format.type == FMT_UNUSED40 && value != 0 && std::abs(value) < settings().small) {
    field.fill(' ');
    if (putShortWithExponent(value, format.decimals, point, field)) return IOCV_OK;
  }
  writePlainWith(point, value, format.decimals, field);
  return IOCV_OK;
}

IocvError writeGrouped(double value, Format format, Field field) {
  Style style = styleOf(format.type);
  if (isMissing(value)) {
    field.showMissing(format.decimals + int(style.suffix.size() + style.negativeSuffix.size()));
    return IOCV_OK;
  }
  field.fill(' ');
  if (putStyled(value, format.decimals, style, field)) return IOCV_OK;
  style.prefix = style.suffix = "";
  if (!putStyled(value, format.decimals, style, field)) field.overflow();
  return IOCV_OK;
}

IocvError writePercent(double value, Format format, Field field) {
  if (isMissing(value)) {
    showMissingNumber(value, format.decimals + 1, field);
    return IOCV_OK;
  }
  field.fill(' ');
  if (field.width == 1 ||
      !putPlain(value, format.decimals, settings().decimal, field.part(0, field.width - 1)))
    return writePlain(value, format, field);
  field.end()[-1] = '%';
  return IOCV_OK;
}

IocvError writeScientific(double value, Format format, Field field) {
  const int decimals = std::min(format.decimals, kMaxMantissaDecimals);
  const bool hasSign = value < 0 && !isMissing(value);
  if (field.width < hasSign + 2 + decimals + kExponentColumns) {
    field.overflow();
  } else if (isMissing(value)) {
    showMissingNumber(value, decimals + kExponentColumns, field);
  } else {
    field.fill(' ');
    putWithExponent(value, decimals, settings().decimal, true, field);
  }
  return IOCV_OK;
}

IocvError writeZeroFilled(double value, Format format, Field field) {
  if (isMissing(value) || value < 0) {
    field.showMissing();
    return isMissing(value) ? IOCV_OK : IOCV_N_NEGATIVE;
  }
  const int decimals = std::min(format.decimals, field.width - 1);
  const int wholeRoom = field.width - fractionColumns(decimals);
  Digits digits = Digits::rounded(std::abs(value), decimals);
  Backwards out(field.end());
  out.putFraction(digits, decimals, settings().decimal);
  out.putLast(digits, wholeRoom);
  if (!digits.isZero()) field.overflow();
  return IOCV_OK;
}

IocvError writeZoned(double value, Format format, Field field) {
  if (isMissing(value)) {
    field.showMissing();
    return IOCV_OK;
  }
  Digits digits = Digits::rounded(std::abs(value), format.decimals);
  const bool isNegative = value < 0 && !digits.isZero();
  Backwards(field.end()).putLast(digits, field.width);
  char& last = field.end()[-1];
  if (isNegative) last = kZonedEnds[kFirstNegativeZonedEnd + (last - '0')];
  if (!digits.isZero()) field.overflow();
  return IOCV_OK;
}

}  // namespace valformat

void ENCNTC(const double* value, char* text, const int64_t* start, const int64_t* width,
            const int64_t* pointPosition, int64_t* charactersWritten) {
  using namespace valformat;
  *charactersWritten = 0;
  if (*start < 1 || *width < 1 || *width > std::numeric_limits<int>::max()) return;
  const Field field{text + *start - 1, int(*width)};
  const bool hasPoint = *pointPosition >= 1 && *pointPosition <= field.width;
  const int decimals = hasPoint ? field.width - int(*pointPosition) : 0;
  Digits digits = Digits::rounded(std::isfinite(*value) ? std::abs(*value) : 0);
  const int64_t length =
      std::max<int64_t>(digits.count(), hasPoint ? decimals : 1) + hasPoint + (*value < 0);
  if (!std::isfinite(*value) || length > field.width) {
    field.overflow();
    *charactersWritten = field.width;
    return;
  }
  Backwards out(field.end());
  out.putLast(digits, decimals);
  if (hasPoint) out.put(settings().decimal);
  out.putAll(digits, !hasPoint);
  if (*value < 0) out.put('-');
  *charactersWritten = length;
}
