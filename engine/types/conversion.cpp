// Conversions, by the family of the source. Narrow text is the hub: wide text is narrowed first,
// and numbers and dates become any kind of text by way of it.
#include "engine/types/conversion.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/base/errors.h"
#include "engine/base/settings.h"
#include "engine/base/trace.h"
#include "engine/types/date_time.h"
#include "engine/types/decimal.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr int kRealDigits = 7, kDoubleDigits = 15;

// What a text must look like to count as 0 when no other number can be read from it: anything;
// nothing but signs, points, zeros and exponent letters, as "-0.0" and ""; to begin with a number,
// as "0.50" and "0 kg" to an INTEGER, or to be empty, but not the "-" that stands for a missing
// one; or only to begin with a number.
enum class ZeroRule { AnyText, ZeroText, NumberOrEmpty, Number };

// Skips what the C library skips before a number and from_chars doesn't.
std::string_view startOfNumber(std::string_view text) {
  // White space and the plus all lie at or below '+', and the digits, '-' and '.' above it.
  if (text.empty() || text[0] > '+') return text;
  text = platform::trim(text, kWhiteSpace);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  return text;
}

// The text up to where its number ends, as of "2 pcs" or "1.5x"; all of it if it begins with none.
std::string_view leadingNumber(std::string_view text) {
  const auto skip = [&](size_t at, std::string_view any) {
    return std::min(text.find_first_not_of(any, at), text.size());
  };
  constexpr std::string_view kDigits = "0123456789";
  const size_t start = skip(0, " "), whole = start + (start < text.size() && text[start] == '-');
  const size_t point = skip(whole, kDigits);
  const bool hasPoint =
      point < text.size() && (text[point] == '.' || text[point] == settings().decimalPoint);
  const size_t end = hasPoint ? skip(point + 1, kDigits) : point;
  if (end - whole <= hasPoint) return text;
  if (end == text.size() || (text[end] != 'e' && text[end] != 'E')) return text.substr(0, end);
  const size_t power = end + 1,
               digits = power + (power < text.size() && std::strchr("+-", text[power]));
  const size_t last = skip(digits, kDigits);
  return text.substr(0, last > digits ? last : end);
}

bool countsAsZero(std::string_view text, ZeroRule rule) {
  const std::string_view number = platform::trim(text, kWhiteSpace);
  if (rule == ZeroRule::AnyText) return true;
  if (rule == ZeroRule::ZeroText) {
    return std::ranges::all_of(number, [](char each) {
      return std::strchr("+-.0eE", each) || each == settings().decimalPoint;
    });
  }
  if (number.empty()) return rule == ZeroRule::NumberOrEmpty;
  return isWholeNumberText(leadingNumber(startOfNumber(number)));
}

Conversion fromInteger(int64_t n, XoType type, Value& result) {
  if (isInteger(type) && !fitsInteger(n, type)) return Conversion::OutOfRange;
  result = isInteger(type) ? Value::ofInteger(n, type) : Value::ofDouble(n, type);
  return Conversion::Done;
}

Conversion fromDouble(double x, XoType type, Value& result) {
  if (isInteger(type)) {
    // The range of a 64-bit integer. A NaN is not in it.
    return x >= -0x1p63 && x < 0x1p63 ? fromInteger(x, type, result) : Conversion::OutOfRange;
  }
  const Value number = Value::ofDouble(x, type);
  if (std::isinf(number.floating()) && !std::isinf(x)) return Conversion::OutOfRange;
  result = number;
  return Conversion::Done;
}

// The point may be the locale's. False for a number that is too large; `x` is then infinite.
bool readDouble(std::string_view text, double& x) {
  text = startOfNumber(text);
  x = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), x);
  if (end != text.end()) {
    const char point = settings().decimalPoint;
    if (const size_t at = text.find_first_not_of("-0123456789");
        point != '.' && at != text.npos && text[at] == point) {
      return readDouble(std::string(text).replace(at, 1, "."), x);
    }
  }
  // Too large and too small are reported alike. What is too small is 0.
  if (error == std::errc::result_out_of_range) {
    const DecimalDigits digits(text);
    if (digits.magnitude > 0) x = digits.negative ? -HUGE_VAL : HUGE_VAL;
    return digits.magnitude <= 0;
  }
  if (!std::isfinite(x) && !platform::trim({end, text.end()}).empty())
    x = 0;  // a word that only begins with "inf" or "nan", such as "information"
  return true;
}

