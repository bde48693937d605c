// Data sources through SQLConfigDataSource, and the conversation with the sheet without its window.
#include "odbc/dialogs/setup.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <functional>

#include "odbc/dialogs/testing/settings.h"
#include "platform/accounts.h"
#include "platform/export.h"

namespace {

// The installer's writes are counted down: the one that reaches 0 fails, and with `staysBroken` all
// that follow. With `lies` they claim to have succeeded.
struct {
  int left = -1;
  bool staysBroken = false, lies = false;
} writes;

std::function<void()> beforeTheNextWrite;

}  // namespace

// Exported so that the setup library's calls are bound to this function; the installer's own is
// found behind it with RTLD_NEXT. With `left` at 2, two writes pass and the third fails.
EXPORTED BOOL SQLWritePrivateProfileString(LPCSTR name, LPCSTR key, LPCSTR value, LPCSTR file) {
  // The hook is emptied before it runs, so it acts once and a write made inside it would not call
  // it again.
  if (beforeTheNextWrite) std::exchange(beforeTheNextWrite, nullptr)();
  if (writes.left == 0) {
    // A single failure moves the counter on to -1 and later writes pass; with `staysBroken` it
    // stays at 0 and they fail too.
    writes.left -= !writes.staysBroken;
    return writes.lies;
  }
  --writes.left;
  return reinterpret_cast<decltype(&SQLWritePrivateProfileString)>(dlsym(RTLD_NEXT, __func__))(
      name, key, value, file);
}

