#include "engine/exec/block_join.h"

#include "engine/base/trace.h"
#include "engine/exec/index_conditions.h"
#include "engine/exec/join_conditions.h"
#include "engine/plan/join_plan.h"
#include "engine/tree/chains.h"
#include "engine/tree/print.h"

namespace engine {
namespace {

// An equality between a plain column of the inner table, which planning has put on the left, and
// one of the outer row.
std::optional<JoinKeys::Equality> plainEqualityOf(const SqlCond* cond,
                                                  const SqlResultTable& table) {
  if (!cond || cond->op != kOpEqual || cond->compareType == XO_TYPE_ANY) return std::nullopt;
  const int inner = plainSlotOf(*cond->left, table), outer = plainSlotOf(*cond->right, table);
  if (inner < table.firstOwnSlot || outer == RowLayout::kNoSlot || outer >= table.firstOwnSlot) {
    return std::nullopt;
  }
  return JoinKeys::Equality{cond, cond->left, cond->right};
}

void traceOuterColumns(SqlLogicExp* exp, const SqlTableNode& inner) {
  if (!tracing(TM_INTERNAL_CALL)) return;
  for (const SqlColNode* column : nodesOf<SqlColNode>(exp, Reach::kOwnStatement)) {
    if (column->isCorrelated() || column->tableNumber == inner.number) continue;
    TRACE(TM_INTERNAL_CALL,
          "dam_is_join_col_in_val_exp(): Outer table column:%ls is referenced in TableExp.",
          column->name);
  }
}

void dumpSplit(SqlLogicExp* joinExp, SqlLogicExp* tableExp) {
  dump(
      "********************* Block Join  **********************\n"
      "Split search expression for block joins:\nSplit Join Expression:\n%s\n"
      "Split Table Expression:\n%s\n********************************************************\n",
      printLogicExpression(joinExp), printLogicExpression(tableExp));
}

void traceCompatible(const char* step, const SqlTableNode& table, size_t joinColumns,
                     bool hasFurther) {
  if (hasFurther) {
    TRACE(TM_INFORMATION,
          "%s() Found compatible join conditions in TableExp of inner table:%ls. Marking to "
          "process bExtraJoinCondExists in TableExp.",
          step, table.name);
  }
  TRACE(TM_INFORMATION, "%s() Found %d block Join Columns.", step, joinColumns);
  TRACE(TM_INFORMATION,
        "%s() Query to inner table:%ls is BlockJoin compatible. BlockJoin will be enabled.", step,
        table.name);
}

// The conditions of the inner table, as a block join uses them.
struct SplitConditions {
  std::vector<JoinKeys::Equality> equalities;  // that pair the rows
  SqlLogicExp* further = nullptr;              // of the others, those that also read the outer row
  bool joinsUnderOr = false;                   // some of those do so under an OR
};

SplitConditions splitConditions(XmTree& tree, const SqlStmtNode& node, SqlLogicExp* condition,
                                bool furtherAllowed) {
  const SqlTableNode& table = *node.tables.front();
  SplitConditions split;
  auto& [equalities, further, joinsUnderOr] = split;
  SqlLogicExp *joinExp = nullptr, *tableExp = nullptr;  // only for the dump
  std::vector<std::pair<SqlLogicExp*, JoinKeys::Equality>> uncertain;
  for (SqlLogicExp* conjunct : conjunctsOf(condition)) {
    auto equality = plainEqualityOf(conjunct->cond, *node.resultTable);
    // A provider that takes any join condition in a block also takes b.id = a.id + 1.
    if (!equality && furtherAllowed && isJoinColumnIn(conjunct, node))
      equality = equalityOf(conjunct->cond, *node.resultTable);
    if (equality && mayFail(*equality->cond)) {
      uncertain.emplace_back(conjunct, *equality);
      continue;
    }
    if (equality) {
      equalities.push_back(*equality);
      joinExp = both(tree, joinExp, conjunct);
      continue;
    }
    tableExp = both(tree, tableExp, conjunct);
    if (!isJoinColumnIn(conjunct, node)) continue;
    traceOuterColumns(conjunct, table);
    further = both(tree, further, conjunct);
    joinsUnderOr |= !conjunct->cond;
  }
  // One that can't be computed for every row is tested after the others: see conditionsOf.
  const bool isGuarded = !equalities.empty() || further;
  for (const auto& [conjunct, equality] : uncertain) {
    SqlLogicExp*& side = isGuarded ? tableExp : joinExp;
    side = both(tree, side, conjunct);
    if (isGuarded) {
      further = both(tree, further, conjunct);
    } else {
      equalities.push_back(equality);
    }
  }
  // An inner join's a.id = b.id + 1 is no condition on b, and is tested only on joined rows. It can
  // still pair them.
  if (furtherAllowed && table.joinType != SqlJoinType::kLeft) {
    for (SqlLogicExp* conjunct : conjunctsOf(node.joinExp)) {
      const auto equality = equalityOf(conjunct->cond, *node.resultTable);
      const bool decidesLast = equality && !equalities.empty() && mayFail(*equality->cond);
      if (equality && !decidesLast && isJoinColumnIn(conjunct, node))
        equalities.push_back(*equality);
    }
  }
  if (verbose(kVerboseStatements)) dumpSplit(joinExp, tableExp);
  return split;
}

}  // namespace

std::unique_ptr<BlockJoin> BlockJoin::tryMake(XmTree& tree, SqlStmtNode& node,
                                              const SearchPlan& plan) {
  const SqlTableNode& table = *node.tables.front();
  TRACE(TM_INFORMATION, "dam_verify_blockjoin_compatible() Checking inner table:%ls.", table.name);
  const bool furtherAllowed = node.hstmt->connection.properties.allowBlockJoinOnNonEqual;
  SqlLogicExp* const condition = both(tree, table.joinCondition, node.where);
  auto [equalities, further, joinsUnderOr] = splitConditions(tree, node, condition, furtherAllowed);

  if (further && table.joinCondition)
    TRACE(TM_INFORMATION,
          "dam_verify_blockjoin_compatible() JoinExp is not fully BlockJoin compatible.");
  const SqlStmtNode& join = *node.resultTable->query;
  if (join.isCorrelated() || hasCorrelatedSubquery(join.where)) {
    TRACE(
        TM_INFORMATION,
        "dam_verify_blockjoin_compatible() Found correlated subquery. BlockJoin will be disabled.");
    return nullptr;
  }
  const bool unnormalized = plan.passes.size() == 1 && plan.passes[0].rest && !plan.passes[0].set;
  if (unnormalized) {
    TRACE(TM_INFORMATION,
          "dam_verify_blockjoin_compatible() Query condition is not normalized. Not Complaint for "
          "TableRowset processing");
  }
  const std::pair<bool, const char*> obstacles[] = {
      {hasCorrelatedSubquery(condition), "Found correlated subquery in"},
      {plan.passes.size() > 1, "Found multiple subqueries in query plan of"},
      {unnormalized, "Found non-normalized search condition for query plan of"},
      {equalities.empty(), "There is no JoinExp on"},
      {further && (joinsUnderOr || !furtherAllowed),
       "Found incompatible join conditions in TableExp of"}};
  for (const auto& [present, reason] : obstacles) {
    if (!present) continue;
    TRACE(TM_INFORMATION,
          "dam_verify_blockjoin_compatible() %s inner table:%ls. BlockJoin will be disabled.",
          reason, table.name);
    return nullptr;
  }
  traceCompatible("dam_verify_blockjoin_compatible", table, equalities.size(), further);
  auto blockJoin = std::make_unique<BlockJoin>(node, std::move(equalities), further);
  TRACE(TM_DETAIL, "dam_execute_inner_stmt_in_block_mode() Using JoinBlockSize=%d.",
        blockJoin->blockSize());
  return blockJoin;
}

static Operands allConditionsOf(const SqlStmtNode& node) {
  Operands conditions;
  for (SqlLogicExp* exp : {node.tables.front()->joinCondition, node.where, node.joinExp}) {
    const Operands conjuncts = conjunctsOf(exp);
    conditions.insert(conditions.end(), conjuncts.begin(), conjuncts.end());
  }
  return conditions;
}

BlockJoin::BlockJoin(SqlStmtNode& node, std::vector<JoinKeys::Equality> equalities,
                     SqlLogicExp* further)
    : node_(node),
      keys_(*node.hstmt->evaluator, *node.resultTable, equalities, allConditionsOf(node)),
      further_(further),
      blockKeys_(keys_.encoder()),
      innerRows_(keys_.encoder(), node.resultTable->firstOwnSlot, node.resultTable->slotCount) {
  for (const JoinKeys::Equality& equality : equalities) joining_.push_back(equality.cond);
  for (const SqlLogicExp* conjunct : conjunctsOf(further)) joining_.push_back(conjunct->cond);
}

// A further condition can be handed out with the values of one outer row only. But a provider that
// never asks for conditions, and whose table is too large to keep, would then read all of that
// table for every outer row.
size_t BlockJoin::blockSize() const {
  const bool scansForEachBlock = rowSet_ == RowSet::kOverflowed && !askedForConditions_;
  if (further_ && !scansForEachBlock) return 1;
  return std::max(node_.hstmt->connection.properties.joinBlockSize, 1);
}

void BlockJoin::reset() {
  rowSet_ = RowSet::kPossible;
  distinctRows_.clear();
}

void BlockJoin::sortByKeys(std::span<SqlRow*> outerRows) {
  const bool isOneBlock = rowSet_ == RowSet::kOverflowed && outerRows.size() <= blockSize();
  // Sorting pays only where it decides which rows share a call.
  if (outerRows.size() < 2 || blockSize() == 1 || holdsTable() || isOneBlock) return;
  TRACE(TM_INFORMATION, "Results of outer table:%ls will be sorted.",
        node_.resultTable->query->tables[node_.tables.front()->processOrder - 1]->name);
  struct Keyed {
    std::optional<std::string> key;
    SqlRow* row;
  };
  TRACE(TM_PROVIDER_RESULT, "dam_sort_table_join_rows() Sorting %d rows.", outerRows.size());
  std::vector<Keyed> keyed;
  for (SqlRow* row : outerRows)
    keyed.push_back({std::optional<std::string>(keys_.outerKey(*row)), row});
  std::ranges::stable_sort(keyed, [&](const Keyed& a, const Keyed& b) {
    return b.key && (!a.key || keys_.encoder().compare(*a.key, *b.key) < 0);
  });
  std::ranges::transform(keyed, outerRows.begin(), &Keyed::row);
  TRACE(TM_PROVIDER_RESULT, "dam_sort_table_join_rows() Sorting %d rows completed.", keyed.size());
}

bool BlockJoin::beginBlock(std::span<SqlRow* const> outerRows) {
  if (rowSet_ == RowSet::kHeld) return false;
  innerRows_.clear();
  blockKeys_.clear();
  distinctRows_.clear();
  bool keylessSeen = false;
  for (const SqlRow* row : outerRows) {
    const size_t known = blockKeys_.size();
    const JoinKeys::Key key = keys_.outerKey(*row);
    // One row stands for each key, and one for all rows whose key is NULL.
    if (key ? blockKeys_.insert(*key) == known : !std::exchange(keylessSeen, true)) {
      distinctRows_.push_back(row);
    }
  }
  // No row can stand for the others in a further condition.
  if (further_ && outerRows.size() > 1) distinctRows_.clear();
  return true;
}

bool BlockJoin::startTableRowSet() {
  if (rowSet_ == RowSet::kOverflowed) return false;
  if (std::exchange(rowSet_, RowSet::kHeld) == RowSet::kPossible) rowSetBytes_ = 0;
  return true;
}

bool BlockJoin::add(const SqlRow& row) {
  const JoinKeys::Key key = keys_.innerKey(row);
  if (rowSet_ != RowSet::kHeld) {
    TRACE(TM_CALL, "sql_addBlockJoinRowToTable() called.");
    // A row that matches nothing is traced as a detail, not as a warning: a provider without
    // indexes offers all its rows, and warnings go into every log.
    TRACE(TM_DETAIL, "sql_addBlockJoinRowToTable() Check join conditions.");
    if (key && blockKeys_.find(*key) != KeyIndex::kAbsent) {
      innerRows_.add(key, row);
    } else {
      TRACE(TM_DETAIL,
            "sql_addBlockJoinRowToTable() Join conditions did not match. Row will not be added to "
            "BlockJoinRowset");
    }
    return true;
  }
  TRACE(TM_CALL, "sql_addRowToTableRowSet(hstmt=0x%lx, hRow=0x%lx) called.", &node_, &row);
  innerRows_.add(key, row);
  const DamConn& connection = node_.hstmt->connection;
  rowSetBytes_ += row.countedSize();
  if (static_cast<int64_t>(rowSetBytes_) <= connection.cacheOptions.memoryBytes) return true;

  const std::string notice = formatted(
      "Size of Table Rowset(Rows=%d) exceeds CacheMemSize. Mapping TableRowset to BlockJoinRowset",
      innerRows_.size());
  TRACE(TM_INFORMATION, "sql_addRowToTableRowSet() %s", notice);
  if (verbose(kVerboseRows)) dump("********** %s\n", notice);
  if (connection.properties.rowSetReportMemoryLimit) {
    addError(Message::RowSetMemoryLimit, innerRows_.size());
    return false;
  }
  rowSet_ = RowSet::kOverflowed;
  return true;
}

bool BlockJoin::joins(const SqlCondList& list) const {
  return list.conditions.find([&](const SqlCond* cond) { return joins(cond); });
}

// Null if the outer row's value can't be computed. The provider then gives more rows, and whether
// that is an error is decided with the conditions beside it. A row without a key matches nothing.
SqlCond* BlockJoin::createOuterValueCondition(XmTree& tree, const SqlCond& cond,
                                              const SqlRow& outerRow) {
  Evaluator& evaluator = *node_.hstmt->evaluator;
  const Arena::Scope scope(evaluator.scratch());
  SqlCond* copy = tree.make<SqlCond>(cond);
  for (SqlValExp** operand : {&copy->right, &copy->third}) {
    if (!*operand) continue;
    Value value = Value::null((*operand)->resultType.code);
    const bool isKnown = succeedsQuietly([&] { value = evaluator.evaluate(**operand, &outerRow); });
    if (!isKnown && keys_.outerKey(outerRow)) return nullptr;
    *operand = constantOf(tree, value);
  }
  return copy;
}

// Without rows, the conditions on outer columns are left out. Null if an alternative is unknown, so
// that any row will do.
SqlCondList* BlockJoin::expanded(XmTree& tree, const SqlCondList& list,
                                 std::span<const SqlRow* const> rows) {
  auto* copy = tree.make<SqlCondList>(list.type);
  for (SqlCond* cond : list.conditions) {
    if (!joins(cond)) {
      copy->conditions.append(tree, cond);
      continue;
    }
    for (const SqlRow* row : rows) {
      SqlCond* const known = createOuterValueCondition(tree, *cond, *row);
      if (known) copy->conditions.append(tree, known);
      if (!known && list.type != ListType::kAnd) return nullptr;
    }
  }
  return copy;
}

SqlCondList* BlockJoin::expand(XmTree& tree, SqlCondList* list) {
  askedForConditions_ = true;
  if (!joins(*list)) return list;
  if (rowSet_ == RowSet::kHeld)
    TRACE(TM_INFORMATION,
          "dam_expand_blockjoin_cond_list() TableRowset is being processed. Returning NULL as Join "
          "Conditions will not be returned.");
  if (rowSet_ == RowSet::kHeld || distinctRows_.empty()) return nullptr;
  if (verbose(kVerboseConditions)) dump("Condition List is expanded for BlockJoin.\n");
  SqlCondList* const result = expanded(tree, *list, distinctRows_);
  return result && !result->conditions.empty() ? result : nullptr;
}

// For b.k = a.k AND b.x > 0, and a block in which a.k is 1 or 2:
//
//   an AND of OR lists   [k = a.k] [x > 0]   becomes   [k = 1, k = 2] [x > 0]
//   an OR of AND lists   [k = a.k, x > 0]    becomes   [k = 1, x > 0] [k = 2, x > 0]
//
// For a table row set both become [x > 0].
SqlSetOfCondLists* BlockJoin::expand(XmTree& tree, SqlSetOfCondLists* set) {
  askedForConditions_ = true;
  if (!set->lists.find([&](const SqlCondList* list) { return joins(*list); })) return set;
  const bool withoutOuterRows = rowSet_ == RowSet::kHeld || distinctRows_.empty();
  auto* result = tree.make<SqlSetOfCondLists>(set->type);
  for (SqlCondList* list : set->lists) {
    if (!joins(*list)) {
      result->lists.append(tree, list);
    } else if (set->type == SetType::kIntersect) {
      SqlCondList* const known = withoutOuterRows ? nullptr : expanded(tree, *list, distinctRows_);
      if (known && !known->conditions.empty()) result->lists.append(tree, known);
    } else if (withoutOuterRows) {
      result->lists.append(tree, expanded(tree, *list, {}));
      // An alternative that demands nothing any more admits every row.
      if (result->lists.back()->conditions.empty()) return nullptr;
    } else {
      for (const SqlRow* row : distinctRows_) {
        result->lists.append(tree, expanded(tree, *list, {&row, 1}));
        if (result->lists.back()->conditions.empty()) return nullptr;
      }
    }
  }
  if (verbose(kVerboseConditions)) {
    dump("********** Set of Condition List is expanded for BlockJoin.\n");
  }
  return result->lists.empty() ? nullptr : result;
}

}  // namespace engine
