// The engine's side of a provider's work on one statement node: the calls, with what has to be
// remembered between them, and the way of each row from the provider's hands to a sink.
#pragma once

#include <functional>

#include "engine/eval/evaluator.h"
#include "engine/exec/block_join.h"
#include "engine/exec/provider_passes.h"
#include "engine/exec/row_sets.h"
#include "engine/provider/table_run.h"

namespace engine {

class ProviderRun final : public TableRun {
 public:
  // It is `node.run` for as long as it lives.
  explicit ProviderRun(SqlStmtNode& node);
  ~ProviderRun();
  ProviderRun(const ProviderRun&) = delete;

  SqlStmtNode& node() const { return node_; }

  // ---- The life of a table's query

  // Decides the passes, the block join and the re-use of unique rows. Without it there is one pass,
  // whose rows are taken as they come.
  void planPasses();
  // Forgets what the provider has decided, and sends START QUERY.
  void start();
  // Sends CLOSE if the provider holds rows, and END QUERY if the query was started.
  void close() { passes_.close(); }

  void sendRowsTo(RowSink* sink) { sink_ = sink; }
  // Makes one call, in the current pass. False when that was the end of the last pass.
  bool callProvider() { return passes_.call(); }
  int64_t rowsAffected() const { return passes_.rowsAffected(); }

  uint32_t takenOver() const { return takenOver_; }
  void leaveToProvider(uint32_t steps) { takenOver_ = steps; }
  void setInputRows(InputRows rows) { inputRows_ = std::move(rows); }
  void makeInputRowsOnDemand(std::function<InputRows()> make) { makeInputRows_ = std::move(make); }
  const SqlRow* outputRow() const { return outputRow_; }

  // ---- Joining row by row

  void setOuterRowCount(int64_t rows) { outerRowCount_ = rows; }
  void beginOuterRow(const SqlRow* row);
  // Adds the rows for the outer row if they can be known without a call, and tells whether so.
  bool joinWithoutCall(SqlRowList* candidates);
  // Adds the NULL row of a LEFT JOIN if nothing has matched.
  void endOuterRow();

  // Those that the provider has attached to rows are numbered as these were added, from 0.
  RowSets& rowSets() { return rowSets_; }

  // ---- Joining in blocks

  BlockJoin* blockJoin() const { return blockJoin_.get(); }
  void disableBlockJoin() { blockJoin_.reset(); }
  void joinBlock(std::span<SqlRow* const> outerRows);

  // ---- TableRun

  const SearchPlan& plan() const override { return passes_.searchPlan(); }
  SqlSubquery* currentPass() override { return passes_.current(); }
  bool offerForPushdownJoin() override;
  const SqlRow* outerRow() const override { return outerRow_; }
  int64_t outerRowCount() const override { return outerRowCount_; }
  bool isBlockJoin() const override { return blockJoin_ != nullptr; }
  uint32_t offeredSteps() const override;
  int64_t getTopRowsForProvider() const override;
  const InputRows& inputRows() override;
  XmTree& callTree() override { return passes_.callTree(); }
  XmTree& blockTree() override { return passes_.blockTree(); }
  IndexConditions getOptimalIndexConditions() override;
  SqlCondList* expandBlockJoinConditions(SqlCondList* list) override;
  SqlSetOfCondLists* expandBlockJoinConditionSets(SqlSetOfCondLists* set) override;

  void noteThatConditionsAreHandedOut() override { passes_.noteThatConditionsAreHandedOut(); }

  void takeOver(Step step, bool byProvider) override;
  bool startTableRowSet() override { return inBlock_ && blockJoin_->startTableRowSet(); }

  SqlRow* newRow() override;
  SqlRow* newOutputRow() override;
  void freeRow(SqlRow* row) override;
  bool isTargetRow(SqlRow& row) override;
  bool satisfies(SqlRow& row, const SqlCondList& list) override;
  void completeCalculatedRow(SqlRow& row) override;
  bool addRowToTable(SqlRow* row, bool mayHoldResultsOnly) override;
  void addOutputRow(SqlRow* row) override;
  SqlRowList* newRowSet() override { return rowSets_.make(); }
  void freeRowSet(SqlRowList* set) override { rowSets_.free(set); }
  void attachRowSet(SqlRow& row, SqlRowList* set) override;

 private:
  void findCopiedSlots();
  void findPlainTest();
  void findShortCuts();

  bool passesWholeTest(SqlRow& row);
  bool listHolds(const SqlCondList& list, const SqlRow& row);
  bool meetsAll(std::initializer_list<const SqlLogicExp*> parts, const SqlRow& row);
  template <class First, class Second>
  bool bothHold(const First& first, const Second& second);
  bool isLeftJoin() const { return node_.tables.front()->joinType == SqlJoinType::kLeft; }
  bool meetsCurrentPass(const SqlRow& row);
  bool wasAlreadyTargetRow(const SqlRow& row);
  bool meetsWholeCondition(SqlRow& row);
  bool holdsAllResults(const SqlRow& row) const;
  bool hasOwnColumns(const SqlRow& row, unsigned usage) const;
  bool fillByCopying(SqlRow& row) const;
  void deliver(SqlRow* row);

  SqlStmtNode& node_;
  DamStmt& statement_;
  Evaluator& evaluator_;
  ProviderPasses passes_;
  RowSets rowSets_;
  RowPool pool_;
  RowSink* sink_ = nullptr;

  bool testsRows_ = false;
  // The layout of the rows, once the passes are planned. The short cuts are only for such rows.
  const SqlResultTable* planned_ = nullptr;
  // The calculated slots, if each only repeats a column, as the operands of set functions mostly
  // do.
  struct CopiedSlot {
    int slot, source;
  };
  std::optional<std::vector<CopiedSlot>> copiedSlots_;
  // Of a first table with one pass: the whole row test, and the slots that it reads.
  const SqlLogicExp* plainTest_ = nullptr;
  Slots conditionSlots_;
  uint32_t takenOver_ = 0;
  InputRows inputRows_;
  std::function<InputRows()> makeInputRows_;
  SqlRow* outputRow_ = nullptr;

  const SqlRow* outerRow_ = nullptr;
  int64_t outerRowCount_ = 0;
  bool matched_ = false;
  const SqlRow* lastAccepted_ = nullptr;
  Slots neededByOn_;                    // outer columns without which ON can't be true
  const SqlCond* uniqueKey_ = nullptr;  // the whole condition, if it finds one row at most
  SqlRow* uniqueRow_ = nullptr;

  std::unique_ptr<BlockJoin> blockJoin_;
  bool inBlock_ = false;  // the provider is being called for a block

  int64_t rowsAdded_ = 0;
};

}  // namespace engine
