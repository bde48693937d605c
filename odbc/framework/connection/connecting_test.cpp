// Starting the driver, connecting in its three ways, failing over and disconnecting.
#include <dlfcn.h>
#include <sys/resource.h>

#include <set>

#include "odbc/framework/connection/connection_exit.h"
#include "odbc/framework/statement/buffer_pools.h"
#include "platform/file.h"
#include "tests/support/driver/application.h"

namespace testdriver {
namespace {

using namespace odbc;
using testing::EndsWith;

// The application's handle is the address of the BaseConnection itself, so this cast opens
// settings and methods that the ODBC functions don't reach.
BaseConnection& inside(Connection& connection) {
  return *static_cast<BaseConnection*>(connection.handle);
}

TEST(StartUp, FindsItsFilesAndItsLanguage) {
  // The second name shows that neither a "d" at the end of the stem nor a version after ".so"
  // counts: both libraries lead to the same message library and the same settings file.
  for (const char* library : {"/opt/d/libodbcdriver.so", "/opt/d/libodbcdriverd.so.1"}) {
    const DriverPaths paths = DriverPaths::of(library);
    EXPECT_EQ(paths.folder + ' ' + paths.messageLibrary + ' ' + paths.settingsFile,
              "/opt/d /opt/d/libodbcdriverm.so /opt/d/libodbcdriver.ini");
  }
  const platform::TemporaryFolder folder;
  // A language takes a country or a variant as its suffix, while a country without a language
  // gives an empty locale.
  for (const auto& [settings, locale] : {std::pair{"Language=de\nCountry=CH", "de_CH"},
                                         {"Language=de\nVariant=X", "de_X"},
                                         {"Country=CH", ""}}) {
    EXPECT_EQ(messageLocale(folder.write("a.ini", std::string("[i18n_messages]\n") + settings)),
              locale);
  }
}

TEST(Connecting, ReadsTheFrameworksKeywords) {
  // The keywords are mixed on purpose: empty, lower case, not a number, too small, given twice and
  // at the upper end of 64 bits. None of them may make the connect fail.
  Connection connection(
      "CSAC=;MS=0;RBP=yes;SCLCBL=10;ERT=soon;DLDBL=2;tca=threadperconnection;UID=a;uid=b;WA3="
      "18446744073709551615;DESC=x");
  const ConnectionSettings& settings = inside(connection).settings;
  EXPECT_TRUE(settings.columnSizeAsCharacter);
  // "yes" doesn't count as true.
  EXPECT_FALSE(settings.modifySql || settings.reportBinaryPrecision);
  // The 10 in the string is raised to 80.
  EXPECT_EQ(settings.staticCursorLongColumnBytes, 80u);
  // "soon" is no number, and the setting ends up at 30 seconds instead of failing the connect.
  EXPECT_EQ(settings.enlistRetryMilliseconds, 30'000u);
  // The keyword counts in units of 1024 bytes, so 2 becomes 2048.
  EXPECT_EQ(settings.defaultLongDataBytes, 2048u);
  EXPECT_EQ(settings.workarounds3, UINT64_MAX);
  EXPECT_EQ(connection.info(1028), 1u);
  // When the same name comes twice, whatever its case, the first value wins. That differs from
  // giving both the short and the long name, which is an error.
  EXPECT_EQ(connection.infoText(SQL_USER_NAME), "a");
}

TEST(Connecting, RaisesTheLimitOfOpenFilesOnRequest) {
  rlimit usual, raised;
  getrlimit(RLIMIT_NOFILE, &usual);
  // Only the soft limit is lowered, so that FH=200 has something to raise. The hard limit stays,
  // because an unprivileged process couldn't raise it again.
  const rlimit low{100, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &low);
  const Connection connection("FH=200");
  getrlimit(RLIMIT_NOFILE, &raised);
  // Restored before the check, so that the rest of the process runs under its usual limit whatever
  // the outcome.
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(raised.rlim_cur, 200u);
}

TEST(Connecting, LooksForAKeywordInOnePlaceAfterAnother) {
  const platform::TemporaryFolder folder;

  setenv("ODBCINI", folder.write("odbc.ini", "[named]\nDriver=Any\nColour=red\nSize=1\n").c_str(),
         true);
  // Each round takes the same lookups through one family of hooks, the wide one or the narrow one.
  for (const char* keywords : {"DSN=named;AUT=0", "DSN=named;Without=wideDriverHooks"}) {
    Connection connection(keywords);
    // Looks a keyword up in a dictionary made from `text`, on a connection that already has its
    // data source. An empty text therefore still finds the settings of [named].
    const auto find = [&](const char16_t* text, const char16_t* shortName,
                          const char16_t* longName) {
      KvValueParserW dictionary = KvValueParserW::forConnectString(text);
      FoundAttribute found;
      EXPECT_TRUE(
          dictionary.parse() &&
          inside(connection).lookupAttribute(&dictionary, shortName, longName, u"usual", found));
      return std::pair(found.value, found.source);
    };
    using Found = std::pair<std::u16string, AttributeSource>;
    EXPECT_EQ(find(u"C=blue", u"C", u"Colour"), Found(u"blue", AttributeSource::kConnectString));
    EXPECT_EQ(find(u"", u"C", u"Colour"), Found(u"red", AttributeSource::kDataSource));
    // Naming a DRIVER shuts out the data source's settings, so Colour=red is passed over and the
    // default is used.
    EXPECT_EQ(find(u"DRIVER=x", u"C", u"Colour"), Found(u"usual", AttributeSource::kDefault));
    // [named] has no Region, so the driver's own dictionary answers, ahead of the default.
    EXPECT_EQ(find(u"", u"RGN", u"Region"), Found(u"Süd", AttributeSource::kDriver));
    EXPECT_EQ(inside(connection).driverDescription, u"Any");
    EXPECT_EQ(connection.rows("SELECT 1"), "1");
  }
  EXPECT_EQ(Connection("DSN=unknown").infoText(SQL_DATA_SOURCE_NAME), "Default");
}

TEST(Connecting, AnswersWithAStringThatConnectsAgain) {
  for (const std::string hooks : {"With=wideDriverHooks", "Without=wideDriverHooks"}) {
    Connection connection{Connection::Later()};
    // Braces let a value contain a semicolon, and a doubled closing brace stands for one, so the
    // password is "a;b}". The unknown Colour costs a warning, not the connection.
    EXPECT_EQ(connection.connect(hooks + ";LogonID=Zoë;Password={a;b}}};Host=é;Colour=red;WA2=32"),
              "info 01S00");
    EXPECT_THAT(connection.message(), EndsWith("Invalid attribute in connection string: Colour."));
    // 15 is the login timeout that ConnectionAttributes starts with.
    EXPECT_EQ(connection.control.take(), Lines{"connect é: Zoë 15"});
    // Long names come back as short ones, and the password is put into braces again, so that the
    // string can be parsed once more.
    EXPECT_THAT(connection.completed, EndsWith(";UID=Zoë;PWD={a;b}}};DSN=DEFAULT"));
    // `connecting` refuses before it runs its body or its clean-up, so the open connection
    // survives this call, as the next query shows.
    EXPECT_EQ(connection.connect(""), "error 08002");
    EXPECT_EQ(connection.rows("SELECT 'ü'"), "ü");
  }
}

TEST(Connecting, AFailureLeavesTheHandleReusable) {
  // One handle serves all the rows. Each failure, and the cancelled attempt too, has to pass
  // through disconnectInternal, which clears what the attempt left behind before the next row
  // begins. In the "refusing" row, 28000 isn't among the states that let another server be tried,
  // so Host=b doesn't help. That row also sets a share count, which disconnectInternal doesn't
  // look at.
  Connection connection{Connection::Later()};
  for (const auto& [keywords, outcome, text] :
       std::initializer_list<std::tuple<const char*, const char*, const char*>>{
           {"=x", "error HY000", "Error parsing connect string at offset"},
           {"UID=a;LOGONID=b", "error HY000", "specified twice"},
           {"STK=65536", "error HY000", "Number too large: 65536"},
           {"DCOMP=x", "error HY000", "invalid character"},
           {"TranslationDLL=libnothing.so", "error IM009", "Unable to load translation"},
           {"Cancel=1", "no data", ""},
           {"Host=refusing;ASRV=(Host=b);WA=4096", "error 28000", "Logon refused"},
           {"ASRV=Host=b", "error HY000", "Error in AlternateServers near Host=b."},
           {"ASRV=(Host=b:Port=)", "error HY000", "near )."},
           {"ASRV=(Host=\"b)", "error HY000", "Error in AlternateServers"},
           {"ASRV=(Host=b:Colour=c)", "error HY000", "Invalid attribute (Colour)"},
           {"ASRV=(Host=b:hst=c)", "error HY000", "Attribute (hst) appears more than once"},
           {"ASRV=(Host=b, Port=1)", "error HY000", "Required attribute (Host)"}}) {
    EXPECT_EQ(connection.connect(keywords), outcome) << keywords;
    EXPECT_THAT(connection.message(), HasSubstr(text)) << keywords;
  }
  // Retries don't go together with a completion mode that may prompt, unless DCOMP=1 is given as
  // well.
  EXPECT_EQ(connection.connect("CRC=1", SQL_DRIVER_COMPLETE), "error HY000");
  EXPECT_EQ(connection.connect("CRC=1;DCOMP=1", SQL_DRIVER_COMPLETE), "ok");
}

TEST(Failover, TriesTheServersInOrderAndInRounds) {
  for (const std::string hooks : {"With=wideDriverHooks;", "Without=wideDriverHooks;"}) {
    Connection connection{Connection::Later()};
    EXPECT_EQ(connection.connect(hooks + "HST=down1;ASRV=(Host=down2);CRC=2;CRD=0"), "error 08001");
    EXPECT_THAT(connection.message(), HasSubstr("down2"));
    // CRC=2 adds two rounds to the first one: 3 rounds over 2 servers make 6 connects.
    EXPECT_EQ(connection.control.take("connect").size(), 6u);

    // Set before the connect, the timeout is applied to each attempt and appears as the 4 at the
    // end of the lines below.
    EXPECT_EQ(connection.set(SQL_ATTR_LOGIN_TIMEOUT, 4), "ok");
    // The quotes let a host contain a colon, a comma and blanks. Blanks around names and values
    // outside them are dropped, and keywords may be in lower case.
    EXPECT_EQ(connection.connect(
                  hooks + "HST=down1;PRT=1;UID=u;ASRV=( HST = down2 , Host=\"/a:b, c \":prt=9)"),
              "info 01000");
    // The user is carried over to the alternate servers but the port isn't: down2 gets 7, not the
    // 1 that was given for down1.
    EXPECT_EQ(connection.control.take("connect"),
              (Lines{"connect down1:1 u 4", "connect down2:7 u 4", "connect /a:b, c:9 u 4"}));
    // The completed string keeps the first server, although the third one answered, so connecting
    // with it again starts from the same place.
    EXPECT_THAT(connection.completed, HasSubstr("Host=down1;Port=1"));
  }
  // Without alternate servers, a retry goes to the same server. HYT00 is one of the states that
  // allow it, and the success carries a warning.
  Connection single{Connection::Later()};
  single.control.fail("connect", "HYT00");
  EXPECT_EQ(single.connect("CRC=1;CRD=0"), "info 01000");
}

TEST(Failover, LoadBalancingSpreadsTheConnects) {
  // Each connect succeeds at its first server, so an element is one line, and three distinct
  // elements mean that each server came first at least once. Six independent random picks would
  // often miss one, so the choice has to be spread more evenly than that.
  std::set<Lines> chosen;
  for (int i = 0; i < 6; ++i) {
    Connection connection{Connection::Later()};
    EXPECT_EQ(connection.connect("Host=a;ASRV=(Host=b,Host=c);LB=1"), "ok");
    chosen.insert(connection.control.take("connect"));
  }
  EXPECT_EQ(chosen.size(), 3u);
}

TEST(Browsing, AsksLevelByLevel) {
  Connection connection{Connection::Later()};
  // Calls the object directly, because the driver doesn't export SQLBrowseConnect, and puts the
  // outcome and the answer into one string.
  const auto step = [&](std::u16string_view text) {
    // Zeroed, so that a step that writes no answer reads as an empty text.
    SQLWCHAR answer[128] = {};
    SQLSMALLINT length;
    const ReturnCode result =
        inside(connection).browseConnect(text, {answer, sizeof answer, &length});
    const std::string outcome = connection(toOdbc(result));
    return outcome + ": " + narrow(answer);
  };
  // An asterisk marks an attribute that may be left out. Host alone therefore completes the first
  // level, and LogonID alone the second.
  const std::string servers = "HST:Host=?;*PRT:Port={7,8};",
                    logon = "UID:LogonID=?;*PWD:Password=?;";
  EXPECT_EQ(step(u"DSN=none"), "need data: " + servers);
  // The server can't be reached, so the same level is asked again with the error attached, and
  // browsing goes on.
  EXPECT_EQ(step(u"Host=down"), "need data 08001: " + servers);
  EXPECT_EQ(step(u"Host=a"), "need data: " + logon);
  // The host belongs to a level that is already answered. It is refused with a warning, the logon
  // is asked for again, and the final string still has HST=a.
  EXPECT_EQ(step(u"HST=b;UID=u"), "need data 01S00: " + logon);
  EXPECT_EQ(step(u"LogonID=u;Password=p"), "ok: HST=a;PWD=p;UID=u;DSN=Default;");
  EXPECT_EQ(connection.rows("SELECT 1"), "1");

  // Disconnecting drops the browse state, so the next step begins at the first level again, this
  // time through the narrow hooks.
  EXPECT_EQ(SQLDisconnect(connection), SQL_SUCCESS);
  inside(connection).wideDriverHooks = false;
  EXPECT_EQ(step(u"Host=Süd"), "need data: " + logon);
  EXPECT_EQ(step(u"UID=Zoë"), "ok: HST=Süd;UID=Zoë;DSN=Default;");
}

TEST(ConnectionExit, ReplacesOrRefusesArgumentsWhereItIsAllowed) {
  ASSERT_TRUE(dlopen(LIBRARY_FOLDER "/libtestplugins.so", RTLD_NOW));
  for (const bool allowed : {true, false}) {
    Connection connection{Connection::Later()};
    const auto connect = [&](const char* text) {
      // The last 0 is SQL_DRIVER_NOPROMPT, and there is no buffer for the completed string.
      return driverConnectThroughExit(allowed, inside(connection), nullptr, {Wide(text), SQL_NTS},
                                      {nullptr, 0, static_cast<SQLSMALLINT*>(nullptr)}, 0);
    };
    if (allowed) {
      // The exit refuses an empty string. The handle must stay unconnected, or the next connect
      // would fail.
      EXPECT_EQ(connect(""), ReturnCode::kError);
    }
    EXPECT_EQ(connect("UID=given"), ReturnCode::kSuccess);
    // When the exit isn't allowed, the user passes through unchanged, although the library is
    // loaded.
    EXPECT_EQ(connection.infoText(SQL_USER_NAME), allowed ? "replaced" : "given");
    EXPECT_EQ(SQLDisconnect(connection), SQL_SUCCESS);
    EXPECT_EQ(connectThroughExit(allowed, inside(connection), {}, {}, {}), ReturnCode::kSuccess);
  }
}

TEST(Disconnecting, FreesWhatTheConnectionOwnsUnlessItIsShared) {
  Connection connection;
  // Neither handle is freed here: the disconnect has to destroy both.
  SQLHANDLE statement, descriptor;
  SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement);
  SQLAllocHandle(SQL_HANDLE_DESC, connection, &descriptor);
  EXPECT_EQ(SQLExecDirectW(statement, Wide("SELECT 1"), SQL_NTS), SQL_SUCCESS);
  connection.control.fail("disconnect", "08S01");
  // The driver's failure comes before anything is released or marked as disconnected, so the
  // second call can do the whole work.
  EXPECT_EQ(connection(SQLDisconnect(connection)), "error 08S01");
  EXPECT_EQ(connection(SQLDisconnect(connection)), "ok");
  EXPECT_TRUE(inside(connection).statements().empty());

  // 4096 is 0x1000, a share count of one. The disconnect then succeeds without closing anything,
  // and freeing the handle only uses up the share, so the query still runs.
  ASSERT_EQ(connection.connect("WA=4096"), "ok");
  EXPECT_EQ(connection(SQLDisconnect(connection)), "ok");
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, connection), SQL_SUCCESS);
  EXPECT_EQ(connection.rows("SELECT 1"), "1");
}

