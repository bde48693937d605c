#include "odbc/framework/cursors/row_operations.h"

#include <algorithm>
#include <utility>

#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

using Capability = CursorCapabilities::Operation;

// A number behind the last row of any result, which every type of a bookmark can hold.
constexpr uint64_t kBookmarkBehindResult = INT32_MAX;
// By operation, from SQL_POSITION to SQL_ADD, and by lock type.
constexpr Capability kOperations[] = {Capability::kPosition, Capability::kRefresh,
                                      Capability::kUpdate, Capability::kDelete, Capability::kAdd};
constexpr Capability kLocks[] = {Capability::kLockNoChange, Capability::kLockExclusive,
                                 Capability::kUnlock};

bool changesRow(SQLUSMALLINT operation) { return operation >= SQL_UPDATE; }

}  // namespace

ReturnCode RowOperations::setPos(SQLULEN row, SQLUSMALLINT operation, SQLUSMALLINT lockType) {
  if (statement_.asyncPending && work_) return perform();
  if (operation != SQL_ADD && !statement_.onRowset()) return postError(SqlState::k24000);
  if (operation != SQL_ADD && !statement_.scrollable()) return postError(SqlState::kHY109);
  if (lockType >= std::size(kLocks) || !statement_.cursorCapabilities().offers(kLocks[lockType]))
    return postError(SqlState::kHYC00);
  if (!checkOperation(operation)) return ReturnCode::kError;
  if (row == 0 && operation == SQL_POSITION) return postError(SqlState::kHY109);
  // SQL_ADD may take its values from beyond the rowset, where the application keeps a spare row.
  if (operation != SQL_ADD && row > statement_.rowStatus_.size())
    return postError(SqlState::kHY107);
  // The application's buffers may have shrunk since the fetch.
  if ((operation == SQL_REFRESH || operation == SQL_UPDATE) && row > statement_.rowsetSize())
    return postError(SqlState::kHY107);
  if (const auto done = statement_.setPosMode(row, operation, lockType)) return successIf(*done);
  if (row == 0 && (operation == SQL_UPDATE || operation == SQL_DELETE) &&
      statement_.rowsetSize() > 1)
    return postError(SqlState::kHYC00);
  return start(row, operation);
}

ReturnCode RowOperations::bulkOperations(SQLSMALLINT operation) {
  if (statement_.asyncPending) return perform();
  if (operation != SQL_ADD) return postError(SqlState::kHYC00);
  return checkOperation(SQL_ADD) ? start(0, SQL_ADD) : ReturnCode::kError;
}

bool RowOperations::checkOperation(SQLUSMALLINT operation) {
  if (operation >= std::size(kOperations) ||
      !statement_.cursorCapabilities().offers(kOperations[operation])) {
    return postFailure(SqlState::kHYC00);
  }
  if (!changesRow(operation)) return true;
  if (statement_.attributes.concurrency == SQL_CONCUR_READ_ONLY)
    return postFailure(SqlState::kHY092);
  if (statement_.statementKind == StatementKind::kCatalog) return postFailure(SqlState::kHYC00);
  return operation == SQL_DELETE || statement_.highestBoundColumn() > 0 ||
         postFailure(SqlState::k21S02);
}

ReturnCode RowOperations::start(SQLULEN row, SQLUSMALLINT operation) {
  // An application may give up a change that waits for data, and begin another.
  if (work_) finish(true);
  if (statement_.executionState != ExecutionState::kCursorOpen) return postError(SqlState::k24000);
  if (!statement_.prepareBindings() ||
      (changesRow(operation) && !statement_.connection.beginTransactionIfNeeded()))
    return ReturnCode::kError;
  Work& work = work_.emplace(Work());
  work.operation = operation;
  work.allRows = row == 0;
  work.index = row ? row - 1 : 0;
  work.end = row ? row
             : operation == SQL_ADD
                 ? statement_.rowsetSize()
                 : std::min<SQLULEN>(statement_.rowsetSize(), statement_.rowStatus_.size());
  work.rememberedIndex = statement_.rowIndex;
  statement_.affectedRows = 0;
  return perform();
}

void RowOperations::finish(bool abandoned) {
  if (abandoned) statement_.discardRowChanges();
  statement_.dropChildStatement();
  work_.reset();
  change_.reset();
  statement_.executionState = ExecutionState::kCursorOpen;
}

