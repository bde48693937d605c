// A date is written by a layout, in which a lower-case letter stands for a part:
//
//   d m w    day, month and week, in two digits     n  the month's abbreviation
//   q        the quarter                            j  the day of the year, in three digits
//   y        the year, in two or four digits        h i s  hour, minute and second
//
// So "d-n-y" gives "04-JUL-2001". Every other character stands for itself.
#include "backend/valformat/date_output.h"

#include <span>

#include "backend/valformat/calendar.h"
#include "backend/valformat/digits.h"
#include "backend/valformat/settings.h"
#include "jnibridge/jnibridge.h"
#include "valformat/texts.h"

namespace valformat {
namespace {

// Writes dates, times and durations into fields of fixed width, mostly from the right end to the
// left through a Backwards cursor. The writers first deal with values that have nothing to show,
// then fit the form to the width by dropping decimals, seconds or digits of the year, and fill the
// field with stars or the like through overflow() when even the shortest form is too wide. Dates
// go through a Moment and a layout, durations through Duration, which gives up its units from the
// smallest. An overflow still returns IOCV_OK, since the value itself isn't at fault.
constexpr int kLongYear = 4, kShortYear = 2;
constexpr int kClockPart = 3;  // as ":59"
constexpr int kWeekdayOfDayZero = 4;

struct Layout {
  std::string_view parts;
  // The width has to agree with the parts, as writeDate places the end of the text by it: "d-n-y"
  // is 2 + 1 + 3 + 1 + 4 = 11.
  int width;  // with a long year
};

constexpr Layout layoutOf(int type) {
  switch (type) {
    case FMT_ADATE: return {"m/d/y", 10};
    case FMT_EDATE: return {"d.m.y", 10};
    case FMT_SDATE: return {"y/m/d", 10};
    case FMT_JDATE: return {"yj", 7};
    case FMT_MOYR: return {"n y", 8};
    case FMT_QYR: return {"q Q y", 8};
    case FMT_WKYR: return {"w WK y", 10};
    default: return {"d-n-y", 11};
  }
}

// Both from the longest to the shortest.
constexpr Layout kDateTimeLayouts[] = {
    {"d-n-y h:i:s", 20}, {"d-n-y h:i", 17}, {"d-n-y h", 14}, {"d-n-y", 11}};
// Here the parts are patterns for the Java formatter. They must not reach putDate, which gives the
// letters other meanings.
constexpr Layout kJavaPatterns[] = {{"yyyy-MM-dd HH:mm:ss", 19},
                                    {"yyyy-MM-dd HH:mm", 16},
                                    {"yyyy-MM-dd HH", 13},
                                    {"yyyy-MM-dd", 10},
                                    {"yyyyMMdd", 8}};

const Layout& longestWithin(std::span<const Layout> layouts, int width) {
  // The first that fits is the longest, given the order of the tables. The result isn't checked,
  // so callers make sure beforehand that the last layout fits.
  return *std::ranges::find_if(layouts, [=](const Layout& each) { return each.width <= width; });
}

// The cursor is passed by value, so the caller's own doesn't move; whatever stands to the right of
// the date has to be written before.
void putDate(Backwards out, std::string_view parts, const Moment& moment, int yearDigits) {
  const auto put = [&out](long number, int count) {
    Digits digits(number);
    // Keeps the last digits, so with a count of 2 the year 2001 becomes "01".
    out.putLast(digits, count);
  };
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
    switch (*part) {
      case 'd': put(moment.date.day, 2); break;
      case 'm': put(moment.date.month, 2); break;
      // Counts weeks from the first of January, as weekAndYear reads them: day 185 is in week 184
      // / 7 + 1 = 27.
      case 'w': put((moment.dayOfYear() - 1) / kDaysPerWeek + 1, 2); break;
      case 'n': out.put(kMonthNames[moment.date.month - 1].substr(0, kMonthAbbreviation)); break;
      case 'q': put((moment.date.month - 1) / kMonthsPerQuarter + 1, 1); break;
      case 'j': put(moment.dayOfYear(), 3); break;
      case 'y': put(moment.date.year, yearDigits); break;
      case 'h': put(moment.hour, 2); break;
      case 'i': put(moment.minute, 2); break;
      case 's': put(moment.second, 2); break;
      default: out.put(*part);
    }
  }
}

// Fills the field, and says so, for a value that has no date to show.
std::optional<IocvError> showNoDate(double value, int decimals, Field field) {
  // Missing values are sorted out before the comparisons, which would otherwise treat them as
  // dates.
  if (isMissing(value)) {
    field.showMissing(decimals);
    return IOCV_OK;
  }
  if (value < kFirstDate) {
    field.showMissing();
    return IOCV_BEFORE_CALENDAR;
  }
  // Nothing returned means that the field is untouched and the caller has a date to write.
  if (value < kWritableDatesEnd) return std::nullopt;
  field.overflow();
  return IOCV_OK;
}

void putRoundedFraction(Backwards& out, double seconds, int decimals) {
  // Callers pass what room is left, which may be negative; then not even the decimal character is
  // written.
  if (decimals <= 0) return;
  Digits digits = Digits::roundedInFull(seconds, decimals);
  out.putLast(digits, decimals);
  const bool hasReachedSecond = seconds > std::floor(seconds) && digits.value() > seconds;
  if (hasReachedSecond) std::fill_n(out.start(), decimals, '9');
  // The mark is written last, so that start() above still points at the first digit of the
  // fraction.
  out.put(settings().decimal);
}

void putCutFraction(Backwards& out, double seconds, int decimals) {
  // Writes no mark, unlike putRoundedFraction; the callers add a "." themselves.
  Digits digits = Digits::cut(seconds, decimals);
  out.putLast(digits, decimals);
}

// A length of time that is taken apart from its smallest unit.
class Duration {
 public:
  Duration(double value, int decimals)
      : rest_(truncatedWhole(std::abs(value), decimals)),
        seconds_(std::max(std::abs(value), rest_)) {}

