// Results in every C type. A case reads: what the driver holds, what the application asks for, and
// what it gets, as "value (length) states" or as the state of the error.
#include "odbc/framework/conversion/results.h"

#include <gtest/gtest.h>

#include <charconv>
#include <cmath>
#include <random>

#include "odbc/base/utilities.h"
#include "odbc/framework/conversion/test_values.h"

namespace odbc {
namespace {

using enum BaseValueKind;

// Together these are the arguments that a conversion needs: the type and kind pick the routine,
// and `bytes` is the value itself, as characters or as the raw memory of a number or structure.
struct Held {
  SqlTypeDescription type;
  BaseValueKind kind;
  std::string bytes;
};
Held text(std::string value, SQLSMALLINT sqlType = SQL_VARCHAR) {
  return {{sqlType, 100}, kChar, value};
}
// The value is held as characters, so its scale comes from the description and not from the
// digits: "12.5" with scale 2 reads back as "12.50".
Held decimal(std::string value, SQLULEN size, SQLSMALLINT scale) {
  return {{SQL_DECIMAL, size, scale}, kChar, value};
}
// Each byte holds two digits, except that the last half-byte is the sign, C for plus and D for
// minus. 01 23 4D with scale 2 is -12.34, and 12 3C with scale -2 is 12300.
Held packed(std::string bytes, SQLSMALLINT scale) {
  return {{SQL_DECIMAL, 5, scale}, kPackedDecimal, bytes};
}
Held integer(int32_t value) { return {{SQL_INTEGER, 10}, kSInt32, raw(value)}; }
Held real(double value) { return {{SQL_DOUBLE, 15}, kDouble, raw(value)}; }
// `fraction` counts billionths of a second, while `scale` decides how many of its digits the text
// shows: 123456789 with scale 3 gives ".123".
Held moment(uint32_t fraction, SQLSMALLINT scale) {
  return {{SQL_TYPE_TIMESTAMP, 29, scale},
          kTimestamp,
          raw(SQL_TIMESTAMP_STRUCT{2002, 5, 15, 10, 11, 12, fraction})};
}

struct Case {
  Held held;
  SQLSMALLINT cType;
  std::string expected;
  // In bytes, also for wide text. With 9, two go to the terminator and the odd one stays unused,
  // which leaves room for the three units of "-56".
  SQLLEN bufferLength = 200;
};

// GoogleTest builds a new fixture for each test, so a change to `context_` or `shape_` ends with
// the test that makes it. Within a test it holds for all later calls, so the order of the checks
// matters.
class Results : public testing::Test {
 protected:
  // Does one whole conversion without progress. The converter is built anew each time, so it picks
  // up the current `context_` and `shape_`.
  std::string fetch(const Held& held, SQLSMALLINT cType, SQLLEN bufferLength = 200) {
    std::vector<char> buffer(bufferLength + 1, '?');  // one more, so that the value is unaligned
    char* value = buffer.data() + 1;
    // A conversion that forgot to set the length would show up as -99.
    SQLLEN length = -99;
    BaseOutString output(value, bufferLength, &length);
    if (!ResultConverter(context_, held.type, held.kind, cType, shape_)
             .convert(held.bytes.data(), held.bytes.size(), output)) {
      return errors_.takeStates();
    }
    // Success can still leave warnings, which follow the value after a space, as in "-12 01S07".
    // Taking the states also empties the list for the next call.
    const std::string states = errors_.takeStates();
    return show(cType, value, length) + (states.empty() ? "" : " " + states);
  }

