#include "engine/distributed/odbc/odbc_catalog.h"

#include <algorithm>

#include "engine/distributed/odbc/loose_types.h"
#include "engine/distributed/odbc/odbc_values.h"
#include "engine/distributed/sql_writer.h"
#include "platform/text.h"

namespace engine {
namespace {

using platform::toUtf16;
using Name = OdbcCatalog::Name;

// The columns of the catalog functions' results. All begin with the same three.
enum { kCatalog = 1, kSchema, kName };
enum { kTableType = 4 };
enum {
  kColumnName = 4,
  kDataType,
  kTypeName,
  kSize,
  kScale = 9,
  kNullable = 11,
  kRemarks,
  kDefault
};
enum { kRole = 5 };  // a procedure's column has it before its type
enum { kNonUnique = 4, kIndexName = 6, kIndexType, kPositionInIndex, kIndexColumn };
enum { kKeyColumn = 4, kPositionInPrimaryKey, kPrimaryKeyName };
enum {
  kReferringSchema = 6,
  kReferringTable,
  kReferringColumn,
  kPositionInKey,
  kUpdateRule,
  kDeleteRule,
  kReferringKeyName,
  kReferredKeyName
};

// `shift` is the number of columns that the result has in addition before the type.
CatalogColumn columnIn(const OdbcSession& session, const TextRow& row, int shift) {
  CatalogColumn column =
      engineColumn(*session.dialect, row.number(kDataType + shift), row.text(kTypeName + shift),
                   row.number(kSize + shift), row.number(kScale + shift));
  column.name = row.text(kColumnName);
  column.nullable = row.number(kNullable + shift) != SQL_NO_NULLS;
  column.remarks = row.text(kRemarks + shift);
  return column;
}

// Calls a function that takes a catalog, a schema and a name; without a name, for all. Some take
// them as patterns, so the rows of other names are dropped afterwards.
template <class Function>
std::vector<TextRow> catalogRows(OdbcSession& session, Name name, Function function,
                                 int nameColumn = kName, bool canBeCancelled = true) {
  const std::u16string none;
  const auto text = [](Name given) { return given.empty() ? nullptr : argument(given); };
  const auto length = [](Name given) -> SQLSMALLINT { return given.empty() ? 0 : SQL_NTS; };
  const bool schemaIsCatalog = session.dialect->schemaIsCatalog;
  Name catalogName = schemaIsCatalog ? session.schema : none;
  Name schemaName = schemaIsCatalog ? none : session.schema;
  const auto ask = [&](SQLHSTMT handle) {
    return function(handle, text(catalogName), length(catalogName), text(schemaName),
                    length(schemaName), text(name), length(name));
  };
  std::vector<TextRow> rows = session.rowsAfter(ask, canBeCancelled);
  std::erase_if(rows, [&](const TextRow& row) {
    Name schema = row.text(schemaIsCatalog ? kCatalog : kSchema);
    return (!name.empty() && row.text(nameColumn) != name) ||
           (!schema.empty() && !session.schema.empty() && schema != session.schema);
  });
  return rows;
}

std::u16string nameInText(const OdbcSession& session, Name table) {
  return (session.dialect->findsOtherSchemas ? quotedForDatabase(session.schema) + u'.' : u"") +
         quotedForDatabase(table);
}

// Its result shows the table's columns.
std::u16string queryWithoutRows(const OdbcSession& session, Name table) {
  return u"SELECT * FROM " + nameInText(session, table) + u" WHERE 1 = 0";
}

}  // namespace

// ---- Tables and their columns

std::vector<std::u16string> OdbcCatalog::tables() {
  std::vector<std::u16string> names;
  if (!session_.dialect->askTables.empty()) {
    for (const TextRow& row : session_.rowsOf(toUtf16(session_.dialect->askTables)))
      names.push_back(row.text(1));
    return names;
  }
  for (const TextRow& row : catalogRows(session_, {}, [](auto... arguments) {
         return odbc().TablesW(arguments..., nullptr, 0);
       })) {
    if (!row.text(kTableType).starts_with(u"SYSTEM")) names.push_back(row.text(kName));
  }
  return names;
}

std::vector<CatalogColumn> OdbcCatalog::columns(Name table) {
  std::vector<CatalogColumn> columns;
  // SQLColumns takes the name as a pattern. Characters that might not arrive as they are become
  // %, and `catalogRows` drops the rows of the other tables that then match.
  std::u16string pattern = table;
  std::ranges::replace_if(
      pattern, [](char16_t unit) { return unit > '~' || unit == '\\'; }, u'%');
  // SQLite's driver fails if a view that matches can't be described, so it is given the very name.
  std::string exact;
  for (const char byte : platform::toUtf8(table)) {
    if (byte == '_' || byte == '%' || byte == '\\') exact += '\\';
    exact += byte;
  }
  const auto ask = [&](SQLHSTMT handle, SQLWCHAR* catalog, int catalogLength, SQLWCHAR* schema,
                       int schemaLength, auto...) {
    if (session_.dialect->brokenViewError)
      return odbc().Columns(handle, nullptr, 0, nullptr, 0, argument(exact), SQL_NTS, nullptr, 0);
    return odbc().ColumnsW(handle, catalog, catalogLength, schema, schemaLength, argument(pattern),
                           SQL_NTS, nullptr, 0);
  };
  std::vector<TextRow> rows = catalogRows(session_, table, ask);
  addTypesOfResult(table, rows);
  const std::vector<std::u16string> caseless = findCaseless(table, rows);
  const size_t numbered = session_.dialect->numberedField;
  for (const TextRow& row : rows) {
    columns.push_back(columnIn(session_, row, 0));
    if (std::ranges::count(caseless, columns.back().name))
      columns.back().traits |= DAM_COLUMN_IGNORES_CASE;
    if (!session_.zoneFailure.empty() &&
        platform::toLower(platform::toUtf8(row.text(kTypeName))) == session_.dialect->zonedType)
      zonedColumns_.emplace(table, columns.back().name);
    // PostgreSQL's driver doesn't say it of a SMALLSERIAL. In a text the next number needn't be the
    // highest: after "9" comes "10".
    if (numbered && isNumber(columns.back().type) && row.values.size() >= numbered &&
        (row.number(numbered) == SQL_TRUE || row.text(kDefault).starts_with(u"nextval(")))
      columns.back().traits |= kColumnIsNumbered;
  }
  if (!numbered) noteNumbered(table, columns);
  if (session_.dialect->storesAnything) findLooseTypes(session_, looseValues_, table, columns);
  return columns;
}

// MariaDB's driver doesn't list the places of a time's seconds, nor the size of a UUID, which it
// lists as binary, and PostgreSQL's not what a DOMAIN stands for. Both describe it in a result.
void OdbcCatalog::addTypesOfResult(Name table, std::vector<TextRow>& rows) {
  const size_t domainField = session_.dialect->domainField;
  const auto isOfDomain = [&](const TextRow& row) {
    return domainField && row.values.size() >= domainField && row.number(domainField) != 0;
  };
  const auto lacksType = [&](const TextRow& row) {
    const int64_t type = row.number(kDataType);
    return isOfDomain(row) || row.text(kSize).empty() ||
           ((type == SQL_TYPE_TIMESTAMP || type == SQL_TIMESTAMP) && row.text(kScale).empty());
  };
  if (session_.dialect->storesAnything || std::ranges::none_of(rows, lacksType)) return;
  const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &session_.connection);
  // To run it would also run the functions that a view computes a column with.
  const std::u16string query = queryWithoutRows(session_, table);
  const auto ask = [&] { return session_.prepareResult(handle, query); };
  if (!SQL_SUCCEEDED(session_.describing(handle, ask))) return;
  for (const DescribedColumn& column : describedColumns(handle)) {
    const auto row = std::ranges::find_if(
        rows, [&](const TextRow& each) { return each.text(kColumnName) == column.name; });
    if (row == rows.end() || !lacksType(*row)) continue;
    if (isOfDomain(*row)) row->values[kTypeName - 1] = column.typeName;
    for (const auto& [field, number] : {std::pair<int, int64_t>{kDataType, column.type},
                                        {kSize, column.size},
                                        {kScale, column.scale}})
      row->values[field - 1] = toUtf16(std::to_string(number));
  }
}

