// The application's identity, its folders and product information, and the small services.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstring>
#include <filesystem>
#include <set>
#include <thread>

#include "platform/file.h"
#include "platform/paths.h"
#include "platform/registry.h"
#include "stashroom/stashroom.h"
#include "tests/support/own_process.h"

namespace {

namespace fs = std::filesystem;
using support::inOwnProcess;

const std::string kLibraries = platform::canonicalPath(LIBRARY_FOLDER) + '/';

std::string fromLibraries(const std::string& path) { return fs::relative(path, kLibraries); }

template <typename Call>
std::string thrownBy(Call call) {
  try {
    call();
    return "";
  } catch (const std::string& text) {
    return text;
  }
}

TEST(AppParams, AProcessIsTheMainServerUnlessItSaysOtherwise) {
  const platform::TemporaryFolder scratch;
  fs::copy_file(TEST_REPOSITORY, scratch.pathOf("libQDlcsrvr.so"));
  inOwnProcess([&] {
    setenv("DORV27REGISTRY", "mine.conf", 1);
    SetApplication(9);
    EXPECT_STREQ(AppParams::GetServiceDisplayNameA(), "QRM DORV Tabulon Server 27.0");
    EXPECT_STREQ(AppParams::GetRegistryFile(), "mine.conf");
    EXPECT_FALSE(AppParams::SetRegistryFile("late.conf"));
    SetApplication(2);
    EXPECT_EQ(GetAppParams()->application, 1);
    AppParams::SetApplicationType(dlopen(scratch.pathOf("libQDlcsrvr.so").c_str(), RTLD_NOW));
    EXPECT_STREQ(GetAppParams()->serviceName, "QDServer");
    AppParams::SetApplicationType(nullptr);
    EXPECT_EQ(GetAppParams()->application, 1);
  });
  inOwnProcess([] {
    setenv("LMREGISTRY", "ignored", 1);
    SetApplication(3);
    EXPECT_TRUE(AppParams::SetRegistryFile(""));
    EXPECT_STREQ(AppParams::GetRegistryFile(), "lmrgstry.txt");
    EXPECT_FALSE(AppParams::SetServiceName(nullptr));
    EXPECT_TRUE(AppParams::SetServiceName("Mine"));
    EXPECT_STREQ(GetAppParams()->serviceName, "Mine");
    AppParams::SetClientNameAndVersion("client", "1.2.3.4");
    EXPECT_EQ(GetAppParams()->clientVersionParts[3], 4);
    AppParams::SetClientNameAndVersion("client", "1.2.3");
    EXPECT_EQ(GetAppParams()->clientVersionParts[0], 0);
    AppParams::SetClientType(CLIENT_THIN);
    EXPECT_TRUE(IsSaasEdition() && IsApplicationOnThinClient() && !IsApplicationOnCloud());
    AppParams::SetClientType(CLIENT_UNSET);
    EXPECT_EQ(AppParams::GetClientType(), CLIENT_ORDINARY);
  });
}

TEST(PathFinder, FoldersFollowTheLibraryAndAreCheckedWhenSet) {
  const platform::TemporaryFolder scratch;
  scratch.write("de/dorv.err", "");
  const std::string german = fromLibraries(scratch.pathOf("de"));
  inOwnProcess([&] {
    PathFinder& finder = *PathFactory::getPathInstance();
    EXPECT_EQ(PathFactory::getPathInstance(6), &finder);
    EXPECT_TRUE(finder.SetExePath("/ignored"));
    EXPECT_EQ(finder.GetLibPath(), kLibraries);
    const std::string& english = finder.GetStringTablePath();
    EXPECT_EQ(finder.GetTextFilePath(), kLibraries + "lang/en/");
    EXPECT_EQ(thrownBy([&] { finder.SetStringTablePath("none"); }), "Path not valid.");
    EXPECT_EQ(thrownBy([&] { finder.SetStringTablePath("lang"); }), "Filename not valid.");
    EXPECT_EQ(thrownBy([&] { finder.ValidatePath(scratch.pathOf("de/../de")); }), "");

    EXPECT_TRUE(finder.SetDefaultStringTablePath(german));
    EXPECT_TRUE(finder.SetDefaultStringTablePath(german));
    EXPECT_FALSE(finder.SetDefaultStringTablePath("lang/en"));
    EXPECT_EQ(finder.GetStringTablePath(), kLibraries + german + '/');
    EXPECT_EQ(finder.GetTextFilePath(), english);
    EXPECT_EQ(finder.GetEnglishStringTablePath(), english);
    EXPECT_EQ(finder.GetDefaultStringTablePath(), kLibraries + german + '/');
  });
  inOwnProcess([&] {
    PathFinder& finder = *PathFactory::getPathInstance(6);
    EXPECT_EQ(finder.GetExePath(), platform::canonicalPath(PROGRAM_FOLDER) + '/');
    EXPECT_EQ(finder.GetExePathEx().GetU8(), finder.GetExePath());
  });
}

TEST(ProductInformation, AKeyMatchesWholeAndTheLastLineWins) {
  const platform::TemporaryFolder scratch;
  const std::string file = scratch.write("product.inf",
                                         "x[Product]\nStray=1\n [Product]\r\nCommonRoot=first\n"
                                         "\tCommonRoot = ../shared/. \r\nCommonRootX=a\n"
                                         ";CommonRoot=no\nStartJVMAtStartup=Yes\n"
                                         "[Other]\nStartJVMAtStartup=yes\n");
  const DORVProdReader reader(fromLibraries(file).c_str());
  EXPECT_TRUE(DORVProdReader().getCommonRootPath().Empty());
  EXPECT_EQ(reader.getCommonRootPath().GetU8(), platform::canonicalPath(kLibraries + "../shared/"));
  EXPECT_TRUE(reader.getKey("[Product]", "Stray").Empty());
  EXPECT_EQ(reader.getKey("[Other]", "StartJVMAtStartup").GetU8(), "yes");
  EXPECT_FALSE(reader.startJVM());
}

TEST(ProductInformation, ComponentsAreLookedUpInTheRegistry) {
  const platform::TemporaryFolder store;
  setenv("TABULON_REGISTRY", store.path().c_str(), 1);
  const auto install = [](const std::string& key) {
    platform::RegistryKey(platform::RegistryRoot::kLocalMachine, "SOFTWARE\\Microsoft\\" + key)
        .setNumber("Install", 1);
  };
  install(R"(.NETFramework\AssemblyFolders\VARNOX.GLEM.2.9)");
  EXPECT_FALSE(IsGLEMInstalled() || IsDotNet1_1Installed());
  install(R"(.NETFramework\AssemblyFolders\VARNOX.GLEM.3.0.1)");
  install(R"(NET Framework Setup\NDP\v2.0.50727)");
  EXPECT_TRUE(IsGLEMInstalled() && IsDotNet1_1Installed());
}

TEST(RegistryMap, WalksInByteOrderAndSurvivesCloningItself) {
  DORVRegistryMap map;
  for (const char* key : {"a", "B", "ab", "a", "gone"}) map.InsertValue(key, key);
  map.InsertValue("a", map.GetValue("B"));
  map.Remove(map.GetNextKey("ab"));
  map.Clone(map);
  std::string walk;
  for (const char* key = map.GetFirstKey(); key; key = map.GetNextKey(key))
    walk += std::string(key) + '=' + map.GetValue(key) + ' ';
  EXPECT_EQ(walk, "B=B a=B ab=ab ");
  EXPECT_EQ(map.GetNextKey("aa"), nullptr);
  EXPECT_STREQ(map.GetValue("aa", "none"), "none");
}

TEST(MessageQueue, GivesTheOldestOrTheOneAskedFor) {
  inOwnProcess([] {
    const char* messages = "ABCD";
    const auto isWanted = [](const void* wanted, const void* message) { return wanted == message; };
    DorvwMsgQueue queue;
    for (int i : {0, 1, 2}) queue.Write(messages + i);
    EXPECT_EQ(queue.FindMessage(isWanted, messages + 3), nullptr);
    EXPECT_EQ(queue.FindMessage(isWanted, messages + 2), messages + 2);
    queue.Write(messages + 3);
    EXPECT_EQ(queue.Read(), messages);
    static std::string released;
    queue.DeleteAll([](const void* message) { released += *static_cast<const char*>(message); });
    EXPECT_EQ(released, "BD");
    EXPECT_EQ(queue.Read(), nullptr);
    const std::jthread writer([&] { queue.Write(messages); });
    EXPECT_EQ(queue.WaitAndRead(), messages);
  });
}

template <typename Step>
std::string through(Step step, const std::string& input) {
  unsigned char* output;
  int length;
  EXPECT_EQ(
      step(&output, &length, reinterpret_cast<const unsigned char*>(input.data()), input.size()),
      1);
  const std::string result(output, output + length);
  FreeOutData(output);
  return result;
}

int end(int (*step)(unsigned char**, int*)) {
  unsigned char* output;
  int length;
  const int result = step(&output, &length);
  FreeOutData(output);
  return result;
}

TEST(Cipher, AFirstUseWithoutDescriptorsDoesntSpoilTheNext) {
  inOwnProcess([] {
    char block[kCipherBlockSize] = {};
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit none{0, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_FALSE(EncryptBlocks(block, block, sizeof block));
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_TRUE(EncryptBlocks(block, block, sizeof block));
  });
}

// The thread sanitizer doesn't follow a process with threads into its child, and the address
// sanitizer may leave its own lock for memory taken there.
#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)
TEST(Cipher, AChildForkedWithinTheFirstUseCanUseItToo) {
  // The first use takes some milliseconds.
  for (int delay = 0; delay < 4000; delay += 250) {
    inOwnProcess([&] {
      char block[kCipherBlockSize] = {};
      std::thread first([] {
        char own[kCipherBlockSize] = {};
        EncryptBlocks(own, own, sizeof own);
      });
      std::this_thread::sleep_for(std::chrono::microseconds(delay));
      const pid_t child = fork();
      if (child == 0) {
        alarm(60);  // ends one that hangs
        _exit(!EncryptBlocks(block, block, sizeof block));
      }
      int status = -1;
      waitpid(child, &status, 0);
      first.join();
      EXPECT_EQ(status, 0) << delay;
    });
  }
}
#endif

TEST(Cipher, KeepsItsKeyThroughFailuresAndOtherProcessesHaveAnother) {
  const platform::TemporaryFolder scratch;
  const std::string plain(32, 'p');
  for (const char* name : {"one", "two"}) {
    inOwnProcess([&] {
      std::string secret = through(Encrypt, plain);
      scratch.write(name, secret);
      EXPECT_EQ(end(EndEncrypt), 1);
      EXPECT_EQ(through(Encrypt, plain.substr(12)), secret.substr(16));
      std::string apart = plain;
      EXPECT_TRUE(EncryptBlocks(apart.data(), apart.data(), 32));
      EXPECT_EQ(apart, secret);
      EXPECT_NE(end(EndEncrypt), 1);
      EXPECT_EQ(through(Decrypt, secret), plain);
      EXPECT_EQ(end(EndDecrypt), 1);
    });
  }
  EXPECT_NE(platform::readFile(scratch.pathOf("one")), platform::readFile(scratch.pathOf("two")));
}

TEST(Scrambler, ChangesOnlyThePasswordAndCanBeUndone) {
  std::string password;
  for (int byte = 1; byte < 256; ++byte)
    if (byte != ';') password += static_cast<char>(byte);
  const std::string typed = "Password=x;PWD=" + password + ";UID=u";
  std::set<std::string> forms;
  for (int round = 0; round < 3; ++round) {
    std::string text = typed;
    OdbcEncryptPassword(text, true, true);
    ASSERT_EQ(text.size(), typed.size() + password.size());
    for (const char character : text.substr(15, 2 * password.size()))
      EXPECT_TRUE(std::isgraph(character) && !std::strchr(";.'\"", character));
    forms.insert(text);
    OdbcEncryptPassword(text, false, true);
    EXPECT_EQ(text, typed);
  }
  EXPECT_EQ(forms.size(), 3u);

  std::string text = "PWD=a;Password=7g";
  OdbcEncryptPassword(text, false, false);
  EXPECT_EQ(text, "PWD=a;Password=A");
  char clear[] = "old";
  WipeClean(clear);
  EXPECT_STREQ(clear, "qqq");
  DORV_ShortString("7g7", clear);
  EXPECT_STREQ(clear, "");
}

}  // namespace
