// What a statement's conditions become.
#include <cmath>

#include "engine/distributed/sql_writer.h"
#include "engine/eval/comparison.h"
#include "engine/tree/chains.h"
#include "engine/tree/spelling.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

// A longer chain of ANDs or ORs is written in halves, since databases limit the depth of a tree.
constexpr size_t kLongestFlatChain = 64;

const char* signOf(uint32_t op) {
  // By the bits kOpEqual, kOpLess and kOpGreater. NOT turns all three round.
  constexpr const char* kSigns[] = {"", " = ", " < ", " <= ", " > ", " >= ", " <> ", ""};
  return kSigns[op & kOpNot ? ~op & kOpComparison : op & kOpComparison];
}

const char* truth(bool holds) { return holds ? " 1=1 " : " 0=1 "; }

// As databases write it: a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11.
bool isUuid(std::u16string_view text) {
  constexpr std::string_view kForm = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
  return std::ranges::equal(text, kForm, [](char16_t unit, char form) {
    return form == '-' ? unit == '-' : (unit >= '0' && unit <= '9') || (unit >= 'a' && unit <= 'f');
  });
}

}  // namespace

// Planning has left no NOT above a condition, so an unknown one may be written as false.
void SqlWriter::formatLogicExpression(SqlLogicExp& exp) {
  put("( ");
  if (exp.cond) {
    formatDatabaseQueryCondition(*exp.cond);
    leaveOutEmptyTexts(*exp.cond);
  } else {
    const Operands operands = chainOperands(&exp, exp.type);
    if (exp.type != SqlLogicType::kOr || !target_.isInList(operands)) {
      chain(operands, exp.type == SqlLogicType::kAnd ? " AND " : " OR ");
    } else {
      inList(operands);
    }
  }
  put(" )");
}

void SqlWriter::chain(std::span<SqlLogicExp* const> operands, const char* word) {
  if (operands.size() > kLongestFlatChain) {
    put("( ");
    chain(operands.first(operands.size() / 2), word);
    put(" )", word, "( ");
    chain(operands.subspan(operands.size() / 2), word);
    return put(" )");
  }
  for (SqlLogicExp* each : operands) {
    if (each != operands.front()) put(word);
    formatLogicExpression(*each);
  }
}

void SqlWriter::inList(std::span<SqlLogicExp* const> alternatives) {
  const SqlCond& first = *alternatives.front()->cond;
  if (isText(first.compareType)) {
    std::vector<Value> values;
    for (const SqlLogicExp* each : alternatives)
      values.push_back(valueOf(*each->cond->right, first.compareType));
    return formatInValues(first, std::move(values));
  }
  operand(*first.left, first);
  const char* opening = " IN (";
  for (const SqlLogicExp* each : alternatives) {
    put(std::exchange(opening, ", "));
    operand(*each->cond->right, *each->cond);
  }
  // The values may all be the same.
  const Value value = comparedWith(*alternatives.front()->cond->right, first);
  put(isFiner(value, first) || isReplaced(*first.left) ? ", NULL)" : ")");
}

void SqlWriter::formatDatabaseQueryCondition(const SqlCond& cond) {
  if (target_.isDecided(cond))
    return put(truth(target_.statement().evaluator->holds(cond, outerRow_)));
  const bool negated = cond.op & kOpNot;
  if (cond.op & (kOpExists | kOpUnique)) {
    put(negated ? " NOT " : "", cond.op & kOpExists ? " EXISTS " : " UNIQUE ");
    return subquery(*cond.left->query(), cond.op & kOpUnique);
  }
  if (rangeOf(cond)) return range(cond);
  if (cond.op & (kOpOpenLeft | kOpOpenRight) ||
      (cond.op & kOpBetween && !negated &&
       (isText(cond.compareType) || target_.dialect().seeksAsStored))) {
    comparison(cond, cond.left, kOpGreater | (cond.op & kOpOpenLeft ? 0u : kOpEqual), cond.right);
    put(" AND ");
    return comparison(cond, cond.left, kOpLess | (cond.op & kOpOpenRight ? 0u : kOpEqual),
                      cond.third);
  }
  if (cond.op & (kOpComparison | kOpIn))
    return comparison(cond, cond.left, cond.op & kOpIn ? cond.op | kOpEqual : cond.op, cond.right);

  operand(*cond.left, cond);
  // A text such as N/A is no time, and greater than any to SQLite.
  const bool mayBeNoTime =
      target_.dialect().storesAnything && isDateTime(cond.left->resultType.code);
  if (cond.op & kOpIsNull)
    return put(!negated ? " IS NULL " : mayBeNoTime ? " < ':' " : " IS NOT NULL ");
  const bool like = cond.op & kOpLike;
  put(negated ? " NOT " : "", like ? " LIKE " : " BETWEEN ");
  operand(*cond.right, cond);
  if (!cond.third) return;
  put(like ? " ESCAPE " : " AND ");
  operand(*cond.third, cond);
}

