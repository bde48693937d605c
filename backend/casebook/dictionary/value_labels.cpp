// A table keeps its pairs in the order of their arrival and finds them by a hash of their bits, so
// adding costs the same in any order. Their sorted order is only worked out when somebody walks it.
#include "casebook/value_labels.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <mutex>
#include <utility>

#include "backend/casebook/dictionary/cell_values.h"
#include "backend/casebook/dictionary/position_index.h"
#include "hostlayer/contract.h"
#include "platform/large_vector.h"

using casebook::bitsOf;
using casebook::bytesOf;

namespace {

// A number that grows with the cell as a double. Both zeros have the same, and so have all NaNs,
// whose number is the highest.
std::uint64_t rankOf(const OBS& cell) {
  constexpr std::uint64_t kSign = std::uint64_t{1} << 63;
  if (std::isnan(cell.NUMBER)) return UINT64_MAX;
  const std::uint64_t magnitude = bitsOf(cell) & ~kSign;
  // Negative cells count down from the middle and the others up. 1.0 has the bits
  // 0x3FF0000000000000 and gets 0xBFF0000000000000, -1.0 gets 0x4010000000000000, and both zeros
  // get 0x8000000000000000.
  return bitsOf(cell) & kSign ? kSign - magnitude : kSign + magnitude;
}

// The first cell whose bits differ decides. Where the ranks tie, as for the two zeros or for two
// NaNs, the bits break the tie, so different values never count as equivalent.
bool comesBefore(const CellArray& left, const CellArray& right) {
  for (std::size_t cell = 0; cell < left.size(); ++cell)
    if (bitsOf(left[cell]) != bitsOf(right[cell]))
      return std::pair(rankOf(left[cell]), bitsOf(left[cell])) <
             std::pair(rankOf(right[cell]), bitsOf(right[cell]));
  return false;
}

CellArray cellsOf(int type, const void* value, std::size_t bytes) {
  return CellArray(CellCount(type), value, bytes);
}

CellArray cellsOf(int type, const std::string& text) {
  CellArray cells = cellsOf(type, nullptr, 0);
  casebook::storeText(cells.data(), cells.bytes(), text);
  return cells;
}

}  // namespace

// All values have the same number of cells.
class DORV_VLMapImpl::Pairs {
 public:
  Pairs() = default;
  // Calling order() completes the other table's order first, so the copy may start as ordered. The
  // positions stay right because the pairs are copied in the order of their arrival.
  Pairs(const Pairs& other)
      : pairs_(other.pairs_), index_(other.index_), order_(other.order()), ordered_(true) {}

  int size() const { return static_cast<int>(pairs_.size()); }
  // The place counts in sorted order, not in order of arrival, so the first call after an addition
  // pays for the sorting.
  const ValueLabel& at(int place) const { return pairs_[order()[place]]; }

  const char* labelOf(const OBS* value, std::size_t bytes) const {
    const int position = positionOf(value, bytes, hashOf(value, bytes));
    return position < 0 ? nullptr : pairs_[position].label.c_str();
  }

  void add(CellArray value, std::string label) {
    const std::uint32_t hash = hashOf(value.data(), value.bytes());
    if (const int position = positionOf(value.data(), value.bytes(), hash); position >= 0) {
      // A known value only gets the new label; its position and the sorted order stay valid.
      pairs_[position].label = std::move(label);
      return;
    }
    // Room is made before the index takes the hash, so that push_back needs no allocation
    // afterwards. If it failed there, the index would know a position that pairs_ lacks. The
    // capacity asked for goes 1, 3, 7 and so on.
    if (pairs_.size() == pairs_.capacity()) pairs_.reserve(2 * pairs_.size() + 1);
    index_.append(hash);
    pairs_.push_back({std::move(value), std::move(label)});
    // Relaxed order is enough, since whoever adds must have the table to itself; only the reading
    // side is made for several threads.
    ordered_.store(false, std::memory_order_relaxed);
  }

 private:
  static std::uint32_t hashOf(const OBS* value, std::size_t bytes) {
    return casebook::hashBytes({bytesOf(value), bytes});
  }

