// What the writers and readers of dates add to the calendar of hostlayer/values.h: names, the range
// of years, and years of two digits.
#pragma once

#include <optional>
#include <string_view>

#include "hostlayer/values.h"

namespace valformat {

inline constexpr int kSecondsPerMinute = 60;
inline constexpr int kSecondsPerHour = 3600;
inline constexpr int kMinutesPerHour = 60;
inline constexpr int kHoursPerDay = 24;
inline constexpr int kDaysPerWeek = 7;
inline constexpr int kMonthsPerQuarter = 3;
inline constexpr int kYearsPerCentury = 100;

inline constexpr long kFirstYear = 1582;
inline constexpr long kYearLimit = 5'867'441;
// Dates are written from day 1 to the end of the year 9999.
inline constexpr double kFirstDate = kSecondsPerDay;
inline constexpr double kWritableDatesEnd = DayNumber(1, 1, 10'000) * kSecondsPerDay;

inline constexpr size_t kMonthAbbreviation = 3;
inline constexpr std::string_view kMonthNames[] = {"JANUARY",   "FEBRUARY", "MARCH",    "APRIL",
                                                   "MAY",       "JUNE",     "JULY",     "AUGUST",
                                                   "SEPTEMBER", "OCTOBER",  "NOVEMBER", "DECEMBER"};
inline constexpr std::string_view kWeekdayNames[] = {"SUNDAY",   "MONDAY", "TUESDAY", "WEDNESDAY",
                                                     "THURSDAY", "FRIDAY", "SATURDAY"};

// A date value in whole seconds, from day 0 to the year limit.
struct Moment {
  explicit Moment(double value);
  static bool exists(double value);

  int dayOfYear() const { return int(dayNumber - DayNumber(0, 1, date.year)); }

  long dayNumber;
  CalendarDate date;
  int hour, minute, second;
};

// Whether the year is one of the hundred that two digits stand for.
bool hasTwoDigitForm(long year);
// The year that a number in a text means; none from 100 to 1581 and beyond the limit.
std::optional<long> yearOf(double number);

// The date value of a day, if the year has it and it is not before day 1.
std::optional<double> dateValue(long year, double month, double day);
// The same for day 1 to 366, which in a common year is the next 1 January.
std::optional<double> dateValue(long year, double dayOfYear);

}  // namespace valformat
