/*
 * Calls a procedure in a remote database and gives its result sets to the engine block by block.
 * open() computes the arguments, sends the call and opens the first result set. For each result
 * set, describe() rewrites the column list and result table of the statement's node, and
 * fetchBlock() then fills the row buffer by way of add(). The flags `pending_` and `hasNext_`
 * carry the progress between these calls and decide the state that is reported.
 */
#include "engine/distributed/remote_call.h"

#include "engine/base/trace.h"
#include "engine/distributed/database_call.h"
#include "engine/distributed/sql_writer.h"
#include "engine/exec/fetch_blocks.h"
#include "engine/exec/procedure.h"
#include "engine/exec/query.h"
#include "engine/tree/factory.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

class RemoteCall final : public Execution, private RowSink {
 public:
  RemoteCall(DamStmt& statement, const Location& location)
      : statement_(statement),
        tree_(*statement.executionTree),
        node_(*statement.query),
        location_(location),
        preparedColumns_(node_.procedure->columns),
        preparedTable_(node_.resultTable),
        nested_(statement),
        call_(node_, *this) {}

  // Each describe() has overwritten these parts of the node, so what was prepared is put back for
  // whoever uses the node next.
  ~RemoteCall() override {
    node_.procedure->columns = preparedColumns_;
    node_.resultTable = preparedTable_;
    node_.resultColumnCount = std::ssize(preparedTable_->outputSlots);
  }

  ResultState open() override {
    if (preparedTable_->outputParameters) {
      failWithState("HYC00", "Output parameters of a database's procedure are not supported.");
    }
    DamDqpDatabase& database =
        DistributedConnection::of(statement_).connectedDatabase(location_.database);
    // All arguments are computed before the call is sent, so one that fails leaves the procedure
    // unexecuted.
    for (const SqlUpdateSet* argument : node_.setRow) {
      const Value value = checkedValue(nested_.evaluator(), *argument->column, *argument->value);
      call_.parameters.push_back(flatten(value, arguments_));
    }
    // The text holds only markers: two arguments give {CALL name(?, ?)}, with the name quoted, and
    // none give empty parentheses. The values travel in `call_.parameters`, in the order of
    // `setRow`.
    call_.text = formatCallStatement(database, location_, node_.setRow.size());
    TRACE(TM_INFORMATION, "Database:%s is being called to execute Stored Procedure:[%s]",
          database.name, call_.text);
    announceText(database, call_.text);
    TRACE(TM_INFORMATION, "damdqp_call_db_ip_proc() Calling DB IP proc function for Proc:%s",
          location_.name);
    // Whatever it changes is committed, also if the call fails after that.
    Transaction& transaction = statement_.connection.transaction;
    // Set before the call, since a throw would skip it afterwards. The |= keeps what an earlier
    // statement has set.
    transaction.hasWrittenThrough |= !transaction.autocommit;
    result_ = database.provider->procedure(call_);
    return openNextResultSet();
  }

  // Call this only when `pending_` is false and `hasNext_` true: fetchBlock() has then already
  // moved `result_` on to the next set.
  ResultState openNextResultSet() override {
    readResult([&] {
      describe(result_->describe());
      // The buffer is built for the table that describe() has just made, so the two can't change
      // places.
      rows_.emplace(statement_.connection, *node_.resultTable, slotRange(0, call_.columnCount()));
      fetchBlock();
    });
    return state();
  }

  // Counts the current block, not the whole result set, and needs one to have been opened, as
  // `rows_` is empty before.
  int64_t rowCount() const override { return rows_->size(); }

  const SqlRow* nextRow() override {
    return nextRowOfBlocks(
        statement_, [&] { return rows_->next(); }, [&] { return pending_; },
        [&] { fetchNextBlock(); });
  }

  // Until the rest of a result has been read, nobody knows.
  bool hasNextResultSet() const override { return pending_ || hasNext_; }
  // The next result set is asked for only after the last block of this one, so the rest is fetched
  // and dropped.
  void skipRestOfResultSet() override {
    while (pending_) fetchNextBlock();
  }

