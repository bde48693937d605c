// Reading one column of the current row, for SQLGetData and for bound columns alike. Text and
// binary values come in as many pieces as it takes; `progress` remembers where the next one begins.
#include <algorithm>

#include "odbc/framework/statement/statement.h"

namespace odbc {

ReturnCode BaseStatement::getDataEntry(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER value,
                                       SQLLEN bufferLength, SQLLEN* lengthOrIndicator) {
  return call(SQL_API_SQLGETDATA, [&]() -> ReturnCode {
    if (!checkRowReadable() || !checkColumnOrder(column)) return ReturnCode::kError;
    diagnostics.rowNumber = rowIndex + 1;
    diagnostics.columnNumber = column;
    const SQLSMALLINT sqlType = ird->record(column).type;
    if (cType == SQL_ARD_TYPE) {
      if (column > ard->count()) return postError(SqlState::k07009);
      cType = ard->record(column).type;
    }
    if (connection.odbc2()) cType = fromOdbc2Type(cType);
    cType = resolveCType(cType, sqlType);
    if (bufferLength < 0 && comesInPieces(cType)) return postError(SqlState::kHY090);

    if (column == progress.column && progress.allReturned) {
      storeValue<SQLLEN>(lengthOrIndicator, 0);
      return ReturnCode::kNoData;
    }
    if (column != progress.column || cType != progress.cType) {
      if (column == progress.column && progress.offset) return postError(SqlState::kHY003);
      progress.restart(column);
      progress.cType = cType;
    }
    if (convertersVersion_ != ard->version) {
      converters_.clear();
      convertersVersion_ = ard->version;
    }
    const bool convertedBefore = column < converters_.size() && converters_[column].routine &&
                                 converters_[column].cType == cType;
    if (!convertedBefore && !baseCanConvert(column, sqlType, cType)) return ReturnCode::kError;

    BaseOutString output(value, bufferLength, lengthOrIndicator);
    progress.more = false;
    if (!getData(column, cType, output)) return ReturnCode::kError;
    progress.allReturned = !progress.more;
    return ReturnCode::kSuccess;
  });
}

bool BaseStatement::checkRowReadable() {
  if (!onRowset() || rowIndex >= rowStatus_.size() || rowStatus_[rowIndex] == SQL_ROW_NOROW) {
    return postFailure(SqlState::k24000);
  }
  // A forward-only cursor has left all but the last row of a block behind.
  const bool leftBehind = !scrollable() && rowStatus_.size() > 1;
  return (isReadable(rowStatus_[rowIndex]) && !leftBehind) || postFailure(SqlState::kHY109);
}

bool BaseStatement::checkColumnOrder(SQLUSMALLINT column) {
  if (column == 0) {
    return (attributes.useBookmarks &&
            cursorCapabilities().offers(CursorCapabilities::kBookmarks)) ||
           postFailure(SqlState::k07009);
  }
  if (column > visibleColumnCount()) return postFailure(SqlState::k07009);
  uint32_t needed = column < progress.column ? SQL_GD_ANY_ORDER : 0;
  if (column <= highestBoundColumn()) {
    needed |= SQL_GD_ANY_COLUMN | (ard->record(column).binding.data ? SQL_GD_BOUND : 0);
  }
  if (!needed) return true;
  const auto offered = connection.infoNumber(SQL_GETDATA_EXTENSIONS);
  return offered && ((*offered & needed) == needed || postFailure(SqlState::k07009));
}

bool BaseStatement::getDataBuffered(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) {
  if (column == 0 && cursorCapabilities().emulates(CursorCapabilities::kBookmarks)) {
    const uint64_t row = currentRowNumber();
    return convertColumnValue(0, cType, output, &row, sizeof row, BaseValueKind::kUInt64);
  }
  if (resultObject) return resultObject->getColumnData(column, cType, output);

  const SQLSMALLINT sqlType = ird->record(column).type;
  const bool isLong = isLongType(sqlType) && comesInPieces(cType);
  const int terminator = terminatorSize(cType);
  const size_t deliveredBefore = progress.delivered;
  bool capped = false;
  // SQL_ATTR_MAX_LENGTH is kept by making the buffer look no larger than what may still be
  // delivered. Binary data takes two characters a byte as text.
  if (isLong && attributes.maxLength) {
    const size_t limit = std::min<size_t>(attributes.maxLength, INT32_MAX) *
                         (terminator && isBinaryType(sqlType) ? 2 : 1);
    const size_t allowance =
        baseOutputRoom(limit - std::min(limit, deliveredBefore) + terminator, terminator);
    capped = output.bufferLength >= static_cast<SQLLEN>(allowance + terminator);
    if (capped) output.bufferLength = allowance + terminator;
  }
  if (isLong && !capped && !rowCache_ && connection.uses(Workaround2::kSkipLengthProbes) &&
      baseOutputRoom(output.bufferLength, terminator) == 0) {
    output.setLength(connection.settings.defaultLongDataBytes);
    basePostWarning(SqlState::k01004, message::kColumnTruncated).addParam(column);
    return progress.more = true;
  }

  if (!readColumn(column, cType, output)) return false;
  if (capped && progress.more) {
    // The application asked for no more than this, so to it the value is whole.
    if (const KvError* last = kvLastError(); last && stateOf(*last) == u"01004")
      kvDiscardLastError();
    output.setLength(progress.delivered - deliveredBefore);
    progress.more = false;
  } else if (output.length() == 0 && deliveredBefore == 0) {
    if (connection.uses(Workaround::kEmptyIsNull)) return output.setNull(terminator);
    if (connection.uses(Workaround2::kEmptyIsZeroByte)) output.setBytes("", 1);
  }
  return true;
}

bool BaseStatement::readColumn(SQLUSMALLINT column, SQLSMALLINT cType, BaseOutString& output) {
  if (resultObject) return resultObject->getColumnData(column, cType, output);
  if (const auto* const changed = rowMemory_.newValues(); changed && changed->contains(column)) {
    const RowMemory::NewValue& value = changed->at(column);
    if (value.isShown && value.bytes) {
      std::string_view bytes = *value.bytes;
      return padValue(column, cType, bytes) &&
             convertColumnValue(column, cType, output, bytes.data(), bytes.size(), value.kind);
    }
    if (value.isShown)
      return convertColumnValue(column, cType, output, nullptr, SQL_NULL_DATA, value.kind);
  }
  return rowCache_ ? getCachedColumnData(column, cType, output)
                   : getColumnData(column, cType, output);
}

bool BaseStatement::readWholeValue(SQLUSMALLINT column, SQLSMALLINT cType,
                                   std::optional<std::string>& bytes, size_t limit) {
  constexpr size_t kFirstPiece = 256, kLargestPiece = 1 << 20;
  // This reads for the framework, perhaps in the middle of the application's own SQLGetData. So the
  // application's encodings, its progress and the converters chosen for it are put aside.
  ApplicationEncodings unicode;
  unicode.unicodeMode = UnicodeMode::kUtf8;
  const bool recodes =
      encodings.narrowEncoding() != kCodePageUtf8 || encodings.wideEncoding != kCodePageUtf16Le;
  const ScopedValue ownEncodings(encodings, unicode);
  const ScopedValue ownProgress(progress, {});
  const ScopedValue ownList(foreignList_, &currentDiagnostics());
  std::optional<ScopedValue<std::vector<ResultConverter>>> ownConverters;
  if (recodes) ownConverters.emplace(converters_, std::vector<ResultConverter>());

  const int terminator = terminatorSize(cType);
  progress.column = column;
  bytes.emplace();
  do {
    const size_t done = bytes->size();
    const size_t room = std::clamp(done, kFirstPiece, kLargestPiece);
    bytes->resize(done + room + terminator);
    SQLLEN length = 0;
    BaseOutString output(bytes->data() + done, room + terminator, &length);
    progress.more = false;
    if (!readColumn(column, cType, output)) return false;
    if (length == SQL_NULL_DATA) {
      bytes.reset();
      break;
    }
    if (const KvError* last = kvLastError(); progress.more && last && stateOf(*last) == u"01004")
      kvDiscardLastError();
    bytes->resize(progress.more ? progress.delivered : done + std::min<size_t>(length, room));
  } while (progress.more && bytes->size() <= limit);
  return true;
}

}  // namespace odbc
