// The translator, in each of its code sets.
#include "svclayer/service/bridge/translator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/text.h"

namespace svclayer {
namespace {

using enum StatementKind;
using testing::ElementsAre;

// The bytes are in the machine's own order, so passing them as "UTF-16LE" presumes a little-endian
// machine.
std::string wideBytes(std::string_view text) {
  const std::u16string wide = platform::toUtf16(text);
  return {reinterpret_cast<const char*>(wide.data()), wide.size() * 2};
}

TEST(Translator, RewritesAndDescribesAStatement) {
  // Options stay 0, so a text gives one description even when it holds two statements: the last
  // case adds up its markers, 1 + 1 = 2, and loses both its kind and its FOR UPDATE offset. In
  // "SELECT a FOR" the blank before FOR stands at 8, behind six letters, a blank and the "a".
  const struct {
    std::string input, output;  // an empty output is the input
    StatementKind kind;
    // Counted in characters, which equal bytes in the single-byte and UTF-8 runs because the
    // inputs are ASCII.
    uint32_t markers = 0, forUpdate = 0;
  } cases[] = {
      {"  select  a\r\n FROM t WHERE b = 'x  ''?'' ;'  ", " select a FROM t WHERE b = 'x  ''?'' ;'",
       kSelect},
      {"INSERT INTO \"a  b\" VALUES (?, ?);", "", kInsert, 2},
      {"SELECT [it's  one], v[1] FROM t FOR UPDATE OF a", "", kSelect, 0, 31},
      {"SELECT a FOR /* now */ UPDATE", "", kSelect, 0, 8},
      {"SELECT a_FOR UPDATE", "", kSelect},
      {"UPDATE t SET d = --(* VENDOR(Microsoft), product(odbc) d '2001-02-03' *)--",
       "UPDATE t SET d = { d '2001-02-03'}", kUpdate},
      {"--(*vendor(microsoft),product(odbc) call p(?)*)--", "{ call p(?)}", kEscape, 1},
      {"{?= call p}", "", kEscape, 1},
      {"DELETE FROM t -- don't ? ;\n  WHERE a = 1", "DELETE FROM t -- don't ? ;\n WHERE a = 1",
       kDelete},
      {"/* SELECT  ' */ DROP /**/ view v; -- done", "", kDropView},
      {"SELECT COUNT(*)-- FOR UPDATE\nFROM t", "", kSelect},
      {"create unique index i on t (a)", "", kCreateIndex},
      {"CREATE USER u", "", kOther},
      {"selection", "", kOther},
      {"SELECT ? FOR UPDATE; SELECT ?", "", kOther, 2},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.input);
    const std::string& expected = each.output.empty() ? each.input : each.output;
    for (CodeSet codeSet : {CodeSet::kSingleByte, CodeSet::kUtf8, CodeSet::kNamed}) {
      const bool isWide = codeSet == CodeSet::kNamed;
      // The page name goes along in each run, but is read only for kNamed.
      const LRXLT_Output output =
          LRXLT_Translate({isWide ? wideBytes(each.input) : each.input, codeSet, "UTF-16LE"});
      EXPECT_EQ(output.text, isWide ? wideBytes(expected) : expected);
      // UTF-16 doubles the offset, so 8 becomes 16, while 0 still means none. The length is left
      // open here and checked in the next test.
      EXPECT_THAT(output.descriptions,
                  ElementsAre(testing::FieldsAre(each.kind, 0, testing::_, each.markers,
                                                 each.forUpdate << isWide)));
    }
  }
}

TEST(Translator, OffsetsAreBytesOfTheInputsCodePage) {
  // Page 932 reads \x93\xfa as one character, so the blank before FOR is unit 8 of the decoded
  // text but byte 9 of the input.
  const std::string text = "SELECT \x93\xfa FOR UPDATE; DELETE ?";
  const LRXLT_Output each = LRXLT_Translate({text, CodeSet::kNamed, "932", kDescribeEachStatement});
  EXPECT_EQ(each.text, text);
  // The first statement leaves out its semicolon, byte 20. The second starts behind it at 21, with
  // its leading blank, and runs 9 bytes to the end at 30.
  EXPECT_THAT(each.descriptions, ElementsAre(LRXLT_StmtDesc{kSelect, 0, 20, 0, 9},
                                             LRXLT_StmtDesc{kDelete, 21, 9, 1, 0}));
  // The semicolon is now an ordinary token, so the SELECT takes in all 30 bytes and the marker
  // behind it.
  EXPECT_THAT(LRXLT_Translate({text, CodeSet::kNamed, "932", kSemicolonEndsNothing}).descriptions,
              ElementsAre(LRXLT_StmtDesc{kSelect, 0, 30, 1, 9}));
  // Bytes from 0x80 up count as letters in UTF-8, which makes this one longer word and not SELECT.
  EXPECT_EQ(LRXLT_Translate({"SELECTé", CodeSet::kUtf8}).descriptions.at(0).kind, kOther);
}

TEST(Translator, SaysWhyItFails) {
  // The doubled quote ends the token 'it' and begins another, 's, which finds no closing quote.
  EXPECT_EQ(LRXLT_Translate({"SELECT 'it''s", CodeSet::kUtf8}).code,
            TranslatorCode::kUnexpectedEnd);
  EXPECT_EQ(LRXLT_Translate({"--(*vendor(acme),product(odbc) d *)--", CodeSet::kUtf8}).code,
            TranslatorCode::kIncompleteEscape);
  EXPECT_EQ(LRXLT_Translate({"x", CodeSet::kNamed, "no such page"}).code,
            TranslatorCode::kNoScanner);
  // No case of the switch matches 3, so the return behind it answers.
  EXPECT_EQ(LRXLT_Translate({"x", CodeSet(3)}).code, TranslatorCode::kNoScanner);
}

TEST(Translator, EndsAWordWhereTheEngineDoes) {
  // If a word ended before any of these signs, SELECT would stand alone and the kind would be
  // kSelect. The last letter is a surrogate pair, and each half counts as a letter.
  for (const std::u16string_view text :
       {u"SELECT~(5)", u"SELECT%(5)", u"SELECT^a", u"SELECT&", u"SELECT𝐀(5)"}) {
    const LRXLT_Output output = LRXLT_Translate(
        {{reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)},
         CodeSet::kNamed,
         "UTF-16LE"});
    EXPECT_EQ(output.descriptions.at(0).kind, StatementKind::kOther);
  }
}

}  // namespace
}  // namespace svclayer
