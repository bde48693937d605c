// Dates and times as text, and the calendar. The texts that are read:
//
//   literal = date [time] | time [date] | "*"
//   date    = NUMBER (-|/) NUMBER (-|/) NUMBER          year first
//           | MONTH [x] NUMBER [[x] NUMBER]             x: a character without a meaning of its own
//           | NUMBER [x] MONTH [[x] NUMBER]
//   time    = NUMBER : NUMBER [: NUMBER [(.|x) DIGITS]] [AM|PM]
//
// A number that is followed by a colon always begins the time. So these are all the same moment:
//
//   2024-02-29 13:05:09.5      Feb 29, 2024 1:05:09.5 PM      13:05:09,5 29 February 2024
//
// and in "Feb 29 13:05:09" the 13 is no year. A missing year is the current one; "*" is today.
#include "engine/types/date_time.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <ctime>

#include "engine/base/advice.h"
#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

// A text of exactly this length is still read. Spaces around the literal count, too.
constexpr size_t kLongestLiteral = 128;
constexpr int kLastYear = 9999, kMonthsPerYear = 12, kFractionDigits = 9;

// Recursive descent with one token of lookahead: token_ is the current token and rest_ begins
// right behind it. Fields go into the caller's record as they are read, without a range check, so
// a successful parse still needs validateDateTime. The record's fraction must start at 0, and the
// text must outlive the parser, which only holds views of it.
class DateTimeParser {
 public:
  DateTimeParser(std::string_view text, SqlDateTime& result) : rest_(text), result_(result) {
    advance();
  }

  bool parse() {
    bool ok;
    // "*" counts as neither a day nor a year, so parseDateTime fills in the whole date, while
    // dateTimeTypeOf sees no time and answers SQL_DATE.
    if (accept('*')) {
      ok = true;
    } else if (atTime()) {
      ok = time() && (token_ == kEnd || date());
    } else {
      ok = date() && (token_ == kEnd || time());
    }
    return ok && token_ == kEnd;
  }
  bool sawDay() const { return sawDay_; }
  bool sawYear() const { return yearDigits_ > 0; }
  size_t yearDigits() const { return yearDigits_; }
  bool sawTime() const { return sawTime_; }
  // The token at which parsing has stopped.
  std::string_view tokenText() const { return {tokenStart_, rest_.data()}; }

 private:
  // The characters * . - / : are their own tokens.
  enum Token : int { kEnd = 256, kNumber, kMonth, kAm, kPm, kWord, kOther };

  static bool isLetter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
  static bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

  std::string_view takeWhile(bool (*belongs)(char)) {
    const std::string_view run(rest_.begin(),
                               std::find_if_not(rest_.begin(), rest_.end(), belongs));
    rest_.remove_prefix(run.size());
    return run;
  }

  void advance() {
    takeWhile(isSpace);
    tokenStart_ = rest_.data();
    if (rest_.empty()) {
      token_ = kEnd;
    } else if (platform::isDigit(rest_[0])) {
      token_ = kNumber;
      // Other tokens don't reset digits_, so it describes the current token only while that is a
      // kNumber.
      digits_ = takeWhile(platform::isDigit);
      value_ = INT32_MAX;  // stays if the digits are too many, and is then out of every range
      std::from_chars(digits_.begin(), digits_.end(), value_);
    } else if (isLetter(rest_[0])) {
      token_ = wordToken(takeWhile(isLetter));
    } else {
      // No form has a "+", so that "10:20:30+02" isn't taken for a fraction.
      token_ = std::string_view("*.-/:+").find(rest_[0]) == rest_.npos ? +kOther : rest_[0];
      rest_.remove_prefix(1);
    }
  }

  // Three letters tell all months apart, "Mar" from "May" and "Jun" from "Jul", so the first match
  // is the only one. "Ja" becomes a kWord, which no form accepts.
  Token wordToken(std::string_view word) {
    if (platform::equalsIgnoreCase(word, "AM")) return kAm;
    if (platform::equalsIgnoreCase(word, "PM")) return kPm;
    // A month may be cut to three letters or more.
    for (value_ = 1; word.size() >= 3 && value_ <= kMonthsPerYear; ++value_)
      if (platform::startsWithIgnoreCase(kMonthNames[value_ - 1], word)) return kMonth;
    return kWord;
  }

  bool accept(int token, int32_t* value = nullptr) {
    if (token_ != token) return false;
    // Has to come before advance, which overwrites value_ when a number or a month follows.
    if (value) *value = value_;
    advance();
    return true;
  }

  // Looks past the spaces behind the current number without consuming anything. In "Feb 29 13:05"
  // it is true at the 13, so dateNumber refuses it and optionalYear leaves it to time.
  bool atTime() const {
    const auto next = std::find_if_not(rest_.begin(), rest_.end(), isSpace);
    return token_ == kNumber && next != rest_.end() && *next == ':';
  }
  bool dateNumber(int32_t& field) { return !atTime() && accept(kNumber, &field); }
  bool dateSeparator() { return accept('-') || accept('/'); }

