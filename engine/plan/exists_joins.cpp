/*
 * Takes each EXISTS that stands as a conjunct of a SELECT's WHERE and, if its subquery is simple
 * enough, appends the subquery's table to the SELECT with the subquery's WHERE as join condition.
 * onlyLooksUp decides and changes nothing; tableOf then renumbers the table and its columns in
 * place, so the subquery can't be run by itself afterwards. This has to happen before planJoin,
 * which goes by the list of tables and their order.
 */
#include "engine/plan/exists_joins.h"

#include <set>

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/plan/join_plan.h"
#include "engine/plan/search_plan.h"
#include "engine/storage/store_access.h"
#include "engine/tree/chains.h"

namespace engine {
namespace {

bool isPlainTable(const SqlTableNode& table) { return table.flags & kTableBase && !table.query; }

// cust = c.id, which sets a column of the subquery's table equal to one of `query`.
bool isLookup(const SqlCond* cond, const SqlStmtNode& query) {
  if (!cond || cond->op != kOpEqual) return false;
  const auto isPlain = [](const SqlValExp& side) {
    return side.column() && !side.negated && side.column()->arrayIndex == kNotSet;
  };
  if (!isPlain(*cond->left) || !isPlain(*cond->right)) return false;
  const SqlStmtNode *left = cond->left->column()->outerStmt,
                    *right = cond->right->column()->outerStmt;
  // A null `outerStmt` marks a column of the subquery itself. Two of those compare values within
  // one row, so they look nothing up.
  return (left == &query && !right) || (!left && right == &query);
}

bool onlyLooksUp(SqlStmtNode& subquery, const SqlStmtNode& query) {
  // A COUNT(*) without groups gives a row even where nothing matches, so its EXISTS holds for
  // every outer row, which a join would not reproduce.
  if (subquery.type != DAM_SELECT || subquery.tables.size() != 1 || subquery.nextUnion ||
      subquery.top != kNotSet || !subquery.groupBy.empty() || subquery.having ||
      hasSetFunction(&subquery.selectList) || !isPlainTable(*subquery.tables.front()) ||
      !(takesDirectRoad(subquery.hstmt->connection) || canReadForAllOuterRows(subquery)))
    return false;
  const auto isOfOthers = [&](const SqlColNode* column) {
    return column->isCorrelated() && column->outerStmt != &query;
  };
  bool hasLookup = false;
  // Of cust = c.id AND day > 100 the first conjunct is the lookup and the second reads only the
  // subquery's table. With day > 100 alone there is no lookup, and the subquery stays.
  for (SqlLogicExp* conjunct : conjunctsOf(subquery.where)) {
    if (isLookup(conjunct->cond, query)) {
      hasLookup = true;
    } else if (std::ranges::any_of(nodesOf<SqlColNode>(conjunct), isOfOthers) ||
               std::ranges::any_of(nodesOf<SqlStmtNode>(conjunct), &SqlStmtNode::isQuery) ||
               std::ranges::any_of(nodesOf<SqlCond>(conjunct),
                                   [](const SqlCond* cond) { return mayFail(*cond); })) {
      return false;
    }
  }
  return hasLookup;
}

// Its place is that of the last table whose columns the subquery reads.
SqlTableNode& tableOf(SqlStmtNode& subquery, int number) {
  SqlTableNode& table = *subquery.tables.front();
  table.number = number;
  table.processOrder = 0;
  for (SqlColNode* column : table.columns) {
    column->tableNumber = number;
    // Usage is counted anew from the condition, so a column that only the select list named gets
    // no slot in the rows.
    column->usage = 0;
  }
  for (SqlValExp* exp : nodesOf<SqlValExp>(subquery.where))
    if (exp->evalClass == EvalClass::kOuterColumn) exp->evalClass = EvalClass::kColumn;
  // x IN (1, 2) has become x = 1 OR x = 2, with the same x.
  const std::vector<SqlColNode*> columns = nodesOf<SqlColNode>(subquery.where);
  // The set visits a shared node once. A second visit would find `outerStmt` cleared and give the
  // outer column this table's number.
  for (SqlColNode* column : std::set(columns.begin(), columns.end())) {
    if (std::exchange(column->outerStmt, nullptr)) {
      table.processOrder = std::max(table.processOrder, column->table->processOrder);
      continue;
    }
    column->tableNumber = number;
    table.columns[column->columnNumber]->usage |= kUsedInCondition;
  }
  table.joinType = SqlJoinType::kLeft;
  table.joinCondition = subquery.where;
  return table;
}

}  // namespace

void joinExistsQueries(XmTree& tree, SqlStmtNode& node) {
  if (node.type != DAM_SELECT || node.isCorrelated() || node.tables.empty() ||
      !std::ranges::all_of(node.tables,
                           [](auto* table) { return table->query || isPlainTable(*table); }))
    return;
  Operands others;
  for (SqlLogicExp* conjunct : conjunctsOf(node.where)) {
    const SqlCond* const cond = conjunct->cond;
    SqlStmtNode* const subquery = cond && cond->op & kOpExists ? cond->left->query() : nullptr;
    if (!subquery || !onlyLooksUp(*subquery, node)) {
      others.push_back(conjunct);
      continue;
    }
    SqlTableNode& table = tableOf(*subquery, node.tables.size());
    table.joinPurpose = cond->op & kOpNot ? SqlJoinPurpose::kHasNoMatch : SqlJoinPurpose::kHasMatch;
    node.tables.append(tree, &table);
    TRACE(TM_INFORMATION, "The EXISTS on table:%ls is processed as a join.", table.name);
  }
  node.where = chainOf(tree, SqlLogicType::kAnd, others);
  // Each behind its place, so that the tables after it join fewer rows.
  std::ranges::stable_sort(node.tables, {}, &SqlTableNode::processOrder);
  // With a at 0, b at 1 and an EXISTS that reads only a, the new table has 0 too. It was appended
  // last, so the stable sort gives a, the new table, b, now 0, 1, 2. `number` is left alone
  // because columns refer to it.
  for (int i = 0; i < node.tables.size(); ++i) node.tables[i]->processOrder = i;
}

}  // namespace engine