void SqlWriter::comparison(const SqlCond& cond, SqlValExp* left, uint32_t op, SqlValExp* right) {
  // An index on a UUID doesn't help to find its text.
  if (target_.isUuid(*left)) {
    if (target_.isUuid(*right)) {
      written(*left);
      put(signOf(op));
      return written(*right);
    }
    const Value value = convert(valueOf(*right, SQL_WVARCHAR), SQL_WVARCHAR, memory_);
    if (!value.isNull() && isUuid(value.wideText())) {
      written(*left);
      put(signOf(op));
      return formatLiteral(value);
    }
  }
  // By custom the side with the "(+)" is the second.
  if (markedTable_ && left->column() && left->column()->table == markedTable_) {
    std::swap(left, right);
    if (op & (kOpLess | kOpGreater)) op ^= kOpLess | kOpGreater;
  }
  if (isText(cond.compareType)) {
    std::optional<Value> value;
    if (target_.lacksCharacters() && target_.isFixed(*right)) value = comparedWith(*right, cond);
    return textComparison(cond, *left, op, value, [&] { operand(*right, cond); });
  }
  if (target_.dialect().seeksAsStored && target_.isFixed(*right) &&
      !target_.isWritten(*right, cond)) {
    const Value value = comparedWith(*right, cond);
    // Nor does an unsigned column hold a negative number, or a YEAR what follows 2155.
    constexpr int kLastYear = 2155;
    const bool isBeyond =
        isInteger(value.type) && !value.isNull() &&
        (value.integer < 0 || (left->resultType.code == SQL_SMALLINT && value.integer > kLastYear));
    if (isFiner(value, cond) || (isBeyond && op & (kOpLess | kOpGreater)))
      return finerValue(cond, *left, op, value);
  }
  operand(*left, cond);
  const bool isListed =
      (op & (kOpComparison | kOpNot)) == kOpEqual && target_.isFixed(*right) && isReplaced(*left);
  put(isListed ? " IN (" : signOf(op));
  operand(*right, cond);
  put(isListed ? ", NULL)" : "");
}

bool SqlWriter::needsExact(XoType type, uint32_t op) const {
  const Dialect& dialect = target_.dialect();
  return isText(type) && !dialect.afterExact.empty() && (op & kOpOrder || dialect.foldsTexts);
}

// An index helps MariaDB only to find what the column's collation takes for equal. So a text is
// sought so, and then compared by its characters.
void SqlWriter::textComparison(const SqlCond& cond, SqlValExp& left, uint32_t op,
                               const std::optional<Value>& value,
                               const std::function<void()>& writeRight) {
  if (value && isComparedByBytes(*value)) {
    byBytes(left, cond);
    put(signOf(op));
    return utf8Of(*value);
  }
  const bool isExact = needsExact(cond.compareType, op);
  const bool isRefused = value ? target_.mayLack(*value) : target_.lacksCharacters();
  const bool isSought = (op & (kOpComparison | kOpNot)) == kOpEqual && !isRefused &&
                        (value || nodesOf<SqlStmtNode>(cond.right).empty());
  if (!isExact || isSought) {
    operand(left, cond);
    put(signOf(op));
    writeRight();
  }
  if (!isExact) return;
  put(isSought ? " AND " : "");
  exactly(true, [&] { operand(left, cond); });
  put(signOf(op));
  writeRight();
}

// SQLite puts the number that a column of a view equals in the place of the column, also where the
// view makes a text or a quotient of it, in which 50 and 50.0 differ. It does so with no list of
// several values. For a declared column there is no such fault, and by it a join finds the rows of
// a view.
bool SqlWriter::isReplaced(const SqlValExp& exp) const {
  const SqlColNode* const column = exp.column();
  return column && column->traits & kColumnIsComputed && isFloating(column->type.code);
}

