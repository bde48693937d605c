// From a text file through the compiler and the reader to a thrown error.
#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <random>
#include <thread>

#include "errtexts/errtexts.h"
#include "hostlayer/converters.h"
#include "platform/file.h"
#include "stashroom/stashroom.h"

namespace {

using testing::HasSubstr;

// Follows messages from source text to thrown error: `compile` runs the compiler, `textOf` reads a
// message back, and `thrownBy` catches what a raising function throws. The catalogue tests use a
// scratch folder as the current language, so what is missing there comes from the default one.
// Others feed the reader hand-made or broken catalogues, or raise errors in eight threads at once.
// The last two need no catalogue and cover the error monitor and the call context.
template <typename Call>
ErrorText thrownBy(Call call) {
  try {
    call();
  } catch (const ErrorText& error) {
    return error;
  }
  return {};
}

// Exactly one of two things must hold: the message was found, or the text begins with "Undefined
// error". A reader that reports one and gives the other fails here.
std::string textOf(const std::string& catalogue, long number) {
  const DorvServerErrorText text(catalogue.c_str(), number);
  EXPECT_NE(text.IsFound(), std::string_view(text.GetText()).starts_with("Undefined error"));
  return text.GetText();
}

// A language whose folder has a conversion in its name.
class ErrorTexts : public testing::Test {
 protected:
  ErrorTexts() {
    // An empty file opens but holds no catalogue, so `dorv.err` serves as the damaged one. The
    // conversions in the folder's name would show if a path were used as a format.
    scratch.write("%s%n/dorv.err", "");
    finder.SetStringTablePath(language);
  }

  // What the compiler complains of; empty when it has made the catalogue.
  std::string compile(const std::string& name, const std::string& source) {
    const std::string command = PROGRAM_FOLDER "/compile_messages " + folder + name + ' ' +
                                scratch.write("source.txt", source) + " 2>" + folder + "log";
    return std::system(command.c_str()) == 0 ? "" : platform::readFile(folder + "log");
  }

