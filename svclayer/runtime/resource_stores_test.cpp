// The writable stores, through the handle that drives them, and the small readers beside them.
#include "svclayer/runtime/resource_stores.h"

#include "platform/file.h"
#include "svclayer/runtime/containers.h"
#include "svclayer/runtime/system.h"
#include "svclayer/runtime/testing/fixture.h"

namespace svclayer {
namespace {

// Drives the INI store and the registry store through the same handle calls, and checks two
// helpers beside them, line reading and list sorting. A test fills `store`, opens it and lets
// changeKeys make the changes that both stores must treat alike; valueOf and sections turn the
// answers into strings that compare in one line. Errors gather on the fixture's stack and are read
// as module/message pairs, so 16/4 is kKeyNotFound of the resource module. Taking them empties the
// stack, so each such check covers what was recorded since the last one.
class Stores : public RuntimeTest {
 protected:
  Stores() { setenv("TABULON_REGISTRY", folder.path().c_str(), 1); }

  // A missing key comes back as "?", the fallback, which tells it from a key that exists with an
  // empty value.
  std::string valueOf(const char* section, const char* key) {
    char text[1024];
    RSC_Key_GetValue(store.get(), section, key, RSC_TYPE_STRING, text, sizeof text, "?", errors);
    return text;
  }
  // The entries start zeroed, so a slot that the call leaves alone adds nothing to the joined
  // string. `room` may be at most 4, the number of slots.
  std::string sections(uint32_t room = 4) {
    char names[4][16] = {};
    RSC_Handle_ListSections(store.get(), names[0], &room, sizeof names[0], errors);
    return std::string(names[0]) + names[1] + names[2] + names[3];
  }
  // What both stores do alike, in an empty section "New".
  void changeKeys() {
    RSC_Handle* handle = store.get();
    const int16_t negative = -2;
    const std::string path(600, 'p');
    // A key must be added before it can be set, so this first attempt fails.
    RSC_Key_SetValue(handle, "New", "Count", RSC_TYPE_INT16, &negative, errors);
    EXPECT_EQ(takeErrors(), "16/4");
    for (const char* key : {"Count", "Path"}) RSC_Key_Add(handle, "New", key, errors);
    // Empty rather than "?" shows that the key is there, and the lower-case name shows that case
    // doesn't matter.
    EXPECT_EQ(valueOf("New", "count"), "");
    RSC_Key_SetValue(handle, "New", "Count", RSC_TYPE_INT16, &negative, errors);
    RSC_Key_SetValue(handle, "New", "Path", RSC_TYPE_TEXT, path.c_str(), errors);
    EXPECT_EQ(valueOf("new", "COUNT") + valueOf("New", "Path"), "-2" + path);
    // The same two bytes taken as unsigned: 65536 - 2 = 65534.
    RSC_Key_SetValue(handle, "New", "Count", RSC_TYPE_UINT16, &negative, errors);
    EXPECT_EQ(valueOf("New", "Count"), "65534");

    uint32_t count, longest, type, size;
    RSC_Section_GetInfo(handle, "New", &count, &longest, errors);
    RSC_Key_GetInfo(handle, "New", "Path", &type, &size, errors);
    EXPECT_EQ(std::tuple(count, longest, type, size), std::tuple(2u, 5u, 2u, 600u));
    char names[2][8] = {};
    // The assignment yields `count` itself, so its address goes in with the room set to one entry,
    // and the second key is left out.
    RSC_Section_ListKeys(handle, "New", names[0], &(count = 1), sizeof names[0], errors);
    EXPECT_EQ(std::string(names[0]) + names[1], "Count");
    RSC_Key_Delete(handle, "New", "Path", errors);
    EXPECT_EQ(valueOf("New", "Path"), "?");
    EXPECT_EQ(takeErrors(), "");
  }

