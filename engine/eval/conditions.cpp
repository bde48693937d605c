// The truth of conditions. A condition is true, false or unknown; unknown is what a NULL or a value
// that can't be converted makes of it, and stays unknown under NOT.
#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <tuple>
#include <vector>

#include "engine/base/trace.h"
#include "engine/eval/comparison.h"
#include "engine/eval/evaluator.h"
#include "engine/tree/factory.h"
#include "engine/tree/like.h"
#include "engine/tree/walk.h"
#include "platform/text.h"

namespace engine {

constexpr int kShortestSearchedList = 4;  // fewer values are compared one by one

// A condition with all that doesn't depend on the row worked out.
class BoundCondition {
  using Truth = Evaluator::Truth;

 public:
  // One that `lasts` serves many rows, and remembers its constants; another serves a single test.
  BoundCondition(Evaluator& evaluator, const SqlCond& condition, bool lasts)
      : evaluator_(evaluator),
        op_(condition.op),
        lasts_(lasts),
        left_(condition.left, lasts),
        right_(condition.right, lasts),
        third_(condition.third, lasts) {
    if (op_ & (kOpIsNull | kOpExists | kOpUnique | kOpLike)) return;
    type_ = comparisonType(condition);
    const DamConn& connection = evaluator.statement().connection;
    flags_ = comparisonFlags(connection, condition);
    for (Operand* const each : {&left_, &right_, &third_})
      each->dropsBlanks = engine::dropsBlanks(connection, condition, each->expression);
    compare_ = compareByType(type_, flags_);
    if (readsTexts(condition)) found_ = condition.right->resultType.code;
  }

  Truth test(const SqlRow* row) {
    if (row && row->layout == shortCut_.layout) {
      const Value &a = (*row)[shortCut_.slot], &b = right_.known;
      if (a.isLiteral() && a.type == type_) {
        if (isInteger(type_))
          return shortCut_.outcomes[(a.integer >= b.integer) + (a.integer > b.integer)];
        if (!std::isnan(a.real)) return shortCut_.outcomes[(a.real >= b.real) + (a.real > b.real)];
      }
    }
    if (row && row->layout == likeShortCut_.layout) {
      const Value& text = (*row)[likeShortCut_.slot];
      if (text.isLiteral() && isNarrowText(text.type))
        return likeShortCut_.outcomes[std::get<0>(patterns_)->matches(text.text())];
    }
    return testInFull(row);
  }

  // For a left side that the caller has computed.
  bool equals(const Value& left, const SqlRow* row) {
    if (left.isNull()) return false;
    const Arena::Scope scope(evaluator_.scratch());
    return compare(op_, prepared(left_, left), right_, row) == Truth::True;
  }

  // A value that has yet to be computed may fail, and so is left to the first row that needs it.
  std::optional<WantedNumber> wantedNumber(const SqlRow& row) {
    const SqlValNode* const given = right_.expression ? right_.expression->value : nullptr;
    if (op_ != kOpEqual || left_.table == kNotSet || !right_.constant || !given ||
        !given->value.isLiteral()) {
      return {};
    }
    const Arena::Scope scope(evaluator_.scratch());
    const Value number = fetch(right_, &row);
    findShortCut(row);
    if (!shortCut_.layout) return {};
    return WantedNumber{shortCut_.slot, isInteger(type_) ? number.integer : number.real};
  }

 private:
  // Most conditions compare a column with a constant number. Once the first row has shown that, the
  // others need only a look at one cell.
  struct ShortCut {
    const RowLayout* layout = nullptr;
    int slot = 0;
    Truth outcomes[3] = {};  // for a value that is less, equal and greater
  };

  void findShortCut(const SqlRow& row) {
    const Value& constant = right_.known;
    const int slot = row.layout->slotOf(left_.table, left_.column);
    if (slot == RowLayout::kNoSlot || !constant.isLiteral() || constant.type != type_ ||
        !(isInteger(type_) || (type_ == SQL_DOUBLE && !std::isnan(constant.real)))) {
      return;
    }
    shortCut_ = {row.layout, slot};
    for (const int order : {-1, 0, 1})
      shortCut_.outcomes[order + 1] = truthOf(isComparisonTrue(op_, order));
  }