// IN, ANY, SOME and ALL.
void SqlWriter::range(const SqlCond& cond) {
  SqlStmtNode& query = *rangeOf(cond);
  if (target_.mergesSubquery(cond)) {
    // Two texts among numbers, as the invoice 12a, equal each other here as in a join. But one is
    // never NOT IN: the subquery's own conditions leave out what texts it has.
    const SqlValExp& item = *query.selectList.front();
    const bool isOfColumn =
        cond.op & kOpIn && cond.left->column() && item.column() && !item.setFunctions;
    const bool isExact = needsExact(cond.compareType, cond.op);
    const bool isComputed =
        !isExact && cond.op & (kOpNot | kOpAll) && target_.dialect().losesEqualColumn;
    put(isComputed ? "COALESCE(" : "");
    exactly(isExact, [&] { operand(*cond.left, cond); });
    put(isComputed ? ")" : "");
    put(cond.op & kOpIn ? (cond.op & kOpNot ? " NOT IN " : " IN ") : signOf(cond.op));
    for (const Spelling& quantifier : kQuantifierWords) {
      if (cond.op & quantifier.bit) put(quantifier.word);
    }
    return subquery(query, true, isOfColumn ? LooseText::kStays : LooseText::kIsNull, isExact);
  }
  const std::span<const Value> found = target_.statement().evaluator->valuesOf(query, outerRow_);
  std::vector<Value> values(found.begin(), found.end());
  // A value that can't be compared counts as a NULL, with which these would find no row. As for the
  // engine, that is an error if it comes from a subquery.
  const bool needsAll = query.isQuery() && cond.op & (kOpNot | kOpAll);
  for (const Value& value : needsAll ? found : std::span<const Value>()) {
    Value compared = value;
    if (!makeComparable(compared, cond.compareType, memory_, cond.op))
      convertFound(value, cond.compareType, memory_);
  }
  if (cond.op & kOpIn) return formatInValues(cond, std::move(values));
  if (values.empty()) return put(truth(cond.op & kOpAll));

  const char* separator = "";
  for (const Value& value : values) {
    put(std::exchange(separator, cond.op & kOpAll ? " AND " : " OR "), "( ");
    const Value compared = forComparison(value, cond);
    if (isFiner(compared, cond)) {
      finerValue(cond, *cond.left, cond.op, compared);
    } else {
      textComparison(cond, *cond.left, cond.op, compared, [&] { formatCompared(compared, cond); });
    }
    put(" )");
  }
}

// The left side of `cond`, and the distinct values in order, NULL first.
void SqlWriter::formatInValues(const SqlCond& cond, std::vector<Value> values, bool areKeys) {
  // Another text is no UUID's, and in the list it would be an error.
  const bool areUuids = target_.isUuid(*cond.left) && !(cond.op & kOpNot);
  if (areUuids) {
    std::erase_if(values, [&](const Value& value) {
      return value.isNull() || !isUuid(convert(value, SQL_WVARCHAR, memory_).wideText());
    });
  }
  if (values.empty()) return put(truth(cond.op & kOpNot));
  for (Value& value : values) value = forComparison(value, cond);
  const bool inAnyCase = areKeys && target_.isFoundInAnyCase(cond);
  for (Value& value : inAnyCase ? std::span(values) : std::span<Value>()) {
    const std::string small = platform::toLower(displayText(value));
    value = copyData(SQL_VARCHAR, small.data(), small.size(), memory_);
  }
  const auto before = [](const Value& a, const Value& b) {
    if (a.isNull() || b.isNull()) return !b.isNull();
    const int order = compareValues(a, b);
    // The engine compares only the whole seconds of a TIME, and the database all.
    return order < 0 || (order == 0 && a.type == SQL_TIME && b.type == SQL_TIME &&
                         a.dateTime->fraction < b.dateTime->fraction);
  };
  std::ranges::sort(values, before);
  const bool isNegated = cond.op & kOpNot;
  const auto writeList = [&](std::span<const Value> list, bool isExact) {
    const bool asBytes = isComparedByBytes(list.front());
    put(inAnyCase ? "LOWER(" : "");
    exactly(isExact, [&] {
      asBytes                         ? byBytes(*cond.left, cond)
      : areUuids                      ? written(*cond.left)
      : target_.isFoundByDouble(cond) ? formatColumn(*cond.left->column())
                                      : operand(*cond.left, cond);
    });
    put(inAnyCase ? ")" : "", isNegated ? " NOT IN (" : " IN (");
    for (size_t i = 0; i < list.size(); ++i) {
      if (i > 0 && !before(list[i - 1], list[i])) continue;
      put(i > 0 ? ", " : "");
      asBytes ? utf8Of(list[i]) : formatCompared(list[i], cond);
    }
    const bool needsNull = isFiner(list.back(), cond) || isReplaced(*cond.left);
    put(!isNegated && needsNull ? ", NULL)" : ")");
  };
  if (needsExact(cond.compareType, kOpIn)) {
    // As `textComparison` does. The engine itself compares the rows that keys have found.
    const auto isRefused = [&](const Value& value) { return target_.mayLack(value); };
    const bool isSought = !isNegated && std::ranges::none_of(values, isRefused);
    if (isSought) writeList(values, false);
    if (isSought && areKeys) return;
    put(isSought ? " AND " : "");
    return writeList(values, true);
  }
  const auto others = std::stable_partition(
      values.begin(), values.end(), [&](const Value& value) { return !isComparedByBytes(value); });
  const std::span<const Value> all = values;
  const size_t plain = others - values.begin();
  if (plain > 0) writeList(all.first(plain), false);
  put(plain == 0 || plain == all.size() ? "" : isNegated ? " AND " : " OR ");
  if (plain < all.size()) writeList(all.subspan(plain), false);
}

