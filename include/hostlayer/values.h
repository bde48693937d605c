// What the dictionary and the value formats both speak of: the cell, the special numbers, format
// descriptions and the calendar. It is a header only, so that neither library links the other.
#pragma once

#include <cstdint>
#include <limits>

#pragma GCC visibility push(default)

// A cell: one number, or eight bytes of a string that is padded with blanks and has no terminator.
union OBS {
  double NUMBER;
  char STRING[8];
};

// The type of a print or write format. The numbers are stored in data files; 41 to 84 are unused.
enum FormatType : int {
  FMT_NONE = 0,
  FMT_A = 1,
  FMT_AHEX = 2,
  FMT_COMMA = 3,
  FMT_DOLLAR = 4,
  FMT_F = 5,
  FMT_IB = 6,
  FMT_PIBHEX = 7,
  FMT_P = 8,
  FMT_PIB = 9,
  FMT_PK = 10,
  FMT_RB = 11,
  FMT_RBHEX = 12,
  FMT_T = 13,
  FMT_X = 14,
  FMT_Z = 15,
  FMT_N = 16,
  FMT_E = 17,
  FMT_MULT_PUN = 18,
  FMT_UNAL_PIB = 19,
  FMT_DATE = 20,
  FMT_TIME = 21,
  FMT_DATETIME = 22,
  FMT_ADATE = 23,
  FMT_JDATE = 24,
  FMT_DTIME = 25,
  FMT_WKDAY = 26,
  FMT_MONTH = 27,
  FMT_MOYR = 28,
  FMT_QYR = 29,
  FMT_WKYR = 30,
  FMT_PCT = 31,
  FMT_DOT = 32,
  FMT_CCA = 33,
  FMT_CCB = 34,
  FMT_CCC = 35,
  FMT_CCD = 36,
  FMT_CCE = 37,
  FMT_EDATE = 38,
  FMT_SDATE = 39,
  FMT_UNUSED40 = 40,
  FMT_MTIME = 85,
  FMT_YMDHMS = 86,
  FMT_END = 87,  // no format: one more than the last
};

// A format such as F8.2, in four bytes. Only a string format can be wider than 40: a greater width
// that is given for another type, or before the type, becomes 40.
struct DORV_Format {
  static constexpr int kMaxNumericWidth = 40;

  constexpr DORV_Format() = default;
  constexpr DORV_Format(int type, int width, int decimals)
      : TYPE(static_cast<std::uint8_t>(type)), DECIMALS(static_cast<std::uint8_t>(decimals)) {
    SetWidth(width);
  }

  constexpr FormatType GetType() const { return static_cast<FormatType>(TYPE); }
  constexpr int GetWidth() const { return WIDTH; }
  constexpr int GetDecimals() const { return DECIMALS; }
  constexpr bool IsString() const { return TYPE == FMT_A || TYPE == FMT_AHEX; }

  constexpr void SetType(int type) { TYPE = static_cast<std::uint8_t>(type); }
  constexpr void SetWidth(int width) {
    const bool isTooWide = width > kMaxNumericWidth && !IsString();
    WIDTH = static_cast<std::uint16_t>(isTooWide ? kMaxNumericWidth : width);
  }
  constexpr void SetDecimals(int decimals) { DECIMALS = static_cast<std::uint8_t>(decimals); }

  constexpr bool operator==(const DORV_Format&) const = default;

  std::uint16_t WIDTH = 0;
  std::uint8_t TYPE = FMT_NONE;
  std::uint8_t DECIMALS = 0;
};

#pragma GCC visibility pop

static_assert(sizeof(OBS) == 8 && sizeof(DORV_Format) == 4);

// The value of a number that is missing, and the two ends of an open range of values.
constexpr double kSystemMissing = std::numeric_limits<double>::lowest();
constexpr double kHighest = std::numeric_limits<double>::max();
constexpr double kLowest = -0x1.ffffffffffffep+1023;  // the double next above kSystemMissing

// A date value counts seconds from the start of day 0, which is 14 October 1582. The calendar is
// the Gregorian one throughout, and there are no time zones.
constexpr int kSecondsPerDay = 86400;

// The calendar's arithmetic begins a year with March, so that the leap day is its last, and counts
// from 1 March of the year 0. Five months from March or August on have 153 days.
namespace calendar {
constexpr long kDayZero = 578040;
constexpr long kDaysPer400Years = 146097;
constexpr long kDaysPer4Years = 1461;
constexpr long kDaysPer5Months = 153;
}  // namespace calendar

// The number of a day, negative before day 0: DayNumber(1, 1, 1900) is 115861. The year is 1 or
// more and the month 1 to 13, which is the next January. The day is not checked: day 0 is the last
// of the month before, and 31 February is in March.
constexpr long DayNumber(long day, long month, long year) {
  using namespace calendar;
  const long marchYear = month <= 2 ? year - 1 : year;
  const long monthsFromMarch = month <= 2 ? month + 9 : month - 3;
  return marchYear / 100 * kDaysPer400Years / 4 + marchYear % 100 * kDaysPer4Years / 4 +
         (monthsFromMarch * kDaysPer5Months + 2) / 5 + (day - 1) - kDayZero;
}

struct CalendarDate {
  long day;
  long month;
  long year;
};

// The date of a day number that lies in the year 1 or later.
constexpr CalendarDate DateOfDay(long dayNumber) {
  using namespace calendar;
  const long quarterDays = 4 * (dayNumber + kDayZero) + 3;
  const long quarterDaysInCentury = quarterDays % kDaysPer400Years | 3;
  const long marchYear =
      quarterDays / kDaysPer400Years * 100 + quarterDaysInCentury / kDaysPer4Years;
  const long fifthDays = quarterDaysInCentury % kDaysPer4Years / 4 * 5 + 2;
  const long monthsFromMarch = fifthDays / kDaysPer5Months;
  const long day = fifthDays % kDaysPer5Months / 5 + 1;
  return monthsFromMarch < 10 ? CalendarDate{day, monthsFromMarch + 3, marchYear}
                              : CalendarDate{day, monthsFromMarch - 9, marchYear + 1};
}
