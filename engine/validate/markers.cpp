// The types of parameter markers. A column that a marker is compared with, or stored in, describes
// it. No other marker has a type before it has a value: such a free marker counts as the literal of
// its value, so the statement is planned again for the values' types (entry/parameters.h). Only in
// a quotient every number has places, since clients differ in whether they send 20 or 20.0.
//
//   a = ?, a + 1 = ?    the marker has the type of the other side
//   a * ? = ?           both are free: a * 2 and a * 2.5 are compared in different types
//   ? = ?, ABS(?) = 1   all are free
//   ? IN (?, a)         both have a's type. Planning has spelled the list out as ? = ? OR ? = a,
//                       whose left sides are one node
//
// Who says so, and whether before or after the operands of the construct are validated:
//
//   SET c = ?, VALUES (?)     what c takes           describeStoredMarker                 before*
//   SET c = ? + 1             c's type               setUpdateExpressionParameterInfo     before
//   CALL p(?)                 the parameter's type   validateProcedureStatement           before
//   a * ? = ?                 that of its value      freeComparedMarkers                  before
//   a + ?, ABS(?)             that of its value      ExpressionValidator::value           as one
//   LCASE(?)                  a text                 ExpressionValidator::value           as one
//   LEFT(a, 2) > ?            that of its value      freeBesideMadeText                   after
//   x > ?, x a loose column   that of its value      compareAsNumbers                     after
//   IFNULL(day, ?)            a date                 describeAsDatesIfOneIs               after
//   LEFT(a, ? + ?)            numbers, also as text  takeAsNumber                         after
//   a = ?                     a's type               typeMarkers, in engine/plan          after
//
// * In an INSERT after, as its rows are validated first.
#include "engine/eval/comparison.h"
#include "engine/eval/functions/function_table.h"
#include "engine/validate/validate.h"
#include "engine/validate/validation.h"