bool SqlWriter::isFiner(const Value& value, const SqlCond& cond) const {
  constexpr int64_t kSecond = 1'000'000'000;
  const SqlTypeInfo& column = cond.left->resultType;
  if (!target_.dialect().seeksAsStored || value.isNull() || isFloating(column.code)) return false;
  if (isFloating(value.type)) return value.floating() != std::trunc(value.floating());
  int places = isDecimal(value.type) ? DecimalDigits(value.text()).places() : 0;
  if (isDateTime(value.type)) {
    const SqlDateTime& time = *value.dateTime;
    if (column.code == SQL_DATE && (time.hour || time.minute || time.second)) return true;
    for (int64_t rest = time.fraction; rest > 0; rest = rest * 10 % kSecond) ++places;
  }
  return places > std::max<int>(column.scale, 0);
}

// Beside a function of the column, no index gives the MIN or the MAX. No YEAR is less than 9999,
// but all are less than 9999.0.
void SqlWriter::finerValue(const SqlCond& cond, SqlValExp& column, uint32_t op,
                           const Value& value) {
  const bool isEquality = (op & (kOpComparison | kOpNot)) == kOpEqual;
  const char* const places = isInteger(value.type) ? ".0" : "";
  operand(column, cond);
  put(isEquality ? " IN (" : signOf(op));
  formatLiteral(value);
  if (isEquality) return put(places, ", NULL)");
  put(places, " AND COALESCE(");
  operand(column, cond);
  put(")", signOf(op));
  formatLiteral(value);
  put(places);
}

bool SqlWriter::isComparedByBytes(const Value& text) const {
  return !target_.dialect().beforeUtf8.empty() && target_.mayLack(text);
}

void SqlWriter::byBytes(SqlValExp& exp, const SqlCond& cond) {
  put(target_.dialect().beforeUtf8);
  operand(exp, cond);
  put(target_.dialect().afterUtf8);
}

void SqlWriter::toTellApart(SqlValExp& exp) {
  // To MariaDB an ENUM is its text beside another one, and only without a CAST an index helps.
  if (!target_.hasUnknownType(exp) || exp.column()->traits & kColumnIsEnum)
    return written(exp, LooseText::kStays);
  // The text that PostgreSQL casts an address to has a mask, unlike the one that it gives.
  const bool isAddress = exp.column()->traits & kColumnIsAddress;
  put(isAddress ? "abbrev(" : "CAST(");
  written(exp);
  isAddress ? put(")") : put(" AS ", target_.dialect().textType, ")");
}

