// From an application's value to the form in which the driver sends it. The value first passes
// through its SQL type, which applies that type's range and scale.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "odbc/framework/conversion/type_rules.h"

namespace odbc {

// An application's value that is not NULL.
struct CValue {
  SQLSMALLINT cType;  // resolved, not SQL_C_DEFAULT
  const void* data;
  size_t length;  // bytes, never SQL_NTS; counts for text and binary data only
  // For SQL_C_NUMERIC: the scale of the application's parameter record, in place of the
  // structure's.
  std::optional<int> numericScale;
};

// Writes the value as `targetKind` (text in `type.encoding`, without a terminator) and answers its
// length. Nothing is ever written beyond `target`, which must hold a value of a fixed kind; a
// packed decimal has type.size / 2 + 1 bytes. Diagnostics are posted without the parameter's
// number.
std::optional<size_t> baseConvertCToSql(const ConversionContext& context, const CValue& value,
                                        const SqlTypeDescription& type, BaseValueKind targetKind,
                                        std::span<char> target);

}  // namespace odbc
