// The numbers of a small file's records, by column. With them a scan finds the records that have a
// certain number without looking at any other line. A column is added when a statement first looks
// for a number in it, and all go with the file.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>
#include <vector>

namespace engine {

struct NumberColumn {
  uint32_t field;
  int type;  // an XoType
  // Of the live records, in their order. A NULL is NaN, and so equals nothing.
  std::vector<double> numbers;
  std::vector<uint32_t> positions;  // of their lines
  bool isComplete = true;           // otherwise each line must be looked at
};

// Any threads may use them at once, also in a forked child, so there is no lock.
class NumberColumns {
 public:
  NumberColumns() = default;
  NumberColumns(const NumberColumns&) = delete;
  ~NumberColumns() {
    for (const Entry* entry = first_; entry;) delete std::exchange(entry, entry->next);
  }

  // Null if it is not there yet.
  const NumberColumn* find(uint32_t field, int type) const {
    const Entry* entry = first_.load(std::memory_order_acquire);
    while (entry && (entry->column.field != field || entry->column.type != type))
      entry = entry->next;
    return entry ? &entry->column : nullptr;
  }

  const NumberColumn& add(NumberColumn column) const {
    auto* const entry = new Entry{std::move(column), first_.load(std::memory_order_relaxed)};
    while (!first_.compare_exchange_weak(entry->next, entry, std::memory_order_release)) continue;
    return entry->column;
  }

 private:
  struct Entry {
    const NumberColumn column;
    const Entry* next;
  };
  mutable std::atomic<const Entry*> first_ = nullptr;
};

}  // namespace engine