void SqlWriter::operand(SqlValExp& exp, const SqlCond& cond) {
  const Dialect& dialect = target_.dialect();
  if (target_.hasUnknownType(exp) && !(cond.op & kOpIsNull)) return toTellApart(exp);
  if (target_.isWritten(exp, cond)) {
    const bool asNumber = target_.isBoolean(exp) && !(cond.op & kOpIsNull);
    put(asNumber ? dialect.beforeBoolean : "");
    isSought(exp, cond) ? formatColumn(*exp.column()) : written(exp);
    return put(asNumber ? dialect.afterBoolean : "");
  }
  const Value value = comparedWith(exp, cond);
  // A database takes a marker for a value of the column's type, which 2.5 beside an integer isn't.
  const bool besideColumn = cond.left->evalClass == EvalClass::kColumn &&
                            !target_.isFixed(*cond.left) && !target_.isMoney(*cond.left->column());
  const bool bound = exp.holds(SqlValType::kParam) && besideColumn && !value.isNull() &&
                     (isText(value.type) || value.type == cond.left->resultType.code) &&
                     !isDecimal(value.type) && value.type != SQL_BIT;
  bound ? marker(value) : formatCompared(value, cond);
}

Value SqlWriter::comparedWith(const SqlValExp& exp, const SqlCond& cond) {
  const XoType type = cond.compareType;
  return forComparison(comparedValue(exp, valueOf(exp, type), type, cond.op, memory_), cond);
}

// In the type of the comparison, and beside a translated column as its code. A value that can't be
// converted makes the comparison unknown, as a NULL does. So does a text with blanks at its end if
// only those of the column don't count.
Value SqlWriter::forComparison(Value value, const SqlCond& cond) {
  const DamConn& connection = target_.statement().connection;
  if (!makeComparable(value, cond.compareType, memory_, cond.op))
    return Value::null(cond.compareType);
  if (isText(value.type) && !value.isNull()) {
    const Value shorter = withoutBlanks(value);
    if (shorter.length < value.length && dropsBlanks(connection, cond, cond.left))
      return Value::null(cond.compareType);
    if (dropsBlanks(connection, cond, cond.right)) value = shorter;
  }
  // To SQLite 1.0 isn't the text '1', of which a view can make a number.
  if (target_.dialect().storesAnything && isFloating(value.type) && !value.isNull() &&
      !isRounded(value) && value.floating() == std::trunc(value.floating()))
    return Value::ofInteger(static_cast<int64_t>(value.floating()), SQL_BIGINT);
  const SqlColNode* column = cond.left->column();
  if (!isTranslated(column) || !target_.isOwn(*column)) return value;
  return target_.connection().translate(Direction::kToDatabase, *column, value, memory_);
}

// Whether integers near it are the same double.
bool SqlWriter::isRounded(const Value& value) {
  constexpr double kFirstRounded = int64_t{1} << 53;
  return isFloating(value.type) && !value.isNull() && std::abs(value.floating()) >= kFirstRounded;
}

// To PostgreSQL 5.0 is a NUMERIC, beside which it finds no integer by its index. From 2^53 on, that
// also differs from numbers that are the same double. MariaDB finds integers by a list of such
// numbers, but compares each with all of them.
void SqlWriter::formatCompared(const Value& value, const SqlCond& cond) {
  const Dialect& dialect = target_.dialect();
  // Of 9007199254740993.00 SQLite and the store would make a DOUBLE.
  if (isDecimal(value.type) && !value.isNull()) {
    const DecimalDigits digits(value.text());
    if (digits.places() == 0 && digits.magnitude <= Decimal::kMaxDigits)
      return put(Decimal::parse(value.text()).toValue(value.type, memory_).text());
  }
  const XoType column = cond.left->resultType.code;
  const bool isSoughtInList =
      dialect.seeksAsStored && column == SQL_INTEGER && !(cond.op & kOpOrder);
  if (!(dialect.makesDoubles ? isInteger(column) : isSoughtInList) || !isFloating(value.type) ||
      value.isNull()) {
    return formatLiteral(value);
  }
  const double number = value.floating();
  const bool isWhole = !isRounded(value) && number == std::trunc(number);
  const bool isCast = isRounded(value) && dialect.makesDoubles;
  put(isCast ? "CAST(" : "");
  formatLiteral(isWhole ? Value::ofInteger(static_cast<int64_t>(number), SQL_BIGINT) : value);
  put(isCast ? " AS DOUBLE PRECISION)" : "");
}

}  // namespace engine
