// The kinds of execution: a query, a change of rows, and a statement that is a single call.
#include "engine/exec/execution.h"

#include "engine/base/trace.h"
#include "engine/exec/fetch_blocks.h"
#include "engine/exec/procedure.h"
#include "engine/exec/query.h"
#include "engine/provider/calls.h"
#include "engine/provider/capabilities.h"
#include "engine/provider/distribution.h"
#include "engine/storage/store_access.h"
#include "engine/validate/validate.h"
#include "engine/validate/views.h"

namespace engine {
namespace {

// Nested queries end before the statement that holds them.
template <class CloseRoot>
void closeStatement(NestedQueries& nested, CloseRoot closeRoot) {
  TRACE(TM_CALL, "dam_close_cursor() called.");
  // A failure of the nested queries is held back until the root is closed too, and only then
  // passed on. Otherwise the root would stay open.
  const bool closed = succeeds([&] { nested.close(); });
  closeRoot();
  if (!closed) throw Failure{};
}

class QueryExecution final : public Execution {
 public:
  explicit QueryExecution(DamStmt& statement) : statement_(statement), nested_(statement) {}

  ResultState open() override {
    const bool passThrough = isPassThroughMode(statement_);
    // Nested queries that can run ahead must do so before the main query is opened. In
    // pass-through mode none is run here.
    if (!passThrough) nested_.runAhead(*statement_.query);
    const ResultState state = query_.emplace(*statement_.query, nested_, passThrough).open();
    rowCount_ = query_->rowCount();
    // When the first block is also the last, everything is closed at once. query_ itself stays in
    // place, since nextRow() still hands out the rows of that block.
    if (!query_->pending()) close();
    return state;
  }

  int64_t rowCount() const override { return rowCount_; }

  const SqlRow* nextRow() override {
    // Rows come from the current block, and a further block is fetched only while the query is
    // pending. The block that ends the query closes it, before the caller has seen that block's
    // rows.
    return nextRowOfBlocks(
        statement_, [&] { return query_->rows().next(); }, [&] { return query_->pending(); },
        [&] {
          query_->nextBlock();
          traceFetchedBlock(query_->pending() ? ResultState::kPending : ResultState::kComplete,
                            query_->rowCount());
          if (!query_->pending()) close();
        });
  }

  void close() override {
    closeStatement(nested_, [&] {
      // There is no query yet if a nested one failed in open().
      if (query_) query_->close(true);
    });
  }

 private:
  DamStmt& statement_;
  // Declared before the nested queries and the query, so it is made before them and outlives them.
  const StoreView view_{statement_};
  NestedQueries nested_;
  std::optional<Query> query_;
  int64_t rowCount_ = 0;
};

// INSERT, UPDATE and DELETE.
class ChangeExecution final : public Execution {
 public:
  explicit ChangeExecution(DamStmt& statement)
      : statement_(statement), node_(*statement.query), nested_(statement), run_(node_) {}

  ResultState open() override {
    // A table with a location is changed elsewhere, so neither a store change nor a provider run
    // is started for it.
    if (node_.tables.front()->location) return changeRemoteRows();
    // Reaches commit() only if all that follows succeeds, closing included; an exception on the
    // way skips it.
    StoreChange change(statement_);
    bool more = true;
    if (isPassThroughMode(statement_)) {
      // The values are the provider's to judge, unless it asks for them as rows.
      if (node_.type == DAM_INSERT && !node_.source->isQuery())
        run_.makeInputRowsOnDemand([this] { return rowsToInsert(); });
    } else {
      nested_.runAhead(node_);
      // Rows selected for the store are passed on block by block. Rows for any other INSERT are
      // gathered in full before the provider is called, and an UPDATE or DELETE has only its
      // constants worked out in advance.
      if (node_.type == DAM_INSERT && isInsertedIntoStore(*node_.source)) {
        run_.readInputRowsFrom([this] { return nextRowsToInsert(); });
      } else if (node_.type == DAM_INSERT) {
        run_.setInputRows(rowsToInsert());
      } else {
        nested_.precomputeConstants(node_);
      }
      // The input has to be settled by now, since the passes are planned and started next.
      run_.planPasses();
      run_.start();
      // With a condition that can never hold, such as 1 = 0, the provider is not called, but the
      // statement is still closed and committed as usual.
      more = !nested_.evaluator().neverHolds(node_.where);
    }
    // A provider may do a change in portions. Whoever does so for ever is ended by a cancel.
    while (more && run_.callProvider()) statement_.checkCancelAndTimeout();
    // Closing can throw, so it comes before the commit: a statement that fails to close is not
    // committed.
    close();
    change.commit();
    return ResultState::kComplete;
  }

  // At most one of the two counts is filled, as a statement is changed either here or remotely.
  int64_t rowCount() const override { return run_.rowsAffected() + remoteRows_; }
  const SqlRow* nextRow() override { return nullptr; }
  void close() override {
    closeStatement(nested_, [&] { run_.close(); });
  }

 private:
  ResultState changeRemoteRows() {
    Distribution& distribution = *statement_.connection.distribution;
    // Kept until this function is left, by return or by exception, so that it covers both the
    // sending of the change and close().
    const std::shared_ptr<void> held = distribution.holdForChange(node_);
    // Errors from before the change must not count as its own. With two earlier errors and three
    // afterwards, only the third is examined.
    const size_t earlierErrors = currentErrors().size();
    try {
      // A statement with a whole text is sent without rows, and so is an UPDATE or DELETE.
      const bool sendsRows = node_.type == DAM_INSERT && statement_.wholeText.empty();
      const InputRows rows = sendsRows ? rowsToInsert() : InputRows();
      remoteRows_ = distribution.change(node_, rows);
    } catch (const Failure&) {
      // Of the others of class 40, one says that nobody knows.
      const auto isOvertaken = [](const DamError& error) {
        // The SQLSTATEs for a serialization failure and a detected deadlock.
        return error.sqlState == "40001" || error.sqlState == "40P01";
      };
      // Also set to false here when the change failed for another reason.
      statement_.wasOvertaken =
          std::any_of(currentErrors().begin() + earlierErrors, currentErrors().end(), isOvertaken);
      throw;
    }
    close();
    return ResultState::kComplete;
  }

