// What every function on a statement shares: entering and leaving it, cancelling it, and the two
// ways back to rest, closing the result and the full reset.
#include "odbc/framework/statement/statement.h"

#include <utility>

#include "odbc/base/numbers.h"
#include "odbc/base/utilities.h"
#include "odbc/framework/statement/buffer_pools.h"
#include "odbc/framework/transactions/enlistment.h"

namespace odbc {
namespace {

constexpr unsigned kPollMilliseconds = 1;

// Combinations without a diagnostic code of their own fall back to SQL_DIAG_UNKNOWN_STATEMENT:
// ALTER of a view, for instance, answers that and not a table's code. `positioned` matters for
// DELETE and UPDATE alone.
SQLINTEGER dynamicFunctionOf(const SqlScan& sql, bool positioned) {
  const auto byObject = [&](SQLINTEGER table, SQLINTEGER index, SQLINTEGER view) {
    switch (sql.objectType) {
      case ObjectType::kTable: return table;
      case ObjectType::kIndex: return index;
      case ObjectType::kView: return view;
      default: return SQL_DIAG_UNKNOWN_STATEMENT;
    }
  };
  switch (sql.statementType) {
    case StatementType::kAlter:
      return byObject(SQL_DIAG_ALTER_TABLE, SQL_DIAG_UNKNOWN_STATEMENT, SQL_DIAG_UNKNOWN_STATEMENT);
    case StatementType::kCreate:
      return byObject(SQL_DIAG_CREATE_TABLE, SQL_DIAG_CREATE_INDEX, SQL_DIAG_CREATE_VIEW);
    case StatementType::kDrop:
      return byObject(SQL_DIAG_DROP_TABLE, SQL_DIAG_DROP_INDEX, SQL_DIAG_DROP_VIEW);
    case StatementType::kDelete:
      return positioned ? SQL_DIAG_DYNAMIC_DELETE_CURSOR : SQL_DIAG_DELETE_WHERE;
    case StatementType::kUpdate:
      return positioned ? SQL_DIAG_DYNAMIC_UPDATE_CURSOR : SQL_DIAG_UPDATE_WHERE;
    case StatementType::kGrant: return SQL_DIAG_GRANT;
    case StatementType::kRevoke: return SQL_DIAG_REVOKE;
    case StatementType::kInsert: return SQL_DIAG_INSERT;
    case StatementType::kSelect: return SQL_DIAG_SELECT_CURSOR;
    default: return SQL_DIAG_UNKNOWN_STATEMENT;
  }
}

bool changesRows(StatementType type) {
  return type == StatementType::kInsert || type == StatementType::kUpdate ||
         type == StatementType::kDelete;
}

// Does a step of closing. A lost connection has taken the cursor with it, so then this succeeds,
// with a warning. The driver manager would count the cursor as open, and refuse the next statement
// for that, where programs wait for the state that tells them to reconnect.
template <typename Step>
bool closes(Step step) {
  BaseErrorList& list = currentDiagnostics();
  // Only records posted from here on count, so an 08S01 that was in the list before this step
  // cannot excuse an unrelated failure.
  const size_t watermark = list.size();
  if (step()) return true;
  if (!list.hasStateSince(watermark, u"08S01")) return false;
  list.demoteSince(watermark);
  return true;
}

}  // namespace

BaseStatement::BaseStatement(BaseConnection& connection)
    : connection(connection),
      diagnostics(&connection),
      attributes(connection.statementDefaults()),
      encodings(connection.encodings),
      lock_(connection.sharedLock()) {
  // The connection's shared lock takes precedence. The statement's own serves only when there is
  // none and the application uses threads; otherwise `lock_` stays null and `lock()` hands out an
  // empty HandleLock.
  if (!lock_ && connection.applicationUsingThreads) lock_ = &statementLock_;
  codePages_.setErrorMode(kvConversionErrors(connection.settings.reportCodePageConversionErrors));
  codePages_.setFallbacks(connection.settings.fallbackMapping);
}

// Destroying `pools_` needs the complete BufferPools, which this file includes.
BaseStatement::~BaseStatement() = default;

// The create hooks are virtual, so this cannot be done in the constructor, where a driver's
// overrides are not reached yet. Until it has run, `ard` and `apd` are null.
bool BaseStatement::initialize() {
  implicitArd_ = std::make_unique<BaseAXD>(connection, this);
  implicitApd_ = std::make_unique<BaseAXD>(connection, this);
  implicitApd_->withoutBookmark = true;
  ard = implicitArd_.get();
  apd = implicitApd_.get();
  ird = createIRD();
  ipd = createIPD();
  describedParameters = createIPD();
  if (!ird || !ipd || !describedParameters) return false;
  ird->ensureRecords(0);
  ipd->ensureRecords(0);
  describedParameters->ensureRecords(0);
  return true;
}

BufferPools& BaseStatement::pools() {
  // Statements that share a lock take turns, so they can share the connection's buffers too.
  // Without one each statement gets its own, made on first use.
  if (connection.sharedLock()) return connection.pools();
  if (!pools_) pools_ = std::make_unique<BufferPools>(connection);
  return *pools_;
}

void BaseStatement::refreshEncodings() {
  const HandleLock held = lock();
  encodings = connection.encodings;
  // A converter is chosen once for a column, so those chosen under the old encodings must go.
  converters_.clear();
}

void BaseStatement::forgetDescriptor(const BaseAXD& descriptor) {
  const HandleLock held = lock();
  // No return here, since one descriptor may serve as both APD and ARD. Only the loss of the ARD
  // makes the resolved columns stale.
  if (apd == &descriptor) apd = implicitApd_.get();
  if (ard != &descriptor) return;
  ard = implicitArd_.get();
  forgetResolvedColumns();
}

// ---- Entering and leaving ----
//
// A function announces itself and then looks for a cancel; a cancel announces itself and then looks
// for a function. So one of them always sees the other, and the usual call needs no second lock.

bool BaseStatement::enterFunction(SQLUSMALLINT function) {
  // This store must come before the load of `cancelRequested` below, and both keep the default
  // sequentially consistent order. With a weaker one, a function and a cancel could each miss the
  // other.
  functionId = function;
  if (asyncPending && function != pendingFunction_) return postFailure(SqlState::kHY010);
  // A cancel that came after `call` cleared the flag ends the function before it starts. With work
  // pending the function goes on, because the driver's hook has to be called again to finish that
  // work.
  if (cancelRequested && !asyncPending) return postFailure(SqlState::kHY008);
  if (!entryHook()) return false;
  if (connection.enlistment().kind() == Enlistment::kCoordinator) afterEnterHook();
  return true;
}

ReturnCode BaseStatement::finishFunction(ReturnCode result) {
  // Autocommit stays suspended across SQL_STILL_EXECUTING and while data at execution is awaited,
  // for the execution isn't over then. An error ends it in any case. If resuming fails, even a
  // successful function reports an error.
  if (autocommitSuspended_ && !asyncPending && (result == ReturnCode::kError || !awaitsData())) {
    if (!resumeAutocommit()) result = ReturnCode::kError;
  }

  // This same thread stored the value in `enterFunction`, so a relaxed load is enough.
  const SQLUSMALLINT function = functionId.load(std::memory_order_relaxed);
  const bool starts = function == SQL_API_SQLEXECUTE || function == SQL_API_SQLEXECDIRECT;
  const bool executes = starts || function == SQL_API_SQLPARAMDATA;
  const bool opens = executes || function == SQL_API_SQLMORERESULTS;
  const bool counts =
      opens || function == SQL_API_SQLSETPOS || function == SQL_API_SQLBULKOPERATIONS;
  diagnostics.rowCount = counts ? affectedRows : 0;
  diagnostics.cursorRowCount = 0;
  if (opens && (rowCache_ || cursorCapabilities().offers(CursorCapabilities::kRowCount))) {
    diagnostics.cursorRowCount = cursorRowCount;
  }
  diagnostics.dynamicFunctionCode = SQL_DIAG_UNKNOWN_STATEMENT;
  if (starts) {
    diagnostics.dynamicFunctionCode =
        isCall_ ? SQL_DIAG_CALL : dynamicFunctionOf(sql, positioned_.namesCursor());
  }
  // In ODBC 3, a statement that should change rows and found none answers SQL_NO_DATA.
  if (executes && result == ReturnCode::kSuccess && affectedRows == 0 &&
      changesRows(sql.statementType) && executionState == ExecutionState::kExecuted &&
      !connection.odbc2()) {
    // A searched DELETE that matches no row has `affectedRows` 0 and ends here. An unknown count
    // of -1 stays a success, and so does a result that already carries a warning.
    result = ReturnCode::kNoData;
  }

  if (!exitHook()) return result == ReturnCode::kSuccess ? ReturnCode::kSuccessWithInfo : result;
  if (connection.enlistment().kind() == Enlistment::kCoordinator) afterExitHook();
  return result;
}

ReturnCode BaseStatement::leaveFunction(ReturnCode result) {
  // Going idle comes before the look at `cancelRequested`, so a cancel either finds the statement
  // idle or has its request seen here. Taking `cancelLock_` also waits for a cancel that is still
  // inside `cancelRunning`, which could otherwise hit the next function. The count tells a polling
  // `cancel` that its request was noticed.
  functionId = kIdle;
  if (cancelRequested) {
    const std::lock_guard held(cancelLock_);
    cancelRequested = false;
    ++cancelsNoticed_;
  }
  return result;
}

ReturnCode BaseStatement::concludeStep(ReturnCode result) {
  if (result == ReturnCode::kError) asyncPending = false;
  if (!asyncPending) return result;
  // `enterFunction` compares against this, so that only the same function can continue the pending
  // work.
  pendingFunction_ = functionId;
  return ReturnCode::kStillExecuting;
}

void BaseStatement::pauseWhilePending() { bosSleep(kPollMilliseconds); }

// The caller holds `cancelLock_`, which keeps the child statement alive.
void BaseStatement::passOnCancel() {
  // The flag is set at every level, but only the innermost statement's `cancelRunning` is called,
  // as that is the one the driver is busy with. Locks are taken from parent to child.
  cancelRequested = true;
  if (!childStatement_) return cancelRunning();
  const std::lock_guard held(childStatement_->cancelLock_);
  childStatement_->passOnCancel();
}

ReturnCode BaseStatement::cancel() {
  const bool waits =
      connection.odbc2() && !connection.cancelWithoutConnectionLock && connection.sharedLock();
  HandleLock held = waits ? lock() : HandleLock();
  // Blocking on the lock could mean waiting out the very function that is to be cancelled. So this
  // polls until one of three things holds: a function is running, and is told; one has come and
  // gone that saw the request; or the lock is ours, and there is only an idle statement to close.
  for (std::optional<uint64_t> noticedBefore;; pauseWhilePending()) {
    const std::lock_guard cancelling(cancelLock_);
    // On the first pass there is nothing to compare with, so the test fails. If that pass noted 4
    // and a function then saw the request and left, the count is 5 and the cancel is done.
    if (noticedBefore.value_or(cancelsNoticed_) != cancelsNoticed_) return ReturnCode::kSuccess;
    noticedBefore = cancelsNoticed_;
    // Set anew on every pass, because a function that is just starting clears `cancelRequested` in
    // `call`.
    cancelRequested = cursorMayBeForgotten_ = true;
    if (functionId != kIdle) {
      // The diagnostics belong to the running function now, so this path does not go through
      // `diagnostics.serve`.
      return guarded([&] {
        passOnCancel();
        return true;
      });
    }
    if (!lock_ || held || (held = HandleLock(*lock_, std::try_to_lock))) break;
  }

  return diagnostics.serve(SQL_API_SQLCANCEL, [&] {
    // The operation stays pending here; its outcome reaches the application when it calls the
    // pending function again.
    if (asyncPending) return workingStatement().cancelAsync();
    if (awaitsData() && rowOperations_.isRunning()) {  // the cursor stays where it is
      rowOperations_.finish(true);
      return true;
    }
    // For an ODBC 3 application, cancelling an idle statement leaves its cursor open. Only a
    // statement waiting for data, or a workaround, leads on to closing; ODBC 2 applications always
    // get there.
    if (!connection.odbc2() && !awaitsData() && !connection.uses(Workaround2::kCancelCloses))
      return true;
    if (!closeOrReset()) return false;
    basePostWarning(SqlState::k01S05);
    return true;
  });
}

// ---- Closing and resetting ----

ReturnCode BaseStatement::freeStmt(SQLUSMALLINT option) {
  const ReturnCode result = call(SQL_API_SQLFREESTMT, [&] {
    switch (option) {
      case SQL_CLOSE:
        return closeOrReset() && (!connection.uses(Workaround::kUnbindOnClose) || unbindColumns());
      case SQL_DROP: return resetForExecute(true);
      case SQL_UNBIND: return unbindColumns();
      case SQL_RESET_PARAMS:
        if (connection.uses(Workaround2::kKeepParameters)) return true;
        // The driver lets go first. If it fails, the bindings are left as they were.
        if (!releaseParameterData(true)) return false;
        apd->setHighestRecord(0);
        apd->record(0).binding = {};
        for (int i = 1; i <= ipd->count(); ++i) ipd->record(i).parameterType = 0;
        return true;
      default: return true;
    }
  });
  if (option != SQL_DROP || !succeeded(result)) return result;
  // This destroys the statement, so it has to wait until `call` has released the lock and finished
  // with the diagnostics, and no member may be touched afterwards.
  connection.dropStatement(*this);
  return ReturnCode::kSuccess;
}

ReturnCode BaseStatement::closeCursor() {
  return call(SQL_API_SQLCLOSECURSOR, [&] {
    // Unlike SQL_CLOSE, which accepts a statement without a cursor, this one refuses it with
    // 24000.
    return executionState == ExecutionState::kCursorOpen ? closeOrReset()
                                                         : postFailure(SqlState::k24000);
  });
}

bool BaseStatement::requireClosedCursor() {
  if (executionState != ExecutionState::kCursorOpen) {
    cursorMayBeForgotten_ = false;
    return true;
  }
  return cursorMayBeForgotten_ || connection.uses(Workaround2::kCloseOpenCursor)
             ? closeOrReset()
             : postFailure(SqlState::k24000);
}

bool BaseStatement::transactionEnded(uint32_t behavior) {
  const HandleLock held = lock();
  if (executionState == ExecutionState::kAllocated) return true;
  if (behavior == SQL_CB_DELETE) {
    // The data source has dropped the prepared statement. Normally nothing is left to keep; with
    // the workaround the statement stays prepared for the application, and `planLost_` records
    // that the driver's part is gone.
    if (!connection.uses(Workaround::kReprepareAfterCommit)) return resetForExecute();
    planLost_ = true;
  }
  return closeOrReset();
}

bool BaseStatement::closeOrReset() {
  // Only a prepared statement has something to return to. A direct or catalog execution goes all
  // the way back to kAllocated.
  return statementKind == StatementKind::kPrepared ? closeResult() : resetForExecute();
}

bool BaseStatement::closeResult() {
  if (!closes([&] { return unlockCurrentRow() && closeDriverCursor(); })) return false;
  // Set as soon as the driver's cursor is gone, so that a failure in `abandonWork` doesn't leave a
  // state that claims an open cursor.
  executionState = ExecutionState::kPrepared;
  return closes([&] { return abandonWork(); });
}

bool BaseStatement::resetForExecute(bool dropping) {
  // If the driver cannot let go, the framework's state stays untouched and the reset can be tried
  // again.
  if (!closes([&] {
        return unlockCurrentRow() && releaseParameterData(false) && closeDriverResult(dropping);
      }))
    return false;
  statementKind = StatementKind::kNone;
  executionState = ExecutionState::kAllocated;
  sqlText.clear();
  forUpdate = hasReturnValue = executeAgain = volatileResult = bufferedColumns_ = false;
  parameterCount = hiddenColumnCount = 0;
  cursorRowCount = 0;
  positioned_.reset();
  resultObject.reset();
  resetResultColumns();
  return closes([&] { return abandonWork(); });
}

// What both ways of closing do to a cursor and to work that is half done.
bool BaseStatement::abandonWork() {
  asyncPending = cursorMayBeForgotten_ = false;
  cutColumns.clear();
  rowCache_.reset();
  lastRow_.reset();
  extendedStatus_.reset();
  rowsetStart = kBeforeFirst;
  progress = {};
  rowOperations_.abandon();
  dropChildStatement();
  dataAtExecution_.dropCollectedValues();
  // A saved value of 0 means there is nothing to restore. The exchange clears it, so a later
  // closing cannot overwrite what the application has set since.
  if (attributes.savedConcurrency)
    attributes.concurrency = std::exchange(attributes.savedConcurrency, 0);
  // Last, so that everything above is cleared even when this fails.
  return resumeAutocommit();
}

void BaseStatement::dropChildStatement() {
  // The child is taken out under `cancelLock_` but reset after its release, so no cancel can reach
  // it and none has to wait for the driver. Its result is ignored because it is destroyed right
  // after.
  if (childStatement_) static_cast<void>(exchangeChildStatement(nullptr)->resetForExecute(true));
}

std::unique_ptr<BaseStatement> BaseStatement::exchangeChildStatement(
    std::unique_ptr<BaseStatement> child) {
  const std::lock_guard held(cancelLock_);
  // A cancel that came before there was a child is copied to it, and under the lock none can slip
  // in between.
  if (child) child->cancelRequested = cancelRequested.load();
  return std::exchange(childStatement_, std::move(child));
}

// ---- Cursor names ----

void BaseStatement::generateCursorName() {
  const BaseStatement* address = this;
  std::u16string name = u"SQL_CUR";
  // The address tells live statements apart. With pointers of 8 bytes the name has 7 + 16 = 23
  // characters, and the digits start at index 7.
  name.resize(name.size() + 2 * sizeof address);
  kvHexify(&name[name.size() - 2 * sizeof address], &address, sizeof address);
  connection.assignCursorName(*this, name);
}

ReturnCode BaseStatement::getCursorName(BaseOutString name) {
  return call(SQL_API_SQLGETCURSORNAME, [&] {
    if (cursorName.empty()) return postFailure(SqlState::kHY015);
    name.setText(cursorName);
    return true;
  });
}

ReturnCode BaseStatement::setCursorName(BaseInStringW name) {
  return call(SQL_API_SQLSETCURSORNAME, [&] {
    if (name.empty()) return postFailure(SqlState::kHY090);
    const auto longest = connection.infoNumber(SQL_MAX_CURSOR_NAME_LEN);
    if (!longest) return false;
    // A limit of 0 means that there is none. The two prefixes are kept for generated names, so an
    // application cannot take one of those.
    const bool acceptable = (*longest == 0 || name.size() <= *longest) &&
                            !name.starts_with(u"SQLCUR") && !name.starts_with(u"SQL_CUR");
    // A refusal by the connection gets the same 34000 as a name of unacceptable form.
    return (acceptable && connection.assignCursorName(*this, name)) ||
           postFailure(SqlState::k34000);
  });
}

// ---- The hooks' default bodies. A failure without a record is reported as HY000. ----

std::unique_ptr<BaseIRD> BaseStatement::createIRD() { return std::make_unique<BaseIRD>(*this); }
std::unique_ptr<BaseIPD> BaseStatement::createIPD() { return std::make_unique<BaseIPD>(*this); }
std::unique_ptr<BaseCofC> BaseStatement::createCofC() { return std::make_unique<BaseCofC>(*this); }
// A driver overrides whichever of these two fits its `wideDriverHooks`.
bool BaseStatement::prepareText(BaseSqlStringW&) { return false; }
bool BaseStatement::prepareParsed(BaseSqlString&) { return false; }
bool BaseStatement::columnAttributeHook(SQLUSMALLINT, SQLUSMALLINT, BaseOutString&, SQLLEN*) {
  return postFailure(SqlState::kHY091);
}
// These are reached when a cursor's attributes promise row changes by the driver but the driver
// has no such hook.
bool BaseStatement::deleteRow() { return postFailure(SqlState::kHYC00); }
bool BaseStatement::beginRowUpdate() { return postFailure(SqlState::kHYC00); }
bool BaseStatement::beginRowAdd() { return postFailure(SqlState::kHYC00); }
bool BaseStatement::setRowColumn(SQLUSMALLINT, const RowValue&) {
  return postFailure(SqlState::kHYC00);
}
bool BaseStatement::completeRowUpdate() { return postFailure(SqlState::kHYC00); }
bool BaseStatement::completeRowAdd() { return postFailure(SqlState::kHYC00); }

}  // namespace odbc
