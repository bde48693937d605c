// What becomes of a value on its way into a column, at each execution: its type, its length, and
// what is refused.
#include <cmath>

#include "engine/base/connection.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "engine/validate/validate.h"
#include "platform/text.h"

namespace engine {
namespace {

[[noreturn]] void failTooLong(const SqlColNode& column, size_t size, const char* unit) {
  addErrorWithState("22001", formatted("String data, right truncation. Column:%ls holds %d %s.",
                                       column.name, size, unit));
  throw Failure{};
}

template <class Char>
std::basic_string_view<Char> fitted(std::basic_string_view<Char> text, const SqlColNode& column,
                                    size_t mostBytes) {
  const int size = column.type.precision;
  const size_t most = size > 0 ? size : text.size();
  if (text.size() <= most && text.size() * sizeof(Char) <= mostBytes) return text;
  size_t end = 0, characters = 0;
  for (size_t next = 0; characters < most && next < text.size(); ++characters, end = next) {
    platform::nextCharacter(text, next);
    if (next * sizeof(Char) > mostBytes) break;
  }
  if (text.find_first_not_of(' ', end) == text.npos) return text.substr(0, end);
  characters == most ? failTooLong(column, most, "characters")
                     : failTooLong(column, mostBytes, "bytes");
}

// The value without the blanks that its column has no room for.
Value shortened(const Value& value, const SqlColNode& column, XmTree& tree) {
  const XoType type = column.type.code;
  if (!isText(type) && !isBinary(type)) return value;
  const size_t size = value.isLiteral() ? value.length : value.chain->size;
  // CREATE TABLE gives both sizes of a wide text in characters.
  const int64_t ofCharacters = int64_t{column.type.precision} * (isWideText(type) ? 2 : 1);
  const int64_t length = std::max<int64_t>(column.type.length, ofCharacters);
  const size_t room = length > 0 ? length : SIZE_MAX;
  if (isBinary(type) || !value.isLiteral()) {
    if (size > room) failTooLong(column, room, "bytes");
    return value;
  }
  const auto cut = [&](auto text) {
    const auto part = fittedText(text, column, room);
    return part.size() == text.size() ? value : copyText(part, type, tree);
  };
  return isWideText(type) ? cut(value.wideText()) : cut(value.text());
}

constexpr double kMostExact = 0x1p53;  // beyond it a DOUBLE lacks some integers

// PHP and Perl give numbers as texts, and one would make texts of a whole column of numbers in
// SQLite. But 01234 and 1.10 say more than their number. A DOUBLE stays one even if it is whole:
// SQLite makes 0 of 7 / 10, but 0.7 of 7.0 / 10.0.
Value numberAmongNumbers(const SqlColNode& column, const Value& value) {
  // A long key would lose digits on its way into a NUMERIC, which is a DOUBLE here.
  const XoType type = takesAnything(column) ? column.type.code : XoType{SQL_BIGINT};
  Arena arena;
  Value number;
  if (!value.isLiteral() || !isText(value.type) || !(isFloating(type) || type == SQL_BIGINT) ||
      convertForStoring(value, type, arena, number) != Conversion::Done)
    return value;
  const double x = isFloating(type) ? number.floating() : 0;
  if (isFloating(type) && std::abs(x) <= kMostExact && std::trunc(x) == x)
    number = Value::ofInteger(static_cast<int64_t>(x), SQL_BIGINT);
  const auto textOf = [&](const Value& each) { return convert(each, SQL_VARCHAR, arena).text(); };
  return std::isfinite(x) && textOf(number) == textOf(value) ? number : value;
}

// SQLite has no decimals, and of a long key a DOUBLE would lose digits.
Value withoutDecimal(const Value& value) {
  if (!value.isLiteral() || !isDecimal(value.type) || DecimalDigits(value.text()).places() > 0)
    return value;
  const std::optional<int64_t> whole = Decimal::parse(value.text()).toInteger();
  const bool isLong = whole && std::abs(static_cast<double>(*whole)) >= kMostExact;
  return isLong ? Value::ofInteger(*whole, SQL_BIGINT) : value;
}

bool isNumeric(const SqlColNode& column) { return column.traits & kColumnMakesNumbers; }

}  // namespace

bool takesAnything(const SqlColNode& column) { return column.traits & kColumnTakesAnything; }

bool keepsText(const SqlColNode& column, const Value& given) {
  return column.traits & kColumnKeepsTexts && isText(given.type) && !given.isNull() &&
         !platform::toUpper(displayText(given)).starts_with("0X");
}

XoType typeStoredIn(const SqlColNode& column, XoType given) {
  if (!takesAnything(column))
    return !isNumeric(column) ? column.type.code : isInteger(given) ? given : XoType{SQL_DOUBLE};
  const bool staysAsGiven = isInteger(given) || isText(given) || isBinary(given);
  return staysAsGiven ? given : isNumber(given) ? SQL_DOUBLE : SQL_VARCHAR;
}

std::string_view fittedText(std::string_view text, const SqlColNode& column, size_t mostBytes) {
  return fitted(text, column, mostBytes);
}

std::u16string_view fittedText(std::u16string_view text, const SqlColNode& column,
                               size_t mostBytes) {
  return fitted(text, column, mostBytes);
}

Value valueForColumn(const DamConn& connection, XmTree& tree, const SqlColNode& column,
                     const Value& given, bool isCopied) {
  const bool seeksNumber = takesAnything(column) ? !isCopied : isNumeric(column);
  Value value = seeksNumber ? numberAmongNumbers(column, given) : given;
  if (takesAnything(column) || isNumeric(column)) value = withoutDecimal(value);
  const XoType type = keepsText(column, value) ? value.type : typeStoredIn(column, value.type);
  // A NaN is a missing number to programs for statistics, and would sort as the highest.
  const auto isNaN = [](const Value& number) {
    return number.isLiteral() && isFloating(number.type) && std::isnan(number.floating());
  };
  if (value.isNull() || isNaN(value)) {
    // Some databases number a row whose key is NULL.
    const bool mayBeNull = column.type.nullable || column.traits & kColumnIsNumbered;
    if (!mayBeNull && !column.isPseudo()) fail(Message::NullForNotNull, column.name);
    return Value::null(type);
  }
  if (!value.isLiteral() && value.kind != ValueKind::Chain) {
    fail(Message::UnexpectedValueForColumn, value.kind, column.name);
  }
  // Another database knows best what its columns hold, and the store sees to its texts itself.
  const bool isRemote = column.table && column.table->location;
  const bool checksLength = !isRemote && !connection.usesBuiltInStore();
  const bool hasPlaces = isDecimal(type) && column.type.precision > 0 && !isRemote;
  if (value.type == type && !hasPlaces)
    return checksLength ? shortened(value, column, tree) : value;
  if (value.isLiteral()) {
    Arena arena;
    Value converted;
    Conversion outcome = convertForStoring(value, type, arena, converted);
    if (outcome == Conversion::Done && hasPlaces) {
      converted = withPlaces(converted, column.type.scale, arena);
      if (!fitsDecimal(converted.text(), column.type.precision, column.type.scale))
        outcome = Conversion::OutOfRange;
    }
    if (outcome == Conversion::Done) {
      if (isNaN(converted)) return valueForColumn(connection, tree, column, converted);
      const Value own = copyValue(converted, tree);
      return checksLength ? shortened(own, column, tree) : own;
    }
    if (isText(value.type) && !isText(type) && outcome != Conversion::OutOfRange)
      recordText(value, type, formatted(" for Column:%ls", column.name));
    recordCause(outcome, formatted("Column:%ls", column.name));
  }
  fail(Message::InvalidValueForColumn, value.type, column.name, type);
}

}  // namespace engine