  bool date() {
    sawDay_ = true;
    int32_t month = 0;
    // Taken now, because once the separator is accepted digits_ holds the next number: in
    // "2024-02-29" the 2 digits of "02" instead of 4.
    const size_t firstDigits = digits_.size();
    bool ok;
    if (accept(kMonth, &month)) {
      accept(kOther);
      ok = dateNumber(result_.day) && optionalYear();
    } else if (!dateNumber(result_.day)) {
      ok = false;
    } else if (dateSeparator()) {
      // The number that was taken for the day is the year.
      yearDigits_ = firstDigits;
      // In "2024-02-29" the day holds 2024 at first, which has to move before the third number
      // overwrites it with 29.
      result_.year = result_.day;
      ok = dateNumber(month) && dateSeparator() && dateNumber(result_.day);
    } else {
      accept(kOther);
      ok = accept(kMonth, &month) && optionalYear();
    }
    // The record counts months from 0. A written 0 becomes -1 and a 13 becomes 12, and
    // hasValidDate refuses both.
    result_.month = month - 1;
    return ok;
  }

  // A separator promises a year: "Feb 29" is a date, "Feb 29," is not.
  bool optionalYear() {
    const bool separated = accept(kOther);
    const size_t digits = digits_.size();
    if (dateNumber(result_.year)) yearDigits_ = digits;
    // In "Feb 29, 13:05" the comma is consumed, but the 13 begins a time, so the promised year is
    // missing and the text is refused.
    return sawYear() || !separated;
  }

  bool time() {
    sawTime_ = true;
    if (!(accept(kNumber, &result_.hour) && accept(':') && accept(kNumber, &result_.minute)))
      return false;
    const bool hasSeconds = accept(':');
    if (hasSeconds && !accept(kNumber, &result_.second)) return false;
    if (hasSeconds && (accept('.') || accept(kOther))) {
      // Copied before accept, which may already read the next number into digits_, such as the
      // 2024 in "10:20:30,25 2024-02-29".
      const std::string_view digits = digits_;
      if (!accept(kNumber)) return false;
      // Padded or cut to nanoseconds: ".5" is 500,000,000.
      for (size_t i = 0; i < kFractionDigits; ++i)
        result_.fraction = result_.fraction * 10 + (i < digits.size() ? digits[i] - '0' : 0);
    }
    // 12 AM becomes 0, 12 PM stays 12 and 1 PM becomes 13.
    if (accept(kAm)) {
      result_.hour %= 12;
    } else if (accept(kPm)) {
      result_.hour = result_.hour % 12 + 12;
    }
    return true;
  }

  std::string_view rest_;
  SqlDateTime& result_;
  int token_ = kEnd;
  const char* tokenStart_ = nullptr;
  int32_t value_ = 0;
  std::string_view digits_;
  // 0 means that no year was read, as a number has at least one digit. Leading zeros count.
  size_t yearDigits_ = 0;
  bool sawDay_ = false, sawTime_ = false;
};

// Rounds down, for a positive b, where / rounds toward zero: -1 / 86400 is 0 with the remainder
// -1, and so gives -1. A step back from midnight thus lands in the day before.
int64_t floorDivide(int64_t a, int64_t b) { return a / b - (a % b < 0); }

}  // namespace

std::string_view formOf(XoType type) {
  return type == SQL_DATE        ? " Write dates as 2024-05-31."
         : type == SQL_TIMESTAMP ? " Write times as 2024-05-31 13:05:00."
                                 : "";
}

// Judges the form, not the ranges: "2024-13-01" is an SQL_DATE. A text that is too long or can't
// be parsed counts as SQL_TIMESTAMP, and so does "2024-02-29T13:05:09", whose T is a kWord here.
XoType dateTimeTypeOf(std::string_view text) {
  SqlDateTime time{};
  DateTimeParser parser(text, time);
  if (text.size() > kLongestLiteral || !parser.parse()) return SQL_TIMESTAMP;
  return !parser.sawTime() ? SQL_DATE : parser.sawDay() ? SQL_TIMESTAMP : SQL_TIME;
}