ReturnCode RowOperations::perform() {
  Work& work = *work_;
  const ScopedValue keepAll(statement_.diagnostics.keepAll, true);
  for (; work.index < work.end; ++work.index, change_.reset()) {
    statement_.diagnostics.rowNumber = work.index + 1;
    if (!statement_.asyncPending) work.watermark = statement_.diagnostics.size();
    const bool done = statement_.cancelRequested && !change_ && !statement_.asyncPending
                          ? postFailure(SqlState::kHY008)
                          : operateOnRow(work);
    statement_.diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
    if (done && statement_.asyncPending) return ReturnCode::kStillExecuting;
    if (done && statement_.awaitsData()) {
      // The diagnostics so far go out with this call, where few look for them.
      if (const auto first = std::exchange(work.firstError, {}); first && !work.failedRow)
        work.failedRow = static_cast<BaseError*>(statement_.diagnostics.at(*first))->rowNumber;
      return ReturnCode::kNeedData;
    }
    statement_.executionState = ExecutionState::kCursorOpen;
    statement_.dropChildStatement();
    if (done) continue;
    // A cancel ends the walk and fails the function, whatever the rows before have done.
    if (statement_.diagnostics.hasStateSince(work.watermark, u"HY008")) {
      work.end = work.index + 1;
      work.anySucceeded = false;
      work.firstError.reset();
    }
    statement_.noteFailedRow(work, work.allRows && statement_.extendedStatus_);
  }
  return successIf(conclude());
}

ReturnCode RowOperations::refuseValue() {
  // Only the application hears that its rows weren't added: those of the rowset stay readable.
  SQLUSMALLINT* const statuses = statement_.applicationRowStatus();
  if (work_->operation == SQL_ADD && statuses) {
    for (SQLULEN index = work_->index; index < std::min(work_->end, statement_.rowsetSize());
         ++index)
      if (!isLeftOut(index)) statuses[index] = SQL_ROW_ERROR;
  }
  statement_.discardRowChanges();
  conclude();
  return ReturnCode::kError;
}

// Whether the application has marked a row that is to be added as to be ignored.
bool RowOperations::isLeftOut(SQLULEN index) const {
  const SQLUSMALLINT* operations = statement_.extendedStatus_.value_or(statement_.ard->arrayStatus);
  return work_->allRows && operations && operations[index] == SQL_ROW_IGNORE;
}

bool RowOperations::conclude() {
  const Work finished = *work_;
  finish(false);
  if (finished.allRows) statement_.rowIndex = finished.rememberedIndex;
  if (finished.operation == SQL_ADD) statement_.lastRow_.reset();
  // The walk has taken the driver off the application's current row; it is put back there.
  const bool moved = finished.allRows || finished.operation == SQL_ADD;
  if (moved && statement_.scrollable() && statement_.onRowset() &&
      BaseStatement::isReadable(statement_.rowStatus_[statement_.rowIndex])) {
    RowWalk returning{.watermark = statement_.diagnostics.size()};
    const bool lock = statement_.locksRows() && finished.operation != SQL_ADD &&
                      finished.operation != SQL_REFRESH;
    statement_.diagnostics.rowNumber = statement_.rowIndex + 1;
    if (SQLUSMALLINT status; !statement_.moveToRow(statement_.currentRowNumber(), status, lock)) {
      statement_.setRowStatus(statement_.rowIndex, SQL_ROW_ERROR);
      statement_.noteFailedRow(returning, false);
    }
  }
  if (finished.failedRow) {
    statement_.diagnostics.rowNumber = *finished.failedRow;
    basePostWarning(SqlState::k01S01);
  }
  return statement_.concludeWalk(finished);
}

// Notes whether the operation has succeeded on the row, which then has that status.
bool RowOperations::settle(Work& work, bool succeeded, SQLUSMALLINT status) {
  statement_.setRowStatus(work.index, succeeded ? status : SQL_ROW_ERROR);
  work.anySucceeded |= succeeded;
  return succeeded;
}

