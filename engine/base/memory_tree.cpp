/*
 * Hands out memory from arenas and takes it down again. Small blocks are carved from the current
 * page; a block of half a page or more becomes a heap item with a hidden header in front. Items,
 * objects with destructors and child trees hang in one circular list per tree, which `reset`
 * empties from its newest end. The exported functions wrap this for providers and turn the
 * bad_alloc of a block into null.
 */
#include "engine/base/memory_tree.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "engine/base/trace.h"

namespace engine {
namespace {

// No request of this size can be met, and adding a header to a smaller one can't wrap.
constexpr size_t kImpossibleSize = size_t{1} << 48;

void* fromHeap(size_t header, size_t size) {
  void* block = size < kImpossibleSize ? std::malloc(header + size) : nullptr;
  if (block) return block;
  TRACE_TO(memoryTrace, TM_FATAL | TM_ERROR,
           "XM_malloc() Fatal Error. Could not allocate memory. Size=%ld", size);
  throw std::bad_alloc();
}

size_t configuredPageSize() {
  const SqlEngineConfig& config = settings().config;
  return config.pooling ? config.pageSize : 0;
}

}  // namespace

struct alignas(std::max_align_t) XmTree::Item {
  Link link;
  XmTree* parent;
};

struct XmTree::Page {
  Page* next;
};

// Leaves the link pointing to itself, so unlinking again does nothing. A child relies on this: its
// parent's `reset` unlinks it, and then its own destructor does so once more.
void XmTree::Link::unlink() {
  previous->next = next;
  next->previous = previous;
  next = previous = this;
}

// Only a tree without a parent reads the settings; a child takes over its parent's page size.
XmTree::XmTree(XmTree* parent)
    : pageSize_(rounded(parent ? parent->pageSize_ : configuredPageSize())), parent_(parent) {}

XmTree::~XmTree() {
  // This moves the pages in use to the spare list, so freeing that list frees them all.
  reset();
  while (sparePages_) std::free(std::exchange(sparePages_, sparePages_->next));
  inParent_.unlink();
}

XmTree* XmTree::newChild() {
  auto* child = new XmTree(this);
  child->inParent_.object = child;
  child->inParent_.release = [](void* tree) { free(static_cast<XmTree*>(tree)); };
  attach(&child->inParent_);
  return child;
}

XmTree* XmTree::newOrphan() { return new XmTree(); }

void XmTree::free(XmTree* child) noexcept { delete child; }

void XmTree::attach(Link* link) {
  link->next = &owned_;
  link->previous = owned_.previous;
  // The right side runs first: the old last link gets its successor before `owned_.previous` moves
  // on to the new one.
  owned_.previous = owned_.previous->next = link;
}

void XmTree::reset() noexcept {
  while (owned_.previous != &owned_) {
    Link* last = owned_.previous;
    // Unlinked first, because `release` may free the memory that holds the link.
    last->unlink();
    last->release(last->object);
  }
  // Pages go only after the loop above, since objects and their links may lie on them.
  while (pages_) {
    Page* page = std::exchange(pages_, pages_->next);
    page->next = std::exchange(sparePages_, page);
  }
  next_ = end_ = nullptr;
}

void* XmTree::allocateOnNewPage(size_t size) {
  // A large block would waste the rest of the current page, or not fit a new one.
  if (size >= pageSize_ / 2) return allocateItem(size);
  // A spare page always fits, as all pages of a tree have the same size.
  Page* page = sparePages_ ? std::exchange(sparePages_, sparePages_->next)
                           : static_cast<Page*>(fromHeap(sizeof(Page), pageSize_));
  page->next = std::exchange(pages_, page);
  char* const start = reinterpret_cast<char*>(page + 1);
  next_ = start + rounded(size);
  end_ = start + pageSize_;
  return start;
}

// Returns the address behind the header. Without a tree the link stays linked to itself, so
// `freeItem` works there too.
void* XmTree::allocateItem(XmTree* tree, size_t size) {
  auto* item = ::new (fromHeap(sizeof(Item), size)) Item{.parent = tree};
  item->link.object = item;
  item->link.release = std::free;
  if (tree) tree->attach(&item->link);
  return item + 1;
}

// Takes only what `allocateItem` returned: a block carved from a page has no header to step back
// to.
void XmTree::freeItem(void* data) noexcept {
  if (!data) return;
  Item* item = static_cast<Item*>(data) - 1;
  item->link.unlink();
  std::free(item);
}

XmTree* XmTree::parentOfItem(void* data) { return (static_cast<Item*>(data) - 1)->parent; }

namespace {

XmTree* orRoot(XmTree* tree) { return tree || !currentContext ? tree : &currentContext->tree; }

template <class Allocate>
void* allocateFor(size_t size, int flags, Allocate allocate) {
  try {
    void* block = allocate();
    return flags & XM_ZEROED ? std::memset(block, 0, size) : block;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace
}  // namespace engine

using namespace engine;

XM_TREE _xm_allocTree(XM_TREE parent) {
  parent = orRoot(parent);
  return guarded(nullptr, [&] { return parent ? parent->newChild() : XmTree::newOrphan(); });
}

void _xm_freeTree(XM_TREE tree) { XmTree::free(tree); }

void* _xm_allocItem(XM_TREE tree, size_t size, int flags) {
  return allocateFor(size, flags, [&] { return XmTree::allocateItem(orRoot(tree), size); });
}

void* _xm_allocItemWithTree(size_t size, int flags) {
  XmTree* tree = _xm_allocTree(nullptr);
  void* item = tree ? _xm_allocItem(tree, size, flags) : nullptr;
  // Without the item the caller would have no way to reach the new tree, so it goes too.
  if (!item) XmTree::free(tree);
  return item;
}

void _xm_freeItem(void* item) { XmTree::freeItem(item); }

XM_TREE xm_getParentOfItem(void* item) { return item ? XmTree::parentOfItem(item) : nullptr; }

XM_TREE xm_getParentOfTree(XM_TREE tree) { return tree ? tree->parent() : nullptr; }

void* xm_allocItemFromPage(XM_TREE tree, size_t size, int flags) {
  // Without a tree this makes an item in the current context's tree, not a block on a page.
  if (!tree) return _xm_allocItem(nullptr, size, flags);
  return allocateFor(size, flags, [&] { return tree->allocate(size); });
}
