/*
 * Joins outer rows with the rows of one inner table and delivers the pairs that the filter
 * accepts. For a single outer row the order is begin, joinWithoutCall, then, if that returns
 * false, the calls to the provider with remember for a match, and at last end, which adds the NULL
 * row of a LEFT JOIN. joinBlock makes the calls for many outer rows at once and then runs begin
 * and end around the matches of each. The filter is shared state: it must know the outer row
 * before a row is judged.
 */
#include "engine/exec/outer_row_join.h"

#include "engine/base/trace.h"

namespace engine {

OuterRowJoin::OuterRowJoin(SqlStmtNode& node, ProviderPasses& passes, RowFilter& filter,
                           ProviderRows& rows)
    : node_(node), passes_(passes), filter_(filter), rows_(rows) {}

void OuterRowJoin::plan() {
  // The short cuts are looked for even if block joins are off, since joining row by row uses them.
  findShortCuts();
  if (!node_.hstmt->connection.properties.blockJoins) return;
  blocks_ = BlockJoin::tryMake(passes_.planTree(), node_, passes_.searchPlan());
  if (verbose(kVerboseStatements)) {
    dump("********** Query on Table:%ls.BlockJoin processing is %s\n", node_.tables.front()->name,
         blocks_ ? "Enabled" : "Disabled");
  }
}

void OuterRowJoin::restart() {
  // This resets the BlockJoin itself and keeps it, whereas stopJoiningInBlocks drops it and so
  // changes over to single rows.
  if (blocks_) blocks_->reset();
  filter_.setOuterRow(nullptr);
  filter_.setBlock(nullptr);
}

// Two ways to spare an inner table's provider a call. An outer row in which a column that ON needs
// is the NULL of an earlier LEFT JOIN can match nothing. And where the whole condition is an
// equality on a unique index, the row that was found last serves every further outer row with the
// same key.
void OuterRowJoin::findShortCuts() {
  const SqlTableNode& table = *node_.tables.front();
  TRACE(TM_CALL, "dam_optimize_execution_of_single_table_stmt() called for table:%ls.", table.name);
  const SqlResultTable& layout = *node_.resultTable;
  const auto outerSlotOf = [&](const SqlValExp* exp) {
    const int slot = exp ? plainSlotOf(*exp, layout) : RowLayout::kNoSlot;
    // Slots from firstOwnSlot on belong to the inner table, so the smaller ones are read from
    // outer rows.
    return slot < layout.firstOwnSlot ? slot : RowLayout::kNoSlot;
  };
  for (const SqlLogicExp* conjunct : conjunctsOf(table.joinCondition)) {
    const SqlCond* cond = conjunct->cond;
    // These can hold in spite of a NULL operand: IS NULL is true for it, and ALL is true for an
    // empty set. So their columns don't rule out a match.
    if (!cond || (cond->op & (kOpIsNull | kOpIn | kOpAll))) continue;
    for (const int slot : {outerSlotOf(cond->left), outerSlotOf(cond->right)}) {
      if (slot != RowLayout::kNoSlot) neededByOn_.push_back(slot);
    }
  }

  // The built-in store doesn't enforce its keys.
  if (passes_.size() != 1 || node_.hstmt->connection.usesBuiltInStore()) return;
  const SqlSubquery& pass = passes_.searchPlan().passes.front();
  const SqlCond* cond = pass.search && !pass.rest ? pass.search->cond : nullptr;
  if (!cond || cond->op != kOpEqual || outerSlotOf(cond->right) == RowLayout::kNoSlot) return;
  // The index must have this column alone. One that is unique over (a, b) may still hold many rows
  // with the same a.
  const SqlIndex* index = table.indexes.find([&](const SqlIndex* each) {
    return each->size() == 1 && each->front()->type != DAM_INDEX_TABLE_STAT &&
           each->front()->columnNumber == cond->left->column()->columnNumber;
  });
  const bool unique = index && !index->front()->nonUnique;
  TRACE(TM_CALL, "dam_optimize_execution_of_single_table_stmt() Unique index was %s on column:%ls.",
        unique ? "found" : "not found", cond->left->column()->name);
  if (!unique) return;
  uniqueKey_ = cond;
  TRACE(TM_CALL,
        "dam_optimize_execution_of_single_table_stmt(): Queries to table:%ls will be optimized.",
        table.name);
  if (verbose(kVerboseStatements)) dump("Queries to the table:%ls will be optimized\n", table.name);
}

inline void OuterRowJoin::deliverOrFree(SqlRow* row, bool wanted) {
  wanted ? rows_.deliver(row) : rows_.free(row);
}

void OuterRowJoin::keepUniqueRow(const SqlRow& row) {
  if (uniqueRow_) rows_.free(std::exchange(uniqueRow_, nullptr));
  uniqueRow_ = rows_.make();
  const SqlResultTable& table = *node_.resultTable;
  // Only the inner table's own columns are kept. The outer row is set anew for each use in
  // joinWithoutCall.
  for (int slot = table.firstOwnSlot; slot < table.columnSlotCount; ++slot)
    uniqueRow_->set(slot, row[slot]);
}

bool OuterRowJoin::joinWithoutCall(SqlRowList* candidates) {
  if (candidates) {
    joinCandidates(*candidates);
    return true;
  }
  // The two short cuts that findShortCuts has prepared.
  const SqlRow* const outerRow = filter_.outerRow();
  for (const int slot : neededByOn_) {
    // True without a row delivered means that nothing can match. It is then left to `end` to add
    // the NULL row of a LEFT JOIN.
    if (outerRow->read(slot).flags & Value::kOuterJoinNull) return true;
  }
  if (!uniqueRow_) return false;
  // The right side of the condition is an outer column, so the outer row must be in place before
  // `holds`. If the key differs, a call is still needed.
  uniqueRow_->outer = outerRow;
  if (!node_.hstmt->evaluator->holds(*uniqueKey_, uniqueRow_)) return false;
  TRACE(TM_CALL, "dam_add_cur_join_row(hstmt=0x%lx, outer table hrow=0x%lx) called.", &node_,
        outerRow);
  // The delivered row is a copy, as the kept one serves further outer rows. Even if the filter
  // rejects it no call is made, since no second row can have this key.
  if (filter_.acceptsKnown(*uniqueRow_)) rows_.deliver(rows_.copyOf(*uniqueRow_));
  return true;
}

void OuterRowJoin::joinCandidates(SqlRowList& candidates) {
  TRACE(TM_CALL,
        "dam_execute_stmt_with_pushdown_rowset(hstmt=0x%lx, outer table hrow=0x%lx) called.",
        &node_, filter_.outerRow());
  TRACE(TM_INFORMATION, "dam_execute_stmt_with_pushdown_rowset() Pushdown rowset size=%d.",
        candidates.rows.size());
  // The rows are taken out of the set before it is freed below. Each of them is either delivered
  // or freed here.
  for (SqlRow* row : std::exchange(candidates.rows, {})) {
    if (row->layout != node_.resultTable)
      failWithText(Message::General, "A join row set holds a row of another table.");
    const bool wanted = filter_.acceptsKnown(*row);
    if (wanted) requireComplete(*row, kUsedAtAll, true);
    deliverOrFree(row, wanted);
  }
  candidates.owner->freeRowSet(&candidates);
  TRACE(TM_CALL, "dam_execute_stmt_with_pushdown_rowset() returns.");
}

// A LEFT JOIN's table has only such WHERE conditions as reject the NULL row.
void OuterRowJoin::end() {
  const bool left = node_.tables.front()->joinType == SqlJoinType::kLeft;
  if (!filter_.hasMatched() && left && !node_.where) {
    TRACE(TM_CALL, "dam_add_outer_join_row() called.");
    SqlRow* row = rows_.make();
    row->outer = filter_.outerRow();
    fillWithNulls(*row);
    TRACE(TM_CALL, "dam_isTargetOuterJoinRow() called.");
    deliverOrFree(row, filter_.acceptsNullRow(*row));
  }
  // This has to come last, because the NULL row above takes its outer row from the filter.
  filter_.setOuterRow(nullptr);
}

// The rows that the calls bring are hashed. Then each outer row, in order, is paired with those of
// its key.
void OuterRowJoin::joinBlock(std::span<SqlRow* const> outerRows) {
  TRACE(TM_CALL, "dam_execute_inner_stmt_in_block_mode() called.");
  // When beginBlock returns false, the inner rows at hand are used and the provider isn't called.
  if (blocks_->beginBlock(outerRows)) callForBlock(outerRows);
  const JoinTable& innerRows = blocks_->innerRows();
  TRACE(TM_INFORMATION, "dam_combine_block_join_results() Combining inner result rows=%d.",
        innerRows.size());
  for (const SqlRow* outerRow : outerRows) {
    // begin and end enclose each outer row, so that one without any match in the block still gets
    // its NULL row.
    begin(outerRow);
    for (const auto* entry = blocks_->matchesOf(*outerRow); entry; entry = entry->next) {
      node_.hstmt->checkAbort();
      SqlRow* row = rows_.make();
      // The outer row must be set before acceptsPair, which judges the two rows together.
      row->outer = outerRow;
      innerRows.load(*entry, *row);
      TRACE(TM_CALL, "dam_isTargetBlockJoinRow(hstmt=0x%lx, hRow=0x%lx) called.", &node_, row);
      deliverOrFree(row, filter_.acceptsPair(*row, blocks_->furtherConditions()));
    }
    end();
  }
}

void OuterRowJoin::callForBlock(std::span<SqlRow* const> outerRows) {
  TRACE(TM_CALL, "dam_execute_single_table_stmt_in_block_mode() called.");
  // In a block of several rows no single outer row applies to what the calls bring. The pairs are
  // judged afterwards in joinBlock.
  filter_.setOuterRow(blocks_->blockSize() == 1 ? outerRows.front() : nullptr);
  filter_.setBlock(blocks_.get());
  while (passes_.call()) continue;
  filter_.setBlock(nullptr);
  if (const size_t rows = blocks_->innerRows().size()) {
    TRACE(TM_INFORMATION, "dam_execute_inner_stmt_in_block_mode() Subquery returned %d rows in %s",
          rows, blocks_->holdsTable() ? "TableRowset" : "BlockJoinRowset");
  } else {
    TRACE(TM_INFORMATION, "dam_execute_inner_stmt_in_block_mode() Subquery returned no results");
  }
}

}  // namespace engine
