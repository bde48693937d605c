#include "engine/entry/given_values.h"

#include <charconv>
#include <cmath>
#include <limits>

#include "engine/base/strings.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

// Drivers write nine places of a second. In a column of texts, 13:05:06 stands without them.
std::string_view withoutSpareZeros(std::string_view time) {
  constexpr size_t kUsualPlaces = 3;
  const size_t point = time.rfind('.');
  if (point == time.npos || time.find(':') > point) return time;
  const size_t places = time.find_last_not_of('0') - point;
  return places == 0 ? time.substr(0, point)
                     : time.substr(0, point + 1 + std::max(places, kUsualPlaces));
}

}  // namespace

Value copyOfGiven(const void* data, XoType type, int64_t bytes, Arena& arena) {
  if (isWideText(type)) {
    const int64_t units = bytes < 0 ? bytes : bytes / 2;
    return copyText(textOf(static_cast<const char16_t*>(data), units), SQL_WVARCHAR, arena);
  }
  std::string_view text = textOf(static_cast<const char*>(data), bytes);
  if (type == SQL_TIMESTAMP) text = withoutSpareZeros(text);
  if (type != SQL_LONGVARBINARY) return copyText(text, isBinary(type) ? type : SQL_VARCHAR, arena);
  DataChain* chain = newChain(arena);
  appendPiece(*chain, text.data(), text.size(), arena);
  return Value::ofChain(chain, type);
}

Value approximateAsText(double x, Arena& arena) {
  const bool plain = x == 0 || (std::abs(x) >= 1e-4 && std::abs(x) <= 0x1p53);
  ShortText buffer;
  const char* end = std::to_chars(buffer.bytes, std::end(buffer.bytes), x,
                                  plain ? std::chars_format::fixed : std::chars_format::scientific)
                        .ptr;
  return copyText(std::string_view(buffer.bytes, end), SQL_VARCHAR, arena);
}

Value approximateFor(const Value& text, XoType wanted, const SqlParam& param, Arena& arena) {
  Value number;
  if (convertForStoring(text, SQL_DOUBLE, arena, number) != Conversion::Done) return text;
  // Half a cent may have been computed a little too low: 41 * 0.075 is 3.0749999999999997. The
  // digits that a double is sure of make 3.075, if they fill the column.
  constexpr int kSureDigits = std::numeric_limits<double>::digits10;
  if (isDecimal(wanted) && !param.compared &&
      std::abs(number.real) < std::pow(10.0, kSureDigits - param.scale))
    return convert(number, SQL_VARCHAR, arena);
  const bool asDigits = isText(wanted) || (isDecimal(wanted) && std::isfinite(number.real));
  return asDigits ? approximateAsText(number.real, arena) : number;
}

Value asNumber(const Value& given, XoType givenType, bool keepsDigits, Arena& arena) {
  const auto as = [&](XoType type) {
    Value value;
    return convertForStoring(given, type, arena, value) == Conversion::Done ? value : Value{};
  };
  const Value text = convert(given, SQL_VARCHAR, arena);
  if (!isFloating(givenType) &&
      text.text().find_first_not_of("+-0123456789 ") == text.text().npos) {
    // The smallest of these that holds it. The sign of a literal is applied to its digits, so the
    // lowest INTEGER is a BIGINT.
    for (const XoType type : {SQL_INTEGER, SQL_BIGINT, SQL_NUMERIC}) {
      const Value whole = as(type);
      const bool isLowest = type == SQL_INTEGER && whole.integer == INT32_MIN;
      if (!whole.isEmpty() && !isLowest) return whole;
    }
  }
  const bool isLong =
      DecimalDigits(platform::trim(text.text())).size() > std::numeric_limits<double>::digits10;
  const Value exact =
      keepsDigits && isLong && !isFloating(givenType) ? as(SQL_NUMERIC) : Value::empty();
  return exact.isEmpty() ? as(SQL_DOUBLE) : exact;
}

}  // namespace engine
