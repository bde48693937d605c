// Binding columns and fetching rowsets. When the bindings or the result change, each bound column
// is checked and resolved once; a row then costs one call of the driver for the row and one for
// each column, with addresses computed from the row's index. A row whose values fail doesn't stop
// the others: it gets its status, and its errors stay as warnings unless no row succeeded. But
// where the next row can't be reached, the whole function fails. Most applications don't look at
// each row's status, and would take what is left in their buffers for rows.
#include <algorithm>
#include <utility>

#include "odbc/framework/cursors/row_cache.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

// Further than any result reaches, and small enough to be added to a row number.
constexpr SQLLEN kFarthestRow = SQLLEN{1} << 61;

// SQLExtendedFetch succeeds for a row whose values merely didn't convert.
bool onlyDataExceptions(const BaseErrorList& list, size_t first) {
  for (; first < list.size(); ++first) {
    const std::u16string_view state = stateOf(*list.at(first));
    if (!state.starts_with(u"22") || state == u"22001" || state == u"22026") return false;
  }
  return true;
}

// Whether an error ends the function rather than a single row of it.
bool concernsAllRows(const BaseErrorList& list, size_t first) {
  return list.hasStateSince(first, u"HY008") || list.hasStateSince(first, u"HYT00") ||
         list.hasStateSince(first, u"08S01");
}

}  // namespace

// ---- Bindings ----

ReturnCode BaseStatement::bindCol(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER value,
                                  SQLLEN bufferLength, SQLLEN* lengthOrIndicator) {
  return call(SQL_API_SQLBINDCOL, [&] {
    if (column == 0 && !connection.hasScrollableCursors()) return postFailure(SqlState::kHYC00);
    if (column > INT16_MAX) return postFailure(SqlState::k07009);
    if (value && bufferLength < 0) return postFailure(SqlState::kHY090);
    if (!value && !columnsUnbound()) return false;
    ard->ensureRecords(column);
    ++ard->version;
    BaseAXDRecord& record = ard->record(column);
    if (!value) {
      record.binding.data = nullptr;
      return true;
    }
    const bool oldDates = connection.odbc2() || connection.uses(Workaround2::kOdbc2DateTypes);
    record.bind(oldDates ? fromOdbc2Type(cType) : cType, value, bufferLength, lengthOrIndicator);
    record.precision = static_cast<SQLSMALLINT>(record.octetLength);
    return true;
  });
}

bool BaseStatement::unbindColumns() {
  if (!columnsUnbound()) return false;
  for (int column = 0; column <= ard->count(); ++column) ard->record(column).binding.data = nullptr;
  ++ard->version;
  return true;
}

int BaseStatement::highestBoundColumn() const {
  int column = ard->count();
  while (column > 0 && !ard->record(column).binding.data) --column;
  return column;
}

bool BaseStatement::prepareBindings() {
  progress.restart(-1);
  if (boundVersion_ == ard->version) return true;
  forgetResolvedColumns();
  boundColumns_.clear();
  const int highest = highestBoundColumn(), visible = visibleColumnCount();
  if (highest > mostColumns_)
    return postFailure(SqlState::k07009, message::kMoreBoundThanResultColumns);
  for (int column = 0; column <= std::min(highest, visible); ++column) {
    const BaseAXDRecord& record = ard->record(column);
    if (!record.binding.data) continue;
    if (column == 0 && !attributes.useBookmarks) return postFailure(SqlState::k07009);
    const SQLSMALLINT sqlType = ird->record(column).type;
    const SQLSMALLINT cType = resolveCType(record.type, sqlType);
    if (!baseCanConvert(column, sqlType, cType)) return false;
    if (record.elementSize(cType) < 0) return postFailure(SqlState::kHY090);
    if (column > 0 && rowsetSize() == 1 && !columnBound(column)) return false;
    boundColumns_.push_back(
        {static_cast<SQLUSMALLINT>(column), cType, record.elementSize(cType), record.binding});
  }
  boundVersion_ = convertersVersion_ = ard->version;
  return true;
}

