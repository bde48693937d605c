#include "engine/plan/join_plan.h"

#include <set>

#include "engine/base/statement.h"
#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/provider/capabilities.h"
#include "engine/tree/chains.h"
#include "engine/tree/print.h"

namespace engine {
namespace {

// What an expression needs, seen from one table: something that isn't there yet when the table is
// read, the table's own columns, or neither. Arithmetic is the table's own only if both sides are,
// so b.x + b.y is and b.x + 1 is not. A call is as its neediest argument, the first in this order.
enum class Needs { kUnavailable, kOwnTable, kNothingNew };

Needs combined(Needs a, Needs b) {
  if (a == b) return a;
  return a == Needs::kUnavailable || b == Needs::kUnavailable ? Needs::kUnavailable
                                                              : Needs::kNothingNew;
}

bool isOwn(const SqlColNode* column, const SqlTableNode& table) {
  return column && !column->isCorrelated() && column->tableNumber == table.number;
}

Needs needsOf(const SqlValNode& value, const SqlTableNode& table, bool admitEarlier) {
  if (value.query) return value.query->isCorrelated() ? Needs::kUnavailable : Needs::kNothingNew;
  if (!value.column || value.column->isCorrelated()) return Needs::kNothingNew;
  if (isOwn(value.column, table)) return Needs::kOwnTable;
  const int order = value.column->table->processOrder;
  return admitEarlier && order != kNotSet && order < table.processOrder ? Needs::kNothingNew
                                                                        : Needs::kUnavailable;
}

Needs needsOf(SqlValExp* exp, const SqlTableNode& table, bool admitEarlier) {
  if (!exp || exp->evalClass == EvalClass::kConstantCall) return Needs::kNothingNew;
  if (exp->value) return needsOf(*exp->value, table, admitEarlier);
  if (exp->isArithmetic()) {
    const std::vector<SqlValExp*> chain = arithmeticChain(exp);
    Needs needs = needsOf(chain.front()->left, table, admitEarlier);
    for (SqlValExp* step : chain)
      needs = combined(needs, needsOf(step->right, table, admitEarlier));
    return needs;
  }
  if (!exp->call) return Needs::kUnavailable;
  Needs needs = Needs::kNothingNew;
  for (SqlValExp* argument : exp->call->arguments) {
    needs = std::min(needs, needsOf(argument, table, admitEarlier));
  }
  return needs;
}

// A table takes a condition that has an operand of its own and needs no later table.
bool takes(const SqlTableNode& table, const SqlCond& cond) {
  bool own = false;
  for (SqlValExp* operand : {cond.left, cond.right, cond.third}) {
    if (needsOf(operand, table, true) == Needs::kUnavailable) return false;
    own |= needsOf(operand, table, false) == Needs::kOwnTable;
  }
  return own;
}

// Whether `exp` is sure to be NULL in the row of NULLs that a LEFT JOIN makes up for `table`.
bool isNullWithout(const SqlTableNode& table, SqlValExp* exp) {
  for (; exp && exp->isArithmetic(); exp = exp->left) {
    if (isNullWithout(table, exp->right)) return true;
  }
  return exp && isOwn(exp->column(), table);
}

// Only such a WHERE condition may be applied before a LEFT JOIN has looked for its matches: if it
// hides the only match, it also rejects the NULL row that wrongly takes its place.
bool rejectsNullRow(const SqlTableNode& table, const SqlCond& cond) {
  const bool trueOverNoRows = (cond.op & kOpAll) || ((cond.op & kOpIn) && (cond.op & kOpNot));
  if (trueOverNoRows || (cond.op & kOpIsNull)) return false;
  return isNullWithout(table, cond.left) || isNullWithout(table, cond.right);
}

bool mayFail(const SqlValExp& exp) {
  const auto isTextual = [](const SqlValExp* operand) { return isText(operand->resultType.code); };
  const auto isTime = [](const SqlValExp* operand) { return isDateTime(operand->resultType.code); };
  if (isConstant(exp)) return exp.holds(SqlValType::kInterval);
  if (exp.call) return !isTextual(&exp) && !std::ranges::all_of(exp.call->arguments, isTime);
  if (!exp.isArithmetic()) return false;
  return (exp.type == SqlExpType::kDiv && !isConstant(*exp.right)) ||
         (!isTextual(&exp) && (isTextual(exp.left) || isTextual(exp.right)));
}

// Gives the table what it can take of each conjunct, and notes those that it takes whole.
SqlLogicExp* takeFrom(XmTree& tree, const SqlTableNode& table, const Operands& conjuncts,
                      std::set<SqlLogicExp*>& takenWhole) {
  SqlLogicExp* taken = nullptr;
  for (SqlLogicExp* conjunct : conjuncts) {
    SqlLogicExp* part = generateTableExpression(tree, table, conjunct);
    if (part == conjunct) {
      takenWhole.insert(conjunct);
    } else {
      // What keeps a row from an error may be in the rest of the conjunct.
      part = weakened(tree, part, [](const SqlCond& cond) { return !mayFail(cond); });
    }
    taken = both(tree, taken, part);
  }
  return taken;
}

SqlLogicExp* leftOver(XmTree& tree, Operands conjuncts, const std::set<SqlLogicExp*>& takenWhole) {
  std::erase_if(conjuncts, [&](SqlLogicExp* conjunct) { return takenWhole.contains(conjunct); });
  return chainOf(tree, SqlLogicType::kAnd, conjuncts);
}

SqlStmtNode* generateSelectStatement(XmTree& tree, SqlStmtNode& join, const SqlTableNode& table) {
  TRACE(TM_CALL, "dam_generate_select_stmt() called.");
  auto* copy = tree.make<SqlTableNode>(table);
  if (table.query)
    TRACE(TM_INFORMATION, "dam_generate_select_stmt() Retaining table-subquery(pStmt=0x%lx).",
          table.query);
  SqlStmtNode* node = makeStatement(tree, DAM_SELECT);
  node->tables.append(tree, copy);
  node->parent = &join;
  node->hstmt = join.hstmt;
  node->flags |= kStmtJoinMember | (join.joinStmts.empty() ? 0u : kStmtInnerJoinMember);
  if (table.joinType == SqlJoinType::kInner && table.joinCondition) {
    const Operands conjuncts = conjunctsOf(table.joinCondition);
    std::set<SqlLogicExp*> takenWhole;
    copy->joinCondition = takeFrom(tree, table, conjuncts, takenWhole);
    node->joinExp = leftOver(tree, conjuncts, takenWhole);
    if (node->joinExp) {
      TRACE(TM_INFORMATION,
            "dam_generate_select_stmt(): INNER Join has non-table expression. It will be processed "
            "as Stmt->pJoinExp");
    }
  }
  return node;
}

// The last in the chain of the tables that `conjunct` joins; kNotSet if it joins none, or if a
// subquery may read yet others.
int lastTableJoinedBy(SqlLogicExp* conjunct) {
  if (hasCorrelatedSubquery(conjunct)) return kNotSet;
  std::set<int> tables;
  for (const SqlColNode* column : nodesOf<SqlColNode>(conjunct, Reach::kOwnStatement)) {
    if (column->table && !column->isCorrelated()) tables.insert(column->table->processOrder);
  }
  return tables.size() > 1 ? *tables.rbegin() : kNotSet;
}

// A condition such as a.x = b.y + 1 is decided where its last table is joined, and so can be hashed
// there, on the direct road and by a provider that joins by any condition. Others leave it to the
// end of the chain.
void moveJoinConditionsForward(XmTree& tree, SqlStmtNode& join, const Operands& conjuncts,
                               std::set<SqlLogicExp*>& takenWhole) {
  for (SqlLogicExp* conjunct : conjuncts) {
    const int last = takenWhole.contains(conjunct) ? kNotSet : lastTableJoinedBy(conjunct);
    if (last == kNotSet || last == join.joinStmts.size() - 1) continue;
    SqlStmtNode& node = *join.joinStmts[last];
    node.joinExp = both(tree, node.joinExp, conjunct);
    takenWhole.insert(conjunct);
  }
}

void dumpJoinPlan(SqlStmtNode& join) {
  dump("********** Execution Plan for JOIN *************\n%s%s", printStatement(&join),
       printStatementList(join.joinStmts));
  dump("************************************\nJoin Expression:\n%s\n",
       join.joinExp ? printLogicExpression(join.joinExp) : "<Empty>");
  dump("**************************************************\n");
}

}  // namespace

SqlLogicExp* generateTableExpression(XmTree& tree, const SqlTableNode& table, SqlLogicExp* exp) {
  return weakened(tree, exp, [&](const SqlCond& cond) {
    return takes(table, cond) &&
           (table.joinType != SqlJoinType::kLeft || rejectsNullRow(table, cond));
  });
}

bool mayFail(const SqlCond& cond) {
  return std::ranges::any_of(nodesOf<SqlValExp>(const_cast<SqlCond*>(&cond), Reach::kOwnStatement),
                             [](const SqlValExp* exp) { return mayFail(*exp); });
}

// FROM a, b WHERE a.x = 1 AND b.y = a.x AND a.z + b.z > 0, read in that order, becomes
//
//   a   WHERE a.x = 1
//   b   WHERE b.y = a.x, with the join expression a.z + b.z > 0
//
// Of (a.x = 1 AND b.y = 2) OR a.x = 3 the table a takes a.x = 1 OR a.x = 3. That only spares rows:
// a conjunct that no table takes whole also stays in the join expression.
void planJoin(XmTree& tree, SqlStmtNode& join) {
  TRACE(TM_CALL, "dam_generate_plan_join_stmt() called.");
  const Operands conjuncts = conjunctsOf(join.where);
  std::set<SqlLogicExp*> takenWhole;
  for (const SqlTableNode* table : join.tables) {
    SqlStmtNode* node = generateSelectStatement(tree, join, *table);
    node->where = takeFrom(tree, *table, conjuncts, takenWhole);
    join.joinStmts.append(tree, node);
  }
  if (joinsByAnyCondition(join.hstmt->connection))
    moveJoinConditionsForward(tree, join, conjuncts, takenWhole);
  join.joinExp = leftOver(tree, conjuncts, takenWhole);

  SqlStmtNode& last = *join.joinStmts.back();
  last.joinExp = both(tree, last.joinExp, join.joinExp);
  last.selectList = join.selectList;
  last.resultColumnCount = join.resultColumnCount;
  last.distinct = join.distinct;
  last.groupBy = join.groupBy;
  last.having = join.having;
  last.orderBy = join.orderBy;
  if (verbose(kVerboseStatements)) dumpJoinPlan(join);
}

}  // namespace engine
