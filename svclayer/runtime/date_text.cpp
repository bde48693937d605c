// Most letters are a row of `kFields`: a member of the value, its range, and perhaps a group of
// names. The formatter and the parser share that table and the reading of a pattern.
// With the pattern "%U %D %W %Z, %02P:%02I %Q", five past two in the afternoon of Monday 3 June
// 2024 is "Mon 3 JUN 2024, 02:05 PM".
#include "svclayer/runtime/date_text.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string>
#include <tuple>
#include <utility>

#include "platform/digits.h"
#include "platform/text.h"
#include "svclayer/runtime/errors.h"

using namespace svclayer;

namespace {

using Value = CONV_DateTime;

// Turns a CONV_DateTime into text and back, driven by a pattern. Both entry functions set up a
// Progress and run their work under reportingMemory; formatDate and Parser::run then take the
// pattern step by step through nextStep. The formatter works on its own copy of the value, while
// the parser writes into the caller's, so a failed parse leaves it partly filled. An era is worked
// out from the date when %E is formatted, and turned back into a calendar year once parsing has
// read all it can.
constexpr int16_t kNotSet = Value::kNotSet;
// Stays in failedAt on success and for failures that belong to no conversion, such as ordinary
// text that does not match.
constexpr uint16_t kNoLetter = 0xFFFF;
constexpr int kMaxFractionDigits = 9;
constexpr int32_t kMaxFraction = 999'999'999;

// Entries 40 to 44 are null here, so era names and the first-year word must come from the caller.
// Names are compared exactly: "Jan" does not match JAN.
constexpr CONV_DateNames kBuiltInNames = {
    {"Sunday",   "Monday",   "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday",  "Sun",
     "Mon",      "Tue",      "Wed",     "Thu",       "Fri",      "Sat",    "January",   "February",
     "March",    "April",    "May",     "June",      "July",     "August", "September", "October",
     "November", "December", "JAN",     "FEB",       "MAR",      "APR",    "MAY",       "JUN",
     "JUL",      "AUG",      "SEP",     "OCT",       "NOV",      "DEC",    "AM",        "PM"}};
// Where each group begins in CONV_DateNames.
enum NameGroup {
  // Weekdays begin at 0, so "no names" needs a value outside the table.
  kNumeric = -1,
  kWeekdays = 0,
  kShortWeekdays = 7,
  kMonths = 14,
  kShortMonths = 26,
  kHalfDays = 38,
  kEraNames = 40,
  kFirstYearWord = 44
};

// The range also places names: the index is names + number - min, so March (3) is 14 + 3 - 1 = 16.
struct Field {
  char letter;
  int16_t Value::*member;
  int min, max;
  ConversionResult outOfRange;
  NameGroup names = kNumeric;
};
// Letters that share a member exclude each other when parsing: %M and %V in one pattern give
// kFieldRepeated. A year's minimum lies one above kNotSet so that an unset year is out of range. F
// has no member, so it must be handled before the member is used.
constexpr Field kFields[] = {
    {'D', &Value::day, 1, 31, kBadDay},
    {'M', &Value::month, 1, 12, kBadMonth},
    {'V', &Value::month, 1, 12, kBadMonth, kMonths},
    {'W', &Value::month, 1, 12, kBadMonth, kShortMonths},
    {'T', &Value::weekday, 0, 6, kBadWeekday, kWeekdays},
    {'U', &Value::weekday, 0, 6, kBadWeekday, kShortWeekdays},
    {'Z', &Value::year, kNotSet + 1, INT16_MAX, kBadYear},
    {'Y', &Value::year, kNotSet + 1, INT16_MAX, kBadYear},
    {'J', &Value::year, kNotSet + 1, INT16_MAX, kBadYear},
    {'E', &Value::era, 0, 3, kBeforeFirstEra, kEraNames},
    {'H', &Value::hour, 0, 24, kBadHour},
    {'P', &Value::hour, 0, 24, kBadHour},
    {'Q', &Value::hour, 0, 24, kBadHour},
    {'I', &Value::minute, 0, 59, kBadMinute},
    {'S', &Value::second, 0, 59, kBadSecond},
    {'F', nullptr, 0, kMaxFraction, kBadFraction},
};

using Day = std::tuple<int, int, int>;  // year, month, day
struct Era {
  Day first;
  Day last;
  // Year 1 of an era is the calendar year it began in: for Showa this is 1925, and 1925 + 64 is
  // 1989.
  int yearOffset() const { return std::get<0>(first) - 1; }
};
// Meiji, Taisho, Showa and Heisei.
constexpr Era kEras[] = {{{1868, 9, 8}, {1912, 7, 30}},
                         {{1912, 7, 31}, {1926, 12, 31}},
                         {{1926, 12, 26}, {1989, 1, 7}},
                         {{1989, 1, 8}, {INT16_MAX, 12, 31}}};

// One step of a pattern: a conversion, or else one ordinary character.
struct Step {
  const Field* field = nullptr;
  char character = 0;
  char flag = 0;
  size_t width = 0, precision = 0;
};

// A "%" that begins no valid conversion is an ordinary character.
Step nextStep(const char*& pattern) {
  // The caller must have checked that the pattern is not at its end. Only the "%" is consumed at
  // first, so the rest of an invalid conversion is read as ordinary characters.
  const Step ordinary{.character = *pattern++};
  if (ordinary.character != '%') return ordinary;
  if (*pattern == '%') {
    ++pattern;
    return ordinary;
  }
  Step step;
  // Reading ahead with a second pointer leaves the pattern untouched until the conversion proves
  // valid.
  const char* next = pattern;
  // Takes at most three digits. A fourth is then looked up as a letter, is not found, and makes
  // the whole conversion ordinary.
  const auto readNumber = [&next](size_t& number) {
    const char* start = next;
    while (next - start < 3 && platform::isDigit(*next)) number = number * 10 + (*next++ - '0');
    return next != start;
  };
  if (*next == '-' || *next == '0') step.flag = *next++;
  // A width of 0 means "no width" from here on, so writing it out as in "%00D" is refused. "%0D"
  // is valid: its zero is the flag.
  if (readNumber(step.width) && step.width == 0) return ordinary;
  if (*next == '.') {
    ++next;
    readNumber(step.precision);
    if (step.precision < 1 || step.precision > kMaxFractionDigits) return ordinary;
  }
  // A pattern that ends early is covered as well, since no field has the letter 0.
  step.field = std::ranges::find(kFields, *next, &Field::letter);
  if (step.field == std::end(kFields)) return ordinary;
  pattern = next + 1;
  return step;
}

// What both directions tell their caller besides the result.
class Progress {
 public:
  Progress(const char* pattern, uint16_t* failedAt, uint16_t* count)
      : pattern_(pattern), failedAt_(failedAt), count_(count) {
    // Both outputs are optional and are set at once, so they hold defined values even if nothing
    // is converted.
    if (failedAt) *failedAt = kNoLetter;
    if (count) *count = 0;
  }
  void countConversion() const {
    if (count_) ++*count_;
  }
  uint32_t failBefore(const char* next, uint32_t result) const {
    // The pointer stands just behind the conversion, so one less is the position of its letter.
    if (failedAt_) *failedAt_ = static_cast<uint16_t>(next - pattern_ - 1);
    return result;
  }

