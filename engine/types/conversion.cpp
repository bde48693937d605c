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
#include "engine/types/number_text.h"
#include "platform/computed_numbers.h"
#include "platform/digits.h"
#include "platform/text.h"

namespace engine {
namespace {

// How many significant digits formatValue writes of a REAL and of the other floating-point types.
// textForDecimal uses the same numbers to judge whether that short text still reaches the last
// place wanted.
constexpr int kRealDigits = 7, kDoubleDigits = 15;

// Takes integer and floating-point types alone; callers sort out the rest first. The range is
// checked for integers, so -1 is refused as a TINYINT. A floating-point type takes n as a double,
// which is rounded where n needs more than 53 bits. On OutOfRange `result` is left as it was.
Conversion fromInteger(int64_t n, XoType type, Value& result) {
  if (isInteger(type) && !fitsInteger(n, type)) return Conversion::OutOfRange;
  result = isInteger(type) ? Value::ofInteger(n, type) : Value::ofDouble(n, type);
  return Conversion::Done;
}

Conversion fromDouble(double x, XoType type, Value& result) {
  // Passing x on as an int64_t cuts its fraction toward zero: -2.5 becomes -2. The check has to
  // come first, because converting a double that doesn't fit is undefined. 2^63 itself is shut
  // out, being one more than the largest int64_t.
  if (isInteger(type)) {
    // The range of a 64-bit integer. A NaN is not in it.
    return x >= -0x1p63 && x < 0x1p63 ? fromInteger(x, type, result) : Conversion::OutOfRange;
  }
  // The number is made first and then read back, since it may become infinite in a narrower type:
  // 1e300 does as a REAL and is refused. An x that was infinite before is a value and passes.
  const Value number = Value::ofDouble(x, type);
  if (std::isinf(number.floating()) && !std::isinf(x)) return Conversion::OutOfRange;
  result = number;
  return Conversion::Done;
}

// What readNumber has found in front of a point.
Conversion wholePart(std::string_view number, XoType type, Value& result) {
  // from_chars stops at the first character that can't belong to an integer, so "1.9" gives 1.
  // With no digit before the point it reports an error other than the range and leaves n at 0,
  // which is how ".99" becomes 0.
  int64_t n = 0;
  const auto [end, error] = std::from_chars(number.begin(), number.end(), n);
  return error == std::errc::result_out_of_range ? Conversion::OutOfRange
                                                 : fromInteger(n, type, result);
}

// All that it has found, as a double; infinite if that is too large.
double valueOf(std::string_view number) {
  // An empty `number` gives 0: from_chars then stops at once, which is also the end, and x stays
  // as it is.
  double x = 0;
  const auto [end, error] = std::from_chars(number.begin(), number.end(), x);
  // from_chars knows no locale and stops at a decimal comma. With the comma replaced, the second
  // call reads to the end.
  if (end != number.end()) {  // at the locale's point
    std::string plain(number);
    std::ranges::replace(plain, settings().decimalPoint, '.');
    return valueOf(plain);
  }
  // Too large and too small are reported alike. What is too small is 0.
  if (error != std::errc::result_out_of_range) return x;
  // The magnitude tells the two apart: "1e-400" gives 0 and "1e999" infinity, with the sign of the
  // text.
  const DecimalDigits digits(number);
  return digits.magnitude <= 0 ? 0 : digits.negative ? -HUGE_VAL : HUGE_VAL;
}

// The value of a text that is a DOUBLE as it is written out, with nothing around it. Most are, and
// are so spared readNumber. None for another `type`.
std::optional<double> writtenValue(std::string_view text, XoType type) {
  double x = 0;
  if (!isFloating(type)) return {};
  // Reading must reach the end, or "12abc" would pass as 12. from_chars takes no leading plus or
  // blank, so " +5" is left to readNumber, but it does take "inf" and "nan". Callers that want no
  // NaN have to check for it.
  const auto [end, error] = std::from_chars(text.begin(), text.end(), x);
  return end == text.end() && error == std::errc() ? std::optional(x) : std::nullopt;
}

// The same for "INF" and "NAN" alone.
std::optional<double> valueOfWord(const NumberText& text, XoType type) {
  return text.number.empty() ? writtenValue(text.rest, type) : std::nullopt;
}

// The result points to `text` itself, unless a locale's point had to be replaced; then it points
// to a changed copy in the arena. Under a decimal comma "-1,5" becomes "-1.5".
Conversion textToDecimal(std::string_view text, XoType type, Arena& arena, Value& result) {
  if (!validateNumeric(text)) return Conversion::BadDecimal;
  // This takes whatever a plain decimal can't contain for the locale's point. It may do so because
  // validateNumeric has already refused texts with other strange characters, so the two steps
  // can't change places.
  auto isLocalePoint = [](char c) { return !platform::isDigit(c) && !std::strchr(".-+ eE", c); };
  if (std::any_of(text.begin(), text.end(), isLocalePoint)) {
    char* copy = copyBytes(text.data(), text.size(), arena);
    std::replace_if(copy, copy + text.size(), isLocalePoint, '.');
    text = {copy, text.size()};
  }
  result = Value::ofText(text, type);
  return Conversion::Done;
}

// A long type gets a chain made by copyData. A value of another type points to `bytes`, which must
// live as long as it does.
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
  // Two digits make a byte, and the prefix is two characters as well, so an odd length means half
  // a byte: "0x414" is refused.
  if (text.size() % 2) return Conversion::BadText;
  // One pair is the prefix: "0x4142" has 6 characters, hence 6 / 2 - 1 = 2 bytes. A bare "0x"
  // gives none.
  const size_t size = text.size() / 2 - 1;
  // The copy serves as writable memory of the right size; the loop overwrites what was copied.
  char* bytes = copyBytes(text.data(), size, arena);
  for (size_t i = 0; i < size; ++i) {
    const char* pair = &text[2 * i + 2];
    uint8_t byte = 0;
    // Both characters must be used up. Of "4G" from_chars would take the 4 and report no error.
    if (std::from_chars(pair, pair + 2, byte, 16).ptr != pair + 2) return Conversion::BadText;
    bytes[i] = byte;
  }
  return fromBytes({bytes, size}, type, arena, result);
}

Conversion widen(std::string_view text, XoType type, Arena& arena, Value& result) {
  // The limit keeps the size in bytes within 32 bits. As many units as `text` has bytes are
  // enough, since no character takes more units in UTF-16 than bytes in UTF-8. One more holds the
  // terminator, which `count` leaves out.
  if (text.size() > INT32_MAX / sizeof(char16_t)) return Conversion::OutOfRange;
  auto* units = arena.allocateArray<char16_t>(text.size() + 1);
  const size_t count = platform::toUtf16(text, {units, text.size()}).written;
  units[count] = 0;
  result = Value::ofText({units, count}, type);
  return Conversion::Done;
}

// It returns a text and so has no outcome to give: one that is too long leaves through
// failOutOfRange, even when the caller is convertValue.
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
  // A fraction counts only beside a valid time of day and within one second. `time` is a copy, so
  // the source keeps its record.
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

// fromText asks for years of at least 1 digit, fromGivenText for 4.
Conversion fromDateText(std::string_view text, XoType type, Arena& arena, Value& result,
                        size_t leastYearDigits) {
  SqlDateTime time;
  const Conversion outcome = parseDateTime(text, time, leastYearDigits);
  if (outcome != Conversion::Done) return outcome;
  // The record passes as a TIMESTAMP whatever the text held, so fromDateTime doesn't fill in
  // today's date here.
  return fromDateTime(time, SQL_TIMESTAMP, type, arena, result);
}

// The text is taken as a whole; finding a number at its start is up to the callers. Integers and
// floating-point numbers are Unsupported here, so callers must deal with these before.
Conversion fromText(std::string_view text, XoType type, Arena& arena, Value& result) {
  if (isNarrowText(type) || type == XO_TYPE_ANY) {
    result = Value::ofText(text, type == XO_TYPE_ANY ? SQL_VARCHAR : type);
    return Conversion::Done;
  }
  if (isDecimal(type)) return textToDecimal(text, type, arena, result);
  if (isWideText(type)) return widen(text, type, arena, result);
  if (isBinary(type)) return textToBytes(text, type, arena, result);
  if (isDateTime(type)) return fromDateText(text, type, arena, result, 1);
  return Conversion::Unsupported;
}

// The value of a number that readNumber has found.
Conversion fromNumber(std::string_view number, XoType type, Arena& arena, Value& result) {
  if (isFloating(type)) {
    const double x = valueOf(number);
    // fromDouble lets infinity pass, so a number that became infinite must be caught here. That
    // keeps "1e999" out of range while the word "INF" is a value.
    return std::isinf(x) ? Conversion::OutOfRange : fromDouble(x, type, result);
  }
  if (isDecimal(type)) {
    // Python's Decimal(19.99) has 51 digits.
    const bool isTooLong =
        number.size() > kMaxDecimalText && DecimalDigits(number).magnitude <= Decimal::kMaxDigits;
    // Decimal::parse rounds a text with too many digits: one that goes on with ...591083526 ends
    // in ...591084. A number too large for a Decimal isn't shortened. Either way the digits go to
    // the arena, since the result of textToDecimal points to what it is given.
    const Value digits =
        isTooLong ? Decimal::parse(number).toValue(type, arena) : copyText(number, type, arena);
    return textToDecimal(digits.text(), type, arena, result);
  }
  // Rounding comes before cutting, so that a tiny error doesn't cost a whole unit: "-6.9999996"
  // becomes -7, while "1.5" still becomes 1.
  number = withPlaces(Value::ofText(number), platform::kPlacesBeforeCut, arena).text();
  // An exponent moves the point.
  if (number.find_first_of("eE") == number.npos) return wholePart(number, type, result);
  // wholePart would take "1e3" for 1. Decimal gives 1000, and 0 for "1e-3"; "1e99" has no 64-bit
  // integer and is out of range.
  const std::optional<int64_t> whole = Decimal::parse(number).toInteger();
  return whole ? fromInteger(*whole, type, result) : Conversion::OutOfRange;
}

// What a CAST or an order takes for a number: of "2 pcs" the 2, and an empty text for NULL.
Conversion fromGivenText(std::string_view text, XoType type, Arena& arena, Value& result) {
  constexpr size_t kYearDigits = 4;
  if (isDateTime(type)) return fromDateText(text, type, arena, result, kYearDigits);
  if (!isNumber(type)) return fromText(text, type, arena, result);
  // The quick way for a plain DOUBLE. A NaN is held back so that it ends below as BadText.
  if (const auto x = writtenValue(text, type); x && !std::isnan(*x))
    return fromDouble(*x, type, result);
  const NumberText read = readNumber(text);
  // A number counts if what follows leaves no doubt where it ends: "2, or 3" gives 2, but "19,99"
  // is refused under a decimal point, and so is "1 000".
  if (read.endsThere()) return fromNumber(read.number, type, arena, result);
  if (read.number.empty() && read.rest.empty()) {
    result = Value::null(type);
    return Conversion::Done;
  }
  // For a decimal the outcome tells whether no number was found, as in "-kg", or one with a
  // doubtful end, as in "123.45-".
  if (isDecimal(type)) return read.number.empty() ? Conversion::BadDecimal : Conversion::BadText;
  const auto word = valueOfWord(read, type);
  // Infinity is accepted as a word and NaN is not. For an integer type there is no word, so the
  // outcome is BadText.
  return word && std::isinf(*word) ? fromDouble(*word, type, result) : Conversion::BadText;
}

// A text shows 15 digits of a DOUBLE. Where these don't reach the last of the `places`, all count:
// the account 4539578763621486 must equal itself among decimals, and 12345678901234.56 has cents.
std::string_view textForDecimal(const Value& value, int places, ShortText& buffer) {
  const bool isReal = value.type == SQL_REAL;
  const double x = isFloating(value.type) ? value.floating() : 0;
  // With 0 places the limit for a DOUBLE is 10^15, which 4539578763621486 exceeds; with 2 places
  // it is 10^13, which 12345678901234.56 exceeds. Integers count as 0 and so go to formatValue, as
  // do infinity and NaN, whose words textToDecimal then refuses.
  if (!std::isfinite(x) ||
      std::abs(x) < std::pow(10, (isReal ? kRealDigits : kDoubleDigits) - places))
    return formatValue(value, buffer);
  char *const start = buffer.bytes, *const end = std::end(buffer.bytes);
  // Without a precision to_chars writes the shortest text that reads back as the same number. A
  // REAL must be cast to float first, or the digits of the wider double would appear. This text
  // has no terminator.
  return {start,
          (isReal ? std::to_chars(start, end, static_cast<float>(x)) : std::to_chars(start, end, x))
              .ptr};
}

// What an integer is cut from. Of a REAL 7 digits count: 19.99 * 100 is a little less than 1999.
double withoutError(const Value& number) {
  const double x = number.floating(), size = std::abs(x);
  // For a DOUBLE wholeIfNearly decides: 19.99 * 100 counts as 1999, while 1998.999999 stays and is
  // cut to 1998.
  if (number.type != SQL_REAL) return platform::wholeIfNearly(x);
  // Others, which are most, needn't be written.
  const double toNearest = std::abs(x - std::nearbyint(x));
  // A REAL of 1998.99988 is 0.00012 away from 1999, less than the 0.002 allowed. Its 7 digits are
  // written as "1999" and read back. From 10^7 on, 7 digits would lose whole units, so x stays.
  ShortText buffer;
  return toNearest > 0 && toNearest < size * 1e-6 && size < 1e7
             ? parseDouble(formatValue(number, buffer))
             : x;
}

// The order of the cases matters, as later ones rely on what earlier ones have taken. `value` must
// be one literal, neither NULL nor a chain; convertValue sees to that.
Conversion fromLiteral(const Value& value, XoType type, Arena& arena, Value& result, int places) {
  const XoType from = value.type;
  const bool toPlainNumber = isInteger(type) || isFloating(type);
  if (isInteger(from) && toPlainNumber) return fromInteger(value.integer, type, result);
  if (isFloating(from) && toPlainNumber)
    return fromDouble(isInteger(type) ? withoutError(value) : value.floating(), type, result);
  if (isDecimal(from) && !toPlainNumber) return fromText(value.text(), type, arena, result);
  if (isDecimal(from) || isNarrowText(from))
    return fromGivenText(value.text(), type, arena, result);
  // Wide text gives its UTF-16 bytes as they are: u"A" becomes 0x4100. This must come before the
  // narrowing below, after which "0x..." would be read as hexadecimal digits, as it is for narrow
  // text.
  if ((isWideText(from) || isBinary(from)) && isBinary(type))
    return fromBytes(value.text(), type, arena, result);
  if (isWideText(from) && isWideText(type)) {
    result = Value::ofText(value.wideText(), type);
    return Conversion::Done;
  }
  if (isWideText(from)) return fromGivenText(narrow(value.wideText(), arena), type, arena, result);
  if (isDateTime(from) && isDateTime(type))
    return fromDateTime(*value.dateTime, from, type, arena, result);
  if (isNumber(from) ? isText(type) || isDecimal(type) : isDateTime(from) && isText(type)) {
    ShortText buffer;
    // The copy is needed because the result may point to its text, and `buffer` ends with this
    // block.
    const Value text = copyText(
        isDecimal(type) ? textForDecimal(value, places, buffer) : formatValue(value, buffer),
        SQL_VARCHAR, arena);
    const Conversion outcome = fromText(text.text(), type, arena, result);
    // An exponent is written out where possible: -2e-5 becomes -0.00002, but 1e300 keeps its
    // exponent.
    if (isDecimal(type) && outcome == Conversion::Done) result = plainDecimal(result, arena);
    return outcome;
  }
  return Conversion::Unsupported;
}

}  // namespace

