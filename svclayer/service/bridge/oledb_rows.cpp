// The schema rowsets of OLE DB, made from the engine's ODBC catalog rows. A rowset is a list of
// columns, and a column is a rule applied to one column of the ODBC row, counted from 1.
#include <algorithm>
#include <span>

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
constexpr auto integer = Value::ofInteger;

DbType typeOf(const TypePair& pair, bool isUnsigned) {
  return isUnsigned && pair.unsignedType ? pair.unsignedType : pair.type;
}

// What a rule is applied to. The rules about a data type are given the column DATA_TYPE, and find
// the others from there, as they lie alike in the results for columns and for parameters.
struct Cell {
  const Value& value(int further = 0) const { return row[column - 1 + further]; }
  int64_t number(int further = 0) const {
    return value(further).isNull() ? INT64_MIN : value(further).integer;
  }
  int16_t type() const { return value().isNull() ? 0 : value().integer; }
  const Value& size() const { return value(2); }
  const Value& digits() const { return value(4); }
  const Value& octets() const { return value(11); }

  const CatalogRow& row;
  int column;
  const TypeInfoArray& types;
};

struct Column {
  // Without a rule, the value is copied.
  constexpr Column(int column) : column(column) {}
  constexpr Column(Value (*rule)(const Cell&), int column) : rule(rule), column(column) {}
  Value (*rule)(const Cell&) = [](const Cell& cell) { return cell.value(); };
  int column;
};

constexpr Column kNull([](const Cell&) { return Value(); }, 0);
constexpr Column always(int number) {
  return {[](const Cell& cell) { return integer(cell.column); }, number};
}

// The answer at the place of the cell's number; `otherwise` beyond them, and NULL for a 0.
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
Value otherIndexType(const Cell& cell) { return unlessNull(cell, 4); }
Value zeroForNull(const Cell& cell) { return cell.value().isNull() ? integer(0) : cell.value(); }
Value deferrability(const Cell& cell) {
  return unlessNull(cell, cell.number() == 5 ? 1 : cell.number() == 6 ? 2 : 3);
}
Value parameterType(const Cell& cell) { return translated(cell, {0, 1, 2, 5, 3, 4}); }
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
  const TypePair* pair = std::ranges::find(kTypes, cell.type(), &TypePair::sqlType);
  if (pair == std::end(kTypes) || pair->sqlType == kSqlGuid ||
      clientTypeOf(pair->sqlType) != pair->sqlType)
    return {};
  return integer(typeOf(*pair, cell.types.isUnsigned(pair->sqlType)));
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
  return integer(octets == cell.size().integer ? octets : octets / 2);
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
  const int64_t nullable = cell.number(6);
  return integer(kWriteUnknown | (isVarying(type) ? 0 : kIsFixedLength) |
                 (isLong(type) ? kIsLong : 0) |
                 (isLong(type) && !isWideText(type) ? kMayDefer : 0) |
                 (nullable == 1 || nullable == 2 ? kIsNullable : 0) |
                 (cell.value(13).wideText() == u"YES" ? kMayBeNull : 0));
}

constexpr Column kColumns[] = {1,
                               2,
                               3,
                               4,
                               kNull,
                               kNull,
                               17,
                               {isGiven, 13},
                               13,
                               {columnFlags, 5},
                               {isYes, 18},
                               {dataType, 5},
                               kNull,
                               {characterLength, 5},
                               16,
                               {columnPrecision, 5},
                               {numericScale, 5},
                               {timePrecision, 5},
                               kNull,
                               kNull,
                               kNull,
                               kNull,
                               kNull,
                               kNull,
                               kNull,
                               kNull,
                               kNull,
                               12};
constexpr Column kForeignKeys[] = {
    1, 2,     3,     4, kNull,          kNull,          5,  6,  7,
    8, kNull, kNull, 9, {ruleText, 10}, {ruleText, 11}, 13, 12, {deferrability, 14}};
constexpr Column kIndexes[] = {1,
                               2,
                               3,
                               1,
                               5,
                               6,
                               kNull,
                               {isUnique, 4},
                               {isOneOrNull, 7},
                               {otherIndexType, 7},
                               kNull,
                               kNull,
                               always(1),
                               always(0),
                               always(1),
                               kNull,
                               {zeroForNull, 8},
                               9,
                               kNull,
                               kNull,
                               {collation, 10},
                               11,
                               12,
                               13,
                               {isOne, 7}};
