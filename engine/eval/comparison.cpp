// The comparison rules, and the LIKE that providers may borrow.
#include "engine/eval/comparison.h"

#include "engine/base/advice.h"
#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/eval/functions/function_table.h"
#include "engine/tree/like.h"
#include "engine/tree/walk.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

const SqlColNode* plainColumn(const SqlValExp* e) {
  return e && e->evalClass == EvalClass::kColumn ? e->column() : nullptr;
}

// Where the texts of several columns meet, one that ignores case decides for all. But blanks at the
// end only count for nothing if they do in each.
std::optional<unsigned> flagsOfBoth(std::optional<unsigned> a, std::optional<unsigned> b) {
  return a && b ? (*a & *b) | ((*a | *b) & kCompareIgnoresCase) : a ? a : b;
}

std::optional<unsigned> flagsBehind(const SqlStmtNode& query, int position, const SqlStmtNode* end);

// Those of the columns that a side has its values from, be it by CASE, IFNULL, MAX or a subquery;
// nothing if it computes them.
std::optional<unsigned> flagsBehind(const SqlValExp* e) {
  if (!e || e->setFunctions & ~(kSetMin | kSetMax | kSetDistinct)) return std::nullopt;
  if (e->query() && e->query()->isQuery()) return flagsBehind(*e->query(), 0, nullptr);
  std::optional<unsigned> flags;
  if (const SqlColNode* const column = e->column())
    flags = column->traits & (kCompareIgnoresCase | kCompareIgnoresBlanks);
  for (const SqlValExp* result : resultsOfChoice(*e))
    flags = flagsOfBoth(flags, flagsBehind(result));
  return flags;
}

std::optional<unsigned> flagsBehind(const SqlStmtNode& query, int position,
                                    const SqlStmtNode* end) {
  std::optional<unsigned> flags;
  for (const SqlStmtNode* member = &query; member && member != end; member = member->nextUnion)
    flags = flagsOfBoth(flags, flagsBehind(member->selectList[position]));
  return flags;
}

XoType typeOf(const SqlValExp& e) {
  return e.resultType.code == XO_TYPE_NONE ? XO_TYPE_ANY : e.resultType.code;
}

XoType combined(XoType a, XoType b) {
  // 0.1 is the same number in a REAL and in a DOUBLE, but a whole number may have too many digits
  // for a REAL.
  if (a == SQL_REAL || b == SQL_REAL) {
    const XoType other = a == SQL_REAL ? b : a;
    if (isFloating(other)) return SQL_REAL;
    if (other == SQL_INTEGER || other == SQL_BIGINT) return SQL_DOUBLE;
  }
  const XoType type = commonType(a, b);
  if (type == XO_TYPE_NONE) fail(Message::IncompatibleConditionTypes, a, b);
  return type;
}

// Not if it is computed from a marker, which has the type of each execution's value, from a NULL or
// from a text, about which others say more.
bool isSurelyNumber(const SqlValExp& e) {
  return std::ranges::none_of(nodesOf<SqlValNode>(const_cast<SqlValExp*>(&e)), [](auto* node) {
    return node->type == SqlValType::kParam || node->type == SqlValType::kNull ||
           (node->type == SqlValType::kLiteral && isText(node->value.type));
  });
}

// Of an unquoted 2025-01-31, which is 1993, no row would be before, after or at that day.
void requireNoNumberBesideDate(const SqlValExp& left, const SqlValExp& right) {
  const XoType types[] = {typeOf(left), typeOf(right)};
  for (const int date : {0, 1}) {
    if (!isDateTime(types[date]) || !isNumber(types[1 - date])) continue;
    if (!isSurelyNumber(left) || !isSurelyNumber(right)) return;
    failWithState("22007", advised(formatted("A %s can't be compared with a number. Write dates "
                                             "and times in quotes: '2025-01-31'.",
                                             getSqlTypeName(types[date])),
                                   "DATE - DATE"));
  }
}

// An empty text is no number, and so compares as NULL does.
bool converts(Value& value, XoType type, Arena& arena) {
  Value converted;
  if (convertValue(value, type, arena, converted) != Conversion::Done ||
      converted.isNull() != value.isNull())
    return false;
  value = converted;
  return true;
}

bool incomparable(const Value& value, XoType type) {
  TRACE(TM_DETAIL, "dam_get_literal_data(): Error converting the literal value of type:%d to %d.",
        value.type, type);
  return false;
}

// 2.0 becomes the INTEGER 2, but 2.5 stays as it is.
void narrowIfExact(Value& value, XoType type, Arena& arena) {
  Value narrowed = value;
  if (converts(narrowed, type, arena) && compareValues(narrowed, value) == 0) value = narrowed;
}

// Beside a text, the 7.00 of a subquery is 7, and 4539578763621486 has all its digits.
Value asPlainDigits(const Value& value, Arena& arena) {
  Value number = value;
  if (!isNumber(value.type) || isInteger(value.type) || !converts(number, SQL_DECIMAL, arena))
    return value;
  number = plainDecimal(number, arena);
  if (number.text().find_first_of("eE") != std::string_view::npos) return value;
  return Decimal::parse(number.text()).toValue(SQL_DECIMAL, arena);
}

