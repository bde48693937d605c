// Authentication, administration requests, logons and what a logon tells its client.
#include <grp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "tests/service/service_fixture.h"

namespace support {
namespace {

constexpr char kRiddle[] =
    "[Mechanism_0]\nMechanismName=Riddle\nMechanismLocator=libriddle_mechanism."
    "so\nMechanismInitRoutine=RiddleInit\n";

// The result code, then "id=value" for each attribute of the entities and of the answer.
std::vector<std::string> admin(Session& session, int32_t verb, int32_t option,
                               const AttributeList& values = {}) {
  Body reply = session.call(
      Verb::Admin, Body().numbers(1, verb).handle(option).attributes({}).attributes(values));
  reply.number(), reply.number();
  std::vector<std::string> lines = {std::to_string(reply.number())};
  const auto readList = [&] {
    AttributeList list;
    BRADM_Stream_GetAttrList(reply.stream.get(), list.address());
    for (const BREM_Attr* each : list)
      lines.push_back(std::to_string(each->id) + "=" +
                      (each->type == kBREM_TYPE_STRING
                           ? BREM_Attr_GetString(each)
                           : std::to_string(BREM_Attr_GetInteger(each))));
  };
  for (int32_t entities = reply.fullNumber(); entities > 0; --entities) reply.number(), readList();
  readList();
  return lines;
}

AttributeList wanted(std::initializer_list<int32_t> ids) {
  AttributeList list;
  for (int32_t id : ids) list.add(kBREM_ATTRIB_ATTRIBUTEID, id);
  return list;
}

// The server's status and token.
std::string authenticate(Session& session, std::string_view mechanism, std::string_view token) {
  Body reply = session.call(Verb::Authenticate, Body().raw(mechanism).numbers(1).binary(token));
  const int32_t status = reply.number();
  return std::to_string(status) + " " + reply.readValue(ValueType::Binary);
}

TEST(Admin, AnswersForTheConnectionsServiceAndDataSource) {
  Site site("ServiceDescription=Ours", "DataSourceFetchNextOnly=1",
            "[DataSource_1]\nServiceName=Local\nDataSourceName=Second\n[DataSource_2]\nServiceName="
            "Other\nDataSourceName=Foreign\n");
  Session session(site, false);
  EXPECT_THAT(admin(session, 100, kBREM_ENTITY_DATASOURCE),
              ElementsAre("0", "20=Local", "59=Default", "20=Local", "59=Second"));
  // Only what a driver asks for: other settings may hold passwords.
  EXPECT_THAT(admin(session, 106, 0, wanted({76, 71, 72, 77, 30, 284})),
              ElementsAre("0", "76=Anonymous", "71=1", "77=Anonymous"));
  EXPECT_THAT(admin(session, 106, 0, AttributeList().add(71, 0)), ElementsAre("0", "71=1"));
  EXPECT_THAT(admin(session, 2, 0x600), ElementsAre("0", "10000=1536"));
  EXPECT_THAT(admin(session, 9, 0, AttributeList().add(10000, 0x600)), ElementsAre("0"));
  EXPECT_THAT(REFUSAL_OF(admin(session, 9, 0, AttributeList().add(10000, 0x500))),
              HasSubstr("is not supported by this version: 1280"));
  for (int32_t onlyAtAManager : {1, 12, 15, 102})
    EXPECT_THAT(REFUSAL_OF(admin(session, onlyAtAManager, 2)), HasSubstr("is not implemented"));
  REFUSAL_OF(session.logOn("Second"));
  EXPECT_THAT(admin(session, 106, 0, wanted({71, 77})), ElementsAre("0"));
}

TEST(Authentication, AGuardedServiceServesAlmostNothingBeforeIt) {
  Site site("ServiceAuthMethods=Riddle\nServiceAuthMethods=Absent", "", kRiddle);
  Session session(site, false);
  const auto isShut = [&] { return REFUSAL_OF(session.logOn()).starts_with("[28000]"); };
  EXPECT_THAT(admin(session, 106, 0, wanted({76, 276})),
              ElementsAre("0", "76=Riddle", "76=Absent"));
  EXPECT_THAT(REFUSAL_OF(admin(session, 106, 0, wanted({76, 284}))), StartsWith("[28000]"));
  EXPECT_THAT(REFUSAL_OF(admin(session, 100, kBREM_ENTITY_DATASOURCE)), StartsWith("[28000]"));
  EXPECT_THAT(REFUSAL_OF(authenticate(session, "Anonymous", "")),
              StartsWith("[28000]The service does not allow"));
  EXPECT_THAT(REFUSAL_OF(authenticate(session, "Absent", "")),
              AllOf(StartsWith("[28000]"), HasSubstr("unsupported mechanism")));
  EXPECT_TRUE(isShut());

  EXPECT_EQ(authenticate(session, "riddle", "ali"), "1 password?");
  EXPECT_TRUE(isShut());
  EXPECT_THAT(REFUSAL_OF(authenticate(session, "riddle", "open barley")),
              StartsWith("[28000]Authentication failed"));
  EXPECT_TRUE(isShut());
  EXPECT_EQ(authenticate(session, "Riddle", "ali"), "1 password?");
  EXPECT_EQ(authenticate(session, "Riddle", "open sesame"), "0 ");
  EXPECT_EQ(REFUSAL_OF(session.logOn()), "");
}

TEST(Authentication, AStrangerCannotMakeTheServiceHoldMuch) {
  Site site("ServiceAuthMethods=Riddle", "", kRiddle);
  Session session(site, false);
  const auto provide = [](Direction direction, int items, size_t length) {
    Body body;
    body.handle(0).numbers(ContextType::Connection, direction, items);
    for (int item = 0; item < items; ++item) {
      body.full(kCVP_PID_APPLICATIONNAME).numbers(ValueType::Text);
      if (direction == Direction::Set) body.raw(std::string(length, 'x'));
    }
    return SubRequest(Verb::Provide, body);
  };
  EXPECT_THAT(session.send({provide(Direction::Set, 1, 15000)}).text, HasSubstr("is too long"));
  EXPECT_EQ(session.send({provide(Direction::Set, 1, 1024)}).code, ReturnCode::Success);
  EXPECT_THAT(session.send({provide(Direction::Get, 3000, 0)}).text, HasSubstr("too many items"));
  const Reply ofChain = session.send(std::vector(500, provide(Direction::Get, 16, 0)));
  EXPECT_THAT(ofChain.text, HasSubstr("too much before authenticating"));
  EXPECT_LT(ofChain.size, 1000);
}

TEST(Authentication, FailuresAreTracedAndTheFifthIsTheLast) {
  Site site("ServiceAuthMethods=Riddle\nServiceLoggingPath=.\nServiceLogging=2", "", kRiddle);
  Session session(site, false);
  for (int attempt = 0; attempt < 5; ++attempt) {
    authenticate(session, "Riddle", "eve\nforged");
    EXPECT_THAT(REFUSAL_OF(authenticate(session, "Riddle", "no")), HasSubstr("failed"));
  }
  EXPECT_THAT(REFUSAL_OF(authenticate(session, "Riddle", "ali")), HasSubstr("too many attempts"));
  const std::string log = site.folder.pathOf("Local_" + std::to_string(getpid()) + ".log");
  EXPECT_THAT(platform::readFile(log), HasSubstr("the user \"eve\\x0Aforged\" failed to log on"));

  // Old logs are moved away, and the process goes on for months. The moved one serves until there
  // can be another.
  Session later(site, false);
  platform::renameFile(log, log + ".1");
  std::filesystem::create_directory(log);
  for (const char* name : {".1", ""}) {
    if (!*name) std::filesystem::remove(log);
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    authenticate(later, "Riddle", "later");
    EXPECT_THAT(REFUSAL_OF(authenticate(later, "Riddle", "no")), HasSubstr("failed"));
    EXPECT_THAT(platform::tryReadFile(log + name).value_or(""), HasSubstr("\"later\" failed"));
  }
}

TEST(Authentication, EachLogonIsCheckedAgainstTheFileAsItIs) {
  Site site("", "", kRiddle);
  Session session(site);
  EXPECT_THAT(REFUSAL_OF(session.call(Verb::Authenticate, Body().text("Anonymous"))),
              HasSubstr("the connection has logons"));
  site.configure("ServiceAuthMethods=Riddle", "", kRiddle);
  EXPECT_THAT(REFUSAL_OF(session.logOn()), StartsWith("[28000]The service does not allow"));
}

TEST(Authentication, ListsOfUsersAndGroupsAdmitOnlyTheirOwn) {
  const std::string me = platform::accountName(geteuid());
  const std::string integrated = "ServiceAuthMethods=Riddle\nServiceAuthMethods=integrated_os\n";
  const struct {
    std::string lines, offered;
    bool admitsMe, admitsAli;
  } cases[] = {
      {integrated, "76=integrated_os", true, true},
      {integrated + "143=" + me, "76=integrated_os", true, false},
      {integrated + "198=" + getgrgid(getegid())->gr_name, "76=integrated_os", true, false},
      {integrated + "143=ali", "76=Riddle", false, true},
      {"76=Riddle\n76=Anonymous\n198=nobody's", "76=Riddle", false, false},
  };
  for (const auto& each : cases) {
    Site site(each.lines, "", kRiddle);
    Session mine(site, false), alis(site, false);
    EXPECT_THAT(admin(mine, 106, 0, wanted({76})), ElementsAre("0", each.offered)) << each.lines;
    EXPECT_EQ(REFUSAL_OF(mine.logOn()).empty(), each.admitsMe) << each.lines;
    authenticate(alis, "Riddle", "ali");
    EXPECT_EQ(REFUSAL_OF(authenticate(alis, "Riddle", "open sesame")).empty(), each.admitsAli);
  }
}

// In one file for all processes of the account, or there would be one for each.
TEST(Authentication, AMechanismThatSparesTheOthersIsLoggedOnceADay) {
  const platform::TemporaryFolder temporary;
  const std::string former = platform::temporaryFolder();
  setenv("TMPDIR", temporary.path().c_str(), 1);
  for (const std::string folder : {".", "missing"}) {
    const std::string strict = "ServiceLoggingPath=" + folder + "\nServiceAuthMethods=Riddle\n";
    const Site site(strict, "", kRiddle);
    const std::string log = (folder == "." ? site.folder : temporary)
                                .pathOf("Local_" + platform::accountName(geteuid()) + ".log");
    REFUSAL_OF(Session{site});
    EXPECT_FALSE(platform::isFile(log));
    for (const char* others : {"76=integrated_os", "76=integrated_os\nServiceDescription=b"}) {
      site.configure(strict + others, "", kRiddle);
      Session{site};
    }
    // Another file's service of that name has its own, also where both share the temporary folder.
    const Site other(strict + "76=integrated_os", "", kRiddle);
    Session{other};
    const std::string text = platform::readFile(log);
    EXPECT_THAT(text, HasSubstr("Service Local of " + site.folder.pathOf("bremdm.ini") +
                                ": ServiceAuthMethods has integrated_os beside"));
    EXPECT_EQ(std::ranges::count(text, '\n'), folder == "." ? 1 : 2) << text;
  }
  setenv("TMPDIR", former.c_str(), 1);
}

// The file of this site can be written by everybody, and so can its tables.
struct SharedSite : Site {
  SharedSite(const std::string& service, const std::string& dataSource, const std::string& more)
      : Site(service, dataSource, more) {
    chmod(folder.pathOf("bremdm.ini").c_str(), 0666);
    chmod(folder.pathOf("data").c_str(), 0777);
  }
};

TEST(Configuration, OneThatOthersCanWriteSaysNothingThatCouldHarm) {
  const std::string mechanism = "[Mechanism_0]\nMechanismName=Kerberos\n";
  const struct {
    std::string service, dataSource, more, refused;
  } cases[] = {
      {"ServiceMaxThreads=3\nServiceEngineCachePath=cache\nServiceAuthMethods=Anonymous",
       "DataSourceReadOnly=No\nDataSourceCustomProperties=a=1",
       mechanism + "MechanismLocator=libauthsspi.so\nMechanismInitRoutine=CVGSS_Sspi_Init"},
      {"ServiceIPModule=" LIBRARY_FOLDER "/libtest_provider.so\nServiceIPSQLEngine=libsqlengine.so",
       "", ""},
      {"ServiceLogging=7", "", ""},
      {"ServiceLogging=15", "", "", "ServiceLogging"},
      {"ServiceMessageFile=texts", "", "", "ServiceMessageFile"},
      {"ServiceLoggingPath=/dev/../tmp", "", "", "ServiceLoggingPath"},
      {"ServiceEngineLocale=/tmp/locale", "", "", "ServiceEngineLocale"},
      {"ServiceIPModule=./libtest_provider.so", "", "", "ServiceIPModule"},
      {"ServiceIPSQLEngine=libmissing.so", "", "", "ServiceIPSQLEngine"},
      {"ServiceIdentification=LF6_LumenforgeSDKforJava", "", "", "ServiceIdentification"},
      {"", "DataSourceIPType=LFDQP", "", "DataSourceIPType"},
      {"", "", "[Profile_0]\nProfileId=1", "ProfileId"},
      {"", "", mechanism + "MechanismLocator=/tmp/libauthsspi.so", "MechanismLocator"},
      {"", "", mechanism + "MechanismLocator=libsvclayer.so\nMechanismInitRoutine=SHLBLoad",
       "MechanismInitRoutine"},
  };
  for (const auto& each : cases) {
    const SharedSite site(each.service, each.dataSource, each.more);
    const std::string refusal = REFUSAL_OF(Session{site});
    if (each.refused.empty())
      EXPECT_EQ(refusal, "");
    else
      EXPECT_THAT(refusal, HasSubstr("its " + each.refused + " could harm you"));
    chmod(site.folder.pathOf("bremdm.ini").c_str(), 0644);
    EXPECT_THAT(REFUSAL_OF(Session{site}), Not(HasSubstr("could harm")));
  }
}

TEST(Configuration, OneThatOthersCanHaveChosenCountsAsTheirs) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give links away.";
  constexpr uid_t kColleague = 4711;
  const Site own("ServiceLogging=15", "", "");
  const platform::TemporaryFolder theirs;
  ASSERT_EQ(chown(theirs.path().c_str(), kColleague, kColleague), 0);
  const std::pair<const char*, const char*> links[] = {{"bremdm.ini", "/bremdm.ini"}, {"site", ""}};
  for (const auto& [name, target] : links) {
    const std::string link = theirs.pathOf(name);
    std::filesystem::create_symlink(own.folder.path() + target, link);
    const std::string address = link + (*target ? "" : "/bremdm.ini") + ":Local";
    EXPECT_EQ(REFUSAL_OF(Session(own.manager).connect(address)), "");
    ASSERT_EQ(lchown(link.c_str(), kColleague, kColleague), 0);
    EXPECT_THAT(REFUSAL_OF(Session(own.manager).connect(address)),
                HasSubstr("its ServiceLogging could harm you"));
  }
  const Site inTheirFolder("ServiceLogging=15", "", "");
  ASSERT_EQ(chown(inTheirFolder.folder.path().c_str(), kColleague, kColleague), 0);
  EXPECT_THAT(REFUSAL_OF(Session{inTheirFolder}), HasSubstr("its ServiceLogging could harm you"));

