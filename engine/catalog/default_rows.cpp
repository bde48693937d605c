// The default rows of LF_TYPES and LF_INFO, and the default sizes of the types.
#include "engine/catalog/default_rows.h"

#include <iterator>

#include "engine/types/xo_types.h"
#include "sqlengine_provider.h"

namespace engine {
namespace {

constexpr int kNullType = 0;

constexpr TypeRow kTypeRows[] = {
#include "engine/catalog/type_rows.inc"
};
// Fixes the number of rows, so that one lost from or added to the included list stops the build.
static_assert(std::size(kTypeRows) == 24);

constexpr InfoRow kInfoRows[] = {
#include "engine/catalog/info_rows.inc"
};
static_assert(std::size(kInfoRows) == 175);

}  // namespace

std::span<const TypeRow> defaultTypeRows() { return kTypeRows; }
std::span<const InfoRow> defaultInfoRows() { return kInfoRows; }

// The values are precision, scale and length in bytes. A DATE has ten characters as text,
// yyyy-mm-dd, but takes six bytes in ODBC's structure of three 16-bit numbers.
ColumnSize getTypeDefaults(int dataType) {
  switch (dataType) {
    // 255 characters of two bytes each make 510.
    case SQL_WCHAR:
    case SQL_WVARCHAR: return {255, 0, 510};
    case kNullType:
    case SQL_BIT: return {1, 0, 1};
    case SQL_TINYINT: return {3, 0, 1};
    case SQL_BIGINT: return {19, 0, 8};
    case SQL_LONGVARBINARY: return {INT32_MAX, 0, INT32_MAX};
    case SQL_CHAR:
    case SQL_VARCHAR: return {255, 0, 255};
    case SQL_NUMERIC: return {10, 5, 12};
    case SQL_DECIMAL: return {10, 0, 12};
    case SQL_INTEGER: return {10, 0, 4};
    case SQL_SMALLINT: return {5, 0, 2};
    case SQL_FLOAT:
    case SQL_DOUBLE: return {15, 0, 8};
    case SQL_REAL: return {7, 0, 4};
    case SQL_DATE: return {10, 0, 6};
    case SQL_TIME: return {8, 0, 6};
    // Six 16-bit parts and a 32-bit fraction make 16 bytes.
    case SQL_TIMESTAMP: return {kTimestampSize, kTimestampScale, 16};
    default: return {};
  }
}

}  // namespace engine
