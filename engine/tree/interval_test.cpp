/*
 * Runs validateIntervalLiteral on short texts and compares one string for each: all the fields
 * when the text is valid, or the name of the field where reading stopped.
 */
#include "engine/tree/interval.h"

#include <gtest/gtest.h>

#include "engine/base/format.h"

namespace engine {
namespace {

using enum IntervalField;

std::string read(std::string_view text, IntervalField leading, IntervalField trailing = None) {
  SqlInterval i{.leading = leading, .trailing = trailing, .text = text};
  const IntervalField missing = validateIntervalLiteral(i);
  if (missing != None) return intervalFieldName(missing);
  return formatted("%s%d-%d %d %d:%d:%d.%d", i.negative ? "-" : "", i.year, i.month, i.day, i.hour,
                   i.minute, i.second, i.fraction);
}

TEST(Interval, KeepsSignFractionAndLargeFields) {
  EXPECT_EQ(read("5-3", Year, Month), "5-3 0 0:0:0.0");
  EXPECT_EQ(read("-5", Year), "-5-0 0 0:0:0.0");
  EXPECT_EQ(read("1 2:3:4.5", Day, Second), "0-0 1 2:3:4.500000000");
  // The ninth digit counts one nanosecond and the tenth is dropped; the fraction is printed
  // without leading zeros.
  EXPECT_EQ(read("100000.0000000019", Second), "0-0 0 0:0:100000.1");
  EXPECT_EQ(read("0", Hour), "0-0 0 0:0:0.0");
}

TEST(Interval, NamesTheFieldThatIsWrong) {
  EXPECT_EQ(read("5", Year, Month), "Month");
  EXPECT_EQ(read("x", Day), "Day");
  // No colon follows the 2, so Hour is read and nothing is left for Minute.
  EXPECT_EQ(read("1 2", Day, Minute), "Minute");
  EXPECT_EQ(read("99999999999", Hour), "Hour");
}

}  // namespace
}  // namespace engine