constexpr Column kPrimaryKeys[] = {1, 2, 3, 4, kNull, kNull, 5, 6};
constexpr Column kProcedureColumns[] = {1,
                                        2,
                                        3,
                                        4,
                                        kNull,
                                        kNull,
                                        always(1),
                                        18,
                                        {isYes, 19},
                                        {dataType, 6},
                                        kNull,
                                        {narrowLength, 6},
                                        17,
                                        {declaredPrecision, 6},
                                        {numericScale, 6},
                                        13};
constexpr Column kProcedureParameters[] = {1,
                                           2,
                                           3,
                                           4,
                                           18,
                                           {parameterType, 5},
                                           {isGiven, 14},
                                           14,
                                           {isOne, 12},
                                           {dataType, 6},
                                           {narrowLength, 6},
                                           17,
                                           {parameterPrecision, 6},
                                           {numericScale, 6},
                                           13,
                                           7,
                                           kNull};
constexpr Column kProcedures[] = {1, 2, 3, {procedureType, 8}, kNull, 7, kNull, kNull};
constexpr Column kSchemata[] = {1, 2, kNull, kNull, kNull, kNull};
constexpr Column kStatistics[] = {1, 2, 3, kNull};
constexpr Column kTables[] = {1, 2, 3, 4, kNull, 5, kNull, kNull, kNull};
constexpr Column kViews[] = {1, 2, 3, kNull, always(1), always(1), 5, kNull, kNull};

// Always true, so that a shape can end with it.
bool convert(std::span<const Column> columns, const CatalogContext& context, CatalogRow& row) {
  CatalogRow converted;
  for (const Column& column : columns)
    converted.push_back(column.rule({row, column.column, context.logon.database->types}));
  row = std::move(converted);
  return true;
}

bool isNumberOf(const Value& value, int64_t number) {
  return !value.isNull() && value.integer == number;
}
bool isSameText(const Value& left, const Value& right) {
  return !left.isNull() && !right.isNull() && left.wideText() == right.wideText();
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
  return convert(kForeignKeys, context, row);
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
  const Value &name = row[5], &type = row[6];
  const std::optional<Value>& wanted = context.parameter(3);
  return !isNumberOf(type, kTableStatistics) && (!wanted || isSameText(*wanted, name)) &&
         convert(kIndexes, context, row);
}

bool shapeProcedureColumn(const CatalogContext& context, CatalogRow& row) {
  constexpr int64_t kResultColumn = 3;
  const Value& columnType = row[4];
  return isNumberOf(columnType, kResultColumn) && convert(kProcedureColumns, context, row);
}

bool shapeProcedureParameter(const CatalogContext& context, CatalogRow& row) {
  constexpr int64_t kReturnValue = 4;
  convert(kProcedureParameters, context, row);
  const Value& type = row[5];
  return !type.isNull() && type.integer <= kReturnValue;
}

bool shapeProcedure(const CatalogContext& context, CatalogRow& row) {
  constexpr int64_t kAnyType = 1;
  convert(kProcedures, context, row);
  const Value &type = row[3], wanted = context.parameter(4).value_or(Value());
  return wanted.isNull() || wanted.integer == kAnyType || wanted.integer == type.integer;
}

// No schema has an owner, so a restriction on it leaves nothing.
bool shapeSchema(const CatalogContext& context, CatalogRow& row) {
  const Value &name = row[1], wanted = context.parameter(2).value_or(Value());
  return !context.parameter(3) && (wanted.isNull() || isSameText(wanted, name)) &&
         convert(kSchemata, context, row);
}

std::vector<CatalogRow> providerTypes(const TypeInfoArray& types) {
  std::vector<CatalogRow> rows;
  DbType previous = {};
  for (const TypePair& pair : kTypes) {
    bool isFirstOfSqlType = true;
    for (const TypeInfoRow& row : types.rows()) {
      if (row.dataType != pair.sqlType) continue;
      const DbType type = typeOf(pair, row.unsignedAttribute == 1);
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