Conversion convertValue(const Value& value, XoType type, Arena& arena, Value& result, int places) {
  // The result shares the data of `value`, chains included. Arrays pass as they are, whatever
  // their elements.
  if (value.type == type || type == XO_TYPE_ANY ||
      (value.kind == ValueKind::Array && isArray(type))) {
    result = value;
  } else if (value.isNull()) {
    result = Value::null(type);
  } else if (value.isLiteral() || value.kind == ValueKind::Chain) {
    return fromLiteral(flatten(value, arena), type, arena, result, places);
  } else {
    return Conversion::Unsupported;
  }
  return Conversion::Done;
}

Conversion convertText(std::string_view text, XoType type, Arena& arena, Value& result) {
  if (!isInteger(type) && !isFloating(type)) return fromText(text, type, arena, result);
  // Unlike fromGivenText, this accepts a NaN.
  if (const auto x = writtenValue(text, type)) return fromDouble(*x, type, result);
  const NumberText read = readNumber(text);
  if (const auto word = valueOfWord(read, type)) return fromDouble(*word, type, result);
  // What follows the number doesn't count, nor does the exponent of an integer. But what isn't a
  // whole number is 0 only if nothing but signs, points and zeros is there.
  const Conversion outcome = isInteger(type) ? wholePart(read.number, type, result)
                                             : fromNumber(read.number, type, arena, result);
  // A zero is doubtful, since it also results when no number was found. For an INTEGER "0.00", "-"
  // and an empty text are 0, but "abc" and "0.5" are refused. `result` may then hold the 0
  // already, so the outcome must be looked at first.
  if (outcome != Conversion::Done ||
      (isInteger(type) ? result.integer != 0 : read.isWhole() || valueOf(read.number) != 0))
    return outcome;
  // The last 0 ends the list, which find_first_not_of reads as a terminated string.
  const char zeros[] = {'+', '-', '.', '0', 'e', 'E', settings().decimalPoint, 0};
  const bool isZero =
      platform::trim(text, platform::kWhiteSpace).find_first_not_of(zeros) == text.npos;
  return isZero ? Conversion::Done : Conversion::BadText;
}

