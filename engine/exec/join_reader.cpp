#include "engine/exec/join_reader.h"

#include "engine/base/trace.h"
#include "engine/exec/direct_reader.h"
#include "engine/exec/hashed_side.h"
#include "engine/exec/record_index.h"
#include "engine/exec/sorted_sides.h"

namespace engine {
namespace {

constexpr size_t kFirstAttemptShare = 8, kCorrelatedShare = 2, kBesideHashShare = 16;
// Outer rows that promise to take this many times the memory are not given a second attempt.
constexpr double kClearExcess = 1.5;
// So many records of a key on average are too many to be compared with each outer row. A pass over
// the table takes about as long as comparing so many.
constexpr size_t kCrowd = 256, kRecordsPerPass = 4;
// Where records are read as needed, so many looks at them for an outer row are few, and so many for
// each record that was read are too many.
constexpr size_t kFewLooks = 64, kPatience = 4;

class JoinReader final : public DirectReader {
 public:
  JoinReader(SqlStmtNode& node, RowStream* outer, RowBuffer* derived)
      : DirectReader(node, derived),
        outer_(outer),
        left_(node.tables.front()->joinType == SqlJoinType::kLeft),
        conditions_(conditionsOf(node, evaluator_)),
        keys_(evaluator_, table_, conditions_.equalities, besideKeys()),
        limit_(memoryFor(statement_.connection.cacheOptions)),
        records_(RangeIndex::Side::kRecords, evaluator_, table_, keys_, conditions_,
                 orderOfMatches()),
        keptRecords_(keys_.encoder(), table_.firstOwnSlot, table_.columnSlotCount),
        outerRows_(RangeIndex::Side::kOuterRows, evaluator_, table_, keys_, conditions_,
                   orderOfMatches()),
        noColumns_(table_) {}

  void open() override {
    way_ = Way::kUndecided;
    outerEnded_ = false;
    row_->outer = nullptr;
  }

  bool produce(BatchSink& sink) override {
    return produceFrom([this] { return next(); }, sink);
  }

  const SqlRow* next() override {
    if (way_ == Way::kUndecided) chooseFirstWay();
    while (way_ == Way::kHashedOuterRows) {
      if (nextPastOuterRows()) return &*row_;
      chooseNextWay();
    }
    return way_ != Way::kDone && nextForOuterRow() ? &*row_ : nullptr;
  }

 private:
  enum class Way {
    kUndecided,
    kReadAsNeeded,
    kHashedTable,
    kIndexedTable,
    kHashedOuterRows,
    kMerge,
    kDone
  };

  // Hashing needs no disk, so it keeps to the memory size even without a cache.
  static MemoryLimit memoryFor(const DiskCacheOptions& cache) {
    if (cache.enabled()) return MemoryLimit::of(cache);
    return {.bytes =
                static_cast<size_t>(std::max(cache.memoryBytes, DiskCacheOptions().memoryBytes))};
  }

  // Of ? <> 0 AND b.x = a.x / ? the first is tested on the table alone, and still guards a's keys.
  Operands besideKeys() const {
    Operands conditions = conditions_.matching;
    conditions.insert(conditions.end(), conditions_.local.begin(), conditions_.local.end());
    return conditions;
  }

  bool isCorrelated() const { return table_.query->isCorrelated(); }

  // Without an equality, a range is often too long to be put in order.
  RangeIndex::Order orderOfMatches() const {
    return keys_.empty() || !givesValues_ ? RangeIndex::Order::kAny : RangeIndex::Order::kAdded;
  }

  const SqlRow* nextOuterRow() {
    if (outerEnded_) return nullptr;
    const SqlRow* row = outer_ ? outer_->next() : &*noColumns_;
    outerEnded_ = !outer_ || !row;
    return row;
  }

  // ---- Choosing

  // A correlated subquery has no second good way.
  MemoryLimit firstAttemptLimit() const {
    return limit_.dividedBy(isCorrelated() ? kCorrelatedShare : kFirstAttemptShare);
  }

