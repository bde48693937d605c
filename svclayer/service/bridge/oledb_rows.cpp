// The schema rowsets of OLE DB, made from the engine's ODBC catalog rows. A rowset is a list of
// columns, and a column is a rule applied to one column of the ODBC row.
#include <algorithm>
#include <span>

#include "platform/text.h"
#include "svclayer/service/bridge/catalog_rows.h"
#include "svclayer/service/bridge/sql_types.h"

namespace svclayer::oledb {
namespace {

enum DbType : int32_t {
  DBTYPE_I2 = 2,
  DBTYPE_I4 = 3,
  DBTYPE_R4 = 4,
  DBTYPE_R8 = 5,
  DBTYPE_BOOL = 11,
  DBTYPE_I1 = 16,
  DBTYPE_UI1 = 17,
  DBTYPE_UI2 = 18,
  DBTYPE_UI4 = 19,
  DBTYPE_I8 = 20,
  DBTYPE_UI8 = 21,
  DBTYPE_GUID = 72,
  DBTYPE_BYTES = 128,
  DBTYPE_STR = 129,
  DBTYPE_WSTR = 130,
  DBTYPE_NUMERIC = 131,
  DBTYPE_DBDATE = 133,
  DBTYPE_DBTIME = 134,
  DBTYPE_DBTIMESTAMP = 135,
};

enum ColumnFlag : int32_t {
  kMayDefer = 0x02,
  kWriteUnknown = 0x08,
  kIsFixedLength = 0x10,
  kIsNullable = 0x20,
  kMayBeNull = 0x40,
  kIsLong = 0x80,
};

struct TypePair {
  int16_t sqlType;
  DbType type;
  // Of an integer.
  DbType unsignedType = {};
};

// In the order of the rowset of provider types.
constexpr TypePair kTypes[] = {
    {LFDS_TYPE_SMALLINT, DBTYPE_I2, DBTYPE_UI2},
    {LFDS_TYPE_INTEGER, DBTYPE_I4, DBTYPE_UI4},
    {LFDS_TYPE_REAL, DBTYPE_R4},
    {LFDS_TYPE_FLOAT, DBTYPE_R8},
    {LFDS_TYPE_DOUBLE, DBTYPE_R8},
    {LFDS_TYPE_BIT, DBTYPE_BOOL},
    {LFDS_TYPE_TINYINT, DBTYPE_I1, DBTYPE_UI1},
    {LFDS_TYPE_BIGINT, DBTYPE_I8, DBTYPE_UI8},
    {kSqlGuid, DBTYPE_GUID},
    {LFDS_TYPE_BINARY, DBTYPE_BYTES},
    {LFDS_TYPE_VARBINARY, DBTYPE_BYTES},
    {LFDS_TYPE_LONGVARBINARY, DBTYPE_BYTES},
    {LFDS_TYPE_CHAR, DBTYPE_STR},
    {LFDS_TYPE_VARCHAR, DBTYPE_STR},
    {LFDS_TYPE_LONGVARCHAR, DBTYPE_STR},
    {LFDS_TYPE_WCHAR, DBTYPE_WSTR},
    {LFDS_TYPE_WVARCHAR, DBTYPE_WSTR},
    {LFDS_TYPE_WLONGVARCHAR, DBTYPE_WSTR},
    {LFDS_TYPE_NUMERIC, DBTYPE_NUMERIC},
    {LFDS_TYPE_DECIMAL, DBTYPE_NUMERIC},
    {LFDS_TYPE_DATE, DBTYPE_DBDATE},
    {kSqlDate, DBTYPE_DBDATE},
    {LFDS_TYPE_TIME, DBTYPE_DBTIME},
    {kSqlTime, DBTYPE_DBTIME},
    {LFDS_TYPE_TIMESTAMP, DBTYPE_DBTIMESTAMP},
    {kSqlTimestamp, DBTYPE_DBTIMESTAMP},
};

constexpr int32_t kRealDigits = 7, kDoubleDigits = 15;
constexpr int32_t kVariantTrue = -1;
constexpr int32_t kIndexTypeOther = 4;
// ODBC's numbers.
constexpr int64_t kInitiallyDeferred = 5, kInitiallyImmediate = 6;
constexpr int64_t kInputParameter = 1, kResultColumn = 3, kReturnValue = 5;
constexpr int64_t kNullable = 1, kNullableUnknown = 2;
constexpr auto integer = Value::ofInteger;

DbType typeOf(const TypePair& pair, bool isUnsigned) {
  return isUnsigned && pair.unsignedType ? pair.unsignedType : pair.type;
}

// For NULL, a number that no column holds.
int64_t numberOf(const Value& value) { return value.isNull() ? INT64_MIN : value.integer; }

// What a rule is applied to. The rules about a data type are given the column DATA_TYPE, and find
// the others from there, as they lie alike in the results for columns and for parameters.
struct Cell {
  const Value& value() const { return row[column]; }
  int64_t number() const { return numberOf(value()); }
  int16_t type() const { return value().isNull() ? 0 : value().integer; }
  // `other` is a place of the result for columns.
  const Value& beside(int other) const { return row[column - columns::kDataType + other]; }
  const Value& size() const { return beside(columns::kSize); }
  const Value& digits() const { return beside(columns::kDigits); }
  const Value& octets() const { return beside(columns::kOctets); }

