// Walks over query trees, with a stack of their own in place of recursion.
#include "engine/tree/walk.h"

#include "engine/base/preparation_budget.h"
#include "engine/tree/children.h"

namespace engine {

namespace {

// Visits a node, then its children from the right. `visit` hands these to its second argument. The
// usual statement is walked dozens of times in one prepare, so the steps are counted in batches.
template <class Visit>
void walkDown(SqlNode* root, const Visit& visit) {
  constexpr size_t kUsualDepth = 32, kBatch = 64;
  if (!root) return;
  std::vector<SqlNode*> pending;
  pending.reserve(kUsualDepth);
  pending.push_back(root);
  const auto add = [&](SqlNode* child) { pending.push_back(child); };
  size_t visited = 0;
  while (!pending.empty()) {
    SqlNode* const node = pending.back();
    pending.pop_back();
    if (++visited % kBatch == 0)
      PreparationBudget::spend(kBatch * PreparationBudget::kVisitingNode);
    visit(*node, add);
  }
  PreparationBudget::spend(visited % kBatch * PreparationBudget::kVisitingNode);
}

}  // namespace

// The wanted order is that of the visits backwards.
std::vector<SqlNode*> walkTree(SqlNode* root, SqlNodeKind kind, Reach reach) {
  std::vector<SqlNode*> found;
  walkDown(root, [&](SqlNode& node, const auto& add) {
    if (node.kind == kind) found.push_back(&node);
    forEachChild(node, [&](SqlNode* child) {
      if (reach == Reach::kWholeTree || child->kind != SqlNodeKind::kStmt) add(child);
    });
  });
  std::reverse(found.begin(), found.end());
  return found;
}

void setParent(SqlNode* node, SqlNode* parent) {
  if (node) node->parent = parent;
  walkDown(node, [](SqlNode& each, const auto& add) {
    forEachChild(each, [&](SqlNode* child) {
      child->parent = &each;
      add(child);
    });
  });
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