  platform::TemporaryFolder scratch;
  const std::string folder = scratch.pathOf("%s%n/");
  const std::string language = std::filesystem::relative(scratch.pathOf("%s%n"), LIBRARY_FOLDER);
  PathFinder& finder = *PathFactory::getPathInstance();
};

TEST_F(ErrorTexts, TheCompilerNamesFileAndLineOfAFault) {
  for (const char* line :
       {"1 again", "1000000 high", "-2 low", "2", "2  ", "2 %d", "2 50%", "x y", "2x y", "2 \xFF"})
    EXPECT_THAT(compile("x.err", std::string("# comment\n1 one\n") + line),
                HasSubstr("source.txt:3:"))
        << line;
}

TEST_F(ErrorTexts, AMessageComesFromItsLanguageElseFromTheDefaultOne) {
  ASSERT_EQ(compile("casebook.err", "1204 Datei %s\n199 A\\n\\nB\n999999 Gr\xC3\xBC\xC3\x9F"), "");
  EXPECT_EQ(textOf("casebook.err", 1204), "Datei %s");
  EXPECT_EQ(textOf("casebook.err", 199), "A\n\nB");
  EXPECT_THAT(textOf("casebook.err", 1205), HasSubstr("ends too early"));
  const std::string shown = finder.GetStringTablePath();
  // Neither language has this number. The default file was asked last, yet the text names the path
  // in the current language's folder.
  EXPECT_EQ(
      textOf("casebook.err", INT64_MIN),
      "Undefined error #-9223372036854775808 - not found in file \"" + shown + "casebook.err\"");
  EXPECT_EQ(textOf("none.err", 7), "Undefined error #7 - Cannot open text file \"" + shown +
                                       "none.err\": No such file or directory");
  EXPECT_THAT(textOf("dorv.err", 1), HasSubstr("Cannot open")) << "a damaged file has no fallback";

  DORVMBConverterSet_A("1252");
  // Texts are converted at each look-up and not when the file is loaded, so the reader cached
  // above gives the new encoding: C3 BC becomes FC, and C3 9F becomes DF.
  EXPECT_EQ(textOf("casebook.err", 999999), "Gr\xFC\xDF");
  DORVMBConverterSet_A("UTF-8");

  DorvServerTextFile* old = DorvServerTextFile::FindFile("casebook.err");
  finder.SetStringTablePath("lang/en");
  EXPECT_THAT(textOf("casebook.err", 1204), HasSubstr("damaged"));
  bool found = false;
  EXPECT_STREQ(std::unique_ptr<char[]>(old->GetMessageText(1204, found)).get(), "Datei %s");
}

TEST_F(ErrorTexts, BothByteOrdersAreRead) {
  for (const bool reversed : {false, true}) {
    for (const int group : {0, 1}) {
      const auto words = [&](std::initializer_list<uint32_t> numbers) {
        std::string bytes;
        for (uint32_t number : numbers) {
          if (reversed) number = __builtin_bswap32(number);
          bytes.append(reinterpret_cast<char*>(&number), 4);
        }
        return bytes;
      };
      // Entry 0 has an empty first line, and entry 1 nothing else.
      const std::string name = std::to_string(2 * group + reversed) + ".err";
      // Each round has its own name, 0 to 3, so it cannot get a reader cached by another.
      scratch.write("%s%n/" + name, words({12, uint32_t(group), 0, 2}) + "Hello   " +
                                        words({2, 2, 2, 1, 3, 1, 6, 2, 6, 2}));
      EXPECT_EQ(textOf(name, 100 * group), "Hello");
      EXPECT_THAT(textOf(name, 100 * group + 1), HasSubstr("not found"));
    }
  }
}

TEST_F(ErrorTexts, CutAndRandomCataloguesGiveAText) {
  ASSERT_EQ(compile("whole.err", "1 one\n3 three\\nlines\\nhere\n205 last"), "");
  const std::string whole = platform::readFile(folder + "whole.err");
  std::mt19937 random(1);
  const int32_t hostile[] = {0, -1, 1, 7, 9999, 10000, INT32_MAX, INT32_MIN, 1 << 30};
  for (size_t round = 0; round < 1000; ++round) {
    // Rounds below the catalogue's size cut it to that many bytes, from none up. Later ones take
    // it whole and overwrite two of its words; the generator's fixed seed makes a failure
    // repeatable.
    std::string bytes = whole.substr(0, round);
    for (int change = 0; round >= whole.size() && change < 2; ++change)
      std::memcpy(&bytes[random() % (whole.size() / 4) * 4], &hostile[random() % 9], 4);
    const std::string name = std::to_string(round) + ".err";
    scratch.write("%s%n/" + name, bytes);
    for (const long number : {1, 3, 205}) EXPECT_LT(textOf(name, number).size(), 400u);
  }
}

TEST_F(ErrorTexts, RaisingFillsInTheArgumentsAndPrintsThem) {
  ASSERT_EQ(compile("own.err", "1 %s|%s|%s 100%%"), "");
  testing::internal::CaptureStdout();
  // The argument is itself `%s` and must come out as it went in. The third conversion has no
  // argument left and becomes empty.
  const ErrorText error = thrownBy([] {
    errno = EACCES;
    ThrowError::StringSys("own.err", 1, "%s");
  });
  EXPECT_EQ(errno, EACCES);
  // Without arguments the text stays as it is, `%%` included, and the captured output below shows
  // that nothing is printed for it.
  EXPECT_EQ(thrownBy([] { ThrowError::Simple("own.err", 1); })._text, "%s|%s|%s 100%%");
  {
    const QuietErrors quiet;
    EXPECT_THAT(thrownBy([] { ThrowError::String2("own.err", 2, "a", "b"); })._text,
                HasSubstr("%s%n/own.err"));
    const auto ofSystem = [] {
      errno = ENOSPC;
      ThrowError::System("own.err", 1);
    };
    EXPECT_EQ(thrownBy(ofSystem)._text, "No space left on device|| 100%");
    std::string endless;
    // Six hundred characters of two bytes make 1200 bytes. The text is cut to 1022, which is 511
    // whole characters; 1023 would end in half of one.
    for (int i = 0; i < 600; ++i) endless += "\xC3\xA9";
    EXPECT_EQ(thrownBy([&] { ThrowError::String1("own.err", 1, endless.c_str()); })._text,
              endless.substr(0, 1022));
  }
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Throwing error 1: %s, Permission denied\n");
  EXPECT_EQ(error._text, "%s|Permission denied| 100%");
  EXPECT_EQ(std::pair(error._severity, error._number), std::pair(1, 1));
  EXPECT_EQ(FormatMessageText("%n %d %5s %", {"unused"}), "%n %d %5s %");
}

TEST_F(ErrorTexts, ThreadsRaiseErrorsWhileTheLanguageChanges) {
  ASSERT_EQ(compile("casebook.err", "1204 Datei %s"), "");
  GetDorvTempPath();
  DorvwMsgQueue queue;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    threads.emplace_back([&] {
      const QuietErrors quiet;
      for (int round = 0; round < 100; ++round) {
        // Another thread may switch the language before this one raises its error, so only the
        // name is looked for and not the wording around it.
        finder.SetStringTablePath(round % 2 ? language : "lang/en");
        char name[261];
        ASSERT_TRUE(FormTempName("thread", name));
        EXPECT_THAT(thrownBy([&] { ThrowError::String1("casebook.err", 1204, name); })._text,
                    HasSubstr(name));
        // Each thread writes before it waits, so there are at least as many messages as readers
        // and none waits for ever.
        queue.Write(&queue);
        unsigned char *secret, *plain;
        int length;
        ASSERT_EQ(Encrypt(&secret, &length, reinterpret_cast<unsigned char*>(name), 16), 1);
        ASSERT_EQ(Decrypt(&plain, &length, secret, length), 1);
        EXPECT_EQ(std::memcmp(plain, name, 16), 0);
        FreeOutData(secret);
        FreeOutData(plain);
        queue.WaitAndRead();
      }
    });
  }
  threads.clear();
}

