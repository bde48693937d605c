// What the writer does because SQLite lets any value into any column: an empty text among numbers
// or dates counts as NULL, and any other is neither a number nor greater than all.
#include "engine/distributed/sql_writer.h"

#include "engine/provider/loose_columns.h"

namespace engine {
namespace {

// Some row of a group may need whatever a CASE can choose. Otherwise a row may not, so the columns
// in it are left out.
std::vector<SqlColNode*> columnsNeededFor(SqlValExp& exp, bool isOfGroup) {
  std::vector<SqlColNode*> columns = nodesOf<SqlColNode>(&exp, Reach::kOwnStatement);
  for (SqlValExp* part : nodesOf<SqlValExp>(&exp, Reach::kOwnStatement)) {
    if (isOfGroup || !(part->caseExp || part->call)) continue;
    for (const SqlColNode* column : nodesOf<SqlColNode>(part)) std::erase(columns, column);
  }
  return columns;
}

}  // namespace

// SQLite's .import stores an empty text for whatever is missing, but an INTEGER PRIMARY KEY takes
// no text. In a column of numbers, dates or times it counts as NULL.
bool SqlWriter::mayBeEmptyText(const SqlColNode& column) const {
  const XoType type = column.type.code;
  return target_.dialect().storesAnything && !(column.traits & kColumnIsNumbered) &&
         !isReading(column) && (isNumber(type) || isDateTime(type) || type == SQL_BIT);
}

// Whether it is a column of numbers that may hold other texts, too.
bool SqlWriter::mayBeLooseText(const SqlValExp& exp) const {
  return !exp.setFunctions && exp.column() && isNumber(exp.column()->type.code) &&
         mayBeEmptyText(*exp.column());
}

// Of a MIN or MAX that is all that the database is asked for. SQLite finds that by an index, if the
// column stands alone.
const SqlColNode* SqlWriter::columnOfOnlyExtreme(const TableGroup& group) const {
  if (!group.pushes(kStepSetFunctions) || group.outputs.size() != 1 ||
      !group.query.groupBy.empty() || group.query.having)
    return nullptr;
  const SqlValExp& exp = *group.outputs.front().expression;
  const bool isExtreme = exp.setFunctions & (kSetMin | kSetMax) && exp.column();
  return isExtreme && mayBeEmptyText(*exp.column()) ? exp.column() : nullptr;
}

// An expression that is selected or stored. Of a text such as N/A in one of SQLite's columns no
// number can be computed. So that becomes the result, which fails a fetch, and an UPDATE keeps it.
// It is greater than any number, and than a date.
void SqlWriter::result(SqlValExp& exp, bool isOfGroup) {
  const char* opening = isOfGroup ? "MAX(" : "(";
  if (!exp.setFunctions && exp.column() && mayBeEmptyText(*exp.column())) {
    put("NULLIF(", opening);
    formatColumn(*exp.column());
    return put("), '')");
  }
  if (!exp.setFunctions && exp.caseExp)
    return formatCase(*exp.caseExp, [&](SqlValExp& chosen) { result(chosen, isOfGroup); });
  const bool givesNumber = isNumber(exp.resultType.code) && !soughtColumn_;
  bool isCase = false;
  for (const SqlColNode* column : columnsNeededFor(exp, isOfGroup)) {
    if (!givesNumber || !target_.isOwn(*column) || !mayBeEmptyText(*column)) continue;
    put(std::exchange(isCase, true) ? " WHEN " : "CASE WHEN ", opening);
    formatColumn(*column);
    put(isDateTime(column->type.code) ? ") > ':' THEN " : ") > '' THEN ", opening);
    formatColumn(*column);
    put(")");
  }
  put(isCase ? " ELSE " : "");
  exp.evalClass == EvalClass::kColumn ? written(exp) : formatValueExpression(exp);
  put(isCase ? " END" : "");
}

// Whether `cond` may find the column by an index, for which it must stand alone.
bool SqlWriter::isSought(const SqlValExp& exp, const SqlCond& cond) const {
  const bool quantified = cond.op & kOpQuantifier && (cond.op & ~kOpQuantifier) != kOpEqual;
  return !quantified && !(cond.op & kOpNot) && exp.column() && !exp.setFunctions &&
         target_.isOwn(*exp.column()) && mayBeEmptyText(*exp.column());
}

// There a text is greater than any number, and an empty one less than any date and equal to
// another. Other texts, as the invoice 12a, may well equal each other.
void SqlWriter::leaveOutEmptyTexts(const SqlCond& cond) {
  const bool equalsValue = cond.op == kOpEqual && !(cond.left->column() && cond.right->column());
  if (equalsValue || rangeOf(cond)) return;
  for (const SqlValExp* operand : {cond.left, cond.right, cond.third}) {
    if (!operand || !isSought(*operand, cond)) continue;
    const bool isNull = cond.op & kOpIsNull;
    put(isNull ? " OR " : " AND +");  // the + leaves the choice of an index to the condition
    formatColumn(*operand->column());
    const bool mayBeText = cond.op == kOpEqual || !isNumber(operand->column()->type.code);
    put(isNull ? " = ''" : mayBeText ? " <> ''" : " < ''");
  }
}

}  // namespace engine