Conversion textToNumber(std::string_view text, XoType type, ZeroRule rule, Value& result) {
  if (isInteger(type)) {
    const std::string_view digits = startOfNumber(text);
    int64_t n = 0;
    if (std::from_chars(digits.begin(), digits.end(), n).ec == std::errc::result_out_of_range)
      return Conversion::OutOfRange;
    return n || countsAsZero(text, rule) ? fromInteger(n, type, result) : Conversion::BadText;
  }
  double x;
  if (!readDouble(text, x)) return Conversion::OutOfRange;
  // "0.0" is always a floating-point zero, also where an integer would have to be "0".
  if (x == 0 && !countsAsZero(text, std::min(rule, ZeroRule::NumberOrEmpty)))
    return Conversion::BadText;
  return fromDouble(x, type, result);
}

Conversion textToDecimal(std::string_view text, XoType type, Arena& arena, Value& result) {
  if (!validateNumeric(text)) return Conversion::BadDecimal;
  auto isLocalePoint = [](char c) { return !platform::isDigit(c) && !std::strchr(".-+ eE", c); };
  if (std::any_of(text.begin(), text.end(), isLocalePoint)) {
    char* copy = copyBytes(text.data(), text.size(), arena);
    std::replace_if(copy, copy + text.size(), isLocalePoint, '.');
    text = {copy, text.size()};
  }
  result = Value::ofText(text, type);
  return Conversion::Done;
}

Conversion fromBytes(std::string_view bytes, XoType type, Arena& arena, Value& result) {
  if (isLong(type)) {
    TRACE(TM_INFORMATION,
          "dam_cvrt_val() Updating the Value node from Type=%d to SQL_VAL_DATA_CHAIN",
          SQL_VAL_LITERAL);
    result = copyData(type, bytes.data(), bytes.size(), arena);
  } else {
    result = Value::ofText(bytes, type);
  }
  return Conversion::Done;
}

// "0x4142" is the two bytes "AB". Any text without that prefix is its own bytes.
Conversion textToBytes(std::string_view text, XoType type, Arena& arena, Value& result) {
  if (!text.starts_with("0x") && !text.starts_with("0X"))
    return fromBytes(text, type, arena, result);
  if (text.size() % 2) return Conversion::BadText;
  const size_t size = text.size() / 2 - 1;
  char* bytes = copyBytes(text.data(), size, arena);
  for (size_t i = 0; i < size; ++i) {
    const char* pair = &text[2 * i + 2];
    uint8_t byte = 0;
    if (std::from_chars(pair, pair + 2, byte, 16).ptr != pair + 2) return Conversion::BadText;
    bytes[i] = byte;
  }
  return fromBytes({bytes, size}, type, arena, result);
}

Conversion widen(std::string_view text, XoType type, Arena& arena, Value& result) {
  if (text.size() > INT32_MAX / sizeof(char16_t)) return Conversion::OutOfRange;
  auto* units = arena.allocateArray<char16_t>(text.size() + 1);
  const size_t count = platform::toUtf16(text, {units, text.size()}).written;
  units[count] = 0;
  result = Value::ofText({units, count}, type);
  return Conversion::Done;
}

std::string_view narrow(std::u16string_view text, Arena& arena) {
  const size_t size = platform::utf8Length(text);
  if (size > INT32_MAX) failOutOfRange();
  char* bytes = arena.allocateArray<char>(size + 1);
  platform::toUtf8(text, {bytes, size});
  bytes[size] = 0;
  return {bytes, size};
}

// Whatever the record of a DATE holds as its time of day is cleared. A TIME whose record holds no
// valid day gets today's.
Conversion fromDateTime(SqlDateTime time, XoType from, XoType type, Arena& arena, Value& result) {
  if (from == SQL_DATE || type == SQL_DATE) time.hour = time.minute = time.second = 0;
  if (from == SQL_DATE || type == SQL_DATE || !validateDateTime(time, SQL_TIME) ||
      time.fraction < 0 || time.fraction >= kNanosecondsPerSecond)
    time.fraction = 0;
  if (from == SQL_TIME && !validateDateTime(time, SQL_DATE)) {
    const SqlDateTime today = currentDateTime();
    time.year = today.year, time.month = today.month, time.day = today.day;
  }
  result = copyDateTime(time, type, arena);
  return Conversion::Done;
}

