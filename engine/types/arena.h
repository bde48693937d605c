// Memory for the texts and dates that values point to. An arena hands out bytes by moving a pointer
// and takes them back in reverse order, by going back to a mark. It keeps its blocks when it does,
// so work that is repeated for every row reaches the system's allocator only for the first.
#pragma once

#include <cstddef>

namespace engine {

class Arena {
  struct Block;

 public:
  static constexpr size_t kAlignment = 8;

  // Gives back, when it ends, all that was allocated since it began.
  class Scope {
   public:
    explicit Scope(Arena& arena) : arena_(arena), block_(arena.current_), next_(arena.next_) {}
    ~Scope() {
      if (arena_.current_ != block_) arena_.enter(block_);
      arena_.next_ = next_;
    }
    Scope(const Scope&) = delete;

   private:
    Arena& arena_;
    Block* block_;
    char* next_;
  };

  Arena() = default;
  ~Arena() { release(); }
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;

  // Uninitialised bytes. Throws std::bad_alloc.
  void* allocate(size_t bytes) {
    bytes = (bytes + kAlignment - 1) & ~(kAlignment - 1);
    if (bytes > static_cast<size_t>(end_ - next_)) [[unlikely]]
      moveToBlockFor(bytes);
    char* start = next_;
    next_ += bytes;
    return start;
  }
  template <class T>
  T* allocateArray(size_t count) {
    return static_cast<T*>(allocate(count * sizeof(T)));
  }

  // Takes everything back and keeps the blocks, or gives them to the system. No Scope may be open.
  void reset() { enter(nullptr); }
  void release();

  size_t reservedBytes() const { return reserved_; }

 private:
  void enter(Block* block);
  void moveToBlockFor(size_t bytes);

  char* next_ = nullptr;
  char* end_ = nullptr;
  Block* current_ = nullptr;  // null: before the first block
  Block* first_ = nullptr;
  size_t reserved_ = 0;
};

}  // namespace engine
