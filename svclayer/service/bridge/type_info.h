// The data types that the engine offers, read once at logon, so that describing a column needs no
// catalog query.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace svclayer {

struct BREMDBLOGON;

// One row of the engine's type information; what may be NULL there is optional here.
struct TypeInfoRow {
  std::u16string typeName;
  int32_t dataType;
  std::optional<int32_t> columnSize;
  std::optional<std::u16string> literalPrefix, literalSuffix, createParams;
  int32_t nullable, caseSensitive, searchable;
  std::optional<int32_t> unsignedAttribute;
  int32_t fixedPrecScale;
  std::optional<int32_t> autoUniqueValue;
  std::optional<std::u16string> localTypeName;
  std::optional<int32_t> minScale, maxScale;
  // Only the trace shows these.
  std::optional<int32_t> sqlDataType, sqlDateTimeSub, numPrecRadix;
};

class TypeInfoArray {
 public:
  TypeInfoArray() = default;
  explicit TypeInfoArray(std::vector<TypeInfoRow> rows);

  const std::vector<TypeInfoRow>& rows() const { return rows_; }
  // The row of a type, under its ODBC 2 or ODBC 3 code, or null. Where several rows share a type,
  // a name that is not empty must match as well.
  const TypeInfoRow* find(int16_t type, std::u16string_view name = {}) const;

  // One bit for each exact numeric type whose first row doesn't call it signed.
  int32_t unsignedTypesMap() const { return unsignedTypes_; }
  bool isUnsigned(int16_t type) const;

 private:
  std::vector<TypeInfoRow> rows_;
  bool hasDuplicates_ = false;
  int32_t unsignedTypes_ = 0;
};

// Throws the engine's error.
TypeInfoArray BRLF_TypeInfoArray_Create(BREMDBLOGON& database);

}  // namespace svclayer
