// Walks over query trees, with a stack of their own in place of recursion.
#include "engine/tree/walk.h"

#include "engine/base/preparation_budget.h"
#include "engine/tree/children.h"

namespace engine {

namespace {

// With room for the usual statement, which is walked dozens of times in one prepare.
std::vector<SqlNode*> stackWith(SqlNode* first) {
  constexpr size_t kUsualDepth = 32;
  std::vector<SqlNode*> stack;
  stack.reserve(kUsualDepth);
  stack.push_back(first);
  return stack;
}

}  // namespace

// Visiting each parent first and its children from the right gives the wanted order backwards.
std::vector<SqlNode*> walkTree(SqlNode* root, SqlNodeKind kind, Reach reach) {
  std::vector<SqlNode*> found;
  if (!root) return found;
  std::vector<SqlNode*> pending = stackWith(root);
  while (!pending.empty()) {
    SqlNode* node = pending.back();
    pending.pop_back();
    PreparationBudget::spend(PreparationBudget::kVisitingNode);
    if (node->kind == kind) found.push_back(node);
    forEachChild(*node, [&](SqlNode* child) {
      if (reach == Reach::kWholeTree || child->kind != SqlNodeKind::kStmt) pending.push_back(child);
    });
  }
  std::reverse(found.begin(), found.end());
  return found;
}

void setParent(SqlNode* node, SqlNode* parent) {
  if (!node) return;
  node->parent = parent;
  std::vector<SqlNode*> pending = stackWith(node);
  while (!pending.empty()) {
    node = pending.back();
    pending.pop_back();
    PreparationBudget::spend(PreparationBudget::kVisitingNode);
    forEachChild(*node, [&](SqlNode* child) {
      child->parent = node;
      pending.push_back(child);
    });
  }
}

std::vector<SqlLogicExp*> chainOperands(SqlLogicExp* exp, SqlLogicType type) {
  std::vector<SqlLogicExp*> operands, pending;
  while (exp) {
    if (exp->type == type) {
      pending.push_back(exp->right);
      exp = exp->left;
      continue;
    }
    operands.push_back(exp);
    if (pending.empty()) break;
    exp = pending.back();
    pending.pop_back();
  }
  return operands;
}

std::vector<SqlValExp*> arithmeticChain(SqlValExp* exp) {
  std::vector<SqlValExp*> chain;
  while (exp->isArithmetic()) {
    chain.push_back(exp);
    exp = exp->left;
    if (exp->negated || exp->setFunctions) break;
  }
  std::reverse(chain.begin(), chain.end());
  return chain;
}

bool hasSetFunction(SqlNode* root) {
  return std::ranges::any_of(nodesOf<SqlValExp>(root, Reach::kOwnStatement),
                             [](SqlValExp* exp) { return exp->setFunctions != 0; });
}

}  // namespace engine
