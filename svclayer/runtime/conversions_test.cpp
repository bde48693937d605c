// Numbers, packed decimals, dates and formatted text.
#include "svclayer/runtime/conversions.h"

#include "svclayer/runtime/character_sets.h"
#include "svclayer/runtime/date_text.h"
#include "svclayer/runtime/strings.h"
#include "svclayer/runtime/testing/fixture.h"

namespace svclayer {
namespace {

// Exercises number parsing, packed decimals, date patterns, the formatter, character set lookup
// and the text routines through their exported functions. Tables pair an input with its expected
// result code and, where it matters, the value or text left behind. Failing input is held to the
// same standard: the partial text, the counts and the position of a failure are part of what
// callers get. The tests share no state, so each can run alone.
TEST(Numbers, IntegersFromText) {
  const struct {
    const char* text;
    uint32_t options, result;
    int32_t value;
  } kCases[] = {{" 12,5 ", 7, kFractionCut, 12},
                {" 12,5 ", 3, kNotANumber},
                {"12,00", 4, kConverted, 12},
                {"12,05", 4, kFractionCut, 12},
                {"- 7", 0, kConverted, -7},
                {",5", 4, kFractionCut, 0},
                {",", 4, kNotANumber},
                {"2147483648", 4, kNumberOverflow},
                {"-2147483648", 4, kConverted, INT32_MIN},
                {"99999999999999999999", 0, kNumberOverflow},
                {"1D3", 0x48, kConverted, 1000},
                {"1D3", 8, kNotANumber},
                {"1,25e 1", 12, kFractionCut, 12},
                {"1e-999", 8, kFractionCut, 0},
                {"1e999", 8, kNumberOverflow},
                {"1e", 8, kNotANumber},
                {"12abc", kUnchecked, kConverted, 12},
                {"abc", kUnchecked, kNotANumber}};
  // Rows without a value expect 0, which is also what the target starts with, so a refused number
  // must not leave part of itself behind. With options 12, "1,25e 1" is 12.5 and gives 12 with
  // kFractionCut.
  for (const auto& [text, options, result, expected] : kCases) {
    int32_t value = 0;
    EXPECT_EQ(CONV_StringToInt32(&value, text, options, ','), result) << text;
    EXPECT_EQ(value, expected) << text;
  }
  // The largest float is about 3.40282347e38. The first value lies slightly above it but still
  // rounds to it; the second is more than half a step beyond and must overflow.
  float narrow;
  EXPECT_EQ(CONV_FloatFromDouble(&narrow, 3.4028235e38), kConverted);
  EXPECT_EQ(CONV_FloatFromDouble(&narrow, -3.4028237e38), kNumberOverflow);
}

TEST(Numbers, PackedDecimalsBothWays) {
  const struct {
    const char *text, *hex, *back;
  } kCases[] = {{"-12.5", "03 01 12 5D", "-12.5"},
                {"1.050", "03 02 10 5C", "1.05"},
                {"100", "01 FE 1C", "100"},
                {".5", "01 01 5C", "0.5"},
                {"0012", "02 00 01 2C", "12"},
                {"0.005", "01 03 5C", "0.005"},
                {"+1200.0", "02 FE 01 2C", "1200"},
                {"-0.000", "01 00 0C", "0"},
                {"", "01 00 0C", "0"},
                {"10.01", "04 02 01 00 1C", "10.01"}};
  uint8_t bcd[kMaxBcdSize];
  char back[kMaxBcdTextSize];
  for (const auto& [text, hex, expected] : kCases) {
    ASSERT_EQ(CONV_StringToCVPBCD(bcd, text), kConverted) << text;
    // The size comes from the precision byte just written, so a wrong precision also shows up as a
    // wrong length. For "100" the zeros go into the scale: one digit and FE, which is -2.
    EXPECT_EQ(std::string(bcd, bcd + bcdSize(bcd[0])), bytesOfHex(hex)) << text;
    ASSERT_EQ(CONV_CVPBCDToString(back, bcd), kConverted);
    EXPECT_STREQ(back, expected);
  }
  // In order: two signs, two points, one digit more than 127, a scale of -129 and a scale of 128.
  // The last two do not fit the signed scale byte.
  for (const std::string& text : {std::string("+-1"), std::string("1.2.3"), std::string(128, '1'),
                                  "1" + std::string(129, '0'), "." + std::string(127, '0') + "1"})
    EXPECT_EQ(CONV_StringToCVPBCD(bcd, text.c_str()), kNotANumber) << text;
  const auto read = [&](const std::string& bytes) -> std::string {
    return CONV_CVPBCDToString(back, reinterpret_cast<const uint8_t*>(bytes.data())) == kConverted
               ? back
               : "refused";
  };
  // A negative zero reads as plain "0". The next two have a nibble A where a digit belongs and a
  // sign nibble F, and both are refused.
  EXPECT_EQ(read(bytesOfHex("01 00 0D")), "0");
  EXPECT_EQ(read(bytesOfHex("01 00 AC")), "refused");
  EXPECT_EQ(read(bytesOfHex("01 00 1F")), "refused");
  // Longest possible text: precision 255 and scale 0x80, which is -128, give a minus, 255 nines
  // and 128 zeros. The 1 added is for the terminator.
  EXPECT_EQ(read("\xFF\x80" + std::string(127, '\x99') + "\x9D").size() + 1, kMaxBcdTextSize);
}

TEST(Numbers, PackedDigitsFillTheirLastByte) {
  // The whole buffer is returned, not just the used bytes, so a capacity must match the expected
  // bytes exactly.
  const auto pack = [](auto convert, auto value, uint32_t capacity) {
    std::vector<uint8_t> bytes(capacity);
    int16_t digits = -1, fraction = -1;
    const uint32_t result = convert(bytes.data(), value, capacity, &digits, &fraction);
    return std::tuple(result, std::string(bytes.begin(), bytes.end()), digits, fraction);
  };
  EXPECT_EQ(pack(CONV_Int32ToPacked, 12, 2), std::tuple(kConverted, "\x12\x0C", 3, 1));
  EXPECT_EQ(pack(CONV_Int32ToPacked, -123, 2), std::tuple(kConverted, "\x12\x3D", 3, 0));
  // 1.5 has two digits, an even number, so it is stored as 1.50: three digits, two of them behind
  // the point.
  EXPECT_EQ(pack(CONV_DoubleToPacked, 1.5, 2), std::tuple(kConverted, "\x15\x0C", 3, 2));
  // Two bytes hold three digits and the sign, so 45 is dropped from the fraction. Below, the whole
  // digits themselves do not fit, which is a failure and not a cut.
  EXPECT_EQ(pack(CONV_StringToPacked, "1.2345", 2), std::tuple(kFractionCut, "\x12\x3C", 3, 2));
  EXPECT_EQ(std::get<0>(pack(CONV_DoubleToPacked, -1.7e308, 2)), kOutputFull);
}

CONV_DateNames eraNames() {
  CONV_DateNames names{};
  // Fills the four era names and the first-year word. The other entries stay null, so weekdays and
  // months still come from the built-in table.
  std::ranges::copy(std::initializer_list{"Meiji", "Taisho", "Showa", "Heisei", "first"},
                    names.names + 40);
  return names;
}

TEST(DateText, Formats) {
  // This is the last day of Showa, at hour 24. Year 64 is 1989 - 1925, and the fraction 5 with
  // three digits means .005.
  const CONV_DateTime value{7, 1, 1989, 6, 9, 5, 24, 5, 3};
  const CONV_DateNames names = eraNames();
  const std::pair<const char*, const char*> kCases[] = {{"'%Z-%02M-%02D'", "'1989-01-07'"},
                                                        {"%-4M|%4M|%2Z|%Y", "1   |   1|19|89"},
                                                        {"%P %Q", "12 AM"},
                                                        {"%H:%I:%S.%.6F", "24:5:9.005000"},
                                                        {"%T %U %V %W", "Saturday Sat January JAN"},
                                                        {"%E%J", "Showa64"},
                                                        {"%% %K %00D %.0F %", "% %K %00D %.0F %"}};
  char text[64];
  for (const auto& [pattern, expected] : kCases) {
    EXPECT_EQ(CONV_DateTimeToString(text, &value, sizeof text, pattern, &names, nullptr, nullptr),
              kConverted);
    EXPECT_STREQ(text, expected);
  }
  // The day after starts Heisei, whose year 1 is written with the first-year word. The hour is not
  // set, so %H fails.
  const CONV_DateTime next{8, 1, 1989};
  uint16_t failedAt, count;
  EXPECT_EQ(
      CONV_DateTimeToString(text, &next, sizeof text, "%E %J %02H", &names, &failedAt, &count),
      kBadHour);
  // Position 9 is the letter H in the pattern, behind its flag and width. The count of 3 includes
  // the conversion that failed, and the text before it is kept.
  EXPECT_EQ(std::tuple(std::string(text), failedAt, count), std::tuple("Heisei first ", 9, 3));
  EXPECT_EQ(CONV_DateTimeToString(text, &next, sizeof text, "%E", nullptr, nullptr, nullptr),
            kNoEraNames);
  // Size 5 leaves room for four characters, so the year fits exactly but the rest of the pattern
  // does not.
  EXPECT_EQ(CONV_DateTimeToString(text, &next, 5, "%Z-%M", nullptr, nullptr, nullptr), kOutputFull);
  EXPECT_STREQ(text, "1989");
}

TEST(DateText, Parses) {
  const struct {
    const char *text, *pattern;
    uint32_t result;
    const char *shownAs = "", *shown = "";
  } kCases[] = {{"'2009-08-14 13:05:09.25'", "'%Z-%02M-%02D %02H:%02I:%02S.%F'", kConverted,
                 "%Z %M %D %H %I %S %F", "2009 8 14 13 5 9 025"},
                {"25  ", "%4F", kConverted, "%F", "250"},
                {"12 AM", "%P %Q", kConverted, "%H", "0"},
                {"PM 1", "%Q %P", kConverted, "%H", "13"},
                {"  May99", "%5V%Y", kConverted, "%M %Z", "5 1999"},
                {"Heiseifirst 1 8", "%E%J %M %D", kConverted, "%Z", "1989"},
                {"Heiseifirst 1 7", "%E%J %M %D", kBadYear},
                {"29 2 2000", "%D %M %Z", kConverted},
                {"29 2 1900", "%D %M %Z", kBadDay},
                {"31 4", "%D %M", kBadDay},
                {"24:30", "%H:%I", kBadHour},
                {"13", "%P", kBadClockHour},
                {"99999999999", "%Z", kBadYear},
                {"Jan", "%W", kTextMismatch},
                {"1 2", "%D %D", kFieldRepeated},
                {"1", "%02D", kTextTooShort},
                {"1", "%D-%M", kTextTooShort},
                {"1x", "%D", kTextLeftOver}};
  const CONV_DateNames names = eraNames();
  for (const auto& [text, pattern, result, shownAs, shown] : kCases) {
    // Three fraction digits are set beforehand because parsing reads that member. Thus a bare 25
    // is shown as "025", while "25  " read by %4F becomes 250.
    CONV_DateTime value{.fractionDigits = 3};
    EXPECT_EQ(CONV_StringToDateTime(&value, text, pattern, 1900, &names, nullptr, nullptr), result)
        << text;
    char back[64];
    // Rows without a pattern to show produce an empty text here, so for them just the result is
    // checked.
    CONV_DateTimeToString(back, &value, sizeof back, shownAs, nullptr, nullptr, nullptr);
    EXPECT_STREQ(back, shown) << text;
  }
}

// Marks a failure with "!".
template <typename... Arguments>
std::string formatted(uint32_t size, const char* format, Arguments... arguments) {
  std::vector<char> text(size);
  const uint32_t result = GLIB_snprintf(text.data(), size, format, arguments...);
  // A "?" means that the returned length disagrees with the text written, so every use below also
  // checks the length.
  return text.data() + std::string(result == std::strlen(text.data()) ? ""
                                   : result == GLIB_FORMAT_FAILED     ? "!"
                                                                      : "?");
}

TEST(Formatter, FollowsItsOwnRules) {
  // The h size keeps 16 bits, so 0x10005 prints as 5. A zero with precision 0 prints nothing.
  EXPECT_EQ(
      formatted(99, "%5d|%-5d|%05d|%.3d|%+ld|% hd|%.0d|", -42, -42, -42, 7, INT32_MIN, 0x10005, 0),
      "  -42|-42  |-0042|007|-2147483648| 5||");
  // Here %o puts a 0 before 8 without the # flag. The width -3 passed for * means 3, aligned to
  // the left.
  EXPECT_EQ(formatted(99, "%#x %#X %o %o %u %*d|", 255, 0, 8, 0, -1, -3, 1),
            "0xff 0 010 0 4294967295 1  |");
  // A width counts bytes: é takes two, so 4 adds two blanks. A precision of 1 still keeps the
  // whole 😀, although it is two UTF-16 units.
  EXPECT_EQ(formatted(99, "%s %.2s %4ls %.1ls %lc %c%%", nullptr, "abc", u"é", u"😀x", u'€', 'c'),
            "(null) ab   é 😀 € c%");
  // The formatter itself turns a backslash and t into a tab, since the C++ literal holds two
  // characters there.
  EXPECT_EQ(formatted(99, "%08.2f %g %p\\t\\\\", -1.5, 1e20, reinterpret_cast<void*>(0xAB)),
            "-0001.50 1e+20 00000000000000AB\t\\");
  EXPECT_EQ(formatted(5, "%s", "abcdef"), "abcd!");
  // The € needs three bytes, but only two are left before the terminator, so it is left out whole.
  EXPECT_EQ(formatted(5, "ab€"), "ab!");
  EXPECT_EQ(formatted(5, "%2000000000d", 1), "    !");
  // Each format stops right behind its "a", so nothing of the refused part reaches the buffer.
  for (const char* invalid : {"a\\q", "a\\", "a%n", "a%", "a%zu", "a%200f"})
    EXPECT_EQ(formatted(9, invalid, 1.0), "a!") << invalid;
}

TEST(CharacterSets, EveryNameLeadsBackToItsOwnRow) {
  int rows = 0;
  // Numbers without a row are skipped. For the others the name is looked up again and must lead to
  // the same number.
  for (uint32_t number = 0, found; number < 11000; ++number) {
    IANACS_Info info;
    if (IANACS_GetInfo(number, &info) != kOk) continue;
    ++rows;
    ASSERT_EQ(IANACS_GetMibEnum(info.name, &found), kOk) << info.name;
    EXPECT_EQ(found, number == 10020 || number == 10022 ? number - 1 : number)
        << info.name;  // these repeat a name
  }
  EXPECT_EQ(rows, 293);  // two rows share a number

  uint32_t number;
  EXPECT_EQ(IANACS_GetMibEnum("ms_KANJI", &number), kOk);
  EXPECT_EQ(number, 17u);
  EXPECT_EQ(IANACSOS_GetMibEnum("37", &number), kOk);
  EXPECT_EQ(number, 2028u);
  // Success alone does not mean that a set was found: 20000 returns kOk with IANACS_UNKNOWN,
  // whereas 1234 fails.
  EXPECT_EQ(IANACSOS_GetMibEnum("20000", &number), kOk);
  EXPECT_EQ(number, IANACS_UNKNOWN);
  EXPECT_EQ(IANACSOS_GetMibEnum("1234", &number), kFailed);
}

TEST(TextRoutines, TrimOnlyWhatTheOptionsName) {
  // Trimming happens in place on a copy. The result is read through c_str() because the string
  // object keeps its old length.
  const auto trimmed = [](auto trim, std::string text, uint8_t options) {
    trim(text.data(), options);
    return std::string(text.c_str());
  };
  EXPECT_EQ(trimmed(CONV_Trim, " \ta\t\n ", kSkipLeadingBlanks | kTabIsBlank), "a\t\n ");
  // The blank and the line feed go, but the tab stops the trimming since it was not named.
  EXPECT_EQ(trimmed(CONV_Trim, " a\t\n ", kSkipTrailingBlanks | kLineFeedIsBlank), " a\t");
  EXPECT_EQ(trimmed(CONV_Trim, "  ", kSkipLeadingBlanks | kSkipTrailingBlanks), "");
  EXPECT_EQ(trimmed(GLIB_strtrim, " a\t\r\n",
                    GLIB_TRIM_LEADING | GLIB_TRIM_TRAILING | GLIB_TRIM_LINE_ENDS),
            "a\t");
  EXPECT_EQ(CONV_RTrimLength("a  b", 3), 1u);
}

TEST(TextRoutines, WideTextsAreEncodedComparedAndMatchedByCharacter) {
  char bytes[5];
  uint32_t count;
  // 😀 takes four of the five bytes and é needs two, so only the first character is written and
  // counted.
  EXPECT_EQ(CONV_WChar16StrToUTF8(u"😀é", 9, bytes, sizeof bytes, &count), kOutputFull);
  EXPECT_EQ(std::string_view(bytes, count), "😀");
  // On failure the count still tells the size needed.
  EXPECT_EQ(CONV_WCharToUTF8(u'€', bytes, 2, &count), kOutputFull);
  EXPECT_EQ(count, 3u);
  // Two characters take 4 + 3 bytes, so the character limit ends this before the byte limit of 8.
  EXPECT_EQ(CONV_UTF8PrefixBytes("😀€€", 8, 2), 7u);

  char16_t wide[] = u"????";
  // The copy fills up to its count of 3 with zeros and must leave the fourth unit alone.
  GLIB_wcsncpy(wide, u"a", 3);
  EXPECT_EQ(std::u16string(wide, 4), std::u16string(u"a\0\0?", 4));
  // The first comparison gives just a sign, the second the distance between b and d.
  EXPECT_EQ(GLIB_wcscmp(u"a", u"z"), -1);
  EXPECT_EQ(GLIB_wcsicmp(u"aB", u"Ad"), -2);
  EXPECT_EQ(GLIB_wtoi(u" -12x"), -12);
  EXPECT_TRUE(GLIB_wcslike(u"a\\_%", u"a_b") && !GLIB_wcslike(u"a\\_%", u"axb"));
  EXPECT_TRUE(GLIB_strlike("A*?c", "abc", '*', '?', '\\', true));
  // A "?" stands for exactly one character, so it cannot match nothing.
  EXPECT_FALSE(GLIB_strlike("a?c", "ac", '*', '?', '\\', false));
}

}  // namespace
}  // namespace svclayer
