// What a provider works on while it runs one table's statement, a pass-through query or a
// procedure: the conditions of the current pass, the rows it builds, the row test, and the way of a
// row into the result. `SqlStmtNode::run` leads here from the start of an execution to its end, for
// every table of a join; outside an execution, as in the choice of a query mode, it is null.
#pragma once

#include <utility>
#include <vector>

#include "engine/plan/result_table.h"
#include "engine/plan/search_plan.h"

namespace engine {

class TableRun;

using InputRows = std::vector<std::span<Value>>;

// Rows that a provider gathers to hand them over together with their outer row.
struct SqlRowList {
  TableRun* owner;
  std::vector<SqlRow*> rows;
};

// A filter that rejects most rows makes, tests and frees the same row again and again. So the row
// that has just been rejected is emptied when it is freed, and waits to be the next new one. The
// run does the same with a row that it has passed on.
class ReusedRow {
 public:
  // The row that waits, or null.
  SqlRow* take() { return std::exchange(waiting_, nullptr); }
  // Empties `row`, unless another waits.
  bool keep(SqlRow& row) {
    if (waiting_) return false;
    row.clear();
    waiting_ = &row;
    return true;
  }

  // The row that has just been rejected, if nothing else is known of it; or null.
  void noteRejected(SqlRow* row) { rejected_ = row; }
  // Does so if it is that row.
  bool keepRejected(SqlRow* row) {
    if (row != rejected_ || !keep(*row)) return false;
    rejected_ = nullptr;
    return true;
  }

 private:
  SqlRow *rejected_ = nullptr, *waiting_ = nullptr;
};

class TableRun {
 public:
  // The run that made `row`.
  static TableRun& of(const SqlRow& row) { return *resultTableOf(row).statement->run; }

  // ---- What the provider may ask

  virtual const SearchPlan& plan() const = 0;
  // The pass in progress; null when there is none, or no condition.
  virtual SqlSubquery* currentPass() = 0;
  // Lets the provider of the table before see this table's conditions, to join the two itself.
  // False when there are several passes.
  virtual bool offerForPushdownJoin() = 0;

  // The row of the tables before this one that is being joined. Null on the first table, and in a
  // block join unless the block has one row.
  virtual const SqlRow* outerRow() const = 0;
  virtual int64_t outerRowCount() const = 0;
  virtual bool isBlockJoin() const = 0;

  // The Step bits that the provider may take over.
  virtual uint32_t offeredSteps() const = 0;
  // The number of rows after which the provider may stop; 0 when it must not.
  virtual int64_t getTopRowsForProvider() const = 0;

  // The checked values of this execution, in the types of their columns. For an INSERT, each row to
  // insert by `insertColumns`; for a CALL, one row by `setRow`, in which outputs are NULL.
  virtual const InputRows& inputRows() = 0;
  // The built-in store gets those of a query in blocks. False after the last.
  virtual bool nextInputRows() = 0;

  // For what is handed to the provider: emptied before each call that is not a FETCH or a CLOSE.
  virtual XmTree& callTree() = 0;
  // For what a provider asks for row by row: emptied before a FETCH too.
  virtual XmTree& blockTree() = 0;

  // The best index for the current pass, with a UNION set of AND lists on its columns, IN spelled
  // out; both null when the table is to be scanned. It is not yet expanded for a block join.
  struct IndexConditions {
    SqlIndex* index = nullptr;
    SqlSetOfCondLists* set = nullptr;
  };
  virtual IndexConditions getOptimalIndexConditions() = 0;

  // In a block join, the conditions on outer columns repeated with the values of each distinct key
  // of the block, or left out for a table row set. Otherwise the argument. Null: no restriction.
  virtual SqlCondList* expandBlockJoinConditions(SqlCondList* list) = 0;
  virtual SqlSetOfCondLists* expandBlockJoinConditionSets(SqlSetOfCondLists* set) = 0;

  // Conditions are about to be handed out, so the provider may mark some as applied.
  virtual void noteThatConditionsAreHandedOut() = 0;

  // ---- What the provider may decide

  // Takes one step over, if it is offered, or gives it back.
  virtual void takeOver(Step step, bool byProvider) = 0;
  // Announces that the whole table follows, once for all blocks. False where that isn't possible.
  // Providers do it by DAM_STMT_OPTION_TABLE_ROWSET.
  virtual bool startTableRowSet() = 0;

  // ---- Rows

  // An empty row. A procedure's has the layout of its current result set or its output parameters.
  virtual SqlRow* newRow() = 0;
  virtual SqlRow* newOutputRow() = 0;
  virtual void freeRow(SqlRow* row) = 0;

  // Whether the row is wanted from the current pass. Fails if a column of the conditions is
  // missing.
  virtual bool isTargetRow(SqlRow& row) = 0;
  virtual bool satisfies(SqlRow& row, const SqlCondList& list) = 0;
  // Fills the calculated slots that are empty; for an UPDATE these are the SET values.
  virtual void completeCalculatedRow(SqlRow& row) = 0;

  // These take the row unless they throw. With `mayHoldResultsOnly`, a row that has all result
  // columns needs no table columns. False: a table row set has passed its limit, which is recorded.
  virtual bool addRowToTable(SqlRow* row, bool mayHoldResultsOnly = false) = 0;
  virtual void addOutputRow(SqlRow* row) = 0;

  virtual SqlRowList* newRowSet() = 0;
  // With its rows. Call it on the set's owner.
  virtual void freeRowSet(SqlRowList* set) = 0;
  // Makes `set` the candidates of the next table for `row`, which is one of this run's.
  virtual void attachRowSet(SqlRow& row, SqlRowList* set) = 0;

  // ---- For the engine's side of a call

  // While it is on, catalog rows count only under the current qualifier.
  virtual void filterByQualifier(bool on) = 0;
  // By the provider, in all its calls so far.
  virtual int64_t rowsHandedOver() const = 0;
  ReusedRow& reusedRow() { return reusedRow_; }

  void* providerStatement = nullptr;  // the built-in store keeps it here, for one execution

 protected:
  ~TableRun() = default;

 private:
  ReusedRow reusedRow_;
};

}  // namespace engine
