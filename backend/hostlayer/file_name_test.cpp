// File names, the files that they open, and libraries.
#include "hostlayer/file_name.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "backend/hostlayer/testing/defaults.h"
#include "hostlayer/dynamic_library.h"
#include "hostlayer/events.h"
#include "platform/file.h"
#include "platform/text.h"

using namespace std::literals;

namespace {

ExtNameStr nameOf(const std::string& utf8) {
  ExtNameStr name;
  name.SetU8(utf8);
  return name;
}

TEST(FileNames, HaveEveryFormAndFollowTheDefaultCodePage) {
  const Defaults defaults("1252");
  ExtNameStr name;
  name.SetU16(u"é日");
  // 1252 has E9 for "é" but nothing for "日", which becomes "?" and gives the error code 3, while
  // the UTF-8 forms stay whole.
  EXPECT_EQ(std::tuple(name.GetU8(), name.GetSystem(), name.GetGeneric(), name.ErrorCode()),
            std::tuple("é日", "é日", "\xE9?", 3));
  DORVMBConverterSet_C("932");
  name.SetCP("\x93\xFA");
  DORVMBConverterSet_C("UTF-8");
  // The name was set as 932 bytes, so this passes only if GetCP notices the new default and
  // converts again.
  EXPECT_EQ(name.GetCP(), "日");
  DORVMBConverterSet_C("932");
  // The copy refreshes its own form; the original still has the one made for UTF-8.
  EXPECT_EQ(ExtNameStr(name).GetGeneric(), "\x93\xFA");
  SetUTF8mode(1);
  EXPECT_EQ(std::tuple(name.GetGeneric(), name.GetU16(), name.ErrorCode()),
            std::tuple("日", u"日", 0));
  // In UTF-8 mode the generic form is UTF-8, in which FF can't occur.
  name.SetGeneric("\xFF");
  EXPECT_EQ(name.ErrorCode(), 3);
  name.Clear();
  EXPECT_TRUE(name.Empty() && name.ErrorCode() == 0 && name.GetCP().empty());
}

TEST(FileNames, ReachAFileThatTheCodePageCannotName) {
  const Defaults defaults("1252");
  const platform::TemporaryFolder folder;
  const ExtNameStr name = nameOf(folder.pathOf("日本"));
  EXPECT_EQ(name.Access(ExtNameStr::AccessExists), ExtNameStr::AccessNoFile);
  // Mode 0 becomes "w" and creates the file; the second becomes "a", as the binary bit is ignored.
  // Each writes two bytes, hence the 4 below.
  for (const int mode : {0, int{std::ios::app | std::ios::binary}}) {
    std::ofstream output;
    ASSERT_TRUE(name.Open(output, mode));
    output << "ab";
  }
  std::FILE* const appended = name.fopen("ab");
  // The position is right before the first write only because fsopen seeks to the end for a mode
  // that just appends.
  EXPECT_EQ(std::ftell(appended), 4);
  std::fputs("c", appended);
  std::fclose(appended);

  std::ifstream input;
  // No fopen mode matches `ate`, so the stream is refused and stays closed, ready for the next
  // call.
  EXPECT_FALSE(name.Open(input, std::ios::ate));
  ASSERT_TRUE(name.Open(input));
  // The stream is still open here. A child program that had inherited its descriptor would list a
  // path in the folder, and grep would succeed.
  EXPECT_NE(std::system(("ls -l /proc/self/fd | grep -q " + folder.path()).c_str()), 0);
  std::string text;
  input >> text;
  EXPECT_EQ(text, "ababc");
  EXPECT_EQ(name.Access(ExtNameStr::AccessReadWrite), ExtNameStr::AccessAllowed);
  EXPECT_EQ(name.remove(), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(FileNames, ABrokenNameTouchesNoOtherFile) {
  const Defaults defaults("932");
  const platform::TemporaryFolder folder;
  const std::string other = folder.write("a", "kept");
  // This is the file that a broken name would hit if its bad part were replaced by "?".
  folder.write("a?", "kept");
  ExtNameStr names[3];
  // The suffix on the literal keeps the NUL in the string. Passed on as a C string, the name would
  // end there and mean the existing file.
  names[0].SetU8(other + "\0b"s);
  names[1].SetU16(platform::toUtf16(other) + u"\xD800");
  // A lead byte of 932 with no trail byte after it.
  names[2].SetCP(other + "\x93");
  for (const ExtNameStr& name : names) {
    std::ofstream stream;
    EXPECT_TRUE(!name.Open(stream) && errno == EILSEQ);
    EXPECT_TRUE(name.Access(ExtNameStr::AccessExists) == ExtNameStr::AccessFailed &&
                errno == EILSEQ);
    EXPECT_TRUE(!name.fopen("w") && errno == EILSEQ);
    EXPECT_TRUE(name.remove() != 0 && errno == EILSEQ);
  }
  EXPECT_EQ(platform::readFile(other) + platform::readFile(other + "?"), "keptkept");
}

TEST(FileNames, AStrangersLinkLeadsAReaderButNoWriter) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give links away.";
  const platform::TemporaryFolder folder;
  const std::string own = folder.write("private/own", "kept"), link = folder.pathOf("link");
  std::filesystem::create_symlink(own, link);
  ASSERT_EQ(lchown(link.c_str(), 4711, 4711), 0);
  // These cover creating, appending and changing in place, which all go through the opening for
  // writers.
  for (const char* mode : {"w", "a", "r+"})
    EXPECT_TRUE(!nameOf(link).fopen(mode) && errno == EPERM) << mode;
  EXPECT_EQ(std::fclose(nameOf(link).fopen("r")), 0);
  EXPECT_EQ(platform::readFile(own), "kept");
}

TEST(FileNames, AReaderInAnotherProcessKeepsAWriterOut) {
  const platform::TemporaryFolder folder;
  const ExtNameStr name = nameOf(folder.write("shared", "whole"));
  // The name puts the event in shared memory, so the child's signal reaches the parent. The state
  // of an unnamed one would be copied by the fork.
  SynchEvent isReading(true, false, folder.path().c_str());
  const pid_t child = fork();
  if (child == 0) {
    // The stream is left open on purpose: its shared lock lasts as long as the child does.
    name.fsopen("r", 0x20);
    isReading.Signal();
    pause();
  }
  isReading.WaitForSignal();
  // Two readers with 0x20 share the lock, but 0x10 and 0x30 want it exclusively even to read. 0x40
  // takes no lock, so the append passes. An unknown share flag or mode is EINVAL before the file
  // is touched.
  const std::tuple<const char*, int, int> kAttempts[] = {
      {"w", 0x20, EACCES}, {"r+", 0x20, EACCES}, {"r", 0x10, EACCES}, {"rb", 0x30, EACCES},
      {"r", 0x20, 0},      {"a", 0x40, 0},       {"w", 0x60, EINVAL}, {"q", 0x40, EINVAL}};
  for (const auto& [mode, share, error] : kAttempts) {
    std::FILE* const file = name.fsopen(mode, share);
    EXPECT_EQ(file ? std::fclose(file) : errno, error) << mode << share;
  }
  // The file is cut only after the lock is won, so a refused O_TRUNC must leave the content alone.
  EXPECT_TRUE(name.Sopen(O_RDWR | O_TRUNC, 0x20, 0) == -1 && errno == EACCES);
  EXPECT_EQ(platform::readFile(name.GetU8()), "whole");
  kill(child, SIGKILL);
  // Waiting makes sure that the child is gone, and its lock with it, before the next attempt.
  waitpid(child, nullptr, 0);
  EXPECT_EQ(close(name.Sopen(O_RDWR | O_TRUNC, 0x20, 0)), 0);
  EXPECT_EQ(platform::readFile(name.GetU8()), "");
}

TEST(Libraries, AreNamedAndLoaded) {
  // The suffix is matched in any case, a name with a folder gets no "lib", and ".dl" is no suffix
  // to remove.
  const std::pair<const char*, const char*> kNames[] = {
      {"jvm", "libjvm.so"}, {"jvm.DLL", "libjvm.so"},   {"a/b.dll", "a/b.so"},
      {"x.so", "x.so"},     {"libz.so.1", "libz.so.1"}, {"x.dl", "libx.dl.so"}};
  for (const auto& [name, fileName] : kNames) EXPECT_EQ(DecorateDynamicPathName(name), fileName);

  DynamicLoadedLibrary library(DecorateDynamicPathName("hostlayer"), 0);
  EXPECT_EQ(library.GetSymbolAddress("missing"), nullptr);
  EXPECT_NE(library.GetErrorString().find("missing"), std::string::npos);
  EXPECT_NE(library.GetSymbolAddress("qUTF8mode"), nullptr);
  // The successful lookup has to clear the message that the missing symbol left.
  EXPECT_EQ(library.GetErrorString(), "");

  const platform::TemporaryFolder folder;
  // The last name would load if it were cut at its NUL, so it must be refused before the loader
  // sees it.
  const std::pair<std::string, int> kFailures[] = {{"libnothing.so", ENOENT},
                                                   {folder.write("text.so", "no library"), ENOEXEC},
                                                   {"libhostlayer.so\0x"s, EINVAL}};
  for (const auto& [name, error] : kFailures) {
    DynamicLoadedLibrary failing(nameOf(name), 0);
    EXPECT_EQ(failing.LoadLibraryNow(), error);
    EXPECT_NE(failing.GetErrorString(), "");
  }
}

}  // namespace
