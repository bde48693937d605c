// Rows. A row is a small header followed by one cell for each slot of its layout. Rows and what
// their cells point to come from a pool that keeps freed pieces in lists by size, so a row can be
// given back at any time and in any order, and a running scan calls no allocator.
#pragma once

#include <bit>
#include <span>

#include "engine/types/arena.h"
#include "engine/types/value.h"

namespace engine {

class RowPool;
struct SqlColNode;
struct SqlValExp;

// Which slot of a row holds what. Planning builds it, as a part of a statement's result table.
struct RowLayout {
  static constexpr int kNoSlot = -1;
  struct Calculated {
    int slot;
    SqlValExp* expression;
  };

  // The query as it was written, also for the rows of one of its joined tables: this is how a
  // correlated column finds its row.
  const SqlStmtNode* query = nullptr;
  int slotCount = 0;
  std::span<int> columnBase;  // by table number: where the table begins in columnMap; -1: not here
  std::span<int> columnMap;   // by base plus column number: the slot, or kNoSlot if unused
  int ownColumnBase = 0;      // where the statement's own table begins in columnMap
  std::span<SqlColNode*> slotColumns;  // by slot; null for calculated slots
  std::span<Calculated> calculated;
  std::span<int> outputSlots;

  int slotOf(int table, int column) const {
    if (static_cast<size_t>(table) >= columnBase.size() || columnBase[table] < 0) return kNoSlot;
    const size_t position = columnBase[table] + column;
    return position < columnMap.size() ? columnMap[position] : kNoSlot;
  }
};

// The cells follow the header, so a row only ever comes from a RowPool.
struct SqlRow {
  // Expressions that have a result position are read from that slot and not computed.
  static constexpr uint32_t kHoldsResults = 0x10;

  const RowLayout* layout;
  RowPool* pool;
  // The row of the tables joined before, which has the same slots: it is read in place wherever
  // this row's slot is empty, until adoptOuter().
  const SqlRow* outer;
  uint32_t flags;
  int32_t slotCount;

  Value* cells() { return reinterpret_cast<Value*>(this + 1); }
  const Value* cells() const { return reinterpret_cast<const Value*>(this + 1); }
  const Value& operator[](int slot) const { return cells()[slot]; }
  // The same, looking through to the outer row.
  const Value& read(int slot) const {
    const Value& own = cells()[slot];
    return own.isEmpty() && outer && slot < outer->slotCount ? outer->read(slot) : own;
  }
  const Value& firstOutput() const { return read(layout->outputSlots[0]); }

  // Fills a slot with a copy of `value`, whose text need not be terminated.
  void set(int slot, const Value& value);
  // Fills it with the cell alone; the caller keeps the data alive.
  void borrow(int slot, Value value);
  void clear(int slot);
  // Makes the row as it was when it was new.
  void clear();
  // Adds a piece to the long value of a slot. Anything else that is there gives way to a new chain.
  void appendPiece(int slot, XoType type, const void* data, size_t size);
  // Copies the outer row's values into the empty slots and lets go of it.
  void adoptOuter();

  // The size that counts against the cache's and the row sets' limits. It is a convention that
  // users' settings rely on, and several times what the row really takes.
  size_t countedSize() const;
};

class RowPool {
 public:
  // A row with all slots empty. `layout` must outlive it.
  SqlRow* newRow(const RowLayout& layout) {
    auto* row = new (allocate(rowBytes(layout.slotCount)))
        SqlRow{&layout, this, nullptr, 0, layout.slotCount};
    for (int slot = 0; slot < row->slotCount; ++slot)
      new (row->cells() + slot) Value(Value::empty());
    return row;
  }
  // A whole copy, the outer row's values included.
  SqlRow* copyRow(const SqlRow& row);
  // Gives a row and its values back to the pool that it came from.
  static void freeRow(SqlRow* row) {
    RowPool& pool = *row->pool;
    for (const Value& cell : std::span(row->cells(), row->slotCount))
      if (cell.flags & Value::kPooled) pool.freeData(cell);
    pool.free(row, rowBytes(row->slotCount));
  }

  // Ends all rows at once and keeps the memory for the next ones, or gives it to the system.
  void reset();
  void release();

  // What the living rows really take.
  size_t bytesInUse() const { return inUse_; }

  // Bytes that last until they are freed, with the same size, or the pool is reset.
  void* allocate(size_t bytes) {
    const SizeClass size = classOf(bytes);
    inUse_ += size.bytes;
    FreePiece* piece = free_[size.index];
    if (!piece) return arena_.allocate(size.bytes);
    free_[size.index] = piece->next;
    return piece;
  }
  void free(const void* memory, size_t bytes) {
    const SizeClass size = classOf(bytes);
    inUse_ -= size.bytes;
    free_[size.index] = new (const_cast<void*>(memory)) FreePiece{free_[size.index]};
  }

 private:
  friend struct SqlRow;
  struct FreePiece {
    FreePiece* next;
  };
  struct SizeClass {
    size_t index, bytes;
  };
  // Sizes go in steps of 8 bytes up to here, and in powers of two from here on.
  static constexpr size_t kStep = 8, kLargestStepped = 1024;

  static SizeClass classOf(size_t bytes) {
    const size_t steps = (bytes + kStep - 1) / kStep;
    if (bytes <= kLargestStepped) return {steps, steps * kStep};
    return {kLargestStepped / kStep + std::bit_width(bytes - 1), std::bit_ceil(bytes)};
  }
  static size_t rowBytes(int slots) { return sizeof(SqlRow) + slots * sizeof(Value); }
  // The sizes are those that copyValue asked for.
  void freeData(const Value& value) {
    value.isLiteral() ? free(value.bytes, value.length + kTerminatorSize) : freeChainOrArray(value);
  }
  void freeChainOrArray(const Value& value);

  Arena arena_;
  // One list for each step, and one for each of the 64 powers of two.
  FreePiece* free_[kLargestStepped / kStep + 65] = {};
  size_t inUse_ = 0;
};

inline void SqlRow::borrow(int slot, Value value) {
  Value& cell = cells()[slot];
  if (cell.flags & Value::kPooled) pool->freeData(cell);
  value.flags &= ~Value::kPooled;
  cell = value;
}

inline void SqlRow::clear(int slot) { borrow(slot, Value{}); }

inline void SqlRow::clear() {
  for (Value& cell : std::span(cells(), slotCount)) {
    if (cell.flags & Value::kPooled) pool->freeData(cell);
    cell = Value::empty();
  }
  outer = nullptr;
  flags = 0;
}

inline void SqlRow::set(int slot, const Value& value) {
  if (value.isSelfContained()) return borrow(slot, value);
  borrow(slot, copyValue(value, *pool));
  cells()[slot].flags |= Value::kPooled;
}

}  // namespace engine
