// Finding the matches of a join by a range, where its equalities leave many candidates or there are
// none.
//
// A condition often says for each row of one side in which range the rows of the other side lie:
//
//   b.x > a.y                     b.x from a.y on
//   b.x BETWEEN a.low AND a.high  b.x from a.low to a.high
//   b.x = a.x OR b.y = a.y        b.x from a.x to a.x, and b.y from a.y to a.y
//
// So the rows of the one side are sorted by the key, or by the key of each alternative, and each
// row of the other side looks up those in its range. Whether the ends belong to a range is left to
// the condition itself, which is tested anyway. With b.g = a.g beside it, the rows are sorted by
// b.g first, and a range is one of equal b.g.
//
// If it is the rows of `a` that are sorted, each of them spans a range itself. They are sorted by
// a.low, and beside each stands the largest a.high up to there, so both ends of what is to be
// looked at are found: the rows from the first that reaches b.x to the last that begins before it.
//
//   a.low a.high  reached    for b.x = 6
//     1     3        3
//     2     9        9       from here, the first that reaches 6
//     4     5        9
//     6     7        9       to here, the last that begins at 6 or before
//     8     9        9
#pragma once

#include "engine/exec/join_table.h"
#include "engine/tree/chains.h"

namespace engine {

class RangeIndex {
 public:
  // The side whose rows are sorted.
  enum class Side { kRecords, kOuterRows };
  // In which a search finds its entries: as they have been added, or as is quickest.
  enum class Order { kAdded, kAny };

  // Takes the best of `conjuncts`, which are conditions on a joined row of `table` beside its
  // equalities.
  RangeIndex(Evaluator& evaluator, const SqlResultTable& table,
             const std::vector<JoinKeys::Equality>& equalities, const Operands& conjuncts,
             Side side, Order order);

  // Whether any of them will do, and if so, whether each row has a range with two ends.
  bool isUsable() const { return !alternatives_.empty(); }
  bool isNarrow() const { return isNarrow_; }

  // An entry for `row`, of the sorted side. After the last, `finish` sorts them. One whose key
  // can't be computed is found by all with equal `equalities`: another condition may keep them from
  // that error.
  void add(JoinTable::Entry& entry, const SqlRow& row);
  void finish();
  void clear();
  size_t bytes() const;

  // Looks for the entries that a row of the other side may match, which findNext then gives, each
  // once. False if the ends of its range can't be computed.
  bool search(const SqlRow& row);
  JoinTable::Entry* findNext();

 private:
  // One end of a range that a sorted row spans: `key` is at least `low`.
  struct FarEnd {
    const SqlCond* cond = nullptr;
    const SqlValExp *key = nullptr, *low = nullptr;
  };
  struct Range {
    const SqlCond* cond = nullptr;
    const SqlValExp *key = nullptr, *low = nullptr, *high = nullptr;
    FarEnd farEnd = {};  // beside `high` alone
    // The more, the fewer rows it leaves: 0 for one end, 1 for a row's own span, 2 for two ends.
    int quality() const { return low && high ? 2 : farEnd.key ? 1 : 0; }
  };
  struct Place {
    std::string_view key;
    uint32_t number;  // of the entry
  };
  // A key is that of the equalities with the range's behind it, if that has such an end. Where a
  // row spans a range, `lows` are those of its far end.
  struct Alternative {
    JoinKeys lows, highs;
    bool hasLow, hasHigh, hasFarEnds;
    LargeVector<Place> places = {};
    LargeVector<Place> reached = {};  // the largest far end up to each place
    std::span<const Place> unread = {};

    JoinKeys& keys() { return hasLow ? lows : highs; }
  };

  static Range rangeOf(const SqlCond* cond, const SqlResultTable& table, Side side);
  static void findReached(Alternative& alternative, size_t entries);
  static Range intersectionOf(const Range& a, const Range& b, const SqlResultTable& table);
  static std::vector<Range> rangesOf(SqlLogicExp* conjunct, const SqlResultTable& table, Side side);
  // A row may meet several alternatives. The last only has rows that the others lack.
  bool mayFindTwice() const { return alternatives_.size() > 2; }
  void searchIn(Alternative& alternative, const SqlRow& row);
  void putInOrder();

  const Order order_;
  std::vector<Alternative> alternatives_;  // empty, or one for each range and one more
  bool isNarrow_ = false;
  Arena keys_;
  LargeVector<JoinTable::Entry*> entries_;  // in the order of arrival
  std::string lastKey_;

  // Of a search in the order of arrival: the numbers found, and how many of them have been taken.
  std::vector<uint32_t> found_;
  size_t taken_ = 0;
  std::vector<uint64_t> marks_;
  // Of any other: the search that has last found each entry, if several alternatives may.
  std::vector<uint32_t> lastFoundBy_;
  uint32_t search_ = 0;
};

}  // namespace engine
