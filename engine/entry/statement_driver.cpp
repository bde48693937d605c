/*
 * Plans a statement's text, executes it and hands out its rows one at a time. The path leads from
 * prepare over setParameter to openCursor or execute, and on through startExecution, tryExecution
 * and runOnce, the first two of which repeat what can be repeated; fetch then reads until close.
 * While execution_ is set, an execution is open, and endExecution is where it ends: there the
 * values are dropped and, under autocommit, a change is committed or rolled back. Two flags steer
 * the repeating: hasOutdatedPlan asks for a new plan, wasOvertaken for another attempt with the
 * same one.
 */
#include "engine/entry/statement_driver.h"

#include <thread>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/catalog/schema_database.h"
#include "engine/entry/connection_driver.h"
#include "engine/entry/refusals.h"
#include "engine/entry/transactions.h"
#include "engine/provider/capabilities.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

constexpr unsigned kStep = TM_CALL | TM_INFORMATION;
constexpr char kNotPrepared[] = "Statement has not been prepared.";

[[noreturn]] void failForCallOrder(const char* reason) {
  TRACE(TM_WARNING, "sqldrv_open_cursor() %s", reason);
  failWithText(Message::General, reason);
}

const char* description(ResultState state) {
  switch (state) {
    case ResultState::kPending: return "partial result set";
    case ResultState::kOnDisk: return "the entire result set (Result cached to disk)";
    case ResultState::kMoreResultSets:
      return "the entire result set (More ResultSets are available)";
    default: return "the entire result set";
  }
}

// Relies on the order of the enumerators: whatever stands between these two counts.
bool worksOnRows(const SqlStmtNode& query) {
  return query.type >= DAM_SELECT && query.type <= DAM_SELECT_FOR_UPDATE;
}

// Gives a tree for the next use, keeping the pages of the last.
XmTree* emptied(XmTree*& child, XmTree& parent) {
  // `child` is the caller's own pointer, so the first call stores the new tree there. Later calls
  // reset that tree, and all that pointed into it is void.
  if (child) child->reset();
  return child ? child : child = parent.newChild();
}

}  // namespace

void StatementDriver::prepare(std::u16string_view sql) {
  TRACE(kStep, "sqldrv_prepare_stmt() called with statmemt (%ls).", maskStatement(sql));
  TRACE(kStep, "sqldrv_prepare_stmt() Query Length:%d", sql.size());
  ConnectionDriver::of(connection).requireConnected();
  // These two come first because close still reads `query`, which is cleared below, and the tree
  // behind it is emptied.
  endSeries();
  close();
  prepared_ = false;
  query = nullptr;
  // Without operand types, setParameter converts each value at once instead of leaving that to
  // bindAll.
  operandTypes.clear();
  // The markers and the result's description point into the old tree, so both let go of it before
  // it is emptied.
  parameters.collect(nullptr);
  describeResult(nullptr, 0);
  text = sql;
  emptied(queryTree, tree);
  try {
    plan();
    parameters.collect(query);
  } catch (...) {
    TRACE(TM_ERROR, "sqldrv_prepare_stmt() Error parsing the query");
    // The parser has said where; this says what.
    if (!query && !currentErrors().empty()) addError(Message::SyntaxError);
    // The plan may have been made before collecting its markers failed. Nothing of it may stay.
    query = nullptr;
    throw;
  }
  prepared_ = true;
  describeResult(query->resultTable, query->resultColumnCount);
  TRACE(TM_INFORMATION,
        "sqldrv_prepare_stmt() Query is parsed successfully. Result Column Count = %d",
        columnCount_);
}

void StatementDriver::declareCursor(std::string_view name) {
  TRACE(TM_CALL, "sqldrv_declare_cursor() called.");
  // The flag alone counts. A second declaration leaves a line in the trace and is no error.
  if (std::exchange(cursorDeclared_, true)) {
    TRACE(TM_DETAIL, "sqldrv_declare_cursor () Warning: Statement already declared as cursor %s.",
          name);
  }
}

