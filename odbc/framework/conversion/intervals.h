// Intervals: their literals, the conversions among them, and those with one field as numbers. A
// code is one of SQL_CODE_YEAR to SQL_CODE_MINUTE_TO_SECOND. A failure has been posted.
#pragma once

#include "odbc/framework/conversion/core.h"

namespace odbc {

using Interval = SQL_INTERVAL_STRUCT;

inline constexpr size_t kMaxIntervalLiteral = 96;

constexpr bool isSingleFieldInterval(int code) {
  return code >= SQL_CODE_YEAR && code <= SQL_CODE_SECOND;
}

// Reads the quoted part of a literal, such as '3 04:05' of INTERVAL '3 04:05' DAY TO MINUTE.
std::optional<Interval> baseParseIntervalText(int code, std::string_view text);
// Writes the whole literal, and answers its length. The column size gives the leading precision.
std::optional<size_t> baseFormatIntervalLiteral(int code, const Interval& interval,
                                                int64_t columnSize, int secondsPrecision,
                                                std::span<char, kMaxIntervalLiteral> text);
// Both codes are of years and months, or both of days and times. A remainder is lost with a
// warning.
std::optional<Interval> baseConvertInterval(int fromCode, const Interval& from, int toCode);

// For codes of a single field. Only seconds have a fraction; any other is lost with a warning.
BaseDigitRecord numberOfInterval(int code, const Interval& interval);
std::optional<Interval> intervalOfNumber(int code, const BaseDigitRecord& number);

}  // namespace odbc
