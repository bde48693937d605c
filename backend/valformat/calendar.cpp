// Date values from their parts, and back.
#include "backend/valformat/calendar.h"

#include <cmath>

#include "backend/valformat/settings.h"
#include "valformat/routines.h"

namespace valformat {
namespace {

constexpr int kMostDaysOfYear = 366;
constexpr int kMostDaysOfMonth = 31;

std::optional<double> startOfDay(long dayNumber) {
  if (dayNumber < 1) return std::nullopt;
  return double(dayNumber * kSecondsPerDay);
}

}  // namespace

Moment::Moment(double value) : dayNumber(long(value) / kSecondsPerDay), date(DateOfDay(dayNumber)) {
  const int seconds = int(long(value) % kSecondsPerDay);
  hour = seconds / kSecondsPerHour;
  minute = seconds % kSecondsPerHour / kSecondsPerMinute;
  second = seconds % kSecondsPerMinute;
}

bool Moment::exists(double value) {
  return value >= 0 && value < double(DayNumber(1, 1, kYearLimit + 1) * kSecondsPerDay);
}

bool hasTwoDigitForm(long year) {
  return year >= settings().baseYear && year < settings().baseYear + kYearsPerCentury;
}

std::optional<long> yearOf(double number) {
  if (number < kYearsPerCentury) {
    const long base = settings().baseYear;
    number += double(base - base % kYearsPerCentury);
    if (number < double(base)) number += kYearsPerCentury;
  }
  if (number < kFirstYear || number >= kYearLimit) return std::nullopt;
  return long(number);
}

std::optional<double> dateValue(long year, double month, double day) {
  if (month < 1 || month > std::size(kMonthNames) || day < 1 || day > kMostDaysOfMonth)
    return std::nullopt;
  const long dayNumber = DayNumber(long(day), long(month), year);
  if (dayNumber >= DayNumber(1, long(month) + 1, year)) return std::nullopt;
  return startOfDay(dayNumber);
}

std::optional<double> dateValue(long year, double dayOfYear) {
  if (dayOfYear < 1 || dayOfYear > kMostDaysOfYear) return std::nullopt;
  return startOfDay(DayNumber(long(dayOfYear), 1, year));
}

}  // namespace valformat

void OBDTEXP(const double* value, int64_t* year, int64_t* month, int64_t* day, int64_t* hour,
             int64_t* minute, double* seconds) {
  if (!valformat::Moment::exists(*value)) {
    *seconds = kSystemMissing;
    return;
  }
  const valformat::Moment moment(*value);
  *seconds = std::fmod(*value, valformat::kSecondsPerMinute);
  *year = moment.date.year;
  *month = moment.date.month;
  *day = moment.date.day;
  *hour = moment.hour;
  *minute = moment.minute;
}
