// Error stacks, the context tree, containers, buffers and the synchroniser.
#include "svclayer/runtime/containers.h"

#include <thread>

#include "svclayer/runtime/testing/fixture.h"

namespace svclayer {
namespace {

using Errors = RuntimeTest;
using Containers = RuntimeTest;
using Synchroniser = RuntimeTest;

void* letter(const char* text) { return const_cast<char*>(text); }

TEST_F(Errors, TheLastMemoryErrorComesFirstAndKeepsNoOlderText) {
  for (uint32_t id : {2, 3, 4})
    pushError(errors, kContextModule, id, {.fromFunction = id == 3 ? "f" : nullptr});
  EXPECT_FALSE(MMFLAT_StrDup(nullptr, errors));
  EXPECT_FALSE(MMFLAT_New(SIZE_MAX, errors, (std::string(70, 'd') + "/file.c").c_str(), 7));
  ERRLIB_Error* error;
  ASSERT_EQ(ERRLIB_ErrorStack_PeekLastError(errors, &error), kOk);
  EXPECT_FALSE(error->Description);
  EXPECT_EQ(error->InFunction, std::string(43, 'd') + "/file.c");

  int32_t index;
  ERRLIB_ErrorStack_FindError(errors, kErrorSeverity, 3, kContextModule, "f", nullptr, &index,
                              nullptr);
  EXPECT_EQ(index, 1);
  ERRLIB_ErrorStack_FindError(errors, kErrorSeverity, 4, kContextModule, "f", nullptr, &index,
                              nullptr);
  EXPECT_EQ(index, -1);
  EXPECT_EQ(ERRLIB_ErrorStack_RemoveLastError(errors, 4, kContextModule), kFailed);
  EXPECT_EQ(takeErrors(), "2/1 4/2 4/3 4/4");
}

class ContextTree : public RuntimeTest {
 protected:
  CNTXT_Context* add(CNTXT_Context* parent, const char* name, uint32_t type = 13) {
    CNTXT_Context* node;
    CNTXT_New(parent, type, letter(name), true, &node, &slot, errors);
    return node;
  }
  static uint32_t note(CNTXT_Context* node, int32_t, void* names, bool*, ERRLIB_ErrorStack*) {
    void* name;
    CNTXT_GetUserData(node, &name, nullptr);
    *static_cast<std::string*>(names) += static_cast<char*>(name);
    return kOk;
  }

