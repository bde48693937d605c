// Intervals. A code stands for a run of fields, from a leading one, which may be of any size, to a
// last one; everything else about a field is a row of one table.
#include "odbc/framework/conversion/intervals.h"

#include <charconv>

#include "odbc/framework/conversion/date_time.h"
#include "odbc/framework/conversion/digits.h"

namespace odbc {
namespace {

// Reads, writes and converts SQL intervals, all by walking the same run of fields from the leading
// one to the last. A code is first turned into such a run, whose indices then pick both the row of
// constants and the member of the ODBC structure. Year-month and day-time fields never mix,
// because their units are months in one family and seconds in the other. Nanoseconds travel beside
// the fields and count only where the run ends in seconds. The order of the enumerators matters:
// it matches the single-field codes, the table rows and the comparisons with `kMonth`.
enum FieldIndex { kYear, kMonth, kDay, kHour, kMinute, kSecond };

struct IntervalField {
  std::string_view name;
  char separator;  // before it, unless it leads
  uint32_t limit;  // that it stays below, unless it leads
  uint32_t units;  // months or seconds in one of it
};
constexpr IntervalField kIntervalFields[] = {{"YEAR", 0, 0, 12},      {"MONTH", '-', 12, 1},
                                             {"DAY", 0, 0, 86400},    {"HOUR", ' ', 24, 3600},
                                             {"MINUTE", ':', 60, 60}, {"SECOND", ':', 60, 1}};

// Both ends are included; a single field has `first` equal to `last`.
struct FieldRun {
  int first, last;
};
// There is no range check, so a code that comes from outside must be checked first. The rows
// follow the numeric order of the codes from SQL_CODE_YEAR_TO_MONTH on.
FieldRun fieldsOfCode(int code) {
  constexpr FieldRun kRuns[] = {{kYear, kMonth},   {kDay, kHour},    {kDay, kMinute},
                                {kDay, kSecond},   {kHour, kMinute}, {kHour, kSecond},
                                {kMinute, kSecond}};
  return isSingleFieldInterval(code) ? FieldRun{code - SQL_CODE_YEAR, code - SQL_CODE_YEAR}
                                     : kRuns[code - SQL_CODE_YEAR_TO_MONTH];
}

// A template, so that a const interval gives a const reference and a mutable one can be written
// through. The two structures share storage in a union, so an index must belong to the family that
// the interval holds.
template <class AnyInterval>
auto& fieldOf(AnyInterval& interval, int index) {
  auto& yearMonth = interval.intval.year_month;
  auto& daySecond = interval.intval.day_second;
  switch (index) {
    case kYear: return yearMonth.year;
    case kMonth: return yearMonth.month;
    case kDay: return daySecond.day;
    case kHour: return daySecond.hour;
    case kMinute: return daySecond.minute;
    default: return daySecond.second;
  }
}

// A run without seconds answers zero and leaves the member unread, as an application needn't have
// set it.
uint32_t fractionOf(const Interval& interval, FieldRun run) {
  return run.last == kSecond ? interval.intval.day_second.fraction : 0;
}

// Clears the whole union, so fields outside the code's run read as zero.
Interval emptyInterval(int code, bool negative) {
  Interval interval;
  std::memset(&interval, 0, sizeof interval);
  interval.interval_type = static_cast<SQLINTERVAL>(code);
  interval.interval_sign = negative;
  return interval;
}

// Leaves the text as it was when the character isn't there.
bool take(std::string_view& text, char expected) {
  const bool found = text.starts_with(expected);
  text.remove_prefix(found);
  return found;
}

std::string_view takeDigits(std::string_view& text) {
  const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
  text.remove_prefix(digits.size());
  return digits;
}

}  // namespace

std::optional<Interval> baseParseIntervalText(int code, std::string_view text) {
  const size_t quote = text.find('\'');
  if (quote == text.npos) return refuse(SqlState::k22018);
  text.remove_prefix(quote + 1);
  Interval interval = emptyInterval(code, !take(text, '+') && take(text, '-'));
  const FieldRun run = fieldsOfCode(code);
  for (int index = run.first; index <= run.last; ++index) {
    const IntervalField& field = kIntervalFields[index];
    const bool leads = index == run.first;
    // A blank isn't demanded here, since the trimming below skips it. In '34' for DAY TO HOUR the
    // day takes both digits, and the hour then fails for want of any.
    if (!leads && field.separator != ' ' && !take(text, field.separator)) {
      return refuse(SqlState::k22018);
    }
    text = kvTrimLeft(text);
    // Seconds alone may start at the point: '.5' leaves the field at zero and goes on to the
    // fraction.
    if (code == SQL_CODE_SECOND && text.starts_with('.')) break;
    const std::string_view digits = takeDigits(text);
    auto& value = fieldOf(interval, index);
    // No digits at all, or a value beyond 32 bits, ends here.
    if (std::from_chars(digits.begin(), digits.end(), value).ec != std::errc()) {
      return refuse(SqlState::k22018);
    }
    if (!leads && value >= field.limit) return refuse(SqlState::k22015);
  }
  if (run.last == kSecond && take(text, '.')) {
    const std::string_view digits = takeDigits(text);
    if (digits.size() > kMaxFractionDigits) return refuse(SqlState::k22018);
    interval.intval.day_second.fraction = nanosecondsOf(digits);
  }
  if (!kvTrimLeft(text).starts_with('\'')) return refuse(SqlState::k22018);
  return interval;
}

std::optional<size_t> baseFormatIntervalLiteral(int code, const Interval& interval,
                                                int64_t columnSize, int secondsPrecision,
                                                std::span<char, kMaxIntervalLiteral> text) {
  const auto type = loadValue<int32_t>(&interval.interval_type);  // the application's: any number
  if (type < SQL_CODE_YEAR || type > SQL_CODE_MINUTE_TO_SECOND) return refuse(SqlState::kHY000);
  const FieldRun run = fieldsOfCode(code), named = fieldsOfCode(type);
  // The leading field has what is left of the column size after the further fields, each a
  // separator and two digits, and the fraction. With a size of 15 and three digits of fraction:
  //
  //   INTERVAL '3 4:5:6.500' DAY(2) TO SECOND(3)
  int64_t precision = columnSize - 3 * (named.last - named.first);
  if (named.last == kSecond && named.first != kSecond && secondsPrecision > 0) {
    precision -= secondsPrecision + 1;
  }

  char* end = text.data();
  const auto put = [&end](std::string_view part) { end += part.copy(end, part.size()); };
  const auto putNumber = [&](int64_t number) { end = std::to_chars(end, end + 20, number).ptr; };
  put(interval.interval_sign == SQL_TRUE ? "INTERVAL '-" : "INTERVAL '");
  const char* leading = end;
  putNumber(fieldOf(interval, run.first));
  // With too small a column size the precision is zero or negative, and this refuses it too. A
  // negative `secondsPrecision` must stop here, before it serves as a position in the fraction.
  if (end - leading > precision || secondsPrecision < 0) return refuse(SqlState::k22015);
  for (int index = run.first + 1; index <= run.last; ++index) {
    if (fieldOf(interval, index) >= kIntervalFields[index].limit) return refuse(SqlState::k22015);
    *end++ = kIntervalFields[index].separator;
    putNumber(fieldOf(interval, index));
  }
  if (run.last == kSecond) {
    char digits[kMaxFractionDigits];
    const std::string_view fraction(
        digits, writePaddedField(digits, fractionOf(interval, run), sizeof digits));
    // Asterisks mean a fraction of a whole second or more. Digits are never dropped silently: with
    // a precision of 3, 500000000 gives "500", but 500100000 is refused.
    if (digits[0] == '*' || fraction.find_first_not_of('0', secondsPrecision) != fraction.npos) {
      return refuse(SqlState::k22015);
    }
    put(".");
    put(fraction.substr(0, secondsPrecision));
  }

  put("' ");
  put(kIntervalFields[named.first].name);
  put("(");
  putNumber(precision);
  if (named.first != named.last) {
    put(") TO ");
    put(kIntervalFields[named.last].name);
  }
  if (named.last == kSecond) {
    // Seconds alone hold both precisions in one pair of parentheses, as in SECOND(2,3).
    put(named.first == kSecond ? "," : "(");
    putNumber(secondsPrecision);
  }
  if (named.first == named.last || named.last == kSecond) put(")");
  return end - text.data();
}

std::optional<Interval> baseConvertInterval(int fromCode, const Interval& from, int toCode) {
  const FieldRun source = fieldsOfCode(fromCode), target = fieldsOfCode(toCode);
  if ((source.first <= kMonth) != (target.first <= kMonth)) return refuse(SqlState::k07006);
  // By way of a total of months or seconds: 1 day, 2 hours and 30 minutes are 26 hours, with a
  // warning for the rest.
  uint64_t total = 0;
  for (int index = source.first; index <= source.last; ++index) {
    // Widened before the multiplication: the largest day count in seconds is far beyond 32 bits.
    total += uint64_t{fieldOf(from, index)} * kIntervalFields[index].units;
  }
  Interval to = emptyInterval(toCode, from.interval_sign == SQL_TRUE);
  for (int index = target.first; index <= target.last; ++index) {
    const uint64_t value = total / kIntervalFields[index].units;
    // Only the leading field can get this large, as the remainder keeps the later ones below their
    // limits. 100000 days are 8640000000 seconds, too many for SECOND.
    if (value > UINT32_MAX) return refuse(SqlState::k22015);
    fieldOf(to, index) = value;
    total %= kIntervalFields[index].units;
  }
  const uint32_t fraction = fractionOf(from, source);
  if (target.last == kSecond) to.intval.day_second.fraction = fraction;
  // What the target can't hold is dropped with a warning, be it whole units or the fraction.
  if (total != 0 || fractionOf(to, target) != fraction) basePostWarning(SqlState::k01S07);
  return to;
}

// Meant for a code of one field, as only the leading one is counted. 6.5 seconds become 6500000000
// with a scale of 9.
BaseDigitRecord numberOfInterval(int code, const Interval& interval) {
  const FieldRun run = fieldsOfCode(code);
  const UInt128 whole = fieldOf(interval, run.first);
  return digitsOfInteger(whole * kNanosecondsPerSecond + fractionOf(interval, run),
                         interval.interval_sign == SQL_TRUE, kMaxFractionDigits);
}

std::optional<Interval> intervalOfNumber(int code, const BaseDigitRecord& number) {
  const auto whole = scaledMagnitude(number, 0);
  if (!whole || *whole > UINT32_MAX) return refuse(SqlState::k22015);
  Interval interval = emptyInterval(code, number.negative);
  fieldOf(interval, fieldsOfCode(code).first) = *whole;
  const int scale = code == SQL_CODE_SECOND ? kMaxFractionDigits : 0;
  if (scale > 0) {
    // The optional surely holds a value: the whole part is within 32 bits, so nine more digits
    // stay far below 128. For 6.5 the remainder of 6500000000 is 500000000.
    interval.intval.day_second.fraction = *scaledMagnitude(number, scale) % kNanosecondsPerSecond;
  }
  // The cut is made on a copy, just to learn whether digits were lost: 2.5 as DAY gives 2 and the
  // warning.
  if (BaseDigitRecord cut = number; cutToScale(cut, scale)) basePostWarning(SqlState::k01S07);
  return interval;
}

}  // namespace odbc
