#include "engine/types/large_blocks.h"

#include <sys/mman.h>

#include <cstdlib>
#include <new>

namespace engine {

void* allocateBlock(size_t bytes) {
  const bool isLarge = bytes >= kHugePageBytes;
  void* block = nullptr;
  if (posix_memalign(&block, isLarge ? kHugePageBytes : alignof(std::max_align_t), bytes) != 0)
    throw std::bad_alloc();
  if (isLarge) madvise(block, bytes, MADV_HUGEPAGE);  // only a wish
  return block;
}

void freeBlock(void* block) noexcept { std::free(block); }

}  // namespace engine