  const CatalogRow& row;
  int column;
  const BREMDBLOGON& database;
};

struct Column {
  // Without a rule, the value is copied.
  constexpr Column(int column) : column(column) {}
  constexpr Column(Value (*rule)(const Cell&), int column) : rule(rule), column(column) {}
  Value (*rule)(const Cell&) = [](const Cell& cell) { return cell.value(); };
  int column;
};

constexpr Column kNull([](const Cell&) { return Value(); }, 0);
// A constant. Its rule reads no cell, so the number travels in the place of the column's.
constexpr Column always(int number) {
  return {[](const Cell& cell) { return integer(cell.column); }, number};
}

// Uses the cell's number as an index into `answers`, and takes `otherwise` when it lies beyond
// them. An answer of 0 stands for NULL.
Value translated(const Cell& cell, std::initializer_list<int32_t> answers, int32_t otherwise = 0) {
  const int32_t answer =
      uint64_t(cell.number()) < answers.size() ? answers.begin()[cell.number()] : otherwise;
  return answer ? integer(answer) : Value();
}
Value unlessNull(const Cell& cell, int32_t number) {
  return cell.value().isNull() ? Value() : integer(number);
}

Value isGiven(const Cell& cell) { return integer(!cell.value().isNull()); }
Value isYes(const Cell& cell) { return integer(cell.value().wideText() == u"YES"); }
Value isOne(const Cell& cell) { return integer(cell.number() == 1); }
Value isOneOrNull(const Cell& cell) { return unlessNull(cell, cell.number() == 1); }
Value isUnique(const Cell& cell) { return unlessNull(cell, cell.number() != 1); }
Value otherIndexType(const Cell& cell) { return unlessNull(cell, kIndexTypeOther); }
Value zeroForNull(const Cell& cell) { return cell.value().isNull() ? integer(0) : cell.value(); }
Value deferrability(const Cell& cell) {
  return unlessNull(cell, cell.number() == kInitiallyDeferred    ? 1
                          : cell.number() == kInitiallyImmediate ? 2
                                                                 : 3);
}
// Input, input/output, result column, output and return value, which ODBC numbers 1 to 5.
Value parameterType(const Cell& cell) { return translated(cell, {0, 1, 2, 5, 3, 4}); }
// Unknown, procedure and function, which OLE DB numbers from 1 and ODBC from 0.
Value procedureType(const Cell& cell) { return translated(cell, {1, 2, 3}, 1); }

Value collation(const Cell& cell) {
  const std::u16string order = cell.value().wideText();
  return order == u"A" ? integer(1) : order == u"D" ? integer(2) : Value();
}

// Clients expect these, unlike all other texts, in single bytes.
Value ruleText(const Cell& cell) {
  constexpr const char* kRules[] = {"CASCADE", nullptr, "SET NULL", "NO ACTION", "SET DEFAULT"};
  const char* text = uint64_t(cell.number()) < std::size(kRules) ? kRules[cell.number()] : nullptr;
  return text ? Value::ofBytes(Value::kBinary, text) : Value();
}

// A column's type is one of ODBC 3; a GUID and the older codes of dates have no answer here.
Value dataType(const Cell& cell) {
  BREMTRACE& trace = cell.database.trace;
  TraceScope scope(trace, "BREMDB_Convert_ODBCdatatypeToOLEDBdatatype");
  const TypePair* pair = std::ranges::find(kTypes, cell.type(), &TypePair::sqlType);
  if (pair == std::end(kTypes) || pair->sqlType == kSqlGuid ||
      clientTypeOf(pair->sqlType) != pair->sqlType) {
    SERVICE_TRACE(trace, kTraceDebug,
                  "BREMDB_Convert_ODBCdatatypeToOLEDBdatatype : Unsupported data type : %d",
                  cell.type());
    return {};
  }
  return integer(typeOf(*pair, cell.database.types->isUnsigned(pair->sqlType)));
}

Value narrowLength(const Cell& cell) {
  const int16_t type = cell.type();
  return isNarrowText(type) || (isBinary(type) && type != LFDS_TYPE_VARBINARY) ||
                 type == LFDS_TYPE_BIT
             ? cell.octets()
             : Value();
}
Value characterLength(const Cell& cell) {
  if (!isWideText(cell.type()) || cell.octets().isNull()) return narrowLength(cell);
  // The built-in store counts characters even where it is asked for bytes.
  const int64_t octets = cell.octets().integer;
  return integer(octets == numberOf(cell.size()) ? octets : octets / 2);
}
Value declaredPrecision(const Cell& cell) { return isNumber(cell.type()) ? cell.size() : Value(); }
Value parameterPrecision(const Cell& cell) {
  if (!isApproximate(cell.type())) return declaredPrecision(cell);
  return integer(cell.type() == LFDS_TYPE_REAL ? kRealDigits : kDoubleDigits);
}
Value columnPrecision(const Cell& cell) {
  return cell.type() == LFDS_TYPE_BIT ? Value() : parameterPrecision(cell);
}
Value numericScale(const Cell& cell) { return isDecimal(cell.type()) ? cell.digits() : Value(); }
Value timePrecision(const Cell& cell) {
  return cell.type() == kSqlTime || cell.type() == kSqlTimestamp ? cell.digits() : Value();
}

Value columnFlags(const Cell& cell) {
  const int16_t type = cell.type();
  const int64_t nullable = numberOf(cell.beside(columns::kNullable));
  return integer(kWriteUnknown | (isVarying(type) ? 0 : kIsFixedLength) |
                 (isLong(type) ? kIsLong : 0) |
                 (isLong(type) && !isWideText(type) ? kMayDefer : 0) |
                 (nullable == kNullable || nullable == kNullableUnknown ? kIsNullable : 0) |
                 (cell.beside(columns::kIsNullable).wideText() == u"YES" ? kMayBeNull : 0));
}

constexpr Column kColumns[] = {
    kCatalog,                               // TABLE_CATALOG
    kSchema,                                // TABLE_SCHEMA
    kName,                                  // TABLE_NAME
    columns::kColumn,                       // COLUMN_NAME
    kNull,                                  // COLUMN_GUID
    kNull,                                  // COLUMN_PROPID
    columns::kPosition,                     // ORDINAL_POSITION
    {isGiven, columns::kDefault},           // COLUMN_HASDEFAULT
    columns::kDefault,                      // COLUMN_DEFAULT
    {columnFlags, columns::kDataType},      // COLUMN_FLAGS
    {isYes, columns::kIsNullable},          // IS_NULLABLE
    {dataType, columns::kDataType},         // DATA_TYPE
    kNull,                                  // TYPE_GUID
    {characterLength, columns::kDataType},  // CHARACTER_MAXIMUM_LENGTH
    columns::kOctets,                       // CHARACTER_OCTET_LENGTH
    {columnPrecision, columns::kDataType},  // NUMERIC_PRECISION
    {numericScale, columns::kDataType},     // NUMERIC_SCALE
    {timePrecision, columns::kDataType},    // DATETIME_PRECISION
    kNull,                                  // CHARACTER_SET_CATALOG
    kNull,                                  // CHARACTER_SET_SCHEMA
    kNull,                                  // CHARACTER_SET_NAME
    kNull,                                  // COLLATION_CATALOG
    kNull,                                  // COLLATION_SCHEMA
    kNull,                                  // COLLATION_NAME
    kNull,                                  // DOMAIN_CATALOG
    kNull,                                  // DOMAIN_SCHEMA
    kNull,                                  // DOMAIN_NAME
    columns::kRemarks,                      // DESCRIPTION
};
constexpr Column kForeignKeys[] = {
    kCatalog,                                       // PK_TABLE_CATALOG
    kSchema,                                        // PK_TABLE_SCHEMA
    kName,                                          // PK_TABLE_NAME
    foreign_keys::kColumn,                          // PK_COLUMN_NAME
    kNull,                                          // PK_COLUMN_GUID
    kNull,                                          // PK_COLUMN_PROPID
    foreign_keys::kForeignCatalog,                  // FK_TABLE_CATALOG
    foreign_keys::kForeignSchema,                   // FK_TABLE_SCHEMA
    foreign_keys::kForeignTable,                    // FK_TABLE_NAME
    foreign_keys::kForeignColumn,                   // FK_COLUMN_NAME
    kNull,                                          // FK_COLUMN_GUID
    kNull,                                          // FK_COLUMN_PROPID
    foreign_keys::kPosition,                        // ORDINAL
    {ruleText, foreign_keys::kUpdateRule},          // UPDATE_RULE
    {ruleText, foreign_keys::kDeleteRule},          // DELETE_RULE
    foreign_keys::kPrimaryKey,                      // PK_NAME
    foreign_keys::kForeignKey,                      // FK_NAME
    {deferrability, foreign_keys::kDeferrability},  // DEFERRABILITY
};
constexpr Column kIndexes[] = {
    kCatalog,                              // TABLE_CATALOG
    kSchema,                               // TABLE_SCHEMA
    kName,                                 // TABLE_NAME
    kCatalog,                              // INDEX_CATALOG
    statistics::kQualifier,                // INDEX_SCHEMA
    statistics::kIndex,                    // INDEX_NAME
    kNull,                                 // PRIMARY_KEY
    {isUnique, statistics::kNonUnique},    // UNIQUE
    {isOneOrNull, statistics::kType},      // CLUSTERED
    {otherIndexType, statistics::kType},   // TYPE
    kNull,                                 // FILL_FACTOR
    kNull,                                 // INITIAL_SIZE
    always(1),                             // NULLS
    always(0),                             // SORT_BOOKMARKS
    always(1),                             // AUTO_UPDATE
    kNull,                                 // NULL_COLLATION
    {zeroForNull, statistics::kPosition},  // ORDINAL_POSITION
    statistics::kColumn,                   // COLUMN_NAME
    kNull,                                 // COLUMN_GUID
    kNull,                                 // COLUMN_PROPID
    {collation, statistics::kOrder},       // COLLATION
    statistics::kCardinality,              // CARDINALITY
    statistics::kPages,                    // PAGES
    statistics::kFilter,                   // FILTER_CONDITION
    {isOne, statistics::kType},            // INTEGRATED
};
constexpr Column kPrimaryKeys[] = {
    kCatalog,                 // TABLE_CATALOG
    kSchema,                  // TABLE_SCHEMA
    kName,                    // TABLE_NAME
    primary_keys::kColumn,    // COLUMN_NAME
    kNull,                    // COLUMN_GUID
    kNull,                    // COLUMN_PROPID
    primary_keys::kPosition,  // ORDINAL
    primary_keys::kKey,       // PK_NAME
};
constexpr Column kProcedureColumns[] = {
    kCatalog,                                           // PROCEDURE_CATALOG
    kSchema,                                            // PROCEDURE_SCHEMA
    kName,                                              // PROCEDURE_NAME
    procedure_columns::kColumn,                         // COLUMN_NAME
    kNull,                                              // COLUMN_GUID
    kNull,                                              // COLUMN_PROPID
    always(1),                                          // ROWSET_NUMBER
    procedure_columns::kPosition,                       // ORDINAL_POSITION
    {isYes, procedure_columns::kIsNullable},            // IS_NULLABLE
    {dataType, procedure_columns::kDataType},           // DATA_TYPE
    kNull,                                              // TYPE_GUID
    {narrowLength, procedure_columns::kDataType},       // CHARACTER_MAXIMUM_LENGTH
    procedure_columns::kOctets,                         // CHARACTER_OCTET_LENGTH
    {declaredPrecision, procedure_columns::kDataType},  // NUMERIC_PRECISION
    {numericScale, procedure_columns::kDataType},       // NUMERIC_SCALE
    procedure_columns::kRemarks,                        // DESCRIPTION
};
constexpr Column kProcedureParameters[] = {
    kCatalog,                                            // PROCEDURE_CATALOG
    kSchema,                                             // PROCEDURE_SCHEMA
    kName,                                               // PROCEDURE_NAME
    procedure_columns::kColumn,                          // PARAMETER_NAME
    procedure_columns::kPosition,                        // ORDINAL_POSITION
    {parameterType, procedure_columns::kRole},           // PARAMETER_TYPE
    {isGiven, procedure_columns::kDefault},              // PARAMETER_HASDEFAULT
    procedure_columns::kDefault,                         // PARAMETER_DEFAULT
    {isOne, procedure_columns::kNullable},               // IS_NULLABLE
    {dataType, procedure_columns::kDataType},            // DATA_TYPE
    {narrowLength, procedure_columns::kDataType},        // CHARACTER_MAXIMUM_LENGTH
    procedure_columns::kOctets,                          // CHARACTER_OCTET_LENGTH
    {parameterPrecision, procedure_columns::kDataType},  // NUMERIC_PRECISION
    {numericScale, procedure_columns::kDataType},        // NUMERIC_SCALE
    procedure_columns::kRemarks,                         // DESCRIPTION
    procedure_columns::kTypeName,                        // TYPE_NAME
    kNull,                                               // LOCAL_TYPE_NAME
};
constexpr Column kProcedures[] = {
    kCatalog,                            // PROCEDURE_CATALOG
    kSchema,                             // PROCEDURE_SCHEMA
    kName,                               // PROCEDURE_NAME
    {procedureType, procedures::kType},  // PROCEDURE_TYPE
    kNull,                               // PROCEDURE_DEFINITION
    procedures::kRemarks,                // DESCRIPTION
    kNull,                               // DATE_CREATED
    kNull,                               // DATE_MODIFIED
};
constexpr Column kSchemata[] = {
    kCatalog,  // CATALOG_NAME
    kSchema,   // SCHEMA_NAME
    kNull,     // SCHEMA_OWNER
    kNull,     // DEFAULT_CHARACTER_SET_CATALOG
    kNull,     // DEFAULT_CHARACTER_SET_SCHEMA
    kNull,     // DEFAULT_CHARACTER_SET_NAME
};
constexpr Column kStatistics[] = {
    kCatalog,  // TABLE_CATALOG
    kSchema,   // TABLE_SCHEMA
    kName,     // TABLE_NAME
    kNull,     // CARDINALITY
};
constexpr Column kTables[] = {
    kCatalog,          // TABLE_CATALOG
    kSchema,           // TABLE_SCHEMA
    kName,             // TABLE_NAME
    tables::kType,     // TABLE_TYPE
    kNull,             // TABLE_GUID
    tables::kRemarks,  // DESCRIPTION
    kNull,             // TABLE_PROPID
    kNull,             // DATE_CREATED
    kNull,             // DATE_MODIFIED
};
constexpr Column kViews[] = {
    kCatalog,          // TABLE_CATALOG
    kSchema,           // TABLE_SCHEMA
    kName,             // TABLE_NAME
    kNull,             // VIEW_DEFINITION
    always(1),         // CHECK_OPTION
    always(1),         // IS_UPDATABLE
    tables::kRemarks,  // DESCRIPTION
    kNull,             // DATE_CREATED
    kNull,             // DATE_MODIFIED
};

// Always true, so that a shape can end with it.
bool convert(std::span<const Column> columns, const CatalogContext& context, CatalogRow& row) {
  TraceScope scope(context.logon.trace, "BREMDB_Convert_OdbcToOledb");
  CatalogRow converted;
  for (const Column& column : columns)
    converted.push_back(column.rule({row, column.column, *context.logon.database}));
  row = std::move(converted);
  return true;
}

// Traces the verdict of a rowset's filter, and returns it.
bool filtered(const CatalogContext& context, const char* rowset, bool matches) {
  BREMTRACE& trace = context.logon.trace;
  if (trace.wants(kTraceDebug)) {
    trace.write(kTraceDebug, "BREMDB_OLEDB_%sFilterRow entry", rowset);
    trace.write(kTraceDebug, "BREMDB_OLEDB_%sFilterRow exit%s", rowset,
                matches ? "" : " (no rowmatches)");
  }
  return matches;
}

bool isSameText(const Value& left, const Value& right) {
  return !left.isNull() && !right.isNull() && left.wideText() == right.wideText();
}

// The engine looks at the catalog and schema of a side of a foreign key only together with a table.
// `first` is where the side begins among the engine's arguments, `place` where in the row.
bool isOfWantedSchema(const CatalogContext& context, size_t first, const CatalogRow& row,
                      size_t place) {
  const auto matches = [&](size_t part) {
    const OptionalText& wanted = context.texts[first + part];
    return !wanted || platform::equalsIgnoreCase(*wanted, row[place + part].wideText());
  };
  return context.texts[first + kName] || (matches(kCatalog) && matches(kSchema));
}

Value optionalValue(const std::optional<int32_t>& number) {
  return number ? integer(*number) : Value();
}
Value optionalValue(const std::optional<std::u16string>& text) {
  return text ? Value::ofText(*text) : Value();
}
Value variantBool(std::optional<int32_t> flag) {
  return flag == 1 ? integer(kVariantTrue) : optionalValue(flag);
}

// OLE DB numbers the four degrees of SEARCHABLE from 1, and ODBC from 0.
CatalogRow providerType(const TypeInfoRow& row, DbType type, bool isBestMatch) {
  return {Value::ofText(row.typeName),
          integer(type),
          type == DBTYPE_R4   ? integer(kRealDigits)
          : type == DBTYPE_R8 ? integer(kDoubleDigits)
                              : optionalValue(row.columnSize),
          optionalValue(row.literalPrefix),
          optionalValue(row.literalSuffix),
          optionalValue(row.createParams),
          row.nullable == 0 || row.nullable == 1 ? variantBool(row.nullable) : Value(),
          variantBool(row.caseSensitive),
          integer(row.searchable + (row.searchable >= 0 && row.searchable <= 3)),
          variantBool(row.unsignedAttribute),
          variantBool(row.fixedPrecScale),
          variantBool(row.autoUniqueValue == 1),
          optionalValue(row.localTypeName),
          optionalValue(row.minScale),
          optionalValue(row.maxScale),
          {},  // GUID
          {},  // TYPELIB
          {},  // VERSION
          integer(isLong(row.dataType)),
          integer(isBestMatch),
          integer(!isVarying(row.dataType))};
}

}  // namespace

bool shapeColumn(const CatalogContext& context, CatalogRow& row) {
  return convert(kColumns, context, row);
}
bool shapeForeignKey(const CatalogContext& context, CatalogRow& row) {
  return isOfWantedSchema(context, 0, row, kCatalog) &&
         isOfWantedSchema(context, 3, row, foreign_keys::kForeignCatalog) &&
         convert(kForeignKeys, context, row);
}
bool shapePrimaryKey(const CatalogContext& context, CatalogRow& row) {
  return convert(kPrimaryKeys, context, row);
}
bool shapeStatistic(const CatalogContext& context, CatalogRow& row) {
  return convert(kStatistics, context, row);
}
bool shapeView(const CatalogContext& context, CatalogRow& row) {
  return convert(kViews, context, row);
}

bool shapeTable(const CatalogContext& context, CatalogRow& row) {
  return (context.logon.schemaFilter.empty() || BRLF_TablesFilterRow(context, row)) &&
         convert(kTables, context, row);
}

bool shapeIndex(const CatalogContext& context, CatalogRow& row) {
  constexpr int64_t kTableStatistics = 0;
  const std::optional<Value>& wanted = context.parameter(3);
  return filtered(context, "Indexes",
                  numberOf(row[statistics::kType]) != kTableStatistics &&
                      (!wanted || isSameText(*wanted, row[statistics::kIndex]))) &&
         convert(kIndexes, context, row);
}

bool shapeProcedureColumn(const CatalogContext& context, CatalogRow& row) {
  return filtered(context, "ProcedureColumns",
                  numberOf(row[procedure_columns::kRole]) == kResultColumn) &&
         convert(kProcedureColumns, context, row);
}

bool shapeProcedureParameter(const CatalogContext& context, CatalogRow& row) {
  const int64_t role = numberOf(row[procedure_columns::kRole]);
  return filtered(context, "ProcedureParameters",
                  role >= kInputParameter && role <= kReturnValue && role != kResultColumn) &&
         convert(kProcedureParameters, context, row);
}

bool shapeProcedure(const CatalogContext& context, CatalogRow& row) {
  constexpr int16_t kAnyType = 1;
  const int16_t wanted = context.number(4).value_or(kAnyType);
  const Value type = procedureType({row, procedures::kType, *context.logon.database});
  return filtered(context, "Procedures", wanted == kAnyType || wanted == type.integer) &&
         convert(kProcedures, context, row);
}

// No schema has an owner, so a restriction on it leaves nothing.
bool shapeSchema(const CatalogContext& context, CatalogRow& row) {
  const Value wanted = context.parameter(2).value_or(Value());
  return filtered(context, "Schemata",
                  !context.parameter(3) && (wanted.isNull() || isSameText(wanted, row[kSchema]))) &&
         convert(kSchemata, context, row);
}

std::vector<CatalogRow> providerTypes(const BREMDBLOGON& database) {
  const TypeInfoArray& types = *database.types;
  std::vector<CatalogRow> rows;
  DbType previous = {};
  for (const TypePair& pair : kTypes) {
    bool isFirstOfSqlType = true;
    for (const TypeInfoRow& row : types.rows()) {
      if (row.dataType != pair.sqlType) continue;
      const DbType type = typeOf(pair, row.unsignedAttribute == 1);
      SERVICE_TRACE(database.trace, kTraceDebug,
                    "BREMDB_OLEDB_PreSortProviderTypes: ti: %td oledb: %d %s (%d)",
                    &row - types.rows().data(), type, platform::toUtf8(row.typeName).c_str(),
                    row.dataType);
      // Among the types of text and of bytes, the varying one that is not long serves best.
      const bool hasSizes = type >= DBTYPE_BYTES && type <= DBTYPE_WSTR;
      rows.push_back(providerType(
          row, type,
          hasSizes ? isFirstOfSqlType && isVarying(row.dataType) && !isLong(row.dataType)
                   : type != previous));
      previous = type;
      isFirstOfSqlType = false;
    }
  }
  return rows;
}

}  // namespace svclayer::oledb