  platform::TemporaryFolder folder;
  Owned<RSC_Handle> store;
};

TEST_F(Stores, AnIniFileKeepsWhatIsNotChanged) {
  EXPECT_EQ(RSC_INI_AllocHandle(into(store), folder.pathOf("none").c_str(), "", errors), kFailed);
  EXPECT_EQ(takeErrors(), "");
  const std::string path = folder.write("a.ini", "; mine\n[Old] ; comment\nKey=1\n");
  RSC_INI_AllocHandle(into(store), path.c_str(), "", errors);
  ASSERT_EQ(RSC_Handle_Open(store.get(), RSC_MODE_READ, errors), kOk);
  changeKeys();
  EXPECT_EQ(sections(), "OldNew");
  EXPECT_EQ(sections(1), "Old");
  uint32_t count, longest;
  RSC_Handle_GetInfo(store.get(), &count, &longest, errors);
  EXPECT_EQ(std::pair(count, longest), std::pair(2u, 3u));
  EXPECT_EQ(takeErrors(), "16/8");
  RSC_Section_Delete(store.get(), "New", errors);
  // Only the start is compared: the comments and the untouched section must survive byte for byte,
  // while what follows them is left open.
  EXPECT_THAT(platform::readFile(path), testing::StartsWith("; mine\n[Old] ; comment\nKey=1\n"));
  EXPECT_EQ(sections(), "Old");
}

TEST_F(Stores, TheRegistryKnowsEmptyKeysAndWhoMayWrite) {
  constexpr auto kRoot = platform::RegistryRoot::kCurrentUser;
  RSC_REG_AllocHandle(into(store), kRoot, "Tool", errors);
  EXPECT_EQ(takeErrors(), "16/20");
  // Writing to the deepest key brings Tool and Old into being too. Deep gives Old a subkey that
  // its deletion must take along.
  platform::RegistryKey(kRoot, "Tool\\Old\\Deep").setText("Key", "1");
  platform::RegistryKey(kRoot, "Tool\\Old").setNumber("Number", 1);
  RSC_REG_AllocHandle(into(store), kRoot, "Tool", errors);
  RSC_Handle_Open(store.get(), 7, errors);
  EXPECT_EQ(takeErrors(), "16/5");
  RSC_Handle_Open(store.get(), 3, errors);
  EXPECT_EQ(RSC_Section_Add(store.get(), "New", nullptr), kFailed);
  // Opening an open handle returns at once and keeps the old mode, so it must be closed before
  // mode 4 can take effect.
  RSC_Handle_Close(store.get(), errors);

  RSC_Handle_Open(store.get(), 4, errors);
  // The second round finds the section there and records 16/18, kResourceExists. Reading the
  // number as text then adds 16/5.
  for (int twice = 0; twice < 2; ++twice) RSC_Section_Add(store.get(), "New", errors);
  valueOf("Old", "Number");
  EXPECT_EQ(takeErrors(), "16/18 16/5");
  EXPECT_EQ(sections(), "OldNew");
  changeKeys();
  RSC_Key_Add(store.get(), "New", "count", errors);
  EXPECT_EQ(takeErrors(), "16/9");
  for (const char* section : {"Old", "New"}) RSC_Section_Delete(store.get(), section, errors);
  EXPECT_EQ(sections() + takeErrors(), "");
  EXPECT_TRUE(platform::RegistryKey(kRoot, "Tool").exists());
}

TEST_F(Stores, LinesComeInPiecesAndOnlyANewlineIsKept) {
  FM_File* file;
  ASSERT_EQ(FMOpen(&file, folder.write("lines", "ab;cdefg\nh").c_str(), "r", errors), kOk);
  std::string pieces;
  // The buffer takes three characters and a terminator. "ab" ends at the semicolon, which is
  // dropped; "cde" ends because the buffer is full; "fg" keeps its newline; "h" meets the end of
  // the file, and the last call finds nothing more.
  for (const char terminator : {';', ';', '\n', '\n', '\n'}) {
    char buffer[4];
    bool atEnd;
    FMGetLine(file, buffer, sizeof buffer, terminator, &atEnd, errors);
    pieces += buffer + std::string(atEnd ? "." : "|");
  }
  EXPECT_EQ(pieces, "ab|cde|fg\n|h..");
  FMClose(file, errors);
  EXPECT_EQ(takeErrors(), "");
}

TEST_F(Stores, AListIsSortedUnlessItIsEmpty) {
  const auto compare = [](const void* left, const void* right) {
    return *static_cast<const char*>(left) - *static_cast<const char*>(right);
  };
  LIST_List* list;
  LIST_Alloc(&list, errors);
  LIST_Sort(list, compare, errors);
  EXPECT_EQ(takeErrors(), "7/2");
  std::string letters = "cab", sorted;
  for (char& letter : letters) LIST_AddAfter(list, &letter, errors);
  LIST_Sort(list, compare, errors);
  // Sorting leaves the list at its first element, so the walk can start at once. The null stacks
  // keep the failure that ends it from being recorded.
  for (void* value; LIST_Current(list, &value, nullptr) == kOk; LIST_Next(list, nullptr, nullptr))
    sorted += *static_cast<char*>(value);
  EXPECT_EQ(sorted, "abc");
  LIST_Free(list, errors);
}

}  // namespace
}  // namespace svclayer
