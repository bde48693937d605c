// What becomes of the engine's catalog rows on their way to the client. Every catalog request has
// one shape: a function that drops a row, or rewrites it into the columns that the client's
// interface expects.
#pragma once

#include <optional>
#include <vector>

#include "svclayer/service/bridge/database_logon.h"

namespace svclayer {

using CatalogRow = std::vector<Value>;

// The places of the columns in the engine's rows. All begin with catalog, schema and name.
// clang-format off
enum { kCatalog, kSchema, kName };
namespace tables { enum { kType = 3, kRemarks }; }
namespace columns {
enum { kColumn = 3, kDataType, kTypeName, kSize, kBufferLength, kDigits, kRadix, kNullable,
       kRemarks, kDefault, kSqlDataType, kDateTimeSub, kOctets, kPosition, kIsNullable };
}
// From kDataType on as `columns`, one place further.
namespace procedure_columns {
enum { kColumn = 3, kRole, kDataType, kTypeName, kSize, kBufferLength, kDigits, kRadix, kNullable,
       kRemarks, kDefault, kSqlDataType, kDateTimeSub, kOctets, kPosition, kIsNullable };
}
namespace procedures { enum { kInputs = 3, kOutputs, kResults, kRemarks, kType }; }
namespace statistics {
enum { kNonUnique = 3, kQualifier, kIndex, kType, kPosition, kColumn, kOrder, kCardinality, kPages,
       kFilter };
}
namespace primary_keys { enum { kColumn = 3, kPosition, kKey }; }
namespace foreign_keys {
enum { kColumn = 3, kForeignCatalog, kForeignSchema, kForeignTable, kForeignColumn, kPosition,
       kUpdateRule, kDeleteRule, kForeignKey, kPrimaryKey, kDeferrability };
}
// clang-format on

using OptionalText = std::optional<std::u16string>;

struct CatalogContext {
  // A parameter of the request, counted from 1; nothing when the client didn't send it.
  const std::optional<Value>& parameter(size_t position) const { return parameters[position - 1]; }
  // The same as a number; nothing for NULL too. Throws when it is no number.
  std::optional<int16_t> number(size_t position) const;

  static constexpr size_t kMaxParameters = 6;
  const BREMLOGON& logon;
  std::optional<Value> parameters[kMaxParameters] = {};
  // What the engine's function was given, each kind in its order.
  std::vector<OptionalText> texts = {};
  std::vector<int16_t> numbers = {};
};

// False drops the row. A row has at least kMaxCatalogColumns values, NULL beyond the engine's.
using RowShape = bool(const CatalogContext& context, CatalogRow& row);
constexpr size_t kMaxCatalogColumns = procedure_columns::kIsNullable + 1;

// catalog_rows.cpp: ODBC and JDBC.
RowShape BRLF_TablesFilterRow, shapeProcedure, shapeJdbcSchema, shapeJdbcTableType, shapeJdbcIndex;

// oledb_rows.cpp
namespace oledb {

RowShape shapeColumn, shapeForeignKey, shapeIndex, shapePrimaryKey, shapeProcedureColumn,
    shapeProcedureParameter, shapeProcedure, shapeSchema, shapeStatistic, shapeTable, shapeView;

// This rowset comes from the logon's type information rather than from the engine's result.
std::vector<CatalogRow> providerTypes(const BREMDBLOGON& database);

}  // namespace oledb
}  // namespace svclayer
