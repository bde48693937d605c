// Decides the order in which the tables of a join are read. An outer join keeps its written order.
// Otherwise a hint decides, or else the first strategy that places every table:
//
//   1. a star: a table with several foreign keys, and the tables that they refer to;
//   2. the table with the best indexed condition, then those joined to it, and so on outwards;
//   3. a table with a primary key before the one that refers to it;
//   4. a table that can be looked up by an index on its join column after its partner;
//   5. each table after one that it is joined to.
//
// The first two start afresh when they fail; the others hand on what they have settled, and the
// rest comes last. For FROM item, orders, customer WHERE item.ord = orders.id AND orders.cust =
// customer.id AND customer.id = 7, with an index on customer.id, the second gives customer, orders,
// item.
//
// On the store and on data files, a.x = 0 AND a.x = b.x first gets b.x = 0 beside it.
//
// On the store, on data files and across databases, the settled order then gives way to the one of
// which the estimates say that it joins far fewer rows (join_estimates.h).
#include <map>

#include "engine/base/preparation_budget.h"
#include "engine/base/strings.h"
#include "engine/plan/join_plan.h"
#include "engine/plan/search_plan.h"
#include "engine/provider/capabilities.h"
#include "engine/tree/chains.h"
#include "engine/tree/copy.h"
#include "engine/tree/print.h"
#include "engine/validate/join_estimates.h"
#include "engine/validate/join_strategies.h"

