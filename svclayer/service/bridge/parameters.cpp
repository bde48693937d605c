// Parameters on their way to the engine and back. A value is passed in the form in which the client
// sent it: text as UTF-16, binary as bytes, numbers and dates written out. The engine converts it
// to the marker's type. The stored value is never changed, so it serves the next execution as well.
#include <algorithm>

#include "svclayer/service/bridge/database_statement.h"
#include "svclayer/service/bridge/sql_types.h"

namespace svclayer {
namespace {

using protocol::ValueType;
using protocol::VariableKind;

// The type under which the engine gets a parameter of an SQL type; 0 for one that clients may not
// use. They fold the wide types into the narrow ones.
int16_t engineTypeOfParameter(int16_t sqlType) {
  if (sqlType == LFDS_TYPE_BIGINT || isDecimal(sqlType)) return LFDS_TYPE_NUMERIC;
  if (sqlType == LFDS_TYPE_FLOAT) return LFDS_TYPE_DOUBLE;
  if (sqlType >= kSqlDate && sqlType <= kSqlTimestamp) return engineTypeOf(sqlType);
  return isNumber(sqlType) || isNarrowText(sqlType) || isBinary(sqlType) ? sqlType : 0;
}

// The declared type, where it suits the form of the value.
int16_t typeToPass(const Value& value, int16_t declared) {
  switch (value.form) {
    case Value::kNull: return declared;
    case Value::kInteger:
      return isInteger(declared) || declared == LFDS_TYPE_BIT ? declared
                                                              : int16_t{LFDS_TYPE_INTEGER};
    case Value::kReal: return LFDS_TYPE_REAL;
    case Value::kDouble: return LFDS_TYPE_DOUBLE;
    case Value::kDecimal: return LFDS_TYPE_CHAR;
    case Value::kNarrowText: return isNarrowText(declared) ? declared : int16_t{LFDS_TYPE_VARCHAR};
    case Value::kWideText:
      return declared == LFDS_TYPE_CHAR ? LFDS_TYPE_WCHAR
             : isLong(declared)         ? LFDS_TYPE_WLONGVARCHAR
                                        : LFDS_TYPE_WVARCHAR;
    case Value::kBinary: return isBinary(declared) ? declared : int16_t{LFDS_TYPE_VARBINARY};
    case Value::kDate: return LFDS_TYPE_DATE;
    case Value::kTime: return LFDS_TYPE_TIME;
    case Value::kTimestamp: break;
  }
  return LFDS_TYPE_TIMESTAMP;
}

// The wire's integers are signed; the SQL type says what their bits mean.
int64_t integerOf(const BREMRECFLD& field, const TypeInfoArray& types) {
  const int64_t number = field.value.integer;
  if (field.engineType == LFDS_TYPE_BIT) return number != 0;
  if (!types.isUnsigned(field.engineType)) return number;
  if (field.engineType == LFDS_TYPE_TINYINT && field.wireType == ValueType::Int8)
    return uint8_t(number);
  if (field.engineType == LFDS_TYPE_SMALLINT && field.wireType == ValueType::Int16)
    return uint16_t(number);
  return field.engineType == LFDS_TYPE_INTEGER && field.wireType == ValueType::Int32
             ? uint32_t(number)
             : number;
}

void putParameter(const EngineStatement& engine, const TypeInfoArray& types,
                  const BREMRECFLD& field) {
  if (field.bytesToCome > 0) BREMERROR_Raise(message::kPiecesMissing, field.name());
  Value converted;
  const Value* value = &field.value;
  if (field.kind == VariableKind::Output) {
    value = &converted;
  } else if (value->form == Value::kInteger) {
    converted.setInteger(integerOf(field, types));
    value = &converted;
  } else if (field.serviceType == protocol::kKeysetSqlType && value->form == Value::kBinary) {
    if (!decodeEngineValue(field.engineType, value->bytes, types, converted))
      BREMERROR_Raise(message::kUnsuitableValue, field.name());
    value = &converted;
  }
  const bool isWide = value->form == Value::kWideText;
  if (isWide && value->bytes.size() % sizeof(char16_t) != 0)
    BREMERROR_Raise(message::kUnsuitableValue, field.name());
  std::string scratch;
  const std::string_view bytes = isWide ? value->bytes : value->narrowText(scratch);
  const char* data = value->isNull() ? nullptr : bytes.empty() ? "" : bytes.data();
  const int16_t type = typeToPass(*value, field.engineType);
  if (BREMTRACE& trace = engine.environment().trace; trace.wants(kTraceDebug))
    traceParameter(trace, field.position, type, {data, data ? bytes.size() : 0});
  const LFDS_STATUS status = STATEMENT_CALL(engine, LFDS_init_param, field.position - 1,
                                            data ? 0 : LFDS_NULL_DATA, data, type, bytes.size());
  if (status == LFDS_SUCCESS) return;
  SERVICE_TRACE(engine.environment().trace, kTraceError,
                "BRLF_PutParams : LFDS_init_param failed %d for paramIx=%d", status,
                field.position);
  engine.check(status, "LFDS_init_param");
}

// For each column of the engine's output row the position of its marker, or 0. An engine that can't
// tell is taken to have a column for each output, in the order of the markers.
std::vector<int32_t> outputMarkers(const BREMSTMT& statement, const EngineStatement& engine) {
  std::vector<int32_t> markers(engine.columnCount());
  if (STATEMENT_CALL(engine, LFDS_get_stmt_info, LFDS_STMT_INFO_OUTPUT_MARKERS, markers.data(),
                     markers.size() * sizeof(int32_t), nullptr, nullptr) == LFDS_SUCCESS)
    return markers;
  markers.clear();
  for (const BREMRECFLD& field : statement.parameters.fields)
    if (field.isOutput()) markers.push_back(field.position);
  std::ranges::sort(markers);
  markers.resize(engine.columnCount());
  return markers;
}

}  // namespace

void BRLF_ExtendedDefine_SetFldTypeInfo(BREMSTMT& statement, BREMRECFLD& field) {
  const bool isColumn = field.kind == VariableKind::Column;
  if (field.position < 1 || field.size < 0 || !isValid(field.wireType) ||
      !(isColumn || field.isInput() || field.isOutput())) {
    if (!isValid(field.wireType))
      SERVICE_TRACE(statement.logon.trace, kTraceError,
                    "BRLF_ExtendedDefine_SetFldTypeInfo : unexpected cvpType=%d for descIx=%d",
                    int(field.wireType), field.position);
    SERVICE_TRACE(statement.logon.trace, kTraceError,
                  "BREMDB_ExtendedDefine_SetFldTypeInfo fails: kind=%d, defIx=%d", int(field.kind),
                  field.position);
    BREMERROR_Raise(message::kInvalidRequest, "the definition of " + field.name());
  }
  if (field.serviceType == protocol::kKeysetSqlType) {
    field.engineType = statement.logon.database->keysetType;
  } else if (isColumn) {
    field.serviceType = 0;
  } else if (!(field.engineType = engineTypeOfParameter(field.serviceType))) {
    SERVICE_TRACE(statement.logon.trace, kTraceError,
                  "BRLF_ExtendedDefine_SetFldTypeInfo : unexpected srvcType = %d",
                  field.serviceType);
    BREMERROR_Raise(message::kInvalidRequest,
                    "the SQL type " + std::to_string(field.serviceType) + " of " + field.name());
  }
}

void BREMDB_PartialBind(BREMSTMT& statement, BREMRECFLD definition, size_t totalSize, Value piece) {
  BREMRECFLD* field = statement.parameters.find(definition.position);
  if (!field || !field->isDefined) {
    if (!field)
      SERVICE_TRACE(statement.logon.trace, kTraceDebug, "The record field does not exist");
    BRLF_ExtendedDefine_SetFldTypeInfo(statement, definition);
    field = &statement.parameters.add(std::move(definition));
  }
  // The first piece of a value announces `totalSize`, and the others have 0. A NULL, an empty value
  // and one of a fixed size come whole.
  field->cameInPieces = true;
  const size_t size = piece.bytes.size();
  const bool isDivisible = piece.form == Value::kWideText || piece.form == Value::kBinary;
  if (!isDivisible || (totalSize == 0 && size == 0)) {
    field->bytesToCome = 0;
    field->value = std::move(piece);
    return;
  }
  if (totalSize > 0) {
    field->bytesToCome = totalSize;
    field->value.setBytes(piece.form, {});
  }
  if (size > field->bytesToCome || piece.form != field->value.form) {
    // What has arrived must not pass for the whole value.
    field->bytesToCome = 1;
    field->value = {};
    BREMERROR_Raise(message::kPiecesTooLong, field->name());
  }
  field->bytesToCome -= size;
  field->value.bytes += piece.bytes;
}

void BRLF_PutParams(BREMSTMT& statement) {
  const EngineStatement& engine = statement.database->engine();
  for (BREMRECFLD& field : statement.parameters.fields) field.cameInPieces = false;
  for (const BREMRECFLD& field : statement.parameters.fields) {
    if (field.isInput() || engine.environment().isDefaultEngine)
      putParameter(engine, *statement.logon.database->types, field);
    else
      SERVICE_TRACE(statement.logon.trace, kTraceDebug,
                    "BRLF_PutParams paramIx=%d skipped for kind=%d", field.position,
                    int(field.kind));
  }
}

void BRLF_GetDataForOutVar(BREMSTMT& statement) {
  TraceScope scope(statement.logon.trace);
  const EngineStatement& engine = statement.database->engine();
  int64_t rowCount = 0;
  const LFDS_STATUS status = LONG_CALL(engine, LFDS_open_output_cursor, &rowCount);
  if (status != LFDS_NO_DATA) engine.check(status, "LFDS_open_output_cursor");
  if (status == LFDS_NO_DATA || rowCount == 0 || !engine.fetch()) return;

  const std::vector<int32_t> markers = outputMarkers(statement, engine);
  for (BREMRECFLD& field : statement.parameters.fields) {
    const auto column = std::ranges::find(markers, field.position);
    if (field.isOutput() && column != markers.end())
      engine.read("BRLF_GetData", column - markers.begin(), field.value);
  }
  statement.outputAvailable = true;
}

}  // namespace svclayer
