// The kinds of handle, on whole texts and piece by piece.
#include <thread>

#include "svclayer/runtime/testing/fixture.h"

namespace svclayer {
namespace {

using Transliteration = RuntimeTest;

// Converts in place.
std::string toRemote(const Owned<TransliterationHandle>& handle, std::string text,
                     uint32_t capacity = 20000) {
  const size_t length = text.size();
  // The buffer holds the larger of the two, so a capacity below the source length limits the
  // output without cutting the source.
  text.resize(std::max<size_t>(length, capacity));
  // A result of -1 would become a huge size here and make resize throw, so a failed conversion
  // can't pass for text.
  text.resize(handle->ToRemote(handle.get(), text.data(), length, text.data(), capacity, nullptr));
  return text;
}

TEST_F(Transliteration, TheNamesDecideTheKind) {
  EXPECT_FALSE(between("UTF-8", "no such page"));
  // A lone 0xFF is not valid UTF-8; it survives because equal names convert nothing.
  EXPECT_EQ(toRemote(between("UTF-8", "UTF-8"), "\xFF"), "\xFF");
  // Both pages have é at E9, but 1250 lacks å, which becomes a question mark. The zero byte counts
  // as text.
  EXPECT_EQ(toRemote(between("1252", "1250"), std::string("\xE9\xE5\0", 3)),
            std::string("\xE9?\0", 3));
  // The substitute is in the remote page too: 6F is the EBCDIC question mark.
  EXPECT_EQ(toRemote(between("1252", "ibm-37"), "A\x80"), "\xC1\x6F");
  const auto handle = between("UTF-8", "UTF-16LE");
  EXPECT_EQ(handle->LocalMaxCharSize(handle.get()), 3u);
  EXPECT_EQ(handle->RemoteMaxCharSize(handle.get()), 2u);
  const TranslitCopySizes sizes{1, 3};
  const Owned<TransliterationHandle> copy(AllocTransliterationHandleCopy(&sizes, errors));
  EXPECT_EQ(toRemote(copy, "\xFF"), "\xFF");
  EXPECT_EQ(copy->RemoteMaxCharSize(copy.get()), 3u);
}

TEST_F(Transliteration, TheJapaneseFamiliesExchangeLookAlikes) {
  // With the same page on both sides, a changed byte can come from the families alone.
  const TranslitCodePages names{"UTF-16BE", "UTF-16BE"};
  const Owned<TransliterationHandle> handle(
      AllocTransliterationHandleIcuExtended(&names, kShiftJisFamily, kEucJpFamily, errors));
  std::string text = toRemote(handle, "\xFF\x5E");
  EXPECT_EQ(text, "\x30\x1C");
  handle->ToLocal(handle.get(), text.data(), 2, text.data(), kNoLimit, errors);
  EXPECT_EQ(text, "\xFF\x5E");
}

TEST_F(Transliteration, ABlockEndsOnAWholeCharacter) {
  // The emoji is a surrogate pair, so the whole text needs 2 + 4 bytes. With 5, half the pair
  // would fit, but the result stops after the "a".
  EXPECT_EQ(toRemote(between("UTF-8", "UTF-16LE"), "a😀", 5), std::string("a\0", 2));
  EXPECT_EQ(toRemote(between("UTF-8", "UTF-16BE"), "a😀", 5), std::string("\0a", 2));
  EXPECT_EQ(toRemote(between("UTF-16LE", "UTF-8"), "\xAC\x20\xAC\x20", 5), "€");
  // Two characters of two bytes each need 4, so the third byte of room stays unused.
  EXPECT_EQ(toRemote(between("UTF-8", "Shift_JIS"), "日本", 3), "\x93\xFA");
}

TEST_F(Transliteration, PiecesJoinToTheWholeWhileOtherThreadsConvertBlocks) {
  std::string text;
  while (text.size() < 3000) text += "a日本語";
  for (const char* remote : {"UTF-16LE", "Shift_JIS", "UTF-8"}) {
    const auto handle = between("UTF-8", remote);
    const std::string whole = toRemote(handle, text);
    const auto convertBlocks = [&] {
      for (int i = 0; i < 50; ++i) ASSERT_EQ(toRemote(handle, text), whole);
    };
    // Declared after `handle` and `whole`, the threads are joined before either is destroyed.
    const std::jthread first(convertBlocks), second(convertBlocks);
    // A room of 1 splits even a single UTF-16 unit, while 5000 takes the whole text in one call.
    // The runs share the handle without a reset, so each must end with no state left over.
    for (const auto& [inSize, outSize] :
         {std::pair<size_t, size_t>{1, 1}, {2, 3}, {5000, 7}, {7, 5000}}) {
      std::string joined, room(outSize, 0);
      const char *next = text.data(), *end = next + text.size();
      // Output can still be pending when the source is used up, and then the flush has to go on.
      for (bool isPending = false; next != end || isPending;) {
        char* place = room.data();
        isPending = next != end
                        ? handle->ToRemoteStream(handle.get(), &next,
                                                 next + std::min<size_t>(inSize, end - next),
                                                 &place, place + outSize, errors)
                        : handle->FlushToRemote(handle.get(), &place, place + outSize, errors);
        joined.append(room.data(), place);
      }
      EXPECT_EQ(joined, whole) << remote << " " << inSize;
    }
  }
}

}  // namespace
}  // namespace svclayer
