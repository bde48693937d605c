// The pieces of dates and times.
#include "backend/valformat/date_scanner.h"

#include "backend/valformat/calendar.h"
#include "backend/valformat/digits.h"
#include "platform/text.h"

namespace valformat {
namespace {

constexpr std::string_view kRomanMonths[] = {"I",   "II",   "III", "IV", "V",  "VI",
                                             "VII", "VIII", "IX",  "X",  "XI", "XII"};
constexpr size_t kWeekdayKey = 2;

constexpr bool isOfWord(char byte) {
  const char upper = platform::asciiUpper(byte);
  return (upper >= 'A' && upper <= 'Z') || byte == '#' || byte == '$' || byte == '@' ||
         (byte & 0x80);
}

// The place, from 1, of the name that has the word's first `length` characters.
std::optional<double> placeAmong(std::span<const std::string_view> names, std::string_view word,
                                 size_t length) {
  // Both sides are cut to `length`, so a word shorter than that doesn't match a longer name: "M"
  // is not "MO". With npos whole names are compared. The first match wins.
  for (size_t i = 0; i < names.size(); ++i)
    if (platform::equalsIgnoreCase(names[i].substr(0, length), word.substr(0, length)))
      return i + 1;
  return std::nullopt;
}

}  // namespace

std::string_view DateScanner::take(size_t count) {
  const std::string_view taken = rest_.substr(0, count);
  skip(taken.size());
  return taken;
}

bool DateScanner::blanks() { return !take(rest_.find_first_not_of(' ')).empty(); }

bool DateScanner::atEnd() {
  blanks();
  return rest_.empty();
}

bool DateScanner::mark(std::string_view characters) {
  // Nothing is taken until the mark is found, not even the blanks before it, so delimiter() can
  // still take those.
  const size_t at = rest_.find_first_not_of(' ');
  if (at == rest_.npos || characters.find(rest_[at]) == characters.npos) return false;
  skip(at + 1);
  blanks();
  return true;
}

bool DateScanner::delimiter(std::string_view characters) { return mark(characters) || blanks(); }

std::string_view DateScanner::digits(size_t atMost) {
  return take(std::min<size_t>(atMost, std::ranges::find_if_not(rest_, isDigit) - rest_.begin()));
}

// A run too large for a double comes out as infinity; only a missing one gives nullopt.
std::optional<double> DateScanner::number() {
  const std::string_view run = digits();
  return run.empty() ? std::nullopt : std::optional(valueOfDigits(run));
}

std::string_view DateScanner::word() {
  size_t length = 0;
  // Steps by whole characters, so that the later bytes of a multibyte one are not tested by
  // themselves. An invalid byte has length 0 but counts as one, or the loop would not end.
  while (length < rest_.size() && isOfWord(rest_[length]))
    length += std::max(1, characterLength(rest_.substr(length)));
  return take(length);
}

bool DateScanner::keyword(std::string_view expected) {
  // Tried on a copy, so a failed match leaves even the blanks in place. The entire word has to
  // match.
  DateScanner ahead = *this;
  ahead.blanks();
  if (!platform::equalsIgnoreCase(ahead.word(), expected)) return false;
  ahead.blanks();
  *this = ahead;
  return true;
}

std::optional<double> monthOfWord(std::string_view word) {
  const std::optional<double> named = placeAmong(kMonthNames, word, kMonthAbbreviation);
  // Roman numerals are compared in full, since "VI" also begins "VII" and "VIII".
  return named ? named : placeAmong(kRomanMonths, word, word.npos);
}

std::optional<double> weekdayOfWord(std::string_view word) {
  return placeAmong(kWeekdayNames, word, kWeekdayKey);
}

}  // namespace valformat
