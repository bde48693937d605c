// Rows kept in the order in which they came: in memory up to a limit, and beyond it all of them in
// the disk cache, from which they come back in blocks of the same limit.
#pragma once

#include <memory>
#include <optional>

#include "engine/cache/disk_cache.h"
#include "engine/cache/record.h"
#include "engine/exec/row_stream.h"

namespace engine {

class RowBuffer final : public RowStage {
 public:
  // Keeps the values in `slots`; the rows that it gives have the others empty.
  RowBuffer(DamConn& connection, const RowLayout& layout, Slots slots, MemoryLimit limit = {})
      : connection_(connection), layout_(layout), slots_(std::move(slots)), limit_(limit) {}

  void add(const SqlRow& row) override;
  // Also starts reading again.
  void finish() override;
  int64_t size() const override { return size_; }
  bool onDisk() const override { return chain_ != nullptr; }
  // Drops all rows, and keeps their memory for the next.
  void clear();

  const SqlRow* next() override {
    if (position_ == block_.size() && nextBlock().empty()) return nullptr;
    return block_[position_++];
  }
  // The rows that are in memory together, which may be reordered; empty at the end.
  std::span<SqlRow*> nextBlock();
  // All rows of a buffer that is not on disk.
  std::span<SqlRow* const> rows() const { return rows_; }

 private:
  SqlRow* newRow();
  void hold(SqlRow* row);
  void write(const SqlRow& row);
  void moveToDisk();
  void dropHeldRows();

  DamConn& connection_;
  const RowLayout& layout_;
  const Slots slots_;
  const MemoryLimit limit_;
  int64_t size_ = 0;

  Arena memory_;
  std::vector<SqlRow*> rows_;
  size_t countedBytes_ = 0;

  FieldWriter writer_;
  std::unique_ptr<RecordChain> chain_;
  std::optional<RecordChain::Reader> reader_;

  bool unread_ = false;
  std::span<SqlRow*> block_;
  size_t position_ = 0;
};

}  // namespace engine