  // The same for a column and a constant pattern, once that has been prepared for narrow text. The
  // outcomes are for a text that doesn't match and one that does.
  void findLikeShortCut(const SqlRow& row) {
    const int slot = row.layout->slotOf(left_.table, left_.column);
    if (slot == RowLayout::kNoSlot || !right_.constant || !third_.constant) return;
    likeShortCut_ = {row.layout, slot, {truthOf(op_ & kOpNot), truthOf(!(op_ & kOpNot))}};
  }

  [[gnu::noinline]] Truth testInFull(const SqlRow* row) {
    const Arena::Scope scope(evaluator_.scratch());
    if (!(op_ & ~(kOpComparison | kOpNot))) {
      const bool isFirst = right_.constant && right_.known.isEmpty();
      const Truth truth = compare(op_, fetchLeft(row), right_, row);
      // The constant is known only now that it has been fetched.
      if (isFirst && row) findShortCut(*row);
      return truth;
    }
    if (op_ & (kOpIn | kOpQuantifier)) return compareWithMany(row);
    Truth truth;
    if (op_ & kOpIsNull) {
      truth = truthOf(fetch(left_, row).isNull());
    } else if (op_ & kOpLike) {
      truth = like(row);
    } else if (op_ & kOpBetween) {
      truth = between(row);
    } else if (op_ & kOpExists) {
      truth = truthOf(evaluator_.exists(*left_.expression->query(), row));
    } else {
      truth = unique(row);
    }
    return op_ & kOpNot && truth != Truth::Unknown ? truthOf(truth == Truth::False) : truth;
  }

  struct Operand {
    Operand(const SqlValExp* e, bool lasts)
        : expression(e), constant(lasts && (!e || isConstant(*e))) {
      const bool plain = e && e->holds(SqlValType::kColumn) && !e->setFunctions && !e->negated;
      const SqlColNode* c = plain ? e->column() : nullptr;
      if (c && !c->isCorrelated() && c->arrayIndex == kNotSet && e->resultSlot == kNotSet)
        table = c->tableNumber, column = c->columnNumber;
    }

    const SqlValExp* expression;
    bool constant;
    int table = kNotSet, column = kNotSet;  // of a column that can be read straight from the row
    Value known;                            // a constant, once it has been needed
    bool dropsBlanks = false;
  };

  static Truth truthOf(bool b) { return b ? Truth::True : Truth::False; }

  // The operand in the type of the comparison; NULL if it can't be had in it.
  Value fetch(Operand& operand, const SqlRow* row) {
    if (!operand.known.isEmpty()) return operand.known;
    if (operand.table != kNotSet && row) {
      const int slot = row->layout->slotOf(operand.table, operand.column);
      if (slot != RowLayout::kNoSlot) {
        const Value& value = row->read(slot);
        if (value.isLiteral() && (value.type == type_ || type_ == XO_TYPE_ANY))
          return operand.dropsBlanks ? withoutBlanks(value) : value;
      }
    }
    const Value value = prepared(operand, evaluator_.evaluate(*operand.expression, row));
    if (operand.constant) operand.known = copyValue(value, evaluator_.notes_);
    return value;
  }

  Value prepared(const Operand& operand, const Value& value) {
    const Value compared =
        comparedValue(*operand.expression, value, type_, op_, evaluator_.scratch());
    return operand.dropsBlanks ? withoutBlanks(compared) : compared;
  }

  Value fetchLeft(const SqlRow* row) {
    const Value value = fetch(left_, row);
    return found_ == XO_TYPE_NONE ? value : asUsualText(value, found_, evaluator_.scratch());
  }

  int orderOf(const Value& a, const Value& b) const {
    return a.type == type_ && b.type == type_ ? compare_(a, b) : compareValues(a, b, flags_);
  }

  Truth compare(uint32_t op, const Value& a, Operand& operand, const SqlRow* row) {
    Value b = fetch(operand, row);
    if (a.isNull() || b.isNull()) return Truth::Unknown;
    if (type_ == XO_TYPE_ANY && !makeComparable(b, a.type, evaluator_.scratch(), op))
      return Truth::Unknown;
    return truthOf(isComparisonTrue(op, orderOf(a, b)));
  }

