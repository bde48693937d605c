// The rewrites of rewrites.h that come before validation: they know no column and no type.
#include <utility>

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/plan/rewrites.h"
#include "engine/tree/chains.h"
#include "engine/tree/copy.h"
#include "platform/text.h"

namespace engine {
namespace {

SqlLogicExp* leaf(XmTree& tree, uint32_t op, SqlValExp* left, SqlValExp* right) {
  return makeLogicExpression(tree, makeCondition(tree, op, left, right));
}

// An operand for one more comparison. A literal is copied, since each comparison gives it its own
// type; anything else is shared, so that markers and subqueries stay single.
SqlValExp* reused(XmTree& tree, SqlValExp* operand) {
  return operand->holds(SqlValType::kLiteral) ? copyTree(tree, operand) : operand;
}

// Pushes NOT down to the conditions, turning AND into OR and ALL into ANY on the way:
//
//   NOT (a < 1 OR b LIKE 'x')   becomes   a >= 1 AND b NOT LIKE 'x'
//   NOT a = ALL (...)           becomes   a <> ANY (...)
SqlLogicExp* withoutNot(XmTree& tree, SqlLogicExp* exp, bool negated) {
  for (; exp->type == SqlLogicType::kNot; exp = exp->left) negated = !negated;
  if (!exp->cond) {
    Operands operands = chainOperands(exp, exp->type);
    for (SqlLogicExp*& operand : operands) operand = withoutNot(tree, operand, negated);
    const bool isAnd = (exp->type == SqlLogicType::kAnd) != negated;
    return chainOf(tree, isAnd ? SqlLogicType::kAnd : SqlLogicType::kOr, operands);
  }
  SqlCond& cond = *exp->cond;
  if (negated) {
    cond.op ^= kOpNot;
    if (const uint32_t quantifier = cond.op & kOpQuantifier) {
      cond.op ^= quantifier | (quantifier == kOpAll ? kOpAny : kOpAll);
    }
  }
  // The opposite of an ordering has just the other bits of <, = and >.
  if (cond.op & kOpNot && cond.op & (kOpLess | kOpGreater)) cond.op ^= kOpNot | kOpComparison;
  return exp;
}

bool holdsExpression(const SqlUpdateSetList* row) {
  const SqlValExp& element = *row->front()->value;
  return !element.value || element.column() || element.query() || element.setFunctions;
}

bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::ranges::any_of(names, [&](std::string_view each) { return sameName(name, each); });
}

SqlValExp* textLiteral(XmTree& tree, const std::string& text) {
  return makeValueExpression(tree, Value::ofText(text, SQL_CHAR));
}

void turnWordIntoText(XmTree& tree, SqlValExp*& argument) {
  if (const SqlColNode* word = argument->column()) {
    argument = textLiteral(tree, platform::toUtf8(word->name));
  }
}

// VARCHAR(20) has been parsed as a call.
void turnSizedTypeIntoText(XmTree& tree, SqlValExp*& argument) {
  const SqlScalarCall* type = argument->call;
  if (!type || type->function || !mapResultSpecification(type->name)) return;
  const SqlValExp* size = type->arguments.size() == 1 ? type->arguments.front() : nullptr;
  if (!size || !size->holds(SqlValType::kLiteral) || size->value->value.type != SQL_INTEGER) {
    fail(Message::ConvertInput);
  }
  const std::string text = formatted("%s(%d)", type->name.c_str(), size->value->value.integer);
  TRACE(TM_INFORMATION, "dam_modify_scalar_exp()Length was specified for CONVERT. CONVERT(%s).",
        text);
  argument = textLiteral(tree, text);
}

}  // namespace

SqlLogicExp* transformNotExpression(XmTree& tree, SqlLogicExp* exp) {
  return exp ? withoutNot(tree, exp, false) : nullptr;
}

// a IN (1, 2) becomes a = 1 OR a = 2, and a NOT IN (1, 2) becomes a <> 1 AND a <> 2.
SqlLogicExp* transformInCondition(XmTree& tree, SqlLogicExp* exp) {
  for (SqlLogicExp* node : nodesOf<SqlLogicExp>(exp, Reach::kOwnStatement)) {
    const SqlCond* cond = node->cond;
    const SqlStmtNode* list =
        cond && cond->op & (kOpIn | kOpQuantifier) ? cond->right->query() : nullptr;
    if (!list || list->type != DAM_TABLE) continue;
    const bool isIn = cond->op & kOpIn;
    if (!isIn && !list->rows.find(holdsExpression)) continue;
    const uint32_t comparison = isIn ? kOpEqual | (cond->op & kOpNot) : cond->op & ~kOpQuantifier;
    Operands comparisons;
    for (const SqlUpdateSetList* row : list->rows) {
      SqlValExp* element = row->front()->value;
      // A subquery in the list may have many rows, so it keeps the IN or the quantifier.
      const uint32_t op = element->query() ? cond->op : comparison;
      comparisons.push_back(leaf(tree, op, reused(tree, cond->left), element));
    }
    const bool all = cond->op & (isIn ? kOpNot : kOpAll);
    *node = *chainOf(tree, all ? SqlLogicType::kAnd : SqlLogicType::kOr, comparisons);
  }
  return exp;
}

void transformInnerJoin(XmTree& tree, SqlStmtNode& node) {
  TRACE(TM_CALL, "dam_transform_inner_join() called.");
  if (node.type != DAM_SELECT || node.tables.size() < 2) return;
  for (const SqlTableNode* table : node.tables) {
    if (table->joinType == SqlJoinType::kInner || table->joinType == SqlJoinType::kNone) continue;
    TRACE(
        TM_INFORMATION,
        "dam_transform_inner_join() Skipping transformation as query has mixed INNER/OUTER joins.");
    return;
  }
  for (SqlTableNode* table : node.tables) {
    if (!table->joinCondition) continue;
    TRACE(TM_INFORMATION, "dam_transform_inner_join() Transforming INNER JOIN as OLD_STYLE JOIN.");
    node.where = both(tree, node.where, std::exchange(table->joinCondition, nullptr));
    table->joinType = SqlJoinType::kNone;
  }
}

void modifyScalarExpression(XmTree& tree, SqlScalarCall& call) {
  TRACE(TM_CALL, "dam_modify_scalar_exp() called.");
  const SqlValExpList& arguments = call.arguments;
  if (arguments.empty()) return;
  if (isOneOf(call.name, {"DATEDIFF", "DATEADD", "TIMESTAMPDIFF", "TIMESTAMPADD"})) {
    turnWordIntoText(tree, arguments[0]);
  } else if (sameName(call.name, "CONVERT") && arguments.size() == 2) {
    turnWordIntoText(tree, arguments[1]);
  } else if (sameName(call.name, "CONVERT") && arguments.size() == 3) {
    turnWordIntoText(tree, arguments[0]);
    turnSizedTypeIntoText(tree, arguments[0]);
  }
}

}  // namespace engine
