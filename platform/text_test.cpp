// Conversion is checked against ICU, which replaces malformed input in the same way.
#include "platform/text.h"

#include <gtest/gtest.h>
#include <unicode/unistr.h>

#include <random>

#include "platform/code_page.h"
#include "platform/wildcard.h"

namespace platform {
namespace {

// Characters of one to four bytes, so that a limit can fall inside each longer kind.
constexpr std::string_view kMixed = "plain ASCII run é€😀 and ASCII again ü";

TEST(Text, RandomBytesAndUnitsConvertAsIcuConvertsThem) {
  const uint8_t kBytes[] = {'a',  'b',  'c',  0,    0x7F, 0x80, 0x8F, 0x90, 0x9F, 0xA0,
                            0xBF, 0xC0, 0xC2, 0xE0, 0xE2, 0xED, 0xF0, 0xF4, 0xF5};
  const char16_t kUnits[] = {'a',    'b',    0x7F,   0x80,   0x100,  0x7FF, 0x800,
                             0xD7FF, 0xD800, 0xDBFF, 0xDC00, 0xDFFF, 0xFFFF};
  std::mt19937 random(1);
  for (int round = 0; round < 20000; ++round) {
    std::string bytes(random() % 12, 'x');
    std::u16string units(random() % 12, 'x');
    for (int i = random() % 12; i > 0; --i) {
      // The place is 0 or the whole size, so each addition goes to the front or the end and the
      // run of 'x' stays whole between them.
      bytes.insert(random() % 2 * bytes.size(), 1, kBytes[random() % std::size(kBytes)]);
      units.insert(random() % 2 * units.size(), 1, kUnits[random() % std::size(kUnits)]);
    }
    const auto wide = icu::UnicodeString::fromUTF8(bytes);
    ASSERT_EQ(toUtf16(bytes), std::u16string(wide.getBuffer(), wide.length()));
    ASSERT_EQ(utf16Length(bytes), size_t(wide.length()));
    // Replacing malformed input changes the bytes, so only valid ones come back from the round
    // trip as they were.
    ASSERT_EQ(isValidUtf8(bytes), toUtf8(toUtf16(bytes)) == bytes);
    // ICU appends to this string, so each round needs an empty one.
    std::string narrow;
    ASSERT_EQ(toUtf8(units), icu::UnicodeString(units.data(), units.size()).toUTF8String(narrow));
  }
}

TEST(Text, EveryCutEndsOnTheLastWholeCharacter) {
  const std::u16string wide = toUtf16(kMixed);
  for (size_t limit = 0; limit <= kMixed.size(); ++limit) {
    const std::string_view cut = cutText(kMixed, limit);
    ASSERT_TRUE(isValidUtf8(cut));
    // No longer beginning within the limit may be valid, or the cut was too short. At limit 17,
    // the first byte of "é" is left out and the cut has 16 bytes.
    for (size_t longer = cut.size() + 1; longer <= limit; ++longer)
      ASSERT_FALSE(isValidUtf8(kMixed.substr(0, longer)));
    EXPECT_EQ(completeLength(kMixed.substr(0, limit)), cut.size());

    // One more than the limit, for the terminator.
    std::vector<char> bytes(limit + 1);
    EXPECT_EQ(copyTerminated(wide, bytes.data(), bytes.size()), cut.size());
    EXPECT_EQ(bytes.data(), cut);
    std::vector<char16_t> units(limit);
    const Converted done = toUtf16(kMixed, units);
    // Here the limit counts units. At 19 only half of the emoji's pair would fit, so 18 units are
    // written, for 21 bytes read.
    EXPECT_EQ(std::u16string_view(units.data(), done.written), cutText(wide, limit));
    EXPECT_EQ(utf16Length(kMixed.substr(0, done.read)), done.written);
  }
}

TEST(Text, NarrowCaseIsAsciiAndWideCaseIsUnicode) {
  EXPECT_EQ(toUpper("aé"), "Aé");
  // The last letter is a surrogate pair, which has a capital only when it is read as a whole. "ß"
  // stays one unit and does not become "SS".
  EXPECT_EQ(toUpper(u"aéß\U00010428"), u"AÉß\U00010400");
  EXPECT_TRUE(equalsIgnoreCase(u"É\U00010400", u"é\U00010428"));
  // Two different lone surrogates must not become equal by way of a common replacement character.
  EXPECT_FALSE(equalsIgnoreCase(u"\xD800", u"\xD801"));
  EXPECT_LT(compareIgnoreCase("ab", "ABC"), 0);
  // The first byte of "é" is above 0x7F and must count as unsigned; as a negative char it would
  // come before "Z".
  EXPECT_GT(compareIgnoreCase("é", "Z"), 0);
}

TEST(Wildcards, MatchWholeCharacters) {
  // "aXbXbc" needs a second try after the first "X" fails, "%__%" asks for at least two
  // characters, and an escape at the pattern's end stands for itself.
  const struct {
    const char *text, *pattern;
    bool matches;
  } kCases[] = {{"", "%", true},          {"", "_", false},       {"abc", "a%c", true},
                {"ac", "a%c", true},      {"ac", "a_c", false},   {"a😀c", "a_c", true},
                {"aXbXbc", "%Xbc", true}, {"abcd", "a%c", false}, {"50%", "50\\%", true},
                {"500", "50\\%", false},  {"a\\", "a\\", true},   {"ab", "%__%", true},
                {"a", "%__%", false},     {"ABC", "abc", false},  {"abc", "", false}};
  for (const auto& [text, pattern, matches] : kCases) {
    EXPECT_EQ(matchesWildcards(text, pattern, {.escape = '\\'}), matches) << text << " " << pattern;
    EXPECT_EQ(matchesWildcards(toUtf16(text), toUtf16(pattern), {.escape = '\\'}), matches)
        << text << " " << pattern;
  }
  EXPECT_TRUE(matchesWildcards(u"Été", u"é*", {.anyRun = '*', .ignoreCase = true}));
  // Malformed bytes match only themselves, as with the lone surrogates above.
  EXPECT_FALSE(matchesWildcards("\xE9", "\xE8", {}));
}

TEST(CodePage, CutsAtWholeCharactersAndLeavesRoomToShiftBack) {
  const std::u16string text = u"a日本語bテキスト";
  for (const char* name : {"Shift_JIS", "ISO-2022-JP", "ibm-930", "UTF-16"}) {
    CodePage page = CodePage::open(name);
    std::string bytes;
    std::u16string back;
    for (size_t limit = 0; limit < 32; ++limit) {
      const size_t units = page.encodeAtMost(text, limit, bytes);
      ASSERT_LE(bytes.size(), limit) << name;
      page.decode(bytes, back);
      EXPECT_EQ(back, text.substr(0, units)) << name;
      // One more unit must exceed the limit, shift back included. In ISO-2022-JP "a日" takes 1 + 3
      // + 2 + 3 = 9 bytes, so at limit 8 only "a" may be written.
      page.encode(text.substr(0, units + 1), bytes);
      EXPECT_TRUE(units == text.size() || bytes.size() > limit) << name;
    }
  }
  // 0x88 can both begin and end a character here, so only counting from the front shows that the
  // third byte is the one left without a partner.
  EXPECT_EQ(CodePage::open("Shift_JIS").completeLength("\x88\x88\x88"), 2u);
}

TEST(CodePage, KnowsNamesAndWhichKeepAscii) {
  EXPECT_TRUE(CodePage::open("1252").keepsAscii());
  for (const char* name : {"ibm-37", "UTF-16LE", "UTF-7"})
    EXPECT_FALSE(CodePage::open(name).keepsAscii()) << name;
  EXPECT_FALSE(CodePage::open("no such page"));
  EXPECT_FALSE(CodePage::open(""));
}

}  // namespace
}  // namespace platform
