// The string functions and collation. The code page is mostly Shift JIS, in which the character
// 95 5C ends in the byte of a backslash, and 83 41 in that of an "A".
#include "hostlayer/strings.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "backend/hostlayer/testing/defaults.h"
#include "hostlayer/collation.h"
#include "hostlayer/conversions.h"

using namespace std::literals;

namespace {

// What `function(buffer, arguments...)` makes of a buffer.
template <typename Unit>
std::basic_string<Unit> after(std::basic_string<Unit> buffer, auto function, auto... arguments) {
  // The buffer came by value, so a literal's copy can be written to.
  function(buffer.data(), arguments...);
  // The whole buffer returns, with what lies behind a terminating zero. A "#" left in an expected
  // value shows that the function stopped before it.
  return buffer;
}

TEST(Strings, StepThroughUtf8AndUtf16) {
  // The two bytes begin a character of three, and count together.
  EXPECT_EQ(DORVMBmbclen_8("\xE2\x82"), 2);
  // Even at the terminating zero the length is 1.
  EXPECT_EQ(DORVMBmbclen_8(""), 1);
  EXPECT_EQ(DORVMBmblen_8("€", 3), 3);
  EXPECT_EQ(DORVMBmblen_8("€", 2), -1);
  // These bytes would encode the surrogate D800, which is no character in UTF-8.
  EXPECT_EQ(DORVMBmblen_8("\xED\xA0\x80", 3), -1);
  EXPECT_EQ(DORVMBmblen_W(u"😀", 1), -1);
  EXPECT_EQ(DORVMBNextIndex_8("a😀", 1), 5);
  // At the end of the text the index stays where it is.
  EXPECT_EQ(DORVMBNextIndex_W(u"a😀", 3), 3);
  EXPECT_EQ(DORVMBPreviousIndex_8("a😀", 5), 1);
  // From behind a cut character the step back is a single byte, to 2 and not to 1.
  EXPECT_EQ(DORVMBPreviousIndex_8("a\xE2\x82", 3), 2);
  EXPECT_EQ(DORVMBPreviousIndex_W(u"a😀", 3), 1);
  EXPECT_EQ(DORVMBFindStart_8("a😀", 3), 1);
  // The é takes bytes 0 and 1, so the stray byte at 2 is a start of its own.
  EXPECT_EQ(DORVMBFindStart_8("é\x80", 2), 2);

  // Begins as 1, so that the 0 expected after a failure must have been written.
  char32_t character = 1;
  // The result is the number of units read, 2, and not the next index, which would be 3.
  EXPECT_EQ(DORVMBU32Get_W(&character, u"a😀", 1, -1), 2);
  EXPECT_EQ(character, U'😀');
  EXPECT_EQ(DORVMBU32Get_8(&character, "\xEF\xBF\xBF", 0, -1), -1);
  EXPECT_EQ(character, 0u);
  EXPECT_EQ(DORVMBU32Get_C(&character, "\xEF\xBF\xBF", 0, -1), 3);
  EXPECT_EQ(after("####"s, DORVMBU32Store_8, 1, -1, U'€'), "#€");
  // The 3 is the end of the buffer, not the room behind the index: from 1 there are two bytes for
  // the three of €, and nothing is written.
  EXPECT_EQ(after("####"s, DORVMBU32Store_8, 1, 3, U'€'), "####");
  EXPECT_EQ(after("####"s, DORVMBU32Store_8, 0, 4, 0xD800), "####");
}

TEST(Strings, StepThroughACodePage) {
  const Defaults defaults("932");
  // The characters start at 0, 1 and 3. The byte 81 at 5 can't pair with the blank at 6, and the
  // end is at 7.
  const char* const text = "a\x95\x5C\x95\x95\x81 ";
  EXPECT_EQ(DORVMBmblen_A(text + 1, 2), 2);
  EXPECT_EQ(DORVMBmblen_A(text + 5, 2), -1);
  // Unlike DORVMBmblen_A just above, this counts the bad pair as two bytes.
  EXPECT_EQ(DORVMBmbclen_A(text + 5), 2);
  EXPECT_EQ(DORVMBNextIndex_A(text, 5), 6);  // over a bad byte
  EXPECT_EQ(DORVMBAnsiNext_A(text + 3), text + 5);
  // The byte at 4 could begin a character as well as end one. The pair has to be found from 3 for
  // the right answer.
  EXPECT_EQ(DORVMBAnsiPrev_A(text, text + 5), text + 3);
  EXPECT_EQ(DORVMBFindStart_A(text, 2), 1);
  // An index beyond the end comes back as the length.
  EXPECT_EQ(DORVMBFindStart_A(text, 70), 7);
  EXPECT_TRUE(DORVMBIsLeadByte_A(0x95));
  EXPECT_FALSE(DORVMBIsLeadByte_A(0xC3));
  EXPECT_EQ(after("###"s, DORVMBU32Store_A, 0, 3, U'表'), "\x95\x5C#");
  // The code page has no such character, so the buffer stays as it was.
  EXPECT_EQ(after("###"s, DORVMBU32Store_A, 0, 3, U'한'), "###");
  // The _A functions follow the mode: C3 begins a character in UTF-8, but not in this code page.
  SetUTF8mode(1);
  EXPECT_TRUE(DORVMBIsLeadByte_A(0xC3));

  const Defaults fourBytes("54936");
  EXPECT_EQ(DORVMBmblen_C("\x94\x39\xFC\x36", 4), 4);
  // One byte and four don't fit into 4, so the second character is dropped whole and blanks fill
  // its place.
  EXPECT_EQ(after("####"s, DORVMBCopyToFixed_C, 4, "a\x94\x39\xFC\x36", 5), "a   ");
}

TEST(Strings, SearchForWholeCharacters) {
  const Defaults defaults("932");
  // The only real backslash is at 2; the bytes 5C at 1 and 4 are second halves.
  const char* const path = "\x95\x5C\\\x95\x5C";
  EXPECT_EQ(DORVMBstrchr_C(path, '\\'), path + 2);
  EXPECT_EQ(DORVMBstrrchr_C(path, '\\'), path + 2);
  // Searching for 0 finds the terminating zero, at 5.
  EXPECT_EQ(DORVMBstrrchr_C(path, 0), path + 5);
  EXPECT_EQ(DORVMBstrstr_C(path, "\\"), path + 2);
  // The bytes at 1 and 2 are both 5C, but the first belongs to a character, so there is no pair of
  // backslashes.
  EXPECT_EQ(DORVMBstrstr_C(path, "\\\\"), nullptr);
  EXPECT_EQ(DORVMBstrcspn_C(path, "/\\"), 2);
  EXPECT_STREQ(DORVMBstrchr_8("a€b€c", 0x20AC), "€b€c");
  EXPECT_STREQ(DORVMBstrrchr_8("a€b€c", 0x20AC), "€c");
  EXPECT_EQ(DORVMBstrrchr_W(u"😀a😀b", 0x1F600), u"😀b"s);
  // 😁 shares its first unit with 😀. A search by units would count 4 instead of 3.
  EXPECT_EQ(DORVMBstrspn_W(u"😀a😁", u"a😀"), 3);
  // A set of more than 70 bytes whose é comes last. The letters é and è share their first byte, so
  // a match by bytes would give other counts.
  const std::string longSet = std::string(70, 'x') + "é";
  EXPECT_EQ(DORVMBstrspn_8("éxè", longSet.c_str()), 3);
  EXPECT_EQ(DORVMBstrcspn_8("èé", longSet.c_str()), 2);
}

TEST(Strings, Compare) {
  // "_" lies between the capital and the small letters. It comes before "A" because letters are
  // compared as small ones: 5F is below 61.
  const std::tuple<const char*, const char*, int> kWithoutCase[] = {
      {"Name", "nAME", 0}, {"name", "NAME1", -1}, {"b", "A", 1},
      {"_", "A", -1},      {"aÉb", "AéB", 0},     {"aé", "a", 1},
      {"a\t", "a", 1},     {"\u212A", "k", 0},    {"ß", "ss", 1},
      {"", "", 0}};
  for (const auto& [left, right, expected] : kWithoutCase) {
    for (const auto compare : {DORVMBstricmp_8, DORVMBstricmp_C}) {
      EXPECT_EQ(compare(left, right), expected) << left;
      // Swapping the sides must reverse the sign, or sorting with the function would not be
      // consistent.
      EXPECT_EQ(compare(right, left), -expected) << left;
    }
  }
  // The _W form takes ß for two letters, whereas the table above has it differ from "ss".
  EXPECT_EQ(DORVMBstricmp_W(u"ß", u"SS"), 0);
  // By units D83D would come before FF21. The order is that of the code points, where 1F600 is the
  // greater.
  EXPECT_EQ(DORVMBstrcmp_W(u"😀", u"\uFF21"), 1);
  EXPECT_EQ(DORVMBstrnicmp_8("abc", "ABD", 2), 0);
  // The count is in bytes: a and é take three, so x and y are not reached.
  EXPECT_EQ(DORVMBstrnbcmp_8("aéx", "aéy", 3), 0);
  EXPECT_EQ(DORVMBstrnbcmp_8("aé", "aè", 3), 1);
  // Here the count is in characters. Two bytes would cover just the é, and the texts would be
  // equal.
  EXPECT_EQ(DORVMBstrnccmp_8("éax", "éby", 2), -1);
  EXPECT_EQ(DORVMBstrnccmp_W(u"😀ax", u"😀ay", 2), 0);
  int status = -1;
  // This function answers 1 for equal texts, not 0. Both lengths cut the second character after
  // its first byte, which status 3 reports.
  EXPECT_EQ(DORVMBqstricmp_8("aé", 2, "Aè", 2, &status), 1);
  EXPECT_EQ(status, 3);
  EXPECT_EQ(DORVMBqstricmp_C("abc", 2, "AB", -1, &status), 1);
  EXPECT_EQ(status, 0);

  // Set this late because the loop above expects DORVMBstricmp_C to read UTF-8.
  const Defaults defaults("932");
  // Two different characters, though their second bytes are those of "A" and "a".
  EXPECT_NE(DORVMBstricmp_A("\x83\x41", "\x83\x61"), 0);
  EXPECT_EQ(DORVMBstricmp_A("\x82\x60", "\x82\x81"), 0);  // the wide letter A
  // Two bytes end within the second character on both sides, and the halves don't count as a
  // difference.
  EXPECT_EQ(DORVMBstrnbcmp_A("a\x83\x41", "a\x95\x5C", 2), 0);
}

TEST(Strings, CopyAndCutWithoutSplittingACharacter) {
  EXPECT_EQ(after("####"s, DORVMBstrcpy_8, "ab\xE2\x82"), "ab\0#"s);
  // Of the €, one byte wouldn't fit into the 4, so none is copied and zeros fill the count.
  EXPECT_EQ(after("#####"s, DORVMBstrncpy_8, "ab€", 4), "ab\0\0#"s);
  // A bad byte within the text is copied, and a full count leaves no terminating zero.
  EXPECT_EQ(after("####"s, DORVMBstrncpy_8, "a\xFFz", 3), "a\xFFz#"s);
  EXPECT_EQ(after("######"s, DORVMBstrnccpy_8, "€\xFF", 3), "€\0\0#"s);
  // The size includes the terminating zero: a, the two units of 😀 and the zero would need 4.
  EXPECT_EQ(after(u"###"s, DORVMBzstncpy_W, u"a😀", 3), u"a\0\0"s);
  // The count limits what is added, not the whole: é takes two of the 4 bytes, and € would need
  // three more.
  EXPECT_EQ(after("a\0###"s, DORVMBstrncat_8, "é€", 4), "aé\0#"s);
  EXPECT_EQ(after("######"s, DORVMBCopyToFixed_8, 5, "abc€", 6), "abc  #");
  EXPECT_EQ(after(u"##"s, DORVMBCopyToFixed_W, 2, nullptr, 1), u"  ");
  // Position 5 lies within the €, which starts at 4. The U+FFFF before it goes too, since the _8
  // functions don't accept it as a character.
  EXPECT_STREQ(after("a\uFFFF€"s, DORVMBStringTruncate_8, 5).c_str(), "a");
  // Position 2 is the second byte of é. The whole character becomes one "_", and the rest moves
  // up.
  EXPECT_STREQ(after("aéz"s, DORVMBStringReplaceChar_8, 2, '_').c_str(), "a_z");
  EXPECT_STREQ(DORVMBstrtrim_8(" \ta b\r\n"s.data()), "a b");
  // The _C form removes blanks but keeps tabs, unlike the _8 form above.
  EXPECT_STREQ(DORVMBstrtrim_C(" \ta \t "s.data()), "\ta \t");
  EXPECT_STREQ(DORVMBstrtrim_8("  "s.data()), "");

  const Defaults defaults("932");
  EXPECT_EQ(after("####"s, DORVMBstrncpy_A, "\x95\x95\x95\x95", 3), "\x95\x95\0#"s);
  EXPECT_EQ(after("####"s, DORVMBstrnccpy_A, "\x95\x95", 3), "\x95\x95\0#"s);
  // The text is cut at the bad byte, although its four bytes and a zero would fit into the 5.
  EXPECT_EQ(after("#####"s, DORVMBzstncpy_A, "a\x81 b", 5), "a\0\0\0\0"s);
  EXPECT_STREQ(after("a\x95\x5Cz"s, DORVMBStringReplaceChar_A, 2, '_').c_str(), "a_z");
}

TEST(Strings, MapCase) {
  EXPECT_EQ(after("aéıſɐ"s, DORVMBstrupr_8), "AÉıſɐ");             // the last would grow
  // Ⱥ would grow from two bytes to three. The Kelvin sign, whose small letter is the plain k,
  // stays as well.
  EXPECT_EQ(after("ȺİⱢ\u212AX"s, DORVMBstrlwr_8), "Ⱥİɫ\u212Ax ");  // the third shrinks
  // The broken E2 doesn't swallow the Z behind it.
  EXPECT_EQ(after("A\xFF\xE2Z"s, DORVMBstrlwr_8), "a\xFF\xE2z");
  EXPECT_EQ(after("A\xFFZZ"s, DORVMBmemlwr_C, 3), "a\xFFzZ");
  EXPECT_EQ(after(u"𐐨\xD800z"s, DORVMBstrupr_W), u"𐐀\xD800Z");

  int status = -1;
  EXPECT_EQ(after("#####"s, DORVMBMvUpper_8, 5, "ıé", -1, &status), "IÉ\0#"s);
  EXPECT_EQ(status, 0);
  // The capital of ɐ has three bytes, and just two are left behind the A. Status 1 reports this,
  // and the remainder is not filled.
  EXPECT_EQ(after("###"s, DORVMBMvUpper_8, 3, "aɐ", 3, &status), "A##");
  EXPECT_EQ(status, 1);
  // Without a target the length is still counted: three bytes for the small Ⱥ. It ends at the bad
  // byte, so the Z is not included.
  EXPECT_EQ(DORVMBMvLower_8(nullptr, 0, "Ⱥ\xFFZ", -1, &status), 3);
  EXPECT_EQ(status, 3);
  // Only the lower 16 bits count, 0041. The DORVisalnum_8 check below doesn't cut the same number
  // down to "A".
  EXPECT_EQ(DORVtolower_W(0x10041), 'a');
  EXPECT_EQ(DORVtoupper_8(0xE9), 0xE9);
  EXPECT_FALSE(DORVisascii_8(-1) || DORVisalpha_8('[') || DORVisalnum_8(0x10041));

  const Defaults defaults("932");
  EXPECT_EQ(after("\x83\x41\x82\x60Z"s, DORVMBstrlwr_A), "\x83\x41\x82\x81z");
  DORVMBConverterSet_C("1252");
  // FF has its capital at 9F. The capital of B5 is not in this code page, so that byte stays.
  EXPECT_EQ(after("###"s, DORVMBMvUpper_A, 3, "\xFF\xB5z", 3, nullptr), "\x9F\xB5Z");
}

TEST(Strings, Normalize) {
  int status = -1;
  // The four bytes become three, and a source of length -1 gets a terminating zero.
  EXPECT_EQ(after("#####"s, DORVMBNormalize_8, 5, "e\u0301x", -1, &status), "éx\0#"s);
  EXPECT_EQ(status, 0);
  // With a stated length the target is filled with a blank instead of zeros. The é needs two bytes
  // and one is left.
  EXPECT_EQ(after("##"s, DORVMBNormalize_8, 2, "xe\u0301", 4, &status), "x ");
  EXPECT_EQ(status, 1);
  // The required size leaves out the terminating zero: two bytes for é and one for x.
  EXPECT_EQ(DORVMBNormalizeReq_8("e\u0301x", -1, &status), 3);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(DORVMBNormalizeReq_W(u"e\u0301x", 3, nullptr), 2);
  // A composed é and its zero would just fill the three bytes. The _C form leaves the plain e and
  // status 1.
  EXPECT_EQ(after("###"s, DORVMBNormalize_C, 3, "e\u0301", -1, &status), "e\0\0"s);
  EXPECT_EQ(status, 1);
}

TEST(Strings, SplitAndMakePaths) {
  // 256 bytes for a name buffer of 256 that also needs a zero. Cutting to 255 would split the é,
  // so 254 remain.
  const std::string tooLong = std::string(254, 'x') + "é";
  // The dot in the folder doesn't start an extension, a backslash doesn't end a folder, and a name
  // may be empty.
  const std::array<std::string, 4> kPaths[] = {{"/a.b/c.tar.gz", "/a.b/", "c.tar", ".gz"},
                                               {"c:\\a\\b", "", "c:\\a\\b", ""},
                                               {"a/.rc", "a/", "", ".rc"},
                                               {tooLong, "", tooLong.substr(0, 254), ""}};
  for (const auto& expected : kPaths) {
    char drive[3] = "#", folder[256], name[256], extension[256];
    DORVMBsplitpath_C(expected[0].c_str(), drive, folder, name, extension);
    // `drive` began as "#". The path with it appended equals the plain path only if it was
    // emptied.
    EXPECT_EQ((std::array<std::string, 4>{expected[0] + drive, folder, name, extension}), expected);
  }
  char16_t path[20];
  // The drive is left out, and the missing slash and dot are added. The next call shows that
  // existing ones aren't doubled.
  EXPECT_EQ(DORVMBmakepath_W(path, u"c", u"/a", u"b", u"x"), u"/a/b.x"s);
  EXPECT_EQ(DORVMBmakepath_W(path, nullptr, u"a/", u"b", u".x"), u"a/b.x"s);
}

TEST(Collation, FollowsTheDefaults) {
  const Defaults defaults("1252");
  EXPECT_EQ(DORVMBstrcoll_C("\xE4", "B"), -1);
  EXPECT_EQ(DORVMBstrncoll_W(u"äx", u"äy", 1), 0);
  // The comparison ends at the zero, though the count goes beyond it.
  EXPECT_EQ(DORVMBstrncoll_8("a\0b", "a\0c", 4), 0);
  // The length 2 covers just the two bytes of ä, so case is the sole difference, which the next
  // call does report.
  EXPECT_EQ(DORVMBStringNiColl_8("Ä", -1, "äb", 2, nullptr), 0);
  EXPECT_EQ(DORVMBStringNColl_8("Ä", -1, "äb", 2, nullptr), 1);

  DORVMBCollator collator;
  collator.Init();
  // Blanks at the end don't count outside the UTF-8 mode; further down, in that mode, they do.
  EXPECT_EQ(collator.Compare("abc", "abc  "), 0);
  EXPECT_EQ(collator.Compare("abc", "abc x"), -1);
  EXPECT_EQ(collator.Compare("ab x", "AB"), 1);  // as for "AB a", or the order has a circle
  DORVMBConverterSet_C("932");
  EXPECT_EQ(collator.Compare("\xE4", "z"), -1);  // still as it was bound
  collator.Init();
  // `Init` has bound the new code page, in which these two bytes are the wide A.
  EXPECT_EQ(collator.Compare("\x82\x60 ", "b"), -1);
  SetUTF8mode(1);
  collator.Init();
  EXPECT_EQ(collator.Compare("abc", "abc  "), -1);
  EXPECT_EQ(collator.Compare("ä", "z"), -1);
  DORVMBLocaleSet_W(u"sv_SE");
  // The copy already follows the Swedish order, with ä after z, without a call of `Init`.
  EXPECT_EQ(DORVMBCollator(collator).Compare("ä", "z"), 1);
  collator.Init();
  EXPECT_EQ(collator.Compare("ä", "z"), 1);

  // The name has 14 bytes and needs a fifteenth for its zero. If that is missing, nothing is
  // written.
  EXPECT_EQ(after("##############"s, DORVMBDefaultLocaleName_8, 14), "##############");
  EXPECT_EQ(after("###############"s, DORVMBDefaultLocaleName_8, 15), "sv.windows-31j\0"s);
  EXPECT_EQ(DorvFindWindowsLocale("en", "US"), "English_United States");
  EXPECT_EQ(DorvFindWindowsLocale("de", ""), "German");
  // A language and a country that don't belong together give an empty name.
  EXPECT_EQ(DorvFindWindowsLocale("de", "JP"), "");
}

TEST(Collation, ATrackerHasItsOwnLocaleAndCodePage) {
  const icuTracker tracker({false, "sv.1252"});
  ASSERT_TRUE(tracker.canCompare());
  EXPECT_EQ(tracker.Compare("\xE4", 1, "z", 1, nullptr), 1);
  EXPECT_EQ(tracker.genericToU8String("\x80"), "€");
  EXPECT_EQ(tracker.u8ToGenericString("€"), "\x80");
  // The units have their bytes swapped, and 6 counts bytes. The text ends at the zero, so the
  // swapped "a" behind it is left out.
  EXPECT_EQ(tracker.u16ToGeneric(u"\xAC20\0\x6100", 6, true), "\x80");
  EXPECT_EQ(icuTracker({false, "ja.932"}).mblen("\x95\x5C", 1), 0);
  // With the first member true the text is UTF-8, and the unknown code page doesn't matter. With
  // false it prevents comparing.
  EXPECT_EQ(icuTracker({true, "sv.nothing"}).Compare("ä", -1, "z", -1, nullptr), 1);
  EXPECT_FALSE(icuTracker({false, "sv.nothing"}).canCompare());
  EXPECT_FALSE(icuTracker({true, "sv"}).canCompare());
}

// ---- Broken text in buffers of exactly the stated size. The sanitizers watch over their ends.

template <typename Unit>
class Trial {
 public:
  // Units that begin, continue and break characters in the code pages that are tried.
  explicit Trial(std::mt19937& random) : size(random() % 10), text_(random() % 9, 0) {
    // No unit is zero, so a terminated text has exactly `length` units. The checks on DORVMBstrspn
    // rely on this.
    constexpr std::u16string_view kUnits =
        sizeof(Unit) == 1 ? u"aZ0 /.\x0E\x1B\x81\x95\xA0\xBF\xC3\xE2\xED\xF0\xFF"sv
                          : u"aZ /.é\u0301日\xD83D\xDE00\xFFFF"sv;
    for (Unit& unit : text_) unit = kUnits[random() % kUnits.size()];
    length = static_cast<int>(text_.size());
    // The position may equal the length, which is the end of the text.
    position = random() % (length + 1);
  }

