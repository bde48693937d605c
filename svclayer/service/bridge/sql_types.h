// The ODBC 3 type codes that the engine's header lacks, and the families of types.
#pragma once

#include "sqlengine.h"

namespace svclayer {

constexpr int16_t kSqlGuid = -11;
// These three must stay consecutive and in the engine's order, as the conversions below only shift
// by a fixed distance.
constexpr int16_t kSqlDate = 91;
constexpr int16_t kSqlTime = 92;
constexpr int16_t kSqlTimestamp = 93;

// The engine counts dates and times from 9, clients from 91.
constexpr int16_t clientTypeOf(int16_t type) {
  // With LFDS_TYPE_DATE at 9, 10 becomes 10 - 9 + 91 = 92. Codes outside the range pass unchanged.
  return type >= LFDS_TYPE_DATE && type <= LFDS_TYPE_TIMESTAMP ? type - LFDS_TYPE_DATE + kSqlDate
                                                               : type;
}
// The way back: 93 becomes 93 - 91 + 9 = 11. A code that is already the engine's stays as it is.
constexpr int16_t engineTypeOf(int16_t type) {
  return type >= kSqlDate && type <= kSqlTimestamp ? type - kSqlDate + LFDS_TYPE_DATE : type;
}

constexpr bool isNarrowText(int type) {
  return type == LFDS_TYPE_CHAR || type == LFDS_TYPE_VARCHAR || type == LFDS_TYPE_LONGVARCHAR;
}
constexpr bool isWideText(int type) {
  return type == LFDS_TYPE_WCHAR || type == LFDS_TYPE_WVARCHAR || type == LFDS_TYPE_WLONGVARCHAR;
}
constexpr bool isBinary(int type) {
  return type == LFDS_TYPE_BINARY || type == LFDS_TYPE_VARBINARY || type == LFDS_TYPE_LONGVARBINARY;
}
// The families overlap: each of these is also narrow text, wide text or binary.
constexpr bool isLong(int type) {
  return type == LFDS_TYPE_LONGVARCHAR || type == LFDS_TYPE_WLONGVARCHAR ||
         type == LFDS_TYPE_LONGVARBINARY;
}
constexpr bool isVarying(int type) {
  return isLong(type) || type == LFDS_TYPE_VARCHAR || type == LFDS_TYPE_WVARCHAR ||
         type == LFDS_TYPE_VARBINARY;
}
constexpr bool isDecimal(int type) {
  return type == LFDS_TYPE_NUMERIC || type == LFDS_TYPE_DECIMAL;
}
constexpr bool isInteger(int type) {
  return type == LFDS_TYPE_TINYINT || type == LFDS_TYPE_SMALLINT || type == LFDS_TYPE_INTEGER ||
         type == LFDS_TYPE_BIGINT;
}
// A range, so it relies on the engine's header numbering nothing else between the two.
constexpr bool isApproximate(int type) {
  return type >= LFDS_TYPE_FLOAT && type <= LFDS_TYPE_DOUBLE;
}
// A bit counts as a number here, though isInteger leaves it out.
constexpr bool isNumber(int type) {
  return type == LFDS_TYPE_BIT || isInteger(type) || isDecimal(type) || isApproximate(type);
}

}  // namespace svclayer