bool BaseStatement::transferBoundColumns(SQLULEN index) {
  const bool mayChange = scrollable() && attributes.concurrency != SQL_CONCUR_READ_ONLY;
  bool allDelivered = true;
  for (const BoundColumn& bound : boundColumns_) {
    const BoundValue target = ard->locate(bound.binding, bound.elementSize, index);
    BaseOutString output(target.data, bound.elementSize, target.octetLength, target.indicator);
    diagnostics.columnNumber = bound.column;
    const bool isDelivered = getData(bound.column, bound.cType, output);
    if (isDelivered && mayChange) rowMemory_.noteFetched(index, bound, output.length());
    allDelivered &= isDelivered;
    progress.reset();
  }
  diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
  return allDelivered;
}

// ---- Rows ----

SQLULEN BaseStatement::rowsetSize() const {
  return std::max<SQLULEN>(extendedStatus_ ? attributes.rowsetSize : ard->arraySize, 1);
}

SQLUSMALLINT* BaseStatement::applicationRowStatus() const {
  return extendedStatus_.value_or(ird->arrayStatus);
}

void BaseStatement::setRowStatus(SQLULEN index, SQLUSMALLINT status) {
  if (index < rowStatus_.size()) rowStatus_[index] = status;
  if (index < rowsetSize() && applicationRowStatus()) applicationRowStatus()[index] = status;
}

bool BaseStatement::fetchRowByNumber(SQLLEN row, SQLUSMALLINT& status, bool lock) {
  const auto existsIf = [&](bool exists) {
    status = exists ? SQL_ROW_SUCCESS : SQL_ROW_NOROW;
    return true;
  };
  if (beyondMaxRows(row)) return existsIf(false);
  loadedRow_ = row;
  if (resultObject) return existsIf(resultObject->positionRow(row));
  if (rowCache_) return existsIf(rowCache_->moveTo(row));
  status = SQL_ROW_SUCCESS;
  if (!fetchRowAt(row, status, lock)) return false;
  if (lock && !asyncPending && (status == SQL_ROW_SUCCESS || status == SQL_ROW_UPDATED))
    lockedRow_ = row;
  return true;
}

bool BaseStatement::moveToRow(SQLLEN row, SQLUSMALLINT& status, bool lock) {
  return runToEnd([&] { return fetchRowByNumber(row, status, lock); });
}

bool BaseStatement::fetchNextRow(SQLUSMALLINT& status) {
  if (scrollable())
    return fetchRowByNumber(currentRowNumber(), status, rowStatus_.size() == 1 && locksRows());
  if (beyondMaxRows(currentRowNumber())) {
    endOfData_ = true;
  } else if (resultObject) {
    endOfData_ = !resultObject->nextRow();
  } else if (!endOfData_ && !fetchRowset(endOfData_)) {
    return false;
  }
  status = endOfData_ ? SQL_ROW_NOROW : SQL_ROW_SUCCESS;
  return true;
}

bool BaseStatement::unlockCurrentRow() {
  const SQLLEN row = std::exchange(lockedRow_, 0);
  if (!row || rowIndex >= rowStatus_.size()) return true;
  SQLUSMALLINT& status = rowStatus_[rowIndex];
  if (!isReadable(status) || status == SQL_ROW_ADDED || unlockRow(row)) return true;
  status = SQL_ROW_ERROR;
  return false;
}

bool BaseStatement::lastRowNumber(SQLLEN& row) {
  if (!lastRow_ || volatileResult) {
    if (!countRows(row)) return false;
    lastRow_ = beyondMaxRows(row) ? attributes.maxRows : row;
  }
  row = *lastRow_;
  return true;
}

// Doubles the row number until a row is missing, and then halves the gap. Five rows are counted by
// asking for the rows 1, 2, 4, 8, 6 and 5.
bool BaseStatement::countRows(SQLLEN& count) {
  count = 0;
  for (SQLLEN absent = kFarthestRow; absent - count > 1;) {
    const SQLLEN row = std::min(std::max<SQLLEN>(2 * count, 1), count + (absent - count) / 2);
    SQLUSMALLINT status;
    if (!moveToRow(row, status)) return false;
    (status == SQL_ROW_NOROW ? absent : count) = row;
  }
  return true;
}

// ---- Failing rows ----

