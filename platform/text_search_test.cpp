/*
 * Holds findText to the answers of the standard find on random short texts, and runs it once on a
 * long repetitive text, where comparing at each place would take about 3 million times a million
 * steps.
 */
#include "platform/text_search.h"

#include <gtest/gtest.h>

#include <random>

namespace platform {
namespace {

TEST(TextSearch, FindsWhatTheStandardLibraryFinds) {
  std::mt19937 random(1);
  const auto letters = [&](size_t most) {
    std::string text(random() % most, 'a');
    for (char& letter : text) letter += random() % 5 == 0;
    return text;
  };
  for (int i = 0; i < 20000; ++i) {
    // Parts of 0 to 29 units fall on both sides of the 16 up to which the library's own search is
    // used.
    const std::string text = letters(200), part = letters(30);
    const size_t start = random() % 70;
    ASSERT_EQ(findText(text, part, start), text.find(part, start)) << text << " " << part;
  }
}

TEST(TextSearch, TakesNoLongerForRepetitions) {
  const std::u16string text(4'000'000, u'a');
  EXPECT_EQ(findText(text, std::u16string(1'000'000, u'a') + u'b'), text.npos);
}

}  // namespace
}  // namespace platform
