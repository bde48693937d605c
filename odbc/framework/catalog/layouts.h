// The result columns of the eleven catalog functions, and the rows that are kept of them.
#pragma once

#include <span>
#include <string>
#include <variant>
#include <vector>

#include "odbc/framework/catalog/request.h"

namespace odbc {

struct CatalogColumn {
  // What is kept of the driver's value.
  enum Source {
    kAsGiven,
    kZeroForNull,
    kNotRead,  // NULL, unless the framework computes it
  };

  std::u16string_view name;
  SQLSMALLINT sqlType;
  SQLSMALLINT nullable;
  SQLSMALLINT size;
  Source source;
};

std::span<const CatalogColumn> catalogColumns(CatalogKind kind);

// The numbers of the columns that the framework works on.
namespace column {
// Most results begin with these.
enum { kCatalog = 1, kSchema, kObject, kColumn };
enum { kTableType = 4 };
enum { kColumnsDataType = 5, kColumnsOrdinal = 17 };
enum { kProcedureColumnsType = 5, kProcedureColumnsDataType, kProcedureColumnsOrdinal = 18 };
enum { kTablePrivilege = 6 };
enum { kColumnGrantor = 5, kColumnGrantee, kColumnPrivilege };
enum { kForeignCatalog = 5, kDeleteRule = 11 };
enum { kSpecialScope = 1, kSpecialColumn, kSpecialDataType, kSpecialPseudo = 8 };
enum {
  kNonUnique = 4,
  kIndexQualifier,
  kIndexName,
  kIndexType,
  kIndexPosition,
  kIndexColumn,
  kSortOrder,
  kCardinality,
  kPages,
  kFilterCondition
};
// SQLColumns and SQLProcedureColumns describe a type by this run of columns, counted from
// DATA_TYPE.
enum TypeOffset {
  kDataType,
  kTypeName,
  kColumnSize,
  kBufferLength,
  kDecimalDigits,
  kRadix,
  kNullable,
  kRemarks,
  kDefault,
  kVerboseType,
  kSubType,
  kCharOctetLength,
  kOrdinal,
  kIsNullable
};
enum {
  kInfoName = 1,
  kInfoType,
  kInfoSize,
  kInfoPrefix,
  kInfoSuffix,
  kInfoCreateParams,
  kInfoNullable,
  kInfoCaseSensitive,
  kInfoSearchable,
  kInfoUnsigned,
  kInfoFixedScale,
  kInfoAutoUnique,
  kInfoLocalName,
  kInfoMinimumScale,
  kInfoMaximumScale,
  kInfoVerboseType,
  kInfoSubType,
  kInfoRadix,
  kInfoIntervalPrecision
};
}  // namespace column

// NULL, a number or a text.
using CatalogValue = std::variant<std::monostate, int32_t, std::u16string>;

// Columns count from 1.
class CatalogRow {
 public:
  explicit CatalogRow(CatalogKind kind) : values_(catalogColumns(kind).size()) {}

  CatalogValue& operator[](int column) { return values_[column - 1]; }
  const CatalogValue& operator[](int column) const { return values_[column - 1]; }
  bool isNull(int column) const { return (*this)[column].index() == 0; }
  // Null for NULL.
  const std::u16string* text(int column) const {
    return std::get_if<std::u16string>(&(*this)[column]);
  }
  // Empty for NULL.
  std::u16string_view textOrEmpty(int column) const {
    return text(column) ? *text(column) : std::u16string_view();
  }
  // 0 for NULL.
  int32_t number(int column) const {
    const int32_t* value = std::get_if<int32_t>(&(*this)[column]);
    return value ? *value : 0;
  }
  // Whether both rows are about the same table or procedure.
  bool hasSameObject(const CatalogRow& other) const {
    return std::equal(values_.begin(), values_.begin() + column::kObject, other.values_.begin());
  }

 private:
  std::vector<CatalogValue> values_;
};

using CatalogRows = std::vector<CatalogRow>;

}  // namespace odbc
