#include "odbc/framework/statement/data_at_execution.h"

#include <algorithm>

#include "odbc/framework/statement/statement.h"
#include "platform/text.h"

namespace odbc {
namespace {

constexpr size_t kLongestTextOfOtherTypes = 4096;  // bytes

// Counts the characters of `piece` into `count` until that would pass `limit`, and answers the
// bytes counted. A piece may begin inside a character.
size_t takeCharacters(std::string_view piece, CodePage encoding, size_t& count, size_t limit) {
  const size_t unit = kvIsUtf16(encoding) ? 2 : 1;
  for (size_t at = 0; at + unit <= piece.size(); at += unit) {
    const bool continues =
        unit == 2 ? platform::isTrailSurrogate(loadValue<char16_t>(&piece[at]))
                  : encoding == kCodePageUtf8 && platform::isUtf8Continuation(piece[at]);
    if (continues) continue;
    if (count == limit) return at;
    ++count;
  }
  return piece.size();
}

}  // namespace

bool DataAtExecution::isForRow() const { return statement_.rowOperations_.isRunning(); }

BaseIXDRecord& DataAtExecution::wantedRecord() {
  if (isForRow()) return statement_.ird->record(number_);
  return statement_.ipd->record(number_);
}

void DataAtExecution::askFor(int number, SQLLEN lengthMark) {
  number_ = number;
  statement_.executionState = ExecutionState::kNeedData;
  BaseIXDRecord& record = wantedRecord();
  const BaseAXD& application = isForRow() ? *statement_.ard : *statement_.apd;
  record.collected.clear();
  wanted_ = {statement_.resolveCType(application.record(number).type, record.type),
             application.record(number).binding.data};
  if (application.bindOffset && !isForRow()) {
    // With a bind offset, what was bound is only an offset itself. The token is then the value's
    // whole address, from which pyodbc reads it.
    wanted_.token = statement_.ipd->record(number).value(statement_.parameterRow).data;
  } else if (application.bindOffset &&
             statement_.connection.uses(Workaround2::kOffsetColumnToken)) {
    wanted_.token = application.locate(application.record(number).binding, 0, 0).data;
  }
  if (!isLengthFieldType(record.type)) {
    wanted_.byteLimit = kLongestTextOfOtherTypes;
    return;
  }

  // The rest sets how much SQLPutData will take. A long value may have announced its length with
  // SQL_LEN_DATA_AT_EXEC; one that must be collected here is also held to the size of the buffer.
  const bool isText = wanted_.cType != SQL_C_BINARY;
  size_t& limit = isText ? wanted_.characterLimit : wanted_.byteLimit;
  if (isLongType(record.type)) {
    const bool lengthCounts = statement_.connection.needLongDataLen || isForRow();
    const size_t announced = lengthCounts && lengthMark != SQL_DATA_AT_EXEC
                                 ? SQL_LEN_DATA_AT_EXEC_OFFSET - lengthMark
                                 : 0;
    // LibreOffice announces a text's characters, and passes over the failure of SQLPutData.
    if (announced) limit = announced;
    if (!isStreamed() && !(announced && isForRow())) {
      wanted_.byteLimit =
          std::min<size_t>(wanted_.byteLimit, statement_.connection.settings.defaultLongDataBytes);
    }
    if (announced) return;
  }
  if (record.length == 0) return;
  // The declared size limits it too. That counts characters, or the bytes of a binary type, each of
  // which takes two characters as text.
  size_t size = std::min<size_t>(record.length, UINT32_MAX);
  if (isText && isBinaryType(record.type)) size *= 2;
  const CodePage encoding = statement_.conversionContext().encodingOf(wanted_.cType);
  // Other code pages are counted in bytes here; the conversion knows their characters.
  if (isText && !kvIsUtf16(encoding) && encoding != kCodePageUtf8)
    size *= statement_.encodings.appMaxCharBytes;
  if (!isText && isWideCharacterType(record.type)) size *= 2;
  limit = std::min(limit, size);
}

bool DataAtExecution::isStreamed() {
  return statement_.connection.streamLongParameters && !isForRow() &&
         isLongType(wantedRecord().type);
}

bool DataAtExecution::takePiece(const void* data, SQLLEN length, bool first) {
  const bool isNull = length == SQL_NULL_DATA;
  if (!first && (wanted_.isNull || isNull)) return postFailure(SqlState::kHY020);
  if (!first && !comesInPieces(wanted_.cType)) return postFailure(SqlState::k22003);
  if (!isNull && !data && (length != 0 || !comesInPieces(wanted_.cType)))
    return postFailure(SqlState::kHY009);
  std::string joined;
  if (!isNull) {
    // What ends a piece may wait for the next one: half a unit of UTF-16, and NULs, which only
    // count if something follows them.
    const char* bytes = static_cast<const char*>(data);
    const bool isText = statement_.terminatorSize(wanted_.cType) > 0;
    if (length == SQL_NTS && isText) {
      const size_t half = wanted_.held.size() % statement_.terminatorSize(wanted_.cType);
      length = half + statement_.measure(wanted_.cType, bytes + half, SQL_NTS);
    }
    if (!wanted_.held.empty() && length > 0) {
      joined = std::exchange(wanted_.held, {}).append(bytes, length);
      data = bytes = joined.data();
      length = joined.size();
    }
    const SQLLEN given = std::exchange(length, statement_.measure(wanted_.cType, data, length));
    if (length < 0)
      return postFailure(SqlState::kHY090, message::kNegativeParameterLength, number_);
    if (isText && given > length) wanted_.held.assign(bytes + length, given - length);
  }
  wanted_.isNull = isNull;
  if (!comesInPieces(wanted_.cType)) return send(data, length, ValuePiece::kWhole);

  std::string_view piece(static_cast<const char*>(data), isNull ? 0 : length);
  size_t characters = wanted_.characters;
  size_t fitting = std::min(piece.size(), wanted_.byteLimit - wanted_.bytes);
  if (wanted_.characterLimit != SIZE_MAX) {
    fitting = takeCharacters(piece.substr(0, fitting),
                             statement_.conversionContext().encodingOf(wanted_.cType), characters,
                             wanted_.characterLimit);
  }
  if (fitting < piece.size()) {
    // As for bound values, ODBC 2 is only warned of lost blanks.
    const bool losesOnlyBlanks = piece.find_first_not_of(' ', fitting) == piece.npos;
    if (!statement_.connection.odbc2() ||
        (statement_.connection.refusesLossyParameters && !losesOnlyBlanks))
      return postFailure(SqlState::k22001);
    basePostWarning(SqlState::k01004);
    wanted_.byteLimit = wanted_.bytes + fitting;  // nothing may follow the cut
  }
  wanted_.bytes += fitting;
  wanted_.characters = characters;
  if (isStreamed()) {
    return send(data, isNull ? SQL_NULL_DATA : fitting,
                first ? ValuePiece::kFirst : ValuePiece::kNext);
  }
  wantedRecord().collected += piece.substr(0, fitting);
  return true;
}

bool DataAtExecution::deliver() {
  if (!comesInPieces(wanted_.cType)) return true;
  if (isStreamed()) return send(nullptr, 0, ValuePiece::kEnd);
  const std::string& value = wantedRecord().collected;
  return send(value.data(), wanted_.isNull ? SQL_NULL_DATA : value.size(), ValuePiece::kWhole);
}

bool DataAtExecution::send(const void* data, SQLLEN length, ValuePiece piece) {
  if (isForRow()) return statement_.rowOperations_.change().sendColumn(number_, data, length);
  statement_.diagnostics.rowNumber = statement_.parameterRow + 1;
  return statement_.handOver(number_, data, length, piece, message::kInParameterWideGap);
}

void DataAtExecution::dropCollectedValues() {
  for (int number = 1; number <= statement_.ipd->count(); ++number)
    std::string().swap(statement_.ipd->record(number).collected);
}

// ---- The ODBC functions ----

ReturnCode BaseStatement::noteGivenUpArray(ReturnCode result) {
  apd->isGivenUp = result == ReturnCode::kError && apd->bindOffset;
  return result;
}

ReturnCode BaseStatement::paramData(SQLPOINTER* token) {
  return noteGivenUpArray(callResumable(SQL_API_SQLPARAMDATA, [this, token]() -> ReturnCode {
    if (asyncPending || executionState == ExecutionState::kCanPut) {
      ReturnCode result = ReturnCode::kError;
      if (rowOperations_.isRunning()) {
        result = rowOperations_.perform();
      } else if (asyncPending) {
        result = prepareAndExecute(preparing_);
      } else {
        result = dataAtExecution_.deliver() ? prepareAndExecute(false, true) : refuseAwaitedValue();
      }
      if (result != ReturnCode::kNeedData) return result;
    } else if (executionState != ExecutionState::kNeedData) {
      return postError(SqlState::kHY010);
    }
    storeValue(token, workingStatement().dataAtExecution_.token());
    executionState = ExecutionState::kMustPut;
    return ReturnCode::kNeedData;
  }));
}

ReturnCode BaseStatement::putData(SQLPOINTER data, SQLLEN length) {
  return noteGivenUpArray(call(SQL_API_SQLPUTDATA, [&]() -> ReturnCode {
    if (executionState != ExecutionState::kMustPut && executionState != ExecutionState::kCanPut) {
      return postError(SqlState::kHY010);
    }
    diagnostics.rowNumber =
        (rowOperations_.isRunning() ? rowOperations_.rowIndex() : parameterRow) + 1;
    if (!workingStatement().dataAtExecution_.takePiece(data, length,
                                                       executionState == ExecutionState::kMustPut))
      return refuseAwaitedValue();
    if (rowOperations_.isRunning()) rowOperations_.change().noteSentPiece(data, length);
    executionState = ExecutionState::kCanPut;
    return ReturnCode::kSuccess;
  }));
}

}  // namespace odbc
