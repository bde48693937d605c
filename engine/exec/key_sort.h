// Sorts an array by keys, in memory. What goes with a key is up to the entry, a class derived from
// SortKey: the payload of a record, or the number of a group.
#pragma once

#include <algorithm>
#include <concepts>
#include <memory>
#include <numeric>
#include <span>

#include "engine/base/trace.h"
#include "engine/exec/keys.h"
#include "engine/types/large_blocks.h"

namespace engine {

// Most comparisons are decided by the key's first bytes, which are kept here as numbers, so that
// sorting rarely leaves the array.
struct SortKey {
  SortKey() = default;
  explicit SortKey(std::string_view key) : SortKey(KeyPrefix(key), key.data(), key.size()) {}
  SortKey(KeyPrefix prefix, const char* bytes, size_t keySize)
      : prefix(prefix), bytes(bytes), keySize(static_cast<uint32_t>(keySize)) {}

  std::string_view key() const { return {bytes, keySize}; }

  KeyPrefix prefix;
  const char* bytes = nullptr;
  uint32_t keySize = 0;
};

inline int compareKeys(const SortKey& a, const SortKey& b, const KeyEncoder& keys) {
  if (keys.comparesAsBytes()) {
    if (a.prefix != b.prefix) return a.prefix < b.prefix ? -1 : 1;
    if (a.keySize <= KeyPrefix::kBytes) return 0;  // no key is the beginning of another
  }
  return keys.compare(a.key(), b.key());
}

// An entry, and its share of the room that sorting borrows.
template <std::derived_from<SortKey> Entry>
inline constexpr size_t kBytesPerSorted = sizeof(Entry) * 3 / 2;

template <std::derived_from<SortKey> Entry>
class KeySort {
 public:
  explicit KeySort(const KeyEncoder& keys) : before_{keys} {}

  // Stable.
  void sort(std::span<Entry> entries) const {
    TRACE(TM_CALL, "dam_sort_result() called.");
    TRACE(TM_PROVIDER_RESULT, "dam_sort_result() Sorting %d rows.", entries.size());
    if (!before_.keys.comparesAsBytes()) {
      std::ranges::stable_sort(entries, before_);
    } else if (!std::ranges::is_sorted(entries, before_)) {
      sortInHalves(entries);
    }
    TRACE(TM_PROVIDER_RESULT, "dam_sort_result() Sorting %d rows completed.", entries.size());
  }

 private:
  struct Before {
    bool operator()(const Entry& a, const Entry& b) const { return compareKeys(a, b, keys) < 0; }
    const KeyEncoder& keys;
  };

  // Each half is sorted on its own and then they are merged, which takes spare room for only one.
  void sortInHalves(std::span<Entry> entries) const {
    const size_t half = (entries.size() + 1) / 2;
    BlockAllocator<Entry> allocator;
    const auto free = [&](Entry* room) { allocator.deallocate(room, half); };
    const std::unique_ptr<Entry, decltype(free)> spare(allocator.allocate(half), free);
    sortByPrefix(entries.first(half), spare.get());
    sortByPrefix(entries.subspan(half), spare.get());
    const Entry* first = spare.get();
    const Entry* const firstEnd = std::copy_n(entries.data(), half, spare.get());
    const Entry* second = entries.data() + half;
    const Entry* const secondEnd = entries.data() + entries.size();
    // What is left of the second half in the end is already in its place.
    for (Entry* merged = entries.data(); first != firstEnd; ++merged)
      *merged = second != secondEnd && before_(*second, *first) ? *second++ : *first++;
  }

  // A radix sort, which spares the processor the guessing that comparisons cost. The entries are
  // dealt into piles by the first bits in which their prefixes differ, and each pile is sorted in
  // the same way: "name17", "name52" and "name13" go by their fifth letter into {17, 13} and {52}.
  // `spare` has room for all of them.
  void sortByPrefix(std::span<Entry> entries, Entry* spare) const {
    constexpr size_t kFewEntries = 32, kManyEntries = 2048;
    if (entries.size() <= kFewEntries) return sortByInsertion(entries);
    KeyPrefix differing;
    for (const Entry& entry : entries) {
      differing.high |= entry.prefix.high ^ entries.front().prefix.high;
      differing.low |= entry.prefix.low ^ entries.front().prefix.low;
    }
    if (differing == KeyPrefix()) {
      if (entries.front().keySize > KeyPrefix::kBytes) std::ranges::stable_sort(entries, before_);
      return;
    }

    // The pile is chosen by 8 or 12 bits, from the highest that differs downwards.
    const auto word = differing.high ? &KeyPrefix::high : &KeyPrefix::low;
    const int bits = entries.size() < kManyEntries ? 8 : 12;
    const int shift = std::max<int>(std::bit_width(differing.*word), bits) - bits;
    std::vector<size_t> places(size_t{1} << bits);  // where each pile's next entry goes
    const auto placeOf = [&, mask = places.size() - 1](const Entry& entry) -> size_t& {
      return places[entry.prefix.*word >> shift & mask];
    };
    for (const Entry& entry : entries) ++placeOf(entry);
    std::exclusive_scan(places.begin(), places.end(), places.begin(), size_t{0});
    for (const Entry& entry : entries) spare[placeOf(entry)++] = entry;

    size_t start = 0;
    for (const size_t end : places) {
      if (end == start) continue;
      std::copy(spare + start, spare + end, &entries[start]);
      sortByPrefix(entries.subspan(start, end - start), spare + start);
      start = end;
    }
  }

  void sortByInsertion(std::span<Entry> entries) const {
    for (size_t next = 1; next < entries.size(); ++next) {
      const Entry entry = entries[next];
      size_t place = next;
      for (; place > 0 && before_(entry, entries[place - 1]); --place)
        entries[place] = entries[place - 1];
      entries[place] = entry;
    }
  }

  const Before before_;
};

}  // namespace engine
