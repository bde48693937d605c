// A vector that may grow to many megabytes. It then asks for huge pages: touching fresh memory
// 4 KB at a time would cost more than the work that fills it.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <memory>
#include <vector>

namespace platform {

template <typename Item>
struct HugePageAllocator : std::allocator<Item> {
  HugePageAllocator() = default;
  template <typename Other>
  explicit HugePageAllocator(const HugePageAllocator<Other>&) {}

  Item* allocate(std::size_t count) {
    constexpr std::size_t kHugePage = 2 << 20;
    Item* const items = std::allocator<Item>::allocate(count);
    void* start = items;
    std::size_t bytes = count * sizeof(Item);
    // It is only advice, so a refusal doesn't matter.
    if (std::align(kHugePage, kHugePage, start, bytes))
      madvise(start, bytes - bytes % kHugePage, MADV_HUGEPAGE);
    return items;
  }
};

template <typename Item>
using LargeVector = std::vector<Item, HugePageAllocator<Item>>;

}  // namespace platform
