// Matching rows by the equalities of a join, for block joins and for the direct road.
#pragma once

#include <optional>

#include "engine/eval/evaluator.h"
#include "engine/exec/keys.h"

namespace engine {

// The two sides of a join's equalities. Their keys are equal exactly when all equalities hold.
class JoinKeys {
 public:
  struct Equality {
    const SqlCond* cond;
    const SqlValExp* inner;
    const SqlValExp* outer;
  };
  // Nothing for a row that can match no other, as with a NULL. Valid until the next key.
  using Key = std::optional<std::string_view>;

  JoinKeys(Evaluator& evaluator, const SqlResultTable& table,
           const std::vector<Equality>& equalities);

  bool empty() const { return innerSides_.empty(); }
  const KeyEncoder& encoder() const { return encoder_; }
  Key innerKey(const SqlRow& row) { return keyOf(innerSides_, row); }
  Key outerKey(const SqlRow& row) { return keyOf(outerSides_, row); }

 private:
  struct Side {
    const SqlValExp* expression;
    int slot;  // kNoSlot if it has to be computed
  };

  Key keyOf(const std::vector<Side>& sides, const SqlRow& row);
  bool append(size_t part, Value value);

  Evaluator& evaluator_;
  std::vector<Side> innerSides_, outerSides_;
  KeyEncoder encoder_;
};

// The slot that `exp` merely reads from a row of `table`; kNoSlot if it is anything else.
int plainSlotOf(const SqlValExp& exp, const SqlResultTable& table);

// Copies of a range of slots from many rows, found by key in the order of their arrival.
class JoinTable {
 public:
  // The cells lie directly behind.
  struct Entry {
    Entry* next;  // of the same key
    bool matched;
    const Value* cells() const { return reinterpret_cast<const Value*>(this + 1); }
  };

  JoinTable(const KeyEncoder& encoder, int firstSlot, int endSlot)
      : index_(encoder), firstSlot_(firstSlot), slotCount_(endSlot - firstSlot) {}

  // A row without a key is found only through `listAt`.
  void add(JoinKeys::Key key, const SqlRow& row);
  void clear();

  Entry* find(JoinKeys::Key key) const {
    const uint32_t number = key ? index_.find(*key) : KeyIndex::kAbsent;
    return number == KeyIndex::kAbsent ? nullptr : lists_[number + 1].first;
  }
  // Every entry is in one list; one may be empty.
  size_t listCount() const { return lists_.size(); }
  Entry* listAt(size_t number) const { return lists_[number].first; }
  // Puts an entry's cells into their slots.
  void load(const Entry& entry, SqlRow& row) const {
    std::copy_n(entry.cells(), slotCount_, row.cells() + firstSlot_);
  }

  size_t size() const { return size_; }
  size_t bytes() const {
    return memory_.reservedBytes() + index_.bytes() + lists_.size() * sizeof(List);
  }

 private:
  struct List {
    Entry* first = nullptr;
    Entry* last = nullptr;
  };

  KeyIndex index_;
  const int firstSlot_, slotCount_;
  Arena memory_;
  LargeVector<List> lists_ = LargeVector<List>(1);  // the rows without a key, then by key
  size_t size_ = 0;
};

// Makes `row` the one that a LEFT JOIN gives for an outer row without a match.
void fillWithNulls(SqlRow& row);

}  // namespace engine