Conversion convertForStoring(const Value& value, XoType type, Arena& arena, Value& result,
                             int places) {
  if (value.isNull() || !isText(value.type) || !isNumber(type))
    return convertValue(value, type, arena, result, places);
  // convert hands back a VARCHAR unchanged, even as a chain, hence the second flatten. Wide text
  // arrives narrowed.
  const NumberText read = readNumber(flatten(convert(value, SQL_VARCHAR, arena), arena).text());
  if (read.isWhole()) {
    const Conversion outcome = fromNumber(read.number, type, arena, result);
    // Decimals are kept in plain form: "1e3" as 1000 and "-.5" as -0.5.
    if (outcome == Conversion::Done && isDecimal(type)) result = plainDecimal(result, arena);
    return outcome;
  }
  const auto word = valueOfWord(read, type);
  return word ? fromDouble(*word, type, result) : Conversion::NotANumber;
}

Conversion convertOperand(const Value& value, XoType type, Arena& arena, Value& result) {
  const Conversion outcome = convertForStoring(value, type, arena, result);
  // Blanks alone are refused for storing but are NULL as an operand.
  if (outcome == Conversion::NotANumber &&
      platform::trim(displayText(value), platform::kWhiteSpace).empty()) {
    result = Value::null(type);
    return Conversion::Done;
  }
  if (outcome != Conversion::Done || !isText(value.type)) return outcome;
  // Both checks look at a conversion that succeeded, so `result` holds a value even when
  // NotANumber is returned. "19.99" has two places and is refused for an INTEGER.
  const bool isNaN = isFloating(type) && std::isnan(result.floating());
  const bool isCut =
      isInteger(type) && DecimalDigits(readNumber(displayText(value)).number).places() > 0;
  return isNaN || isCut ? Conversion::NotANumber : outcome;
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
    // Done, Unsupported and BadText record nothing; the caller must then word the error itself.
    default: return false;
  }
}