  // No zero follows these units, so reading one too many leaves the block.
  Unit* counted() { return keep(text_.data(), length); }
  Unit* terminated() { return keep(text_.c_str(), length + 1); }
  template <typename Target = Unit>
  Target* target(int units) {
    // Each call makes a new zeroed block that lives as long as the trial. A function that changes
    // its text doesn't affect later calls, and DORVMBstrncat finds an empty target.
    return reinterpret_cast<Target*>(
        blocks_.emplace_back(new char[units * sizeof(Target)]()).get());
  }

  template <typename To>
  void convert(int (*function)(To*, int, const Unit*, int, int*)) {
    EXPECT_LE(function(target<To>(size), size, counted(), length, nullptr), size);
    // A terminated result gives up one unit for its zero. The maximum keeps the limit at 0 for a
    // size of 0.
    EXPECT_LE(function(target<To>(size), size, terminated(), -1, nullptr), std::max(size - 1, 0));
  }

  const int size;
  int length;
  int position;

 private:
  Unit* keep(const Unit* units, int count) {
    // `copy_n` returns the end of the copy, so the count is taken off again.
    return std::copy_n(units, count, target(count)) - count;
  }

  std::basic_string<Unit> text_;
  std::vector<std::unique_ptr<char[]>> blocks_;
};

// Calls without an expectation are there for the sanitizers. DORVMBqstricmp expects 1 for equal
// texts, the others 0.
#define TRY_FORM(FORM, t)                                                                         \
  EXPECT_LE(DORVMBmblen_##FORM(t.counted(), t.length), t.length);                                 \
  EXPECT_LE(DORVMBmbclen_##FORM(t.terminated()), std::max(t.length, 1));                          \
  EXPECT_GE(DORVMBNextIndex_##FORM(t.terminated(), t.position),                                   \
            std::min(t.position + 1, t.length));                                                  \
  EXPECT_LE(DORVMBPreviousIndex_##FORM(t.terminated(), t.position), std::max(t.position - 1, 0)); \
  EXPECT_LE(DORVMBFindStart_##FORM(t.terminated(), t.position), t.position);                      \
  DORVMBU32Get_##FORM(t.target<char32_t>(1), t.counted(), t.position, t.length);                  \
  DORVMBU32Store_##FORM(t.counted(), t.position, t.length, t.size % 2 ? U'日' : U'😀');            \
  DORVMBstrrchr_##FORM(t.terminated(), 0x20AC);                                                   \
  DORVMBstrstr_##FORM(t.terminated(), t.terminated() + t.position);                               \
  EXPECT_EQ(DORVMBstrspn_##FORM(t.terminated(), t.terminated()), t.length);                       \
  DORVMBstrcspn_##FORM(t.terminated(), t.terminated() + t.position);                              \
  EXPECT_EQ(DORVMBstrcmp_##FORM(t.terminated(), t.terminated()), 0);                              \
  EXPECT_EQ(DORVMBstrnbcmp_##FORM(t.counted(), t.terminated(), t.length), 0);                     \
  EXPECT_EQ(DORVMBstrnccmp_##FORM(t.terminated(), t.terminated(), t.size), 0);                    \
  EXPECT_EQ(DORVMBstrnicmp_##FORM(t.terminated(), t.terminated(), t.size), 0);                    \
  EXPECT_EQ(DORVMBqstricmp_##FORM(t.counted(), t.length, t.terminated(), -1, nullptr), 1);        \
  EXPECT_EQ(DORVMBStringNColl_##FORM(t.counted(), t.length, t.terminated(), -1, nullptr), 0);     \
  DORVMBstrcpy_##FORM(t.target(t.length + 1), t.terminated());                                    \
  DORVMBstrncpy_##FORM(t.target(t.length), t.counted(), t.length);                                \
  DORVMBstrnccpy_##FORM(t.target(t.length + t.size), t.terminated(), t.size);                     \
  DORVMBzstncpy_##FORM(t.target(t.size), t.terminated(), t.size);                                 \
  DORVMBstrncat_##FORM(t.target(t.length + 1), t.counted(), t.length);                            \
  DORVMBCopyToFixed_##FORM(t.target(t.size), t.size, t.counted(), t.length);                      \
  DORVMBStringTruncate_##FORM(t.terminated(), t.size);                                            \
  DORVMBStringReplaceChar_##FORM(t.terminated(), t.size, '_');                                    \
  DORVMBstrtrim_##FORM(t.terminated());                                                           \
  DORVMBstrupr_##FORM(t.terminated());                                                            \
  DORVMBmemlwr_##FORM(t.counted(), t.length);                                                     \
  DORVMBNormalize_##FORM(t.target(t.size), t.size, t.counted(), t.length, nullptr);               \
  DORVMBNormalize_##FORM(t.target(t.size), t.size, t.terminated(), -1, nullptr);                  \
  DORVMBsplitpath_##FORM(t.terminated(), t.target(1), t.target(t.length + 1), nullptr,            \
                         t.target(t.length + 1));                                                 \
  t.convert(DORVMBMvUpper_##FORM)

TEST(BrokenText, NoFunctionStepsOutsideItsBuffers) {
  // The fixed seed gives the same texts in each run, so a failing round can be repeated.
  std::mt19937 random(1);
  for (const char* codePage : {"", "UTF-8", "932", "1253", "54936", "ISO-2022-JP", "UTF-16LE"}) {
    // An entry without characters means UTF-8 in the UTF-8 mode; the others run outside that mode.
    const Defaults defaults(*codePage ? codePage : "UTF-8", /*utf8Mode=*/!*codePage);
    // The first failure also ends the rounds of the code pages that follow.
    for (int round = 0; round < 2000 && !HasFailure(); ++round) {
      SCOPED_TRACE(codePage + " "s + std::to_string(round));
      Trial<char> narrow(random);
      TRY_FORM(A, narrow);
      narrow.convert(DORVMB8to32);
      narrow.convert(DORVMB8toGeneric);
      narrow.convert(DORVMBGenericto8);
      narrow.convert(DORVMBGenericto16);
      narrow.convert(DORVMBGenericto16Rev);
      // Takes a converter first, so it doesn't fit `convert` and is called directly.
      DORVMBGenerictoCodePage(nullptr, narrow.target(narrow.size), narrow.size, narrow.counted(),
                              narrow.length, nullptr);
      DORVMBGenericto16Req(narrow.counted(), narrow.length, nullptr);
      DORVMBValidateGeneric(narrow.counted(), narrow.length, 1);

      Trial<char16_t> wide(random);
      TRY_FORM(W, wide);
      wide.convert(DORVMB16toGeneric);
      wide.convert(DORVMB16RevtoGeneric);
      DORVMB16RevtoGenericReq(wide.counted(), wide.length, nullptr);
      DORVMBValidate16(wide.counted(), wide.length, 1);
      DORVMBValidate16Rev(wide.counted(), wide.length, 1);
    }
  }
}

}  // namespace
