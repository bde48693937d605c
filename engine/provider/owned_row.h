// A row that the engine's own sources of rows are building. It is freed unless the result takes it.
#pragma once

#include <memory>

#include "engine/base/errors.h"
#include "engine/provider/table_run.h"

namespace engine {

struct RowFreer {
  TableRun* run;
  void operator()(SqlRow* row) const { run->freeRow(row); }
};
using OwnedRow = std::unique_ptr<SqlRow, RowFreer>;

inline OwnedRow newOwnedRow(TableRun& run) { return {run.newRow(), {&run}}; }

inline void addToResult(OwnedRow row) {
  const bool withinLimit = row.get_deleter().run->addRowToTable(row.get());
  row.release();
  if (!withinLimit) throw Failure{};
}

}  // namespace engine
