// The rules of grouping: once a query has groups or set functions, whatever it returns, tests or
// sorts by must have one value for each group.
#include "engine/base/strings.h"
#include "engine/tree/children.h"
#include "engine/types/compare.h"
#include "engine/validate/validation.h"

namespace engine {
namespace {

bool sameValue(const SqlValNode& a, const SqlValNode& b) {
  if (a.type != b.type) return false;
  if (a.column) {
    return a.column->table == b.column->table && a.column->columnNumber == b.column->columnNumber &&
           a.column->arrayIndex == b.column->arrayIndex;
  }
  if (a.type != SqlValType::kLiteral) return a.type == SqlValType::kNull;
  TRACE(TM_DETAIL, "dam_match_val_exp() comparing literals of type:%d.",
        commonType(a.value.type, b.value.type));
  // a / 2 is not a / 2.0.
  return isInteger(a.value.type) == isInteger(b.value.type) &&
         areOfOneFamily(a.value.type, b.value.type) && compareValues(a.value, b.value) == 0;
}

bool sameFunction(const SqlScalarCall& a, const SqlScalarCall& b) {
  return sameName(a.name, b.name) && a.arguments.size() == b.arguments.size() &&
         a.resultType == b.resultType && a.precision == b.precision && a.scale == b.scale;
}

bool isGroupKey(const SqlValExp& exp, const SqlValExpList& groupBy) {
  return groupBy.find([&](SqlValExp* key) { return matchValueExpression(exp, *key); });
}

// The values at or below `root` that are no part of a set function or of one of `keys`.
std::vector<const SqlValExp*> ungroupedValues(SqlNode* root, const SqlValExpList& keys) {
  std::vector<const SqlValExp*> values;
  std::vector<SqlNode*> pending{root};
  while (!pending.empty()) {
    SqlNode* node = pending.back();
    pending.pop_back();
    const SqlValExp* exp = nodeCast<SqlValExp>(node);
    if (exp && (exp->setFunctions || isGroupKey(*exp, keys))) continue;
    if (exp && exp->value) {
      values.push_back(exp);
    } else {
      forEachChild(*node, [&](SqlNode* child) { pending.push_back(child); });
    }
  }
  return values;
}

bool isExpressionInGroupBy(SqlValExp& exp, const SqlValExpList& groupBy) {
  return std::ranges::none_of(ungroupedValues(&exp, groupBy), [](const SqlValExp* value) {
    return value->column() || value->holds(SqlValType::kParam) ||
           value->holds(SqlValType::kInterval);
  });
}

// Whether a column, or a column of `stmt` in a subquery, can differ within a group.
bool variesInGroup(const SqlValExp& value, const SqlStmtNode& stmt) {
  if (value.column()) return !isGroupKey(value, stmt.groupBy);
  return std::ranges::any_of(nodesOf<SqlValExp>(value.query()), [&](const SqlValExp* inner) {
    return inner->column() && inner->column()->outerStmt == &stmt &&
           !isGroupKey(*inner, stmt.groupBy);
  });
}

void checkSumsAreOfNumbers(SqlNode* root, Message recordedAs) {
  for (const SqlValExp* exp : nodesOf<SqlValExp>(root, Reach::kOwnStatement)) {
    const XoType type = exp->operandType;
    const bool numeric = (isNumber(type) && type != SQL_BIT) || type == XO_TYPE_ANY;
    if (exp->setFunctions & (kSetAvg | kSetSum) && !numeric) {
      refuseLooseText(*exp);
      std::string text = damdrv_getErrorString(Message::SetFunctionNeedsNumber);
      if (isText(type) || type == SQL_BIT) text += ". " + adviceToCast(*exp);
      failWithText(recordedAs, isDateTime(type) ? advised(text, "DATE - DATE") : text);
    }
  }
}

}  // namespace

// A loop down the left side, where chains such as a+b+c are deep, and recursion only to the right.
// Two CASE expressions never count as the same.
bool matchValueExpression(const SqlValExp& first, const SqlValExp& second) {
  for (const SqlValExp *a = &first, *b = &second;; a = a->left, b = b->left) {
    if (a->type != b->type || a->setFunctions != b->setFunctions || a->negated != b->negated)
      return false;
    if (a->value) return sameValue(*a->value, *b->value);
    if (a->call) {
      return sameFunction(*a->call, *b->call) &&
             std::ranges::equal(
                 a->call->arguments, b->call->arguments,
                 [](SqlValExp* x, SqlValExp* y) { return matchValueExpression(*x, *y); });
    }
    if (a->caseExp || !matchValueExpression(*a->right, *b->right)) return false;
  }
}

std::string adviceToGroup(SqlValExp& item) {
  const auto isCase = [](const SqlValExp* exp) { return exp->caseExp != nullptr; };
  return std::ranges::any_of(nodesOf<SqlValExp>(&item), isCase) ? "GROUP BY CASE"
                                                                : "ALIAS IN GROUP";
}

void validateHavingExpression(Validation& v, const Scope& scope) {
  SqlLogicExp* having = scope.stmt.having;
  if (!having) return;
  validateCondition(v, scope, having, Place::kHaving);
  // Here a column must be a key itself, not just a part of one.
  const auto varies = [&](const SqlValExp* value) { return variesInGroup(*value, scope.stmt); };
  if (std::ranges::any_of(ungroupedValues(having, {}), varies)) {
    std::string text = damdrv_getErrorString(Message::InvalidHavingColumn);
    if (std::ranges::none_of(ungroupedValues(having, scope.stmt.groupBy), varies))
      text += " Test an expression of GROUP BY in WHERE, or around the query in FROM.";
    failWithText(Message::SetFunctionInExpression, text);
  }
  checkSumsAreOfNumbers(having, Message::SetFunctionInExpression);
}

void validateGrouping(const Validation& v, SqlStmtNode& stmt) {
  const bool hasGroups = !stmt.groupBy.empty();
  if (!hasGroups && !hasSetFunction(&stmt.selectList) && !hasSetFunction(stmt.having) &&
      !hasSetFunction(&stmt.orderBy)) {
    return;
  }
  auto check = [&](SqlValExp* item) {
    if (item->evalClass == EvalClass::kConstant || isExpressionInGroupBy(*item, stmt.groupBy))
      return;
    std::string text = damdrv_getErrorString(hasGroups ? Message::ColumnNotGrouped
                                                       : Message::ColumnBesideSetFunction);
    if (const SqlColNode* column = item->column()) {
      text += formatted(" Write GROUP BY %s%ls, or MAX(%ls).", hasGroups ? "..., " : "",
                        column->name, column->name);
    } else {
      text = advised(text, adviceToGroup(*item));
    }
    failWithText(Message::ColumnNotGrouped, text);
  };
  std::ranges::for_each(stmt.selectList, check);
  if (hasGroups || !v.providerComputes || v.connection.properties.validateQuerySemantics) {
    for (SqlValExp* key : stmt.orderBy) {
      // A key with a position is a select item, and has been checked as that.
      if (!key->column() || key->column()->resultPosition == kNotSet) check(key);
    }
  }
  checkSumsAreOfNumbers(&stmt.selectList, Message::ColumnNotGrouped);
  checkSumsAreOfNumbers(&stmt.orderBy, Message::ColumnNotGrouped);
}

}  // namespace engine
