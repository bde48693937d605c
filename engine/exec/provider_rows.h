// The rows of one table's run: made for the provider, and passed on to the next stage when it adds
// them.
#pragma once

#include "engine/exec/row_filter.h"
#include "engine/exec/row_sets.h"

namespace engine {

class ProviderRows {
 public:
  // `reused` is the row that waits for its next use.
  ProviderRows(SqlStmtNode& node, ReusedRow& reused, RowFilter& filter, RowSets& sets);

  // To be called before the passes are planned. Only rows of the layout that the node has then are
  // used again.
  void plan();
  const SqlResultTable* plannedLayout() const { return planned_; }

  SqlRow* make();
  SqlRow* makeFor(const RowLayout& layout) { return pool_.newRow(layout); }
  SqlRow* copyOf(const SqlRow& row) { return pool_.copyRow(row); }
  void free(SqlRow* row);

  void sendTo(RowSink* sink) { sink_ = sink; }
  // Begins to number the rows that are delivered, from 0. What has been attached to a row is handed
  // over under its number.
  void restart() { delivered_ = 0; }
  // These two end the row. The first completes what is calculated from it.
  void deliver(SqlRow* row);
  void deliverAsItIs(SqlRow* row);

 private:
  bool fillByCopying(SqlRow& row) const;

  SqlStmtNode& node_;
  Evaluator& evaluator_;
  ReusedRow& reused_;
  RowFilter& filter_;
  RowSets& sets_;
  RowPool pool_;
  RowSink* sink_ = nullptr;
  int64_t delivered_ = 0;

  const SqlResultTable* planned_ = nullptr;
  // The calculated slots, if each only repeats a column, as the operands of set functions mostly
  // do.
  struct CopiedSlot {
    int slot, source;
  };
  std::optional<std::vector<CopiedSlot>> copiedSlots_;
};

}  // namespace engine