  // But whoever has set up his tables there, as in a container that runs as root, can use them.
  inTheirFolder.configure("", "");
  Session(inTheirFolder).execute("CREATE TABLE t (id INTEGER)");
  inTheirFolder.configure("", "DataSourceIPSchemaPath=" + own.folder.pathOf("data"));
  EXPECT_THAT(REFUSAL_OF(Session{inTheirFolder}),
              HasSubstr("but not " + own.folder.pathOf("data")));
}

TEST(Configuration, OneThatOthersCanWriteLeadsNobodyToTheirOwnTables) {
  const SharedSite site("", "", "");
  Session session(site);
  chmod(site.folder.pathOf("data").c_str(), 0755);
  const auto refused = HasSubstr("but not " + site.folder.pathOf("data"));
  EXPECT_THAT(REFUSAL_OF(session.logOn()), refused);

  // What lies in its place by now doesn't tell who wrote it.
  const std::string file = site.folder.pathOf("bremdm.ini"), text = platform::readFile(file);
  const auto replaceBy = [&](const std::string& content, mode_t permissions) {
    site.folder.write("bremdm.ini", content);
    chmod(file.c_str(), permissions);
    return REFUSAL_OF(Session{site});
  };
  EXPECT_THAT(replaceBy("faulty", 0644), refused);
  EXPECT_EQ(replaceBy(text, 0644), "");
  EXPECT_THAT(replaceBy(text, 0666), refused);
  // The engine would change views there, whoever provides the tables.
  std::string ofDataFiles = text;
  ofDataFiles.replace(text.find("LFCSV"), 5, "DAMIP");
  EXPECT_THAT(replaceBy(ofDataFiles, 0666), refused);
}

// In a setgid folder for everybody, a stranger's file gets the group of those whom he would
// mislead.
TEST(Configuration, TheOwnerOfOneThatAGroupCanWriteLeadsNobodyToTheGroupsTables) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  constexpr uid_t kStranger = 4711, kColleague = 4712, kTeam = 4713;
  const SharedSite site("", "", "");
  const std::string file = site.folder.pathOf("bremdm.ini"), data = site.folder.pathOf("data");
  ASSERT_EQ(chown(data.c_str(), kColleague, kTeam) + chmod(data.c_str(), 0770), 0);
  ASSERT_EQ(chmod(file.c_str(), 0664), 0);
  const std::pair<uid_t, std::string> owners[] = {
      {kStranger, file + ": its owner 4711 can write this file, but not " + data +
                      ". To change tables there, give the file another owner"},
      {kColleague, ""},
      {0, ""}};
  for (const auto& [owner, refusal] : owners) {
    ASSERT_EQ(chown(file.c_str(), owner, kTeam), 0);
    const std::string answer = REFUSAL_OF(Session{site});
    EXPECT_TRUE(refusal.empty() ? answer.empty() : answer.find(refusal) != answer.npos) << answer;
  }
}