[[noreturn]] void refuseGiven(const Value& value, XoType type, const SqlColNode* column) {
  const std::string text = displayText(value);
  const bool isDate = isDateTime(type);
  // Whoever deletes WHERE qty = '' doesn't mean the rows with 0. And a script that runs each day
  // meets days on which SQLite's column has no 'n/a'.
  const char* const way = !isNumber(type)                ? ""
                          : type == SQL_BIT              ? " Write 1 for true, and 0 for false."
                          : platform::trim(text).empty() ? " Find missing ones with IS NULL."
                          : text.find_first_of("0123456789") == text.npos
                              ? " A survey has codes, and not their labels. Its CAST to "
                                "VARCHAR can be compared with any text."
                              : "";
  failWithState(isDate ? "22007" : "22018",
                formatted("'%s' is not a %s.%s%ls%s%s%s%s", text,
                          isNumber(type) ? "number"
                          : isDate       ? "valid date or time"
                                         : getSqlTypeName(type),
                          column ? " Column:" : "", column ? column->name : WideText(),
                          column ? "." : "", way, adviceOn(value, type),
                          isDate && isNumber(value.type) ? adviceFor("DATE - DATE") : ""));
}

template <class Char>
int matchLoosely(const Char* pattern, const Char* text) {
  if (!pattern || !text) return -1;
  return guarded(-1, [&]() -> int {
    return !LikePattern<Char>(pattern, '\\', kLikeIgnoreTrailingBlanks | kLikeIgnoreCase)
                .matches(text);
  });
}

}  // namespace

XoType comparisonType(const SqlValExp& left, const SqlValExp* right, const SqlValExp* third,
                      uint32_t op) {
  XoType type = typeOf(left);
  if (!right) return type;
  for (const SqlValExp* other : {right, third})
    if (other && !other->isLiteral()) requireNoNumberBesideDate(left, *other);
  // Against a constant the column's own type holds, so that a provider gets the value in that type.
  // But the REAL 0.1 of a subquery is another number as a DOUBLE, a column that ignores case does
  // so for all letters only in wide texts, and beside a number or a date a text is ordered as the
  // one that it says: '10' is more than 9.
  const bool isColumn = plainColumn(&left) || left.evalClass == EvalClass::kOuterColumn;
  const auto columnDecides = [&](const SqlValExp& other) {
    const SqlStmtNode* const query = other.query();
    return isColumn && typeOf(left) != XO_TYPE_ANY && other.evalClass == EvalClass::kConstant &&
           !(isText(type) && query && query->isQuery() && ignoresCase(*query, 0)) &&
           !(isFloating(type) && typeOf(other) == SQL_REAL) &&
           !(op & kOpOrder && isText(type) &&
             (isNumber(typeOf(other)) || isDateTime(typeOf(other))));
  };
  if (!columnDecides(*right)) type = combined(type, typeOf(*right));
  // Whole numbers make one of a text: code BETWEEN 1 AND 12.
  if (third && !(isFloating(type) && columnDecides(*third))) type = combined(type, typeOf(*third));
  return type;
}

XoType comparisonType(const SqlCond& condition) {
  return condition.compareType != XO_TYPE_NONE
             ? condition.compareType
             : comparisonType(*condition.left, condition.right, condition.third, condition.op);
}

unsigned comparisonFlags(const DamConn& connection, const SqlColNode* column) {
  return (column ? column->traits & (kCompareIgnoresCase | kCompareIgnoresBlanks) : 0) |
         (connection.hasOption(kIgnoreCase) ? kCompareIgnoresCase : 0) |
         (connection.hasOption(kIgnoreTrailingBlanks) ? kCompareIgnoresBlanks : 0);
}

unsigned comparisonFlags(const DamConn& connection, std::initializer_list<const SqlValExp*> sides) {
  std::optional<unsigned> flags;
  for (const SqlValExp* side : sides) flags = flagsOfBoth(flags, flagsBehind(side));
  return comparisonFlags(connection, nullptr) | flags.value_or(0);
}

bool ignoresCase(const SqlStmtNode& query, int position, const SqlStmtNode* end) {
  return flagsBehind(query, position, end).value_or(0) & kCompareIgnoresCase;
}

bool dropsBlanks(const DamConn& connection, const SqlCond& condition, const SqlValExp* side) {
  return flagsBehind(side).value_or(0) & kCompareIgnoresBlanks &&
         !(comparisonFlags(connection, condition) & kCompareIgnoresBlanks);
}

Value withoutBlanks(const Value& text) {
  if (!text.isLiteral() || !isText(text.type)) return text;
  return isWideText(text.type)
             ? Value::ofText(platform::withoutTrailingBlanks(text.wideText()), text.type)
             : Value::ofText(platform::withoutTrailingBlanks(text.text()), text.type);
}