  // Without an equality, or with one that leaves many candidates, the side that is sorted counts.
  // e.x BETWEEN p.low AND p.high is quickly answered only where it is x that is.
  bool onlyOuterRowsHelp() const { return isCrowded() && isBetterSorted(outerRows_, records_); }
  bool onlyRecordsHelp() const { return isCrowded() && isBetterSorted(records_, outerRows_); }
  static bool isBetterSorted(const HashedSide& a, const HashedSide& b) {
    return a.hasNarrowRange() > b.hasNarrowRange() || a.hasRange() > b.hasRange();
  }
  bool isCrowded() const { return keys_.empty() || recordsPerKey_ > kCrowd; }

  void chooseFirstWay() {
    waiting_ = nextOuterRow();
    if (!waiting_) {
      way_ = Way::kDone;
    } else if (isCorrelated() && keys_.empty() && !hashed_ && !isWorthSorting()) {
      way_ = Way::kReadAsNeeded;
    } else if (hashed_ ||
               (!tooLarge_ && !onlyOuterRowsHelp() &&
                (hashTable(firstAttemptLimit()) || (onlyRecordsHelp() && hashTable(limit_))))) {
      way_ = Way::kHashedTable;
    } else if ((tooLarge_ = isCorrelated())) {
      if (!index_) indexTable();
      way_ = Way::kIndexedTable;
    } else {
      hashOuterRows();
    }
  }

  // Sorts the table that has been read as needed, if that has become dear and memory allows it.
  bool isWorthSorting() {
    ++runs_;
    if (tooLarge_ || !records_.hasRange() ||
        looks_ <= kPatience * (recordsSeen_ + kFewLooks * runs_)) {
      return false;
    }
    keptRecords_.clear();
    recordsSeen_ = 0;
    scanning_ = allKept_ = false;
    tooLarge_ = !hashTable(limit_);
    return !tooLarge_;
  }

  // A merge compares all rows of a key. If these are many, further passes over the table are
  // better, up to a point.
  bool canMerge() const {
    const bool mayPass =
        isCrowded() && outerRows_.hasRange() && passes_ < recordsPerKey_ / kRecordsPerPass;
    return !keys_.empty() && !mayPass && statement_.connection.cacheOptions.enabled();
  }

  // After a pass of the table over hashed outer rows. The pass has counted the table's records, so
  // it is now known whether they would fit into the whole memory.
  void chooseNextWay() {
    outerRows_.clear();
    if (!waiting_) {
      way_ = Way::kDone;
    } else if (!onlyOuterRowsHelp() &&
               !limit_.reachedBy(recordsSeen_, recordsSeen_ * bytesPerRecord_) &&
               hashTable(limit_)) {
      way_ = Way::kHashedTable;
    } else if (canMerge()) {
      sortBothSides();
    } else {
      hashOuterRows();
    }
  }

  // False if they don't fit, or if it is the outer rows that must be sorted. It then leaves an
  // estimate of the table's size, from how far it came.
  bool hashTable(MemoryLimit limit) {
    bool fits = true;
    for (startScan(conditions_.local); nextRecord();) {
      fits = !limit.reachedBy(records_.size(), records_.bytes());
      if (!fits) break;
      if (const JoinKeys::Key key = keys_.innerKey(*row_)) records_.add(key, *row_);
    }
    recordsPerKey_ = records_.rowsPerKey();
    if (fits && !onlyOuterRowsHelp()) {
      records_.finish();
      traceWay("its rows are hashed");
      return hashed_ = true;
    }
    bytesPerRecord_ = records_.bytes() / std::max<size_t>(records_.size(), 1);
    estimatedRecords_ = records_.size() / shareRead();
    records_.clear();
    return false;
  }

  void indexTable() {
    traceWay("its rows are indexed");
    Slots kept = slotRange(table_.firstOwnSlot, table_.columnSlotCount);
    if (!givesValues_) {
      std::erase_if(kept, [&](int slot) {
        return conditions_.matching.empty() ||
               !(table_.slotColumns[slot]->usage & kUsedInCondition);
      });
    }
    auto index = std::make_unique<RecordIndex>(statement_, keys_.encoder(), std::move(kept));
    for (startScan(conditions_.local); nextRecord();) {
      if (const JoinKeys::Key key = keys_.innerKey(*row_)) index->add(*key, *row_);
    }
    index->finish();
    index_ = std::move(index);
    std::fill_n(row_->cells(), table_.columnSlotCount, Value{});
  }

