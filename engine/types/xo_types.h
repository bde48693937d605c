// The types of values: their codes (listed in the provider header), the families they fall into,
// their lengths and names, and the type that two of them have in common.
#pragma once

#include <optional>
#include <string_view>

#include "sqlengine_provider.h"

namespace engine {

using XoType = int;

inline constexpr int kMaxDecimalText = 43;

// No type of a column, but of a value within an expression: it points to a Decimal, of which no
// digit has been rounded off yet (engine/types/arithmetic.h).
inline constexpr XoType kUnrounded = 100;

// How a timestamp with its milliseconds is described.
inline constexpr int kTimestampSize = 23, kTimestampScale = 3;

constexpr bool isNarrowText(XoType t) {
  return t == SQL_CHAR || t == SQL_VARCHAR || t == SQL_LONGVARCHAR;
}
constexpr bool isWideText(XoType t) { return t <= SQL_WCHAR && t >= SQL_WLONGVARCHAR; }
constexpr bool isText(XoType t) { return isNarrowText(t) || isWideText(t); }
constexpr bool isBinary(XoType t) { return t <= SQL_BINARY && t >= SQL_LONGVARBINARY; }
constexpr bool isLong(XoType t) {
  return t == SQL_LONGVARCHAR || t == SQL_WLONGVARCHAR || t == SQL_LONGVARBINARY;
}
// BIT counts as an integer.
constexpr bool isInteger(XoType t) {
  return t == SQL_INTEGER || t == SQL_SMALLINT || (t <= SQL_BIGINT && t >= SQL_BIT);
}
constexpr bool isFloating(XoType t) { return t >= SQL_FLOAT && t <= SQL_DOUBLE; }
constexpr bool isDecimal(XoType t) { return t == SQL_NUMERIC || t == SQL_DECIMAL; }
constexpr bool isNumber(XoType t) { return isInteger(t) || isFloating(t) || isDecimal(t); }
constexpr bool isDateTime(XoType t) { return t >= SQL_DATE && t <= SQL_TIMESTAMP; }
constexpr bool hasDate(XoType t) { return t == SQL_DATE || t == SQL_TIMESTAMP; }
constexpr bool isScalar(XoType t) { return t >= SQL_WLONGVARCHAR && t <= SQL_VARCHAR && t != 0; }
constexpr bool isArray(XoType t) { return t != XO_TYPE_NONE && ((t < 0 ? -t : t) & XO_TYPE_ARRAY); }

// The size of a number or a date in the form in which providers pass it; 0 for every other type.
constexpr int fixedSize(XoType t) {
  switch (t) {
    case SQL_BIT:
    case SQL_TINYINT: return 1;
    case SQL_SMALLINT: return 2;
    case SQL_INTEGER:
    case SQL_REAL: return 4;
    case SQL_BIGINT:
    case SQL_FLOAT:
    case SQL_DOUBLE: return 8;
    default: return isDateTime(t) ? sizeof(SqlDateTime) : 0;
  }
}

constexpr bool fitsInteger(int64_t n, XoType t) {
  switch (t) {
    case SQL_BIT: return n == 0 || n == 1;
    case SQL_TINYINT: return n == static_cast<uint8_t>(n);
    case SQL_SMALLINT: return n == static_cast<int16_t>(n);
    case SQL_INTEGER: return n == static_cast<int32_t>(n);
    default: return true;
  }
}

// Whether a provider may pass a value of this type with this length.
bool isValidLength(XoType type, int length);

// The length that goes with a value handed to a provider: XO_NTS for text and decimals, the size of
// numbers and dates, and `length` for bytes.
int defaultLengthOf(XoType type, int length);

// The type in which `a` and `b` are compared or combined in either order, or XO_TYPE_NONE.
XoType commonType(XoType a, XoType b);

// "INTEGER" for SQL_INTEGER; null for an unknown code.
const char* getSqlTypeName(XoType type);

// SQL_INTEGER for "sql_integer"; XO_TYPE_NONE for an unknown name.
XoType getSqlTypeCode(std::string_view symbolicName);

// A type as other databases spell it, such as "NVARCHAR(50)". Sizes not given are -1.
struct ResultSpec {
  XoType type;
  int length, precision, scale;
};
std::optional<ResultSpec> mapResultSpecification(std::string_view text);

}  // namespace engine
