/*
 * Finds the rows of a join whose key lies between ends computed from a searching row, by binary
 * search in sorted byte keys. The constructor picks one conjunct, or two that complete each other,
 * and makes an alternative for each branch of its OR. Then the order of calls matters: add() for
 * each row, finish() to sort them, and for each searching row search(), followed by findNext().
 * The rows found are candidates, since conjuncts that were not chosen are not tested here.
 */
#include "engine/exec/range_index.h"

#include <bit>

namespace engine {

// A comparison is one or two pairs of a smaller and a larger side, of which one is a key of the
// sorted rows and the other can be had from the row that searches.
RangeIndex::Range RangeIndex::rangeOf(const SqlCond* cond, const SqlResultTable& table, Side side) {
  if (!cond || cond->op & ~(kOpComparison | kOpBetween | kOpOpenLeft | kOpOpenRight) ||
      !isScalar(cond->compareType)) {
    return {};
  }
  std::vector<std::pair<SqlValExp*, SqlValExp*>> pairs;
  // In each pair the first side is not above the second. An equality sets neither of the two bits
  // below and gets both pairs, so its low and high ends are the same value.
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
      // An end is computed from the searching row, and a key when its row is added. So the end
      // must not read the sorted rows, and the key must read nothing else.
      if (!end || rowsReadBy(end, table) & sorted) continue;
      (key == smaller ? range.high : range.low) = end;
    }
    if (!key || rowsReadBy(const_cast<SqlValExp*>(key), table) != sorted) continue;
    if (!range.low && !range.high) continue;
    // For a.t BETWEEN b.low AND b.high with b's rows sorted, b.low and b.high are both keys, with
    // one end each. The two halves are joined here.
    best = best.key && range.quality() < 2 ? intersectionOf(best, range, table) : range;
  }
  return best;
}

std::vector<RangeIndex::Range> RangeIndex::rangesOf(SqlLogicExp* conjunct,
                                                    const SqlResultTable& table, Side side) {
  std::vector<Range> ranges;
  const Operands alternatives = alternativesOf(conjunct);
  for (SqlLogicExp* alternative : alternatives) {
    Range best;
    for (const SqlLogicExp* condition : conjunctsOf(alternative)) {
      const Range range = rangeOf(condition->cond, table, side);
      if (range.key && (!best.key || range.quality() > best.quality())) best = range;
    }
    // An OR helps only if each branch has a range. In b.x > a.x OR a.z = 1, with b's rows sorted,
    // the second branch can hold for any row of b.
    if (!best.key) return {};
    ranges.push_back(best);
  }
  return ranges;
}

// Of a.x >= b.low AND a.x <= b.high each condition tells one end. Just `a` if they don't go
// together. Texts don't, since how they compare depends on what stands on a condition's left.
RangeIndex::Range RangeIndex::intersectionOf(const Range& a, const Range& b,
                                             const SqlResultTable& table) {
  if (isText(a.cond->compareType) || isText(b.cond->compareType)) return a;
  const int slot = plainSlotOf(*a.key, table);
  if (slot != RowLayout::kNoSlot && slot == plainSlotOf(*b.key, table) &&
      a.cond->compareType == b.cond->compareType)
    return {a.cond, a.key, a.low ? a.low : b.low, a.high ? a.high : b.high};
  if (a.quality() || b.quality() || !a.low == !b.low) return a;
  // `near` has the high end and `far` the low one. Of b.low <= a.t AND b.high >= a.t, b.low is
  // sorted and read up to a.t, while b.high is the far end that must reach a.t.
  const Range &near = a.low ? b : a, &far = a.low ? a : b;
  return {near.cond, near.key, nullptr, near.high, {far.cond, far.key, far.low}};
}