Conversion parseDateTime(std::string_view text, SqlDateTime& result, size_t leastYearDigits) {
  if (text.size() > kLongestLiteral) return Conversion::DateTimeTooLong;
  // Python's isoformat() writes 2024-02-29T13:05:09.
  constexpr size_t kEndOfYear = 4, kEndOfDay = 10;
  if (text.size() > kEndOfDay && text[kEndOfYear] == '-' && text[kEndOfDay] == 'T') {
    std::string plain(text);
    plain[kEndOfDay] = ' ';
    // The copy has the same length and no T at that place, so this goes just one level deep.
    return parseDateTime(plain, result, leastYearDigits);
  }
  // What the text leaves out stays 0, which makes a missing time midnight. A negative daylight
  // means unknown, as in tm_isdst. After a failure the record may be partly filled.
  result = {.daylight = -1};
  DateTimeParser parser(text, result);
  if (!parser.parse()) {
    TRACE(TM_DETAIL, "syntax error at or after token <%s>.", parser.tokenText());
    return Conversion::BadDateTime;
  }
  // The digits count as written: for a least number of 4, "0011-12-24" passes and "11/12/24"
  // doesn't.
  if (parser.sawYear() && parser.yearDigits() < leastYearDigits) return Conversion::BadDateTime;
  if (!parser.sawYear()) {
    const SqlDateTime today = currentDateTime();
    TRACE(TM_DETAIL, "Daylight savings:%s", today.daylight > 0 ? "YES" : "NO");
    result.year = today.year;
    if (!parser.sawDay()) result.month = today.month, result.day = today.day;
  }
  // Runs after the gaps are filled, so "Feb 29" is refused when the current year is no leap year.
  if (!validateDateTime(result, SQL_TIMESTAMP)) return Conversion::BadDateTime;
  if (ShortText buffer; verbose(kVerboseDateLiterals)) {
    dump("cvrt_tsmstr2tsmxotm(): TimeStampStr='%s' XoTimeVal='%s':\n", text,
         dateTimeToText(result, SQL_TIMESTAMP, buffer));
  }
  return Conversion::Done;
}

namespace {

bool within(int n, int low, int high) { return n >= low && n <= high; }

bool hasValidDate(const SqlDateTime& t) {
  // The order matters: daysInMonth must only be asked about a month from 1 to 12.
  return within(t.year, 0, kLastYear) && within(t.month, 0, kMonthsPerYear - 1) &&
         within(t.day, 1, daysInMonth(t.year, t.month + 1));
}

// A detail, not an error: a comparison may meet such a value in every row and still succeed.
bool refuseField(const char* field) {
  TRACE(TM_DETAIL, "xo_validate_date_time()  %s field value is out of range", field);
  return false;
}

// The view from dateTimeToText points into the local buffer, so the text has to be copied out.
[[gnu::cold]] std::string timestampText(const SqlDateTime& time) {
  ShortText buffer;
  return std::string(dateTimeToText(time, SQL_TIMESTAMP, buffer));
}

}  // namespace

// For SQL_DATE the time fields may hold anything, and for SQL_TIME the date and the fraction may.
bool validateDateTime(const SqlDateTime& t, XoType type) {
  if (type != SQL_DATE &&
      !(within(t.hour, 0, 23) && within(t.minute, 0, 59) && within(t.second, 0, 59)))
    return refuseField("time(hour/min/sec)");
  if (type == SQL_TIMESTAMP && !within(t.fraction, 0, kNanosecondsPerSecond - 1))
    return refuseField("fractional seconds");
  return type == SQL_TIME || hasValidDate(t) || refuseField("date(day/month/year)");
}

std::string_view dateTimeToText(const SqlDateTime& t, XoType type, ShortText& buffer) {
  char* end = buffer.bytes;
  // Writes n from its last digit to its first, with zeros in front: 5 gives "05" for a width of 2.
  // Digits beyond the width are lost. A `before` of 0 writes no separator.
  auto field = [&](char before, unsigned n, int width) {
    if (before) *end++ = before;
    for (int i = width - 1; i >= 0; --i, n /= 10) end[i] = '0' + n % 10;
    end += width;
  };
  if (type != SQL_TIME) {
    // Not padded: the year 1 gives "1-01-01", which parseDateTime reads by default.
    end = std::to_chars(end, std::end(buffer.bytes), t.year).ptr;
    field('-', t.month + 1u, 2);
    field('-', t.day, 2);
  }
  if (type != SQL_DATE) {
    field(type == SQL_TIME ? 0 : ' ', t.hour, 2);
    field(':', t.minute, 2);
    field(':', t.second, 2);
  }
  // Cut, not rounded: 999,999,999 gives ".999", and a fraction below a millisecond still gives
  // ".000".
  if (type == SQL_TIMESTAMP && t.fraction > 0) field('.', t.fraction / 1'000'000, 3);
  *end = 0;
  return {buffer.bytes, end};
}

SqlDateTime currentDateTime() {
  const time_t now = time(nullptr);
  tm t{};
  localtime_r(&now, &t);
  // A leap second would be no valid time.
  return {std::min(t.tm_sec, 59), t.tm_min,  t.tm_hour, t.tm_mday,  t.tm_mon,
          t.tm_year + 1900,       t.tm_wday, t.tm_yday, t.tm_isdst, 0};
}

