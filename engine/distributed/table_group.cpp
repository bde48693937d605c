#include "engine/distributed/table_group.h"

#include <functional>

#include "engine/base/trace.h"
#include "engine/plan/join_plan.h"
#include "engine/tree/chains.h"
#include "engine/validate/validate.h"

namespace engine {
namespace {

// As b.id <> a.id does, and b.id < a.id if both are of one table. Others may leave few, as
// b.day > a.day does if that is yesterday.
bool leavesMostRows(const SqlCond* cond) {
  constexpr uint32_t kDifferent = kOpLess | kOpGreater;
  if (!cond || !(cond->op & kOpComparison)) return false;
  const uint32_t relation = (cond->op & kOpNot ? ~cond->op : cond->op) & kOpComparison;
  const SqlColNode *left = cond->left->column(), *right = cond->right->column();
  return relation == kDifferent ||
         (relation & kDifferent && left && right && left->table->location &&
          right->table->location && *left->table->location == *right->table->location &&
          left->columnNumber == right->columnNumber);
}

}  // namespace

TableGroup::TableGroup(SqlStmtNode& query, int first)
    : query(query),
      target(query, first),
      members{{query.tables[first], nullptr, false}},
      last(&statementAt(first)),
      firstSlot(last->resultTable->firstOwnSlot) {
  const SqlTableNode& table = *last->tables.front();
  Operands conditions{table.joinCondition, last->where};
  if (table.joinType == SqlJoinType::kLeft) {
    // Planning gives such a table only those conditions of WHERE that reject its row of NULLs. If
    // there is one, no unmatched row survives, and it is an inner join.
    keepsUnmatched = !last->where;
    afterJoin = last->joinExp;
  }
  if (!keepsUnmatched) {
    afterJoin = nullptr;
    conditions.push_back(last->joinExp);
    for (int place = first + 1; place < query.tables.size(); ++place) {
      if (!tryAddTable(place, conditions)) break;
    }
    if (members.size() > 1 && std::ssize(members) == query.tables.size() && last->joinExp)
      TRACE(TM_INFORMATION, "dam_generate_plan_join_stmt() Merging pJoinExp with pWhereExp");
  }
  Operands conjuncts;
  for (SqlLogicExp* condition : conditions) {
    for (SqlLogicExp* conjunct : conjunctsOf(condition)) conjuncts.push_back(conjunct);
  }
  // The keys come first: with one, the rest of what reads the outer row is tested here.
  const bool isOnlyOne = conjuncts.size() == 1;
  std::erase_if(conjuncts, [&](SqlLogicExp* conjunct) { return addKey(conjunct->cond); });
  std::ranges::stable_partition(conjuncts, [](const SqlLogicExp* conjunct) {
    return conjunct->cond && conjunct->cond->op == kOpEqual;
  });
  for (SqlLogicExp* conjunct : conjuncts) generateSplitExpression(conjunct, isOnlyOne);
  if (query.isCorrelated() && query.tables.size() == 1) askForSameRows();
  chooseSteps();
  chooseOutputs();
}

SqlStmtNode& TableGroup::statementAt(int place) const {
  return query.joinStmts.empty() ? query : *query.joinStmts[place];
}

// Adds what the rows must meet to `conditions`. False if the table can't join the group.
bool TableGroup::tryAddTable(int place, Operands& conditions) {
  TRACE(TM_CALL, "damdqp_merge_stmt() called.");
  const SqlTableNode& table = *query.tables[place];
  if (!target.holds(table) || std::ssize(members) >= kMostTablesInJoin) return false;
  SqlStmtNode& successor = statementAt(place);
  const SqlTableNode& planned = *successor.tables.front();
  SqlLogicExp* on = planned.joinCondition;
  const bool outer = table.joinType == SqlJoinType::kLeft;
  target.addTable(table);
  if (outer ? target.isLengthy(on) || !target.canJoinOuter(table)
            : isPairedHere(successor, {on, successor.where, successor.joinExp})) {
    target.removeLastTable();
    return false;
  }
  // The ON of an inner join means the same in WHERE, and goes there if it can't be sent whole.
  const bool staysOn =
      outer || (!target.readsEarlierTable(on) && !target.isLengthy(on) && target.canWrite(on));
  members.push_back({&table, outer ? table.joinCondition : staysOn ? on : nullptr, outer});
  conditions.insert(conditions.end(), {staysOn ? nullptr : on, successor.where, successor.joinExp});
  last = &successor;
  return true;
}

// Whether the statement's table is read by itself and joined here, where rows are found by keys:
// - It is joined by an equality to a table before the group. Of b.k = a.k AND c.k = a.k, which ask
//   for b and c by two lists of keys, the database would give every pair of rows.
// - It is joined to the group by equalities of which the database can test none.
bool TableGroup::isPairedHere(const SqlStmtNode& statement, const Operands& conditions) {
  const SqlResultTable& layout = *statement.resultTable;
  Operands conjuncts;
  for (SqlLogicExp* condition : conditions)
    std::ranges::copy(conjunctsOf(condition), std::back_inserter(conjuncts));
  bool isPaired = false, isPairedThere = false;
  for (const SqlLogicExp* conjunct : conjuncts) {
    const auto equality = equalityOf(conjunct->cond, layout);
    if (!equality) continue;
    auto* const other = const_cast<SqlValExp*>(equality->outer);
    if (rowsReadBy(other, layout) != kOuterRow) continue;
    const bool isKey = conjuncts.size() == 1 || !mayFail(*equality->cond);
    if (isKey && target.readsEarlierTable(other)) return true;
    isPaired |= isKey;
    isPairedThere |= target.isPushdownCondition(*equality->cond);
  }
  return isPaired && !isPairedThere;
}

// Planning has put the column that is read last on the left.
bool TableGroup::addKey(const SqlCond* cond) {
  if (!cond || cond->op != kOpEqual || cond->compareType == XO_TYPE_ANY) return false;
  const int inner = plainSlotOf(*cond->left, *last->resultTable);
  const int outer = plainSlotOf(*cond->right, *last->resultTable);
  if (inner < firstSlot || outer == RowLayout::kNoSlot || outer >= firstSlot) return false;
  keys.push_back({cond, cond->left, cond->right});
  if (isTranslated(cond->left->column()))
    TRACE(TM_INFORMATION,
          "dam_format_cond() Join condition found on column:<%s> with translation enabled.",
          cond->left->column()->name);
  if (target.isFoundByDouble(*cond) || target.isFoundInAnyCase(*cond) ||
      target.isPushdownCondition(*cond))
    sentKeys.push_back(keys.back());
  return true;
}

// Of b.id = CAST(a.code AS INTEGER) the database is sent the values of the right side. One that it
// can't test, as UPPER(a.name) = UPPER(b.name), still pairs the rows here, and so does b.id + 1 =
// a.id, which it would have to compute for all its rows. But an equality that may fail for a row is
// only tested after the conditions beside it.
bool TableGroup::addComputedKey(SqlLogicExp* conjunct, bool isSent, bool isOnlyOne) {
  const SqlCond* const cond = conjunct->cond;
  const SqlResultTable& layout = *last->resultTable;
  std::optional<JoinKeys::Equality> key =
      members.size() == 1 ? equalityOf(cond, layout) : std::nullopt;
  if (!key || !target.readsEarlierTable(const_cast<SqlValExp*>(key->outer)) ||
      (mayFail(*cond) && !isOnlyOne)) {
    return false;
  }
  if (isSent && plainSlotOf(*key->inner, layout) == RowLayout::kNoSlot) {
    pushdownForRow = both(tree_, pushdownForRow, conjunct);
  } else if (isSent) {
    if (key->inner != cond->left) {
      SqlCond& turned = *tree_.make<SqlCond>(*cond);
      std::swap(turned.left, turned.right);
      key->cond = &turned;
    }
    sentKeys.push_back(*key);
  }
  keys.push_back(*key);
  return true;
}

// The database gets as much of an OR as follows from it, and the engine then tests the whole. Of
// (a = 1 AND b LIKE 'x%') OR a = 2, a database without LIKE gets a = 1 OR a = 2.
//
// A division stays here unless it is all there is: the database might divide by zero in a row that
// the conditions beside it rule out.
void TableGroup::generateSplitExpression(SqlLogicExp* conjunct, bool isOnlyOne) {
  TRACE(TM_CALL, "dam_generate_split_exp() called.");
  SqlLogicExp* part = weakened(tree_, conjunct, [&](const SqlCond& cond) {
    const bool isAlone = isOnlyOne && &cond == conjunct->cond;
    return target.isPushdownCondition(cond) && (isAlone || !target.mayDivideByZero(cond));
  });
  if (addComputedKey(conjunct, part, isOnlyOne)) return;
  if (!keys.empty() && target.readsEarlierTable(part)) part = nullptr;
  pushdownExp = both(tree_, pushdownExp, part);
  readsOuterRow |= target.readsEarlierTable(part);
  if (part != conjunct) restOfMatch = both(tree_, restOfMatch, conjunct);
}

// Of EXISTS (SELECT * FROM b WHERE UPPER(b.name) = UPPER(a.name) AND b.id <> a.id) the database
// would be sent the second condition, for each row of a. Without it, it gives the same rows for all
// of these, so that they can be kept.
void TableGroup::askForSameRows() {
  const SqlResultTable& layout = *last->resultTable;
  const auto readsOuter = [&](SqlLogicExp* conjunct) {
    return rowsReadBy(conjunct, layout) & kOuterRow;
  };
  const auto pairsRows = [&](SqlLogicExp* conjunct) {
    return equalityOf(conjunct->cond, layout) && readsOuter(conjunct);
  };
  Operands sent = conjunctsOf(pushdownExp);
  const auto outer = std::ranges::stable_partition(sent, std::not_fn(readsOuter));
  if (outer.size() != 1 || !leavesMostRows(outer.front()->cond) ||
      std::ranges::none_of(conjunctsOf(restOfMatch), pairsRows))
    return;
  restOfMatch = both(tree_, restOfMatch, outer.front());
  sent.erase(outer.begin(), outer.end());
  pushdownExp = chainOf(tree_, SqlLogicType::kAnd, sent);
}

void TableGroup::chooseSteps() {
  TRACE(TM_CALL, "damdqp_set_pushdown_mode() called.");
  if (!target.connection().pushesDown()) {
    TRACE(TM_INFORMATION, "PushdownMode disabled. Query will be not pushed to DB");
    return;
  }
  if (std::ssize(members) < query.tables.size()) {
    TRACE(TM_INFORMATION, "Query is distributed. Query will be not pushed to DB");
    return;
  }
  if (canPushSelectList())
    takenOver = kStepGroupBy | kStepSetFunctions | kStepHaving | kStepDistinct;
  TRACE(TM_INFORMATION, "Query (select-list) will be %spushed to DB", takenOver ? "" : "not ");
  if (query.orderBy.empty()) return;
  if (canPushOrder()) takenOver |= kStepOrderBy;
  TRACE(TM_INFORMATION, "Query (order-by) will be %spushed to DB",
        pushes(kStepOrderBy) ? "" : "not ");
}

bool TableGroup::canPushSelectList() {
  if (restOfMatch) {
    TRACE(TM_INFORMATION, "Found pSplitNonPushdownTableExp");
    return false;
  }
  // A fixed item goes as a literal, which only texts and whole numbers are trusted to survive.
  const auto cannotSelect = [&](SqlValExp* item) {
    const XoType type = item->resultType.code;
    if (item->evalClass == EvalClass::kColumn) return item->column()->arrayIndex != kNotSet;
    if (target.isWritten(*item) || target.isAverageToCut(*item)) return false;
    return !target.isFixed(*item) || !(isText(type) || (isInteger(type) && type != SQL_BIT));
  };
  if (query.selectList.find(cannotSelect)) {
    TRACE(TM_INFORMATION, "Found Translated column in select-list computed expressions");
    return false;
  }
  // A key that isn't selected is fetched as one more column, which DISTINCT would count.
  const bool lacksKey = !query.nextUnion && query.orderBy.find([&](SqlValExp* key) {
    return &meaningOf(*key, query) == key && (query.distinct || cannotSelect(key));
  });
  return !lacksKey && target.canGroup(query);
}

bool TableGroup::canPushOrder() {
  const bool regrouped = !pushes(kStepSetFunctions) && (isGrouped(query) || query.distinct);
  if (regrouped || query.nextUnion || target.dialect().nullOrder == Dialect::NullOrder::kUnknown)
    return false;
  return !query.orderBy.find([&](SqlValExp* key) {
    SqlValExp& meant = meaningOf(*key, query);
    if (&meant != key && meant.evalClass != EvalClass::kColumn && !pushes(kStepSetFunctions)) {
      TRACE(TM_INFORMATION, "Found order by on computed result-expression.");
      return true;
    }
    // An ENUM has an order of its own.
    const bool isEnum = meant.column() && meant.column()->traits & kColumnIsEnum;
    return isEnum || !target.canGroupBy(meant);
  });
}

bool TableGroup::givesRowsOfQuery() const {
  const bool regroups = !pushes(kStepSetFunctions) && (isGrouped(query) || query.distinct);
  return std::ssize(members) == query.tables.size() && !restOfMatch && !isIncomplete && !regroups &&
         (query.orderBy.empty() || pushes(kStepOrderBy));
}

void TableGroup::takeOverNothing() {
  TRACE(TM_INFORMATION, "Query is too long to be pushed to DB");
  takenOver = 0;
  outputs.clear();
  chooseOutputs();
}

void TableGroup::testHere(SqlLogicExp* conjunct) {
  Operands sent = conjunctsOf(pushdownExp);
  std::erase(sent, conjunct);
  pushdownExp = chainOf(tree_, SqlLogicType::kAnd, sent);
  restOfMatch = both(tree_, restOfMatch, conjunct);
}

void TableGroup::sendFewerConditions() {
  std::vector<std::pair<size_t, SqlLogicExp*>> conjuncts;
  size_t total = 0, kept = 0;
  for (SqlLogicExp* conjunct : conjunctsOf(std::exchange(pushdownExp, nullptr)))
    total += conjuncts.emplace_back(nodesOf<SqlValExp>(conjunct).size(), conjunct).first;
  std::ranges::stable_sort(conjuncts, std::greater(), &std::pair<size_t, SqlLogicExp*>::first);
  // Without what joins its tables, the database would give every pair of their rows.
  std::ranges::stable_partition(conjuncts, [](const auto& each) {
    const auto columns = nodesOf<SqlColNode>(each.second, Reach::kOwnStatement);
    return std::ranges::all_of(
        columns, [&](const SqlColNode* column) { return column->table == columns.front()->table; });
  });
  for (const auto& [size, conjunct] : conjuncts) {
    SqlLogicExp*& part = 2 * kept < total ? restOfMatch : pushdownExp;
    part = both(tree_, part, conjunct);
    kept += size;
  }
}

void TableGroup::chooseOutputs() {
  const SqlResultTable& layout = *last->resultTable;
  if (pushes(kStepSetFunctions)) {
    for (int i = 0; i < query.selectList.size(); ++i) {
      const int slot = layout.outputSlots[i];
      outputs.push_back({slot, query.selectList[i], nullptr});
    }
    for (const auto& [slot, key] : layout.orderBy) {
      const bool selected = std::ranges::count(layout.outputSlots, slot);
      if (!selected && !pushes(kStepOrderBy)) outputs.push_back({slot, key, nullptr});
    }
    return;
  }
  for (int slot = firstSlot; slot < layout.columnSlotCount; ++slot)
    outputs.push_back({slot, nullptr, layout.slotColumns[slot]});
  std::ranges::stable_partition(
      outputs, [](const Output& output) { return output.column->type.code != SQL_LONGVARBINARY; });
}

}  // namespace engine
