#include "engine/exec/range_index.h"

#include "engine/types/conversion.h"

namespace engine {
namespace {

// Whether values of the type `from` are in the same order once they are of the type `to`.
bool keepsOrder(XoType from, XoType to) {
  if (from == to) return isScalar(to);
  if (isInteger(to)) return isInteger(from);
  if (isDecimal(to)) return isInteger(from) || isDecimal(from);
  if (isFloating(to)) return isNumber(from);
  return (isText(from) && isText(to)) || (from == SQL_DATE && to == SQL_TIMESTAMP);
}

// Whether computing it might be an error, from which another condition may keep a row.
bool mayFail(SqlLogicExp* alternative) {
  return std::ranges::any_of(nodesOf<SqlValExp>(alternative, Reach::kOwnStatement),
                             [](const SqlValExp* exp) {
                               return exp->call || exp->caseExp || exp->type == SqlExpType::kDiv;
                             });
}

}  // namespace

// A comparison is one or two pairs of a smaller and a larger side, of which one is a key of the
// sorted rows and the other can be had from the row that searches.
RangeIndex::Range RangeIndex::rangeOf(const SqlCond* cond, const SqlResultTable& table, Side side) {
  if (!cond || cond->op & ~(kOpComparison | kOpBetween | kOpOpenLeft | kOpOpenRight)) return {};
  for (const SqlValExp* operand : {cond->left, cond->right, cond->third}) {
    if (operand && !keepsOrder(operand->resultType.code, cond->compareType)) return {};
  }
  std::vector<std::pair<SqlValExp*, SqlValExp*>> pairs;
  if (cond->op & kOpBetween) {
    pairs = {{cond->right, cond->left}, {cond->left, cond->third}};
  } else {
    if (!(cond->op & kOpGreater)) pairs.emplace_back(cond->left, cond->right);
    if (!(cond->op & kOpLess)) pairs.emplace_back(cond->right, cond->left);
  }
  const int sorted = side == Side::kRecords ? kOwnRecord : kOuterRow;
  Range best;
  for (const SqlValExp* key : {cond->left, cond->right, cond->third}) {
    Range range{cond, key};
    for (const auto& [smaller, larger] : pairs) {
      SqlValExp* const end = key == smaller ? larger : key == larger ? smaller : nullptr;
      if (!end || rowsReadBy(end, table) & sorted) continue;
      (key == smaller ? range.high : range.low) = end;
    }
    if (!key || rowsReadBy(const_cast<SqlValExp*>(key), table) != sorted) continue;
    if (range.isNarrow() || (!best.key && (range.low || range.high))) best = range;
  }
  return best;
}

std::vector<RangeIndex::Range> RangeIndex::rangesOf(SqlLogicExp* conjunct,
                                                    const SqlResultTable& table, Side side) {
  std::vector<Range> ranges;
  const Operands alternatives = alternativesOf(conjunct);
  for (SqlLogicExp* alternative : alternatives) {
    if (alternatives.size() > 1 && mayFail(alternative)) return {};
    Range best;
    for (const SqlLogicExp* condition : conjunctsOf(alternative)) {
      const Range range = rangeOf(condition->cond, table, side);
      if (range.key && (!best.key || (range.isNarrow() && !best.isNarrow()))) best = range;
    }
    if (!best.key) return {};
    ranges.push_back(best);
  }
  return ranges;
}

// Of a.x >= b.low AND a.x <= b.high each condition tells one end. Just `a` if they don't go
// together. Texts don't, since how they compare depends on what stands on a condition's left.
RangeIndex::Range RangeIndex::intersectionOf(const Range& a, const Range& b,
                                             const SqlResultTable& table) {
  const int slot = plainSlotOf(*a.key, table);
  if (slot == RowLayout::kNoSlot || slot != plainSlotOf(*b.key, table) ||
      a.cond->compareType != b.cond->compareType || isText(a.cond->compareType)) {
    return a;
  }
  return {a.cond, a.key, a.low ? a.low : b.low, a.high ? a.high : b.high};
}

RangeIndex::RangeIndex(Evaluator& evaluator, const SqlResultTable& table, const Operands& conjuncts,
                       Side side) {
  std::vector<Range> chosen, halves;
  for (SqlLogicExp* conjunct : conjuncts) {
    std::vector<Range> ranges = rangesOf(conjunct, table, side);
    if (ranges.size() == 1 && !ranges.front().isNarrow() && !mayFail(conjunct)) {
      const Range half = ranges.front();
      for (const Range& other : halves) {
        const Range both = intersectionOf(half, other, table);
        if (both.isNarrow()) ranges.front() = both;
      }
      halves.push_back(half);
    }
    const bool isNarrow = !ranges.empty() && std::ranges::all_of(ranges, &Range::isNarrow);
    if (chosen.empty() || (isNarrow && !isNarrow_)) {
      chosen = std::move(ranges);
      isNarrow_ = isNarrow;
    }
  }
  for (const auto& [cond, key, low, high] : chosen) {
    Alternative& alternative = alternatives_.emplace_back();
    if (low)
      alternative.lows.emplace(evaluator, table, std::vector{JoinKeys::Equality{cond, key, low}});
    if (high)
      alternative.highs.emplace(evaluator, table, std::vector{JoinKeys::Equality{cond, key, high}});
    const JoinKeys& keys = low ? *alternative.lows : *alternative.highs;
    // A provider's own order of texts can't be had from bytes.
    if (!keys.encoder().comparesAsBytes()) {
      alternatives_.clear();
      isNarrow_ = false;
      return;
    }
  }
}

void RangeIndex::add(JoinTable::Entry& entry, const SqlRow& row) {
  for (Alternative& alternative : alternatives_) {
    JoinKeys& keys = alternative.lows ? *alternative.lows : *alternative.highs;
    const JoinKeys::Key key = keys.innerKey(row);
    if (!key) continue;
    const char* copy = copyBytes(key->data(), key->size(), keys_);
    alternative.places.push_back({{copy, key->size()}, &entry, entryCount_});
  }
  ++entryCount_;
}

void RangeIndex::finish() {
  for (Alternative& alternative : alternatives_) {
    std::ranges::sort(alternative.places, [](const Place& a, const Place& b) {
      const int order = a.key.compare(b.key);
      return order ? order < 0 : a.number < b.number;
    });
  }
  lastFoundBy_.assign(alternatives_.size() > 1 ? entryCount_ : 0, 0);
  search_ = 0;
}

void RangeIndex::clear() {
  for (Alternative& alternative : alternatives_) {
    alternative.places = {};
    alternative.unread = {};
  }
  keys_.release();
  entryCount_ = 0;
}

size_t RangeIndex::bytes() const {
  size_t bytes = keys_.reservedBytes();
  for (const Alternative& alternative : alternatives_)
    bytes += alternative.places.capacity() * sizeof(Place);
  return alternatives_.size() > 1 ? bytes + entryCount_ * sizeof search_ : bytes;
}

JoinTable::Entry* RangeIndex::findFirst(const SqlRow& row) {
  ++search_;
  for (auto& [lows, highs, places, unread] : alternatives_) {
    unread = {};
    const JoinKeys::Key low = lows ? lows->outerKey(row) : JoinKeys::Key("");
    if (!low) continue;
    const auto first = std::ranges::lower_bound(places, *low, {}, &Place::key);
    const JoinKeys::Key high = highs ? highs->outerKey(row) : std::nullopt;
    if (highs && !high) continue;
    const auto last =
        high ? std::ranges::upper_bound(places, *high, {}, &Place::key) : places.end();
    if (first < last) unread = {first, last};
  }
  return findNext();
}

JoinTable::Entry* RangeIndex::findNext() {
  for (Alternative& alternative : alternatives_) {
    while (!alternative.unread.empty()) {
      const Place& place = alternative.unread.front();
      alternative.unread = alternative.unread.subspan(1);
      if (lastFoundBy_.empty() || std::exchange(lastFoundBy_[place.number], search_) != search_)
        return place.entry;
    }
  }
  return nullptr;
}

}  // namespace engine
