// Lists of administration requests on a file: what they change in its text, and what they refuse.
#include "svclayer/config/administration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/file.h"
#include "platform/paths.h"
#include "svclayer/runtime/owned.h"
#include "tests/support/own_process.h"

namespace svclayer {
namespace {

using enum protocol::AdminVerb;
using protocol::AdminResult;
using testing::EndsWith;
using testing::HasSubstr;
using List = AttributeList;

// With CR LF, and no line end after the last line.
const std::string kFile =
    "; ours\r\n[DataModel]\r\nVersion=1536\r\n\r\n"
    "[ServiceTemplate_0]\r\n23=Files\r\n21=pluto\r\n42=3\r\nDataSourceIPType=LFCSV\r\n\r\n"
    "; the agent\r\n[service_7]\r\n20 = Agent\r\n22=0\r\n24=tcp://127.0.0.1.7500\r\n"
    "  servicelogging = 0x1f  \r\nServiceSSLEnabled=Yes\r\n; about the next\r\n"
    "[Service_2]\r\nServiceName=Local\r\n76=A\r\n76=B";

// A record without its answer fields, so that the tables below can list requests in short form.
struct Request {
  protocol::AdminVerb subVerb;
  int32_t type = 0;
  List keys = {}, values = {};
};

// Attribute 20 is written as ServiceName in the file, and is the key by which these tests find a
// service.
List named(const char* service) { return List().add(20, service); }
// Builds the pair that ReplaceValues expects: the index of the old value, then the new one.
// replace("Local", 76, "C", 1) gives {76=1, 76=C}, which turns the values A, B into A, C.
Request replace(const char* service, uint32_t id, const auto& value, int32_t index = 0) {
  return {ReplaceValues, 2, named(service), List().add(id, index).add(id, value)};
}

// Holds one open model, and destroys it at the end. Two editors on the same path stand for two
// independent writers.
struct Editor {
  explicit Editor(const std::string& path) { BREMDM_INI_Open(&model, path.c_str(), nullptr); }
  ~Editor() { BREMDM_Destroy(model, nullptr); }

  // The code of the record that failed.
  AdminResult run(const std::vector<Request>& requests) {
    // The records outlive the call, so a test can read the answers and codes of the last run.
    records.clear();
    for (const Request& each : requests)
      records.push_back({each.subVerb, each.type, each.keys, each.values});
    // The null caller makes this an offline list, as a tool on the file would send it.
    const bool failed = BRADM_Admin_Execute(model, records, nullptr, nullptr) != 0;
    // Finds the first record with a code other than 0. The next check demands that there is one
    // exactly when the call fails.
    const auto culprit = std::ranges::find_if(records, &BRADM_AdminRecord::resultCode);
    EXPECT_EQ(failed, culprit != records.end());
    return AdminResult(failed ? culprit->resultCode : 0);
  }

  BREMDM_Handle* model = nullptr;
  std::vector<BRADM_AdminRecord> records;
};

// Each test gets a fresh folder with its own copy of kFile. `folder` must be declared before
// `path`, and `path` before `editor`, since each is built from the one before.
struct Administration : testing::Test {
  // Adds a Save to the requests, expects success, and returns the text that is then on disk.
  std::string saved(std::vector<Request> requests) {
    requests.push_back({Save});
    EXPECT_EQ(editor.run(requests), AdminResult::Success);
    return platform::readFile(path);
  }

