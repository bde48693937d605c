// Between calendar dates and seconds since 14 October 1582.
#include "casebook/dates.h"

#include <cmath>
#include <ctime>

#include "backend/casebook/dictionary/calendar.h"
#include "hostlayer/values.h"

namespace {

constexpr long kSecondsPerMinute = 60;
constexpr long kMinutesPerHour = 60;
constexpr long kHoursPerDay = 24;
constexpr long kLongestMonth = 31;
constexpr long kFirstYear = 1582;
constexpr long kLastYear = 9999;
// The first day past the supported range, so values must stay below it.
constexpr double kDaysToYear10000 = DayNumber(1, 1, kLastYear + 1);

// A seconds value that isn't a number fails both comparisons and is refused.
bool isWithinHour(long minutes, double seconds) {
  return minutes >= 0 && minutes < kMinutesPerHour && seconds >= 0 && seconds < kSecondsPerMinute;
}

double secondsOf(long hours, long minutes) {
  return static_cast<double>((hours * kMinutesPerHour + minutes) * kSecondsPerMinute);
}

// Expects a value of at least 0; any pointer may be null. For 7384.5 the whole minutes are 123,
// giving hour 2, minute 3 and 4.5 seconds.
void splitTimeOfDay(double value, long* hour, long* minute, double* seconds) {
  const double ofDay = std::fmod(value, kSecondsPerDay);
  const auto minutes = static_cast<long>(ofDay / kSecondsPerMinute);
  if (hour) *hour = minutes / kMinutesPerHour;
  if (minute) *minute = minutes % kMinutesPerHour;
  if (seconds) *seconds = std::fmod(ofDay, kSecondsPerMinute);
}

}  // namespace

int iDMY2Dorv(long day, long month, long year, long hour, long minute, double seconds,
              double* out) {
  if (year < kFirstYear || year > kLastYear || month < 1 || month > 12 || day < 1 ||
      day > kLongestMonth || hour < 0 || hour >= kHoursPerDay || !isWithinHour(minute, seconds))
    return 0;
  const double days = DayNumber(day, month, year);
  // The checks above let through the early months of 1582, which lie before day 0 and are refused
  // here. On failure *out keeps its old value.
  if (days < 0) return 0;
  *out = days * kSecondsPerDay + secondsOf(hour, minute) + seconds;
  return 1;
}

int iHMS2Dorv(long hours, long minutes, double seconds, double* out) {
  // A duration may run to just under 31 days, so 743 hours pass and 744 don't.
  if (hours < 0 || hours >= kLongestMonth * kHoursPerDay || !isWithinHour(minutes, seconds))
    return 0;
  *out = secondsOf(hours, minutes) + seconds;
  return 1;
}

int iDorv2DMY(double value, long* day, long* month, long* year, long* hour, long* minute,
              double* seconds) {
  // Written as a negated range so that a value that isn't a number is refused too.
  if (!(value >= 0 && value < kDaysToYear10000 * kSecondsPerDay)) return 0;
  splitTimeOfDay(value, hour, minute, seconds);
  const CalendarDate date = DateOfDay(static_cast<long>(value / kSecondsPerDay));
  if (day) *day = date.day;
  if (month) *month = date.month;
  if (year) *year = date.year;
  return 1;
}

int iDorv2HMS(double value, long* hours, long* minutes, double* seconds) {
  if (!(value >= 0 && value < kLongestMonth * kSecondsPerDay)) return 0;
  splitTimeOfDay(value, hours, minutes, seconds);
  return 1;
}

void casebook::readLocalTime(double& date) {
  // Noon on 1 February 1975, used when the local time can't be had: tm counts months from 0 and
  // years from 1900, which the call below makes good.
  constexpr std::tm kWithoutClock = {.tm_hour = 12, .tm_mday = 1, .tm_mon = 1, .tm_year = 75};
  const std::time_t now = std::time(nullptr);
  std::tm local;
  if (!localtime_r(&now, &local)) local = kWithoutClock;
  iDMY2Dorv(local.tm_mday, local.tm_mon + 1, local.tm_year + 1900L, local.tm_hour, local.tm_min,
            local.tm_sec, &date);
}
