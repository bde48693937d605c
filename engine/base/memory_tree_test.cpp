/*
 * Checks the order of destruction, the reuse of pages and the answers to impossible sizes, partly
 * through XmTree and partly through the exported functions. A `Witness` makes destruction visible
 * by logging its number.
 */
#include "engine/base/memory_tree.h"

#include <gmock/gmock.h>

#include <cstring>

#include "engine/base/context.h"
#include "sqlengine_provider.h"

namespace engine {
namespace {

struct Witness {
  Witness(std::vector<int>& log, int number) : log(log), number(number) {}
  ~Witness() { log.push_back(number); }
  std::vector<int>& log;
  int number;
};

// Without paging, the memory of each object is itself an item in the list, so the destructor has
// to run before that item is freed.
TEST(MemoryTree, TakesEverythingDownInReverseOrderWithOrWithoutPaging) {
  for (const int paging : {0, 1}) {
    Settings settings;
    settings.config.pooling = paging;
    DamTls context(settings);
    const ContextScope scope(context);
    std::vector<int> log;
    {
      XmTree tree;
      tree.make<Witness>(log, 1);
      tree.newChild()->newChild()->make<Witness>(log, 2);
      XmTree* early = tree.newChild();
      early->make<Witness>(log, 3);
      tree.make<Witness>(log, 4);
      XmTree::free(early);
    }
    // Freeing `early` logs 3; the end of the scope then walks back over 4, the child that holds 2,
    // and 1.
    EXPECT_THAT(log, testing::ElementsAre(3, 4, 2, 1));
  }
}

TEST(MemoryTree, ZeroesEveryBlockThatAsksForItAlsoOnAUsedPage) {
  XmTree tree;
  char* dirty = static_cast<char*>(std::memset(tree.allocate(1000), 0xFF, 1000));
  tree.reset();
  char* first = static_cast<char*>(xm_allocItemFromPage(&tree, 5, 0));
  char* second = static_cast<char*>(xm_allocItemFromPage(&tree, 100, XM_ZEROED));
  EXPECT_EQ(first, dirty);
  // Five bytes are rounded up to 8.
  EXPECT_EQ(second, first + 8);
  EXPECT_EQ(std::string(second, 100), std::string(100, 0));
}

TEST(MemoryTree, ItemsKnowTheirTreeAndImpossibleSizesGiveNull) {
  void* item = _xm_allocItemWithTree(10, XM_ZEROED);
  XmTree* tree = xm_getParentOfItem(item);
  _xm_freeItem(_xm_allocItem(tree, 100'000, 0));
  EXPECT_EQ(xm_getParentOfTree(_xm_allocTree(tree)), tree);
  EXPECT_EQ(_xm_allocItem(tree, SIZE_MAX, 0), nullptr);
  // Rounding this size up would wrap to 0, so it has to be refused before that.
  EXPECT_EQ(xm_allocItemFromPage(tree, SIZE_MAX - 3, 0), nullptr);
  _xm_freeTree(tree);
}

}  // namespace
}  // namespace engine
