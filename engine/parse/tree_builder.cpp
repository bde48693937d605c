// The grammar's actions for queries, changes and calls, and the reading of literals.
#include "engine/parse/tree_builder.h"

#include <charconv>
#include <climits>
#include <cmath>

#include "engine/base/errors.h"
#include "engine/base/trace.h"
#include "engine/tree/interval.h"
#include "engine/types/arithmetic.h"
#include "platform/text.h"

namespace engine {
namespace {

// Counted in bytes of UTF-8, while kMaxNameLength is compared with UTF-16 units.
constexpr size_t kMaxFunctionNameBytes = 131;
constexpr size_t kMaxIntervalText = 49;
// An integer literal of more characters is a BIGINT, whatever its value.
constexpr size_t kMaxIntegerCharacters = 10;
// The sign and the point of a decimal's text.
constexpr int kDecimalExtraLength = 2;

// The digits come without their sign. Putting it in front lets the number be read in one go, and
// makes it count as a character of the literal.
std::string signedText(bool negative, const char16_t* digits) {
  return (negative ? "-" : "") + platform::toUtf8(digits);
}

}  // namespace

// The ALL flag sits on the query before the member it belongs to: in A UNION B UNION ALL C it is
// false on A and true on B.
SqlStmtNode* unite(SqlStmtNode* first, SqlStmtNode* member, bool all) {
  SqlStmtNode* last = first;
  while (last->nextUnion) last = last->nextUnion;
  last->nextUnion = member;
  last->unionAll = all;
  return first;
}

// A name of exactly kMaxNameLength units passes. It is measured up to its terminator, so it must
// not be null.
const char16_t* checkedName(const char16_t* name) {
  if (std::u16string_view(name).size() > kMaxNameLength) fail(Message::IdentifierTooLong);
  return name;
}

// A column gives its name without the qualifier, and a string gives its text, so both x = b and
// 'x' = b name the item x. Anything else, such as a + 1 = b, fails.
std::u16string aliasIn(const SqlValExp& left) {
  if (left.column()) return std::u16string(left.column()->name);
  if (!left.holds(SqlValType::kLiteral) || !isText(left.value->value.type)) {
    fail(Message::InvalidColumnAlias);
  }
  const Value& text = left.value->value;
  return isWideText(text.type) ? std::u16string(text.wideText()) : platform::toUtf16(text.text());
}

SqlStmtNode* TreeBuilder::statement(DamStmtType type, SqlTableNode* target) {
  SqlStmtNode* stmt = makeStatement(tree, type);
  if (target) stmt->tables.append(tree, target);
  return stmt;
}

// TOP 100 PERCENT is the most that passes. The percent flag is kept only for a top above 0.
SqlStmtNode* TreeBuilder::select(bool distinct, int top, bool percent) {
  if (percent && top > 100) fail(Message::PercentRange);
  SqlStmtNode* query = statement(DAM_SELECT, nullptr);
  query->distinct = distinct;
  query->top = top;
  query->topPercent = percent && top > 0;
  return query;
}

// A null `groupBy` leaves the query's list as it is.
SqlStmtNode* TreeBuilder::grouped(SqlStmtNode* query, const SqlValExpList* groupBy,
                                  SqlLogicExp* having) {
  if (groupBy) query->groupBy = *groupBy;
  query->having = having;
  return query;
}

// Makes new nodes instead of linking those of the FROM list, in the order the list has at the time
// of the call. A table added to the query later is not in the hint.
void TreeBuilder::hintWrittenOrder(SqlStmtNode& query) {
  for (const SqlTableNode* from : query.tables) {
    // A derived table goes by its alias; one without can't be named.
    if (from->visibleName().empty()) continue;
    SqlTableNode* entry = table({from->qualifier.c_str(), from->owner.c_str(),
                                 (from->query ? from->alias : from->name).c_str()});
    entry->alias = from->alias;
    query.joinOrderHint.append(tree, entry);
  }
}

// Only the value node of the return marker is kept. It got its number when it was made, so in {? =
// CALL p(?)} it is 0 and the argument is 1.
SqlStmtNode* TreeBuilder::procedureCall(SqlValExp* returnMarker, NameParts name) {
  SqlStmtNode* stmt = statement(DAM_CALL, nullptr);
  stmt->procedure = tree.make<SqlProcCall>();
  stmt->procedure->qualifier = name.qualifier;
  stmt->procedure->owner = name.owner;
  stmt->procedure->name = name.name;
  if (returnMarker) stmt->procedure->returnValue = returnMarker->value;
  return stmt;
}

SqlUpdateSet* TreeBuilder::assignment(SqlColNode* column, SqlValExp* value) {
  auto* item = tree.make<SqlUpdateSet>();
  item->column = column;
  item->value = value;
  return item;
}

// An inserted value is an assignment without a column, so rows and SET lists share one type.
SqlUpdateSetList* TreeBuilder::addValue(SqlUpdateSetList* row, SqlValExp* value) {
  return append(row ? row : tree.make<SqlUpdateSetList>(), assignment(nullptr, value));
}

// All rows of a VALUES list hang on one DAM_TABLE statement, which the first row creates.
SqlStmtNode* TreeBuilder::addRow(SqlStmtNode* table, SqlUpdateSetList* row) {
  if (!table) table = statement(DAM_TABLE, nullptr);
  table->rows.append(tree, row);
  return table;
}

// Positions start at 1 and follow the order in which nodes are made. Column qualifiers and hint
// entries take one too: in SELECT t.a FROM t the qualifier gets 1 and the table gets 2. So they
// tell the order, but have gaps within a FROM list. An owner that wasn't written leaves the one
// from makeTable in place.
SqlTableNode* TreeBuilder::table(NameParts name) {
  SqlTableNode* node = makeTable(tree, name.name);
  node->qualifier = name.qualifier;
  if (name.owner) node->owner = name.owner;
  node->writtenPosition = ++tableCount_;
  return node;
}

SqlTableNode* TreeBuilder::derivedTable(SqlStmtNode* query) {
  SqlTableNode* node = table({nullptr, nullptr, u""});
  node->flags = kTableSubquery;
  node->query = query;
  return node;
}

// The joined tables end up in `left`, possibly in another order and with a mirrored join type. Two
// nested joins, as in (a JOIN b) JOIN (c JOIN d), can't be put into one list and fail.
SqlTableList* TreeBuilder::join(SqlTableList* left, SqlJoinType type, SqlTableList* right,
                                SqlLogicExp* on) {
  if (!joinTableLists(tree, *left, *right, type, on)) {
    failWithText(Message::General, "dam_order_join_table_list()Unsupported join syntax.");
  }
  return left;
}

// A null name makes the column a star, as star() does.
SqlColNode* TreeBuilder::column(NameParts qualifier, const char16_t* name) {
  auto* node = tree.make<SqlColNode>();
  if (qualifier.name) node->qualifier = table(qualifier);
  node->name = name;
  return node;
}

// Cuts a long name where checkedName() would fail.
SqlValExp* TreeBuilder::named(SqlValExp* item, std::u16string_view name) {
  item->name = {tree, platform::cutText(name, kMaxNameLength)};
  return item;
}

SqlValExp* TreeBuilder::zeroMinus(SqlValExp* operand) {
  return exp(SqlExpType::kSub, integer(false, u"0"), operand);
}

// With keepNegation a second minus takes the first one back, so -(-a) is a again. Without it the
// result is 0 - (0 - a).
SqlValExp* TreeBuilder::negated(SqlValExp* operand) {
  if (!options_.keepNegation) return zeroMinus(operand);
  operand->negated = !operand->negated;
  return operand;
}

// Subscripts count from 1 in the text and from 0 in the node: c[2] is stored as 1, and c[0] fails.
SqlValExp* TreeBuilder::arrayElement(SqlColNode* column, int subscript) {
  if (subscript <= 0) fail(Message::InvalidArrayReference);
  column->arrayIndex = subscript - 1;
  return exp(column);
}

// `number` is that of :n, or kNotSet for a ?, which takes the next number in the text.
SqlValExp* TreeBuilder::marker(int number) {
  if (number == kNotSet || (number == 0 && !options_.generated)) number = runningMarker_;
  // A marker with a number of its own uses up a running number as well, which keeps the count of a
  // client's text equal to the markers written in it.
  ++runningMarker_;
  // A generated text may hold a marker of the original more than once.
  markerCount = options_.generated ? std::max(markerCount, number + 1) : runningMarker_;
  SqlValExp* node = exp(SqlValType::kParam);
  node->value->param.number = number;
  return node;
}

SqlValExp* TreeBuilder::setFunction(uint32_t function, bool distinct, SqlValExp* argument) {
  // The function becomes a bit on its argument's node, where `negated` would mean -MAX(a) and not
  // MAX(-a). So the argument is made 0 - a first.
  if (std::exchange(argument->negated, false)) argument = zeroMinus(argument);
  // A bit can't tell MAX(MAX(a)) from MAX(a), hence the flag. Different functions, as in
  // MAX(MIN(a)), set two bits and no flag.
  if (argument->setFunctions & function) argument->nestedSetFunction = true;
  argument->setFunctions |= function | (distinct ? +kSetDistinct : 0);
  return argument;
}

// Bytes count here: 66 letters é are 132 bytes and too long.
SqlValExp* TreeBuilder::call(std::u16string_view name, const SqlValExpList& arguments) {
  if (platform::utf8Length(name) > kMaxFunctionNameBytes) fail(Message::IdentifierTooLong);
  return makeScalarCall(tree, platform::toUtf8(name), arguments);
}

// A length or precision of 0 means not written and leaves what the call already has. The scale is
// set in any case, even to kNotSet.
SqlValExp* TreeBuilder::cast(SqlValExp* operand, DeclaredType type) {
  if (type.precision > kMaxMadeText) {
    failWithState("42000", formatted("The size of a %s is at most %ld.", getSqlTypeName(type.code),
                                     kMaxMadeText));
  }
  SqlValExp* node = call(u"CAST", *list<SqlValExpList>(operand));
  node->call->resultType = type.code;
  if (type.length) node->call->length = type.length;
  if (type.precision) node->call->precision = type.precision;
  node->call->scale = type.scale;
  return node;
}

SqlCaseWhen* TreeBuilder::when(SqlValExp* match, SqlLogicExp* condition, SqlValExp* result) {
  auto* node = tree.make<SqlCaseWhen>();
  node->match = match;
  node->condition = condition;
  node->result = result;
  return node;
}

SqlCase* TreeBuilder::addWhen(SqlCase* node, SqlCaseWhen* when) {
  if (!node) node = tree.make<SqlCase>();
  node->whens.append(tree, when);
  return node;
}

// The node exists since its first WHEN, so there must have been one. Operand and ELSE are filled
// in last.
SqlValExp* TreeBuilder::caseExp(SqlValExp* operand, SqlCase* node, SqlValExp* otherwise) {
  node->operand = operand;
  node->otherwise = otherwise;
  SqlValExp* result = makeValueExpression(tree, SqlExpType::kCase, nullptr, nullptr);
  result->caseExp = node;
  return result;
}

// A number above 2147483647 is refused and not wrapped: 4294967297 doesn't become 1.
int TreeBuilder::size(const char16_t* digits) {
  const std::string text = platform::toUtf8(digits);
  int number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) {
    lexer.sql_yyerror("syntax error");
  }
  return number;
}

