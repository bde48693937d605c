/*
 * Judges which parts of a statement can go into the text for one database and mean the same there
 * as in the engine. A condition enters at isPushdownCondition, which asks isDecided,
 * mergesSubquery and isWritten about its sides; these work down through calls, CASE, arithmetic
 * and subqueries by canWrite. The answers depend on tables_ and depth_, which Inside changes while
 * a subquery is judged. What the dialect can do decides many of the cases. A refusal is no error:
 * it just says that the part can't be sent as it stands.
 */
#include "engine/distributed/target.h"

#include "engine/base/strings.h"
#include "engine/base/trace.h"
#include "engine/distributed/translation.h"
#include "engine/eval/comparison.h"
#include "engine/eval/evaluator.h"
#include "engine/tree/chains.h"
#include "engine/tree/rebuild.h"

namespace engine {
namespace {

// Databases limit the depth of an expression.
constexpr size_t kLongestArithmetic = 40;
// Behind ANY and ALL each value gets one.
constexpr size_t kMostComparisons = 200;
// The values of a list may take this share of a text, each with some characters around it.
constexpr size_t kSharesOfText = 4, kCharactersAroundValue = 12;

// SQL_BIT stays out because its comparisons depend on the dialect, which canGroupBy and isWritten
// ask through isBoolean.
constexpr bool isWhole(XoType type) { return isInteger(type) && type != SQL_BIT; }
constexpr bool isDouble(XoType type) { return type == SQL_DOUBLE || type == SQL_FLOAT; }

bool isComparable(const SqlColNode& column) { return column.operatorSupport & kOpEqual; }

// MAX(b.x) has a column too, so having one isn't enough: the set functions must be ruled out as
// well.
bool isPlainColumn(const SqlValExp& exp) { return exp.column() && !exp.setFunctions; }

bool isSameColumn(const SqlValExp& a, const SqlValExp& b) {
  return a.evalClass == EvalClass::kColumn && b.evalClass == EvalClass::kColumn &&
         a.column()->table == b.column()->table &&
         a.column()->columnNumber == b.column()->columnNumber;
}

// Compares by value, so that 0.0 is as much a zero as 0. A column or a computed divisor fails,
// since its value isn't known while the text is being judged.
bool isNonZeroLiteral(const SqlValExp& exp) {
  return exp.holds(SqlValType::kLiteral) && isNumber(exp.value->value.type) &&
         compareValues(exp.value->value, Value::ofInteger(0)) != 0;
}

bool isIn(std::u16string_view database, const SqlTableNode& table) {
  return table.location && platform::equalsIgnoreCase(table.location->database, database);
}

// An empty list, or a first table without a location, gives false before anything is read from it.
// decideMerge relies on this when it takes the front table afterwards.
bool isInOneDatabase(const SqlTableList& tables) {
  return !tables.empty() && tables.front()->location &&
         std::ranges::all_of(tables, [&](const SqlTableNode* table) {
           return isIn(tables.front()->location->database, *table);
         });
}

// The place of the argument that must be a keyword; kNotSet if there is none.
int keywordPlace(const SqlScalarCall& call) {
  for (const char* name : {"DATEADD", "DATEDIFF", "TIMESTAMPADD", "TIMESTAMPDIFF"}) {
    if (sameName(call.name, name)) return 0;
  }
  return sameName(call.name, "CONVERT") ? 1 : kNotSet;
}

// Takes DAY as well as SQL_TSI_DAY. The words are matched in capitals, so the caller has to
// convert the word first, as keywordArgument does.
bool isIntervalWord(std::string_view word) {
  constexpr std::string_view kPrefix = "SQL_TSI_";
  constexpr std::string_view kWords[] = {"FRAC_SECOND", "MILLISECOND", "SECOND", "MINUTE",  "HOUR",
                                         "DAY",         "WEEK",        "MONTH",  "QUARTER", "YEAR"};
  if (word.starts_with(kPrefix)) word.remove_prefix(kPrefix.size());
  return std::ranges::count(kWords, word);
}

}  // namespace

// Gives the keyword in capitals, or an empty string if the call has none at that place or it isn't
// a known literal. An interval keeps its prefix, because isIntervalWord shortens just its own
// view: 'sql_tsi_day' in DATEADD becomes SQL_TSI_DAY. A CONVERT with other than two arguments
// gives an empty string.
std::string keywordArgument(const SqlScalarCall& call, int place) {
  if (place != keywordPlace(call) || place >= call.arguments.size()) return {};
  const SqlValExp& argument = *call.arguments[place];
  if (!argument.holds(SqlValType::kLiteral)) return {};
  std::string word = platform::toUpper(displayText(argument.value->value));
  const bool known = place == 0
                         ? isIntervalWord(word)
                         : call.arguments.size() == 2 && getSqlTypeCode(word) != XO_TYPE_NONE;
  return known ? word : std::string();
}

// A key may stand for a select item by its place, counted from 0. With three items, place 2 gives
// the last one, while place 3 or kNotSet leaves the key as it is. The result is a reference into
// the query, not a copy.
SqlValExp& meaningOf(SqlValExp& key, const SqlStmtNode& query) {
  const int place = isPlainColumn(key) ? key.column()->resultPosition : kNotSet;
  const bool isByPlace = place >= 0 && place < query.selectList.size();  // or it isn't valid
  return isByPlace ? *query.selectList[place] : key;
}

// HAVING or a set function makes one group of all rows even without GROUP BY, so these count too.
bool isGrouped(SqlStmtNode& query) {
  return !query.groupBy.empty() || query.having || hasSetFunction(&query.selectList) ||
         hasSetFunction(&query.orderBy);
}

// ---- The tables of the text

Target::Target(SqlStmtNode& query, int first)
    : query_(query),
      first_(first),
      database_(connection().connectedDatabase(query.tables[first]->location->database)),
      tables_{query.tables[first]} {}

Target::Inside::Inside(Target& target, const SqlStmtNode& subquery)
    : target_(target), outerCount_(target.tables_.size()) {
  // The subquery's tables go to the end, so that the destructor can drop them by cutting tables_
  // back to outerCount_. Nested instances must therefore end in the reverse order of their start.
  // While one lives, isOwn accepts the columns of these tables.
  target.tables_.insert(target.tables_.end(), subquery.tables.begin(), subquery.tables.end());
  ++target.depth_;
}

Target::Inside::~Inside() {
  target_.tables_.resize(outerCount_);
  --target_.depth_;
}

FunctionSupport Target::functionSupport(std::string_view name) const {
  TRACE(TM_CALL, "damdqp_check_scalar_func() called.");
  return connection().coordinator().check_scalar_func(name, database_.name);
}

bool Target::holds(const SqlTableNode& table) const { return isIn(database_.name, table); }

// Compares the nodes and not the names, so that two uses of one table in a self-join are different
// tables here.
bool Target::isOwn(const SqlColNode& column) const {
  return std::ranges::count(tables_, column.table);
}

bool Target::isEarlier(const SqlColNode& column) const {
  return std::count(query_.tables.begin(), query_.tables.begin() + first_, column.table);
}

bool Target::readsEarlierTable(SqlNode* root) const {
  return std::ranges::any_of(nodesOf<SqlColNode>(root),
                             [&](const SqlColNode* column) { return isEarlier(*column); });
}

// ---- Expressions

bool Target::isFixed(SqlValExp& exp) const {
  // Fixed means that the engine can have the value before the text is written, and a single part
  // that isn't fixed spoils the whole. With a as an earlier table, `a.k + 1` is fixed at depth 0,
  // where a text can be written for one row of a. Within a subquery the same expression isn't.
  return std::ranges::all_of(nodesOf<SqlValExp>(&exp, Reach::kOwnStatement), [&](SqlValExp* part) {
    if (part->setFunctions) return false;
    if (part->call) return part->call->constant;
    if (part->query()) return !part->query()->isCorrelated();
    const SqlColNode* column = part->column();
    if (!column) return true;
    // The text can be written for one row of the earlier tables, but not within its subqueries.
    if (isEarlier(*column)) return depth_ == 0;
    // Of a query further out, whose row stands still while this one runs.
    return column->isCorrelated() && column->outerStmt != &query_ && !isOwn(*column);
  });
}

// Whether the expression itself goes into the text, rather than its value. A literal 5 is fixed
// and has no call or subquery, so the answer is false and callers let it pass through isFixed
// instead. A fixed expression with a call is written if the database can take both that call and
// the whole.
bool Target::isWritten(SqlValExp& exp) {
  const auto forDatabase = [&](SqlValExp* part) {
    return (part->call || part->query()) && canWrite(*part);
  };
  return (!isFixed(exp) ||
          std::ranges::any_of(nodesOf<SqlValExp>(&exp, Reach::kOwnStatement), forDatabase)) &&
         canWrite(exp);
}

bool Target::canWrite(SqlValExp& exp) {
  if (exp.negated) return false;
  return exp.setFunctions ? canWriteSetFunction(exp) : canWriteOperand(exp);
}

// The expression without its set function.
bool Target::canWriteOperand(SqlValExp& exp) {
  if (exp.call) return canWriteCall(*exp.call);
  if (exp.caseExp) return canWriteCase(exp);
  if (exp.isArithmetic()) return canWriteArithmetic(exp);
  if (SqlStmtNode* subquery = exp.query()) {
    if (!subquery->isQuery()) return false;
    // A second row must be an error, as it is here; some databases would just take the first.
    const bool hasOneRow = subquery->groupBy.empty() && hasSetFunction(&subquery->selectList);
    return (hasOneRow || dialect().refusesSecondRow) && canMerge(*subquery, true);
  }
  // What is left must be an ordinary column of the text's tables. A literal or a parameter has no
  // column and is refused here, although callers may still accept it as fixed.
  const SqlColNode* column = exp.column();
  return column && isOwn(*column) && isComparable(*column) && !isTranslated(column) &&
         column->arrayIndex == kNotSet && column->elementText.empty();
}

bool Target::canWriteSetFunction(SqlValExp& exp) {
  // COUNT(*) reads no operand, so nothing about the expression can stand in its way.
  if (exp.setFunctions & kSetCountAll) return true;
  const XoType type = exp.operandType;
  // DISTINCT compares what has been rounded, and our own driver refuses a ROUND around a sum.
  const bool isRoundedAfter = !(exp.setFunctions & kSetDistinct) && !dialect().isOurs;
  if (SqlValExp operand = operandOf(exp); !isRoundedAfter && isToRound(operand)) return false;
  // COUNT of a column just tells NULL from the rest, so even a column whose values can't be
  // compared or are translated will do, as long as it is one of the text's own.
  if (exp.setFunctions == kSetCount && exp.column()) return isOwn(*exp.column());
  // Counting distinct values tells them apart as GROUP BY does, so the operand has to pass the
  // same test.
  if (exp.setFunctions == (kSetCount | kSetDistinct)) {
    SqlValExp operand = operandOf(exp);
    return canGroupBy(operand);
  }
  // canWriteOperand refuses literals, so one in SUM(1) is let through here. It must be whole, as
  // other literals may get a different type in the database.
  const bool wholeLiteral = exp.holds(SqlValType::kLiteral) && isWhole(type);
  if (!wholeLiteral && !(canWriteOperand(exp) && comparesAs(type, type))) return false;
  // The least text is the first by its characters.
  if (exp.setFunctions & (kSetMin | kSetMax) && exp.column() &&
      exp.column()->traits & kCompareIgnoresCase)
    return false;
  // The places of an exact average, and the precision in which REALs are added, vary by database.
  if (exp.setFunctions & kSetAvg) return isDouble(type) || isAverageToRound(exp);
  return !(exp.setFunctions & kSetSum) || type != SQL_REAL;
}

bool Target::isAverageToRound(const SqlValExp& exp) const {
  return exp.setFunctions & kSetAvg && exp.operandType == SQL_NUMERIC && exp.resultType.scale > 0 &&
         !dialect().averageFactor.empty();
}

bool Target::isToRound(SqlValExp& exp) const {
  return isAverageToRound(exp) || (exp.isArithmetic() && isDecimal(exp.resultType.code) &&
                                   exp.operandPlaces != kNotSet && losesDigits(exp));
}

// AVG of whole numbers is refused by canWriteSetFunction, as its type is neither a double nor
// SQL_NUMERIC. A caller has to ask for this case separately. It tests the operand without its set
// function, since canWrite would lead back to that refusal.
bool Target::isAverageToCut(SqlValExp& exp) {
  const XoType type = exp.operandType;
  return exp.setFunctions & kSetAvg && isWhole(type) && type != SQL_BIGINT &&
         dialect().averagesIntegers && canWriteOperand(exp);
}

bool Target::canWriteArithmetic(SqlValExp& exp) {
  if (arithmeticChain(&exp).size() > kLongestArithmetic) return false;
  const XoType type = exp.operandType;
  const bool divides = exp.type == SqlExpType::kDiv;
  // `b.x / 2` passes everywhere, but `b.x / b.y` needs a database that makes an error of a zero
  // divisor.
  if (divides && !dialect().refusesZeroDivisor && !isNonZeroLiteral(*exp.right)) return false;
  bool inFloatingPoint = false;
  for (SqlValExp* operand : {exp.left, exp.right}) {
    const XoType own = operand->resultType.code;
    // A decimal calculation also takes a fixed operand of another type, because its value is known
    // ahead. The test of isNumber on the next line is still needed, as a fixed operand could be a
    // text.
    const bool fits = isWhole(own) || (isDouble(type) && isDouble(own)) ||
                      (isDecimal(type) && (isDecimal(own) || isFixed(*operand)));
    if (!fits || !isNumber(own) || !canSend(*operand)) return false;
    // To most databases 1.5 is a decimal.
    inFloatingPoint |= isDouble(own) && !operand->isExact && !isFixed(*operand);
  }
  // Where the engine calculates in doubles, one operand must make the database do so too. A DOUBLE
  // column times 1.5 does. An INTEGER column times 1.5 doesn't: the fixed 1.5 isn't counted, since
  // the database may read it as a decimal. Decimal division is refused outright.
  if (isWhole(type)) return !divides || dialect().dividesIntegers;
  if (isDouble(type)) return inFloatingPoint && (!divides || dialect().hasStrictTypes);
  return isDecimal(type) && !divides && dialect().hasStrictTypes;
}

bool Target::canWriteCall(SqlScalarCall& call) {
  if (!functionSupport(call.name).valid) return false;
  if (sameName(call.name, "CAST") && !getSqlTypeName(call.resultType)) return false;
  const int keyword = keywordPlace(call);
  // The keyword is part of the syntax and not a value, so it must be a literal that is known while
  // the text is written.
  if (keyword != kNotSet && keywordArgument(call, keyword).empty()) {
    // No error: the engine computes the call itself.
    TRACE(TM_INFORMATION, "dam_format_scalar_%s() Scalar argument not in expected format",
          keyword == 0 ? "dateadd" : "convert");
    return false;
  }
  return !call.arguments.find([&](SqlValExp* argument) {
    if (isTranslated(argument->column()))
      TRACE(TM_INFORMATION, "Found Translated column in Scalar function argument ");
    return isBinary(argument->resultType.code) || !canSend(*argument);
  });
}

bool Target::canWriteCase(SqlValExp& exp) {
  // A fixed part is computed ahead, also in a branch that is never taken, so none may fail.
  for (SqlValExp* part : nodesOf<SqlValExp>(&exp, Reach::kOwnStatement)) {
    // Take `CASE WHEN b.x = 0 THEN 0 ELSE 10 / a.k END` with a as an earlier table. At depth 0 the
    // division is fixed, so it would be computed before the text is sent, and a zero in a.k would
    // fail even for rows that take the first branch.
    const bool mayFail = part->call || part->query() || part->type == SqlExpType::kDiv;
    if (mayFail && part != &exp && isFixed(*part) && !(part->value && canWrite(*part)))
      return false;
  }
  const XoType type = exp.operandType;
  // There are three families: decimals, whole numbers and texts that aren't long. Results of
  // another type, such as SQL_DOUBLE or SQL_DATE, belong to none, so a CASE that gives them is
  // refused unless its values are NULL.
  const auto isOfFamily = [&](const SqlValExp& value, XoType family) {
    const XoType own = value.resultType.code;
    if (isDecimal(family)) return dialect().hasStrictTypes && (isDecimal(own) || isWhole(own));
    return isWhole(family) ? isWhole(own) : isText(family) && isText(own) && !isLong(own);
  };
  const auto fits = [&](SqlValExp* value, XoType family) {
    return !value || value->holds(SqlValType::kNull) ||
           (isOfFamily(*value, family) && canSend(*value));
  };
  // Of a text that ignores case and another one, a database may make either.
  const bool isInAnyCase = comparisonFlags(statement().connection, {&exp}) & kCompareIgnoresCase;
  const auto canGive = [&](SqlValExp* value) {
    return fits(value, type) && (!value || !isInAnyCase || ignoresCase(*value));
  };
  const SqlCase& node = *exp.caseExp;
  const XoType matched = node.operand ? node.operand->resultType.code : XO_TYPE_NONE;
  if (node.operand && !isWritten(*node.operand)) return false;
  // An absent operand or ELSE is null, which fits() accepts. With an operand, each WHEN value must
  // also be compared with it in the same way as to case.
  return fits(node.operand, matched) && canGive(node.otherwise) &&
         !node.whens.find([&](SqlCaseWhen* when) {
           return !fits(when->match, matched) ||
                  (node.operand && !heedsCaseAlike(*node.operand, *when->match)) ||
                  !canWrite(when->condition) || !canGive(when->result);
         });
}

// ---- Conditions

// Whether the database compares a value of `type` as the engine does after making it a
// `comparison`.
bool Target::comparesAs(XoType type, XoType comparison) const {
  // The order of the arguments matters: an INTEGER compares as a decimal, but a decimal doesn't
  // compare as an INTEGER. For doubles, the BIGINT 9007199254740993 would become 9007199254740992
  // in the engine and equal a value that an exact comparison tells apart from it.
  if (isText(comparison)) return isText(type) && !isLong(type);
  if (isWhole(comparison)) return isWhole(type);
  if (isDecimal(comparison)) return isWhole(type) || isDecimal(type);
  // A BIGINT loses digits when the engine makes it a double.
  if (isDouble(comparison))
    return isDouble(type) || (isWhole(type) && (type != SQL_BIGINT || dialect().makesDoubles));
  if (type != comparison) return false;
  return type == SQL_REAL || type == SQL_DATE || (isDateTime(type) && dialect().hasStrictTypes);
}

// Whether case doesn't count for the operand in its database, or the engine gives its value.
bool Target::ignoresCase(SqlValExp& exp) {
  return comparisonFlags(statement().connection, {&exp}) & kCompareIgnoresCase ||
         (isFixed(exp) && !isWritten(exp));
}

// Whether the database heeds case in a comparison of the two as the engine does.
bool Target::heedsCaseAlike(SqlValExp& a, SqlValExp& b) {
  // If case counts for the pair there is nothing to check. If it doesn't, one side that ignores
  // case isn't enough, since the database might go by the other.
  return !(comparisonFlags(statement().connection, {&a, &b}) & kCompareIgnoresCase) ||
         (ignoresCase(a) && ignoresCase(b));
}

// What a database takes for the order of texts whose case doesn't count is its own.
bool Target::tellsTextsApart(const SqlCond& cond) {
  if (!isText(cond.compareType) || cond.op & (kOpIsNull | kOpLike)) return true;
  const DamConn& connection = statement().connection;
  if (comparisonFlags(connection, cond) & kCompareIgnoresCase)
    return !(cond.op & kOpOrder) && ignoresCase(*cond.left) &&
           (rangeOf(cond) || ignoresCase(*cond.right));
  // Only what equals a value can be sought by another one, as SqlWriter::forComparison makes it.
  const auto dropsBlanks = [&](const SqlValExp* side) {
    return engine::dropsBlanks(connection, cond, side);
  };
  // The operators are bits, so NOT and the order operators have to be ruled out besides asking for
  // = or IN. An equality with a fixed right side may go even if blanks are dropped; for other
  // comparisons no side may drop them.
  return (cond.op & (kOpEqual | kOpIn) && !(cond.op & (kOpNot | kOpOrder)) &&
          isFixed(*cond.right)) ||
         std::ranges::none_of(std::array{cond.left, cond.right, cond.third}, dropsBlanks);
}

bool Target::canGroupBy(SqlValExp& exp) {
  const XoType type = exp.resultType.code;
  if (isBoolean(exp)) return dialect().comparesBooleans;
  if (hasUnknownType(exp))
    return isText(type) && !isTranslated(exp.column()) && !dialect().textType.empty() &&
           !dialect().storesAnything;
  // A fixed key is refused, as it has no values to group by. canGroup accepts fixed items of a
  // DISTINCT list before it asks here, because they are the same in each row.
  return !isFixed(exp) && comparesAs(type, type) && canWrite(exp);
}

bool Target::hasUnknownType(const SqlValExp& exp) const {
  return isPlainColumn(exp) && isOwn(*exp.column()) && !isComparable(*exp.column());
}

bool Target::isUuid(const SqlValExp& exp) const {
  return !dialect().textType.empty() && hasUnknownType(exp) && exp.column()->traits & kColumnIsUuid;
}

bool Target::isMoney(const SqlColNode& column) const {
  return dialect().hasMoney && column.traits & kColumnIsMoney;
}

bool Target::isBoolean(const SqlValExp& exp) const {
  return isPlainColumn(exp) && isOwn(*exp.column()) && isComparable(*exp.column()) &&
         exp.resultType.code == SQL_BIT;
}

// In a condition more can be written than alone: a column of unknown type by its text, and a
// translated one by its codes. Both ways depend on the operator and on the other sides, which is
// why the condition is needed.
bool Target::isWritten(SqlValExp& operand, const SqlCond& cond) {
  const bool ownColumn = isPlainColumn(operand) && isOwn(*operand.column());
  // The date N/A of SQLite's is not NULL, nor a date.
  const bool mayBeLoose = hasUnknownType(operand) && (isDateTime(operand.resultType.code) ||
                                                      operand.resultType.code == SQL_BIT);
  // IS NULL doesn't read the value, so the type of an own column hardly matters. A loose one is
  // left to isWritten, which refuses columns that can't be compared.
  if (cond.op & kOpIsNull) return (ownColumn && !mayBeLoose) || isWritten(operand);
  if (isBoolean(operand) && isInteger(cond.compareType)) return dialect().comparesBooleans;
  // Stricter than isFixed, which also accepts a column of an earlier table.
  const auto isConstant = [&](SqlValExp* other) {
    return !other || (isFixed(*other) && nodesOf<SqlColNode>(other).empty());
  };
  // To such a database, too, a date beside NOW() is its midnight.
  const bool isDateBesideTime = &operand == cond.left && operand.resultType.code == SQL_DATE &&
                                cond.compareType == SQL_TIMESTAMP && !rangeOf(cond) &&
                                dialect().hasStrictTypes && isConstant(cond.right) &&
                                isConstant(cond.third);
  if (!isDateBesideTime && !comparesAs(operand.resultType.code, cond.compareType)) return false;
  if (hasUnknownType(operand)) {
    // These are equal if their texts are.
    if (isUuid(*cond.left) && (cond.op == kOpEqual ? isUuid(*cond.right) || isFixed(*cond.right)
                                                   : cond.op == kOpIn && rangeOf(cond))) {
      return true;
    }
    // Of other types a text that is written otherwise would also differ from an equal value, which
    // no change is to hit.
    const bool isEnum = operand.column()->traits & kColumnIsEnum;
    // Without its NOT bit, `<>` or NOT IN is judged like = or IN. In an UPDATE or DELETE the bit
    // stays unless the column is an enum, so op equals neither kOpEqual nor kOpIn and the
    // condition is refused.
    const uint32_t op = isEnum || query_.type == DAM_SELECT ? cond.op & ~kOpNot : cond.op;
    return &operand == cond.left && !dialect().textType.empty() && isText(cond.compareType) &&
           (op == kOpEqual || op == kOpIn) && (isConstant(cond.right) || rangeOf(cond));
  }
  if (!ownColumn || !isTranslated(operand.column())) return isWritten(operand);

  // Codes are compared with values that can be translated while the text is written.
  const auto isTranslatable = [&](SqlValExp* other) {
    // A value from an earlier table's column can be translated for = alone, and a subquery for no
    // operator.
    return !other || (isFixed(*other) && nodesOf<SqlStmtNode>(other).empty() &&
                      (nodesOf<SqlColNode>(other).empty() || cond.op == kOpEqual));
  };
  return &operand == cond.left && !(cond.op & kOpLike) && isTranslatable(cond.right) &&
         isTranslatable(cond.third);
}

bool Target::mergesSubquery(const SqlCond& cond) {
  if (cond.op & (kOpExists | kOpUnique)) {
    // EXISTS just asks whether there is a row, so the select list needn't be writable; UNIQUE
    // compares the rows and needs it.
    const bool unique = cond.op & kOpUnique;
    return (!unique || functionSupport("UNIQUE").valid) && canMerge(*cond.left->query(), unique);
  }
  SqlStmtNode* range = rangeOf(cond);
  // A plain list of values is no subquery and gives false; isPushdownCondition then asks
  // canSendValues about it.
  if (!range || !range->isQuery() || !(cond.op & kOpIn || dialect().hasQuantifiers)) return false;
  // It may select texts beside a UUID, and meanings beside codes.
  if (isUuid(*cond.left) || isTranslated(cond.left->column())) return false;
  // With seeksAsStored, a DECIMAL of scale 2 sought among nullable values of scale 4 is refused,
  // since the scales differ. Texts and whole numbers are exempt from this.
  const SqlTypeInfo &sought = cond.left->resultType, &found = range->selectList.front()->resultType;
  // For NOT IN, a column that may be NULL has its index searched in the same way as for a value.
  const bool mayBeMistaken = dialect().seeksAsStored && found.nullable &&
                             !isText(cond.compareType) && !isWhole(cond.compareType) &&
                             (sought.code != found.code || sought.scale != found.scale);
  return !mayBeMistaken && comparesAs(found.code, cond.compareType) &&
         heedsCaseAlike(*cond.left, *range->selectList.front()) && canMerge(*range, true);
}

// Whether the engine can settle the condition before the text is sent. With a as an earlier table,
// `a.k > 5` is decided at depth 0: both sides are fixed and neither is written. For a set, fixed
// operands are enough, but a subquery that the database can take over comes first and makes this
// false.
bool Target::isDecided(const SqlCond& cond) {
  if (mergesSubquery(cond)) return false;
  const bool hasSet = rangeOf(cond) || cond.op & (kOpExists | kOpUnique);
  for (SqlValExp* operand : {cond.left, cond.right, cond.third}) {
    if (!operand) continue;
    if (!isFixed(*operand) || (!hasSet && isWritten(*operand, cond))) return false;
  }
  return true;
}

// The condition must have a list or subquery, as rangeOf is read unchecked. The values are
// computed here to measure them. If a text may have 32000 characters, the values get 8000; at 8
// characters and 12 around each, 400 of them just fit. ANY and ALL have the limit on their number
// besides.
bool Target::canSendValues(const SqlCond& cond) {
  SqlStmtNode& list = *rangeOf(cond);
  if (list.isCorrelated()) return false;
  // The engine can't test the rows of a change.
  if (query_.type == DAM_UPDATE || query_.type == DAM_DELETE) return true;
  Evaluator& evaluator = *statement().evaluator;
  const Arena::Scope scope(evaluator.scratch());
  const std::span<const Value> values = evaluator.valuesOf(list, nullptr);
  if (!(cond.op & kOpIn) && values.size() > kMostComparisons) return false;
  size_t characters = 0;
  for (const Value& value : values) characters += value.length + kCharactersAroundValue;
  return characters <= maxTranslatedQueryLength(statement().connection) / kSharesOfText;
}

bool Target::isPushdownCondition(const SqlCond& cond) {
  // This comes first because a decided condition needs nothing from the database, so the dialect's
  // limits don't matter to it.
  if (isDecided(cond)) return true;
  if (cond.op & (kOpExists | kOpUnique)) return mergesSubquery(cond);
  if (readsTexts(cond) || !tellsTextsApart(cond)) return false;
  if (cond.op & kOpLike && !functionSupport("LIKE").valid) return false;
  const auto goes = [&](SqlValExp* operand) {
    return !operand || isFixed(*operand) || isWritten(*operand, cond);
  };
  if (!rangeOf(cond)) return goes(cond.left) && goes(cond.right) && goes(cond.third);
  if (mergesSubquery(cond)) return goes(cond.left);
  // Here a fixed left side isn't enough, unlike in the cases above: it has to be written itself.
  return isWritten(*cond.left, cond) && canSendValues(cond);
}

// Recognizes `b.k = 1 OR b.k = 2`, which can be written as one IN list. The alternatives must not
// be empty. They have to share the column and the type of comparison, or one list wouldn't compare
// them as they were.
bool Target::isInList(std::span<SqlLogicExp* const> alternatives) {
  const SqlCond* first = alternatives.front()->cond;
  // Some databases give the values of a list one type, in which a REAL is no longer itself.
  return first && first->compareType != SQL_REAL &&
         (!hasUnknownType(*first->left) || isUuid(*first->left)) &&
         isWritten(*first->left, *first) &&
         std::ranges::all_of(alternatives, [&](const SqlLogicExp* each) {
           return each->cond && each->cond->op == kOpEqual &&
                  each->cond->compareType == first->compareType &&
                  isSameColumn(*each->cond->left, *first->left) &&
                  each->cond->right->evalClass == EvalClass::kConstant &&
                  !each->cond->right->query();
         });
}

bool Target::isFoundByDouble(const SqlCond& cond) const {
  return dialect().storesAnything && cond.op == kOpEqual && isPlainColumn(*cond.left) &&
         cond.left->resultType.code == SQL_BIGINT && isFloating(cond.right->resultType.code);
}

bool Target::isFoundInAnyCase(const SqlCond& cond) const {
  const unsigned flags = comparisonFlags(statement().connection, cond);
  const SqlColNode* const column = cond.left->column();
  return cond.op == kOpEqual && isText(cond.compareType) && flags & kCompareIgnoresCase &&
         !dialect().name.empty() && isPlainColumn(*cond.left) && isComparable(*column) &&
         !isTranslated(column) && !(column->traits & kCompareIgnoresCase);
}

// `10 / b.x` may fail, `b.x / 2` can't. A fixed division isn't counted, as it doesn't depend on
// the rows the database reads.
bool Target::mayDivideByZero(const SqlCond& cond) const {
  const auto mayFail = [&](SqlValExp* part) {
    return part && std::ranges::any_of(nodesOf<SqlValExp>(part), [&](SqlValExp* each) {
             return each->type == SqlExpType::kDiv && !isFixed(*each) &&
                    !isNonZeroLiteral(*each->right);
           });
  };
  return mayFail(cond.left) || mayFail(cond.right) || mayFail(cond.third);
}

// One condition that can't go refuses the whole tree, also under AND, so a caller that wants to
// send some conjuncts has to ask for each. A tree without conditions passes.
bool Target::canWrite(SqlLogicExp* exp) {
  return std::ranges::all_of(nodesOf<SqlCond>(exp, Reach::kOwnStatement),
                             [&](const SqlCond* cond) { return isPushdownCondition(*cond); });
}

// An estimate made without writing the text. If 32000 characters are allowed, the limit is 8000:
// 666 value nodes count as 7992 and pass, 667 count as 8004 and are lengthy.
bool Target::isLengthy(SqlLogicExp* exp) const {
  return nodesOf<SqlValExp>(exp).size() * kCharactersAroundValue >
         maxTranslatedQueryLength(statement().connection) / kSharesOfText;
}

// Narrows the characters expected of the database by one step, to Latin-1 or, if some were lacking
// already, to ASCII. False means that ASCII was reached before and there is no narrower step.
bool Target::expectFewerCharacters() {
  constexpr char16_t kLastOfLatin1 = 0xFF, kLastOfAscii = 0x7F;
  if (lastCommonCharacter_ == kLastOfAscii) return false;
  lastCommonCharacter_ = lacksCharacters() ? kLastOfAscii : kLastOfLatin1;
  return true;
}

// é (U+00E9) is lacking only at the ASCII step, € (U+20AC) at both. Surrogates lie above either
// limit, so a character outside the basic plane counts as lacking too.
bool Target::mayLack(const Value& text) const {
  const auto isBeyond = [&](char16_t unit) { return unit > lastCommonCharacter_; };
  if (!lacksCharacters() || !isText(text.type) || text.isNull()) return false;
  return isWideText(text.type) ? std::ranges::any_of(text.wideText(), isBeyond)
                               : std::ranges::any_of(platform::toUtf16(text.text()), isBeyond);
}

// ---- Clauses and subqueries

bool Target::canGroup(SqlStmtNode& query) {
  // A key such as a select item's place is judged by the item it stands for.
  if (query.groupBy.find([&](SqlValExp* key) { return !canGroupBy(meaningOf(*key, query)); }))
    return false;
  // SQLite would tell the texts of 0.0, -0.0 and the integer 0 apart.
  const bool comparesTextsOfNumbers = !dialect().beforeFloating.empty();
  if (query.distinct && query.selectList.find([&](SqlValExp* item) {
        return (!isFixed(*item) && !canGroupBy(*item)) ||
               (comparesTextsOfNumbers && isFloating(item->resultType.code));
      })) {
    return false;
  }
  // Not every database makes one group of all rows for the sake of HAVING or ORDER BY alone.
  if (query.groupBy.empty() && isGrouped(query) && !hasSetFunction(&query.selectList)) return false;
  return !hasCorrelatedSubquery(query.having) && canWrite(query.having);
}

bool Target::canJoinOuter(const SqlTableNode& table) {
  if (readsEarlierTable(table.joinCondition) || !canWrite(table.joinCondition)) return false;
  if (database_.settings.iSqlSyntaxType != kJoinsInWhere) return true;
  // A condition is one of the join only if it has a "(+)".
  const auto isOfTable = [&](const SqlColNode* column) { return column->table == &table; };
  // With "(+)", take `c.k = b.k AND b.x = 1` as the condition for joining c. The second part has
  // no column of c to carry the sign, so it would filter the joined rows instead, and the join is
  // refused. An OR is refused as well, as it isn't a single condition.
  return std::ranges::all_of(conjunctsOf(table.joinCondition), [&](SqlLogicExp* conjunct) {
    return conjunct->cond && nodesOf<SqlStmtNode>(conjunct).empty() &&
           std::ranges::any_of(nodesOf<SqlColNode>(conjunct), isOfTable);
  });
}

// With `readsValues`, its select list matters.
bool Target::canMerge(SqlStmtNode& subquery, bool readsValues) {
  // Deciding can lead back here for an inner subquery and add entries to merges_, so `known` has
  // to stay valid across insertions. The key includes readsValues because the same subquery may
  // pass without its select list and fail with it.
  const auto [known, isNew] = merges_.try_emplace({&subquery, readsValues});
  if (isNew) known->second = decideMerge(subquery, readsValues);
  return known->second;
}

bool Target::decideMerge(SqlStmtNode& subquery, bool readsValues) {
  TRACE(TM_CALL, "damdqp_check_nested_subqueries() called.");
  const auto verdict = [](bool merged, const char* text) {
    TRACE(TM_DETAIL, "damdqp_check_nested_subqueries() %s", text);
    return merged;
  };
  if (!isInOneDatabase(subquery.tables))
    return verdict(false, "Nested query has tables from multiple DBs. Cannot be skipped.");
  if (!holds(*subquery.tables.front()))
    return verdict(false, "Main Query has tables from other DBs. Cannot be skipped.");

  // Must come before the checks below: without it the subquery's own columns would be foreign to
  // isOwn and be refused. It ends with the function, whatever the verdict.
  const Inside inside(*this, subquery);
  const auto cannotJoin = [&](SqlTableNode* table) {
    return table->joinType == SqlJoinType::kLeft ? !canJoinOuter(*table)
                                                 : !canWrite(table->joinCondition);
  };
  // A fixed item would be sent as a value, whose type the database might take differently, so just
  // whole numbers may stand in the select list.
  const auto cannotSelect = [&](SqlValExp* item) {
    return isFixed(*item) ? !isWhole(item->resultType.code) : !canWrite(*item);
  };
  // The tests stop at the first failure. A subquery with TOP or UNION stays with the engine. The
  // select list counts for a grouped subquery even under EXISTS, where it otherwise doesn't.
  const bool whole =
      subquery.type == DAM_SELECT && subquery.top == kNotSet && !subquery.nextUnion &&
      subquery.tables.size() <= kMostTablesInJoin && !subquery.tables.find(cannotJoin) &&
      canWrite(subquery.where) && canGroup(subquery) &&
      !((readsValues || isGrouped(subquery)) && subquery.selectList.find(cannotSelect));
  return verdict(whole,
                 whole ? "Subquery processing will be skipped and processed as part of main query."
                       : "Subquery has non-pushdown expressions. Cannot be skipped.");
}

}  // namespace engine
