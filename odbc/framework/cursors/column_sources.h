// What the columns of a cursor are in its table, for the SQL that the framework writes to change a
// row. The name of a result column doesn't tell: after "SELECT id + 1 AS id" a search by that name
// finds another row. Where the driver gives no base column, the query's select list is asked.
#pragma once

#include <string>
#include <vector>

#include "odbc/framework/sql/sql_text.h"
#include "odbc/framework/statement/descriptor.h"

namespace odbc {

struct ColumnSource {
  std::u16string text;    // as the data source reads it; empty when it cannot be said
  bool isStored = false;  // a column of the table, and not an expression

  bool operator==(const ColumnSource&) const = default;
};

// One for each record of `columns`, the result of `query`. `quote` is the data source's character
// for names, or a blank when it has none.
std::vector<ColumnSource> columnSources(const BaseSqlStringW& query, const BaseIRD& columns,
                                        char16_t quote);

// The names that such columns have in their tables; empty for an expression.
std::vector<std::u16string> baseColumnNames(const BaseSqlStringW& query, const BaseIRD& columns);

}  // namespace odbc
