// The eleven catalog functions of a statement. Each only says what its arguments mean; one routine
// runs the call and opens its result.
#include "odbc/framework/catalog/call.h"
#include "odbc/framework/catalog/result.h"

namespace odbc {
namespace {

using Name = BaseStatement::Name;
using enum NameForm;

// In the order of CatalogKind.
constexpr SQLUSMALLINT kFunctionIds[] = {SQL_API_SQLGETTYPEINFO, SQL_API_SQLCOLUMNPRIVILEGES,
                                         SQL_API_SQLCOLUMNS,     SQL_API_SQLFOREIGNKEYS,
                                         SQL_API_SQLPRIMARYKEYS, SQL_API_SQLPROCEDURECOLUMNS,
                                         SQL_API_SQLPROCEDURES,  SQL_API_SQLSPECIALCOLUMNS,
                                         SQL_API_SQLSTATISTICS,  SQL_API_SQLTABLEPRIVILEGES,
                                         SQL_API_SQLTABLES};

// Fills a request from the application's arguments.
struct Arguments {
  // The catalog is an identifier; `form` is that of the other two.
  bool object(Name catalog, Name schema, Name name, NameForm form,
              NameLevel level = NameLevel::kTable) {
    return rules.normalize(catalog, NameLevel::kCatalog, kIdentifier, request.catalog) &&
           rules.normalize(schema, NameLevel::kSchema, form, request.schema) &&
           rules.normalize(name, level, form, request.object);
  }
  bool requiredTable(Name catalog, Name schema, Name table) {
    if (table.isNull() && table.valid()) return postFailure(SqlState::kHY009);
    return object(catalog, schema, table, kIdentifier);
  }
  bool column(Name name) {
    return rules.normalize(name, NameLevel::kColumn, kPattern, request.column);
  }

