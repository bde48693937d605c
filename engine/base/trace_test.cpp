/*
 * Checks tracing from the macro's level test down to the bytes in the file. The fixture makes one
 * context current on the thread, and each test points that context's trace at a file in a
 * temporary folder, traces, and reads the file back. The level masks belong to the process and not
 * to the fixture, so they have to be put back after every test.
 */
#include "engine/base/trace.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "platform/file.h"
#include "platform/paths.h"

namespace engine {
namespace {

using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// The order of the members matters: the path needs the folder, the context needs the settings, and
// the scope comes last so that it ends before the context it refers to.
struct Trace : testing::Test {
  // Runs while the scope still stands, so it resets this context's trace along with the masks that
  // the next test would otherwise inherit.
  ~Trace() override { lfds_trace_setup({}); }
  std::string written() { return platform::readFile(file); }

  platform::TemporaryFolder folder;
  std::string file = folder.pathOf("trace.log");
  Settings settings;
  DamTls context{settings};
  ContextScope scope{context};
};

TEST_F(Trace, ALevelThatIsOffTouchesNeitherArgumentsNorFile) {
  lfds_trace_setup({.file = file, .verbosity = 0});
  int evaluated = 0;
  TRACE(TM_ERROR, "%d", ++evaluated);
  EXPECT_EQ(evaluated, 0);
  EXPECT_FALSE(platform::pathExists(file));
}

TEST_F(Trace, TheHeaderShowsTheConfigurationWithoutItsPasswords) {
  settings.configurationFile = folder.write("lfsql.ini", "[A]\nAdminPwd=secret\nTestMode=1\n");
  lfds_trace_setup({.file = file, .verbosity = 2});
  TRACE(TM_INFORMATION, "%ls", u"größe");
  EXPECT_THAT(written(), HasSubstr("Platform: ILINUX\n"));
  EXPECT_THAT(written(), HasSubstr("AdminPwd=********\nTestMode=1\n"));
  EXPECT_THAT(written(), Not(HasSubstr("secret")));
  EXPECT_THAT(written(), ContainsRegex("SQLDRV :  \\[TID: [0-9A-F]+\\]:\\[.{19}\\.[0-9]{3} "
                                       "[0-9]{4}\\] trace_test.cpp:[0-9]+: größe\n"));
}

// Since /dev/.. is the root, the path leads back to the same file, which is a symbolic link here.
// Reading through the link shows that nothing reached its target.
TEST_F(Trace, APathThatOnlyBeginsLikeADeviceIsNone) {
  ASSERT_EQ(symlink(folder.write("private", "").c_str(), file.c_str()), 0);
  lfds_trace_setup({.file = "/dev/.." + file, .verbosity = 1});
  TRACE(TM_ERROR, "line");
  EXPECT_EQ(written(), "");
}

// The limit is 8192 bytes, so a bound of 9000 leaves room for the notice and little else.
TEST_F(Trace, StopsAtTheSizeLimitWithOneNotice) {
  lfds_trace_setup({.file = file, .verbosity = 1, .maxKilobytes = 8});
  for (int i = 0; i < 1000; ++i) TRACE(TM_ERROR, "line");
  EXPECT_THAT(written(), EndsWith("line\n================ LOG FILE TRUNCATED ================\n"));
  EXPECT_LT(written().size(), 9000u);
}

TEST_F(Trace, GoesOnInANewFileSoonAfterItWasMoved) {
  lfds_trace_setup({.file = file, .verbosity = 1});
  TRACE(TM_ERROR, "line");
  // The loop below ends once tracing has created the file again, so a trace that stays with the
  // moved file would hang here instead of failing.
  ASSERT_EQ(rename(file.c_str(), folder.pathOf("trace.log.1").c_str()), 0);
  while (!platform::pathExists(file)) TRACE(TM_ERROR, "next");
  EXPECT_THAT(written(), EndsWith("next\n"));
}

TEST_F(Trace, GoesOnAfterTheProgramHasClosedItsFile) {
  lfds_trace_setup({.file = file, .verbosity = 2});
  for (const char* line : {"first", "second", "third"}) {
    TRACE(TM_ERROR, line);
    EXPECT_THAT(written(), EndsWith(line + std::string("\n")));
    close(context.trace.file.descriptor());  // the next one gets its number
  }
}

// As in a program that closes all files and becomes a daemon.
TEST_F(Trace, TheNumberOfItsFileMayBeAnotherFilesByNow) {
  lfds_trace_setup({.file = file, .verbosity = 2});
  const int number = context.trace.file.descriptor();
  const platform::File own = platform::File::open(folder.write("own", "mine"), O_RDWR | O_APPEND);
  ASSERT_EQ(dup2(own.descriptor(), number), number);
  TRACE(TM_INFORMATION, "line");
  EXPECT_THAT(written(), EndsWith("line\n"));
  EXPECT_EQ(platform::readFile(own.path()), "mine");
  // Succeeds only if the trace left this number open, which by now belongs to the program's own
  // file.
  EXPECT_EQ(close(number), 0);
}

TEST_F(Trace, AProviderTracesWideLinesThroughAModuleOfItsOwn) {
  lfds_trace_setup({.file = file, .verbosity = 1});
  const int module = tm_openModule("IP:", "ip");
  EXPECT_EQ(tm_openModule("X:", "another"), -1);
  tm_setModuleLevel(module, TM_INFORMATION | TM_HEX_DUMPS);
  ASSERT_TRUE(TM_ENABLED(module, TM_INFORMATION));
  tm_setArgs(reinterpret_cast<intptr_t>(u"wide"), reinterpret_cast<intptr_t>("ab"), -5, 0, 0, 0, 0,
             0, 0, 0);
  _tm_tracew(module, TM_INFORMATION, "src/ip.c", 7, u"%ls %s%d\n");
  tm_closeModule(module);
  // The message has ten UTF-16 characters, thus 20 bytes: 16 in the first row of the dump and four
  // in the row at offset 10 hexadecimal.
  EXPECT_THAT(
      written(),
      EndsWith("]:[] ip.c:7: wide ab-5\nIP: ip.c:7 <Unicode Trace:Hex>\n"
               "    0: 77 00 69 00 64 00 65 00 20 00 61 00 62 00 2d 00   |  w.i.d.e. .a.b.-.\n"
               "   10: 35 00 0a 00                                       |  5...\n"));
}

// The other context raises the masks for the whole process, so the line below passes the macro's
// test although the fixture's context has no file to take it.
TEST_F(Trace, AnothersLevelAddsNoLines) {
  lfds_trace_setup({});
  {
    DamTls other{settings};
    const ContextScope serving(other);
    lfds_trace_setup({.file = file, .verbosity = 4});
  }
  testing::internal::CaptureStderr();
  TRACE(TM_ERROR, "not asked for");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

}  // namespace
}  // namespace engine
