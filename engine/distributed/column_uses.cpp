/*
 * Finds the columns of a query whose type matters to its result. One function gathers those that
 * are compared, grouped, sorted or computed with, the other those that are used as numbers. Both
 * return pointers to nodes of the query's own tree, and don't remove duplicates.
 */
#include "engine/distributed/column_uses.h"

#include "engine/distributed/target.h"
#include "engine/eval/functions/function_table.h"
#include "engine/tree/walk.h"
#include "engine/validate/validate.h"

namespace engine {

std::vector<SqlColNode*> comparedColumnsIn(SqlStmtNode& query) {
  const std::vector<SqlCond*> conditions = nodesOf<SqlCond>(&query);
  std::vector<SqlNode*> roots(conditions.begin(), conditions.end());
  // The select lists of these statements are compared with nothing around them: the query's own is
  // its result, and EXISTS asks only whether there is a row. Any other nested statement's list
  // counts as compared.
  std::vector<const SqlStmtNode*> onlyRead{&query};
  for (const SqlCond* cond : conditions)
    if (cond->op & kOpExists) onlyRead.push_back(cond->left->query());
  for (SqlStmtNode* each : nodesOf<SqlStmtNode>(&query)) {
    for (SqlValExpList* keys : {&each->groupBy, &each->orderBy})
      for (SqlValExp* key : *keys) roots.push_back(&meaningOf(*key, *each));
    if (each->distinct || each->nextUnion || hasSetFunction(&each->selectList) ||
        !std::ranges::count(onlyRead, each))
      roots.push_back(&each->selectList);
  }
  std::vector<SqlColNode*> found;
  // Nested statements are left out of the walk, as their conditions and keys are roots themselves.
  // Otherwise the columns that an EXISTS merely reads would be found too.
  for (SqlNode* root : roots)
    for (SqlColNode* column : nodesOf<SqlColNode>(root, Reach::kOwnStatement))
      found.push_back(column);
  std::vector<SqlValExp*> computed(query.selectList.begin(), query.selectList.end());
  for (const SqlUpdateSet* assignment : query.setRow) computed.push_back(assignment->value);
  for (SqlValExp* exp : computed) {
    if (exp->column()) continue;
    for (SqlColNode* column : nodesOf<SqlColNode>(exp, Reach::kOwnStatement))
      if (isText(column->type.code)) found.push_back(column);
  }
  std::erase_if(found, [](SqlColNode* each) { return !each->table || !each->table->location; });
  return found;
}

std::vector<const SqlColNode*> numbersIn(SqlStmtNode& query) {
  std::vector<const SqlColNode*> found;
  for (const SqlValExp* exp : nodesOf<SqlValExp>(&query)) {
    const bool addsUp = exp->setFunctions & (kSetAvg | kSetSum);
    if (addsUp) found.push_back(exp->column());
    if (addsUp || isNumber(exp->resultType.code))
      for (const SqlValExp* result : resultsOfChoice(*exp)) found.push_back(result->column());
    if (!exp->isArithmetic()) continue;
    // Both operands of `a - b` count as numbers. In `a + 'x'` the + may join texts, so `a` is left
    // out, unless the other side holds a parameter.
    for (const auto& [operand, other] : {std::pair(exp->left, exp->right), {exp->right, exp->left}})
      if (exp->type != SqlExpType::kAdd || !isText(other->resultType.code) ||
          other->holds(SqlValType::kParam))
        found.push_back(operand->column());
  }
  for (const SqlCond* cond : nodesOf<SqlCond>(&query)) {
    // `7 IN (SELECT a ...)` compares a number with what the inner query gives, so `a` is taken for
    // a number as well.
    const SqlStmtNode* const list = cond->right ? cond->right->query() : nullptr;
    if (list && list->isQuery() && isNumber(cond->left->resultType.code))
      found.push_back(list->selectList.front()->column());
  }
  std::erase(found, nullptr);
  return found;
}

}  // namespace engine
