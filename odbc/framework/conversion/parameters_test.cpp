// Parameters in every SQL type, and the rules of which types may meet.
#include "odbc/framework/conversion/parameters.h"

#include <gtest/gtest.h>

#include "odbc/framework/conversion/test_values.h"
#include "odbc/framework/conversion/transcoding.h"

namespace odbc {
namespace {

using enum BaseValueKind;

// Table-driven checks of the conversions. A `Given` holds a C type and the raw bytes of an
// application's value, and a `Case` adds the SQL type, the driver's kind and the outcome as a
// printed string. `check` runs every case twice through `send`, first as ODBC 3 and then as ODBC
// 2, and compares the string that `send` makes of the target bytes and the captured diagnostics.
// The last two tests don't use these tables: one counts the allowed pairs of types, the other
// looks at the bytes that transcoding leaves in a small buffer.
struct Given {
  SQLSMALLINT cType;
  std::string bytes;
};
Given text(std::string value) { return {SQL_C_CHAR, value}; }
Given real(double value) { return {SQL_C_DOUBLE, raw(value)}; }
// The month is fixed at February 2001, which has 28 days, so a `day` of 29 makes an invalid date.
// The fraction counts billionths of a second.
Given moment(SQLUSMALLINT day, SQLUSMALLINT hour, uint32_t fraction) {
  return {SQL_C_TYPE_TIMESTAMP, raw(SQL_TIMESTAMP_STRUCT{2001, 2, day, hour, 0, 0, fraction})};
}
// SQL_TRUE is the sign field and means negative, which is why the literals expected from these
// values carry a minus.
Given interval(SQLSMALLINT cType, SQL_DAY_SECOND_STRUCT fields) {
  SQL_INTERVAL_STRUCT value{static_cast<SQLINTERVAL>(baseIntervalCode(cType)), SQL_TRUE};
  value.intval.day_second = fields;
  return {cType, raw(value)};
}

// What is sent under ODBC 3 and, where that differs, under ODBC 2: "value states", or the error's
// state.
struct Case {
  Given given;
  SqlTypeDescription type;
  BaseValueKind kind;
  std::string expected;
  // Takes its default from the member above, so it has to stay declared after `expected`. A case
  // without this string claims that both versions behave alike.
  std::string expectedOdbc2 = expected;
  // Bytes in the target. A case lowers it only to force a cut by the buffer, not by the column
  // size.
  size_t capacity = 200;
};

// A success gives the printed value, followed by a blank and the states of its warnings, if there
// are any. A failure gives the states alone, so "22003" is an error while "1 01S07" is a value
// with a warning.
std::string send(const Case& each, bool odbc2) {
  // Must exist before the conversion runs, to catch what that posts.
  CapturedErrors errors;
  std::vector<char> target(each.capacity);
  const CValue value{each.given.cType, each.given.bytes.data(), each.given.bytes.size()};
  const auto length = baseConvertCToSql({odbc2}, value, each.type, each.kind, target);
  const std::string states = errors.takeStates();
  return length ? shown(each.kind, {target.data(), *length}) + (states.empty() ? "" : " " + states)
                : states;
}

void check(std::initializer_list<Case> cases) {
  int number = 0;
  for (const Case& each : cases) {
    // Names a failing case by its place in the list, counted from 1.
    SCOPED_TRACE(++number);
    EXPECT_EQ(send(each, false), each.expected);
    EXPECT_EQ(send(each, true), each.expectedOdbc2);
  }
}

TEST(Parameters, NumbersPassThroughTheirSqlType) {
  // Sign 0 is negative, and the magnitude has its lowest byte first: 0x3039 is 12345, which with
  // scale 2 makes -123.45.
  const Given numeric{SQL_C_NUMERIC, raw(SQL_NUMERIC_STRUCT{5, 2, 0, {0x39, 0x30}})};
  // Lost fractions depend on the source: the text 1.5 is refused by ODBC 3 for an INTEGER, but the
  // double 1.5 becomes 1 silently. Noise in the last digits is rounded away, so 19.99 * 100 gives
  // 1999. A packed DECIMAL(6,3) has 6 / 2 + 1 = 4 bytes, hence 0123450D for -123.45. DECIMAL(4,2)
  // refuses the same number by its precision, although its three bytes have room for five digits.
  // A negative zero is sent with the plus sign C.
  check(
      {{text("70000"), {SQL_SMALLINT}, kSInt32, "22003"},
       {text("200"), {SQL_TINYINT, 3, 0, true}, kSInt16, "200"},
       {text("1.5"), {SQL_INTEGER}, kSInt32, "22001", "1 01S07"},
       {real(1.5), {SQL_INTEGER}, kSInt32, "1", "1 01S07"},
       {real(19.99 * 100), {SQL_INTEGER}, kSInt32, "1999"},
       {text("-98.9999999999995"), {SQL_INTEGER}, kSInt32, "-99"},
       {text("4920.00000032131"), {SQL_INTEGER}, kSInt32, "4920"},
       {real(.5), {SQL_BIT}, kSInt8, "22001", "0 01S07"},
       {text("12"), {SQL_DECIMAL, 2, 2}, kDigitRecord, ".12e2"},
       {real(3.25), {SQL_DECIMAL, 1}, kDigitRecord, ".325e1"},
       {real(.1 + .2), {SQL_DECIMAL, 20, 18}, kDigitRecord, ".3e0"},
       {real(4539578763621486), {SQL_DECIMAL, 20}, kDigitRecord, ".4539578763621486e16"},
       {{SQL_C_FLOAT, raw(16777215.f)}, {SQL_CHAR, 8}, kChar, "16777215"},
       {numeric, {SQL_DECIMAL, 5, 1}, kDigitRecord, "-.1235e3", "-.1235e3 01S07"},
       {numeric, {SQL_DECIMAL, 6, 3}, kPackedDecimal, "0123450D"},
       {numeric, {SQL_DECIMAL, 90, 4}, kChar, "-123.4500"},
       {numeric, {SQL_DECIMAL, 4, 2}, kPackedDecimal, "22003"},
       {text("1.239"), {SQL_DECIMAL, 3, 2}, kPackedDecimal, "22001", "124C 01S07"},
       {text("-0"), {SQL_DECIMAL, 2, 2}, kPackedDecimal, "000C"},
       {{SQL_C_SBIGINT, raw(INT64_MIN)}, {SQL_BIGINT, 19}, kPackedDecimal, "9223372036854775808D"},
       {real(1e-30), {SQL_DOUBLE}, kChar, "1E-30"},
       {real(1.0 / 3), {SQL_REAL}, kDigitRecord, ".3333333e0"},
       {{SQL_C_BINARY, "\1\2\3"}, {SQL_INTEGER}, kSInt32, "22003"},
       {{SQL_C_BINARY, "\x01\x23\x4D"}, {SQL_DECIMAL, 5, 2}, kChar, "-12.34"}});
}

TEST(Parameters, TextAndBinaryData) {
  // Names UTF-16 as the driver's encoding. The case with a plain `{SQL_WVARCHAR, 2}` expects UTF-8
  // instead, so there the UTF-16 bytes of the binary value have to be transcoded.
  const SqlTypeDescription wideType{SQL_WVARCHAR, 50, 0, false, kCodePageUtf16Le};
  // Only the first of the last eight bytes is set, which gives the group 0400 in the text form.
  const Given guid{SQL_C_GUID, raw(SQLGUID{1, 2, 3, {4}})};
  // In the first case é takes two bytes, so the text needs 7 and the target has 6; the cut falls
  // before é and leaves five. Too many bytes are treated differently by source: three bytes
  // written as hexadecimal digits are refused for VARBINARY(2) by both versions, but as
  // SQL_C_BINARY they are cut with a warning under ODBC 2.
  check(
      {{text("abcdeé"), {SQL_VARCHAR, 10}, kChar, "22001", "abcde 01004", 6},
       {{SQL_C_WCHAR, wide(u"é\U0001F600")}, {SQL_VARCHAR, 10}, kChar, "é\U0001F600"},
       {{SQL_C_SLONG, raw(-12)}, wideType, kChar, wide(u"-12")},
       {{SQL_C_SLONG, raw(-12)}, {SQL_CHAR, 2}, kChar, "22001", "22003"},
       {real(12.25), {SQL_CHAR, 4}, kChar, "22001", "12.2 01S07"},
       {guid, {SQL_CHAR, 38}, kChar, "{00000001-0002-0003-0400-000000000000}"},
       {text("{00000001-0002-0003-0400-000000000000}"), {SQL_GUID}, kGuid, hexadecimal(guid.bytes)},
       {text("0a1B"), {SQL_VARBINARY, 2}, kBinary, "0A1B"},
       {{SQL_C_WCHAR, wide(u"0a1B")}, {SQL_VARBINARY, 2}, kChar, "0A1B"},
       {text("0a1B2c"), {SQL_VARBINARY, 2}, kBinary, "22001"},
       {text("0G"), {SQL_VARBINARY, 2}, kBinary, "22018"},
       {{SQL_C_BINARY, "abc"}, {SQL_VARBINARY, 2}, kBinary, "22001", "6162 01004"},
       {{SQL_C_BINARY, wide(u"aé")}, {SQL_WVARCHAR, 2}, kChar, "aé"},
       {{SQL_C_BINARY, wide(u"aé")}, wideType, kChar, wide(u"aé")}});
}

TEST(Parameters, DatesTimesAndIntervals) {
  // An invalid date inside a timestamp is 22007 even for a text column, where an invalid
  // SQL_C_TYPE_DATE is 22008. VARCHAR(21) has room for one digit of the fraction, so five
  // billionths are lost there. For an interval sent as text, the column size sets the leading
  // precision: 14 places less 1 blank, 8 for the time and 2 for the fraction leave DAY(3). The 61
  // minutes become 1:1 when the column is HOUR TO MINUTE.
  check({{{SQL_C_TYPE_DATE, raw(SQL_DATE_STRUCT{2001, 2, 29})},
          {SQL_TYPE_DATE},
          kDate,
          "22007",
          "22008"},
         {{SQL_C_TYPE_DATE, raw(SQL_DATE_STRUCT{2001, 2, 29})}, {SQL_VARCHAR, 20}, kChar, "22008"},
         {moment(29, 0, 0), {SQL_VARCHAR, 30}, kChar, "22007"},
         {moment(1, 24, 0), {SQL_TYPE_TIMESTAMP}, kTimestamp, "22007", "22008"},
         {moment(1, 1, 0), {SQL_TYPE_DATE}, kDate, "22008", "2001,2,1 01S07"},
         {moment(1, 1, 0), {SQL_VARCHAR, 20}, kChar, "2001-02-01 01:00:00"},
         {moment(1, 1, 5), {SQL_VARCHAR, 21}, kChar, "22001", "2001-02-01 01:00:00.0 01S07"},
         {moment(1, 12, 0), {SQL_TYPE_TIMESTAMP}, kDouble, "2451942.5"},
         {moment(1, 1, 5), {SQL_TYPE_TIME}, kTimeWithFraction, "1,0,0,5"},
         {text("{ts '2002-05-15 10:11:12'}"), {SQL_TYPE_TIME}, kTime, "10,11,12"},
         {{SQL_C_WCHAR, wide(u"{ts '2002-05-15 10:11:12'}")}, {SQL_TYPE_DATE}, kChar, "2002-05-15"},
         {text("2002-05-15 10:11:12.5"), {SQL_TYPE_DATE}, kDate, "22003", "2002,5,15 01S07"},
         {text("2002-05-15 10:11:2"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "2002,5,15,10,11,2,0"},
         {text("20021101120000"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "22018", "22008"},
         {text("2002-05-15 101112"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "22018", "22008"},
         {text("2002-05-15T10:11+02:00"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "22018", "22008"},
         {text("2002-05-15T10:11:12-0800"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "22018", "22008"},
         {text("2002-05-15+02:00"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "22018", "22008"},
         {text("2002-05-15-10.11.12"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "2002,5,15,10,11,12,0"},
         {text("2002-05-15-10:11:12"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "2002,5,15,10,11,12,0"},
         {text("2002-05-15 10-11-12"), {SQL_TYPE_TIMESTAMP}, kTimestamp, "2002,5,15,10,11,12,0"},
         {text("2002-05-15 10:11:12+0000"), {SQL_TYPE_DATE}, kDate, "22003", "2002,5,15 01S07"},
         {text("1709208309"), {SQL_TYPE_DATE}, kDate, "22018", "22008"},
         {interval(SQL_C_INTERVAL_DAY_TO_SECOND, {3, 4, 5, 6, 500'000'000}),
          {SQL_CHAR, 14, 1},
          kChar,
          "INTERVAL '-3 4:5:6.5' DAY(3) TO SECOND(1)"},
         {interval(SQL_C_INTERVAL_SECOND, {0, 0, 0, 6, 550'000'000}),
          {SQL_WCHAR, 4, 2},
          kChar,
          "INTERVAL '-6.55' SECOND(4,2)"},
         {interval(SQL_C_INTERVAL_SECOND, {0, 0, 0, 6, 550'000'000}),
          {SQL_CHAR, 4, 1},
          kChar,
          "22015"},
         {interval(SQL_C_INTERVAL_MINUTE, {0, 0, 61}),
          {SQL_INTERVAL_HOUR_TO_MINUTE, 5},
          kChar,
          "INTERVAL '-1:1' HOUR(2) TO MINUTE"},
         {interval(SQL_C_INTERVAL_HOUR, {0, 123}), {SQL_INTERVAL_HOUR, 2}, kChar, "22015"},
         {interval(SQL_C_INTERVAL_HOUR, {0, 123}), {SQL_INTEGER}, kSInt32, "-123"},
         {text("INTERVAL '3-4' YEAR TO MONTH"), {SQL_INTERVAL_YEAR_TO_MONTH}, kChar, "3-4"}});
}

TEST(TypeRules, AllowWhatOdbcAllows) {
  CapturedErrors errors;
  // How many of the 35 C types go with each SQL type, in the order of kAllSqlTypes.
  std::string counts;
  for (const SQLSMALLINT sqlType : kAllSqlTypes) {
    int allowed = 0;
    for (const SQLSMALLINT cType : kAllCTypes) {
      // The two functions take the types in opposite order, but must agree on each pair.
      EXPECT_EQ(baseCanConvert(1, sqlType, cType), baseCanConvertParameter(1, cType, sqlType));
      allowed += baseCanConvert(1, sqlType, cType);
    }
    counts += std::to_string(allowed) + " ";
  }
  // A changed rule shows up here as a changed count. The position in the string tells the SQL
  // type, so a reordering of kAllSqlTypes changes the string too.
  EXPECT_EQ(counts,
            "35 35 35 35 35 35 3 3 3 18 24 24 24 24 24 24 18 18 18 5 5 6 4 "
            "18 18 25 25 25 25 6 13 13 13 13 13 13 ");
  // Drops what the refusals in the loops have posted, so that only the message of the next call is
  // compared.
  errors.clear();
  EXPECT_FALSE(baseCanConvert(2, SQL_TYPE_DATE, SQL_C_TYPE_TIME));
  EXPECT_EQ(errors.takeTexts(),
            "Unable to convert column 2.  Cannot convert from SQL type 91 to C type 92.");
}

TEST(Transcoding, TerminatesAfterAWholeCharacterAndKnowsTheFullLength) {
  const auto transcode = [](CodePage from, std::string_view source, CodePage to, size_t capacity) {
    // Prefilled with '?', which prints as 3F, so that bytes the call has left alone can be told
    // from those it wrote.
    std::string target(capacity, '?');
    const Transcoded done = baseTranscodeText(from, source, to, target, true, nullptr).value();
    return hexadecimal(target) + printed(" %zu%s", done.length, done.truncated ? " cut" : "");
  };
  // Six bytes hold two characters and the two-byte terminator. The length answered is still that
  // of all three characters, without a terminator.
  EXPECT_EQ(transcode(2252, "abc", kCodePageUtf16Le, 6), "610062000000 6 cut");
  // One byte goes to the terminator, and the two-byte é doesn't fit into what is left after "a".
  // It is dropped whole, and the third byte stays untouched.
  EXPECT_EQ(transcode(kCodePageUtf8, "aé", kCodePageUtf8, 3), "61003F 3 cut");
  // The second character is a surrogate pair of four bytes. After "a" and with the terminator
  // reserved only two are free, so neither half is written.
  EXPECT_EQ(transcode(kCodePageUtf16Le, wide(u"a\U0001F600"), kCodePageUtf16Be, 6),
            "006100003F3F 6 cut");
  // A single byte can't hold a UTF-16 terminator. It is zeroed, and even an empty text counts as
  // cut.
  EXPECT_EQ(transcode(kCodePageUtf8, "", kCodePageUtf16Le, 1), "00 0 cut");
  EXPECT_EQ(transcode(2091, "\xC1", kCodePageUtf16Le, 4), "41000000 2");
}

}  // namespace
}  // namespace odbc
