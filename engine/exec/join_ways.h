// The ways to join a table on the direct road, a class for each. `join_reader.h` says when each is
// chosen, and `join_reader.cpp` does so in one function, `chooseWay`. A new way is a class here,
// and there a member of JoinReader and a branch of `chooseWay`, or of `chooseForSubquery`.
//
//   HashedTable      the table is in memory, and the outer rows stream past it
//   IndexedTable     the same with an index, which may be on disk, for a subquery
//   TableAsNeeded    the table is read only as far as an outer row needs it, for a subquery
//   HashedOuterRows  as many outer rows as fit are in memory, and the table streams past them
//   MergedSides      both sides are sorted, and merged
#pragma once

#include "engine/exec/hashed_side.h"
#include "engine/exec/join_sides.h"
#include "engine/exec/record_index.h"
#include "engine/exec/sorted_sides.h"

namespace engine {

class JoinWay {
 public:
  virtual ~JoinWay() = default;
  // Makes the next joined row, in JoinSides::row(). False when it has done what it can do; if outer
  // rows are waiting then, these are for another way.
  virtual bool next() = 0;
};

// The ways that take the outer rows one by one. `Way` finds the records for each:
//
//   const SqlRow* nextOuterRow()   takes one, and looks for its candidates
//   bool loadCandidate()           puts the next of them into the joined row; false after the last
template <class Way>
class ForEachOuterRow : public JoinWay {
 public:
  explicit ForEachOuterRow(JoinSides& sides) : sides_(sides) {}

  bool next() final;

 protected:
  JoinSides& sides_;

 private:
  Way& way() { return static_cast<Way&>(*this); }
  bool moveToNextOuterRow();

  bool matched_ = false;
};

class HashedTable final : public ForEachOuterRow<HashedTable> {
 public:
  explicit HashedTable(JoinSides& sides);

  // Reads the table, and tells whether it fits. Either `finish` or `giveUp` has to follow.
  bool read(MemoryLimit limit);
  void finish();
  void giveUp();

  const HashedSide& records() const { return records_; }
  // From the last attempt to read the table, or to the part that was read.
  size_t recordsPerKey() const { return recordsPerKey_; }
  // From the last that was given up.
  bool wouldExceed(MemoryLimit limit, size_t records) const {
    return limit.reachedBy(records, records * bytesPerRecord_);
  }
  size_t estimatedRecords() const { return estimatedRecords_; }

  const SqlRow* nextOuterRow();
  bool loadCandidate();

 private:
  HashedSide records_;
  size_t recordsPerKey_ = 0, bytesPerRecord_ = 0, estimatedRecords_ = 0;
};

class IndexedTable final : public ForEachOuterRow<IndexedTable> {
 public:
  explicit IndexedTable(JoinSides& sides);

  const SqlRow* nextOuterRow();
  bool loadCandidate();

 private:
  RecordIndex index_;
};

// Keeps what it has read, if memory allows that. The rest is read again for the next outer row.
class TableAsNeeded final : public ForEachOuterRow<TableAsNeeded> {
 public:
  explicit TableAsNeeded(JoinSides& sides);

  // To be called for each run of the subquery.
  void beginRun() { ++runs_; }
  // Whether looking at the same records again and again has become dearer than sorting them all.
  bool isDear() const;
  void forgetRecords();

  const SqlRow* nextOuterRow();
  bool loadCandidate();

 private:
  JoinTable kept_;
  const JoinTable::Entry* nextKept_ = nullptr;
  bool isBehindKept_ = false, allKept_ = false;
  bool scanning_ = false;
  size_t recordsSeen_ = 0;  // by the current scan
  size_t runs_ = 0, looks_ = 0;
};

// It ends after each pass of the table.
class HashedOuterRows final : public JoinWay {
 public:
  explicit HashedOuterRows(JoinSides& sides);

  // Takes outer rows up to `limit`, but at least one. Whether any are left.
  bool fill(MemoryLimit limit);
  void startPass();
  bool next() override;
  void clear() { rows_.clear(); }

  HashedSide& rows() { return rows_; }
  size_t passes() const { return passes_; }
  // By the last pass.
  size_t recordsSeen() const { return recordsSeen_; }

 private:
  JoinSides& sides_;
  HashedSide rows_;
  bool scanning_ = false;
  size_t passes_ = 0, recordsSeen_ = 0;
};

class MergedSides final : public ForEachOuterRow<MergedSides> {
 public:
  // Takes all outer rows, those that `hashed` has taken first.
  MergedSides(JoinSides& sides, HashedSide& hashed);

  const SqlRow* nextOuterRow();
  bool loadCandidate();

 private:
  SortedSides sorted_;
};

}  // namespace engine
