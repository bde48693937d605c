// Message numbers and the built catalogue.
#include <malloc.h>
#include <unicode/uloc.h>

#include <sstream>

#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/runtime/testing/fixture.h"

namespace svclayer {
namespace {

using Messages = RuntimeTest;

// Sizes are bytes here, so the vector gets half as many char16_t units. The result is dropped
// because -1 also comes back for unknown messages, whose text the tests want to compare.
template <typename... Arguments>
std::string textOf(MSGWICU_Handle* handle, uint32_t module, int32_t number, const char* locale,
                   uint32_t bytes, Arguments... arguments) {
  std::vector<char16_t> text(bytes / 2);
  MSGWICU_MessageU2_Get_Args(handle, module, number, locale, text.data(), bytes, nullptr,
                             arguments...);
  return platform::toUtf8(text.data());
}

// Module 16 starts after 260, so its number 3 is global 263. Global 10 is the last of module 2 and
// 11 the first of module 3, which checks both sides of a border. The last three calls each have to
// fail: 0 and 41 lie outside module 16, and 4500 belongs to no module.
TEST_F(Messages, GlobalNumbersLieInTheRangeOfTheirModule) {
  int32_t number;
  uint32_t module;
  EXPECT_TRUE(MSGMGR_CVMsgNr_Generate(16, 3, &number, errors) == kOk && number == 263);
  EXPECT_TRUE(MSGMGR_ModuleMsgNr_Extract(263, &number, errors) == kOk && number == 3);
  EXPECT_TRUE(MSGMGR_ModuleId_Extract(10, &module, errors) == kOk && module == 2);
  EXPECT_TRUE(MSGMGR_ModuleId_Extract(11, &module, errors) == kOk && module == 3);
  MSGMGR_CVMsgNr_Generate(16, 0, &number, errors);
  MSGMGR_CVMsgNr_Generate(16, 41, &number, errors);
  MSGMGR_ModuleId_Extract(4500, &module, errors);
  EXPECT_EQ(takeErrors(), "19/1 19/2 19/3");
}

// Each table gets a handle of its own, and the first is destroyed before the second is made, so
// the second pass shows that the library still serves lookups afterwards.
TEST_F(Messages, EverySourceLineIsInTheCatalogueAlsoAfterAHandleHasGone) {
  const std::string folder = SOURCE_FOLDER "/svclayer/messages/";
  int count = 0;
  for (const char* table : {"ccore", "service"}) {
    const Owned<MSGWICU_Handle> handle(MSGWICU_Create(errors));
    ASSERT_EQ(MSGWICU_Init(handle.get(), LIBRARY_FOLDER "/libodbcdriverm.so", table, errors), kOk);
    for (const std::string& name : platform::listFolder(folder)) {
      std::istringstream lines(platform::tryReadFile(folder + name).value_or(""));
      uint32_t module = 0;
      // A line such as "module 16" sets the module for the numbered lines below it. In those, stoi
      // stops at the first space and the rest of the line is the expected text.
      for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("module ")) module = std::stoi(line.substr(7));
        if (module == 0 || !std::isdigit(line[0])) continue;
        char text[1024];
        MSGWICU_MessageSB_Get_NoArgs(handle.get(), module, std::stoi(line), "de_CH", text,
                                     sizeof text, errors);
        EXPECT_EQ(text, line.substr(line.find(' ') + 1));
        ++count;
      }
    }
  }
  // An empty folder or unreadable files would compare nothing and pass, so the count has to show
  // that lines were read.
  EXPECT_GT(count, 2 * 73);
}

// The narrow lookup with arguments takes a va_list, which only a variadic function can build.
std::string narrowTextOf(MSGWICU_Handle* handle, const char* locale, ...) {
  char text[99];
  va_list arguments;
  va_start(arguments, locale);
  MSGWICU_MessageSB_Get_VaList(handle, 2, 1, locale, text, sizeof text, nullptr, arguments);
  va_end(arguments);
  return text;
}