TEST(Configuration, OneThatOthersCanWriteHasErrorsNameTheFolderOfItsTables) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as other users.";
  const SharedSite site("", "", "");
  Session session(site);
  session.execute("CREATE TABLE t (id INTEGER)");
  session.execute("INSERT INTO t VALUES (1)");
  const std::string data = site.folder.pathOf("data");
  for (const std::string& folder : {site.folder.path(), data}) chmod(folder.c_str(), 0755);
  for (const auto& file : std::filesystem::directory_iterator(data))
    chmod(file.path().c_str(), 0666);
  ASSERT_EQ(seteuid(4711), 0);
  const std::string refusal = REFUSAL_OF(session.execute("UPDATE t SET id = 2"));
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_THAT(refusal, HasSubstr("File:<" + data + "> could not be opened: Permission denied"));
}

// As when a backup is restored while applications run.
TEST(Configuration, OneThatOthersCanWriteFollowsItsFolderOfTables) {
  namespace files = std::filesystem;
  const SharedSite site("", "", "");
  Session session(site);
  session.execute("CREATE TABLE t (id INTEGER)");
  const std::string data = site.folder.pathOf("data"), old = site.folder.pathOf("old");
  files::copy(data, site.folder.pathOf("backup"));
  Cursor insert(session);
  insert.prepare("INSERT INTO t VALUES (1)");
  files::rename(data, old);
  EXPECT_THAT(REFUSAL_OF(insert.execute()), HasSubstr("is not a folder"));
  files::rename(site.folder.pathOf("backup"), data);
  chmod(data.c_str(), 0777);
  insert.execute();
  EXPECT_THAT(session.rows("SELECT * FROM t"), ElementsAre("1"));

  // But nobody leads it to a folder that only its user can write.
  files::rename(data, site.folder.pathOf("restored"));
  files::create_symlink(old, data);
  chmod(old.c_str(), 0755);
  EXPECT_THAT(REFUSAL_OF(insert.execute()), HasSubstr("but not " + data));
}

