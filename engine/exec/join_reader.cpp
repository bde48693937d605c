#include "engine/exec/join_reader.h"

#include "engine/base/trace.h"
#include "engine/exec/direct_reader.h"
#include "engine/exec/external_sort.h"
#include "engine/exec/join_conditions.h"
#include "engine/exec/range_index.h"
#include "engine/exec/record_index.h"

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

// The sorted records of a table, visited in the order of their keys.
class SortedRecords {
 public:
  SortedRecords(DamStmt& statement, const SqlResultTable& table, const KeyEncoder& keys,
                MemoryLimit limit)
      : keys_(keys),
        sorter_(statement, table, keys, slotRange(table.firstOwnSlot, table.columnSlotCount),
                limit),
        matches_(statement.connection, table, slotRange(table.firstOwnSlot, table.columnSlotCount),
                 limit) {}

  void add(std::string_view key, const SqlRow& row) { sorter_.add(key, row); }
  void finish() {
    sorter_.finish();
    ahead_ = sorter_.next();
  }

  // The records with this key, which is not below any asked for before.
  RowBuffer& matchesOf(std::string_view key) {
    if (!key_ || keys_.compare(key, *key_) != 0) {
      key_ = key;
      matches_.clear();
      for (int order; ahead_ && (order = keys_.compare(sorter_.key(), key)) <= 0;
           ahead_ = sorter_.next()) {
        if (order == 0) matches_.add(*ahead_);
      }
    }
    matches_.finish();
    return matches_;
  }

 private:
  const KeyEncoder& keys_;
  RowSorter sorter_;
  const SqlRow* ahead_ = nullptr;
  std::optional<std::string> key_;
  RowBuffer matches_;
};

class JoinReader final : public DirectReader {
 public:
  JoinReader(SqlStmtNode& node, RowStream* outer, RowBuffer* derived)
      : DirectReader(node, derived),
        outer_(outer),
        left_(node.tables.front()->joinType == SqlJoinType::kLeft),
        conditions_(conditionsOf(node, evaluator_)),
        keys_(evaluator_, table_, conditions_.equalities),
        limit_(memoryFor(statement_.connection.cacheOptions)),
        firstSorted_(keys_.empty() ? 0 : JoinTable::kMany),
        recordRanges_(evaluator_, table_, conditions_.equalities, conditions_.matching,
                      RangeIndex::Side::kRecords, orderOfMatches()),
        outerRanges_(evaluator_, table_, conditions_.equalities,
                     isCorrelated() ? Operands() : conditions_.matching,
                     RangeIndex::Side::kOuterRows, orderOfMatches()),
        records_(keys_.encoder(), table_.firstOwnSlot, table_.columnSlotCount),
        outerRows_(keys_.encoder(), 0, table_.firstOwnSlot),
        noColumns_(table_) {}

