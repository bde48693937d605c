// Keyword=value lists.
#include "odbc/base/value_parser.h"

#include <gmock/gmock.h>

#include <random>

#include "odbc/base/code_pages.h"
#include "odbc/base/test_support.h"

namespace odbc {
namespace {

// The entries as keyword<value>, or the diagnostic.
std::string parsed(std::string_view text) {
  CapturedErrors errors;
  KvValueParser parser = KvValueParser::forConnectString(text);
  // After a failure only the diagnostic is returned, so the entries that were read before the
  // fault do not show in the result.
  if (!parser.parse()) return errors.takeTexts();
  std::string entries;
  for (size_t i = 0; i < parser.size(); ++i) {
    entries.append(parser.keyAt(i)).append("<").append(parser.valueAt(i)).append(">");
  }
  return entries;
}

// Each row pairs a text with its entries or its diagnostic. An offset points at the unit where
// reading stopped: in "DSN=a;dsn=b" that is 9, the equals sign after the repeated keyword. For a
// brace that is never closed it is the opening one, so "PWD={a}};UID=x" gives 4, since the doubled
// brace counts as content and the rest is swallowed.
TEST(ValueParser, ReadsConnectionStrings) {
  const std::string error = "Error parsing connect string at offset ";
  for (const auto& [text, expected] : std::initializer_list<std::pair<const char*, std::string>>{
           {";;ODBC;DSN = a b ;;UID=;", "DSN<a b>UID<>"},
           {"DSN=a;DRIVER={x}", "DSN<a>"},
           {"Driver={x;y};DSN=a;DRIVER=z", "Driver<{x;y}>"},
           {"Data Source(1).x==*'", "Data Source(1).x<=*'>"},
           {"PWD={ a;}}b=c} ;UID=x{", "PWD< a;}b=c>UID<x{>"},
           {"DSN=a;dsn=b", error + "9.  Attribute 'dsn' specified more than once."},
           {"ODBC=1", error + "4. "},
           {"DSN;UID=x", error + "3. "},
           {"PWD={a}};UID=x", error + "4. "},
           {"PWD={a}b", error + "7. "},
       }) {
    EXPECT_EQ(parsed(text), expected) << text;
  }
}

// Here quotes are on, the separator is a colon and duplicates are allowed, so 'a:b' stays whole
// and the second "other" is dropped.
TEST(ValueParser, RemembersWhatWasAskedFor) {
  CapturedErrors errors;
  KvValueParserW parser(u"UID='a:b':LogonID=c:Other=1:other=2", u':', u"Servers", true);
  ASSERT_TRUE(parser.parse());
  KvValueParserW::Found value;
  ASSERT_TRUE(parser.findEither(u"User", u"uid", value));
  EXPECT_EQ(value, u"'a:b'");
  EXPECT_THAT(parser.unmarked(), testing::ElementsAre(u"LogonID", u"Other"));
  // Both keywords are present, which is known only after the whole list is read, so the offset is
  // the length of the text, 35.
  EXPECT_FALSE(parser.findEither(u"LogonID", u"UID", value));
  EXPECT_EQ(errors.takeTexts(),
            "Error parsing Servers at offset 35. Attribute specified twice using keywords "
            "'LogonID' and 'UID'.");
  // The list has no O but has Other, so that entry takes the value and keeps its own spelling. Its
  // inner quote is written doubled.
  parser.add(u"O", u"it's", u"OTHER");
  parser.remove(u"logonid");
  EXPECT_EQ(parser.toString(), u"UID='a:b':Other='it''s'");
}

// Gives 0 to 8 units, mostly ones with a meaning in the syntax. The halves of the surrogate pair
// are drawn singly, so unpaired ones occur too.
std::u16string randomText(std::mt19937& random) {
  constexpr std::u16string_view kUnits = u"{{}};;== '\"`\tab*(\xD83D\xDE00";
  std::u16string text(random() % 9, u'\0');
  for (char16_t& unit : text) unit = kUnits[random() % kUnits.size()];
  return text;
}

TEST(ValueParser, WhateverIsAddedParsesBack) {
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    const auto make = [round](std::u16string_view text) {
      return round % 4 ? KvValueParserW::forConnectString(text) : KvValueParserW(text);
    };
    // The list is written and read back with the same settings: every fourth round with quotes,
    // the others as a connection string.
    KvValueParserW list = make({});
    const std::u16string password = randomText(random);
    list.add(u"DRIVER", randomText(random));
    list.add(u"PWD", password);
    list.add(u"IACP", u"4");
    const std::u16string text = list.toString();
    SCOPED_TRACE(platform::toUtf8(text));
    KvValueParserW again = make(text);
    ASSERT_TRUE(again.parse());
    ASSERT_EQ(again.size(), 3u);
    for (size_t i = 0; i < 3; ++i) ASSERT_EQ(again.valueAt(i), list.valueAt(i));
    // With quotes on, the quotes are part of a parsed value, so it need not equal the password
    // that was added.
    if (round % 4 == 0) continue;
    ASSERT_EQ(again.find(u"PWD"), password);
    KvStringW dataSource;
    // IACP comes last, so it is found only if neither random value before it runs over its end.
    ASSERT_EQ(kvConnectStringCodePage(text, dataSource), 4);
  }
}

TEST(ValueParser, AnyTextParsesOrGivesASyntaxError) {
  std::mt19937 random(2);
  for (int round = 0; round < 5000; ++round) {
    CapturedErrors errors;
    const std::u16string text = u"a=" + randomText(random) + randomText(random);
    // A string would have a null behind its last unit, which could hide a read past the end.
    const std::vector<char16_t> exact(text.begin(), text.end());  // nothing lies behind it
    const bool isWellFormed =
        KvValueParserW::forConnectString({exact.data(), exact.size()}).parse();
    ASSERT_EQ(kvLastErrorId(), isWellFormed ? 0 : 2704);
  }
}

}  // namespace
}  // namespace odbc
