#include "engine/exec/provider_run.h"

#include <array>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/exec/index_conditions.h"
#include "engine/exec/post_processing.h"
#include "engine/plan/chains.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

constexpr unsigned kUsedAtAll = kUsedInResult | kUsedInCondition | kUsedInSetValue;

// A catalog row counts if it is a system table's or has the current qualifier.
bool isTargetSchemaRow(const SqlStmtNode& node, const SqlRow& row, Arena& scratch) {
  TRACE(TM_CALL, "dam_isTargetSchemaRow() called.");
  const auto valueOf = [&](std::u16string_view name) {
    const SqlColNode* column = findColumnByName(name, node.tables.front()->columns);
    if (!column || !(column->usage & kUsedAtAll)) return Value{};
    const Value& value = row[node.resultTable->slotOf(*column)];
    return value.isLiteral() ? convert(value, SQL_WVARCHAR, scratch) : value;
  };
  const Arena::Scope scope(scratch);
  const Value qualifier = valueOf(u"table_qualifier"), owner = valueOf(u"table_owner");
  if (qualifier.isEmpty() || owner.isEmpty()) return true;
  if (qualifier.isNull()) return false;
  return sameName(qualifier.wideText(), node.hstmt->connection.currentQualifier) ||
         (sameName(qualifier.wideText(), u"SCHEMA") && owner.isLiteral() &&
          sameName(owner.wideText(), u"SYSTEM"));
}

}  // namespace

ProviderRun::ProviderRun(SqlStmtNode& node)
    : node_(node),
      statement_(*node.hstmt),
      evaluator_(*statement_.evaluator),
      passes_(node),
      rowSets_(*this) {
  node_.run = this;
}

ProviderRun::~ProviderRun() { node_.run = nullptr; }

// ---- Calls

void ProviderRun::planPasses() {
  XmTree& tree = passes_.planTree();
  testsRows_ = true;
  planned_ = node_.resultTable;
  if (planned_ && !verbose(kVerboseEvaluation)) findCopiedSlots();
  passes_.plan();
  if (verbose(kVerboseStatements)) dumpText(dumpPlan(node_, plan(), offeredSteps()));
  if (!(node_.flags & kStmtInnerJoinMember)) return findPlainTest();
  findShortCuts();
  if (!statement_.connection.properties.blockJoins) return;
  blockJoin_ = BlockJoin::tryMake(tree, node_, plan());
  if (verbose(kVerboseStatements)) {
    dump("********** Query on Table:%ls.BlockJoin processing is %s\n", node_.tables.front()->name,
         blockJoin_ ? "Enabled" : "Disabled");
  }
}

void ProviderRun::findCopiedSlots() {
  std::vector<CopiedSlot> copied;
  for (const auto& [slot, exp] : planned_->calculated) {
    if (exp->setFunctions & kSetCountAll) continue;
    const int source = plainSlotOf(*exp, *planned_);
    if (source == RowLayout::kNoSlot) return;
    copied.push_back({slot, source});
  }
  copiedSlots_ = std::move(copied);
}

void ProviderRun::findPlainTest() {
  if (passes_.size() != 1 || node_.joinExp) return;
  plainTest_ = both(passes_.planTree(), plan().passes[0].search, plan().passes[0].rest);
  const SqlResultTable& table = *node_.resultTable;
  for (int slot = table.firstOwnSlot; slot < table.columnSlotCount; ++slot) {
    if (table.slotColumns[slot]->usage & kUsedInCondition) conditionSlots_.push_back(slot);
  }
}

