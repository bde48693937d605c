// lfservice from outside: who gets in, what an administrator can do, and how applications are
// watched while processes are killed, frozen and handed damaged files.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <future>
#include <random>
#include <thread>

#include "platform/accounts.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/socket_peer.h"
#include "svclayer/events/management.h"
#include "svclayer/events/shared_monitor.h"
#include "tests/admin/manager/installation.h"
#include "tests/admin/net/authority.h"
#include "tests/support/own_process.h"

namespace support {
namespace {

using namespace testing;
using svclayer::AttributeList;
using enum AdminVerb;
using enum ManagementVerb;

// Runs lfservice, the agent and a watched application as separate processes on an Installation,
// and checks what a client, the trace, the logs and the tree of nodes show of them. A test first
// sets the file up, also through lfcla, as the processes are started on it; then it starts
// services and applications and talks to them through Tool, Remote and Program::ask. What another
// process does in its own time is awaited with eventually. REFUSAL_OF gives the text of the
// refusal that its code throws, or an empty text when there is none.
#define REFUSAL_OF(...) refusalOf([&] { __VA_ARGS__; })

constexpr auto kSuccess = AdminResult::Success;
constexpr char kLocal[] = "root.Services.Local";

AttributeList named(const char* service) { return AttributeList().add(20, service); }

// Other tests count on exactly these four statements and on the ids 1, 2 and 3: they make three
// affected rows, and joining t three times gives 27.
void makeTable(Program& application) {
  EXPECT_EQ(application.ask("CREATE TABLE t (id INTEGER)"), "done");
  for (const char* id : {"1", "2", "3"})
    EXPECT_EQ(application.ask(std::string("INSERT INTO t VALUES (") + id + ")"), "done");
}

// The number of the one session of an application.
int32_t applicationIn(Tool& tool) {
  // The paths start below ".Sessions", so a session's node is called by its number, such as "7".
  // The result 0 means that no application is connected, and several tests wait for just that or
  // its opposite.
  for (const auto& [path, attributes] : tool.tree(kLocal + std::string(".Sessions")))
    if (attributes == "2000=ODBC") return std::stoi(path);
  return 0;
}

// Looks only into the installation's own folder, so tests that use it direct the logs there with
// "41=.".
std::string logsOf(const Installation& site) {
  std::string text;
  for (const std::string& name : platform::listFolder(site.folder.path()))
    if (name.ends_with(".log")) text += platform::readFile(site.folder.pathOf(name));
  return text;
}

// ---- Who gets in ----

TEST(Access, AClientRunsAndCancelsSqlPlainlyAndOverTls) {
  network::Authority authority;
  const network::Identity identity = authority.issue({"localhost"});
  const net::TlsContext trusting = net::TlsContext::forClient(identity.file);
  for (const net::TlsContext* tls : {static_cast<const net::TlsContext*>(nullptr), &trusting}) {
    // Attribute 26 gives the service two seats, and 207 makes it insist on TLS. The certificate is
    // configured in both rounds, so the plain round shows that having one doesn't shut out plain
    // clients.
    const Installation site("", "76=integrated_os\n26=2\n208=" + identity.file +
                                    "\n209=" + identity.keyFile + (tls ? "\n207=1" : ""));
    ServiceProcess local = site.start("Local");
    if (tls) {
      // Tried while both seats are free, so the refusal can't be for want of a seat.
      EXPECT_NE(REFUSAL_OF(Remote(local.address, Remote::kOdbcClient)), "");
    }
    Remote client(local.address, Remote::kOdbcClient, tls), second(local.address, 1, tls);
    // The two clients above hold both seats, so this third one is refused although it connects in
    // the right way.
    EXPECT_NE(REFUSAL_OF(Remote(local.address, Remote::kOdbcClient, tls)), "");
    client.logOn();
    client.execute("CREATE TABLE t (id INTEGER)");
    for (int id = 0; id < 40; ++id) client.execute("INSERT INTO t VALUES (1)");
    // More than a stranger may send.
    EXPECT_THAT(REFUSAL_OF(client.rows(std::string(100'000, ' '))), Not(HasSubstr("52/")));

    const auto endless = [&] {
      // Seven joins of 40 rows make 40^7, about 164 billion combinations. The query can't end by
      // itself within the test, so whatever ends it is the thing being tested.
      return REFUSAL_OF(client.rows("SELECT COUNT(*) FROM t a, t b, t c, t d, t e, t f, t g"));
    };
    auto query = std::async(std::launch::async, endless);
    // Cancels again and again, because a cancel that arrives before the query has begun would have
    // nothing to end.
    while (query.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready)
      client.cancel();
    EXPECT_THAT(query.get(), HasSubstr("ancel"));
    // The cancelled query must leave the session usable and the rows as they were.
    EXPECT_THAT(client.rows("SELECT COUNT(*) FROM t"), ElementsAre("40"));

    // Stopping the service during a query must neither hang it nor leave the client waiting: it
    // exits with 0 and the client gets an error.
    query = std::async(std::launch::async, endless);
    local.signal(SIGTERM);
    EXPECT_EQ(local.wait(), 0);
    EXPECT_NE(query.get(), "");
  }
}

// Ends this process's connections to the service, on which a thread is waiting for its answer.
void hangUpOn(const std::string& address, const std::future<std::string>& request) {
  const auto port = uint16_t(std::stoi(address.substr(address.rfind(':') + 1)));
  // The first 100 ms let the request go out. After that the round is repeated until the waiting
  // thread has given up.
  while (request.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready) {
    // Descriptors that are no connected sockets fail in getpeername and are passed over. shutdown,
    // unlike close, leaves the number taken, so the thread that is using it can't end up on
    // another file.
    for (int socket = 3; socket < 1024; ++socket) {
      sockaddr_storage peer;
      socklen_t size = sizeof peer;
      // Both families have the port at the same place.
      if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size) == 0 &&
          reinterpret_cast<sockaddr_in&>(peer).sin_port == htons(port))
        shutdown(socket, SHUT_RDWR);
    }
  }
}

TEST(Access, TheQueryOfAClientThatIsGoneEnds) {
  const Installation site("", "76=integrated_os\n26=1");
  const ServiceProcess local = site.start("Local");
  Remote client(local.address, Remote::kOdbcClient);
  client.logOn();
  client.execute("CREATE TABLE t (id INTEGER)");
  for (int id = 0; id < 40; ++id) client.execute("INSERT INTO t VALUES (1)");
  auto query = std::async(std::launch::async, [&] {
    return REFUSAL_OF(client.rows("SELECT COUNT(*) FROM t a, t b, t c, t d, t e, t f, t g"));
  });
  // The client object lives on and holds its session; just the connection is cut. A new client
  // gets the one seat only when the service has noticed this and ended the query.
  hangUpOn(local.address, query);
  // The service has a seat for one.
  EXPECT_TRUE(
      eventually([&] { return REFUSAL_OF(Remote(local.address, Remote::kOdbcClient)).empty(); }));
}

TEST(Access, AnotherAccountGetsNothingButTheMechanisms) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can connect as another account.";
  // Attribute 146 lists the mechanisms for administrators and 144 the users whom these may bring
  // in. Nothing is said about ordinary clients, so even the service's own account can't log on as
  // one.
  const Installation site("146=integrated_os\n146=Anonymous\n146=Riddle\n144=ali", "");
  const ServiceProcess local = site.start("Local");
  EXPECT_THAT(Tool(local.address).offered(146), ElementsAre("integrated_os"));
  EXPECT_THAT(REFUSAL_OF(Tool(local.address).logOn()), HasSubstr("cannot log on"));
  Remote ownClient(local.address, Remote::kOdbcClient);
  EXPECT_THAT(REFUSAL_OF(ownClient.offered(76)), StartsWith("[28000]The service has no way"));
  EXPECT_THAT(REFUSAL_OF(ownClient.logOn()), StartsWith("[28000]"));

  // The service goes by the account that opened the connection. The impersonation is therefore
  // needed just while connecting, and the requests sent later as root still count as those of
  // nobody.
  std::optional<platform::Impersonation> asNobody(platform::findAccount("nobody").value());
  Tool stranger(local.address);
  asNobody.reset();
  // One request of every kind that a tool can send. It is checked before and after the failed
  // attempts, since a failed logon must not open any of them.
  const auto isShut = [&] {
    for (const std::string& refusal :
         {REFUSAL_OF(stranger.offered(290)), REFUSAL_OF(stranger.admin(ListEntities, 6)),
          REFUSAL_OF(stranger.admin(ListKeysOfThisService, 6)), REFUSAL_OF(stranger.tree("root")),
          REFUSAL_OF(stranger.manage(Service, "Local", kBREV_STOP_SERVICE)),
          REFUSAL_OF(stranger.events("", EventLogVerb::GetFirst, 1, ""))})
      if (!refusal.starts_with("[28000]")) return false;
    return true;
  };
  // "Anonymous" is configured too, but is neither offered to a stranger nor accepted when the
  // stranger asks for it all the same.
  EXPECT_THAT(stranger.offered(146), ElementsAre("Riddle"));
  EXPECT_TRUE(isShut());
  EXPECT_THAT(REFUSAL_OF(stranger.call(Verb::Authenticate, Body().raw("Anonymous").numbers(0))),
              HasSubstr("does not allow"));
  EXPECT_THAT(REFUSAL_OF(stranger.solveRiddle("ali", "wrong")), StartsWith("[28000]"));
  const auto failed = std::chrono::steady_clock::now();
  // The answer is right, but bob is not among the users of attribute 144. Solving the riddle
  // proves who one is, not that one may come in.
  EXPECT_THAT(REFUSAL_OF(stranger.solveRiddle("bob", "open sesame")), HasSubstr("not admit"));
  // The next attempt had to wait for a second.
  EXPECT_GT(std::chrono::steady_clock::now() - failed, std::chrono::milliseconds(500));
  EXPECT_TRUE(isShut());
  // The same connection gets in after its failures, so these cost time but don't shut it for good.
  stranger.solveRiddle("ali", "open sesame");
  EXPECT_THAT(stranger.offered(290), ElementsAre("secret"));
}

// It would reach files with the service's rights, and not with its own.
TEST(Access, AnotherAccountGetsNoSqlEvenIfItIsListed) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can connect as another account.";
  // Attributes 143 and 198 name the very account and group that connect, so the refusals below
  // can't come from a missing entry.
  const Installation site("", "76=integrated_os\n76=Riddle\n143=nobody\n198=nogroup");
  const ServiceProcess local = site.start("Local");
  std::optional<platform::Impersonation> asNobody(platform::findAccount("nobody").value());
  Remote listed(local.address, Remote::kOdbcClient);
  asNobody.reset();
  EXPECT_THAT(REFUSAL_OF(listed.logOn()), StartsWith("[28000]"));
  EXPECT_THAT(REFUSAL_OF(listed.solveRiddle("nobody", "open sesame")), HasSubstr("not admit"));
  // The connection is still the one that nobody opened. From here the user whom the mechanism has
  // confirmed counts, and that is the account of the service.
  listed.solveRiddle("root", "open sesame");
  listed.logOn();
}

TEST(Access, AnOrdinaryClientIsNoAdministrator) {
  const Installation site("", "76=integrated_os");
  const ServiceProcess local = site.start("Local");
  Remote client(local.address, Remote::kOdbcClient);
  EXPECT_THAT(client.offered(290), IsEmpty());
  EXPECT_THAT(REFUSAL_OF(client.admin(ListEntities, 6)), HasSubstr("Only an administration tool"));
  EXPECT_THAT(REFUSAL_OF(client.manage(Ping, "Local")), HasSubstr("Only an administration tool"));
}

TEST(Access, TheJunkOfAStrangerStaysOutOfTheDefaultLog) {
  const Installation site("", "41=.");
  const ServiceProcess local = site.start("Local");
  // Both checks read the same growing logs. The ordinary client has to come first, as the tool's
  // junk leaves the word there for good.
  const auto logAfterJunk = [&](int32_t clientType) {
    EXPECT_THAT(Remote(local.address, clientType).sendPacket("junk").text, HasSubstr("malformed"));
    return logsOf(site);
  };
  EXPECT_THAT(logAfterJunk(Remote::kOdbcClient), Not(HasSubstr("malformed")));
  EXPECT_THAT(logAfterJunk(kAdministrationClientType), HasSubstr("malformed"));
}

TEST(Access, TheEngineKnowsThatItServesAndWhom) {
  const Installation site("", "76=integrated_os\n41=.\n42=16\n286=Enable Full Tracing");
  const ServiceProcess local = site.start("Local");
  Remote(local.address, Remote::kOdbcClient).logOn();
  // "localhost" may lead to either address family, so both loopback addresses will do.
  EXPECT_THAT(logsOf(site), AllOf(HasSubstr("Server and IP SDK"), HasSubstr("Mode:Server"),
                                  ContainsRegex("Client Address:<(127.0.0.1|::1)")));
}

TEST(Access, ASocketThatWasClosedAfterSendingHasNoAccount) {
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  const int listening = socket(AF_INET, SOCK_STREAM, 0), client = socket(AF_INET, SOCK_STREAM, 0);
  // Port 0 is replaced by the real one through getsockname, so that connect, which comes after it
  // in the chain, finds the listener.
  ASSERT_TRUE(bind(listening, generic, size) == 0 && listen(listening, 1) == 0 &&
              getsockname(listening, generic, &size) == 0 && connect(client, generic, size) == 0);
  const int accepted = accept(listening, nullptr, nullptr);
  EXPECT_EQ(platform::ownerOfPeerSocket(accepted), geteuid());
  EXPECT_EQ(write(client, "x", 1), 1);
  close(client);
  // Once the peer has closed, no process owns its socket, though the accepted end is still open
  // and has a byte to read. This must be told apart from account 0, which is root; hence the empty
  // optional.
  EXPECT_EQ(platform::ownerOfPeerSocket(accepted), std::nullopt);
  close(accepted);
  close(listening);
}

// ---- Administration ----

TEST(Manager, UnsavedChangesBelongToTheirConnection) {
  const Installation site;
  const ServiceProcess agent = site.start("Agent");
  Tool first(agent.address), second(agent.address);
  const auto describe = [](Tool& tool, const char* text) {
    tool.admin(AddValues, 2, named("Local"), AttributeList().add(30, text));
  };
  const auto descriptionAt = [](Tool& tool) -> std::string {
    return tool.admin(FindAttributes, 2, named("Local")).attributes.text(30);
  };
  describe(first, "first");
  EXPECT_EQ(descriptionAt(first), "first");
  // The second connection sees neither the change nor a sign of it until it is saved.
  EXPECT_EQ(descriptionAt(second), "");
  describe(second, "second");
  second.admin(Save);

  // The second connection has saved meanwhile, so this Save is refused. The record before it is
  // answered, the one after it is not carried out, and the result is the position 2, counted from
  // one.
  BRADM_AdminRecord list[] = {{GetOsType}, {Save}, {ListDomains}};
  EXPECT_EQ(first.admin(list), 2);
  EXPECT_EQ(list[0].attributes.integer(4000), 2);
  EXPECT_EQ(list[1].resultCode, 49);
  // Errors of the model library reach the client with 350 added to their number.
  EXPECT_EQ(first.warnings.at(0).nativeCode, 350 + kBREMDM_ERR_FILE_CHANGED);
  // They stay, and so does the refusal.
  EXPECT_EQ(descriptionAt(first), "first");
  EXPECT_THAT(REFUSAL_OF(first.admin(Save)), HasSubstr("changed"));
  EXPECT_EQ(descriptionAt(second), "second");
  // After two refusals the connection still answers other requests.
  EXPECT_STREQ(first.admin(GetAttributesOfThisService).attributes.text(20), "Agent");
}

TEST(Manager, WhatAClientHasGivenUpIsNotDoneLater) {
  const Installation site("26=1");
  const ServiceProcess agent = site.start("Agent");
  Tool client(agent.address);
  client.admin(AddValues, 2, named("Local"), AttributeList().add(30, "late"));
  // The frozen agent can't read, so the request waits in the connection's buffer and the client is
  // gone before the agent gets to it. On waking it has to notice that before it saves.
  agent.signal(SIGSTOP);
  auto save = std::async(std::launch::async, [&] { return REFUSAL_OF(client.admin(Save)); });
  hangUpOn(agent.address, save);
  EXPECT_NE(save.get(), "");
  agent.signal(SIGCONT);
  // The agent has a seat for one.
  EXPECT_TRUE(eventually([&] { return REFUSAL_OF(Tool(agent.address)).empty(); }));
  // This is checked after the seat has become free, when the agent is done with the old
  // connection. Read earlier, the file would be unchanged in any case.
  EXPECT_THAT(platform::readFile(site.file), Not(HasSubstr("late")));
}

TEST(Manager, StartsAndStopsServicesWhichOutliveIt) {
  const Installation site;
  // With -register the program returns while the service runs on detached. No Program owns that
  // service, so the destructor of Installation has to stop it.
  EXPECT_EQ(Program({"lfservice", "-d", site.file, "-n", "Local", "-register"}).wait(), 0);
  ServiceProcess agent = site.start("Agent");
  EXPECT_TRUE(site.isActive("Local"));
  EXPECT_THAT(REFUSAL_OF(site.start("Local")), HasSubstr("Local is already running"));

  Tool tool(agent.address);
  EXPECT_EQ(tool.manage(Service, "Local", 33), AdminResult::UnknownEvent);
  EXPECT_EQ(tool.manage(Service, "Local", kBREV_STOP_SESSION, AttributeList().add(1002, 99)),
            AdminResult::UnknownSession);
  EXPECT_EQ(tool.manage(Service, "Local", kBREV_STOP_SERVICE), kSuccess);
  ASSERT_TRUE(eventually([&] { return !site.isActive("Local"); }));
  // That a service isn't running is an answer and no error, so both questions give Failed without
  // a warning. A service that nobody has configured is treated in the same way.
  for (ManagementVerb question : {Ping, IsServiceActive}) {
    for (const char* service : {"Local", "Deleted by others"}) {
      EXPECT_EQ(tool.manage(question, service), AdminResult::Failed);
      EXPECT_THAT(tool.warnings, IsEmpty());
    }
  }

  // The agent has been running since before this change, so it has to take the new setting from
  // the file when it starts the service. The missing library's name must get through to the tool
  // that asked.
  site.lfcla("saa Local ServiceIPSQLEngine nowhere.so");
  EXPECT_EQ(tool.manage(Service, "", kBREV_START_SERVICE, named("Local")),
            AdminResult::CannotStartService);
  EXPECT_THAT(tool.warnings.at(0).text, HasSubstr("nowhere.so"));
  site.lfcla("sad Local ServiceIPSQLEngine");
  EXPECT_EQ(tool.manage(Service, "", kBREV_START_SERVICE, named("Local")), kSuccess);
  EXPECT_EQ(tool.manage(Ping, "Local"), kSuccess);
  EXPECT_EQ(tool.manage(Agent, "", kBREV_STOP_SERVICE), kSuccess);
  EXPECT_EQ(agent.wait(), 0);
  // Local was started by the agent and must not end with it.
  EXPECT_TRUE(site.isActive("Local"));
}

TEST(Manager, AProgramOnTheLibraryStartsAndStopsThemThroughTheirQueues) {
  const Installation site;
  BREMDM_Handle* model;
  ASSERT_EQ(BREMDM_INI_Open(&model, site.file.c_str(), nullptr), 0);
  const BREV_Event stop{kBREV_STOP_SERVICE};
  // Nothing has been started yet, so there is no agent to take the event.
  EXPECT_NE(BRADM_Management_Agent(model, &stop, nullptr), 0);
  for (const char* service : {"Agent", "Local"})
    EXPECT_EQ(BRADM_Management_ServiceStart(model, service, nullptr), 0);

  EXPECT_EQ(BRADM_Management_Agent(model, &stop, nullptr), 0);
  EXPECT_TRUE(eventually([&] { return !site.isActive("Agent"); }));
  const BRADM_Entity* local;
  BREMDM_FindUniqueEntity(model, 2, named("Local").get(), &local, nullptr);
  EventQueue* queue;
  // Going through the queue directly needs no agent, which has already stopped here. The model is
  // destroyed after the queue that was attached through it.
  EXPECT_EQ(EventQueue_AttachFromEntity(&queue, model, local, nullptr), 0);
  EXPECT_EQ(EventQueue_SendEvents(queue, {&stop, 1}, INT32_MAX, nullptr), 0);
  EventQueue_Detach(queue, nullptr);
  EXPECT_TRUE(eventually([&] { return !site.isActive("Local"); }));
  BREMDM_Destroy(model, nullptr);
}

TEST(Manager, TheCommandLineGoesBeforeTheFileAndLeavesItAlone) {
  const Installation site("", "76=integrated_os\n53=Process/Connection");
  site.lfcla("petc Local");
  site.lfcla("pete Local stmt enable");
  // The file is kept as it is after lfcla's changes, so the comparison at the end is about the
  // command line alone.
  const std::string before = platform::readFile(site.file), port = freePort();
  // Each option contradicts the file or adds to it: a port in place of 0, sessions that count from
  // 700, and a thread pool where the file has a process per connection.
  Program local({"lfservice", "-d", site.file, "-n", "Local", "-sessionid", "700", "-connectinfo",
                 "tcp://localhost." + port, "-connectmodel", "ThreadPool"});
  ASSERT_EQ(local.readLine(), "listening on " + port);
  Remote client("localhost:" + port, Remote::kOdbcClient);
  client.logOn();
  // Two statements go in one call and must be traced as two events, in their order.
  client.call(Verb::NImmediate, Body()
                                    .handle(client.logon)
                                    .numbers(2)
                                    .text("CREATE TABLE t (id INTEGER)")
                                    .text("INSERT INTO t VALUES (1)"));
  Cursor(client).prepare("SELECT id FROM t");

  // With this model the service keeps its own trace.
  std::vector<std::pair<int32_t, std::string>> traced;
  for (const BREV_Event& event : Tool("localhost:" + port)
                                     .events("Local", EventLogVerb::GetFirst, 9,
                                             "${SessionId} = 700 and ${Statement} contains \"t\""))
    traced.emplace_back(event.id, event.attributes.text(1010));
  EXPECT_THAT(traced, ElementsAre(Pair(kBREV_STATEMENT_EXECUTED, "CREATE TABLE t (id INTEGER)"),
                                  Pair(kBREV_STATEMENT_EXECUTED, "INSERT INTO t VALUES (1)"),
                                  Pair(kBREV_STATEMENT_PREPARED, "SELECT id FROM t")));
  EXPECT_EQ(platform::readFile(site.file), before);
}

TEST(Manager, DamagedRequestsGetAnAnswer) {
  const Installation site;
  ServiceProcess agent = site.start("Agent");
  Tool tool(agent.address);
  // One packet with all four verbs, built but not yet sent, so that the loop below can reach the
  // decoding of each of them.
  const std::string sound =
      tool.packetOf({{Verb::Admin, Body()
                                       .handle(1)
                                       .numbers(ReplaceValues)
                                       .handle(2)
                                       .attributes(named("Local"))
                                       .attributes(AttributeList().add(24, 0).add(24, "x"))},
                     {Verb::Management, Body()
                                            .handle(1)
                                            .raw("Local")
                                            .raw("")
                                            .numbers(34)
                                            .raw("")
                                            .numbers(0)
                                            .attributes(named("x"))
                                            .numbers(IsServiceActive)},
                     {Verb::Monitor, Body().handle(1).numbers(104).raw("root")},
                     {Verb::QueryEventLog,
                      Body().binary("\1").raw("bremdm.ini").handle(1).numbers(1, 1).raw("")}});
  // The last request names a file that is no trace. This message shows that the undamaged packet
  // was understood to its end; otherwise the damage would be tried on something that is refused at
  // its start.
  EXPECT_THAT(tool.sendPacket(sound).text, HasSubstr("The event trace file is corrupt"));
  for (size_t place = 0; place < sound.size(); ++place) {
    // The lowest bit makes small shifts, such as a count of 1 that becomes 0. The highest makes
    // big ones: a byte of 1 becomes 129, which can turn a length huge or negative.
    for (char change : {'\x01', '\x80'}) {
      std::string damaged = sound;
      damaged[place] ^= change;
      // Any reply will do, also one that reports an error. Just a lost connection counts, and the
      // place in the packet is shown with it.
      ASSERT_EQ(REFUSAL_OF(tool.sendPacket(damaged)), "") << place;
    }
  }
  agent.signal(SIGTERM);
  EXPECT_EQ(agent.wait(), 0);
}

// Returns the port. It needs two in a row, and tries those below the ones that the system hands
// out.
std::string makeManager(Installation& site, const std::string& folder) {
  // Seeded with the process number, so that test processes running side by side try different
  // ports.
  static std::mt19937 random(getpid());
  site.file = folder + "/bremdm.ini";
  std::string port;
  for (int attempt = 0; attempt < 5; ++attempt) {
    // Gives 10000 to 29999, so the second port is 30000 at most. Linux by default hands out ports
    // from 32768 on.
    port = std::to_string(10000 + random() % 20000);
    if (Program({"make_manager", folder, port}).wait() == 0) break;
    // A failed attempt may have started one of the two services. It is stopped while the file that
    // leads to it still exists; the file then has to go, since a later run would keep the port in
    // it.
    REFUSAL_OF(site.lfcla("sst all"));
    platform::removeFile(site.file);
  }
  return port;
}

// The port of the service that is watched.
std::string addressAfter(const std::string& port) {
  return "localhost:" + std::to_string(std::stoi(port) + 1);
}

TEST(MakeManager, StartsBothServicesAndLaterOnlyWhatIsStopped) {
  Installation site;
  const std::string folder = site.folder.pathOf("made");
  // As on a full disk, which leaves nothing that a later run takes for a good file.
  EXPECT_NE(std::system(("ulimit -f 0; exec " PROGRAM_FOLDER "/make_manager " + folder).c_str()),
            0);
  // What it makes is the user's alone to write, even where colleagues share a group.
  constexpr gid_t kGames = 60;
  if (geteuid() == 0) {
    std::filesystem::remove_all(folder);
    // The set-group-ID bit hands the folder's group on to what is made inside, and the umask below
    // leaves the group its right to write. Without its own care make_manager would thus share its
    // files with the group.
    ASSERT_EQ(chown(site.folder.path().c_str(), 0, kGames), 0);
    chmod(site.folder.path().c_str(), 02775);
  }
  const mode_t usual = umask(002);
  const std::string port = makeManager(site, folder);
  umask(usual);
  EXPECT_EQ(Program({"make_manager", "--help"}).wait(), 1);  // makes no folder of that name
  EXPECT_EQ(Tool("localhost:" + port).manage(Ping, "Local"), kSuccess);
  const std::string made = platform::readFile(site.file);
  site.lfcla("sst Local");
  // The file exists, so the port 2000 is reported as not used, and just the stopped service is
  // started again. The agent's port stays as it was.
  Program again({"make_manager", folder, "2000"});
  EXPECT_THAT(again.readLine(), HasSubstr("The port 2000 is not used"));
  EXPECT_EQ(again.wait(), 0);
  EXPECT_EQ(platform::readFile(site.file), made);
  Program application = site.application();
  makeTable(application);
  EXPECT_EQ(Tool(addressAfter(port)).tree(kLocal)["affected rows"], "2001=3");

  if (geteuid() != 0) return;
  // Root's users log into its folder. Where they can't, the lines come on their standard error.
  site.lfcla("saa Local ServiceIPLogOption \"Enable Major Events Tracing\"");
  const std::string asNobody = "setpriv --reuid=65534 --regid=65534 --clear-groups " +
                               copyForStrangers("watched_application", site.folder.pathOf("copy"));
  // The shell compares the whole output, standard error included, with "done". A log line that
  // could not go into the folder would come along and make the comparison fail.
  EXPECT_EQ(std::system(("test \"$(echo SELECT id FROM t | " + asNobody + ' ' + site.file +
                         ":Local 2>&1)\" = done")
                            .c_str()),
            0);
}

// Each of these would run for hours, or waits for the folder of the tables.
TEST(MakeManager, ShowsWhatRunsWhileItRunsAndWhoRunsIt) {
  Installation site;
  const std::string folder = site.folder.pathOf("made"), data = folder + "/data";
  chmod(site.folder.path().c_str(), 0755);
  const mode_t usual = umask(027);  // others can use what root makes all the same
  const std::string port = makeManager(site, folder);
  umask(usual);
  std::string account = platform::accountName(geteuid());
  std::vector<std::string> application = {"watched_application", site.file + ":Local"};
  // As root, the application runs under another account than the services, so the name in the
  // trace must be that of the application's user. The rights below let that account use the
  // tables, the control file, the queue and the trace.
  if (geteuid() == 0) {
    constexpr uid_t kNobody = 65534;
    account = platform::accountName(kNobody);
    application[0] = copyForStrangers(application[0], site.folder.pathOf("copy"));
    application.insert(application.begin(),
                       {"/usr/bin/setpriv", "--reuid=65534", "--regid=65534", "--clear-groups"});
    chmod(data.c_str(), 0777);
    chmod((folder + "/logs/Local.control2").c_str(), 0644);
    for (const char* file : {"/logs/Local.queue2", "/traces/Local.trc"})
      chmod((folder + file).c_str(), 0666);
  }
  {
    // The block ends this application before the loop, where applicationIn expects one session.
    Program first(application);
    makeTable(first);
    // The insert adds 27 rows to the 3, so the view has 30^7, about 22 billion combinations to
    // try. With ids up to 3 the sum is at most 21 and no row is above 99, but this shows only when
    // all have been tried.
    for (const char* sql :
         {"INSERT INTO t SELECT a.id FROM t a, t b, t c", "CREATE INDEX known ON t (id)",
          "CREATE VIEW endless AS SELECT COUNT(*) total FROM t a, t b, t c, t d, t e, t f, t g "
          "WHERE a.id + b.id + c.id + d.id + e.id + f.id + g.id > 99"})
      EXPECT_EQ(first.ask(sql), "done");
    first.wait();
  }
  Tool tool(addressAfter(port));
  for (const std::string line :
       {"drive SELECT total FROM endless",
        "drive SELECT id FROM t WHERE id < (SELECT total FROM endless)",
        "drive SELECT id, COUNT(*) FROM t WHERE id IN (SELECT total FROM endless) GROUP BY id",
        "drive SELECT id FROM t UNION SELECT total FROM endless",
        "drive SELECT t.id FROM t LEFT JOIN endless ON t.id = total ORDER BY t.id",
        "prepare SELECT MAX(total) FROM endless",
        "drive SELECT DISTINCT total FROM endless",
        "drive DELETE FROM t",
        "prepare DELETE FROM t",
        "array DELETE FROM t WHERE id = 2",
        "drive INSERT INTO t VALUES (4)",
        "array INSERT INTO t VALUES (5)",
        "drive INSERT INTO t SELECT id FROM t",
        "drive UPDATE t SET id = id + 1",
        "drive CREATE TABLE u (id INTEGER)",
        "drive CREATE INDEX i ON t (id)",
        "drive CREATE VIEW v AS SELECT id FROM t",
        "drive DROP INDEX known",
        "drive DROP VIEW endless",
        "drive DROP TABLE t"}) {
    // The first word tells the application how to run the statement. "drive DELETE FROM t" leaves
    // "DELETE FROM t", which is what the tree and the trace must show.
    const std::string sql = line.substr(line.find(' ') + 1);
    Program running(application);
    // An easy statement first, so that the session exists before the folder is locked and
    // applicationIn can find it.
    ASSERT_EQ(running.ask("SELECT id FROM t"), "done");
    platform::File tables = platform::File::open(data, O_RDONLY | O_DIRECTORY);
    // Holds up the statements that would otherwise be over at once, such as the insert of a single
    // row.
    tables.lock(platform::File::Lock::kExclusive);
    auto answer = std::async(std::launch::async, [&] { return running.ask(line); });
    const int32_t session = applicationIn(tool);
    const std::string number = std::to_string(session);
    EXPECT_TRUE(eventually([&] {
      return tool.tree(kLocal + (".Sessions." + number))["Statements.1.sql (last)"] ==
             "2000=" + sql;
    })) << sql;
    // Still without an answer, so the tree has shown the statement while it was running and not
    // afterwards.
    EXPECT_EQ(answer.wait_for(std::chrono::seconds(0)), std::future_status::timeout) << sql;
    std::vector<std::string> traced;
    for (const BREV_Event& event :
         tool.events("Local", EventLogVerb::GetFirst, 9,
                     "${SessionId} = " + number + " and (${EventId} = 26 or ${Statement} = \"" +
                         sql + "\")"))
      traced.push_back(event.attributes.text(event.id == kBREV_SESSION_AUTHENTICATED
                                                 ? kBREM_EVATTRIB_SERVICEUSER
                                                 : kBREM_EVATTRIB_STATEMENT));
    EXPECT_THAT(traced, ElementsAre(account, sql));
    tool.manage(Service, "Local", kBREV_STOP_SESSION, AttributeList().add(1002, session));
    EXPECT_THAT(answer.get(), StartsWith("52/251")) << sql;
  }
}

TEST(MakeManager, GoesOnInAFolderThatHasMovedWhateverLiesThere) {
  Installation site;
  const std::string made = site.folder.pathOf("made"), moved = made + "-moved";
  const std::string port = makeManager(site, made);
  site.lfcla("sst all");
  std::filesystem::rename(made, moved);
  site.file = moved + "/bremdm.ini";
  // Without these files the programs can't learn from them what is running. Opening a FIFO waits
  // for somebody at its other end, and a folder can't be written like a file, so a program that
  // opens either without looking would hang or fail.
  for (const char* name : {"/logs/Agent.pid", "/logs/Local.pid"})
    std::filesystem::remove(moved + name);
  ASSERT_EQ(mkfifo((moved + "/logs/Agent.pid").c_str(), 0600), 0);
  std::filesystem::create_directory(moved + "/logs/Local.pid");

  EXPECT_EQ(Program({"make_manager", moved}).wait(), 0);
  const Program application = site.application();
  Tool tool(addressAfter(port));
  EXPECT_TRUE(eventually([&] { return applicationIn(tool) != 0; }));
  site.lfcla("sst all");

  // Also one that was started by hand, with a path that holds only there.
  Program agent({"/usr/bin/env", "-C", moved, PROGRAM_FOLDER "/lfservice", "-d", "bremdm.ini"});
  EXPECT_EQ(agent.readLine(), "listening on " + port);
  EXPECT_EQ(Program({"make_manager", moved}).wait(), 0);
  EXPECT_TRUE(site.isActive("Local"));
  EXPECT_EQ(Tool("localhost:" + port).manage(Agent, "", kBREV_STOP_SERVICE), kSuccess);
  EXPECT_EQ(agent.wait(), 0);
}

TEST(Move, ToAnotherDiskUnderALockLosesNothing) {
  const Installation site;
  char otherDisk[] = "/dev/shm/storeXXXXXX";
  // Within one disk mv merely renames. Across two it copies and then deletes, and a row written in
  // between would be lost.
  if (platform::FileStatus::of(site.folder.path()).st_dev ==
          platform::FileStatus::of("/dev/shm").st_dev ||
      !mkdtemp(otherDisk))
    GTEST_SKIP() << "/dev/shm is no other disk here.";
  const std::string old = site.folder.pathOf("store"), moved = std::string(otherDisk) + "/store";
  std::filesystem::create_directory(old);
  // The file names its data folder by a relative path, so the two have to move together.
  std::filesystem::rename(site.folder.pathOf("data"), old + "/data");
  std::filesystem::copy(site.file, old);
  const auto application = [&] {
    return Program({"watched_application", old + "/bremdm.ini:Local"});
  };
  EXPECT_EQ(application().ask("CREATE TABLE t (id INTEGER)"), "done");
  std::atomic<int> acknowledged = 0;
  std::vector<std::thread> colleagues;
  for (int number = 0; number < 4; ++number)
    colleagues.emplace_back([&] {
      // Each thread has a process of its own, which writes until an answer is no longer "done",
      // and that happens when the old folder is gone. Only acknowledged rows are counted.
      for (Program program = application(); program.ask("INSERT INTO t VALUES (1)") == "done";)
        ++acknowledged;
    });
  // Moves the folder while the four are in full swing, not during their start.
  EXPECT_TRUE(eventually([&] { return acknowledged > 500; }));
  // flock holds the lock on the data folder while mv works. Writers wait for it and must then see
  // that the folder has gone, instead of writing into the copy that is being deleted.
  EXPECT_EQ(std::system(("flock " + old + "/data mv " + old + ' ' + moved).c_str()), 0);
  for (std::thread& colleague : colleagues) colleague.join();
  // Each row is one line of the file. Fewer lines would mean a lost row, more would mean one that
  // was written although its writer was told otherwise.
  EXPECT_EQ(std::ranges::count(platform::readFile(moved + "/data/t.csv"), '\n'), acknowledged);
  std::filesystem::remove_all(otherDisk);
}

// ---- Watching ----

// With both profiles, under either connection model.
struct Watching : TestWithParam<bool> {
  // The setting goes in before any process starts. With a process per connection the agent keeps
  // the tree and the trace; with the thread pool the service does it itself, so tests ask the one
  // that keeper names.
  Watching() : site("", GetParam() ? "53=Process/Connection" : "") {
    site.lfcla("pmc Local no");
    site.lfcla("petc Local");
  }
  // Whose tree and trace have the service's events.
  std::string keeper() const { return GetParam() ? "Agent" : "Local"; }
  std::vector<int32_t> tracedOf(int32_t session) const {
    return site.traced(keeper(), ("${SessionId} = " + std::to_string(session)).c_str());
  }
  // An agent takes the last events from its queue after the application has gone.
  std::vector<int32_t> tracedToTheEndOf(int32_t session) const {
    std::vector<int32_t> events;
    EXPECT_TRUE(eventually([&] {
      // The same reading that shows the end of the session is returned, so callers see no events
      // older or newer than those they waited for.
      events = tracedOf(session);
      return std::ranges::count(events, kBREV_SESSION_STOPPED) > 0;
    }));
    return events;
  }
  const Installation site;
};
INSTANTIATE_TEST_SUITE_P(, Watching, Bool(), [](const auto& info) {
  return info.param ? "ProcessPerConnection" : "ThreadPool";
});

TEST_P(Watching, AnApplicationIsCountedTracedAndStopped) {
  ServiceProcess agent = site.start("Agent"), local = site.start("Local");
  Tool tool(GetParam() ? agent.address : local.address);
  Program application = site.application();
  makeTable(application);
  EXPECT_EQ(application.ask("SELECT id FROM t"), "done");
  // The statement is wrong on purpose and holds a password. A refused statement must not carry it
  // into the trace either, which the search for "hush" below makes sure of.
  EXPECT_NE(application.ask("CREATE USER a IDENTIFIED BY hush hush"), "done");
  EXPECT_EQ(application.ask("keep SELECT id FROM t WHERE id > 1"), "done");

  const int32_t session = applicationIn(tool);
  const std::string path = kLocal + (".Sessions." + std::to_string(session));
  // The first query fetched 3 rows and the kept one 1 so far, which makes 4. Seven statements were
  // opened: four for the table, two queries and the refused one. Only the kept one is still
  // active.
  EXPECT_THAT(
      tool.tree(path),
      IsSupersetOf({Pair("fetched rows", "2001=4"), Pair("affected rows", "2001=3"),
                    Pair("statements opened", "2001=7"), Pair("active statements", "2001=1"),
                    Pair("client info", "2000=localhost"),
                    Pair("Statements.1.sql (last)", "2000=SELECT id FROM t WHERE id > 1"),
                    Pair("Statements.1.fetched rows (last)", "2001=1")}));
  // Three inserts affected one row. The first request takes two of them, and GetNext goes on from
  // there, so one is left although nine are asked for.
  const auto executed = tool.events("Local", EventLogVerb::GetFirst, 2, "${RowsAffected} = 1");
  ASSERT_EQ(executed.size(), 2);
  EXPECT_STREQ(executed[1].attributes.text(1010), "INSERT INTO t VALUES (2)");
  EXPECT_THAT(tool.events("Local", EventLogVerb::GetNext, 9, "${RowsAffected} = 1"), SizeIs(1));
  EXPECT_THAT(tool.events("Local", EventLogVerb::GetFirst, 9, "${Event} contains \"hush\""),
              IsEmpty());

  const AttributeList ofSession = AttributeList().add(1002, session);
  EXPECT_EQ(tool.manage(Service, "Local", kBREV_SET_SESSION_LOGGING,
                        AttributeList(ofSession).add(42, 16)),
            kSuccess);
  // Set after the session's own level. The session must keep its 16 while the service shows 3, so
  // a change for the whole service doesn't overwrite what was set for one session.
  EXPECT_EQ(tool.manage(Service, "Local", kBREV_SET_SERVICE_LOGGING, AttributeList().add(42, 3)),
            kSuccess);
  EXPECT_THAT(tool.tree(path)["Parameters"], EndsWith(" 42=16"));
  EXPECT_THAT(tool.tree(kLocal)["Parameters"], StartsWith("42=3 "));
  EXPECT_EQ(application.ask("SELECT id FROM t"), "done");
  tool.tree("root");
  EXPECT_THAT(tracedOf(session), Contains(kBREV_DEBUG_TRACING));

  // The session is gone from the tree at once, but the application learns of it with its next
  // statement. It can still end in good order.
  EXPECT_EQ(tool.manage(Service, "Local", kBREV_STOP_SESSION, ofSession), kSuccess);
  EXPECT_THAT(tool.tree(path), IsEmpty());
  EXPECT_THAT(application.ask("SELECT id FROM t"), StartsWith("52/251"));
  EXPECT_EQ(application.wait(), 0);
  EXPECT_EQ(tool.tree(kLocal)["active statements"], "2001=0");
  // The session's end is traced when it is stopped, and not once more when the application exits.
  EXPECT_THAT(tracedToTheEndOf(session), Contains(kBREV_SESSION_STOPPED).Times(1));

  // Local goes first, so that where the agent keeps the trace it is still there to take Local's
  // last events.
  for (ServiceProcess* process : {&local, &agent}) {
    process->signal(SIGTERM);
    EXPECT_EQ(process->wait(), 0);
  }
  EXPECT_THAT(site.traced(keeper(), "not ${SessionId} > 0"), ElementsAre(11, 22, 22, 12));
}

TEST_P(Watching, TheRunningStatementOfAStoppedSessionEndsAndChangesNothing) {
  const ServiceProcess agent = site.start("Agent"), local = site.start("Local");
  Tool tool(GetParam() ? agent.address : local.address);
  Program application = site.application();
  makeTable(application);
  // Adds 27 rows to the 3. The subquery of the DELETE below then has 30^7 combinations to count
  // and can't finish in time.
  EXPECT_EQ(application.ask("INSERT INTO t SELECT a.id FROM t a, t b, t c"), "done");
  // A fork earlier in the application must not keep its later statements from being shown or
  // stopped.
  EXPECT_EQ(application.ask("fork"), "done");
  const int32_t session = applicationIn(tool);
  const std::string sql =
      "DELETE FROM t WHERE id < (SELECT COUNT(*) FROM t a, t b, t c, t d, t e, t f, t g)";
  auto change = std::async(std::launch::async, [&] { return application.ask("drive " + sql); });
  EXPECT_EQ(change.wait_for(std::chrono::seconds(1)), std::future_status::timeout);
  EXPECT_EQ(tool.tree(kLocal + (".Sessions." + std::to_string(session)))["Statements.1.sql (last)"],
            "2000=" + sql);
  EXPECT_EQ(tool.tree(kLocal)["active statements"], "2001=1");
  EXPECT_EQ(tool.manage(Service, "Local", kBREV_STOP_SESSION, AttributeList().add(1002, session)),
            kSuccess);
  EXPECT_THAT(change.get(), StartsWith("52/251"));
  Program colleague = site.application();
  EXPECT_EQ(colleague.ask("DELETE FROM t WHERE id = 1"), "done");
  // These are 3 rows, 27 rows and the 10 with id 1: one original and nine copies. Had the stopped
  // DELETE removed any rows or been counted, the sum would not be 40.
  EXPECT_EQ(tool.tree(kLocal)["affected rows"], "2001=40");
}

TEST_P(Watching, WhatAKilledProcessHadOpenedIsClosed) {
  ServiceProcess agent = site.start("Agent"), local = site.start("Local");
  Tool tool(GetParam() ? agent.address : local.address);
  Program application = site.application();
  makeTable(application);
  EXPECT_EQ(application.ask("keep SELECT id FROM t"), "done");
  const int32_t session = applicationIn(tool);
  // The child lives on and may hold copies of the application's open files, so the end of the
  // application can't be judged by whether these are closed.
  EXPECT_EQ(application.ask("leave a child"), "done");
  application.signal(SIGKILL);
  EXPECT_TRUE(eventually([&] { return applicationIn(tool) == 0; }));
  EXPECT_EQ(tool.tree(kLocal)["active statements"], "2001=0");
  const std::vector<int32_t> events = tracedToTheEndOf(session);
  // The killed process could not send these itself; whoever watches it closes the statement and
  // the session for it. The last three are also those with which an ordinary session ends.
  EXPECT_THAT(std::vector(events.end() - 4, events.end()), ElementsAre(3, 16, 25, 14));

  // With the thread pool the tool is connected to Local itself, so nobody would be left to ask
  // about it.
  if (!GetParam()) return;
  local.signal(SIGKILL);
  EXPECT_TRUE(eventually([&] { return tool.tree(kLocal).empty(); }));
}

TEST_P(Watching, AForkedChildEndsNothingOfItsParents) {
#ifdef __SANITIZE_THREAD__  // which allows a child no threads
  GTEST_SKIP();
#endif
  ServiceProcess agent = site.start("Agent"), local = site.start("Local");
  Tool tool(GetParam() ? agent.address : local.address);
  Program application = site.application();
  makeTable(application);
  EXPECT_EQ(application.ask("keep SELECT id FROM t"), "done");
  const int32_t session = applicationIn(tool);
  for (int turn = 0; turn < 3; ++turn) {
    ASSERT_EQ(application.ask("fork"), "done");
    // It must be the same number: a child that ends may neither close its parent's session nor
    // make the parent open a new one.
    EXPECT_EQ(applicationIn(tool), session);
  }
  EXPECT_THAT(tracedOf(session), Not(Contains(kBREV_SESSION_STOPPED)));
  EXPECT_EQ(application.wait(), 0);
  EXPECT_THAT(tracedToTheEndOf(session), Contains(kBREV_SESSION_STOPPED).Times(1));
}

TEST_P(Watching, NoManagerHoldsAnApplicationUp) {
  {
    Program application = site.application();
    makeTable(application);
    EXPECT_EQ(application.wait(), 0);
  }
  // Without a service or an agent the application writes its trace itself. The group 15, 18, 17,
  // 16 comes four times, once for each statement of makeTable, between the start and the end of
  // the session.
  EXPECT_THAT(tracedOf(1), ElementsAreArray({13, 23, 26, 27, 28, 24, 15, 18, 17, 16, 15, 18,
                                             17, 16, 15, 18, 17, 16, 15, 18, 17, 16, 25, 14}));

  ServiceProcess agent = site.start("Agent"), local = site.start("Local");
  Program application = site.application();
  // A frozen process still exists but takes nothing from the queue, and a killed one is gone. Each
  // round offers 50 statements of about 30,000 characters, 1.5 million in all, and the application
  // has to be answered without waiting for a reader.
  for (int signal : {SIGSTOP, SIGKILL}) {
    agent.signal(signal);
    local.signal(signal);
    // Enough to fill the queue.
    for (int turn = 0; turn < 50; ++turn)
      ASSERT_EQ(application.ask("SELECT id" + std::string(30000, ' ') + "FROM t"), "done");
  }
}

TEST(Queue, DamageCostsEventsButStopsNobody) {
  const Installation site;
  site.lfcla("pmc Local no");
  ServiceProcess local = site.start("Local");
  Program application = site.application();
  makeTable(application);

  platform::File queue = platform::File::open(site.folder.pathOf("Local.queue2"), O_RDWR);
  // The fixed seed does the same damage in every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    // The positions, and the part of the ring that is being used. A row could stop the session.
    for (int blow = 0; blow < 200; ++blow) {
      const uint32_t noise = random();
      // One byte at a time: the first of each round hits bytes 8 to 39, the other 199 hit bytes
      // 17500 to 117499. The application and the service go on using the file meanwhile.
      queue.writeAt(blow == 0 ? 8 + random() % 32 : 17500 + random() % 100'000, &noise, 1);
    }
    ASSERT_EQ(application.ask("SELECT id FROM t"), "done");
  }
  // The name is gone, but the test's descriptor still leads to the old file. Both sides must carry
  // on and find each other again through a new one.
  platform::removeFile(queue.path());
  EXPECT_EQ(application.ask("SELECT id FROM t"), "done");
  EXPECT_TRUE(eventually([&] { return Tool(local.address).manage(Ping, "Local") == kSuccess; }));
  local.signal(SIGTERM);
  EXPECT_EQ(local.wait(), 0);
  // Shrinks the deleted file. Touching a mapping beyond a file's end raises SIGBUS, so an
  // application that still relied on the old file would die here.
  queue.resize(0);
  EXPECT_EQ(application.ask("SELECT id FROM t"), "done");
}

TEST(Queue, WhatStrangersHaveLaidInTheFolderIsNotUsed) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can give files away.";
  constexpr uid_t kStranger = 4711;
  const Installation site;
  site.lfcla("pmc Local no");
  site.lfcla("petc Local");
  const auto pathOf = [&](const char* name) { return site.folder.pathOf(name); };
  // Two of the links lead to this file. Its text tells at the end whether somebody has written
  // through them.
  const std::string victim = site.folder.write("victim", "precious");
  ASSERT_EQ(mkfifo(pathOf("Local.pid").c_str(), 0666), 0);
  ASSERT_EQ(symlink(victim.c_str(), pathOf("Local.trc").c_str()), 0);
  ASSERT_EQ(symlink(victim.c_str(), pathOf("Local.registered").c_str()), 0);
  platform::writeFile(pathOf("Local.queue2"), "");
  platform::createFolders(pathOf("Local.control2"));
  for (const char* name :
       {"Local.pid", "Local.trc", "Local.registered", "Local.queue2", "Local.control2"})
    ASSERT_EQ(lchown(pathOf(name).c_str(), kStranger, kStranger), 0);
  {
    // It has no right to clear them away.
    Program application = site.application();
    makeTable(application);
  }
  // The pid file is a FIFO here. The question must be answered without waiting for a writer, and
  // what a stranger has laid there must not count as a running service.
  EXPECT_FALSE(site.isActive("Local"));
  EXPECT_NE(Program({"lfservice", "-d", site.file, "-n", "Local", "-register"}).wait(), 0);