  Truth between(const SqlRow* row) {
    const Value value = fetch(left_, row);
    const Truth low =
        compare(op_ & kOpOpenLeft ? +kOpGreater : kOpGreater | kOpEqual, value, right_, row);
    if (low == Truth::False) return low;
    const Truth high =
        compare(op_ & kOpOpenRight ? +kOpLess : kOpLess | kOpEqual, value, third_, row);
    return high == Truth::True ? low : high;
  }

  // IN is "= ANY", and NOT IN is "<> ALL".
  Truth compareWithMany(const SqlRow* row) {
    const uint32_t op = op_ & kOpIn ? kOpEqual | (op_ & kOpNot) : op_ & (kOpComparison | kOpNot);
    const bool all = op_ & kOpIn ? op_ & kOpNot : op_ & kOpAll;
    const Value value = fetchLeft(row);
    // One match decides ANY, and one mismatch ALL. Without such a value, a NULL among the
    // candidates leaves it unknown: 1 IN (2, NULL) and 1 NOT IN (2, NULL) both are.
    auto decides = [&](const Value& other) {
      return isComparisonTrue(op, orderOf(value, other)) != all;
    };
    if (StoredValues* const stored = storedValues()) {
      if (value.isNull()) return Truth::Unknown;
      const bool decided =
          !stored->least.isEmpty() && (decides(stored->least) || decides(stored->greatest) ||
                                       (decides(value) && stored->contains(value)));
      return decided ? truthOf(!all) : stored->hasNull ? Truth::Unknown : truthOf(all);
    }
    const Candidates candidates = known_ ? *known_ : gatherCandidates(value, row);
    const std::span<Value> values = candidates.values;
    if (values.empty() && !candidates.hasNull) return truthOf(all);
    if (value.isNull()) return Truth::Unknown;

    bool decided;
    if (candidates.sorted && !values.empty()) {
      // Whatever the operator, if any value decides then the least, the greatest or an equal one
      // does.
      const auto nearest = std::partition_point(
          values.begin(), values.end() - 1, [&](auto& other) { return orderOf(value, other) > 0; });
      decided = decides(*nearest) || decides(values.front()) || decides(values.back());
    } else {
      decided = std::any_of(values.begin(), values.end(), decides);
    }
    return decided ? truthOf(!all) : candidates.hasNull ? Truth::Unknown : truthOf(all);
  }

  StoredValues* storedValues() {
    if (!std::exchange(askedForStored_, true)) {
      SqlStmtNode& query = *right_.expression->query();
      if (lasts_ && type_ != XO_TYPE_ANY && query.isQuery() && !query.isCorrelated() &&
          !right_.dropsBlanks && evaluator_.subqueries_) {
        stored_ = evaluator_.subqueries_->storedValuesOf(query, type_, flags_);
      }
    }
    return stored_;
  }

  Candidates gatherCandidates(const Value& left, const SqlRow* row) {
    Arena& scratch = evaluator_.scratch();
    SqlStmtNode& query = *right_.expression->query();
    const bool isList = query.type == DAM_TABLE;
    RememberedAnswers::Answer* const answer =
        lasts_ && type_ != XO_TYPE_ANY ? evaluator_.answerFor(query, row) : nullptr;
    if (answer && answer->isKnown) {
      if (!answer->candidates.sorted) sort(answer->candidates);
      return answer->candidates;
    }
    const std::span<const Value> given = evaluator_.valuesOf(query, row);
    const XoType type = type_ == XO_TYPE_ANY && !left.isNull() ? left.type : type_;
    // Values that are the same for every row are converted and sorted once.
    const bool keep = lasts_ && type_ != XO_TYPE_ANY && !query.isCorrelated() &&
                      !query.rows.find([](auto* r) { return !isConstant(*r->front()->value); });

    Candidates candidates;
    Arena& memory = answer ? evaluator_.answers_.at(&query).memory() : scratch;
    Value* values = keep ? evaluator_.notes_.makeArray<Value>(given.size()).data()
                         : memory.allocateArray<Value>(given.size());
    size_t count = 0;
    for (size_t i = 0; i < given.size(); ++i) {
      Value value =
          isList ? comparedValue(*query.rows[i]->front()->value, given[i], type, op_, scratch)
                 : given[i];
      if (!isList && !makeComparable(value, type, scratch, op_))
        value = convertFound(value, type, scratch);
      if (right_.dropsBlanks) value = withoutBlanks(value);
      if (value.isNull()) {
        candidates.hasNull = true;
      } else {
        values[count++] = keep     ? copyValue(value, evaluator_.notes_)
                          : answer ? copyValue(value, memory)
                                   : value;
      }
    }
    candidates.values = {values, count};
    if (answer) *answer = {.isKnown = true, .candidates = candidates};
    if (keep) {
      sort(candidates);
      known_ = candidates;
    }
    return candidates;
  }