// Mail addresses are often of a DOMAIN over CITEXT, which its driver knows only as unknown.
std::vector<std::u16string> OdbcCatalog::findCaseless(Name table, std::vector<TextRow>& rows) {
  std::vector<std::u16string> names;
  const bool hasTexts =
      std::ranges::any_of(rows, [](const TextRow& row) { return isText(row.number(kDataType)); });
  if (session_.dialect->askCaseless.empty() || !hasTexts) return names;
  const std::u16string name = quotedForDatabase(nameInText(session_, table), '\'');
  for (const TextRow& found :
       session_.rowsOf(toUtf16(formatted(session_.dialect->askCaseless, name)))) {
    names.push_back(found.text(1));
    for (TextRow& row : rows)
      if (row.text(kColumnName) == found.text(1)) row.values[kTypeName - 1] = found.text(2);
  }
  return names;
}

// SQLColumns mostly doesn't say which column gets its numbers from the database.
void OdbcCatalog::noteNumbered(Name table, std::vector<CatalogColumn>& columns) {
  const auto isInteger = [](const CatalogColumn& each) { return engine::isInteger(each.type); };
  if (std::ranges::none_of(columns, isInteger)) return;
  if (!session_.dialect->askNumbered.empty()) {
    const std::u16string query =
        toUtf16(formatted(session_.dialect->askNumbered, quotedForDatabase(table, '\'')));
    for (const TextRow& row : session_.rowsOf(query))
      for (CatalogColumn& column : columns)
        if (column.name == row.text(1)) column.traits |= kColumnIsNumbered;
    return;
  }
  const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &session_.connection);
  const std::u16string query = queryWithoutRows(session_, table);
  const auto ask = [&] { return session_.prepareResult(handle, query); };
  if (!SQL_SUCCEEDED(session_.describing(handle, ask)) ||
      static_cast<size_t>(resultColumnCount(handle)) != columns.size())
    return;
  for (size_t i = 0; i < columns.size(); ++i) {
    SQLLEN isNumbered = SQL_FALSE;
    odbc().ColAttributeW(handle, i + 1, SQL_DESC_AUTO_UNIQUE_VALUE, nullptr, 0, nullptr,
                         &isNumbered);
    if (isNumbered == SQL_TRUE) columns[i].traits |= kColumnIsNumbered;
  }
}

