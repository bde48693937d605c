// Start-up, handles, the handshake, authentication, options, and several threads.
#include <future>
#include <thread>

#include "odbc/client/middleware/testing/scripted_service.h"
#include "odbc/client/middleware/work_area.h"
#include "platform/paths.h"

namespace odbc::middleware {
namespace {

using enum ContextType;
using enum Status;
using Item = CCProvideItem;

// Describes a mechanism of the counting test library. The number takes the place of the provider's
// name for it and so tells the library how many tokens an exchange has: 3 for Talkative, 0 for
// Silent.
std::string mechanism(const std::string& name, int tokens) {
  return "[" + name + "]\nVGSSMechanismName=" + name +
         "\nVGSSProvider=counting\nproviderMechanismName=" + std::to_string(tokens) +
         "\nsharedObject=" LIBRARY_FOLDER
         "/libcounting_mechanism.so\nsharedObjectInitialization=CVGSS_Counting_Init\n";
}

class Connections : public MiddlewareTest {
 protected:
  Connections()
      : MiddlewareTest("Talkative=\nSilent=\n" + mechanism("Talkative", 3) +
                       mechanism("Silent", 0)) {}
  std::string errors() { return errorsOf(connection, Connection); }
  // A log that isn't there reads as empty.
  std::string log() { return platform::tryReadFile(folder.pathOf("cvxxxxxx.log")).value_or(""); }
  // Tries a fresh connection.
  std::string connectError(std::initializer_list<Item> options = {}) {
    connection = allocate();
    for (const Item& item : options) set(connection, item);
    return CQDoConnect(connection) == Success ? "none" : errors();
  }
  Status authenticate(std::initializer_list<const char*> acceptable) {
    svclayer::AttributeList attributes;
    for (const char* name : acceptable) attributes.add(kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS, name);
    return CQAuthenticate(connection, 0, attributes);
  }
};

// Start-up fails for want of an [LDAP] section, and calls then give Error. The log keeps growing
// from one start to the next, so the later checks look at its end.
TEST_F(Connections, TheLogSaysWhyStartUpFailedAndOtherwiseOnlyWhatTheMaskAsks) {
  logOn();
  EXPECT_EQ(log(), "");
  EXPECT_EQ(start("[Logging]\nLogging=2\n[VGSS]\n"), Error);
  EXPECT_EQ(CQAllocConnect(&connection), Error);
  EXPECT_EQ(log(), "CCU_Init - RSC_Key_GetValue(LDAP-SharedObject) Failed\n");

  // 6 is 2 with bit 4 added, and with it come the Enter and Leave lines. The text "unwanted" is
  // missing from the expected end, as its kind isn't in the mask.
  ASSERT_EQ(start("[Logging]\nLogging=6\n[LDAP]\nSharedObject=x\n[VGSS]\n"), Success);
  CQLogMessage("TEST", "unwanted");
  EXPECT_THAT(log(), testing::EndsWith(
                         "Failed\nCORE: >> Enter:511 LogMessage\nCORE: << Leave:511 LogMessage\n"));

  const auto stack = svclayer::makeErrorStack();
  svclayer::pushError(stack.get(), svclayer::kFileModule, 11, {"a.txt"});
  CCU_DumpErrorStack(stack.get());
  EXPECT_THAT(log(),
              testing::ContainsRegex("CORE: # Errors:\t1\n.*CORE: Description:\tFile 'a.txt' "
                                     "already exists.\nCORE: FromFunction:\t<NULL>\n"));
  // Dumping takes the errors out of the stack.
  EXPECT_FALSE(svclayer::takeFirstError(stack.get()));

  // Beside an installed driver, few may write.
  platform::removeFile(folder.pathOf("cvxxxxxx.log"));
  // A folder under the log's name can't be opened for writing, not even by root, so the log moves
  // to TMPDIR, under a name that begins with the user's number.
  platform::createFolders(folder.pathOf("cvxxxxxx.log"));
  setenv("TMPDIR", folder.path().c_str(), 1);
  CCU_Log(kLogFailures, "CORE", "elsewhere");
  unsetenv("TMPDIR");
  const std::string own = std::to_string(geteuid()) + "-cvxxxxxx.log";
  EXPECT_EQ(platform::tryReadFile(folder.pathOf(own)), "CORE: elsewhere\n");
}

TEST_F(Connections, HandlesHaveKindsAndGoWithTheirParents) {
  logOn();
  EXPECT_EQ(CQCommit(cursor), InvalidHandle);
  EXPECT_EQ(CQCommit(40000), InvalidHandle);
  EXPECT_EQ(LAMBIC_Dispatch(Verb::SetSavepoint, logon, [](CCWorkArea&) { FAIL(); }), Error);
  EXPECT_EQ(errorsOf(logon, Logon), "103");

  // The service refuses the logoff, yet the logon goes and takes its cursor with it. That is why
  // the message is looked for at the connection.
  service.failures[Verb::Logoff] = "stubborn";
  EXPECT_EQ(CQLogoff(logon), Error);
  EXPECT_EQ(errors(), "stubborn");
  EXPECT_EQ(CQCloseCursor(cursor), InvalidHandle);
  CQLogon(connection, {}, &logon);
  int cursors = 0;
  while (CQOpen(logon, &cursor) == Success) ++cursors;
  // With the connection and the logon that makes 32767 handles, the largest value of a signed
  // 16-bit number. The next open fails with 14.
  EXPECT_EQ(cursors, 32765);
  EXPECT_EQ(errorsOf(logon, Logon), "14");
  EXPECT_EQ(CQDisconnect(connection), Success);
  EXPECT_EQ(allocate(), connection);
}

TEST_F(Connections, TheHandshakeRefusesWhatTheClientCannotSpeak) {
  using enum HandshakeItem;
  const auto standard = service.handshake;
  // Each case changes one item of a sound reply. 152 comes from the checks in `accept`, 111 from a
  // DES mode without a key in the settings. The unknown item 99 is skipped, and a CodePage sent as
  // a number fails in the reading.
  const std::tuple<HandshakeItem, int32_t, const char*> kCases[] = {{Level, 6, "152"},
                                                                    {Level, 7, "none"},
                                                                    {Level, 10, "152"},
                                                                    {ServerType, 0, "152"},
                                                                    {AgreedFeatures, 4096, "152"},
                                                                    {ScramblingMode, 4, "152"},
                                                                    {ScramblingMode, 1, "111"},
                                                                    {HandshakeItem{99}, 1, "none"},
                                                                    {CodePage, 1, "151"}};
  for (const auto& [item, value, error] : kCases) {
    (service.handshake = standard)[item] = value;
    EXPECT_EQ(connectError(), error) << static_cast<int>(item) << "=" << value;
  }
  // The last case left a broken code page behind. Without the item the client assumes "ASCII", so
  // the next attempts fail for their own reasons: signature, missing host, TLS.
  service.handshake.erase(CodePage);
  EXPECT_EQ(connectError({Item::ofInteger(kCVP_PID_SDKSIGNATURE, 1)}), "150");
  EXPECT_EQ(connectError({Item::ofText(kCVP_PID_HOST)}), "154");
  EXPECT_EQ(connectError({Item::ofInteger(kCVP_PID_TLSDEFAULTS, 1)}),
            "TLS is not available in this installation.");
  service.handshake.erase(ScramblingMode);
  EXPECT_EQ(connectError(), "152");

  // The runtime has no DES, so a key doesn't help: the connect fails rather than go on in the
  // clear.
  start("[LDAP]\nSharedObject=libm.so.6\n[VGSS]\n[Encryption]\nDesKey=0123456789ABCDEF\n");
  (service.handshake = standard)[ScramblingMode] = 1;
  EXPECT_EQ(connectError(), "111");
}

TEST_F(Connections, AFailedConnectMayBeTriedAgainAndALostSessionMarksTheConnectionDead) {
  service.isReachable = false;
  EXPECT_EQ(connectError(), "unreachable");
  service.isReachable = true;
  ASSERT_EQ(CQDoConnect(connection), Success);
  // Host and port are joined by a colon; blanks, colons and accents inside them must arrive
  // unchanged.
  EXPECT_EQ(service.address, "/a b/c:é.ini:Local");
  EXPECT_EQ(option(kCVP_PID_CONNECTIONDEAD), 0);
  const pid_t child = fork();
  // The child ends with _exit, so that it runs none of the parent's clean-up, and passes the
  // option back as its exit code. It sees 1, since the session belongs to the process that opened
  // it.
  if (child == 0) _exit(option(kCVP_PID_CONNECTIONDEAD));
  int deadInChild = 0;
  waitpid(child, &deadInChild, 0);
  EXPECT_EQ(WEXITSTATUS(deadInChild), 1);
  EXPECT_EQ(CQDoConnect(connection), Error);
  EXPECT_EQ(errors(), "340");

  // In the first round the service answers with SQLSTATE 08S01, a broken link; in the second it
  // can't answer at all, and the session's own error is seen. Both mark the connection dead.
  for (const bool isReachable : {true, false}) {
    logOn();
    service.isReachable = isReachable;
    service.failures[Verb::Commit] = "[08S01]gone é";
    CQCommit(logon);
    EXPECT_EQ(errorsOf(logon, Logon), isReachable ? "[08S01]gone é" : "unreachable");
    EXPECT_EQ(option(kCVP_PID_CONNECTIONDEAD), 1);
  }
}

TEST_F(Connections, ADirectoryLookUpNamesWhatIsMissing) {
  const Item lookUp = Item::ofInteger(kCVP_PID_LDAP, 1),
             entry = Item::ofText(kCVP_PID_LDAPDN, "cn=x");
  EXPECT_EQ(connectError({lookUp}), "153|156");
  EXPECT_EQ(connectError({lookUp, entry, Item::ofText(kCVP_PID_HOST, "127.0.0.1"),
                          Item::ofText(kCVP_PID_PORT, "1")}),
            "153|158");
  // The maths library can be loaded but has no LDAP functions, so another error comes than before.
  start("[LDAP]\nSharedObject=libm.so.6\n[VGSS]\n");
  EXPECT_EQ(connectError({lookUp, entry}), "161");
}

TEST_F(Connections, TextsTravelScrambledAndThroughATableFile) {
  std::string table(512, 0), sent;
  // In the first half a byte gains one, in the second it loses one: entry 97 ('a') holds 98 ('b'),
  // and entry 256 + 98 holds 97.
  for (int i = 0; i < 256; ++i) table[i] = i + 1, table[256 + i] = i - 1;
  service.handshake[HandshakeItem::ScramblingMode] = 3;
  service.handshake[HandshakeItem::Level] = 8;  // so the logon names no other code page
  service.codePage = "EBCDIC";
  service.answers[Verb::Associate] = [&](STRM_Stream& request, STRM_Stream&) {
    request.getUnsigned();
    sent = request.getRawString();
  };
  // There is no table file yet, so ICU is asked, and it can't serve the name "EBCDIC".
  EXPECT_EQ(connectError(), "306");
  // 513 bytes: the one too many is noticed, since the reader asks for one more than it needs.
  folder.write("ASCII%EBCDIC.t", table + "x");
  EXPECT_EQ(connectError(), "301");
  folder.write("ASCII%EBCDIC.t", table);
  logOn();
  EXPECT_EQ(CQAssociate(cursor, "abc"), Success);
  EXPECT_EQ(sent, "bcd");
}

TEST_F(Connections, AuthenticationTakesAsManyRoundsAsItsMechanism) {
  std::string tokens, answer = "2";
  // The service echoes the status and, while that is 1, sends its token. Talkative's three tokens
  // thus take two rounds: the client sends "1", gets "2" and sends "3", which leaves "13" in
  // `tokens`.
  service.answers[Verb::Authenticate] = [&](STRM_Stream& request, STRM_Stream& reply) {
    EXPECT_EQ(request.getString(), "Talkative");
    const int32_t status = request.getSigned();
    tokens += request.getBinary();
    reply.putSigned(status);
    reply.putBinary(status == 1 ? answer : "");
  };
  connectError({Item::ofText(kCVP_PID_DATASOURCENAME, "survey")});
  authenticate({"Other"});
  EXPECT_EQ(errors(), "350");
  // The lower-case name still finds Silent; otherwise the error would be 350, as for "Other".
  // Neither attempt sends anything.
  authenticate({"silent"});
  EXPECT_EQ(errors(), "168");
  EXPECT_EQ(takeTraffic(), "");

  connectError({Item::ofText(kCVP_PID_APPLICATIONNAME, "test")});
  EXPECT_EQ(authenticate({"Silent", "talkative"}), Success);  // the client's order decides
  EXPECT_EQ(tokens, "13");
  CQLogon(connection, {}, &logon);
  CQCommit(logon);
  EXPECT_EQ(takeTraffic(), "Authenticate Authenticate Provide+Logon Commit");

  connectError();
  for (const auto& [token, error] : {std::pair{"7", "A token was invalid."}, {"", "4"}}) {
    answer = token;
    EXPECT_EQ(authenticate({"Talkative"}), Error);
    EXPECT_EQ(errors(), error);
  }
}

TEST_F(Connections, OptionsStayWithTheClientAndOtherItemsTravel) {
  connection = allocate();
  // The connection is only allocated, so these refusals come from the client itself. Among them is
  // a host given as a number instead of a text.
  const std::pair<Item, const char*> kRefused[] = {{Item::ofInteger(kCVP_PID_PACKETSIZE), "223"},
                                                   {Item::ofInteger(2031), "223"},
                                                   {Item::ofInteger(kCVP_PID_HOST), "200"},
                                                   {Item::ofInteger(kCVP_PID_MAXROWS), "205"},
                                                   {Item::ofInteger(kRSRVC_PID_AUTOCOMMIT), "110"}};
  for (const auto& [item, error] : kRefused) {
    set(connection, item);
    EXPECT_EQ(errors(), error);
  }
  logOn();
  EXPECT_EQ(set(connection, Item::ofText(kCVP_PID_CLIENTCODEPAGE, "no such page")), Error);
  EXPECT_EQ(errors(), "306");
  EXPECT_EQ(option(kCVP_PID_MAXCHARSIZE), 3);

  int32_t count = 2;
  service.answers[Verb::Provide] = [&](STRM_Stream&, STRM_Stream& reply) {
    reply.putFixed(count);
    reply.putString("näme");
    reply.putFixed<int32_t>(7);
  };
  // The packet size is the client's own, so two of the three items travel. The service's values
  // must land in the first and the last place, around the local 31900.
  Item items[] = {Item::ofText(1), Item::ofInteger(kCVP_PID_PACKETSIZE), Item::ofInteger(2)};
  ASSERT_EQ(CQProvide(connection, Connection, Direction::Get, items), Success);
  EXPECT_EQ(std::tuple(items[0].bytes, items[1].integer, items[2].integer),
            std::tuple("näme", 31900, 7));
  // A reply that announces 3 values for the 2 asked is refused.
  count = 3;
  CQProvide(connection, Connection, Direction::Get, items);
  EXPECT_EQ(errors(), "52");
}

TEST_F(Connections, ARunningRequestMakesItsConnectionBusyButNotOthersNorCancel) {
  Handle otherConnection, otherLogon, otherCursor;
  logOn(otherConnection, otherLogon, otherCursor);
  logOn();
  // These fix the order across the threads: the rollback runs, the main thread finds the
  // connection busy and cancels, the rollback returns, the worker disconnects, and only then does
  // CQCancel come back.
  std::promise<void> running, cancelled, disconnected;
  service.answers[Verb::Rollback] = [&](STRM_Stream&, STRM_Stream&) {
    running.set_value();
    cancelled.get_future().wait();
  };
  // Cancel is still inside the session when the connection goes.
  service.onCancel = [&] {
    cancelled.set_value();
    disconnected.get_future().wait();
  };
  const std::jthread worker([&] {
    EXPECT_EQ(CQRollback(logon), Success);
    EXPECT_EQ(CQDisconnect(connection), Success);
    disconnected.set_value();
  });
  running.get_future().wait();
  EXPECT_EQ(CQCloseCursor(cursor), Busy);
  EXPECT_EQ(CQDisconnect(connection), Busy);
  EXPECT_EQ(CQCommit(otherLogon), Success);
  EXPECT_EQ(CQCancel(connection), Success);
}

TEST_F(Connections, EightThreadsComeAndGo) {
  // The handles are local to each round, so what the threads share lies in the client and the
  // scripted service. The vector's end joins the threads before the test is over.
  std::vector<std::jthread> threads;
  while (threads.size() < 8) {
    threads.emplace_back([&] {
      for (int round = 0; round < 30; ++round) {
        Handle mine, myLogon, myCursor;
        logOn(mine, myLogon, myCursor);
        EXPECT_EQ(CQExecDirect(myCursor, "x", "", nullptr), Success);
        EXPECT_EQ(CQDisconnect(mine), Success);
      }
    });
  }
}

}  // namespace
}  // namespace odbc::middleware