  // Text is read up to its terminator, and the length is printed beside it because the two differ
  // after a cut: "12.5 (5)" means that four of five bytes arrived.
  static std::string show(SQLSMALLINT cType, const char* value, SQLLEN length) {
    if (cType == SQL_C_CHAR) return value + printed(" (%ld)", length);
    if (cType == SQL_C_WCHAR) {
      std::u16string units;
      for (; loadValue<char16_t>(value); value += 2) units += loadValue<char16_t>(value);
      return platform::toUtf8(units) + printed(" (%ld)", length);
    }
    // The length of a C type of fixed size is checked here and isn't printed. Binary data is left
    // out, since its length depends on the value.
    if (cType != SQL_C_BINARY) {
      EXPECT_EQ(length, static_cast<SQLLEN>(baseCTypeSize(cType)));
    }
    if (cType == SQL_C_NUMERIC) {
      const auto numeric = loadValue<SQL_NUMERIC_STRUCT>(value);
      // The largest 128-bit number has 39 digits, so 40 places are enough. The number is printed
      // without its decimal point: 7.70 reads "770 p3 s2".
      char digits[40];
      char* end =
          std::to_chars(digits, std::end(digits), loadValue<unsigned __int128>(numeric.val)).ptr;
      return (numeric.sign ? "" : "-") + std::string(digits, end) +
             printed(" p%d s%d", numeric.precision, numeric.scale);
    }
    if (isIntervalType(cType)) {
      const auto interval = loadValue<SQL_INTERVAL_STRUCT>(value);
      // Year and month intervals are read through `day_second` too, where they fall on the first
      // two fields: 14 months show as "1,2,0,0,0". The buffer was filled with '?', so the zeros
      // also prove that the conversion clears the fields it doesn't use.
      const auto& [a, b, c, d, e] = interval.intval.day_second;
      EXPECT_EQ(interval.interval_type, baseIntervalCode(cType));
      return printed("%s%u,%u,%u,%u,%u", interval.interval_sign ? "-" : "", a, b, c, d, e);
    }
    return shown(baseCTypeKind(cType, false), {value, static_cast<size_t>(length)});
  }

  // A mismatch doesn't stop the loop, so one run reports all the cases that fail.
  void check(std::initializer_list<Case> cases) {
    int number = 0;
    for (const Case& each : cases) {
      EXPECT_EQ(fetch(each.held, each.cType, each.bufferLength), each.expected)
          << "case " << ++number;
    }
  }