  // Nor can the service clear away a folder with something in it. Unmanageable, it doesn't start.
  platform::writeFile(pathOf("Local.control2/x"), "");
  EXPECT_NE(Program({"lfservice", "-d", site.file, "-n", "Local"}).wait(), 0);
  platform::removeFile(pathOf("Local.control2/x"));

  ServiceProcess local = site.start("Local");
  Program application = site.application();
  EXPECT_EQ(application.ask("SELECT id FROM t"), "done");
  // applicationIn takes a reference to a Tool that can be changed, which a temporary can't give.
  // The pointer's target can, and it lives to the end of the expression.
  EXPECT_GT(applicationIn(*std::make_unique<Tool>(local.address)), 0);
  EXPECT_EQ(platform::readFile(victim), "precious");
  // The service has put its own files in the place of the stranger's, although it could have
  // opened some of those.
  for (const char* name : {"Local.pid", "Local.trc", "Local.queue2", "Local.control2"})
    EXPECT_EQ(platform::FileStatus::ofEntry(pathOf(name)).st_uid, geteuid()) << name;
}

TEST(Queue, WhoeverMayWriteItsFilesCrashesAndManagesNobody) {
  const Installation site;
  site.lfcla("pmc Local no");
  site.lfcla("petc Local");
  ServiceProcess local = site.start("Local");
  Program application = site.application();
  makeTable(application);
  const std::string queue = site.folder.pathOf("Local.queue2");
  chmod(queue.c_str(), 0660);
  std::atomic<bool> isOver = false;
  // Cuts the files to nothing as fast as it can while 300 statements run. A program that reads a
  // mapping of such a file can be hit at any moment. A file that is missing just now is no failure
  // here.
  std::thread vandal([&] {
    while (!isOver)
      for (const char* name : {"Local.queue2", "Local.trc", "Local.monitor"})
        if (truncate(site.folder.pathOf(name).c_str(), 0) != 0) continue;
  });
  for (int turn = 0; turn < 300; ++turn) ASSERT_EQ(application.ask("SELECT id FROM t"), "done");
  isOver = true;
  vandal.join();
  EXPECT_TRUE(eventually([&] { return Tool(local.address).manage(Ping, "Local") == kSuccess; }));
  // Whoever had been given a right to the file keeps it.
  EXPECT_EQ(platform::FileStatus::of(queue).st_mode & ACCESSPERMS, 0660u);

  // A request counts only in the file that is the owner's.
  chmod(site.folder.pathOf("Local.control2").c_str(), 0620);
  // The group may write to this control file now, so a request in it could come from others than
  // the owner. The service has to ignore it, and lfcla reports that it got nowhere.
  EXPECT_THROW(site.lfcla("sst Local"), std::exception);
  EXPECT_TRUE(site.isActive("Local"));
}

TEST(Queue, ALockOfAReaderKeepsNobodyFromManaging) {
  const Installation site;
  site.lfcla("pmc Local no");
  { const ServiceProcess local = site.start("Local"); }
  const auto open = [&] {
    return platform::File::open(site.folder.pathOf("Local.control2"), O_RDONLY);
  };
  platform::File first = open(), second = open();
  // With l_len left at 0 the lock reaches to the end of the file, however long it grows.
  struct flock whole {
    .l_type = F_RDLCK, .l_whence = SEEK_SET
  };
  first.lock(platform::File::Lock::kExclusive);
  // Such a lock belongs to the opened file and not to the process, so the two descriptors count as
  // two holders. A read lock needs no more than the right to read.
  ASSERT_EQ(fcntl(second.descriptor(), F_OFD_SETLK, &whole), 0);

  ServiceProcess local = site.start("Local");
  EXPECT_EQ(Tool(local.address).manage(Ping, "Local"), kSuccess);
  // Closes the second descriptor, which gives up its lock. The first keeps its own to the end of
  // the test, so the stop below works in spite of it.
  second = {};
  // From then on it can show the applications that it watches them.
  EXPECT_TRUE(eventually([&] {
    // Starts a new application in each turn, because one that began while the lock was held might
    // go unwatched.
    Program application = site.application();
    application.ask("SELECT 1");
    return applicationIn(*std::make_unique<Tool>(local.address)) != 0;
  }));
  site.lfcla("sst Local");
  EXPECT_EQ(local.wait(), 0);
}

TEST(Queue, AProcessWhoseFilesAreDeletedMakesThemAgain) {
  const Installation site("", "41=logs\n61=traces");
  site.lfcla("pmc Local no");
  site.lfcla("petc Local");
  ServiceProcess local = site.start("Local");
  const std::string logs = site.folder.pathOf("logs");
  const std::string traces = site.folder.pathOf("traces");
  // The service may make a file again at any moment.
  const auto deleteFolder = [](const std::string& folder) {
    std::error_code failure;
    // A file that is made while the folder is being emptied makes the deletion fail, so it is
    // repeated until nothing is left.
    do std::filesystem::remove_all(folder, failure);
    while (failure);
  };
  // For a while it can't, as on a full disk.
  const std::string control = logs + "/Local.control2";
  platform::removeFile(control);
  // A folder with something in it stands where the control file belongs, so the service can't
  // simply replace it. Once it has gone, the service has to recover without a restart.
  site.folder.write("logs/Local.control2/x", "");
  std::this_thread::sleep_for(std::chrono::milliseconds(1200));
  std::filesystem::remove_all(control);
  EXPECT_TRUE(eventually([&] { return Tool(local.address).manage(Ping, "Local") == kSuccess; }));
  // First the files are deleted and their folder stays, then the folder goes as well, which the
  // service has to make again before the files.
  for (bool isFolderDeleted : {false, true}) {
    for (const std::string& name : platform::listFolder(logs))
      platform::removeFile(logs + '/' + name);
    if (isFolderDeleted) deleteFolder(logs);
    EXPECT_TRUE(eventually([&] { return site.isActive("Local"); }));
  }
  // Whoever keeps old logs moves these files, too.
  std::filesystem::rename(logs, logs + ".old");
  EXPECT_TRUE(eventually([&] { return Tool(local.address).manage(Ping, "Local") == kSuccess; }));
  deleteFolder(traces);
  Tool(local.address).manage(Ping, "Local");  // an event for which there is no room yet
  EXPECT_TRUE(eventually([&] { return platform::pathExists(traces); }));
  site.lfcla("sst Local");
  EXPECT_EQ(local.wait(), 0);
  EXPECT_TRUE(platform::pathExists(traces + "/Local.trc"));
}

// As after an upgrade.
TEST(Queue, ProgramsOfAnotherVersionKeepTheirOwnAndAreReported) {
  const Installation site("", "41=.");
  site.lfcla("pmc Local no");
  const platform::File former =
      platform::File::open(site.folder.write("Local.queue", "old"), O_RDWR);
  chmod(former.path().c_str(), 0660);
  // A lock on one byte stands for a program that still uses the former queue. Without it the
  // service would take the file for a leftover and remove it, as it does further down.
  struct flock row {
    .l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = 1, .l_len = 1
  };
  ASSERT_EQ(fcntl(former.descriptor(), F_OFD_SETLK, &row), 0);
  const auto isReported = [&] {
    return logsOf(site).find("before an upgrade") != std::string::npos;
  };
  {
    const ServiceProcess local = site.start("Local");
    EXPECT_TRUE(eventually(isReported));
    EXPECT_EQ(platform::readFile(former.path()), "old");
    // The new queue takes over the rights of the former one, so whoever could write to that can
    // write here too.
    EXPECT_EQ(platform::FileStatus::of(site.folder.pathOf("Local.queue2")).st_mode & ACCESSPERMS,
              0660u);
  }
  // The logs are cleared so that isReported speaks about the second service alone.
  for (const std::string& name : platform::listFolder(site.folder.path()))
    if (name.ends_with(".log")) platform::removeFile(site.folder.pathOf(name));

  // Once it is left alone it goes. Who only writes to it, as to the agent's, holds no lock.
  row.l_type = F_UNLCK;
  fcntl(former.descriptor(), F_OFD_SETLK, &row);
  const ServiceProcess local = site.start("Local");
  EXPECT_FALSE(platform::pathExists(former.path()));
  EXPECT_FALSE(isReported());
  // The file turns up again while the service is running. It must be noticed and reported without
  // a lock on it, and without a restart.
  site.folder.write("Local.queue", "");
  EXPECT_TRUE(eventually(isReported));
}

TEST(Profiles, EveryKindOfNodeKeepsItsValuesAndSharesThem) {
  // The first entry makes the nodes at event 11. The second applies to any event with a count of
  // affected rows, which the four statements of makeTable have. The fourth has one faulty action,
  // and for that its sound one is skipped too.
  const Installation site(
      "",
      "41=.\n[Profile_0]\n13=0\n68=Local\n"
      "[ProfileEntry_0]\n13=0\n16=11\n17=1\n"
      "19=CreateShObject (root, ${ServiceName}, \"2\")\n19=CreateObject (root, \"Local\", 5)\n"
      "19=CreateShMinMaxCounter (root.Local, \"swing\", \"3\")\n19=CreateCounter (root, \"full\")\n"
      "19=CreateShStatistic (root.Local, \"rows\", \"4\")\n19=CreateAverage (root, \"mean\")\n"
      "19=AddRefObject (root, \"held\", ${EventId})\n19=AddRefObject (root, \"held\")\n"
      "19=AddShRefObject (root, \"gone\", 3)\n19=CreateCounter (root.missing, \"never\")\n"
      "[ProfileEntry_1]\n13=0\n16=-1\n17=1\n18=${RowsAffected} >= 0\n"
      "19=ShStatistic (root.Local.rows, ${RowsAffected})\n19=Average (root.mean, 2000000000)\n"
      "19=IncreaseShMinMaxCounter (root.Local.swing, \"5\")\n"
      "19=DecreaseShMinMaxCounter (root.Local.swing, 7)\n19=IncreaseCounter (root.full, "
      "2000000000)\n"
      "[ProfileEntry_2]\n13=0\n16=24\n17=1\n"
      "19=ReleaseRefObject (root.held)\n19=ReleaseShRefObject (root.gone)\n"
      "[ProfileEntry_3]\n13=0\n16=13\n17=1\n19=CreateObject (root, \"skipped\")\n19=Faulty ()\n");
  ServiceProcess local = site.start("Local");
  Program application = site.application();
  makeTable(application);
  // The rows affected are 0, 1, 1 and 1: sum 3, count 4, average 0.75. "swing" goes 5, -2, 3, -4,
  // 1, -6, -1, -8, so its lowest is -8 and its highest 5. Four times 2000000000 stops at
  // 2147483647 instead of overflowing. "held" was added twice and released once, so one reference
  // keeps it; "gone" had just one. "never" has no parent and isn't made.
  EXPECT_THAT(Tool(local.address).tree("root"),
              ElementsAre(Pair(".", ""), Pair("Local", "2007=2"),
                          Pair("Local.rows", "2002=0.750000 2003=3 2004=4 2005=0 2006=1 2008=4"),
                          Pair("Local.swing", "2001=-8 2005=-8 2006=5 2008=3"),
                          Pair("full", "2001=2147483647"), Pair("held", "2000=11 2009=1"),
                          Pair("mean", "2002=2000000000.000000 2003=2147483647 2004=4")));

  // Both processes have noticed the faulty entry, and one has said so.
  const std::string said =
      platform::readFile(site.folder.pathOf("Local_" + platform::accountName(geteuid()) + ".log"));
  // The pattern covers the whole log, so there must be exactly one line, though both processes
  // read the same profile.
  EXPECT_THAT(said, ContainsRegex("^[^\n]*event 13 is skipped[^\n]*\n$"));

  char* id;
  SharedMonitor* shared;
  BREV_CreateQueueId("Local", site.folder.path().c_str(), &id, nullptr);
  ASSERT_EQ(SharedMonitor_Attach(&shared, id, false, nullptr, nullptr), 0);
  EXPECT_EQ(shared->entries.size(), 35);
  EXPECT_STREQ(shared->entries[2].name, "Local");
  // The number in each action that makes a shared node is its place here: "Local" was made with 2
  // and "swing" with 3. The released "gone" leaves its entry 3 free.
  EXPECT_EQ(shared->entries[2].counters[3], -8);
  EXPECT_FALSE(shared->entries[3].isInUse);
  SharedMonitor_Detach(shared, false);
  BREV_FreeQueueId(id, nullptr);
}

}  // namespace
}  // namespace support