// DECIMAL(10, 2) has length 12 and precision 10, and CHAR(5) has 5 for both. A floating type keeps
// its size as precision only, and may even say 0.
DeclaredType TreeBuilder::type(XoType code, int size, int scale) {
  if (size == kNotSet) return {code, 0, 0, kNotSet};
  if (size == 0 && !isFloating(code)) {
    failWithState("42000", formatted("The size of a %s is at least 1.", getSqlTypeName(code)));
  }
  if (!isDecimal(code)) return {code, isFloating(code) ? 0 : size, size, kNotSet};
  // Tested before the addition, which would overflow an int for sizes above 2147483645.
  if (size > INT_MAX - kDecimalExtraLength || scale > INT16_MAX) lexer.sql_yyerror("syntax error");
  return {code, size + kDecimalExtraLength, size, scale};
}

// Keeps the literal's text beside its value, since 1e3 can't be recovered from the double 1000.
SqlValExp* TreeBuilder::written(const Value& value, std::string_view text) {
  SqlValExp* node = exp(value);
  node->value->text = {tree, text};
  return node;
}

SqlValExp* TreeBuilder::integer(bool negative, const char16_t* digits) {
  std::string text = signedText(negative, digits);
  int64_t number = 0;
  const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
  text.resize(read.ptr - text.data());  // "1e" at the end of the statement
  // Reading goes over all the digits even when the number is too large, so the cut above loses
  // none of them. Such a number isn't zero, so a digit other than 0 is always found: -007 followed
  // by twenty more digits keeps its minus and starts at the 7.
  if (read.ec != std::errc()) {
    // Too large for a BIGINT: a NUMERIC, without its leading zeros.
    const std::string exact = text.substr(0, negative) + text.substr(text.find_first_not_of("-0"));
    return written(Value::ofText(exact, SQL_NUMERIC), text);
  }
  // Leading zeros count as characters: 0000000005 is an INTEGER, and with one more zero it is a
  // BIGINT.
  const bool small = text.size() <= kMaxIntegerCharacters && fitsInteger(number, SQL_INTEGER);
  return written(Value::ofInteger(number, small ? SQL_INTEGER : SQL_BIGINT), text);
}

