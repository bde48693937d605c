// Dates and times. Every value is handled as the fields of a timestamp, of which a kind has the
// date, the time of day, the fraction, or several of these.
#include "odbc/framework/conversion/date_time.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "odbc/base/utilities.h"
#include "platform/digits.h"

namespace odbc {
namespace {

using enum BaseValueKind;
using Fields = SQL_TIMESTAMP_STRUCT;
namespace chrono = std::chrono;

constexpr int kSecondsPerDay = 86400;
// As a number, a date is its Julian day number, and the time of day a fraction of that: noon of
// 1970-01-01 is 2440588.5. A time alone is its seconds since midnight.
constexpr int kDayNumberOf1970 = 2440588;
constexpr int kFirstDayNumber = 1721426, kLastDayNumber = 5373484;  // the years 1 to 9999
constexpr size_t kTimeInTimestamp = kDateTextLength + 1;
// The scales of timestamps that end with their minutes, or with their hours.
constexpr int kScaleOfMinutes = -2, kScaleOfHours = -4;

bool hasDate(BaseValueKind kind) { return kind == kDate || kind == kTimestamp; }
bool hasTime(BaseValueKind kind) { return kind != kDate; }
bool hasFraction(BaseValueKind kind) { return kind == kTimeWithFraction || kind == kTimestamp; }

chrono::year_month_day calendarDayOf(const Fields& fields) {
  return {chrono::year(fields.year), chrono::month(fields.month), chrono::day(fields.day)};
}

int secondsOf(const Fields& fields) {
  return 3600 * fields.hour + 60 * fields.minute + fields.second;
}

void setToday(Fields& fields) {
  const KvLocalDateTime now = bosGetLocalDateTime();
  fields.year = now.year;
  fields.month = now.month;
  fields.day = now.day;
}

// Whether the kind has no place for something other than zero in the time of day.
bool losesTime(const Fields& fields, BaseValueKind kind) {
  return (!hasTime(kind) && secondsOf(fields) != 0) || (!hasFraction(kind) && fields.fraction != 0);
}

std::optional<Written> writeFields(const Fields& fields, const TargetValue& target) {
  const auto& [year, month, day, hour, minute, second, fraction] = fields;
  switch (target.kind) {
    case kDate: return writeFixed(target, SQL_DATE_STRUCT{year, month, day});
    case kTime: return writeFixed(target, SQL_TIME_STRUCT{hour, minute, second});
    case kTimeWithFraction:
      return writeFixed(target, BaseTimeWithFraction{hour, minute, second, fraction});
    default: return writeFixed(target, fields);
  }
}

std::optional<Written> writeText(Fields fields, BaseValueKind kind, const TargetValue& target,
                                 const ConversionRules& rules) {
  if (kind == kTimestamp && (target.scale == kScaleOfMinutes || target.scale == kScaleOfHours)) {
    const int seconds = secondsOf(fields);
    fields.second = 0;
    if (target.scale == kScaleOfHours) fields.minute = 0;
    if (secondsOf(fields) != seconds && !rules.reportLoss(SqlState::k22001)) return std::nullopt;
  }
  char text[40];
  char* end = text;
  const auto put = [&end](char separator, unsigned value) {
    *end = separator;
    end = writePaddedField(end + 1, value, 2);
  };
  if (hasDate(kind)) {
    if (fields.year < 0) *end++ = '-';
    end = writePaddedField(end, std::abs(fields.year), fields.year == 10000 ? 5 : 4);
    put('-', fields.month);
    put('-', fields.day);
    if (hasTime(kind)) *end++ = ' ';
  }
  if (hasTime(kind)) {
    end = writePaddedField(end, fields.hour, 2);
    put(':', fields.minute);
    put(':', fields.second);
  }
  const size_t essential = end - text;
  if (hasFraction(kind) && target.scale > 0) {
    *end++ = '.';
    writePaddedField(end, fields.fraction, kMaxFractionDigits);
    end += std::min(target.scale, kMaxFractionDigits);
  }
  return writeCutText({text, end}, essential, target, rules);
}

bool isAllDigits(std::string_view text) {
  return std::all_of(text.begin(), text.end(), platform::isDigit);
}

// Fields stand at fixed places, and are 0 beyond the text's end. The characters between them aren't
// looked at, except that a digit there is the mark of another form, such as 20241101120000.
template <class Field>
bool readField(std::string_view text, size_t start, size_t width, Field& field) {
  text.remove_prefix(std::min(start, text.size()));
  if (text.size() > width && platform::isDigit(text[width])) return false;
  text = text.substr(0, width);
  text.remove_prefix(std::min(text.find_first_not_of(" +"), text.size()));
  while (text.ends_with(' ')) text.remove_suffix(1);
  field = 0;
  for (const char unit : text) field = 10 * field + (unit - '0');
  return isAllDigits(text);
}

bool readDate(std::string_view text, Fields& fields) {
  return text.size() >= kDateTextLength && readField(text, 0, 4, fields.year) &&
         readField(text, 5, 2, fields.month) && readField(text, 8, 2, fields.day) &&
         isValidDate(fields);
}

bool readClock(std::string_view text, Fields& fields) {
  return readField(text, 0, 2, fields.hour) && readField(text, 3, 2, fields.minute) &&
         readField(text, 6, 2, fields.second) && isValidTime(fields);
}

// Whether a date or a time ends in a zone, as 2024-11-29+02:00, 13:05+02:00 and 13:05:09-0800 do.
// Only that of UTC may be left out. A sign within a whole time, as in 13-05-09, or before it, as in
// 2024-11-29-13:05:09, begins no zone, nor does the last one in 2024-11-29-13.05.
bool endsInOtherZone(std::string_view text) {
  const bool hasWholeTime = text.size() >= kTimestampTextLength &&
                            text[kTimeInTimestamp + 2] == text[kTimeInTimestamp + 5];
  const size_t sign = text.find_last_of("+-");
  if (sign == text.npos || sign < (hasWholeTime ? kTimestampTextLength : kDateTextLength))
    return false;
  const std::string_view zone = text.substr(sign + 1);
  return zone.find('.') == zone.npos && zone.find_first_not_of("0:") != zone.npos;
}

// What follows the seconds: nothing, or a separator and digits. Those beyond the ninth go to
// `excess`.
bool readFraction(std::string_view text, Fields& fields, std::string_view& excess) {
  if (text.empty()) return true;
  const std::string_view digits = text.substr(1);
  if (kvIsAlnum(text[0] & 0x7F) || text[0] & 0x80 || !isAllDigits(digits)) return false;
  fields.fraction = nanosecondsOf(digits);
  excess = digits.substr(std::min<size_t>(digits.size(), kMaxFractionDigits));
  return true;
}

bool looksLikeTime(std::string_view text) {
  return text.size() >= kTimeTextLength && text[2] == ':' && text[5] == ':' &&
         (text.size() == kTimeTextLength || text[kTimeTextLength] == '.');
}

}  // namespace

SQL_TIMESTAMP_STRUCT fieldsOf(const SourceValue& source) {
  if (source.kind == kTimestamp) return source.as<Fields>();
  if (source.kind == kDate) {
    const auto date = source.as<SQL_DATE_STRUCT>();
    return {date.year, date.month, date.day};
  }
  const auto time = source.as<SQL_TIME_STRUCT>();
  const uint32_t fraction = source.kind == kTime ? 0 : source.as<BaseTimeWithFraction>().fraction;
  return {0, 0, 0, time.hour, time.minute, time.second, fraction};
}

bool isValidDate(const Fields& fields) {
  return fields.year >= 1 && fields.year <= 9999 && fields.month <= 12 && fields.day <= 31 &&
         calendarDayOf(fields).ok();
}

bool isValidTime(const Fields& fields) {
  return fields.hour < 24 && fields.minute < 60 && fields.second < 60 &&
         fields.fraction < kNanosecondsPerSecond;
}

std::optional<Written> baseConvertDateTime(const SourceValue& source, const TargetValue& target,
                                           const ConversionRules& rules) {
  Fields fields = fieldsOf(source);
  if (target.kind == kChar) return writeText(fields, source.kind, target, rules);
  if (source.kind != kTimestamp && target.kind != kTimestamp &&
      hasDate(source.kind) != hasDate(target.kind)) {
    return refuse(SqlState::k07006);
  }
  if (hasDate(target.kind) && !hasDate(source.kind)) setToday(fields);
  if (losesTime(fields, target.kind) && !rules.reportLoss(SqlState::k22008)) return std::nullopt;
  return writeFields(fields, target);
}

std::optional<Written> parseDateTimeText(std::string_view text, const TargetValue& target,
                                         const ConversionRules& rules) {
  const SqlState unreadable = rules.odbc2 ? SqlState::k22008 : SqlState::k22018;
  Fields fields{};
  std::string_view excess;
  if (hasTime(target.kind) && looksLikeTime(text)) {
    if (!readClock(text, fields)) return refuse(unreadable);
    const bool readable = readFraction(text.substr(kTimeTextLength), fields, excess);
    if (!readable && hasFraction(target.kind)) return refuse(unreadable);
    if (losesTime(fields, target.kind)) basePostWarning(SqlState::k01S07);
    if (hasDate(target.kind)) setToday(fields);
    return writeFields(fields, target);
  }

  const auto from = [text](size_t start) { return text.substr(std::min(start, text.size())); };
  if (!hasDate(target.kind) && !looksLikeTime(from(kTimeInTimestamp))) return refuse(unreadable);
  if (rules.sendsOdbc3() && text.size() > kTimestampTextLength + 1 + kMaxFractionDigits) {
    return refuse(SqlState::k22008);
  }
  if (endsInOtherZone(text) || !readDate(text, fields) ||
      !readClock(from(kTimeInTimestamp), fields) ||
      !readFraction(from(kTimestampTextLength), fields, excess)) {
    return refuse(unreadable);
  }
  if (losesTime(fields, target.kind)) {
    if (!rules.reportLoss(SqlState::k22003)) return std::nullopt;
  } else if (excess.find_first_not_of('0') != excess.npos &&
             (!rules.odbc2 || rules.purpose == Purpose::kParameter)) {
    basePostWarning(SqlState::k01S07);
  }
  return writeFields(fields, target);
}

double numberOfDateTime(const SourceValue& source) {
  const Fields fields = fieldsOf(source);
  const double seconds = secondsOf(fields) + double(fields.fraction) / kNanosecondsPerSecond;
  if (!hasDate(source.kind)) return seconds;
  const auto days = chrono::sys_days(calendarDayOf(fields)).time_since_epoch().count();
  return days + kDayNumberOf1970 + seconds / kSecondsPerDay;
}

std::optional<Written> writeDateTimeOfNumber(double number, const TargetValue& target) {
  Fields fields{};
  double seconds = number;
  if (hasDate(target.kind)) {
    if (number < kFirstDayNumber || number >= kLastDayNumber + 1) return refuse(SqlState::k22003);
    const int dayNumber = number;
    const chrono::year_month_day date{chrono::sys_days(chrono::days(dayNumber - kDayNumberOf1970))};
    fields.year = int(date.year());
    fields.month = unsigned(date.month());
    fields.day = unsigned(date.day());
    seconds = (number - dayNumber) * kSecondsPerDay;
  }
  if (seconds < 0 || seconds >= kSecondsPerDay) return refuse(SqlState::k22003);
  const int whole = seconds;
  fields.hour = whole / 3600;
  fields.minute = whole / 60 % 60;
  fields.second = whole % 60;
  fields.fraction = (seconds - whole) * kNanosecondsPerSecond;
  return writeFields(fields, target);
}

uint32_t nanosecondsOf(std::string_view digits) {
  uint32_t nanoseconds = 0;
  for (size_t place = 0; place < kMaxFractionDigits; ++place) {
    nanoseconds = 10 * nanoseconds + (place < digits.size() ? digits[place] - '0' : 0);
  }
  return nanoseconds;
}

char* writePaddedField(char* text, unsigned value, int width) {
  for (int place = width; place-- > 0; value /= 10) text[place] = '0' + value % 10;
  if (value != 0) std::fill_n(text, width, '*');
  return text + width;
}

}  // namespace odbc