bool StatementDriver::setParameter(int index, bool isNull, const void* data, XoType type,
                                   int64_t bytes) {
  // An open cursor still reads the markers.
  endExecution();
  // What the first attempt records is dropped if a second one follows, but errors from before this
  // call stay.
  const size_t earlierErrors = currentErrors().size();
  const auto set = [&] {
    return parameters.set(index, isNull, data, type, bytes, operandTypes.empty());
  };
  // The marker may stand for a column that has another type by now.
  std::u16string changed;
  // Asked only after a failure, as a value that fits needs no look at the tables. What is found
  // stays in `changed` for planAgain.
  const auto isOutdated = [&] { return prepared_ && !(changed = findChangedTable()).empty(); };
  try {
    if (set()) return true;
    if (!isOutdated()) return false;
  } catch (const Failure&) {
    if (!isOutdated()) throw;
  }
  // The list may have become shorter meanwhile. Without the minimum, resize would fill it up with
  // blank errors.
  currentErrors().resize(std::min(earlierErrors, currentErrors().size()));
  planAgain({}, changed);
  return set();
}

void StatementDriver::requireReady() {
  parameters.checkParametersAreSet();
  planForOperands();
}

// A connection has no transaction after its provider has failed to roll one back, or to begin the
// next. The next execution tries again.
void StatementDriver::resumeTransactions() {
  const Transaction& transaction = connection.transaction;
  if (!transaction.active && !transaction.enlisted()) startTransaction(connection);
}

// Only for statements without subqueries, which would read the files as they were before the
// series. An INSERT has to be of one row, so that a failed execution leaves nothing in the shared
// change.
void StatementDriver::beginSeries() {
  startClock();
  // One deadline holds for the whole series. While it is set, runOnce checks the time before each
  // execution, however short.
  seriesDeadline = std::exchange(deadline, 0);
  sharesChange_ = false;
  if (!prepared_ || !takesDirectRoad(connection) || isOnSystemTable(*query)) return;
  if (query->type == DAM_INSERT) {
    const SqlStmtNode* values = query->source;
    // The source itself is the one statement that may be found. VALUES (1), (2) fails by its two
    // rows, VALUES ((SELECT ...)) by its second statement.
    sharesChange_ = values && values->type == DAM_TABLE && values->rows.size() == 1 &&
                    nodesOf<SqlStmtNode>(query->source).size() == 1;
  } else if (query->type == DAM_UPDATE || query->type == DAM_DELETE) {
    sharesChange_ = query->where && nodesOf<SqlStmtNode>(query).size() == 1;
  }
}

void StatementDriver::endSeries() {
  seriesDeadline = 0;
  sharesChange_ = false;
  // The member is empty before the commit begins, so a commit that fails can't be tried again by a
  // later call.
  if (const auto change = std::move(sharedChange_)) change->commit();
}

// Who executes a text again may have no way to prepare it again, as in pyodbc. So if a table has
// been made anew, the statement is planned again, once, and has the same parameters.
ResultState StatementDriver::startExecution() {
  // A failed attempt closes the statement, which also forgets the declaration. It is put back
  // before the second attempt.
  const bool isDeclared = cursorDeclared_;
  // A series has changes to lose once it has begun.
  const bool canRepeat = !sharedChange_;
  ResultState state{};
  const auto isOutdated = [&] { return hasOutdatedPlan && canRepeat; };
  if (succeedsQuietly([&] { state = tryExecution(); }, isOutdated)) return state;
  // Nothing was shared before the first attempt, or it wouldn't be repeated. So this drops only
  // what that attempt itself began.
  sharedChange_.reset();
  try {
    startClock();
    planForChangedTable();
    planForOperands();
  } catch (...) {
    // endExecution has kept the values for a second attempt, which now won't come.
    parameters.reset();
    throw;
  }
  cursorDeclared_ = isDeclared;
  return tryExecution();
}

// Of several changes that have read the same rows, a database lets all but one fail. These start
// anew, for as long as they would wait for a lock.
ResultState StatementDriver::tryExecution() {
  constexpr int64_t kMostMilliseconds = 100'000, kLongestPause = 50;
  // Cleared once, not for each attempt, so a cancel that comes between two attempts still counts.
  clearCancel();
  startClock();
  const int64_t limit = deadline, last = coarseMilliseconds() + kMostMilliseconds;
  // The pauses are 1, 2, 4, 8, 16, 32 and then 50 milliseconds each.
  int64_t pause = 1;
  const auto mayRepeat = [&] {
    const bool isLate = coarseMilliseconds() > last;
    // endExecution keeps the values of an execution that was overtaken. When no attempt follows,
    // they have to go here.
    if (wasOvertaken && isLate) parameters.reset();
    return wasOvertaken && !isLate;
  };
  ResultState state{};
  for (repeats = 0; !succeedsQuietly([&] { state = runOnce(); }, mayRepeat); ++repeats) {
    std::this_thread::sleep_for(std::chrono::milliseconds(pause));
    pause = std::min(2 * pause, kLongestPause);
    // Closing the failed attempt has set the deadline to 0. The attempts share one limit, so the
    // first one's is put back.
    deadline = limit;
  }
  return state;
}

