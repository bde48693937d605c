#include "engine/exec/indexed_values.h"

#include "engine/eval/comparison.h"
#include "engine/types/compare.h"
#include "engine/types/conversion.h"

namespace engine {

IndexedValues::IndexedValues(DamStmt& statement, RowBuffer& rows, XoType type, unsigned flags)
    : type_(type), flags_(flags), keys_({{0, type, flags}}), index_(statement, keys_, {}) {
  Arena scratch;
  rows.finish();
  while (const SqlRow* row = rows.next()) {
    statement.checkAbort();
    scratch.reset();
    Value value = row->firstOutput();
    if (!makeComparable(value, type, scratch)) value = convert(value, type, scratch);
    if (value.isNull()) {
      hasNull = true;
      continue;
    }
    extend(value);
    // One that stays wider than the type equals none that is of it.
    if (!encodeAlike(value.type, type)) continue;
    keys_.begin();
    keys_.append(0, value);
    index_.add(keys_.key(), *row);
  }
  index_.finish();
}

void IndexedValues::extend(const Value& value) {
  const auto keep = [&](Value& extreme, Arena& memory) {
    memory.reset();
    extreme = copyValue(value, memory);
  };
  if (least.isEmpty() || compareValues(value, least, flags_) < 0) keep(least, ofLeast_);
  if (greatest.isEmpty() || compareValues(value, greatest, flags_) > 0) keep(greatest, ofGreatest_);
}

bool IndexedValues::contains(const Value& value) {
  if (!encodeAlike(value.type, type_)) return false;
  keys_.begin();
  keys_.append(0, value);
  index_.seek(keys_.key());
  return index_.loadNext(nullptr);
}

}  // namespace engine