TEST_F(Messages, ALocaleFallsBackToShorterOnesButNeverToTheHostsDefault) {
  const Owned<MSGWICU_Handle> handle(MSGWICU_Create(errors));
  ASSERT_EQ(MSGWICU_Init(handle.get(), "libtranslated_messages.so", "service", errors), kOk);
  EXPECT_EQ(textOf(handle.get(), 2, 1, "nl-BE", 99, "ü"), "één ü");
  EXPECT_EQ(narrowTextOf(handle.get(), "nl", "ü"), "één ü");
  EXPECT_EQ(textOf(handle.get(), 2, 2, "nl_BE", 99), "root two");

  // Copied, because the default is changed below and has to be put back. The checks in between are
  // EXPECTs, which don't end the test, so the last line still restores it.
  const std::string hostDefault = uloc_getDefault();
  EXPECT_EQ(MSGWICU_SetICULocale("fr_CA", errors), kOk);
  EXPECT_STREQ(MSGWICU_GetICULocale(), "fr_CA");
  EXPECT_EQ(uloc_getDefault(), hostDefault);
  UErrorCode status = U_ZERO_ERROR;
  uloc_setDefault("nl", &status);
  EXPECT_EQ(textOf(handle.get(), 2, 1, "fr_CA", 99), "root one");
  uloc_setDefault(hostDefault.c_str(), &status);
}

// A service takes the locale from a client that hasn't authenticated.
TEST_F(Messages, UnknownLocalesLeaveNothingInMemory) {
  const std::string text = textOf(messages.get(), 16, 3, "xx_YY", 240);
  // Measured after one lookup, so that what the first one allocates isn't counted. The limit of
  // 20,000 bytes over 1000 new locales leaves 20 bytes for each, too little to keep even a small
  // block per name.
  const size_t before = mallinfo2().uordblks;
  for (int number = 0; number < 1000; ++number)
    ASSERT_EQ(textOf(messages.get(), 16, 3, ("xx_YY_" + std::to_string(number)).c_str(), 240),
              text);
  EXPECT_LT(mallinfo2().uordblks, before + 20'000);
}

// The locale "%s%n" has to come out unchanged, which shows that the finished sentence isn't
// formatted again. Without a handle, a known number gives just its global number, 260 + 3, while
// errno values and ICU codes still get their own texts.
TEST_F(Messages, AnUnknownMessageSaysSoAndIsNoFormat) {
  EXPECT_EQ(
      textOf(messages.get(), 16, 30, "%s%n", 240),
      "No message found for error message code 290 (language '%s%n', module 'Resource Manager').");
  EXPECT_EQ(textOf(nullptr, 16, 3, "", 160), "263");
  EXPECT_EQ(textOf(nullptr, 1, 9999, "", 240),
            "No message found for message number 9999 of module 'Operating System'.");
  EXPECT_EQ(textOf(nullptr, 22, ENOENT, "", 240), "No such file or directory");
  EXPECT_EQ(textOf(nullptr, 96, 7, "", 240), "U_MEMORY_ALLOCATION_ERROR");
}

// `size` goes in as the room and comes back as the lookup left it, so the pair shows both the text
// and the reported size.
std::pair<std::string, uint32_t> byLanguage(const char* library, int32_t number, uint16_t language,
                                            uint32_t size, ...) {
  MSGMGR_Handle* handle;
  MSGMGR_Create(&handle, library, nullptr);
  std::vector<char> text(size);
  va_list arguments;
  va_start(arguments, size);
  MSGMGR_Message_Get(handle, kFileModule, number, language, text.data(), &size, nullptr, arguments);
  va_end(arguments);
  MSGMGR_Destroy(handle, nullptr);
  return {text.data(), size};
}

// Ten bytes hold nine characters and the terminator. The size reported by that call is then used
// for the second one, which must give the whole text. A missing library shows up only in the text,
// as creating the handle doesn't load it.
TEST_F(Messages, ByLanguageACutTextReportsASizeThatWouldDo) {
  const auto [cut, needed] = byLanguage(kMessageLibrary, 11, 1, 10, "a.txt");
  EXPECT_EQ(cut, "File 'a.t");
  EXPECT_EQ(byLanguage(kMessageLibrary, 11, 1, needed, "a.txt").first,
            "File 'a.txt' already exists.");
  EXPECT_EQ(byLanguage(kMessageLibrary, 12, 2, 99).first,
            "Geen boodschap gevonden voor boodschap nummer 12 (module = 14, taalnummer = 2).");
  EXPECT_EQ(byLanguage("missing.so", 11, 1, 99).first, "Cannot open message resource.");
}

}  // namespace
}  // namespace svclayer