// The folder may get its number back at once, or another first.
TEST(Configuration, ADaemonThatHasClosedAllFilesFindsItsSharedFolderAgain) {
  const SharedSite site("", "", "");
  platform::File lower = platform::File::open("/dev/null");
  Session session(site);
  session.execute("CREATE TABLE t (id INTEGER)");
  const auto closeFolder = [&] {
    const std::string data = site.folder.pathOf("data");
    for (int number = 0; number < 1000; ++number)
      if (platform::FileStatus::of(number).isSameFile(platform::FileStatus::of(data)))
        close(number);
  };
  closeFolder();
  session.execute("INSERT INTO t VALUES (1)");
  closeFolder();
  lower = {};
  session.execute("INSERT INTO t VALUES (2)");
  EXPECT_THAT(session.rows("SELECT * FROM t"), ElementsAre("1", "2"));
  // Or files of its own have all numbers.
  closeFolder();
  const platform::File own[] = {platform::File::open("/dev/null"),
                                platform::File::open("/dev/null")};
  EXPECT_THAT(REFUSAL_OF(session.execute("INSERT INTO t VALUES (3)")), StartsWith("[08S01]"));
}

TEST(Configuration, AMechanismStartsWithAFunctionOfItsOwnLibrary) {
  const Site site("ServiceAuthMethods=Shell", "",
                  "[Mechanism_0]\nMechanismName=Shell\nMechanismProviderName=exit 0\n"
                  "MechanismLocator=libauthsspi.so\nMechanismInitRoutine=system");
  Session session(site, false);
  EXPECT_THAT(REFUSAL_OF(authenticate(session, "Shell", "")),
              HasSubstr("Failed to load VGSS mechanism"));
}

