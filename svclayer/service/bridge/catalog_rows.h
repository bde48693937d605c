// What becomes of the engine's catalog rows on their way to the client. Every catalog request has
// one shape: a function that drops a row, or rewrites it into the columns that the client's
// interface expects.
#pragma once

#include <optional>
#include <vector>

#include "svclayer/service/bridge/database_logon.h"

namespace svclayer {

using CatalogRow = std::vector<Value>;

struct CatalogContext {
  // A parameter of the request, counted from 1; nothing when the client didn't send it.
  const std::optional<Value>& parameter(size_t position) const { return parameters[position - 1]; }

  static constexpr size_t kMaxParameters = 6;
  const BREMLOGON& logon;
  std::optional<Value> parameters[kMaxParameters] = {};
};

// False drops the row. A row has at least kMaxCatalogColumns values, NULL beyond the engine's.
using RowShape = bool(const CatalogContext& context, CatalogRow& row);
constexpr size_t kMaxCatalogColumns = 19;

// catalog_rows.cpp: ODBC and JDBC.
RowShape BRLF_TablesFilterRow, shapeProcedure, shapeJdbcSchema, shapeJdbcTableType, shapeJdbcIndex;

// oledb_rows.cpp
namespace oledb {

RowShape shapeColumn, shapeForeignKey, shapeIndex, shapePrimaryKey, shapeProcedureColumn,
    shapeProcedureParameter, shapeProcedure, shapeSchema, shapeStatistic, shapeTable, shapeView;

// This rowset comes from the logon's type information rather than from the engine's result.
std::vector<CatalogRow> providerTypes(const TypeInfoArray& types);

}  // namespace oledb
}  // namespace svclayer