Conversion fromText(std::string_view text, XoType type, ZeroRule rule, Arena& arena,
                    Value& result) {
  if (isInteger(type) || isFloating(type)) return textToNumber(text, type, rule, result);
  if (isNarrowText(type) || type == XO_TYPE_ANY) {
    result = Value::ofText(text, type == XO_TYPE_ANY ? SQL_VARCHAR : type);
    return Conversion::Done;
  }
  if (isDecimal(type)) return textToDecimal(text, type, arena, result);
  if (isWideText(type)) return widen(text, type, arena, result);
  if (isBinary(type)) return textToBytes(text, type, arena, result);
  if (!isDateTime(type)) return Conversion::Unsupported;
  SqlDateTime time;
  const Conversion outcome = parseDateTime(text, time);
  if (outcome != Conversion::Done) return outcome;
  return fromDateTime(time, SQL_TIMESTAMP, type, arena, result);
}

// Whether the text's number goes on where it can't be read, as in "19,99", "1,234.50", "19.99-",
// "0x1F" and "1 000", whose blank may be one of several that aren't ASCII.
bool isCutNumber(std::string_view text) {
  text = startOfNumber(platform::trim(text, kWhiteSpace));
  size_t position = leadingNumber(text).size();
  if (position == text.size()) return false;
  if (platform::trim(text.substr(position)) == "-") return true;
  if (text.starts_with("0x") || text.starts_with("0X")) return true;
  const char32_t next = platform::nextCharacter(text, position);
  return position < text.size() && platform::isDigit(text[position]) &&
         (next > 0x7F || std::strchr(",.' _", static_cast<char>(next)));
}

// What a CAST or a comparison takes for a number: of "2 pcs" the 2.
Conversion fromGivenText(std::string_view text, XoType type, ZeroRule rule, Arena& arena,
                         Value& result) {
  if (!isNumber(type)) return fromText(text, type, rule, arena, result);
  if (isCutNumber(text)) return Conversion::BadText;
  const std::string_view number = leadingNumber(startOfNumber(text));
  // The reader of integers would take "1e3" for 1.
  const bool hasExponent = number.find_first_of("eE") != number.npos && isWholeNumberText(number);
  if (isDecimal(type) || (isInteger(type) && hasExponent)) {
    if (number.find_first_of("0123456789") == number.npos) return Conversion::BadDecimal;
    const std::string_view terminated = copyText(number, SQL_VARCHAR, arena).text();
    const Conversion outcome =
        textToDecimal(terminated, isDecimal(type) ? type : XoType{SQL_NUMERIC}, arena, result);
    return outcome == Conversion::Done ? convertValue(result, type, arena, result) : outcome;
  }
  const Conversion outcome = fromText(text, type, rule, arena, result);
  // Python and others write "nan" for a missing number.
  const bool isMissing =
      outcome == Conversion::Done && isFloating(type) && std::isnan(result.floating());
  return isMissing ? Conversion::BadText : outcome;
}

// A text shows 15 digits of a DOUBLE. But a number of more before the point, such as the account
// 4539578763621486, must equal itself in a column of decimals.
std::string_view textForDecimal(const Value& value, ShortText& buffer) {
  const bool isReal = value.type == SQL_REAL;
  const double x = isFloating(value.type) ? value.floating() : 0;
  if (!std::isfinite(x) || std::abs(x) < (isReal ? 1e7 : 1e15)) return formatValue(value, buffer);
  char *const start = buffer.bytes, *const end = std::end(buffer.bytes);
  return {start,
          (isReal ? std::to_chars(start, end, static_cast<float>(x)) : std::to_chars(start, end, x))
              .ptr};
}

// As a DOUBLE, 19.99 * 100 is a little less than 1999. To a decimal it is 1999, by the digits that
// are shown, and so it is to an integer. Others, which are most, needn't be written.
double shownNumber(const Value& value) {
  const double x = value.floating(), size = std::abs(x), nearest = std::nearbyint(x);
  const bool isReal = value.type == SQL_REAL;
  const bool isClose = x != nearest && size < (isReal ? 1e7 : 1e15) &&
                       std::abs(x - nearest) < size * (isReal ? 1e-6 : 1e-14);
  ShortText buffer;
  return isClose ? parseDouble(formatValue(value, buffer)) : x;
}

