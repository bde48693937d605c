#include "engine/exec/index_conditions.h"

#include "engine/eval/evaluator.h"
#include "engine/tree/factory.h"

namespace engine {
namespace {

using Alternatives = std::vector<SqlCond*>;

// Bits of the provider's filter on the further columns of an index.
enum : int { kNoLike = 0x1, kNoIsNull = 0x2, kNoNot = 0x4, kOneDirection = 0x8 };

// IN becomes an equality for each value, or one with NULL if it has none.
Alternatives expandInConditions(XmTree& tree, Evaluator& evaluator, const Alternatives& list) {
  Alternatives expanded;
  for (SqlCond* cond : list) {
    if (cond->op != kOpIn) {
      expanded.push_back(cond);
      continue;
    }
    const Arena::Scope scope(evaluator.scratch());
    const Value none = Value::null(cond->compareType);
    const std::span<const Value> values = evaluator.valuesOf(*cond->right->query(), nullptr);
    for (const Value& value : values.empty() ? std::span(&none, 1) : values) {
      expanded.push_back(makeCondition(tree, kOpEqual, cond->left, constantOf(tree, value)));
      expanded.back()->compareType = cond->compareType;
    }
  }
  return expanded;
}

// Conditions on `column` of which every wanted row meets one. A branch of a UNION set says nothing
// about the rows of the other branches.
Alternatives findColumnRestrictions(const SqlStmtNode& node, const SqlColNode& column,
                                    const SqlSetOfCondLists& set) {
  const auto usable = [&](const SqlCond* cond) {
    return cond->op != (kOpNot | kOpIn) && isColumnRestriction(node, &column, *cond);
  };
  if (set.type == SetType::kUnion) {
    SqlCond* cond = set.lists.size() == 1 ? set.lists.front()->conditions.find(usable) : nullptr;
    return cond ? Alternatives{cond} : Alternatives{};
  }
  for (const SqlCondList* list : set.lists) {
    if (std::ranges::all_of(list->conditions, usable)) {
      return {list->conditions.begin(), list->conditions.end()};
    }
  }
  return {};
}

// Whether the provider's filter admits these conditions on a further column of an index. A range
// runs with the index or against it, and with kOneDirection one that runs the other way than the
// condition before it is refused.
bool checkIndexColumnConditions(int filter, const SqlIndexCol& column, const Alternatives& list,
                                int& lastDirection) {
  const uint32_t refused = (filter & kNoLike ? kOpLike : 0u) |
                           (filter & kNoIsNull ? kOpIsNull : 0u) | (filter & kNoNot ? kOpNot : 0u);
  int direction = 0;
  for (const SqlCond* cond : list) {
    if (cond->op & refused) return false;
    if (cond->op & (kOpGreater | kOpBetween)) {
      direction = column.collation == SQL_ORDER_ASC ? 1 : -1;
    } else if (cond->op & kOpLess) {
      direction = column.collation == SQL_ORDER_DESC ? 1 : -1;
    }
    if ((filter & kOneDirection) && direction * lastDirection < 0) return false;
    lastDirection = direction;
  }
  return true;
}

// Every lookup so far, with each of the alternatives.
void crossWithConditionList(XmTree& tree, SqlSetOfCondLists& set, const Alternatives& list) {
  const auto lookups = std::exchange(set.lists, {});
  for (SqlCond* cond : list) {
    for (const SqlCondList* lookup : lookups) {
      set.lists.append(tree, tree.make<SqlCondList>(*lookup));
      set.lists.back()->conditions.append(tree, cond);
    }
  }
}

}  // namespace

SqlValExp* constantOf(XmTree& tree, const Value& value) {
  SqlValExp* exp = value.isNull() ? makeValueExpression(tree, SqlValType::kNull)
                                  : makeValueExpression(tree, value);
  exp->evalClass = EvalClass::kConstant;
  exp->resultType.code = exp->operandType = value.type;
  return exp;
}

// With an index on (a, b), a IN (1, 2) AND (b = 5 OR b = 6) gives four lookups:
//
//   [a = 1, b = 5] [a = 2, b = 5] [a = 1, b = 6] [a = 2, b = 6]
//
// The first index whose second column can be used wins, with as many columns as can be used in a
// row.
TableRun::IndexConditions optimalIndexConditions(XmTree& tree, const SqlStmtNode& node,
                                                 const SqlSubquery& pass) {
  if (!pass.searchList) return {};
  Evaluator& evaluator = *node.hstmt->evaluator;
  const ConnectionProperties& properties = node.hstmt->connection.properties;
  const SqlTableNode& table = *node.tables.front();
  const Alternatives search(pass.searchList->conditions.begin(), pass.searchList->conditions.end());
  SqlIndex* first = findIndexOnColumn(table, search.front()->left->column()->columnNumber);

  auto* set = tree.make<SqlSetOfCondLists>(SetType::kUnion);
  set->lists.append(tree, tree.make<SqlCondList>(ListType::kAnd));
  crossWithConditionList(tree, *set, expandInConditions(tree, evaluator, search));
  if (!pass.set) return {first, set};

  int direction = 0;
  for (SqlIndex* index : table.indexes) {
    if (index->size() < 2 || index->front()->type == DAM_INDEX_TABLE_STAT ||
        index->front()->columnNumber != first->front()->columnNumber) {
      continue;
    }
    int used = 1;
    for (; used < index->size(); ++used) {
      const SqlIndexCol& key = *(*index)[used];
      const SqlColNode* column = findColumnByNumber(key.columnNumber, table.columns);
      Alternatives list =
          column ? findColumnRestrictions(node, *column, *pass.set) : Alternatives{};
      if (list.empty() ||
          !checkIndexColumnConditions(properties.multiColumnIndexFilter, key, list, direction)) {
        break;
      }
      list = expandInConditions(tree, evaluator, list);
      const size_t limit = std::max(properties.inListNormalizationLimit, 0);
      if (limit && list.size() > 1 && list.size() * set->lists.size() > limit) break;
      crossWithConditionList(tree, *set, list);
    }
    if (used > 1) return {index, set};
  }
  return {first, set};
}

}  // namespace engine