void recordText(const Value& text, XoType type, std::string_view place, std::string_view advice) {
  constexpr size_t kLongestShown = 60;
  addErrorWithState("22018", formatted("The text '%s'%s can't be converted to %s.%s%s",
                                       platform::cutText(displayText(text), kLongestShown), place,
                                       getSqlTypeName(type), adviceOn(text, type), advice));
}

std::string_view adviceOn(const Value& given, XoType type) {
  if (!isNumber(type)) return formOf(type);
  const std::string text = displayText(given);
  // The colon is looked for first, so a text with both signs is taken for a duration.
  return text.find(':') != text.npos ? " A duration is its seconds: write 30 * 60 for half an hour."
         : text.find(',') != text.npos ? " Write numbers as 1234.5."
                                       : "";
}

Value convert(const Value& value, XoType type, Arena& arena, int places) {
  Value result;
  const Conversion outcome = convertValue(value, type, arena, result, places);
  if (outcome == Conversion::Done) return result;
  // The message that quotes the text is recorded before the general cause, because clients may see
  // just the first. It needs the name of the type, and a number out of range is left to
  // recordCause.
  if (isText(value.type) && outcome != Conversion::OutOfRange && getSqlTypeName(type))
    recordText(value, type);
  if (recordCause(outcome)) throw Failure{};
  fail(Message::ValueConversion, value.type, type);
}

