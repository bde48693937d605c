// Memory in blocks of megabytes, as hash tables and sorts take it. The system is asked to give
// these as huge pages: with small ones, a large join spends a third of its time on page faults and
// on looking pages up. The C library would keep those of each thread. Here the process keeps a few
// for its next statement, and the others go back to the system.
#pragma once

#include <bit>
#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

namespace engine {

inline constexpr size_t kHugePageBytes = 2 << 20;

// Any size will do; a small one is ordinary memory. Throws std::bad_alloc.
void* allocateBlock(size_t bytes);
// `bytes` is what it was allocated with.
void freeBlock(void* block, size_t bytes) noexcept;

template <class T>
struct BlockAllocator {
  using value_type = T;
  BlockAllocator() = default;
  template <class Other>
  BlockAllocator(const BlockAllocator<Other>&) {}
  T* allocate(size_t count) { return static_cast<T*>(allocateBlock(count * sizeof(T))); }
  void deallocate(T* block, size_t count) { freeBlock(block, count * sizeof(T)); }
  bool operator==(const BlockAllocator&) const = default;
};

// A vector that may grow to megabytes.
template <class T>
using LargeVector = std::vector<T, BlockAllocator<T>>;

// One that never moves its elements: it grows by a segment as large as all before it. A vector that
// doubles has touched twice the memory that it needs, and fresh pages cost more than filling them.
template <class T>
class SegmentedVector {
  static_assert(std::is_trivially_destructible_v<T>);

 public:
  SegmentedVector() = default;
  SegmentedVector(const SegmentedVector&) = delete;
  ~SegmentedVector() { clear(); }

  size_t size() const { return size_; }
  T& operator[](size_t index) const {
    const size_t place = index + kFirstSize;
    const int segment = segmentOf(place);
    return segments_[segment][place ^ size_t{1} << segment];
  }
  T& append(const T& element) {
    if (const size_t place = size_ + kFirstSize; !(place & (place - 1))) [[unlikely]]
      segments_[segmentOf(place)] = BlockAllocator<T>().allocate(place);
    return *new (&(*this)[size_++]) T(element);
  }
  // Gives the memory back.
  void clear() {
    for (size_t place = kFirstSize; place < size_ + kFirstSize; place *= 2)
      freeBlock(segments_[segmentOf(place)], place * sizeof(T));
    size_ = 0;
  }

 private:
  // Places count from here, so that segment n has those from 2^n up to twice that.
  static constexpr size_t kFirstSize = 16;
  static int segmentOf(size_t place) { return std::bit_width(place | 1) - 1; }

  T* segments_[64];
  size_t size_ = 0;
};

}  // namespace engine
