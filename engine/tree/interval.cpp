// An interval's text is a row of numbers, each ended by the separator of its field.
#include "engine/tree/interval.h"

#include <algorithm>
#include <charconv>

#include "engine/base/trace.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

struct FieldForm {
  const char* name;
  int32_t SqlInterval::*member;
  char separator;
};
constexpr FieldForm kFields[] = {
    {"Year", &SqlInterval::year, '-'},     {"Month", &SqlInterval::month, '\0'},
    {"Day", &SqlInterval::day, ' '},       {"Hour", &SqlInterval::hour, ':'},
    {"Minute", &SqlInterval::minute, ':'}, {"Second", &SqlInterval::second, '.'},
};

const FieldForm& formOf(IntervalField field) { return kFields[static_cast<int>(field) - 1]; }

// Reads the integer that the part begins with, so "12x" is 12. A part that gives 0 must be empty or
// look like a zero: "0.0" does, "x" doesn't.
bool readPart(std::string_view part, int32_t& number) {
  part = platform::trim(part);
  if (part.starts_with('+')) part.remove_prefix(1);
  number = 0;
  const auto read = std::from_chars(part.data(), part.data() + part.size(), number);
  if (read.ec == std::errc::result_out_of_range || number < 0) return false;
  return number != 0 || part.find_first_not_of("+-.0eE") == part.npos;
}

int32_t nanosecondsOf(std::string_view digits) {
  int32_t fraction = 0;
  int32_t unit = kNanosecondsPerSecond;
  for (char digit : digits) {
    if (!platform::isDigit(digit)) break;
    fraction += (digit - '0') * (unit /= 10);
  }
  return fraction;
}

}  // namespace

const char* intervalFieldName(IntervalField field) { return formOf(field).name; }

bool hasMinusInText(const SqlInterval& interval) {
  return platform::trim(interval.text).starts_with('-');
}

IntervalField validateIntervalLiteral(SqlInterval& interval) {
  using enum IntervalField;
  if (interval.trailing == None) interval.trailing = interval.leading;
  std::optional<std::string_view> rest = platform::trim(interval.text);
  if (hasMinusInText(interval)) {
    interval.negative = !interval.negative;
    rest->remove_prefix(1);
  }
  // An interval is of years and months, or of days to seconds, never of both.
  const IntervalField last =
      std::clamp(interval.trailing, interval.leading, interval.leading <= Month ? Month : Second);
  for (IntervalField field = interval.leading; field <= last;
       field = static_cast<IntervalField>(static_cast<int>(field) + 1)) {
    if (!rest) return field;
    const size_t end = rest->find(formOf(field).separator);
    if (!readPart(rest->substr(0, end), interval.*formOf(field).member)) return field;
    rest = end == rest->npos ? std::nullopt : std::optional(rest->substr(end + 1));
  }
  if (last == Second && rest) interval.fraction = nanosecondsOf(*rest);
  TRACE(TM_DETAIL,
        "%s() Literal(INTERVAL '%s') is a valid interval:Year:%d Month:%d Day:%d Hour:%d Minute:%d "
        "Second:%d.%d",
        "sql_validate_interval_literal", interval.text, interval.year, interval.month, interval.day,
        interval.hour, interval.minute, interval.second, interval.fraction);
  return None;
}

}  // namespace engine
