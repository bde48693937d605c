#include "engine/exec/table_reader.h"

namespace engine {

bool isFullBlock(const SqlStmtNode& node, int64_t rows) {
  const DamStmt& statement = *node.hstmt;
  if (rows < std::max(statement.fetchBlockSize, 1) || (node.flags & kStmtNested)) return false;
  // Under a time-out it pauses only once it has more rows than the caller will ever take.
  return statement.deadline == 0 || (statement.maxRows > 0 && rows > statement.maxRows);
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
