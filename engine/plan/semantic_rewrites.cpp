// The rewrites of rewrites.h that need types, and so come after validation.
#include <algorithm>

#include "engine/base/advice.h"
#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/plan/rewrites.h"
#include "engine/tree/chains.h"
#include "engine/types/date_time.h"
#include "platform/text.h"

namespace engine {
namespace {

struct DefaultSize {
  XoType type;
  int32_t length, precision;
};
constexpr DefaultSize kDefaultSizes[] = {
    {0, 1, 1},
    {SQL_BIT, 1, 1},
    {SQL_TINYINT, 1, 3},
    {SQL_SMALLINT, 2, 5},
    {SQL_INTEGER, 4, 10},
    {SQL_BIGINT, 8, 19},
    {SQL_REAL, 4, 7},
    {SQL_FLOAT, 8, 15},
    {SQL_DOUBLE, 8, 15},
    {SQL_NUMERIC, 43, 41},
    {SQL_DATE, 6, 10},
    {SQL_TIME, 6, 8},
    {SQL_TIMESTAMP, 16, kTimestampSize},
    {SQL_LONGVARCHAR, INT32_MAX, INT32_MAX},
    {SQL_LONGVARBINARY, INT32_MAX, INT32_MAX},
    {SQL_WLONGVARCHAR, INT32_MAX, INT32_MAX},
};
constexpr int32_t kOtherSize = 255;

const SqlColNode* columnOf(const SqlValExp* exp) {
  return exp && exp->evalClass == EvalClass::kColumn ? exp->column() : nullptr;
}

// The column that is read last goes to the left. The two sides of LIKE are not alike.
void reverseConditionIfNeeded(SqlCond& cond) {
  const SqlColNode *left = columnOf(cond.left), *right = columnOf(cond.right);
  if (!right || (left && left->table->processOrder >= right->table->processOrder)) return;
  if (!(cond.op & kOpComparison)) {
    TRACE(TM_INFORMATION, "dam_reverse_cond(): Condition:0x%lx cannot be reversed.", &cond);
    return;
  }
  std::swap(cond.left, cond.right);
  if (const uint32_t order = cond.op & (kOpLess | kOpGreater);
      order == kOpLess || order == kOpGreater) {
    // 1 < a is a > 1, and 1 <= a is a >= 1.
    cond.op ^= kOpLess | kOpGreater;
  }
}

// Gives `type` to the markers of one side of a comparison: the side itself, the operands of its
// arithmetic, or the elements of its list. Only one in arithmetic is not `compared` as it is.
void typeMarkers(SqlValExp* exp, XoType type, int scale, bool compared = true) {
  for (; exp->isArithmetic(); exp = exp->left) {
    if (!exp->sharesType(type)) return;
    typeMarkers(exp->right, type, scale, compared = false);
  }
  if (exp->holds(SqlValType::kParam) && !exp->value->param.typedByValue) {
    describeInput(type, exp->value->param);
    if (isDecimal(type)) exp->value->param.scale = scale;
    exp->value->param.compared = compared;
  }
  if (!exp->query()) return;
  for (const SqlUpdateSetList* row : exp->query()->rows)
    typeMarkers(row->front()->value, type, scale);
}

// A number that the type can't hold exactly stays as it is, and is compared by its true value.
void typeLiteral(XmTree& tree, SqlValExp& exp, XoType type, const SqlCond& cond) {
  for (const SqlUpdateSetList* row : exp.query() ? exp.query()->rows : SqlValueRows())
    typeLiteral(tree, *row->front()->value, type, cond);
  if (!exp.holds(SqlValType::kLiteral) || exp.setFunctions || exp.negated || isLong(type)) return;
  // A sum is a BIGINT. Beside one, a provider gets an INTEGER as it was written.
  if (cond.left->setFunctions & kSetSum && type == SQL_BIGINT &&
      exp.value->value.type == SQL_INTEGER)
    return;
  const SqlColNode* column = nullptr;
  for (const SqlValExp* operand : {cond.left, cond.right, cond.third})
    if (operand && operand->column() && !operand->column()->isStar()) column = operand->column();
  Arena arena;
  const Value value = comparedValue(exp, exp.value->value, type, cond.op, arena, column);
  if (value.type == type) exp.value->value = copyValue(value, tree);
}

// Whether `cond` has a column on its left and this direction, with or without "or equal".
bool bounds(const SqlCond* cond, uint32_t direction) {
  return cond && (cond->op & ~kOpEqual) == direction && columnOf(cond->left);
}

// a >= 1 and a < 5 make a BETWEEN 1 AND 5 that is open on the right. Null if they are no such pair.
SqlCond* generateBetweenCondition(XmTree& tree, const SqlCond* low, const SqlCond* high) {
  if (!bounds(low, kOpGreater) || !bounds(high, kOpLess)) return nullptr;
  const SqlColNode &a = *low->left->column(), &b = *high->left->column();
  if (a.tableNumber != b.tableNumber || a.columnNumber != b.columnNumber ||
      a.arrayIndex != b.arrayIndex || low->compareType != high->compareType) {
    return nullptr;
  }
  const uint32_t op = kOpBetween | (low->op & kOpEqual ? 0u : kOpOpenLeft) |
                      (high->op & kOpEqual ? 0u : kOpOpenRight);
  SqlCond* between = makeCondition(tree, op, low->left, low->right, high->right);
  between->compareType = low->compareType;
  return between;
}

// Only a column or a constant can't fail, and so be tested for rows that it wasn't written for.
bool isPlainOperand(const SqlValExp* exp) {
  if (!exp || exp->column()) return true;
  if (!isConstant(*exp)) return false;
  return !exp->query() || (!exp->query()->isQuery() && !exp->query()->rows.find([](auto* row) {
    return !isPlainOperand(row->front()->value);
  }));
}

bool isPlain(SqlLogicExp* exp) {
  return std::ranges::all_of(nodesOf<SqlCond>(exp, Reach::kOwnStatement), [](const SqlCond* cond) {
    return isPlainOperand(cond->left) && isPlainOperand(cond->right) && isPlainOperand(cond->third);
  });
}

void traceMerging(bool withinChain) {
  if (withinChain) {
    TRACE(TM_INFORMATION,
          "%s(): Rearranging the AND condition to allow conditions to be transformed into a "
          "BETWEEN",
          "dam_transform_and_exp_to_between");
  }
  TRACE(TM_INFORMATION,
        "dam_generate_between_cond(): Transforming conditions into BETWEEN conditions");
}

}  // namespace

void describeInput(XoType type, SqlParam& param) {
  const DefaultSize* size = std::ranges::find(kDefaultSizes, type, &DefaultSize::type);
  const bool listed = size != std::end(kDefaultSizes);
  param = {.number = param.number,
           .type = type,
           .kind = kProcInput,
           .nullable = 1,
           .length = listed ? size->length : kOtherSize,
           .precision = listed ? size->precision : kOtherSize,
           .scale = type == SQL_TIMESTAMP ? kTimestampScale : 0,
           .isFree = param.isFree};
}

SqlLogicExp* splitNotBetween(XmTree& tree, SqlLogicExp* exp) {
  constexpr uint32_t kNotBetween = kOpNot | kOpBetween;
  for (SqlLogicExp* node : nodesOf<SqlLogicExp>(exp, Reach::kOwnStatement)) {
    SqlCond* const cond = node->cond;
    if (!cond || (cond->op & kNotBetween) != kNotBetween) continue;
    cond->compareType = comparisonType(*cond);
    const auto side = [&](uint32_t op, SqlValExp* bound) {
      SqlCond* comparison = makeCondition(tree, op, cond->left, bound);
      comparison->compareType = cond->compareType;
      return makeLogicExpression(tree, comparison);
    };
    *node = *makeLogicExpression(tree, SqlLogicType::kOr, side(kOpLess, cond->right),
                                 side(kOpGreater, cond->third));
  }
  return exp;
}

void transformSimpleCondition(XmTree& tree, SqlCond& cond) {
  reverseConditionIfNeeded(cond);
  for (const SqlColNode* column : {columnOf(cond.left), columnOf(cond.right)}) {
    if (column && isLong(column->type.code) && !(cond.op & kOpIsNull)) {
      fail(Message::OperatorOnLongData, cond.op);
    }
  }
  const XoType type = cond.compareType = comparisonType(cond);
  if ((cond.op & kOpLike) && !isText(type)) refuse(Message::LikeNeedsText, "DATE LIKE");
  if (type == XO_TYPE_ANY || type == SQL_LONGVARBINARY) return;
  int scale = 0;
  for (const SqlValExp* operand : {cond.left, cond.right, cond.third}) {
    if (operand && isDecimal(operand->resultType.code))
      scale = std::max(scale, operand->resultType.scale);
  }
  for (SqlValExp* operand : {cond.left, cond.right, cond.third}) {
    if (!operand) continue;
    typeMarkers(operand, type, scale);
    typeLiteral(tree, *operand, type, cond);
  }
}

SqlLogicExp* transformAndToBetween(XmTree& tree, SqlLogicExp* exp) {
  if (!exp || exp->cond) return exp;
  const Operands operands = chainOperands(exp, exp->type);
  Operands merged;
  for (SqlLogicExp* operand : operands) {
    SqlCond* between = nullptr;
    if (exp->type == SqlLogicType::kAnd && !merged.empty()) {
      between = generateBetweenCondition(tree, merged.back()->cond, operand->cond);
      if (!between) between = generateBetweenCondition(tree, operand->cond, merged.back()->cond);
    }
    if (between) {
      traceMerging(merged.size() > 1);
      merged.back() = makeLogicExpression(tree, between);
    } else {
      merged.push_back(transformAndToBetween(tree, operand));
    }
  }
  return merged == operands ? exp : chainOf(tree, exp->type, merged);
}

SqlLogicExp* moveSubqueriesBack(XmTree& tree, SqlLogicExp* exp) {
  if (!exp || exp->cond || exp->type == SqlLogicType::kNot || !hasCorrelatedSubquery(exp))
    return exp;
  const Operands written = chainOperands(exp, exp->type);
  Operands operands;
  for (SqlLogicExp* operand : written) operands.push_back(moveSubqueriesBack(tree, operand));
  std::stable_partition(std::ranges::find_if(operands, hasCorrelatedSubquery), operands.end(),
                        isPlain);
  return operands == written ? exp : chainOf(tree, exp->type, operands);
}

}  // namespace engine
