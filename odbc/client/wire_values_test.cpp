#include "odbc/client/wire_values.h"

#include <gtest/gtest.h>

#include "odbc/framework/conversion/digits.h"

namespace odbc::client {
namespace {

using namespace std::string_view_literals;

TEST(WireValues, DecimalsTravelWithoutZerosAtEitherEnd) {
  const struct {
    const char* text;
    std::string_view wire;
    std::optional<int64_t> integer;
  } cases[] = {{"123.40", "\x04\x01\x01\x23\x4C"sv},
               {"-100", "\x01\xFE\x1D"sv, -100},
               {"-0.000", "\x01\x00\x0C"sv, 0},
               {".005", "\x01\x03\x5C"sv},
               {"1E19", "\x01\xED\x1C"sv}};
  for (const auto& [text, wire, integer] : cases) {
    BaseDigitRecord number, back;
    char bytes[kLongestDecimal];
    ASSERT_TRUE(parseNumberText(text, number) && wireToDigits(wire, back));
    EXPECT_EQ(std::string_view(bytes, digitsToWire(number, bytes)), wire) << text;
    EXPECT_EQ(std::string_view(bytes, digitsToWire(back, bytes)), wire) << text;
    EXPECT_EQ(wireToInteger(wire), integer) << text;
  }
  BaseDigitRecord number;
  char bytes[kLongestDecimal];
  ASSERT_TRUE(parseNumberText("2.00", number));
  EXPECT_EQ(std::string_view(bytes, digitsToWire(number, bytes, /*places=*/2)),
            "\x03\x02\x20\x0C"sv);
  EXPECT_FALSE(wireToDigits(std::string("\x63\x00", 2) + std::string(49, '\x11') + '\x1C', number));
}

TEST(WireValues, ASurrogatePairMayComeAsSixBytes) {
  EXPECT_EQ(utf8ToUtf16("é\xED\xA0\xBD\xED\xB8\x80€😀한"), u"é😀€😀한");
  EXPECT_EQ(utf8ToUtf16("\xED\xA0\xBD").find_first_not_of(u'\uFFFD'), std::u16string::npos);
}

}  // namespace
}  // namespace odbc::client