RangeIndex::RangeIndex(Evaluator& evaluator, const SqlResultTable& table,
                       const std::vector<JoinKeys::Equality>& equalities, const Operands& conjuncts,
                       Side side, Order order)
    : order_(order) {
  std::vector<Range> chosen, halves;
  const auto qualityOf = [](const std::vector<Range>& ranges) {
    // A list is only as good as its worst alternative: qualities 2 and 0 count as 0. The -1 lets
    // even a half range beat none.
    return ranges.empty() ? -1 : std::ranges::min(ranges, {}, &Range::quality).quality();
  };
  for (SqlLogicExp* conjunct : conjuncts) {
    std::vector<Range> ranges = rangesOf(conjunct, table, side);
    if (ranges.size() == 1 && ranges.front().quality() == 0) {
      const Range half = ranges.front();
      for (const Range& other : halves) {
        const Range both = intersectionOf(half, other, table);
        if (both.quality() > ranges.front().quality()) ranges.front() = both;
      }
      // The half itself is kept, not what it was joined to, so that it can also pair with a later
      // conjunct.
      halves.push_back(half);
    }
    if (qualityOf(ranges) > qualityOf(chosen)) chosen = std::move(ranges);
  }
  isNarrow_ = qualityOf(chosen) == 2;
  std::vector<JoinKeys::Equality> shared = equalities;
  if (side == Side::kOuterRows) {
    for (JoinKeys::Equality& equality : shared) std::swap(equality.inner, equality.outer);
  }
  // The last, without an end, is for the rows whose range can't be told.
  if (!chosen.empty()) chosen.push_back({});
  for (const auto& [cond, key, low, high, farEnd] : chosen) {
    const auto keysUpTo = [&](const SqlCond* cond, const SqlValExp* key, const SqlValExp* end) {
      // The equalities come first in a key, so that rows equal in them lie together and a range is
      // one stretch among them. Without an end the key is just this beginning, which sorts before
      // the keys that extend it.
      std::vector<JoinKeys::Equality> parts = shared;
      if (end) parts.push_back({cond, key, end, true});
      return JoinKeys(evaluator, table, parts, conjuncts);
    };
    const bool hasFarEnds = farEnd.key;
    alternatives_.push_back(
        {hasFarEnds ? keysUpTo(farEnd.cond, farEnd.key, farEnd.low) : keysUpTo(cond, key, low),
         keysUpTo(cond, key, high), low != nullptr, high != nullptr, hasFarEnds});
    // A provider's own order of texts can't be had from bytes.
    if (!alternatives_.back().keys().encoder().comparesAsBytes()) {
      alternatives_.clear();
      isNarrow_ = false;
      return;
    }
  }
}

void RangeIndex::add(JoinTable::Entry& entry, const SqlRow& row) {
  const auto placeOf = [&](std::string_view key) {
    return Place{{copyBytes(key.data(), key.size(), keys_), key.size()},
                 static_cast<uint32_t>(entries_.size())};
  };
  const auto addTo = [&](Alternative& alternative) {
    const JoinKeys::Key key = alternative.keys().innerKey(row);
    if (!key) return;
    // Both keys are made before either is placed, so `reached` and `places` stay equally long, as
    // findReached() needs.
    if (alternative.hasFarEnds) {
      const JoinKeys::Key farEnd = alternative.lows.innerKey(row);
      if (!farEnd) return;
      alternative.reached.push_back(placeOf(*farEnd));
    }
    alternative.places.push_back(placeOf(*key));
  };
  const std::span ranges(alternatives_.begin(), alternatives_.end() - 1);
  // If a key can't be computed, the row goes to the last alternative, which is searched by the
  // equalities alone. There must be such an alternative, since it is split off above.
  if (!succeedsQuietly([&] { std::ranges::for_each(ranges, addTo); })) addTo(alternatives_.back());
  entries_.push_back(&entry);
}

void RangeIndex::finish() {
  for (Alternative& alternative : alternatives_) {
    std::ranges::sort(alternative.places, [](const Place& a, const Place& b) {
      const int order = a.key.compare(b.key);
      return order ? order < 0 : a.number < b.number;
    });
    if (alternative.hasFarEnds) findReached(alternative, entries_.size());
  }
  // Searches count from 1, so 0 marks an entry that none has found yet.
  lastFoundBy_.assign(mayFindTwice() ? entries_.size() : 0, 0);
  search_ = 0;
}

