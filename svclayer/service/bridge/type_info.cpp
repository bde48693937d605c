// Reads and searches the type information of a logon. It has a few dozen rows, so a search walks
// them and doesn't rely on their order.
#include "svclayer/service/bridge/type_info.h"

#include <algorithm>

#include "platform/text.h"
#include "svclayer/service/bridge/engine_statement.h"
#include "svclayer/service/bridge/sql_types.h"

namespace svclayer {
namespace {

// In the order of their bits in the map.
constexpr int16_t kMappedTypes[] = {LFDS_TYPE_TINYINT, LFDS_TYPE_SMALLINT, LFDS_TYPE_INTEGER,
                                    LFDS_TYPE_BIGINT,  LFDS_TYPE_NUMERIC,  LFDS_TYPE_DECIMAL};
// rowOf reads this many values, one for each field of TypeInfoRow, so the three must change
// together. The caller resizes each row to it: extra columns are dropped, and a shorter row is
// filled up, so that rowOf stays inside the vector.
constexpr size_t kColumnsUsed = 18;
constexpr int16_t kEveryType = 0;
// The query may have to wait for somebody who changes the store, and is a part of connecting.
constexpr int32_t kUsualLoginTimeout = 15;

// The position in kMappedTypes is the bit: TINYINT gives 1, INTEGER 4, DECIMAL 32. A type outside
// the list gives 0, which changes nothing when it is or-ed into the map and tests as false.
int32_t bitOf(int16_t type) {
  const int16_t* found = std::ranges::find(kMappedTypes, type);
  return found == std::end(kMappedTypes) ? 0 : 1 << (found - kMappedTypes);
}

// Each call of a lambda below consumes one column. This works because a braced list is evaluated
// from left to right; as arguments in parentheses the calls could run in another order and mix up
// the columns.
TypeInfoRow rowOf(const std::vector<Value>& values) {
  const Value* next = values.data();
  // The pointer moves on before the value is used, also for a NULL, so next[-1] is the value just
  // tested.
  const auto text = [&] {
    return (next++)->isNull() ? std::nullopt : std::optional(next[-1].wideText());
  };
  const auto number = [&] {
    return (next++)->isNull() ? std::nullopt : std::optional<int32_t>(next[-1].integer);
  };
  // For the fields that aren't optional: NULL becomes 0.
  const auto given = [&] { return number().value_or(0); };
  return {text().value_or(u""),
          given(),
          number(),
          text(),
          text(),
          text(),
          given(),
          given(),
          given(),
          number(),
          given(),
          number(),
          text(),
          number(),
          number(),
          number(),
          number(),
          number()};
}

void BRLF_TypeInfoArray_Log(const TypeInfoArray& types, BREMTRACE& trace) {
  const auto text = [&](const char* name, const std::optional<std::u16string>& value) {
    trace.write(kTraceDebug, "%s=%s", name, value ? platform::toUtf8(*value).c_str() : " <Null>");
  };
  const auto number = [&](const char* name, std::optional<int32_t> value) {
    trace.write(kTraceDebug, "%s= %s", name, value ? std::to_string(*value).c_str() : "<Null>");
  };
  if (types.rows().empty()) return trace.write(kTraceDebug, "BRLF_TypeInfoArray_Log NULL array");
  trace.write(kTraceDebug, "BRLF_TypeInfoArray_Log enter");
  for (const TypeInfoRow& row : types.rows()) {
    // The index comes from the row's address, so the loop variable has to stay a reference into
    // the vector.
    trace.write(kTraceDebug, "=== ROW %02td ===", &row - types.rows().data());
    text("typeName", row.typeName);
    number("dataType", row.dataType);
    number("columnSize", row.columnSize);
    text("literalPrefix", row.literalPrefix);
    text("literalSuffix", row.literalSuffix);
    text("createParams", row.createParams);
    number("nullable", row.nullable);
    number("caseSensitive", row.caseSensitive);
    number("searchable", row.searchable);
    number("unsignedAttribute", row.unsignedAttribute);
    number("fixedPrecScale", row.fixedPrecScale);
    number("autoUniqueValue", row.autoUniqueValue);
    text("localTypeName", row.localTypeName);
    number("minScale", row.minScale);
    number("maxScale", row.maxScale);
    number("sqlDataType", row.sqlDataType);
    number("sqlDateTimeSub", row.sqlDateTimeSub);
    number("numPrecRadix", row.numPrecRadix);
  }
  trace.write(kTraceDebug, "BRLF_TypeInfoArray_Log exit");
}

// Compares neighbouring rows only, whereas lookups rely on the constructor's check, which needs no
// order. The i written is the zero-based index of the second twin: types 4, 5, 5 give i=2.
void traceSummary(const TypeInfoArray& types, BREMTRACE& trace) {
  trace.write(kTraceDebug, "BRLF_TypeInfoArray_GetCacheFlags entry");
  const auto twin = std::ranges::adjacent_find(types.rows(), {}, &TypeInfoRow::dataType);
  if (twin == types.rows().end())
    trace.write(kTraceDebug, "BRLF_TypeInfoArray_GetCacheFlags exit 0");
  else
    trace.write(kTraceDebug,
                "BRLF_TypeInfoArray_GetCacheFlags exit kBRLF_TYPEINFO_DUPLICATES i=%td",
                twin - types.rows().begin() + 1);
  trace.write(kTraceDebug, "BRLF_TypeInfoArray_GetUnsignedTypesMap entry");
  trace.write(kTraceDebug, "BRLF_TypeInfoArray_GetUnsignedTypesMap exit utmap=%04X",
              types.unsignedTypesMap());
}

}  // namespace

TypeInfoArray::TypeInfoArray(std::vector<TypeInfoRow> rows) : rows_(std::move(rows)) {
  // The search returns the first row of the type, so any other result means that this row repeats
  // an earlier one. Only first rows reach the map: after a signed INTEGER row, an unsigned INTEGER
  // row sets hasDuplicates_ but no bit.
  for (auto row = rows_.begin(); row != rows_.end(); ++row) {
    // An empty optional differs from 0, so a type whose attribute is NULL counts as unsigned too.
    if (std::ranges::find(rows_, row->dataType, &TypeInfoRow::dataType) != row)
      hasDuplicates_ = true;
    else if (row->unsignedAttribute != 0)
      unsignedTypes_ |= bitOf(row->dataType);
  }
}

// Searches all rows for the code as given before it tries the translated one, so an exact match
// wins even if it stands further down. hasDuplicates_ concerns the whole array: one repeated type
// makes a given name count for every type, and without any the name is ignored. The result points
// into rows_ and lives no longer than the array.
const TypeInfoRow* TypeInfoArray::find(int16_t type, std::u16string_view name) const {
  for (const int16_t code : {type, clientTypeOf(type)})
    for (const TypeInfoRow& row : rows_)
      if (row.dataType == code &&
          (!hasDuplicates_ || name.empty() || platform::equalsIgnoreCase(row.typeName, name)))
        return &row;
  return nullptr;
}

bool TypeInfoArray::isUnsigned(int16_t type) const { return unsignedTypes_ & bitOf(type); }

TypeInfoArray BRLF_TypeInfoArray_Create(BREMDBLOGON& database) {
  BREMTRACE& trace = database.trace;
  TraceScope scope(trace);
  const EngineStatement statement(database);
  // Has to precede the query, since it is the query's waiting time that it limits.
  CHECKED_CALL(statement, LFDS_set_stmt_info, LFDS_STMT_INFO_QUERY_TIMEOUT, nullptr, 0,
               kUsualLoginTimeout);
  CHECKED_CALL(statement, LFDS_TypeInfo_odbc3, kEveryType);
  std::vector<TypeInfoRow> rows;
  for (std::vector<Value> values; statement.fetch(__func__);) {
    statement.readRow(__func__, values);
    values.resize(kColumnsUsed);
    rows.push_back(rowOf(values));
    // The size test keeps the index from wrapping below zero at the first row. A row out of order
    // is reported but kept; the number in the message counts from 1.
    if (rows.size() > 1 && rows.back().dataType < rows[rows.size() - 2].dataType)
      SERVICE_TRACE(trace, kTraceWarning,
                    "BRLF_TypeInfoArray_Create : TypeInfo resultset is not sorted on dataType: "
                    "row=%zu out of order",
                    rows.size());
  }
  TypeInfoArray types(std::move(rows));
  // Asked first, so that a logon without debug tracing is spared the walk over all rows and the
  // conversion of their texts.
  if (trace.wants(kTraceDebug)) {
    traceSummary(types, trace);
    BRLF_TypeInfoArray_Log(types, trace);
  }
  return types;
}

}  // namespace svclayer
