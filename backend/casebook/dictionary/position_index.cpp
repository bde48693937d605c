// Keeping the table of a PositionIndex in step with its list.
#include "backend/casebook/dictionary/position_index.h"

#include <bit>
#include <utility>

namespace casebook {
namespace {

// The 17th item brings the first table. It gets (16 + 1) * 3 = 51 slots, rounded up to 64, and is
// rebuilt once 32 of them are used.
constexpr int kLongestScannedList = 16;
// A new table is at most a third used, so a sixth of it fills before it is rebuilt.
constexpr std::size_t kSlotsPerPosition = 3;

}  // namespace

void PositionIndex::append(std::uint32_t hash) {
  makeRoom();
  hashes_.push_back(hash);
  try {
    enter(hash, size() - 1);
  } catch (...) {
    hashes_.pop_back();
    throw;
  }
}

// The new hash is entered first, as that is the step that may run out of memory. remove finds the
// old slot by hashes_[position], so that is overwritten last.
void PositionIndex::change(int position, std::uint32_t hash) {
  if (hashes_[position] == hash) return;
  makeRoom();
  enter(hash, position);
  remove(position);
  hashes_[position] = hash;
}

// Without the last position the others stay right, and one slot is changed. Any other erasure
// moves the later positions, so the whole table is made anew.
void PositionIndex::erase(int position) {
  const bool last = position == size() - 1;
  if (last) remove(position);
  hashes_.erase(hashes_.begin() + position);
  if (last) return;
  slots_.clear();  // Should the rebuilding fail, scanning still gives the right answers.
  makeRoom();
}

void PositionIndex::clear() noexcept { *this = PositionIndex(); }

void PositionIndex::makeRoom() {
  if (slots_.empty() ? size() >= kLongestScannedList : usedSlots_ * 2 >= slots_.size()) rebuild();
}

// hashes_ is moved only after all positions are entered, so a failure before that leaves this
// index as it was.
void PositionIndex::rebuild() {
  PositionIndex fresh;
  fresh.slots_.resize(std::bit_ceil((hashes_.size() + 1) * kSlotsPerPosition));
  for (int position = 0; position < size(); ++position) fresh.enter(hashes_[position], position);
  fresh.hashes_ = std::move(hashes_);
  *this = std::move(fresh);
}

void PositionIndex::enter(std::uint32_t hash, int position) {
  if (slots_.empty()) return;
  Slot& slot = slots_[slotOf(hash)];
  if (slot.entry == kSeveral) {
    std::set<int>& positions = repeated_.at(hash);
    positions.insert(positions.end(), position);
  } else if (slot.entry >= 0) {
    // The set comes first: if it can't be made, the slot still holds its one position.
    repeated_.emplace(hash, std::set{slot.entry, position});
    slot.entry = kSeveral;
  } else {
    // A vacated slot was counted when it was first used, and counts no second time.
    usedSlots_ += slot.entry == kUnused;
    slot = {hash, position};
  }
}

void PositionIndex::remove(int position) {
  if (slots_.empty()) return;
  Slot& slot = slots_[slotOf(hashes_[position])];
  if (slot.entry != kSeveral) {
    slot.entry = kVacated;
    return;
  }
  const auto group = repeated_.find(slot.hash);
  std::set<int>& positions = group->second;
  positions.erase(position);
  if (positions.size() > 1) return;
  // A set that is down to one position is dissolved into its slot. Of 3 and 7, once 3 is removed,
  // the slot holds 7 itself.
  slot.entry = *positions.begin();
  repeated_.erase(group);
}

}  // namespace casebook