  SearchRules rules;
  CatalogRequest request;
  bool spellsEnumeration = false;
};

TablesMode tablesModeOf(Name catalog, Name schema, Name table, Name tableTypes) {
  const auto isEmpty = [](Name name) { return !name.isNull() && name.empty(); };
  if (!isEmpty(table)) return TablesMode::kTables;
  if (catalog == u"%" && isEmpty(schema)) return TablesMode::kCatalogs;
  if (isEmpty(catalog) && schema == u"%") return TablesMode::kSchemas;
  const bool listsTypes = isEmpty(catalog) && isEmpty(schema) && tableTypes == u"%";
  return listsTypes ? TablesMode::kTableTypes : TablesMode::kTables;
}

// A data source may lack a type, which gives no rows; a number that is no type is an error.
bool checkAbsentType(SQLSMALLINT type) {
  constexpr SQLSMALLINT kLastOdbcType = -99;  // those below are drivers' own
  if (type < kLastOdbcType) return postFailure(SqlState::kHYC00);
  const bool isKnown = (type >= SQL_WLONGVARCHAR && type <= SQL_TIME && type != SQL_ALL_TYPES) ||
                       type == SQL_VARCHAR || isDateTimeType(type) || isIntervalType(type);
  return isKnown || postFailure(SqlState::kHY004);
}

bool declineOrFail(CatalogOptions& request) {
  request.declined = request.kind == CatalogKind::kSpecialColumns;
  return request.declined || postFailure(SqlState::kHY000);
}

}  // namespace

bool BaseStatement::driverCatalog(CatalogRequest& request) { return declineOrFail(request); }

bool BaseStatement::driverCatalogNarrow(NarrowCatalogRequest& request) {
  return declineOrFail(request);
}

// `fill` runs only at the first call: a pending function doesn't look at its arguments again.
template <typename Fill>
ReturnCode BaseStatement::callCatalog(CatalogKind kind, Fill fill) {
  const auto start = [this, kind, fill] {
    statementKind = StatementKind::kCatalog;
    Arguments arguments{SearchRules(*this)};
    arguments.request.kind = kind;
    if ((kind != CatalogKind::kTypeInfo && !arguments.rules.load()) || !fill(arguments))
      return false;
    catalogCall_ =
        std::make_shared<CatalogCall>(*this, arguments.rules, std::move(arguments.request));
    catalogCall_->spellsEnumeration = arguments.spellsEnumeration;
    return true;
  };
  const auto proceed = [this, kind] {
    const std::shared_ptr<CatalogCall> call = std::move(catalogCall_);
    if (!call->run()) return false;
    if (asyncPending) {
      catalogCall_ = call;
      return true;
    }
    CatalogRows rows = call->takeRows();
    const bool isTypeInfo = kind == CatalogKind::kTypeInfo;
    if (isTypeInfo && rows.empty() && !checkAbsentType(call->request().sqlType)) return false;
    setCatalogColumns(*this, kind, kCodePageUtf16Le);
    resultObject = std::make_unique<BaseCatalogInfo>(*this, kind, std::move(rows));
    setExecutedState();
    return !isTypeInfo || typeInfoHook();
  };
  return callResumable(kFunctionIds[static_cast<int>(kind)], [this, start, proceed] {
    const bool resuming = asyncPending;
    if (!resuming && !(requireClosedCursor() && resetForExecute())) return false;
    if (succeeded(guarded([&] { return (resuming || start()) && proceed(); }))) return true;
    asyncPending = false;
    static_cast<void>(resetForExecute());
    return false;
  });
}

ReturnCode BaseStatement::columnPrivileges(Name catalog, Name schema, Name table, Name column) {
  return callCatalog(CatalogKind::kColumnPrivileges, [=](Arguments& arguments) {
    return arguments.requiredTable(catalog, schema, table) && arguments.column(column);
  });
}

ReturnCode BaseStatement::columns(Name catalog, Name schema, Name table, Name column) {
  return callCatalog(CatalogKind::kColumns, [=](Arguments& arguments) {
    arguments.spellsEnumeration = tablesModeOf(catalog, schema, table, {}) != TablesMode::kTables;
    return arguments.object(catalog, schema, table, kPattern) && arguments.column(column);
  });
}

ReturnCode BaseStatement::foreignKeys(Name primaryCatalog, Name primarySchema, Name primaryTable,
                                      Name foreignCatalog, Name foreignSchema, Name foreignTable) {
  return callCatalog(CatalogKind::kForeignKeys, [=](Arguments& arguments) {
    auto& [rules, request, unused] = arguments;
    return arguments.object(primaryCatalog, primarySchema, primaryTable, kIdentifier) &&
           rules.normalize(foreignCatalog, NameLevel::kCatalog, kIdentifier,
                           request.foreignCatalog) &&
           rules.normalize(foreignSchema, NameLevel::kSchema, kIdentifier, request.foreignSchema) &&
           rules.normalize(foreignTable, NameLevel::kTable, kIdentifier, request.foreignTable);
  });
}

ReturnCode BaseStatement::getTypeInfo(SQLSMALLINT sqlType) {
  if (connection.odbc2() && sqlType >= SQL_DATE && sqlType <= SQL_TIMESTAMP) {
    sqlType += SQL_TYPE_DATE - SQL_DATE;
  }
  return callCatalog(CatalogKind::kTypeInfo, [=](Arguments& arguments) {
    arguments.request.sqlType = sqlType;
    return true;
  });
}

ReturnCode BaseStatement::primaryKeys(Name catalog, Name schema, Name table) {
  return callCatalog(CatalogKind::kPrimaryKeys, [=](Arguments& arguments) {
    return arguments.requiredTable(catalog, schema, table);
  });
}

ReturnCode BaseStatement::procedureColumns(Name catalog, Name schema, Name procedure, Name column) {
  return callCatalog(CatalogKind::kProcedureColumns, [=](Arguments& arguments) {
    return arguments.object(catalog, schema, procedure, kPattern, NameLevel::kProcedure) &&
           arguments.column(column);
  });
}

ReturnCode BaseStatement::procedures(Name catalog, Name schema, Name procedure) {
  return callCatalog(CatalogKind::kProcedures, [=](Arguments& arguments) {
    return arguments.object(catalog, schema, procedure, kPattern, NameLevel::kProcedure);
  });
}

ReturnCode BaseStatement::specialColumns(SQLUSMALLINT identifierType, Name catalog, Name schema,
                                         Name table, SQLUSMALLINT scope, SQLUSMALLINT nullable) {
  return callCatalog(CatalogKind::kSpecialColumns, [=](Arguments& arguments) {
    arguments.request.identifierType = identifierType;
    arguments.request.scope = scope;
    arguments.request.nullable = nullable;
    return arguments.requiredTable(catalog, schema, table);
  });
}

ReturnCode BaseStatement::statistics(Name catalog, Name schema, Name table, SQLUSMALLINT unique,
                                     SQLUSMALLINT /*accuracy*/) {
  return callCatalog(CatalogKind::kStatistics, [=](Arguments& arguments) {
    arguments.request.unique = unique == SQL_INDEX_UNIQUE ? SQL_INDEX_UNIQUE : SQL_INDEX_ALL;
    return arguments.requiredTable(catalog, schema, table);
  });
}

ReturnCode BaseStatement::tablePrivileges(Name catalog, Name schema, Name table) {
  return callCatalog(CatalogKind::kTablePrivileges, [=](Arguments& arguments) {
    return arguments.object(catalog, schema, table, kPattern);
  });
}

ReturnCode BaseStatement::tables(Name catalog, Name schema, Name table, Name tableTypes) {
  return callCatalog(CatalogKind::kTables, [=](Arguments& arguments) {
    auto& [rules, request, unused] = arguments;
    if (!tableTypes.valid()) return postFailure(SqlState::kHY090);
    if (!tableTypes.isNull()) request.tableTypes.emplace(tableTypes);
    request.tablesMode = tablesModeOf(catalog, schema, table, tableTypes);
    if (request.tablesMode == TablesMode::kTableTypes) return true;
    if (request.tablesMode != TablesMode::kTables) {
      const bool ofCatalogs = request.tablesMode == TablesMode::kCatalogs;
      const auto length =
          rules.maximumLength(ofCatalogs ? NameLevel::kCatalog : NameLevel::kSchema);
      return length && (*length > 0 || postFailure(SqlState::kHYC00));
    }
    request.tableTypeMarks = parseTableTypes(tableTypes);
    return rules.normalize(catalog, NameLevel::kCatalog, kVerbatimPattern, request.catalog) &&
           rules.normalize(schema, NameLevel::kSchema, kPattern, request.schema) &&
           rules.normalize(table, NameLevel::kTable, kPattern, request.object);
  });
}

}  // namespace odbc
