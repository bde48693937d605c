// SQLite's columns without a clear type hold values of all types. Here a reference to one asks for
// the reading that its place needs, and what has no sound one is refused.
#include "engine/tree/copy.h"
#include "engine/types/conversion.h"
#include "engine/validate/validate.h"
#include "engine/validate/validation.h"
#include "platform/text.h"

namespace engine {
namespace {

const SqlTypeInfo kNumber{.code = SQL_DOUBLE, .length = 8, .precision = 15, .nullable = 1};

bool isMixed(const SqlColNode& column) {
  return column.operatorSupport & kColumnIsMixed && column.reading == ColumnReading::kTyped;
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
    if (reading == ColumnReading::kNumber) {
      column->type = kNumber;
      column->operatorSupport = uint32_t{kOpEqual} | DAM_COLUMN_HAS_DEFAULT;
    }
    addColumn(v.tree, table, column);
  }
  bindColumn(reference, table, *column, reference.usage);
  generateValueType(v.tree, exp);
}

bool isLoose(const SqlColNode& column) { return isText(column.type.code) && takesAnything(column); }

// Rather than of a query in FROM.
bool isOfDatabase(const SqlColNode& column) {
  return takesAnything(column) && column.table->location;
}

bool isPlain(const SqlValExp& exp) {
  return exp.evalClass == EvalClass::kColumn && !exp.setFunctions && !exp.negated;
}

[[noreturn]] void failForMixed(const SqlColNode& column, const char* consequence) {
  addErrorWithState(
      "HYC00", formatted("Column <%ls> holds numbers and texts, %s. Use a CAST of it to DOUBLE, "
                         "with a condition such as %ls > 0, or to VARCHAR(100).",
                         column.name, consequence, column.name));
  throw Failure{};
}
[[noreturn]] void failForOrder(const SqlColNode& column) {
  failForMixed(column, "which have no common order");
}

// For a comparison of `exp`, which may be of the row around a subquery.
bool isLooseText(const SqlValExp& exp) {
  return (isPlain(exp) || exp.evalClass == EvalClass::kOuterColumn) && isLoose(*exp.column());
}

// Whether the comparison of `loose` with `other` is one of numbers. Fails if that is open.
bool isNumberBeside(const Validation& v, const SqlValExp& loose, SqlValExp& other, bool isOrder) {
  const SqlColNode& column = *loose.column();
  if (other.holds(SqlValType::kParam) && (isOrder || isMixed(column))) {
    freeMarker(v, other.value->param);
    other.value->param.takesNoDigits = isOrder && isMixed(column);
    generateValueType(v.tree, other);
  }
  if (isOrder && isMixed(column)) {
    if (other.holds(SqlValType::kLiteral)) refuseTextOfNumber(other.value->value);
    if (mixedColumnIn(other)) failForOrder(column);
  }
  // An integer has one text. It may have more digits than a DOUBLE, as keys do.
  const XoType type = other.resultType.code;
  return isNumber(type) && (isOrder || !isInteger(type));
}

void readNumber(const Validation& v, SqlValExp& loose, bool isOfGroup) {
  SqlColNode& column = *loose.column();
  if (isOfDatabase(column) && !isOfGroup && !column.isCorrelated())
    return readAs(v, loose, ColumnReading::kNumber);
  // A group has only the columns that it was made by, and a query in FROM those that it selects.
  column.reading = ColumnReading::kNumberOfText;
  column.type = kNumber;
  generateValueType(v.tree, loose);
}

// Whether it can be stored as it is in `target`, which nothing but the column itself decides.
bool isCopied(const SqlStmtNode& query, const SqlValExp& item, const SqlColNode& target) {
  return isPlain(item) && isOfDatabase(*item.column()) &&
         (takesAnything(target) || isBinary(target.type.code)) && !query.nextUnion &&
         !query.distinct && query.groupBy.empty() && !query.having &&
         !hasSetFunction(const_cast<SqlValExpList*>(&query.selectList));
}

// As a text, 1000 would be stored as '1000', which SQLite doesn't find by 1000.
void refuseMixed(const SqlValExp& given) {
  // What is chosen beside numbers is stored as it is, too.
  if (!given.setFunctions)
    for (const SqlValExp* result : resultsOfChoice(given)) refuseMixed(*result);
  const SqlColNode* const column = mixedColumnIn(given);
  if (!column) return;
  addErrorWithState("HYC00",
                    formatted("Column <%ls> holds numbers and texts, and the statement would store "
                              "texts of both. Select it without DISTINCT, GROUP BY, UNION or "
                              "CASE, or CAST it.",
                              column->name));
  throw Failure{};
}

}  // namespace