// Two ways to spare an inner table's provider a call. An outer row in which a column that ON needs
// is the NULL of an earlier LEFT JOIN can match nothing. And where the whole condition is an
// equality on a unique index, the row that was found last serves every further outer row with the
// same key.
void ProviderRun::findShortCuts() {
  const SqlTableNode& table = *node_.tables.front();
  TRACE(TM_CALL, "dam_optimize_execution_of_single_table_stmt() called for table:%ls.", table.name);
  const SqlResultTable& layout = *node_.resultTable;
  const auto outerSlotOf = [&](const SqlValExp* exp) {
    const int slot = exp ? plainSlotOf(*exp, layout) : RowLayout::kNoSlot;
    return slot < layout.firstOwnSlot ? slot : RowLayout::kNoSlot;
  };
  for (const SqlLogicExp* conjunct : conjunctsOf(table.joinCondition)) {
    const SqlCond* cond = conjunct->cond;
    if (!cond || (cond->op & (kOpIsNull | kOpIn | kOpAll))) continue;
    for (const int slot : {outerSlotOf(cond->left), outerSlotOf(cond->right)}) {
      if (slot != RowLayout::kNoSlot) neededByOn_.push_back(slot);
    }
  }

  // The built-in store doesn't enforce its keys.
  if (passes_.size() != 1 || statement_.connection.usesBuiltInStore()) return;
  const SqlSubquery& pass = plan().passes.front();
  const SqlCond* cond = pass.search && !pass.rest ? pass.search->cond : nullptr;
  if (!cond || cond->op != kOpEqual || outerSlotOf(cond->right) == RowLayout::kNoSlot) return;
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

void ProviderRun::start() {
  passes_.rewind();
  if (blockJoin_) blockJoin_->reset();
  outerRow_ = nullptr;
  inBlock_ = false;
  takenOver_ = 0;
  rowsAdded_ = 0;
  rowSets_.dropHandedOver();
  passes_.sendStartQuery();
}

// ---- Questions and decisions

bool ProviderRun::offerForPushdownJoin() {
  if (passes_.size() > 1)
    TRACE(TM_INFORMATION,
          "dam_getJoinStatement() More than one subquery in the next join stmt. Disabling pushdown "
          "join");
  if (!testsRows_ || passes_.size() > 1) return false;
  passes_.goToFirst();
  return true;
}

uint32_t ProviderRun::offeredSteps() const {
  return node_.resultTable && passes_.size() <= 1 ? node_.resultTable->offeredSteps : 0;
}

void ProviderRun::takeOver(Step step, bool byProvider) {
  if (!(offeredSteps() & step)) return;
  takenOver_ = byProvider ? takenOver_ | step : takenOver_ & ~step;
}

// A provider that runs a whole UNION gives more than the first member, whose TOP that is.
int64_t ProviderRun::getTopRowsForProvider() const {
  const bool firstRowsCount = node_.isQuery() && !(node_.flags & kStmtJoinMember) &&
                              !node_.nextUnion && passes_.size() <= 1 &&
                              !stepsLeft(node_, takenOver_);
  return firstRowsCount ? std::max(node_.top, 0) : 0;
}

const InputRows& ProviderRun::inputRows() {
  if (makeInputRows_) inputRows_ = std::exchange(makeInputRows_, nullptr)();
  return inputRows_;
}

TableRun::IndexConditions ProviderRun::getOptimalIndexConditions() {
  SqlSubquery* const pass = passes_.current();
  return pass ? optimalIndexConditions(callTree(), node_, *pass) : IndexConditions{};
}

SqlCondList* ProviderRun::expandBlockJoinConditions(SqlCondList* list) {
  return blockJoin_ && list ? blockJoin_->expand(callTree(), list) : list;
}

SqlSetOfCondLists* ProviderRun::expandBlockJoinConditionSets(SqlSetOfCondLists* set) {
  return blockJoin_ && set ? blockJoin_->expand(callTree(), set) : set;
}

// ---- The row test

// While the rows of a block arrive there is no outer row, and the conditions on one count as met.
bool ProviderRun::listHolds(const SqlCondList& list, const SqlRow& row) {
  if (list.appliedByProvider) return true;
  const auto holds = [&](const SqlCond* cond) {
    return (inBlock_ && blockJoin_->joins(cond)) || evaluator_.holds(*cond, &row);
  };
  const bool decisive = list.type != ListType::kAnd;
  const auto decides = [&](const SqlCond* cond) { return holds(cond) == decisive; };
  return anyDecides(evaluator_.errors(), list.conditions, decides) == decisive;
}

// The quick answer. If it is no, requireComplete decides.
inline bool ProviderRun::hasOwnColumns(const SqlRow& row, unsigned usage) const {
  if (row.layout != planned_) return false;
  for (int slot = planned_->firstOwnSlot; slot < planned_->columnSlotCount; ++slot) {
    if (row[slot].isEmpty() && planned_->slotColumns[slot]->usage & usage) return false;
  }
  return true;
}

// Planning has taken an AND apart, but its parts still guard each other: see anyDecides.
bool ProviderRun::meetsAll(std::initializer_list<const SqlLogicExp*> parts, const SqlRow& row) {
  const auto fails = [&](const SqlLogicExp* part) { return !evaluator_.holds(part, &row); };
  return !anyDecides(evaluator_.errors(), parts, fails);
}

template <class First, class Second>
bool ProviderRun::bothHold(const First& first, const Second& second) {
  const auto fails = [&](bool isFirst) { return !(isFirst ? first() : second()); };
  return !anyDecides(evaluator_.errors(), std::array{true, false}, fails);
}

bool ProviderRun::meetsCurrentPass(const SqlRow& row) {
  const SqlSubquery& pass = *passes_.current();
  // The expression is shorter than its normal form, and has its conditions in the written order.
  if (!inBlock_ && !passes_.hasMarks()) return meetsAll({pass.search, pass.rest}, row);
  const auto meetsSearch = [&] { return !pass.searchList || listHolds(*pass.searchList, row); };
  const auto meetsRest = [&] {
    if (!pass.set) return evaluator_.holds(pass.rest, &row);
    if (pass.set->appliedByProvider) return true;
    const bool decisive = pass.set->type == SetType::kUnion;
    const auto decides = [&](const SqlCondList* list) { return listHolds(*list, row) == decisive; };
    return anyDecides(evaluator_.errors(), pass.set->lists, decides) == decisive;
  };
  return bothHold(meetsSearch, meetsRest);
}

// A row that meets id = 1 OR name = 'x' in both ways comes in both passes, and counts in the first.
inline bool ProviderRun::wasAlreadyTargetRow(const SqlRow& row) {
  return std::ranges::any_of(passes_.passesBefore(), [&](const SqlSubquery& earlier) {
    return meetsAll({earlier.search, earlier.rest}, row);
  });
}

bool ProviderRun::isTargetRow(SqlRow& row) {
  TRACE(TM_CALL, "sql_isTargetRow(hstmt=0x%lx, hRow=0x%lx) called.", &node_, &row);
  statement_.checkAbortAfterWait();
  if (!passes_.current() && !node_.joinExp && !filtersByQualifier) return true;
  // What follows this is the short way, for a first table with one pass and nothing special.
  if (!plainTest_ || !passes_.isInFirst() || filtersByQualifier || passes_.hasMarks())
    return passesWholeTest(row);
  for (const int slot : conditionSlots_) {
    if (row[slot].isEmpty()) requireComplete(row, kUsedInCondition, true);
  }
  if (!(plainTest_->cond ? evaluator_.holds(*plainTest_->cond, &row)
                         : evaluator_.holds(plainTest_, &row))) {
    if (!rowSets_.areAttached() && &row != lastAccepted_ && row.layout == node_.resultTable)
      rejectedRow = &row;
    return false;
  }
  lastAccepted_ = &row;
  rejectedRow = nullptr;
  return true;
}

[[gnu::noinline]] bool ProviderRun::passesWholeTest(SqlRow& row) {
  if (filtersByQualifier && !isTargetSchemaRow(node_, row, evaluator_.scratch())) return false;
  if (!testsRows_ || (!passes_.current() && !node_.joinExp)) return true;
  if (!hasOwnColumns(row, kUsedInCondition)) requireComplete(row, kUsedInCondition, true);
  if (inBlock_) return !passes_.current() || meetsCurrentPass(row);
  if (!outerRow_ && (node_.flags & kStmtInnerJoinMember)) return true;  // gathered for a row set
  row.outer = outerRow_;
  const auto meetsPass = [&] {
    return !passes_.current() || (meetsCurrentPass(row) && !wasAlreadyTargetRow(row));
  };
  const auto meetsJoin = [&] { return evaluator_.holds(node_.joinExp, &row); };
  if (isLeftJoin()) {  // what matches counts, even if the rest then drops it
    if (!meetsPass()) return false;
    matched_ = true;
    if (!meetsJoin()) return false;
  } else if (!bothHold(meetsPass, meetsJoin)) {
    return false;
  }
  lastAccepted_ = &row;
  return true;
}

bool ProviderRun::satisfies(SqlRow& row, const SqlCondList& list) {
  row.outer = outerRow_;
  return listHolds(list, row);
}

// For rows that no call has brought.
bool ProviderRun::meetsWholeCondition(SqlRow& row) {
  requireComplete(row, kUsedInCondition, true);
  row.outer = outerRow_;
  const SqlLogicExp* const condition = node_.tables.front()->joinCondition;
  if (!isLeftJoin()) return meetsAll({condition, node_.where, node_.joinExp}, row);
  if (!meetsAll({condition, node_.where}, row)) return false;
  matched_ = true;
  return evaluator_.holds(node_.joinExp, &row);
}

// ---- Rows

SqlRow* ProviderRun::newRow() {
  SqlRow* row = spareRow ? std::exchange(spareRow, nullptr) : pool_.newRow(*node_.resultTable);
  TRACE(TM_CALL, "sql_create_row_from_result_cache() removing row(0x%lx) from row_result_cache.",
        row);
  return row;
}

SqlRow* ProviderRun::newOutputRow() {
  const SqlResultTable* layout = node_.resultTable ? node_.resultTable->outputParameters : nullptr;
  return layout ? pool_.newRow(*layout) : nullptr;
}

void ProviderRun::addOutputRow(SqlRow* row) {
  // Providers list the return value before the other outputs, so it has the first slot.
  if (node_.procedure->ignoreReturnValue) row->borrow(0, Value::null((*row)[0].type));
  if (outputRow_) return freeRow(row);
  outputRow_ = row;
}

void ProviderRun::freeRow(SqlRow* row) {
  TRACE(TM_CALL, "sql_free_row() adding row(0x%lx) to row_result_cache.", row);
  if (row == lastAccepted_) lastAccepted_ = nullptr;
  rejectedRow = nullptr;
  if (rowSets_.areAttached()) rowSets_.detach(*row);
  if (spareRow || row->layout != planned_) return RowPool::freeRow(row);
  row->clear();
  spareRow = row;
}

void ProviderRun::completeCalculatedRow(SqlRow& row) { evaluator_.completeCalculatedSlots(row); }

bool ProviderRun::holdsAllResults(const SqlRow& row) const {
  const auto filled = [&](int slot) { return !row[slot].isEmpty(); };
  return std::ranges::all_of(row.layout->outputSlots, filled) &&
         (statement_.connection.hasOption(kNoPostProcessing) ||
          std::ranges::all_of(row.layout->calculated, filled, &RowLayout::Calculated::slot));
}

bool ProviderRun::addRowToTable(SqlRow* row, bool mayHoldResultsOnly) {
  TRACE(TM_CALL, "sql_addRowToTable() called.");
  statement_.checkAbortAfterWait();
  ++rowsHandedOver;
  if (node_.type == DAM_CALL || (mayHoldResultsOnly && !testsRows_ && holdsAllResults(*row))) {
    if (sink_) sink_->add(*row);
    freeRow(row);
    return true;
  }
  if (!hasOwnColumns(*row, kUsedAtAll)) requireComplete(*row, kUsedAtAll, testsRows_);
  if (inBlock_) {
    if (!blockJoin_->add(*row)) return false;
    freeRow(row);
    return true;
  }
  row->outer = outerRow_;
  matched_ = true;
  // A provider that skips the row test can't know what the engine has kept to itself.
  if (testsRows_ && row != lastAccepted_ &&
      (wasAlreadyTargetRow(*row) || !evaluator_.holds(node_.joinExp, row))) {
    freeRow(row);
    return true;
  }
  if (uniqueKey_) {
    if (uniqueRow_) freeRow(std::exchange(uniqueRow_, nullptr));
    uniqueRow_ = newRow();
    const SqlResultTable& table = *node_.resultTable;
    for (int slot = table.firstOwnSlot; slot < table.columnSlotCount; ++slot) {
      uniqueRow_->set(slot, (*row)[slot]);
    }
  }
  deliver(row);
  return true;
}

// Whether that has filled all calculated slots. They borrow their data, since the row is about to
// end.
inline bool ProviderRun::fillByCopying(SqlRow& row) const {
  if (row.layout != planned_ || !copiedSlots_) return false;
  for (const auto [slot, source] : *copiedSlots_) {
    if (!row[slot].isEmpty()) continue;
    const Value& value = row.read(source);
    if (value.isEmpty()) return false;
    row.cells()[slot] = value;
    row.cells()[slot].flags &= ~Value::kPooled;
  }
  return true;
}

void ProviderRun::deliver(SqlRow* row) {
  if (row->layout->calculated.empty()) {
    TRACE(TM_CALL, "dam_completeCalcRow() called. Result row does not have any calculated values");
  } else if (!fillByCopying(*row)) {
    evaluator_.completeCalculatedSlots(*row);
  }
  if (sink_) sink_->add(*row);
  if (rowSets_.areAttached()) rowSets_.handOver(*row, rowsAdded_);
  ++rowsAdded_;
  freeRow(row);
}

void ProviderRun::attachRowSet(SqlRow& row, SqlRowList* set) {
  rowSets_.attach(row, set);
  rejectedRow = nullptr;
}

// ---- Joining

void ProviderRun::beginOuterRow(const SqlRow* row) {
  outerRow_ = row;
  matched_ = false;
}

bool ProviderRun::joinWithoutCall(SqlRowList* candidates) {
  if (candidates) {
    TRACE(TM_CALL,
          "dam_execute_stmt_with_pushdown_rowset(hstmt=0x%lx, outer table hrow=0x%lx) called.",
          &node_, outerRow_);
    TRACE(TM_INFORMATION, "dam_execute_stmt_with_pushdown_rowset() Pushdown rowset size=%d.",
          candidates->rows.size());
    for (SqlRow* row : std::exchange(candidates->rows, {})) {
      if (row->layout != node_.resultTable) {
        failWithText(Message::General, "A join row set holds a row of another table.");
      }
      if (meetsWholeCondition(*row)) {
        requireComplete(*row, kUsedAtAll, true);
        deliver(row);
      } else {
        freeRow(row);
      }
    }
    candidates->owner->freeRowSet(candidates);
    TRACE(TM_CALL, "dam_execute_stmt_with_pushdown_rowset() returns.");
    return true;
  }
  // The two short cuts that findShortCuts has prepared.
  for (const int slot : neededByOn_) {
    if (outerRow_->read(slot).flags & Value::kOuterJoinNull) return true;
  }
  if (!uniqueRow_) return false;
  uniqueRow_->outer = outerRow_;
  if (!evaluator_.holds(*uniqueKey_, uniqueRow_)) return false;
  TRACE(TM_CALL, "dam_add_cur_join_row(hstmt=0x%lx, outer table hrow=0x%lx) called.", &node_,
        outerRow_);
  if (meetsWholeCondition(*uniqueRow_)) deliver(pool_.copyRow(*uniqueRow_));
  return true;
}

// A LEFT JOIN's table has only such WHERE conditions as reject the NULL row.
void ProviderRun::endOuterRow() {
  if (!matched_ && isLeftJoin() && !node_.where) {
    TRACE(TM_CALL, "dam_add_outer_join_row() called.");
    SqlRow* row = newRow();
    row->outer = outerRow_;
    fillWithNulls(*row);
    TRACE(TM_CALL, "dam_isTargetOuterJoinRow() called.");
    if (evaluator_.holds(node_.joinExp, row)) {
      deliver(row);
    } else {
      freeRow(row);
    }
  }
  outerRow_ = nullptr;
}

// The provider is called for the whole block, and its rows are hashed. Then each outer row, in
// order, is paired with those of its key.
void ProviderRun::joinBlock(std::span<SqlRow* const> outerRows) {
  TRACE(TM_CALL, "dam_execute_inner_stmt_in_block_mode() called.");
  if (blockJoin_->beginBlock(outerRows)) {
    TRACE(TM_CALL, "dam_execute_single_table_stmt_in_block_mode() called.");
    outerRow_ = blockJoin_->blockSize() == 1 ? outerRows.front() : nullptr;
    inBlock_ = true;
    while (callProvider()) continue;
    inBlock_ = false;
    if (const size_t rows = blockJoin_->innerRows().size()) {
      TRACE(TM_INFORMATION,
            "dam_execute_inner_stmt_in_block_mode() Subquery returned %d rows in %s", rows,
            blockJoin_->holdsTable() ? "TableRowset" : "BlockJoinRowset");
    } else {
      TRACE(TM_INFORMATION, "dam_execute_inner_stmt_in_block_mode() Subquery returned no results");
    }
  }
  const JoinTable& innerRows = blockJoin_->innerRows();
  TRACE(TM_INFORMATION, "dam_combine_block_join_results() Combining inner result rows=%d.",
        innerRows.size());
  for (const SqlRow* outerRow : outerRows) {
    beginOuterRow(outerRow);
    for (const auto* entry = blockJoin_->matchesOf(*outerRow); entry; entry = entry->next) {
      statement_.checkAbort();
      SqlRow* row = newRow();
      row->outer = outerRow;
      innerRows.load(*entry, *row);
      TRACE(TM_CALL, "dam_isTargetBlockJoinRow(hstmt=0x%lx, hRow=0x%lx) called.", &node_, row);
      const auto matches = [&] { return evaluator_.holds(blockJoin_->furtherConditions(), row); };
      const auto isWanted = [&] { return evaluator_.holds(node_.joinExp, row); };
      const bool match = isLeftJoin() ? matches() : bothHold(matches, isWanted);
      matched_ |= match;
      if (match && (!isLeftJoin() || isWanted())) {
        deliver(row);
      } else {
        freeRow(row);
      }
    }
    endOuterRow();
  }
}

}  // namespace engine
