// The functions on dates and times. All but those for the current time are plain calendar
// arithmetic and the same in every time zone. Weeks run from Sunday to Saturday.
#include <algorithm>

#include "engine/base/trace.h"
#include "engine/eval/functions/call.h"
#include "engine/types/date_time.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr std::string_view kDayNames[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                          "Thursday", "Friday", "Saturday"};

template <XoType type>
Value current(Call& call) {
  if (type == SQL_DATE)
    TRACE(TM_INFORMATION, "Scalar Function:%s has been called", call.node().name);
  const SqlDateTime now = currentDateTime();
  return convert(copyDateTime(now, SQL_TIMESTAMP, call.arena()), type, call.arena());
}

template <auto part>
Value partOf(Call& call) {
  const Value value = call.argument(0, SQL_TIMESTAMP);
  if (value.isNull()) return value;
  if (!validateDateTime(*value.dateTime, SQL_DATE)) call.failInput();
  const auto result = part(*value.dateTime);
  if constexpr (std::is_integral_v<decltype(result)>) {
    return Value::ofInteger(result);
  } else {
    return Value::ofText(result);
  }
}

template <int32_t SqlDateTime::*field, int first = 0>
int fieldOf(const SqlDateTime& t) {
  return t.*field + first;
}
int64_t newYear(const SqlDateTime& t) { return dayNumber({.day = 1, .year = t.year}); }
// The number of a day's week; only differences mean anything. The day is moved back to its Sunday
// and then to a multiple of 7, so the division is exact, also before 1970.
int64_t weekNumber(int64_t day) { return (day - weekdayOf(day) + weekdayOf(0)) / 7; }

std::string_view dayName(const SqlDateTime& t) { return kDayNames[weekdayOf(dayNumber(t))]; }
std::string_view monthName(const SqlDateTime& t) { return kMonthNames[t.month]; }
int dayOfWeek(const SqlDateTime& t) { return weekdayOf(dayNumber(t)) + 1; }
int dayOfYear(const SqlDateTime& t) { return dayNumber(t) - newYear(t) + 1; }
int quarter(const SqlDateTime& t) { return t.month / 3 + 1; }
int week(const SqlDateTime& t) { return weekNumber(dayNumber(t)) - weekNumber(newYear(t)) + 1; }

constexpr int kSecondsPerWeek = 7 * kSecondsPerDay;

// A unit of DATEADD and DATEDIFF has a length in months or in seconds.
struct Unit {
  std::string_view names[4];
  int months = 0, seconds = 0;
  Message refusal = Message::NoError;  // by DATEDIFF, and by DATEADD if it has no length
};
constexpr Unit kUnits[] = {
    {{"SQL_TSI_YEAR", "YEAR", "YY", "YYYY"}, 12},
    {{"SQL_TSI_QUARTER", "QUARTER", "QQ", "Q"}, 3},
    {{"SQL_TSI_MONTH", "MONTH", "MM", "M"}, 1},
    {{"DAYOFYEAR", "DY", "Y"}, 0, kSecondsPerDay, Message::DayOfYearPart},
    {{"SQL_TSI_WEEK", "WEEK", "WK", "WW"}, 0, kSecondsPerWeek},
    {{"SQL_TSI_DAY", "DAY", "DD", "D"}, 0, kSecondsPerDay},
    {{"SQL_TSI_HOUR", "HOUR", "HH"}, 0, 60 * 60},
    {{"SQL_TSI_MINUTE", "MINUTE", "MI", "N"}, 0, 60},
    {{"SQL_TSI_SECOND", "SECOND", "SS", "S"}, 0, 1},
    {{"SQL_TSI_FRAC_SECOND"}, 0, 0, Message::FractionalSecondPart},
    {{"MILLISECOND", "MS"}, 0, 0, Message::MillisecondPart},
};

const Unit& unitNamed(const Value& name, const Call& call) {
  for (const Unit& unit : kUnits)
    for (std::string_view known : unit.names)
      if (!known.empty() && platform::equalsIgnoreCase(known, name.text())) return unit;
  failWithText(Message::General,
               formatted("Unsupported datepart specification(%s) passed to scalar function %s().",
                         name.text(), call.node().function->messageName));
}

// An argument as a point in time. A TIME lies on 1 January 2000, and so does a text without a date
// that is measured against one.
std::optional<SqlDateTime> moment(Call& call, int i, bool againstTime = false) {
  const Value value = call.argument(i, SQL_TIMESTAMP);
  if (value.isNull()) return std::nullopt;
  SqlDateTime t = *value.dateTime;
  const XoType type = call.actualType(i);
  if (type == SQL_TIME || (againstTime && isText(type) &&
                           dateTimeTypeOf(call.argument(i, SQL_VARCHAR).text()) == SQL_TIME))
    t.year = 2000, t.month = 0, t.day = 1;
  if (!validateDateTime(t, SQL_TIMESTAMP)) call.failInput();
  return t;
}

