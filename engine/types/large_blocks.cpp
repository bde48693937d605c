#include "engine/types/large_blocks.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <new>

namespace engine {
namespace {

constexpr size_t kSmallestMapped = 64 << 10, kMostKept = 32 << 20;

// One of a few sizes, so that a block fits the next statement. What nobody touches of it takes no
// memory.
size_t mappedSize(size_t bytes) {
  const size_t step = std::bit_floor(bytes) / 4;
  return (bytes + step - 1) & ~(step - 1);
}

void* map(size_t size) {
  void* const start =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (start == MAP_FAILED) throw std::bad_alloc();
  return start;
}

// The blocks that any thread has freed last, for the next that wants one. Nobody waits for another
// here, who may be a thread that this process lacks since it was forked.
class FreeBlocks {
 public:
  constexpr FreeBlocks() = default;
  // When the library is unloaded.
  ~FreeBlocks() { shrinkTo(0); }

  // Null if there is none of that size.
  void* take(size_t size) noexcept {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    for (size_t i = lock ? count_ : 0; i-- > 0;)
      if (blocks_[i].size == size) return remove(i).start;
    return nullptr;
  }

  // False if the system shall have it.
  bool keep(void* start, size_t size) noexcept {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock || size > kMostKept) return false;
    shrinkTo(kMostKept - size);
    blocks_[count_++] = {start, size};
    bytes_ += size;
    return true;
  }

 private:
  struct Block {
    void* start;
    size_t size;
  };

  void shrinkTo(size_t bytes) {
    while (bytes_ > bytes) {
      const Block oldest = remove(0);
      munmap(oldest.start, oldest.size);
    }
  }
  Block remove(size_t index) {
    const Block block = blocks_[index];
    std::copy(&blocks_[index + 1], &blocks_[count_--], &blocks_[index]);
    bytes_ -= block.size;
    return block;
  }

  std::mutex mutex_;
  std::array<Block, kMostKept / kSmallestMapped + 1> blocks_{};  // the newest is the last
  size_t count_ = 0, bytes_ = 0;
};

constinit FreeBlocks freeBlocks;

}  // namespace

void* allocateBlock(size_t bytes) {
  if (bytes < kSmallestMapped) {
    if (void* block = std::malloc(bytes)) return block;
    throw std::bad_alloc();
  }
  const size_t size = mappedSize(bytes);
  if (size < bytes || size > PTRDIFF_MAX - kHugePageBytes) throw std::bad_alloc();
  if (void* const block = freeBlocks.take(size)) return block;
  if (size < kHugePageBytes) return map(size);
  // A large block begins with a huge page, so room is reserved for one more, and what lies around
  // the block is given back.
  char* const start = static_cast<char*>(map(size + kHugePageBytes));
  const size_t before = -reinterpret_cast<uintptr_t>(start) & (kHugePageBytes - 1);
  if (before) munmap(start, before);
  munmap(start + before + size, kHugePageBytes - before);
  madvise(start + before, size, MADV_HUGEPAGE);  // only a wish
  return start + before;
}

void freeBlock(void* block, size_t bytes) noexcept {
  if (bytes < kSmallestMapped) return std::free(block);
  if (!freeBlocks.keep(block, mappedSize(bytes))) munmap(block, mappedSize(bytes));
}

}  // namespace engine
