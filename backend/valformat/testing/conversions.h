// Conversions for tests, with formats written as users do: "F8.2".
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "valformat/valformat.h"

namespace valformat {

// Wraps the pointer-based OBOCV and OBICV so that a test can state a conversion in one row. A text
// such as "F8.2" becomes a NamedFormat, write or read passes its parts on, and the result and
// error code come back together as an Outcome. expectWritten and expectRead compare these with the
// rows of a table. The settings belong to the process, so the fixture sets them anew before each
// test.
struct NamedFormat {
  NamedFormat(int64_t type, int64_t width, int64_t decimals)
      : type(type), width(width), decimals(decimals) {}
  // Type 40 is called "SMALL" here, since its own name ends in digits.
  NamedFormat(const char* text) {
    // The name ends at the first digit: "F8.2" gives "F" and leaves "8.2" for sscanf.
    const std::string_view name(text, std::strcspn(text, "0123456789"));
    // Type names are compared padded with spaces to eight characters, so a name here may have no
    // more than eight. An unknown one leaves the type 0.
    for (int each = FMT_A; each < FMT_END; ++each)
      if (FormatTypeName(each) == std::string(name).append(8 - name.size(), ' ')) type = each;
    if (name == "SMALL") type = FMT_UNUSED40;
    // Without a point, as in "A8", decimals keeps its 0.
    std::sscanf(text + name.size(), "%ld.%ld", &width, &decimals);
  }

  int64_t type = 0, width = 0, decimals = 0;
};

template <typename Value>
struct Outcome {
  bool operator==(const Outcome&) const = default;
  friend void PrintTo(const Outcome& outcome, std::ostream* out) {
    *out << testing::PrintToString(outcome.value) << ", error " << outcome.error;
  }

  Value value;
  int64_t error = IOCV_OK;
};
using Text = Outcome<std::string>;
using Number = Outcome<double>;

// The field holds "?" before.
inline Text write(const void* cells, NamedFormat format) {
  // The string is the output buffer, so it needs its full width before the call; a "?" left over
  // shows a position that was not written.
  Text text{std::string(format.width, '?')};
  OBOCV(cells, &format.type, &format.width, &format.decimals, text.value.data(), &text.error,
        &format.width);
  return text;
}
inline Text write(double value, NamedFormat format) { return write(&value, format); }

// The width is the text's.
inline Number read(std::string_view text, NamedFormat format) {
  // A result of 42 shows that OBICV left the value alone.
  Number number{42};
  format.width = std::ssize(text);
  OBICV(text.data(), &format.type, &format.width, &format.decimals, &number.value, &number.error,
        &format.width);
  return number;
}

struct Writing {
  const char* format;
  double value;
  std::string text;
  int64_t error = IOCV_OK;
};

inline void expectWritten(std::initializer_list<Writing> cases) {
  for (const Writing& each : cases)
    EXPECT_EQ(write(each.value, each.format), (Text{each.text, each.error}))
        << each.format << " of " << each.value;
}

struct ReadingCase {
  const char* format;
  std::string text;
  double value;
  int64_t error = IOCV_OK;
};

inline void expectRead(std::initializer_list<ReadingCase> cases) {
  for (const ReadingCase& each : cases)
    EXPECT_EQ(read(each.text, each.format), (Number{each.value, each.error}))
        << each.format << " of \"" << each.text << '"';
}

constexpr double date(long year, long month, long day, double seconds = 0) {
  // DayNumber takes the day first, the reverse of the order here.
  return double(DayNumber(day, month, year)) * kSecondsPerDay + seconds;
}

inline void setBaseYear(int32_t year) {
  // For this code IOCVSET reads the year from the second element.
  const int32_t code = IOCV_SET_BASE_YEAR, block[] = {1, year};
  IOCVSET(&code, block);
}

// Each test starts with the settings of an American user.
class Conversions : public testing::Test {
 protected:
  Conversions() {
    // Comes before SETIOCVLOCALE, which looks the locale up again.
    setenv("LC_ALL", "en_US.UTF-8", true);
    SETIOCVLOCALE();
    IOCVSETLEADZEROOFF();
    setBaseYear(1900);
    for (int index = 0; index < currencyFormat::getMaxCustomCurrencies(); ++index)
      IocvSetCCFormat(index, "");
  }
};

}  // namespace valformat