 private:
  const char* pattern_;
  uint16_t *failedAt_, *count_;
};

bool isFractionWidth(int digits) { return digits >= 1 && digits <= kMaxFractionDigits; }

// ---- Formatting ----

uint32_t formatFraction(const Value& value, size_t precision, std::string& text) {
  // The fraction counts units of the last of fractionDigits digits: 5 with three digits is .005.
  // Without a digit count it is printed as a bare number, and the precision is ignored.
  if (value.fractionDigits != kNotSet && !isFractionWidth(value.fractionDigits))
    return kBadFractionDigits;
  if (value.fraction < 0 || value.fraction > kMaxFraction) return kBadFraction;
  text = std::to_string(value.fraction);
  if (value.fractionDigits == kNotSet) return kConverted;
  // More digits than the count allows would mean a whole second or more, such as 1000 with three
  // digits.
  if (std::cmp_greater(text.size(), value.fractionDigits)) return kBadFraction;
  text.insert(0, value.fractionDigits - text.size(), '0');
  // A precision only lengthens the text: "005" with 6 becomes "005000", while a smaller one cuts
  // nothing.
  text.resize(std::max(text.size(), precision), '0');
  return kConverted;
}

uint32_t formatField(const Step& step, Value& value, const CONV_DateNames* names,
                     std::string& text) {
  const Field& field = *step.field;
  // Falls back for each entry separately, so a caller may replace single names.
  const auto name = [&](int index, ConversionResult missing = kNoEraNames) {
    const char* found =
        names && names->names[index] ? names->names[index] : kBuiltInNames.names[index];
    text = platform::viewOf(found);
    return found ? kConverted : missing;
  };
  if (field.letter == 'F') return formatFraction(value, step.precision, text);
  // Stores the era in the value, where a later %J finds it. This is why the value is not const.
  if (field.letter == 'E')
    if (const uint32_t result = CONV_EraFromDate(&value)) return result;
  int number = value.*field.member;
  if (number < field.min || number > field.max) return field.outOfRange;
  if (field.names != kNumeric) return name(field.names + number - field.min);
  switch (field.letter) {
    // Hours 0 to 11 and 24 give AM: 24 / 12 is 2, and 2 % 2 is 0.
    case 'Q': return name(kHalfDays + number / 12 % 2);
    case 'P': number = (number + 11) % 12 + 1; break;  // 0, 12 and 24 are all 12
    case 'Y': number %= 100; break;
    // Without an earlier %E in the pattern, %J gives the plain calendar year.
    case 'J':
      if (value.era != kNotSet) number -= kEras[value.era].yearOffset();
      if (number == 1) return name(kFirstYearWord, kNoFirstYearWord);
  }
  text = std::to_string(number);
  return kConverted;
}

uint32_t formatDate(std::string& output, size_t room, Value value, const char* pattern,
                    const CONV_DateNames* names, const Progress& progress) {
  // An era set by the caller is ignored; only %E in this pattern counts.
  value.era = kNotSet;
  while (*pattern && output.size() < room) {
    const Step step = nextStep(pattern);
    if (!step.field) {
      output += step.character;
      continue;
    }
    progress.countConversion();
    std::string text;
    if (const uint32_t result = formatField(step, value, names, text))
      return progress.failBefore(pattern, result);
    if (step.width != 0) {
      // A width is exact: longer text loses its end, so 1989 with width 2 is "19". Shorter text is
      // filled in front, or behind with the "-" flag.
      text.resize(std::min(text.size(), step.width));
      text.insert(step.flag == '-' ? text.size() : 0, step.width - text.size(),
                  step.flag == '0' ? '0' : ' ');
    }
    output += text;
    // Only a conversion can pass the limit, because the loop admits ordinary characters one at a
    // time. The excess is cut off when the caller copies the text, and formatting stops here even
    // for a mere fraction cut.
    if (output.size() > room)
      return progress.failBefore(pattern, step.field->letter == 'F' ? kFractionCut : kOutputFull);
  }
  return *pattern ? kOutputFull : kConverted;
}

// ---- Parsing ----

class Parser {
 public:
  Parser(Value& value, std::string_view text, int baseYear, const CONV_DateNames* names)
      : value_(value), rest_(text), baseYear_(baseYear), names_(names) {
    // Everything but the digit count is unset first, since kNotSet is how a repeated field is
    // recognized.
    value = {.fractionDigits = value.fractionDigits};
  }

