// The constructors of nodes, and the lookups in their lists.
#include "engine/tree/factory.h"

#include "engine/base/preparation_budget.h"
#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/tree/type_names.h"
#include "platform/text.h"

namespace engine {

SqlTypeInfo makeTypeInfo(XmTree& tree, XoType code, std::u16string_view name, int length,
                         int precision, int radix, int scale, int nullable) {
  // Filled only when no name is given; it must live until `kept` has been built from it. Either
  // name is cut to kMaxNameLength.
  const std::u16string own = name.empty() ? platform::toUtf16(textOf(defaultTypeName(code))) : u"";
  const WideText kept(
      tree, platform::cutText(name.empty() ? std::u16string_view(own) : name, kMaxNameLength));
  return {code, kept, length, precision, radix, scale, nullable};
}

SqlTableNode* makeTable(XmTree& tree, std::u16string_view name) {
  constexpr std::u16string_view kOwnerPrefix = u"LFUSER.";
  auto* table = tree.make<SqlTableNode>();
  table->flags = kTableNamed;
  // The match is exact: for "lfuser.T1" or "X.T1" no owner is set and the whole text becomes the
  // name.
  if (name.starts_with(kOwnerPrefix)) {
    table->owner = u"LFUSER";
    name.remove_prefix(kOwnerPrefix.size());
  }
  table->name = {tree, name};
  return table;
}

SqlColNode* makeColumn(XmTree& tree, SqlTableNode* qualifier, std::u16string_view name) {
  PreparationBudget::spend(PreparationBudget::kMakingNode);
  auto* column = tree.make<SqlColNode>();
  column->qualifier = qualifier;
  column->name = {tree, name};
  return column;
}

SqlValExp* makeValueExpression(XmTree& tree, SqlValType type) {
  auto* exp = tree.make<SqlValExp>();
  exp->value = tree.make<SqlValNode>();
  exp->value->parent = exp;
  exp->value->type = type;
  // A bare NULL has no type of its own, so it is given SQL_CHAR.
  if (type == SqlValType::kNull) exp->value->value = Value::null(SQL_CHAR);
  return exp;
}

SqlValExp* makeValueExpression(XmTree& tree, const Value& literal) {
  SqlValExp* exp =
      makeValueExpression(tree, literal.isNull() ? SqlValType::kNull : SqlValType::kLiteral);
  // For a null literal this replaces the SQL_CHAR null that the call above put there.
  exp->value->value = copyValue(literal, tree);
  return exp;
}

SqlValExp* makeValueExpression(XmTree& tree, SqlColNode* column) {
  SqlValExp* exp = makeValueExpression(tree, SqlValType::kColumn);
  exp->value->column = column;
  column->parent = exp->value;
  return exp;
}

SqlValExp* makeValueExpression(XmTree& tree, SqlStmtNode* query) {
  SqlValExp* exp = makeValueExpression(tree, SqlValType::kQuery);
  exp->value->query = query;
  query->parent = exp->value;
  return exp;
}

// Links only downwards: the parents of `left` and `right` stay as they were, unlike those of a
// column or query wrapped above.
SqlValExp* makeValueExpression(XmTree& tree, SqlExpType type, SqlValExp* left, SqlValExp* right) {
  auto* exp = tree.make<SqlValExp>();
  exp->type = type;
  exp->left = left;
  exp->right = right;
  return exp;
}

SqlValExp* makeScalarCall(XmTree& tree, std::string_view name, SqlValExpList arguments) {
  auto* exp = tree.make<SqlValExp>();
  exp->type = SqlExpType::kScalar;
  exp->call = tree.make<SqlScalarCall>();
  exp->call->parent = exp;
  exp->call->name = {tree, name};
  exp->call->arguments = arguments;
  return exp;
}

SqlCond* makeCondition(XmTree& tree, uint32_t op, SqlValExp* left, SqlValExp* right,
                       SqlValExp* third) {
  auto* cond = tree.make<SqlCond>();
  cond->op = op;
  cond->left = left;
  cond->right = right;
  cond->third = third;
  return cond;
}

// The type keeps the node's default; weakened() reads `cond` only where the type is kCond.
SqlLogicExp* makeLogicExpression(XmTree& tree, SqlCond* cond) {
  auto* exp = tree.make<SqlLogicExp>();
  exp->cond = cond;
  return exp;
}

SqlLogicExp* makeLogicExpression(XmTree& tree, SqlLogicType type, SqlLogicExp* left,
                                 SqlLogicExp* right) {
  // NOT is exempt because its `right` is null by default and `left` alone is its operand. For the
  // others, two nulls give null.
  if (type != SqlLogicType::kNot && (!left || !right)) return left ? left : right;
  auto* exp = tree.make<SqlLogicExp>();
  exp->type = type;
  exp->left = left;
  exp->right = right;
  return exp;
}

SqlStmtNode* makeStatement(XmTree& tree, DamStmtType type, SqlTableList tables) {
  auto* stmt = tree.make<SqlStmtNode>();
  stmt->type = type;
  stmt->tables = tables;
  return stmt;
}

// Neither list may be empty, as the first table of one and the last of the other are read without
// a test. "T1 LEFT JOIN (T2 JOIN T3)" has two tables on the right, so T1 becomes `inner`, `left`
// becomes T2, T3, and T1 is appended with the mirrored type, RIGHT: T2, T3, T1.
bool joinTableLists(XmTree& tree, SqlTableList& left, const SqlTableList& right, SqlJoinType type,
                    SqlLogicExp* condition) {
  const bool nested = right.size() > 1;
  // Refused before anything is changed, so `left` and the tables are as they were.
  if (nested && left.size() > 1) {
    TRACE(TM_ERROR, "dam_order_join_table_list()Unsupported join syntax.");
    return false;
  }
  // Must come before `left` is overwritten, which would lose the single table.
  SqlTableNode* inner = nested ? left.front() : right.front();
  if (nested) left = right;
  inner->joinType = nested ? mirrored(type) : type;
  inner->joinCondition = condition;
  TRACE(TM_INFORMATION, "dam_order_join_table_list() %sSetting OuterTable:<%ls>. InnerTable:<%ls>.",
        nested ? "Nested query syntax. " : "", left.back()->name, inner->name);
  left.append(tree, inner);
  return true;
}

SqlTableNode* findTableByNumber(int number, const SqlTableList& tables) {
  return tables.find([&](SqlTableNode* table) { return table->number == number; });
}

SqlColNode* findColumnByName(std::u16string_view name, const SqlColList& columns) {
  // The whole list is paid for in advance, even if the first column matches: 50 columns cost 50
  // comparisons.
  PreparationBudget::spend(columns.size() * PreparationBudget::kComparingNames);
  return columns.find([&](SqlColNode* c) { return sameName(c->name, name); });
}

SqlColNode* findColumnByNumber(int number, const SqlColList& columns) {
  return columns.find([&](SqlColNode* c) { return c->columnNumber == number; });
}

}  // namespace engine