// The locale's point is replaced before reading, so the kept text has a '.' too. A number too
// large for a double, such as 1e999, fails here and doesn't become infinity.
SqlValExp* TreeBuilder::decimal(bool negative, const char16_t* digits) {
  std::string text = signedText(negative, digits);
  std::ranges::replace(text, options_.decimalPoint, '.');
  const double number = parseDouble(text);
  if (!std::isfinite(number)) failOutOfRange();
  return written(Value::ofDouble(number), text);
}

SqlValExp* TreeBuilder::string(std::u16string_view text) {
  const std::string narrow = platform::toUtf8(text);
  // Half a surrogate pair has no UTF-8.
  if (narrow.size() != text.size() && platform::toUtf16(narrow) != text) {
    TRACE(TM_INFORMATION, "String literal has Unicode data");
    return exp(Value::ofText(text));
  }
  TRACE(TM_INFORMATION, "String literal has MultiByte data of length:%d", narrow.size());
  return exp(Value::ofText(narrow));
}

SqlValExp* TreeBuilder::dateTime(XoType type, const char16_t* text) {
  const std::string narrow = platform::toUtf8(text);
  Arena arena;
  Value value;
  if (const Conversion outcome = convertText(narrow, type, arena, value);
      outcome != Conversion::Done) {
    // When recordCause() has reported the outcome, the parse ends without a second message.
    // Otherwise, as for {d 'never'}, the general one is used.
    if (recordCause(outcome)) throw Failure{};
    fail(Message::InvalidDateTimeLiteral);
  }
  return written(value, narrow);
}

// Sign and text are still missing here; interval() adds them.
SqlInterval* TreeBuilder::intervalFields(IntervalField leading, IntervalField trailing) {
  return tree.make<SqlInterval>(SqlInterval{.leading = leading, .trailing = trailing});
}

// A text that doesn't fit the fields is validation's to refuse: the message depends on the place.
SqlValExp* TreeBuilder::interval(bool negative, const char16_t* text, SqlInterval& fields) {
  if (std::u16string_view(text).size() > kMaxIntervalText) fail(Message::IdentifierTooLong);
  SqlValExp* node = exp(SqlValType::kInterval);
  fields.text = node->value->text = {tree, platform::toUtf8(text)};
  fields.negative = negative;
  // Sees nothing but the fields, so text and sign must be in them by now.
  validateIntervalLiteral(fields);
  node->value->value = Value::ofInterval(&fields);
  return node;
}

}  // namespace engine