  void close() override {
    pending_ = hasNext_ = false;
    result_.reset();
    nested_.close();
  }

 private:
  ResultState state() const {
    return pending_   ? ResultState::kPending
           : hasNext_ ? ResultState::kMoreResultSets
                      : ResultState::kComplete;
  }

  // A call that has succeeded must not be told as failed, so a cancel or a time-out doesn't count
  // now. But the driver may have lost the result for it.
  template <class Read>
  void readResult(Read read) {
    if (succeedsQuietly(read, [&] { return statement_.isAskedToStop(); })) return;
    // Run for its error: succeeds() catches the failure, so that the remark can be appended before
    // it is thrown again.
    succeeds([&] { statement_.checkCancelAndTimeout(); });
    currentErrors().back().text +=
        " (It came too late: what the procedure has committed stays so.)";
    throw Failure{};
  }

  void describe(const std::vector<CatalogColumn>& described) {
    SqlColList& columns = node_.procedure->columns = {};
    call_.columns.clear();
    for (const CatalogColumn& each : described) {
      SqlColNode* column = makeColumn(tree_, nullptr, each.name);
      column->type = makeTypeInfo(tree_, each.type, {}, lengthOf(each), each.size, 0, each.scale,
                                  each.nullable);
      column->columnType = kProcResultColumn;
      column->usage = kUsedInResult;
      column->tableNumber = 0;
      // Read before the append, so the first column gets 0, and the slot given to `call_` below is
      // the same number.
      column->columnNumber = columns.size();
      call_.columns.push_back({columns.size(), each.type, each.type, each.size, nullptr});
      columns.append(tree_, column);
    }
    updateProcedureResultTable(tree_, node_);
    call_.takeLayout();
  }

  void fetchNextBlock() {
    // Outside readResult(), so a stop noticed between blocks is reported without the remark about
    // lateness.
    checkQueryAbort(statement_);
    readResult([&] { fetchBlock(); });
  }

  void fetchBlock() {
    rows_->clear();
    pending_ = hasNext_ = false;  // also if it fails
    // A result without columns has no rows to fetch, so the next one is asked for at once.
    pending_ = !call_.columns.empty() && result_->fetch(call_);
    hasNext_ = !pending_ && result_->nextResultSet();
    rows_->finish();
    TRACE(TM_INFORMATION,
          "damdqp_call_db_ip_proc() DB IP proc function finished processing. Return status=%d. "
          "ResultRows=%d",
          state(), rows_->size());
  }

  void add(const SqlRow& row) override { rows_->add(row); }

  DamStmt& statement_;
  XmTree& tree_;
  SqlStmtNode& node_;
  const Location location_;
  // Initialized from `node_`, which must therefore stay declared above.
  const SqlColList preparedColumns_;
  SqlResultTable* const preparedTable_;
  NestedQueries nested_;

  Arena arguments_;
  DatabaseCall call_;
  std::unique_ptr<DatabaseResult> result_;
  std::optional<RowBuffer> rows_;
  bool pending_ = false, hasNext_ = false;
};

}  // namespace

Execution& makeRemoteCall(DamStmt& statement, const Location& procedure) {
  TRACE(TM_CALL, "damdqp_call_db_ip_proc() called.");
  return *statement.executionTree->make<RemoteCall>(statement, procedure);
}

int lengthOf(const CatalogColumn& column) {
  constexpr int kSignAndPoint = 2, kDateOrTimeRecord = 6, kTimestampRecord = 16;
  // Sizes count characters here: 100 take 200 bytes. The cap keeps the doubled size within an int.
  if (isWideText(column.type)) return std::min(column.size, INT32_MAX / 2) * sizeof(char16_t);
  // One byte per digit, plus sign and point: 10 digits need 12.
  if (isDecimal(column.type)) return column.size + kSignAndPoint;
  if (isDateTime(column.type))
    return column.type == SQL_TIMESTAMP ? kTimestampRecord : kDateOrTimeRecord;
  return isNumber(column.type) ? fixedSize(column.type) : column.size;
}

}  // namespace engine
