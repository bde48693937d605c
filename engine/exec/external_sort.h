// Sorts records by their keys, in bounded memory. Records gather until the limit is reached; each
// such batch is sorted and written to the disk cache as a run. The runs are merged many at a time
// while they are read. Only if there are more than can be open together do they first go through
// passes between two sort files. For as long as records arrive in order behind a run, they are
// added to it at once, so a table that is already sorted makes one run.
//
// Where only the first few are wanted, those gather in memory, and whatever can't be among them is
// dropped as it comes.
//
// The sort is stable, so rows with equal keys come in the same order whatever the limit is.
#pragma once

#include <memory>

#include "engine/cache/disk_cache.h"
#include "engine/exec/key_sort.h"

namespace engine {

// A record: its key, and directly behind that its payload.
struct SortEntry : SortKey {
  SortEntry() = default;
  SortEntry(const char* bytes, size_t keySize, size_t payloadSize)
      : SortEntry(KeyPrefix({bytes, keySize}), bytes, keySize, payloadSize) {}
  SortEntry(KeyPrefix prefix, const char* bytes, size_t keySize, size_t payloadSize)
      : SortKey(prefix, bytes, keySize), payloadSize(static_cast<uint32_t>(payloadSize)) {}

  std::string_view payload() const { return {bytes + keySize, payloadSize}; }

  // As a record of the disk cache: the size of the key, the key and the payload.
  static void appendRecord(RecordChain& chain, std::string_view key, std::string_view payload);
  static SortEntry ofRecord(std::string_view record);

  uint32_t payloadSize = 0;
};
static_assert(sizeof(SortEntry) == sizeof(SortKey), "an entry fills the end of its base");

class ExternalSort {
 public:
  // With `wanted`, only so many records of the lowest keys matter, and the others may be dropped.
  ExternalSort(DamStmt& statement, const KeyEncoder& keys, MemoryLimit limit,
               size_t wanted = SIZE_MAX);
  ~ExternalSort();

  // Adds the values in `slots` of `row` under `key`.
  void add(std::string_view key, const SqlRow& row, std::span<const int> slots);
  void finish();
  // Valid until the next call; null at the end.
  const SortEntry* next();

  int64_t size() const { return size_; }
  bool onDisk() const { return !runs_.empty(); }
  // All of them, sorted, once it is finished and unless it is on disk.
  std::span<const SortEntry> entriesInMemory() const { return entries_; }

 private:
  class Merge;
  // The runs of one pass follow each other in one chain, so that short ones share a block.
  struct Run {
    RecordChain::Position start;
    size_t size;
  };

  void dropUnwanted();
  void writeRun();
  void mergeUntilFewRuns();
  void traceRuns(int pass) const;
  void endFinalPass();
  void reserveEntries();
  bool continuesLastRun(KeyPrefix prefix, size_t keySize) const;
  void appendToLastRun(std::string_view key, std::string_view payload);

  DamStmt& statement_;
  const KeyEncoder& keys_;
  const MemoryLimit limit_;
  const size_t wanted_;
  int64_t size_ = 0;

  FieldWriter writer_;
  Arena memory_;
  size_t heldBytes_ = 0;
  LargeVector<SortEntry> entries_;
  size_t position_ = 0;
  std::optional<std::string> lastWanted_;  // once as many as are wanted have no higher key

  std::unique_ptr<RecordChain> chain_;
  std::vector<Run> runs_;
  KeyPrefix lastWritten_;
  std::unique_ptr<Merge> merge_;
};

// ORDER BY.
class RowSorter final : public RowStage {
 public:
  RowSorter(DamStmt& statement, const RowLayout& layout, KeyEncoder keys, Slots slots,
            MemoryLimit limit, size_t wanted = SIZE_MAX)
      : keys_(std::move(keys)),
        slots_(std::move(slots)),
        sort_(statement, keys_, limit, wanted),
        row_(layout) {}

  void add(const SqlRow& row) override { add(keys_.keyOf(row), row); }
  // Under a key that the caller has made with an equal encoder.
  void add(std::string_view key, const SqlRow& row) { sort_.add(key, row, slots_); }
  void finish() override { sort_.finish(); }
  int64_t size() const override { return sort_.size(); }
  bool onDisk() const override { return sort_.onDisk(); }

  const SqlRow* next() override;
  // Of the row last given.
  std::string_view key() const { return current_->key(); }

 private:
  KeyEncoder keys_;
  const Slots slots_;
  ExternalSort sort_;
  const SortEntry* current_ = nullptr;
  ScratchRow row_;
  Arena memory_;
};

}  // namespace engine
