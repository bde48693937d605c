/*
 * Checks reading, filling in and stepping by way of text: a literal is parsed and written again as
 * a timestamp, or becomes "refused" for anything but Conversion::Done, so that one comparison
 * covers parser, validation and output. Where the result depends on today, only the certain parts
 * are compared. The arithmetic runs under two time zones and must give the same in both.
 */
#include "engine/types/date_time.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace engine {
namespace {

std::string shown(const SqlDateTime& time) {
  ShortText buffer;
  return std::string(dateTimeToText(time, SQL_TIMESTAMP, buffer));
}

std::string read(std::string_view text) {
  SqlDateTime time;
  return parseDateTime(text, time) == Conversion::Done ? shown(time) : "refused";
}

TEST(DateTime, ReadsEveryFormOfLiteral) {
  for (const char* text : {"2024-02-29", " 2024/2/29 ", "29 Feb 2024", "Feb 29, 2024",
                           "february 29 2024", "29,FEB,2024", "12:00:00 AM 2024-02-29"})
    EXPECT_EQ(read(text), "2024-02-29 00:00:00") << text;
  EXPECT_EQ(read("2024-02-29 1:02:03 pm"), "2024-02-29 13:02:03");
  EXPECT_EQ(read("2024-02-29 13:02"), "2024-02-29 13:02:00");
  EXPECT_EQ(read("2024-02-29T13:02:03.5"), "2024-02-29 13:02:03.500");
  EXPECT_EQ(read("10:20:30,25 2024-02-29"), "2024-02-29 10:20:30.250");
  // The parser cuts the twenty nines to nine digits and the output cuts them to three; rounding
  // would carry into the seconds.
  EXPECT_EQ(read("0001-01-01 00:00:00.99999999999999999999"), "1-01-01 00:00:00.999");
  for (const char* text : {"", "2023-02-29", "1900-02-29", "2024-13-01", "10:", "24:00:00", "Ja 5",
                           "2024-02", "Feb 1,", "2024-02-29T10:00:00Z", "10:20:30.", "10:20:30+02",
                           "99999999999-01-01", "2024-02-29 x"})
    EXPECT_EQ(read(text), "refused") << text;
  SqlDateTime time;
  // 10 characters and 119 spaces make 129, one more than the limit.
  EXPECT_EQ(parseDateTime("2024-02-29" + std::string(119, ' '), time), Conversion::DateTimeTooLong);
}

TEST(DateTime, TakesWhatIsMissingFromToday) {
  // The year is read before and after parsing, so the test also holds across New Year.
  const int before = currentDateTime().year;
  SqlDateTime time;
  ASSERT_EQ(parseDateTime("Janu 5 10:20:30", time), Conversion::Done);  // 10 is no year
  EXPECT_GE(time.year, before);
  EXPECT_LE(time.year, currentDateTime().year);
  EXPECT_TRUE(shown(time).ends_with("-01-05 10:20:30"));
  EXPECT_TRUE(read("*").ends_with(" 00:00:00"));
}

TEST(DateTime, CountsAlikeInEveryTimeZone) {
  // Months count from 0, so this is 9 March, the day before the first zone's clocks go forward.
  // Adding 86,400 seconds of real time there would show 13:00.
  const SqlDateTime beforeSummerTime{.hour = 12, .day = 9, .month = 2, .year = 2024};
  const SqlDateTime old{.day = 1, .month = 2, .year = 1900};
  for (const char* zone : {"EST5EDT,M3.2.0,M11.1.0", "UTC0"}) {
    setenv("TZ", zone, true);
    tzset();
    EXPECT_EQ(shown(arithtsm(beforeSummerTime, SQL_TIMESTAMP, {.day = 1}, false)),
              "2024-03-10 12:00:00");
    EXPECT_EQ(
        shown(arithtsm(old, SQL_TIMESTAMP, {.negative = true, .fraction = 250'000'000}, false)),
        "1900-02-28 23:59:59.750");
    EXPECT_EQ(shown(arithtsm(old, SQL_TIMESTAMP, {.hour = 100'000}, true)), "1888-10-02 08:00:00");
  }
  EXPECT_FALSE(addSeconds({.day = 1, .year = 0}, -1));
  EXPECT_FALSE(addMonths({.day = 1, .month = 11, .year = 9999}, 1));
}

}  // namespace
}  // namespace engine
