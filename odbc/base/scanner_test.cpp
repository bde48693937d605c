// The scanner. Its twins must agree, so every case runs on both.
#include "odbc/base/scanner.h"

#include <gtest/gtest.h>

#include "platform/text.h"

namespace odbc {
namespace {

// Each token as text:kind, with "op" for the kind of an operator.
template <class Setup>
std::string tokensOf(std::string_view text, Setup setup, ScanMode mode = ScanMode::kOrdinary) {
  const std::u16string wideText = platform::toUtf16(text);
  KvScanner narrow(text);
  KvScannerW wide(wideText);
  setup(narrow);
  setup(wide);
  std::string listed;
  for (;;) {
    const KvToken found = narrow.nextToken(mode);
    // Positions are not compared, as they count bytes in one scanner and UTF-16 units in the
    // other.
    const KvTokenW twin = wide.nextToken(mode);
    EXPECT_EQ(found.kind, twin.kind);
    EXPECT_EQ(found.text, platform::toUtf8(twin.text));
    if (found.kind == token::kEnd) return listed;
    // Operator kinds are character codes, and the printable ones lie above the named kinds: "<>"
    // is 60 * 256 + 62 = 15422.
    listed += (listed.empty() ? "" : " ") + std::string(found.text) + ":" +
              (found.kind > token::kOuterJoinMarker ? "op" : std::to_string(found.kind));
  }
}

TEST(Scanner, KnowsEveryKindOfToken) {
  const auto plain = [](auto&) {};
  // "1.2" ends at its second point; ".3" has kind 9 because it also ends the text.
  EXPECT_EQ(tokensOf("größe.\U00010400_1 1.2.3", plain), "größe:2 .:op \U00010400_1:2 1.2:5 .3:9");
  EXPECT_EQ(tokensOf("'it''s'<>=*a (+)~ `x", plain), "'it''s':3 <>:op =*:op a:2 (+):12 ~:10 `x:4");
  EXPECT_EQ(tokensOf("a.b=c,#t$", plain, ScanMode::kRuns), "a.b=c:6 ,:op #t$:6");
  EXPECT_EQ(tokensOf("#t$1+2", plain, ScanMode::kNames), "#t$1:7 +:op 2:5");
}

TEST(Scanner, FollowsItsSettings) {
  // The quoted ")" does not close the group, and the inner pair is counted.
  EXPECT_EQ(tokensOf("(a ')' (b)) {c", [](auto& s) { s.parenthesisGroups = s.braceGroups = true; }),
            "(a ')' (b)):3 {c:4");
  EXPECT_EQ(
      tokensOf("[a b]1.5",
               [](auto& s) { s.groupOpen = '[', s.groupClose = ']', s.decimalNumbers = false; }),
      "[a b]:3 1:5 .:op 5:5");
  EXPECT_EQ(tokensOf("a--b\n/*/ c*/d/*", [](auto& s) { s.commentTokens = true; }),
            "a:2 --b:11 /*/ c*/:11 d:2 /*:11");
  EXPECT_EQ(tokensOf(
                "/* x */SELECT", [](auto& s) { s.skipComments = true; }, ScanMode::kNames),
            "SELECT:2");
  EXPECT_EQ(tokensOf("a b=1;c", [](auto& s) { s.delimiters += ';'; }), "a b=1:2 ;:op c:2");
}

TEST(Scanner, OnlyTheOpeningQuoteClosesAValue) {
  KvScannerW scanner(u"  a b ;'x\";y';;z");
  for (const auto* expected : {u"a b", u"'x\";y'", u"", u"z"}) {
    EXPECT_EQ(scanner.nextValue(u';').text, expected);
    // Reads the stop character that nextValue left; without this the next value would be empty.
    scanner.nextToken();
  }
  EXPECT_EQ(scanner.nextValue(u';').kind, token::kEnd);
}

TEST(Scanner, MatchesPhrasesAndReplacesThem) {
  std::u16string text = u"for  Update of x";
  KvScannerW scanner = KvScannerW::editing(text);
  KvTokenW first = scanner.nextToken();
  // The first phrase fails after FOR, and must leave the token and the position as they were for
  // the second to match.
  ASSERT_TRUE(scanner.matchAnyPhrase(first, {u"FOR READ ONLY", u"FOR UPDATE"}));
  EXPECT_EQ(first.text, u"for  Update");
  scanner.replaceToken(first, u"WITH A LOCK FOR A CHANGE");
  // The replacement is 24 units for 11, so the position must move by 13 to stay before "of".
  EXPECT_EQ(scanner.nextToken().text, u"of");
  EXPECT_EQ(text, u"WITH A LOCK FOR A CHANGE of x");
}

}  // namespace
}  // namespace odbc