TEST(ErrorMonitor, PassesSeveritiesOnAsTheHostsCodes) {
  static std::string codes;
  DorvErrorMonitor monitor(
      [](const char* text, int code) { codes += text + std::to_string(code); });
  // Severities 0 to 4 become 1, 2, 0, 5 and 6; the two outside that range become 0.
  for (const int severity : {0, 1, 2, 3, 4, 9, -1}) monitor.Report({" ", severity, 0});
  EXPECT_EQ(codes, " 1 2 0 5 6 0 0");
  int64_t attention = 0;
  monitor.AttentionCheck(&attention);
  monitor.SetAttentionChecker([](int64_t* value) { ++*value; });
  DorvErrorMonitor(monitor).AttentionCheck(&attention);
  EXPECT_EQ(attention, 1);
}

TEST(CallContext, NestsAndBelongsToItsThread) {
  auto* const caller = reinterpret_cast<PackageProxy*>(this);
  {
    const DorvServerCallContext outer;
    outer.SetCaller(caller);
    // The inner context ends with this statement, and the outer caller must then be back.
    DorvServerCallContext().SetCaller(nullptr);
    EXPECT_EQ(outer.GetCaller(), caller);
    // The temporary thread is joined at the end of the statement, while the outer caller is still
    // set.
    std::jthread([] { EXPECT_EQ(DorvServerCallContext::GetCaller(), nullptr); });
  }
  EXPECT_EQ(DorvServerCallContext::GetCaller(), nullptr);
}

}  // namespace
