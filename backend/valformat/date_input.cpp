// Each format has a grammar, which takes its parts off a scanner and gives nothing when they aren't
// there, and an error code. Delimiters are interchangeable, so "4.7.01", "04-JUL-1901" and
// "4 VII 1901" are the same DATE. Before the grammar of a day or a time, the form without
// delimiters is tried, which has error codes of its own.
#include "backend/valformat/date_input.h"

#include "backend/valformat/calendar.h"
#include "backend/valformat/date_scanner.h"
#include "backend/valformat/digits.h"
#include "backend/valformat/settings.h"
#include "platform/text.h"
#include "valformat/texts.h"

namespace valformat {
namespace {

using Value = std::optional<double>;

// Turns the text of a date, a time or a duration into a number of seconds, or into an error code.
// readDateOrTime finds the format's grammar, tries the form without delimiters where the format
// has one, and otherwise lets the grammar take parts off a DateScanner until the text is used up.
// The readers share that scanner, so the order of their calls is the order of the text. An empty
// Value means that a part was absent or out of range, and it travels up to where the error code is
// chosen. readMinutes stands apart, with looser rules and its own codes.
constexpr std::string_view kDateMarks = "-/.,";
constexpr std::string_view kEndsOfRun = " .,:-/";
constexpr size_t kShortRun = 6;  // "311299"
constexpr size_t kLongestName = 9;
constexpr int kLastQuarter = 4, kLastWeek = 53;

// ":" and the decimal character.
std::string_view timeMarks() { return settings().decimal == '.' ? ":." : ":,"; }
// Cut from timeMarks so that the two can't disagree; the decimal character must stay second there.
std::string_view decimalMark() { return timeMarks().substr(1); }

// ---- Days

struct DayFormat {
  int type;
  std::string_view order;  // of day, month and year
  IocvError undelimitedError;
};
constexpr DayFormat kDayFormats[] = {{FMT_DATE, "dmy", IOCV_BAD_UNDELIMITED_DATE},
                                     {FMT_ADATE, "mdy", IOCV_BAD_UNDELIMITED_ADATE},
                                     {FMT_EDATE, "dmy", IOCV_BAD_UNDELIMITED_EDATE},
                                     {FMT_SDATE, "ymd", IOCV_BAD_UNDELIMITED_SDATE},
                                     {FMT_DATETIME, "dmy", IOCV_BAD_UNDELIMITED_DATETIME},
                                     {FMT_YMDHMS, "ymd", IOCV_BAD_YMDHMS}};

// Takes 64 bits so that a type from a C caller is compared without being narrowed. delimitedDay
// and dayAndTime use the result unchecked, so a format that gets either as its grammar needs a row
// in kDayFormats.
const DayFormat* dayFormatOf(int64_t type) {
  const DayFormat* const found = std::ranges::find(kDayFormats, type, &DayFormat::type);
  return found == std::end(kDayFormats) ? nullptr : found;
}

// Collects the parts in whatever order the format has them. The fields are declared as day, month,
// year, which the braced uses such as DayParts{1, number, in.number()} depend on.
struct DayParts {
  Value& operator[](char letter) { return letter == 'd' ? day : letter == 'm' ? month : year; }
  Value value() const {
    const std::optional<long> fullYear = year ? yearOf(*year) : std::nullopt;
    return fullYear && month && day ? dateValue(*fullYear, *month, *day) : std::nullopt;
  }