  uint32_t slot;
  CNTXT_Context *a = add(root, "a"), *b = add(a, "b"), *c = add(b, "c"), *d = add(b, "d"),
                *e = add(c, "e"), *f = add(e, "f");
};

TEST_F(ContextTree, WalksInSevenOrders) {
  const char* kOrders[] = {"b", "cd", "fecd", "cefd", "e", "abce", "ecba"};
  for (uint32_t mode = 0; mode < std::size(kOrders); ++mode) {
    std::string names;
    CNTXT_Traverse(mode < kWalkParent ? b : f, 13, mode, note, &names, nullptr, errors);
    EXPECT_EQ(names, kOrders[mode]);
  }
  CNTXT_Context* node = c;
  EXPECT_TRUE(CNTXT_GetNextCntxtType(&node, errors) == kOk && node == d);
  EXPECT_TRUE(CNTXT_LookForCntxtType(f, 13, kWalkAncestorsFromParent, &node, errors) == kOk &&
              node == e);
  CNTXT_LookForCntxtType(f, 14, kWalkAncestorsFromParent, &node, errors);
  CNTXT_Traverse(a, 13, 7, note, nullptr, nullptr, errors);
  CNTXT_GetContext(b, 14, 0, &node, errors);
  EXPECT_EQ(takeErrors(), "4/7 4/8 4/5");
}

TEST_F(ContextTree, FreesInThreeWaysAndReusesTheLowestSlot) {
  std::string freed;
  CNTXT_InstallCallBack(root, 13, kFreeEvent, note, nullptr, errors);
  CNTXT_InstallCallBack(root, 13, kFreeEvent, note, &freed, errors);
  EXPECT_EQ(CNTXT_Free(c, kFreeIfChildless, errors), kFailed);
  EXPECT_EQ(CNTXT_Free(c, kDetachChildren, errors), kOk);
  EXPECT_EQ(CNTXT_Free(c, kFreeSubtree, errors), kFailed);
  EXPECT_EQ(takeErrors(), "4/3 4/4");
  EXPECT_EQ(CNTXT_Free(e, kFreeSubtree, errors), kOk);
  add(b, "x");
  EXPECT_EQ(slot, 0u);
  add(b, "y");
  EXPECT_EQ(slot, 2u);
  CNTXT_Free(a, kFreeSubtree, errors);
  EXPECT_EQ(freed, "cabydx");
}

TEST_F(Containers, AListInsertsAroundItsCursor) {
  LIST_List* list;
  LIST_Alloc(&list, errors);
  LIST_Last(list, nullptr, errors);
  LIST_AddAfter(list, letter("b"), errors);
  LIST_AddAfter(list, letter("d"), errors);
  LIST_AddBefore(list, letter("c"), errors);
  LIST_Last(list, nullptr, errors);
  LIST_Delete(list, errors);
  LIST_Next(list, nullptr, errors);
  LIST_AddBefore(list, letter("a"), errors);
  std::string order;
  void* value;
  for (uint32_t result = LIST_First(list, &value, errors); result == kOk;
       result = LIST_Next(list, &value, errors))
    order += static_cast<char*>(value);
  EXPECT_EQ(order, "abc");
  EXPECT_EQ(takeErrors(), "7/2 7/3 7/2");
  LIST_Free(list, errors);
}

TEST_F(Containers, ACollectionHandsOutTheIndexFreedLast) {
  COLL_Collection* collection;
  const COLL_Sizes sizes{2, 3};
  COLL_Alloc(&collection, COLL_SLOT_ARRAY, &sizes, errors);
  const auto add = [&] {
    int32_t index;
    COLL_AddEntry(collection, &index, nullptr, errors);
    return index;
  };
  EXPECT_EQ((std::vector{add(), add(), add()}), (std::vector{0, 1, 2}));
  COLL_RemoveIf(
      collection, nullptr,
      [](int32_t index, void*, void*, ERRLIB_ErrorStack*) { return index < 2; }, errors);
  bool found;
  int32_t first;
  COLL_GetFirst(collection, &found, &first, nullptr, errors);
  EXPECT_TRUE(found && first == 2);
  EXPECT_EQ((std::vector{add(), add(), add()}), (std::vector{1, 0, 3}));
  COLL_DeleteEntry(collection, 1, nullptr, errors);
  std::string visited;
  const auto visit = [](int32_t index, void*, void* text, ERRLIB_ErrorStack*) {
    *static_cast<std::string*>(text) += std::to_string(index);
    return kFailed;  // is ignored
  };
  uint32_t size;
  COLL_RunThru(collection, &visited, visit, errors);
  COLL_Size(collection, &size, errors);
  EXPECT_EQ(std::pair(visited, size), std::pair(std::string("023"), 3u));
  EXPECT_TRUE(COLL_FindEntry(collection, 2, nullptr, nullptr) == kOk &&
              COLL_FindEntry(collection, 1, nullptr, nullptr) == kFailed);
  COLL_DeleteEntry(collection, 5, nullptr, errors);
  COLL_Grow(collection, 0, errors);
  EXPECT_EQ(takeErrors(), "6/4 6/5");
  COLL_Free(collection, errors);
}

TEST_F(Containers, AMapKeepsInsertionOrderAndTellsKeysOfOneHashApart) {
  Map* map = Map_Create(0, nullptr, nullptr);
  const auto insert = [&](const char* key) {
    return Map_InsertImpl(map, map->hash, map->compare, key, 2, letter(key));
  };
  ASSERT_EQ(MapDefault_HashKey("ab", 2), MapDefault_HashKey("bA", 2));
  insert("zz");
  MListNode *twin = insert("bA"), *last = insert("ab");
  EXPECT_FALSE(insert("zz"));
  EXPECT_EQ(Map_GetImpl(map, map->hash, map->compare, "bA", 2), twin);
  EXPECT_EQ(Map_EraseCB(map, twin, nullptr), last);
  EXPECT_FALSE(Map_GetImpl(map, map->hash, map->compare, "bA", 2));
  static std::string cleaned;
  Map_DestroyCB(map, [](void* key, uint64_t length, void*) {
    cleaned.append(static_cast<char*>(key), length);
  });
  EXPECT_EQ(std::exchange(cleaned, ""), "zzab");
}

TEST_F(Containers, AMapTakesIntegersAsKeysAndAPlainListGrowsAtItsFront) {
  Map* map = Map_Create(200, MapInt32_HashKey, MapInt32_Compare);
  MList* list = MList_Create();
  const int32_t keys[] = {-1, 199, INT32_MIN};
  for (const int32_t& key : keys)
    MList_PushFront(list, Map_InsertImpl(map, map->hash, map->compare, &key, sizeof key, nullptr));
  const MListNode* node = list->first;
  for (const int32_t key : {INT32_MIN, 199, -1, 0}) {
    EXPECT_EQ(Map_GetImpl(map, map->hash, map->compare, &key, sizeof key),
              node ? node->value : nullptr);
    if (node) node = node->next;
  }
  MList_Destroy(list);
  Map_DestroyCB(map, nullptr);
}

TEST_F(Containers, DiagnosticsAreNumberedAndAStringMayBeAppendedToItself) {
  LIST_List* list;
  DLIST_Diag *second, *record;
  bool found;
  DLIST_Alloc(&list, errors);
  DLIST_AllocDiag(list, 0, &record, errors);
  DLIST_AllocDiag(list, 4, &second, errors);
  std::memcpy(second->extra, "abc", 4);
  EXPECT_TRUE(DLIST_GetDiag(list, 2, &found, &record, errors) == kOk && found && record == second);
  EXPECT_TRUE(DLIST_GetDiag(list, 3, &found, &record, errors) == kOk && !found);
  DLIST_Free(list, errors);

  STR_String string;
  STR_Construct(&string, errors);
  STR_Append(&string, "ab", errors);
  STR_Append(&string, string.text, errors);
  EXPECT_STREQ(STR_Get(&string, errors), "abab");
  STR_Set(&string, string.text + 1, errors);
  EXPECT_EQ(std::string(string.text, STR_Length(&string, errors)), "bab");
  STR_Deconstruct(&string, errors);
}

TEST_F(Containers, ABufferManagerRefusesWhatItsStateForbids) {
  BUFMGR_Buffer* none;
  BUFMGR_Buf_Alloc(buffers, &none, 0, errors);
  BUFMGR_Start(buffers, errors);
  BUFMGR_Destroy(buffers, errors);
  const auto buffer = makeBuffer(buffers, 1);
  BUFMGR_Destroy(buffers, errors);
  EXPECT_EQ(takeErrors(), "17/5 17/4 17/4 17/8");
}

TEST_F(Synchroniser, AWaiterIsWokenOnceOrTimesOut) {
  STASYNC_Sync* sync;
  STASYNC_Create(&sync, errors);
  for (const uint32_t next : {1, 2}) {
    uint32_t state = 0;
    STASYNC_StateLock(sync, errors);  // so the change comes only once we wait
    const std::jthread changer(
        [&] { STASYNC_StateChange(sync, &state, 0, next, true, false, false, nullptr); });
    EXPECT_EQ(
        STASYNC_WaitForStateChange(sync, &state, 1, STASYNC_WAIT_FOREVER, true, false, errors),
        next == 1 ? kOk : kFailed);
  }
  uint32_t state = 0;
  STASYNC_StateChange(sync, &state, 0, 0, true, false, false,
                      errors);  // nobody waits: not remembered
  EXPECT_EQ(STASYNC_WaitForStateChange(sync, &state, 1, 20, false, true, errors), kFailed);
  EXPECT_EQ(STASYNC_StateCheck(sync, &state, 0, true, true, errors), kOk);
  EXPECT_EQ(STASYNC_StateUnlock(sync, errors), kOk);
  EXPECT_EQ(STASYNC_StateCheck(sync, &state, 1, false, false, nullptr), kFailed);
  STASYNC_WaitForStateChange(sync, &state, 1, -1, false, false, errors);
  EXPECT_EQ(STASYNC_Destroy(sync, errors), kOk);
  EXPECT_EQ(takeErrors(), "9/11 9/13 9/12");
}

}  // namespace
}  // namespace svclayer