  uint32_t run(const char* pattern, const Progress& progress) {
    while (*pattern && !rest_.empty()) {
      const Step step = nextStep(pattern);
      if (step.field) {
        progress.countConversion();
        if (const uint32_t result = parseField(step)) return progress.failBefore(pattern, result);
      } else if (rest_.front() == step.character) {
        rest_.remove_prefix(1);
      } else {
        return kTextMismatch;
      }
    }
    // This comes before the length checks, so an impossible date is reported even if text is left
    // over or missing.
    if (const uint32_t result = finish()) return result;
    return !rest_.empty() ? kTextLeftOver : *pattern ? kTextTooShort : kConverted;
  }

 private:
  uint32_t parseField(const Step& step) {
    const Field& field = *step.field;
    if (field.letter == 'F')
      return value_.fraction != kNotSet ? kFieldRepeated : parseFraction(step);
    // The half of the day waits in its own member because it may come before the hour, as in "PM
    // 1".
    int16_t& target = field.letter == 'Q' ? halfDay_ : value_.*field.member;
    if (target != kNotSet) return kFieldRepeated;
    // Ensures that the full width can be removed from the text later; takeName relies on it.
    if (rest_.size() < step.width) return kTextTooShort;
    if (field.letter == 'E' && !(names_ && names_->names[kEraNames])) return kNoEraNames;

    // Wide enough to add the base year to INT32_MAX. For %J the first-year word is tried before a
    // number, which works because takeName consumes nothing unless it matches.
    std::optional<int64_t> number;
    if (field.letter == 'Q')
      number = takeName(step, kHalfDays, 2);
    else if (field.names != kNumeric)
      number = takeName(step, field.names, field.max - field.min + 1, field.min);
    else if (field.letter == 'J' && takeName(step, kFirstYearWord, 1))
      number = 1;
    else
      number = takeNumber(step);
    if (!number) return kTextMismatch;

    if (field.letter == 'Y') *number += baseYear_;
    if (field.letter == 'P' && (*number < 1 || *number > 12)) return kBadClockHour;
    // Checked after the base year is added, so the value fits 16 bits when it is stored.
    if (*number < field.min || *number > field.max) return field.outOfRange;
    // %H and %P share the hour, but %Q may only adjust one read by %P.
    hasClockHour_ |= field.letter == 'P';
    target = static_cast<int16_t>(*number);
    return kConverted;
  }