  InputRows rowsToInsert() {
    XmTree& tree = *statement_.executionTree;
    // The values are made in the execution tree, so they last as long as it does and not just for
    // one block.
    if (node_.source->isQuery()) return foundRows(nested_.resultOf(*node_.source).rows(), tree);
    const SqlColList& columns = node_.insertColumns;
    InputRows rows;
    for (const SqlUpdateSetList* row : node_.source->rows) {
      const std::span<Value> values = rows.emplace_back(tree.makeArray<Value>(columns.size()));
      // Values belong to columns by position in the INSERT list, not in the table. For INSERT INTO
      // t (b, a) VALUES (1, 2), columns[0] is b and gets 1.
      for (int i = 0; i < columns.size(); ++i)
        values[i] = checkedValue(nested_.evaluator(), *columns[i], *(*row)[i]->value);
    }
    return rows;
  }

  InputRows nextRowsToInsert() {
    // Frees the values of the block before, so these must no longer be in use when the next block
    // is asked for. Memory then holds one block, however many rows the query gives.
    block_.reset();
    return foundRows(nested_.resultOf(*node_.source).nextBlock(), block_);
  }

  InputRows foundRows(std::span<SqlRow* const> found, XmTree& tree) {
    const SqlColList& columns = node_.insertColumns;
    InputRows rows;
    for (const SqlRow* row : found) {
      const std::span<Value> values = rows.emplace_back(tree.makeArray<Value>(columns.size()));
      // The i-th column of the select list goes to the i-th column of the INSERT; outputSlots
      // tells where in the found row it lies. The caller's choice of tree decides how long the
      // result lives.
      for (int i = 0; i < columns.size(); ++i)
        values[i] = valueForColumn(statement_.connection, tree, *columns[i],
                                   (*row)[row->layout->outputSlots[i]], true);
    }
    return rows;
  }

  DamStmt& statement_;
  SqlStmtNode& node_;
  NestedQueries nested_;
  ProviderRun run_;
  XmTree block_;  // of the rows that are inserted together
  int64_t remoteRows_ = 0;
};

// Definitions, grants and native commands.
class CommandExecution final : public Execution {
 public:
  explicit CommandExecution(DamStmt& statement)
      : statement_(statement), node_(*statement.query), evaluator_(statement), run_(node_) {}

  ResultState open() override {
    if (node_.type == DAM_NATIVE_COMMAND) {
      callProviderNative(statement_, node_, &rows_);
    } else if (node_.dcl) {
      callProviderDcl(statement_, node_, node_.type, &rows_);
    } else if (isViewLeftToEngine()) {
      // Leaves rows_ at 0, because no provider is called that could report a count.
      changeView();
    } else {
      callProviderDdl(statement_, node_, node_.type, &rows_);
    }
    return ResultState::kComplete;
  }

  int64_t rowCount() const override { return rows_; }
  const SqlRow* nextRow() override { return nullptr; }
  void close() override {}

 private:
  bool isViewLeftToEngine() const {
    const auto lacks = [&](uint32_t bit) {
      return !isProviderTableOperationSupported(statement_, node_, bit);
    };
    // Each statement is judged by its own bit. If a provider can create views but not drop them,
    // CREATE VIEW goes to it and DROP VIEW is done by the engine.
    return (node_.type == DAM_CREATE_VIEW && lacks(kSupportCreateView)) ||
           (node_.type == DAM_DROP_VIEW && lacks(kSupportDropView));
  }

  void changeView() {
    // Tested only on this road; definitions that go to the provider do not pass here.
    if (!statement_.connection.properties.allowSchemaUpdate) fail(Message::SchemaChangesNotAllowed);
    if (node_.type == DAM_CREATE_VIEW) return createView(statement_, node_);
    dropView(statement_, *node_.tables.front());
  }

  DamStmt& statement_;
  SqlStmtNode& node_;
  Evaluator evaluator_;
  ProviderRun run_;
  int64_t rows_ = 0;
};

}  // namespace

Execution& executeStatement(DamStmt& statement) {
  TRACE(TM_CALL, "dam_execute_stmt() called.");
  if (isPassThroughMode(statement)) {
    TRACE(TM_PROVIDER_RESULT,
          "dam_execute_stmt() Query will be processed in pass through query mode.");
  }
  // The execution belongs to this tree, so the reference is valid only as long as the tree is, and
  // the caller does not delete it.
  XmTree& tree = *statement.executionTree;
  switch (statement.query->type) {
    case DAM_SELECT:
    case DAM_SELECT_FOR_UPDATE: return *tree.make<QueryExecution>(statement);
    case DAM_INSERT:
    case DAM_UPDATE:
    case DAM_DELETE: return *tree.make<ChangeExecution>(statement);
    case DAM_CALL: {
      Distribution* const distribution = statement.connection.distribution;
      // A call is remote only if there is a distribution and it takes the call. A null from either
      // leads to the local procedure.
      Execution* remote = distribution ? distribution->makeCall(statement) : nullptr;
      return remote ? *remote : executeProcedureStatement(statement);
    }
    default: return *tree.make<CommandExecution>(statement);
  }
}

}  // namespace engine
