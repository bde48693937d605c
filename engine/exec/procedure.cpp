/*
 * Runs a CALL statement: it evaluates the arguments, enters the provider's procedure entry and
 * gives out the rows that come back, one buffered block at a time. open() and openNextResultSet()
 * both lead to openResultSet(), whose call makes the provider send its rows to add(). While the
 * provider's last status is DAM_RESULT_PENDING, fetchBlock() replaces the used block with the
 * next. That status also decides whether close() still has to send CLOSE.
 */
#include "engine/exec/procedure.h"

#include "engine/base/trace.h"
#include "engine/exec/fetch_blocks.h"
#include "engine/exec/query.h"
#include "engine/provider/calls.h"
#include "engine/validate/validate.h"

namespace engine {
namespace {

// What the dynamic entry is asked for, beside FETCH and CLOSE.
enum : int { kDescribeResult = 1, kProduceResult = 2 };

// A call may describe or drop result columns. That lasts for one execution: the prepared statement
// gets its own description back.
class ProcedureExecution final : public Execution, private RowSink {
 public:
  explicit ProcedureExecution(DamStmt& statement)
      : statement_(statement),
        tree_(*statement.executionTree),
        call_(*statement.query),
        procedure_(*call_.procedure),
        preparedColumns_(procedure_.columns),
        preparedTable_(call_.resultTable),
        nested_(statement),
        run_(call_) {
    procedure_.columns.reserve(tree_, 0);
    run_.sendRowsTo(this);
  }

  // The exclusion marks sit on the column nodes themselves, so putting back the old list and table
  // would not undo them; they are cleared separately.
  ~ProcedureExecution() override {
    readmitColumns();
    procedure_.columns = preparedColumns_;
    call_.resultTable = preparedTable_;
    call_.resultColumnCount = static_cast<int>(preparedTable_->outputSlots.size());
  }

  // Nested queries run before the arguments are evaluated, since an argument may use their
  // results.
  ResultState open() override {
    nested_.runAhead(call_);
    run_.setInputRows({arguments()});
    if (isDynamic()) {
      callProviderDynamicProcedure(statement_, call_, kDescribeResult, &rowsAffected_);
      status_ = DAM_MORE_RESULT_SETS;  // from here on the provider is owed a CLOSE
    }
    return openResultSet();
  }

  // With result columns this is the size of the block now in the buffer, otherwise the count that
  // the provider reported.
  int64_t rowCount() const override {
    return call_.resultColumnCount ? rows_->size() : rowsAffected_;
  }

  const SqlRow* nextRow() override {
    return nextRowOfBlocks(
        statement_, [&] { return rows_->next(); }, [&] { return status_ == DAM_RESULT_PENDING; },
        [&] { fetchBlock(); });
  }

  // A pending provider counts as having another result set only while fewer were opened than
  // declared: with 3 declared, true after the first or second, false after the third.
  bool hasNextResultSet() const override {
    return status_ == DAM_MORE_RESULT_SETS ||
           (status_ == DAM_RESULT_PENDING && resultSetsOpened_ < procedure_.resultSetCount);
  }
  // Each fetch clears the block before it, so the remaining rows are dropped unread.
  void skipRestOfResultSet() override {
    while (status_ == DAM_RESULT_PENDING) fetchBlock();
  }
  ResultState openNextResultSet() override {
    TRACE(TM_CALL, "dam_execute_next_stmt() called.");
    return openResultSet();
  }
  const SqlRow* outputRow() const override { return run_.outputRow(); }

  // CLOSE goes through enter() and not callProvider(), because rows_ may not exist yet if opening
  // failed early. A failure is held back until the status is reset and the nested queries are
  // closed; a second close() then sends nothing.
  void close() override {
    const bool closed = status_ == DAM_SUCCESS || succeeds([&] { enter(DAM_CLOSE); });
    status_ = DAM_SUCCESS;
    nested_.close();
    if (!closed) throw Failure{};
  }

 private:
  // A procedure with several result sets has each described when its turn comes.
  bool isDynamic() const { return procedure_.resultSetCount > 1; }

  // One value for each item of the SET row, in its order. An output parameter goes in as a null of
  // its own type, and its expression is not evaluated.
  std::span<Value> arguments() {
    const std::span<Value> values = tree_.makeArray<Value>(call_.setRow.size());
    for (int i = 0; i < call_.setRow.size(); ++i) {
      const SqlColNode& parameter = *call_.setRow[i]->column;
      values[i] = parameter.columnType == kProcOutput
                      ? Value::null(parameter.type.code)
                      : checkedValue(nested_.evaluator(), parameter, *call_.setRow[i]->value);
    }
    return values;
  }

