#include "engine/distributed/list_in_parts.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "engine/distributed/translation.h"
#include "engine/eval/comparison.h"
#include "engine/plan/search_plan.h"
#include "engine/tree/chains.h"

namespace engine {
namespace {

bool isBefore(const Value& a, const Value& b) { return compareValues(a, b) < 0; }

}  // namespace

void ListInParts::find() {
  for (const SqlLogicExp* conjunct : conjunctsOf(group_.restOfMatch)) {
    if (!cond_ && canSend(conjunct->cond)) cond_ = conjunct->cond;
  }
  if (!cond_) return;
  const Arena::Scope scope(evaluator_.scratch());
  for (Value value : evaluator_.valuesOf(*rangeOf(*cond_), nullptr)) {
    if (makeComparable(value, cond_->compareType, evaluator_.scratch()) && !value.isNull())
      values_.push_back(copyValue(value, memory_));
  }
  if (values_.empty()) return;
  std::ranges::stable_sort(values_, isBefore);
  const auto repeated = std::ranges::unique(values_, std::not_fn(isBefore));
  values_.erase(repeated.begin(), repeated.end());
  group_.takeOverNothing();
  group_.sentKeys.push_back({cond_, cond_->left, nullptr});
}

bool ListInParts::canSend(const SqlCond* cond) const {
  const SqlColNode* const column = cond && cond->op == kOpIn ? cond->left->column() : nullptr;
  const SqlStmtNode* const list = column ? rangeOf(*cond) : nullptr;
  if (!list || !list->isQuery() || list->isCorrelated() || readsTexts(*cond)) return false;
  // Of two values that are equal only here, the database needs both to find their rows.
  const bool isLoose =
      cond->compareType == SQL_TIME || comparisonFlags(group_.query.hstmt->connection, column) != 0;
  Target& target = group_.target;
  return !isLoose && findIndexOnColumn(*column->table, column->columnNumber) &&
         (!target.isForeign(*cond->left) || target.isUuid(*cond->left)) &&
         target.isWritten(*cond->left, *cond);
}

bool ListInParts::startPart() {
  constexpr size_t kCharactersForValue = 80;  // so that the text has room for the rest
  const DamConn& connection = group_.query.hstmt->connection;
  const size_t size = std::min<size_t>(connection.properties.joinBlockSize,
                                       maxTranslatedQueryLength(connection) / kCharactersForValue);
  part_ = rest_.first(group_.sentKeys.empty() ? rest_.size() : std::min(size, rest_.size()));
  rest_ = rest_.subspan(part_.size());
  return !part_.empty();
}

bool ListInParts::stopSending() {
  if (!isFound() || group_.sentKeys.empty()) return false;
  group_.sentKeys.clear();
  part_ = {part_.data(), part_.size() + std::exchange(rest_, {}).size()};
  return true;
}

bool ListInParts::isOfPart(const SqlRow& row) const {
  const Arena::Scope scope(evaluator_.scratch());
  Value value = evaluator_.evaluate(*cond_->left, &row);
  return makeComparable(value, cond_->compareType, evaluator_.scratch()) && !value.isNull() &&
         std::ranges::binary_search(part_, value, isBefore);
}

}  // namespace engine
