#include "engine/exec/join_reader.h"

#include "engine/exec/join_ways.h"

namespace engine {
namespace {

constexpr size_t kFirstAttemptShare = 8, kCorrelatedShare = 2;
// Outer rows that promise to take this many times the memory are not given a second attempt.
constexpr double kClearExcess = 1.5;
// So many records of a key on average are too many to be compared with each outer row. A pass over
// the table takes about as long as comparing so many.
constexpr size_t kCrowd = 256, kRecordsPerPass = 4;

class JoinReader final : public JoinSides {
 public:
  JoinReader(SqlStmtNode& node, RowStream* outer, RowBuffer* derived)
      : JoinSides(node, outer, derived),
        hashedTable_(*this),
        tableAsNeeded_(*this),
        hashedOuterRows_(*this) {}

  void open() override {
    way_ = isHashed_ ? &hashedTable_ : nullptr;
    startOuterRows();
  }

  bool produce(BatchSink& sink) override {
    return produceFrom([this] { return next(); }, sink);
  }

  const SqlRow* next() override {
    if (!way_) way_ = chooseWay();
    while (way_ && !way_->next()) way_ = chooseWay();
    return way_ ? &row() : nullptr;
  }

 private:
  // The way for the outer rows that are waiting, or null if none is. Asked for at the start, and
  // whenever a way has ended. `eitherSideFits` may have taken outer rows into `hashedOuterRows_`:
  // the way that is chosen after it must take those over.
  JoinWay* chooseWay() {
    if (!waitingRow()) return nullptr;
    if (isCorrelated()) return chooseForSubquery();
    hashedOuterRows_.clear();
    if (tableFits()) return &hashedTable_;
    if (canMerge() && (hashedOuterRows_.passes() > 0 || !eitherSideFits()))
      return &mergedSides_.emplace(*this, hashedOuterRows_.rows());
    hashedOuterRows_.fill(limit());
    hashedOuterRows_.startPass();
    return &hashedOuterRows_;
  }

  // What is made of the table serves all further runs, too.
  JoinWay* chooseForSubquery() {
    if (keys().empty()) {
      tableAsNeeded_.beginRun();
      if (isWorthSorting()) return &hashedTable_;
      return &tableAsNeeded_;
    }
    if (!indexedTable_) {
      if (hashTable(limit().dividedBy(kCorrelatedShare))) return &hashedTable_;
      if (onlyRecordsHelp() && hashTable(limit())) return &hashedTable_;
      indexedTable_.emplace(*this);
    }
    return &*indexedTable_;
  }

  // Sorts the table that has been read as needed, if that has become dear and memory allows it.
  bool isWorthSorting() {
    if (isTooLarge_ || !hashedTable_.records().hasRange() || !tableAsNeeded_.isDear()) return false;
    tableAsNeeded_.forgetRecords();
    isTooLarge_ = !hashTable(limit());
    return !isTooLarge_;
  }

  // ---- What decides

  // Without an equality, or with one that leaves many candidates, the side that is sorted counts.
  // e.x BETWEEN p.low AND p.high is quickly answered only where it is x that is.
  bool onlyOuterRowsHelp() {
    return isCrowded() && isBetterSorted(hashedOuterRows_.rows(), hashedTable_.records());
  }
  // An EXISTS ends with the first match of an outer row, but a record may be that of many.
  bool onlyRecordsHelp() {
    return isCrowded() &&
           (isDecided(true) || isBetterSorted(hashedTable_.records(), hashedOuterRows_.rows()));
  }
  static bool isBetterSorted(const HashedSide& a, const HashedSide& b) {
    return a.hasNarrowRange() > b.hasNarrowRange() || a.hasRange() > b.hasRange();
  }
  bool isCrowded() { return keys().empty() || hashedTable_.recordsPerKey() > kCrowd; }

  // False if the table doesn't fit, or if it is the outer rows that must be sorted.
  bool hashTable(MemoryLimit limit) {
    isHashed_ = hashedTable_.read(limit) && !onlyOuterRowsHelp();
    isHashed_ ? hashedTable_.finish() : hashedTable_.giveUp();
    return isHashed_;
  }

  // Tries it at first with a part of the memory. Later a pass has counted the records.
  bool tableFits() {
    if (onlyOuterRowsHelp()) return false;
    if (hashedOuterRows_.passes() > 0)
      return !hashedTable_.wouldExceed(limit(), hashedOuterRows_.recordsSeen()) &&
             hashTable(limit());
    return hashTable(limit().dividedBy(kFirstAttemptShare)) ||
           (onlyRecordsHelp() && hashTable(limit()));
  }

  // After the first attempt at the table. If neither fits, a pass over the table would only put off
  // the merge.
  bool eitherSideFits() {
    if (!hashedTable_.wouldExceed(limit(), hashedTable_.estimatedRecords())) return true;
    if (!hashedOuterRows_.fill(limit().dividedBy(kFirstAttemptShare))) return true;
    return hashedOuterRows_.rows().bytes() <=
               kClearExcess * shareOfOuterRowsRead() * limit().bytes &&
           !hashedOuterRows_.fill(limit());
  }

  // A merge compares all rows of a key. If these are many, further passes over the table are
  // better, up to a point. Only the first part of the table has been counted, so a key that has a
  // share of a crowd there may well have one.
  bool canMerge() {
    const size_t perKey = hashedTable_.recordsPerKey();
    const bool mayPass = perKey > kCrowd / kFirstAttemptShare &&
                         hashedOuterRows_.rows().hasRange() &&
                         hashedOuterRows_.passes() < perKey / kRecordsPerPass;
    return !keys().empty() && !mayPass && statement().connection.cacheOptions.enabled();
  }

  JoinWay* way_ = nullptr;
  // These outlast a run of a correlated subquery.
  HashedTable hashedTable_;
  std::optional<IndexedTable> indexedTable_;
  TableAsNeeded tableAsNeeded_;
  bool isHashed_ = false, isTooLarge_ = false;

  HashedOuterRows hashedOuterRows_;
  std::optional<MergedSides> mergedSides_;
};

}  // namespace

std::unique_ptr<TableReader> makeJoinReader(SqlStmtNode& node, RowStream* outer,
                                            RowBuffer* derived) {
  return std::make_unique<JoinReader>(node, outer, derived);
}

}  // namespace engine