Conversion fromLiteral(const Value& value, XoType type, Arena& arena, Value& result) {
  const XoType from = value.type;
  const bool toPlainNumber = isInteger(type) || isFloating(type);
  if (isInteger(from) && toPlainNumber) return fromInteger(value.integer, type, result);
  if (isFloating(from) && toPlainNumber)
    return fromDouble(isInteger(type) ? shownNumber(value) : value.floating(), type, result);
  if (isDecimal(from) && isInteger(type) && validateNumeric(value.text())) {
    const std::optional<int64_t> whole = Decimal::parse(value.text()).toInteger();
    return whole ? fromInteger(*whole, type, result) : Conversion::OutOfRange;
  }
  if (isDecimal(from)) return fromText(value.text(), type, ZeroRule::NumberOrEmpty, arena, result);
  if (isNarrowText(from))
    return fromGivenText(value.text(), type, ZeroRule::NumberOrEmpty, arena, result);
  if ((isWideText(from) || isBinary(from)) && isBinary(type))
    return fromBytes(value.text(), type, arena, result);
  if (isWideText(from) && isWideText(type)) {
    result = Value::ofText(value.wideText(), type);
    return Conversion::Done;
  }
  if (isWideText(from)) {
    const std::string_view text = narrow(value.wideText(), arena);
    return fromGivenText(text, type, ZeroRule::Number, arena, result);
  }
  if (isDateTime(from) && isDateTime(type))
    return fromDateTime(*value.dateTime, from, type, arena, result);
  if (isNumber(from) ? isText(type) || isDecimal(type) : isDateTime(from) && isText(type)) {
    ShortText buffer;
    const Value text =
        copyText(isDecimal(type) ? textForDecimal(value, buffer) : formatValue(value, buffer),
                 SQL_VARCHAR, arena);
    const Conversion outcome = fromText(text.text(), type, ZeroRule::ZeroText, arena, result);
    if (isDecimal(type) && outcome == Conversion::Done) result = plainDecimal(result, arena);
    return outcome;
  }
  return Conversion::Unsupported;
}

}  // namespace

Conversion convertValue(const Value& value, XoType type, Arena& arena, Value& result) {
  if (value.type == type || type == XO_TYPE_ANY ||
      (value.kind == ValueKind::Array && isArray(type))) {
    result = value;
  } else if (value.isNull()) {
    result = Value::null(type);
  } else if (value.isLiteral() || value.kind == ValueKind::Chain) {
    return fromLiteral(flatten(value, arena), type, arena, result);
  } else {
    return Conversion::Unsupported;
  }
  return Conversion::Done;
}

Conversion convertText(std::string_view text, XoType type, Arena& arena, Value& result) {
  return fromText(text, type, ZeroRule::ZeroText, arena, result);
}

Conversion textToValue(std::string_view text, XoType type, Arena& arena, Value& result) {
  return fromText(copyText(text, SQL_VARCHAR, arena).text(), type, ZeroRule::AnyText, arena,
                  result);
}

bool isWholeNumberText(std::string_view text) {
  const auto take = [&](std::string_view any) {
    const bool found = !text.empty() && any.find(text[0]) != any.npos;
    text.remove_prefix(found);
    return found;
  };
  const auto takeDigits = [&] {
    const size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
    text.remove_prefix(count);
    return count;
  };
  take("+-");
  size_t digits = takeDigits();
  if (take(".") || take({&settings().decimalPoint, 1})) digits += takeDigits();
  if (take("eE")) {
    take("+-");
    if (!takeDigits()) return false;
  }
  return digits > 0 && text.empty();
}

Conversion convertForStoring(const Value& value, XoType type, Arena& arena, Value& result) {
  if (value.isNull() || !isText(value.type) || !isNumber(type))
    return convertValue(value, type, arena, result);
  const std::string_view text =
      platform::trim(flatten(convert(value, SQL_VARCHAR, arena), arena).text(), kWhiteSpace);
  if (isFloating(type) && !std::isfinite(parseDouble(text)) &&
      text.find_first_of("0123456789") == text.npos) {
    return convertText(text, type, arena, result);  // "NAN" and "INF", as they are written out
  }
  if (!isWholeNumberText(text)) return Conversion::NotANumber;
  const std::string_view terminated = copyText(text, SQL_VARCHAR, arena).text();
  if (isFloating(type) || (isInteger(type) && text.find_first_not_of("+-0123456789") == text.npos))
    return convertText(terminated, type, arena, result);
  // The reader of integers would take "1e3" for 1, and refuse "0.5".
  Value exact;
  const Conversion outcome =
      convertText(terminated, isInteger(type) ? SQL_NUMERIC : type, arena, exact);
  if (outcome != Conversion::Done) return outcome;
  return convertValue(plainDecimal(exact, arena), type, arena, result);
}