  void sort(Candidates& candidates) const {
    // Unlike std::sort, this stays in bounds whatever a provider's comparison answers.
    std::ranges::stable_sort(candidates.values,
                             [&](auto& a, auto& b) { return orderOf(a, b) < 0; });
    candidates.sorted = true;
  }

  Truth like(const SqlRow* row) {
    const Value subject = fetch(left_, row);
    return isWideText(subject.type) ? like<char16_t>(subject, row) : like<char>(subject, row);
  }

  template <class Char>
  Truth like(const Value& subject, const SqlRow* row) {
    using Text = std::basic_string_view<Char>;
    auto textOf = [&](Value value) -> std::optional<Text> {
      const bool fits = sizeof(Char) == 1 ? isNarrowText(value.type) : isWideText(value.type);
      const XoType type = sizeof(Char) == 1 ? SQL_VARCHAR : SQL_WVARCHAR;
      if (value.isNull() || (!fits && !makeComparable(value, type, evaluator_.scratch())))
        return std::nullopt;
      return Text(reinterpret_cast<const Char*>(value.bytes), value.length / sizeof(Char));
    };
    const std::optional<Text> text = textOf(subject);
    if (!text) return Truth::Unknown;

    auto& prepared = std::get<std::optional<LikePattern<Char>>>(patterns_);
    if (!prepared || !right_.constant || !third_.constant) {
      const std::optional<Text> pattern = textOf(fetch(right_, row));
      char32_t escape = '\\';
      if (third_.expression) {
        const std::optional<Text> given = textOf(fetch(third_, row));
        if (!given) return Truth::Unknown;
        size_t start = 0;
        escape = given->empty() ? 0 : platform::nextCharacter(*given, start);
      }
      if (!pattern) return Truth::Unknown;
      checkEscapes(*pattern, escape);
      prepared.emplace(*pattern, escape,
                       likeFlags(evaluator_.statement().connection, left_.expression));
      if (sizeof(Char) == 1 && row) findLikeShortCut(*row);
    }
    return truthOf(prepared->matches(*text));
  }

  static void checkEscapes(std::string_view pattern, char32_t escape) {
    const size_t bad = findBadLikeEscape(pattern, escape);
    if (bad == pattern.npos) return;
    size_t next = bad;
    fail(Message::InvalidEscapeSequence, bad,
         bad < pattern.size() ? platform::nextCharacter(pattern, next) : U' ');
  }
  static void checkEscapes(std::u16string_view pattern, char32_t escape) {
    if (findBadLikeEscapeWide(pattern, escape) == pattern.npos) return;
    failWithText(Message::InvalidEscapeSequence,
                 "Invalid escape sequence. Valid characters after ESC are: an ESC pair, "
                 "underscore, percent sign");
  }