unsigned likeFlags(const DamConn& connection, const SqlValExp* left) {
  const SqlColNode* column = plainColumn(left);
  unsigned flags = 0;
  if (connection.hasOption(kIgnoreCaseInLike) ||
      (column && column->traits & DAM_COLUMN_IGNORES_CASE_IN_LIKE))
    flags |= kLikeIgnoreCase;
  if (comparisonFlags(connection, column) & kCompareIgnoresBlanks)
    flags |= kLikeIgnoreTrailingBlanks;
  return flags;
}

bool makeComparable(Value& value, XoType type, Arena& arena, uint32_t op) {
  value = flatten(value, arena);
  if (value.type == type || value.isNull()) return converts(value, type, arena);
  if (isText(value.type) && isNumber(type)) {
    const XoType whole = isInteger(type) ? SQL_NUMERIC : type;
    Value number;
    const Conversion outcome = op & kOpOrder ? convertValue(value, whole, arena, number)
                                             : convertOperand(value, whole, arena, number);
    if (outcome != Conversion::Done || number.isNull()) return incomparable(value, type);
    value = number;
  }
  if (isInteger(type) && isNumber(value.type)) {
    narrowIfExact(value, type, arena);
    return true;
  }
  if (type == SQL_DATE) {
    if (!converts(value, SQL_TIMESTAMP, arena)) return incomparable(value, type);
    narrowIfExact(value, type, arena);
    return true;
  }
  if (isText(type)) value = asPlainDigits(value, arena);
  if (!converts(value, type, arena))
    // A number that is out of the type's range stays as it is, and can still be compared.
    return (isNumber(type) && isNumber(value.type)) || incomparable(value, type);
  value = flatten(value, arena);
  return true;
}

Value comparedValue(const SqlValExp& operand, const Value& value, XoType type, uint32_t op,
                    Arena& arena, const SqlColNode* column) {
  const bool isGiven = isConstant(operand) && !operand.query();
  Value compared = asWritten(operand, value, type, arena);
  if (makeComparable(compared, type, arena, isGiven ? +kOpEqual : op)) return compared;
  if (isGiven) refuseGiven(value, type, column);
  return Value::null(type);
}

Value convertFound(const Value& value, XoType type, Arena& arena) {
  constexpr size_t kLongestShown = 60;
  Value result;
  const Conversion outcome = convertOperand(value, type, arena, result);
  if (outcome == Conversion::Done) return result;
  if (!isText(value.type) || outcome == Conversion::OutOfRange) return convert(value, type, arena);
  failWithState(
      "22018",
      formatted("The subquery's text '%s' can't be compared as %s. Leave such texts "
                "out of it, or use EXISTS, which passes over them.",
                platform::cutText(displayText(value), kLongestShown), getSqlTypeName(type)));
}

bool readsTexts(const SqlCond& condition) {
  const SqlValExp* const right = condition.right;
  // Where they are ordered, they are read anyway.
  return !(condition.op & kOpOrder) && right && right->evalClass == EvalClass::kConstant &&
         right->query() && right->query()->isQuery() &&
         (isNumber(right->resultType.code) || isDateTime(right->resultType.code)) &&
         plainColumn(condition.left) && isText(condition.left->resultType.code);
}

Value asUsualText(const Value& text, XoType type, Arena& arena) {
  if (text.isNull() || !isText(text.type)) return text;
  Value value = text;
  // A program may have written 16 digits of a DOUBLE. But 7.5 is no INTEGER, nor noon a DATE.
  return makeComparable(value, isInteger(type) ? SQL_DECIMAL : type, arena) &&
                 makeComparable(value, text.type, arena)
             ? value
             : text;
}

Value asWritten(const SqlValExp& expression, const Value& value, XoType wanted, Arena& arena) {
  if (!expression.isLiteral() || expression.setFunctions || expression.negated) return value;
  const NarrowText written = expression.value->text;
  if (written.empty() || !isNumber(value.type)) return value;
  const bool fitsDecimal = isDecimal(wanted) && isFloating(value.type) &&
                           std::abs(DecimalDigits(written).magnitude) < Decimal::kMaxDigits;
  if (!fitsDecimal && !isText(wanted)) return value;
  TRACE(TM_INFORMATION,
        "dam_cvrt_val() Using LiteralAsString:<%s> for converting value from Type:%d to %d",
        written, value.type, wanted);
  return fitsDecimal ? Decimal::parse(written).toValue(wanted, arena) : Value::ofText(written);
}

bool hasLikeWildcards(std::u16string_view pattern) {
  for (size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] == '%' || pattern[i] == '_') return true;
    if (pattern[i] == '\\') ++i;
  }
  return false;
}

}  // namespace engine

int dam_strlikecmp(const char* pattern, const char* text) {
  return engine::matchLoosely(pattern, text);
}
int dam_strlikecmpW(const DAM_WCHAR* pattern, const DAM_WCHAR* text) {
  return engine::matchLoosely(pattern, text);
}
