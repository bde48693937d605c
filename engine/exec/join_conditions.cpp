#include "engine/exec/join_conditions.h"

#include "engine/eval/comparison.h"
#include "engine/plan/join_plan.h"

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
  std::vector<std::pair<SqlLogicExp*, JoinKeys::Equality>> uncertain;
  bool isGuarded = false;
  if (left) conditions.filtering = conjunctsOf(node.joinExp);
  for (SqlLogicExp* exp :
       {node.tables.front()->joinCondition, node.where, left ? nullptr : node.joinExp}) {
    for (SqlLogicExp* conjunct : conjunctsOf(exp)) {
      if (isLocal(conjunct, table)) {
        conditions.local.push_back(conjunct);
      } else if (!(rowsReadBy(conjunct, table) & kOuterRow)) {
        conditions.matching.push_back(conjunct);  // as LENGTH(b.kind) = 3, which pairs no rows
      } else if (const auto equality = equalityOf(conjunct->cond, table);
                 equality && mayFail(*conjunct->cond)) {
        uncertain.emplace_back(conjunct, *equality);
      } else if (equality) {
        conditions.equalities.push_back(*equality);
        isGuarded = true;
      } else {
        conditions.matching.push_back(conjunct);
        isGuarded |= rowsReadBy(conjunct, table) == kBoth;
      }
    }
  }
  // Of a.kind = b.kind AND a.no = CAST(b.code AS INTEGER) the first decides which codes have to be
  // numbers. So the second is no key, but tested last; its matches are still found as a range.
  for (const auto& [conjunct, equality] : uncertain) {
    if (isGuarded) {
      conditions.matching.push_back(conjunct);
    } else {
      conditions.equalities.push_back(equality);
    }
  }
  for (Operands* tests : {&conditions.matching, &conditions.filtering})
    *tests = evaluator.gathered(*tests);
  return conditions;
}

}  // namespace engine
