// Catalog requests. ODBC, JDBC and OLE DB ask for the same nine things that the engine can list,
// each in its own terms. A request is one row of a table: which engine function, where each of its
// arguments comes from, and what shape the rows are to have.
#include <algorithm>

#include "platform/text.h"
#include "svclayer/service/bridge/catalog_rows.h"
#include "svclayer/service/bridge/database_statement.h"

namespace svclayer {
namespace {

enum Function {
  kTables,
  kColumns,
  kStatistics,
  kPrimaryKeys,
  kForeignKeys,
  kSpecialColumns,
  kProcedures,
  kProcedureColumns,
  kTypeInfo,
  // The engine keeps no privileges.
  kPrivileges,
  kRefused,
};

struct Argument {
  enum Source {
    kUnused,
    kFixedText,  // `text`, which may be null
    kFixedNumber,
    // These come from the parameter `number`, which the request must have.
    kText,
    kTableTypes,
    kNumber,
    kNegatedFlag,
    // An OLE DB restriction, which may be missing; `text` then stands in for it.
    kRestriction,
    kEscapedRestriction,
    kSchemaRestriction,  // the user stands in
    kNumberRestriction,
  };
  Source source = kUnused;
  int number = 0;
  const char16_t* text = nullptr;
};

constexpr Argument text(int position) { return {Argument::kText, position}; }
constexpr Argument number(int position) { return {Argument::kNumber, position}; }
constexpr Argument fixed(const char16_t* text) { return {Argument::kFixedText, 0, text}; }
constexpr Argument constant(int value) { return {Argument::kFixedNumber, value}; }
constexpr Argument exact(int position, const char16_t* absent = nullptr) {
  return {Argument::kRestriction, position, absent};
}
constexpr Argument escaped(int position) { return {Argument::kEscapedRestriction, position}; }
constexpr Argument schema(int position) { return {Argument::kSchemaRestriction, position}; }
constexpr Argument kNone = fixed(nullptr), kEmpty = fixed(u""), kAll = fixed(u"%");

constexpr char16_t kDefaultTableTypes[] = u"TABLE,VIEW,SYNONYM,SYSTEM TABLE,ALIAS";
constexpr char16_t kOleDbTableTypes[] = u"TABLE, VIEW, SYSTEM TABLE, ALIAS, SYNONYM";
// Passed for a restriction that is NULL, which no name is to match.
constexpr char16_t kNoMatch[] = u"~^|]";
constexpr int kBestRowIdentifier = 1, kRowVersion = 2, kAllIndexes = 1, kQuick = 0, kAllTypes = 0;
constexpr int16_t kFirstOleDbRequest = 201, kProviderTypesRequest = 218;

struct ServedRequest {
  int16_t id;
  const char* name;
  Function function = kRefused;
  // In the engine's order.
  Argument arguments[CatalogContext::kMaxParameters] = {};
  RowShape* shape = nullptr;
  // When the client is to see only the first columns of the engine's result.
  int32_t columnCount = 0;
};

#define THREE_TEXTS text(1), text(2), text(3)
#define SIX_TEXTS THREE_TEXTS, text(4), text(5), text(6)
#define PATTERNS exact(1), escaped(2), escaped(3)

constexpr ServedRequest kRequests[] = {
    {1, "ODBC3 COLUMN PRIVILEGES", kPrivileges},
    {2, "ODBC3 COLUMNS", kColumns, {THREE_TEXTS, text(4)}},
    {3, "ODBC3 FOREIGH KEYS", kForeignKeys, {SIX_TEXTS}},
    {4, "ODBC3 PRIMARY KEYS", kPrimaryKeys, {THREE_TEXTS}},
    {5, "ODBC3 PROCEDURE COLUMNS", kProcedureColumns, {THREE_TEXTS, text(4)}},
    {6, "ODBC3 PROCEDURES", kProcedures, {THREE_TEXTS}, shapeProcedure},
    {7,
     "ODBC3 SPECIAL COLUMNS",
     kSpecialColumns,
     {number(1), text(2), text(3), text(4), number(5), number(6)}},
    {8, "ODBC3 STATISTICS", kStatistics, {THREE_TEXTS, number(4), number(5)}},
    {9, "ODBC3 TABLE PRIVILEGES", kPrivileges},
    {10, "ODBC3 TABLES", kTables, {THREE_TEXTS, {Argument::kTableTypes, 4}}, BRLF_TablesFilterRow},
    {11, "ODBC3 TYPEINFO", kTypeInfo, {number(1)}, nullptr, 15},

    {101, "JDBC2 PROCEDURES", kProcedures, {THREE_TEXTS}, shapeProcedure},
    {102, "JDBC2 PROCEDURE COLUMNS", kProcedureColumns, {THREE_TEXTS, text(4)}},
    {103, "JDBC2 TABLES", kTables, {THREE_TEXTS, {Argument::kTableTypes, 4}}, BRLF_TablesFilterRow},
    {104, "JDBC2 SCHEMAS", kTables, {kEmpty, kAll, kEmpty, kNone}, shapeJdbcSchema},
    {105, "JDBC2 CATALOGS", kTables, {kAll, kEmpty, kEmpty, kNone}},
    {106, "JDBC2 TABLE TYPES", kTables, {kEmpty, kEmpty, kEmpty, kAll}, shapeJdbcTableType},
    {107, "JDBC2 COLUMNS", kColumns, {THREE_TEXTS, text(4)}},
    {108, "JDBC2 COLUMN PRIVILEGES", kPrivileges},
    {109, "JDBC2 TABLE PRIVILEGES", kPrivileges},
    {110,
     "JDBC2 BEST ROW IDENTIFIER",
     kSpecialColumns,
     {constant(kBestRowIdentifier), THREE_TEXTS, number(4), number(5)}},
    {111,
     "JDBC2 VERSION COLUMNS",
     kSpecialColumns,
     {constant(kRowVersion), THREE_TEXTS, constant(0), constant(0)}},
    {112, "JDBC2 PRIMARY KEYS", kPrimaryKeys, {THREE_TEXTS}},
    {113, "JDBC2 IMPORTED KEYS", kForeignKeys, {kNone, kNone, kNone, THREE_TEXTS}},
    {114, "JDBC2 EXPORTED KEYS", kForeignKeys, {THREE_TEXTS, kNone, kNone, kNone}},
    {115, "JDBC2 CROSS REFERENCE", kForeignKeys, {SIX_TEXTS}},
    {116, "JDBC2 TYPE INFO", kTypeInfo, {constant(kAllTypes)}, nullptr, 18},
    {117,
     "JDBC2 INDEX INFO",
     kStatistics,
     {THREE_TEXTS, {Argument::kNegatedFlag, 4}, number(5)},
     shapeJdbcIndex},
    {118, "JDBC3 SCHEMAS", kTables, {kEmpty, kAll, kEmpty, kNone}, shapeJdbcSchema},

    // The engine's functions for keys and indexes take no patterns: "%" would find no table there.
    {201, "OLEDB2 ASSERTIONS"},
    {202, "OLEDB2 CATALOGS"},
    {203, "OLEDB2 CHARACTER_SETS"},
    {204, "OLEDB2 CHECK_CONSTRAINTS"},
    {205, "OLEDB2 COLLATIONS"},
    {206, "OLEDB2 COLUMN_DOMAIN_USAGE"},
    {207, "OLEDB2 COLUMN_PRIVILEGES"},
    {208, "OLEDB2 COLUMNS", kColumns, {PATTERNS, escaped(4)}, oledb::shapeColumn},
    {209, "OLEDB2 CONSTRAINT_COLUMN_USAGE"},
    {210, "OLEDB2 CONSTRAINT_TABLE_USAGE"},
    {211,
     "OLEDB2 FOREIGN_KEYS",
     kForeignKeys,
     {exact(1), schema(2), exact(3), exact(4), schema(5), exact(6)},
     oledb::shapeForeignKey},
    {212,
     "OLEDB2 INDEXES",
     kStatistics,
     {exact(1), schema(2), exact(5), constant(kAllIndexes), constant(kQuick)},
     oledb::shapeIndex},
    {213, "OLEDB2 KEY_COLUMN_USAGE"},
    {214,
     "OLEDB2 PRIMARY_KEYS",
     kPrimaryKeys,
     {exact(1), schema(2), exact(3)},
     oledb::shapePrimaryKey},
    {215,
     "OLEDB2 PROCEDURE_COLUMNS",
     kProcedureColumns,
     {PATTERNS, escaped(4)},
     oledb::shapeProcedureColumn},
    {216,
     "OLEDB2 PROCEDURE_PARAMETERS",
     kProcedureColumns,
     {PATTERNS, escaped(4)},
     oledb::shapeProcedureParameter},
    {217, "OLEDB2 PROCEDURES", kProcedures, {PATTERNS}, oledb::shapeProcedure},
    {kProviderTypesRequest,
     "OLEDB2 PROVIDER_TYPES",
     kTypeInfo,
     {{Argument::kNumberRestriction, 1}}},
    {219, "OLEDB2 REFERENTIAL_CONSTRAINTS"},
    {220, "OLEDB2 SCHEMATA", kTables, {kEmpty, kAll, kEmpty, kEmpty}, oledb::shapeSchema},
    {221, "OLEDB2 SQL_LANGUAGES"},
    {222,
     "OLEDB2 STATISTICS",
     kTables,
     {exact(1), exact(2, u"%"), exact(3, u"%"), fixed(kOleDbTableTypes)},
     oledb::shapeStatistic},
    {223, "OLEDB2 TABLE_CONSTRAINTS"},
    {224, "OLEDB2 TABLE_PRIVILEGES"},
    {225, "OLEDB2 TABLES", kTables, {PATTERNS, exact(4, kOleDbTableTypes)}, oledb::shapeTable},
    {226, "OLEDB2 TABLES_INFO"},
    {227, "OLEDB2 TRANSLATIONS"},
    {228, "OLEDB2 USAGE_PRIVILEGES"},
    {229, "OLEDB2 VIEW_COLUMN_USAGE"},
    {230, "OLEDB2 VIEW_TABLE_USAGE"},
    {231, "OLEDB2 VIEWS", kTables, {PATTERNS, fixed(u"VIEW")}, oledb::shapeView},
};

// The names under which the trace shows a request that reaches the engine, the fetch of each of its
// rows, and the reading of their values.
struct TraceNames {
  int16_t id;
  const char* verb;
  const char* fetch = nullptr;
  const char* reading = id >= kFirstOleDbRequest ? "BRLF_OLEDB_GetData_RSNColumn" : "BRLF_GetData";
};
constexpr TraceNames kTraceNames[] = {
    {2, "BREMDB_Columns_Odbc3", "BRLF_ColumnsFetchNext"},
    {3, "BREMDB_ForeignKeys_Odbc3", "BRLF_ForeignKeysFetchNext"},
    {4, "BREMDB_PrimaryKeys_Odbc3"},
    {5, "BREMDB_ProcedureColumns_Odbc3", "BRLF_ProcedureColumnsFetchNext"},
    {6, "BREMDB_Procedures_Odbc3", "BRLF_ProceduresFetchNext"},
    {7, "BREMDB_SpecialColumns_Odbc3"},
    {8, "BREMDB_Statistics_Odbc3"},
    {10, "BREMDB_Tables_Odbc3"},
    {11, "BREMDB_TypeInfo_Odbc3"},
    {101, "BREMDB_Procedures_Jdbc2", "BRLF_ProceduresFetchNext"},
    {102, "BREMDB_ProcedureColumns_Jdbc2", "BRLF_ProcedureColumnsFetchNext"},
    {103, "BREMDB_Table_Jdbc2"},
    {104, "BREMDB_Schemas_Jdbc2", "BRLF_SchemasJDBCFetchNext", "BRLF_GetDDAColData"},
    {105, "BREMDB_Catalogs_Jdbc2"},
    {106, "BREMDB_TableTypes_Jdbc2", "BRLF_TabletypesJDBCFetchNext", "BRLF_GetDDAColData"},
    {107, "BREMDB_Columns_Jdbc2", "BRLF_ColumnsFetchNext"},
    {110, "BREMDB_BestRowIdentifier_Jdbc2"},
    {111, "BREMDB_VersionColumns_Jdbc2"},
    {112, "BREMDB_PrimaryKeys_Jdbc2"},
    {113, "BREMDB_ImportedKeys_Jdbc2", "BRLF_ForeignKeysFetchNext"},
    {114, "BREMDB_ExportedKeys_Jdbc2", "BRLF_ForeignKeysFetchNext"},
    {115, "BREMDB_CrossReference_Jdbc2", "BRLF_ForeignKeysFetchNext"},
    {116, "BREMDB_TypeInfo_Jdbc2"},
    {117, "BREMDB_IndexInfo_Jdbc2", "BRLF_IndexinfoJDBCFetchNext"},
    {118, "BREMDB_Schemas_Jdbc3", "BRLF_SchemasJDBCFetchNext", "BRLF_GetDDAColData"},
    {208, "BREMDB_Columns_OleDb2"},
    {211, "BREMDB_ForeignKeys_OleDb2"},
    {212, "BREMDB_Indexes_OleDb2"},
    {214, "BREMDB_PrimaryKeys_OleDb2"},
    {215, "BREMDB_ProcedureColumns_OleDb2"},
    {216, "BREMDB_ProcedureParameters_OleDb2"},
    {217, "BREMDB_Procedures_OleDb2"},
    {kProviderTypesRequest, "BREMDB_ProviderTypes_OleDb2"},
    {220, "BREMDB_Schemata_OleDb2"},
    {222, "BREMDB_Statistics_OleDb2"},
    {225, "BREMDB_Tables_OleDb2"},
    {231, "BREMDB_Views_OleDb2"},
};
// In the order of `Function`.
constexpr const char* kFunctionNames[] = {
    "LFDS_Tables_odbc3",      "LFDS_Columns_odbc3",          "LFDS_Statistics_odbc3",
    "LFDS_PrimaryKeys_odbc3", "LFDS_ForeignKeys_odbc3",      "LFDS_SpecialColumns_odbc3",
    "LFDS_Procedures_odbc3",  "LFDS_ProcedureColumns_odbc3", "LFDS_TypeInfo_odbc3",
};
static_assert(std::size(kFunctionNames) == kPrivileges);
static_assert(std::ranges::all_of(kRequests, [](const ServedRequest& request) {
  return request.function >= kPrivileges ||
         std::ranges::count(kTraceNames, request.id, &TraceNames::id) == 1;
}));

const TraceNames& traceNamesOf(const ServedRequest& request) {
  return *std::ranges::find(kTraceNames, request.id, &TraceNames::id);
}

using Text = OptionalText;

Text optionalText(const char16_t* text) { return text ? Text(text) : std::nullopt; }
Text textOf(const Value& value) { return value.isNull() ? std::nullopt : Text(value.wideText()); }

// An empty list of table types means all of them, except in the requests for a list of catalogs and
// for a list of schemas.
Text tableTypesOf(const Value& value, const std::vector<Text>& before) {
  const auto listsAll = [&](size_t wanted, size_t other) {
    return before[wanted] && before[wanted]->starts_with(u'%') && before[other] == u"" &&
           before[2] == u"";
  };
  const Text types = textOf(value);
  return types == u"" && !listsAll(0, 1) && !listsAll(1, 0) ? kDefaultTableTypes : types;
}

// Makes a name a pattern that matches only itself.
std::u16string escapeWildcards(std::u16string_view name) {
  std::u16string pattern;
  for (char16_t unit : name) {
    if (unit == u'%' || unit == u'_') pattern += u'\\';
    pattern += unit;
  }
  return pattern;
}

Text restrictionOf(const Argument& argument, const CatalogContext& context) {
  const std::optional<Value>& value = context.parameter(argument.number);
  const std::u16string& user = context.logon.database->user;
  if (!value)
    return argument.source == Argument::kSchemaRestriction && !user.empty()
               ? user
               : optionalText(argument.text);
  if (value->isNull()) return kNoMatch;
  return argument.source == Argument::kEscapedRestriction ? escapeWildcards(value->wideText())
                                                          : value->wideText();
}

void addArguments(const ServedRequest& request, CatalogContext& context) {
  std::vector<Text>& texts = context.texts;
  std::vector<int16_t>& numbers = context.numbers;
  for (const Argument& argument : request.arguments) {
    const auto required = [&]() -> const Value& {
      if (!context.parameter(argument.number))
        BREMERROR_Raise(message::kStepFailed, std::string(request.name) + " lacks its parameter " +
                                                  std::to_string(argument.number));
      return *context.parameter(argument.number);
    };
    const auto number = [&] { return context.number(argument.number).value_or(0); };
    switch (argument.source) {
      case Argument::kUnused: break;
      case Argument::kFixedText: texts.push_back(optionalText(argument.text)); break;
      case Argument::kFixedNumber: numbers.push_back(argument.number); break;
      case Argument::kText: texts.push_back(textOf(required())); break;
      case Argument::kTableTypes: texts.push_back(tableTypesOf(required(), texts)); break;
      case Argument::kNumber: required(), numbers.push_back(number()); break;
      case Argument::kNegatedFlag: required(), numbers.push_back(number() != 1); break;
      case Argument::kNumberRestriction: numbers.push_back(number()); break;
      default: texts.push_back(restrictionOf(argument, context));
    }
  }
  for (const Text& each : texts)
    if (each && each->size() > INT16_MAX)
      BREMERROR_Raise(message::kArgumentTooLong, std::string("argument of ") + request.name);
}

LFDS_STATUS callEngine(const EngineStatement& engine, Function function,
                       const CatalogContext& context) {
  const std::vector<Text>& texts = context.texts;
  const std::vector<int16_t>& numbers = context.numbers;
#define TEXT(index) \
  texts[index] ? texts[index]->c_str() : nullptr, texts[index] ? texts[index]->size() : 0
#define NAME TEXT(0), TEXT(1), TEXT(2)
  switch (function) {
    case kTables: return LONG_CALL(engine, LFDS_Tables_odbc3, NAME, TEXT(3));
    case kColumns: return LONG_CALL(engine, LFDS_Columns_odbc3, NAME, TEXT(3));
    case kStatistics: return LONG_CALL(engine, LFDS_Statistics_odbc3, NAME, numbers[0], numbers[1]);
    case kPrimaryKeys: return LONG_CALL(engine, LFDS_PrimaryKeys_odbc3, NAME);
    case kForeignKeys:
      return LONG_CALL(engine, LFDS_ForeignKeys_odbc3, NAME, TEXT(3), TEXT(4), TEXT(5));
    case kSpecialColumns:
      return LONG_CALL(engine, LFDS_SpecialColumns_odbc3, numbers[0], NAME, numbers[1], numbers[2]);
    case kProcedures: return LONG_CALL(engine, LFDS_Procedures_odbc3, NAME);
    case kProcedureColumns: return LONG_CALL(engine, LFDS_ProcedureColumns_odbc3, NAME, TEXT(3));
    default: return LONG_CALL(engine, LFDS_TypeInfo_odbc3, numbers[0]);
  }
}

const ServedRequest& servedRequest(int32_t id) {
  const ServedRequest* request = std::ranges::find(kRequests, id, &ServedRequest::id);
  if (request == std::end(kRequests))
    BREMERROR_Raise(message::kInvalidRequest,
                    "BREMSTMT_ExecRSN unknown RSNId=" + std::to_string(id));
  if (request->function == kRefused)
    BREMERROR_Raise(message::kStepFailed, std::string(request->name) + " is not supported");
  if (request->function == kPrivileges)
    throw Diagnostic(protocol::DiagnosticType::Error, protocol::Component::Engine, u"IM001",
                     u"[Lumenforge]Driver does not support this function");
  return *request;
}

void readCatalogRow(const EngineStatement& engine, const TraceNames& names, BREMTRACE& trace,
                    CatalogRow& row) try {
  engine.readRow(names.reading, row);
} catch (const Diagnostic&) {
  if (names.id >= kFirstOleDbRequest)
    SERVICE_TRACE(trace, kTraceFatal, "BRLF_OLEDB_GetData_RSN: %s failed", names.reading);
  throw;
}

auto rowsFromEngine(const EngineStatement& engine, const ServedRequest& request,
                    CatalogContext context) {
  return [&engine, &request, &names = traceNamesOf(request),
          context = std::move(context)](CatalogRow& row) {
    std::optional<TraceScope> scope;
    if (names.fetch) scope.emplace(context.logon.trace, names.fetch);
    while (engine.fetch()) {
      readCatalogRow(engine, names, context.logon.trace, row);
      if (request.columnCount) row.resize(request.columnCount);
      if (row.size() < kMaxCatalogColumns) row.resize(kMaxCatalogColumns);
      if (!request.shape || request.shape(context, row)) return true;
    }
    return false;
  };
}

// Says which of the engine's types hold a value that OLE DB has no counterpart for.
void traceInvalidTypeValues(const TypeInfoArray& types, BREMTRACE& trace) {
  constexpr int32_t kFullySearchable = 3;
  for (const TypeInfoRow& row : types.rows()) {
    const auto check = [&](const char* name, int32_t value, int32_t most) {
      if (value < 0 || value > most)
        trace.write(
            kTraceDebug,
            "BREMDB_OLEDB_CopyProviderTypesArray: Invalid value for %s in typeinfo row: %td", name,
            &row - types.rows().data());
    };
    check("caseSensitive", row.caseSensitive, 1);
    check("searchable", row.searchable, kFullySearchable);
    check("fixedPrecScale", row.fixedPrecScale, 1);
  }
}

std::vector<CatalogRow> providerTypeRows(BREMLOGON& logon) {
  SERVICE_TRACE(logon.trace, kTraceDebug, "Calling ProviderTypes");
  TraceScope scope(logon.trace, "BREMDB_ProviderTypes_FetchCB");
  TraceScope copyScope(logon.trace, "BREMDB_OLEDB_CopyProviderTypesArray :");
  if (logon.trace.wants(kTraceDebug)) traceInvalidTypeValues(*logon.database->types, logon.trace);
  return oledb::providerTypes(*logon.database);
}

auto rowsFromList(std::vector<CatalogRow> rows) {
  return [rows = std::move(rows), next = size_t{0}](CatalogRow& row) mutable {
    if (next == rows.size()) return false;
    row = std::move(rows[next++]);
    return true;
  };
}

}  // namespace

void BREMSTMT_ExecRSN(BREMSTMT& statement, int32_t requestId) {
  BREMDBSTMT& database = *statement.database;
  database.beginResult();
  statement.outputAvailable = false;
  const ServedRequest& request = servedRequest(requestId);
  statement.announce(platform::toUtf16(request.name));
  TraceScope scope(statement.logon.trace, request.name);
  TraceScope verbScope(statement.logon.trace, traceNamesOf(request).verb);

  CatalogContext context{statement.logon};
  for (size_t position = 1; position <= CatalogContext::kMaxParameters; ++position)
    if (const BREMRECFLD* field = statement.parameters.find(position))
      context.parameters[position - 1] = field->value;
  addArguments(request, context);

  const EngineStatement& engine = database.engine();
  try {
    engine.check(callEngine(engine, request.function, context), kFunctionNames[request.function]);
  } catch (const Diagnostic&) {
    database.discard();
    throw;
  }
  database.isSelect = database.isCursorOpen = true;
  if (request.columnCount)
    database.columnCount = std::min(request.columnCount, engine.columnCount());
  if (request.id == kProviderTypesRequest)
    database.nextCatalogRow = rowsFromList(providerTypeRows(statement.logon));
  else
    database.nextCatalogRow = rowsFromEngine(engine, request, std::move(context));
}

}  // namespace svclayer
