// The rows of one table on the direct road. They are pulled, one record at a time, by a reader that
// tests and joins them: from the built-in store, from a subquery in FROM, or from a provider that
// is asked for all of them at once (provider_scan.h).
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "engine/eval/evaluator.h"
#include "sqlengine_provider.h"

namespace engine {

struct Value;

struct ScanColumn {
  const SqlColNode* column;
  int slot;  // the cell that takes its value
};

// A scan delivers its columns in two steps, so that a record which fails the conditions costs only
// the fields that they read. The text of the cells stays valid until `next` or `rewind`.
class TableScan {
 public:
  virtual ~TableScan() = default;

  // Moves to the next record and fills the cells of the early columns; false at the end.
  virtual bool next(Value* cells) = 0;
  // Fills the cells of the late columns from the same record.
  virtual void complete(Value* cells) = 0;
  // Starts again, with the same records.
  virtual void rewind() = 0;
  // Roughly how much of the table lies behind it, from 0 to 1; or 1 if it cannot tell.
  virtual double shareRead() const { return 1; }
  // Ends what a provider has open for it. Only `rewind` may follow.
  virtual void close() {}
};

// The built-in store's scan of the table of `node`, whose query has been started. Both lists may
// be empty, and they outlive the scan. It may leave out records that lack the wanted number in one
// of the early columns.
std::unique_ptr<TableScan> openStoreScan(SqlStmtNode& node, std::span<const ScanColumn> early,
                                         std::span<const ScanColumn> late,
                                         std::optional<WantedNumber> wanted);

}  // namespace engine