  // Hash and comparison both go by the bits, so 0.0 and -0.0 are two values with labels of their
  // own.
  int positionOf(const OBS* value, std::size_t bytes, std::uint32_t hash) const {
    return index_.find(hash, [&](int position) {
      return std::memcmp(pairs_[position].value.data(), value, bytes) == 0;
    });
  }

  // Threads that share the table may come here at once.
  const platform::LargeVector<int>& order() const {
    // The acquire pairs with the release below: a thread that sees true also sees the finished
    // order_ and needs no lock.
    if (!ordered_.load(std::memory_order_acquire)) {
      std::lock_guard lock(ordering_);
      // A thread that waited for the lock finds the work done and skips it. Pairs are never
      // removed, so comparing the sizes is enough.
      if (order_.size() < pairs_.size()) orderNewPairs();
      ordered_.store(true, std::memory_order_release);
    }
    return order_;
  }

  // Sorts only the pairs added since the last time and merges them into the known order. With 5
  // known pairs and 2 new ones, positions 5 and 6 are sorted and then merged with the first five
  // entries.
  void orderNewPairs() const {
    auto before = [&](int left, int right) {
      return comesBefore(pairs_[left].value, pairs_[right].value);
    };
    // With the first cell's rank at hand, sorting seldom has to visit the pairs.
    platform::LargeVector<std::pair<std::uint64_t, int>> ranked;
    const int known = static_cast<int>(order_.size());
    ranked.reserve(size() - known);
    for (int position = known; position < size(); ++position)
      ranked.emplace_back(rankOf(pairs_[position].value[0]), position);
    std::ranges::sort(ranked, [&](const auto& left, const auto& right) {
      return left.first != right.first ? left.first < right.first
                                       : before(left.second, right.second);
    });
    order_.resize(pairs_.size());
    std::ranges::transform(ranked, order_.begin() + known, [](auto& pair) { return pair.second; });
    // The merge needs the same order as the sort above. It has it, because comesBefore() also
    // looks at the rank of the first cell before anything else.
    std::inplace_merge(order_.begin(), order_.begin() + known, order_.end(), before);
  }

  platform::LargeVector<ValueLabel> pairs_;
  casebook::PositionIndex index_;
  mutable platform::LargeVector<int>
      order_;  // Positions in pairs_; the newest may still be absent.
  mutable std::atomic<bool> ordered_ = true;
  mutable std::mutex ordering_;
};

DORV_VLMapImpl::DORV_VLMapImpl(int type) : type_(type) {}

DORV_VLMapImpl::DORV_VLMapImpl(const DORV_VLMapImpl& other)
    : ThreadSafeRefCntObject(other),
      type_(other.type_),
      pairs_(other.pairs_ ? std::make_unique<Pairs>(*other.pairs_) : nullptr) {}

DORV_VLMapImpl::DORV_VLMapImpl(DORV_VLMapImpl&& other) noexcept = default;

DORV_VLMapImpl& DORV_VLMapImpl::operator=(const DORV_VLMapImpl& other) {
  // The copy is finished before the move begins, so a failed copy leaves the target unchanged, and
  // assigning an object to itself does no harm.
  return *this = DORV_VLMapImpl(other);
}

DORV_VLMapImpl& DORV_VLMapImpl::operator=(DORV_VLMapImpl&& other) noexcept = default;

DORV_VLMapImpl::~DORV_VLMapImpl() = default;

int DORV_VLMapImpl::Size() const { return pairs_ ? pairs_->size() : 0; }

// A table without labels has no pairs_, so the place must be below Size().
const ValueLabel& DORV_VLMapImpl::operator[](int place) const { return pairs_->at(place); }

DORV_ValueLabelMap::DORV_ValueLabelMap(int type) : fpImpl(new DORV_VLMapImpl(type)) {}

void DORV_ValueLabelMap::add(CellArray value, std::string label) {
  // The implementation must be unshared before the change, or other maps that share it would get
  // the label too.
  auto& pairs = fpImpl.Unshared()->pairs_;
  if (!pairs) pairs = std::make_unique<DORV_VLMapImpl::Pairs>();
  pairs->add(std::move(value), std::move(label));
}

