/*
 * Makes the rows that a provider fills, completes their calculated slots and passes them to the
 * sink. A row goes from make() through deliver() or deliverAsItIs() to free(), which keeps it for
 * the next make() if it can. The layout noted by plan() decides which rows may be kept and whether
 * calculated slots can be filled by plain copying.
 */
#include "engine/exec/provider_rows.h"

#include "engine/base/trace.h"

namespace engine {

ProviderRows::ProviderRows(SqlStmtNode& node, ReusedRow& reused, RowFilter& filter, RowSets& sets)
    : node_(node),
      evaluator_(*node.hstmt->evaluator),
      reused_(reused),
      filter_(filter),
      sets_(sets) {}

// A single calculated slot that is not a plain column leaves copiedSlots_ unset, and the evaluator
// then does all of them. COUNT(*) slots need no source and are passed over.
void ProviderRows::plan() {
  planned_ = node_.resultTable;
  if (!planned_ || verbose(kVerboseEvaluation)) return;
  std::vector<CopiedSlot> copied;
  for (const auto& [slot, exp] : planned_->calculated) {
    if (exp->setFunctions & kSetCountAll) continue;
    const int source = plainSlotOf(*exp, *planned_);
    if (source == RowLayout::kNoSlot) return;
    copied.push_back({slot, source});
  }
  copiedSlots_ = std::move(copied);
}

SqlRow* ProviderRows::make() {
  SqlRow* row = reused_.take();
  if (!row) row = pool_.newRow(*node_.resultTable);
  TRACE(TM_CALL, "sql_create_row_from_result_cache() removing row(0x%lx) from row_result_cache.",
        row);
  return row;
}

void ProviderRows::free(SqlRow* row) {
  TRACE(TM_CALL, "sql_free_row() adding row(0x%lx) to row_result_cache.", row);
  filter_.forget(*row);
  reused_.noteRejected(nullptr);
  if (sets_.areAttached()) sets_.detach(*row);
  // A row of another layout, such as one from makeFor(), is not kept, because make() would hand it
  // out as a planned one.
  if (row->layout != planned_ || !reused_.keep(*row)) RowPool::freeRow(row);
}

// Whether that has filled all calculated slots. They borrow their data, since the row is about to
// end.
inline bool ProviderRows::fillByCopying(SqlRow& row) const {
  if (row.layout != planned_ || !copiedSlots_) return false;
  for (const auto [slot, source] : *copiedSlots_) {
    if (!row[slot].isEmpty()) continue;
    const Value& value = row.read(source);
    // Slots copied so far stay filled; the evaluator is called for the row after this.
    if (value.isEmpty()) return false;
    row.cells()[slot] = value;
    row.cells()[slot].flags &= ~Value::kPooled;
  }
  return true;
}

void ProviderRows::deliver(SqlRow* row) {
  if (row->layout->calculated.empty()) {
    TRACE(TM_CALL, "dam_completeCalcRow() called. Result row does not have any calculated values");
  } else if (!fillByCopying(*row)) {
    evaluator_.completeCalculatedSlots(*row);
  }
  if (sink_) sink_->add(*row);
  // The number is the row's position among those delivered, from 0, by which the reader of the
  // next table takes its row sets. This has to precede free(), which detaches them.
  if (sets_.areAttached()) sets_.handOver(*row, delivered_);
  ++delivered_;
  free(row);
}

void ProviderRows::deliverAsItIs(SqlRow* row) {
  if (sink_) sink_->add(*row);
  free(row);
}

}  // namespace engine