  // Rows are equal as for DISTINCT: two NULLs are.
  Truth unique(const SqlRow* row) {
    if (unique_ != Truth::Unknown) return unique_;
    SqlStmtNode& query = *left_.expression->query();
    const std::span<SqlRow* const> result = evaluator_.run(query, row, Subqueries::kAllRows);
    std::vector<const SqlRow*> rows(result.begin(), result.end());
    auto less = [&](const SqlRow* a, const SqlRow* b) {
      for (size_t i = 0; i < a->layout->outputSlots.size(); ++i) {
        const Value &x = (*a)[a->layout->outputSlots[i]], &y = (*b)[b->layout->outputSlots[i]];
        const unsigned flags =
            comparisonFlags(evaluator_.statement().connection, {query.selectList[i]});
        const int order =
            x.isNull() || y.isNull() ? y.isNull() - x.isNull() : compareValues(x, y, flags);
        if (order) return order < 0;
      }
      return false;
    };
    // Sorted, two neighbours are equal unless the first is less.
    std::stable_sort(rows.begin(), rows.end(), less);
    const Truth truth =
        truthOf(std::adjacent_find(rows.begin(), rows.end(), std::not_fn(less)) == rows.end());
    if (!query.isCorrelated()) unique_ = truth;
    return truth;
  }

