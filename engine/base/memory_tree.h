// Memory trees: who owns the engine's memory.
//
// A tree is an arena. Small blocks are carved from its pages and go all at once; items are blocks
// of their own that can also be freed singly; child trees go with their parent. Objects made with
// `make` may own other things: the tree runs their destructors. Objects, items and children are
// taken down in the reverse order of their making, so whatever was there first outlives them.
//
// A tree is used by one thread at a time. Running out of memory throws std::bad_alloc.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>

namespace engine {

struct XmTree {
 public:
  static constexpr size_t kAlignment = 8;

  // A tree without a parent, as a local variable or a member.
  XmTree() : XmTree(nullptr) {}
  XmTree(const XmTree&) = delete;
  XmTree& operator=(const XmTree&) = delete;
  ~XmTree();

  // A child, which lives until `free` or until its parent goes.
  XmTree* newChild();
  // A tree on the heap that nobody owns, for providers that ask outside any call.
  static XmTree* newOrphan();
  static void free(XmTree* child) noexcept;
  XmTree* parent() const { return parent_; }

  // Frees everything in the tree, but keeps its pages: a loop that resets it calls no allocator.
  void reset() noexcept;

  // A block that is not cleared and goes with the tree.
  void* allocate(size_t size) {
    if (size >= static_cast<size_t>(end_ - next_)) return allocateOnNewPage(size);
    return std::exchange(next_, next_ + rounded(size));
  }

  template <class T, class... Arguments>
  T* make(Arguments&&... arguments) {
    if constexpr (std::is_trivially_destructible_v<T>) {
      return ::new (roomFor<T>()) T(std::forward<Arguments>(arguments)...);
    } else {
      void* link = allocate(sizeof(Link));
      T* object = ::new (roomFor<T>()) T(std::forward<Arguments>(arguments)...);
      attach(::new (link)
                 Link{.object = object, .release = [](void* p) { static_cast<T*>(p)->~T(); }});
      return object;
    }
  }

  // Value-initialised elements.
  template <class T>
  std::span<T> makeArray(size_t count) {
    static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= kAlignment);
    T* elements = static_cast<T*>(allocate(count * sizeof(T)));
    std::uninitialized_value_construct_n(elements, count);
    return {elements, count};
  }

  // A copy with a terminator behind it.
  std::string_view copy(std::string_view text) { return copyText(text); }
  std::u16string_view copy(std::u16string_view text) { return copyText(text); }

  void* allocateItem(size_t size) { return allocateItem(this, size); }
  // Without a tree the item is nobody's.
  static void* allocateItem(XmTree* tree, size_t size);
  static void freeItem(void* item) noexcept;
  static XmTree* parentOfItem(void* item);

 private:
  // One thing to take down: an object, an item or a child.
  struct Link {
    Link* next = this;
    Link* previous = this;
    void* object = nullptr;
    void (*release)(void*) = nullptr;
    void unlink();
  };
  struct Item;
  struct Page;

  explicit XmTree(XmTree* parent);
  static size_t rounded(size_t size) { return (size + kAlignment - 1) & ~(kAlignment - 1); }
  void* allocateOnNewPage(size_t size);
  void attach(Link* link);

  template <class T>
  void* roomFor() {
    if constexpr (alignof(T) <= kAlignment) return allocate(sizeof(T));
    size_t room = sizeof(T) + alignof(T);
    void* block = allocate(room);
    return std::align(alignof(T), sizeof(T), block, room);
  }

  template <class Char>
  std::basic_string_view<Char> copyText(std::basic_string_view<Char> text) {
    auto* target = static_cast<Char*>(allocate((text.size() + 1) * sizeof(Char)));
    *std::copy(text.begin(), text.end(), target) = 0;
    return {target, text.size()};
  }

  char* next_ = nullptr;  // the free part of the current page
  char* end_ = nullptr;
  Page* pages_ = nullptr;  // the current one first
  Page* sparePages_ = nullptr;
  size_t pageSize_;  // 0 without paging: every block is an item
  XmTree* parent_;
  Link owned_;
  Link inParent_;
};

}  // namespace engine