std::vector<CatalogColumn> OdbcCatalog::typesOfColumns(DamStmt& owner, Name table) {
  const OdbcHandle handle(SQL_HANDLE_STMT, session_.database, &session_.connection);
  const std::u16string query = queryWithoutRows(session_, table);
  const auto prepareQuery = [&] {
    // SQLite looks whether its tables have changed only when a statement runs. That isn't `query`,
    // since its driver crashes if the result has fewer columns by then.
    if (session_.dialect->storesAnything) {
      const std::u16string any = u"SELECT 1 FROM sqlite_master WHERE 1 = 0";
      const SQLRETURN status = odbc().ExecDirectW(handle, argument(any), SQL_NTS);
      if (!SQL_SUCCEEDED(status)) return status;
      odbc().FreeStmt(handle, SQL_CLOSE);
    }
    return session_.prepareResult(handle, query);
  };
  const auto check = [&] { owner.checkCancelAndTimeout(); };
  ++session_.failures;  // unless it succeeds
  const SQLRETURN status = session_.lockWait.run(
      handle, [&] { return session_.watch.run(owner, handle, prepareQuery); }, check);
  session_.failures -= SQL_SUCCEEDED(status);
  check();
  if (!SQL_SUCCEEDED(status)) return {};
  return engineColumns(*session_.dialect, handle);
}