  CapturedErrors errors_;
  KvIcuCache converters_;
  // Keeps a pointer to `converters_`, which therefore has to be declared before it.
  ConversionContext context_{.converters = &converters_};
  // While this is empty, precision and scale follow from the value and its type.
  std::optional<NumericShape> shape_;
};

TEST_F(Results, TheLimitsOfEachIntegerTypeComeBackExactlyOrNotAtAll) {
  // The numbers are kept as text because some, such as 18446744073709551616, fit no standard
  // integer type.
  struct Limits {
    SQLSMALLINT cType;
    const char *below, *lowest, *highest, *above;
  };
  for (const Limits& limits : std::initializer_list<Limits>{
           {SQL_C_BIT, "-1", "0", "1", "2"},
           {SQL_C_STINYINT, "-129", "-128", "127", "128"},
           {SQL_C_UTINYINT, "-1", "0", "255", "256"},
           {SQL_C_SSHORT, "-32769", "-32768", "32767", "32768"},
           {SQL_C_USHORT, "-1", "0", "65535", "65536"},
           {SQL_C_SLONG, "-2147483649", "-2147483648", "2147483647", "2147483648"},
           {SQL_C_ULONG, "-1", "0", "4294967295", "4294967296"},
           {SQL_C_SBIGINT, "-9223372036854775809", "-9223372036854775808", "9223372036854775807",
            "9223372036854775808"},
           {SQL_C_UBIGINT, "-1", "0", "18446744073709551615", "18446744073709551616"}}) {
    for (const std::string number : {limits.below, limits.lowest, limits.highest, limits.above}) {
      const std::string expected =
          number == limits.lowest || number == limits.highest ? number : "22003";
      // The same number in up to four forms, all of which must give the same result. The packed
      // one has to stay second, since `forms[1]` is used below.
      std::vector<Held> forms = {text(number)};
      // Drops the minus and puts the sign last: "-129" becomes "129D". Padding to 24 half-bytes
      // then gives 12 bytes that end in 12 9D, with room for the longest number, which has 20
      // digits.
      std::string nibbles = number.substr(number[0] == '-') + (number[0] == '-' ? "D" : "C");
      nibbles.insert(0, 24 - nibbles.size(), '0');
      forms.push_back(packed("", 0));
      for (size_t at = 0; at < 24; at += 2)
        forms.back().bytes += std::stoi(nibbles.substr(at, 2), nullptr, 16);
      // The 64-bit limits stay out: a double can't hold 9223372036854775807 exactly, and the next
      // number up would overflow `std::stoll`.
      if (number.size() < 15) {
        forms.push_back({{SQL_BIGINT}, kSInt64, raw(std::stoll(number))});
        forms.push_back(real(std::stod(number)));
      }
      for (const Held& held : forms) EXPECT_EQ(fetch(held, limits.cType), expected) << number;
      // Text takes even the numbers that were refused above, so 22003 came from the range of the C
      // type and not from reading the packed value.
      EXPECT_EQ(fetch(forms[1], SQL_C_CHAR), number + printed(" (%zu)", number.size()));
    }
  }
}

TEST_F(Results, NumbersBecomeOtherNumbers) {
  // A fraction is cut towards zero with 01S07, but a negative value is out of range for an
  // unsigned type even if the cut would leave 0, as for "-.5". Negative zero passes. For doubles
  // the upper limit is exclusive: 2^63 fails, while -2^63 is just the lowest SQL_C_SBIGINT.
  check({{text(" - 12.50 "), SQL_C_SLONG, "-12 01S07"},
         {text("12.000"), SQL_C_SLONG, "12"},
         {text("-0.00e9"), SQL_C_UTINYINT, "0"},
         {text("-.5"), SQL_C_ULONG, "22003"},
         {text("1e+3"), SQL_C_SSHORT, "1000"},
         {text("10e32767"), SQL_C_SLONG, "22003"},
         {text("1e309"), SQL_C_DOUBLE, "22003"},
         {text("1.8e308"), SQL_C_DOUBLE, "22003"},
         {text(".12345678901234569"), SQL_C_DOUBLE, "0.1234567890123457"},
         {packed("\x01\x23\x4D", 2), SQL_C_DOUBLE, "-12.34"},
         {packed("\x0A\x1C", 0), SQL_C_SLONG, "22018"},
         {real(0x1p63), SQL_C_SBIGINT, "22003"},
         {real(-0x1p63), SQL_C_SBIGINT, "-9223372036854775808"},
         {real(NAN), SQL_C_SLONG, "22003"},
         {real(1.5), SQL_C_BIT, "1 01S07"},
         {real(1e39), SQL_C_FLOAT, "22003"},
         {{{SQL_BIT}, kBit, "\2"}, SQL_C_BIT, "22018"},
         {{{SQL_WCHAR, 0, 0, false, kCodePageUtf16Le},
           kChar,
           wide(u" 7" + std::u16string(2000, u' '))},
          SQL_C_SLONG,
          "7"},
         {{{SQL_WCHAR, 0, 0, false, kCodePageUtf16Le},
           kChar,
           wide(std::u16string(1024, u'0') + u"7")},
          SQL_C_SLONG,
          "22018"},
         {{{SQL_CHAR, 0, 0, false, 2028}, kChar, "\xF4\xF2"}, SQL_C_SLONG, "42"}});
  // Blanks are allowed around a number but not inside it, and digits outside ASCII don't count as
  // digits.
  for (const char* malformed : {"", "+", ".", "1e", "1.2.3", "1 2", "e5", "١"}) {
    EXPECT_EQ(fetch(text(malformed), SQL_C_DOUBLE), "22018") << malformed;
  }
}

TEST_F(Results, NumbersBecomeText) {
  // Losing decimals is only a warning, 01004, with the full length reported; losing a whole digit
  // is 22003. So "123.456" in 5 bytes gives "123.", but 7 bytes of wide text hold two units and
  // fail. A double is rounded to 15 digits and turns to the exponent form when its plain digits
  // don't fit; a further cut takes digits before the exponent, never the exponent itself.
  check({{integer(5), SQL_C_CHAR, "22003", 1},
         {integer(5), SQL_C_CHAR, "5 (1)", 2},
         {integer(-56), SQL_C_WCHAR, "-56 (6)", 9},
         {decimal("12.5", 10, 2), SQL_C_CHAR, "12.50 (5)"},
         {decimal("12.5", 10, 2), SQL_C_CHAR, "12.5 (5) 01004", 5},
         {decimal("-0.05", 10, 3), SQL_C_CHAR, "-.050 (5)"},
         {decimal("0", 10, 2), SQL_C_CHAR, "0.00 (4)"},
         {decimal("0", 2, 2), SQL_C_CHAR, "0.00 (4)"},
         {decimal("1350", 5, 3), SQL_C_CHAR, "1350.0 (6)"},
         {decimal("123.456", 6, 3), SQL_C_CHAR, "123. (7) 01004", 5},
         {decimal("123.456", 6, 3), SQL_C_WCHAR, "22003", 7},
         {packed("\x12\x3C", -2), SQL_C_CHAR, "12300 (5)"},
         {real(.5), SQL_C_CHAR, ".5 (2)"},
         {real(-0.0), SQL_C_CHAR, "0 (1)"},
         {real(1e20), SQL_C_CHAR, "100000000000000000000 (21)"},
         {real(1e20), SQL_C_CHAR, "1E20 (4)", 6},
         {real(-1.2345e-100), SQL_C_CHAR, "-1.2345E-100 (12)"},
         {real(1.2345e100), SQL_C_CHAR, "1.23E100 (10) 01004", 9},
         {real(1234.5678), SQL_C_CHAR, "1234.5 (9) 01004", 7},
         {real(0.1 + 0.2), SQL_C_CHAR, ".3 (2)"},
         {real(1000000000000005), SQL_C_CHAR, "1000000000000010 (16)"},
         {real(0.9999999999999999), SQL_C_CHAR, "1 (1)"},
         {real(5e-324), SQL_C_CHAR, "4.94065645841247E-324 (21)"},
         {real(-INFINITY), SQL_C_CHAR, "-1.#INF (7)"},
         {real(NAN), SQL_C_CHAR, "1.#QNAN (7)"},
         {{{SQL_REAL}, kFloat, raw(1.0f / 3)}, SQL_C_CHAR, ".3333333 (8)"}});
  context_.trimFractionZeros = true;
  context_.narrowEncoding = 2028;
  // The narrow encoding applies to SQL_C_CHAR alone; the wide result is still UTF-16.
  check({{decimal("12.000", 10, 3), SQL_C_WCHAR, "12 (4)"},
         {integer(12), SQL_C_CHAR, "\xF1\xF2 (2)"}});
}

// Narrow text takes the short cut, wide text the general road.
TEST_F(Results, TheShortCutForDoublesGivesTheGeneralText) {
  std::mt19937_64 random(6);
  for (int round = 0; round < 30'000; ++round) {
    // The random shift spreads the numbers over all magnitudes, where plain 64-bit values would
    // nearly all be huge.
    const int64_t digits = int64_t(random()) >> random() % 64;
    // Usually the double right beside a whole number, such as the one just below 5 in round 5.
    // Rounding to 15 digits has to carry it to the whole number.
    const double nearlyWhole = std::nextafter(round % 1000, round % 3 - 1e9 * (round % 2));
    const Held held = real(round % 5 ? digits / std::pow(10, random() % 24) : nearlyWhole);
    const int room = round % 4 ? 30 : 1 + random() % 20;
    // Twice the bytes give the wide text room for as many characters. Only what stands before the
    // length is compared, because the lengths count bytes and differ.
    const std::string narrow = fetch(held, SQL_C_CHAR, room),
                      general = fetch(held, SQL_C_WCHAR, 2 * room);
    ASSERT_EQ(narrow.substr(0, narrow.find('(')), general.substr(0, general.find('(')));
  }
}

TEST_F(Results, TheShortCutForDecimalsGivesTheGeneralText) {
  std::mt19937 random(7);
  for (int round = 0; round < 20'000; ++round) {
    BaseDigitRecord number{int16_t(random() % 14 - 5), uint16_t(random() % 7),
                           uint16_t(random() % 3), random() % 9 == 0};
    // Zero is three times as likely as another digit, so zeros at either end are common, and a
    // blank can turn up among the digits.
    for (char& digit : number.digits) digit = "000123456789 "[random() % 13];
    const Held held{{SQL_DECIMAL, 10, SQLSMALLINT(random() % 9)}, kDigitRecord, raw(number)};
    const int room = 1 + random() % 20;
    const std::string narrow = fetch(held, SQL_C_CHAR, room),
                      general = fetch(held, SQL_C_WCHAR, 2 * room);
    ASSERT_EQ(narrow.substr(0, narrow.find('(')), general.substr(0, general.find('(')));
  }
}

TEST_F(Results, TheNumericStructureHoldsWhat128BitsCan) {
  const std::string largest = "340282366920938463463374607431768211455";
  // Trailing zeros of text move into a negative scale, while integers and decimals keep the scale
  // of their type. Digits after the point are dropped until the rest fits 128 bits: 9.111… keeps
  // 38 digits, as 39 would exceed the maximum.
  check({{text("0.001"), SQL_C_NUMERIC, "1 p3 s3"},
         {text("-1200"), SQL_C_NUMERIC, "-12 p2 s-2"},
         {integer(1200), SQL_C_NUMERIC, "1200 p4 s0"},
         {decimal("7.70", 8, 2), SQL_C_NUMERIC, "770 p3 s2"},
         {decimal("-0.05", 8, 4), SQL_C_NUMERIC, "-500 p4 s4"},
         {text(largest), SQL_C_NUMERIC, largest + " p39 s0"},
         {text(std::string(39, '9')), SQL_C_NUMERIC, "22003"},
         {text("1e39"), SQL_C_NUMERIC, "22003"},
         {text("9." + std::string(45, '1')), SQL_C_NUMERIC,
          "9" + std::string(37, '1') + " p38 s37 01S07"},
         {text("1e-40"), SQL_C_NUMERIC, "0 p1 s0 01S07"}});
  context_.positiveScale = true;
  check({{text("-1200"), SQL_C_NUMERIC, "-1200 p4 s0"}, {text("9e38"), SQL_C_NUMERIC, "22003"}});
  shape_ = {5, 2};
  // With the shape set, the number must fit five digits at scale 2: 1.5 becomes 150, but 1000
  // would need 100000.
  check({{text("1.5"), SQL_C_NUMERIC, "150 p5 s2"},
         {text("999.999"), SQL_C_NUMERIC, "99999 p5 s2 01S07"},
         {text("1000"), SQL_C_NUMERIC, "22003"}});
}

TEST_F(Results, BinaryFormsAndGuids) {
  const std::string guidText = "{01234567-89AB-CDEF-0123-456789ABCDEF}";
  const Held guid{
      {SQL_GUID},
      kGuid,
      raw(SQLGUID{0x01234567, 0x89AB, 0xCDEF, {1, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF}})};
  // The binary form is that of the SQL type and not of the held text: "258" as SQL_SMALLINT gives
  // 02 01, low byte first. Hexadecimal text is cut only between bytes, so a buffer of 6 gets four
  // digits although five would fit. A GUID is never cut.
  check({{decimal("-12.34", 5, 2), SQL_C_BINARY, "01234D"},
         {decimal("123", 4, 2), SQL_C_BINARY, "22003"},
         {text("258", SQL_SMALLINT), SQL_C_BINARY, "0201"},
         {integer(1), SQL_C_BINARY, "22003", 3},
         {{{SQL_VARBINARY}, kBinary, "\x01\xAB\xFF"}, SQL_C_CHAR, "01AB (6) 01004", 6},
         {guid, SQL_C_CHAR, guidText + " (38)", 39},
         {guid, SQL_C_CHAR, "22003", 38},
         {guid, SQL_C_GUID, "22003", 15},
         {text(guidText), SQL_C_GUID, hexadecimal(guid.bytes)},
         {text("{0123"), SQL_C_GUID, "22018"}});
}

TEST_F(Results, DatesAndTimes) {
  // Only the fraction of a second may be cut from text; 18 characters can't hold the seconds and
  // give 22003. In the last case the day number counts from midnight: 2451545 is 2000-01-01, and
  // .75 of a day is 18:00.
  check(
      {{moment(123456789, 3), SQL_C_CHAR, "2002-05-15 10:11:12.123 (23)"},
       {moment(123456789, 3), SQL_C_WCHAR, "2002-05-15 10:11:12 (46) 01004", 40},
       {moment(0, 0), SQL_C_CHAR, "22003", 19},
       {moment(0, -2), SQL_C_CHAR, "2002-05-15 10:11:00 (19)"},
       {moment(0, 0), SQL_C_TYPE_TIME, "10,11,12"},
       {moment(1, 9), SQL_C_TYPE_TIME, "10,11,12 01S07"},
       {text(" 2000-02-29 10 "), SQL_C_TYPE_TIMESTAMP, "2000,2,29,10,0,0,0"},
       {text("2002-05-15 10:11:12.0123456789"), SQL_C_TYPE_TIMESTAMP,
        "2002,5,15,10,11,12,12345678 01S07"},
       {text("2002-05-15 00:00:00.0"), SQL_C_TYPE_DATE, "2002,5,15"},
       {text("2002-05-15 00:00:00.5"), SQL_C_TYPE_DATE, "2002,5,15 01S07"},
       {text("2002-05-15 10:11:12", SQL_TYPE_DATE), SQL_C_TYPE_TIMESTAMP,
        "2002,5,15,0,0,0,0 01S07"},
       {text("1900-02-29"), SQL_C_TYPE_DATE, "22018"},
       {text("2002-05"), SQL_C_TYPE_DATE, "22018"},
       {text("24:00:00"), SQL_C_TYPE_TIME, "22018"},
       {text("2002-05-15"), SQL_C_TYPE_TIME, "22018"},
       {{{SQL_TYPE_TIMESTAMP}, kDouble, raw(2451545.75)}, SQL_C_CHAR, "2000-01-01 18:00:00 (19)"}});
  const std::string completed = fetch(text("10:11:12.5"), SQL_C_TYPE_TIMESTAMP);
  EXPECT_TRUE(completed.ends_with(",10,11,12,500000000")) << completed;
  // A time without a date gets today's. `std::stoi` stops at the first comma, and the tolerance
  // covers a year that ends between the conversion and this line.
  EXPECT_NEAR(std::stoi(completed), bosGetLocalDateTime().year, 1);
  context_.odbc2 = true;
  EXPECT_EQ(fetch(text("2002-02-30"), SQL_C_TYPE_DATE), "22008");
}

TEST_F(Results, Intervals) {
  const Held days = text("INTERVAL '-1 02:03:04.5' DAY TO SECOND", SQL_INTERVAL_DAY_TO_SECOND);
  // Fields above the target's first are folded into it: one day and two hours are 26 hours, and
  // the whole interval is 93784 seconds. What lies below its last field is cut with 01S07. 50000
  // days are 4320000000 seconds, too many for a 32-bit field, hence 22015.
  check({{days, SQL_C_INTERVAL_DAY_TO_SECOND, "-1,2,3,4,500000000"},
         {days, SQL_C_INTERVAL_HOUR_TO_MINUTE, "-0,26,3,0,0 01S07"},
         {days, SQL_C_INTERVAL_SECOND, "-0,0,0,93784,500000000"},
         {text("'1 24:00:00'"), SQL_C_INTERVAL_DAY_TO_SECOND, "22015"},
         {text("'1 2'"), SQL_C_INTERVAL_DAY_TO_MINUTE, "22018"},
         {text("'.25'"), SQL_C_INTERVAL_SECOND, "0,0,0,0,250000000"},
         {text("5"), SQL_C_INTERVAL_DAY, "22018"},
         {text("'14'", SQL_INTERVAL_MONTH), SQL_C_INTERVAL_YEAR_TO_MONTH, "1,2,0,0,0"},
         {text("'50000'", SQL_INTERVAL_DAY), SQL_C_INTERVAL_SECOND, "22015"},
         {text("'-7.5'", SQL_INTERVAL_SECOND), SQL_C_SLONG, "-7 01S07"},
         {integer(-5), SQL_C_INTERVAL_DAY, "-5,0,0,0,0"},
         {decimal("1.5", 5, 1), SQL_C_INTERVAL_HOUR, "0,1,0,0,0 01S07"},
         {decimal("4294967296", 12, 0), SQL_C_INTERVAL_DAY, "22015"}});
}

TEST_F(Results, PiecesOfAnySizeJoinToTheWholeValue) {
  const Held utf8 = text("aé€\U0001F600z");
  const Held binary{{SQL_LONGVARBINARY}, kBinary, std::string("\0\x7F\x80\xFF\1", 5)};
  const Held bigEndian{
      {SQL_WVARCHAR, 9, 0, false, kCodePageUtf16Be}, kChar, std::string("\0a\x20\xAC", 4)};
  const Held latin{{SQL_VARCHAR, 9, 0, false, 2252}, kChar, "a\x80\xE9"};
  for (const Case& each : std::initializer_list<Case>{{utf8, SQL_C_CHAR, utf8.bytes},
                                                      {utf8, SQL_C_WCHAR, wide(u"aé€\U0001F600z")},
                                                      {binary, SQL_C_BINARY, binary.bytes},
                                                      {binary, SQL_C_WCHAR, wide(u"007F80FF01")},
                                                      {bigEndian, SQL_C_WCHAR, wide(u"a€")},
                                                      {latin, SQL_C_CHAR, "a€é"}}) {
    const ResultConverter converter(context_, each.held.type, each.held.kind, each.cType);
    // Wide text starts at 6 bytes, which hold a surrogate pair and the terminator. Narrow text
    // starts at one byte per piece, so characters are split and only the joined text is valid. The
    // largest sizes take each value in one piece.
    for (SQLLEN size = each.cType == SQL_C_WCHAR ? 6 : 2; size < 24; ++size) {
      // The converter keeps no position itself, so a fresh progress is enough to start over.
      PieceProgress progress;
      std::string joined;
      std::vector<char> buffer(size);
      do {
        SQLLEN length;
        BaseOutString output(buffer.data(), size, &length);
        ASSERT_TRUE(
            converter.convert(each.held.bytes.data(), each.held.bytes.size(), output, &progress));
        // The length reported is what was left before this piece, not the size of the piece: five
        // bytes of binary data read by twos report 5, 3 and 1.
        ASSERT_EQ(joined.size() + length, each.expected.size());
        ASSERT_EQ(errors_.takeStates(), progress.more ? "01004" : "");
        // Each call has to deliver something, or the loop wouldn't end.
        ASSERT_GT(progress.delivered, joined.size());
        // The growth of `delivered` is the size of this piece without its terminator.
        joined.append(buffer.data(), progress.delivered - joined.size());
      } while (progress.more);
      EXPECT_EQ(joined, each.expected) << size;
    }
  }
}

TEST_F(Results, ASubstitutionIsReportedOnceBesideTheCut) {
  converters_.setErrorMode(ConversionErrors::kWarn);
  context_.narrowEncoding = 2252;
  // The first character has no place in the narrow encoding and becomes 1A. The length of 4 counts
  // bytes after the conversion, of which two fit beside the terminator.
  EXPECT_EQ(fetch(text("日é€x"), SQL_C_CHAR, 3), "\x1A\xE9 (4) 01000|01004");
  basePostWarning(SqlState::k01000);
  basePostError(SqlState::k22003, message::kColumnOverflow).addParam(1);
  // Starting at index 1 leaves the earlier warning without a tag.
  baseTagDiagnostics(errors_, 1, message::kInParameter, 4);
  EXPECT_EQ(errors_.takeTexts(),
            "General warning.|Numeric overflow, column 1. Error in parameter 4.");
}

// Under the sanitizers this also proves that nothing is read or written outside the buffers.
TEST_F(Results, AnyBytesGiveAValueOrADiagnosticInBothDirections) {
  // Repeated entries make a kind more likely to be picked.
  constexpr int kKinds[] = {0, 1,  1,  1,  1,  2,  3,  4,  5,  6,  7,  8,
                            9, 10, 11, 11, 12, 13, 14, 15, 16, 17, 20, 25};
  constexpr CodePage kPages[] = {
      kCodePageUtf8, kCodePageUtf8, kCodePageUtf16Le, kCodePageUtf16Be, 17, 2028};
  const std::string samples[] = {"2002-05-15 10:11:12.5",
                                 "{t '10:11:12'}",
                                 "'-1 2:3:4.5'",
                                 "-12.5e3",
                                 "0A1b",
                                 "{01234567-89AB-CDEF-0123-456789ABCDEF}",
                                 std::string(100, '\0'),
                                 "\x01\x23\x4D"};
  std::mt19937 random(5);
  // For a string literal `std::size` counts the terminator as well, so a zero byte may be picked
  // too.
  const auto pick = [&](const auto& choices) { return choices[random() % std::size(choices)]; };
  const auto someBytes = [&](size_t fixedSize) {
    const std::string sample = pick(samples);
    std::vector<char> bytes(sample.begin(), sample.end());
    bytes.resize(fixedSize ? fixedSize : random() % 3 ? bytes.size() : random() % 50);
    // At most 15 changes, and often none, so that many samples stay close enough to valid input to
    // get past the first checks.
    for (int changes = random() % 4 * (random() % 6); changes > 0 && !bytes.empty(); --changes) {
      bytes[random() % bytes.size()] = random() % 2 ? random() : pick("0123456789.:-' ");
    }
    // Spare capacity could hide a read past the end from the sanitizer.
    bytes.shrink_to_fit();
    return bytes;
  };
  for (int round = 0; round < 150'000; ++round) {
    const SqlTypeDescription type{pick(kAllSqlTypes), random() % 45, SQLSMALLINT(random() % 50 - 8),
                                  random() % 2 == 0, pick(kPages)};
    const SQLSMALLINT cType = pick(kAllCTypes);
    const auto kind = static_cast<BaseValueKind>(pick(kKinds));
    context_.odbc2 = random() % 2;
    context_.narrowEncoding = pick(kPages);
    // The constructor may only be given pairs that `baseCanConvert` allows. A refused pair must
    // post 07006 and nothing else.
    if (!baseCanConvert(1, type.sqlType, cType)) {
      ASSERT_EQ(errors_.takeStates(), "07006");
      continue;
    }
    const std::vector<char> held = someBytes(baseKindSize(kind));
    std::vector<char> buffer(baseCTypeSize(cType) ? baseCTypeSize(cType) : random() % 45);
    SQLLEN length;
    BaseOutString output(buffer.data(), buffer.size(), &length);
    const bool converted =
        ResultConverter(context_, type, kind, cType).convert(held.data(), held.size(), output);
    // Exactly one of the two must hold: a value or an error. Warnings beside a value are fine.
    ASSERT_NE(converted, errors_.hasError()) << round;
    // Without this, leftovers of the first direction would count in the check of the second.
    errors_.clear();

    const std::vector<char> given = someBytes(baseCTypeSize(cType));
    std::vector<char> target(baseKindSize(kind) ? baseKindSize(kind) : random() % 45);
    const auto sent =
        baseConvertCToSql(context_, {cType, given.data(), given.size()}, type, kind, target);
    ASSERT_NE(sent.has_value(), errors_.hasError()) << round;
    ASSERT_LE(sent.value_or(0), target.size()) << round;
    errors_.clear();
  }
}

}  // namespace
}  // namespace odbc