  void hashOuterRows() {
    traceWay("the outer rows are hashed");
    outerRows_.clear();
    const auto hashUpTo = [&](MemoryLimit limit) {
      while (waiting_ &&
             !(outerRows_.size() && limit.reachedBy(outerRows_.size(), outerRows_.bytes()))) {
        outerRows_.add(keys_.outerKey(*waiting_), *waiting_);
        waiting_ = nextOuterRow();
      }
    };
    // If neither side fits, a pass over the table would only put off the merge.
    const bool mayMerge =
        canMerge() && limit_.reachedBy(estimatedRecords_, estimatedRecords_ * bytesPerRecord_);
    hashUpTo(limit_.dividedBy(kFirstAttemptShare));
    if (waiting_ && mayMerge &&
        outerRows_.bytes() > kClearExcess * outer_->shareGiven() * limit_.bytes)
      return sortBothSides();
    hashUpTo(limit_);
    if (waiting_ && mayMerge) return sortBothSides();
    outerRows_.finish();
    way_ = Way::kHashedOuterRows;
    ++passes_;
    scanning_ = true;
    recordsSeen_ = 0;
    startScan(conditions_.local);
  }

  void sortBothSides() {
    traceWay("both sides are sorted");
    // Outer rows that are hashed hold all of the memory until the last of them has been moved.
    sorted_.emplace(statement_, table_, keys_.encoder(),
                    limit_.dividedBy(outerRows_.size() ? kBesideHashShare : 2),
                    limit_.dividedBy(2));
    const auto add = [&](const SqlRow& row) {
      const JoinKeys::Key key = keys_.outerKey(row);
      if (key || left_) sorted_->addOuterRow(key, row);
    };
    while (const HashedSide::Entry* entry = outerRows_.nextUnmatched()) {
      outerRows_.load(*entry, *row_);
      add(*row_);
    }
    outerRows_.clear();
    std::fill_n(row_->cells(), table_.firstOwnSlot, Value{});
    for (; waiting_; waiting_ = nextOuterRow()) add(*waiting_);
    sorted_->finishOuterRows();
    for (startScan(conditions_.local); nextRecord();) {
      if (const JoinKeys::Key key = keys_.innerKey(*row_)) sorted_->addRecord(*key, *row_);
    }
    sorted_->finishRecords();
    way_ = Way::kMerge;
  }

  void traceWay(const char* way) const {
    TRACE(TM_INFORMATION, "Joining table:%ls, %s.", node_.tables.front()->name, way);
  }

  // ---- Joining

  // A pair that matches keeps a LEFT JOIN from making its NULL row, even if the filter then drops
  // it.
  bool acceptsMatch(bool& matched) {
    statement_.checkAbort();
    if (!allHold(conditions_.matching)) return false;
    matched = true;
    return allHold(conditions_.filtering);
  }

  // A LEFT JOIN's table has only such WHERE conditions as reject the NULL row.
  bool acceptsNullRow() {
    if (!left_ || node_.where) return false;
    fillWithNulls(*row_);
    return allHold(conditions_.filtering);
  }

  // For the ways that take the outer rows one by one, and find each one's records.
  bool nextForOuterRow() {
    if (!row_->outer && !moveToNextOuterRow()) return false;
    do {
      while (loadCandidate()) {
        if (acceptsMatch(matched_)) return true;
      }
      if (!std::exchange(matched_, true) && acceptsNullRow()) return true;
    } while (moveToNextOuterRow());
    return false;
  }

  bool moveToNextOuterRow() {
    matched_ = false;
    // The outer row is read through `outer`, which works only where the row's own cells are empty.
    if (!row_->outer) std::fill_n(row_->cells(), table_.firstOwnSlot, Value{});
    row_->outer = way_ == Way::kMerge ? sorted_->nextOuterRow()
                  : waiting_          ? std::exchange(waiting_, nullptr)
                                      : nextOuterRow();
    if (!row_->outer || way_ == Way::kMerge) return row_->outer;
    const JoinKeys::Key key = keys_.outerKey(*row_->outer);
    if (way_ == Way::kHashedTable) {
      records_.search(key, *row_->outer);
    } else if (way_ == Way::kIndexedTable) {
      index_->seek(key);
    } else {
      nextKept_ = keptRecords_.find(key);
      isBehindKept_ = false;
    }
    return true;
  }