namespace odbc::dialogs {
namespace {

using testing::HasSubstr;
using Kind = Message::Kind;

const std::string kOld = "[Old]\nDriver=Ours\nHost=/a.ini\nWorkArounds=8\nTranslationDll=/t.so\n";

// `attributes` are parted by "|". Gives "ok", or the installer's last error.
std::string config(WORD request, std::string attributes, HWND window = nullptr) {
  // "DSN=a|LB=1" becomes two terminated texts: the '\0' added below ends the last one, and that of
  // c_str() is the empty text that ends the list.
  std::ranges::replace(attributes, '|', '\0');
  if (SQLConfigDataSource(window, request, "Ours", (attributes + '\0').c_str())) return "ok";
  std::string error = "no installer error";
  DWORD code = 0;
  char text[600];
  // Records count from 1 and the loop ends at the first that doesn't exist, so the last one is
  // kept. Its code comes first in the result, as in "9 Invalid data source name.".
  for (WORD record = 1; SQL_SUCCEEDED(SQLInstallerError(record, &code, text, sizeof text, nullptr));
       ++record)
    error = std::to_string(code) + ' ' + text;
  return error;
}

// Plays the sheet's part by sending back what the setup offered. merge() leaves the keys that
// `more` has already, so the caller's values win.
Message saveAs(BaseSetup& setup, const std::string& name, Fields more = {}) {
  more.merge(setup.sheetRequest().fields);
  more[field::kName] = name;
  return setup.save({Kind::kSave, more});
}

TEST(Setup, AddsConfiguresAndRemovesSilentlyInEitherFile) {
  const Settings& settings = Settings::reset();
  // HST and host mean the same keyword, and Host gets the value of the second. The blanks around
  // Local are dropped, PWD isn't stored, and keywords not given get their defaults.
  EXPECT_EQ(config(ODBC_ADD_DSN, "DSN=Café|HST=/short|host=/é;x.ini|PRT= Local |LB=1|PWD=secret"),
            "ok");
  EXPECT_EQ(settings.content(),
            "[Café] Driver=Ours Description= Host=/é;x.ini Port=Local ServerDataSource= "
            "LoadBalancing=1 ConnectionRetryCount=0 ConnectionRetryDelay=3 AlternateServers= "
            "DriverCompatibility=0 CustomProperties= WorkArounds=536870912");
  const std::string ofUser = settings.content();

  EXPECT_EQ(config(ODBC_ADD_SYS_DSN, "DSN=Café|SDSN=s|CRC=4"), "ok");
  // The name is found without regard to case but keeps its spelling, [Café]. ServerDataSource=s
  // and ConnectionRetryCount=4 remain from the call before, since a change keeps what it isn't
  // given.
  EXPECT_EQ(config(ODBC_CONFIG_SYS_DSN, "DSN=café|(a driver)|CRD=9|ASRV=(a)|DCOMP=1|CUPS=a=b"),
            "ok");
  EXPECT_EQ(settings.content("odbc.ini"),
            "[Café] Driver=Ours Description= Host= Port= ServerDataSource=s LoadBalancing=0 "
            "ConnectionRetryCount=4 ConnectionRetryDelay=9 AlternateServers=(a) "
            "DriverCompatibility=1 CustomProperties=a=b WorkArounds=536870912");
  EXPECT_EQ(config(ODBC_REMOVE_SYS_DSN, "DSN=Café"), "ok");
  EXPECT_EQ(settings.content("odbc.ini"), "");
  EXPECT_EQ(settings.content(), ofUser);
  EXPECT_EQ(config(ODBC_REMOVE_DSN, "DSN=Café"), "ok");
  EXPECT_EQ(settings.content(), "");
}

TEST(Setup, LongValuesAndOtherKeywordsSurviveAndComeFromTheFileAsItIsNow) {
  // sizeof counts the terminator, which makes up for the '=', so keyword, '=' and value together
  // fill a line to exactly kLongestIniLine bytes.
  const std::string longest(kLongestIniLine - sizeof "CustomProperties", 'p');
  const std::string byPath = "[Old]\nDriver=" LIBRARY_FOLDER "/../lib/libodbcdriver.so\n";
  const Settings& settings = Settings::reset(byPath + "Port=cached\n");
  // Reading the section here lets the installer remember Port=cached. The file is then rewritten,
  // and the change below must start from Port=new.
  const BaseSetup fillsTheCache(ODBC_CONFIG_DSN, "Ours", "DSN=Old\0");
  Settings::reset(byPath + "Port=new\nWorkArounds=8\nCustomProperties=" + longest + '\n');
  EXPECT_EQ(config(ODBC_CONFIG_DSN, "DSN=Old|Description=" + std::string(900, 'd') +
                                        "|Host=" + std::string(900, 'h')),
            "ok");
  EXPECT_THAT(settings.content(), HasSubstr("Port=new WorkArounds=8 CustomProperties=" + longest +
                                            " Description=" + std::string(900, 'd') +
                                            " Host=" + std::string(900, 'h') + ' '));
}

TEST(Setup, RefusalsAreToldAndChangeNothing) {
  const Settings& settings = Settings::reset(kOld + "[Theirs]\nDriver=Other\n[ODBC]\nTrace=0\n");
  const std::string before = settings.content();
  // The leading number is the installer's code: 8 is ODBC_ERROR_INVALID_KEYWORD_VALUE, 9 is
  // ODBC_ERROR_INVALID_DSN. "Host=" takes 5 of a line's 998 bytes and leaves 993, so 994 are one
  // too many. A line break inside a value would begin a Driver line of its own.
  const std::tuple<WORD, std::string, std::string> cases[] = {
      {ODBC_ADD_DSN, "Host=x", "9 Invalid data source name."},
      {ODBC_ADD_DSN, "DSN=a[b", "9 Invalid data source name."},
      {ODBC_ADD_DSN, "DSN=a\nb", "9 Invalid data source name."},
      {ODBC_ADD_DSN, "DSN=Umfrage der Bürgerämter im März 25", "longer than 32 bytes"},
      {ODBC_ADD_DSN, "DSN=ODBC data sources", "9 The name"},
      {ODBC_REMOVE_DSN, "DSN=Absent", "The user has no data source \"Absent\"."},
      {ODBC_REMOVE_SYS_DSN, "DSN=Old", "The system has no data source \"Old\"."},
      {ODBC_REMOVE_DSN, "DSN=odbc", "9 The name"},
      {ODBC_ADD_DSN, "DSN=New|(comment)", "8 Attribute 2"},
      {ODBC_ADD_DSN, "DSN=New|Port=a|PORT=b", "8 PORT is given twice"},
      {ODBC_CONFIG_DSN, "DSN=Old|Port=p|CUPS=a\nDriver=/evil.so",
       "8 The value of CustomProperties"},
      {ODBC_CONFIG_DSN, "DSN=Old|Host=" + std::string(994, 'h'), "room for 993 bytes"},
      {ODBC_ADD_DSN, "DSN=theirs", "another driver: Other"},
      {ODBC_CONFIG_DSN, "DSN=Theirs", "another driver: Other"},
      {ODBC_REMOVE_DSN, "DSN=Theirs", "another driver: Other"},
  };
  for (const auto& [request, attributes, error] : cases) {
    EXPECT_THAT(config(request, attributes), HasSubstr(error)) << attributes;
    EXPECT_EQ(settings.content(), before) << attributes;
  }
}

TEST(Setup, ADataSourceFollowsAnInstallationThatHasMoved) {
  // The path leads nowhere, but it ends in the driver's file name, so the section still counts as
  // Ours. The change then puts the registered name in place of the path.
  const Settings& settings = Settings::reset("[Old]\nDriver=/gone/libodbcdriver.so\nPort=p\n");
  EXPECT_EQ(config(ODBC_CONFIG_DSN, "DSN=Old|Host=/a.ini"), "ok");
  EXPECT_THAT(settings.content(),
              testing::StartsWith("[Old] Driver=Ours Port=p Description= Host=/a.ini "));
}

TEST(Setup, RenamesKeepEverythingAndReplaceNothing) {
  const Settings& settings = Settings::reset(kOld + "[Taken]\nDriver=Ours\n");
  BaseSetup setup(ODBC_CONFIG_DSN, "Ours", "DSN=Old\0");
  // Even with leave to replace, a rename onto another data source is refused, and "taken" meets
  // [Taken] despite its case.
  EXPECT_THAT(saveAs(setup, "taken", {{field::kMayReplace, ""}})[field::kText],
              HasSubstr("exists already"));
  // One setup does the three renames in a row, so each must start from the name last saved. "OLD"
  // differs from "Old" only in case and is still a rename.
  for (const std::string name : {"OLD", "First", "Second"}) {
    EXPECT_EQ(saveAs(setup, name).kind, Kind::kSaved);
    EXPECT_THAT(settings.content(), testing::StartsWith("[Taken] Driver=Ours [" + name +
                                                        "] Driver=Ours Host=/a.ini WorkArounds=8 "
                                                        "TranslationDll=/t.so Description="));
    EXPECT_EQ(std::ranges::count(settings.content(), '['), 2);
  }
}

TEST(Setup, AWriteThatFailsAtAnyStepLeavesTheOldDataSourceWhole) {
  const std::tuple<const char*, bool, bool> cases[] = {{"New", false, false}, {"New", true, false},
                                                       {"New", false, true},  {"Old", false, false},
                                                       {"OLD", false, false}, {"OLD", true, false}};
  for (const auto& [name, staysBroken, lies] : cases) {
    for (int step = 0;; ++step) {
      const Settings& settings = Settings::reset(kOld);
      const std::string before = settings.content();
      BaseSetup setup(ODBC_CONFIG_DSN, "Ours", "DSN=Old\0Host=/b.ini\0");
      writes = {step, staysBroken, lies};
      const Kind outcome = saveAs(setup, name).kind;
      // Above 0 the failing write was not reached. At exactly 0 the writes may just have run out,
      // which only costs one more round.
      const bool hasFailed = std::exchange(writes, {}).left <= 0;
      // A save may get over a failure, but then the file must hold the whole change.
      if (outcome == Kind::kSaved) {
        EXPECT_THAT(settings.content(), testing::StartsWith('[' + std::string(name) + ']'));
        EXPECT_THAT(settings.content(), HasSubstr("Host=/b.ini WorkArounds=8"));
        if (hasFailed) continue;
        // The loop ends one step after the number of writes made, so this asks for at least nine.
        // If the replaced function weren't called, the end would come at step 1.
        EXPECT_GT(step, 9);
        break;
      }
      EXPECT_EQ(settings.content(), before) << name << ' ' << step;
    }
  }
}

// The data source itself fits, so only the one behind it shows that the file was cut.
TEST(Setup, ADiskThatFillsCutsNoOtherDataSourceOff) {
  const std::string before = "; mine\n" + kOld + "[Last]\nKey=" + std::string(900, 'k') + '\n';
  const Settings& settings = Settings::reset(before);
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // Ten bytes more than the file has now: "Port=Local" and its line end alone need 11, so the new
  // file can't be written whole.
  const rlimit full = {before.size() + 10, usual.rlim_max};
  // A write past the limit raises SIGXFSZ, which by default ends the process. Ignored, it leaves
  // the write to fail with an error.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &full);
  const std::string outcome = config(ODBC_CONFIG_DSN, "DSN=Old|Port=Local");
  setrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, handler);
  EXPECT_THAT(outcome, HasSubstr("cannot be written"));
  EXPECT_EQ(platform::readFile(settings.pathOf("user.ini")), before);
}

TEST(Setup, SeveralAtOnceLoseNothing) {
  const Settings& settings = Settings::reset(kOld);
  const std::string names = "123";
  std::vector<pid_t> setups;
  for (const char name : names) {
    setups.push_back(fork());
    // _exit ends the child without the rest of the tests or the destructors of static objects,
    // such as the settings folder that the parent still uses.
    if (setups.back() == 0) _exit(config(ODBC_ADD_DSN, std::string("DSN=New") + name) != "ok");
  }
  for (const pid_t setup : setups) {
    int status = -1;
    waitpid(setup, &status, 0);
    EXPECT_EQ(status, 0);
  }
  EXPECT_THAT(settings.content(), testing::StartsWith("[Old] Driver=Ours Host=/a.ini"));
  for (const char name : names)
    EXPECT_THAT(settings.content(), HasSubstr(std::string("[New") + name + "] Driver=Ours "));
}

TEST(Setup, EachOfTwoSheetsWritesOnlyWhatItsUserHasChanged) {
  const Settings& settings = Settings::reset(kOld + "Description=mine\n");
  BaseSetup first(ODBC_CONFIG_DSN, "Ours", "DSN=Old\0"), second = first;
  const Message shown = first.sheetRequest();
  const auto saveWith = [&](BaseSetup& setup, Fields changed) {
    // merge() moves entries out of its source, so it is given a copy and `shown` stays complete
    // for the next call.
    changed.merge(Fields(shown.fields));
    return setup.save({Kind::kSave, changed}).kind;
  };
  EXPECT_EQ(saveWith(second, {{"Port", "Sales"}, {"Description", ""}}), Kind::kSaved);
  // The sheet of `first` still sends Description=mine and an empty Port. Both equal what `first`
  // knows, so the values from `second` survive. The repeat checks that saving hasn't made `first`
  // take the file's newer values as known: the stale ones would then look like changes and be
  // written back.
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(saveWith(first, {{"Host", "/b.ini"}}), Kind::kSaved);
    EXPECT_THAT(settings.content(),
                testing::StartsWith("[Old] Driver=Ours Host=/b.ini WorkArounds=8 "
                                    "TranslationDll=/t.so Description= Port=Sales "));
  }
  const std::string before = settings.content();
  EXPECT_EQ(config(ODBC_REMOVE_DSN, "DSN=Old"), "ok");
  // The data source has gone meanwhile. Saving brings back the complete section, even Port=Sales
  // from `second`, and not just the changed Host.
  EXPECT_EQ(saveWith(first, {{"Host", "/b.ini"}}), Kind::kSaved);
  EXPECT_EQ(settings.content(), before);
}

