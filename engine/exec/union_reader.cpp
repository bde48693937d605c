/*
 * Pulls rows through a UNION in steps, so that it can stop whenever `pace_` is full and go on
 * later from the same state. Each member runs through its own post-processing into a `UnionSink`,
 * which turns its rows into rows of the first member and hands them to DISTINCT or straight to the
 * result. A step that has finished is drained before anything else goes on, since `finishedFor_`
 * may point into the sink that the next member replaces.
 */
#include "engine/exec/union_reader.h"

#include "engine/types/conversion.h"
#include "engine/types/decimal.h"

namespace engine {

void UnionSink::add(const SqlRow& row) {
  if (wantedRows_ == 0) return;
  --wantedRows_;
  // Gives up the texts converted for the previous row, so a row handed on holds good only until
  // the next `add`.
  memory_.reset();
  for (size_t i = 0; i < result_.outputSlots.size(); ++i) {
    const Value& value = row.read(row.layout->outputSlots[i]);
    const SqlColNode& column = *result_.outputColumns[i];
    const bool fits = value.type == column.type.code || column.arrayIndex != kNotSet;
    row_->cells()[result_.outputSlots[i]] =
        withZeros(fits ? value : convertUncut(value, column.type.code, memory_),
                  column.type.shownPlaces(), memory_);
  }
  next_.add(*row_);
}

UnionReader::UnionReader(Members members, const SqlResultTable& table, MemoryLimit limit,
                         RowSink& result, const BatchSink& pace)
    : members_(members), table_(table), result_(result), pace_(pace) {
  // In a UNION ALL b UNION c UNION ALL d the count starts at 4, drops d because c is joined to it
  // with ALL, and stops at 3 because b is not.
  distinctMembers_ = members.size();
  while (distinctMembers_ > 1 && members[distinctMembers_ - 2]->node().unionAll) --distinctMembers_;
  if (distinctMembers_ > 1)
    distinct_ = makeDistinct(table, limit, members[distinctMembers_ - 1]->node().nextUnion);
}

bool UnionReader::produce() {
  while (!pace_.full()) {
    if (finished_) {
      passOn();
    } else if (steps_) {
      readMember();
    } else if (begun_ == distinctMembers_ && distinct_) {
      // Moving `distinct_` away leaves it null, so this branch runs once and later members write
      // to `result_` directly.
      distinct_->finish();
      finished_ = std::move(distinct_);
      finishedFor_ = &result_;
    } else if (begun_ < members_.size()) {
      beginMember();
    } else {
      return false;
    }
  }
  return true;
}

void UnionReader::beginMember() {
  Select& member = *members_[begun_];
  sink_.emplace(table_, member.top(), distinct_ ? *distinct_ : result_, pace_);
  steps_.emplace(member.lastNode(), member.lastRun(), member.stepsAtDatabase(), member.top(),
                 *sink_);
  more_ = member.open();
  ++begun_;
}

void UnionReader::readMember() {
  // Asks `hasAllWanted` and not `full`, because a full `pace_` only interrupts the member, while
  // reaching its TOP ends it.
  if (more_ && !sink_->hasAllWanted()) {
    more_ = members_[begun_ - 1]->produce(*steps_);
    return;
  }
  finished_ = steps_->finish();
  finishedFor_ = &*sink_;
  steps_.reset();
}

void UnionReader::passOn() {
  if (const SqlRow* row = finished_->next()) {
    finishedFor_->add(*row);
  } else {
    finished_.reset();
  }
}

}  // namespace engine
