// Executing: one walk over the rows of the parameter array, which may stop for data at execution or
// for an asynchronous driver and is taken up again at the same row. parameters.cpp hands the values
// over.
#include <algorithm>
#include <utility>

#include "odbc/framework/statement/statement.h"
#include "odbc/framework/transactions/enlistment.h"

namespace odbc {

ReturnCode BaseStatement::execute() {
  return callResumable(SQL_API_SQLEXECUTE, [this]() -> ReturnCode {
    if (asyncPending) return prepareAndExecute(preparing_);
    if (statementKind != StatementKind::kPrepared) return postError(SqlState::kHY010);
    if (!requireClosedCursor() || (awaitsData() && !closeResult())) return ReturnCode::kError;
    if (!planLost_) return prepareAndExecute(false);

    // A commit has deleted the prepared statement, so it is prepared again without the application.
    std::u16string text = std::move(sqlText);
    if (!resetForExecute()) return ReturnCode::kError;
    sqlText = std::move(text);
    statementKind = StatementKind::kPrepared;
    return prepareAndExecute(true);
  });
}

ReturnCode BaseStatement::execDirect(BaseInStringW text) {
  return callResumable(SQL_API_SQLEXECDIRECT, [this, text]() -> ReturnCode {
    if (asyncPending) return prepareAndExecute(preparing_);
    if (!text.valid()) return postError(SqlState::kHY090);
    if (!requireClosedCursor()) return ReturnCode::kError;
    if (executionState != ExecutionState::kAllocated && !resetForExecute())
      return ReturnCode::kError;
    statementKind = StatementKind::kDirect;
    sqlText = text;
    return prepareAndExecute(true);
  });
}

// `afterData` goes on with an execution that has received the value which it waited for.
ReturnCode BaseStatement::prepareAndExecute(bool mustPrepare, bool afterData) {
  for (preparing_ = mustPrepare;; preparing_ = true) {
    if (preparing_) {
      if (!prepareCore(sqlText)) return ReturnCode::kError;
      if (asyncPending) return ReturnCode::kStillExecuting;
      preparing_ = false;
    }
    if (!(std::exchange(afterData, false) ? continueExecution(dataAtExecution_.number() + 1)
                                          : executeCore())) {
      if (statementKind == StatementKind::kDirect) static_cast<void>(resetForExecute());
      return ReturnCode::kError;
    }
    if (asyncPending) return ReturnCode::kStillExecuting;
    if (awaitsData()) return ReturnCode::kNeedData;
    if (!std::exchange(executeAgain, false)) break;
  }
  if (!reportMissingOutputs()) return ReturnCode::kError;
  downgradeConcurrency();
  return ReturnCode::kSuccess;
}

bool BaseStatement::executeCore() {
  return (asyncPending || beginExecution()) && continueExecution(1);
}

bool BaseStatement::beginExecution() {
  parameterRow = 0;
  affectedRows = 0;
  workingTime_ = {};
  if (!checkParametersBound() || (positioned_.namesCursor() && !positioned_.checkTarget()) ||
      !connection.beginTransactionIfNeeded()) {
    return false;
  }
  arrayMode_ = parameterArrayMode();
  if (ipd->arrayStatus) std::fill_n(ipd->arrayStatus, parameterRows(), SQL_PARAM_UNUSED);

  // Where a commit deletes the prepared statement, the array's first row must not commit.
  if (parameterRows() > 1 && arrayMode_ == ParameterArrayMode::kRowByRow && connection.autocommit &&
      resultColumnCount() == 0 && sql.statementType != StatementType::kSelect &&
      connection.enlistment().kind() == Enlistment::kNone &&
      connection.infoNumber(SQL_CURSOR_COMMIT_BEHAVIOR) == SQL_CB_DELETE) {
    autocommitSuspended_ = true;
    return connection.suspendAutocommit();
  }
  return true;
}

bool BaseStatement::resumeAutocommit() {
  return !std::exchange(autocommitSuspended_, false) || connection.resumeAutocommit();
}

void BaseStatement::giveUpExecution() {
  asyncPending = false;
  executionState = ExecutionState::kPrepared;
  dataAtExecution_.dropCollectedValues();
  if (arrayMode_ == ParameterArrayMode::kRowByRow) failParameterRow(parameterRow);
  executionFailed_ = true;
}

bool BaseStatement::continueExecution(int firstParameter) {
  BaseErrorList& list = currentDiagnostics();
  const size_t watermark = list.size();
  executionState = ExecutionState::kPrepared;
  const bool executed = executeRows(firstParameter);
  diagnostics.rowNumber = SQL_NO_ROW_NUMBER;
  if (!executed) {
    giveUpExecution();
    if (isPositioned() && list.size() > watermark)
      list.at(watermark)->appendMessage(message::kColumnAliasing);
    return false;
  }
  if (asyncPending || awaitsData() || executeAgain) return true;

  if (!resumeAutocommit()) return false;
  if (executionState == ExecutionState::kExecuted &&
      connection.uses(Workaround::kReprepareAfterCommit) && connection.autocommit &&
      connection.infoNumber(SQL_CURSOR_COMMIT_BEHAVIOR) == SQL_CB_DELETE) {
    for (const auto& statement : connection.statements()) statement->planLost_ = true;
  }
  return true;
}

// Goes on at `parameterRow`. After data at execution, `firstParameter` is the one behind the value
// that has come; after an asynchronous pause the row's values have all been sent.
bool BaseStatement::executeRows(int firstParameter) {
  const SQLULEN rows = parameterRows();
  bool sent = asyncPending;
  if (!sent && firstParameter == 1) {
    parameterRow = nextParameterRow(parameterRow);
    if (parameterRow == rows) {
      parameterRow = 0;
      storeValue<SQLULEN>(ipd->rowsProcessed, rows);
      executionState = ExecutionState::kExecuted;
      return true;
    }
    if (rows > 1 && arrayMode_ == ParameterArrayMode::kWholeColumns && !isPositioned() &&
        !isCall_ && !apd->arrayStatus && !sendParameterColumns(sent)) {
      return false;
    }
  }
  for (;; firstParameter = 1, sent = false) {
    diagnostics.rowNumber = parameterRow + 1;
    if (!sent) {
      if (firstParameter == 1) executionWatermark_ = currentDiagnostics().size();
      storeValue<SQLULEN>(ipd->rowsProcessed, parameterRow + 1);
      // The driver counts the time of each execution, and the application that of the array.
      if (attributes.queryTimeout &&
          workingTime_ > std::chrono::duration<double>(attributes.queryTimeout))
        return postFailure(SqlState::kHYT00);
      if (isPositioned() && firstParameter == 1 && !positioned_.prepareForCurrentRow())
        return false;
      if (!sendParameterRow(firstParameter)) return refuseParameterRow();
      if (awaitsData()) return true;
    }
    const SQLULEN next = nextParameterRow(parameterRow + 1);
    const bool last = next == rows;
    // A driver that takes arrays executes once, when it has the last row.
    if ((last || arrayMode_ == ParameterArrayMode::kRowByRow) && !executeOnce()) return false;
    if (asyncPending || executeAgain) return true;
    if (last) {
      storeValue<SQLULEN>(ipd->rowsProcessed, rows);
      return true;
    }
    if (executionState == ExecutionState::kCursorOpen) {
      basePostWarning(SqlState::k01000, message::kLaterSetsNotRun);
      return true;
    }
    parameterRow = next;
  }
}

// The first from `row` on that the application hasn't marked as to be ignored.
SQLULEN BaseStatement::nextParameterRow(SQLULEN row) const {
  const SQLUSMALLINT* operations =
      statementKind == StatementKind::kCatalog ? nullptr : apd->arrayStatus;
  while (operations && row < parameterRows() && operations[row] == SQL_PARAM_IGNORE) ++row;
  return row;
}

bool BaseStatement::failParameterRow(SQLULEN row) {
  if (ipd->arrayStatus) ipd->arrayStatus[row] = SQL_PARAM_ERROR;
  return false;
}

// A row's values were refused. Those before it take effect all the same, as they do when the data
// source refuses a row, so that an application can go on at the row that the diagnostics name.
bool BaseStatement::refuseParameterRow() {
  const SQLULEN refused = parameterRow;
  if (arrayMode_ == ParameterArrayMode::kCollectRows && nextParameterRow(0) < refused) {
    BaseErrorList& list = currentDiagnostics();
    auto reasons = list.take(executionWatermark_);
    parameterRow = refused - 1;
    diagnostics.rowNumber = refused;
    if (!runToEnd([&] { return executeOnce(); })) return false;
    list.append(std::move(reasons));
    parameterRow = refused;
    storeValue<SQLULEN>(ipd->rowsProcessed, refused + 1);
  }
  return failParameterRow(refused);
}

ReturnCode BaseStatement::refuseAwaitedValue() {
  if (rowOperations_.isRunning()) return rowOperations_.refuseValue();
  if (parameterRows() == 1) return successIf(failParameterRow(parameterRow));
  executionWatermark_ = 0;  // the diagnostics are those of this call
  executionState = ExecutionState::kPrepared;
  refuseParameterRow();
  giveUpExecution();
  if (statementKind == StatementKind::kDirect) static_cast<void>(resetForExecute());
  return ReturnCode::kError;
}

bool BaseStatement::executeOnce() {
  const bool wholeArray = arrayMode_ != ParameterArrayMode::kRowByRow && parameterRow > 0;
  if (wholeArray) diagnostics.rowNumber = SQL_NO_ROW_NUMBER;
  const auto start = std::chrono::steady_clock::now();
  if (!executeStatement()) return false;
  workingTime_ += std::chrono::steady_clock::now() - start;
  if (asyncPending) return true;
  dataAtExecution_.dropCollectedValues();
  if (executeAgain) return true;
  if (ipd->arrayStatus) {
    const bool warned = currentDiagnostics().size() > executionWatermark_ && !wholeArray;
    // Rows whose status the driver has set keep it.
    for (SQLULEN row = nextParameterRow(wholeArray ? 0 : parameterRow); row <= parameterRow;
         row = nextParameterRow(row + 1)) {
      if (ipd->arrayStatus[row] == SQL_PARAM_UNUSED)
        ipd->arrayStatus[row] = warned ? SQL_PARAM_SUCCESS_WITH_INFO : SQL_PARAM_SUCCESS;
    }
  }
  if (!openResult()) return false;
  if (executionState == ExecutionState::kCursorOpen) return true;

  SQLLEN count = -1;
  if (!driverRowCount(count)) return false;
  if (count < 0 || affectedRows < 0 || __builtin_add_overflow(affectedRows, count, &affectedRows))
    affectedRows = -1;
  if (isPositioned() && count == 1) positioned_.noteChange();
  // The search for the cursor's row should have found exactly that one.
  if (isPositioned() && (count == 0 || count > 1)) {
    const SqlState old = count == 0 ? SqlState::k01S03 : SqlState::k01S04;
    basePostWarning(connection.odbc2() ? old : SqlState::k01001);
  }
  return true;
}

bool BaseStatement::openResult() {
  if (!runToEnd([&] { return describeOnDemand(); })) return false;
  completeColumnTypes();
  setExecutedState();
  return executionState != ExecutionState::kCursorOpen || !cursorCapabilities().rowCache ||
         buildRowCache();
}

void BaseStatement::setExecutedState() {
  executedSincePrepare_ = true;
  executionState = resultColumnCount() ? ExecutionState::kCursorOpen : ExecutionState::kExecuted;
  rowsetStart = kBeforeFirst;
  rowIndex = 0;
  rowCache_.reset();
  rowMemory_.reset();
  xmlLayout = 1;
  if (executionState == ExecutionState::kExecuted) return;
  mostColumns_ = std::max(mostColumns_, visibleColumnCount());

  rowStatus_.clear();
  extendedStatus_.reset();
  lastRow_.reset();
  endOfData_ = false;
  forgetResolvedColumns();
  describeBookmark();
  bufferedColumns_ = attributes.maxLength || resultObject || cursorCapabilities().rowCache ||
                     statementKind == StatementKind::kCatalog ||
                     connection.uses(Workaround::kEmptyIsNull) ||
                     connection.uses(Workaround2::kEmptyIsZeroByte) ||
                     connection.uses(Workaround2::kSkipLengthProbes);
  if (cursorName.empty()) generateCursorName();
}

bool BaseStatement::isResultUpdatable() const {
  if (sql.combinesRows() || (sql.hasSeveralTables && !connection.updatableJoins)) return false;
  for (int column = 1; column <= resultColumnCount(); ++column) {
    if (ird->record(column).updatable != SQL_ATTR_READONLY) return true;
  }
  return false;
}

void BaseStatement::downgradeConcurrency() {
  if (connection.odbc2() || resultColumnCount() == 0 ||
      attributes.concurrency == SQL_CONCUR_READ_ONLY || isResultUpdatable())
    return;
  attributes.savedConcurrency = std::exchange(attributes.concurrency, SQL_CONCUR_READ_ONLY);
  basePostWarning(SqlState::k01S02);
}

ReturnCode BaseStatement::rowCount(SQLLEN* count) {
  return call(SQL_API_SQLROWCOUNT, [&] {
    SQLLEN rows = -1;
    if (resultColumnCount() == 0) {
      rows = affectedRows == -1 && connection.uses(Workaround::kUnknownRowCountIsOne)
                 ? 1
                 : affectedRows;
    } else if (connection.resultRowCountAvailable && statementKind != StatementKind::kCatalog) {
      if (!driverRowCount(rows)) return false;
    }
    storeValue(count, rows);
    return true;
  });
}

ReturnCode BaseStatement::moreResults() {
  return callResumable(SQL_API_SQLMORERESULTS, [this]() -> ReturnCode {
    if (executionState != ExecutionState::kExecuted &&
        executionState != ExecutionState::kCursorOpen) {
      return ReturnCode::kNoData;
    }
    bool noMore = true;
    parameterRow = 0;
    if (!unlockCurrentRow()) return ReturnCode::kError;
    if (statementKind != StatementKind::kCatalog && !nextResult(noMore)) return ReturnCode::kError;
    if (asyncPending) return ReturnCode::kStillExecuting;
    if (noMore) {
      affectedRows = 0;
      return closeOrReset() ? ReturnCode::kNoData : ReturnCode::kError;
    }
    return successIf(driverRowCount(affectedRows) && openResult());
  });
}

}  // namespace odbc
