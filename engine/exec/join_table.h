// Matching rows by the equalities of a join, for block joins and for the direct road.
#pragma once

#include <optional>

#include "engine/eval/evaluator.h"
#include "engine/exec/key_index.h"
#include "engine/tree/chains.h"

namespace engine {

// The two sides of a join's equalities. Their keys are equal exactly when all equalities hold.
class JoinKeys {
 public:
  struct Equality {
    const SqlCond* cond;
    const SqlValExp* inner;
    const SqlValExp* outer;
    bool isRange = false;  // `cond` is an inequality, for which keys are only in the right order
  };
  // Nothing for a row that can match no other, as with a NULL. Valid until the next key.
  using Key = std::optional<std::string_view>;

  // `beside` are further conditions on a match. Of kind = 'N' AND b.no = CAST(a.code AS INTEGER)
  // the first keeps a row whose code is no number from an error.
  JoinKeys(Evaluator& evaluator, const SqlResultTable& table,
           const std::vector<Equality>& equalities, const Operands& beside = {});

  bool empty() const { return innerSides_.empty(); }
  const KeyEncoder& encoder() const { return encoder_; }
  Key innerKey(const SqlRow& row) { return keyOf(innerSides_, row); }
  Key outerKey(const SqlRow& row) { return keyOf(outerSides_, row); }

 private:
  struct Side {
    const SqlValExp* expression;
    int slot;  // kNoSlot if it has to be computed
    XoType compareType;
    bool isRange, dropsBlanks;
  };

  Key keyOf(const std::vector<Side>& sides, const SqlRow& row) {
    encoder_.begin();
    for (size_t part = 0; const Side& side : sides) {
      const Value* cell = side.slot == RowLayout::kNoSlot ? nullptr : &row.read(side.slot);
      if (cell && cell->isLiteral() && cell->type == encoder_.parts()[part].type &&
          !side.dropsBlanks) {
        encoder_.append(part, *cell);
      } else if (!append(part, side, row)) {
        return std::nullopt;
      }
      ++part;
    }
    return encoder_.key();
  }
  bool append(size_t part, const Side& side, const SqlRow& row);
  bool isRuledOut(const SqlRow& row, int rows);

  Evaluator& evaluator_;
  const SqlResultTable& table_;
  const Operands beside_;
  std::vector<Side> innerSides_, outerSides_;
  KeyEncoder encoder_;
};

// Whose columns an expression or a condition reads. One that must be computed anew each time counts
// as kBoth.
enum Rows { kNeither = 0, kOuterRow = 1, kOwnRecord = 2, kBoth = 3 };
int rowsReadBy(SqlNode* root, const SqlResultTable& table);

// The sides of `cond`, which may be null, if it is an equality that has the table's own columns on
// one side only. Either side may be computed.
std::optional<JoinKeys::Equality> equalityOf(const SqlCond* cond, const SqlResultTable& table);

// The slot that `exp` merely reads from a row of `table`; kNoSlot if it is anything else.
int plainSlotOf(const SqlValExp& exp, const SqlResultTable& table);

// Copies of a range of slots from many rows, found by key in the order of their arrival.
class JoinTable {
 public:
  static constexpr uint8_t kMany = 32;
  // The cells lie directly behind.
  struct Entry {
    Entry* next;    // of the same key
    int cellCount;  // empty cells at the end are left out
    bool matched;
    uint8_t place;  // how many of the same key come before it; kMany + 1 is any more
    const Value* cells() const { return reinterpret_cast<const Value*>(this + 1); }
  };

  JoinTable(const KeyEncoder& encoder, int firstSlot, int endSlot)
      : index_(encoder), firstSlot_(firstSlot), slotCount_(endSlot - firstSlot) {}

  // A row without a key is found only through `listAt`.
  Entry& add(JoinKeys::Key key, const SqlRow& row);
  void clear();

  Entry* find(JoinKeys::Key key) {
    const uint32_t number = key ? index_.find(*key) : KeyIndex::kAbsent;
    return number == KeyIndex::kAbsent ? nullptr : lists_[number].first;
  }
  // Every entry is in exactly one list. List 0 has those without a key, and may be empty.
  size_t listCount() const { return lists_.size() + 1; }
  Entry* listAt(size_t number) const { return (number ? lists_[number - 1] : keyless_).first; }
  // Puts an entry's cells into their slots.
  void load(const Entry& entry, SqlRow& row) const {
    Value* cells = row.cells() + firstSlot_;
    for (int i = 0; i < entry.cellCount; ++i) cells[i] = entry.cells()[i];
    std::fill(cells + entry.cellCount, cells + slotCount_, Value::empty());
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
  SegmentedVector<List> lists_;  // by the number of their key
  List keyless_;
  size_t size_ = 0;
};

// Makes `row` the one that a LEFT JOIN gives for an outer row without a match.
void fillWithNulls(SqlRow& row);

}  // namespace engine