void OdbcCatalog::requireTrueTimes(Name table, Name column) const {
  if (zonedColumns_.contains({table, column})) failWithText(Message::General, session_.zoneFailure);
}

// ---- Indexes and keys

std::vector<CatalogIndexColumn> OdbcCatalog::indexes(Name table) {
  std::vector<CatalogIndexColumn> columns;
  for (const TextRow& row : catalogRows(session_, table, [](auto... arguments) {
         return odbc().StatisticsW(arguments..., SQL_INDEX_ALL, SQL_QUICK);
       })) {
    if (row.number(kIndexType) == SQL_TABLE_STAT || row.text(kIndexName).empty()) continue;
    columns.push_back({row.text(kIndexName), row.text(kIndexColumn), row.number(kNonUnique) == 0,
                       int(row.number(kIndexType)), int(row.number(kPositionInIndex))});
  }
  return columns;
}

std::vector<CatalogKeyColumn> OdbcCatalog::primaryKey(Name table) {
  std::vector<CatalogKeyColumn> columns;
  for (const TextRow& row : catalogRows(session_, table, odbc().PrimaryKeysW)) {
    columns.push_back({.table = table,
                       .column = row.text(kKeyColumn),
                       .name = row.text(kPrimaryKeyName),
                       .position = int(row.number(kPositionInPrimaryKey)),
                       .updateRule = kNotSet,
                       .deleteRule = kNotSet});
  }
  return columns;
}

std::vector<CatalogKeyColumn> OdbcCatalog::foreignKeys(Name table, bool ofReferringTable) {
  const auto ask = [&](SQLHSTMT handle, auto... names) {
    return ofReferringTable
               ? odbc().ForeignKeysW(handle, nullptr, 0, nullptr, 0, nullptr, 0, names...)
               : odbc().ForeignKeysW(handle, names..., nullptr, 0, nullptr, 0, nullptr, 0);
  };
  std::vector<CatalogKeyColumn> columns;
  for (const TextRow& row :
       catalogRows(session_, table, ask, ofReferringTable ? int{kReferringTable} : int{kName})) {
    if (row.text(kSchema) != row.text(kReferringSchema)) continue;
    columns.push_back({row.text(kName), row.text(kKeyColumn), row.text(kReferringTable),
                       row.text(kReferringColumn), row.text(kReferredKeyName),
                       row.text(kReferringKeyName), int(row.number(kPositionInKey)),
                       int(row.number(kUpdateRule)), int(row.number(kDeleteRule))});
  }
  return columns;
}

// ---- Procedures

std::vector<std::u16string> OdbcCatalog::procedures() {
  std::vector<std::u16string> names;
  for (const TextRow& row : catalogRows(session_, {}, odbc().ProceduresW)) {
    if (names.empty() || names.back() != row.text(kName)) names.push_back(row.text(kName));
  }
  return names;
}

std::vector<CatalogColumn> OdbcCatalog::procedureColumns(Name procedure) {
  // PostgreSQL's driver crashes in SQLProcedureColumns if that fails. So the call before it finds
  // out whether the connection is lost, and nothing cancels this one.
  catalogRows(session_, procedure, odbc().ProceduresW);
  const auto ask = [](auto... arguments) {
    return odbc().ProcedureColumnsW(arguments..., nullptr, 0);
  };
  std::vector<CatalogColumn> columns;
  for (const TextRow& row : catalogRows(session_, procedure, ask, kName, false)) {
    CatalogColumn& column = columns.emplace_back(columnIn(session_, row, 1));
    column.role = row.number(kRole);
    column.nullable = true;
    if (column.name.empty()) column.name = procedure;
    const bool isOutput = column.role == kProcOutput || column.role == kProcReturnValue;
    if (isOutput && session_.dialect->outputsAreColumns) column.role = kProcResultColumn;
  }
  // A call that doesn't ask for the return value isn't given it.
  std::erase_if(columns,
                [](const CatalogColumn& column) { return column.role == kProcReturnValue; });
  return columns;
}

}  // namespace engine
