// Settings on all three routes, and the application's code page, which is found among them.
#include "odbc/base/profile.h"

#include <gtest/gtest.h>
#include <odbcinst.h>
#include <sys/stat.h>
#include <unistd.h>

#include "odbc/base/code_pages.h"
#include "odbc/base/utilities.h"
#include "platform/accounts.h"
#include "platform/file.h"
#include "platform/registry.h"

namespace odbc {
namespace {

using namespace std::string_literals;

// The driver manager looks its folders up once, so all tests of this program share them.
const platform::TemporaryFolder settings;
const bool redirected = setenv("ODBCSYSINI", settings.path().c_str(), 1) == 0 &&
                        setenv("ODBCINI", settings.write("user.ini", "").c_str(), 1) == 0 &&
                        setenv("TABULON_REGISTRY", settings.path().c_str(), 1) == 0;

TEST(Profile, TheScramblingKeyIsASetting) {
  KvStringW byDefault = u"secret", bySetting = byDefault;
  kvCryptW(byDefault, CryptMode::kEncipher);
  ASSERT_EQ(bosWriteProfileStringA("ODBC", "ScrambleKey", "our own", "ODBCINST.INI"), 0);
  // The driver manager remembers what it read until ODBC.INI is written.
  bosWriteProfileStringA("ODBC", "", "", "ODBC.INI");
  kvCryptW(bySetting, CryptMode::kEncipher);
  EXPECT_NE(bySetting, byDefault);
  kvCryptW(bySetting, CryptMode::kDecipher);
  EXPECT_EQ(bySetting, u"secret");
  EXPECT_EQ(bosWriteProfileStringA("ODBC", "", "", "ODBCINST.INI"), 0);
}

TEST(Profile, EveryRouteWritesListsAndDeletes) {
  for (const std::string& name : {"ODBC.INI"s, "ODBCINST.INI"s, "/any/KVLIB"s,
                                  "HKEY_CURRENT_USER\\Own\\"s, settings.pathOf("kvlib.ini")}) {
    SCOPED_TRACE(name);
    const auto get = [&](const char* section, const char* key) {
      return bosGetProfileStringA(section, key, "none", name, true);
    };
    ASSERT_EQ(bosWriteProfileStringA("Büro", "Path", "/größe/日本", name, true), 0);
    ASSERT_EQ(bosWriteProfileStringA("Büro", "Other", "1", name, true), 0);
    EXPECT_EQ(get("Büro", "path"), "/größe/日本");
    EXPECT_EQ(bosGetProfileStringW(u"Büro", u"Path", {}, platform::toUtf16(name), true),
              u"/größe/日本");
    EXPECT_EQ(get("", ""), "Büro\0"s);
    EXPECT_EQ(get("Büro", ""), "Path\0Other\0"s);

    char cut[9];
    EXPECT_EQ(bosGetProfileStringA("Büro", "", "", cut, name, true), 7u);
    EXPECT_EQ(std::string(cut, 9), "Path\0Ot\0\0"s);

    ASSERT_EQ(bosWriteProfileStringA("Büro", "Path", "", name, true), 0);
    EXPECT_EQ(get("Büro", "Path"), "none");
    ASSERT_EQ(bosWriteProfileStringA("Büro", "", "", name, true), 0);
    EXPECT_EQ(get("Büro", "Other"), "none");
  }
  EXPECT_NE(bosWriteProfileStringA("s", "k", "v", settings.pathOf("missing/file.ini")), 0);
}

TEST(Profile, AFileThatTheUserMayOnlyReadIsReadAllTheSame) {
  const std::string path = settings.pathOf("user.ini");
  ASSERT_EQ(bosWriteProfileStringA("shared", "Host", "/srv/survey.ini", "ODBC.INI"), 0);
  chmod(settings.path().c_str(), 0755);
  chmod(path.c_str(), 0444);
  {
    std::optional<platform::Impersonation> ordinaryUser;
    if (geteuid() == 0) ordinaryUser.emplace(*platform::findAccount("nobody"));
    EXPECT_EQ(bosGetProfileStringA("shared", "host", "none", "ODBC.INI"), "/srv/survey.ini");
    EXPECT_EQ(bosGetProfileStringA("shared", "Port", "none", "ODBC.INI"), "none");
    EXPECT_EQ(bosGetProfileStringA("shared", "", "none", "ODBC.INI"), "Host\0"s);
    EXPECT_EQ(bosGetProfileStringA("", "", "none", "ODBC.INI"), "shared\0"s);
    EXPECT_EQ(kvDataSourceKeys(u"shared"), std::vector<KvStringW>{u"Host"});
    SQLSetConfigMode(ODBC_SYSTEM_DSN);
    EXPECT_EQ(bosGetProfileStringA("shared", "Host", "none", "ODBC.INI"), "none");
    EXPECT_EQ(kvDataSourceKeys(u"shared"), std::vector<KvStringW>());
    SQLSetConfigMode(ODBC_BOTH_DSN);
  }
  chmod(path.c_str(), 0644);
  EXPECT_EQ(bosWriteProfileStringA("shared", "", "", "ODBC.INI"), 0);
}

TEST(Profile, AChangeOfADataSourceShowsAtOnceInItsKeys) {
  using Keys = std::vector<KvStringW>;
  for (const auto& [key, value, keys] : {std::tuple{"Driver", "any", Keys{u"Driver"}},
                                         {"Größe", "1", {u"Driver", u"Größe"}},
                                         {"Driver", "", {u"Größe"}},
                                         {"", "", {}}}) {
    ASSERT_EQ(bosWriteProfileStringA("changing", key, value, "ODBC.INI"), 0);
    EXPECT_EQ(kvDataSourceKeys(u"changing"), keys);
  }
}

TEST(Profile, AKnownNameStandsForItsRegistryKey) {
  platform::RegistryKey(platform::RegistryRoot::kLocalMachine, "SOFTWARE\\VELOMARCH\\S")
      .setText("k", "v");
  EXPECT_EQ(bosGetProfileStringA("S", "k", "", "VELOMARCH"), "v");
  EXPECT_EQ(bosGetProfileStringA("S", "k", "", "MARCH.INI"), "");
  EXPECT_EQ(bosGetProfileStringA("S", "k", "", "HKEY_LOCAL_MACHINE\\SOFTWARE\\VELOMARCH\\"), "");
}

TEST(ApplicationCodePage, TheNearestSettingWins) {
  const auto set = [](const char* file, const char* section, const char* key, const char* value) {
    ASSERT_EQ(bosWriteProfileStringA(section, key, value, file), 0);
  };
  EXPECT_EQ(kvGetAppCodePage(u"DSN=a;b"), kCodePageUtf8);
  set("ODBCINST.INI", "ODBC", "AppCodePage", "1250");
  set("ODBC.INI", "a;b", "AppCodePage", "99");  // unknown, so passed over
  EXPECT_EQ(kvGetAppCodePage(u"DSN={a;b}"), 2250);
  set("ODBC.INI", "ODBC", "IANAAppCodePage", "5");
  EXPECT_EQ(kvGetAppCodePage(u"DSN={a;b}"), 5);
  set("ODBC.INI", "a;b", "IANAAppCodePage", "6");
  EXPECT_EQ(kvGetAppCodePage(u"DSN={a;b};PWD={;IACP=7};ACP=2;ACP=99"), 6);
  EXPECT_EQ(kvGetAppCodePage(u"DSN={a;b};acp=3"), 2011);
  EXPECT_EQ(kvGetAppCodePage(u"ACP=3; IanaAppCodePage = 8"), 8);
  set("ODBC.INI", "a;b", "", "");
  set("ODBC.INI", "ODBC", "", "");
  set("ODBCINST.INI", "ODBC", "", "");
}

}  // namespace
}  // namespace odbc
