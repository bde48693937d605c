// Files, paths, libraries and INI texts.
#include "platform/file.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "platform/ini_file.h"
#include "platform/library.h"
#include "platform/paths.h"

namespace platform {
namespace {

using testing::ElementsAre;

TEST(File, FailuresCarryTheErrorNumberAndTheName) {
  try {
    File::open("/dev/full", O_WRONLY).write("x");
    FAIL();
  } catch (const std::system_error& error) {
    EXPECT_EQ(error.code().value(), ENOSPC);
    EXPECT_THAT(error.what(), testing::HasSubstr("/dev/full"));
  }
  EXPECT_FALSE(tryReadFile("/"));
}

TEST(File, ATemporaryFileHasNoNameAndLongOffsets) {
  const TemporaryFolder folder;
  const File file = File::temporary(folder.path());
  constexpr uint64_t kFar = 5'000'000'000;
  file.writeAt(kFar, "abc", 3);
  char bytes[4] = {};
  EXPECT_EQ(file.readAt(kFar + 1, bytes, sizeof bytes), 2u);
  EXPECT_STREQ(bytes, "bc");
  EXPECT_THROW(file.readExactlyAt(kFar, bytes, 4), std::system_error);
  EXPECT_THAT(listFolder(folder.path()), ElementsAre());
}

TEST(File, ReplacingKeepsPermissionsAndLeavesNoDraft) {
  const TemporaryFolder folder;
  const std::string path = folder.write("secret", "old"), content(100'000, 'n');
  chmod(path.c_str(), 0640);
  replaceFile(path, content);
  struct stat status;
  stat(path.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
  EXPECT_EQ(readFile(path), content);
  EXPECT_THAT(listFolder(folder.path()), ElementsAre("secret"));
}

TEST(File, ALockKeepsOutOtherFilesOfTheSameProcess) {
  const TemporaryFolder folder;
  File first = File::open(folder.write("lock", "")), second = File::open(first.path());
  first.lock(File::Lock::kExclusive);
  EXPECT_FALSE(second.tryLock(File::Lock::kShared));
  first = File();
  EXPECT_TRUE(second.tryLock(File::Lock::kShared));
}

TEST(Paths, SplitAtTheLastSlashAndDot) {
  const auto parts = [](const char* path) {
    return std::vector{folderOf(path), stemOf(path), extensionOf(path)};
  };
  EXPECT_THAT(parts("/a.d/b.tar.gz"), ElementsAre("/a.d", "b.tar", ".gz"));
  EXPECT_THAT(parts("/.hidden"), ElementsAre("/", ".hidden", ""));
  EXPECT_THAT(parts("name"), ElementsAre("", "name", ""));
  EXPECT_EQ(joinPath("", "b") + joinPath("a/", "b") + joinPath("a", "/b"), "ba/b/b");
}

TEST(Library, TellsAMissingFileFromADamagedOne) {
  const TemporaryFolder folder;
  folder.write("damaged.so", std::string(4096, 'x'));
  EXPECT_EQ(Library::loadFrom(folder.path(), "damaged.so").failure(),
            Library::Failure::kWrongFormat);
  EXPECT_EQ(Library::loadFrom(folder.path(), "missing.so").failure(), Library::Failure::kNotFound);
  EXPECT_EQ(Library::loadFrom(folder.path(), "libm.so.6").find<double(double)>("cbrt")(8), 2);
  EXPECT_EQ(ownLibraryFolder(), canonicalPath(PROGRAM_FOLDER));
}

TEST(IniFile, TheDialectsDifferOnlyInWhatTheyForgive) {
  const std::string text =
      "\xEF\xBB\xBF[ One ]\r\n Key = a=b ; c \r\n ;note=1\nkey=second\n[Two]x\nlast=" +
      std::string(5000, 'v');
  const IniFile lenient = IniFile::parse("stray=1\n[broken\n" + text),
                strict = IniFile::parse(text, IniFile::Dialect::kStrict);
  EXPECT_EQ(lenient.value("one", "KEY"), "a=b ; c");
  EXPECT_EQ(strict.value(" one ", "KEY"), "a=b ; c");
  EXPECT_FALSE(lenient.find("One", ";note"));
  EXPECT_TRUE(strict.find(" One ", ";note"));
  EXPECT_EQ(strict.value("Two", "last").size(), 5000u);
  EXPECT_EQ(IniFile::parse("[a]\n[broken\n", IniFile::Dialect::kStrict).errorLine(), 2u);
  EXPECT_EQ(IniFile::parse("stray=1", IniFile::Dialect::kStrict).errorLine(), 1u);
}

TEST(IniFile, AnEditTouchesOnlyItsOwnLine) {
  const std::string text = "; top\n[a]\nx=1\ny=2\n\n[b]\nx=3";
  EXPECT_EQ(editIniText(text, "A", "X", "9"), "; top\n[a]\nX=9\ny=2\n\n[b]\nx=3\n");
  EXPECT_EQ(editIniText(text, "a", "z", "9"), "; top\n[a]\nx=1\ny=2\nz=9\n\n[b]\nx=3\n");
  EXPECT_EQ(editIniText(text, "c", "z", "9"), text + "\n[c]\nz=9\n");
  EXPECT_EQ(editIniText(text, "b", "x", std::nullopt), "; top\n[a]\nx=1\ny=2\n\n[b]\n");
  EXPECT_EQ(editIniText(text, "a", std::nullopt, std::nullopt), "; top\n[b]\nx=3\n");
  EXPECT_THROW(editIniText(text, "a", "x", "1\n[evil]"), std::invalid_argument);
}

}  // namespace
}  // namespace platform