TEST(Logon, EachMethodTakesItsOwnCredentials) {
  AttributeList both;
  both.add(kBRSEC_ATTRIB_UID, "änn")
      .add(kBRSEC_ATTRIB_PWD, std::string(300, 'p'))
      .add(kBRSEC_ATTRIB_DBUID, "bob")
      .add(kBRSEC_ATTRIB_DBPWD, "q");
  const struct {
    std::string lines;
    AttributeList attributes;
    std::string outcome;
  } cases[] = {
      {"77=Anonymous", both, "LFDS_connect('Default', '', '', '', 'LFCSV', '/"},
      {"77=DBMSLogon(UID,PWD)", both,
       "LFDS_connect('Default', 'änn', '" + std::string(300, 'p') + "', "},
      {"77=dbmslogon(dbuid,dbpwd)", both, "LFDS_connect('Default', 'bob', 'q', "},
      {"77=OSIntegrated", AttributeList().add(36, "shop").add(291, "a=1"), "'shop', 'LFCSV'"},
      {"291=a=1;b=2", AttributeList().add(291, "evil=1;B=3"), "'a=1;b=3'"},
      {"77=OSIntegrated", both, "takes no user name"},
      {"77=DBMSLogon(UID,PWD)", {}, "[HY000]The data source Default needs a user name"},
      {"77=DBMSLogon(UID,PWD)", AttributeList().add(kBRSEC_ATTRIB_UID, std::string(513, 'u')),
       "The user name is too long"},
      {"DataSourceIPSchemaPath=nowhere",
       {},
       "nowhere\" of the data source Default is not a folder"},
      {"DataSourceIPSchemaPath=", {}, "\"\" of the data source Default is not a folder"},
  };
  for (const auto& each : cases) {
    Site site(WATCHED_ENGINE, each.lines);
    Session session(site, false);
    // The second logon of a connection travels in UTF-16.
    for (int round = 0; round < 2; ++round) {
      const std::string refusal = REFUSAL_OF(session.logOn("Default", each.attributes));
      EXPECT_THAT(refusal.empty() ? takeCalls("LFDS_connect").at(0) : refusal,
                  HasSubstr(each.outcome))
          << each.lines;
    }
  }
}