  void open() override {
    way_ = Way::kUndecided;
    outerEnded_ = false;
    entry_ = nullptr;
    matches_ = nullptr;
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
  bool onlyOuterRowsHelp() const {
    return isCrowded() && (outerRanges_.isNarrow() > recordRanges_.isNarrow() ||
                           outerRanges_.isUsable() > recordRanges_.isUsable());
  }
  bool onlyRecordsHelp() const {
    return isCrowded() && (recordRanges_.isNarrow() > outerRanges_.isNarrow() ||
                           recordRanges_.isUsable() > outerRanges_.isUsable());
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
    if (tooLarge_ || !recordRanges_.isUsable() ||
        looks_ <= kPatience * (recordsSeen_ + kFewLooks * runs_)) {
      return false;
    }
    records_.clear();
    recordsSeen_ = 0;
    scanning_ = allKept_ = false;
    tooLarge_ = !hashTable(limit_);
    return !tooLarge_;
  }

  // A merge compares all rows of a key. If these are many, further passes over the table are
  // better, up to a point.
  bool canMerge() const {
    const bool mayPass =
        isCrowded() && outerRanges_.isUsable() && passes_ < recordsPerKey_ / kRecordsPerPass;
    return !keys_.empty() && !mayPass && statement_.connection.cacheOptions.enabled();
  }

  // After a pass of the table over hashed outer rows. The pass has counted the table's records, so
  // it is now known whether they would fit into the whole memory.
  void chooseNextWay() {
    outerRows_.clear();
    outerRanges_.clear();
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
    size_t bytes = 0;
    bool fits = true;
    for (startScan(conditions_.local); nextRecord();) {
      bytes = records_.bytes() + recordRanges_.bytes();
      fits = !limit.reachedBy(records_.size(), bytes);
      if (!fits) break;
      const JoinKeys::Key key = keys_.innerKey(*row_);
      if (!key) continue;
      JoinTable::Entry& entry = records_.add(key, *row_);
      if (isSorted(entry, recordRanges_)) recordRanges_.add(entry, *row_);
    }
    recordsPerKey_ = records_.size() / records_.listCount();
    if (fits && !onlyOuterRowsHelp()) {
      recordRanges_.finish();
      traceWay("its rows are hashed");
      return hashed_ = true;
    }
    bytesPerRecord_ = bytes / std::max<size_t>(records_.size(), 1);
    estimatedRecords_ = records_.size() / shareRead();
    records_.clear();
    recordRanges_.clear();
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
    outerRanges_.clear();
    const auto hashUpTo = [&](MemoryLimit limit) {
      while (waiting_ &&
             !(outerRows_.size() &&
               limit.reachedBy(outerRows_.size(), outerRows_.bytes() + outerRanges_.bytes()))) {
        JoinTable::Entry& entry = outerRows_.add(keys_.outerKey(*waiting_), *waiting_);
        if (isSorted(entry, outerRanges_)) outerRanges_.add(entry, *waiting_);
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
    outerRanges_.finish();
    way_ = Way::kHashedOuterRows;
    ++passes_;
    scanning_ = true;
    recordsSeen_ = 0;
    startScan(conditions_.local);
  }

  void sortBothSides() {
    traceWay("both sides are sorted");
    const MemoryLimit half = limit_.dividedBy(2);
    const Slots outerSlots = slotRange(0, table_.firstOwnSlot);
    // Outer rows that are hashed hold all of the memory until the last of them has been moved.
    const MemoryLimit outerShare = outerRows_.size() ? limit_.dividedBy(kBesideHashShare) : half;
    sortedOuterRows_.emplace(statement_, table_, keys_.encoder(), outerSlots, outerShare);
    keylessOuterRows_.emplace(statement_.connection, table_, outerSlots, outerShare);
    const auto add = [&](const SqlRow& row) {
      if (const JoinKeys::Key key = keys_.outerKey(row)) {
        sortedOuterRows_->add(*key, row);
      } else if (left_) {
        keylessOuterRows_->add(row);
      }
    };
    for (size_t list = 0; list < outerRows_.listCount(); ++list) {
      for (const JoinTable::Entry* entry = outerRows_.listAt(list); entry; entry = entry->next) {
        outerRows_.load(*entry, *row_);
        add(*row_);
      }
    }
    outerRows_.clear();
    outerRanges_.clear();
    std::fill_n(row_->cells(), table_.firstOwnSlot, Value{});
    for (; waiting_; waiting_ = nextOuterRow()) add(*waiting_);
    sortedOuterRows_->finish();
    keylessOuterRows_->finish();
    sortedRecords_.emplace(statement_, table_, keys_.encoder(), half);
    for (startScan(conditions_.local); nextRecord();) {
      if (const JoinKeys::Key key = keys_.innerKey(*row_)) sortedRecords_->add(*key, *row_);
    }
    sortedRecords_->finish();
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
    for (;;) {
      while (loadCandidate()) {
        if (acceptsMatch(matched_)) return true;
      }
      if (row_->outer && !std::exchange(matched_, true) && acceptsNullRow()) return true;
      if (!moveToNextOuterRow()) return false;
    }
  }

  // Beside an equality the first few of its key are all taken, and the others only from the range.
  bool isSorted(const JoinTable::Entry& entry, const RangeIndex& ranges) const {
    return ranges.isUsable() && entry.place >= firstSorted_ && way_ != Way::kReadAsNeeded;
  }

  // `entry` is the next of its key. `row` is the one that searches.
  void goOnWith(JoinTable::Entry* entry, RangeIndex& ranges, const SqlRow& row) {
    isInRange_ =
        entry && entry->place == firstSorted_ && isSorted(*entry, ranges) && ranges.search(row);
    entry_ = isInRange_ ? ranges.findNext() : entry;
  }

  // The next candidate, on which the search goes on.
  JoinTable::Entry& takeEntry(RangeIndex& ranges, const SqlRow& row) {
    JoinTable::Entry& entry = *entry_;
    if (isInRange_) {
      entry_ = ranges.findNext();
    } else {
      goOnWith(entry.next, ranges, row);
    }
    return entry;
  }

  // The next record behind those that are kept. It is kept too if memory allows, and else is read
  // again for the next outer row.
  bool readFurther() {
    if (!std::exchange(isBehindKept_, true) && (!scanning_ || recordsSeen_ > records_.size())) {
      if (allKept_) return false;
      startScan(conditions_.local);
      for (recordsSeen_ = 0; recordsSeen_ < records_.size(); ++recordsSeen_) nextRecord();
    }
    scanning_ = nextRecord();
    if (!scanning_) {
      allKept_ = recordsSeen_ == records_.size();
      return false;
    }
    if (recordsSeen_++ == records_.size() && !limit_.reachedBy(records_.size(), records_.bytes()))
      records_.add(keys_.innerKey(*row_), *row_);
    return true;
  }

  bool loadCandidate() {
    ++looks_;
    if (entry_) {
      records_.load(takeEntry(recordRanges_, *row_->outer), *row_);
      return true;
    }
    if (way_ == Way::kReadAsNeeded) return row_->outer && readFurther();
    if (way_ == Way::kIndexedTable) return row_->outer && index_->loadNext(row_->cells());
    const SqlRow* record = matches_ ? matches_->next() : nullptr;
    if (!record) return false;
    std::copy(record->cells() + table_.firstOwnSlot, record->cells() + table_.columnSlotCount,
              row_->cells() + table_.firstOwnSlot);
    return true;
  }

  bool moveToNextOuterRow() {
    matched_ = false;
    // The outer row is read through `outer`, which works only where the row's own cells are empty.
    if (!row_->outer) std::fill_n(row_->cells(), table_.firstOwnSlot, Value{});
    if (way_ == Way::kHashedTable || way_ == Way::kIndexedTable || way_ == Way::kReadAsNeeded) {
      row_->outer = waiting_ ? std::exchange(waiting_, nullptr) : nextOuterRow();
      if (!row_->outer) return false;
      const JoinKeys::Key key = keys_.outerKey(*row_->outer);
      if (index_) {
        index_->seek(key);
      } else {
        goOnWith(records_.find(key), recordRanges_, *row_->outer);
        isBehindKept_ = false;
      }
    } else if ((row_->outer = sortedOuterRows_->next())) {
      matches_ = &sortedRecords_->matchesOf(sortedOuterRows_->key());
    } else {
      matches_ = nullptr;
      row_->outer = keylessOuterRows_->next();
    }
    return row_->outer;
  }

  // For hashed outer rows: the table streams past them, and at its end a LEFT JOIN gives those that
  // no record has matched.
  bool nextPastOuterRows() {
    while (scanning_) {
      while (entry_) {
        JoinTable::Entry& outerRow = takeEntry(outerRanges_, *row_);
        outerRows_.load(outerRow, *row_);
        if (acceptsMatch(outerRow.matched)) return true;
      }
      scanning_ = nextRecord();
      if (scanning_) goOnWith(outerRows_.find(keys_.innerKey(*row_)), outerRanges_, *row_);
      ++recordsSeen_;
      nextList_ = 0;
    }
    while (left_ && (entry_ || nextList_ < outerRows_.listCount())) {
      if (!entry_) {
        entry_ = outerRows_.listAt(nextList_++);
      } else if (const auto& outerRow = *std::exchange(entry_, entry_->next); !outerRow.matched) {
        outerRows_.load(outerRow, *row_);
        if (acceptsNullRow()) return true;
      }
    }
    return false;
  }

  RowStream* const outer_;
  const bool left_;
  const JoinConditions conditions_;
  JoinKeys keys_;
  const MemoryLimit limit_;
  const int firstSorted_;  // the place from which on the entries of a key are sorted
  RangeIndex recordRanges_, outerRanges_;

  Way way_ = Way::kUndecided;
  const SqlRow* waiting_ = nullptr;  // an outer row that has been read and not yet dealt with
  bool outerEnded_ = false;
  JoinTable::Entry* entry_ = nullptr;  // the next candidate
  bool isInRange_ = false;             // it is one of a range
  bool matched_ = false;

  JoinTable records_;
  bool hashed_ = false, tooLarge_ = false;  // these outlast a run of a correlated subquery
  std::unique_ptr<RecordIndex> index_;      // and so does this
  size_t estimatedRecords_ = 0, recordsSeen_ = 0, bytesPerRecord_ = 0, recordsPerKey_ = 0;
  // Of a table that is read as needed. These, too, outlast a run.
  bool isBehindKept_ = false, allKept_ = false;
  size_t runs_ = 0, looks_ = 0;

  JoinTable outerRows_;
  bool scanning_ = false;
  size_t nextList_ = 0, passes_ = 0;

  std::optional<RowSorter> sortedOuterRows_;
  std::optional<RowBuffer> keylessOuterRows_;
  std::optional<SortedRecords> sortedRecords_;
  RowBuffer* matches_ = nullptr;

  ScratchRow noColumns_;
};

}  // namespace

std::unique_ptr<TableReader> makeJoinReader(SqlStmtNode& node, RowStream* outer,
                                            RowBuffer* derived) {
  return std::make_unique<JoinReader>(node, outer, derived);
}

}  // namespace engine
