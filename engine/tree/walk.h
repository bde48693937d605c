// Visits the nodes of a query tree. Nothing here recurses, so chains of any length are safe. What
// planning adds (join statements, join expressions, result tables) is not part of a walk.
#pragma once

#include <vector>

#include "engine/tree/nodes.h"

namespace engine {

enum class Reach {
  kWholeTree,
  kOwnStatement,  // statements below the root, further UNION members included, are left out
};

// The nodes of one kind at and below `root` (which may be null, or a list), children before their
// parent and otherwise in written order. A node that is shared comes once for each use.
std::vector<SqlNode*> walkTree(SqlNode* root, SqlNodeKind kind, Reach reach);

// The same, typed: for (SqlColNode* column : nodesOf<SqlColNode>(stmt.where)) ...
// The nodes are collected first, so the loop may change the tree.
template <class T>
std::vector<T*> nodesOf(SqlNode* root, Reach reach = Reach::kWholeTree) {
  std::vector<T*> typed;
  for (SqlNode* node : walkTree(root, T::kKind, reach)) typed.push_back(static_cast<T*>(node));
  return typed;
}

// Gives `node` (which may be null) its parent, and every node below it its own.
void setParent(SqlNode* node, SqlNode* parent);

// The node itself when it is a T, else the nearest T above it, or null.
template <class T>
T* findAncestor(SqlNode* node) {
  while (node && node->kind != T::kKind) node = node->parent;
  return static_cast<T*>(node);
}

// The operands, from left to right, of the chain of ANDs or ORs (as `type` says) that `exp` is. An
// expression of another type is its own only operand, and null has none.
std::vector<SqlLogicExp*> chainOperands(SqlLogicExp* exp, SqlLogicType type);

// The arithmetic nodes down the left side of `exp`, innermost first: the `left` of the first is
// where a + b * c - d begins. It stops above an operand that is negated or has a set function.
std::vector<SqlValExp*> arithmeticChain(SqlValExp* exp);

// Whether there is a set function at or below `root`, subqueries aside.
bool hasSetFunction(SqlNode* root);

}  // namespace engine
