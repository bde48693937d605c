// Texts, numbers in texts, sorting and scrambling.
#include "odbc/base/text.h"

#include <gtest/gtest.h>

#include "odbc/base/containers.h"
#include "odbc/base/numbers.h"
#include "odbc/base/sort.h"
#include "odbc/base/test_support.h"
#include "odbc/base/utilities.h"

namespace odbc {
namespace {

TEST(Text, CharactersAreNeverSplitNorSteppedPast) {
  const KvSubStringW pair = u"a\U0001F600b";
  EXPECT_EQ(kvStrChrW(pair, 0xDE00), pair.npos);
  EXPECT_EQ(kvStrRChrW(pair, 0xD83D), pair.npos);
  EXPECT_EQ(kvPrevCharIndex(pair, 3), 1u);
  EXPECT_EQ(kvCharCount(pair.substr(0, 2)), 2u);
  EXPECT_EQ(kvPrevCharIndex("a\U0001F600", 5), 1u);
  EXPECT_EQ(kvPrevCharIndex("\x80\x80", 2), 1u);
  EXPECT_EQ(kvCharCount("a\xF0\x9F"), 2u);
}

TEST(Text, ComparesByCodePoint) {
  EXPECT_EQ(kvStrCompareW(u"\uFF21", u"\U00010400"), -1);
  EXPECT_EQ(kvStrCompareNoCase(u"é\U00010428", u"É\U00010400"), 0);
  EXPECT_EQ(kvStrCompareNoCase(u"ab", u"ABC"), -1);
  EXPECT_EQ(kvStrCompareNoCase(u"a", u"_"), -1);  // by the upper case
  EXPECT_FALSE(kvStrEqualNoCase("\xFE", "\xFF"));
  EXPECT_EQ(kvStrStrNoCaseW(u"x From y", u"FROM"), 2u);
  EXPECT_EQ(kvStrHashW(u"abc"), 4881u);
  EXPECT_TRUE(kvStrLikeW(u"axxby  ", u"A%B_", {.caseSensitive = false}));
  EXPECT_FALSE(kvStrLikeW(u"500", u"50\\%", {.escape = u'\\'}));
}

TEST(Text, EditsInPlace) {
  EXPECT_EQ(kvStrUnquoteW(kvStrQuoteW(u"'a''", u'\''), u'\''), u"'a''");
  KvStringW text = u"one two";
  {
    KvReplaceStringW cursor(text);
    cursor.skip(4);
    cursor.insert(cursor.finished());  // from the target itself, while it grows
    cursor.backUpTo(4);
    cursor.remove(1);
    cursor.insertQuoted(u"a\"b", u'"');
  }
  EXPECT_EQ(text, u"one \"a\"\"b\"ne two");
  kvReplaceAllW(text, u"\"", u"\"\"");
  EXPECT_EQ(text, u"one \"\"a\"\"\"\"b\"\"ne two");
}

TEST(Numbers, AreReadWholeOrRefusedWithTheirText) {
  CapturedErrors errors;
  EXPECT_EQ(kvParseUInt64W(u"+ 18446744073709551615 "), UINT64_MAX);
  EXPECT_EQ(kvParseInt32W(u" -2147483648"), INT32_MIN);
  EXPECT_EQ(kvParseInt32W(u"-+5"), -5);
  EXPECT_EQ(kvParseUInt64A("++ 7 "), 7u);
  EXPECT_EQ(kvParseUInt16A(" "), 0);
  EXPECT_TRUE(errors.empty());
  errors.keepAll = true;
  EXPECT_FALSE(kvParseUInt64W(u"18446744073709551616") || kvParseInt32W(u"2147483648") ||
               kvParseUInt16W(u"") || kvParseUInt32W(u" +12") || kvParseUInt16A("12x"));
  EXPECT_EQ(errors.takeTexts(),
            "Number too large: 18446744073709551616|Number too large: 2147483648|"
            "Number contains an invalid character: |Number contains an invalid character:  +12|"
            "Number contains an invalid character: 12x");
  char one[1];
  EXPECT_EQ(kvFormatNumber<char>(one, -5), 0u);
}

TEST(Numbers, HexadecimalWorksInPlace) {
  CapturedErrors errors;
  char bytes[7] = "\x00\xAB\xFF";
  kvHexify(bytes, bytes, 3);
  EXPECT_STREQ(bytes, "00ABFF");
  EXPECT_EQ(kvUnhexify(bytes, KvSubStringW(u"a\0BC", 4)), 2u);
  EXPECT_EQ(KvSubString(bytes, 2), "\xAB\xC0");
  EXPECT_FALSE(kvUnhexify(bytes, "0G"));
  EXPECT_EQ(kvLastErrorId(), 2708);
}

TEST(Sort, OrdersByEachKeyInTurnAndKeepsEqualRecordsInOrder) {
  std::string records = "B1xa1ya2za1w";
  KvSort sort(3);
  ASSERT_TRUE(sort.addKey(0, 1, kvCompareTextA) && sort.addKey(1, 1, KvSort::compareBytes, true));
  sort.sort(records);
  EXPECT_EQ(records, "a2za1ya1wB1x");

  CapturedErrors errors;
  for (int key = 2; key < 64; ++key) ASSERT_TRUE(sort.addKey(0, 1));
  EXPECT_FALSE(sort.addKey(0, 1));
  EXPECT_EQ(errors.takeTexts(), "Too many sort keys.");
}

TEST(Sort, ObjectsOrderThemselvesAndEqualOnesKeepTheirOrder) {
  struct Word {
    KvSubString text;
    int compare(const Word& other) const { return kvStrCompareNoCase(text, other.text); }
    bool operator<(const Word& other) const { return compare(other) < 0; }
  };
  const Word words[] = {{"b"}, {"a"}, {"B"}};
  const Word* pointers[] = {words, words + 1, words + 2};
  KvSort sort(sizeof(Word*));
  ASSERT_TRUE(sort.addKey(0, sizeof(Word*), KvSort::compareObjects<Word>));
  sort.sort({reinterpret_cast<char*>(pointers), sizeof pointers});
  KvSortedArray<Word> sorted;
  for (const Word& word : words) sorted.insert(word);
  std::string byKey, byInsertion;
  for (const Word* word : pointers) byKey += word->text;
  for (const Word& word : sorted.items()) byInsertion += word.text;
  EXPECT_EQ(byKey + " " + byInsertion, "abB abB");
}

TEST(Text, StrictDecodingRefusesWhatIsNotUtf8) {
  CapturedErrors errors;
  KvStringW text;
  EXPECT_TRUE(kvDecodeUtf8("é", text));
  EXPECT_FALSE(kvDecodeUtf8("a\xC3", text));
  EXPECT_EQ(text, u"é");
  EXPECT_EQ(errors.takeStates(), "01004");
}

TEST(Scrambling, IsUndoneOnlyWithTheSameKey) {
  for (const KvStringW clear : {u"x", u"ab", u"odd", u"pässword\r\n"}) {
    KvStringW text = clear;
    kvCryptW(text, CryptMode::kEncipher, u"key");
    EXPECT_NE(text, clear);
    KvStringW other = text;
    kvCryptW(other, CryptMode::kDecipher);
    EXPECT_NE(other, clear);
    kvCryptW(text, CryptMode::kDecipher, u"key");
    EXPECT_EQ(text, clear);
  }
  KvStringW lines = u"a\r\n";
  kvCryptW(lines, CryptMode::kComplementKeepLines);
  EXPECT_EQ(lines, u"\uFF9E\r\n");
}

}  // namespace
}  // namespace odbc
