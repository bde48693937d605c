// DATE, TIME and TIMESTAMP, which share the record SqlDateTime: reading and writing them as text,
// and calendar arithmetic. The calendar is the Gregorian one from the year 0 to 9999, and knows no
// time zones; only the current time does.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/types/conversion.h"

namespace engine {

enum class IntervalField : uint8_t { None, Year, Month, Day, Hour, Minute, Second };

// An interval literal. The fields are never negative; those it doesn't have are 0.
struct SqlInterval {
  bool negative = false;
  int32_t year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
  int32_t fraction = 0;  // nanoseconds
  IntervalField leading = IntervalField::None, trailing = IntervalField::None;
  std::string_view text;  // as written between the quotes
};

inline constexpr std::string_view kMonthNames[] = {"January",   "February", "March",    "April",
                                                   "May",       "June",     "July",     "August",
                                                   "September", "October",  "November", "December"};
inline constexpr int kSecondsPerDay = 24 * 60 * 60;
inline constexpr int kNanosecondsPerSecond = 1'000'000'000;

// cvrt_tsmstr2tsmxotm: reads a date, a time, or both in either order. A missing date is today, a
// missing time midnight. Records no error (see recordCause). Stored years may have less than four
// digits. What a user gives may not: '11/12/24' is no day in the year 11.
Conversion parseDateTime(std::string_view text, SqlDateTime& result, size_t leastYearDigits = 1);

// A hint for who has written something else. Empty for types without dates.
std::string_view formOf(XoType type);

// SQL_DATE or SQL_TIME for a text that is only that, and otherwise SQL_TIMESTAMP.
XoType dateTimeTypeOf(std::string_view text);

// Whether the fields that count for `type` are in range.
bool validateDateTime(const SqlDateTime& time, XoType type);

// "2024-02-29", "13:05:09", or both and, if there is a fraction, its milliseconds.
std::string_view dateTimeToText(const SqlDateTime& time, XoType type, ShortText& buffer);

// The local time, in whole seconds.
SqlDateTime currentDateTime();

// `month` counts from 1.
int daysInMonth(int year, int month);

// Days since 1 January 1970, and the day of the week with Sunday as 0.
int64_t dayNumber(const SqlDateTime& date);
int weekdayOf(int64_t dayNumber);
inline int secondOfDay(const SqlDateTime& t) { return (t.hour * 60 + t.minute) * 60 + t.second; }

// Steps through the calendar; nothing outside the years 0 to 9999. A step by months keeps the day,
// also one that the new month doesn't have.
std::optional<SqlDateTime> addSeconds(const SqlDateTime& time, int64_t seconds,
                                      int64_t nanoseconds = 0);
std::optional<SqlDateTime> addMonths(const SqlDateTime& time, int64_t months);

// A value of `type` plus or minus an interval. Fails when the result is no date of the calendar.
SqlDateTime arithtsm(const SqlDateTime& time, XoType type, const SqlInterval& interval,
                     bool subtract);

}  // namespace engine