TEST(Logon, OnlyALostClientGetsTheLogoffBehaviour) {
  for (const auto& [behaviour, call] :
       {std::pair("COMMIT", "LFDS_commit()"), {"ROLLBACK", "LFDS_rollback()"}}) {
    Site site(WATCHED_ENGINE, std::string("DataSourceLogoffBehaviour=") + behaviour);
    Session session(site);
    const auto openCursor = [&] {
      session.call(Verb::Open, Body().handle(session.logon)), takeCalls("");
    };
    openCursor();
    session.call(Verb::Logoff, Body().handle(session.logon));
    EXPECT_THAT(takeCalls(""),
                ElementsAre("LFDS_free_stmt()", "LFDS_disconnect()", "LFDS_free_connect()"));
    EXPECT_THAT(REFUSAL_OF(session.call(Verb::Commit, Body().handle(session.logon))),
                HasSubstr("no logon with the number 1"));
    session.logOn();
    openCursor();
    SESMGR_Session_Disconnect(session.session, nullptr, nullptr);
    EXPECT_THAT(takeCalls(""),
                ElementsAre("LFDS_free_stmt()", call, "LFDS_disconnect()", "LFDS_free_connect()"));
  }
}

TEST(Logon, AFailureAtAnyStepGivesBackWhatTheEngineHadGiven) {
  Site site(WATCHED_ENGINE);
  Session session(site, false);
  for (const char* entry :
       {"LFDS_alloc_connect", "LFDS_set_connect_info", "LFDS_connect", "LFDS_alloc_stmt",
        "LFDS_TypeInfo_odbc3", "LFDS_fetch_row", "LFDS_get_colval"}) {
    takeCalls("");
    engineWatch()->failAfter[entry] = 0;
    EXPECT_EQ(REFUSAL_OF(session.logOn()), std::string("[HY000]The SQL engine failed in ") + entry +
                                               " without giving a reason.");
    EXPECT_EQ(takeCalls("LFDS_free_connect").size(), entry != std::string("LFDS_alloc_connect"));
  }
  session.logOn();
  EXPECT_EQ(session.logon, 1u);
}

