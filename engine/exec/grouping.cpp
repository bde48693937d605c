#include "engine/exec/grouping.h"

#include "engine/base/trace.h"
#include "engine/eval/evaluator.h"

namespace engine {
namespace {

constexpr size_t kGroupsAhead = 8;

[[gnu::cold]] void traceResultRow(const SqlResultTable& table, uint32_t rowsOfGroup) {
  for (const auto& [slot, exp] : table.calculated) {
    if (!exp->setFunctions)
      TRACE(TM_DETAIL, "dam_cumulate_single_set_function_result_row() Initializing literal value");
  }
  TRACE(TM_CALL, "dam_update_set_function_result_row(RowCount=%d) called. ", rowsOfGroup);
}

Slots joined(Slots slots, const Slots& more) {
  slots.insert(slots.end(), more.begin(), more.end());
  return slots;
}

}  // namespace

Grouping::Grouping(DamStmt& statement, const SqlResultTable& table, Options options,
                   SetFunctions functions)
    : statement_(statement),
      table_(table),
      functions_(std::move(functions)),
      carried_(std::move(options.carried)),
      // Half for the table, and half for the sort.
      limit_(options.limit.dividedBy(2)),
      keys_(options.consecutive ? std::vector<KeyPart>{{0, SQL_BIGINT}} : options.keys),
      overflow_(statement, table, keys_, joined(carried_, functions_.operandSlots()), limit_),
      result_(table, SqlRow::kHoldsResults) {
  if (options.consecutive) runKeys_.emplace(options.keys);
}

std::string_view Grouping::keyOf(const SqlRow& row) {
  if (!runKeys_) return keys_.keyOf(row);
  const std::string_view key = runKeys_->keyOf(row);
  if (runs_ == 0 || runKeys_->compare(key, currentKey_) != 0) {
    currentKey_ = key;
    keys_.begin();
    keys_.append(0, Value::ofInteger(++runs_, SQL_BIGINT));
  }
  return keys_.key();
}

Grouping::Group* Grouping::newGroup(const SqlRow& first, Arena& memory) {
  const std::string_view record = writer_.encode(first, carried_);
  const size_t stateBytes = functions_.stateBytes();
  auto* group = new (memory.allocate(sizeof(Group) + stateBytes + record.size()))
      Group{static_cast<uint32_t>(record.size())};
  std::ranges::copy(record, std::fill_n(group->state(), stateBytes, '\0'));
  return group;
}

// With room for two groups, the keys b, d, a, b, c, a make b and d in the table. The second b joins
// its group; a, c and a go to the sort. `next` then merges b, d with a, a, c and gives a, b, c, d.
void Grouping::add(const SqlRow& row) {
  ++rowsAdded_;
  uint32_t number = 0;
  if (!keys_.parts().empty()) {
    const std::string_view key = keyOf(row);
    number = full_ ? index_.find(key) : index_.insert(key);
    if (number == KeyIndex::kAbsent) return overflow_.add(key, row);
  }
  if (number == groups_.size()) {
    groups_.append(newGroup(row, memory_));
    full_ = limit_.reachedBy(
        groups_.size(), index_.bytes() + memory_.reservedBytes() + groups_.size() * kBytesPerGroup);
  }
  // DISTINCT has no functions, and would only miss the processor's cache for its group.
  if (!functions_.stateBytes()) return;
  Group& group = *groups_[number];
  ++group.rows;
  functions_.accumulate(group.state(), number, row, memory_);
}

// The groups that have overflowed are known only when the last of them has been gathered.
void Grouping::traceGroupCount() const {
  TRACE(TM_INFORMATION, "Result set is grouped into %d sets", groups_.size() + overflowGroups_);
}

void Grouping::finish() {
  functions_.endGroups([&](int64_t number) { return groups_[number]->state(); }, memory_);
  if (keys_.parts().empty()) {
    order_.emplace_back("", 0);
    if (groups_.size() > 0) return;
    // Without any row, what stands beside the set functions can only be constants.
    Evaluator& evaluator = *statement_.evaluator;
    const Arena::Scope scope(evaluator.scratch());
    for (const auto& [slot, exp] : table_.calculated) {
      if (!exp->setFunctions) result_->cells()[slot] = evaluator.evaluate(*exp, nullptr);
    }
    groups_.append(newGroup(*result_, memory_));
    return;
  }
  if (overflow_.size() == 0) traceGroupCount();
  order_.reserve(groups_.size());
  for (uint32_t number = 0; number < groups_.size(); ++number)
    order_.emplace_back(index_.keyAt(number), number);
  KeySort<GroupKey>(keys_).sort(order_);
  overflow_.finish();
  overflowRow_ = overflow_.next();
}

int64_t Grouping::size() const {
  return overflow_.size() ? kUnknownSize : static_cast<int64_t>(order_.size());
}

Grouping::Group* Grouping::gatherFromOverflow() {
  currentKey_ = overflow_.key();
  Group* group = newGroup(*overflowRow_, resultMemory_);
  do {
    functions_.accumulate(group->state(), 0, *overflowRow_, resultMemory_);
    ++group->rows;
    overflowRow_ = overflow_.next();
  } while (overflowRow_ && keys_.compare(overflow_.key(), currentKey_) == 0);
  functions_.endGroups([&](int64_t) { return group->state(); }, resultMemory_);
  ++overflowGroups_;
  if (!overflowRow_) traceGroupCount();
  return group;
}

const SqlRow* Grouping::rowOf(Group& group) {
  if (tracing(TM_DETAIL | TM_CALL) && functions_.stateBytes()) traceResultRow(table_, group.rows);
  const std::string_view record(group.state() + functions_.stateBytes(), group.recordSize);
  FieldReader(record, resultMemory_).decode(carried_, result_->cells());
  functions_.finish(group.state(), result_->cells(), resultMemory_);
  return &*result_;
}

// In the order of their keys the groups lie anywhere. First a group's address is asked for, and
// some steps later the group.
const SqlRow* Grouping::nextHashedGroup() {
  const auto groupAt = [&](size_t place) -> Group*& { return groups_[order_[place].group]; };
  if (position_ + 2 * kGroupsAhead < order_.size()) {
    __builtin_prefetch(&groupAt(position_ + 2 * kGroupsAhead));
    __builtin_prefetch(groupAt(position_ + kGroupsAhead));
  }
  return rowOf(*groupAt(position_++));
}

const SqlRow* Grouping::next() {
  statement_.checkAbort();
  resultMemory_.reset();
  if (position_ < order_.size() &&
      (!overflowRow_ || keys_.compare(order_[position_].key(), overflow_.key()) < 0)) {
    return nextHashedGroup();
  }
  return overflowRow_ ? rowOf(*gatherFromOverflow()) : nullptr;
}

}  // namespace engine