  double seconds() const { return seconds_; }  // of the whole duration, with their fraction
  Digits rest() const { return Digits::rounded(rest_); }
  // Units must be taken in ascending order, as the rest is then counted in the next unit. 3723
  // gives 3 seconds and leaves 62 minutes, which give 2 and leave 1 hour.
  Digits take(int unitsPerNext) {
    const double part = std::fmod(rest_, unitsPerNext);
    rest_ = std::floor((rest_ - part) / unitsPerNext);
    return Digits(uint64_t(part));
  }

 private:
  // Has to stay declared before seconds_, whose initializer reads it. Should truncatedWhole give
  // more than the value, seconds_ follows it, so that the fraction fits the whole seconds shown.
  double rest_;
  const double seconds_;
};

void putWholeDays(double value, Field field) {
  const Digits days = Digits::rounded(std::abs(value) / kSecondsPerDay);
  // Days that round to 0 get no minus. The blanks to the left are already there, since
  // writeDuration fills the field before it calls this.
  const bool hasSign = value < 0 && !days.isZero();
  if (days.count() + hasSign > field.width) return field.overflow();
  Backwards out(field.end());
  out.putAll(days);
  if (hasSign) out.put('-');
}

// Empty when Java can't be had or fails.
std::string textFromJava(double value, std::string_view pattern) try {
  return customFormatter().convertDate(value, std::string(pattern));
} catch (JNIException* exception) {
  // The exception is thrown as a pointer, so whoever catches it has to free it.
  delete exception;
  return {};
}

}  // namespace

IocvError writeDate(double value, Format format, Field field) {
  if (const auto outcome = showNoDate(value, 0, field)) return *outcome;
  const Moment moment(value);
  const Layout layout = layoutOf(format.type);
  // A DATE in a field of 10 gets a two-digit year and takes 11 - 4 + 2 = 9 characters. Below 9 it
  // overflows, and so does a year that two digits can't express.
  const int yearDigits = field.width >= layout.width ? kLongYear : kShortYear;
  const int length = layout.width - kLongYear + yearDigits;
  if (length > field.width || (yearDigits == kShortYear && !hasTwoDigitForm(moment.date.year))) {
    field.overflow();
  } else {
    field.fill(' ');
    // The cursor starts at the end of the text, not of the field, which puts the date at the left
    // with the blanks after it.
    putDate(Backwards(field.text + length), layout.parts, moment, yearDigits);
  }
  return IOCV_OK;
}

IocvError writeDateTime(double value, Format format, Field field) {
  if (const auto outcome = showNoDate(value, format.decimals, field)) return *outcome;
  // From here on the width is at least 12, so longestWithin below is sure to find a layout.
  if (field.width <= layoutOf(FMT_DATE).width) return writeDate(value, {FMT_DATE, 0}, field);
  field.fill(' ');
  Backwards out(field.end());
  putRoundedFraction(out, value,
                     std::min(format.decimals, field.width - kDateTimeLayouts[0].width - 1));
  putDate(out, longestWithin(kDateTimeLayouts, field.width).parts, Moment(value), kLongYear);
  return IOCV_OK;
}

IocvError writeName(double value, Format format, Field field) {
  using Names = std::span<const std::string_view>;
  const bool isWeekday = format.type == FMT_WKDAY;
  const Names names = isWeekday ? Names(kWeekdayNames) : Names(kMonthNames);
  // Here a value below kFirstDate isn't refused unless it is negative, because small numbers stand
  // for names directly.
  if (isMissing(value) || value < 0) {
    field.showMissing();
    return isMissing(value) ? IOCV_OK : IOCV_BEFORE_CALENDAR;
  }
  if (!Moment::exists(value)) {
    field.overflow();
    return IOCV_OK;
  }
  const Moment moment(value);
  // Below kFirstDate the whole part is the number of the name, so 3.7 gives the third. From there
  // on the name comes from the date: day number 0 has weekday (0 + 4) % 7 + 1 = 5.
  const long number = value < kFirstDate ? long(truncatedWhole(std::abs(value)))
                      : isWeekday        ? (moment.dayNumber + kWeekdayOfDayZero) % kDaysPerWeek + 1
                                         : moment.date.month;
  if (number < 1 || number > std::ssize(names)) {
    field.showMissing();
    return IOCV_BAD_INDEX;
  }
  // A narrow field cuts the name short rather than overflowing.
  field.alignLeft(names[number - 1].substr(0, field.width));
  return IOCV_OK;
}

