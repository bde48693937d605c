// Moves the rows of a result into the statement's column fields, one at a time. Only the columns
// that the client defined are read from the engine, and the long ones that it may ask for in
// pieces.
#include "svclayer/service/bridge/database_statement.h"
#include "svclayer/service/bridge/sql_types.h"
#include "svclayer/service/connection.h"

namespace svclayer {
namespace {

// Matches the fields with the columns of the current result.
void BRLF_HandleCursorVars(BREMSTMT& statement) {
  BREMDBSTMT& database = *statement.database;
  BREMVAR& columns = statement.columns;
  std::erase_if(columns.fields, [](const BREMRECFLD& field) { return !field.isDefined; });
  std::vector<ColumnType> types;
  if (!database.nextCatalogRow) {
    for (int32_t position = 1; position <= resultColumnCount(database); ++position) {
      types.push_back(resultColumnType(database, position));
      if (isLong(types.back().sqlType) && !columns.find(position))
        columns.add({.position = position});
    }
  }
  for (BREMRECFLD& field : columns.fields) {
    const bool isKnown = size_t(field.position) <= types.size();
    if (!isKnown && !database.nextCatalogRow) BREMERROR_Raise(message::kNoSuchColumn, field.name());
    field.travelsAsUtf8 = isKnown && types[field.position - 1].travelsAsUtf8;
  }
  database.areFieldsPrepared = true;
}

// A row identifier is opaque to the client, which hands the same bytes back as a parameter.
void readRowIdentifier(const EngineStatement& engine, BREMRECFLD& field) {
  Value& value = field.value;
  const bool asText = isNarrowText(field.engineType) || isDecimal(field.engineType);
  engine.read("BRLF_GetData", field.position - 1, value, !asText);
  std::string scratch;
  if (!value.isNull()) value = Value::ofBytes(Value::kBinary, value.narrowText(scratch));
  if (value.bytes.size() > size_t(field.size) && !value.isNull())
    BREMERROR_Raise(message::kUnsuitableValue, field.name());
}

}  // namespace

void BRLF_GetData(BREMSTMT& statement) {
  BREMDBSTMT& database = *statement.database;
  if (!database.areFieldsPrepared) BRLF_HandleCursorVars(statement);
  const std::vector<Value>& catalogRow = database.catalogRow;
  for (BREMRECFLD& field : statement.columns.fields) {
    if (database.nextCatalogRow)  // a column that an older engine lacks is NULL
      field.value =
          size_t(field.position) <= catalogRow.size() ? catalogRow[field.position - 1] : Value();
    else if (field.serviceType == protocol::kKeysetSqlType)
      readRowIdentifier(*database.handle, field);
    else
      database.handle->read(__func__, field.position - 1, field.value);
  }
}

[[gnu::always_inline]] static inline bool fetchNext(BREMSTMT& statement) {
  BREMDBSTMT& database = *statement.database;
  statement.logon.connection.checkInterrupt();
  const bool hasRow = database.nextCatalogRow ? database.nextCatalogRow(database.catalogRow)
                                              : database.handle->fetch();
  if (hasRow)
    BRLF_GetData(statement);
  else
    finishResult(statement);
  return hasRow;
}

// A scope for every row would cost more than the one test.
bool BREMDB_FetchNext(BREMSTMT& statement) {
  if (!statement.logon.trace.wants(kTraceDebug)) [[likely]]
    return fetchNext(statement);
  TraceScope scope(statement.logon.trace);
  return fetchNext(statement);
}

}  // namespace svclayer
