#include "engine/provider/stored_forms.h"

#include <cmath>

#include "engine/distributed/providers.h"
#include "engine/provider/loose_columns.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr double kMostExactKey = 0x1p53;  // beyond it a DOUBLE lacks some integers

// SQLite's NUMERIC keeps fractions, and each digit of an integer.
bool keepsNumbers(const SqlColNode& column) { return column.traits & kColumnMakesNumbers; }

// And its BLOB keeps a text, unless that says bytes, as 0x4142. A wide one never does.
bool keepsText(const SqlColNode& column, const Value& given) {
  return column.traits & kColumnKeepsTexts && isText(given.type) && !given.isNull() &&
         (isWideText(given.type) || !platform::toUpper(displayText(given)).starts_with("0X"));
}

// PHP and Perl give numbers as texts, and one would make texts of a whole column of numbers in
// SQLite. But 01234 and 1.10 say more than their number. A DOUBLE stays one even if it is whole:
// SQLite makes 0 of 7 / 10, but 0.7 of 7.0 / 10.0.
Value numberAmongNumbers(const SqlColNode& column, const Value& value) {
  // A long key would lose digits on its way into a NUMERIC, which is a DOUBLE here.
  const XoType type = isLoose(column) ? column.type.code : XoType{SQL_BIGINT};
  Arena arena;
  Value number;
  if (!value.isLiteral() || !isText(value.type) || !(isFloating(type) || type == SQL_BIGINT) ||
      convertForStoring(value, type, arena, number) != Conversion::Done)
    return value;
  const double x = isFloating(type) ? number.floating() : 0;
  if (isFloating(type) && std::abs(x) <= kMostExactKey && std::trunc(x) == x)
    number = Value::ofInteger(static_cast<int64_t>(x), SQL_BIGINT);
  const auto textOf = [&](const Value& each) { return convert(each, SQL_VARCHAR, arena).text(); };
  return std::isfinite(x) && textOf(number) == textOf(value) ? number : value;
}

// SQLite has no decimals, and of a long key a DOUBLE would lose digits.
Value withoutDecimal(const Value& value) {
  if (!value.isLiteral() || !isDecimal(value.type) || DecimalDigits(value.text()).places() > 0)
    return value;
  const std::optional<int64_t> whole = Decimal::parse(value.text()).toInteger();
  const bool isLongKey = whole && std::abs(static_cast<double>(*whole)) >= kMostExactKey;
  return isLongKey ? Value::ofInteger(*whole, SQL_BIGINT) : value;
}

}  // namespace

bool isNumbered(const SqlColNode& column) { return column.traits & kColumnIsNumbered; }

XoType typeStoredIn(const SqlColNode& column, XoType given) {
  if (!isLoose(column))
    return !keepsNumbers(column) ? column.type.code : isInteger(given) ? given : XoType{SQL_DOUBLE};
  const bool staysAsGiven = isInteger(given) || isText(given) || isBinary(given);
  return staysAsGiven ? given : isNumber(given) ? SQL_DOUBLE : SQL_VARCHAR;
}

std::pair<Value, XoType> storedIn(const SqlColNode& column, const Value& given, bool isCopied) {
  const bool seeksNumber = isLoose(column) ? !isCopied : keepsNumbers(column);
  Value value = seeksNumber ? numberAmongNumbers(column, given) : given;
  if (isLoose(column) || keepsNumbers(column)) value = withoutDecimal(value);
  return {value, keepsText(column, value) ? value.type : typeStoredIn(column, value.type)};
}

XoType typeOfStoredMarker(const SqlColNode& column, const Value& given, XoType givenType,
                          XoType described, const std::function<XoType()>& typeOfNumber) {
  if (keepsText(column, given)) return given.type;
  if (!isLoose(column) && !keepsNumbers(column)) return described;
  // Exact numbers, such as a BIGINT, arrive as CHAR, and PHP's as another text.
  const bool mayBeNumber = givenType == SQL_CHAR || (isText(givenType) && !isLoose(column));
  return typeStoredIn(column, mayBeNumber && !given.isNull() ? typeOfNumber() : givenType);
}

}  // namespace engine
