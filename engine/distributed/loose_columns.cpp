// A loose column of SQLite's that holds numbers and texts is a text to the engine. Where a
// statement means the numbers, or the values as they are stored, a reference asks the database for
// that; and where it may mean either, the statement is refused. If x holds 95, 1000 and 'n/a':
//
//   x > 100, x = 12.5             the numbers          by a further column: compareAsNumbers
//   x = 95, x = 'n/a', x > 'm'    the texts of all     as it is read anyway
//   x LIKE '9%', UCASE(x)         the texts of all
//   ORDER BY x, GROUP BY x        the texts of all
//   INSERT INTO t SELECT x        as they are stored   if t's column takes all: storeSelected
//   SUM(x), MIN(x), x * 2         refused              requireClearMeaning
//   IFNULL(x, 0), x > '100'       refused
//
// Texts alone may still be numbers that a program has given as texts. So SUM(x) and x * 2 are
// refused there, too, while MIN(x), IFNULL(x, 'none') and x > '100' mean the texts.
#include "engine/provider/loose_columns.h"

#include "engine/base/strings.h"
#include "engine/distributed/providers.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/function_table.h"
#include "engine/tree/copy.h"
#include "engine/types/conversion.h"
#include "engine/types/number_text.h"
#include "engine/validate/validate.h"
#include "engine/validate/validation.h"
#include "platform/text.h"

