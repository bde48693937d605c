// Converters and their names, conversions, and the things that are only values and bytes.
#include "hostlayer/conversions.h"

#include <gtest/gtest.h>
#include <unicode/ucnv.h>

#include <bit>
#include <chrono>
#include <cstring>
#include <thread>

#include "backend/hostlayer/testing/defaults.h"
#include "hostlayer/collation.h"
#include "hostlayer/file_name.h"
#include "hostlayer/serialization.h"
#include "hostlayer/strings.h"
#include "hostlayer/values.h"

using namespace std::literals;

namespace {

using Converter = std::unique_ptr<void, decltype(&DORVMBConverterDelete_C)>;
// Ties each converter to its own delete function. An unknown name gives an empty pointer, which
// the tests can check as a condition.
Converter open(const char* name) { return {DORVMBConverterNew_C(name), DORVMBConverterDelete_C}; }

// kCounted passes the length of the text, so zeros inside it are part of the input. kTerminated
// passes -1 and leaves the function to find the end.
enum Source { kCounted, kTerminated };

// The whole buffer, in which "#" is untouched, with the result and the status.
template <typename Unit>
std::tuple<std::basic_string<Unit>, int, int> gives(std::basic_string<Unit> buffer, int result,
                                                    int status) {
  return {buffer, result, status};
}

// Both unit types are deduced from the function pointer alone. type_identity_t keeps the text out
// of deduction, so a plain literal can be passed and becomes a string of the right type.
template <typename To, typename From>
auto convert(int (*function)(To*, int, const From*, int, int*), int capacity,
             std::type_identity_t<std::basic_string<From>> text, Source source = kCounted) {
  // Filling with "#" beforehand shows how far the function wrote, including any blank or zero that
  // it puts after the result.
  std::basic_string<To> buffer(capacity, '#');
  // No expected status is -1, so a function that forgets to set it fails the comparison.
  int status = -1;
  const int result = function(buffer.data(), capacity, text.c_str(),
                              source == kCounted ? text.size() : -1, &status);
  return gives(buffer, result, status);
}

TEST(Conversions, BetweenFormsOfUnicode) {
  // Counted text is followed by a blank where there is room. Three units of six are text, the
  // fourth is the blank and the last two stay as they were.
  EXPECT_EQ(convert(DORVMB16to8, 6, u"abc"), gives("abc ##"s, 3, 0));
  EXPECT_EQ(convert(DORVMB16to8, 3, u"abc"), gives("abc"s, 3, 0));
  // With terminated input a zero follows the text instead of the blank.
  EXPECT_EQ(convert(DORVMB16to8, 5, u"abc", kTerminated), gives("abc\0#"s, 3, 0));
  // The euro sign needs three bytes and only two are left, so it is dropped whole. Status 1 stands
  // for output that was cut.
  EXPECT_EQ(convert(DORVMB16to8, 4, u"ab€"), gives("ab  "s, 2, 1));
  // One of the five units is kept for the zero, which leaves room for four. "ab" and the three
  // bytes of the euro sign would need five.
  EXPECT_EQ(convert(DORVMB16to8, 5, u"ab€", kTerminated), gives("ab\0 #"s, 2, 1));
  // A lone surrogate stops the conversion: only the "a" before it is counted, and the status is 3.
  EXPECT_EQ(convert(DORVMB16to8, 4, u"a\xD800z"), gives("a ##"s, 1, 3));
  // The emoji takes two UTF-16 units, so after "a" one unit is too few and no half pair is
  // written.
  EXPECT_EQ(convert(DORVMB8to16, 2, "a😀"), gives(u"a "s, 1, 1));
  EXPECT_EQ(convert(DORVMB8to16, 4, "a\0b"s), gives(u"a\0b "s, 3, 0));
  // The units come out with their bytes swapped: "a" is 0x0061 and becomes 0x6100, and the pair
  // D83D DE00 becomes 3DD8 00DE. No blank follows the result here.
  EXPECT_EQ(convert(DORVMB8to16Rev, 4, "a😀"), gives(u"\x6100\x3DD8\x00DE#"s, 3, 0));
  EXPECT_EQ(convert(DORVMB8to16Rev, 2, "a😀"), gives(u"\x6100#"s, 1, 1));
  EXPECT_EQ(convert(DORVMB16Revto8, 5, u"\x3DD8\x00DE"s), gives("😀#"s, 4, 0));
  // To UTF-32, a zero ends even counted text, so "cd" is not read. The UTF-16 case above keeps its
  // zero as data.
  EXPECT_EQ(convert(DORVMB8to32, 5, "ab\0cd"s), gives(U"ab\0##"s, 2, 0));
  // The only unit goes to the zero, so nothing of the text fits and the status is 1.
  EXPECT_EQ(convert(DORVMB8to32, 1, "a", kTerminated), gives(U"\0"s, 0, 1));
  EXPECT_EQ(convert(DORVMB8to32, 2, "A\xE2\x82"), gives(U"A#"s, 1, 3));
  // These three bytes would spell the surrogate U+D800, which UTF-8 does not allow, so nothing is
  // written.
  EXPECT_EQ(convert(DORVMB8to32, 2, "\xED\xA0\x80"), gives(U"##"s, 0, 3));
  // 0x110000 is one past the last code point but still fits the four-byte pattern. 0x200000 does
  // not, and EF BF BD, the replacement character, appears. Seven units are then used, and the one
  // left could not hold another three bytes.
  EXPECT_EQ(convert(DORVMB32to8, 8, {0x110000, 0x200000, 0xD800}),
            gives("\xF4\x90\x80\x80\xEF\xBF\xBD#"s, 7, 3));

  int status = -1;
  // The size covers what comes before the broken end: one unit for "a" and two for the emoji.
  EXPECT_EQ(DORVMB8to16Req("a😀\xE2\x82", -1, &status), 3);
  EXPECT_EQ(status, 3);
  // Six units are given, but the count ends at the zero: 1 + 3 + 4 bytes make 8, without the "x".
  EXPECT_EQ(DORVMB16to8Req(u"a€😀\0x", 6, &status), 8);
  EXPECT_EQ(status, 0);
}

TEST(Conversions, WithACodePage) {
  // In code page 932 each of the two characters takes two bytes: 93 FA and 96 7B.
  const Defaults defaults("932");
  const std::string nihon = "\x93\xFA\x96\x7B";
  EXPECT_EQ(convert(DORVMB8toGeneric, 6, "日本"), gives(nihon + " #", 4, 0));
  EXPECT_EQ(convert(DORVMB8toGeneric, 3, "日本"), gives("\x93\xFA "s, 2, 1));
  // The zero takes one of the four bytes. The three that remain hold one character of two bytes
  // but not the second.
  EXPECT_EQ(convert(DORVMB16toGeneric, 4, u"日本", kTerminated), gives("\x93\xFA\0#"s, 2, 1));
  EXPECT_EQ(convert(DORVMB16RevtoGeneric, 2, u"\xE565"), gives("\x93\xFA"s, 2, 0));
  // The first character takes three bytes in UTF-8, the second would need bytes four to six, and
  // the two left over become blanks.
  EXPECT_EQ(convert(DORVMBGenericto8, 5, nihon), gives("日  "s, 3, 1));
  EXPECT_EQ(convert(DORVMBGenericto16Rev, 3, nihon), gives(u"\xE565\x2C67 "s, 2, 0));
  // A substitution is reported also when the output just fits.
  EXPECT_EQ(convert(DORVMB8toGeneric, 2, "a한"), gives("a?"s, 2, 3));
  // A surrogate pair is one character, so it gives a single "?" and not two.
  EXPECT_EQ(convert(DORVMB16toGeneric, 2, u"😀a"), gives("?a"s, 2, 3));
  // A lead byte at the end without its trail byte is replaced as one broken character.
  EXPECT_EQ(convert(DORVMBGenericto16, 2, "a\x93"), gives(u"a?"s, 2, 3));

  int status = -1;
  // No converter is given, and the size is that of the default page: one byte for "a" and two for
  // the other character.
  EXPECT_EQ(DORVMB16toCodePageReq(nullptr, u"a日", -1, &status), 3);
  EXPECT_EQ(status, 0);
  // The reversed form needs the same three bytes but reports status 1, so the two statuses are not
  // interchangeable.
  EXPECT_EQ(DORVMB16RevtoCodePageReq(nullptr, u"\x6100\xE565", 2, &status), 3);
  EXPECT_EQ(status, 1);

  DORVMBConverterSet_C("UTF-8");
  // With UTF-8 as the default page the text is still converted, so the invalid byte becomes "?".
  // The next test shows it kept when the UTF-8 mode is on.
  EXPECT_EQ(convert(DORVMB8toGeneric, 3, "a\xFFz"), gives("a?z"s, 3, 3));
  EXPECT_EQ(convert(DORVMBGenericto16, 2, "a😀"), gives(u"a "s, 1, 1));
}

TEST(Conversions, ACopyIsCutAtAWholeCharacterAndSaysSo) {
  const Defaults defaults("932", true);
  // Generic text is already UTF-8 here, so the bytes are copied without a check: 0xFF passes with
  // status 0 and no blank is added.
  EXPECT_EQ(convert(DORVMB8toGeneric, 4, "a\xFF"), gives("a\xFF##"s, 2, 0));
  EXPECT_EQ(convert(DORVMBGenericto8, 5, "ab€x", kTerminated), gives("ab\0##"s, 2, 1));

  SetUTF8mode(0);
  char buffer[3];
  int status = -1;
  // With the mode off this is a copy too, although 1252 is given. The cut follows 932: the third
  // byte would be half a character, so two bytes are returned. By 1252, where each byte is a
  // character, three would fit.
  EXPECT_EQ(DORVMBGenerictoCodePage(open("1252").get(), buffer, 3, "\x93\xFA\x96\x7B", 4, &status),
            2);
  EXPECT_EQ(status, 1);
}

TEST(Conversions, TheModeDecidesBetweenGenericTextAndAGivenCodePage) {
  const Converter western = open("1252");
  // The same calls run in both modes. Only the form of the generic text differs: two bytes in code
  // page 1252, four in UTF-8.
  for (const bool isUtf8 : {false, true}) {
    const Defaults defaults("1252", isUtf8);
    const std::string generic = isUtf8 ? "a€" : "a\x80";
    std::string text;
    EXPECT_EQ(DORVMBGenericToCodePage(western.get(), text, generic), 0);
    EXPECT_EQ(text, "a\x80");
    // The same string is input and output, so the function must not clear its target before it has
    // read the source.
    EXPECT_EQ(DORVMBCodePageToGeneric(western.get(), text, text), 0);
    EXPECT_EQ(text, generic);

    int status = -1;
    char buffer[8];
    DORVMBCodePagetoGeneric(western.get(), buffer, sizeof buffer, "a\x80", -1, &status);
    EXPECT_EQ(buffer, generic);
    // All three sizes are those of the generic text, so they follow the mode: 2 bytes when it is
    // off, 4 when it is on.
    for (const int size :
         {DORVMBCodePagetoGenericReq(western.get(), "a\x80", -1, &status),
          DORVMB8toGenericReq("a€", -1, &status), DORVMB16toGenericReq(u"a€", -1, &status)})
      EXPECT_EQ(size, std::ssize(generic));
    EXPECT_EQ(DORVMBGenerictoCodePageReq(western.get(), generic.c_str(), -1, &status), 2);
    EXPECT_EQ(DORVMBGenericto8Req(generic.c_str(), -1, &status), 4);

    // The argument type picks the direction. Each call allocates its result, which has to be given
    // back through DORVMBRelease.
    char* narrow = DORVMBTranscodeGeneric(u"a€");
    char16_t* wide = DORVMBTranscodeGeneric(narrow);
    EXPECT_EQ(narrow, generic);
    EXPECT_EQ(wide, u"a€"s);
    DORVMBRelease(&narrow);
    DORVMBRelease(&wide);
  }
}

TEST(Conversions, StringsAndAllocatedTextsAreWholeHoweverMuchTheyGrow) {
  const Defaults defaults("UTF-8");
  const std::u16string wide(5000, u'日');
  char* narrow = DORVMBTranscodeCodePage(wide.c_str());
  // Each of the 5000 characters takes three bytes in UTF-8.
  EXPECT_EQ(std::strlen(narrow), 15000u);
  // The text is passed by its address because appending may have to move it. narrow remains the
  // pointer to release.
  char16_t* back = DORVMBTranscodeGeneric(DORVMBAppend(&narrow, "x"));
  EXPECT_EQ(back, wide + u"x");
  DORVMBRelease(&narrow);
  DORVMBRelease(&back);
  // After the release there is nothing to append to, and null comes back.
  EXPECT_EQ(DORVMBAppend(&narrow, "x"), nullptr);

  std::string text(3000, 'a');
  // The result is four times as long as the input, 3000 letters of four bytes each, and goes into
  // the string it is read from.
  EXPECT_EQ(DORVMBU8ToCodePage(open("UTF-32BE").get(), text, text), 0);
  EXPECT_EQ(text.size(), 12000u);
  EXPECT_EQ(DORVMBU8ToGeneric(open("1252").get(), text, "é日"), 3);
  EXPECT_EQ(text, "\xE9?");
  // Any value but zero turns the mode on. From here generic text is UTF-8 already and the invalid
  // byte is copied.
  SetUTF8mode(5);
  EXPECT_EQ(DORVMBGenericToU8(text, "\xFF"), 0);
  EXPECT_EQ(text, "\xFF");
}

TEST(Conversions, ValidationCountsAndReplacesInvalidPlaces) {
  char utf8[] = "a\xFF\xED\xA0\x80\xE2\x82";
  // The three places are FF, E2 and 82, each a byte of its own. The encoded surrogate ED A0 80 is
  // let through, unlike in the conversions above.
  EXPECT_EQ(DORVMBValidate8(utf8, -1, 1), 3);
  EXPECT_STREQ(utf8, "a?\xED\xA0\x80??");
  // D83F DFFE is U+1FFFE, which like U+FDD0 is a noncharacter. The pair counts as two places, one
  // for each unit, which makes three.
  char16_t utf16[] = u"😀\xD83F\xDFFE\xFDD0";
  EXPECT_EQ(DORVMBValidate16(utf16, -1, 0), 3);
  // A length of 0 takes the text up to its zero. Without this swap the reversed validation would
  // not see the same three places.
  DORVMB16fromNative(utf16, 0, 1);
  EXPECT_EQ(DORVMBValidate16Rev(utf16, 5, 1), 3);
  // Swapping back must give plain question marks, so the replacements have to be written in the
  // reversed order as well.
  DORVMB16toNative(utf16, 5, 1);
  EXPECT_EQ(utf16, u"😀???"s);
  char japanese[] = "\x93\xFA\x81 \x93";
  // 81 is a lead byte, but a blank cannot be its trail byte, so only 81 is replaced and the blank
  // stays. The 93 at the end has nothing after it.
  EXPECT_EQ(DORVMBValidateCP(open("932").get(), japanese, -1, 1), 2);
  EXPECT_STREQ(japanese, "\x93\xFA? ?");
  char shifting[] = "\x1B$BF|K\\\x1B(B";
  // The escape sequences switch character sets, so the bytes between them can only be judged with
  // the state kept from before.
  EXPECT_EQ(DORVMBValidateCP(open("ISO-2022-JP").get(), shifting, -1, 0), 0);
}

TEST(Converters, HaveNamesAndNumbers) {
  // The columns are the number, the name found from it and the name that an opened converter
  // reports. They differ for 932.
  const std::tuple<int, const char*, const char*> kCodePages[] = {
      {37, "IBM037", "IBM037"},
      {932, "Shift_JIS", "windows-31j"},
      {949, "KS_C_5601-1987", "KS_C_5601-1987"},
      {1252, "windows-1252", "windows-1252"},
      {28591, "ISO_8859-1:1987", "ISO_8859-1:1987"},
      {65001, "UTF-8", "UTF-8"},
  };
  char name[kConverterNameCapacity];
  int found = -1;
  for (const auto& [number, nameOfNumber, reported] : kCodePages) {
    EXPECT_EQ(DORVMBCpNameFromNum_A(name, number), 1);
    EXPECT_STREQ(name, nameOfNumber);
    // This overwrites the name, so the next lookup checks that the reported name also leads back
    // to the number.
    EXPECT_STREQ(DORVMBConverterName_A(open(std::to_string(number).c_str()).get(), name), reported);
    EXPECT_EQ(DORVMBCpNameToNum_A(&found, name), 1);
    EXPECT_EQ(found, number);
  }
  for (const char* unknown : {"12345", "0", "100000", "1252x", "nothing"})
    EXPECT_FALSE(open(unknown)) << unknown;
  EXPECT_EQ(DORVMBCpNameFromNum_8(name, 12345), 0);
  EXPECT_STREQ(name, "");
  EXPECT_EQ(DORVMBCpNameToNum_W(&found, u"WINDOWS-28591"), 1);
  EXPECT_TRUE(DORVMBConvertersEqual(open("WINDOWS-28591").get(), open("latin1").get()));
  EXPECT_TRUE(DORVMBqSameCodePage("cp1252", "windows-1252"));
  EXPECT_TRUE(DORVMBqSameCodePage("65001", "UTF-8"));
  // Equal spelling is not enough: both names must be known.
  EXPECT_FALSE(DORVMBqSameCodePage("nothing", "nothing"));

  std::string korean;  // a syllable that only the larger code page has
  EXPECT_EQ(DORVMBU8ToCodePage(open("949").get(), korean, "똠"), 0);
}

// Data files record their code page by this name.
TEST(Converters, EveryReportedNameOpensTheSameCodePage) {
  for (int i = 0; i < ucnv_countAvailable(); ++i) {
    const Converter converter = open(ucnv_getAvailableName(i));
    // Of all converters ICU offers, just this one is refused.
    ASSERT_EQ(!converter, ucnv_getAvailableName(i) == "x11-compound-text"sv) << i;
    if (!converter) continue;
    char name[kConverterNameCapacity];
    const Converter again = open(DORVMBConverterName_C(converter.get(), name));
    // The second converter is tested first because a null handle stands for the default page and
    // could compare equal by chance.
    EXPECT_TRUE(again && DORVMBConvertersEqual(converter.get(), again.get())) << name;
  }
}

TEST(Converters, TheCounterRisesWhenTheDefaultChanges) {
  const Defaults defaults("1252");
  const int before = DORVMBDefaultConverterID();
  // Built before the change, it holds a converter of the old default, which the last comparison
  // relies on.
  const DORVMBConverter old;
  EXPECT_EQ(DORVMBConverterSet_W(u"cp1252"), 1);
  EXPECT_EQ(DORVMBConverterSet_8("nothing"), 0);
  // Neither another name for the same page nor an unknown name counts as a change, although the
  // first call reports success.
  EXPECT_EQ(DORVMBDefaultConverterID(), before);
  EXPECT_EQ(DORVMBConverterSet_A("932"), 1);
  EXPECT_EQ(DORVMBDefaultConverterID(), before + 1);
  EXPECT_EQ(DORVMBDefaultCodePage(), "windows-31j");
  EXPECT_FALSE(DORVMBConvertersEqual(old, DORVMBGetDefaultConverter()));
}

TEST(Converters, DefaultsMayChangeWhileEightThreadsWork) {
  const Defaults defaults("1252");
  std::vector<std::jthread> threads;
  std::atomic<int> working = 8;
  for (int i = 0; i < 8; ++i) {
    // Each thread gets its own text of two bytes for the accented letter and 200 equal letters, so
    // a mix-up between threads would show.
    threads.emplace_back([&, own = "é" + std::string(200, 'a' + i)] {
      for (int round = 0; round < 300; ++round) {
        ExtNameStr name;
        name.SetSystem(own);
        EXPECT_EQ(name.GetSystem(), own);
        const std::string& inCodePage = name.GetCP();
        // The default may be either page at this moment, so both forms are accepted: two bytes for
        // the accented letter in UTF-8, or the single byte E9 in 1252.
        EXPECT_TRUE(inCodePage == own || inCodePage == "\xE9" + own.substr(2));
        EXPECT_EQ(DORVMBstrcoll_A("a", "B"), -1);
      }
      --working;
    });
  }
  // The changes go on until the last worker has counted itself out, so they overlap the whole of
  // the work.
  for (int i = 0; working > 0; ++i) {
    DORVMBConverterSet_A(i % 2 ? "1252" : "UTF-8");
    DORVMBLocaleSet_A(i % 2 ? "sv" : "de");
    SetUTF8mode(i % 3);
  }
}

TEST(Values, DayNumbersAgreeWithTheStandardCalendar) {
  using namespace std::chrono;
  // Every day is checked up to number 160000, about the year 2020, and then every 97th to keep the
  // test short. Negative numbers reach back before the calendar began.
  for (long number = -400; number < DayNumber(1, 1, 10000); number += number < 160000 ? 1 : 97) {
    // Day 0 is 14 October 1582, so day 1 is the first day of the Gregorian calendar.
    const year_month_day date = sys_days(1582y / October / 14) + days(number);
    const auto [day, month, year] = DateOfDay(number);
    ASSERT_EQ(std::tuple(day, month, year),
              std::tuple(long{unsigned(date.day())}, long{unsigned(date.month())},
                         long{int(date.year())}));
    ASSERT_EQ(DayNumber(day, month, year), number);
  }
  // Day 0 means the day before the first, and month 13 is January of the next year, so this is the
  // day before 1 January 2000.
  EXPECT_EQ(DayNumber(0, 13, 1999), DayNumber(31, 12, 1999));
  // The two values are neighbours as bit patterns, so they can only be told apart by an exact
  // comparison.
  EXPECT_EQ(std::bit_cast<uint64_t>(kLowest), std::bit_cast<uint64_t>(kSystemMissing) - 1);
  // The limit on the width depends on the type: 300 is cut to 40 for F and kept for AHEX.
  EXPECT_EQ(DORV_Format(FMT_F, 300, 2).GetWidth(), 40);
  EXPECT_EQ(DORV_Format(FMT_AHEX, 300, 0).GetWidth(), 300);
}

TEST(Serialization, ARecordComesBackAndShortOrForeignBytesThrow) {
  using Fields = std::tuple<int, bool, double, std::string>;
  const auto transfer = [](Fields fields, VStream&& stream, unsigned version = 1,
                           const char* signature = "Pt") {
    // The same function writes and reads: Transfer is called on each field in order, and the
    // stream decides the direction.
    const auto transferFields = [](void* object, VStream& stream) {
      std::apply([&](auto&... field) { (stream.Transfer(field), ...); },
                 *static_cast<Fields*>(object));
    };
    ForeignProcess(&fields, version, stream, transferFields, signature);
    return std::pair(fields, stream.Bytes());
  };
  const auto [fields, bytes] = transfer({7, true, 2.0, "x"}, VStream());
  // In order: the signature with its length, the version, the int, one byte for the bool, eight
  // for the double and the string with its length. Numbers have their lowest byte first, so 2.0
  // ends in 0x40.
  EXPECT_EQ(bytes, "\2\0\0\0Pt\1\0\0\0\7\0\0\0\1\0\0\0\0\0\0\0\x40\1\0\0\0x"s);
  EXPECT_EQ(transfer({}, VStream(bytes)).first, fields);
  // Every shorter piece must throw, wherever it ends, even inside a length or a number.
  for (size_t size = 0; size < bytes.size(); ++size)
    EXPECT_THROW(transfer({}, VStream(bytes.substr(0, size))), SerializationError);
  EXPECT_THROW(transfer({}, VStream(bytes), 2), SerializationError);
  EXPECT_THROW(transfer({}, VStream(bytes), 1, "Px"), SerializationError);
  // The length read here is far larger than the stream, and must lead to an exception.
  EXPECT_THROW(transfer({}, VStream("\xFF\xFF\xFF\xFF")), SerializationError);
}

TEST(ContractDeathTest, OneFormAbortsAndTheOtherGoesOn) {
  // The collator was never initialized, so its check ends the process. The pattern leaves the line
  // number open.
  EXPECT_DEATH(DORVMBCollator().Compare("a", "b"), "^Check failed: _init \\(collation:[0-9]+\\)\n");
  testing::internal::CaptureStderr();
  // REPORT and __LINE__ have to stay on one line, because the expected message contains that
  // number.
  const auto [holds, line] = std::pair(REPORT(1 > 2), __LINE__);
  EXPECT_FALSE(holds);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Check failed: 1 > 2 (conversions_test:" + std::to_string(line) + ")\n");
}

}  // namespace