TEST(Translation, RecodesBothWaysAndIsHeldToItsContract) {
  Connection connection("TranslationDLL=" LIBRARY_FOLDER "/libtestplugins.so");
  Statement statement(connection);
  statement.bind(1, SQL_C_CHAR, SQL_VARCHAR, 5, "abc");
  ASSERT_EQ(statement.run("SELECT ?"), "ok");
  // The test library adds one to each byte on the way out and takes it off on the way back, so the
  // application sees its own "abc" again.
  EXPECT_EQ(connection.control.take("execute"), Lines{"execute bcd"});
  EXPECT_EQ(statement.rows(), "abc");
  statement.close();
  for (const auto& [option, text] :
       {std::pair{1, "translation DLL.  ."}, {2, "No table."}, {3, "size not equal"}}) {
    // Each option makes the library misbehave in another way, and each must fail the statement
    // instead of letting damaged data through.
    connection.set(SQL_ATTR_TRANSLATE_OPTION, option);
    EXPECT_EQ(statement.run("SELECT ?"), "error HY000");
    EXPECT_THAT(statement.message(), HasSubstr(text));
  }
  // Five units are too few for the library's path, so the name is cut and 01004 is raised. The
  // size is passed in bytes.
  SQLWCHAR name[5];
  EXPECT_EQ(connection(
                SQLGetConnectAttrW(connection, SQL_ATTR_TRANSLATE_LIB, name, sizeof name, nullptr)),
            "info 01004");
  // The math library can be loaded but has no translation functions.
  EXPECT_EQ(connection(
                SQLSetConnectAttrW(connection, SQL_ATTR_TRANSLATE_LIB, Wide("libm.so.6"), SQL_NTS)),
            "error IM009");
  // Option 3 failed a moment ago. That this succeeds shows that the rejected library didn't leave
  // the earlier one at work.
  EXPECT_EQ(statement.run("SELECT ?"), "ok");
}

TEST(Pools, LendEmptySinksAgainUpToTheirSize) {
  Connection connection;
  BufferPools& pools = inside(connection).pools();
  // One more than the pool keeps. All are borrowed before any is returned, so they are distinct
  // objects.
  std::vector<std::unique_ptr<KvDataSink>> sinks(BufferPools::kPoolSize + 1);
  for (auto& sink : sinks) sink = pools.getSink(StreamKind::kTmpFile);
  // The sinks are returned in order, so this one fills the last free place and the one after it is
  // destroyed.
  const KvDataSink* lastKept = sinks[BufferPools::kPoolSize - 1].get();
  for (auto& sink : sinks) {
    ASSERT_TRUE(sink->write("old", 3));
    pools.releaseSink(std::move(sink));
  }
  const auto again = pools.getSink(StreamKind::kTmpFile);
  // The sink returned last is lent first, and what was written to it is gone.
  EXPECT_EQ(again.get(), lastKept);
  EXPECT_EQ(again->size(), 0u);
  // A kind that the framework doesn't know is left to the createSink hook, whose default gives
  // null.
  EXPECT_EQ(pools.getSink(StreamKind(5)), nullptr);
}

}  // namespace
}  // namespace testdriver
