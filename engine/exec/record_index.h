// The records of a table in the order of their keys, for looking keys up in any order when a hash
// table would take too much memory. Only the columns that are asked for are kept, packed as in the
// disk cache.
//
// Records that fit into memory are searched where the sort has left them. Otherwise they go to a
// file of small blocks, and memory keeps the blocks that were read first, and signposts: the keys
// of some records, one in each block or more. With the signposts 10, 20, 20, 35, a search for 20
// starts reading at 10, since the records behind it may end in 20s.
#pragma once

#include "engine/exec/external_sort.h"

namespace engine {

class RecordIndex {
 public:
  RecordIndex(DamStmt& statement, const KeyEncoder& keys, Slots slots);

  void add(std::string_view key, const SqlRow& row) { sort_->add(key, row, slots_); }
  void finish();

  // Goes before the records of `key`. Without a key, as for a NULL, it finds none.
  void seek(std::optional<std::string_view> key);
  // Puts the next of them into the cells of its slots, until the next call; false at their end.
  bool loadNext(Value* cells);

 private:
  struct Signpost {
    std::string key;
    RecordChain::Position position;
    bool opensBlock;
  };

  std::optional<SortEntry> nextEntry();

  DamStmt& statement_;
  const KeyEncoder& keys_;
  const Slots slots_;
  const MemoryLimit limit_;
  std::optional<std::string> wanted_;
  Arena values_;

  std::optional<ExternalSort> sort_;  // it stays only if it has all records in memory
  std::span<const SortEntry> unread_;

  std::unique_ptr<RecordChain> chain_;
  std::vector<Signpost> signposts_;
  std::optional<RecordChain::Reader> reader_;
};

}  // namespace engine