// Turns the far ends into a running maximum in the order of the places, which a binary search
// needs. Far ends 3, 9, 5 become 3, 9, 9: for a low end of 7 the reading starts at the second
// place, and takes in the third although that only reaches 5.
void RangeIndex::findReached(Alternative& alternative, size_t entries) {
  LargeVector<std::string_view> farEnds(entries);
  for (const Place& place : alternative.reached) farEnds[place.number] = place.key;
  std::string_view largest;
  for (size_t i = 0; const Place& place : alternative.places) {
    largest = std::max(largest, farEnds[place.number]);
    alternative.reached[i++] = {largest, place.number};
  }
}

void RangeIndex::clear() {
  for (Alternative& alternative : alternatives_) {
    alternative.places = {};
    alternative.reached = {};
    alternative.unread = {};
  }
  keys_.release();
  entries_ = {};
}

size_t RangeIndex::bytes() const {
  size_t bytes = keys_.reservedBytes() + entries_.capacity() * sizeof entries_[0];
  for (const Alternative& alternative : alternatives_)
    bytes += (alternative.places.capacity() + alternative.reached.capacity()) * sizeof(Place);
  return mayFindTwice() ? bytes + entries_.size() * sizeof search_ : bytes;
}

// False if a key of the searching row can't be computed. Some alternatives may then still hold
// what an earlier search left, so findNext() must not be called.
bool RangeIndex::search(const SqlRow& row) {
  ++search_;
  const bool searched = succeedsQuietly([&] {
    for (Alternative& alternative : alternatives_) searchIn(alternative, row);
  });
  if (searched && order_ == Order::kAdded) putInOrder();
  return searched;
}

void RangeIndex::searchIn(Alternative& alternative, const SqlRow& row) {
  alternative.unread = {};
  if (alternative.places.empty()) return;
  const JoinKeys::Key low = alternative.lows.outerKey(row);
  const JoinKeys::Key high = alternative.highs.outerKey(row);
  if (!low || !high) return;
  // Behind all keys that begin with the equalities' comes that with a byte that begins no part.
  lastKey_ = *high;
  if (!alternative.hasHigh) lastKey_ += '\xFF';
  const std::span<const Place> places = alternative.places;
  const std::span<const Place> begins = alternative.hasFarEnds ? alternative.reached : places;
  const auto first = std::ranges::lower_bound(begins, *low, {}, &Place::key) - begins.begin();
  const auto last = std::ranges::upper_bound(places, lastKey_, {}, &Place::key) - places.begin();
  // An inverted range can put `first` behind `last`: for keys 1, 5, 10 and the ends 9 and 3 they
  // are 2 and 1. Such a search finds nothing.
  if (first < last) alternative.unread = places.subspan(first, last - first);
}

// A few numbers are sorted. Many are marked in a set of bits, which takes no longer than to look at
// their entries.
void RangeIndex::putInOrder() {
  constexpr size_t kBits = 64;
  found_.clear();
  taken_ = 0;
  for (Alternative& alternative : alternatives_) {
    for (const Place& place : alternative.unread) found_.push_back(place.number);
  }
  if (found_.size() < entries_.size() / kBits) {
    std::ranges::sort(found_);
    found_.erase(std::ranges::unique(found_).begin(), found_.end());
    return;
  }
  // Number 130 is bit 2 of word 2. Reading the words upwards, lowest bit first, gives the numbers
  // in the order of add(), and each once, even if several alternatives found it.
  marks_.assign(entries_.size() / kBits + 1, 0);
  for (const uint32_t number : found_) marks_[number / kBits] |= uint64_t{1} << number % kBits;
  found_.clear();
  for (size_t i = 0; i < marks_.size(); ++i) {
    for (uint64_t rest = marks_[i]; rest; rest &= rest - 1)
      found_.push_back(static_cast<uint32_t>(i * kBits + std::countr_zero(rest)));
  }
}

JoinTable::Entry* RangeIndex::findNext() {
  if (order_ == Order::kAdded) return taken_ < found_.size() ? entries_[found_[taken_++]] : nullptr;
  for (Alternative& alternative : alternatives_) {
    while (!alternative.unread.empty()) {
      const Place& place = alternative.unread.front();
      alternative.unread = alternative.unread.subspan(1);
      // An entry already stamped with this search's number has been returned before, and is passed
      // over.
      if (lastFoundBy_.empty() || std::exchange(lastFoundBy_[place.number], search_) != search_)
        return entries_[place.number];
    }
  }
  return nullptr;
}

}  // namespace engine