IocvError writeDuration(double value, Format format, Field field) {
  if (isMissing(value)) {
    field.showMissing(format.decimals);
    return IOCV_OK;
  }
  const bool hasDays = format.type == FMT_DTIME;
  Duration duration(value, format.decimals);
  const Digits seconds = duration.take(kSecondsPerMinute);
  const Digits minutes = duration.take(kMinutesPerHour);
  const Digits hoursOfDay = hasDays ? duration.take(kHoursPerDay) : Digits();
  const Digits largest = duration.rest();
  // What remains after the shortest form: the sign, the largest unit with at least one digit,
  // ":mm", and for DTIME also the blank and two digits of the hours.
  const int free =
      field.width - (value < 0) - std::max(largest.count(), 1) - (1 + hasDays) * kClockPart;
  field.fill(' ');
  if (free < 0) {
    // A DTIME too wide for its clock falls back to the number of days.
    hasDays ? putWholeDays(value, field) : field.overflow();
    return IOCV_OK;
  }

  Backwards out(field.end());
  // TIME 3723.25 in a field of 11 has 11 - 1 - 3 = 7 free, which is enough for the seconds and up
  // to 7 - 3 - 1 = 3 decimals. Seconds without room are dropped, not rounded into the minutes.
  if (free >= kClockPart) {
    putRoundedFraction(out, duration.seconds(), std::min(format.decimals, free - kClockPart - 1));
    out.putAll(seconds, 2);
    out.put(':');
  }
  out.putAll(minutes, 2);
  out.put(':');
  if (hasDays) out.putAll(hoursOfDay, 2);
  // Without days their place and this blank stay empty, which hasBlankDays recognizes when the
  // text is read back.
  if (hasDays && !largest.isZero()) out.put(' ');
  out.putAll(largest, !hasDays);
  if (value < 0) out.put('-');
  return IOCV_OK;
}

IocvError writeMinutes(double value, Format format, Field field) {
  if (isMissing(value)) {
    // The shortest form, "mm:ss", needs five characters, and a missing value is held to the same
    // width.
    field.width < 2 + kClockPart ? field.overflow() : field.showMissing();
    return IOCV_OK;
  }
  Duration duration(value, format.decimals);
  // Only the seconds are taken off, so minutes may pass 59: 6000 seconds are "100:00".
  const Digits seconds = duration.take(kSecondsPerMinute);
  const int free = field.width - (value < 0) - std::max(duration.rest().count(), 2) - kClockPart;
  if (free < 0) {
    field.overflow();
    return IOCV_OK;
  }
  field.fill(' ');
  Backwards out(field.end());
  // One free character goes to the mark. 754.5 in a field of 8 has 8 - 2 - 3 = 3 free, so one
  // decimal fits and " 12:34.5" results.
  if (const int decimals = std::min(format.decimals, free - 1); decimals > 0) {
    putCutFraction(out, duration.seconds(), decimals);
    out.put('.');
  }
  out.putAll(seconds, 2);
  out.put(':');
  out.putAll(duration.rest(), 2);
  if (value < 0) out.put('-');
  return IOCV_OK;
}

IocvError writeThroughJava(double value, Format format, Field field) {
  if (field.width < std::end(kJavaPatterns)[-1].width) {
    field.overflow();
    return IOCV_OK;
  }
  // Must come before showNoDate, which would report IOCV_BEFORE_CALENDAR for such a value; here it
  // is a plain "." without an error.
  if (!isMissing(value) && value < kFirstDate) {
    field.alignRight(".");
    return IOCV_OK;
  }
  if (const auto outcome = showNoDate(value, value == kSystemMissing ? format.decimals : 0, field))
    return *outcome;

  field.fill(' ');
  const Layout& pattern = longestWithin(kJavaPatterns, field.width);
  const std::string text = textFromJava(value, pattern.parts);
  // The field has been filled with blanks by now and stays so on failure.
  if (text.empty()) return IOCV_NO_CONVERTER;
  if (field.width <= kJavaPatterns[0].width) {
    field.alignLeft(text);
    return IOCV_OK;
  }
  Backwards out(field.end());
  // The fraction doesn't come from Java. It goes in at the right end first, and the text is then
  // aligned against it: a field of 23 has room for 23 - 19 - 1 = 3 decimals.
  const int decimals = std::min(format.decimals, field.width - pattern.width - 1);
  if (decimals > 0) {
    putCutFraction(out, value, decimals);
    out.put('.');
  }
  field.part(0, int(out.start() - field.text)).alignRight(text);
  return IOCV_OK;
}

}  // namespace valformat
