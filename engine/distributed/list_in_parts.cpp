/*
 * Takes the values of one IN condition, from a subquery or a written list, and hands them to a
 * table group in runs that fit a query text. Either search gathers values_ and ends in send, which
 * sorts them and registers the key with the group. After restart, each startPart cuts the next run
 * from rest_, and isOfPart tells whether a row belongs to it. Both part_ and rest_ are views into
 * values_, which must not change while parts are in use.
 */
#include "engine/distributed/list_in_parts.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "engine/distributed/translation.h"
#include "engine/eval/comparison.h"
#include "engine/plan/search_plan.h"
#include "engine/tree/chains.h"

namespace engine {
// The first condition that qualifies ends the search, even if it yields no value. Its subquery is
// evaluated without a current row, so a correlated one can't be used.
void ListInParts::findSubquery() {
  for (const SqlLogicExp* conjunct : conjunctsOf(group_.restOfMatch)) {
    const SqlCond* const cond = conjunct->cond;
    const SqlStmtNode* const query = cond && cond->op == kOpIn ? rangeOf(*cond) : nullptr;
    if (!query || !query->isQuery() || query->isCorrelated() || readsTexts(*cond) ||
        !canSend(*cond))
      continue;
    const Arena::Scope scope(evaluator_.scratch());
    for (const Value& value : evaluator_.valuesOf(*rangeOf(*cond), nullptr)) add(value, *cond);
    return send(*cond);
  }
}

void ListInParts::findList() {
  for (SqlLogicExp* conjunct : conjunctsOf(group_.pushdownExp)) {
    const Operands alternatives = alternativesOf(conjunct);
    // The first alternative stands for all: its column and comparison type serve the whole list.
    const SqlCond* const first = alternatives.front()->cond;
    if (!group_.target.isLengthy(conjunct) || !group_.target.isInList(alternatives) ||
        !canSend(*first))
      continue;
    const Arena::Scope scope(evaluator_.scratch());
    for (const SqlLogicExp* each : alternatives) {
      const SqlValExp& given = *each->cond->right;
      add(asWritten(given, evaluator_.evaluate(given, nullptr), first->compareType,
                    evaluator_.scratch()),
          *first);
    }
    group_.testHere(conjunct);
    return send(*first);
  }
}

// A NULL equals no row, so it is left out. The others are copied to memory_, since the caller's
// scratch scope ends before they are sent.
void ListInParts::add(Value value, const SqlCond& cond) {
  if (makeComparable(value, cond.compareType, evaluator_.scratch()) && !value.isNull())
    values_.push_back(copyValue(value, memory_));
}

void ListInParts::send(const SqlCond& cond) {
  if (values_.empty()) return;
  cond_ = &cond;
  // The order reads flags_, so they must be set before the sort.
  flags_ = comparisonFlags(group_.query.hstmt->connection, cond);
  const auto isBefore = order();
  std::ranges::stable_sort(values_, isBefore);
  // In sorted values, one that isn't before its neighbour equals it: 3, 1, 3 becomes 1, 3, 3 and
  // then 1, 3.
  const auto repeated = std::ranges::unique(values_, std::not_fn(isBefore));
  values_.erase(repeated.begin(), repeated.end());
  group_.takeOverNothing();
  group_.sentKeys.push_back({cond_, cond_->left, nullptr});
}

bool ListInParts::canSend(const SqlCond& cond) const {
  const SqlColNode* const column = cond.left->column();
  const DamConn& connection = group_.query.hstmt->connection;
  // Of two values that are equal only here, the database needs both to find their rows.
  const bool isVague = cond.compareType == SQL_TIME || dropsBlanks(connection, cond, cond.left) ||
                       dropsBlanks(connection, cond, cond.right);
  Target& target = group_.target;
  return column && !isVague && target.tellsTextsApart(cond) &&
         findIndexOnColumn(*column->table, column->columnNumber) &&
         (!target.hasUnknownType(*cond.left) || target.isUuid(*cond.left)) &&
         target.isWritten(*cond.left, cond);
}

bool ListInParts::startPart() {
  constexpr size_t kCharactersForValue = 80;  // so that the text has room for the rest
  const DamConn& connection = group_.query.hstmt->connection;
  const size_t size = std::min<size_t>(connection.properties.joinBlockSize,
                                       maxTranslatedQueryLength(connection) / kCharactersForValue);
  // With a limit of 40, 90 values go as 40, 40 and 10. Without a sent key they form a single part.
  part_ = rest_.first(group_.sentKeys.empty() ? rest_.size() : std::min(size, rest_.size()));
  rest_ = rest_.subspan(part_.size());
  return !part_.empty();
}

bool ListInParts::stopSending() {
  if (!isFound() || group_.sentKeys.empty()) return false;
  group_.sentKeys.clear();
  // The rest starts where the part ends, so a part of 40 with 10 left becomes one sorted run of
  // 50. Values of earlier parts stay outside it, and isOfPart turns their rows down.
  part_ = {part_.data(), part_.size() + std::exchange(rest_, {}).size()};
  return true;
}

bool ListInParts::isOfPart(const SqlRow& row) const {
  const Arena::Scope scope(evaluator_.scratch());
  Value value = evaluator_.evaluate(*cond_->left, &row);
  // The binary search holds only with the conversion and order that values_ was sorted by.
  return makeComparable(value, cond_->compareType, evaluator_.scratch()) && !value.isNull() &&
         std::ranges::binary_search(part_, value, order());
}

}  // namespace engine
