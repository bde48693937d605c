// The values of expressions. Conditions are in conditions.cpp, calls in functions/.
#include "engine/eval/evaluator.h"

#include <atomic>
#include <cmath>

#include "engine/base/advice.h"
#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/eval/functions/call.h"
#include "engine/tree/print.h"
#include "engine/types/arithmetic.h"
#include "engine/types/date_time.h"
#include "engine/types/decimal.h"
#include "platform/scoped_value.h"
#include "platform/text.h"

namespace engine {
namespace {

// Evaluators draw their numbers from this counter, and the notes in the tree carry the number of
// the evaluator that wrote them. `noted` compares the two, so a note from another execution counts
// as absent and needs no clearing. Relaxed order is enough, because the numbers need only differ.
std::atomic<uint64_t> lastExecution;

// Whether the values of the expression are added up, which needs all their digits.
bool isAdded(const SqlValExp& e) { return e.setFunctions == kSetSum || e.setFunctions == kSetAvg; }

// The type of the expression before any set function is applied.
XoType ownType(const SqlValExp& e) { return e.setFunctions ? e.operandType : e.resultType.code; }

// The two enumerations list the four operations in the same order.
Arithmetic operationOf(const SqlValExp& e) {
  return static_cast<Arithmetic>(static_cast<int>(e.type) - static_cast<int>(SqlExpType::kVal));
}

constexpr const char* kAdviceToJoin = " CONCAT(a, b) joins a text and a number.";
constexpr const char* kAdviceToCast = " Write CAST(x AS NUMERIC(10, 2)) for a text such as 19.99.";

// By 2024-01-05 + 7 nobody means 2031.
void refuseDate(std::string_view text) {
  constexpr std::string_view kForm = "0000-00-00";
  const auto fits = [](char byte, char form) { return (byte == '-') == (form == '-'); };
  // Only the place of the hyphens in the first ten bytes is compared: '2024-01-05 10:00' fits,
  // since its fifth and eighth bytes are hyphens and the other eight are not. A return means that
  // the text isn't refused here, and the caller goes on to its general error.
  if (text.size() < kForm.size() ||
      !std::ranges::equal(text.substr(0, kForm.size()), kForm, fits) ||
      dateTimeTypeOf(text) == SQL_TIME)
    return;
  failWithState("22018", formatted("The text '%s' is a date, and no number. To add days, write "
                                   "DATEADD(day, 7, ...), or cast it to DATE.",
                                   text.substr(0, 30)));
}

}  // namespace

// A literal that already has the type comes back untouched. After a failed conversion the order
// matters: a date is refused first with its own message, then the text is recorded with the
// advice, unless the number was merely out of range, then the cause, and last the general failure
// is thrown.
Value operandAs(const Value& value, XoType type, Arena& arena, std::string_view advice) {
  if (value.type == type && value.isLiteral()) return value;
  Value converted;
  const Conversion outcome = convertOperand(flatten(value, arena), type, arena, converted);
  if (outcome == Conversion::Done) return converted;
  if (outcome == Conversion::NotANumber) refuseDate(displayText(value));
  if (isText(value.type) && outcome != Conversion::OutOfRange) recordText(value, type, {}, advice);
  recordCause(outcome);
  fail(Message::ExpressionConversion);
}

namespace {

// A missing row, a column without a slot and an empty slot differ only in what is traced. The
// caller's error is the same for the three and names the column.
[[noreturn, gnu::cold]] void failWithoutValue(const SqlColNode& column, const SqlRow* row,
                                              int slot) {
  if (!row) {
    TRACE(TM_ERROR, "dam_get_colval_in_row() Error: %s",
          column.isCorrelated() ? "Correlated row from parent statement is NULL. Cannot return "
                                  "value for correlated column"
                                : "NULL row handle passed. Cannot return value for column");
  } else {
    TRACE(TM_ERROR, "dam_get_colval_in_row(): %s for column :%s",
          slot == RowLayout::kNoSlot ? "Result row index value is not set"
                                     : "Row does not have the value",
          column.name);
  }
  fail(Message::IncompleteRow, column.name);
}

constexpr size_t kShownOfText = 60;

// A number of days, to the second: 0.083333 is meant to be two hours.
SqlInterval intervalOfDays(const Value& number, Arena& arena) {
  double days;
  if (isInteger(number.type)) {
    days = number.integer;
  } else if (isFloating(number.type)) {
    days = number.floating();
  } else if (number.type == SQL_CHAR || number.type == SQL_VARCHAR) {
    Value converted;
    if (convertForStoring(number, SQL_DOUBLE, arena, converted) != Conversion::Done) {
      failWithState("22018", formatted("The text '%s' is no number of days. CONCAT joins a date "
                                       "and a text.",
                                       platform::cutText(number.text(), kShownOfText)));
    }
    days = converted.floating();
  } else {
    fail(Message::IntervalConversion, number.type);
  }
  // Written as a negated comparison so that NaN fails too, since any comparison with NaN is false.
  // The bound also keeps the day count within the 32 bits of the interval's field.
  if (!(std::abs(days) < INT32_MAX)) fail(Message::DateArithmetic);
  // The sign is taken off before the split and kept apart in `negative`. So 0.083333 gives
  // 7199.97, rounded to 7200 seconds, which is two hours, and -1.5 gives one day and 43200
  // seconds, marked negative.
  const int64_t seconds = std::llround(std::abs(days) * kSecondsPerDay);
  return {.negative = days < 0,
          .day = static_cast<int32_t>(seconds / kSecondsPerDay),
          .second = static_cast<int32_t>(seconds % kSecondsPerDay),
          .leading = IntervalField::Day,
          .trailing = IntervalField::Second};
}

// A date plus or minus an interval, or a number that counts days.
Value moveDate(Arithmetic op, XoType type, Value left, Value right, Arena& arena) {
  auto isInterval = [](const Value& v) { return v.kind == ValueKind::Interval; };
  // Declared outside the block below because `number` is made from its address and the interval is
  // read further down, when the block has ended.
  SqlInterval days;
  if (!isInterval(left) && !isInterval(right)) {
    if (isDateTime(left.type) && isDateTime(right.type))
      refuse(Message::InvalidDateTimeExpression, "DATE - DATE");
    Value& number = isDateTime(left.type) ? right : left;
    days = intervalOfDays(number, arena);
    number = Value::ofInterval(&days);
  }
  // A number of days has become an interval by now, so at this point either both sides came as
  // intervals or the result isn't a date or time.
  if ((isInterval(left) && isInterval(right)) || !isDateTime(type)) {
    TRACE(TM_ERROR,
          "dam_evaluate_interval_val_exp() Invalid value types passed as arguments. "
          "LeftValType=%d, RightValType = %d",
          isInterval(left) ? SQL_VAL_INTERVAL : SQL_VAL_LITERAL,
          isInterval(right) ? SQL_VAL_INTERVAL : SQL_VAL_LITERAL);
    fail(Message::IntervalOperands);
  }
  if (op != Arithmetic::Add && op != Arithmetic::Subtract) fail(Message::IntervalOperator);
  // Addition works in either order, so 7 + date is turned into date + 7. Subtraction doesn't, and
  // 7 - date is refused before the swap. From here on `left` is the date and `right` the interval.
  if (isInterval(left)) {
    if (op == Arithmetic::Subtract) fail(Message::DateTimeSubtractedFromInterval);
    std::swap(left, right);
  }
  // To add hours or days to '2024-01-05 10:00:00' isn't meant to make a time or a date of it.
  left = convertUncut(left, type, arena);
  const SqlDateTime& start = *operandAs(left, type, arena).dateTime;
  return copyDateTime(arithtsm(start, type, *right.interval, op == Arithmetic::Subtract), type,
                      arena);
}

}  // namespace

// The new evaluator puts itself in front of the one that the statement had and remembers that in
// `previous_`, so that evaluators alive together form a list. `fetch_add` returns the count before
// the addition, hence the 1: the first evaluator gets number 1, not 0.
Evaluator::Evaluator(DamStmt& statement, Subqueries* subqueries)
    : statement_(statement),
      subqueries_(subqueries),
      previous_(std::exchange(statement.evaluator, this)),
      execution_(lastExecution.fetch_add(1, std::memory_order_relaxed) + 1),
      dumps_(verbose(kVerboseEvaluation)) {
  scratch_.allocate(1);  // every row's scope then begins inside the first block, not before it
}

Evaluator::~Evaluator() {
  // Evaluators need not end in the reverse order of their beginning.
  Evaluator** link = &statement_.evaluator;
  while (*link != this) link = &(*link)->previous_;
  *link = previous_;
}

Value Evaluator::evaluate(const SqlValExp& expression, const SqlRow* row) {
  if (!dumps_) [[likely]]
    return evaluateQuietly(expression, row);
  constexpr char kName[] = "dam_get_literal_val_of_val_exp";
  dump("%s(): Evaluating expression:\n%s\n", kName,
       printValueExpression(const_cast<SqlValExp*>(&expression)));
  const Value value = evaluateQuietly(expression, row);
  dump("%s(): Returns Value:\n%s\n", kName, printValue(value));
  return value;
}

Value Evaluator::evaluateQuietly(const SqlValExp& expression, const SqlRow* row) {
  // In a row that holds results the expression was computed earlier, and its slot is read instead
  // of computing it again. An empty slot there is an error and not a NULL.
  if (expression.resultSlot != kNotSet && row && row->flags & SqlRow::kHoldsResults) {
    const Value& result = row->read(expression.resultSlot);
    if (result.isEmpty()) {
      TRACE(TM_ERROR,
            "dam_get_literal_val_of_val_exp() Error getting result value:%d from result row",
            expression.resultSlot);
      fail(Message::ResultNotFound);
    }
    return result;
  }
  // A bare leaf is tested for before `isConstant`, so a literal is handed out as it stands, with
  // neither a note nor rounding.
  if (expression.type == SqlExpType::kVal) return compute(expression, row);
  if (isConstant(expression)) return constant(expression).value;
  const Value value = compute(expression, row);
  // The operand of SUM or AVG leaves unrounded. With two places, three amounts of 0.004 would
  // otherwise each become 0.00 and add up to 0.00, where the total of 0.012 rounds to 0.01.
  return isAdded(expression) ? value : finished(expression, value);
}

Value Evaluator::evaluateUnrounded(const SqlValExp& expression, const SqlRow* row) {
  const bool hasResult =
      expression.resultSlot != kNotSet && row && row->flags & SqlRow::kHoldsResults;
  // Columns, stored results and inexact expressions have no further digits to offer here, so
  // `evaluate` serves them. Everything below is exact and must bypass `finished`.
  if (!expression.isExact || expression.column() || hasResult) return evaluate(expression, row);
  if (!isConstant(expression) || expression.query()) return compute(expression, row);
  Constant& known = constant(expression);
  // Empty means not yet asked for. The expression is computed a second time, because `known.value`
  // has been through `finished` and may have lost places. The copy goes to `notes_`, since what
  // lies in scratch is gone once the caller's scope ends.
  if (known.unrounded.isEmpty()) {
    const Value value = asWritten(expression, compute(expression, nullptr), SQL_DECIMAL, scratch_);
    const std::optional<Decimal> exact = value.isLiteral() ? exactValue(value) : std::nullopt;
    known.unrounded = copyValue(exact ? unrounded(*exact, scratch_) : value, notes_);
  }
  return known.unrounded;
}

// From 12 places on, nobody has asked for the zeros at its end.
Value Evaluator::finished(const SqlValExp& expression, const Value& value) {
  if (!expression.isExact || !value.isLiteral()) return value;
  const XoType type = ownType(expression);
  // A floating value in a floating type needs no decimal form. Further down, a value that has no
  // exact decimal is merely converted to the type, and the rest is written with the expression's
  // places and the connection's rounding.
  if (isFloating(value.type) && isFloating(type)) return value;
  const std::optional<Decimal> number = exactValue(value);
  if (!number) return operandAs(value, type, scratch_);
  if (isFloating(type)) return Value::ofDouble(number->toDouble(), type);
  const DecimalForm form{expression.operandPlaces, roundingOfResults(statement_.connection)};
  return form.write(*number, type, scratch_);
}

void Evaluator::precompute(const SqlValExp& expression) {
  if (expression.call) {
    TRACE(TM_INFORMATION,
          "dam_evaluate_simple_exp() Constant Scalar function:%s is being pre-evaluated",
          expression.call->name);
  }
  // The scope may throw away all that is computed here, because `constant` has copied the result
  // into `notes_` by then. The flag only keeps `constant` from tracing that the function was not
  // computed beforehand.
  const Arena::Scope scope(scratch_);
  const platform::ScopedValue precomputing(precomputing_, true);
  evaluate(expression, nullptr);
}

Evaluator::Constant& Evaluator::constant(const SqlValExp& expression) {
  if (auto* known = noted<Constant>(expression.note)) return *known;
  if (expression.call && !precomputing_) {
    TRACE(TM_INFORMATION,
          "dam_get_literal_val_of_val_exp() Value of scalar function:%s was not pre-computed",
          expression.call->name);
  }
  // There is no row for a constant, hence the null. The other two members stay empty until
  // `constantAs` and `evaluateUnrounded` need them. If computing throws, nothing is noted, and the
  // next use computes anew.
  const Value value = copyValue(finished(expression, compute(expression, nullptr)), notes_);
  return *note(expression.note, notes_.make<Constant>(Constant{value, {}, {}}));
}

const Value* Evaluator::constantAs(const SqlValExp& expression, XoType type) {
  if (!isConstant(expression)) return nullptr;
  Constant& known = constant(expression);
  // There is room for one converted form, that of the type asked for first. If a constant was
  // first wanted as an integer and later as a double, the second request gets null, and the caller
  // must convert for itself. A conversion that fails isn't noted either.
  if (known.converted.isEmpty()) {
    Value converted;
    const Value value = asWritten(expression, known.value, type, scratch_);
    if (convertOperand(value, type, scratch_, converted) != Conversion::Done) return nullptr;
    known.converted = copyValue(flatten(converted, scratch_), notes_);
  }
  return known.converted.type == type ? &known.converted : nullptr;
}

Value Evaluator::compute(const SqlValExp& expression, const SqlRow* row) {
  Value value;
  switch (expression.type) {
    case SqlExpType::kVal:
      value = expression.value->type == SqlValType::kNull ? Value::null(ownType(expression))
                                                          : readLeaf(*expression.value, row);
      break;
    case SqlExpType::kScalar:
      value = Call::run(*this, *expression.call, row, expression.isExact);
      break;
    case SqlExpType::kCase: value = choose(expression, row); break;
    default: value = computeChain(expression, row);
  }
  // The sign belongs to the whole node and is applied after its operation. That is why
  // `computeChain` doesn't walk through a negated node but leaves it to be evaluated as an
  // operand.
  return expression.negated ? negate(value, scratch_) : value;
}

// a + b - c + ... leans left and may be thousands deep, so it is walked in a loop.
Value Evaluator::computeChain(const SqlValExp& expression, const SqlRow* row) {
  auto continuesChain = [&](const SqlValExp& e) {
    // The constant start of a chain, as 1 + 2 in 1 + 2 + a, is left to `evaluate`, which remembers
    // it.
    return e.isArithmetic() && !e.negated && !e.setFunctions &&
           isConstant(e) == isConstant(expression);
  };
  size_t length = 1;
  for (const SqlValExp* e = expression.left; continuesChain(*e); e = e->left) ++length;
  // The chain is stored from the outside in: for a + b - c, entry 0 is the subtraction and entry 1
  // the addition. It is then worked from the end, starting with a, adding b and taking away c.
  // Being in scratch, it costs no stack for long chains.
  auto** chain = scratch_.allocateArray<const SqlValExp*>(length);
  chain[0] = &expression;
  for (size_t i = 1; i < length; ++i) chain[i] = chain[i - 1]->left;

  const auto operand = [&](const SqlValExp& operation, const SqlValExp& side) {
    return operation.isExact ? evaluateUnrounded(side, row) : evaluate(side, row);
  };
  Value value = operand(*chain[length - 1], *chain[length - 1]->left);
  while (length--) {
    const SqlValExp& operation = *chain[length];
    const Value right = operand(operation, *operation.right);
    value = operation.isExact ? combineExactly(operation, value, right)
                              : combine(operation, value, right);
    // `length` is already the index of the current operation, so nonzero means that another one
    // encloses it. An exact result stays unrounded while the next operation is exact too, and is
    // finished before an inexact one takes it, as `evaluate` would do for an operand.
    if (length && !chain[length - 1]->isExact) value = finished(operation, value);
  }
  return value;
}

Value Evaluator::combineExactly(const SqlValExp& operation, Value left, Value right) {
  const XoType type = ownType(operation);
  if (left.isNull() || right.isNull()) return Value::null(type);
  for (Value* const value : {&left, &right}) {
    if (!value->isLiteral() || isText(value->type))
      *value = operandAs(*value, type, scratch_,
                         operation.type == SqlExpType::kAdd ? kAdviceToJoin : "");
  }
  if (left.isNull() || right.isNull()) return Value::null(type);  // an empty text
  const std::optional<Decimal> a = exactValue(left), b = exactValue(right);
  if (a && b) {
    // The exact attempt may record errors before it throws. For a decimal type that failure is
    // final. For a floating type the list is cut back to this length and the operation is repeated
    // below in floating arithmetic, which also takes over when the exact result was cut short.
    const size_t known = errors().size();
    try {
      const Decimal number = engine::compute(operationOf(operation), *a, *b);
      if (isDecimal(type) || !number.isCutShort()) return unrounded(number, scratch_);
    } catch (const Failure&) {
      if (isDecimal(type)) throw;
      errors().resize(known);
    }
  }
  // A marker may bring 1E300 or NaN.
  for (auto [value, exact] : {std::pair(&left, a), {&right, b}})
    *value = exact ? Value::ofDouble(exact->toDouble()) : *value;
  return engine::compute(operationOf(operation), type, operandAs(left, type, scratch_),
                         operandAs(right, type, scratch_), scratch_);
}

Value Evaluator::combine(const SqlValExp& operation, Value left, Value right) {
  XoType type = ownType(operation);
  if (left.isNull() || right.isNull()) return Value::null(type);
  // Where the tree has no definite type for the operation, the values of this row decide it.
  if (!isScalar(type)) type = commonType(left.type, right.type);
  if (type == XO_TYPE_NONE) fail(Message::ExpressionConversion);
  // Dates and intervals leave here, before `prepare` would convert both sides to one common type.
  if (isDateTime(type) || left.kind == ValueKind::Interval || right.kind == ValueKind::Interval)
    return moveDate(operationOf(operation), type, left, right, scratch_);

  auto prepare = [&](const SqlValExp& operand, Value& value) {
    // If the operation is itself constant, `constant` notes its result, so its operands aren't
    // noted in converted form as well.
    if (value.type == type && value.isLiteral()) return;
    // A constant beside a column is converted once, and not for every row.
    const Value* known = isConstant(operation) ? nullptr : constantAs(operand, type);
    // The advice depends on the operation and the type: a text that fails in an addition brings up
    // CONCAT, and one that fails in another integer operation, such as '19.99' * 2, brings up
    // CAST.
    value = known ? *known
                  : operandAs(asWritten(operand, value, type, scratch_), type, scratch_,
                              operation.type == SqlExpType::kAdd ? kAdviceToJoin
                              : isInteger(type)                  ? kAdviceToCast
                                                                 : "");
  };
  prepare(*operation.left, left);
  prepare(*operation.right, right);
  if (left.isNull() || right.isNull()) return Value::null(type);  // an empty text
  const Value result = engine::compute(operationOf(operation), type, left, right, scratch_);
  if (isFloating(type) && result.floating() == 0 &&
      statement_.connection.hasOption(kConvertNegativeZero))
    return Value::ofDouble(0, type);  // -0 equals 0, and so becomes it
  return result;
}

Value Evaluator::choose(const SqlValExp& expression, const SqlRow* row) {
  const SqlCase& choice = *expression.caseExp;
  // The operand of CASE x WHEN is evaluated once, ahead of the search, and `matches` gets its
  // value for the WHENs. Without an operand each WHEN is decided by a condition of its own.
  const Value operand = choice.operand ? evaluate(*choice.operand, row) : Value{};
  const SqlCaseWhen* chosen = choice.whens.find([&](const SqlCaseWhen* when) {
    return choice.operand ? matches(*choice.operand, operand, *when, row)
                          : holds(when->condition, row);
  });

  const XoType type = choice.isStored ? XO_TYPE_ANY : ownType(expression);
  // Only the chosen result is evaluated, so CASE WHEN b <> 0 THEN a / b END doesn't divide in a
  // row where b is 0. With no match and no ELSE the answer is a NULL in the type of the whole.
  const SqlValExp* result = chosen ? chosen->result : choice.otherwise;
  if (!result) return Value::null(type);
  const Value value = expression.isExact ? evaluateUnrounded(*result, row) : evaluate(*result, row);
  return convertChosen(*result, value, type);
}

Value Evaluator::convertChosen(const SqlValExp& chosen, const Value& value, XoType type) {
  // An unrounded decimal passes as it is, even if the type differs, because converting it here
  // would cost the digits that the enclosing exact arithmetic still needs.
  if (value.type == kUnrounded || (value.type == type && value.isLiteral())) return value;
  if (value.isNull() || !isText(value.type) || !isNumber(type)) {
    const bool mayBeCut = isText(value.type) && isDateTime(type);
    // A constant result is converted once and then reused for later rows. A text that becomes a
    // date or time is kept out of this and goes through `convertUncut` instead.
    const Value* known = mayBeCut ? nullptr : constantAs(chosen, type);
    return known ? *known : flatten(convertUncut(value, type, scratch_), scratch_);
  }
  Value number;
  const Conversion outcome = convertOperand(value, type, scratch_, number);
  // A conversion that succeeds but gives NULL is refused as well, whereas `combine` lets such an
  // operand make its result NULL. The errors have been recorded when the bare Failure is thrown.
  if (outcome == Conversion::Done && !number.isNull()) return number;
  if (outcome != Conversion::OutOfRange || !recordCause(outcome))
    recordText(value, type, {}, advised({}, "CHOSEN TEXT"));
  throw Failure{};
}

Value Evaluator::readLeaf(const SqlValNode& leaf, const SqlRow* row) {
  if (leaf.type == SqlValType::kColumn) return readColumn(*leaf.column, row);
  if (leaf.type == SqlValType::kQuery) return readSubquery(*leaf.query, row);
  // What remains is a value in the leaf itself, and an empty one is a marker that was not set.
  // Markers are numbered from 0 inside and from 1 in the message, so number 0 is reported as 1.
  if (leaf.value.isEmpty()) fail(Message::ParameterNotSet, leaf.param.number + 1);
  return leaf.value;
}

Value Evaluator::readColumn(const SqlColNode& column, const SqlRow* row) const {
  if (column.isCorrelated()) {
    // For a correlated column the `row` passed in is ignored. The search goes from the innermost
    // enclosing row outwards until a row's layout belongs to the query that owns the column, and
    // falls back to the innermost row if there is none.
    const EnclosingRow* found = enclosing_;
    while (found && !(found->row && found->row->layout->query == column.outerStmt))
      found = found->outer;
    row = found ? found->row : enclosing_ ? enclosing_->row : nullptr;
  }
  const int slot =
      row ? row->layout->slotOf(column.tableNumber, column.columnNumber) : RowLayout::kNoSlot;
  // Without a row the slot is `kNoSlot`, so the first test also keeps `row->read` from being
  // reached through a null pointer.
  if (slot == RowLayout::kNoSlot || row->read(slot).isEmpty()) failWithoutValue(column, row, slot);
  const Value& value = row->read(slot);
  if (column.arrayIndex == kNotSet || value.isNull()) return value;
  // Elements are counted from 0, so an array of three takes the indexes 0 to 2. A NULL in place of
  // the array has already been returned as the element's value.
  if (value.kind != ValueKind::Array || column.arrayIndex < 0 ||
      column.arrayIndex >= value.array->count)
    fail(Message::ArrayElement, column.name);
  return value.array->elements[column.arrayIndex];
}

Value Evaluator::readSubquery(SqlStmtNode& query, const SqlRow* row) {
  if (query.type == DAM_TABLE) {
    if (query.rows.size() != 1) fail(Message::SubqueryReturnedSeveralValues);
    return evaluate(*query.rows.front()->front()->value, row);
  }
  RememberedAnswers::Answer* const answer = answerFor(query, row);
  if (answer && answer->isKnown) return copyValue(answer->value, scratch_);
  // A second row is enough to show that there are too many.
  const std::span<SqlRow* const> rows = run(query, row, 2);
  if (rows.size() > 1) fail(Message::SubqueryReturnedSeveralValues);
  Value value;
  if (rows.empty()) {
    TRACE(TM_DETAIL,
          "dam_get_literal_val_in_row() Empty nested query result. Returning NULL value.");
    value = Value::null(query.selectList.empty() ? XO_TYPE_ANY
                                                 : query.selectList.front()->resultType.code);
  } else {
    value = rows[0]->firstOutput();
  }
  // Reached only when the query has run and given at most one row, so a failure leaves the answer
  // unknown and the query is run again next time. The value is copied into the memory kept for
  // this query's answers.
  if (answer) *answer = {.isKnown = true, .value = copyValue(value, answers_.at(&query).memory())};
  // The rows of a correlated query last only until it is run again.
  return query.isCorrelated() ? copyValue(value, scratch_) : value;
}

bool Evaluator::exists(SqlStmtNode& query, const SqlRow* row) {
  RememberedAnswers::Answer* const answer = answerFor(query, row);
  if (answer && answer->isKnown) return answer->exists;
  const bool exists = !run(query, row, 1).empty();
  // `readSubquery` fills in `value` and this fills in `exists`, both under the same `isKnown`. A
  // query node must therefore be used in one of the two ways and not in both.
  if (answer) *answer = {.isKnown = true, .exists = exists};
  return exists;
}

RememberedAnswers::Answer* Evaluator::answerFor(SqlStmtNode& query, const SqlRow* row) {
  if (!query.isCorrelated() || !subqueries_ || !subqueries_->canRepeatAnswers(query))
    return nullptr;
  // A negative setting is raised to 0 while still signed. As a size_t, -1 would be the largest
  // number there is.
  const size_t mostBytes = std::max<int64_t>(statement_.connection.cacheOptions.memoryBytes, 0);
  const Entered entered(enclosing_, row);
  // Answers are looked up by the values of the query's correlated columns. `readColumn` can be
  // given a null row here because `entered` has put the outer row at the head of the list that it
  // searches.
  return answers_.try_emplace(&query, query, mostBytes)
      .first->second.find([&](const SqlColNode& column) { return readColumn(column, nullptr); });
}

std::span<SqlRow* const> Evaluator::run(SqlStmtNode& query, const SqlRow* row, size_t enough) {
  if (!subqueries_) {
    TRACE(TM_ERROR, "dam_get_literal_val_in_row() Error: Invalid nested query result");
    fail(Message::ResultNotFound);
  }
  if (!query.isCorrelated()) {
    // The first call decides how many rows are fetched. Later calls get the same span whatever
    // their `enough`, so one query must not be asked first for a few rows and then for all.
    if (const auto known = fixedResults_.find(&query); known != fixedResults_.end())
      return known->second;
    const std::span<SqlRow* const> rows = subqueries_->rowsOf(query, enough);
    return fixedResults_[&query] = rows;
  }
  // The outer row is in the list just while `rowsOf` runs, and the destructor takes it out even if
  // that throws.
  const Entered entered(enclosing_, row);
  return subqueries_->rowsOf(query, enough);
}

std::span<const Value> Evaluator::valuesOf(SqlStmtNode& query, const SqlRow* row) {
  if (query.type == DAM_TABLE) {
    // The array is left in scratch for the caller, so no scope may be opened in here. Each row of
    // a value list contributes its first expression, and those of a subquery their first output.
    const std::span values(scratch_.allocateArray<Value>(query.rows.size()), query.rows.size());
    for (size_t i = 0; i < values.size(); ++i)
      values[i] = evaluate(*query.rows[i]->front()->value, row);
    return values;
  }
  const std::span<SqlRow* const> rows = run(query, row, Subqueries::kAllRows);
  const std::span values(scratch_.allocateArray<Value>(rows.size()), rows.size());
  for (size_t i = 0; i < values.size(); ++i) values[i] = rows[i]->firstOutput();
  return values;
}

void Evaluator::completeCalculatedSlots(SqlRow& row) {
  for (const auto [slot, expression] : row.layout->calculated) {
    if (!row[slot].isEmpty() || expression->setFunctions & kSetCountAll) continue;
    // The scope covers `row.set` too, as the value may lie in scratch until the row has taken it.
    // Slots are filled in the order of `calculated`, and an expression is given the row with those
    // already set.
    const Arena::Scope scope(scratch_);
    row.set(slot, evaluate(*expression, &row));
  }
}

int Evaluator::nextOrdinal(std::u16string_view name) {
  // Only the latest name is remembered, so calls with a, a, b, a give 1, 2, 1, 1.
  if (name != ordinalName_) {
    ordinalName_ = name;
    ordinal_ = 0;
  }
  return ++ordinal_;
}

// The mask tells which step has asked.
[[noreturn, gnu::noinline]] static void failForIncompleteRow(const SqlColNode& column,
                                                             unsigned usageMask) {
  const auto [step, columns] =
      usageMask == kUsedInCondition ? std::pair("sql_isTargetRow", "in the search condition")
      : usageMask == kUsedInSetValue
          ? std::pair("dam_preexec_validate_update_stmt", "used in update query")
          : std::pair("sql_addRowToTable", "used in query");
  TRACE(TM_ERROR, "%s() Values for all the columns %s are not specified.", step, columns);
  fail(Message::IncompleteRow, column.name);
}

void requireComplete(const SqlRow& row, unsigned usageMask, bool ownColumnsOnly) {
  const RowLayout& layout = *row.layout;
  // With `ownColumnsOnly` the entries before `ownColumnBase` are skipped. A missing value matters
  // only if its column is used in a way that the mask names, and the first such column ends the
  // check with a failure.
  for (int slot : layout.columnMap.subspan(ownColumnsOnly ? layout.ownColumnBase : 0)) {
    if (slot == RowLayout::kNoSlot || !row.read(slot).isEmpty()) continue;
    const SqlColNode& column = *layout.slotColumns[slot];
    if (column.usage & usageMask) failForIncompleteRow(column, usageMask);
  }
}

}  // namespace engine
