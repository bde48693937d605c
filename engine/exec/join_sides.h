// Both sides of a join on the direct road, as every way to join finds them: the outer rows, which
// come once, and the records of the table, which can be read again. A joined row has the cells of
// both, and the tests that it has to pass are here.
#pragma once

#include "engine/exec/direct_reader.h"
#include "engine/exec/join_conditions.h"

namespace engine {

class JoinSides : public DirectReader {
 public:
  // Without `outer` there is one outer row, which has no columns.
  JoinSides(SqlStmtNode& node, RowStream* outer, RowBuffer* derived);

  const SqlResultTable& table() const { return table_; }
  DamStmt& statement() const { return statement_; }
  Evaluator& evaluator() const { return evaluator_; }
  const JoinConditions& conditions() const { return conditions_; }
  JoinKeys& keys() { return keys_; }
  // The memory that a way may take.
  const MemoryLimit& limit() const { return limit_; }
  bool isLeftJoin() const { return left_; }
  // Whether no further match matters to an outer row: an EXISTS joins no values.
  bool isDecided(bool matched) const { return matched && purpose_ != SqlJoinPurpose::kValues; }
  // Whether all rows of a key are then decided alike. YEAR(o.day) = 2024 may hold for some only.
  bool isDecidedByKey() const { return isDecided(true) && conditions_.matching.empty(); }
  // A correlated subquery begins anew with each row of the enclosing query.
  bool isCorrelated() const { return table_.query->isCorrelated(); }
  // Otherwise only the presence of rows counts.
  bool givesValues() const { return givesValues_; }

  // ---- The outer rows, each valid until the next is asked for

  // The one that is to be joined next, or null after the last.
  const SqlRow* waitingRow() {
    if (!waiting_ && !outerEnded_) waiting_ = readOuterRow();
    return waiting_;
  }
  const SqlRow* takeOuterRow() {
    const SqlRow* const row = waitingRow();
    waiting_ = nullptr;
    return row;
  }
  double shareOfOuterRowsRead() const { return outer_ ? outer_->shareGiven() : 1; }

  // ---- The records that meet the conditions on the table alone

  void startScan() { DirectReader::startScan(conditions_.local); }
  // Puts the next into the joined row.
  using DirectReader::nextRecord;
  using DirectReader::shareRead;

  // ---- The joined row

  SqlRow& row() const { return *row_; }
  // Whether it is wanted. A pair that matches keeps a LEFT JOIN from making its NULL row, even if
  // the filter then drops it.
  bool acceptsMatch(bool& matched) {
    statement_.checkAbort();
    if (!allHold(conditions_.matching)) return false;
    matched = true;
    return purpose_ != SqlJoinPurpose::kHasNoMatch && allHold(conditions_.filtering);
  }
  // Makes it the NULL row of a LEFT JOIN, for an outer row that nothing matches.
  bool acceptsNullRow();

  // Says which way was chosen. The tests that count the work of joins look for it.
  void trace(const char* way) const;

 protected:
  void startOuterRows();

 private:
  const SqlRow* readOuterRow() {
    const SqlRow* const row = outer_ ? outer_->next() : &*noColumns_;
    outerEnded_ = !outer_ || !row;
    return row;
  }

  RowStream* const outer_;
  const bool left_;
  const SqlJoinPurpose purpose_;
  const JoinConditions conditions_;
  JoinKeys keys_;
  const MemoryLimit limit_;
  ScratchRow noColumns_;
  const SqlRow* waiting_ = nullptr;
  bool outerEnded_ = false;
};

}  // namespace engine