// Turns the row's errors into warnings, since other rows may yet succeed, and notes the first of
// the walk: `concludeWalk` makes it an error again if none does. The marker is the 01S01 that ODBC
// 2 puts before the records of each failed row.
void BaseStatement::noteFailedRow(RowWalk& walk, bool withMarker) {
  asyncPending = false;
  const auto isError = [](const auto& record) { return !record->isWarning(); };
  const size_t watermark = std::min(walk.watermark, diagnostics.size());
  if (std::none_of(diagnostics.begin() + watermark, diagnostics.end(), isError))
    basePostError(SqlState::kHY000);
  if (withMarker) {
    basePostWarning(SqlState::k01S01);
    diagnostics.moveLastTo(watermark);
  }
  if (!walk.firstError) {
    walk.firstError = std::find_if(diagnostics.begin() + watermark, diagnostics.end(), isError) -
                      diagnostics.begin();
  }
  diagnostics.demoteSince(watermark);
}

bool BaseStatement::concludeWalk(const RowWalk& walk) {
  diagnostics.rowNumber = SQL_NO_ROW_NUMBER;
  if (walk.anySucceeded || !walk.firstError) return true;
  if (KvError* first = diagnostics.at(*walk.firstError)) first->severity = Severity::kError;
  return false;
}

// ---- Rowsets ----

ReturnCode BaseStatement::fetch() {
  return callResumable(SQL_API_SQLFETCH,
                       [this] { return fetchRows(SQL_FETCH_NEXT, 0, ird->rowsProcessed); });
}

ReturnCode BaseStatement::fetchScroll(SQLSMALLINT orientation, SQLLEN offset) {
  return callResumable(SQL_API_SQLFETCHSCROLL,
                       [=, this] { return fetchRows(orientation, offset, ird->rowsProcessed); });
}

ReturnCode BaseStatement::extendedFetch(SQLUSMALLINT orientation, SQLLEN offset,
                                        SQLULEN* rowsFetched, SQLUSMALLINT* rowStatus) {
  return callResumable(SQL_API_SQLEXTENDEDFETCH, [=, this] {
    extendedStatus_ = rowStatus;
    return fetchRows(orientation, offset, rowsFetched);
  });
}

ReturnCode BaseStatement::fetchRows(SQLSMALLINT orientation, SQLLEN offset, SQLULEN* rowsFetched) {
  RowWalk& walk = fetchWalk_;
  if (!asyncPending) {
    if (!beginFetch(orientation, offset)) return ReturnCode::kError;
    walk = {.end = onRowset() ? rowStatus_.size() : 0, .watermark = diagnostics.size()};
    rowIndex = 0;
  }

  const ScopedValue keepAll(diagnostics.keepAll, true);
  const bool extended = functionId == SQL_API_SQLEXTENDEDFETCH;
  for (; rowIndex < walk.end; ++rowIndex, walk.watermark = diagnostics.size()) {
    diagnostics.rowNumber = rowIndex + 1;
    SQLUSMALLINT status = SQL_ROW_SUCCESS;
    const bool reached = fetchNextRow(status);
    if (reached && asyncPending) return ReturnCode::kStillExecuting;
    if (reached && status == SQL_ROW_NOROW) break;
    bool delivered = reached;
    if (delivered && attributes.retrieveData && status != SQL_ROW_DELETED)
      delivered = transferBoundColumns(rowIndex);

    if (delivered) {
      walk.anySucceeded = true;
      if (diagnostics.size() > walk.watermark && !connection.odbc2())
        status = SQL_ROW_SUCCESS_WITH_INFO;
    } else {
      status = SQL_ROW_ERROR;
      walk.anySucceeded |= extended && diagnostics.size() > walk.watermark &&
                           onlyDataExceptions(diagnostics, walk.watermark);
      if ((!reached && !scrollable()) || concernsAllRows(diagnostics, walk.watermark)) {
        walk.end = rowIndex + 1;
        walk.anySucceeded = false;
        walk.firstError.reset();
      }
      noteFailedRow(walk, extended);
    }
    rowStatus_[rowIndex] = status;
  }

  const SQLULEN rows = std::exchange(rowIndex, 0);
  storeValue(rowsFetched, rows);
  if (rows == 0) {
    if (onRowset()) rowsetStart = kAfterLast;
    return ReturnCode::kNoData;
  }
  if (SQLUSMALLINT* statuses = applicationRowStatus()) std::ranges::copy(rowStatus_, statuses);
  SQLUSMALLINT status;
  // The driver stands on the last row fetched, but SQLGetData and SQLSetPos begin at the first.
  const bool standsOnFirst =
      !scrollable() || rowStatus_.size() == 1 || moveToRow(rowsetStart, status, locksRows());
  return successIf(concludeWalk(walk) && standsOnFirst);
}

