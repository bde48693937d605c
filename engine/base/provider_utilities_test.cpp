#include <gtest/gtest.h>

#include <clocale>

#include "engine/base/strings.h"
#include "platform/file.h"

namespace engine {
namespace {

TEST(ProviderUtilities, SearchesAndComparisonsKnowCaseAndTerminators) {
  const char16_t* text = u"a FroM b from";
  EXPECT_EQ(lfwcsistr(text, u"FROM"), text + 9);
  EXPECT_EQ(lfwcsistr(text, u"A fROM"), text);
  EXPECT_EQ(lfwcschr(text, 0), text + 13);
  EXPECT_EQ(lfwcsstr(u"", u"a"), nullptr);
  EXPECT_EQ(glf_wstricmp(u"ÄRGER", u"ärger"), 0);
  EXPECT_NE(glf_stricmp("Ä", "ä"), 0);
  EXPECT_EQ(plib_strnicmp("abc", "ABD", 2), 0);
  EXPECT_LT(plib_strnicmp("abc", "ABD", 3), 0);
  char16_t* end;
  EXPECT_EQ(lfwcstol(u" -99999999999ä", &end, 10), INT32_MIN);
  EXPECT_EQ(*end, u'ä');
}

TEST(ProviderUtilities, ConversionsMeasureReplaceAndNeverSplit) {
  char16_t wide[8];
  EXPECT_EQ(utf8towcs("ä😀", DAM_NTS, nullptr, 0), 4);
  EXPECT_EQ(utf8towcs("ä😀", DAM_NTS, wide, 3), 0);
  ASSERT_EQ(utf8towcs("a\xFF", DAM_NTS, wide, 8), 3);
  EXPECT_EQ(std::u16string(wide), u"a\uFFFD");
  char narrow[8];
  EXPECT_EQ(lfwcstombs(narrow, u"aää", 4), 3u);
  EXPECT_STREQ(narrow, "aä");
}

TEST(ProviderUtilities, OptionsTakeTheirArgumentJoinedOrApart) {
  std::string texts[] = {"program", "-fname", "skipped", "-f", "apart", "-x", "--", "-v"};
  std::vector<char*> arguments;
  for (std::string& text : texts) arguments.push_back(text.data());
  const auto next = [&] { return lf_getopt(8, arguments.data(), "f:v"); };
  EXPECT_EQ(next(), 'f');
  EXPECT_STREQ(lf_optarg, "name");
  EXPECT_EQ(next(), 'f');
  EXPECT_STREQ(lf_optarg, "apart");
  EXPECT_EQ(next(), '?');
  EXPECT_EQ(next(), -1);
}

TEST(ProviderUtilities, TheEnginesLocaleIsNotTheProcesss) {
  EXPECT_EQ(lfsetlocale(LC_ALL, "xx_NOWHERE"), nullptr);
  EXPECT_STREQ(lfsetlocale(LC_ALL, nullptr), "C");
  EXPECT_STREQ(lfsetlocale(LC_ALL, "C.UTF-8"), "C.UTF-8");
  EXPECT_STREQ(std::setlocale(LC_ALL, nullptr), "C");
}

TEST(ProviderUtilities, AReplacedComparisonDecidesAboutNames) {
  const auto standard = glf_wstricmp;
  wideFunctions.replace(2, reinterpret_cast<void*>(lfwcscmp));
  EXPECT_FALSE(sameName(u"a", u"A"));
  wideFunctions.replace(2, reinterpret_cast<void*>(standard));
  EXPECT_TRUE(sameName(u"a", u"A"));
}

TEST(ProviderUtilities, TheConfigurationFileIsFoundByItsVariable) {
  const platform::TemporaryFolder folder;
  const std::string path = folder.write("other.ini", "");
  setenv("LFSQL_INI", path.c_str(), true);
  std::string buffer(path.size(), 0);
  EXPECT_EQ(lf_getInfo(1, nullptr, buffer.data(), path.size(), 0), 2);
  EXPECT_EQ(lf_getInfo(1, nullptr, buffer.data(), path.size() + 1, 0), 1);
  EXPECT_EQ(buffer, path);
  EXPECT_EQ(lf_getInfo(2, nullptr, nullptr, 0, 0), 0);
  unsetenv("LFSQL_INI");
}

}  // namespace
}  // namespace engine
