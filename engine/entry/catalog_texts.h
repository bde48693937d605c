// The ODBC catalog functions as SQL over the system tables.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace engine {

// A name or pattern to search for. Without one, there is no condition.
using Search = std::optional<std::u16string_view>;

struct ObjectSearch {
  Search qualifier, owner, name;
};

std::u16string schemaTypes(int dataType);
// `keepsViews`: the engine keeps tables and views itself.
std::u16string schemaTables(const ObjectSearch& table, Search types, bool keepsViews);
std::u16string schemaColumns(const ObjectSearch& table, Search column);
std::u16string schemaStatistics(const ObjectSearch& table, bool onlyUnique);
std::u16string schemaSpecialColumns(int identifierType, const ObjectSearch& table, int scope,
                                    int nullable);
std::u16string schemaPrimaryKeys(const ObjectSearch& table);
std::u16string schemaForeignKeys(const ObjectSearch& primary, const ObjectSearch& foreign);
std::u16string schemaProcedures(const ObjectSearch& procedure);
std::u16string schemaProcedureColumns(const ObjectSearch& procedure, Search column);

}  // namespace engine
