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

std::u16string sqldrv_schema_types(int dataType);
std::u16string sqldrv_schema_tables(const ObjectSearch& table, Search types);
std::u16string sqldrv_schema_columns(const ObjectSearch& table, Search column);
std::u16string sqldrv_schema_statistics(const ObjectSearch& table, bool onlyUnique);
std::u16string sqldrv_schema_specialcolumns(int identifierType, const ObjectSearch& table,
                                            int scope, int nullable);
std::u16string sqldrv_schema_primarykeys(const ObjectSearch& table);
std::u16string sqldrv_schema_foreignkeys(const ObjectSearch& primary, const ObjectSearch& foreign);
std::u16string sqldrv_schema_procedures(const ObjectSearch& procedure);
std::u16string sqldrv_schema_procedurecolumns(const ObjectSearch& procedure, Search column);

}  // namespace engine
