// Finds the items of a list by a key, when the order of the list matters and keys may repeat. The
// index knows only each position's hash; its user keeps the items, and says which of the positions
// with the right hash really matches. It serves variables, labels, attributes and set members.
//
// A hash has one slot in an open-addressing table. The slot holds the position if there is just
// one; the positions of a hash that repeats lie in an ordered set, so that thousands of equal keys
// cost no more than their logarithm. A short list has no table and is scanned.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string_view>

#include "platform/large_vector.h"

namespace casebook {

inline std::uint32_t hashBytes(std::string_view bytes) {
  return static_cast<std::uint32_t>(std::hash<std::string_view>()(bytes));
}

class PositionIndex {
 public:
  int size() const { return static_cast<int>(hashes_.size()); }
  std::uint32_t hashAt(int position) const { return hashes_[position]; }

  // Changes nothing if it runs out of memory.
  void append(std::uint32_t hash);
  void change(int position, std::uint32_t hash);
  // The later positions move down, which costs one pass.
  void erase(int position);
  void clear() noexcept;

  // The first position from `start` on that has this hash and matches, or -1.
  template <typename Matches>
  int find(std::uint32_t hash, Matches matches, int start = 0) const {
    if (slots_.empty()) {
      for (int position = start; position < size(); ++position)
        if (hashes_[position] == hash && matches(position)) return position;
      return -1;
    }
    const int entry = slots_[slotOf(hash)].entry;
    if (entry != kSeveral) return entry >= start && matches(entry) ? entry : -1;
    const std::set<int>& positions = repeated_.at(hash);
    for (auto position = positions.lower_bound(start); position != positions.end(); ++position)
      if (matches(*position)) return *position;
    return -1;
  }

 private:
  // What a slot holds in place of a position.
  static constexpr int kUnused = -1;
  static constexpr int kVacated = -2;  // Still its hash's, so that probing goes on past it.
  static constexpr int kSeveral = -3;

  struct Slot {
    std::uint32_t hash = 0;
    int entry = kUnused;
  };

  // The hash's slot, or the unused one that it would take.
  std::size_t slotOf(std::uint32_t hash) const {
    constexpr std::uint32_t kGoldenRatio = 0x9E3779B1;  // Spreads serial numbers.
    std::size_t slot = (hash * kGoldenRatio * std::uint64_t{slots_.size()}) >> 32;
    while (slots_[slot].entry != kUnused && slots_[slot].hash != hash)
      slot = (slot + 1) & (slots_.size() - 1);
    return slot;
  }

  void makeRoom();
  void rebuild();
  void enter(std::uint32_t hash, int position);
  void remove(int position);

  platform::LargeVector<std::uint32_t> hashes_;
  platform::LargeVector<Slot> slots_;  // A power of two, at most half used.
  std::size_t usedSlots_ = 0;
  std::map<std::uint32_t, std::set<int>> repeated_;
};

}  // namespace casebook
