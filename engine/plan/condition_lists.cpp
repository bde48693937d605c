// The normal form is computed on lists, not by rewriting the tree. With the set's outer operator
// the lists of the operands follow each other; with its inner one they are multiplied out. Every
// intermediate result is at most as large as the final one, so the limit can stop the work early.
//
//   (a OR b) AND (c OR d)   as an AND of OR lists:   [a b] [c d]
//                           as an OR of AND lists:   [a c] [a d] [b c] [b d]
#include "engine/plan/condition_lists.h"

#include <optional>

#include "engine/base/trace.h"
#include "engine/tree/print.h"
#include "engine/tree/walk.h"

namespace engine {
namespace {

using Conditions = std::vector<SqlCond*>;
using NormalForm = std::vector<Conditions>;

NormalForm product(NormalForm left, const NormalForm& right) {
  if (right.size() == 1) {
    for (Conditions& list : left) list.insert(list.end(), right[0].begin(), right[0].end());
    return left;
  }
  // Beside a single list the other side's conditions come first: [c] times [a] [b] is [a c] [b c].
  const bool rightFirst = left.size() == 1;
  NormalForm lists;
  for (const Conditions& a : left) {
    for (const Conditions& b : right) {
      Conditions& list = lists.emplace_back(rightFirst ? b : a);
      const Conditions& tail = rightFirst ? a : b;
      list.insert(list.end(), tail.begin(), tail.end());
    }
  }
  return lists;
}

std::optional<NormalForm> normalForm(SqlLogicExp* exp, SqlLogicType outer, size_t maxLists) {
  if (exp->type == SqlLogicType::kCond) return NormalForm{{exp->cond}};
  if (exp->type == SqlLogicType::kNot) return std::nullopt;
  const bool concatenate = exp->type == outer;
  if (concatenate)
    TRACE(TM_INFORMATION, "dam_expand_exp(): Expression already in the correct form.");
  const std::vector<SqlLogicExp*> operands = chainOperands(exp, exp->type);
  if (verbose(kVerboseNormalization) && !concatenate &&
      !std::ranges::all_of(operands, [](const SqlLogicExp* operand) { return operand->cond; })) {
    dump("Expanding Expression to make it %s expression:\n%s\n---------\n",
         outer == SqlLogicType::kAnd ? "AND" : "OR", printLogicExpression(exp));
  }
  // A product starts from one empty list, as a product of numbers does from 1.
  NormalForm lists(concatenate ? 0 : 1);
  for (SqlLogicExp* operand : operands) {
    std::optional<NormalForm> more = normalForm(operand, outer, maxLists);
    if (!more) return std::nullopt;
    const size_t size = concatenate ? lists.size() + more->size() : lists.size() * more->size();
    if (size > maxLists) return std::nullopt;
    if (concatenate) {
      std::move(more->begin(), more->end(), std::back_inserter(lists));
    } else {
      lists = product(std::move(lists), *more);
    }
  }
  return lists;
}

}  // namespace

SqlCondList* generateConditionList(XmTree& tree, SqlLogicExp* exp, ListType type) {
  auto* list = tree.make<SqlCondList>(type);
  const SqlLogicType chain = type == ListType::kAnd ? SqlLogicType::kAnd : SqlLogicType::kOr;
  for (SqlLogicExp* leaf : chainOperands(exp, chain)) list->conditions.append(tree, leaf->cond);
  return list;
}

SqlSetOfCondLists* generateConditionLists(XmTree& tree, SqlLogicExp* exp, SetType type, int limit) {
  const SqlLogicType outer = type == SetType::kUnion ? SqlLogicType::kOr : SqlLogicType::kAnd;
  const std::optional<NormalForm> lists =
      normalForm(exp, outer, limit > 0 ? static_cast<size_t>(limit) + 1 : SIZE_MAX);
  if (!lists) return nullptr;
  auto* set = tree.make<SqlSetOfCondLists>(type);
  for (const Conditions& conditions : *lists) {
    auto* list = tree.make<SqlCondList>(set->listType());
    list->conditions.reserve(tree, static_cast<int>(conditions.size()));
    for (SqlCond* cond : conditions) list->conditions.append(tree, cond);
    set->lists.append(tree, list);
  }
  return set;
}

}  // namespace engine
