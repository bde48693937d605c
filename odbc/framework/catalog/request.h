// What a catalog function asks of the driver: which function it is, and its search arguments as the
// framework has normalised them.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "odbc/framework/odbc_api.h"

namespace odbc {

enum class CatalogKind {
  kTypeInfo,
  kColumnPrivileges,
  kColumns,
  kForeignKeys,
  kPrimaryKeys,
  kProcedureColumns,
  kProcedures,
  kSpecialColumns,
  kStatistics,
  kTablePrivileges,
  kTables,
};

// What SQLTables lists. Except for tables, the request has no names.
enum class TablesMode { kTables, kSchemas, kCatalogs, kTableTypes };

// Bits, in the order in which the types are listed.
enum TableTypeMark : unsigned {
  kMarkTable = 1 << 0,
  kMarkSystemTable = 1 << 1,
  kMarkSynonym = 1 << 2,
  kMarkView = 1 << 3,
  kMarkAlias = 1 << 4,
  kMarkGlobalTemporary = 1 << 5,
  kMarkLocalTemporary = 1 << 6,
  kAllTableTypeMarks = (1 << 7) - 1,
};

// The part of a request that holds no text.
struct CatalogOptions {
  CatalogKind kind{};
  bool nested = false;  // another catalog function is asking

  SQLSMALLINT sqlType = SQL_ALL_TYPES;           // SQLGetTypeInfo
  SQLUSMALLINT unique = SQL_INDEX_ALL;           // SQLStatistics
  SQLUSMALLINT identifierType = SQL_BEST_ROWID;  // SQLSpecialColumns, with the next three
  SQLUSMALLINT scope = SQL_SCOPE_CURROW;
  SQLUSMALLINT nullable = SQL_NULLABLE;
  bool declined = false;  // the driver sets it to have the framework work the result out

  TablesMode tablesMode = TablesMode::kTables;
  // The types that SQLTables wants; none when it is nested, which wants every kind of table. For
  // kTableTypes the driver may set the types that exist, in place of delivering rows.
  unsigned tableTypeMarks = 0;
};

// One search argument. A form that is absent restricts nothing.
template <typename Char>
struct BasicSearchName {
  std::optional<std::basic_string<Char>> identifier;  // without quotes and escapes
  std::optional<std::basic_string<Char>> pattern;     // only where the argument may be a pattern
};

template <typename Char>
struct BasicCatalogRequest : CatalogOptions {
  using SearchName = BasicSearchName<Char>;

  SearchName catalog, schema;
  SearchName object;  // the table or procedure; for SQLForeignKeys, that of the primary key
  SearchName column;
  SearchName foreignCatalog, foreignSchema, foreignTable;
  std::optional<std::basic_string<Char>> tableTypes;  // as the application gave them

  std::array<SearchName*, 7> names() {
    return {&catalog, &schema, &object, &column, &foreignCatalog, &foreignSchema, &foreignTable};
  }
};

using CatalogRequest = BasicCatalogRequest<char16_t>;
using NarrowCatalogRequest = BasicCatalogRequest<char>;  // in the application's narrow encoding

}  // namespace odbc
