// Joins a table, whose provider is called for that, with the rows of the tables before it: one
// outer row after the other, or in blocks (block_join.h). Another way to join with a provider that
// is called belongs here too: `plan` chooses it, and InnerTableReader (provider_reader.cpp) drives
// it.
#pragma once

#include "engine/exec/provider_rows.h"

namespace engine {

class OuterRowJoin {
 public:
  OuterRowJoin(SqlStmtNode& node, ProviderPasses& passes, RowFilter& filter, ProviderRows& rows);

  // Decides whether to join in blocks, and which calls can be spared.
  void plan();
  void restart();

  void setOuterRowCount(int64_t rows) { outerRowCount_ = rows; }
  int64_t outerRowCount() const { return outerRowCount_; }

  // ---- Row by row

  void begin(const SqlRow* outerRow) { filter_.setOuterRow(outerRow); }
  // Adds the rows for the outer row if they can be known without a call, and tells whether so.
  // `candidates` are what the provider has attached to the outer row, or null.
  bool joinWithoutCall(SqlRowList* candidates);
  // For a row that has matched by a call, before it is delivered.
  void remember(const SqlRow& row) {
    if (uniqueKey_) keepUniqueRow(row);
  }
  // Adds the NULL row of a LEFT JOIN if nothing has matched.
  void end();

  // ---- In blocks

  // Null if the table is joined row by row.
  BlockJoin* blocks() const { return blocks_.get(); }
  void stopJoiningInBlocks() { blocks_.reset(); }
  // Makes all calls for these rows, and adds all rows for them.
  void joinBlock(std::span<SqlRow* const> outerRows);

 private:
  void findShortCuts();
  void keepUniqueRow(const SqlRow& row);
  void joinCandidates(SqlRowList& candidates);
  void callForBlock(std::span<SqlRow* const> outerRows);
  void deliverOrFree(SqlRow* row, bool wanted);

  SqlStmtNode& node_;
  ProviderPasses& passes_;
  RowFilter& filter_;
  ProviderRows& rows_;
  int64_t outerRowCount_ = 0;

  Slots neededByOn_;                    // outer columns without which ON can't be true
  const SqlCond* uniqueKey_ = nullptr;  // the whole condition, if it finds one row at most
  SqlRow* uniqueRow_ = nullptr;

  std::unique_ptr<BlockJoin> blocks_;
};

}  // namespace engine
