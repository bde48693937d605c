// Of `id IN (SELECT ...)` with more values than a text can take, each text gets some of them, as in
// a join, if the table has an index to find them by.
#pragma once

#include <span>
#include <vector>

#include "engine/distributed/table_group.h"

namespace engine {

class ListInParts {
 public:
  ListInParts(TableGroup& group, Evaluator& evaluator) : group_(group), evaluator_(evaluator) {}

  // Looks for such a list among the group's conditions. If there is one, the database is sent no
  // step that follows them.
  void find();
  bool isFound() const { return !values_.empty(); }

  void restart() { rest_ = values_; }
  // False when all have been sent.
  bool startPart();
  std::span<const Value> part() const { return part_; }
  // If values are too long, or the column's character set lacks one, the rest of the rows is found
  // in one reading of the table. False if no list is being sent.
  bool stopSending();
  // A database may find a row by 'a' and by 'A', or by two neighbours of a REAL. It belongs to the
  // part with the one that it equals here.
  bool isOfPart(const SqlRow& row) const;

 private:
  bool canSend(const SqlCond* cond) const;

  TableGroup& group_;
  Evaluator& evaluator_;
  const SqlCond* cond_ = nullptr;
  std::vector<Value> values_;
  std::span<const Value> part_, rest_;
  Arena memory_;
};

}  // namespace engine
