#include "engine/types/large_blocks.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <new>

namespace engine {
namespace {

// In whole pages, however large these are on the machine.
size_t mappedSize(size_t bytes) {
  constexpr size_t kLargestPage = 64 << 10;
  return (bytes + kLargestPage - 1) & ~(kLargestPage - 1);
}

}  // namespace

void* allocateBlock(size_t bytes) {
  if (bytes < kHugePageBytes) {
    if (void* block = std::malloc(bytes)) return block;
    throw std::bad_alloc();
  }
  // A block begins with a huge page, so room is reserved for one more, and what lies around the
  // block is given back.
  const size_t size = mappedSize(bytes);
  if (size < bytes || size > PTRDIFF_MAX - kHugePageBytes) throw std::bad_alloc();
  void* const reserved = mmap(nullptr, size + kHugePageBytes, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (reserved == MAP_FAILED) throw std::bad_alloc();
  char* const start = static_cast<char*>(reserved);
  const size_t before = -reinterpret_cast<uintptr_t>(start) & (kHugePageBytes - 1);
  if (before) munmap(start, before);
  munmap(start + before + size, kHugePageBytes - before);
  madvise(start + before, size, MADV_HUGEPAGE);  // only a wish
  return start + before;
}

void freeBlock(void* block, size_t bytes) noexcept {
  if (bytes < kHugePageBytes) return std::free(block);
  munmap(block, mappedSize(bytes));
}

}  // namespace engine
