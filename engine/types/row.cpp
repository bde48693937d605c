// What rows do beyond the few operations that every scan needs inline.
#include "engine/types/row.h"

#include <algorithm>

namespace engine {
namespace {

// The convention behind countedSize.
constexpr size_t kCountedRow = 80, kCountedSlot = 8, kCountedValue = 172, kCountedInline = 44,
                 kCountedChain = 56;

size_t countedSizeOf(const Value& value) {
  if (value.isLiteral() && value.length + kTerminatorSize <= kCountedInline) return kCountedValue;
  switch (value.kind) {
    case ValueKind::Null: return kCountedValue;
    case ValueKind::Chain: return kCountedValue + kCountedChain + value.chain->size;
    case ValueKind::Literal: {
      const size_t terminator = isWideText(value.type) ? 2 : isBinary(value.type) ? 0 : 1;
      // A one-byte text of length 43 makes a buffer of 44 and counts 172; at 44 the buffer is 45
      // and counts 172 + 45 = 217.
      const size_t buffer = value.length + terminator;
      return kCountedValue + (buffer > kCountedInline ? buffer : 0);
    }
    default: return 0;
  }
}

}  // namespace

// A cell that holds no chain loses its value to a new, empty one. `cell` is a reference, so the
// append at the end goes to whatever chain the slot holds by then.
void SqlRow::appendPiece(int slot, XoType type, const void* data, size_t size) {
  Value& cell = cells()[slot];
  if (cell.kind != ValueKind::Chain) {
    borrow(slot, Value::ofChain(newChain(*pool), type));
    cell.flags |= Value::kPooled;
  } else if (!(cell.flags & Value::kPooled)) {
    set(slot, cell);
  }
  engine::appendPiece(*cell.chain, data, size, *pool);
}

// Fills only the empty slots, and only as many as both rows have. The link is cut last, as the
// loop still reads through it.
void SqlRow::adoptOuter() {
  if (!outer) return;
  for (int slot = 0; slot < std::min(slotCount, outer->slotCount); ++slot)
    if (cells()[slot].isEmpty()) set(slot, outer->read(slot));
  outer = nullptr;
}

// Three null slots count 80 + 3 * 8 + 3 * 172 = 620.
size_t SqlRow::countedSize() const {
  size_t size = kCountedRow + kCountedSlot * slotCount;
  for (int slot = 0; slot < slotCount; ++slot) size += countedSizeOf(read(slot));
  return size;
}

// The source serves as the outer row just long enough for adoptOuter to fill the new row's empty
// slots; the copy keeps no link to it.
SqlRow* RowPool::copyRow(const SqlRow& row) {
  SqlRow* copy = newRow(*row.layout);
  copy->flags = row.flags;
  copy->outer = &row;
  copy->adoptOuter();
  return copy;
}

void RowPool::reset() {
  arena_.reset();
  // These lists must go along with the arena, or they could hand out memory that it has given out
  // anew.
  std::fill(std::begin(free_), std::end(free_), nullptr);
  inUse_ = 0;
}

void RowPool::release() {
  reset();
  arena_.release();
}

void RowPool::freeChainOrArray(const Value& value) {
  if (value.kind == ValueKind::Chain) {
    while (DataChain::Piece* piece = value.chain->first) {
      // Unlinked first, because `next` lies in the piece being freed.
      value.chain->first = piece->next;
      free(piece, sizeof *piece + piece->size + kTerminatorSize);
    }
    free(value.chain, sizeof(DataChain));
  } else if (value.kind == ValueKind::Array) {
    // Elements go before the array that holds them. With 3 of 8 places filled, three are visited,
    // but the room of eight is returned.
    for (const Value& element : std::span(value.array->elements, value.array->count))
      if (!element.isSelfContained()) freeData(element);
    free(value.array, sizeof(ValueArray) + value.array->capacity * sizeof(Value));
  }
}

}  // namespace engine
