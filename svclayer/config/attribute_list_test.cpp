// Attribute lists and entities, in memory and on the wire.
#include "svclayer/config/attribute_list.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "svclayer/config/attribute_wire.h"
#include "svclayer/runtime/context_tree.h"
#include "svclayer/runtime/owned.h"

namespace svclayer {
namespace {

using namespace std::string_literals;

// Checks that attribute lists keep one exact layout in memory and another on the wire. Several
// tests start from the five entries built here and compare raw bytes through `usedBytes`, so
// padding counts as much as values. The wire tests share a fixture with a single stream: they put,
// copy out what was written, and then switch that stream to reading the copy. Numbers are expected
// in little-endian order in memory and in big-endian order on the wire.
AttributeList oneOfEachType() {
  AttributeList list;
  list.add(1, -2).add(300, "abc");
  BREM_AttrList_AddBinary(list.address(), 3, "\0x", 2);
  BREM_AttrList_AddDouble(list.address(), 4, 1.5);
  BREM_AttrList_AddBoolean(list.address(), 5, true);
  return list;
}

// Leaves out the header and the unused rest of the block, so two lists compare equal even if they
// have grown differently.
std::string usedBytes(const AttributeList& list) {
  return {reinterpret_cast<const char*>(list.get() + 1), list.get()->used - sizeof(BREM_AttrList)};
}

TEST(AttributeList, IsOneBlockOfPaddedEntriesThatGrowsInSteps) {
  EXPECT_THAT(*AttributeList().get(), testing::FieldsAre(12, 140, 0));
  AttributeList list = oneOfEachType();
  EXPECT_EQ(usedBytes(list).substr(0, 32),
            "\x10\0\0\0\1\0\0\0\3\0\0\0\xFE\xFF\xFF\xFF\x10\0\0\0\x2C\1\0\0\4\0\0\0abc\0"s);
  // An entry is 12 bytes of size, identifier and type, then its value, padded to a multiple of 8.
  // The binary value needs 12 + 4 for its length + 2 = 18 bytes and so takes 24.
  EXPECT_THAT(*list.get(), testing::FieldsAre(12 + 16 + 16 + 24 + 24 + 16, 140, 5));
  // An entry of the list itself survives the move.
  for (int i = 0; i < 3; ++i) list.add(list.find(300));
  // Three more entries of 16 bytes bring 108 to 156, which no longer fits in 140, so the block has
  // grown by 128.
  EXPECT_THAT(*list.get(), testing::FieldsAre(156, 268, 8));
  // The occurrences count from 0: the original and its three copies are 0 to 3, and 4 finds
  // nothing.
  EXPECT_STREQ(BREM_Attr_GetString(BREM_AttrList_FindNth(list.get(), 300, 3)), "abc");
  EXPECT_EQ(BREM_AttrList_FindNth(list.get(), 300, 4), nullptr);
}

TEST(AttributeList, AnAttributeThatStandsAloneIsAsOneInAList) {
  const AttributeList all = oneOfEachType();
  AttributeList joined;
  for (BREM_Attr* alone : {BREM_Attr_CreateInteger(1, -2), BREM_Attr_Copy(all.find(300)),
                           BREM_Attr_Create(3, kBREM_TYPE_BINARY, "\2\0\0\0\0x"),
                           BREM_Attr_Copy(all.find(4)), BREM_Attr_CreateBoolean(5, true)}) {
    joined.add(alone);
    // The list must hold a copy of its own by now, as the comparison below comes after every
    // original is gone.
    BREM_Attr_Destroy(alone);
  }
  EXPECT_EQ(usedBytes(joined), usedBytes(all));
}

TEST(AttributeList, ReplacingAndDeletingKeepTheOrder) {
  AttributeList list, other, expected;
  list.add(1, 1).add(2, "short").add(3, 3).add(4, 4);
  other.add(2, std::string(200, 'x'));
  // An attribute of another list isn't deleted by its identifier, although this list has a 2 as
  // well.
  EXPECT_EQ(BREM_AttrList_Delete(list.address(), other.find(2)), -1);
  // The new entry takes 216 bytes instead of 24, so the block has to grow in the middle of the
  // replacement.
  ASSERT_TRUE(BREM_AttrList_Replace(list.address(), list.find(2), other.find(2)));
  ASSERT_EQ(BREM_AttrList_Delete(list.address(), list.find(3)), 0);
  EXPECT_EQ(usedBytes(list), usedBytes(expected.add(1, 1).add(other.find(2)).add(4, 4)));
  EXPECT_EQ(BREM_AttrList_GetCount(list.get()), 3);
}

TEST(AttributeList, ABlockFromOutsideIsCheckedWhole) {
  const AttributeList list = oneOfEachType();
  const std::string block(reinterpret_cast<const char*>(list.get()), list.get()->allocated);
  EXPECT_TRUE(BREM_AttrList_IsValid(block.data(), block.size()));
  // The header claims 140 allocated bytes, one more than are handed over.
  EXPECT_FALSE(BREM_AttrList_IsValid(block.data(), block.size() - 1));
  // The sizes, the count, an entry's size and type, a terminator, a binary length.
  for (size_t place : {0, 5, 8, 12, 20, 43, 56}) {
    // Each round starts from a sound copy, so a refusal comes from that one byte.
    std::string damaged = block;
    damaged[place] += 16;
    EXPECT_FALSE(BREM_AttrList_IsValid(damaged.data(), damaged.size())) << place;
  }
}

struct AttributeWire : testing::Test {
  AttributeWire() {
    CNTXT_Init(&root, false, nullptr);
    BUFMGR_Create(root, &buffers, nullptr);
    BUFMGR_Start(buffers, nullptr);
    STRM_SetPutMode(stream.get(), makeBuffer(buffers, 8).release());
    STRM_SetGrowSize(stream.get(), 8);
  }
  ~AttributeWire() override {
    // As a member the stream would only be destroyed after this body, when the manager of its
    // buffers is already gone.
    stream.reset();
    BUFMGR_Stop(buffers, nullptr);
    BUFMGR_Destroy(buffers, nullptr);
    CNTXT_Exit(root, true, nullptr);
  }