// Puts the cursor on the row. Gives the outcome, unless the row is now to be changed.
std::optional<bool> RowOperations::reachRow(Work& work) {
  const bool refreshesAll = work.allRows && work.operation == SQL_REFRESH;
  if (!refreshesAll && !statement_.unlockCurrentRow()) return false;
  if (!BaseStatement::isReadable(statement_.rowStatus_[work.index])) {
    if (changesRow(work.operation) && !work.allRows) return postFailure(SqlState::kHY109);
    statement_.rowIndex = work.index;
    return true;
  }
  statement_.rowIndex = work.index;
  SQLUSMALLINT status;
  if (!statement_.fetchRowByNumber(statement_.currentRowNumber(), status,
                                   statement_.locksRows() && !refreshesAll))
    return settle(work, false, 0);
  if (statement_.asyncPending) return true;
  if (!BaseStatement::isReadable(status)) {
    statement_.setRowStatus(work.index, status);
    return postFailure(SqlState::kHY109);
  }
  if (work.operation == SQL_POSITION) return work.anySucceeded = true;
  if (work.operation != SQL_REFRESH) return std::nullopt;
  statement_.rowMemory_.noteRefresh();
  return settle(work, statement_.transferBoundColumns(work.index), SQL_ROW_SUCCESS);
}

// After a pause for data or for the driver it is called again for the same row, whose change has
// begun then.
bool RowOperations::operateOnRow(Work& work) {
  if (work.operation == SQL_ADD) {
    if (isLeftOut(work.index)) return true;
  } else if (!change_) {
    if (const auto outcome = reachRow(work)) return *outcome;
  }

  const bool emulated = statement_.cursorCapabilities().emulates(kOperations[work.operation]);
  const bool fresh = !change_;
  if (fresh) change_.emplace(statement_, work.operation, work.index);
  const bool changed = emulated ? change_->makeBySql(fresh) : change_->makeByHooks(fresh);
  if (changed && (statement_.asyncPending || statement_.awaitsData())) return true;
  if (changed && work.operation == SQL_ADD) returnBookmark(work.index);
  // One count that is unknown makes the total unknown.
  const SQLLEN rows = !changed ? 0 : emulated ? statement_.childStatement_->affectedRows : 1;
  statement_.affectedRows =
      rows < 0 || statement_.affectedRows < 0 ? -1 : statement_.affectedRows + rows;
  // The search found no row: somebody else changed it first. The child statement has posted that
  // warning, and the row keeps its status.
  if (changed && rows == 0 && work.operation != SQL_ADD) return work.anySucceeded = true;
  // The statement has left the row as it was, so the application may correct its values and try
  // again.
  if (!changed && emulated) {
    if (statement_.applicationRowStatus() && work.index < statement_.rowsetSize())
      statement_.applicationRowStatus()[work.index] = SQL_ROW_ERROR;
    return false;
  }
  if (changed && work.operation == SQL_UPDATE && emulated) change_->noteNewValues();
  if (changed && work.operation == SQL_DELETE && emulated)
    statement_.rowMemory_.noteUnknownValue(RowMemory::kWholeRow);
  return settle(work, changed,
                work.operation == SQL_ADD      ? SQL_ROW_ADDED
                : work.operation == SQL_UPDATE ? SQL_ROW_UPDATED
                                               : SQL_ROW_DELETED);
}

// Applications go to the new row by the bookmark that they get back for it. The cursor doesn't show
// that row, so the bookmark leads behind the last one, where nothing can be changed by mistake.
void RowOperations::returnBookmark(SQLULEN index) {
  const std::vector<BoundColumn>& columns = statement_.boundColumns_;
  if (columns.empty() || columns[0].column != 0 ||
      !statement_.cursorCapabilities().emulates(Capability::kBookmarks))
    return;
  const BoundValue target =
      statement_.ard->locate(columns[0].binding, columns[0].elementSize, index);
  BaseOutString output(target.data, columns[0].elementSize, target.octetLength, target.indicator);
  const size_t watermark = statement_.diagnostics.size();
  if (!statement_.convertColumnValue(0, columns[0].cType, output, &kBookmarkBehindResult,
                                     sizeof kBookmarkBehindResult, BaseValueKind::kUInt64))
    statement_.diagnostics.demoteSince(watermark);
}

void RowOperations::abandon() {
  if (work_) statement_.discardRowChanges();
  work_.reset();
  change_.reset();
}

// ---- The ODBC functions ----

ReturnCode BaseStatement::setPos(SQLULEN row, SQLUSMALLINT operation, SQLUSMALLINT lockType) {
  return callResumable(SQL_API_SQLSETPOS,
                       [=, this] { return rowOperations_.setPos(row, operation, lockType); });
}

ReturnCode BaseStatement::bulkOperations(SQLSMALLINT operation) {
  return callResumable(SQL_API_SQLBULKOPERATIONS,
                       [=, this] { return rowOperations_.bulkOperations(operation); });
}

}  // namespace odbc
