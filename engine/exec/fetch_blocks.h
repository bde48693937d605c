// Handing out a result that a provider delivers block by block, as queries and procedures both do.
#pragma once

#include "engine/base/trace.h"
#include "engine/exec/execution.h"

namespace engine {

// The next row, or null after the last. `next` gives that of the current block, and while `pending`
// holds `fetchBlock` replaces the block, which may come back empty. Only that call counts towards
// the statement's time-out.
template <class Next, class Pending, class FetchBlock>
const SqlRow* nextRowOfBlocks(DamStmt& statement, Next next, Pending pending,
                              FetchBlock fetchBlock) {
  if (const SqlRow* row = next()) {
    TRACE(TM_DETAIL, "sqldrv_fetch_row() Returning row from already processed result set");
    return row;
  }
  while (pending()) {
    TRACE(TM_INFORMATION, "sqldrv_fetch_row() Calling IP to return pending result set");
    statement.resumeClock();
    fetchBlock();
    statement.pauseClock();
    if (const SqlRow* row = next()) {
      TRACE(TM_DETAIL, "sqldrv_fetch_row() Returning row from newly processed result set");
      return row;
    }
  }
  return nullptr;
}

// For `fetchBlock`: says what it has brought.
inline void traceFetchedBlock(ResultState state, int64_t rows) {
  if (state == ResultState::kMoreResultSets) {
    TRACE(TM_INFORMATION,
          "sqldrv_fetch_row() Query executed successfully. IP has returned the entire result set "
          "(More ResultSets are available). NumResRows=%d",
          rows);
  } else {
    TRACE(TM_INFORMATION,
          "sqldrv_fetch_row() Fetched more results successfully. IP has returned %s result set. "
          "NumResRows=%d",
          state == ResultState::kPending ? "partial" : "entire", rows);
  }
}

}  // namespace engine