int daysInMonth(int year, int month) {
  using namespace std::chrono;
  return unsigned{(std::chrono::year(year) / month / last).day()};
}

int64_t dayNumber(const SqlDateTime& date) {
  using namespace std::chrono;
  return sys_days(year(date.year) / month(date.month + 1u) / day(date.day))
      .time_since_epoch()
      .count();
}

// Day 0 was a Thursday, so 0 gives 4 and -1 gives 3.
int weekdayOf(int64_t dayNumber) {
  using namespace std::chrono;
  return weekday(sys_days(days(dayNumber))).c_encoding();
}

std::optional<SqlDateTime> addSeconds(const SqlDateTime& time, int64_t seconds,
                                      int64_t nanoseconds) {
  using namespace std::chrono;
  nanoseconds += time.fraction;
  // Take 250,000,000 nanoseconds from midnight of 1 March 1900: carried is -1, which leaves a
  // fraction of 750,000,000. The -1 second then makes wholeDays -1 and inDay 86,399, so the result
  // is 28 February, 23:59:59.75.
  const int64_t carried = floorDivide(nanoseconds, kNanosecondsPerSecond);
  seconds += carried + secondOfDay(time);
  const int64_t wholeDays = floorDivide(seconds, kSecondsPerDay);
  const sys_days day{days(dayNumber(time) + wholeDays)};
  // Compared as day counts, before the conversion to a date, because a chrono year ends at 32767.
  if (day < sys_days(year(0) / 1 / 1) || day > sys_days(year(kLastYear) / 12 / 31))
    return std::nullopt;
  const year_month_day date(day);
  const int inDay = seconds - wholeDays * kSecondsPerDay;
  return SqlDateTime{.second = inDay % 60,
                     .minute = inDay / 60 % 60,
                     .hour = inDay / 3600,
                     .day = static_cast<int>(unsigned{date.day()}),
                     .month = static_cast<int>(unsigned{date.month()}) - 1,
                     .year = int{date.year()},
                     .weekday = static_cast<int>(weekday(day).c_encoding()),
                     .yearDay = static_cast<int>((day - sys_days(date.year() / 1 / 1)).count()),
                     .daylight = -1,
                     .fraction = static_cast<int>(nanoseconds - carried * kNanosecondsPerSecond)};
}

std::optional<SqlDateTime> addMonths(const SqlDateTime& time, int64_t months) {
  // Counts the months since January of the year 0. January 2024 less one month is 24,288 - 1 =
  // 24,287, which splits into the year 2023 and the month 11, December.
  months += int64_t{time.year} * kMonthsPerYear + time.month;
  if (months < 0 || months / kMonthsPerYear > kLastYear) return std::nullopt;
  SqlDateTime result = time;
  result.year = months / kMonthsPerYear;
  result.month = months % kMonthsPerYear;
  return result;
}

SqlDateTime arithtsm(const SqlDateTime& time, XoType type, const SqlInterval& interval,
                     bool subtract) {
  TRACE(TM_DETAIL, "arithtsm(): Original datetime:%s", timestampText(time));
  // Subtracting a negative interval adds it.
  const int64_t sign = subtract != interval.negative ? -1 : 1;
  const int64_t months = int64_t{interval.year} * kMonthsPerYear + interval.month;
  // In 64 bits, as 30,000 days are already 2,592,000,000 seconds.
  int64_t seconds =
      ((int64_t{interval.day} * 24 + interval.hour) * 60 + interval.minute) * 60 + interval.second;
  SqlDateTime start = time;
  // A date counts from midnight: 23 hours more stay on the same day, 24 reach the next, and one
  // hour less gives the day before.
  if (type == SQL_DATE) start.hour = start.minute = start.second = start.fraction = 0;
  if (type == SQL_TIME) {  // goes round the clock
    // Of 100,000 hours 16 are left, so the date moves by one day at most.
    seconds %= kSecondsPerDay;
    // The calendar needs some day to step from.
    if (!hasValidDate(start)) start.year = 2000, start.month = 0, start.day = 1;
  }
  // An interval has months or seconds, never both. 31 January plus a month is refused below.
  std::optional<SqlDateTime> result =
      months ? addMonths(start, sign * months)
             : addSeconds(start, sign * seconds, sign * interval.fraction);
  if (!result) fail(Message::DateArithmetic);
  if (!validateDateTime(*result, type)) refuse(Message::InvalidDateTimeLiteral, "MISSING DAY");
  // The step may have left a time of day, such as 23:00 after 23 hours.
  if (type == SQL_DATE) result->hour = result->minute = result->second = result->fraction = 0;
  TRACE(TM_DETAIL, "arithtsm(): New datetime:%s", timestampText(*result));
  return *result;
}

}  // namespace engine