Value convertUncut(const Value& value, XoType type, Arena& arena) {
  Value said;
  // What can't be cut, or can't be read as a TIMESTAMP, goes to convert, which also reports the
  // failure.
  if (value.isNull() || !isText(value.type) || (type != SQL_DATE && type != SQL_TIME) ||
      convertValue(value, SQL_TIMESTAMP, arena, said) != Conversion::Done)
    return convert(value, type, arena);
  const SqlDateTime& time = *said.dateTime;
  // A DATE may drop a time of midnight: '2024-01-02 00:00:00' passes. A TIME allows no day beside
  // it, so there the form of the text decides.
  const bool isCut = type == SQL_DATE ? secondOfDay(time) > 0 || time.fraction > 0
                                      : dateTimeTypeOf(displayText(value)) != SQL_TIME;
  if (!isCut) return convert(said, type, arena);
  const char* const name = getSqlTypeName(type);
  failWithState("22018", formatted("The text '%s' would be cut to a %s. Cast it to TIMESTAMP, "
                                   "and any %s beside it.",
                                   displayText(value), name, name));
}

Value flatten(const Value& value, Arena& arena) {
  if (value.kind != ValueKind::Chain) return value;
  const DataChain& chain = *value.chain;
  if (chain.size > INT32_MAX) failOutOfRange();
  // A single piece is not copied, so the result lives no longer than the chain.
  if (chain.first && !chain.first->next)
    return Value::pointingTo(chain.first->bytes(), chain.size, value.type);
  // The size of the chain must be the sum of its pieces, or the copying would run past the end. A
  // chain without pieces gives an empty value. The terminator isn't counted.
  char* whole = arena.allocateArray<char>(chain.size + kTerminatorSize);
  char* end = whole;
  for (const DataChain::Piece* piece = chain.first; piece; piece = piece->next)
    end = std::copy_n(piece->bytes(), piece->size, end);
  std::fill_n(end, kTerminatorSize, 0);
  return Value::pointingTo(whole, chain.size, value.type);
}

