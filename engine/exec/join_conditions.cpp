#include "engine/exec/join_conditions.h"

#include "engine/eval/comparison.h"

namespace engine {
namespace {

bool isOwnColumn(const SqlValExp& exp, const SqlResultTable& table) {
  return plainSlotOf(exp, table) >= table.firstOwnSlot;
}

// A record is tested before it is known to be joined, so only by what can't fail.
bool isLocal(SqlLogicExp* exp, const SqlResultTable& table) {
  for (const SqlCond* cond : nodesOf<SqlCond>(exp, Reach::kOwnStatement)) {
    for (const SqlValExp* operand : {cond->left, cond->right, cond->third}) {
      if (operand && !isConstant(*operand) && !isOwnColumn(*operand, table)) return false;
    }
  }
  return true;
}

}  // namespace

JoinConditions conditionsOf(const SqlStmtNode& node, Evaluator& evaluator) {
  const SqlResultTable& table = *node.resultTable;
  const bool left = node.tables.front()->joinType == SqlJoinType::kLeft;
  JoinConditions conditions;
  if (left) conditions.filtering = conjunctsOf(node.joinExp);
  for (SqlLogicExp* exp :
       {node.tables.front()->joinCondition, node.where, left ? nullptr : node.joinExp}) {
    for (SqlLogicExp* conjunct : conjunctsOf(exp)) {
      if (isLocal(conjunct, table)) {
        conditions.local.push_back(conjunct);
      } else if (const auto equality = equalityOf(conjunct->cond, table)) {
        conditions.equalities.push_back(*equality);
      } else {
        conditions.matching.push_back(conjunct);
      }
    }
  }
  for (Operands* tests : {&conditions.matching, &conditions.filtering})
    *tests = evaluator.gathered(*tests);
  return conditions;
}

}  // namespace engine