  Value day, month, year;
};

Value dayOfYear(Value year, Value day) {
  const std::optional<long> fullYear = year ? yearOf(*year) : std::nullopt;
  return fullYear && day ? dateValue(*fullYear, *day) : std::nullopt;
}

// Fewer digits than asked for give nothing, so "199" can't pass for a four-digit year.
Value exactDigits(DateScanner& in, size_t count) {
  const std::string_view digits = in.digits(count);
  return digits.size() == count ? Value(valueOfDigits(digits)) : std::nullopt;
}

Value month(DateScanner& in) {
  const Value number = in.number();
  // A word is tried only when there is no number, so a number out of range isn't given a second
  // chance as a name.
  if (!number) return monthOfWord(in.word());
  return *number >= 1 && *number <= std::size(kMonthNames) ? number : std::nullopt;
}

// Nothing, and nothing is taken, for a text of another form.
std::optional<Reading> undelimitedDay(DateScanner& text, const DayFormat& format) {
  // The work is done on a copy, and `text` moves only once the run is known to be of this form.
  // That leaves the caller free to try the delimited grammar from the same place.
  DateScanner in = text;
  in.delimiter(kEndsOfRun);
  const std::string_view run = in.rest().substr(0, in.rest().find_first_of(kEndsOfRun));
  // The length check also makes run[2] below readable.
  if (run.size() < kShortRun || !isDigit(run[0])) return std::nullopt;

  DateScanner inRun(run);
  DayParts parts;
  // A letter in third place means that the month is spelled, as in "04JUL2001". The year then has
  // two digits if exactly two characters are left, and needs four otherwise.
  if (format.order == "dmy" && !isDigit(run[2])) {
    parts.day = exactDigits(inRun, 2);
    parts.month = monthOfWord(inRun.word());
    parts.year = exactDigits(inRun, inRun.rest().size() == 2 ? 2 : 4);
  } else {
    for (const char part : format.order)
      parts[part] = exactDigits(inRun, part == 'y' && run.size() > kShortRun ? 4 : 2);
  }
  // Moves past what was taken from the run and leaves the remainder to be read next. This happens
  // before the parts are judged, so a bad date counts as read too.
  in.skip(run.size() - inRun.rest().size());
  text = in;
  const Value value = parts.value();
  // In YMDHMS the time may follow directly: of "20010704123000" the date takes eight digits, and
  // "123000" stays for undelimitedTime.
  if (!value || (!inRun.atEnd() && format.type != FMT_YMDHMS)) return format.undelimitedError;
  return *value;
}

Value delimitedDay(DateScanner& in, int type) {
  const std::string_view order = dayFormatOf(type)->order;
  DayParts parts;
  for (const char part : order) {
    // A delimiter is required between parts but not before the first one.
    if (part != order[0] && !in.delimiter(kDateMarks)) return std::nullopt;
    parts[part] = part == 'm' ? month(in) : in.number();
  }
  return parts.value();
}

Value julianDay(DateScanner& in, int) {
  constexpr size_t kDayDigits = 3;
  const auto isYear = [](size_t digits) { return digits == 2 || digits == 4; };
  const std::string_view digits = in.digits();
  // With a delimiter the year stands alone, as in "2001/185". Otherwise the last three digits are
  // the day: "2001185" splits into 2001 and 185.
  if (isYear(digits.size()) && in.mark(kDateMarks))
    return dayOfYear(valueOfDigits(digits), in.number());
  // Fewer than three digits wrap round to a huge size_t, which isYear then refuses.
  const size_t yearDigits = digits.size() - kDayDigits;
  if (!isYear(yearDigits)) return std::nullopt;
  return dayOfYear(valueOfDigits(digits.substr(0, yearDigits)),
                   valueOfDigits(digits.substr(yearDigits)));
}

Value monthAndYear(DateScanner& in, int) {
  const Value number = month(in);
  // The date is the first day of the month.
  return in.delimiter(kDateMarks) ? DayParts{1, number, in.number()}.value() : std::nullopt;
}

Value quarterAndYear(DateScanner& in, int) {
  // A missing number becomes 0 and fails the range check with the others.
  const double quarter = in.number().value_or(0);
  if (quarter < 1 || quarter > kLastQuarter || !in.keyword("Q")) return std::nullopt;
  // The first day of the quarter: quarter 3 gives month (3 - 1) * 3 + 1 = 7.
  return DayParts{1, (quarter - 1) * kMonthsPerQuarter + 1, in.number()}.value();
}

Value weekAndYear(DateScanner& in, int) {
  const double week = in.number().value_or(0);
  if (week < 1 || week > kLastWeek || !in.keyword("WK")) return std::nullopt;
  // Weeks are counted from the first of January, whatever its weekday. Week 27 starts on day 26 *
  // 7 + 1 = 183, and week 53 on day 365, which every year has.
  return dayOfYear(in.number(), (week - 1) * kDaysPerWeek + 1);
}

Value nameAlone(DateScanner& in, int type) {
  // Looks ahead on a copy of the scanner, so that the word is still there for the real reading.
  if (DateScanner(in).word().size() > kLongestName) return std::nullopt;
  return type == FMT_MONTH ? month(in) : weekdayOfWord(in.word());
}

// ---- Times

Value secondsOf(Value hours, Value minutes, Value seconds, std::string_view fraction) {
  // Hours have no upper limit here, because a TIME may exceed a day. Callers that want a time of
  // day check them.
  if (!hours || !minutes || !seconds || *minutes >= kMinutesPerHour ||
      *seconds >= kSecondsPerMinute)
    return std::nullopt;
  // The number of digits places the decimal point, so "5" adds 0.5 and "05" adds 0.05.
  return *hours * kSecondsPerHour + *minutes * kSecondsPerMinute + *seconds +
         valueOfDigits(fraction, long(fraction.size()));
}

// Takes all of the text, or gives nothing and takes nothing.
std::optional<Reading> undelimitedTime(DateScanner& text) {
  constexpr size_t kShortestTime = 4;
  DateScanner in(withoutBlanks(text.rest()));
  in.keyword("T");
  const std::string_view time = in.rest();
  // Only what precedes the decimal character counts towards the length. A colon or a blank inside
  // shows that the time is delimited, and it is left to delimitedTime.
  if (time.substr(0, time.find(settings().decimal)).size() < kShortestTime ||
      time.find_first_of(": ") != time.npos)
    return std::nullopt;
  // The pointers can be subtracted because `in` views the same characters as `text`. The
  // difference includes the blanks and the "T" passed over.
  text.skip(time.data() + time.size() - text.rest().data());

  const Value hours = exactDigits(in, 2);
  const Value minutes = exactDigits(in, 2);
  // "1230" has no seconds and gives 45000, and "123015.5" gives 45015.5. In "1230.5" the seconds
  // aren't two digits, so it is an error. The parts are read in separate statements since C++
  // doesn't fix the order in which arguments are evaluated.
  const Value seconds = in.atEnd() ? 0 : exactDigits(in, 2);
  const Value value = secondsOf(hours, minutes, seconds, in.mark(decimalMark()) ? in.digits() : "");
  if (!value || *hours >= kHoursPerDay || !in.atEnd()) return IOCV_BAD_UNDELIMITED_TIME;
  return *value;
}

// -1 or 1.
int sign(DateScanner& in) {
  if (in.mark("-")) return -1;
  in.mark("+");
  return 1;
}

Value delimitedTime(DateScanner& in, int type) {
  in.keyword("T");
  const int direction = sign(in);
  const Value hours = in.number();
  // In all but TIME this is a time of day.
  if (!hours || (type != FMT_TIME && (*hours >= kHoursPerDay || direction < 0)))
    return std::nullopt;
  if (!in.delimiter(timeMarks())) return std::nullopt;
  const Value minutes = in.number();
  // Blanks announce seconds only if something follows them, so "12:30 " is complete, whereas a
  // mark commits the text to having seconds.
  const bool hasSeconds = in.mark(timeMarks()) || (in.blanks() && !in.atEnd());
  const Value seconds = hasSeconds ? in.number() : 0;
  const Value value = secondsOf(hours, minutes, seconds, in.mark(timeMarks()) ? in.digits() : "");
  // The sign is applied to the whole sum, so "-1:30" is -5400 and not -1800.
  return value ? Value(direction * *value) : std::nullopt;
}

// Drops the specific code of an undelimited part, so that DATETIME, YMDHMS and DTIME report the
// code of their own grammar.
Value valueOf(const Reading& reading) {
  return reading.error ? std::nullopt : Value(reading.value);
}

// The seconds of `start` and of the time of day that follows it.
Value plusTimeOfDay(Value start, DateScanner& in, int type) {
  in.blanks();
  const std::optional<Reading> undelimited = undelimitedTime(in);
  const Value time = undelimited ? valueOf(*undelimited) : delimitedTime(in, type);
  return start && time ? Value(*start + *time) : std::nullopt;
}

Value daysAndTime(DateScanner& in, int type) {
  // The sign belongs to days and time together: "-1 02:00" is -(86400 + 7200) = -93600. A second
  // sign before the time is refused by delimitedTime if it is a minus.
  const int direction = sign(in);
  const Value days = in.number();
  if (!days || !in.delimiter(":")) return std::nullopt;
  const Value value = plusTimeOfDay(*days * kSecondsPerDay, in, type);
  return value ? Value(direction * *value) : std::nullopt;
}

// DTIME writes 0 days as two blanks, and "  01:02:03" must not come back as a day and two hours.
bool hasBlankDays(std::string_view text) {
  constexpr std::string_view kClock = "99:99:99";
  constexpr size_t kWithoutSeconds = 5;
  // After the blanks and a minus, just "99:99:99", with or without a fraction, or a bare "99:99"
  // qualifies. "  01:02:03" is then read as 3723 seconds, where the grammar of DTIME would find 1
  // day and 2:03, or 93780.
  if (!text.starts_with("  ")) return false;
  text = withoutBlanks(text);
  text.remove_prefix(text.starts_with('-'));
  const std::string_view clock = text.substr(0, text.find(settings().decimal));
  const auto fits = [](char seen, char wanted) {
    return wanted == '9' ? isDigit(seen) : seen == wanted;
  };
  // The shape is compared first, so the two characters taken for the hours are known to be digits.
  // From 24 up they are left to be read as days.
  return std::ranges::equal(
             clock,
             kClock.substr(0, text.size() == kWithoutSeconds ? kWithoutSeconds : kClock.size()),
             fits) &&
         valueOfDigits(clock.substr(0, 2)) < kHoursPerDay;
}

Value dayAndTime(DateScanner& in, int type) {
  const std::optional<Reading> undelimited = undelimitedDay(in, *dayFormatOf(type));
  return plusTimeOfDay(undelimited ? valueOf(*undelimited) : delimitedDay(in, type), in, type);
}

// ---- The formats

struct Grammar {
  int type;
  Value (*read)(DateScanner& in, int type);
  IocvError error;
};
constexpr Grammar kGrammars[] = {
    {FMT_DATE, delimitedDay, IOCV_BAD_DATE},       {FMT_ADATE, delimitedDay, IOCV_BAD_ADATE},
    {FMT_EDATE, delimitedDay, IOCV_BAD_EDATE},     {FMT_SDATE, delimitedDay, IOCV_BAD_SDATE},
    {FMT_JDATE, julianDay, IOCV_BAD_JDATE},        {FMT_MOYR, monthAndYear, IOCV_BAD_MOYR},
    {FMT_QYR, quarterAndYear, IOCV_BAD_QYR},       {FMT_WKYR, weekAndYear, IOCV_BAD_WKYR},
    {FMT_MONTH, nameAlone, IOCV_BAD_MONTH},        {FMT_WKDAY, nameAlone, IOCV_BAD_WKDAY},
    {FMT_TIME, delimitedTime, IOCV_BAD_TIME},      {FMT_DTIME, daysAndTime, IOCV_BAD_DTIME},
    {FMT_DATETIME, dayAndTime, IOCV_BAD_DATETIME}, {FMT_YMDHMS, dayAndTime, IOCV_BAD_YMDHMS}};

// The C routines' view of an undelimited reader.
template <typename Read>
int64_t readUndelimited(const char* text, int64_t position, int64_t length, double* result,
                        int64_t* charactersRead, int64_t* error, Read read) {
  // Positions count from 1. IOCV_FALSE means that there is no undelimited form here, and the
  // outputs stay untouched; a malformed one gives IOCV_TRUE with its code in *error.
  if (position < 1 || length < 1) return IOCV_FALSE;
  DateScanner in({text + position - 1, size_t(length)});
  const std::optional<Reading> reading = read(in);
  if (!reading) return IOCV_FALSE;
  *error = reading->store(result);
  *charactersRead = length - std::ssize(in.rest());
  return IOCV_TRUE;
}

}  // namespace

Reading readDateOrTime(std::string_view text, Format format) {
  DateScanner in(text);
  if (in.atEnd()) return {};
  // The result of the search is used unchecked, so format.type must have a row in kGrammars.
  const Grammar& grammar = *std::ranges::find(kGrammars, format.type, &Grammar::type);
  std::optional<Reading> undelimited;
  if (grammar.read == delimitedDay) undelimited = undelimitedDay(in, *dayFormatOf(format.type));
  if (grammar.read == delimitedTime) undelimited = undelimitedTime(in);
  // An undelimited reading is final even if it is an error. The grammar gets its turn only when
  // the form didn't apply, and then the scanner hasn't moved.
  if (undelimited) return *undelimited;
  const Value value = format.type == FMT_DTIME && hasBlankDays(text)
                          ? delimitedTime(in, FMT_TIME)
                          : grammar.read(in, format.type);
  // A long enough run of digits can overflow to infinity, which is refused here, as is text that
  // the grammar left over.
  if (!value || !std::isfinite(*value) || !in.atEnd()) return grammar.error;
  return *value;
}

// Any character but a digit separates: "12:34.5" and "12m34s5" are the same.
Reading readMinutes(std::string_view text, Format) {
  constexpr size_t kShortestText = 3, kShortestRun = 4, kSecondsDigits = 2;
  text = platform::trim(text, " \t\n");
  if (text.size() < kShortestText) return IOCV_MTIME_TOO_SHORT;
  const bool isNegative = text.starts_with('-');
  DateScanner in(text.substr(isNegative || text.starts_with('+')));
  const auto nextRun = [&in] {
    // Skips one character if there is one, whatever it is, which is why two separators in a row
    // enclose an empty run.
    in.skip(!in.rest().empty());
    return in.digits();
  };

  std::string_view minutes = in.digits(), seconds, fraction;
  if (in.rest().empty() && minutes.size() < kShortestRun) return IOCV_MTIME_TOO_FEW_DIGITS;
  // A lone decimal character followed by digits doesn't end the minutes. "1234.5" is one run with
  // a fraction, while "12.34.5" has a second separator and is taken apart at both.
  const bool isOneRun = in.rest().empty() || (in.rest()[0] == settings().localeDecimal &&
                                              isAllDigits(in.rest().substr(1)));
  if (isOneRun) {
    // The last two digits are the seconds: "1234" gives 12 and 34, so 754. A shorter run, as in
    // "5.5", is seconds entirely.
    seconds = minutes.substr(minutes.size() - std::min(minutes.size(), kSecondsDigits));
    minutes.remove_suffix(seconds.size());
  } else {
    seconds = nextRun();
  }
  fraction = nextRun();
  if (!in.rest().empty()) return IOCV_MTIME_BAD_FRACTION;
  // A text such as "-::" gets this far with three empty runs.
  if (std::ranges::none_of(text, isDigit)) return IOCV_MTIME_TOO_FEW_DIGITS;

  // Seconds aren't limited to 59, so "12:75" gives 720 + 75 = 795.
  const double value = valueOfDigits(minutes) * kSecondsPerMinute + valueOfDigits(seconds) +
                       valueOfDigits(fraction, long(fraction.size()));
  if (std::isinf(value)) return IOCV_EXPONENT_OUT_OF_RANGE;
  return isNegative ? -value : value;
}

}  // namespace valformat

using namespace valformat;

int64_t OBIDATENODLMT(const char* text, const int64_t* position, const int64_t* width,
                      const int64_t* type, double* result, int64_t* charactersRead,
                      int64_t* error) {
  const DayFormat* const format = dayFormatOf(*type);
  if (!format) return IOCV_FALSE;
  return readUndelimited(text, *position, *width, result, charactersRead, error,
                         [=](DateScanner& in) { return undelimitedDay(in, *format); });
}

int64_t OBITIMENODLMT(const char* text, const int64_t* position, const int64_t* end, double* result,
                      int64_t* charactersRead, int64_t* error) {
  if (*position < 1 || *end < *position) return IOCV_FALSE;
  // The end is included: position 3 and end 6 make four characters.
  return readUndelimited(text, *position, *end - *position + 1, result, charactersRead, error,
                         undelimitedTime);
}

OBS mTimeInput::convertTimeStringToObs(std::string_view text, int decimals, long& error) {
  OBS cell;
  error = readMinutes(text, {FMT_MTIME, decimals}).store(&cell);
  return cell;
}
