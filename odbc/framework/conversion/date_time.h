// Dates, times and timestamps: their texts, their checks, and the conversions among them. Where
// they meet numbers, a date is its Julian day number and a time its seconds since midnight.
#pragma once

#include "odbc/framework/conversion/core.h"

namespace odbc {

inline constexpr int kMaxFractionDigits = 9;
inline constexpr uint32_t kNanosecondsPerSecond = 1'000'000'000;
inline constexpr size_t kDateTextLength = 10;       // yyyy-mm-dd
inline constexpr size_t kTimeTextLength = 8;        // hh:mm:ss
inline constexpr size_t kTimestampTextLength = 19;  // both, with a blank between them

constexpr bool isDateTimeKind(BaseValueKind kind) {
  using enum BaseValueKind;
  return kind == kDate || kind == kTime || kind == kTimeWithFraction || kind == kTimestamp;
}

// Any of the four kinds as a timestamp; the fields that the kind lacks are zero.
SQL_TIMESTAMP_STRUCT fieldsOf(const SourceValue& source);
bool isValidDate(const SQL_TIMESTAMP_STRUCT& fields);
bool isValidTime(const SQL_TIMESTAMP_STRUCT& fields);

// Into another of these kinds, or into text with `target.scale` fraction digits. For a timestamp,
// the scales -2 and -4 stand for a precision of minutes and of hours.
std::optional<Written> baseConvertDateTime(const SourceValue& source, const TargetValue& target,
                                           const ConversionRules& rules);
std::optional<Written> parseDateTimeText(std::string_view text, const TargetValue& target,
                                         const ConversionRules& rules);

double numberOfDateTime(const SourceValue& source);
std::optional<Written> writeDateTimeOfNumber(double number, const TargetValue& target);

// The nanoseconds that the first nine of these digits after a point stand for.
uint32_t nanosecondsOf(std::string_view digits);
// Writes `width` digits with zeros before them, or as many asterisks when that isn't enough.
// Answers the end.
char* writePaddedField(char* text, unsigned value, int width);

}  // namespace odbc
