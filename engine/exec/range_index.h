// Finding the matches of a join that has no equality.
//
// A condition often says for each row of one side in which range the rows of the other side lie:
//
//   b.x > a.y                     b.x from a.y on
//   b.x BETWEEN a.low AND a.high  b.x from a.low to a.high
//   b.x = a.x OR b.y = a.y        b.x from a.x to a.x, and b.y from a.y to a.y
//
// So the rows of the one side are sorted by the key, or by the key of each alternative, and each
// row of the other side looks up those in its range. Whether the ends belong to a range is left to
// the condition itself, which is tested anyway.
#pragma once

#include "engine/exec/join_table.h"
#include "engine/plan/chains.h"

namespace engine {

class RangeIndex {
 public:
  // The side whose rows are sorted.
  enum class Side { kRecords, kOuterRows };

  // Takes the best of `conjuncts`, which are conditions on a joined row of `table`.
  RangeIndex(Evaluator& evaluator, const SqlResultTable& table, const Operands& conjuncts,
             Side side);

  // Whether any of them will do, and if so, whether each row has a range with two ends.
  bool isUsable() const { return !alternatives_.empty(); }
  bool isNarrow() const { return isNarrow_; }

  // An entry for `row`, of the sorted side. After the last, `finish` sorts them.
  void add(JoinTable::Entry& entry, const SqlRow& row);
  void finish();
  void clear();
  size_t bytes() const;

  // The entries for a row of the other side, each once.
  JoinTable::Entry* findFirst(const SqlRow& row);
  JoinTable::Entry* findNext();

 private:
  struct Range {
    const SqlCond* cond = nullptr;
    const SqlValExp *key = nullptr, *low = nullptr, *high = nullptr;
    bool isNarrow() const { return low && high; }
  };
  struct Place {
    std::string_view key;
    JoinTable::Entry* entry;
    uint32_t number;  // of the entry, in the order of arrival
  };
  // An end that is missing is open.
  struct Alternative {
    std::optional<JoinKeys> lows, highs;
    LargeVector<Place> places;
    std::span<const Place> unread;
  };

  static Range rangeOf(const SqlCond* cond, const SqlResultTable& table, Side side);
  static Range intersectionOf(const Range& a, const Range& b, const SqlResultTable& table);
  static std::vector<Range> rangesOf(SqlLogicExp* conjunct, const SqlResultTable& table, Side side);

  std::vector<Alternative> alternatives_;
  bool isNarrow_ = false;
  Arena keys_;
  uint32_t entryCount_ = 0;
  // The search that has last found each entry, if several alternatives may.
  std::vector<uint32_t> lastFoundBy_;
  uint32_t search_ = 0;
};

}  // namespace engine
