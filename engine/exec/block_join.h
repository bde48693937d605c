// A block join calls the provider once for a block of outer rows. Each condition that the provider
// asks for is repeated with the values of the block's distinct keys, and the rows that come back
// are paired with the outer rows afterwards. A provider may instead give its whole table, once: a
// table row set, which then serves all blocks.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "engine/exec/join_table.h"
#include "engine/plan/search_plan.h"

namespace engine {

class BlockJoin {
 public:
  // Null when the table has to be joined row by row.
  static std::unique_ptr<BlockJoin> tryMake(XmTree& tree, SqlStmtNode& node,
                                            const SearchPlan& plan);

  BlockJoin(SqlStmtNode& node, std::vector<JoinKeys::Equality> equalities, SqlLogicExp* further);

  // Join conditions other than the equalities. With any, a block is usually one row.
  const SqlLogicExp* furtherConditions() const { return further_; }
  size_t blockSize() const;
  // Once its table has proved too large to keep, a provider reads all of it for every block. It is
  // then worth waiting for a whole block of outer rows, however small the fetch blocks are.
  int64_t outerRowsWanted() const {
    return rowSet_ == RowSet::kOverflowed ? static_cast<int64_t>(blockSize()) : 0;
  }
  // Whether `cond` reads an outer column.
  bool joins(const SqlCond* cond) const { return std::ranges::count(joining_, cond) > 0; }

  void reset();
  // Puts outer rows with equal keys next to each other, so that they share a block.
  void sortByKeys(std::span<SqlRow*> outerRows);
  // False when the table row set makes a call needless.
  bool beginBlock(std::span<SqlRow* const> outerRows);

  SqlCondList* expand(XmTree& tree, SqlCondList* list);
  SqlSetOfCondLists* expand(XmTree& tree, SqlSetOfCondLists* set);
  bool startTableRowSet();
  bool holdsTable() const { return rowSet_ == RowSet::kHeld; }
  // Keeps a copy if the row can be needed. False, with an error, when a table row set overflows and
  // the provider has asked to be told.
  bool add(const SqlRow& row);

  const JoinTable& innerRows() const { return innerRows_; }
  const JoinTable::Entry* matchesOf(const SqlRow& outerRow) {
    return innerRows_.find(keys_.outerKey(outerRow));
  }

 private:
  enum class RowSet { kPossible, kHeld, kOverflowed };

  bool joins(const SqlCondList& list) const;
  SqlCond* createOuterValueCondition(XmTree& tree, const SqlCond& cond, const SqlRow& outerRow);
  SqlCondList* expanded(XmTree& tree, const SqlCondList& list, std::span<const SqlRow* const> rows);

  SqlStmtNode& node_;
  JoinKeys keys_;
  SqlLogicExp* further_;
  std::vector<const SqlCond*> joining_;

  KeyIndex blockKeys_;
  std::vector<const SqlRow*> distinctRows_;
  JoinTable innerRows_;
  RowSet rowSet_ = RowSet::kPossible;
  size_t rowSetBytes_ = 0;
  bool askedForConditions_ = false;
};

}  // namespace engine