TEST(Provide, AnswersEveryItemOfALogon) {
  Site site("", "DataSourceKeysetName=ROWID\nDataSourceKeysetSize=12\nDataSourceQueryTimeout=-1");
  Session session(site);
  for (int32_t id = 11000; id <= 11410; ++id) {
    session.numberItem(id);
    EXPECT_THAT(session.warnings, IsEmpty()) << id << ": " << session.warnings[0].text;
  }
  const std::pair<int32_t, int32_t> numbers[] = {
      {11014, 0}, {11025, 0x6FE}, {11026, 0},   {11028, 12}, {11103, 1}, {11146, 128},
      {11166, 1}, {11216, 1},     {11235, 128}, {11101, 1},  {12345, 0}};
  for (const auto& [id, number] : numbers) EXPECT_EQ(session.numberItem(id), number) << id;
  const std::pair<int32_t, const char*> texts[] = {
      {11017, "."}, {11027, "ROWID"}, {11133, "\""}, {11169, "LFUSER"}, {11277, ""}, {12345, ""}};
  for (const auto& [id, text] : texts) EXPECT_EQ(session.textItem(id), text) << id;
  EXPECT_EQ(session.textItem(11309).size(), 30u);

  session.setItem(ContextType::Logon, session.logon, kRSRVC_PID_AUTOCOMMIT, 0);
  EXPECT_EQ(session.numberItem(kRSRVC_PID_AUTOCOMMIT), 0);
}

