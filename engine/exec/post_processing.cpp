/*
 * Works out which of GROUP BY, set functions, HAVING, DISTINCT and ORDER BY are left for the
 * engine to do, and runs them one behind the other. settleSteps creates the stages from the last
 * to the first and leaves in `first_` the sink where rows enter. finish then goes through them in
 * the order of execution: a stage is finished, emptied into the next and freed, and the last one
 * is returned for reading. The other functions derive what the stages need from the result table:
 * key parts, the slots to carry along and the memory limit.
 */
#include "engine/exec/post_processing.h"

#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/exec/provider_run.h"
#include "engine/tree/chains.h"

namespace engine {
namespace {

using Keys = std::span<SqlResultTable::Key>;

// Holds no rows, but hands each one on at once if the condition is true. So unlike the other
// stages it is never finished or drained.
class Having final : public RowSink {
 public:
  Having(const SqlStmtNode& node, RowSink& next) : node_(node), next_(next) {}

  void add(const SqlRow& row) override {
    if (node_.hstmt->evaluator->holds(node_.having, &row)) next_.add(row);
  }

 private:
  const SqlStmtNode& node_;
  RowSink& next_;
};

DamStmt& statementOf(const SqlResultTable& table) { return *table.statement->hstmt; }

// Returns the position among the output columns, or kNotSet for a slot that is used by a clause
// but isn't put out. If a slot is put out twice, the first position counts.
int outputNumberOf(const SqlResultTable& table, int slot) {
  const auto found = std::ranges::find(table.outputSlots, slot);
  return found == table.outputSlots.end() ? kNotSet : found - table.outputSlots.begin();
}

KeyPart outputPart(const SqlResultTable& table, int number) {
  const SqlColNode* column = table.outputColumns[number];
  const XoType type = column->type.code;
  // A column with an arrayIndex gets XO_TYPE_ANY instead of its declared type, so its values are
  // not converted to one type for the key.
  return {table.outputSlots[number], column->arrayIndex == kNotSet ? type : XO_TYPE_ANY,
          comparisonFlags(statementOf(table).connection, column)};
}

std::vector<KeyPart> partsOf(const SqlResultTable& table, Keys keys) {
  std::vector<KeyPart> parts;
  for (const auto& [slot, exp] : keys) {
    const int output = outputNumberOf(table, slot);
    // A key that is also an output column takes that column's part, with its type and flags.
    // Otherwise both come from the key's expression. The direction is the expression's in either
    // case.
    parts.push_back(output != kNotSet
                        ? outputPart(table, output)
                        : KeyPart{slot, exp->resultType.code,
                                  comparisonFlags(statementOf(table).connection, {exp})});
    parts.back().descending = exp->sortOrder == SqlSortOrder::kDescending;
  }
  return parts;
}

// GROUP BY and DISTINCT go through asShown, which may cut a NUMERIC to its scale. ORDER BY takes
// partsOf as it is, so that 1.231 still sorts before 1.234 when the scale is 2.
std::vector<KeyPart> groupPartsOf(const SqlResultTable& table) {
  std::vector<KeyPart> parts = partsOf(table, table.groupBy);
  for (size_t i = 0; i < parts.size(); ++i)
    parts[i] = asShown(statementOf(table).connection, parts[i],
                       table.groupBy[i].expression->resultType.scale);
  return parts;
}

Slots withoutRepeats(Slots slots) {
  // std::unique drops only neighbours that are equal, so the slots must be sorted first: 3, 1, 3
  // becomes 1, 3, 3 and then 1, 3.
  std::ranges::sort(slots);
  slots.erase(std::unique(slots.begin(), slots.end()), slots.end());
  return slots;
}

Slots outputSlotsOf(const SqlResultTable& table) {
  return withoutRepeats({table.outputSlots.begin(), table.outputSlots.end()});
}

// What has to outlive a step that runs before ORDER BY: the output and also the sort keys, which
// need not be part of the output.
Slots slotsUpToOrderBy(const SqlResultTable& table) {
  Slots slots = outputSlotsOf(table);
  for (const auto& key : table.orderBy) slots.push_back(key.slot);
  return withoutRepeats(std::move(slots));
}

// What the later steps read of a group's first row.
Slots slotsCarriedByGroups(const SqlStmtNode& node) {
  const SqlResultTable& table = *node.resultTable;
  Slots slots = slotsUpToOrderBy(table);
  // A correlated subquery may refer to any column of the row, so all of them are carried. Any
  // other HAVING needs just the group's keys besides its set functions.
  if (hasCorrelatedSubquery(node.having)) {
    std::ranges::copy(slotRange(0, table.columnSlotCount), std::back_inserter(slots));
  } else if (node.having) {
    for (const auto& key : table.groupBy) slots.push_back(key.slot);
  }
  // Results of set functions are computed for the group and not taken from its first row. This has
  // to follow the additions above, as such a slot may be among the output or sort slots.
  for (const auto& [slot, exp] : table.calculated) {
    if (exp->setFunctions) std::erase(slots, slot);
  }
  return withoutRepeats(std::move(slots));
}

void traceClause(const char* clause, Keys keys, int64_t rows) {
  TRACE(TM_INFORMATION, "%s Clause on %d columns will be processed for ResultSet:%d rows", clause,
        keys.size(), rows);
  for (size_t i = 0; i < keys.size(); ++i)
    TRACE(TM_INFORMATION, "%s column:%d; Value Index in Result Row:%d", clause, i, keys[i].slot);
}

// `step` is GROUP BY, DISTINCT or ORDER BY, one of the `steps` that the engine does for `node`.
void traceStepOnDisk(const SqlStmtNode& node, Step step, uint32_t steps) {
  const SqlResultTable& table = *node.resultTable;
  const auto say = [](bool applies, const char* text) {
    if (applies) TRACE(TM_INFORMATION, "dam_initPostProcessInfoForDiskCache()%s", text);
  };
  const auto isSetFunction = [&](const SqlResultTable::Key& key) {
    return std::ranges::any_of(table.calculated, [&](const auto& each) {
      return each.slot == key.slot && each.expression->setFunctions;
    });
  };
  const bool groups = step == kStepGroupBy, distinct = step == kStepDistinct,
             orders = step == kStepOrderBy;
  say(node.flags & kStmtJoinMember, " Processing results of Join Stmt.");
  say(distinct, ": DISTINCT will be processed on disk");
  say(groups, ": GROUP BY will be processed on disk");
  say(orders && std::ranges::any_of(table.orderBy, isSetFunction),
      ": ORDER BY has set function expressions");
  say(orders, ": ORDER BY will be processed on disk");
  say(!orders && (steps & kStepOrderBy), ": ORDER BY columns will be written to disk");
  say(groups, ": GROUP BY columns will be written to disk");

  // The same choice of slots as settleSteps and the functions it calls make for the stages. If one
  // is changed, the other must follow, or the numbers in the trace will be wrong.
  Slots stored = groups     ? slotsCarriedByGroups(node)
                 : distinct ? slotsUpToOrderBy(table)
                            : outputSlotsOf(table);
  int ofHaving = 0;
  for (const auto& [slot, exp] : table.calculated) {
    if (!groups || !exp->setFunctions || (exp->setFunctions & kSetCountAll)) continue;
    stored.push_back(slot);
    // The comparison makes this 0 or 1, so a set function that HAVING uses twice is counted once.
    ofHaving += std::ranges::count(nodesOf<SqlValExp>(node.having), exp) > 0;
  }
  TRACE(TM_INFORMATION,
        "dam_initPostProcessInfoForDiskCache(): Total columns stored on disk:%d. Order Columns = "
        "(%d+%d). Having = (%d) Distinct=%d",
        stored.size(),
        groups   ? table.groupBy.size()
        : orders ? table.orderBy.size()
                 : 0,
        distinct ? table.outputSlots.size() : 0, ofHaving, distinct);

  if (groups || !(steps & kStepSetFunctions)) return;
  if (steps & kStepHaving) {
    TRACE(TM_INFORMATION,
          "dam_process_set_functions_from_cache(): HAVING will be processed before writing results "
          "to disk");
  }
  TRACE(TM_INFORMATION, "dam_process_set_functions_from_cache() Writing results to disk.");
}

void traceSteps(const SqlResultTable& table, uint32_t steps, uint32_t takenOver) {
  if (!table.orderBy.empty() && (steps & kStepGroupBy) && !(steps & (kStepOrderBy | kStepUnion))) {
    TRACE(TM_INFORMATION,
          "dam_checkOrderByIsPartOfGroupBy() ORDER BY clause is part of GROUP BY clause.");
    TRACE(TM_INFORMATION,
          "dam_init_execute_single_table_stmt() ORDER BY clause is same as GROUP BY. ORDER BY "
          "processing will be skipped.");
  }
  if (!(steps & kStepGroupBy))
    TRACE(TM_INFORMATION, "dam_post_process_stmt() Skipping Group By processing.");
  constexpr uint32_t kGroupSteps = kStepGroupBy | kStepSetFunctions | kStepDistinct | kStepHaving;
  // All four bits must be set. A single one of these steps that stays with the engine suppresses
  // the message.
  if ((takenOver & kGroupSteps) == kGroupSteps)
    TRACE(TM_INFORMATION,
          "dam_group_result() Skipping the processing as its a passthrough or DQP mode.");
  if (steps & kStepSetFunctions)
    TRACE(TM_INFORMATION, "sql_addRowToTable(): Set Function Processing will be optimized.");
}

// Groups come in the ascending order of their keys, so GROUP BY a, b has done ORDER BY a already.
bool checkOrderByIsPartOfGroupBy(const SqlResultTable& table) {
  // Slots are compared position by position, so ORDER BY b is not covered by GROUP BY a, b. The
  // size is tested first because std::equal would otherwise read beyond the end of the shorter
  // groupBy.
  return table.orderBy.size() <= table.groupBy.size() &&
         std::equal(table.orderBy.begin(), table.orderBy.end(), table.groupBy.begin(),
                    [](const auto& order, const auto& group) {
                      return order.slot == group.slot &&
                             order.expression->sortOrder != SqlSortOrder::kDescending;
                    });
}

}  // namespace

// Returns the steps that the query contains and nobody has taken over. For example, if GROUP BY is
// taken over without the set functions, GROUP BY remains a step here, and settleSteps tells
// Grouping about it.
uint32_t stepsLeft(const SqlStmtNode& node, uint32_t takenOver) {
  const SqlResultTable& table = *node.resultTable;
  const std::pair<bool, Step> written[] = {{!table.groupBy.empty(), kStepGroupBy},
                                           {table.setFunctions, kStepSetFunctions},
                                           {node.having, kStepHaving},
                                           {node.distinct, kStepDistinct},
                                           {table.query->nextUnion, kStepUnion},
                                           {!table.orderBy.empty(), kStepOrderBy}};
  // A provider that takes over GROUP BY alone only puts each group's rows together.
  const uint32_t skipped = takenOver & kStepSetFunctions ? takenOver : takenOver & ~kStepGroupBy;
  uint32_t steps = 0;
  for (const auto& [present, step] : written) {
    if (present && !(skipped & step)) steps |= step;
  }
  // The order of groups is relied on only if the engine groups the rows itself and no DISTINCT
  // comes in between.
  const bool groupsComeSorted = !(takenOver & kStepGroupBy) && !(steps & kStepDistinct);
  // ORDER BY of a UNION concerns the combined rows, so sorting one member by itself would be of no
  // use.
  if ((steps & kStepUnion) || (groupsComeSorted && checkOrderByIsPartOfGroupBy(table))) {
    steps &= ~kStepOrderBy;
  }
  return steps;
}

// Whether it stands behind IN, ALL, SOME or ANY, and always has the same rows.
static bool isSearchedForValues(const SqlStmtNode& query) {
  // The parent is tested for null before its kind is read. A correlated query is ruled out because
  // its rows depend on the outer row.
  if (query.isCorrelated() || !query.parent || query.parent->kind != SqlNodeKind::kVal)
    return false;
  const SqlCond* cond = nodeCast<SqlCond>(query.parent->parent->parent);
  return cond && cond->op & (kOpIn | kOpQuantifier);
}

bool isInsertedIntoStore(const SqlStmtNode& query) {
  // Comparing `source` with the query leaves out other queries below the INSERT, such as one
  // within an expression.
  const SqlStmtNode* const insert = query.parent ? nodeCast<SqlStmtNode>(query.parent) : nullptr;
  return insert && insert->source == &query && query.isQuery() && insert->type == DAM_INSERT &&
         !insert->tables.front()->location && insert->hstmt->connection.usesBuiltInStore();
}

MemoryLimit memoryLimitOf(const SqlStmtNode& node) {
  const SqlResultTable& table = *node.resultTable;
  const SqlStmtNode& query = *table.query;
  // Statements other than SELECT get the default limit, and so do nested queries, except those in
  // FROM, those searched for values and those inserted into the store. These exceptions and an
  // outermost SELECT get the limit from the connection's cache options.
  const bool staysInMemory = query.type != DAM_SELECT ||
                             ((query.flags & kStmtNested) && !(query.flags & kStmtTableSubquery) &&
                              !isSearchedForValues(query) && !isInsertedIntoStore(query));
  return staysInMemory ? MemoryLimit{} : MemoryLimit::of(node.hstmt->connection.cacheOptions);
}

std::unique_ptr<RowStage> makeDistinct(const SqlResultTable& table, MemoryLimit limit,
                                       const SqlStmtNode* end) {
  // All output columns are keys. The sort keys are carried as well, because ORDER BY reads the
  // rows that come out of this stage.
  Grouping::Options options{.carried = slotsUpToOrderBy(table), .limit = limit};
  for (size_t i = 0; i < table.outputSlots.size(); ++i) {
    options.keys.push_back(asShown(statementOf(table).connection, outputPart(table, i),
                                   table.outputColumns[i]->type.scale));
    if (ignoresCase(*table.query, i, end)) options.keys.back().flags |= kCompareIgnoresCase;
  }
  return std::make_unique<Grouping>(statementOf(table), table, std::move(options));
}

std::unique_ptr<RowStage> makeOrderBy(const SqlResultTable& table, MemoryLimit limit,
                                      size_t wanted) {
  TRACE(TM_INFORMATION, "dam_post_process_stmt(): Performing ORDER BY on result set");
  // Only the output slots are carried, for no later step needs the sort keys.
  return std::make_unique<RowSorter>(statementOf(table), table,
                                     KeyEncoder(partsOf(table, table.orderBy)),
                                     outputSlotsOf(table), limit, wanted);
}

std::unique_ptr<RowBuffer> makeResultBuffer(const SqlResultTable& table, MemoryLimit limit) {
  return std::make_unique<RowBuffer>(statementOf(table).connection, table, outputSlotsOf(table),
                                     limit);
}

void drain(RowStream& source, RowSink& sink) {
  while (const SqlRow* row = source.next()) sink.add(*row);
}

void PostProcessing::settleSteps() {
  const SqlResultTable& table = *node_.resultTable;
  // Without a run, the steps that were recorded as done at the database count as taken over.
  const uint32_t takenOver = run_ ? run_->takenOver() : stepsAtDatabase_;
  const uint32_t steps = steps_ = stepsLeft(node_, takenOver);
  const MemoryLimit limit = memoryLimitOf(node_);
  traceSteps(table, steps, takenOver);
  // The chain is built from its end.
  RowSink* sink = &result_;
  // Rows flow the other way: grouping, HAVING, DISTINCT, ORDER BY, result. Each assignment makes
  // `sink` the earliest stage so far. Only Having is given its successor, as the others keep their
  // rows until finish empties them.
  if (steps & kStepOrderBy) sink = (orderBy_ = makeOrderBy(table, limit, wanted_)).get();
  if (steps & kStepDistinct)
    sink = (distinct_ = makeDistinct(table, limit, table.query->nextUnion)).get();
  if (steps & kStepHaving) sink = (having_ = std::make_unique<Having>(node_, *sink)).get();
  if (steps & (kStepGroupBy | kStepSetFunctions)) {
    // Set functions without GROUP BY come here too, with no key parts, so that all rows form one
    // group. The second field says that the rows of a group already arrive together.
    Grouping::Options options{groupPartsOf(table), (takenOver & kStepGroupBy) != 0,
                              slotsCarriedByGroups(node_), limit};
    grouping_ = std::make_unique<Grouping>(*node_.hstmt, table, std::move(options),
                                           SetFunctions(*node_.hstmt, table, limit.dividedBy(4)));
    sink = grouping_.get();
  }
  first_ = sink;
}

std::unique_ptr<RowStage> PostProcessing::finish() {
  TRACE(TM_CALL, "dam_post_process_stmt() called.");
  // The steps may not be settled yet, for instance if no row has come. They must still run, since
  // a COUNT over no rows has a result.
  if (!first_) settleSteps();
  const SqlResultTable& table = *node_.resultTable;
  // This must come before `grouping_` is moved from below, as it still asks the stage for its row
  // count.
  if (tracing(TM_INFORMATION) && (steps_ & kStepGroupBy))
    traceClause("Group By", table.groupBy, grouping_->rowsAdded());
  if (steps_ & kStepSetFunctions)
    TRACE(TM_INFORMATION, "dam_post_process_stmt(): Set Function Processing was optimized.");
  std::unique_ptr<RowStage> last = std::move(grouping_);
  Step lastStep = kStepGroupBy;
  const auto finishLast = [&] {
    if (tracing(TM_INFORMATION) && last->onDisk()) traceStepOnDisk(node_, lastStep, steps_);
    last->finish();
  };
  // Empties the stage so far into the next, and lets go of its memory.
  const auto passOnTo = [&](RowSink& next) {
    // Null means that no stage before this one holds rows: they went directly into `next`, or
    // through Having.
    if (!last) return;
    finishLast();
    drain(*last, next);
    last.reset();
  };
  // Having forwards into DISTINCT, ORDER BY or the result. Afterwards `last` is null, so the first
  // passOnTo in the loop does nothing and that stage already has its rows.
  if (having_) passOnTo(*having_);
  for (const auto& [stage, step] :
       {std::pair(&distinct_, kStepDistinct), {&orderBy_, kStepOrderBy}}) {
    if (!*stage) continue;
    // The stage must receive all its rows before its size is traced and before it becomes `last`
    // itself. With GROUP BY and ORDER BY, the groups are emptied into the sorter here.
    passOnTo(**stage);
    if (tracing(TM_INFORMATION) && step == kStepOrderBy)
      traceClause("Order By", table.orderBy, orderBy_->size());
    last = std::move(*stage);
    lastStep = step;
  }
  if (last) finishLast();
  // Null if there was no stage, or if HAVING was the last step. The rows are then in `result_`.
  return last;
}

}  // namespace engine
