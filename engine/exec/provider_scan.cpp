#include "engine/exec/provider_scan.h"

#include "engine/exec/provider_run.h"
#include "engine/exec/row_buffer.h"
#include "engine/provider/capabilities.h"

namespace engine {
namespace {

// FROM a, b WHERE b.x > a.x AND b.y = 1, scanned for b, is to its provider the statement
//
//   SELECT b.x FROM b WHERE b.y = 1
//
// It is made once for a prepared statement, since providers may remember its handle.
SqlStmtNode& scanStatementOf(SqlStmtNode& node, const Operands& conditions,
                             std::span<const ScanColumn> early, std::span<const ScanColumn> late) {
  if (node.scan) return *node.scan;
  XmTree& tree = *node.hstmt->queryTree;
  auto* table = tree.make<SqlTableNode>(*node.tables.front());
  table->joinType = SqlJoinType::kNone;
  table->joinCondition = nullptr;
  // Like an inner table, it may be read anew, and must then be the same.
  table->processOrder = std::max(table->processOrder, 1);
  table->columns = {};
  for (const SqlColNode* column : node.tables.front()->columns) {
    table->columns.append(tree, tree.make<SqlColNode>(*column));
    table->columns.back()->usage = 0;
  }
  for (const auto columns : {early, late}) {
    for (const ScanColumn& used : columns)
      table->columns[used.column->columnNumber]->usage = kUsedInResult;
  }
  SqlLogicExp* where = chainOf(tree, SqlLogicType::kAnd, conditions);
  for (const SqlColNode* tested : nodesOf<SqlColNode>(where, Reach::kOwnStatement))
    table->columns[tested->columnNumber]->usage |= kUsedInCondition;
  // A provider gives a row only with some column in it.
  if (early.empty() && late.empty() && !where && !table->columns.empty()) {
    table->columns.front()->usage = kUsedInResult;
    table->columns.front()->isOnlyCounted = true;
  }

  SqlStmtNode* scan = makeStatement(tree, DAM_SELECT);
  scan->tables.append(tree, table);
  scan->where = where;
  scan->parent = node.parent;
  scan->hstmt = node.hstmt;
  initialiseResultTable(tree, *scan);
  return *(node.scan = scan);
}

class ProviderScan final : public TableScan {
 public:
  ProviderScan(SqlStmtNode& node, std::span<const ScanColumn> early,
               std::span<const ScanColumn> late)
      : early_(slotsOf(node, early)),
        late_(slotsOf(node, late)),
        run_(node),
        block_(node.hstmt->connection, *node.resultTable,
               slotRange(0, node.resultTable->columnSlotCount),
               MemoryLimit::of(node.hstmt->connection.cacheOptions)) {
    run_.planPasses();
    run_.sendRowsTo(&block_);
    start();
  }

  bool next(Value* cells) override {
    while (!(row_ = block_.next())) {
      if (!more_) return false;
      block_.clear();
      more_ = run_.callProvider();
      block_.finish();
    }
    fill(early_, cells);
    return true;
  }
  void complete(Value* cells) override { fill(late_, cells); }

  void rewind() override {
    close();
    start();
  }
  void close() override { run_.close(); }

 private:
  void start() {
    block_.clear();
    run_.start();
    more_ = true;
  }

  // From the slots of the provider's rows to those of the joined ones.
  using SlotPairs = std::vector<std::pair<int, int>>;

  static SlotPairs slotsOf(const SqlStmtNode& node, std::span<const ScanColumn> columns) {
    SlotPairs pairs;
    for (const auto& [column, slot] : columns) {
      const int source =
          node.resultTable->slotOf(node.tables.front()->number, column->columnNumber);
      pairs.emplace_back(source, slot);
    }
    return pairs;
  }

  void fill(const SlotPairs& slots, Value* cells) const {
    for (const auto& [source, slot] : slots) {
      cells[slot] = (*row_)[source];
      cells[slot].flags = 0;
    }
  }

  const SlotPairs early_, late_;
  ProviderRun run_;
  RowBuffer block_;  // what the last call has brought
  const SqlRow* row_ = nullptr;
  bool more_ = false;
};

}  // namespace

std::unique_ptr<TableScan> openProviderScan(SqlStmtNode& node, const Operands& conditions,
                                            std::span<const ScanColumn> early,
                                            std::span<const ScanColumn> late) {
  return std::make_unique<ProviderScan>(scanStatementOf(node, conditions, early, late), early,
                                        late);
}

}  // namespace engine
