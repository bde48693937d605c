// Whether a provider's rows are wanted. A row has to meet the conditions of the current pass, and
// on an inner table to match the outer row that is being joined. What the provider has applied
// itself isn't tested again.
#pragma once

#include "engine/eval/evaluator.h"
#include "engine/exec/block_join.h"
#include "engine/exec/provider_passes.h"

namespace engine {

inline constexpr unsigned kUsedAtAll = kUsedInResult | kUsedInCondition | kUsedInSetValue;

class RowFilter {
 public:
  RowFilter(SqlStmtNode& node, const ProviderPasses& passes);

  // To be called when the passes are planned. Without it every row is wanted.
  void plan(XmTree& tree);
  bool isPlanned() const { return isPlanned_; }
  // While it is on, catalog rows count only under the current qualifier.
  void filterByQualifier(bool on) { byQualifier_ = on; }

  // ---- What the rows are joined with

  void setOuterRow(const SqlRow* row) {
    outerRow_ = row;
    matched_ = false;
  }
  const SqlRow* outerRow() const { return outerRow_; }
  // Whether any row has matched the outer row, even if the rest of the condition then dropped it.
  bool hasMatched() const { return matched_; }
  void noteMatch() { matched_ = true; }
  // From here on the rows are for a whole block, so conditions on an outer row count as met. Null
  // ends that.
  void setBlock(const BlockJoin* block) { block_ = block; }
  bool isInBlock() const { return block_; }

  // ---- The tests, which fail if a column of the conditions is missing

  // For a row that the provider offers. `acceptsPlainly` is the short way, for a first table with
  // one pass and nothing special.
  bool isPlain() const {
    return plainTest_ && passes_.isInFirst() && !byQualifier_ && !passes_.hasMarks();
  }
  bool acceptsPlainly(const SqlRow& row);
  bool accepts(SqlRow& row) {
    return (!passes_.current() && !node_.joinExp && !byQualifier_) || passesWholeTest(row);
  }
  // For a row that the provider adds and may not have offered. It can't know what the engine has
  // kept to itself.
  bool acceptsAdded(const SqlRow& row) {
    return !isPlanned_ || &row == lastAccepted_ ||
           (!wasAlreadyWanted(row) && evaluator_.holds(node_.joinExp, &row));
  }
  // For a row that no call has brought.
  bool acceptsKnown(SqlRow& row);
  // For a joined row of a block, of which the equalities hold.
  bool acceptsPair(const SqlRow& row, const SqlLogicExp* furtherConditions);
  // For the NULL row of a LEFT JOIN.
  bool acceptsNullRow(const SqlRow& row) { return evaluator_.holds(node_.joinExp, &row); }
  bool satisfies(SqlRow& row, const SqlCondList& list);

  bool hasLastAccepted(const SqlRow& row) const { return &row == lastAccepted_; }
  void forget(const SqlRow& row) {
    if (&row == lastAccepted_) lastAccepted_ = nullptr;
  }

 private:
  bool passesWholeTest(SqlRow& row);
  bool listHolds(const SqlCondList& list, const SqlRow& row);
  bool meetsAll(std::initializer_list<const SqlLogicExp*> parts, const SqlRow& row);
  template <class First, class Second>
  bool bothHold(const First& first, const Second& second);
  template <class Matches>
  bool joins(const SqlRow& row, const Matches& matches);
  bool meetsCurrentPass(const SqlRow& row);
  bool wasAlreadyWanted(const SqlRow& row) { return !passes_.isInFirst() && meetsEarlierPass(row); }
  bool meetsEarlierPass(const SqlRow& row);

  SqlStmtNode& node_;
  Evaluator& evaluator_;
  const ProviderPasses& passes_;
  bool isPlanned_ = false, byQualifier_ = false;
  // Of a first table with one pass: the whole test, and the slots that it reads.
  const SqlLogicExp* plainTest_ = nullptr;
  Slots plainSlots_;

  const SqlRow* outerRow_ = nullptr;
  bool matched_ = false;
  const BlockJoin* block_ = nullptr;
  const SqlRow* lastAccepted_ = nullptr;
};

inline bool RowFilter::acceptsPlainly(const SqlRow& row) {
  for (const int slot : plainSlots_) {
    if (row[slot].isEmpty()) requireComplete(row, kUsedInCondition, true);
  }
  if (!(plainTest_->cond ? evaluator_.holds(*plainTest_->cond, &row)
                         : evaluator_.holds(plainTest_, &row))) {
    return false;
  }
  lastAccepted_ = &row;
  return true;
}

// Whether `row` has a value for each own column that is used in one of the ways of `usage`. This is
// the quick answer for a row with the layout `table`; if it is no, requireComplete decides.
inline bool hasOwnColumns(const SqlRow& row, const SqlResultTable* table, unsigned usage) {
  if (row.layout != table) return false;
  for (int slot = table->firstOwnSlot; slot < table->columnSlotCount; ++slot) {
    if (row[slot].isEmpty() && table->slotColumns[slot]->usage & usage) return false;
  }
  return true;
}

}  // namespace engine
