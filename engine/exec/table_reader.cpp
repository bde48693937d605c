/*
 * Collects the rows of one reader into batches for the next link, acting as the sink of that
 * reader; a new batch replaces the old one, whose rows are then gone.
 */
#include "engine/exec/table_reader.h"

namespace engine {

bool isFullBlock(const SqlStmtNode& node, int64_t rows) {
  return rows >= std::max(node.hstmt->fetchBlockSize, 1) && !(node.flags & kStmtNested);
}

OuterRows::OuterRows(TableReader& reader, SqlStmtNode& node)
    : reader_(reader),
      node_(node),
      batch_(node.hstmt->connection, *node.resultTable,
             slotRange(0, node.resultTable->columnSlotCount),
             MemoryLimit::of(node.hstmt->connection.cacheOptions)) {}

void OuterRows::open() {
  batch_.clear();
  more_ = true;
}

bool OuterRows::full() const {
  // With a block of 100, leastRows_ of 250 stops at 250, and 0 stops at 100. A nested statement is
  // never full.
  return batch_.size() >= leastRows_ && isFullBlock(node_, batch_.size());
}

bool OuterRows::nextBatch(int64_t leastRows) {
  leastRows_ = leastRows;
  batch_.clear();
  while (more_ && batch_.size() == 0) more_ = reader_.produce(*this);
  batch_.finish();
  return batch_.size() > 0;
}

const SqlRow* OuterRows::next() {
  const SqlRow* row = batch_.next();
  return row || !nextBatch() ? row : batch_.next();
}

}  // namespace engine