  platform::TemporaryFolder folder;
  const std::string path = folder.write("bremdm.ini", kFile);
  Editor editor{path};
};

// An edit must keep the rest of the file byte for byte: comments, blanks, CR LF, spelling of keys
// and the missing last line end. Reversing it must give back exactly kFile.
TEST_F(Administration, AnEditChangesItsLinesAndItsReverseRestoresTheFile) {
  const List source = List().add(20, "Local").add(59, "Two");
  // `lines` is the text expected after the edit. In the first case 31 stands as 0x1f; 10 becomes
  // 0x0a, with the same base, width and surrounding blanks. A new service becomes Service_8, one
  // above the highest number in use, 7.
  const struct {
    Request edit, reverse;
    std::string lines;
  } cases[] = {
      {replace("Agent", 42, 10), replace("Agent", 42, 31), "  servicelogging = 0x0a  \r\n"},
      {replace("Agent", 207, 0), replace("Agent", 207, 1), "ServiceSSLEnabled=No\r\n"},
      {replace("Local", 76, " C ", 1), replace("Local", 76, "B", 1), "76=A\r\n76=C"},
      {replace("Local", 20, "Far"), replace("Far", 20, "Local"), "ServiceName=Far\r\n"},
      {{AddValues, 2, named("Agent"), List().add(30, "x; y")},
       {DeleteValues, 2, named("Agent"), List().add(30, 0)},
       "Yes\r\nServiceDescription=x; y\r\n; about the next"},
      {{AddValues, 2, named("Local"), List().add(76, "C")},
       {DeleteValues, 2, named("Local"), List().add(76, 2)},
       "76=B\r\nServiceAuthMethods=C"},
      {{AddEntity, 0, {}, List().add(0, 2).add(42, 5).add(20, "New")},
       {DeleteEntity, 2, named("New")},
       "76=B\r\n\r\n[Service_8]\r\nServiceName=New\r\nServiceLogging=5"},
      {{AddEntity, 6, {}, source}, {DeleteAllEntities, 6, {}, named("Local")}, "[DataSource_0]"},
  };
  const std::string mine = folder.write("mine", "my own");
  // The backup's name is already taken by a link to another file. A save that wrote through the
  // link would overwrite "my own".
  ASSERT_EQ(symlink(mine.c_str(), (path + ".bak").c_str()), 0);
  for (const auto& each : cases) {
    EXPECT_THAT(saved({each.edit}), HasSubstr(each.lines));
    // The backup holds the text from before this save, which is kFile in every round because the
    // round before restored it.
    EXPECT_EQ(platform::readFile(path + ".bak"), kFile);
    EXPECT_EQ(platform::readFile(mine), "my own");
    // Opened after the save, so the reverse works on what was really written and not on the first
    // editor's memory.
    Editor other(path);
    EXPECT_EQ(other.run({each.reverse, {Save}}), AdminResult::Success);
    ASSERT_EQ(platform::readFile(path), kFile) << each.lines;
    // The other editor wrote last, so the first one's model is now behind the file and its next
    // save would be refused. The swap hands the up-to-date model on to the next round.
    std::swap(editor.model, other.model);
  }
  // Deleting a section takes its own lines only; the comments before and after it stay.
  EXPECT_THAT(saved({{DeleteEntity, 2, named("Agent")}}),
              HasSubstr("LFCSV\r\n\r\n; the agent\r\n; about the next\r\n[Service_2]"));
}

// Each case puts one bad request after three good ones, and expects its code and no trace of the
// others.
TEST_F(Administration, AListWithARefusedRequestChangesNothing) {
  using enum AdminResult;
  const auto add = [](List values) { return Request{AddValues, 2, named("Local"), values}; };
  // Among the cases are a line break that would smuggle a second setting into the file, a name
  // with a path in it, index 2 where only 0 and 1 exist, a replacement without its new value, and
  // "local", which doesn't match "Local".
  const std::pair<Request, AdminResult> cases[] = {
      {add(List().add(30, "a\nServiceAuthMethods=Anonymous")), FileSyntax},
      {add(List().add(42, "many")), FileSyntax},
      {add(List().add(30, 5)), FileSyntax},
      {add(List().add(76, " ")), FileSyntax},
      {add(List().add(39, "No")), InvalidAttribute},
      {add(List().add(22, 0)), DuplicateEntity},
      {replace("Local", 20, "Agent"), DuplicateEntity},
      {replace("Local", 20, "../x"), FileSyntax},
      {replace("Local", 20, "All"), FileSyntax},
      {replace("Local", 20, "a=b"), FileSyntax},
      {replace("Local", 76, "C", 2), AttributeNotFound},
      {replace("local", 76, "C"), EntityNotFound},
      {{ReplaceValues, 2, named("Local"), List().add(76, 0)}, InvalidArgument},
      {{DeleteValues, 2, named("Local"), List().add(20, 0)}, MissingKey},
      {{DeleteEntity, 2}, MissingKey},
      {{DeleteEntity, 0, List().add(1, 20)}, EntityNotFound},
      {{AddEntity, 4, {}, List().add(13, 0).add(16, -1)}, MissingKey},
      {{GetVersion}, NotImplemented},
      {{GetAttributesOfThisService}, InvalidArgument},
      {{protocol::AdminVerb(10)}, NotImplemented},
  };
  for (const auto& [request, code] : cases) {
    // The registration and the Save come before the bad request on purpose: had they been carried
    // out in their turn, the file and the registration would already have changed.
    EXPECT_EQ(editor.run(
                  {replace("Agent", 42, 7), {RegisterService, 2, named("Local")}, {Save}, request}),
              code)
        << int(code);
    // The bad request is the fourth, and the code must be on that record.
    EXPECT_EQ(editor.records[3].resultCode, int(code));
    // Saving now writes the model in memory, so this also shows that the edit to 7 didn't stay
    // there.
    ASSERT_EQ(saved({}), kFile);
    ASSERT_FALSE(platform::pathExists(folder.pathOf("Local.registered")));
  }
}

// Values given with the request win over the template's, and attributes of a data source go into
// the section made for it.
TEST_F(Administration, ATemplateMakesAServiceAndItsDataSource) {
  const auto create = [](List values) {
    return Request{CreateServiceFromTemplate, 5, List().add(23, "Files"), values};
  };
  // Here 42=9 replaces the template's 3, and 284 lands in the data source. The address is made
  // from the template's host pluto and port 7501, as the agent has 7500.
  EXPECT_THAT(
      saved({create(named("One").add(42, 9).add(284, "here"))}),
      EndsWith("[Service_8]\r\nServiceName=One\r\nServiceConnectInfo=tcp://pluto.7501\r\n"
               "ServiceLogging=9\r\nServiceIdentification=Files\r\nServiceHost=pluto\r\n\r\n"
               "[DataSource_0]\r\nServiceName=One\r\nDataSourceName=Default\r\n"
               "DataSourceIPSchemaPath=here\r\nDataSourceIPType=LFCSV"));
  // An address without a port keeps its host and gets the next port, 7502, since service One holds
  // 7501.
  EXPECT_THAT(saved({create(named("Two").add(24, "tcp://10.0.0.1"))}),
              HasSubstr("=tcp://10.0.0.1.7502\r\n"));
  // {1=42} asks for attribute 42 alone. Two was made without a value for it, so the template's 3
  // must come back.
  ASSERT_EQ(editor.run({{FindAttributes, 2, named("Two"), List().add(1, 42)}, {ListKeys, 9}}),
            AdminResult::Success);
  EXPECT_EQ(BREM_AttrList_GetCount(editor.records[0].attributes.get()), 1);
  EXPECT_EQ(editor.records[0].attributes.integer(42), 3);
}

// Goes through the exported single calls on one model, each building on those before.
TEST_F(Administration, EachRequestHasACallOfItsOwn) {
  BREMDM_Handle* const model = editor.model;
  // Attribute 0 carries the type, 6 for a data source, because BRADM_Admin_Entity_Add has no
  // parameter for it.
  const auto source = [](const char* name) { return named("One").add(0, 6).add(59, name); };
  const List one = named("One"), two = named("One").add(59, "Two");
  List found, system;
  // The elements of a braced list are evaluated from left to right, which the calls rely on.
  // Attribute 76 goes from A, B to A, C by the replacement at index 1, and to C by the deletion at
  // index 0.
  const int results[] = {
      BRADM_Admin_SrvcTemplate_CreateService(model, List().add(23, "Files").get(), one.get(),
                                             nullptr),
      BRADM_Admin_Entity_Add(model, source("Two").get(), nullptr),
      BRADM_Admin_Entity_Add(model, source("Three").get(), nullptr),
      BRADM_Admin_Entity_Delete(model, 6, two.get(), nullptr),
      BRADM_Admin_Entity_AddKeyValues(model, 2, one.get(), List().add(76, "A").add(76, "B").get(),
                                      nullptr),
      BRADM_Admin_Entity_ReplaceKeyValues(model, 2, one.get(), List().add(76, 1).add(76, "C").get(),
                                          nullptr),
      BRADM_Admin_Entity_DeleteKeyValues(model, 2, one.get(), List().add(76, 0).get(), nullptr),
      BRADM_Admin_Entity_FindKeyValues(model, 2, one.get(), List().add(1, 76).get(),
                                       found.address(), nullptr),
      BRADM_Admin_OSService_Create(model, one.get(), nullptr),
      BRADM_Admin_GetOSInfoAttrs(GetOsName, nullptr, system.address(), nullptr)};
  EXPECT_THAT(results, testing::Each(0));
  EXPECT_STREQ(found.text(76), "C");
  EXPECT_STREQ(system.text(kBREM_OSATTRIB_NAME), "Linux");
  const auto sources = [&] {
    const EntityListPointer list = makeEntityList();
    BRADM_Admin_FindEntities(model, 6, one.get(), list.get(), true, nullptr);
    return BRADM_EntityList_GetCount(list.get());
  };
  // Two is already gone, so a second deletion must fail. The sources left are the one that came
  // with the template and Three, hence 2.
  EXPECT_NE(BRADM_Admin_Entity_Delete(model, 6, two.get(), nullptr), 0);
  EXPECT_EQ(sources(), 2);
  BRADM_Admin_Entity_DeleteAll(model, 6, one.get(), nullptr);
  EXPECT_EQ(sources(), 0);
  // Registering works at once, though the service itself has not been saved to the file.
  EXPECT_TRUE(platform::pathExists(folder.pathOf("One.registered")));
  BRADM_Admin_OSService_Delete(model, one.get(), nullptr);
  EXPECT_FALSE(platform::pathExists(folder.pathOf("One.registered")));
  EXPECT_EQ(platform::readFile(path), kFile);  // none of them saves
}

// Both editors open the same text; the first to save wins, and the second must not overwrite its
// work.
TEST_F(Administration, OfTwoWritersTheSecondIsToldAndTakesItsRegistrationBack) {
  // Set before the saves, so that the modes checked at the end can be seen to come from the
  // original.
  chmod(path.c_str(), 0664);
  // Opened before the first save, so its model is based on the old text.
  Editor second(path);
  const std::string first = saved({replace("Agent", 42, 1)});
  // The registration is carried out before the save is tried, so this failure exercises the undo
  // in the commit.
  EXPECT_EQ(second.run({replace("Agent", 42, 2), {RegisterService, 2, named("Local")}, {Save}}),
            AdminResult::FileChanged);
  EXPECT_EQ(platform::readFile(path), first);
  EXPECT_FALSE(platform::pathExists(folder.pathOf("Local.registered")));

  // Its changes can still go elsewhere, and every copy is as private as the original.
  EXPECT_EQ(BRADM_Admin_Save(second.model, folder.pathOf("copy.ini").c_str(), nullptr), 0);
  // The copy equals kFile, without the value 2, because the failed list never reached the second
  // model.
  EXPECT_EQ(platform::readFile(folder.pathOf("copy.ini")), kFile);
  BREMDM_File* file = nullptr;
  ASSERT_EQ(BREMDM_OpenHandle(folder.pathOf("other.ini").c_str(), true, &file, nullptr), 0);
  EXPECT_EQ(BREMDM_INI_SaveFromHandle(editor.model, file, nullptr), 0);
  EXPECT_EQ(BREMDM_CloseHandle(file, nullptr), 0);
  // The first editor's model has its edit, so writing it through a handle gives the same text as
  // its save did.
  EXPECT_EQ(platform::readFile(folder.pathOf("other.ini")), first);
  // Who may only read the file cannot open its lock, and so holds no save up.
  for (const auto& [name, mode] : {std::pair{"bremdm.ini", 0664},
                                   {"bremdm.ini.bak", 0664},
                                   {"copy.ini", 0664},
                                   {"other.ini", 0664},
                                   {"bremdm.ini.lock", 0620}}) {
    struct stat status;
    ASSERT_EQ(stat(folder.pathOf(name).c_str(), &status), 0);
    // The mask leaves the permission bits and drops the file type.
    EXPECT_EQ(status.st_mode & 0777, mode) << name;
  }
}

// Replacing a file by renaming needs rights on the folder only, so a save has to respect the
// file's own mode by itself.
TEST_F(Administration, AReadOnlyFileIsNotReplacedThoughItsFolderAllowsIt) {
  chmod(path.c_str(), 0444);
  chmod(folder.path().c_str(), 0777);
  // Root isn't bound by permission bits, so the rights are given up, in a process apart so that
  // the other tests keep theirs.
  support::inOwnProcess([&] {
    support::giveUpRoot();
    // The edit touches memory only and succeeds; it is the save that must fail.
    EXPECT_EQ(editor.run({replace("Agent", 42, 2)}), AdminResult{});
    EXPECT_NE(editor.run({{Save}}), AdminResult{});
    EXPECT_EQ(seteuid(getuid()), 0);  // the leak check at the exit needs the real user
  });
  EXPECT_EQ(platform::readFile(path), kFile);
}

TEST_F(Administration, ASandboxKeepsNobodyFromReadingTheFileThatItSaves) {
  // The test needs a file whose access list names a further reader, which not every file system
  // can store.
  if (!support::nameReader(path)) GTEST_SKIP() << "This file system has no access control lists.";
  support::inOwnProcess([&] {
    if (!support::forgetOtherAccounts()) return;
    EXPECT_EQ(editor.run({replace("Agent", 42, 2)}), AdminResult{});
    // The save must fail rather than leave a file that the named reader can no longer read.
    EXPECT_NE(editor.run({{Save}}), AdminResult{});
  });
  EXPECT_EQ(platform::readFile(path), kFile);
}

// Limits the size of files a child may write, in steps, so that its save is cut off at many
// different points.
TEST_F(Administration, AFullDiskOrAKillAtAnyPointOfASaveLeavesTheOldFileOrTheNew) {
  // The added value makes the new text longer than the old, so the limit can cut the new text
  // short.
  const Request longer{AddValues, 2, named("Local"), List().add(30, std::string(40, 'x'))};
  const std::string whole = saved({longer});
  // A file that outgrows the limit kills its writer, or with the signal ignored fails the write.
  for (const auto atLimit : {SIG_DFL, SIG_IGN}) {
    // Steps of 20 bytes, and the bound lets exactly one step reach whole.size(): for 450 bytes the
    // last is 460, after 440.
    for (rlim_t room = 0; room < whole.size() + 20; room += 20) {
      // Puts the old text back, as the round before may have left the new one.
      platform::writeFile(path, kFile);
      const pid_t child = fork();
      if (child == 0) {
        Editor own(path);
        // The core limit is 0 because the default action of SIGXFSZ would dump core in each killed
        // round.
        const rlimit limit{room, room}, noCore{};
        signal(SIGXFSZ, atLimit);
        setrlimit(RLIMIT_CORE, &noCore);
        setrlimit(RLIMIT_FSIZE, &limit);
        // _exit skips destructors, so the child doesn't delete the temporary folder that it shares
        // with its parent.
        _exit(int(own.run({longer, {Save}})));
      }
      int status;
      waitpid(child, &status, 0);
      // The status is 0 only if the child ended by itself with code 0; a kill by the signal and a
      // reported error both give something else.
      EXPECT_EQ(status == 0, room >= whole.size());
      EXPECT_EQ(platform::readFile(path), status == 0 ? whole : kFile) << room;
    }
  }
}

}  // namespace
}  // namespace svclayer
