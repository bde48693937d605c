/*
 * Splits the slots between the join's two sides, chooses the conditions for the range index, and
 * later walks the stored rows for unmatched ones.
 */
#include "engine/exec/hashed_side.h"

namespace engine {

// A correlated subquery gets its outer rows one at a time, so there is nothing to sort.
HashedSide::HashedSide(RangeIndex::Side side, Evaluator& evaluator, const SqlResultTable& table,
                       const JoinKeys& keys, const JoinConditions& conditions,
                       RangeIndex::Order order)
    : rows_(keys.encoder(), side == RangeIndex::Side::kRecords ? table.firstOwnSlot : 0,
            side == RangeIndex::Side::kRecords ? table.columnSlotCount : table.firstOwnSlot),
      ranges_(evaluator, table, conditions.equalities,
              side == RangeIndex::Side::kOuterRows && table.query->isCorrelated()
                  ? Operands()
                  : conditions.matching,
              side, order),
      firstSorted_(keys.empty() ? 0 : JoinTable::kMany) {}

// The pending candidate and the walk point into the dropped rows, so they are reset too.
// `isInRange_` can stay, since it is read only while `next_` is set.
void HashedSide::clear() {
  rows_.clear();
  ranges_.clear();
  next_ = nullptr;
  nextList_ = 0;
  nextInList_ = nullptr;
}

// The place is kept between calls until `clear` rewinds it. For the lists (a, b) and (c) with a
// matched, the calls give b, c, null.
const HashedSide::Entry* HashedSide::nextUnmatched() {
  while (nextInList_ || nextList_ < rows_.listCount()) {
    if (!nextInList_) {
      nextInList_ = rows_.listAt(nextList_++);
    } else if (const Entry& entry = *std::exchange(nextInList_, nextInList_->next);
               !entry.matched) {
      return &entry;
    }
  }
  return nullptr;
}

}  // namespace engine
