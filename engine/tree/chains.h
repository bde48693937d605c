// Chains of ANDs and ORs, taken apart and put together again.
#pragma once

#include <vector>

#include "engine/tree/factory.h"
#include "engine/tree/walk.h"

namespace engine {

using Operands = std::vector<SqlLogicExp*>;

inline Operands conjunctsOf(SqlLogicExp* exp) { return chainOperands(exp, SqlLogicType::kAnd); }
inline Operands alternativesOf(SqlLogicExp* exp) { return chainOperands(exp, SqlLogicType::kOr); }

// Either side may be null.
inline SqlLogicExp* both(XmTree& tree, SqlLogicExp* left, SqlLogicExp* right) {
  return makeLogicExpression(tree, SqlLogicType::kAnd, left, right);
}

// Leans left; null without operands.
inline SqlLogicExp* chainOf(XmTree& tree, SqlLogicType type, const Operands& operands) {
  SqlLogicExp* chain = nullptr;
  for (SqlLogicExp* operand : operands) chain = makeLogicExpression(tree, type, chain, operand);
  return chain;
}

// The strongest condition that follows from `exp` and has only leaves that `keep` accepts: an AND
// drops the others, and an OR is lost with any of its branches. It is `exp` itself when nothing is
// dropped, else new nodes or null.
template <class Keep>
SqlLogicExp* weakened(XmTree& tree, SqlLogicExp* exp, const Keep& keep) {
  if (!exp) return nullptr;
  if (exp->type == SqlLogicType::kCond) return keep(*exp->cond) ? exp : nullptr;
  Operands operands = chainOperands(exp, exp->type);
  bool changed = false;
  for (SqlLogicExp*& operand : operands) {
    SqlLogicExp* kept = weakened(tree, operand, keep);
    if (!kept && exp->type == SqlLogicType::kOr) return nullptr;
    changed |= kept != operand;
    operand = kept;
  }
  return changed ? chainOf(tree, exp->type, operands) : exp;
}

// Whether a subquery at or below `root` reads the current row.
inline bool hasCorrelatedSubquery(SqlNode* root) {
  for (SqlValNode* value : nodesOf<SqlValNode>(root, Reach::kOwnStatement)) {
    if (value->query && value->query->isCorrelated()) return true;
  }
  return false;
}

}  // namespace engine
