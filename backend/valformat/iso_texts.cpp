// ISO 8601. Dates and times are rearranged from what DATETIME and TIME write, so that all three
// round alike.
#include <charconv>

#include "backend/valformat/calendar.h"
#include "backend/valformat/field.h"
#include "backend/valformat/formats.h"
#include "valformat/texts.h"

using namespace valformat;

namespace {

// Builds ISO texts for a moment, a time of day and a duration. The first two let writeValue fill a
// field of fixed columns through writeWithDot and then exchange characters at known places, so a
// change in those layouts breaks them. The duration is computed here and printed by fixed. A value
// that cannot be shown leaves the text empty, and the return value is an error code that may still
// be IOCV_OK.
constexpr int kWidest = DORV_Format::kMaxNumericWidth;
constexpr int kDateColumns = 12;  // "04-JUL-2001 "
constexpr int kClockColumns = 8;  // "23:59:59"

int decimalsOf(double value, int decimals, bool dropWholeFraction, int most) {
  return dropWholeFraction && value == std::floor(value) ? 0 : std::clamp(decimals, 0, most);
}

// The value in a field that has room for `columns` and the decimals, which get a ".".
long writeWithDot(std::string& text, double value, int type, int columns, int decimals) {
  // Two decimals behind 20 columns make a field of 23, the point included.
  text.assign(columns + (decimals > 0 ? 1 + decimals : 0), ' ');
  const int error = writeValue(&value, type, std::ssize(text), decimals, text.data());
  // The column before the fraction ends the seconds or the date, so anything but a digit there
  // means a missing value or stars. The point is put in afterwards because the settings may have
  // made it a comma.
  if (!isDigit(text[columns - 1]))
    text.clear();
  else if (decimals > 0)
    text[columns] = '.';
  return error;
}

// The buffer holds the 309 digits of the largest double, a point and kWidest decimals. There is no
// room for a minus, so the number must not be negative.
std::string fixed(double number, int decimals) {
  char text[std::numeric_limits<double>::max_exponent10 + 2 + kWidest];
  return {text,
          std::to_chars(text, std::end(text), number, std::chars_format::fixed, decimals).ptr};
}

}  // namespace

long ToISODateTime(std::string& text, double value, int decimals, bool dropWholeFraction,
                   bool separateByT) {
  constexpr int kColumns = kDateColumns + kClockColumns;
  const long error =
      writeWithDot(text, value, FMT_DATETIME, kColumns,
                   decimalsOf(value, decimals, dropWholeFraction, kWidest - kColumns - 1));
  if (text.empty()) return error;
  std::string date;
  // The size of the literal includes its closing zero, hence the 1 taken off. Only the clock is
  // kept from the first text: "04-JUL-2001 23:59:59" becomes "2001-07-04T23:59:59".
  writeWithDot(date, value, FMT_SDATE, int(std::size("2001/07/04")) - 1, 0);
  std::ranges::replace(date, '/', '-');
  text = date + (separateByT ? 'T' : ' ') + text.substr(kDateColumns);
  return error;
}

long ToISOTime(std::string& text, double value, int decimals, bool dropWholeFraction) {
  text.clear();
  // Written as a negation so that a NaN is refused too.
  if (!(value >= 0 && value < kSecondsPerDay)) return IOCV_BAD_TIME;
  const long error =
      writeWithDot(text, value, FMT_TIME, kClockColumns,
                   decimalsOf(value, decimals, dropWholeFraction, kWidest - kClockColumns - 1));
  // TIME leaves the first column blank for hours below ten: " 1:30:00" becomes "01:30:00".
  std::ranges::replace(text, ' ', '0');
  if (text.starts_with("24")) {  // TIME has taken the day's last instant for its end
    // Turns the zeros of the fraction into nines: "24:00:00.00" ends up as "23:59:59.99", still
    // within the day.
    std::ranges::replace(text, '0', '9');
    text.replace(0, kClockColumns, "23:59:59");
  }
  return error;
}

long ToISODuration(std::string& text, double value, int decimals, bool dropWholeFraction) {
  text.clear();
  if (isMissing(value)) return IOCV_OK;
  double length = std::abs(value);
  decimals = decimalsOf(value, decimals, dropWholeFraction, kWidest);
  std::string seconds = fixed(std::fmod(length, kSecondsPerMinute), decimals);
  // The remainder is below 60, so only rounding can yield this. 119.999 with two decimals gives
  // "60.00"; the length becomes 120 and the result "PT0H2M0.00S" instead of one minute and sixty
  // seconds.
  if (seconds.starts_with("60")) {  // rounded up to the next minute
    length = (std::floor(length / kSecondsPerMinute) + 1) * kSecondsPerMinute;
    seconds = fixed(0, decimals);
  }
  // Taken after the rounding above, so that a carry reaches the hours and days as well.
  const double inDay = std::fmod(length, kSecondsPerDay);
  text += value < 0 ? "-P" : "P";
  // Without the part inside the day the quotient is whole, and printing it cannot round up. It
  // stays a double because the days may exceed an int.
  if (length >= kSecondsPerDay) text += fixed((length - inDay) / kSecondsPerDay, 0) + 'D';
  text += 'T' + std::to_string(int(inDay) / kSecondsPerHour) + 'H';
  text += std::to_string(int(inDay) % kSecondsPerHour / kSecondsPerMinute) + 'M' + seconds + 'S';
  return IOCV_OK;
}
