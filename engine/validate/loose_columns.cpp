// SQLite's columns without a clear type hold values of all types. One that holds numbers and texts
// is a text to the engine. Where a statement means the numbers, or the values as they are stored, a
// reference asks the database for that; and where it may mean either, the statement is refused.
#include "engine/base/strings.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/function_table.h"
#include "engine/tree/copy.h"
#include "engine/types/conversion.h"
#include "engine/validate/validate.h"
#include "engine/validate/validation.h"
#include "platform/text.h"

namespace engine {
namespace {

// Not of what a query in FROM gives.
bool isLooseInDatabase(const SqlColNode& column) {
  return takesAnything(column) && column.table->location;
}

// All references that want the same share one more column of the table.
void readAs(const Validation& v, SqlValExp& exp, ColumnReading reading) {
  SqlColNode& reference = *exp.column();
  SqlTableNode& table = *reference.table;
  const SqlColNode& own = *table.columns[reference.columnNumber];
  SqlColNode* column = table.columns.find([&](const SqlColNode* each) {
    return each->reading == reading && std::u16string_view(each->name) == own.name;
  });
  if (!column) {
    column = v.tree.make<SqlColNode>(own);
    column->usage = 0;
    column->reading = reading;
    if (reading != ColumnReading::kAsStored) {
      const bool isInteger = reading == ColumnReading::kInteger;
      column->type = {.code = isInteger ? XoType{SQL_BIGINT} : XoType{SQL_DOUBLE},
                      .length = 8,
                      .precision = isInteger ? 19 : 15,
                      .nullable = 1};
      column->operatorSupport = uint32_t{kOpEqual} | DAM_COLUMN_HAS_DEFAULT;
    }
    addColumn(v.tree, table, column);
  }
  bindColumn(reference, table, *column, reference.usage);
  generateValueType(v.tree, exp);
}

bool isColumn(const SqlValExp& exp) { return exp.column() && !exp.setFunctions && !exp.negated; }

// An integer has one text. So x = 95 compares texts, and x <> 95 finds 'n/a', too.
bool isComparedAsNumber(const SqlValExp& exp, bool isOrder) {
  const XoType type = exp.resultType.code;
  const bool isFixed = isConstant(exp) && !(exp.query() && exp.query()->isQuery());
  return isNumber(type) && (isOrder || !isInteger(type) || !isFixed);
}

void requireClearComparison(const SqlValExp& a, const SqlValExp& b, bool isOrder) {
  for (const auto& [operand, other] : {std::pair(&a, &b), {&b, &a}}) {
    // As DOUBLEs, keys of 64 bits would be equal to their neighbours.
    const char* const number = other->resultType.code == SQL_BIGINT ? "NUMERIC(38, 10)" : "DOUBLE";
    if (isComparedAsNumber(*other, isOrder)) {
      requireClear(*operand, kColumnTakesAnything, number);
    } else if (!operand->column() && isNumber(other->resultType.code)) {
      // What CASE or a subquery gives would be compared as a number, too, and 'n/a' then as none.
      requireClear(*operand, kColumnIsMixed, number);
    } else if (isOrder && looseTextIn(*operand, kColumnIsMixed)) {
      requireClear(*other, kColumnIsMixed);
      if (other->holds(SqlValType::kLiteral)) refuseTextOfNumber(other->value->value);
    }
  }
}

void requireClearOperands(const SqlValExp& exp) {
  if (exp.setFunctions & ~(kSetCount | kSetCountAll | kSetDistinct) || exp.negated)
    requireClear(exp, kColumnIsMixed);
  // Texts alone may all be numbers that PHP has stored. Beside an INTEGER 12.5 would count as 12.
  const uint32_t kind =
      isInteger(exp.resultType.code) && !exp.setFunctions ? kColumnTakesAnything : kColumnIsMixed;
  if (exp.isArithmetic())
    for (const SqlValExp* operand : {exp.left, exp.right}) requireClear(*operand, kind);
  const std::vector<SqlValExp*> results = resultsOfChoice(exp);
  if (isNumber(exp.resultType.code))
    for (const SqlValExp* result : results) requireClear(*result, kind);
  if (exp.caseExp && exp.caseExp->operand) {
    for (const SqlCaseWhen* when : exp.caseExp->whens)
      requireClearComparison(*exp.caseExp->operand, *when->match, false);
  }
  const SqlScalarCall* const call = exp.call;
  const bool takesTexts = !call || !call->function || isTextFunction(*call->function) ||
                          sameName(call->name, "CAST") || sameName(call->name, "CONVERT");
  for (int i = 0; call && i < call->arguments.size(); ++i) {
    if (results.empty() && !takesTexts) requireClear(*call->arguments[i], kColumnIsMixed);
    if (results.empty() || i == 0 || mayGive(*call, i)) continue;
    requireClearComparison(*call->arguments.front(), *call->arguments[i], false);
    if (isNumber(call->arguments[i]->resultType.code))
      requireClear(*call->arguments.front(), kColumnIsMixed);
  }
}

// As a text, 1000 would be stored as '1000', which SQLite doesn't find by 1000.
void requireStoredAsGiven(const SqlValExp& item, const SqlColNode& target) {
  const SqlColNode* const column = looseTextIn(item, kColumnIsMixed);
  if (!column || !takesAnything(target)) return;
  addErrorWithState("HYC00",
                    formatted("Column <%ls> holds numbers and texts, and the statement would store "
                              "texts of both. Select it without DISTINCT, GROUP BY, UNION or "
                              "CASE, or CAST it.",
                              column->name));
  throw Failure{};
}

}  // namespace

const SqlColNode* looseTextIn(const SqlValExp& exp, uint32_t kind) {
  if (exp.setFunctions & (kSetCount | kSetCountAll)) return nullptr;
  std::vector<SqlValExp*> given = resultsOfChoice(exp);
  const SqlStmtNode* query = exp.query() && exp.query()->isQuery() ? exp.query() : nullptr;
  for (; query; query = query->nextUnion) given.push_back(query->selectList.front());
  for (const SqlValExp* each : given)
    if (const SqlColNode* const column = looseTextIn(*each, kind)) return column;
  const SqlColNode* const column = exp.column();
  const bool isFound = column && column->operatorSupport & kind && isText(column->type.code) &&
                       column->reading == ColumnReading::kTyped;
  return isFound ? column : nullptr;
}

void storeSelected(const Validation& v, SqlStmtNode& query, int place, const SqlColNode& target) {
  SqlValExp& item = *query.selectList[place];
  if (isColumn(item) && isLooseInDatabase(*item.column()) && !item.column()->isCorrelated() &&
      (takesAnything(target) || isBinary(target.type.code)) && !query.nextUnion &&
      !query.distinct && query.groupBy.empty() && !query.having &&
      !hasSetFunction(&query.selectList))
    readAs(v, item, ColumnReading::kAsStored);
}

void compareAsNumbers(const Validation& v, SqlCond& cond, bool isOfGroup) {
  const bool isOrder = cond.op & (kOpLess | kOpGreater | kOpBetween);
  if (!isOrder && !(cond.op & (kOpEqual | kOpIn))) return;
  for (SqlValExp** operand : {&cond.left, &cond.right, &cond.third}) {
    if (!*operand || !isColumn(**operand)) continue;
    const SqlColNode& column = *(*operand)->column();
    const bool isMixed = column.operatorSupport & kColumnIsMixed;
    if (!(takesAnything(column) && isText(column.type.code)) && !isMixed) continue;
    // x BETWEEN a AND b compares x with both, but a only with x.
    bool isBesideNumber = false, isBesideOther = false;
    for (SqlValExp* other : {cond.left, cond.right, cond.third}) {
      if (!other || (other == cond.left) == (*operand == cond.left)) continue;
      if (other->holds(SqlValType::kParam)) {
        freeMarker(v, other->value->param);
        other->value->param.takesNoDigits = isOrder && isMixed;
        generateValueType(v.tree, *other);
        // Once it has a value, the statement is validated again.
        if (!other->value->param.typedByValue) continue;
      }
      (isComparedAsNumber(*other, isOrder) ? isBesideNumber : isBesideOther) = true;
    }
    if (!isBesideNumber || isBesideOther || !isLooseInDatabase(column) || isOfGroup) continue;
    // The comparisons that spell out an IN list share the operand.
    *operand = copyTree(v.tree, *operand);
    const SqlValExp& other = operand == &cond.left ? *cond.right : *cond.left;
    const bool isKey = !isOrder && isInteger(other.resultType.code);
    readAs(v, **operand, isKey ? ColumnReading::kInteger : ColumnReading::kNumber);
  }
}

void requireClear(const SqlValExp& operand, uint32_t kind, const char* number) {
  const SqlColNode* const column = looseTextIn(operand, kind);
  if (!column) return;
  addErrorWithState("HYC00",
                    formatted("Column <%ls> may hold numbers and texts, and the statement may mean "
                              "either. Use CAST(%ls AS %s) with WHERE %ls > 0 on its table, or "
                              "CAST(%ls AS VARCHAR(100)).",
                              column->name, column->name, number, column->name, column->name));
  throw Failure{};
}

void requireClearMeaning(SqlStmtNode& root) {
  // With those put in, the statement is validated once more.
  for (const SqlTableNode* table : nodesOf<SqlTableNode>(&root))
    if (table->flags & kTableMerged) return;
  for (const SqlValExp* exp : nodesOf<SqlValExp>(&root)) requireClearOperands(*exp);
  for (const SqlCond* cond : nodesOf<SqlCond>(&root)) {
    if (!(cond->op & (kOpComparison | kOpBetween | kOpIn))) continue;
    const bool isOrder = cond->op & (kOpLess | kOpGreater | kOpBetween);
    for (const SqlValExp* other : {cond->right, cond->third})
      if (other) requireClearComparison(*cond->left, *other, isOrder);
  }
  for (const SqlStmtNode* query = root.source; query && query->isQuery(); query = query->nextUnion)
    for (int i = 0; i < root.insertColumns.size(); ++i)
      requireStoredAsGiven(*query->selectList[i], *root.insertColumns[i]);
  for (const SqlUpdateSet* assignment : root.setRow)
    if (assignment->value->query()) requireStoredAsGiven(*assignment->value, *assignment->column);
}

// Pictures can be texts, too.
void takeTypeBeside(const Validation& v, SqlValExp& item, const SqlTypeInfo& other) {
  const XoType own = item.resultType.code;
  const bool fits = (isText(own) && (isNumber(other.code) || isDateTime(other.code))) ||
                    (isBinary(own) && (isBinary(other.code) || isText(other.code)));
  if (!fits || !isColumn(item) || !isLooseInDatabase(*item.column())) return;
  item.column()->type = other;
  generateValueType(v.tree, item);
}

void refuseTextOfNumber(const Value& value) {
  if (!isText(value.type) || value.isNull()) return;
  const std::string text = displayText(value);
  if (!isWholeNumberText(platform::trim(text))) return;
  addErrorWithState("22018",
                    formatted("'%s' can be a number or a text to the column beside it, "
                              "which holds both. Write CAST(... AS DOUBLE) for the number.",
                              text));
  throw Failure{};
}

}  // namespace engine