TEST(Setup, ANewDataSourceReplacesAllValuesOfAnOldOneOnlyIfTheUserAgrees) {
  const Settings& settings = Settings::reset(kOld);
  const std::string before = settings.content();
  BaseSetup setup(ODBC_ADD_DSN, "Ours", nullptr);
  EXPECT_EQ(saveAs(setup, "Old").kind, Kind::kExistsAlready);
  EXPECT_EQ(settings.content(), before);
  // With the user's consent Host falls back to its empty default, while WorkArounds=8 and
  // TranslationDll stay from the old section.
  EXPECT_EQ(saveAs(setup, "Old", {{field::kMayReplace, ""}}).kind, Kind::kSaved);
  EXPECT_THAT(settings.content(),
              testing::StartsWith("[Old] Driver=Ours Host= WorkArounds=8 TranslationDll=/t.so "));
}

// Editors and odbcinst don't wait for a setup.
TEST(Setup, WhatAnotherProgramWritesMeanwhileIsKept) {
  const Settings& settings = Settings::reset(kOld);
  // Called from inside an installer write, so the file changes after the setup has begun its work.
  const auto writeTheirs = [&] { settings.write("user.ini", "[Theirs]\nDriver=Other\n" + kOld); };
  beforeTheNextWrite = writeTheirs;
  EXPECT_EQ(config(ODBC_CONFIG_DSN, "DSN=Old|Port=Sales"), "ok");
  EXPECT_THAT(settings.content(), testing::StartsWith("[Theirs] Driver=Other [Old] Driver=Ours "));
  EXPECT_THAT(settings.content(), HasSubstr("Port=Sales"));
  beforeTheNextWrite = writeTheirs;
  EXPECT_EQ(config(ODBC_REMOVE_DSN, "DSN=Old"), "ok");
  EXPECT_EQ(settings.content(), "[Theirs] Driver=Other");
}

