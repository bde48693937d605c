// Describes result columns and parameters. The engine says type, size and name; the rest comes from
// the logon's row of type information or, where that has nothing, from the family of the type.
#include <algorithm>

#include "platform/text.h"
#include "svclayer/service/bridge/database_statement.h"
#include "svclayer/service/bridge/sql_types.h"

namespace svclayer {
namespace {

using enum protocol::DescribeId;
using protocol::DescribeId;

// Each column or parameter goes through the same steps: read the engine's facts, map its type to
// one that clients know, look up the type row, then fill a DescribeItem. describeType fills the
// part that both share; BRLF_CursorVar_DescribeCol and describeParameter add the rest. Column
// descriptions and resultColumnType both decide type and encoding through columnTypeOf, so they
// agree on them. Positions count from 1 throughout, and are lowered by one just for the engine's
// column calls.
constexpr int32_t kDefaultVaryingLength = 255;
constexpr int32_t kDefaultTimestampLength = 19;
// Serves twice: as the digits of a decimal column whose size nobody knows, and as the MaximumScale
// reported for decimal columns.
constexpr int32_t kMaxDecimalScale = 38;
constexpr int32_t kSearchableExceptLike = 2;
constexpr int32_t kFullySearchable = 3;
constexpr int32_t kUpdatableUnknown = 2;
constexpr int32_t kInputParameter = 1;
// Counted in UTF-16 units, without the terminating null.
constexpr size_t kMaxShownName = 512;

constexpr std::pair<int16_t, const char16_t*> kDefaultTypeNames[] = {
    {LFDS_TYPE_WLONGVARCHAR, u"WLONG VARCHAR"},
    {LFDS_TYPE_WVARCHAR, u"WVARCHAR"},
    {LFDS_TYPE_WCHAR, u"WCHAR"},
    {LFDS_TYPE_BIT, u"BIT"},
    {LFDS_TYPE_TINYINT, u"TINYINT"},
    {LFDS_TYPE_LONGVARBINARY, u"WLONG VARBINARY"},
    {LFDS_TYPE_VARBINARY, u"VARBINARY"},
    {LFDS_TYPE_BINARY, u"BINARY"},
    {LFDS_TYPE_LONGVARCHAR, u"LONG VARCHAR"},
    {LFDS_TYPE_CHAR, u"CHAR"},
    {LFDS_TYPE_NUMERIC, u"DECIMAL"},
    {LFDS_TYPE_DECIMAL, u"DECIMAL"},
    {LFDS_TYPE_INTEGER, u"INTEGER"},
    {LFDS_TYPE_SMALLINT, u"SMALLINT"},
    {LFDS_TYPE_FLOAT, u"FLOAT"},
    {LFDS_TYPE_REAL, u"REAL"},
    {LFDS_TYPE_DOUBLE, u"DOUBLE PRECISION"},
    {LFDS_TYPE_VARCHAR, u"VARCHAR"},
    {kSqlDate, u"DATE"},
    {kSqlTime, u"TIME"},
    {kSqlTimestamp, u"TIMESTAMP"}};

// An unlisted type gives an empty text, not null, so the result can be assigned to a string
// unchecked.
const char16_t* BRLF_TypeInfo_DefaultTypeName(int16_t type) {
  for (const auto& [code, name] : kDefaultTypeNames)
    if (code == type) return name;
  return u"";
}

// What the engine says of a column or a parameter.
struct EngineFacts {
  // Sizes stay 64 bits wide here, because the engine's values may exceed the 32 bits of a
  // description; they are clamped when a Length is made. `name` is the engine's pointer, and stays
  // null for a parameter.
  int16_t type = 0, nullable = 0, scale = 0;
  int64_t precision = 0, length = 0;
  const char16_t* name = nullptr;
};

EngineFacts factsOf(const EngineStatement& engine, int32_t position) {
  EngineFacts column;
  int32_t arraySize;
  CHECKED_CALL(engine, LFDS_get_colspec, position - 1, &arraySize, &column.type, &column.nullable,
               &column.name, &column.precision, &column.length, &column.scale);
  return column;
}

bool isText(int16_t type) { return isNarrowText(type) || isWideText(type); }

// A type that clients don't know, such as that of a bare NULL, becomes `substitute`.
int16_t describedType(int16_t engineType, int16_t substitute) {
  // The range test takes every code from kSqlDate to kSqlTimestamp as known. Columns substitute
  // VARCHAR and parameters BINARY, and callers recognise a substitution by the result differing
  // from clientTypeOf.
  const int16_t type = clientTypeOf(engineType);
  return isText(type) || isBinary(type) || isNumber(type) ||
                 (type >= kSqlDate && type <= kSqlTimestamp)
             ? type
             : substitute;
}

// The characters of a decimal number: its digits, a sign, and a point unless the scale is 0. That
// is 9 for DECIMAL(7,2). A scale that is negative or beyond the digits also needs an exponent.
int64_t decimalLength(int64_t digits, int16_t scale) {
  return digits + (scale > digits || scale < 0 ? 7 : scale == 0 ? 1 : 2);
}

int32_t columnLength(int16_t type, const EngineFacts& column, const TypeInfoRow* row) {
  // A size that isn't positive counts as unknown: then the type row's column size is used, and the
  // fallback if there is no row or it has no size.
  const auto orDefault = [&](int64_t length, int32_t fallback) -> int64_t {
    return length > 0 ? length : row ? row->columnSize.value_or(fallback) : fallback;
  };
  // The engine's length counts bytes of storage, which for these types is not their declared size.
  const int64_t declared = column.precision > 0 ? column.precision : column.length;
  // A wide text with precision 10 and length 20 is given as 10 characters. Where the length is not
  // exactly twice the precision, it is kept as it is.
  const int64_t length =
      column.length <= 0 || (isWideText(type) && column.length == 2 * column.precision)
          ? declared
          : column.length;

  // Types that match no branch, such as integers and dates, keep length 0.
  int64_t result = 0;
  // The order matters: a substituted type is VARCHAR, so it must be caught before the branch for
  // varying types, which would accept a length of 1; here it gets at least 255. A decimal of
  // unknown size and scale 0, without a type row, becomes 38 digits and so length 39.
  if (isDecimal(type))
    result = decimalLength(orDefault(declared, kMaxDecimalScale), column.scale);
  else if (type == kSqlTimestamp)
    result = orDefault(declared, kDefaultTimestampLength);
  else if (type != clientTypeOf(column.type))
    result = std::max<int64_t>(length, kDefaultVaryingLength);
  else if (isLong(type))
    result = orDefault(length, INT32_MAX);
  else if (isVarying(type) || isBinary(type))
    result = orDefault(length, kDefaultVaryingLength);
  else if (isText(type))
    result = length;
  return std::clamp<int64_t>(result, 0, INT32_MAX);
}

// A failed call counts as false and is not reported, so an attribute that the engine doesn't
// support can't spoil the description.
bool columnFlag(const EngineStatement& engine, int32_t position, int32_t attribute) {
  int32_t flag = 0;
  return STATEMENT_CALL(engine, LFDS_get_colattr, position - 1, attribute, nullptr, 0, nullptr,
                        &flag) == LFDS_SUCCESS &&
         flag;
}

std::u16string columnText(const EngineStatement& engine, int32_t position, int32_t attribute) {
  // Starts out empty, so that a call which writes nothing yields an empty text. The size passed to
  // the engine is in bytes, not characters.
  char16_t text[kMaxShownName + 1] = u"";
  int32_t length;
  engine.warnUnless(STATEMENT_CALL(engine, LFDS_get_colattr, position - 1, attribute, text,
                                   sizeof text, &length, nullptr),
                    "LFDS_get_colattr");
  return text;
}

// What columns and parameters have in common.
DescribeItem describeType(int16_t type, const EngineFacts& facts, const TypeInfoRow* row) {
  DescribeItem item;
  item.number(Type) = type;
  item.number(Nullable) = facts.nullable;
  item.number(Scale) = facts.scale;
  // The fallback also applies when there is a row that leaves the attribute open. Whatever is not
  // a number then counts as unsigned.
  item.number(Unsigned) = (row ? row->unsignedAttribute : std::nullopt).value_or(!isNumber(type));
  item.text(TypeName) = row ? row->typeName : BRLF_TypeInfo_DefaultTypeName(type);
  return item;
}

ColumnType columnTypeOf(const BREMDBSTMT& database, const EngineFacts& column) {
  const int16_t type = describedType(column.type, LFDS_TYPE_VARCHAR);
  // Rows of a catalog request are made by nextCatalogRow, and their narrow texts are not marked as
  // UTF-8.
  return {type, isNarrowText(type) && !database.nextCatalogRow};
}

DescribeItem BRLF_CursorVar_DescribeCol(BREMDBSTMT& database, int32_t position) {
  const BREMLOGON& logon = database.logon;
  const EngineStatement& engine = database.engine();
  const EngineFacts column = factsOf(engine, position);
  // Copied at once, so that nothing below depends on the engine's pointer while further calls are
  // made on the same statement.
  const std::u16string name(platform::viewOf(column.name));
  const auto [type, travelsAsUtf8] = columnTypeOf(database, column);
  const std::u16string engineTypeName = columnText(engine, position, LFDS_COL_ATTR_TYPE_NAME);
  // Another database's texts are wide, but are called VARCHAR, as in the catalog. That is a name
  // which programs know: PHP's ADOdb takes a WVARCHAR for a number, and would store 0.
  const bool isCalledNarrow = column.type == LFDS_TYPE_WVARCHAR && engineTypeName == u"VARCHAR";
  // The lookup goes by the engine's type, not the one told to the client, so a substituted type
  // can still find its own row.
  const TypeInfoRow* row = logon.database->types->find(
      isCalledNarrow ? int16_t{LFDS_TYPE_VARCHAR} : column.type, engineTypeName);
  const bool isQuoted = isText(type) || isBinary(type);
  if (type != clientTypeOf(column.type))
    SERVICE_TRACE(database.logon.trace, kTraceWarning,
                  "BRLF_CursorVar_DescribeCol : unhandled dataType=%d", column.type);

  DescribeItem item = describeType(type, column, row);
  item.number(Length) = columnLength(type, column, row);
  item.number(Updatable) = kUpdatableUnknown;
  item.number(MaximumScale) = isDecimal(type) ? kMaxDecimalScale : 0;
  // Either source is enough: the engine may number this very column, or the type as such may be
  // self-numbering.
  item.number(UniqueValue) = columnFlag(engine, position, LFDS_COL_ATTR_NUMBERED) ||
                             (row && row->autoUniqueValue.value_or(0));
  item.number(CaseSensitive) = row ? row->caseSensitive : isText(type);
  item.number(FixedPrecScale) =
      row ? row->fixedPrecScale : isDecimal(type) || type == kSqlTimestamp;
  item.number(Searchable) = row        ? row->searchable
                            : isQuoted ? kFullySearchable
                                       : kSearchableExceptLike;
  // A row without a prefix means none, even for a text; the quote is assumed just when there is no
  // row at all. Dates and times without a row get no quotes.
  item.text(LiteralPrefix) = row ? row->literalPrefix.value_or(u"") : isQuoted ? u"'" : u"";
  item.text(LiteralSuffix) = row ? row->literalSuffix.value_or(u"") : isQuoted ? u"'" : u"";
  item.text(Name) = item.text(Label) = name;
  if (isNarrowText(type) && columnFlag(engine, position, LFDS_COL_ATTR_BYTES))
    item.number(ColumnFlags) = protocol::kSizeInBytes;
  if (travelsAsUtf8) item.text(Encoding) = platform::toUtf16(protocol::kNarrowCodePage);
  // The engine's own name is better than the built-in default, but doesn't replace the one from a
  // type row.
  if (!row && !engineTypeName.empty()) item.text(TypeName) = engineTypeName;
  // Must follow the choice of the engine's name, which would overwrite it, and precede the copy to
  // NativeTypeName, which is to show CHAR too.
  if (logon.timestampsAsStrings && type == kSqlTimestamp) item.text(TypeName) = u"CHAR";
  item.text(NativeTypeName) = item.text(TypeName);

  constexpr std::pair<DescribeId, int32_t> kOrigin[] = {{CatalogName, LFDS_COL_ATTR_CATALOG_NAME},
                                                        {SchemaName, LFDS_COL_ATTR_SCHEMA_NAME},
                                                        {TableName, LFDS_COL_ATTR_TABLE_NAME}};
  // Each of these costs an engine call per column, so they are fetched just when the logon's list
  // of describe fields names them; otherwise they stay empty.
  for (const auto& [id, attribute] : kOrigin)
    if (std::ranges::count(logon.columnDescribeFields, id, &DescribeField::id) > 0)
      item.text(id) = columnText(engine, position, attribute);
  return item;
}

DescribeItem describeParameter(BREMDBSTMT& database, int32_t position) {
  EngineFacts parameter;
  int16_t kind = LFDS_PARAM_INPUT;
  // Unlike LFDS_get_colspec, this call takes the position counted from 1, and returns length
  // before precision.
  CHECKED_CALL(database.engine(), LFDS_get_paramspec, position, &parameter.type,
               &parameter.nullable, &parameter.length, &parameter.precision, &parameter.scale,
               &kind);
  const int16_t type = describedType(parameter.type, LFDS_TYPE_BINARY);
  DescribeItem item =
      describeType(type, parameter, database.logon.database->types->find(parameter.type));
  if (type != clientTypeOf(parameter.type)) {
    SERVICE_TRACE(database.logon.trace, kTraceWarning,
                  "BREMDB_GetDescribeParam : unhandled dataType=%d decribe as Binary",
                  parameter.type);
    // BINARY is not a number, so describeType may have made this true; a substituted type is
    // always reported as signed.
    item.number(Unsigned) = false;
  }
  if (database.logon.timestampsAsStrings && type == kSqlTimestamp) {
    item.number(Type) = LFDS_TYPE_CHAR;
    item.text(TypeName) = u"CHAR";
  }
  // Precision is preferred to the length in bytes. A DECIMAL(10,0) gives 11: ten digits and a
  // sign. Unlike for columns, no default stands in for an unknown size.
  const int64_t length = isDecimal(type) ? decimalLength(parameter.precision, parameter.scale)
                         : parameter.precision > 0 ? parameter.precision
                                                   : parameter.length;
  item.number(Length) = std::clamp<int64_t>(length, 0, INT32_MAX);
  item.number(ParamMode) = kInputParameter;
  if (kind == LFDS_PARAM_FREE) item.number(ColumnFlags) = protocol::kFreeMarker;
  // A marker that takes any value carries both flags, so a client that tests just for kFreeMarker
  // recognises it as well.
  if (kind == LFDS_PARAM_ANY_VALUE)
    item.number(ColumnFlags) = protocol::kFreeMarker | protocol::kAnyValue;
  return item;
}

}  // namespace

int32_t resultColumnCount(BREMDBSTMT& database) {
  // The engine is asked once per result. If that throws, the count stays unset and the next call
  // asks again.
  if (!database.columnCount) database.columnCount = database.engine().columnCount();
  return *database.columnCount;
}

ColumnType resultColumnType(BREMDBSTMT& database, int32_t position) {
  return columnTypeOf(database, factsOf(database.engine(), position));
}

// The two failures differ: without a count the answer is an empty list and a warning, but a column
// that can't be described fails the whole request, so no caller gets a partial list.
std::vector<DescribeItem> BREMDB_GetDescribe(BREMSTMT& statement) {
  TraceScope scope(statement.logon.trace);
  std::vector<DescribeItem> items;
  int32_t count = 0;
  try {
    count = resultColumnCount(*statement.database);
  } catch (Diagnostic& reason) {
    // Nothing is prepared, so there are no columns.
    reason.type = protocol::DiagnosticType::Warning;
    statement.logon.diagnostics.add(reason);
  }
  items.reserve(count);
  try {
    for (int32_t position = 1; position <= count; ++position)
      items.push_back(BRLF_CursorVar_DescribeCol(*statement.database, position));
  } catch (const Diagnostic&) {
    // Items hold the columns finished so far, so a failure at the third column finds two of them
    // and is traced as 3.
    SERVICE_TRACE(statement.logon.trace, kTraceError,
                  "BREMDB_GetDescribe : BRLF_CursorVar_DescribeCol fails for descIx = %zu",
                  items.size() + 1);
    throw;
  }
  return items;
}

std::vector<DescribeItem> BREMDB_GetDescribeParam(BREMSTMT& statement) {
  TraceScope scope(statement.logon.trace);
  int32_t count = 0;
  const LFDS_STATUS status =
      STATEMENT_CALL(statement.database->engine(), LFDS_get_numparams, &count);
  // Here the failure is just traced, not added to the client's diagnostics. To the caller it looks
  // the same as a statement without parameters.
  if (status != LFDS_SUCCESS) {
    traceFailure(statement.logon.trace, kTraceWarning, __func__, "LFDS_get_numparams", status);
    return {};
  }
  std::vector<DescribeItem> items;
  for (int32_t position = 1; position <= count; ++position)
    items.push_back(describeParameter(*statement.database, position));
  return items;
}

}  // namespace svclayer