bool BaseStatement::beginFetch(SQLSMALLINT orientation, SQLLEN offset) {
  if (executionState != ExecutionState::kCursorOpen) return postFailure(SqlState::k24000);
  if (!prepareBindings()) return false;
  if (attributes.cursorType == SQL_CURSOR_KEYSET_DRIVEN && attributes.keysetSize &&
      attributes.keysetSize < rowsetSize()) {
    return postFailure(SqlState::kHY107);
  }
  if (orientation != SQL_FETCH_NEXT && !scrollable())
    return postFailure(SqlState::kHY106, message::kOnlyFetchNext);
  if (orientation == SQL_FETCH_BOOKMARK && !attributes.useBookmarks)
    return postFailure(SqlState::kHY106);
  if (!unlockCurrentRow() || !runToEnd([&] { return beforeFetch(orientation, offset); }))
    return false;
  if (!moveRowset(orientation, std::clamp(offset, -kFarthestRow, kFarthestRow))) return false;
  rowStatus_.assign(rowsetSize(), SQL_ROW_NOROW);
  rowMemory_.beginFetch();
  return true;
}

// Sets `rowsetStart`. A start beyond the last row shows only when that row is fetched.
bool BaseStatement::moveRowset(SQLSMALLINT orientation, SQLLEN offset) {
  const auto size = static_cast<SQLLEN>(rowsetSize());
  SQLLEN from = rowsetStart;
  // Sets `from` to the row after the last, so that a move of -1 reaches the last.
  const auto fromTheEnd = [&] {
    if (!lastRowNumber(from)) return false;
    ++from;
    return true;
  };
  const auto startAt = [&](SQLLEN row) {
    rowsetStart = std::max(row, kBeforeFirst);
    return true;
  };
  // A rowset that would overlap the start of the result begins there, unless the last one did.
  const auto moveBy = [&](SQLLEN rows) {
    if (from + rows >= 1 || -rows > size || from == 1) return startAt(from + rows);
    basePostWarning(SqlState::k01S06);
    return startAt(1);
  };

  switch (orientation) {
    case SQL_FETCH_NEXT:
      // It moves by the size of the last rowset, which the application may have changed since.
      return from == kAfterLast || startAt(from == kBeforeFirst ? 1 : from + rowStatus_.size());
    case SQL_FETCH_FIRST: return startAt(1);
    case SQL_FETCH_LAST: return fromTheEnd() && startAt(std::max<SQLLEN>(from - size, 1));
    case SQL_FETCH_PRIOR:
      if (from == kBeforeFirst) return true;
      return (from != kAfterLast || fromTheEnd()) && moveBy(-size);
    case SQL_FETCH_ABSOLUTE: return offset >= 0 ? startAt(offset) : fromTheEnd() && moveBy(offset);
    case SQL_FETCH_RELATIVE:
      if (from == kBeforeFirst) return startAt(offset);
      if (from == kAfterLast && offset >= 0) return true;
      return (from != kAfterLast || fromTheEnd()) && moveBy(offset);
    case SQL_FETCH_BOOKMARK:
      // A driver with bookmarks of its own has moved in `beforeFetch`. Ours are row numbers.
      if (!cursorCapabilities().emulates(CursorCapabilities::kBookmarks)) return true;
      if (functionId == SQL_API_SQLEXTENDEDFETCH) return startAt(offset);
      if (!attributes.fetchBookmark) return postFailure(SqlState::kHY111);
      return startAt(
          std::clamp<SQLLEN>(loadValue<SQLLEN>(attributes.fetchBookmark), 0, kFarthestRow) +
          offset);
    default: return postFailure(SqlState::kHY106);
  }
}

}  // namespace odbc
