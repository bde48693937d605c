// Conversion between code pages.
#include "odbc/base/char_conv.h"

#include <gtest/gtest.h>

#include "odbc/base/test_support.h"

namespace odbc {
namespace {

// Two single-byte pages and two with characters of several bytes, so that a full buffer can fall
// inside a character as well as between two.
constexpr CodePage kWindows1252 = 2252, kShiftJis = 17, kEbcdic037 = 2028, kEucJp = 18;

class CharConv : public testing::Test {
 protected:
  std::string whole(CodePage from, std::string_view text, CodePage to) {
    std::string converted;
    EXPECT_TRUE(converter_.convertAll(from, text, to, converted));
    return converted;
  }
  // Converts the text through a buffer of the given size, moving on by what each call consumed.
  // Each piece must equal the conversion of just the source bytes it used up, which shows that
  // `written` and `consumed` belong together.
  std::string inPieces(CodePage from, std::string_view text, CodePage to, size_t size) {
    std::string joined;
    std::vector<char> buffer(size);
    while (!text.empty()) {
      const KvConverted done = converter_.convert(from, text, to, buffer).value();
      // Without progress the loop would never end; the returned word then fails the caller's
      // comparison.
      if (done.consumed == 0) return "stuck";
      const std::string_view piece(buffer.data(), done.written);
      EXPECT_EQ(piece, whole(from, text.substr(0, done.consumed), to));
      // A piece that ended in half a character would not survive the way through UTF-8 and back.
      EXPECT_EQ(whole(kCodePageUtf8, whole(to, piece, kCodePageUtf8), to), piece);
      joined += piece;
      text.remove_prefix(done.consumed);
    }
    return joined;
  }

  CapturedErrors errors_;
  KvCharConv converter_;
};

TEST_F(CharConv, PiecesJoinToTheWholeText) {
  const std::pair<CodePage, const char*> kSamples[] = {{kCodePageUtf8, "aé€\U0001F600"},
                                                       {kCodePageUtf16Be, "a\U0001F600\U0001F601"},
                                                       {kWindows1252, "Grüße €"},
                                                       {kShiftJis, "ソ表aｱ能"},
                                                       {kEucJp, "abc日本語"},
                                                       {kEbcdic037, "Abc ü"}};
  for (const auto& [page, sample] : kSamples) {
    std::string text;
    for (int copy = 0; copy < 12; ++copy) text += sample;
    const std::string encoded = whole(kCodePageUtf8, text, page);
    for (const CodePage other : {kCodePageUtf8, kCodePageUtf16Le, page}) {
      const std::string twin = whole(kCodePageUtf8, text, other);
      // The smallest size still holds a four-byte UTF-8 character or a surrogate pair. The odd
      // ones cannot be filled by UTF-16: of 5 bytes, "a" takes 2 and the pair after it needs 4, so
      // the piece ends early. At 1000 the whole text fits at once.
      for (const size_t size : {4, 5, 7, 1000}) {
        SCOPED_TRACE(testing::Message() << page << " and " << other << " by " << size);
        EXPECT_EQ(inPieces(page, encoded, other, size), twin);
        EXPECT_EQ(inPieces(other, twin, page, size), encoded);
      }
    }
  }
  EXPECT_EQ(inPieces(kCodePageUtf8, "A1", kEbcdic037, 9), "\xC1\xF1");
  EXPECT_EQ(whole(kCodePageUtf8, "ソ", kShiftJis), "\x83\x5C");
  // The many cuts above went through convert(), which posts nothing for them, unlike fromUtf8().
  EXPECT_TRUE(errors_.empty());
}

TEST_F(CharConv, TheModeDecidesWhatAMissingCharacterMeans) {
  char buffer[3];
  // Gives the posted states, marked when the conversion returned no result. The three bytes of
  // `buffer` just hold "a", the substitute and the terminator.
  const auto outcome = [&](ConversionErrors mode, const char* text) {
    converter_.setErrorMode(mode);
    return converter_.fromUtf8(buffer, text, kWindows1252).has_value()
               ? errors_.takeStates()
               : "failed " + errors_.takeStates();
  };
  EXPECT_EQ(outcome(ConversionErrors::kSubstitute, "a日"), "");
  EXPECT_STREQ(buffer, "a\x1A");
  // One state is for the substituted character and one for the cut, as four bytes do not fit into
  // three.
  EXPECT_EQ(outcome(ConversionErrors::kWarn, "a日bc"), "01000|01004");
  EXPECT_EQ(outcome(ConversionErrors::kFail, "a日bc"), "failed HY000");
  EXPECT_EQ(outcome(ConversionErrors::kFail, "äöü日"), "01004");  // it lies beyond the cut
  EXPECT_EQ(outcome(ConversionErrors::kFail, "Ａ"), "failed HY000");
  converter_.setFallbacks(true);
  EXPECT_EQ(outcome(ConversionErrors::kFail, "Ａ"), "");
  EXPECT_STREQ(buffer, "A");
}

TEST_F(CharConv, ANumberWithoutANameIsUtf8AndANameWithoutDataIsAnError) {
  EXPECT_EQ(whole(107, "é", kWindows1252), "\xE9");
  char buffer[8];
  // This number has a converter name, but no converter can be opened for it. So the conversion
  // fails, while charSizes() falls back to its defaults.
  EXPECT_FALSE(converter_.toUtf8(buffer, "a", 2000005039));
  EXPECT_EQ(errors_.takeTexts(), "Unknown codepage. 2000005039");
  EXPECT_EQ(converter_.charSizes(2000005039).maximum, 2u);
  EXPECT_EQ(converter_.charSizes(kEucJp).maximum, 3u);
}

TEST_F(CharConv, EveryNumberOfTheOlderTablesHasAName) {
  // A number that a table lacks yields no page and passes; only a page that comes out of a table
  // must have a converter name.
  for (int number = -1; number <= 65001; ++number) {
    for (const auto page : {kvAppCodePageToIana(number), kvWindowsCodePageToIana(number)}) {
      EXPECT_TRUE(!page || kvIanaToIcuName(*page)) << number;
    }
  }
  EXPECT_EQ(kvWindowsCodePageToIana(874), 111);
  EXPECT_EQ(kvAppCodePageToIana(1149), 2100);
}

}  // namespace
}  // namespace odbc
