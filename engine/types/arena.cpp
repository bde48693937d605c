// The blocks of an arena form a list, in which those behind the current one are free.
#include "engine/types/arena.h"
#include "engine/types/large_blocks.h"

#include <algorithm>
#include <new>

namespace engine {
namespace {
constexpr size_t kSmallestBlock = 4 << 10, kLargestUsualBlock = 256 << 10;
}

struct Arena::Block {
  Block* next;
  size_t size;
  char* bytes() { return reinterpret_cast<char*>(this + 1); }
};

void Arena::enter(Block* block) {
  current_ = block;
  next_ = block ? block->bytes() : nullptr;
  end_ = block ? next_ + block->size : nullptr;
}

void Arena::moveToBlockFor(size_t bytes) {
  Block*& following = current_ ? current_->next : first_;
  // A free block that is too small is replaced, so that ever larger requests leave no trail.
  if (following && following->size < bytes) {
    Block* small = following;
    following = small->next;
    reserved_ -= small->size;
    freeBlock(small, sizeof(Block) + small->size);
  }
  if (!following || following->size < bytes) {
    // A new block is as large as all before it, within bounds; a large arena grows by huge pages.
    const size_t usual = reserved_ >= kHugePageBytes
                             ? kHugePageBytes - sizeof(Block)
                             : std::clamp(reserved_, kSmallestBlock, kLargestUsualBlock);
    const size_t size = std::max(bytes, usual);
    following = new (allocateBlock(sizeof(Block) + size)) Block{following, size};
    reserved_ += size;
  }
  enter(following);
}

void Arena::release() {
  while (Block* block = first_) {
    first_ = block->next;
    freeBlock(block, sizeof(Block) + block->size);
  }
  reserved_ = 0;
  reset();
}

}  // namespace engine
