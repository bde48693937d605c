// Every format in both directions, through the C routines.
#include <bit>
#include <cmath>
#include <random>
#include <thread>

#include "backend/valformat/testing/conversions.h"

namespace valformat {
namespace {

using namespace std::string_literals;
// Checks conversions against tables whose rows hold a format, an input, the expected result and,
// where the routine should report one, an error code. After the tables for writing and reading
// come the helping routines, an extension object, round trips that write a value and read it back,
// and random input between guard bytes. Several tests change settings that later conversions obey,
// such as the decimal character, the base year or the extension, so a table's place below such a
// call matters. The test that starts threads only converts and changes no setting.
constexpr double kMissing = kSystemMissing;

// The columns decide how much is given up. 9.999 as F4.2 would be "10.00", five columns, so one
// decimal goes and "10.0" remains; 999.96 loses both and rounds to "1000". 123456789 has no fixed
// form in six columns, but "1E+008" fits exactly. 12345 in three columns has neither, which leaves
// stars.
TEST_F(Conversions, PlainNumbersGiveUpDecimalsThenTheFixedFormThenAll) {
  // The sign is settled after rounding: -0.001 with two decimals is zero and loses its minus,
  // while -0.6 as F1.0 rounds to -1, needs two columns and becomes a star. E formats do not give
  // up decimals here: -1 as E10.3 would take the eleven columns of "-1.000E+000". A missing value
  // is a point at the place of the decimal point, with blanks around it.
  expectWritten({{"F8.2", 1234.567, " 1234.57"},
                 {"F8.2", -0.001, "     .00"},
                 {"F8.2", -0.5, "    -.50"},
                 {"F4.2", 9.999, "10.0"},
                 {"F4.2", 999.96, "1000"},
                 {"F4.2", 123.4, " 123"},
                 {"F1.0", -0.1, "0"},
                 {"F1.0", -0.6, "*"},
                 {"F6.0", 123456789, "1E+008"},
                 {"F6.0", 999999.5, "1E+006"},
                 {"F9.2", -1.25e100, "-1.3E+100"},
                 {"F3.0", 12345, "***"},
                 {"F8.2", kMissing, "     .  "},
                 {"F3.9", kMissing, ".  "},
                 {"F4.2", INFINITY, "   ."},
                 {"F24.0", 1e23, "100000000000000000000000"},
                 {"F22.20", 0.1, " .10000000000000000000"},
                 {"SMALL10.3", 0.00001234, "1.234E-005"},
                 {"SMALL10.3", 0.001234, "      .001"},
                 {"PCT6.1", 12.34, " 12.3%"},
                 {"PCT3.0", 123, "123"},
                 {"PCT6.1", kMissing, "   .  "},
                 {"E10.3", 1234.5, "1.235E+003"},
                 {"E11.3", -9.9996e-300, "-1.000E-299"},
                 {"E10.3", -1, "**********"},
                 {"E10.3", kMissing, " .        "},
                 {"E8.0", 0, " 0.E+000"},
                 {"E9.2", 5e-324, "5.00E-324"}});
  // Moves the bound under which SMALL changes to an exponent. The table above wrote 0.001234 as
  // ".001"; it is below 0.01, so the same format now has to give "1.234E-003".
  const double small = 0.01;
  IOCVSETSMALL(&small);
  expectWritten({{"SMALL10.3", 0.001234, "1.234E-003"}});
  // IOCVINIT comes after both settings, and the rows below expect them to have survived it. The
  // leading zero is the first thing to go: "0,50" needs four columns, so F3.2 writes ",50". COMMA
  // keeps its own point, whereas F now rejects "1.5" on reading.
  IOCVSETLEADZEROON();
  IOCVSETDECCHARCOMMA();
  IOCVINIT();
  expectWritten({{"F6.2", -0.5, " -0,50"}, {"F3.2", 0.5, ",50"}, {"COMMA7.1", 1234.5, "1,234.5"}});
  expectRead({{"F", "1,5", 1.5}, {"F", "1.5", kMissing, 1102}, {"TIME", "0:0:1,5", 1.5}});
}

TEST_F(Conversions, AHalfThatWasStoredTooLowRoundsUpButAWholeNumberStays) {
  expectWritten({{"F4.2", 2.675, "2.68"},
                 {"F4.2", 1.005, "1.01"},
                 {"F18.14", -38.2, "-38.20000000000000"},
                 {"F16.4", 86910603959.73434, "86910603959.7343"},
                 {"F4.2", 1.0049999, "1.00"},
                 {"F13.0", 5e12, "5000000000000"},
                 {"F13.0", 5e12 + 0.49, "5000000000000"},
                 {"F19.2", 999999999999999, " 999999999999999.00"}});
}

// 1234567.891 shows the order of loss as the field narrows: thirteen columns hold "$1,234,567.89",
// eleven force out the commas, nine the decimals as well. Seven still take "$1E+006", and with six
// the prefix goes too.
TEST_F(Conversions, GroupedNumbersDropGroupingBeforeTheirPrefix) {
  expectWritten({{"COMMA9.2", 1234.5, " 1,234.50"},
                 {"DOT9.2", 1234.5, " 1.234,50"},
                 {"DOLLAR10.2", -1234.5, "-$1,234.50"},
                 {"DOLLAR6.2", -0.001, "  $.00"},
                 {"DOLLAR3.0", 0, " $0"},
                 {"DOLLAR13.2", 1234567.891, "$1,234,567.89"},
                 {"DOLLAR11.2", 1234567.891, "$1234567.89"},
                 {"DOLLAR9.2", 1234567.891, " $1234568"},
                 {"DOLLAR7.2", 1234567.891, "$1E+006"},
                 {"DOLLAR6.2", 1234567.891, "1E+006"},
                 {"DOT7.2", 1234.5, "1234,50"},
                 {"COMMA5.0", 123456, "*****"},
                 {"CCA4.0", -5, "  -5"}});
  // The string holds four parts: what precedes a negative number, the prefix, the suffix and what
  // follows a negative number. The character that divides them also groups the digits, and the
  // other of comma and point becomes the decimal character. An apostrophe makes the next divider
  // plain text, so "-.. kr'.." has the suffix " kr.". Index 0 belongs to CCA and 4 to CCE. A
  // positive number gets a blank where the closing ")" would stand, which keeps columns aligned.
  IocvSetCCFormat(0, "(,$,,)");
  IocvSetCCFormat(4, "-.. kr'..");
  expectWritten({{"CCA12.2", -1234.5, " ($1,234.50)"},
                 {"CCA12.2", 1234.5, "  $1,234.50 "},
                 {"CCA6.2", kMissing, "  .   "},
                 {"CCA5.0", -123, "(123)"},
                 {"CCE13.2", -1234.5, "-1.234,50 kr."}});
}

// A value that does not fit a binary or packed field leaves a fixed filling and an error code,
// never a cut-off number: -1234 needs four digits, P2.0 has three and a sign, so the field becomes
// 00 0F with 1123.
TEST_F(Conversions, ZonedPackedAndBinaryNumbersAreWritten) {
  // Z folds the minus into its last digit: -12 ends in K for a negative 2, and -1.2 as Z4.2 is 120
  // hundredths, hence "012}". IB puts the low byte first, so -3276.8 with one decimal is -32768,
  // stored as 00 80. PIB9 with 2 to the 64th needs the ninth byte, beyond the reach of a 64-bit
  // integer. RBHEX5.0 has room for two whole bytes, takes the upper two of the float and leaves
  // the odd column blank.
  expectWritten({{"N4.0", 12, "0012"},
                 {"N5.2", 1.5, "01.50"},
                 {"N2.0", 99.5, "**"},
                 {"N3.0", -1, "  .", 1128},
                 {"Z4.0", -12, "001K"},
                 {"Z4.2", -1.2, "012}"},
                 {"IB2.0", -1, "\xFF\xFF"},
                 {"IB2.1", -3276.8, "\0\x80"s},
                 {"IB1.0", 128, "\0"s, 1125},
                 {"IB1.0", -129, "\0"s, 1125},
                 {"IB1.0", kMissing, "\0"s, 1121},
                 {"IB1.0", NAN, "\0"s, 1154},
                 {"PIB1.0", INFINITY, "\0"s, 1149},
                 {"PIB1.0", 256, "\0"s, 1125},
                 {"PIB1.0", -1, "\0"s, 1120},
                 {"PIB9.0", 0x1p64, "\0\0\0\0\0\0\0\0\1"s},
                 {"PIBHEX4.0", 255, "00FF"},
                 {"PIBHEX1.0", 16, "*"},
                 {"PIBHEX2.0", -1, "**", 1134},
                 {"P3.0", -123, "\x00\x12\x3D"s},
                 {"P2.0", -1234, "\0\x0F"s, 1123},
                 {"P1.0", kMissing, "\x0F", 1124},
                 {"P1.0", NAN, "\x0F", 1155},
                 {"PK9", 18014398509481988.0, "\x01\x80\x14\x39\x85\x09\x48\x19\x88"},
                 {"PK2.1", 123.4, "\x12\x34"},
                 {"PK1.0", -1, "\0"s, 1122},
                 {"PK1.0", INFINITY, "\0"s, 1156},
                 {"RB4.0", -123, "\0\0\xF6\xC2"s},
                 {"RB9.0", kMissing, "\0\0\0\0\0\0\0\0\x80"s},
                 {"RBHEX18.0", 1, "000000000000F03F00"},
                 {"RBHEX5.0", 1, "803F "},
                 {"RBHEX1.0", 1, " "}});
}

// The decimals of a format apply only to text without a point or exponent of its own: F8.2 reads
// "12345" as 123.45, but "123.4" and "15E2" as they stand. A sign inside the number starts an
// exponent even without a letter, so "1.5-3" is 0.0015.
TEST_F(Conversions, NumbersAreRead) {
  // 9007199254740993 lies exactly halfway between two doubles, and a tie would go down to the even
  // one, 9007199254740992. The digit 1 behind 900 zeros lifts it above the half, so no digit may
  // be ignored, however far out. A row may also expect a value together with an error: packed 12
  // 34 has no sign, yet gives 1234 with 1106. IB and PIB read the same bytes 85 FF as -123 and
  // 65413 before decimals are applied.
  expectRead({{"F8.2", "12345", 123.45},
              {"F8.2", " 123.4 ", 123.4},
              {"F8.2", "15E2", 1500},
              {"F", "1.5-3", 0.0015},
              {"F", "- 1d + 2", -100},
              {"F", "+1", 1},
              {"F", "9007199254740993." + std::string(900, '0') + "1", 9007199254740994},
              {"F", "2.2250738585072014e-308", 0x1p-1022},
              {"F", "0e999", 0},
              {"F", "   ", kMissing},
              {"F", ".", kMissing, 1111},
              {"F", "-", kMissing, 1102},
              {"F", "1e", kMissing, 1102},
              {"F", "1,2", kMissing, 1102},
              {"F", "$12", kMissing, 1102},
              {"F", "12%", kMissing, 1102},
              {"F", "12 x", kMissing, 1114},
              {"F", "1e1000", kMissing, 1102},
              {"F", "1E400", kMissing, 1133},
              {"F", "1E-310", kMissing, 1133},
              {"COMMA", "1,2,3", 123},
              {"DOT", "1.234,5", 1234.5},
              {"DOLLAR", "-$1,234.50", -1234.5},
              {"DOLLAR", "$-5", -5},
              {"PCT", "12%", 12},
              {"N4.1", "0012", 1.2},
              {"N", " 12", kMissing, 1102},
              {"Z", "12K", -122},
              {"Z5.1", " 1.2} ", -1.2},
              {"Z", "12x", kMissing, 1109},
              {"Z", "1x2", kMissing, 1102},
              {"P", "\x12\x3D", -123},
              {"P", "\x12\x34", 1234, 1106},
              {"P", "\xA2\x3C", kMissing, 1103},
              {"PK2.2", "\x12\x34", 12.34},
              {"PK", "\x1D", kMissing, 1103},
              {"IB2.1", "\x85\xFF", -12.3},
              {"PIB", "\x85\xFF", 65413},
              {"PIBHEX4.2", " fF", 255},
              {"PIBHEX", "F ", kMissing, 1101},
              {"RB", "\xC0\x7F", kMissing},
              {"RBHEX", "803f", 1},
              {"RBHEX", "80xx", kMissing, 1101}});
}

// é takes two bytes in UTF-8, so "abé" needs four and A3 writes a blank instead of half a
// character. AHEX3 does show half a byte: "Az" is 41 7A, and its third column is the 7.
TEST_F(Conversions, StringsKeepToWholeCharactersAndCells) {
  EXPECT_EQ(write("abé    ", "A3"), Text{"ab "});
  EXPECT_EQ(write("a\xFF-     ", "A3"), Text{"a  "});
  EXPECT_EQ(write("Az      ", "AHEX3"), Text{"417"});

  // Looks at 17 bytes: two cells of eight and one byte more, which must still be the "?" put there
  // beforehand.
  const auto cellsOf = [](const std::string& text, int type) {
    OBS cells[3];
    std::memset(cells, '?', sizeof cells);
    const int error = IocvConvertInput(text.data(), text.size(), type, 0, cells);
    return Text{std::string(reinterpret_cast<char*>(cells), 17), error};
  };
  // Ten bytes of text occupy two cells, the second filled up with blanks. Shorter text fills one
  // cell and leaves the next alone. A zero byte or a broken character turns into "!" with 1158,
  // while bad hex digits blank the whole cell.
  EXPECT_EQ(cellsOf("12345678é", FMT_A), Text{"12345678é      ?"});
  EXPECT_EQ(cellsOf("a\0b\xC3"s, FMT_A), (Text{"a!b!    ?????????", 1158}));
  EXPECT_EQ(cellsOf("417a4", FMT_AHEX), Text{"Az      ?????????"});
  EXPECT_EQ(cellsOf("41x1", FMT_AHEX), (Text{"        ?????????", 1117}));
}

// A year has two digits where four find no room, and then only years in the hundred that start at
// the base year can be written. That is why DATE9 writes stars for 2000, although DATE10 has no
// trouble with 1951.
TEST_F(Conversions, DatesAndTimesAreWritten) {
  // The moment is 01:02:03.256 on that day; its third decimal shows whether a field with two
  // decimals rounds.
  const double day = date(1951, 7, 4), moment = day + 3723.256;
  // Seconds round, but not into the next minute: .256 becomes .26, whereas 59.999 with two
  // decimals stays at 59.99. Parts are left out from the right when columns run short, so
  // DATETIME16 stops after the hour. WKYR counts weeks in sevens from 1 January, which puts 8
  // January in week 2. DTIME moves the minus to the hours when there are no days, and in four
  // columns rounds one and a half days to 2.
  expectWritten({{"DATE10", day, "04-JUL-51 "},
                 {"DATE12", day, "04-JUL-1951 "},
                 {"DATE8", day, "********"},
                 {"DATE9", date(2000, 1, 1), "*********"},
                 {"DATE11", date(10000, 1, 1), "***********"},
                 {"DATE9", 0, "        .", 1140},
                 {"ADATE10", day, "07/04/1951"},
                 {"EDATE8", day, "04.07.51"},
                 {"SDATE9", day, "51/07/04 "},
                 {"JDATE7", date(2000, 12, 31), "2000366"},
                 {"MOYR8", day, "JUL 1951"},
                 {"QYR6", day, "3 Q 51"},
                 {"WKYR10", date(1951, 1, 8), "02 WK 1951"},
                 {"WKDAY7", date(1582, 10, 17), "SUNDAY "},
                 {"WKDAY2", 9, " .", 1141},
                 {"MONTH3", 2, "FEB"},
                 {"MONTH2", -1, " .", 1140},
                 {"DATETIME11", moment, "04-JUL-1951"},
                 {"DATETIME16", moment, "  04-JUL-1951 01"},
                 {"DATETIME21.1", moment, " 04-JUL-1951 01:02:03"},
                 {"DATETIME24.2", moment, " 04-JUL-1951 01:02:03.26"},
                 {"DATETIME22.9", moment, "04-JUL-1951 01:02:03.3"},
                 {"DATETIME23.2", day + 59.999, "04-JUL-1951 00:00:59.99"},
                 {"TIME5", 5400, " 1:30"},
                 {"TIME8", -5400, "-1:30:00"},
                 {"TIME11.2", 5400.256, " 1:30:00.26"},
                 {"TIME10.2", 59.999, "0:00:59.99"},
                 {"TIME7", 0.1 * 0.7 * 6000 / 7, "0:01:00"},
                 {"TIME5", 360000, "*****"},
                 {"TIME5.1", kMissing, "   . "},
                 {"DTIME8", 90000, " 1 01:00"},
                 {"DTIME8", -3600, "  -01:00"},
                 {"DTIME4", 86400 * 1.5, "   2"},
                 {"DATETIME27.6", 13000000000.123455, "26-SEP-1994 23:06:40.123455"},
                 {"MTIME5", 65, "01:05"},
                 {"MTIME10.2", -6065.29, "-101:05.29"},
                 {"MTIME7.3", 65.29, "01:05.2"},
                 {"MTIME5", 6000, "*****"},
                 {"YMDHMS7", day, "*******"},
                 {"YMDHMS8", 0, "       ."}});
  // The hundred years now run from 1950 to 2049. So 2049 can be written as 49 but 1949 cannot, and
  // on reading 49 means 2049 while 50 means 1950.
  setBaseYear(1950);
  expectWritten(
      {{"SDATE8", date(2049, 7, 4), "49/07/04"}, {"SDATE8", date(1949, 7, 4), "********"}});
  expectRead({{"DATE", "1.1.49", date(2049, 1, 1)}, {"DATE", "1.1.50", date(1950, 1, 1)}});
}

// Covers dates with and without dividers and the error code of each failure. The calendar begins
// on 15 October 1582, so the day before is refused. JDATE accepts day 366 of 1999, a year of 365
// days, and arrives at 1 January 2000.
TEST_F(Conversions, DatesAndTimesAreRead) {
  const double day = date(2000, 2, 1);
  // DTIME depends on leading blanks: "01:02:03" is one day, two hours and three minutes, or 86400
  // + 7380 = 93780, but with blanks ahead "01:02:03.5" starts with hours. A first number of 24 is
  // too large for hours and counts as days again. TIME has no such limit and takes "36:00", which
  // DATETIME rejects. In MTIME the last two digits before the point are seconds, so "10105" is 101
  // minutes and 5 seconds, 6065.
  expectRead({{"DATE", "29.2.2000", date(2000, 2, 29)},
              {"DATE", " 1 ii 2000 ", day},
              {"DATE", "1 - february / 2000", day},
              {"DATE", "01022000", day},
              {"DATE", "01feb00", date(1900, 2, 1)},
              {"DATE", "  ", kMissing},
              {"DATE", "29-FEB-1900", kMissing, 1137},
              {"DATE", "14-OCT-1582", kMissing, 1137},
              {"DATE", "1-FEB-2000 x", kMissing, 1137},
              {"DATE", "31022000", kMissing, 1196},
              {"ADATE", "010200", date(1900, 1, 2)},
              {"ADATE", "13012000", kMissing, 1195},
              {"ADATE", "1/2/100", kMissing, 1136},
              {"EDATE", "0.1.2000", kMissing, 1151},
              {"EDATE", "010220001", kMissing, 1194},
              {"SDATE", "2000/2", kMissing, 1152},
              {"SDATE", "2000021", kMissing, 1193},
              {"JDATE", "2000-32", day},
              {"JDATE", "99366", date(2000, 1, 1)},
              {"JDATE", "2000 32", kMissing, 1142},
              {"MOYR", "II/2000", day},
              {"MOYR", "FEB2000", kMissing, 1144},
              {"QYR", "3q1999", date(1999, 7, 1)},
              {"QYR", "5 Q 1999", kMissing, 1145},
              {"WKYR", "2 WK 2000", date(2000, 1, 8)},
              {"WKYR", "54 WK 2000", kMissing, 1148},
              {"MONTH", "xii", 12},
              {"MONTH", "13", kMissing, 1143},
              {"WKDAY", "thursday", 5},
              {"WKDAY", "T", kMissing, 1147},
              {"TIME", "36:00", 129600},
              {"TIME", "-1 02 03:25", -3723.25},
              {"TIME", "T010203.5", 3723.5},
              {"TIME", "1:60", kMissing, 1146},
              {"TIME", "1:02:", kMissing, 1146},
              {"TIME", "2400", kMissing, 1192},
              {"DTIME", "-1 01:00", -90000},
              {"DTIME", "  -01:00", -3600},
              {"DTIME", "  01:02:03.5", 3723.5},
              {"DTIME", "01:02:03", 93780},
              {"DTIME", "  24:02:03", 24 * 86400 + 7380},
              {"DTIME", "1 24:00", kMissing, 1138},
              {"DATETIME", "1-FEB-2000 1:02:03.5", day + 3723.5},
              {"DATETIME", "010200 0102", date(1900, 2, 1, 3720)},
              {"DATETIME", "1-FEB-2000", kMissing, 1139},
              {"DATETIME", "1-FEB-2000 36:00", kMissing, 1139},
              {"DATETIME", "1-FEB-2000-12:00", kMissing, 1139},
              {"YMDHMS", "2000-02-01 01:02:03.", day + 3723},
              {"YMDHMS", "2000-02-01T01:02", day + 3720},
              {"YMDHMS", "20000201T010203", day + 3723},
              {"YMDHMS", "20000231 01:02", kMissing, 1190},
              {"MTIME", "\t-101:05.25", -6065.25},
              {"MTIME", "10105", 6065},
              {"MTIME", "105.5", 65.5},
              {"MTIME", "5.5", 5.5},
              {"MTIME", "+1:30", 90},
              {"MTIME", "-NA", kMissing, 1179},
              {"MTIME", "   ", kMissing, 1169},
              {"MTIME", "105", kMissing, 1179},
              {"MTIME", "1:2.3.4", kMissing, 1189}});
}

// Positions count from one, so the date starts at position 2. The date routine gets 15, the number
// of characters from there on, but the time routine gets 16, the position of the last one.
TEST_F(Conversions, TheHelpingRoutinesWorkInsideALongerText) {
  const int64_t two = 2, five = 5, type = FMT_DATETIME;
  int64_t count = 0, error = 0, length = 15, end = 16;
  double value = 0;
  const char text[] = "x31022000 010203";
  // Returning true means that the digits have the shape of a date; that there is no 31 February is
  // told by the error alone. The count is set all the same, and the time behind the date is found
  // with it.
  EXPECT_EQ(OBIDATENODLMT(text, &two, &length, &type, &value, &count, &error), IOCV_TRUE);
  EXPECT_EQ(error, 1197);
  const int64_t behindDate = two + count;
  EXPECT_EQ(OBITIMENODLMT(text, &behindDate, &end, &value, &count, &error), IOCV_TRUE);
  EXPECT_EQ((Number{value, error}), Number{3723});
  // Five characters are too few for a date without dividers, so this is not even taken for one.
  EXPECT_EQ(OBIDATENODLMT(text, &two, &five, &type, &value, &count, &error), IOCV_FALSE);

  // Five columns from position 2 with the point in the third leave two digits behind it, so -5
  // becomes "-.05". The text ends at the field's right edge, the unused column keeps its "x", and
  // the count covers just the four characters written.
  char field[] = "xxxxxxx";
  const int64_t point = 3;
  value = -5;
  ENCNTC(&value, field, &two, &five, &point, &count);
  EXPECT_STREQ(field, "xx-.05x");
  EXPECT_EQ(count, 4);

  int64_t year, month, day, hour, minute;
  const double moment = date(2000, 2, 29, 3723.5);
  OBDTEXP(&moment, &year, &month, &day, &hour, &minute, &value);
  EXPECT_EQ(std::tuple(year, month, day, hour, minute, value), std::tuple(2000, 2, 29, 1, 2, 3.5));

  // The index of an entry is the class number expected for it, so the order must not change. The
  // last two are both negative NaNs and differ only in their payload.
  const double classes[] = {1e-320, -0.0, INFINITY, -INFINITY, NAN, -std::nan("1"), -NAN};
  for (int each = 0; each < std::ssize(classes); ++each) EXPECT_EQ(FTYPLR(&classes[each]), each);
  const float indefinite = -NAN;
  EXPECT_EQ(FTYPSR(&indefinite), IOCV_INDEFINITE);
  EXPECT_EQ(FormatTypeName(84), "UNUSED84");
  // The result holds eight zero bytes, which a plain literal could not express: comparing with one
  // would stop at the first zero.
  EXPECT_EQ(FormatTypeName(50), std::string(8, '\0'));
}

// At most 32767 columns are converted. N writes 32766 zeros and the 7, and blanks the other 7233
// columns; a type without a converter leaves the text as it was.
TEST_F(Conversions, AWideFieldIsConvertedUpToItsCap) {
  std::string text(40000, '?');
  OBS cell{7};
  EXPECT_EQ(IocvConvertOutput(&cell, FMT_X, 0, text.data(), 40000), 1105);
  EXPECT_EQ(text, std::string(40000, '?'));
  EXPECT_EQ(IocvConvertOutput(&cell, FMT_N, 0, text.data(), 40000), 0);
  EXPECT_EQ(text, std::string(32766, '0') + "7" + std::string(7233, ' '));
  // Cleared so that the 7 below can only come from reading. The overlong field is reported with
  // 1115, but its value is still delivered.
  cell.NUMBER = 0;
  EXPECT_EQ(IocvConvertInput(text.data(), 40000, FMT_F, 0, &cell), 1115);
  EXPECT_EQ(cell.NUMBER, 7);
}

// Position 3 is the third character, so four columns replace "cdef". Position 0 lies before the
// line: writing leaves the line alone, and reading gives the missing value.
TEST_F(Conversions, AFieldMayLieAtAPositionOfALine) {
  const NamedFormat format("F4.1");
  for (const auto& [position, expected] :
       {std::pair<int64_t, std::string>{3, "ab 1.5gh"}, {1, " 1.5efgh"}, {0, "abcdefgh"}}) {
    std::string line = "abcdefgh";
    double value = 1.5;
    // Starts at a value that is no result, so that a routine which forgets to set it is noticed.
    int64_t error = -1;
    OBOCVN(&value, &format.type, &format.width, &format.decimals, line.data(), &position, &error);
    EXPECT_EQ((Text{line, error}), Text{expected});
    value = 0;
    OBICVN(line.data(), &position, &format.type, &format.width, &format.decimals, &value, &error);
    EXPECT_EQ(value, position > 0 ? 1.5 : kMissing);
  }
}

// The extension is asked only where no built-in converter exists for that direction. CCA can be
// written but not read without one, so the same type goes to the built-in code on output and to
// the extension on input.
TEST_F(Conversions, OtherTypesGoToTheExtension) {
  // Makes its calls visible: reading returns the width it was given, and writing puts down as many
  // bars as the value says, so the value must not exceed the field.
  struct Tally : IocvExtension, IocvConverter {
    IocvConverter* find(int type, int, int) override {
      // An exception must not pass through the conversion: the X2 row below expects the plain
      // error 1105 and an untouched field, just as when no converter is found.
      if (type == FMT_X) throw "a faulty extension";
      return type == FMT_T || type == FMT_CCA ? this : nullptr;
    }
    int input(OBS* value, const char*, int width, int) override {
      value->NUMBER = width;
      return IOCV_OK;
    }
    int output(const OBS* value, char* text, int, int) override {
      std::memset(text, '|', int(value->NUMBER));
      return IOCV_OK;
    }
  } tally;
  // Run before the extension is set, to show that the later success is due to it.
  expectRead({{"CCA", "|||", kMissing, 1105}});
  EXPECT_EQ(SetIocvExtension(&tally), nullptr);
  expectWritten(
      {{"T2", 2, "||"}, {"X2", 2, "??", 1105}, {"MULT-PUN2", 2, "??", 1105}, {"CCA2", 2, " 2"}});
  expectRead({{"CCA", "|||", 3}});
  // Setting returns the previous extension. It has to be taken out here, since the object is local
  // and a pointer to it would outlive the test.
  EXPECT_EQ(SetIocvExtension(nullptr), &tally);
}

// Goes through some three million days for each format; with a sanitizer every 101st is enough to
// keep the time bearable.
TEST_F(Conversions, EveryDayComesBackFromEachDayFormat) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  constexpr long kStep = 101;
#else
  constexpr long kStep = 1;
#endif
  // The threads are joined when the vector is destroyed at the end of the test. Running all
  // formats at once also lets the thread sanitizer see any state the routines share.
  std::vector<std::jthread> threads;
  // Each width has room for a four-digit year. With two digits the century would be lost, and most
  // days could not come back.
  for (const char* name : {"DATE11", "ADATE10", "EDATE10", "SDATE10", "JDATE7", "DATETIME17"})
    threads.emplace_back([name, format = NamedFormat(name)] {
      for (long day = 1; day <= DayNumber(31, 12, 9999); day += kStep) {
        const double value = double(day * kSecondsPerDay);
        ASSERT_EQ(read(write(value, format).value, format), Number{value}) << name;
      }
    });
}

// A double holds any whole number of fifteen digits exactly, and the widths just suffice for that
// many. COMMA24.3 needs fifteen digits, four commas, a sign and ".000", which is 24; IB8.3 stores
// the number times 1000, below 10 to the 18th and so within 64 bits.
TEST_F(Conversions, WholeNumbersOfFifteenDigitsComeBack) {
  std::mt19937_64 random(1);
  for (const char* name :
       {"F16", "F19.2", "COMMA24.3", "DOLLAR21", "DOT23.2", "PCT17", "E22.14", "Z17.2", "IB8.3",
        "P9.2", "RB8", "RBHEX16", "N15", "PIB7", "PIBHEX13", "PK8"}) {
    const NamedFormat format = name;
    // PIB, PIBHEX, N and PK have no place for a sign, so they get positive values only.
    const bool isSigned =
        !std::string_view(name).starts_with("PI") && format.type != FMT_N && format.type != FMT_PK;
    for (int round = 0; round < 3000; ++round) {
      // The limit runs from 10 to 10 to the 15th. The first thirty rounds take the largest number
      // of each length, 9, 99 and so on, twice. Because fifteen is odd, the second pass has the
      // opposite parity and therefore the other sign.
      const int64_t limit = std::llround(std::pow(10, round % 15 + 1));
      const double magnitude = double(round < 30 ? limit - 1 : int64_t(random() % limit));
      const double value = isSigned && round % 2 ? -magnitude : magnitude;
      ASSERT_EQ(read(write(value, format).value, format), Number{value}) << name;
    }
  }
}

// The buffers have just their size, for the sanitizer; the guards are for the other builds.
TEST_F(Conversions, NoValueOrTextMakesARoutineLeaveItsField) {
  // Gives CCB parts longer than many of the fields drawn below, so that they have to be dropped or
  // refused.
  IocvSetCCFormat(1, "minus,prefix,suffix,!");
  // With a fixed seed a failure repeats in the same build. Another compiler may draw differently,
  // since the operands of a product can be evaluated in either order.
  std::mt19937_64 random(2);
  // Returns a double whatever the list holds, so callers convert it back. The list must not be
  // empty, and all of its entries are computed before one is picked.
  const auto among = [&](std::initializer_list<double> all) {
    return all.begin()[random() % all.size()];
  };
  for (int round = 0; round < 150'000; ++round) {
    // Seven of eight rounds take a type from -1 to 41, including ones without a format; the rest
    // walk through those from FMT_MTIME up to FMT_END.
    const int64_t type =
        random() % 8 ? int64_t(random() % 43) - 1 : FMT_MTIME + round % (FMT_END - FMT_MTIME);
    // Widths run from -2 to 43. Now and then the length is three less than the width, and it may
    // be negative.
    const int64_t width = int64_t(random() % 46) - 2, length = random() % 4 ? width : width - 3;
    // 4e18 still fits 64 bits but not an int, which would expose a narrowing before the range
    // check.
    const int64_t decimals = int64_t(among({0, 0, 2, double(random() % 50), -1, 400, 4e18}));
    // A string can fill cells up to the next multiple of eight, so 17 characters need 24 bytes.
    // There is at least one cell, which the copied double below requires.
    const size_t size = std::max<int64_t>(length, 0),
                 cellBytes = std::max<size_t>((size + 7) / 8, 1) * 8;
    random() % 2 ? IOCVSETLEADZEROON() : IOCVSETLEADZEROOFF();
    // Random bits also produce NaNs, denormals and huge numbers; the other entries sit near
    // rounding limits, such as 59.9999 seconds.
    const double value =
        among({1, -1}) * among({std::bit_cast<double>(random()), double(random() % 1000) / 999,
                                std::pow(10, random() % 25) - 0.004, date(1999, 1, 1, 59.9999),
                                kHighest, INFINITY, 0});
    std::vector<char> cells(cellBytes, 'c');
    std::memcpy(cells.data(), &value, sizeof value);
    int64_t error = -1;
    if (type != FMT_YMDHMS) {  // which would start Java
      // The filler 7F shows columns that were never written, and the brackets show writing outside
      // the field.
      std::string text = "<<<<" + std::string(size, '\x7F') + ">>>>";
      OBOCV(cells.data(), &type, &width, &decimals, &text[4], &error, &length);
      ASSERT_TRUE(text.starts_with("<<<<") && text.ends_with(">>>>")) << type << text;
      // Binary formats may produce the byte 7F as data, so leftover filler proves something only
      // in text. With 1105 nothing was converted and the filler rightly stays.
      const bool isText = type > FMT_RBHEX || (type > FMT_A && type <= FMT_F);
      if (isText && error != 1105) {
        ASSERT_EQ(text.find('\x7F'), text.npos) << type << text;
      }
    }

    // The order matters, because a prefix is drawn from: the first seven characters are digits,
    // the first fourteen add blanks and dividers, and the whole adds signs, letters and a two-byte
    // character.
    constexpr std::string_view kUsual = "0011229 ..,:-/+ETQJAN$%}\xC3\xA9";
    std::vector<char> text(size);
    const size_t choices = size_t(among({7, 14, double(kUsual.size())}));
    for (char& each : text) each = random() % 50 ? kUsual[random() % choices] : char(random());
    // Added only now, behind the last whole cell, so that reading has its full space and one byte
    // more would be noticed.
    cells.push_back('>');
    OBICV(text.data(), &type, &width, &decimals, cells.data(), &error, &length);
    ASSERT_EQ(cells.back(), '>') << type;
    ASSERT_TRUE(error == 0 || (error >= 1101 && error <= 1197)) << error;
  }
}

}  // namespace
}  // namespace valformat