namespace engine {
namespace {

// Not of what a query in FROM gives.
bool isLooseInDatabase(const SqlColNode& column) {
  return isLoose(column) && column.table->location;
}

constexpr SqlTypeInfo kAsInteger{.code = SQL_BIGINT, .length = 8, .precision = 19, .nullable = 1};
constexpr SqlTypeInfo kAsDouble{.code = SQL_DOUBLE, .length = 8, .precision = 15, .nullable = 1};
constexpr SqlTypeInfo kAsDecimal{.code = SQL_DECIMAL, .precision = 38, .scale = 10, .nullable = 1};

// All references that want the same share one more column of the table.
void readAs(const Validation& v, SqlValExp& exp, uint32_t reading, const SqlTypeInfo& type) {
  SqlColNode& reference = *exp.column();
  SqlTableNode& table = *reference.table;
  const SqlColNode& own = *table.columns[reference.columnNumber];
  SqlColNode* column = table.columns.find([&](const SqlColNode* each) {
    return each->traits & reading && each->type.code == type.code &&
           std::u16string_view(each->name) == own.name;
  });
  if (!column) {
    column = v.tree.make<SqlColNode>(own);
    column->usage = 0;
    column->type = type;
    if (reading != kColumnReadAsStored) {
      column->operatorSupport = kOpEqual;
      column->traits = DAM_COLUMN_HAS_DEFAULT;
    }
    column->traits |= reading;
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

bool isLooseText(const SqlValExp& exp) {
  const SqlColNode* const column = exp.column();
  return column && column->traits & (kColumnIsLoose | kColumnHasNumbers) &&
         isText(column->type.code) && !isReading(*column);
}

// The loose column of texts of which `exp` may give one, or null.
const SqlColNode* looseTextIn(const SqlValExp& exp) {
  if (exp.setFunctions & kSetCount) return nullptr;
  for (const SqlValExp* given : resultsOfChoice(exp))
    if (const SqlColNode* const column = looseTextIn(*given)) return column;
  return isLooseText(exp) ? exp.column() : nullptr;
}

bool mayBeNumberOrText(const SqlValExp& exp) {
  return isLooseText(exp) && exp.column()->traits & kColumnHasNumbers;
}

// The rest is for a reference `exp` to a loose column of texts, or for a subquery that gives it. It
// `hasNumbers` if the column holds numbers, too. These tell whether its place leaves no doubt that
// the texts are meant.

bool isClearBeside(const SqlValExp& other, bool isOrder, bool hasNumbers) {
  if (const SqlStmtNode* const list = other.query(); list && !list->isQuery())
    return !list->rows.find([&](const SqlUpdateSetList* row) {
      return !isClearBeside(*row->front()->value, isOrder, hasNumbers);
    });
  if (isNumber(other.resultType.code)) return !isComparedAsNumber(other, isOrder);
  return !(isOrder && hasNumbers && mayBeNumberOrText(other));
}

// Beside a NUMBER, SQLite takes the 0400 of a TEXT for 400. refuseTextOfNumber is for what is
// known before the rows.
bool makesNumberOf(const SqlValExp& exp, const SqlValExp& other) {
  const auto itemOf = [](const SqlValExp& each) -> const SqlValExp& {
    const SqlStmtNode* const query = each.query();
    return query && query->isQuery() ? *query->selectList.front() : each;
  };
  const auto makesNumbers = [](const SqlValExp& item) {
    return item.column() && item.column()->traits & kColumnMakesNumbers;
  };
  const SqlValExp& beside = itemOf(other);
  return makesNumbers(itemOf(exp)) && !makesNumbers(beside) && isText(beside.resultType.code) &&
         !beside.holds(SqlValType::kLiteral) && !beside.holds(SqlValType::kParam);
}

bool isClearIn(const SqlCond& cond, const SqlValExp& exp, bool hasNumbers) {
  if (cond.op & (kOpLike | kOpIsNull | kOpExists | kOpUnique)) return true;
  const bool isOrder = cond.op & kOpOrder;
  for (const SqlValExp* other : {cond.left, cond.right, cond.third}) {
    if (!other || (other == cond.left) == (&exp == cond.left)) continue;
    if (hasNumbers && makesNumberOf(exp, *other)) return false;
    const bool isClear = exp.query() || exp.setFunctions
                             ? !isNumber(other->resultType.code) && !(isOrder && hasNumbers)
                             : isClearBeside(*other, isOrder, hasNumbers);
    if (!isClear) return false;
  }
  return true;
}

bool isClear(const SqlValExp& exp, bool hasNumbers);

// For an item of `query`, which may be a member of a UNION.
bool isClearItem(const SqlStmtNode& query, const SqlValExp& item, bool hasNumbers) {
  const SqlStmtNode* first = &query;
  while (first->parent && first->parent->kind == SqlNodeKind::kStmt) {
    const auto& outer = static_cast<const SqlStmtNode&>(*first->parent);
    if (outer.source == first)
      return !hasNumbers || !isLoose(*outer.insertColumns[item.selectPosition]);
    first = &outer;
  }
  const bool isOperand = first->parent && first->parent->kind == SqlNodeKind::kVal;
  return !isOperand || isClear(static_cast<const SqlValExp&>(*first->parent->parent), hasNumbers);
}

bool isClear(const SqlValExp& exp, bool hasNumbers) {
  if (exp.setFunctions & kSetCount) return true;
  if (exp.setFunctions & (hasNumbers ? ~kSetDistinct : kSetSum | kSetAvg)) return false;
  const SqlNode* const place = exp.parent;
  if (exp.negated || !place) return !exp.negated;
  // Texts alone may all be numbers that PHP has stored. Beside an INTEGER, 12.5 would count as 12.
  const auto isClearOperand = [&] {
    const SqlValExp& whole = *findAncestor<SqlValExp>(exp.parent);
    const XoType type = whole.setFunctions & kSetCount ? whole.operandType : whole.resultType.code;
    return !hasNumbers && !isInteger(type) && (!isText(type) || isClear(whole, false));
  };
  switch (place->kind) {
    case SqlNodeKind::kCond: return isClearIn(static_cast<const SqlCond&>(*place), exp, hasNumbers);
    case SqlNodeKind::kScalarCall: {
      const auto& call = static_cast<const SqlScalarCall&>(*place);
      const SqlScalarDesc* const function = call.function;
      if (!function || function->takesTexts() || function->result == ResultIs::kConverted)
        return true;
      const int count = call.arguments.size();
      for (int i = 0; i < count; ++i)
        if (call.arguments[i] == &exp && function->mayGive(i, count)) return isClearOperand();
      // ABS and ROUND make a text of one, which sorts as such. To DECODE(x, 12, 'a') 12.5 is 12.
      const bool isSought = function->result == ResultIs::kDecoded;
      return !hasNumbers && function->typingArgument() != 1 &&
             !(isSought && isNumber(call.arguments[1]->resultType.code));
    }
    case SqlNodeKind::kCase: {
      const auto& choice = static_cast<const SqlCase&>(*place);
      if (choice.operand != &exp) return isClearOperand();
      return !hasNumbers && !choice.whens.find([](const SqlCaseWhen* when) {
        return !isClearBeside(*when->match, false, false);
      });
    }
    case SqlNodeKind::kCaseWhen: {
      const bool isCompared = static_cast<const SqlCaseWhen&>(*place).match == &exp;
      return isCompared ? !hasNumbers : isClearOperand();
    }
    case SqlNodeKind::kStmt: {
      const auto& query = static_cast<const SqlStmtNode&>(*place);
      const bool isItem = query.selectList.find([&](auto* item) { return item == &exp; });
      return !isItem || isClearItem(query, exp, hasNumbers);  // or a key, by its texts
    }
    // The database itself puts a column into another, but not what a query gives.
    case SqlNodeKind::kUpdateSet:
      return !exp.query() || !hasNumbers ||
             !isLoose(*static_cast<const SqlUpdateSet&>(*place).column);
    // price + tax may mean numbers, but name + ' ' + price is a text.
    case SqlNodeKind::kValExp: {
      const auto& sum = static_cast<const SqlValExp&>(*place);
      return !(looseTextIn(*sum.left) && looseTextIn(*sum.right)) && isClearOperand();
    }
    default: return isClearOperand();
  }
}

// Whether `exp`, an operand of a comparison `op`, may mean the number or the text that another one
// says. Nor does '+49' equal the 49 that SQLite makes of it in a NUMBER.
bool takesNoDigits(const SqlValExp& exp, uint32_t op) {
  const SqlColNode* const column = op & (kOpOrder | kOpEqual | kOpIn) ? looseTextIn(exp) : nullptr;
  return column && column->traits & kColumnHasNumbers &&
         (op & kOpOrder || column->traits & kColumnMakesNumbers);
}

void refuseTextOfNumber(const Value& value) {
  if (!isText(value.type) || value.isNull()) return;
  const std::string text = displayText(value);
  if (!readNumber(text).isWhole()) return;
  failWithState("22018",
                formatted("'%s' can be a number or a text to the column beside it, "
                          "which holds both. Write CAST(... AS DOUBLE) for the number, or AS "
                          "BIGINT for a long key. To go on where an ORDER BY has stopped, "
                          "write CAST(column AS VARCHAR) > '%s'.",
                          text, text));
}

}  // namespace

bool isLoose(const SqlColNode& column) { return column.traits & kColumnIsLoose; }
bool isReading(const SqlColNode& column) {
  return column.traits & (kColumnReadAsStored | kColumnReadAsNumber | kColumnReadAsInteger);
}

uint32_t traitsOfResult(const SqlStmtNode& query, int position) {
  const SqlColNode* const column = query.selectList[position]->column();
  uint32_t traits = column ? column->traits & kColumnIsMoney : 0;
  for (const SqlStmtNode* member = &query; member; member = member->nextUnion)
    if (const SqlColNode* source = looseTextIn(*member->selectList[position]))
      traits |= source->traits & (kColumnIsLoose | kColumnHasNumbers | kColumnMakesNumbers);
  return traits;
}

void checkCompared(const SqlValNode& marker, const Value& given, XoType givenType) {
  const SqlCond* const cond = nodeCast<SqlCond>(marker.parent->parent);
  // Exact numbers arrive as CHAR.
  if (!cond || !isText(givenType) || givenType == SQL_CHAR) return;
  // x BETWEEN a AND b compares x with both, but a only with x.
  for (const SqlValExp* other : {cond->left, cond->right, cond->third})
    if (other && (other == cond->left) != (marker.parent == cond->left) &&
        takesNoDigits(*other, cond->op))
      refuseTextOfNumber(given);
}

void storeSelected(const Validation& v, SqlStmtNode& query, int place, const SqlColNode& target) {
  SqlValExp& item = *query.selectList[place];
  if (isColumn(item) && isLooseInDatabase(*item.column()) && !item.column()->isCorrelated() &&
      (isLoose(target) || isBinary(target.type.code)) && !query.nextUnion && !query.distinct &&
      query.groupBy.empty() && !query.having && !hasSetFunction(&query.selectList))
    readAs(v, item, kColumnReadAsStored, item.column()->type);
}

void compareAsNumbers(const Validation& v, SqlCond& cond, bool isOfGroup) {
  const bool isOrder = cond.op & kOpOrder;
  if (!isOrder && !(cond.op & (kOpEqual | kOpIn))) return;
  for (SqlValExp** operand : {&cond.left, &cond.right, &cond.third}) {
    const SqlColNode* const column = *operand ? looseTextIn(**operand) : nullptr;
    if (!column) continue;
    // x BETWEEN a AND b compares x with both, but a only with x.
    bool isBesideNumber = false, isBesideOther = false, isBesideLongKey = false;
    for (SqlValExp* other : {cond.left, cond.right, cond.third}) {
      if (!other || (other == cond.left) == (*operand == cond.left)) continue;
      if (other->holds(SqlValType::kParam)) {
        SqlParam& marker = other->value->param;
        const SqlParam described = marker;
        freeMarker(v, marker);
        // A text of the time that is given keeps all its places, as beside a declared TEXT. BETWEEN
        // compares times.
        if (!cond.third && marker.typedByValue && isDateTime(marker.type)) {
          marker = described;
          isBesideOther = true;
          continue;
        }
        generateValueType(v.tree, *other);
        // Once it has a value, the statement is validated again.
        if (!marker.typedByValue) continue;
      }
      if (other->holds(SqlValType::kLiteral) && takesNoDigits(**operand, cond.op))
        refuseTextOfNumber(other->value->value);
      (isComparedAsNumber(*other, isOrder) ? isBesideNumber : isBesideOther) = true;
      isBesideLongKey |= other->resultType.code == SQL_BIGINT;
    }
    if (!isBesideNumber || isBesideOther || isOfGroup || !isColumn(**operand) ||
        !isLooseInDatabase(*column))
      continue;
    // The comparisons that spell out an IN list share the operand.
    *operand = copyTree(v.tree, *operand);
    const SqlValExp& other = operand == &cond.left ? *cond.right : *cond.left;
    const bool isKey = !isOrder && isInteger(other.resultType.code);
    // As a DOUBLE, a key of 64 bits would be more than itself.
    readAs(v, **operand, isKey ? kColumnReadAsInteger : kColumnReadAsNumber,
           isKey             ? kAsInteger
           : isBesideLongKey ? kAsDecimal
                             : kAsDouble);
  }
}

void refuseLooseText(const SqlValExp& exp) {
  const SqlColNode* const column = looseTextIn(exp);
  if (!column) return;
  const WideText name = column->name;
  const char* const place =
      column->table->location ? "on its table" : "inside the query or view that gives it";
  failWithState("HYC00",
                formatted("Column <%ls> may hold numbers and texts, and the statement may mean "
                          "either. Use CAST(%ls AS DOUBLE), or AS NUMERIC(38, 10) for long keys, "
                          "with WHERE %ls < 1E99 %s, which only numbers meet. For texts use "
                          "CAST(%ls AS VARCHAR).",
                          name, name, name, place, name));
}

void requireClearMeaning(SqlStmtNode& root) {
  // With those put in, the statement is validated once more.
  for (const SqlTableNode* table : nodesOf<SqlTableNode>(&root))
    if (table->flags & kTableMerged) return;
  for (const SqlValExp* exp : nodesOf<SqlValExp>(&root))
    if (isLooseText(*exp) && !isClear(*exp, mayBeNumberOrText(*exp))) refuseLooseText(*exp);
}

void takeTypeBeside(const Validation& v, SqlValExp& item, const SqlTypeInfo& other) {
  const XoType own = item.resultType.code;
  if (mayBeNumberOrText(item) && !isText(other.code)) refuseLooseText(item);
  if (!isColumn(item) || !isLooseInDatabase(*item.column())) return;
  const bool isOpen = item.column()->traits & kColumnIsEmpty;
  const bool fits =
      (isText(own) && isDateTime(other.code)) || (isBinary(own) && isBinary(other.code));
  if (!isOpen && !fits) return;
  item.column()->type = other;
  generateValueType(v.tree, item);
}

}  // namespace engine