  std::string written() const {
    return {reinterpret_cast<const char*>(stream->payload), stream->position};
  }
  void readFrom(const std::string& bytes) {
    // The extra byte lets an empty text ask for a buffer too. The length below is exact, so it is
    // never read as data.
    Owned<BUFMGR_Buffer> buffer = makeBuffer(buffers, bytes.size() + 1);
    buffer->length = bytes.copy(reinterpret_cast<char*>(buffer->data), bytes.size());
    STRM_SetGetMode(stream.get(), buffer.release());
  }

  CNTXT_Context* root;
  BUFMGR_Manager* buffers;
  Owned<STRM_Stream> stream = makeStream();
};

TEST_F(AttributeWire, AListHasItsExactBytesAndNoStartOfThemIsAList) {
  BRADM_Stream_PutAttrList(stream.get(), oneOfEachType().get());
  const std::string bytes = written();
  EXPECT_EQ(bytes,
            "\0\0\0\5"
            "\1\3\xFF\xFF\xFF\xFE"
            "\x80\0\0\1\x2C\4\3abc"
            "\3\5\0\0\0\2\0x"
            "\4\7\x3F\xF8\0\0\0\0\0\0"
            "\5\x0C\1"s);
  // The count promises five attributes, so even a cut exactly between two of them must be an
  // error.
  for (size_t length = 0; length <= bytes.size(); ++length) {
    readFrom(bytes.substr(0, length));
    AttributeList read;
    BRADM_Stream_GetAttrList(stream.get(), read.address());
    EXPECT_EQ(stream->error == STRM_Stream::kSound, length == bytes.size());
    EXPECT_EQ(usedBytes(read) == usedBytes(oneOfEachType()), length == bytes.size());
  }
}

TEST_F(AttributeWire, ScramblingHidesEveryTextButTheCustomProperties) {
  AttributeList list, read;
  list.add(kBRSEC_ATTRIB_PWD, "sésame").add(291, "a=1").add(kBRSEC_ATTRIB_UID, "");
  BRADM_Stream_PutAttrListEx(stream.get(), list.get(), true);
  // Identifiers above 127 take five bytes and the type one. A scrambled text is a length byte, a
  // zero byte and a block of 100, for the empty text as for the password.
  EXPECT_EQ(written().size(), 4u + (6 + 102) + (6 + 4) + (6 + 102));
  EXPECT_THAT(written(),
              testing::AllOf(testing::HasSubstr("a=1"), testing::Not(testing::HasSubstr("same"))));
  readFrom(written());
  BRADM_Stream_GetAttrListEx(stream.get(), read.address(), true);
  EXPECT_EQ(usedBytes(read), usedBytes(list));
}

TEST_F(AttributeWire, EntitiesTravelAloneAndInLists) {
  const EntityListPointer list = makeEntityList(), read = makeEntityList();
  // Each entity carries its type as an attribute too, which shows below that the two stayed
  // together.
  for (int32_t type : {2, 6, 12})
    BRADM_EntityList_Add(list.get(), type, AttributeList().add(1, type).release());
  BRADM_EntityList_Delete(list.get(), 1);
  const BRADM_NamedEntity named{7, "n", 9, {}};
  BRADM_Stream_PutEntity(stream.get(), nullptr);
  BRADM_Stream_PutEntity(stream.get(), &named);
  EXPECT_EQ(written(),
            "\0\0\0\0\0\0\0"
            "\7\1n\x09\0\0\0\0"s);
  BRADM_Stream_PutEntityList(stream.get(), list.get());

  readFrom(written());
  BRADM_NamedEntity namedAgain;
  // Passes over the seven bytes of the null entity; otherwise the next read would start in the
  // wrong place.
  BRADM_Stream_GetEntity(stream.get(), nullptr);
  BRADM_Stream_GetEntity(stream.get(), &namedAgain);
  EXPECT_THAT(namedAgain, testing::FieldsAre(7, "n", 9, testing::_));
  BRADM_Stream_GetEntityList(stream.get(), read.get());
  uint32_t position;
  EXPECT_EQ(BRADM_EntityList_GetFirst(read.get(), &position)->type, 2);
  EXPECT_EQ(BRADM_EntityList_GetNext(read.get(), &position)->attributes.integer(1), 12);
  EXPECT_EQ(BRADM_EntityList_GetNext(read.get(), &position), nullptr);
}

}  // namespace
}  // namespace svclayer
