// How rows travel between the stages of a query, and how much a stage may keep in memory.
#pragma once

#include <cstdint>

#include "engine/base/statement.h"
#include "engine/plan/result_table.h"

namespace engine {

// A row is only lent to a sink: what it needs later, it copies.
class RowSink {
 public:
  virtual ~RowSink() = default;
  virtual void add(const SqlRow& row) = 0;
};

class RowStream {
 public:
  virtual ~RowStream() = default;
  // Valid until the next call; null at the end.
  virtual const SqlRow* next() = 0;
  // Roughly how much of it has been given, from 0 to 1; or 1 if it cannot tell.
  virtual double shareGiven() const { return 1; }
};

// Takes all its rows, and after `finish` gives its own.
class RowStage : public RowSink, public RowStream {
 public:
  static constexpr int64_t kUnknownSize = -1;

  virtual void finish() = 0;
  // The rows that it will give, if that is known beforehand.
  virtual int64_t size() const = 0;
  virtual bool onDisk() const = 0;
};

struct MemoryLimit {
  // The cache's: its memory size, or without one its number of rows. None if there is no cache.
  static MemoryLimit of(const DiskCacheOptions& cache) {
    if (!cache.enabled()) return {};
    if (cache.memoryBytes > 0) return {.bytes = static_cast<size_t>(cache.memoryBytes)};
    return {.rows = static_cast<size_t>(std::max<int64_t>(cache.blockRows, 1))};
  }

  bool reachedBy(size_t heldRows, size_t heldBytes) const {
    return heldRows >= rows || heldBytes > bytes;
  }
  bool limitsBytes() const { return bytes != SIZE_MAX; }
  // A share of the bytes.
  MemoryLimit dividedBy(size_t parts) const {
    return {rows, limitsBytes() ? bytes / parts : bytes};
  }

  bool operator==(const MemoryLimit&) const = default;

  size_t rows = SIZE_MAX;
  size_t bytes = SIZE_MAX;
};

// A row that is filled again and again with cells whose data lies elsewhere.
class ScratchRow {
 public:
  explicit ScratchRow(const RowLayout& layout, uint32_t flags = 0)
      : storage_((sizeof(SqlRow) + sizeof(Value) - 1) / sizeof(Value) + layout.slotCount),
        row_(new (storage_.data()) SqlRow{&layout, nullptr, nullptr, flags, layout.slotCount}) {
    std::uninitialized_value_construct_n(row_->cells(), layout.slotCount);
  }
  ScratchRow(const ScratchRow&) = delete;

  SqlRow& operator*() const { return *row_; }
  SqlRow* operator->() const { return row_; }

 private:
  std::vector<Value> storage_;
  SqlRow* row_;
};

using Slots = std::vector<int>;

// The slots from `first` up to, not including, `end`.
inline Slots slotRange(int first, int end) {
  Slots slots;
  while (first < end) slots.push_back(first++);
  return slots;
}

}  // namespace engine
