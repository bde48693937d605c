// Every value of every result passes through `read`, so it does no more than it must: it copies the
// engine's bytes once, and leaves conversions to whoever knows what the client wants.
#include "svclayer/service/bridge/engine_statement.h"

#include <cstring>

#include "svclayer/service/bridge/sql_types.h"

namespace svclayer {
namespace {

// Allocates an engine statement, steps through its rows and copies columns out as `Value`s.
// `fetch` moves to a row, then `read` takes a column of it: it asks the engine for the data, hands
// a chain to `joinPieces` and other data to `decodeEngineValue`, and gives the engine's data back
// before it reports a value that didn't fit. Failures of `fetch` and `read` go through `fail`,
// which throws the engine's own diagnostic under the caller's step name. The handle lives as long
// as the object.
constexpr int32_t kWholeValue = -1;

template <typename T>
bool load(std::string_view bytes, T& target) {
  // Bytes beyond the size of `T` are ignored; only too few are refused. The copy also spares the
  // engine's data from having to be aligned for `T`.
  if (bytes.size() < sizeof target) return false;
  std::memcpy(&target, bytes.data(), sizeof target);
  return true;
}

template <typename Signed>
bool decodeInteger(int16_t type, std::string_view bytes, const TypeInfoArray& types, Value& value) {
  Signed number;
  if (!load(bytes, number)) return false;
  // The bytes are always loaded as signed, then widened through the unsigned type of the same
  // width where the engine's type says so. The byte 0xFF in an unsigned TINYINT loads as -1 and
  // becomes 255; in a signed one it stays -1.
  value.setInteger(number < 0 && types.isUnsigned(type)
                       ? int64_t{std::make_unsigned_t<Signed>(number)}
                       : number);
  return true;
}

template <typename Number>
bool decodeNumber(Value::Form form, std::string_view bytes, Value& value) {
  Number number;
  if (!load(bytes, number)) return false;
  value.setNumber(form, number);
  return true;
}

bool decodeDateTime(Value::Form form, std::string_view bytes, Value& value) {
  // A shorter record has no fraction.
  if (bytes.size() < offsetof(LfdsDateTime, unused)) return false;
  LfdsDateTime time = {};
  // The minimum guards both ends: a short record leaves the fraction at the zero set above, and a
  // long one can't write past `time`.
  std::memcpy(&time, bytes.data(), std::min(bytes.size(), sizeof time));
  value.form = form;
  // The engine counts months from 0 and `Value` from 1, so a stored 11 becomes 12.
  value.time = {int16_t(time.year),     uint16_t(time.month + 1), uint16_t(time.day),
                uint16_t(time.hour),    uint16_t(time.minute),    uint16_t(time.second),
                uint32_t(time.fraction)};
  return true;
}

Value::Form formOfBytes(int16_t type) {
  if (isNarrowText(type)) return Value::kNarrowText;
  if (isWideText(type)) return Value::kWideText;
  return isNumber(type) ? Value::kDecimal : Value::kBinary;
}

// Stops at whichever runs out first, the count of pieces or `length`. With a length of 10 and two
// pieces of 6 bytes, it takes 6 and then 4.
void joinPieces(const LfdsDataChain& chain, size_t length, std::string& bytes) {
  bytes.clear();
  const LfdsDataPiece* piece = chain.first;
  for (int32_t left = chain.count; left > 0 && bytes.size() < length; --left, piece = piece->next)
    bytes.append(static_cast<const char*>(piece->data),
                 std::min<size_t>(piece->bytes, length - bytes.size()));
}

}  // namespace

bool decodeEngineValue(int16_t type, std::string_view bytes, const TypeInfoArray& types,
                       Value& value) {
  // Types of a fixed layout are decoded here and fail when the bytes are too few. Any other type
  // keeps its bytes, whatever their number, and only gets a form.
  switch (type) {
    case LFDS_TYPE_BIT:
    case LFDS_TYPE_TINYINT: return decodeInteger<int8_t>(type, bytes, types, value);
    case LFDS_TYPE_SMALLINT: return decodeInteger<int16_t>(type, bytes, types, value);
    case LFDS_TYPE_INTEGER: return decodeInteger<int32_t>(type, bytes, types, value);
    case LFDS_TYPE_REAL: return decodeNumber<float>(Value::kReal, bytes, value);
    case LFDS_TYPE_FLOAT:
    case LFDS_TYPE_DOUBLE: return decodeNumber<double>(Value::kDouble, bytes, value);
    case LFDS_TYPE_DATE: return decodeDateTime(Value::kDate, bytes, value);
    case LFDS_TYPE_TIME: return decodeDateTime(Value::kTime, bytes, value);
    case LFDS_TYPE_TIMESTAMP: return decodeDateTime(Value::kTimestamp, bytes, value);
  }
  value.setBytes(formOfBytes(type), bytes);
  return true;
}

EngineStatement::EngineStatement(BREMDBLOGON& database) : database_(database) {
  database.check(ENGINE_CALL(environment(), LFDS_alloc_stmt, database.connection, &handle_),
                 "LFDS_alloc_stmt");
}

EngineStatement::~EngineStatement() {
  // An interrupt that saw this statement active may still be using it.
  std::lock_guard lock(database_.interruptMutex);
  // Only traced: an exception that left a destructor would end the process.
  if (STATEMENT_CALL(*this, LFDS_free_stmt) != LFDS_SUCCESS)
    SERVICE_TRACE(database_.trace, kTraceWarning, "%s: LFDS_free_stmt failed",
                  database_.trace.step("BREMDB_Close"));
}

int32_t EngineStatement::columnCount() const {
  int32_t count = 0;
  CHECKED_CALL(*this, LFDS_get_numcols, &count);
  return count;
}

bool EngineStatement::has(int32_t key) const {
  int64_t answer = 0;
  CHECKED_CALL(*this, LFDS_get_stmt_info, key, nullptr, 0, nullptr, &answer);
  return answer != 0;
}

void EngineStatement::fail(const char* step, LFDS_STATUS status, const char* call,
                           std::optional<int32_t> column) const {
  // The column is given as the engine counts it, from 0: column 2 yields
  // "LFDS_get_colval(iColNum=2)".
  const std::string place = column ? "(iColNum=" + std::to_string(*column) + ")" : "";
  throw database_.BRLF_LFError(protocol::DiagnosticType::Error, status, (call + place).c_str(),
                               handle_, step);
}

void EngineStatement::passWarningOn() const {
  std::optional<Diagnostic> record;
  database_.nextRecord(protocol::DiagnosticType::Warning, handle_, record);
  // Class 01 of the SQL states holds the warnings; a record of another class is dropped.
  if (record && record->text.starts_with(u"[01")) database_.diagnostics.add(std::move(*record));
}

bool EngineStatement::fetch(const char* step) const {
  LFDS_STATUS status;
  // The end of a block is not the end of the result, so the call is repeated. Each round is a
  // LONG_CALL of its own and can be interrupted.
  while ((status = LONG_CALL(*this, LFDS_fetch_row)) == LFDS_END_OF_BLOCK)
    SERVICE_TRACE(environment().trace, kTraceDebug, "%s: next block of rows will be fetched %d",
                  step, status);
  if (status < 0) fail(step, status, "LFDS_fetch_row");
  // Any status left here that is not LFDS_NO_DATA counts as a row.
  return status != LFDS_NO_DATA;
}

void EngineStatement::read(const char* step, int32_t column, Value& value, bool raw) const {
  int16_t type = 0, indicator = 0;
  const void* data = nullptr;
  int64_t length = 0;
  LFDS_STATUS status = environment().functions.LFDS_get_colval(handle_, column, kWholeValue, &type,
                                                               &indicator, &data, &length);
  if (environment().trace.wants(kTraceDebug))
    traceColumnValue(environment().trace, step, status, column, type, length);
  if (status != LFDS_SUCCESS) fail(step, status, "LFDS_get_colval", column);
  if (indicator == LFDS_NULL_DATA) {
    // Only the form changes. The other fields may still hold the previous row's value, so test the
    // form first.
    value.form = Value::kNull;
    return;
  }

  bool isSound = length >= 0;
  if (isSound && isLong(type)) {
    value.form = raw ? Value::kBinary : formOfBytes(type);
    joinPieces(*static_cast<const LfdsDataChain*>(data), length, value.bytes);
  } else if (isSound) {
    // LFDS_TYPE_BINARY has no case in the decoder, so raw bytes pass through unconverted.
    isSound = decodeEngineValue(raw ? int16_t{LFDS_TYPE_BINARY} : type,
                                {static_cast<const char*>(data), size_t(length)}, *database_.types,
                                value);
  }
  // Comes before the raise below, which would otherwise skip it. `data` must not be used from here
  // on.
  status = STATEMENT_CALL(*this, LFDS_free_colval, type, data);
  if (status != LFDS_SUCCESS) fail(step, status, "LFDS_free_colval", column);
  if (!isSound) BREMERROR_Raise(message::kUnsuitableValue, "column " + std::to_string(column + 1));
}

void EngineStatement::readRow(const char* step, std::vector<Value>& row) const {
  // Passing the same vector for each row overwrites its values in place.
  row.resize(columnCount());
  for (size_t column = 0; column < row.size(); ++column) read(step, column, row[column]);
}

}  // namespace svclayer