  Evaluator& evaluator_;
  const uint32_t op_;
  const bool lasts_;
  XoType type_ = XO_TYPE_ANY;
  XoType found_ = XO_TYPE_NONE;  // what the texts are read as
  unsigned flags_ = 0;
  Compare compare_ = nullptr;
  Operand left_, right_, third_;
  ShortCut shortCut_, likeShortCut_;
  std::optional<Candidates> known_;
  StoredValues* stored_ = nullptr;
  bool askedForStored_ = false;
  std::tuple<std::optional<LikePattern<char>>, std::optional<LikePattern<char16_t>>> patterns_;
  Truth unique_ = Truth::Unknown;
};

BoundCondition& Evaluator::bound(const SqlCond& condition) {
  auto* bound = noted<BoundCondition>(condition.note);
  if (!bound) [[unlikely]]
    bound = note(condition.note, notes_.make<BoundCondition>(*this, condition, true));
  return *bound;
}

bool Evaluator::matches(const SqlValExp& operand, const Value& value, const SqlCaseWhen& when,
                        const SqlRow* row) {
  auto* bound = noted<BoundCondition>(when.note);
  if (!bound) [[unlikely]] {
    SqlCond condition;
    condition.op = kOpEqual;
    condition.left = const_cast<SqlValExp*>(&operand);
    condition.right = when.match;
    bound = note(when.note, notes_.make<BoundCondition>(*this, condition, true));
  }
  return bound->equals(value, row);
}

Evaluator::Truth Evaluator::test(const SqlCond& condition, const SqlRow* row) {
  return bound(condition).test(row);
}

std::optional<WantedNumber> Evaluator::wantedNumber(const SqlCond& condition, const SqlRow& row) {
  return bound(condition).wantedNumber(row);
}

bool Evaluator::holdsOnce(const SqlCond& condition, const SqlRow* row) {
  return BoundCondition(*this, condition, false).test(row) == Truth::True;
}

// Asks only whether the expression is `wanted`, true or false, which lets an unknown operand end an
// AND as a false one does. Chains may be thousands deep on either side and are walked in loops.
bool Evaluator::comesOut(Truth wanted, const SqlLogicExp& expression, const SqlRow* row) {
  for (const SqlLogicExp* e = &expression;;) {
    if (e->type == SqlLogicType::kCond) return test(*e->cond, row) == wanted;
    if (e->type == SqlLogicType::kNot) {
      wanted = wanted == Truth::True ? Truth::False : Truth::True;
      e = e->left;
      continue;
    }
    // What one operand must answer to decide for all. One true operand makes an OR true, so there
    // it is "yes"; one that isn't true keeps an AND from being true, so there it is "no".
    const bool decisive = (e->type == SqlLogicType::kOr) == (wanted == Truth::True);
    if (e->left->type == e->type) {
      const auto decides = [&](const SqlLogicExp* operand) {
        return comesOut(wanted, *operand, row) == decisive;
      };
      return anyDecides(errors(), operandsOf(*e), decides) == decisive;
    }
    const size_t known = errors().size();
    try {
      if (comesOut(wanted, *e->left, row) == decisive) return decisive;
    } catch (const Failure&) {
      // As in anyDecides. The loop spares chains that lean right the recursion.
      bool decided = false;
      succeedsQuietly([&] { decided = comesOut(wanted, *e->right, row) == decisive; });
      if (!decided) throw;
      errors().resize(known);
      return decisive;
    }
    e = e->right;
  }
}

// Planning spells an IN list out for the providers' sake. Here it is put together again, so that a
// row takes one search and not a comparison for each value.
std::vector<SqlLogicExp*> Evaluator::gather(const std::vector<SqlLogicExp*>& all,
                                            SqlLogicType type) {
  const uint32_t negation = type == SqlLogicType::kAnd ? +kOpNot : 0;
  std::vector<SqlLogicExp*> operands;
  for (auto start = all.begin(); start != all.end();) {
    const SqlCond* first = (*start)->cond;
    // A run of a = 1 OR a = 2 ..., or of a <> 1 AND a <> 2 ..., over the very same node `a`.
    const auto end = std::find_if_not(start, all.end(), [&](const SqlLogicExp* operand) {
      const SqlCond* c = operand->cond;
      return c && c->op == (kOpEqual | negation) && c->left == first->left &&
             c->compareType == first->compareType && isScalar(c->compareType) &&
             isConstant(*c->right) && c->right->value && !c->right->query();
    });
    if (end - start < kShortestSearchedList) {
      operands.push_back(*start++);
      continue;
    }
    SqlStmtNode* list = makeStatement(notes_, DAM_TABLE);
    for (; start != end; ++start) {
      list->rows.append(notes_, notes_.make<SqlUpdateSetList>());
      list->rows.back()->append(notes_, notes_.make<SqlUpdateSet>());
      list->rows.back()->front()->value = (*start)->cond->right;
    }
    SqlCond* in =
        makeCondition(notes_, kOpIn | negation, first->left, makeValueExpression(notes_, list));
    in->compareType = first->compareType;
    operands.push_back(makeLogicExpression(notes_, in));
  }
  return operands;
}

std::span<SqlLogicExp* const> Evaluator::operandsOf(const SqlLogicExp& chain) {
  using Operands = std::vector<SqlLogicExp*>;
  if (const auto* known = noted<Operands>(chain.note)) return *known;
  const Operands all = chainOperands(const_cast<SqlLogicExp*>(&chain), chain.type);
  return *note(chain.note, notes_.make<Operands>(gather(all, chain.type)));
}

bool Evaluator::neverHolds(const SqlLogicExp* where) {
  if (!where || where->type == SqlLogicType::kNot) return false;
  if (where->type != SqlLogicType::kCond) {
    const std::vector operands = chainOperands(const_cast<SqlLogicExp*>(where), where->type);
    auto never = [&](const SqlLogicExp* operand) { return neverHolds(operand); };
    return where->type == SqlLogicType::kAnd ? std::any_of(operands.begin(), operands.end(), never)
                                             : std::all_of(operands.begin(), operands.end(), never);
  }
  const SqlCond& condition = *where->cond;
  // What needs no row: a literal, a marker, a list of constants or an uncorrelated subquery.
  auto isPlain = [](const SqlValExp* e) {
    const SqlStmtNode* query = e ? e->query() : nullptr;
    return !e ||
           (e->evalClass == EvalClass::kConstant &&
            !(query && query->rows.find([](auto* r) { return !isConstant(*r->front()->value); })));
  };
  if (!isPlain(condition.right) || !isPlain(condition.third)) return false;
  if (isPlain(condition.left)) {
    // A failure is left to the first row that needs this condition.
    bool mayHold = true;
    succeedsQuietly([&] { mayHold = holds(condition, nullptr); });
    return !mayHold;
  }
  // Nothing equals, exceeds or is IN an empty result.
  SqlStmtNode* query = condition.right ? condition.right->query() : nullptr;
  const bool never = query && query->isQuery() && condition.op & (kOpComparison | kOpIn) &&
                     !(condition.op & (kOpNot | kOpQuantifier)) && subqueries_ &&
                     subqueries_->isEmpty(*query);
  if (never) TRACE(TM_PROVIDER_RESULT, "dam_evaluate_const_cond() Detected empty nested subquery.");
  return never;
}

}  // namespace engine
