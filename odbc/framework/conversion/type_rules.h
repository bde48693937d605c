// The rules that depend on type codes alone: families of types, default C types, which conversions
// are allowed, and the sizes that descriptions and catalog results report. Dates and times go by
// their ODBC 3 codes.
#pragma once

#include "odbc/framework/conversion/value_kinds.h"

namespace odbc {

// In metadata: the property doesn't apply to the type. A catalog result shows it as NULL.
inline constexpr SQLSMALLINT kNotApplicable = 32767;

constexpr bool isWideCharacterType(int type) {
  return type == SQL_WCHAR || type == SQL_WVARCHAR || type == SQL_WLONGVARCHAR;
}
constexpr bool isCharacterType(int type) {
  return type == SQL_CHAR || type == SQL_VARCHAR || type == SQL_LONGVARCHAR ||
         isWideCharacterType(type);
}
constexpr bool isBinaryType(int type) {
  return type == SQL_BINARY || type == SQL_VARBINARY || type == SQL_LONGVARBINARY;
}
// The types whose size is a descriptor's length and not its precision, and that come in pieces.
constexpr bool isLengthFieldType(int type) { return isCharacterType(type) || isBinaryType(type); }
constexpr bool isLongType(int type) {
  return type == SQL_LONGVARCHAR || type == SQL_WLONGVARCHAR || type == SQL_LONGVARBINARY;
}
constexpr bool isIntegerType(int type) {
  return type == SQL_TINYINT || type == SQL_SMALLINT || type == SQL_INTEGER || type == SQL_BIGINT;
}
constexpr bool isDecimalType(int type) { return type == SQL_NUMERIC || type == SQL_DECIMAL; }
constexpr bool isApproximateType(int type) {
  return type == SQL_REAL || type == SQL_FLOAT || type == SQL_DOUBLE;
}
// How a column or a marker of a type is described. Both are doubles, but LibreOffice takes
// SQL_FLOAT for single precision, and would show and store no more.
constexpr SQLSMALLINT baseDescribedType(SQLSMALLINT type) {
  return type == SQL_FLOAT ? SQL_DOUBLE : type;
}
// These two hold for SQL types and C types alike.
constexpr bool isDateTimeType(int type) {
  return type >= SQL_TYPE_DATE && type <= SQL_TYPE_TIMESTAMP;
}
constexpr bool isIntervalType(int type) {
  return type >= SQL_INTERVAL_YEAR && type <= SQL_INTERVAL_MINUTE_TO_SECOND;
}
// SQL_CODE_YEAR to SQL_CODE_MINUTE_TO_SECOND; 0 for a type that is no interval.
constexpr int baseIntervalCode(int type) {
  return isIntervalType(type) ? type - SQL_INTERVAL_YEAR + SQL_CODE_YEAR : 0;
}

// What SQL_C_DEFAULT stands for.
SQLSMALLINT baseDefaultCType(SQLSMALLINT sqlType, bool narrowForWide);
// The bytes of a value of a C type; 0 for text, binary data and unknown types.
size_t baseCTypeSize(SQLSMALLINT cType);
// The kind of a C type's values. Intervals and unknown types have none: kBinary.
BaseValueKind baseCTypeKind(SQLSMALLINT cType, bool isUnsigned);
// The kind that holds an SQL type's values exactly: kDigitRecord for decimals, kChar for intervals.
BaseValueKind baseTransferKind(SQLSMALLINT sqlType, bool isUnsigned);

// Whether ODBC allows the conversion. If not, 07006 is posted.
[[nodiscard]] bool baseCanConvert(int column, SQLSMALLINT sqlType, SQLSMALLINT cType);
[[nodiscard]] bool baseCanConvertParameter(int parameter, SQLSMALLINT cType, SQLSMALLINT sqlType);

// `given` is answered where the type has no fixed rule.
enum class BigintSize { kSigned = 0, kUnsigned = 1, kGiven = 2 };
SQLLEN baseColumnSize(SQLSMALLINT sqlType, SQLLEN given, BigintSize bigint, bool binaryPrecision);
SQLLEN baseOctetLength(SQLSMALLINT sqlType, SQLLEN columnSize, SQLSMALLINT decimalDigits,
                       SQLLEN given);
SQLSMALLINT baseDecimalDigits(SQLSMALLINT sqlType, SQLSMALLINT given);
SQLSMALLINT baseNumPrecRadix(SQLSMALLINT sqlType, SQLSMALLINT given, bool binaryPrecision);

}  // namespace odbc