TEST(Logon, ServesTransactionsAndDeclinesWhatTheEngineLacks) {
  Site site(WATCHED_ENGINE);
  Session session(site);
  takeCalls("");
  session.call(Verb::Commit, Body().handle(session.logon));
  session.call(Verb::Rollback, Body().handle(session.logon));
  for (uint32_t verb = 21; verb <= 29; ++verb)
    EXPECT_THAT(session.call(Verb(verb), Body().handle(session.logon).text("").numbers(0, 0))
                    .remainingNumbers(),
                ElementsAre(-3));
  for (uint32_t verb : {38, 39, 40, 43, 44, 45, 46, 49})
    EXPECT_THAT(session.call(Verb(verb), Body().text("anything")).remainingNumbers(), IsEmpty());
  EXPECT_THAT(takeCalls(""), ElementsAre("LFDS_commit()", "LFDS_rollback()"));
  engineWatch()->failAfter["LFDS_commit"] = 0;
  EXPECT_THAT(REFUSAL_OF(session.call(Verb::Commit, Body().handle(session.logon))),
              HasSubstr("LFDS_commit"));
}

TEST(Trace, ShowsTheWorkButNoPassword) {
  Site site(
      "ServiceLogging=127\nServiceLoggingPath=logs\nServiceIPLogOption=Enable Verbose "
      "Tracing\n297=255\n76=Riddle",
      "77=DBMSLogon(UID,PWD)\nDataSourceIPProperties=PWD=sesame\nDataSourceCustomProperties=PWD="
      "sesame",
      kRiddle);
  platform::createFolders(site.folder.pathOf("logs"));
  {
    Session session(site, false);
    authenticate(session, "Riddle", "ali");
    authenticate(session, "Riddle", "open sesame");
    admin(session, 106, 0, wanted({291}));
    session.logOn("Default", AttributeList()
                                 .add(kBRSEC_ATTRIB_UID, "ali")
                                 .add(kBRSEC_ATTRIB_PWD, "sesame")
                                 .add(291, "Password=sesame"));
    REFUSAL_OF(session.execute("DELETE FROM missing"));
    REFUSAL_OF(session.execute("CREATE USER ali identified BY sesame"));
  }
  std::string logs;
  for (const std::string& name : platform::listFolder(site.folder.pathOf("logs")))
    logs += platform::readFile(site.folder.pathOf("logs/" + name));
  for (const char* line :
       {"Lumenforge SDK 6.0", "Connection 1: ExecDirect", " 44 00 45 00 4C 00 45 00",
        "LFDS_connect called. (lfRc=0)", "[42S02]", "User ali"})
    EXPECT_TRUE(logs.find(line) != logs.npos) << line;
  for (const char* secret :
       {"sesame", " 73 65 73", " 61 6D 65", " 73 00 65 00 73", " 61 00 6D 00 65"})
    EXPECT_TRUE(logs.find(secret) == logs.npos) << secret;
}

TEST(Authentication, WithoutMechanismSectionsTheModulesBesideTheLibraryServe) {
  Site site;
  Session session(site, false);
  EXPECT_EQ(authenticate(session, "Anonymous", ""), "0 ");
  EXPECT_EQ(REFUSAL_OF(session.logOn()), "");
}

TEST(Logon, PathsAndTheIsolationReachTheEngine) {
  Site site("ServiceIPPath=" LIBRARY_FOLDER
            "/\nServiceIPSQLEngine=libwatched_engine.so\nServiceIPModule=libtest_provider.dll\n"
            "ServiceIdentification=LF6_LumenforgeSDKforNET",
            ON_PROVIDER "DataSourceIPClass=Shop\nDataSourceTransactionIsolation=RepeatableRead");
  takeCalls("");
  Session session(site);
  const std::string install(platform::folderOf(LIBRARY_FOLDER));
  EXPECT_THAT(
      engineWatch()->calls,
      AllOf(Contains("LFDS_init('" + install + "', '', '" LIBRARY_FOLDER "/libtest_provider.so')"),
            Contains(HasSubstr("', '" LIBRARY_FOLDER "/Shop', '")),
            Contains(StartsWith("LFDS_set_connect_info(15")),  // the session's token
            Contains("LFDS_set_connect_info(3, 0, 4)")));
}

}  // namespace
}  // namespace support
