// Of `id IN (...)` with more values than a text can take, each text gets some of them, as in a
// join, if the table has an index to find them by.
#pragma once

#include <span>
#include <vector>

#include "engine/distributed/table_group.h"
#include "engine/types/compare.h"

namespace engine {

class ListInParts {
 public:
  ListInParts(TableGroup& group, Evaluator& evaluator) : group_(group), evaluator_(evaluator) {}

  // Looks for a subquery with such values among the group's conditions. If there is one, the
  // database is sent no step that follows them.
  void findSubquery();
  // The same for a list of values in a text that has proved to be too long.
  void findList();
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
  bool canSend(const SqlCond& cond) const;
  void add(Value value, const SqlCond& cond);
  void send(const SqlCond& cond);
  auto order() const {
    return [this](const Value& a, const Value& b) { return compareValues(a, b, flags_) < 0; };
  }

  TableGroup& group_;
  Evaluator& evaluator_;
  const SqlCond* cond_ = nullptr;
  unsigned flags_ = 0;
  std::vector<Value> values_;
  std::span<const Value> part_, rest_;
  Arena memory_;
};

}  // namespace engine