ResultState StatementDriver::runOnce() {
  hasOutdatedPlan = false;
  resumeTransactions();
  emptied(executionTree, tree);
  // Set before the try block, as close does nothing without an execution and the handler below
  // counts on it to clean up.
  execution_ = &executeStatement(*this);
  try {
    // `checkAbort` may never look at the clock in an execution that is short.
    if (std::exchange(wasOvertaken, false) || seriesDeadline) checkCancelAndTimeout();
    if (worksOnRows(*query)) requireSameDefinitions(*this);
    if (connection.distribution && !runsAtOnce) {
      if (const std::u16string changed = findChangedTable(); !changed.empty()) {
        // Has to be set before the failure is thrown: endExecution then keeps the values, and
        // startExecution plans again.
        hasOutdatedPlan = true;
        failForChangedDefinition(changed);
      }
    }
    // Made by the first execution of a series and used by the following ones until endSeries
    // commits it.
    if (sharesChange_ && !sharedChange_) sharedChange_ = std::make_unique<StoreChange>(*this);
    const ResultState state = execution_->open();
    pauseClock();
    return state;
  } catch (...) {
    TRACE(TM_ERROR, needsCursor() ? "sqldrv_open_cursor() Error opening the cursor."
                                  : "sqldrv_execute_stmt() Error executing query");
    // endExecution, called by close below, reads this to decide on a rollback.
    executionFailed_ = true;
    // Another database may have lost a column since it was planned for.
    if (connection.distribution &&
        std::ranges::count(currentErrors(), sqlStateOf(Message::ColumnNotFound),
                           &DamError::sqlState))
      hasOutdatedPlan |= !findChangedTable(true).empty();
    // A failure to close must not take the place of the one that is rethrown.
    guarded([&] { close(); });
    throw;
  }
}

// Ends the execution but, unlike close, leaves the cursor declared, so openCursor can be called
// again. A failure to close is only noted at first, so that the cleaning up is completed before it
// is thrown.
void StatementDriver::endExecution() {
  if (!execution_) return;
  row_ = pendingOutputRow_ = nullptr;
  deadline = 0;
  bool ended = succeeds([&] { execution_->close(); });
  execution_ = nullptr;
  executionTree->reset();
  // Both flags mean that another attempt may follow, which needs the same values.
  if (!hasOutdatedPlan && !wasOvertaken) parameters.reset();
  // openOutputCursor may have put the output parameters in place of the result.
  describeResult(query->resultTable, query->resultColumnCount);

  // Under autocommit, a change that has failed, or can't be closed or committed, is rolled back.
  const bool failed = std::exchange(executionFailed_, false);
  const Transaction& transaction = connection.transaction;
  if (!query->isQuery() && transaction.autocommit && !transaction.enlisted()) {
    if (ended && !failed) ended = succeeds([&] { commit(connection); });
    // Also reached when the commit above has failed, if that left the transaction active.
    if ((!ended || failed) && transaction.active) rollback(connection);
  }
  // An execution that failed but closed well doesn't throw here, since its own error has already
  // been thrown.
  if (!ended) throw Failure{};
}

int64_t StatementDriver::openCursor() {
  TRACE(kStep, "sqldrv_open_cursor() called.");
  endExecution();
  if (!prepared_) failForCallOrder(kNotPrepared);
  if (!needsCursor()) return execute();
  requireReady();
  if (!cursorDeclared_) failForCallOrder("Statement has no cursor declared.");
  return beginResult(startExecution());
}

