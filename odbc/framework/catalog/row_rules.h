// What each catalog function makes of the rows that the driver delivered: which it drops, which it
// multiplies, and the columns that it computes. Nothing here calls the driver.
#pragma once

#include "odbc/framework/catalog/layouts.h"
#include "odbc/framework/catalog/search.h"

namespace odbc {

struct BaseIRDRecord;

// Turns the driver's rows into the function's result. Without `filter`, patterns are not applied.
void completeCatalogRows(const BaseConnection& connection, const SearchRules& rules,
                         const CatalogRequest& request, bool filter, CatalogRows& rows);

// Rows as a driver would deliver them, from other sources.
CatalogRows rowsOfTypeTable(BaseConnection& connection, SQLSMALLINT sqlType);
CatalogRows rowsOfTableTypes(unsigned marks);
// The row of SQLColumns for a result column of `table`, a row of SQLTables.
CatalogRow rowOfDescribedColumn(const CatalogRow& table, const BaseIRDRecord& record, int ordinal);

// The result of SQLSpecialColumns from those of SQLStatistics and SQLColumns: the first unique
// index of which every column is known and, unless `allowNullable`, never NULL.
CatalogRows chooseRowIdentifier(const CatalogRows& indexes, const CatalogRows& columns,
                                bool allowNullable);

}  // namespace odbc