namespace engine {
namespace {

// The estimates are rough, and people know their own order.
constexpr double kWorthAnotherOrder = 1.5;

// The entry of a hint that means `table`, by its name or by its alias.
int findTableInList(const SqlTableNode& table, const SqlTableList& hint) {
  for (const bool byAlias : {true, false}) {
    for (int i = 0; i < hint.size(); ++i) {
      const SqlTableNode& entry = *hint[i];
      if (!haveSameSchema(table, entry)) continue;
      if (byAlias
              ? sameName(table.visibleName(), entry.visibleName())
              : sameName(table.name, entry.name) && (table.alias.empty() || entry.alias.empty())) {
        return i;
      }
    }
  }
  return kNotSet;
}

bool processJoinOrderHint(SqlStmtNode& stmt) {
  TRACE(TM_INFORMATION | TM_CALL, "dam_process_join_order_hint() called.");
  for (SqlTableNode* table : stmt.tables) {
    table->processOrder = findTableInList(*table, stmt.joinOrderHint);
    if (table->processOrder != kNotSet) continue;
    TRACE(TM_ERROR, damdrv_getErrorString(Message::IncompleteJoinHint), table->name);
    for (SqlTableNode* other : stmt.tables) other->processOrder = kNotSet;
    return false;
  }
  return true;
}

// The setting JoinInQueryOrder stands in for a hint: 1 is the written order, any other its reverse.
bool orderAsTold(const Validation& v, SqlStmtNode& stmt) {
  const int setting = v.connection.settings().config.joinInQueryOrder;
  const bool hasHint = !stmt.joinOrderHint.empty();
  if (setting)
    TRACE(TM_INFORMATION, "The JOIN_IN_QUERY_ORDER configuration option is being %s",
          hasHint ? "ignored" : "used");
  if (hasHint ? !processJoinOrderHint(stmt) : !setting) return false;
  for (SqlTableNode* table : stmt.tables) {
    if (!hasHint)
      table->processOrder = setting == 1 ? table->number : stmt.tables.size() - table->number;
  }
  TRACE(TM_INFORMATION, "The HINT for the JOIN ORDER is being used");
  return true;
}

JoinOrderTableInfo describe(Validation& v, SqlTableNode& table, SqlLogicExp* where) {
  JoinOrderTableInfo info{&table, generateTableExpression(v.tree, table, where)};
  if (info.restriction) {
    const IndexedCondition found =
        getSearchConditionAndIndex(v.hstmt, v.tree, table, info.restriction);
    info.searchCond = found.cond;
    info.searchIndex = found.indexColumn;
  }
  if (verbose(kVerboseStatements)) {
    dump(
        "********** TABLE conditions used for deciding join order *************\n"
        "Table:%s\nSearch Exp:%s\nSearch Cond:%s\n********** END *************\n",
        printTable(&table), printLogicExpression(info.restriction),
        printCondition(info.searchCond));
  }
  return info;
}

void settleOrder(const Validation& v, JoinStrategies& strategies, int best) {
  if (!v.connection.hasOption(kNoStarJoin)) {
    TRACE(TM_INFORMATION, "****** Join query will be checked for Star Join");
    if (strategies.orderTablesWithStarJoinInfo()) return;
  }
  if (!v.connection.hasOption(kNoJoinOrderBySearchCondition) && best != kNotSet) {
    TRACE(TM_INFORMATION, "****** Join order will be checked using search conditions");
    if (strategies.orderTablesWithSearchCondition(best)) return;
  }
  if (!v.connection.hasOption(kNoJoinOrderByForeignKeys)) {
    TRACE(TM_INFORMATION, "****** Join order will be checked using FKEY information");
    if (strategies.orderTablesWithForeignKeyInfo()) return;
  }
  TRACE(TM_INFORMATION, "****** Join order will be checked using Indexed Join Conditions in query");
  if (strategies.orderTablesWithIndexedJoinCondition()) return;
  TRACE(TM_INFORMATION,
        "****** Join order will be checked using Join Conditions (No Index Check) in query");
  if (strategies.orderTablesWithJoinCondition()) return;
  TRACE(TM_INFORMATION,
        "****** Join order for all undecided tables will be at the end in query order");
  strategies.placeUndecidedLast();
}

// Another provider may have been written for the order that its indexes ask for.
void preferFewerRows(Validation& v, SqlStmtNode& stmt,
                     const std::vector<SqlLogicExp*>& restrictions,
                     const std::vector<SqlCond*>& joinConds) {
  if (!joinsByAnyCondition(v.connection) && !v.connection.distribution) return;
  std::vector<SqlTableNode*> settled(stmt.tables.begin(), stmt.tables.end());
  std::ranges::stable_sort(settled, {}, &SqlTableNode::processOrder);
  JoinEstimates::Order order;
  for (const SqlTableNode* table : settled) order.push_back(table->number);
  const JoinEstimates estimates(v, stmt, restrictions, joinConds);
  const JoinEstimates::Order better = estimates.findOrder();
  const double cost = estimates.costOf(order), lessCost = estimates.costOf(better);
  TRACE(TM_INFORMATION,
        "****** Join order - Beside the result, about %.0f rows are joined in the order decided",
        cost);
  if (cost < kWorthAnotherOrder * lessCost) return;
  TRACE(
      TM_INFORMATION,
      "****** Join order - Beside the result, about %.0f rows are joined in another, which is used",
      lessCost);
  for (int place = 0; place < std::ssize(better); ++place) {
    SqlTableNode& table = *stmt.tables[better[place]];
    table.processOrder = place;
    TRACE(TM_INFORMATION, "Setting the process order of table:%ls to %d", table.name, place);
  }
}

void orderByStrategies(Validation& v, SqlStmtNode& stmt) {
  TRACE(TM_INFORMATION, "****** Join order - Checking for search conditions in query.");
  std::vector<JoinOrderTableInfo> tables;
  int best = kNotSet;
  for (SqlTableNode* table : stmt.tables) {
    tables.push_back(describe(v, *table, stmt.where));
    if (!tables.back().searchCond) continue;
    TRACE(TM_INFORMATION, "****** Join order - Found search condition on Table:%d", table->number);
    if (best == kNotSet || compareSearches(tables.back(), tables[best]) > 0) best = table->number;
    TRACE(TM_INFORMATION,
          "****** Join order - Marking search condition on Table:%d to be the best condition.",
          best);
  }
  const std::vector<SqlCond*> joinConds = joinEqualitiesOf(stmt.where);
  if (verbose(kVerboseStatements)) {
    dump(
        "********** FKEY conditions used for deciding join order *************\n%s\n"
        "********** END *************\n",
        printConditionList(joinConds, true));
  }

  std::vector<SqlLogicExp*> restrictions;
  for (const JoinOrderTableInfo& info : tables) restrictions.push_back(info.restriction);
  JoinStrategies strategies(v, stmt, std::move(tables), joinConds);
  settleOrder(v, strategies, best);
  preferFewerRows(v, stmt, restrictions, joinConds);
}

// Only then does each value that equals a constant in one column equal it in the other.
bool haveSameType(const SqlValExp& a, const SqlValExp& b) {
  const SqlTypeInfo &left = a.resultType, &right = b.resultType;
  return left.code == right.code && left.length == right.length &&
         left.precision == right.precision && left.scale == right.scale;
}

// Spares the reading of rows that the join would drop. A view is stored as it was written.
void addImpliedConstants(Validation& v, SqlStmtNode& stmt) {
  if (v.passThrough || v.root.type == DAM_CREATE_VIEW || v.connection.distribution ||
      !joinsByAnyCondition(v.connection))
    return;
  const auto keyOf = [](const SqlValExp& side) {
    const SqlColNode& column = *side.column();
    return std::tuple(column.tableNumber, column.columnNumber, column.arrayIndex);
  };
  std::map<std::tuple<int, int, int>, const SqlValExp*> constants;  // by column
  for (const SqlLogicExp* conjunct : conjunctsOf(stmt.where)) {
    const SqlCond* const cond = conjunct->cond;
    if (!cond || cond->op != kOpEqual || mayFail(*cond)) continue;
    for (const auto& [side, other] :
         {std::pair(cond->left, cond->right), {cond->right, cond->left}})
      if (side->evalClass == EvalClass::kColumn && other->holds(SqlValType::kLiteral))
        constants.emplace(keyOf(*side), other);
  }
  const std::vector<SqlCond*> equalities = joinEqualitiesOf(stmt.where);
  for (bool added = !constants.empty(); std::exchange(added, false);) {
    for (const SqlCond* cond : equalities) {
      for (const auto& [from, to] :
           {std::pair(cond->left, cond->right), {cond->right, cond->left}}) {
        const auto known = constants.find(keyOf(*from));
        if (known == constants.end() || !haveSameType(*from, *to) ||
            !constants.emplace(keyOf(*to), known->second).second)
          continue;
        SqlCond* const implied =
            makeCondition(v.tree, kOpEqual, copyTree(v.tree, to), copyTree(v.tree, known->second));
        stmt.where = both(v.tree, stmt.where, makeLogicExpression(v.tree, implied));
        added = true;
      }
    }
  }
}

void traceOptions(const Validation& v) {
  TRACE(TM_INFORMATION | TM_CALL, "************* Join Order Information ********************.");
  TRACE(TM_INFORMATION | TM_CALL, "dam_order_join_table_list() called.");
  dumpBanner("Join Order Information");
  for (auto [name, bit] : {std::pair("bSkipSearchOrder", kNoJoinOrderBySearchCondition),
                           {"bSkipFkeyOrder", kNoJoinOrderByForeignKeys},
                           {"bSkipStarJoinOrder", kNoStarJoin},
                           {"bCheckIndexOnJoinCond", kVerifyIndexOnJoinCondition}}) {
    TRACE(TM_INFORMATION, "****** Join order options. %s=%d", name, v.connection.hasOption(bit));
  }
}

void arrange(Validation& v, SqlStmtNode& stmt) {
  traceOptions(v);
  if (stmt.tables.find([](SqlTableNode* table) { return table->joinType != SqlJoinType::kNone; })) {
    TRACE(TM_INFORMATION,
          "The JOIN tables will not be re-ordered since an OUTER JOIN is requested");
    return;
  }
  addImpliedConstants(v, stmt);
  if (!orderAsTold(v, stmt)) orderByStrategies(v, stmt);
  TRACE(TM_INFORMATION, "Arrange the table list in process order. Start..");
  std::ranges::stable_sort(stmt.tables, {}, &SqlTableNode::processOrder);
  TRACE(TM_INFORMATION, "Arrange the table list in process order. Done.");
}

}  // namespace

void orderJoinTableList(Validation& v, SqlStmtNode& stmt) {
  const int64_t count = stmt.tables.size();
  PreparationBudget::spend(count * count * PreparationBudget::kPairOfTables);
  if (count > 1) arrange(v, stmt);
  // The strategies' numbers have gaps and ties; from here on they are places in the list.
  for (int i = 0; i < stmt.tables.size(); ++i) stmt.tables[i]->processOrder = i;
}

}  // namespace engine