int64_t StatementDriver::execute() {
  TRACE(kStep, "sqldrv_execute_stmt() called.");
  endExecution();
  if (!prepared_) {
    TRACE(TM_ERROR, "sqldrv_execute_stmt() ERROR: The statement hasn't been prepared.");
    failWithText(Message::General, kNotPrepared);
  }
  requireReady();
  if (query->isQuery()) failInStep("sqldrv_execute_stmt", "Invalid SQL statement type.");
  startExecution();
  // Read before close, which ends the execution that knows it. close may still throw, as it
  // commits under autocommit.
  const int64_t rows = execution_->rowCount();
  close();
  TRACE(TM_INFORMATION, "sqldrv_execute_stmt() Query executed successfully. Rows Affected = %d",
        rows);
  return rows;
}

int64_t StatementDriver::beginResult(ResultState state) {
  const int64_t rows = execution_->rowCount();
  TRACE(TM_INFORMATION,
        "sqldrv_open_cursor() Query executed successfully. IP has returned %s. NumResRows=%d",
        description(state), rows);
  describeResult(query->resultTable, query->resultColumnCount);
  row_ = pendingOutputRow_ = nullptr;
  rowsReturned_ = rowsInBlock_ = 0;
  atEnd_ = false;
  // The smaller limit wins: with maxRows 100, TOP 10 gives 10 rows and TOP 500 gives 100. Each
  // result set counts anew.
  rowLimit_ = maxRows > 0 ? maxRows : INT64_MAX;
  // A member of a UNION has applied its own.
  if (query->top != kNotSet && query->top <= rowLimit_ && !query->nextUnion) {
    TRACE(TM_INFORMATION, "sqldrv_open_cursor() SELECT TOP %d rows will be applied", query->top);
    rowLimit_ = query->top;
  }
  return rows;
}

void StatementDriver::describeResult(const SqlResultTable* table, int columns) {
  result_ = table;
  // Of five output columns, `columns` 3 describes three and INT32_MAX all five. Without a table
  // there are none.
  columnCount_ = table ? std::min<int>(columns, std::ssize(table->outputColumns)) : 0;
}

std::optional<int64_t> StatementDriver::openNextResultSet() {
  TRACE(kStep, "sqldrv_open_next_cursor() called.");
  row_ = nullptr;
  startClock();
  try {
    execution_->skipRestOfResultSet();
    if (!execution_->hasNextResultSet()) {
      deadline = 0;
      // The execution stays open, so openOutputCursor can still ask it for the output row.
      atEnd_ = true;
      return std::nullopt;
    }
    const ResultState state = execution_->openNextResultSet();
    pauseClock();
    return beginResult(state);
  } catch (...) {
    TRACE(TM_ERROR, "sqldrv_open_next_cursor() Error opening the cursor.");
    executionFailed_ = true;
    guarded([&] { close(); });
    throw;
  }
}

bool StatementDriver::hasOutputValues() const {
  return prepared_ && query->resultTable && query->resultTable->outputParameters;
}

// One entry for the return value and each output, in the order of the procedure's columns: the
// marker's number from 1, or 0 where no marker stands. For ? = p(5, ?) with an input and an
// output, these are 1 and 2.
std::vector<int32_t> StatementDriver::outputMarkers() const {
  std::vector<int32_t> markers;
  if (!hasOutputValues()) return markers;
  const auto add = [&](const SqlValNode* marker) {
    markers.push_back(marker ? marker->param.number + 1 : 0);
  };
  // Index into the call's arguments. Inputs and outputs advance it, the return value doesn't, as
  // it isn't among them.
  int arguments = 0;
  for (const SqlColNode* column : query->procedure->columns) {
    if (column->columnType == kProcReturnValue) add(query->procedure->returnValue);
    if (column->columnType == kProcInput) ++arguments;
    if (column->columnType != kProcOutput) continue;
    const SqlValExp& argument = *query->setRow[arguments++]->value;
    add(argument.holds(SqlValType::kParam) ? argument.value : nullptr);
  }
  return markers;
}

void StatementDriver::openOutputCursor() {
  TRACE(kStep, "sqldrv_open_output_cursor() called.");
  pendingOutputRow_ = execution_ ? execution_->outputRow() : nullptr;
  if (!pendingOutputRow_) {
    failWithText(Message::General, "The procedure has not returned its output values.");
  }
  row_ = nullptr;
  // Once the pending row is out, fetch reports the end without asking the execution for more.
  atEnd_ = true;
  describeResult(query->resultTable->outputParameters, INT32_MAX);  // all its columns
}