void DORV_ValueLabelMap::AddPair(const OBS* value, const std::string& label) {
  add(cellsOf(Type(), value, CellBytes(Type())), label);
}

void DORV_ValueLabelMap::AddPair(const double& value, const std::string& label) {
  add(cellsOf(Type(), &value, sizeof value), label);
}

void DORV_ValueLabelMap::AddPair(const std::string& value, const std::string& label) {
  add(cellsOf(Type(), value), label);
}

const char* DORV_ValueLabelMap::GetLabel(const OBS* value) const {
  // The test for size also covers a map without an implementation and one whose pairs_ was never
  // made, neither of which could be searched.
  return Size() == 0 ? nullptr : fpImpl->pairs_->labelOf(value, CellBytes(Type()));
}

const char* DORV_ValueLabelMap::GetLabel(const double& value) const {
  // The temporary cells last until the call returns, and the result points into the table, not
  // into them.
  return Size() == 0 ? nullptr : GetLabel(cellsOf(Type(), &value, sizeof value).data());
}

const char* DORV_ValueLabelMap::GetLabel(const std::string& value) const {
  return Size() == 0 ? nullptr : GetLabel(cellsOf(Type(), value).data());
}

void DORV_ValueLabelMap::Reset() {
  if (fpImpl.IsValid()) fIter = 0;
}

int DORV_ValueLabelMap::GetNextPair(const OBS*& value, const char*& label) const {
  // A map without an implementation has no pairs and asks for no Reset(), which does nothing there
  // either.
  if (!fpImpl.IsValid()) return 0;
  REQUIRE(fIter && "Reset() missing");
  if (*fIter >= fpImpl->Size()) return 0;
  // The pointers handed out lead into the table, so they hold only until it changes.
  const ValueLabel& pair = (*fpImpl)[(*fIter)++];
  value = pair.value.data();
  label = pair.label.c_str();
  return 1;
}

int DORV_ValueLabelMap::GetNextPair(double& value, const char*& label) const {
  const OBS* cells = nullptr;
  if (!GetNextPair(cells, label)) return 0;
  value = cells->NUMBER;
  return 1;
}

int DORV_ValueLabelMap::GetNextPair(std::string& value, const char*& label) const {
  const OBS* cells = nullptr;
  if (!GetNextPair(cells, label)) return 0;
  // The text is cut to Type() bytes, which drops what fills up the last cell beyond them; blanks
  // within that length stay.
  value.assign(bytesOf(cells), std::max(Type(), 0));
  return 1;
}

unsigned DORV_ValueLabelMap::Size() const { return fpImpl.IsValid() ? fpImpl->Size() : 0; }

int DORV_ValueLabelMap::Type() const {
  REQUIRE(fpImpl.IsValid());
  return fpImpl->type_;
}

void DORV_ValueLabelMap::Type(int type) {
  // As long as the number of cells stays the same, the stored values can serve the new type.
  // Size() is asked first because Type() requires an implementation.
  if (Size() > 0 && CellCount(type) == CellCount(Type())) {
    fpImpl.Unshared()->type_ = type;
    return;
  }
  DORV_ValueLabelMap resized(type);
  for (unsigned place = 0; place < Size(); ++place) {
    const auto& [value, label] = (*fpImpl)[static_cast<int>(place)];
    // Should two values come out the same in the new size, add() keeps one pair with the later
    // label.
    resized.add(cellsOf(type, value.data(), value.bytes()), label);
  }
  fpImpl = std::move(resized.fpImpl);
}

bool DORV_ValueLabelMap::operator==(const DORV_ValueLabelMap& other) const {
  if (fpImpl.get() == other.fpImpl.get()) return true;
  // A map without an implementation differs from an empty one that has it. The loop below walks
  // both in sorted order, so the order in which labels were added does not matter.
  if (!fpImpl.IsValid() || !other.fpImpl.IsValid() || Size() != other.Size()) return false;
  for (int place = 0; place < fpImpl->Size(); ++place)
    if ((*fpImpl)[place] != (*other.fpImpl)[place]) return false;
  return true;
}