// Days and longer units are counted by the calendar: 31 January to 1 February is a day, and also a
// month. Of shorter ones what has wholly passed counts: 10:50 to 11:10 is no hour.
Value difference(Call& call) {
  const Value name = call.required(0, SQL_VARCHAR);
  const bool ofTimes = call.declaredType(1) == SQL_TIME || call.declaredType(2) == SQL_TIME;
  const std::optional<SqlDateTime> from = moment(call, 1, ofTimes),
                                   to = from ? moment(call, 2, ofTimes) : from;
  if (!to) return Value::null(SQL_INTEGER);
  const Unit& unit = unitNamed(name, call);
  if (unit.refusal != Message::NoError) fail(unit.refusal);
  auto between = [&](auto measure) -> int64_t { return measure(*to) - measure(*from); };
  int64_t count;
  if (unit.months) {
    count = between([&](const SqlDateTime& t) { return (t.year * 12 + t.month) / unit.months; });
  } else if (unit.seconds == kSecondsPerWeek) {
    count = between([](const SqlDateTime& t) { return weekNumber(dayNumber(t)); });
  } else if (unit.seconds == kSecondsPerDay) {
    count = between(dayNumber);
  } else {
    count = (between(dayNumber) * kSecondsPerDay + between(secondOfDay)) / unit.seconds;
  }
  if (!fitsInteger(count, SQL_INTEGER)) failOutOfRange();
  return Value::ofInteger(count);
}

// Months keep the fraction and end on the last day if need be; the smaller units clear the
// fraction. The text of a date alone stays one, so that it still compares with others of its kind;
// so does that of a time, unless days are added to it.
Value add(Call& call) {
  const Value name = call.required(0, SQL_VARCHAR), count = call.argument(1, SQL_INTEGER);
  std::optional<SqlDateTime> t = count.isNull() ? std::nullopt : moment(call, 2);
  if (!t) return Value::null(SQL_TIMESTAMP);
  const Unit& unit = unitNamed(name, call);
  if (!unit.months && !unit.seconds) fail(unit.refusal);
  t = unit.months ? addMonths(*t, count.integer * unit.months)
                  : addSeconds(*t, count.integer * unit.seconds, -t->fraction);
  if (!t) fail(Message::DateArithmetic);
  t->day = std::min(t->day, daysInMonth(t->year, t->month + 1));
  const XoType kept = unit.months || unit.seconds >= kSecondsPerDay ? SQL_DATE : SQL_TIME;
  const bool isKept =
      isText(call.actualType(2)) && dateTimeTypeOf(call.argument(2, SQL_VARCHAR).text()) == kept;
  return copyDateTime(*t, isKept ? kept : SQL_TIMESTAMP, call.arena());
}

constexpr SqlScalarDesc kDateFunctions[] = {
    {"CURDATE", current<SQL_DATE>, SQL_DATE, 0},
    {"CURRENT_DATE", current<SQL_DATE>, SQL_DATE, 0},
    {"CURTIME", current<SQL_TIME>, SQL_TIME, 0},
    {"CURRENT_TIME", current<SQL_TIME>, SQL_TIME, 0},
    {"NOW", current<SQL_TIMESTAMP>, SQL_TIMESTAMP, 0},
    {"CURTIMESTAMP", current<SQL_TIMESTAMP>, SQL_TIMESTAMP, 0},
    {"CURRENT_TIMESTAMP", current<SQL_TIMESTAMP>, SQL_TIMESTAMP, 0},
    {"YEAR", partOf<fieldOf<&SqlDateTime::year>>, SQL_INTEGER, 1, "year"},
    {"MONTH", partOf<fieldOf<&SqlDateTime::month, 1>>, SQL_INTEGER, 1, "month"},
    {"DAYOFMONTH", partOf<fieldOf<&SqlDateTime::day>>, SQL_INTEGER, 1, "dayofmonth"},
    {"HOUR", partOf<fieldOf<&SqlDateTime::hour>>, SQL_INTEGER, 1, "hour"},
    {"MINUTE", partOf<fieldOf<&SqlDateTime::minute>>, SQL_INTEGER, 1, "minute"},
    {"SECOND", partOf<fieldOf<&SqlDateTime::second>>, SQL_INTEGER, 1, "second"},
    {"DAYNAME", partOf<dayName>, SQL_VARCHAR, 1, "dayname"},
    {"MONTHNAME", partOf<monthName>, SQL_VARCHAR, 1, "monthname"},
    {"DAYOFWEEK", partOf<dayOfWeek>, SQL_INTEGER, 1, "dayofweek"},
    {"DAYOFYEAR", partOf<dayOfYear>, SQL_INTEGER, 1, "dayofyear"},
    {"QUARTER", partOf<quarter>, SQL_INTEGER, 1, "quarter"},
    {"WEEK", partOf<week>, SQL_INTEGER, 1, "week"},
    {"DATEDIFF", difference, SQL_INTEGER, 3, "datediff"},
    {"TIMESTAMPDIFF", difference, SQL_INTEGER, 3, "datediff"},
    {"DATEADD", add, kTypeOfThird, 3, "dateadd", kComputed, numbersAt(2)},
    {"TIMESTAMPADD", add, kTypeOfThird, 3, "dateadd", kComputed, numbersAt(2)},
};

}  // namespace

std::span<const SqlScalarDesc> dateFunctions() { return kDateFunctions; }

}  // namespace engine