  uint32_t parseFraction(const Step& step) {
    std::optional<int64_t> number;
    if (step.width == 0) {
      number = takeNumber(step);
    } else {
      if (!isFractionWidth(value_.fractionDigits)) return kBadFractionDigits;
      // The width is an upper limit here: a fraction at the end of the text may be shorter.
      std::string_view field = rest_.substr(0, step.width);
      rest_.remove_prefix(field.size());
      field = step.flag ? platform::withoutTrailingBlanks(field) : platform::trim(field, " ");
      if (field.find_first_not_of("0123456789") != field.npos) return kTextMismatch;
      // With a width the digits are those behind a point: for three digits, "5" is 500.
      std::string digits(field);
      // Also cuts digits beyond the count, and makes a blank field all zeros. At most nine digits
      // remain, so std::stoi cannot overflow.
      digits.resize(value_.fractionDigits, '0');
      number = std::stoi(digits);
    }
    if (!number) return kTextMismatch;
    if (*number < 0 || *number > kMaxFraction) return kBadFraction;
    value_.fraction = static_cast<int32_t>(*number);
    return kConverted;
  }

  // A number too large for any field reads as one that is out of every range.
  std::optional<int64_t> takeNumber(const Step& step) {
    const std::string_view field = step.width ? rest_.substr(0, step.width) : rest_;
    const char* next = field.data() + std::min(field.find_first_not_of(' '), field.size());
    // std::from_chars accepts a minus but no plus.
    if (next != field.end() && *next == '+') ++next;
    // Left unchanged by std::from_chars on overflow, and above the maximum of every field.
    int32_t number = INT32_MAX;
    auto [end, error] = std::from_chars(next, field.end(), number);
    while (step.width && step.flag == '-' && end != field.end() && *end == ' ') ++end;
    // With a width, the number must fill the field up to its end; trailing blanks are allowed only
    // with the "-" flag.
    if (error == std::errc::invalid_argument || (step.width && end != field.end()))
      return std::nullopt;
    rest_.remove_prefix(end - field.data());
    return number;
  }

  std::optional<int64_t> takeName(const Step& step, NameGroup group, int count, int first = 0) {
    // The group's first entry decides for the whole group, unlike in formatting, where each entry
    // falls back by itself.
    const CONV_DateNames& table = names_ && names_->names[group] ? *names_ : kBuiltInNames;
    const std::string_view field = step.width ? rest_.substr(0, step.width) : rest_;
    for (int i = 0; i < count; ++i) {
      // Names are cut to the width just as the formatter cuts them. The first match wins, so "Ju"
      // read by %2V is June.
      const std::string_view name =
          platform::viewOf(table.names[group + i]).substr(0, step.width ? step.width : field.npos);
      if (name.empty() ||
          !(step.width && step.flag != '-' ? field.ends_with(name) : field.starts_with(name)))
        continue;
      rest_.remove_prefix(step.width ? step.width : name.size());
      return first + i;
    }
    return std::nullopt;
  }