namespace engine {
namespace {

bool isList(const SqlValExp& exp) { return exp.query() && exp.query()->type == DAM_TABLE; }
bool isMarker(const SqlValExp* exp) { return exp->holds(SqlValType::kParam); }

std::vector<SqlValExp*> typingOperandsOf(const Validation& v, const SqlValExp& exp) {
  // Its operands may not be validated yet, so the call doesn't know its function.
  const SqlScalarCall* const call = exp.call;
  return typingOperands(
      exp, call ? findScalarFunction(v.connection, call->name, call->arguments.size()) : nullptr);
}

// Whether the type of an expression depends on that of a marker's value.
bool dependsOnMarker(const Validation& v, const SqlValExp* exp) {
  for (; exp->isArithmetic(); exp = exp->left)
    if (dependsOnMarker(v, exp->right)) return true;
  return isMarker(exp) || std::ranges::any_of(typingOperandsOf(v, *exp), [&](auto* operand) {
           return dependsOnMarker(v, operand);
         });
}

// Whether nothing but markers and NULLs could tell the type of an expression. Adds those markers.
bool hasOnlyMarkers(const Validation& v, const SqlValExp* exp, std::vector<SqlParam*>& markers) {
  for (; exp->isArithmetic(); exp = exp->left)
    if (!hasOnlyMarkers(v, exp->right, markers)) return false;
  if (isMarker(exp)) markers.push_back(&exp->value->param);
  if (isMarker(exp) || exp->holds(SqlValType::kNull)) return true;
  const std::vector<SqlValExp*> operands = typingOperandsOf(v, *exp);
  return !operands.empty() && std::ranges::all_of(operands, [&](const SqlValExp* operand) {
    return hasOnlyMarkers(v, operand, markers);
  });
}

// What a condition compares: its sides, or the elements of a list in their place.
std::vector<SqlValExp*> comparedBy(const SqlCond& cond) {
  std::vector<SqlValExp*> compared;
  for (SqlValExp* side : {cond.left, cond.right, cond.third}) {
    if (!side) continue;
    if (!isList(*side)) {
      compared.push_back(side);
      continue;
    }
    for (const SqlUpdateSetList* row : side->query()->rows) compared.push_back(row->front()->value);
  }
  return compared;
}

// Whether it is a number, or the text of one that a marker got.
bool saysNumber(const Validation& v, const SqlValExp* exp) {
  for (; exp->isArithmetic(); exp = exp->left)
    if (!saysNumber(v, exp->right)) return false;
  if (isMarker(exp) && exp->value->param.typedByValue)
    return v.hstmt.operandTypes[exp->value->param.number].number || isNumber(exp->resultType.code);
  const std::vector<SqlValExp*> operands = typingOperandsOf(v, *exp);
  return isNumber(exp->resultType.code) ||
         (!operands.empty() &&
          std::ranges::all_of(operands, [&](auto* operand) { return saysNumber(v, operand); }));
}

bool mayGiveSum(const SqlValExp* exp) {
  return exp->isArithmetic() || std::ranges::any_of(resultsOfChoice(*exp), mayGiveSum);
}

void planAs(SqlParam& marker, XoType code) {
  if (marker.inQuotient && isNumber(code)) code = SQL_DOUBLE;
  describeMarker(marker, {.code = code, .nullable = 1});
  marker.typedByValue = true;
}

void freeMarkers(const Validation& v, const std::vector<SqlValExp*>& compared) {
  for (const SqlValExp* operand : compared)
    if (isMarker(operand)) freeMarker(v, operand->value->param);
}

}  // namespace

void describeMarker(SqlParam& marker, const SqlTypeInfo& type, int kind) {
  marker.kind = kind;
  marker.type = type.code;
  marker.nullable = type.nullable;
  marker.length = type.length;
  marker.precision = type.precision;
  marker.scale = type.scale;
  marker.compared = false;
}

void freeMarker(const Validation& v, SqlParam& marker) {
  marker.isFree = true;
  const std::vector<OperandType>& types = v.hstmt.operandTypes;
  if (marker.number < std::ssize(types) && types[marker.number].code)
    planAs(marker, types[marker.number].code);
}

MarkerGroups freeComparedMarkers(const Validation& v, const std::vector<SqlCond*>& conditions) {
  MarkerGroups groups;
  for (SqlCond* cond : conditions) {
    if (!cond->right || cond->op & kOpLike) continue;
    const std::vector<SqlValExp*> compared = comparedBy(*cond);
    if (std::ranges::any_of(compared, [&](const SqlValExp* operand) {
          return !isMarker(operand) && dependsOnMarker(v, operand);
        }))
      freeMarkers(v, compared);
    if (!isMarker(cond->left)) continue;
    std::vector<SqlParam*> markers;
    const bool isUntyped = std::ranges::all_of(
        compared, [&](const SqlValExp* operand) { return hasOnlyMarkers(v, operand, markers); });
    MarkerGroup& group = groups[cond->left];
    (isUntyped ? group.untyped : group.typed).push_back(cond);
  }
  std::erase_if(groups, [&](const auto& each) {
    const auto& [left, group] = each;
    if (!group.typed.empty() && !left->value->param.isFree) return false;
    for (const SqlCond* cond : group.untyped) freeMarkers(v, comparedBy(*cond));
    return true;
  });
  return groups;
}

void shareComparisonTypes(const MarkerGroups& groups) {
  for (const auto& [left, group] : groups) {
    // A number or a date among the others tells more than a text.
    XoType type = XO_TYPE_NONE;
    for (const SqlCond* cond : group.typed)
      for (const SqlValExp* operand : comparedBy(*cond))
        if (operand != left && (type == XO_TYPE_NONE || isText(type)))
          type = comparisonType(*left, operand, nullptr);
    for (SqlCond* cond : group.untyped) cond->compareType = type;
    for (SqlCond* cond : group.typed)
      if (isList(*cond->right)) cond->compareType = type;
  }
}

void takeAsNumber(const Validation& v, SqlValExp& exp) {
  if (!isText(exp.resultType.code)) return;
  if (exp.isArithmetic()) {
    const std::vector<SqlValExp*> chain = arithmeticChain(&exp);
    if (!saysNumber(v, chain.front()->left) ||
        !std::ranges::all_of(chain, [&](auto* link) { return saysNumber(v, link->right); }))
      return;
    for (SqlValExp* link : chain) {
      takeAsNumber(v, *link->left);
      takeAsNumber(v, *link->right);
      generateValueType(v.tree, *link);
    }
    return;
  }
  if (isMarker(&exp)) {
    SqlParam& marker = exp.value->param;
    if (!marker.typedByValue) return;
    const int number = v.hstmt.operandTypes[marker.number].number;
    if (!number) return;
    planAs(marker, number);
  } else {
    const std::vector<SqlValExp*> operands = typingOperandsOf(v, exp);
    if (operands.empty()) return;
    for (SqlValExp* operand : operands) takeAsNumber(v, *operand);
    if (exp.call && exp.call->function && exp.call->function->typingArgument()) {
      exp.call->resultType = exp.call->function->resultType.code;
      validateScalarFunctionResultType(exp);
    }
  }
  generateValueType(v.tree, exp);
}

void takeSumAsNumber(const Validation& v, SqlValExp& exp) {
  if (mayGiveSum(&exp)) takeAsNumber(v, exp);
}

const SqlColNode* columnStoring(const SqlValNode& marker, bool mayChange) {
  const SqlNode* value = marker.parent;
  for (SqlNode* node = marker.parent->parent; node; node = node->parent) {
    if (const auto* const item = nodeCast<SqlUpdateSet>(node)) return item->column;
    const auto* const above = nodeCast<SqlValExp>(node);
    if (!above) continue;
    const std::vector<SqlValExp*> given = mayChange && above->call
                                              ? typingOperands(*above, above->call->function)
                                              : resultsOfChoice(*above);
    if (!std::ranges::count(given, value)) return nullptr;
    value = above;
  }
  return nullptr;
}

}  // namespace engine
