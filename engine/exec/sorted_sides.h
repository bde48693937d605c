// Both sides of a join in the order of their keys, for a merge: beside each outer row come the
// records with its key.
#pragma once

#include <optional>
#include <string>

#include "engine/exec/external_sort.h"
#include "engine/exec/join_table.h"
#include "engine/exec/row_buffer.h"

namespace engine {

class SortedSides {
 public:
  // `outerLimit` is for the outer rows until finishOuterRows, and `limit` for all that follows.
  SortedSides(DamStmt& statement, const SqlResultTable& table, const KeyEncoder& keys,
              MemoryLimit outerLimit, MemoryLimit limit);

  // First all outer rows, and then the records.
  void addOuterRow(JoinKeys::Key key, const SqlRow& row);
  void finishOuterRows();
  void addRecord(std::string_view key, const SqlRow& row) { records_.add(key, row); }
  void finishRecords();

  // Null at the end. Those without a key, which match nothing, come last.
  const SqlRow* nextOuterRow();
  // The next record with the key of that row; null after the last.
  const SqlRow* nextMatch() { return hasKey_ ? matches_.next() : nullptr; }

 private:
  void gatherMatches(std::string_view key);

  const KeyEncoder& keys_;
  RowSorter outerRows_;
  RowBuffer keylessRows_;
  RowSorter records_;
  const SqlRow* ahead_ = nullptr;  // the first record that no outer row has reached
  std::optional<std::string> key_;
  bool hasKey_ = false;  // of the present outer row
  RowBuffer matches_;    // the records with `key_`
};

}  // namespace engine