bool recordCause(Conversion outcome, std::string_view destination) {
  switch (outcome) {
    case Conversion::NotANumber:
      addErrorWithState("22018", formatted("Invalid character value: the text is not a number. %s.",
                                           destination));
      return true;
    case Conversion::BadDecimal: addError(Message::InvalidNumericLiteral); return true;
    case Conversion::BadDateTime: addError(Message::InvalidDateTimeLiteral); return true;
    case Conversion::DateTimeTooLong:
      damdrv_addError(nullptr, nullptr, Message::InvalidDateTimeLiteral, 0,
                      "Invalid date/time literal. Literal value is too long.");
      return true;
    case Conversion::OutOfRange: addOutOfRange(destination); return true;
    default: return false;
  }
}

void recordText(const Value& text, XoType type, std::string_view place) {
  constexpr size_t kLongestShown = 60;
  addErrorWithState("22018", formatted("The text '%s'%s can't be converted to %s.",
                                       platform::cutText(displayText(text), kLongestShown), place,
                                       getSqlTypeName(type)));
}

Value convert(const Value& value, XoType type, Arena& arena) {
  Value result;
  const Conversion outcome = convertValue(value, type, arena, result);
  if (outcome == Conversion::Done) return result;
  if (isText(value.type) && outcome != Conversion::OutOfRange && getSqlTypeName(type))
    recordText(value, type);
  if (recordCause(outcome)) throw Failure{};
  fail(Message::ValueConversion, value.type, type);
}

Value convertUncut(const Value& value, XoType type, Arena& arena) {
  Value said;
  if (value.isNull() || !isText(value.type) || (type != SQL_DATE && type != SQL_TIME) ||
      convertValue(value, SQL_TIMESTAMP, arena, said) != Conversion::Done)
    return convert(value, type, arena);
  const SqlDateTime& time = *said.dateTime;
  const bool isCut = type == SQL_DATE ? secondOfDay(time) > 0 || time.fraction > 0
                                      : dateTimeTypeOf(displayText(value)) != SQL_TIME;
  if (!isCut) return convert(said, type, arena);
  const char* const name = getSqlTypeName(type);
  addErrorWithState("22018", formatted("The text '%s' would be cut to a %s. Cast it to TIMESTAMP, "
                                       "and any %s beside it.",
                                       displayText(value), name, name));
  throw Failure{};
}

Value flatten(const Value& value, Arena& arena) {
  if (value.kind != ValueKind::Chain) return value;
  const DataChain& chain = *value.chain;
  if (chain.size > INT32_MAX) failOutOfRange();
  if (chain.first && !chain.first->next)
    return Value::pointingTo(chain.first->bytes(), chain.size, value.type);
  char* whole = arena.allocateArray<char>(chain.size + kTerminatorSize);
  char* end = whole;
  for (const DataChain::Piece* piece = chain.first; piece; piece = piece->next)
    end = std::copy_n(piece->bytes(), piece->size, end);
  std::fill_n(end, kTerminatorSize, 0);
  return Value::pointingTo(whole, chain.size, value.type);
}

std::string_view formatValue(const Value& value, ShortText& buffer) {
  if (isDateTime(value.type)) return dateTimeToText(*value.dateTime, value.type, buffer);
  if (isDecimal(value.type)) return value.text();
  char *start = buffer.bytes, *end = std::end(buffer.bytes) - 1;
  if (isInteger(value.type)) {
    end = std::to_chars(start, end, value.integer).ptr;
  } else {
    const double x = std::isnan(value.floating()) ? NAN : value.floating();  // without its sign
    const int digits = value.type == SQL_REAL ? kRealDigits : kDoubleDigits;
    end = std::to_chars(start, end, x, std::chars_format::general, digits).ptr;
    std::transform(start, end, start, platform::asciiUpper<char>);
  }
  *end = 0;
  return {start, end};
}

std::string displayText(const Value& value) {
  if (value.isNull() || value.isEmpty()) return "NULL";
  if (value.kind == ValueKind::Interval) return std::string(value.interval->text);
  if (value.kind == ValueKind::Array) {
    std::string text = "[";
    for (int i = 0; i < value.array->count; ++i)
      text += (i ? "," : "") + displayText(value.array->elements[i]);
    return text + "]";
  }
  Arena arena;
  const Value whole = flatten(value, arena);
  if (isWideText(value.type)) return platform::toUtf8(whole.wideText());
  if (isNarrowText(value.type)) return std::string(whole.text());
  if (isBinary(value.type)) {
    std::string text = "0x";
    for (unsigned char byte : whole.text()) text += formatted("%02X", byte);
    return text;
  }
  ShortText buffer;
  return std::string(formatValue(value, buffer));
}

double parseDouble(std::string_view text) {
  double x;
  readDouble(text, x);
  return x;
}

}  // namespace engine