  uint32_t finish() {
    // 12 AM becomes 12 % 12 + 0 = 0, and 1 PM becomes 1 + 12 = 13.
    if (hasClockHour_ && halfDay_ != kNotSet)
      value_.hour = static_cast<int16_t>(value_.hour % 12 + 12 * halfDay_);
    // Must precede the leap year test, which needs the calendar year and not the year of the era.
    if (const uint32_t result = CONV_DateFromEra(&value_)) return result;
    if (value_.hour == 24 && (value_.minute > 0 || value_.second > 0)) return kBadHour;
    if (value_.month == kNotSet) return kConverted;
    constexpr int kDays[] = {31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const int year = value_.year;
    // With no year given, 29 February is accepted because some year has it.
    const bool mayLeap = year == kNotSet || (year % 4 == 0 && (year % 100 != 0 || year % 400 == 0));
    return value_.day > kDays[value_.month - 1] - (value_.month == 2 && !mayLeap) ? kBadDay
                                                                                  : kConverted;
  }

  Value& value_;
  // A view into the caller's string, which must outlive the parser.
  std::string_view rest_;
  int baseYear_;
  const CONV_DateNames* names_;
  int16_t halfDay_ = kNotSet;  // 1 is PM
  bool hasClockHour_ = false;
};

}  // namespace

uint32_t CONV_DateTimeToString(char* output, const Value* value, uint32_t size, const char* pattern,
                               const CONV_DateNames* names, uint16_t* failedAt, uint16_t* count) {
  // Comes before the size check so that the two outputs are set in that case too.
  const Progress progress(pattern, failedAt, count);
  if (size == 0) return kOutputFull;
  std::string text;
  const uint32_t result = reportingMemory(
      nullptr, [&] { return formatDate(text, size - 1, *value, pattern, names, progress); },
      uint32_t{kNoMemoryToConvert});
  // Done after a failure as well: the caller gets the terminated text up to that point.
  platform::copyTerminated(text, output, size);
  return result;
}

uint32_t CONV_StringToDateTime(Value* value, const char* text, const char* pattern,
                               int16_t baseYear, const CONV_DateNames* names, uint16_t* failedAt,
                               uint16_t* count) {
  const Progress progress(pattern, failedAt, count);
  // The copy must exist before the Parser does, because its constructor clears the value.
  const auto parse = [&] {
    const std::string copy(text);  // the text may lie inside the value
    return Parser(*value, copy, baseYear, names).run(pattern, progress);
  };
  return reportingMemory(nullptr, parse, uint32_t{kNoMemoryToConvert});
}

uint32_t CONV_EraFromDate(Value* value) {
  // Searches from the newest era back, so the first one that had begun by the date is taken: 8
  // January 1989 is Heisei, the day before Showa.
  for (int16_t era = std::size(kEras) - 1; era >= 0; --era) {
    if (Day(value->year, value->month, value->day) < kEras[era].first) continue;
    value->era = era;
    return kConverted;
  }
  return kBeforeFirstEra;
}

uint32_t CONV_DateFromEra(Value* value) {
  if (value->era == kNotSet) return kConverted;
  if (value->era < 0 || value->era >= std::ssize(kEras)) return kBadYear;
  const Era& era = kEras[value->era];
  // The era stays set afterwards, so a second call on the same value would add the offset again.
  const int year = value->year + era.yearOffset();
  // A month or day that is not given could be any.
  const auto orElse = [](int16_t part, int fallback) { return part == kNotSet ? fallback : part; };
  // Missing parts take the latest day for the first test and the earliest for the second, so a
  // date is refused only if no choice of them falls within the era.
  if (Day(year, orElse(value->month, 12), orElse(value->day, 31)) < era.first ||
      Day(year, orElse(value->month, 1), orElse(value->day, 1)) > era.last)
    return kBadYear;
  value->year = static_cast<int16_t>(year);
  return kConverted;
}
