// The engine's side of a provider's work on one statement node. Whatever the provider asks or hands
// over comes here (TableRun), and goes on to the part that it is for:
//
//   ProviderPasses   calls the provider, pass by pass
//   RowFilter        says which rows are wanted
//   ProviderRows     makes the rows, and passes them on to a sink
//   RowSets          keeps the rows that a provider attaches to others
//   OuterRowJoin     joins an inner table with the rows before it
//
// A SELECT has one for each table whose provider is called (select.h), and the table's reader
// drives it (provider_reader.cpp). Changes, commands, procedures and provider_scan.h have their
// own.
//
// What is left for the run itself are the values that go into a statement, the steps that the
// provider takes over, and where an added row goes: on to the sink, or into its block.
#pragma once

#include <functional>

#include "engine/exec/outer_row_join.h"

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

  void sendRowsTo(RowSink* sink) { rows_.sendTo(sink); }
  // Makes one call, in the current pass. False when that was the end of the last pass.
  bool callProvider() { return passes_.call(); }
  int64_t rowsAffected() const { return passes_.rowsAffected(); }

  OuterRowJoin& join() { return join_; }
  RowSets& rowSets() { return rowSets_; }

  uint32_t takenOver() const { return takenOver_; }
  void leaveToProvider(uint32_t steps) { takenOver_ = steps; }
  void setInputRows(InputRows rows) { inputRows_ = std::move(rows); }
  // Gives some at a time, and none at the end.
  void readInputRowsFrom(std::function<InputRows()> next) {
    inputRows_ = next();
    nextInputRows_ = std::move(next);
  }
  void makeInputRowsOnDemand(std::function<InputRows()> make) { makeInputRows_ = std::move(make); }
  const SqlRow* outputRow() const { return outputRow_; }

  // ---- TableRun

  const SearchPlan& plan() const override { return passes_.searchPlan(); }
  SqlSubquery* currentPass() override { return passes_.current(); }
  bool offerForPushdownJoin() override;
  const SqlRow* outerRow() const override { return filter_.outerRow(); }
  int64_t outerRowCount() const override { return join_.outerRowCount(); }
  bool isBlockJoin() const override { return join_.blocks(); }
  uint32_t offeredSteps() const override;
  int64_t getTopRowsForProvider() const override;
  const InputRows& inputRows() override;
  bool nextInputRows() override;
  XmTree& callTree() override { return passes_.callTree(); }
  XmTree& blockTree() override { return passes_.blockTree(); }
  IndexConditions getOptimalIndexConditions() override;
  SqlCondList* expandBlockJoinConditions(SqlCondList* list) override;
  SqlSetOfCondLists* expandBlockJoinConditionSets(SqlSetOfCondLists* set) override;
  void noteThatConditionsAreHandedOut() override { passes_.noteThatConditionsAreHandedOut(); }

  void takeOver(Step step, bool byProvider) override;
  bool startTableRowSet() override {
    return filter_.isInBlock() && join_.blocks()->startTableRowSet();
  }

  SqlRow* newRow() override { return rows_.make(); }
  SqlRow* newOutputRow() override;
  void freeRow(SqlRow* row) override { rows_.free(row); }
  bool isTargetRow(SqlRow& row) override;
  bool satisfies(SqlRow& row, const SqlCondList& list) override {
    return filter_.satisfies(row, list);
  }
  void completeCalculatedRow(SqlRow& row) override;
  bool addRowToTable(SqlRow* row, bool mayHoldResultsOnly) override;
  void addOutputRow(SqlRow* row) override;
  SqlRowList* newRowSet() override { return rowSets_.make(); }
  void freeRowSet(SqlRowList* set) override { rowSets_.free(set); }
  void attachRowSet(SqlRow& row, SqlRowList* set) override;

  void filterByQualifier(bool on) override { filter_.filterByQualifier(on); }
  int64_t rowsHandedOver() const override { return rowsHandedOver_; }

 private:
  bool holdsAllResults(const SqlRow& row) const;

  SqlStmtNode& node_;
  DamStmt& statement_;
  ProviderPasses passes_;
  RowFilter filter_;
  RowSets rowSets_;
  ProviderRows rows_;
  OuterRowJoin join_;

  uint32_t takenOver_ = 0;
  int64_t rowsHandedOver_ = 0;
  InputRows inputRows_;
  std::function<InputRows()> makeInputRows_, nextInputRows_;
  SqlRow* outputRow_ = nullptr;
};

}  // namespace engine