// It takes the rest of such a line for another.
TEST(Setup, ALineThatIsTooLongForTheInstallerIsNotBroken) {
  const std::string theirs =
      "[Theirs]\nDriver=Other\nToken=" + std::string(2 * kLongestIniLine, 't') + '\n';
  const Settings& settings = Settings::reset(theirs);
  EXPECT_THAT(config(ODBC_ADD_DSN, "DSN=New"), HasSubstr("more than 998 bytes"));
  EXPECT_EQ(platform::readFile(settings.pathOf("user.ini")), theirs);
}

TEST(Setup, AReadOnlyFileStaysAsItIs) {
  const Settings& settings = Settings::reset(kOld);
  const std::string before = settings.content();
  chmod(settings.path().c_str(), 0755);
  chmod(settings.pathOf("user.ini").c_str(), 0444);
  {
    std::optional<platform::Impersonation> notRoot;
    // Root may write to read-only files, so the test takes on an account that can't. The block
    // ends this before the mode is set back.
    if (geteuid() == 0) notRoot.emplace(*platform::findAccount("nobody"));
    BaseSetup setup(ODBC_CONFIG_DSN, "Ours", "DSN=Old\0");
    EXPECT_EQ(setup.sheetRequest()["Host"], "/a.ini");
    for (const char* name : {"Old", "New"})
      EXPECT_THAT(saveAs(setup, name)[field::kText],
                  testing::EndsWith("written to odbc.ini. Permission denied."));
    EXPECT_THROW(setup.remove(), Refusal);
    EXPECT_THAT(config(ODBC_REMOVE_DSN, "DSN=Absent"), HasSubstr("no data source"));
  }
  // The tests share one folder, so the next reset() must be able to write the file again.
  chmod(settings.pathOf("user.ini").c_str(), 0644);
  EXPECT_EQ(settings.content(), before);
}

TEST(Setup, AWindowHandleIsNeverLookedAtAndNeedsADisplay) {
  const Settings& settings = Settings::reset(kOld);
  // Without either variable showWindow gives up before it starts the program, and the request
  // fails with code 11, ODBC_ERROR_REQUEST_FAILED.
  unsetenv("DISPLAY");
  unsetenv("WAYLAND_DISPLAY");
  EXPECT_THAT(config(ODBC_ADD_DSN, "DSN=New", HWND(1)),
              HasSubstr("11 The dialog cannot be created"));
  EXPECT_EQ(config(ODBC_REMOVE_DSN, "DSN=Old", HWND(1)), "ok");
  EXPECT_EQ(settings.content(), "");
}

}  // namespace
}  // namespace odbc::dialogs
