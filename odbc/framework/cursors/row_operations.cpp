// SQLSetPos and SQLBulkOperations: one walk over the rows asked for. A change goes through the
// driver's row hooks where the cursor has them, and otherwise through an INSERT, UPDATE or DELETE
// that a child statement runs with the bound columns as its parameters. The walk stops for data at
// execution and for an asynchronous driver, and goes on at the same row.
#include <algorithm>
#include <utility>

#include "odbc/framework/conversion/parameters.h"
#include "odbc/framework/cursors/column_sources.h"
#include "odbc/framework/statement/statement.h"

namespace odbc {
namespace {

using Capability = CursorCapabilities::Operation;

constexpr size_t kLongestTableText = 256;
// By operation, from SQL_POSITION to SQL_ADD, and by lock type.
constexpr Capability kOperations[] = {Capability::kPosition, Capability::kRefresh,
                                      Capability::kUpdate, Capability::kDelete, Capability::kAdd};
constexpr Capability kLocks[] = {Capability::kLockNoChange, Capability::kLockExclusive,
                                 Capability::kUnlock};

bool changesRow(SQLUSMALLINT operation) { return operation >= SQL_UPDATE; }

bool checkLength(SQLLEN length) {
  return length >= 0 || length == SQL_NULL_DATA || length == SQL_NTS || isDataAtExecution(length) ||
         postFailure(SqlState::kHY090);
}

bool holdsTerminator(const char* text, SQLLEN length, int unit) {
  for (SQLLEN at = 0; at + unit <= length; at += unit) {
    if (text[at] == 0 && text[at + unit - 1] == 0) return true;
  }
  return false;
}

}  // namespace

SQLRETURN BaseStatement::setPos(SQLULEN row, SQLUSMALLINT operation, SQLUSMALLINT lockType) {
  return callResumable(SQL_API_SQLSETPOS, [=, this]() -> SQLRETURN {
    if (asyncPending && rowOperation_) return performRowOperation();
    if (operation != SQL_ADD && !onRowset()) return postError(SqlState::k24000);
    if (operation != SQL_ADD && !scrollable()) return postError(SqlState::kHY109);
    if (lockType >= std::size(kLocks) || !cursorCapabilities().offers(kLocks[lockType]))
      return postError(SqlState::kHYC00);
    if (!checkRowChange(operation)) return SQL_ERROR;
    if (row == 0 && operation == SQL_POSITION) return postError(SqlState::kHY109);
    // SQL_ADD may take its values from beyond the rowset, where the application keeps a spare row.
    if (operation != SQL_ADD && row > rowStatus_.size()) return postError(SqlState::kHY107);
    // The application's buffers may have shrunk since the fetch.
    if ((operation == SQL_REFRESH || operation == SQL_UPDATE) && row > rowsetSize())
      return postError(SqlState::kHY107);
    if (const auto done = setPosMode(row, operation, lockType))
      return *done ? SQL_SUCCESS : SQL_ERROR;
    if (row == 0 && (operation == SQL_UPDATE || operation == SQL_DELETE) && rowsetSize() > 1)
      return postError(SqlState::kHYC00);
    return startRowOperation(row, operation);
  });
}

SQLRETURN BaseStatement::bulkOperations(SQLSMALLINT operation) {
  return callResumable(SQL_API_SQLBULKOPERATIONS, [=, this]() -> SQLRETURN {
    if (asyncPending) return performRowOperation();
    if (operation != SQL_ADD) return postError(SqlState::kHYC00);
    return checkRowChange(SQL_ADD) ? startRowOperation(0, SQL_ADD) : SQL_ERROR;
  });
}

bool BaseStatement::checkRowChange(SQLUSMALLINT operation) {
  if (operation >= std::size(kOperations) || !cursorCapabilities().offers(kOperations[operation])) {
    return postFailure(SqlState::kHYC00);
  }
  if (!changesRow(operation)) return true;
  if (attributes.concurrency == SQL_CONCUR_READ_ONLY) return postFailure(SqlState::kHY092);
  if (statementKind == StatementKind::kCatalog) return postFailure(SqlState::kHYC00);
  return operation == SQL_DELETE || highestBoundColumn() > 0 || postFailure(SqlState::k21S02);
}

SQLRETURN BaseStatement::startRowOperation(SQLULEN row, SQLUSMALLINT operation) {
  // An application may give up a change whose data was refused, and begin another.
  if (rowOperation_) finishRowOperation(true);
  if (executionState != ExecutionState::kCursorOpen) return postError(SqlState::k24000);
  if (!prepareBindings() || (changesRow(operation) && !connection.beginTransactionIfNeeded()))
    return SQL_ERROR;
  RowOperation& work = rowOperation_.emplace();
  work.operation = operation;
  work.allRows = row == 0;
  work.index = row ? row - 1 : 0;
  work.end = row                    ? row
             : operation == SQL_ADD ? rowsetSize()
                                    : std::min<SQLULEN>(rowsetSize(), rowStatus_.size());
  work.rememberedIndex = rowIndex;
  affectedRows = 0;
  return performRowOperation();
}

void BaseStatement::finishRowOperation(bool abandoned) {
  if (abandoned) discardRowChanges();
  dropChildStatement();
  rowOperation_.reset();
  executionState = ExecutionState::kCursorOpen;
}

SQLRETURN BaseStatement::performRowOperation() {
  RowOperation& work = *rowOperation_;
  const ScopedValue keepAll(diagnostics.keepAll, true);
  for (; work.index < work.end; ++work.index, work.changing = false) {
    diagnostics.rowNumber = work.index + 1;
    if (!asyncPending) work.watermark = diagnostics.size();
    const bool done = cancelRequested && !work.changing && !asyncPending
                          ? postFailure(SqlState::kHY008)
                          : operateOnRow(work);
    diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
    if (done && asyncPending) return SQL_STILL_EXECUTING;
    if (done && awaitsData()) {
      work.firstError.reset();  // the diagnostics so far go out with this call
      return SQL_NEED_DATA;
    }
    executionState = ExecutionState::kCursorOpen;
    dropChildStatement();
    if (done) continue;
    // A cancel ends the walk and fails the function, whatever the rows before have done.
    if (diagnostics.hasStateSince(work.watermark, u"HY008")) {
      work.end = work.index + 1;
      work.anySucceeded = false;
      work.firstError.reset();
    }
    noteFailedRow(work, work.allRows && extendedStatus_);
  }

  const RowOperation finished = work;
  finishRowOperation(false);
  if (finished.allRows) rowIndex = finished.rememberedIndex;
  if (finished.operation == SQL_ADD) lastRow_.reset();
  const bool moved = finished.allRows || finished.operation == SQL_ADD;
  if (moved && scrollable() && onRowset() && isReadable(rowStatus_[rowIndex])) {
    RowWalk returning{.watermark = diagnostics.size()};
    const bool lock =
        locksRows() && finished.operation != SQL_ADD && finished.operation != SQL_REFRESH;
    diagnostics.rowNumber = rowIndex + 1;
    if (SQLUSMALLINT status; !moveToRow(currentRowNumber(), status, lock)) {
      setRowStatus(rowIndex, SQL_ROW_ERROR);
      noteFailedRow(returning, false);
    }
  }
  return concludeWalk(finished) ? SQL_SUCCESS : SQL_ERROR;
}

bool BaseStatement::operateOnRow(RowOperation& work) {
  const auto settle = [&](bool succeeded, SQLUSMALLINT status) {
    setRowStatus(work.index, succeeded ? status : SQL_ROW_ERROR);
    work.anySucceeded |= succeeded;
    return succeeded;
  };
  const bool emulated = cursorCapabilities().emulates(kOperations[work.operation]);
  if (work.operation == SQL_ADD) {
    const SQLUSMALLINT* operations = extendedStatus_.value_or(ard->arrayStatus);
    if (!emulated && work.allRows && operations && operations[work.index] == SQL_ROW_IGNORE)
      return true;
  } else if (!work.changing) {
    const bool refreshesAll = work.allRows && work.operation == SQL_REFRESH;
    if (!refreshesAll && !unlockCurrentRow()) return false;
    if (!isReadable(rowStatus_[work.index])) {
      if (changesRow(work.operation) && !work.allRows) return postFailure(SqlState::kHY109);
      rowIndex = work.index;
      return true;
    }
    rowIndex = work.index;
    SQLUSMALLINT status;
    if (!fetchRowByNumber(currentRowNumber(), status, locksRows() && !refreshesAll))
      return settle(false, 0);
    if (asyncPending) return true;
    if (!isReadable(status)) {
      setRowStatus(work.index, status);
      return postFailure(SqlState::kHY109);
    }
    if (work.operation == SQL_POSITION) return work.anySucceeded = true;
    if (work.operation == SQL_REFRESH)
      return settle(transferBoundColumns(work.index), SQL_ROW_SUCCESS);
  }

  const bool fresh = !std::exchange(work.changing, true);
  const bool changed = emulated ? changeRowBySql(work, fresh) : changeRowByHooks(work, fresh);
  if (changed && (asyncPending || awaitsData())) return true;
  const SQLLEN rows = !changed ? 0 : emulated ? childStatement_->affectedRows : 1;
  affectedRows = rows < 0 || affectedRows < 0 ? -1 : affectedRows + rows;
  // The search has warned that somebody else changed the row first.
  if (changed && rows == 0 && work.operation != SQL_ADD) return work.anySucceeded = true;
  return settle(changed, work.operation == SQL_ADD      ? SQL_ROW_ADDED
                         : work.operation == SQL_UPDATE ? SQL_ROW_UPDATED
                                                        : SQL_ROW_DELETED);
}

bool BaseStatement::changeRowByHooks(RowOperation& work, bool fresh) {
  if (work.operation == SQL_DELETE) return deleteRow();
  const bool adding = work.operation == SQL_ADD;
  if (!asyncPending) {
    if (fresh && !runToEnd([&] { return adding ? beginRowAdd() : beginRowUpdate(); })) return false;
    executionState = ExecutionState::kCursorOpen;
    const bool sent = fresh ? sendRowColumns(work.index, 0)
                            : deliverWantedValue() && sendRowColumns(work.index, currentParameter_);
    if (!sent) {
      discardRowChanges();
      return false;
    }
    if (awaitsData()) return true;
  }
  return adding ? completeRowAdd() : completeRowUpdate();
}

// Sends the columns after `lastSent`, up to one that comes at execution.
bool BaseStatement::sendRowColumns(SQLULEN index, int lastSent) {
  bool any = lastSent > 0;
  for (const BoundColumn& bound : boundColumns_) {
    if (bound.column <= lastSent || ird->record(bound.column).updatable == SQL_ATTR_READONLY)
      continue;
    const BoundValue value = ard->locate(bound.binding, bound.elementSize, index);
    const SQLLEN length = value.lengthOrIndicator();
    diagnostics.columnNumber = bound.column;
    if (length == SQL_COLUMN_IGNORE) continue;
    if (isDataAtExecution(length)) {
      askForData(bound.column, length);
      return true;
    }
    if (!checkRowValue(bound, value) || !sendRowColumn(bound.column, value.data, length))
      return false;
    any = true;
  }
  diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
  return any || postFailure(SqlState::k21S02);
}

// A fetched value that was cut must not be written back. Its length is more than the buffer holds
// or, for a text that just lacked room for the terminator, takes that terminator in. A buffer
// without a size is taken at its word until a row has been fetched.
bool BaseStatement::checkRowValue(const BoundColumn& bound, const BoundValue& value) const {
  const SQLLEN length = value.lengthOrIndicator();
  const int terminator = terminatorSize(bound.cType);
  if (length <= 0 || !comesInPieces(bound.cType) || (bound.elementSize == 0 && !onRowset()))
    return checkLength(length);
  const bool cut = length > bound.elementSize || (length + terminator > bound.elementSize &&
                                                  holdsTerminator(value.data, length, terminator));
  return !cut || postFailure(SqlState::kHY090);
}

bool BaseStatement::sendRowColumn(SQLUSMALLINT column, const void* data, SQLLEN length) {
  constexpr size_t kSmallestTarget = 512, kMostGrowth = 4;
  if (length == SQL_NULL_DATA) return setRowColumn(column, {});
  const BaseIRDRecord& record = ird->record(column);
  const BaseAXDRecord& binding = ard->record(column);
  CValue value{resolveCType(binding.type, record.type), data};
  value.length = measure(value.cType, data, length);
  if (binding.ownPrecision) value.numericScale = binding.scale;
  if (!baseCanConvertParameter(column, value.cType, record.type)) return false;

  const BaseValueKind kind = baseTransferKind(record.type, record.isUnsigned);
  std::vector<char> target(std::max(kSmallestTarget, kMostGrowth * value.length));
  const size_t watermark = diagnostics.size();
  const auto written =
      baseConvertCToSql(conversionContext(), value, record.description(), kind, target);
  baseTagDiagnostics(diagnostics, watermark, message::kInColumn, column);
  return written && setRowColumn(column, {target.data(), static_cast<SQLLEN>(*written), kind});
}

bool BaseStatement::changeRowBySql(RowOperation& work, bool fresh) {
  if (fresh && !prepareRowChange(work)) return false;
  BaseStatement& child = *childStatement_;
  const bool afterData = !fresh && !asyncPending;
  const bool running =
      afterData ? child.deliverWantedValue() && child.continueExecution(child.currentParameter_ + 1)
                : child.executeCore();
  asyncPending = running && child.asyncPending;
  executionState =
      running && child.awaitsData() ? ExecutionState::kNeedData : ExecutionState::kCursorOpen;
  return running;
}

bool BaseStatement::prepareRowChange(const RowOperation& work) {
  const bool adding = work.operation == SQL_ADD;
  BaseSqlStringW query(sqlText);
  query.quotes = connection.quotes;
  const std::u16string table(query.tableText());
  if (!checkReadsOneTable()) return false;
  if (table.empty()) return postFailure(SqlState::kHY000, message::kRowChangeOnJoin);
  if (table.size() > kLongestTableText) {
    basePostError(SqlState::kHY000)
        .appendText(adding ? u" Table name too long for SqlAdd emulation"
                           : u" Table name too long for SqlOp emulation");
    return false;
  }
  const auto quote = connection.infoCharacter(SQL_IDENTIFIER_QUOTE_CHAR);
  if (!quote) return false;
  const std::vector<ColumnSource> sources = columnSources(sql, *ird, *quote);
  exchangeChildStatement(connection.newStatement());
  if (!childStatement_) return false;
  BaseStatement& child = *childStatement_;
  child.encodings = encodings;
  child.attributes.asyncEnable = attributes.asyncEnable;
  child.statementKind = StatementKind::kDirect;

  std::u16string columns, markers;
  for (const BoundColumn& bound : boundColumns_) {
    const BaseIRDRecord& column = ird->record(bound.column);
    const BoundValue value = ard->locate(bound.binding, bound.elementSize, work.index);
    if (work.operation == SQL_DELETE || !sources[bound.column].isStored ||
        column.updatable == SQL_ATTR_READONLY || value.lengthOrIndicator() == SQL_COLUMN_IGNORE) {
      continue;
    }
    diagnostics.columnNumber = bound.column;
    if (!checkRowValue(bound, value)) return false;
    const int number = child.ipd->count() + 1;
    child.ipd->ensureRecords(number);
    child.apd->ensureRecords(number);
    child.ipd->record(number).copyFrom(column);
    child.apd->record(number).copyFrom(ard->record(bound.column));
    BaseAXDRecord& source = child.apd->record(number);
    source.binding = value;
    if (bound.cType == SQL_C_NUMERIC && !source.ownPrecision) {
      source.scale = loadValue<SQL_NUMERIC_STRUCT>(value.data).scale;
    }
    columns += (number > 1 ? u"," : u"") + sources[bound.column].text + (adding ? u"" : u"=?");
    markers += number > 1 ? u",?" : u"?";
  }
  diagnostics.columnNumber = SQL_NO_COLUMN_NUMBER;
  if (columns.empty() && work.operation != SQL_DELETE) return postFailure(SqlState::k21S02);

  // A name that the application chose may be more than one word.
  const bool plain =
      std::ranges::all_of(cursorName,
                          [](char16_t unit) { return kvIsAlnum(unit) || unit == u'_'; }) &&
      !kvIsDigit(cursorName[0]);
  const std::u16string currentOf =
      u" WHERE CURRENT OF " + (plain ? cursorName : kvStrQuoteW(cursorName, u'"'));
  const std::u16string text =
      adding ? u"INSERT INTO " + table + u'(' + columns + u")values(" + markers + u')'
      : work.operation == SQL_UPDATE ? u"UPDATE " + table + u" SET " + columns + currentOf
                                     : u"DELETE FROM " + table + currentOf;
  const ScopedValue updatable(forUpdate, true);
  return child.runToEnd([&] { return child.prepareCore(text); });
}

}  // namespace odbc