  ResultState openResultSet() {
    ++resultSetsOpened_;
    // Kept in a variable because the readmission has to happen even for a dynamic procedure, where
    // the test below would skip it.
    const bool readmitted = readmitColumns();
    if (isDynamic()) describeNextResultSet(statement_, tree_, call_);
    if (isDynamic() || readmitted) updateProcedureResultTable(tree_, call_);
    const SqlResultTable& table = *call_.resultTable;
    // The buffer takes its layout from the table, so it is made after the table is up to date and
    // before the provider can send a row.
    rows_.emplace(statement_.connection, table, slotRange(0, table.slotCount),
                  MemoryLimit::of(statement_.connection.cacheOptions));
    firstRow_ = true;
    run_.callTree().reset();
    callProvider(isDynamic() ? int{kProduceResult} : int{DAM_CALL});
    // Dropped columns are known only after the call, so the table is built again without them.
    if (!excluded_.empty()) updateProcedureResultTable(tree_, call_);
    // If the call gave no rows, the first row of a later block must not drop columns any more, as
    // the table is settled by now.
    firstRow_ = false;
    // The provider's statuses have the numbers of ResultState.
    return status_ == DAM_SUCCESS && rows_->onDisk() ? ResultState::kOnDisk
                                                     : static_cast<ResultState>(status_);
  }

  void fetchBlock() {
    checkQueryAbort(statement_);
    rows_->clear();
    callProvider(DAM_FETCH);
    traceFetchedBlock(static_cast<ResultState>(status_), rows_->size());
  }

  int enter(int type) {
    return (isDynamic() ? callProviderDynamicProcedure : callProviderProcedure)(
        statement_, call_, type, &rowsAffected_);
  }

  // The block tree is emptied before the provider is entered, so nothing from the previous block
  // may be used after this.
  void callProvider(int type) {
    status_ = DAM_SUCCESS;  // a provider that fails holds nothing
    run_.blockTree().reset();
    status_ = enter(type);
    rows_->finish();
  }

  // The provider drops a column by leaving it out of the first row.
  void add(const SqlRow& row) override {
    // Only the first row of a result set is looked at: if its slots are 7, empty, 'x', the column
    // of slot 1 is excluded. An empty slot in a later row excludes nothing.
    for (int slot = 0; firstRow_ && slot < row.slotCount; ++slot) {
      if (!row[slot].isEmpty()) continue;
      SqlColNode* column = excluded_.emplace_back(row.layout->slotColumns[slot]);
      TRACE(TM_DETAIL,
            "dam_update_proc_result_info() Value for column:%s has been excluded from result set.",
            column->name);
      column->usage = kExcludedFromResult;
    }
    firstRow_ = false;
    // There is no buffer before the first result set is opened; a row sent earlier is ignored.
    if (rows_) rows_->add(row);
  }

  // Returns whether there was anything to readmit. The list is emptied too, so a repeated call
  // changes nothing.
  bool readmitColumns() {
    for (SqlColNode* column : excluded_) column->usage = kUsedInResult;
    return !std::exchange(excluded_, {}).empty();
  }

  DamStmt& statement_;
  XmTree& tree_;
  SqlStmtNode& call_;
  SqlProcCall& procedure_;
  const SqlColList preparedColumns_;
  SqlResultTable* const preparedTable_;
  NestedQueries nested_;
  ProviderRun run_;

  int status_ = DAM_SUCCESS;
  int resultSetsOpened_ = 0;
  int64_t rowsAffected_ = 0;
  std::optional<RowBuffer> rows_;
  bool firstRow_ = false;
  std::vector<SqlColNode*> excluded_;
};

}  // namespace

// The expression is evaluated without a row. Its result may lie in scratch memory that ends with
// the scope, hence the copy into the execution's tree first.
Value checkedValue(Evaluator& evaluator, const SqlColNode& column, const SqlValExp& exp) {
  XmTree& tree = *evaluator.statement().executionTree;
  const Arena::Scope scope(evaluator.scratch());
  return valueForColumn(evaluator.statement().connection, tree, column,
                        copyValue(evaluator.evaluate(exp, nullptr), tree));
}

// The object belongs to the execution tree, and the provider is not called before open().
Execution& executeProcedureStatement(DamStmt& statement) {
  TRACE(TM_CALL, "dam_execute_proc_stmt() called.");
  return *statement.executionTree->make<ProcedureExecution>(statement);
}

}  // namespace engine