int StatementDriver::fetch() {
  TRACE(TM_CALL, "sqldrv_fetch_row() called.");
  if (!execution_) failInStep("sqldrv_fetch_row", "Cursor is not open.");
  rowMemory_.reset();
  // Handed out once, and before the checks below, so neither a reached limit nor an earlier
  // failure holds it back.
  if ((row_ = std::exchange(pendingOutputRow_, nullptr))) {
    TRACE(TM_DETAIL, "sqldrv_fetch_row() Returning output row.");
    return LFDS_SUCCESS;
  }
  if (executionFailed_) failInStep("sqldrv_fetch_row", "Invalid cursor state.");
  // Comes before the check of the block. With a limit of 2 and blocks of 2, the third call returns
  // LFDS_NO_DATA, not LFDS_END_OF_BLOCK.
  if (rowsReturned_ >= rowLimit_) {
    TRACE(TM_INFORMATION, "sqldrv_fetch_row() Reached limit of result set after returning:%d rows",
          rowsReturned_);
    return LFDS_NO_DATA;
  }
  if (!atEnd_ && rowsInBlock_ > 0 && rowsInBlock_ >= fetchBlockSize) {
    TRACE(TM_DETAIL, "sqldrv_fetch_row() Reached end of rows in current buffer");
    // The end of a block is told once, without a row. With blocks of 2, the third call tells it
    // and the fourth returns the third row.
    rowsInBlock_ = 0;
    return LFDS_END_OF_BLOCK;
  }
  try {
    if (!atEnd_) row_ = execution_->nextRow();
  } catch (...) {
    TRACE(TM_ERROR, "sqldrv_fetch_row() Error fetching result set");
    // The cursor stays open, but further fetches are refused until endExecution clears the flag.
    executionFailed_ = true;
    throw;
  }
  if (!row_) {
    TRACE(atEnd_ ? TM_DETAIL : TM_INFORMATION,
          hasOutputValues() && result_ == query->resultTable->outputParameters
              ? "sqldrv_fetch_row() Reached end of output result set."
              : "sqldrv_fetch_row() Reached end of result set");
    atEnd_ = true;
    return LFDS_NO_DATA;
  }
  if (++rowsReturned_ == rowLimit_) {
    TRACE(TM_INFORMATION, "sqldrv_fetch_row() Marked limit of result set%s.",
          rowLimit_ == maxRows ? "" : " based on TOP clause");
  }
  if (++rowsInBlock_ == fetchBlockSize)
    TRACE(TM_INFORMATION, "sqldrv_fetch_row() Marked Result Buffer full in FetchBlock mode.");
  return LFDS_SUCCESS;
}

void StatementDriver::closeCursor() {
  TRACE(TM_CALL, "sqldrv_close_cursor() called.");
  // Without a cursor to need, closing twice does no harm: close then returns at once.
  if (!execution_ && needsCursor()) failInStep("sqldrv_close_cursor", "Cursor is not open.");
  close();
  TRACE(TM_DETAIL, "sqldrv_close_cursor() Result set closed successfully");
}

void StatementDriver::close() {
  if (!execution_) return;
  // Cleared first, because endExecution may throw.
  cursorDeclared_ = false;
  endExecution();
}

void StatementDriver::abandon() noexcept {
  // Each step is guarded by itself, so a series that can't be committed doesn't keep the execution
  // from being closed.
  guarded([&] { endSeries(); });
  guarded([&] { close(); });
  prepared_ = false;
}

void StatementDriver::cancel() {
  traceFromAnotherThread(connection.context, TM_CALL,
                         [] { TRACE(TM_CALL, "sqldrv_cancel() called."); });
  if (!connection.settings().config.cancelSupport) return;
  traceFromAnotherThread(connection.context, TM_INFORMATION, [&] {
    TRACE(TM_INFORMATION, "Statement:0x%lx is being marked for Cancel.", this);
  });
  // Nothing is interrupted here. The executing thread finds the flag at its next check, and one
  // set before an execution starts is cleared by tryExecution.
  cancelled = true;
}
void StatementDriver::clearCancel() {
  // Reads and clears in one step, as another thread may set the flag at the same moment.
  if (cancelled.exchange(false))
    TRACE(TM_INFORMATION, "Statement:0x%lx has been cleared of Cancel.", this);
}

}  // namespace engine
