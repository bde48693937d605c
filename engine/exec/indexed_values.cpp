/*
 * Answers whether a value equals one in the first column of a set of rows. The constructor reads
 * them once, brings each value to the comparison's type and notes NULLs and extremes. The others
 * end up either in a sorted vector of words or in the index, and lookups use the same choice and
 * the same key encoding.
 */
#include "engine/exec/indexed_values.h"

#include <algorithm>

#include "engine/eval/comparison.h"
#include "engine/types/compare.h"
#include "engine/types/conversion.h"

namespace engine {
namespace {

// What follows the byte that tells a number from a NULL.
uint64_t wordOf(std::string_view key) {
  return __builtin_bswap64(platform::loadUnaligned<uint64_t>(&key[1]));
}

}  // namespace

IndexedValues::IndexedValues(DamStmt& statement, RowBuffer& rows, XoType type, unsigned flags)
    : type_(type), flags_(flags), keys_({{0, type, flags}}), index_(statement, keys_, {}) {
  const MemoryLimit limit = MemoryLimit::of(statement.connection.cacheOptions);
  // NULLs count here too, so this is an upper bound: 1,000 rows take at most 8,000 bytes, and the
  // reserved vector never has to grow.
  areWords_ = (isInteger(type) || isFloating(type)) && limit.limitsBytes() &&
              rows.size() * sizeof(uint64_t) <= limit.bytes;
  if (areWords_) words_.reserve(rows.size());
  Arena scratch;
  rows.finish();
  while (const SqlRow* row = rows.next()) {
    statement.checkAbort();
    scratch.reset();
    Value value = row->firstOutput();
    if (!makeComparable(value, type, scratch)) value = convertFound(value, type, scratch);
    if (value.isNull()) {
      hasNull = true;
      continue;
    }
    // Comes before the type test, so a value too wide to be stored still moves the extremes.
    extend(value);
    // One that stays wider than the type equals none that is of it.
    if (!encodeAlike(value.type, type)) continue;
    if (areWords_) {
      words_.push_back(wordOf(keyOf(value)));
    } else {
      index_.add(keyOf(value), *row);
    }
  }
  std::ranges::sort(words_);
  index_.finish();
}

std::string_view IndexedValues::keyOf(const Value& value) {
  keys_.begin();
  keys_.append(0, value);
  return keys_.key();
}

void IndexedValues::extend(const Value& value) {
  // The value may lie in scratch memory that the next row resets, so each extreme is copied into
  // its own arena.
  const auto keep = [&](Value& extreme, Arena& memory) {
    memory.reset();
    extreme = copyValue(value, memory);
  };
  if (least.isEmpty() || compareValues(value, least, flags_) < 0) keep(least, ofLeast_);
  if (greatest.isEmpty() || compareValues(value, greatest, flags_) > 0) keep(greatest, ofGreatest_);
}

bool IndexedValues::contains(const Value& value) {
  if (!encodeAlike(value.type, type_)) return false;
  if (areWords_) return std::ranges::binary_search(words_, wordOf(keyOf(value)));
  index_.seek(keyOf(value));
  return index_.loadNext(nullptr);
}

}  // namespace engine
