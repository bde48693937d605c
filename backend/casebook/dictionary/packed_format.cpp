// Packing display formats, and which formats suit which variables.
#include "backend/casebook/dictionary/packed_format.h"

#include <algorithm>
#include <iterator>

#include "casebook/variable.h"

namespace casebook {
namespace {

constexpr int kDefaultWidth = 8;
constexpr int kDefaultDecimals = 2;
constexpr int kMostDecimals = 16;
// A string that would need this many hexadecimal digits is shown as text.
constexpr int kTooManyHexDigits = 254;

// The first of a kind's three icons. The others are for ordinal and nominal variables.
enum Icon { kNumberIcon = 0, kStringIcon = 2, kDateIcon = 5, kTimeIcon = 8 };

constexpr int kNoDecimals = -1;

// How wide a format must be, and how much of the width its decimals can't use. DATETIME needs 17
// and sets 21 aside: at width 23 it may have 2 decimals, at width 20 none.
struct NumberFormat {
  FormatType type;
  int leastWidth;
  int widthBesideDecimals;
  Icon icon = kNumberIcon;
};

constexpr NumberFormat kNumberFormats[] = {
    {FMT_COMMA, 1, 1},
    {FMT_DOLLAR, 2, 2},
    {FMT_F, 1, 1},
    {FMT_E, 6, 6},
    {FMT_DATE, 9, kNoDecimals, kDateIcon},
    {FMT_TIME, 5, 9, kTimeIcon},
    {FMT_DATETIME, 17, 21, kTimeIcon},
    {FMT_ADATE, 8, kNoDecimals, kDateIcon},
    {FMT_JDATE, 5, kNoDecimals, kDateIcon},
    {FMT_DTIME, 8, 12, kTimeIcon},
    {FMT_WKDAY, 2, kNoDecimals},
    {FMT_MONTH, 3, kNoDecimals},
    {FMT_MOYR, 6, kNoDecimals, kDateIcon},
    {FMT_QYR, 6, kNoDecimals, kDateIcon},
    {FMT_WKYR, 8, kNoDecimals, kDateIcon},
    {FMT_PCT, 2, 2},
    {FMT_DOT, 1, 1},
    {FMT_CCA, 1, 1},
    {FMT_CCB, 1, 1},
    {FMT_CCC, 1, 1},
    {FMT_CCD, 1, 1},
    {FMT_CCE, 1, 1},
    {FMT_EDATE, 8, kNoDecimals, kDateIcon},
    {FMT_SDATE, 8, 0, kDateIcon},
};

// Null for a type that isn't in the table, such as A. nearestNumberFormat then falls back to F8.2.
const NumberFormat* findNumberFormat(FormatType type) {
  const auto* found = std::ranges::find(kNumberFormats, type, &NumberFormat::type);
  return found == std::end(kNumberFormats) ? nullptr : found;
}

struct Format {
  FormatType type;
  int width;
  int decimals;
};

// The format's own width and decimals don't count, because the variable's width settles both. AHEX
// shows each byte as two digits, so a string of 8 gets AHEX16. One longer than half of
// MAX_STRING_TYPE gets A.
Format nearestStringFormat(Format format, int variableWidth) {
  if (format.type == FMT_AHEX && variableWidth <= MAX_STRING_TYPE / 2)
    return {FMT_AHEX, 2 * variableWidth, 0};
  return {FMT_A, variableWidth, 0};
}

Format nearestNumberFormat(Format format) {
  const NumberFormat* rule = findNumberFormat(format.type);
  if (!rule) return {FMT_F, kDefaultWidth, kDefaultDecimals};
  // The width is put right first, since the room for decimals follows from it. COMMA with width 5
  // and 6 decimals keeps its width, has 5 - 1 = 4 places to spare, and becomes COMMA5.4.
  const int width = std::clamp(format.width, rule->leastWidth, DORV_Format::kMaxNumericWidth);
  const int mostDecimals = rule->widthBesideDecimals == kNoDecimals
                               ? 0
                               : std::clamp(width - rule->widthBesideDecimals, 0, kMostDecimals);
  return {format.type, width, std::clamp(format.decimals, 0, mostDecimals)};
}

// The parameters' type cuts each argument to its low byte. The highest is widened before the
// shift, because as an int it could run into the sign bit.
std::uint32_t wordOf(std::uint8_t lowest, std::uint8_t second, std::uint8_t third,
                     std::uint8_t highest) {
  return lowest | second << 8 | third << 16 | std::uint32_t{highest} << 24;
}

int byteOf(std::uint32_t word, int byte) { return static_cast<std::uint8_t>(word >> 8 * byte); }

}  // namespace

// The type is in the third byte either way, so a reader can look there first. A has its width's
// high byte lowest: A300 is 1, 44, type, 0, as 300 = 1 * 256 + 44. F8.2 is 2, 8, type, 0.
std::uint32_t packFormat(int type, int width, int decimals) {
  return type == FMT_A ? wordOf(width >> 8, width, type, 0)
                       : wordOf(decimals, width, type, width >> 8);
}

DORV_Format unpackFormat(std::uint32_t word) {
  const auto type = static_cast<FormatType>(byteOf(word, 2));
  if (type == FMT_A) return DORV_Format(type, byteOf(word, 0) << 8 | byteOf(word, 1), 0);
  return DORV_Format(type, byteOf(word, 1), byteOf(word, 0));
}

std::uint32_t defaultFormat(int variableType) {
  if (variableType < 0) return 0;
  return variableType == 0 ? packFormat(FMT_F, kDefaultWidth, kDefaultDecimals)
                           : packFormat(FMT_A, variableType, 0);
}

// Only AHEX outlives a change of type, and only for a string whose digits stay below the limit. A
// string of 126 gets AHEX252, while one of 127 would need 254 and gets A127.
std::uint32_t formatForNewType(std::uint32_t word, int variableType) {
  if (byteOf(word, 2) == FMT_AHEX && variableType > 0 && 2 * variableType < kTooManyHexDigits)
    return packFormat(FMT_AHEX, 2 * variableType, byteOf(word, 0));
  return defaultFormat(variableType);
}

}  // namespace casebook

using namespace casebook;

int DORV_Variable::GetImageIndex(FormatType format, MeasurementLevel level) {
  // The step is added to the kind's first icon, so an ordinal date gets 5 + 1 = 6. A string gets 3
  // if it is ordinal and 4 otherwise.
  int step = level == kNominal ? 2 : level == kOrdinal ? 1 : 0;
  // A string is no scale: unless it is ordinal, it counts as nominal.
  if (format == FMT_A) return kStringIcon + (step == 0 ? 2 : step);
  const NumberFormat* number = findNumberFormat(format);
  return (number ? number->icon : kNumberIcon) + step;
}

int DORV_Variable::ValidateFormat(int type, FormatType& format, int& width, int& decimals,
                                  bool fix) {
  if (type < 0) return kFormatFits;
  // The arguments are references that a fix overwrites, so the comparison below needs this copy.
  // The result thus tells what was wrong even after it was put right: the type first, then the
  // width, then the decimals.
  const Format given = {format, width, decimals};
  const Format nearest = type > 0 ? nearestStringFormat(given, type) : nearestNumberFormat(given);
  if (fix) {
    format = nearest.type;
    width = nearest.width;
    decimals = nearest.decimals;
  }
  if (nearest.type != given.type) return kWrongType;
  if (nearest.width != given.width) return kWrongWidth;
  return nearest.decimals != given.decimals ? kWrongDecimals : kFormatFits;
}