const SqlColNode* mixedColumnIn(const SqlValExp& exp) {
  if (!isText(exp.resultType.code)) return nullptr;
  const SqlStmtNode* const query = exp.query();
  if (query && query->isQuery()) return mixedColumnIn(*query->selectList.front());
  for (const SqlValExp* result : resultsOfChoice(exp))
    if (const SqlColNode* const found = mixedColumnIn(*result)) return found;
  return exp.column() && isMixed(*exp.column()) ? exp.column() : nullptr;
}

void storeSelected(const Validation& v, SqlStmtNode& query, int place, const SqlColNode& target) {
  SqlValExp& item = *query.selectList[place];
  if (!isCopied(query, item, target)) {
    const SqlTableNode* const table = item.column() ? item.column()->table : nullptr;
    const bool isSeenAgain = table && table->flags & kTableMerged;
    if (takesAnything(target) && !isSeenAgain) refuseMixed(item);
    return;
  }
  readAs(v, item, ColumnReading::kAsStored);
}

void compareAsNumbers(const Validation& v, SqlCond& cond, bool isOfGroup) {
  const bool isOrder = cond.op & (kOpLess | kOpGreater | kOpBetween);
  if (!isOrder && !(cond.op & kOpEqual)) return;
  for (SqlValExp** operand : {&cond.left, &cond.right, &cond.third}) {
    if (!*operand || !isLooseText(**operand)) continue;
    // x BETWEEN a AND b compares x with both, but a only with x.
    bool isBesideNumbers = true;
    for (SqlValExp* other : {cond.left, cond.right, cond.third}) {
      if (other && (other == cond.left) != (*operand == cond.left))
        isBesideNumbers &= isNumberBeside(v, **operand, *other, isOrder);
    }
    // The texts of an IN list share the operand.
    if (isBesideNumbers) readNumber(v, *(*operand = copyTree(v.tree, *operand)), isOfGroup);
  }
}

void refuseExtremeOfMixed(const SqlValExp& exp) {
  const SqlColNode* const column =
      exp.setFunctions & (kSetMin | kSetMax) ? mixedColumnIn(exp) : nullptr;
  if (column) failForOrder(*column);
}

void refuseJoinOfMixed(const SqlValExp& left, const SqlValExp& right) {
  if (isPlain(left) && isMixed(*left.column()) && isPlain(right) && isMixed(*right.column()))
    failForMixed(*left.column(), "so + could add or join them");
}

bool givesLooseText(const SqlValExp& exp) {
  if (std::ranges::any_of(resultsOfChoice(exp), [](auto* each) { return givesLooseText(*each); }))
    return true;
  return exp.column() && isLoose(*exp.column());
}

// Pictures can be texts, too.
void takeTypeBeside(const Validation& v, SqlValExp& item, const SqlTypeInfo& other) {
  const XoType own = item.resultType.code;
  const bool fits = (isText(own) && (isNumber(other.code) || isDateTime(other.code))) ||
                    (isBinary(own) && (isBinary(other.code) || isText(other.code)));
  if (!fits || !isPlain(item) || !isOfDatabase(*item.column())) return;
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
