// Memory in blocks of megabytes, as hash tables and sorts take it. The system is asked to give
// these as huge pages: with small ones, a large join spends a third of its time on page faults and
// on looking pages up.
#pragma once

#include <cstddef>
#include <vector>

namespace engine {

inline constexpr size_t kHugePageBytes = 2 << 20;

// Any size will do; below a huge page it is ordinary memory. Throws std::bad_alloc.
void* allocateBlock(size_t bytes);
void freeBlock(void* block) noexcept;

template <class T>
struct BlockAllocator {
  using value_type = T;
  BlockAllocator() = default;
  template <class Other>
  BlockAllocator(const BlockAllocator<Other>&) {}
  T* allocate(size_t count) { return static_cast<T*>(allocateBlock(count * sizeof(T))); }
  void deallocate(T* block, size_t) { freeBlock(block); }
  bool operator==(const BlockAllocator&) const = default;
};

// A vector that may grow to megabytes.
template <class T>
using LargeVector = std::vector<T, BlockAllocator<T>>;

}  // namespace engine
