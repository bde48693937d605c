/*
 * Runs one table of LIKE cases through both the narrow and the wide matcher, so that a result
 * which depends on the encoding fails in one of them. A second test checks the position reported
 * for a misused escape.
 */
#include "engine/tree/like.h"

#include <gtest/gtest.h>

#include "platform/text.h"

namespace engine {
namespace {

TEST(Like, MatchesAlikeInBothWidths) {
  struct Case {
    const char *pattern, *subject;
    bool matches;
    unsigned flags = 0;
  };
  // Rows aim at boundaries: in "ab%b_" against "abc" the one b can't serve both sides of the %,
  // and "%__" must refuse a single 😀, though it takes four UTF-8 bytes or two UTF-16 units.
  const Case cases[] = {{"", "", true},
                        {"", "a", false},
                        {"%%%", "", true},
                        {"abc%", "abcdef", true},
                        {"%def", "abcdef", true},
                        {"%bc%", "abcdef", true},
                        {"%bc", "abcd", false},
                        {"a_c", "abc", true},
                        {"a_c", "abbc", false},
                        {"a_c", "ac", false},
                        {"a%a", "a", false},
                        {"ab%b_", "abc", false},
                        {"%a_b%b", "aaabb", true},
                        {"%_%_", "a", false},
                        {"a\\%b", "a%b", true},
                        {"a\\%b", "axb", false},
                        {"\\\\\\_", "\\_", true},
                        {"_", "é", true},
                        {"__", "é", false},
                        {"%_😀_", "aé😀😀", true},
                        {"%__", "😀", false},
                        {"ABC", "abc", false},
                        {"%ÉB%", "aébc", true, kLikeIgnoreCase},
                        {"Σ", "ς", true, kLikeIgnoreCase},
                        {"abc", "abc   ", false},
                        {"%c", "abc   ", true, kLikeIgnoreTrailingBlanks},
                        {"", "  ", true, kLikeIgnoreTrailingBlanks}};
  for (const auto& [pattern, subject, matches, flags] : cases) {
    // Names the row in a failure, since all rows share the same two checks.
    SCOPED_TRACE(std::string(subject) + " LIKE " + pattern);
    EXPECT_EQ(matchesLike(pattern, '\\', subject, flags), matches);
    EXPECT_EQ(matchesLikeWide(platform::toUtf16(pattern), '\\', platform::toUtf16(subject), flags),
              matches);
  }
}

TEST(Like, FindsAMisusedEscape) {
  EXPECT_EQ(findBadLikeEscape("a\\xb", '\\'), 2u);
  // The pairs !! and !% are valid; the last ! has nothing after it, so the result is the text's
  // length, 5.
  EXPECT_EQ(findBadLikeEscapeWide(u"!!!%!", '!'), 5u);
  // The first two backslashes form a pair, so x follows no open escape.
  EXPECT_EQ(findBadLikeEscape("\\\\x\\_", '\\'), std::string::npos);
  EXPECT_EQ(findBadLikeEscape("a\\x", 0), std::string::npos);
}

}  // namespace
}  // namespace engine
