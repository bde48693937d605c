// jvmcfg.ini in a home of the test's own.
#include <gmock/gmock.h>

#include "jvmhost/configuration.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "stashroom/path_finder.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::StartsWith;

// Checks both readers against one file whose entries each show a rule: names matched by their
// beginning, an indented comment, several library paths with an empty one among them, and a second
// "=" in a value. The first test asks for the library and the options without the file, with it,
// and once more with jars in place. The second gives ConfigReader buffers that barely fit or are
// too small.
constexpr char kFile[] = R"(
[jvm info and more]
  ; a comment
jvm_lib_path_first=./jre/
jvm_lib_path=/opt/native
jvm_lib_path_none=
jvm_filename=libjvm.so
jvm_path_separator=:
[Startup Parameters]
-Dab=1
-Da=x=2
-Xmx512m
-Dtabulon.home=/no/such/folder
-Dapplication.home=/tmp/../tmp
)";

TEST(JvmConfiguration, TheFileGivesTheLibraryAndTheOptions) {
  const platform::TemporaryFolder folder;
  const std::string home = folder.path() + "/";
  const JVMConfigReader reader(home);
  // Shows that a failure empties the string.
  std::string library = "before";
  std::vector<std::string> options;
  reader.GetJVMLibraryPath(library);
  EXPECT_EQ(library, "");
  EXPECT_EQ(reader.GetJVMOptions(options), 0);

  folder.write("jvmcfg.ini", kFile);
  reader.GetJVMLibraryPath(library);
  EXPECT_EQ(library, home + "./jre/libjvm.so");
  reader.GetJVMOptions(options);
  // No jar exists yet, so the class path is the home. The folder that doesn't exist gives way to
  // that of the executable, and "/tmp/../tmp" comes back shortened.
  EXPECT_THAT(options, ElementsAre("-Djava.library.path=" + home + "./jre/:/opt/native:" + home,
                                   "-Djava.class.path=" + home, "-Dab=1", "-Da=x=2", "-Xmx512m",
                                   "-Dtabulon.home=" + PathFactory::getPathInstance()->GetExePath(),
                                   "-Dapplication.home=/tmp", StartsWith("-Djava.io.tmpdir=/")));

  platform::createFolders(home + "reports1/support");
  for (const char* name : {"b.jar", "a.jar", "a.txt", "reports1/support/c.jar"})
    folder.write(name, "");
  reader.GetJVMOptions(options);
  EXPECT_EQ(options[1], "-Djava.class.path=" + home + "a.jar:" + home + "b.jar:" + home +
                            "reports1/support/c.jar");
}

TEST(JvmConfiguration, ListsAndValuesKeepToTheBuffer) {
  const platform::TemporaryFolder folder;
  const std::string path = folder.write("any.ini", kFile);
  const auto read = [&](const char* section, const char* key, int size) {
    std::vector<char> buffer(size);
    const int length =
        ConfigReader().Read(section, key, "unused", buffer.data(), size, path.c_str());
    // Built with the returned length, so that the zeros between the names are compared too.
    return std::string(buffer.data(), length);
  };
  // 17 + 1 + 18 + 1 = 37, an exact fit.
  EXPECT_EQ(read("", "", 37), "jvm info and more\0Startup Parameters\0"s);
  // The two keys take 5 + 4 = 9 bytes. "-Xmx512m" would need 9 more and there are only 8, so the
  // list ends.
  EXPECT_EQ(read("startup", "", 17), "-Dab\0-Da\0"s);
  // "-Dab" comes before "-Da" in the file and matches by its beginning.
  EXPECT_EQ(read("Startup", "-DA", 9), "1");
  EXPECT_EQ(read("JVM Info", "jvm_filename", 4), "lib");
  EXPECT_EQ(read("JVM Info", "-Dab", 9), "");
}

}  // namespace
