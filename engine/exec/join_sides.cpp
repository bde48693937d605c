#include "engine/exec/join_sides.h"

#include "engine/base/trace.h"

namespace engine {
namespace {

// Of ? <> 0 AND b.x = a.x / ? the first is tested on the table alone, and still guards a's keys.
Operands besideKeys(const JoinConditions& conditions) {
  Operands beside = conditions.matching;
  beside.insert(beside.end(), conditions.local.begin(), conditions.local.end());
  return beside;
}

// Hashing needs no disk, so it keeps to the memory size even without a cache.
MemoryLimit memoryFor(const DiskCacheOptions& cache) {
  if (cache.enabled()) return MemoryLimit::of(cache);
  return {.bytes =
              static_cast<size_t>(std::max(cache.memoryBytes, DiskCacheOptions().memoryBytes))};
}

}  // namespace

JoinSides::JoinSides(SqlStmtNode& node, RowStream* outer, RowBuffer* derived)
    : DirectReader(node, derived),
      outer_(outer),
      left_(node.tables.front()->joinType == SqlJoinType::kLeft),
      purpose_(node.tables.front()->joinPurpose),
      conditions_(conditionsOf(node, evaluator_)),
      keys_(evaluator_, table_, conditions_.equalities, besideKeys(conditions_)),
      limit_(memoryFor(statement_.connection.cacheOptions)),
      noColumns_(table_) {}

void JoinSides::startOuterRows() {
  waiting_ = nullptr;
  outerEnded_ = false;
  row_->outer = nullptr;
}

// A LEFT JOIN's table has only such WHERE conditions as reject the NULL row.
bool JoinSides::acceptsNullRow() {
  if (!left_ || node_.where || purpose_ == SqlJoinPurpose::kHasMatch) return false;
  fillWithNulls(*row_);
  return allHold(conditions_.filtering);
}

void JoinSides::trace(const char* way) const {
  TRACE(TM_INFORMATION, "Joining table:%ls, %s.", node_.tables.front()->name, way);
}

}  // namespace engine