  bool loadCandidate() {
    if (way_ == Way::kHashedTable) {
      const HashedSide::Entry* const record = records_.nextCandidate();
      if (record) records_.load(*record, *row_);
      return record;
    }
    if (way_ == Way::kIndexedTable) return index_->loadNext(row_->cells());
    if (way_ == Way::kReadAsNeeded) return loadAsNeeded();
    const SqlRow* record = sorted_->nextMatch();
    if (!record) return false;
    std::copy(record->cells() + table_.firstOwnSlot, record->cells() + table_.columnSlotCount,
              row_->cells() + table_.firstOwnSlot);
    return true;
  }

  // First the records that are kept, and then those behind them. These are kept too if memory
  // allows, and else are read again for the next outer row.
  bool loadAsNeeded() {
    ++looks_;
    if (nextKept_) {
      keptRecords_.load(*std::exchange(nextKept_, nextKept_->next), *row_);
      return true;
    }
    const size_t kept = keptRecords_.size();
    if (!std::exchange(isBehindKept_, true) && (!scanning_ || recordsSeen_ > kept)) {
      if (allKept_) return false;
      startScan(conditions_.local);
      for (recordsSeen_ = 0; recordsSeen_ < kept; ++recordsSeen_) nextRecord();
    }
    scanning_ = nextRecord();
    if (!scanning_) {
      allKept_ = recordsSeen_ == kept;
      return false;
    }
    if (recordsSeen_++ == kept && !limit_.reachedBy(kept, keptRecords_.bytes()))
      keptRecords_.add(keys_.innerKey(*row_), *row_);
    return true;
  }

  // For hashed outer rows: the table streams past them, and at its end a LEFT JOIN gives those that
  // no record has matched.
  bool nextPastOuterRows() {
    while (scanning_) {
      while (HashedSide::Entry* const outerRow = outerRows_.nextCandidate()) {
        outerRows_.load(*outerRow, *row_);
        if (acceptsMatch(outerRow->matched)) return true;
      }
      scanning_ = nextRecord();
      if (scanning_) outerRows_.search(keys_.innerKey(*row_), *row_);
      ++recordsSeen_;
    }
    while (const HashedSide::Entry* const outerRow = left_ ? outerRows_.nextUnmatched() : nullptr) {
      outerRows_.load(*outerRow, *row_);
      if (acceptsNullRow()) return true;
    }
    return false;
  }

  RowStream* const outer_;
  const bool left_;
  const JoinConditions conditions_;
  JoinKeys keys_;
  const MemoryLimit limit_;

  Way way_ = Way::kUndecided;
  const SqlRow* waiting_ = nullptr;  // an outer row that has been read and not yet dealt with
  bool outerEnded_ = false, matched_ = false;

  // These outlast a run of a correlated subquery.
  HashedSide records_;
  bool hashed_ = false, tooLarge_ = false;
  std::unique_ptr<RecordIndex> index_;
  size_t estimatedRecords_ = 0, recordsSeen_ = 0, bytesPerRecord_ = 0, recordsPerKey_ = 0;
  // And so do these, of a table that is read as needed.
  JoinTable keptRecords_;
  const JoinTable::Entry* nextKept_ = nullptr;
  bool isBehindKept_ = false, allKept_ = false;
  size_t runs_ = 0, looks_ = 0;

  HashedSide outerRows_;
  bool scanning_ = false;
  size_t passes_ = 0;

  std::optional<SortedSides> sorted_;

  ScratchRow noColumns_;
};

}  // namespace

std::unique_ptr<TableReader> makeJoinReader(SqlStmtNode& node, RowStream* outer,
                                            RowBuffer* derived) {
  return std::make_unique<JoinReader>(node, outer, derived);
}

}  // namespace engine
