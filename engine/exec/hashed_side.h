// One side of a join in memory, in which each row of the other side looks up its candidates.
//
// The rows are hashed by the join's equalities. Where these leave many candidates, or there are
// none, the rows are also sorted by a range that another condition tells. Beside an equality the
// first few of its key are all taken, and the others only from the range.
#pragma once

#include "engine/exec/join_conditions.h"
#include "engine/exec/range_index.h"

namespace engine {

class HashedSide {
 public:
  using Entry = JoinTable::Entry;

  HashedSide(RangeIndex::Side side, Evaluator& evaluator, const SqlResultTable& table,
             const JoinKeys& keys, const JoinConditions& conditions, RangeIndex::Order order);

  // Whether a range can be looked up, and if so, whether it has two ends.
  bool hasRange() const { return ranges_.isUsable(); }
  bool hasNarrowRange() const { return ranges_.isNarrow(); }

  void add(JoinKeys::Key key, const SqlRow& row) {
    Entry& entry = rows_.add(key, row);
    if (ranges_.isUsable() && entry.place >= firstSorted_) ranges_.add(entry, row);
  }
  bool has(JoinKeys::Key key) { return rows_.find(key); }
  // After the last row and before the first search.
  void finish() { ranges_.finish(); }
  void clear();

  size_t size() const { return rows_.size(); }
  size_t bytes() const { return rows_.bytes() + ranges_.bytes(); }
  size_t rowsPerKey() const { return rows_.size() / rows_.listCount(); }

  // Looks for the candidates of `row`, which has to last as long as they are taken.
  void search(JoinKeys::Key key, const SqlRow& row) {
    searching_ = &row;
    goOnWith(rows_.find(key));
  }
  // Null after the last.
  Entry* nextCandidate() {
    Entry* const candidate = next_;
    if (!candidate) return nullptr;
    if (isInRange_) {
      next_ = ranges_.findNext();
    } else {
      goOnWith(candidate->next);
    }
    return candidate;
  }
  // Puts the cells of an entry into their slots.
  void load(const Entry& entry, SqlRow& row) const { rows_.load(entry, row); }

  // One after the other, the rows that nobody has marked as matched; null after the last.
  const Entry* nextUnmatched();

 private:
  // `entry` is the next of its key.
  void goOnWith(Entry* entry) {
    isInRange_ =
        entry && entry->place == firstSorted_ && ranges_.isUsable() && ranges_.search(*searching_);
    next_ = isInRange_ ? ranges_.findNext() : entry;
  }

  JoinTable rows_;
  RangeIndex ranges_;
  const int firstSorted_;  // the place from which on the rows of a key are sorted

  const SqlRow* searching_ = nullptr;
  Entry* next_ = nullptr;
  bool isInRange_ = false;  // where `next_` comes from

  size_t nextList_ = 0;
  const Entry* nextInList_ = nullptr;
};

}  // namespace engine
