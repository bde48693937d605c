// What becomes of a value on its way into a column, at each execution: its type, its length, and
// what is refused.
#include <cmath>

#include "engine/base/connection.h"
#include "engine/provider/stored_forms.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "engine/validate/validate.h"
#include "platform/text.h"

namespace engine {
namespace {

[[noreturn]] void failTooLong(const SqlColNode& column, size_t size, const char* unit) {
  failWithState("22001", formatted("String data, right truncation. Column:%ls holds %d %s.",
                                   column.name, size, unit));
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

}  // namespace

std::string_view fittedText(std::string_view text, const SqlColNode& column, size_t mostBytes) {
  return fitted(text, column, mostBytes);
}

std::u16string_view fittedText(std::u16string_view text, const SqlColNode& column,
                               size_t mostBytes) {
  return fitted(text, column, mostBytes);
}

Value valueForColumn(const DamConn& connection, XmTree& tree, const SqlColNode& column,
                     const Value& given, bool isCopied) {
  const auto [value, type] = storedIn(column, given, isCopied);
  // A NaN is a missing number to programs for statistics, and would sort as the highest.
  const auto isNaN = [](const Value& number) {
    return number.isLiteral() && isFloating(number.type) && std::isnan(number.floating());
  };
  if (value.isNull() || isNaN(value)) {
    // Some databases number a row whose key is NULL.
    const bool mayBeNull = column.type.nullable || isNumbered(column);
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
    Conversion outcome = convertForStoring(value, type, arena, converted, column.type.scale);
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
