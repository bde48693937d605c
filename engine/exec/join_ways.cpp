/*
 * Joins a table to a stream of outer rows, each way holding different rows in memory and trying
 * pairs in a different order. JoinSides hands out the outer rows, scans the table's records into
 * one shared joined row, and judges each pair. Four ways only supply candidates to the loop in
 * `ForEachOuterRow::next`, while HashedOuterRows lets the records drive and looks up outer rows. A
 * call of `next` leaves its result in the shared row, and the following call resumes from there.
 * Before the first, HashedTable needs `read` and `finish`, and HashedOuterRows needs `fill` and
 * `startPass`.
 */
#include "engine/exec/join_ways.h"

namespace engine {
namespace {

// With a limit of 160 MB, MergedSides sorts outer rows in 10 MB while hashed ones still hold
// memory, otherwise in 80 MB.
constexpr size_t kBesideHashShare = 16;
// Where records are read as needed, so many looks at them for an outer row are few, and so many for
// each record that was read are too many.
constexpr size_t kFewLooks = 64, kPatience = 4;

// Without an equality, a range is often too long to be put in order.
RangeIndex::Order orderOfMatches(JoinSides& sides) {
  // The order of matches can't show if one match settles the outer row or no values are given.
  const bool isAny = sides.keys().empty() || sides.isDecided(true) || !sides.givesValues();
  return isAny ? RangeIndex::Order::kAny : RangeIndex::Order::kAdded;
}

HashedSide makeSide(RangeIndex::Side side, JoinSides& sides) {
  return {side,         sides.evaluator(),  sides.table(),
          sides.keys(), sides.conditions(), orderOfMatches(sides)};
}

// The columns that an index has to hold.
Slots keptSlots(const JoinSides& sides) {
  const SqlResultTable& table = sides.table();
  Slots kept = slotRange(table.firstOwnSlot, table.columnSlotCount);
  // Without values to give, only columns that the match conditions read are needed, and none if
  // there are no such conditions.
  if (!sides.givesValues()) {
    std::erase_if(kept, [&](int slot) {
      return sides.conditions().matching.empty() ||
             !(table.slotColumns[slot]->usage & kUsedInCondition);
    });
  }
  return kept;
}

}  // namespace

// ---- HashedTable

HashedTable::HashedTable(JoinSides& sides)
    : ForEachOuterRow(sides), records_(makeSide(RangeIndex::Side::kRecords, sides)) {}

bool HashedTable::read(MemoryLimit limit) {
  bool fits = true;
  for (sides_.startScan(); sides_.nextRecord();) {
    fits = !limit.reachedBy(records_.size(), records_.bytes());
    if (!fits) break;
    const JoinKeys::Key key = sides_.keys().innerKey(sides_.row());
    // A record without a key matches nothing. Where the key alone decides, one record per key is
    // enough: of the keys 7, 7 and NULL, one record is kept.
    if (key && !(sides_.isDecidedByKey() && records_.has(key))) records_.add(key, sides_.row());
  }
  recordsPerKey_ = records_.rowsPerKey();
  return fits;
}

void HashedTable::finish() {
  records_.finish();
  const bool isLookedUp = !sides_.keys().empty() || records_.hasRange();
  sides_.trace(isLookedUp ? "its rows are hashed"
                          : "each of its rows is tried with each outer row");
}

void HashedTable::giveUp() {
  // Both estimates must precede `clear`. If 1000 records took 64,000 bytes after a quarter of the
  // table, these are 64 bytes each and 4000 records in all.
  bytesPerRecord_ = records_.bytes() / std::max<size_t>(records_.size(), 1);
  estimatedRecords_ = records_.size() / sides_.shareRead();
  records_.clear();
}

inline const SqlRow* HashedTable::nextOuterRow() {
  const SqlRow* const row = sides_.takeOuterRow();
  if (row) records_.search(sides_.keys().outerKey(*row), *row);
  return row;
}

inline bool HashedTable::loadCandidate() {
  const HashedSide::Entry* const record = records_.nextCandidate();
  if (record) records_.load(*record, sides_.row());
  return record;
}

// ---- IndexedTable

IndexedTable::IndexedTable(JoinSides& sides)
    : ForEachOuterRow(sides), index_(sides.statement(), sides.keys().encoder(), keptSlots(sides)) {
  sides.trace("its rows are indexed");
  for (sides.startScan(); sides.nextRecord();) {
    if (const JoinKeys::Key key = sides.keys().innerKey(sides.row())) index_.add(*key, sides.row());
  }
  index_.finish();
  // The scan leaves its last record in the row, and `loadNext` may not overwrite all of it, since
  // the index can hold fewer columns.
  std::fill_n(sides.row().cells(), sides.table().columnSlotCount, Value{});
}

inline const SqlRow* IndexedTable::nextOuterRow() {
  const SqlRow* const row = sides_.takeOuterRow();
  if (row) index_.seek(sides_.keys().outerKey(*row));
  return row;
}

inline bool IndexedTable::loadCandidate() { return index_.loadNext(sides_.row().cells()); }

// ---- TableAsNeeded

TableAsNeeded::TableAsNeeded(JoinSides& sides)
    : ForEachOuterRow(sides),
      kept_(sides.keys().encoder(), sides.table().firstOwnSlot, sides.table().columnSlotCount) {}

bool TableAsNeeded::isDear() const {
  // With 1000 records seen and 10 runs, the bound is 4 * (1000 + 640) = 6560 looks.
  return looks_ > kPatience * (recordsSeen_ + kFewLooks * runs_);
}

void TableAsNeeded::forgetRecords() {
  // `nextKept_` may still point to a cleared entry, so `nextOuterRow` has to come before the next
  // `loadCandidate`.
  kept_.clear();
  recordsSeen_ = 0;
  scanning_ = allKept_ = false;
}

inline const SqlRow* TableAsNeeded::nextOuterRow() {
  const SqlRow* const row = sides_.takeOuterRow();
  if (!row) return nullptr;
  nextKept_ = kept_.find(sides_.keys().outerKey(*row));
  isBehindKept_ = false;
  return row;
}

// First the records that are kept, and then those behind them.
inline bool TableAsNeeded::loadCandidate() {
  ++looks_;
  if (nextKept_) {
    kept_.load(*std::exchange(nextKept_, nextKept_->next), sides_.row());
    return true;
  }
  const size_t kept = kept_.size();
  // A scan standing directly behind the kept records simply goes on. If 100 are kept and the last
  // outer row read up to the 150th, the table is scanned anew and the first 100 are skipped.
  if (!std::exchange(isBehindKept_, true) && (!scanning_ || recordsSeen_ > kept)) {
    if (allKept_) return false;
    sides_.startScan();
    for (recordsSeen_ = 0; recordsSeen_ < kept; ++recordsSeen_) sides_.nextRecord();
  }
  scanning_ = sides_.nextRecord();
  if (!scanning_) {
    allKept_ = recordsSeen_ == kept;
    return false;
  }
  // Only the record directly behind the kept ones is added, so these are the table's first records
  // without a gap, and their number is also a position in the scan. That is why one without a key
  // is added too. Records from the scan are returned whatever their key.
  if (recordsSeen_++ == kept && !sides_.limit().reachedBy(kept, kept_.bytes()))
    kept_.add(sides_.keys().innerKey(sides_.row()), sides_.row());
  return true;
}

// ---- HashedOuterRows

HashedOuterRows::HashedOuterRows(JoinSides& sides)
    : sides_(sides), rows_(makeSide(RangeIndex::Side::kOuterRows, sides)) {}

bool HashedOuterRows::fill(MemoryLimit limit) {
  if (rows_.size() == 0) sides_.trace("the outer rows are hashed");
  while (const SqlRow* const row = sides_.waitingRow()) {
    // The limit is tested before a row is taken, so the one that no longer fits stays waiting for
    // a later pass or another way.
    if (rows_.size() && limit.reachedBy(rows_.size(), rows_.bytes())) return true;
    rows_.add(sides_.keys().outerKey(*row), *row);
    sides_.takeOuterRow();
  }
  return false;
}

void HashedOuterRows::startPass() {
  rows_.finish();
  ++passes_;
  scanning_ = true;
  recordsSeen_ = 0;
  sides_.startScan();
}

// At the end of the table a LEFT JOIN gives the outer rows that no record has matched.
bool HashedOuterRows::next() {
  SqlRow& row = sides_.row();
  while (scanning_) {
    while (HashedSide::Entry* const outerRow = rows_.nextCandidate()) {
      if (sides_.isDecided(outerRow->matched)) {
        // A matched row here means that an earlier record had the same key, and that record has
        // settled the other outer rows of this key too.
        if (sides_.isDecidedByKey()) break;
        continue;
      }
      rows_.load(*outerRow, row);
      if (sides_.acceptsMatch(outerRow->matched)) return true;
    }
    scanning_ = sides_.nextRecord();
    if (scanning_) rows_.search(sides_.keys().innerKey(row), row);
    ++recordsSeen_;
  }
  if (!sides_.isLeftJoin()) return false;
  while (const HashedSide::Entry* const outerRow = rows_.nextUnmatched()) {
    rows_.load(*outerRow, row);
    if (sides_.acceptsNullRow()) return true;
  }
  return false;
}

// ---- MergedSides

// Outer rows that are hashed hold all of the memory until the last of them has been moved.
MergedSides::MergedSides(JoinSides& sides, HashedSide& hashed)
    : ForEachOuterRow(sides),
      sorted_(sides.statement(), sides.table(), sides.keys().encoder(),
              sides.limit().dividedBy(hashed.size() ? kBesideHashShare : 2),
              sides.limit().dividedBy(2)) {
  sides.trace("both sides are sorted");
  SqlRow& joined = sides.row();
  const auto add = [&](const SqlRow& row) {
    // An outer row without a key can match no record, and only a LEFT JOIN still has to give it.
    const JoinKeys::Key key = sides.keys().outerKey(row);
    if (key || sides.isLeftJoin()) sorted_.addOuterRow(key, row);
  };
  while (const HashedSide::Entry* const entry = hashed.nextUnmatched()) {
    hashed.load(*entry, joined);
    add(joined);
  }
  // Frees the hashed rows' memory before the remaining outer rows and the records are taken.
  hashed.clear();
  std::fill_n(joined.cells(), sides.table().firstOwnSlot, Value{});
  while (const SqlRow* const row = sides.takeOuterRow()) add(*row);
  sorted_.finishOuterRows();
  for (sides.startScan(); sides.nextRecord();) {
    if (const JoinKeys::Key key = sides.keys().innerKey(joined)) sorted_.addRecord(*key, joined);
  }
  sorted_.finishRecords();
}

inline const SqlRow* MergedSides::nextOuterRow() { return sorted_.nextOuterRow(); }

inline bool MergedSides::loadCandidate() {
  const SqlRow* const record = sorted_.nextMatch();
  if (!record) return false;
  const SqlResultTable& table = sides_.table();
  // Only the table's own columns are copied, as the cells before them must stay empty for the
  // outer row to show through.
  std::copy(record->cells() + table.firstOwnSlot, record->cells() + table.columnSlotCount,
            sides_.row().cells() + table.firstOwnSlot);
  return true;
}

// ---- ForEachOuterRow

template <class Way>
bool ForEachOuterRow<Way>::next() {
  // A set `outer` means that the last call returned in the middle of this outer row, whose
  // remaining candidates come next.
  if (!sides_.row().outer && !moveToNextOuterRow()) return false;
  do {
    while (!sides_.isDecided(matched_) && way().loadCandidate()) {
      if (sides_.acceptsMatch(matched_)) return true;
    }
    // Setting `matched_` keeps the null row from being given twice. The next call may ask for a
    // candidate once more, so `loadCandidate` must be able to answer false repeatedly.
    if (!std::exchange(matched_, true) && sides_.acceptsNullRow()) return true;
  } while (moveToNextOuterRow());
  return false;
}

template <class Way>
inline bool ForEachOuterRow<Way>::moveToNextOuterRow() {
  SqlRow& row = sides_.row();
  matched_ = false;
  // The outer row is read through `outer`, which works only where the row's own cells are empty.
  if (!row.outer) std::fill_n(row.cells(), sides_.table().firstOwnSlot, Value{});
  row.outer = way().nextOuterRow();
  return row.outer;
}

// `next` is defined here and not in the header, so each new `Way` needs its own line, or linking
// fails.
template class ForEachOuterRow<HashedTable>;
template class ForEachOuterRow<IndexedTable>;
template class ForEachOuterRow<TableAsNeeded>;
template class ForEachOuterRow<MergedSides>;

}  // namespace engine