// The text lies in `buffer`, except that of a decimal, which is the value's own. Both must outlive
// what is returned.
std::string_view formatValue(const Value& value, ShortText& buffer) {
  if (isDateTime(value.type)) return dateTimeToText(*value.dateTime, value.type, buffer);
  if (isDecimal(value.type)) return value.text();
  char *start = buffer.bytes, *end = std::end(buffer.bytes) - 1;
  if (isInteger(value.type)) {
    end = std::to_chars(start, end, value.integer).ptr;
  } else {
    const double x = std::isnan(value.floating()) ? NAN : value.floating();  // without its sign
    const int digits = value.type == SQL_REAL ? kRealDigits : kDoubleDigits;
    // As with %g, trailing zeros are dropped: 0.1 + 0.2 is written as 0.3. Capitals then make
    // 1E+20, INF and NAN.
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
    for (int i = 0; i < value.array->count; ++i) {
      if (i > 0) text += ',';
      text += displayText(value.array->elements[i]);
    }
    return text + "]";
  }
  // Joined pieces need memory just until the function returns, since the result is a string of its
  // own.
  Arena arena;
  const Value whole = flatten(value, arena);
  if (isWideText(value.type)) return platform::toUtf8(whole.wideText());
  if (isNarrowText(value.type)) return std::string(whole.text());
  if (isBinary(value.type)) {
    std::string text = "0x";
    // As a signed char, a byte from 0x80 on would be printed as a negative int with too many
    // digits.
    for (unsigned char byte : whole.text()) text += formatted("%02X", byte);
    return text;
  }
  ShortText buffer;
  return std::string(formatValue(value, buffer));
}

double parseDouble(std::string_view text) {
  if (const auto x = writtenValue(text, SQL_DOUBLE)) return *x;
  const NumberText read = readNumber(text);
  // Words give infinity or NaN, so the result need not be finite. Without word or number, valueOf
  // makes 0 of the empty text.
  return valueOfWord(read, SQL_DOUBLE).value_or(valueOf(read.number));
}

}  // namespace engine
