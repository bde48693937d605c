// Our client and our listener with each other: what gets through, how failures show, and what is
// left behind.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/resource.h>

#include <future>
#include <list>

#include "admin/net/session_attributes.h"
#include "platform/paths.h"
#include "tests/admin/net/authority.h"
#include "tests/admin/net/network.h"
#include "tests/admin/net/watched_buffers.h"

namespace network {
namespace {

using namespace std::chrono_literals;
using net::bytesOf;
using testing::EndsWith;
using testing::StartsWith;

constexpr const char* kFramings[] = {"IIOP", "BREM"};

// The sanitizers take half a minute to shadow 64 MB.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int kHugeRequest = 5 << 20;
#else
constexpr int kHugeRequest = 64 << 20;
#endif

// Starts with up to 251 distinct bytes and then appends the text to itself, so a size of 600 grows
// 251, 502, 600. The content repeats after 251 bytes, which divides neither a power of two nor a
// fragment length of 100, so a lost or swapped block doesn't match by chance.
std::string pattern(size_t size) {
  std::string bytes;
  bytes.reserve(size);
  for (size_t i = 0; i < std::min<size_t>(size, 251); ++i) bytes += static_cast<char>(i * 7);
  while (bytes.size() < size) bytes.append(bytes, 0, size - bytes.size());
  return bytes;
}

// Tries a real bind at port 0, where the system picks a free port, so a machine without IPv6
// loopback leaves out that address instead of failing the test.
bool hasIpv6() {
  return failureOf([] { net::ListeningSockets({"::1"}, 0); }) == 0;
}

// The listing may count the descriptor it is read through, so the tests compare two counts and
// don't rely on a single one.
size_t openDescriptors() { return platform::listFolder("/proc/self/fd").size(); }

// Until the reply begins to arrive.
void awaitInput(Client& client) {
  // The Socket gets a duplicate, so whatever it does with its descriptor at the end of the
  // statement leaves the client's own one open.
  net::Socket(dup(client.attribute<int>(kSESMGR_ATTR_ENDPOINT_ID)))
      .waitFor(POLLIN, net::Deadline::in(kPatience));
}

// Plain, and under TLS.
class BothWays : public testing::TestWithParam<bool> {
 protected:
  net::ListenerSettings settings(uint32_t unitSize = INT32_MAX) {
    net::ListenerSettings made{.hosts = {"127.0.0.1"}, .unitSize = unitSize};
    if (GetParam()) made.tls = net::TlsContext::forServer(server.file, server.keyFile);
    return made;
  }

  // Members are initialized in the order of declaration: the authority issues the server's
  // identity, and the client's TLS context then reads that identity's file. Moving one up would
  // use an object not yet built.
  Authority authority;
  const Identity server = authority.issue({"server"});
  const std::optional<net::TlsContext> tls =
      GetParam() ? std::optional(net::TlsContext::forClient(server.file)) : std::nullopt;
};
INSTANTIATE_TEST_SUITE_P(Sessions, BothWays, testing::Bool());

TEST_P(BothWays, RequestsOfAnySizeComeBackUnchanged) {
  EchoService service(settings());
  // The service otherwise refuses requests over 65536 bytes, as the next test shows with 65537, so
  // the limit has to go up before the larger sizes are sent.
  service.largestRequest = kHugeRequest;
  for (const char* framing : kFramings) {
    Client client(service.address(), framing, tls);
    ASSERT_EQ(client.connect("hello"), 0);
    EXPECT_EQ(client.data, "hello");
    // The sizes lie at and just under 8192 and 16384, the latter being the most that one TLS
    // record holds, so headers push some of them over a boundary. The 3 at the end shows that a
    // small request still works after the huge one.
    for (const size_t size : {0, 1, 8100, 8192, 16350, 16384, 65536, 1 << 20, kHugeRequest, 3}) {
      const std::string request = pattern(size);
      ASSERT_EQ(client.exchange(request), 0) << framing << size;
      ASSERT_TRUE(client.data == request) << framing << size;
    }
    EXPECT_EQ(client.disconnect(), 0);
    // Nothing waits here, so the service must have counted the close by the time disconnect
    // returns.
    EXPECT_EQ(service.closes, service.connects);
  }
}

TEST_P(BothWays, FragmentsJoinAtEveryLength) {
  EchoService service(settings(100));
  for (const char* framing : kFramings) {
    Client client(service.address(), framing, tls);
    ASSERT_EQ(client.connect(pattern(512)), 0);
    EXPECT_EQ(client.data, pattern(512));
    // Goes through 0 to 300 one by one, jumps to 65536, and ends when the step makes it 65537.
    // With units of 100 bytes the end of the request thus falls on each place within a unit,
    // whatever the headers take up.
    for (size_t size = 0; size <= 65536; size = size == 300 ? 65536 : size + 1) {
      ASSERT_EQ(client.exchange(pattern(size)), 0) << framing << size;
      ASSERT_TRUE(client.data == pattern(size)) << framing << size;
    }
    // One byte over the default limit. The failure ends this client's part, and the next framing
    // starts with a client of its own.
    EXPECT_EQ(client.exchange(pattern(65537)), 203);
  }
}

TEST_P(BothWays, ACancelEndsTheWaitingRequestAndTheSessionGoesOn) {
  EchoService service(settings());
  for (const char* framing : kFramings) {
    Client client(service.address(), framing, tls);
    ASSERT_EQ(client.connect(), 0);
    // Nothing is under way yet, which is a diagnostic of its own and must leave the session usable
    // for the rounds below.
    EXPECT_EQ(client.cancel(), 209);
    for (int round = 0; round < 2; ++round) {
      // The count is captured when the lambda is made, before the request goes out. The cancel
      // therefore waits for this round's request to reach the service and can't be satisfied by
      // the one before. Sent earlier, it would find nothing to cancel and give 209.
      auto cancel = std::async([&, waits = service.waits.load()] {
        service.awaitCount(service.waits, waits + 1);
        return client.cancel();
      });
      // A cancelled request still ends with an ordinary reply, here the service's word for it, so
      // the exchange itself succeeds.
      EXPECT_EQ(client.exchange("wait"), 0);
      EXPECT_EQ(client.data, "cancelled");
      EXPECT_EQ(cancel.get(), 0);
    }
    EXPECT_EQ(client.transportObjects(), 2);
    EXPECT_EQ(client.exchange("next"), 0);
    EXPECT_EQ(client.data, "next");
    EXPECT_EQ(client.disconnect(), 0);
  }
}

TEST_P(BothWays, KillAndShutdownCancelTheRequestAndTellTheClient) {
  // GIOP's closing packet carries no reason.
  for (const auto& [framing, ifStopped] : {std::pair{"BREM", 252}, {"IIOP", 251}}) {
    EchoService service(settings());
    // A list builds the clients in place and doesn't move them when it grows, so the four
    // references taken below stay good.
    std::list<Client> clients;
    for (int i = 0; i < 4; ++i)
      ASSERT_EQ(clients.emplace_back(service.address(), framing, tls).connect(), 0);
    auto client = clients.begin();
    Client &killed = *client++, &stopped = *client++, &idle = *client++, &deaf = *client;
    ASSERT_EQ(killed.send("wait"), 0);
    ASSERT_EQ(stopped.send("wait"), 0);
    // Both requests must be waiting in the service first, or the kill and the stop would meet idle
    // sessions instead of running requests.
    service.awaitCount(service.waits, 2);

    EXPECT_TRUE(service.listener.endSession(killed.attribute<uint32_t>(kSESMGR_ATTR_SESSION_ID)));
    EXPECT_EQ(killed.receive(), 251);
    EXPECT_EQ(service.closes, 1);
    // The service is new in each pass and the killed client connected first, so 1 is the number of
    // the session just ended. Ending it a second time finds nothing.
    EXPECT_FALSE(service.listener.endSession(1));
    EXPECT_EQ(killed.transportObjects(), 0);
    // The session has fallen back to unconnected: 208 is also what a send before the first connect
    // gives.
    EXPECT_EQ(killed.send("more"), 208);

    // One that never reads its reply doesn't hold the listener up.
    if (ifStopped == 252) {
      ASSERT_EQ(deaf.send("large"), 0);
      awaitInput(deaf);
    }
    service.listener.stop();
    // One close from the kill and three from the stop. They are counted as soon as stop() returns,
    // so it has to finish its sessions before returning, even the one whose client isn't reading.
    EXPECT_EQ(service.closes, 4);
    EXPECT_EQ(stopped.receive(), ifStopped);
    // A client that was idle during the stop learns of it at its next send. The connect after that
    // is a fresh attempt and finds nobody listening.
    EXPECT_EQ(idle.send("more"), 251);
    EXPECT_EQ(idle.connect(), 306);
  }
}

TEST_P(BothWays, SixtyFourSessionsRunBesideAHundredSilentConnections) {
  net::ListenerSettings patient = settings();
  // With a short connect time the listener would drop the silent connections during the test, and
  // the sessions would no longer run beside them.
  patient.connectTime = kPatience;
  EchoService service(patient);
  std::vector<RawPeer> silent;
  while (silent.size() < 100) silent.push_back(RawPeer::to(service.listener.port()));
  std::vector<std::future<uint32_t>> sessions;
  // Each task waits until 64 sessions are connected, so they have to run at the same time. That is
  // why the launch policy is given: tasks deferred until get() would run one after the other, and
  // the first would wait for the rest in vain.
  for (int i = 0; i < 64; ++i)
    sessions.push_back(std::async(std::launch::async, [&, i] {
      Client client(service.address(), kFramings[i % 2], tls);
      EXPECT_EQ(client.connect(), 0);
      service.awaitCount(service.connects, 64);
      for (int round = 0; round < 20; ++round) {
        // The task's number in front makes a reply that went to the wrong session differ from what
        // was asked.
        const std::string request = std::to_string(i) + pattern(round * 100);
        EXPECT_EQ(client.exchange(request), 0);
        EXPECT_EQ(client.data, request);
      }
      const auto number = client.attribute<uint32_t>(kSESMGR_ATTR_SESSION_ID);
      EXPECT_EQ(client.disconnect(), 0);
      return number;
    }));
  std::set<uint32_t> numbers;
  for (auto& session : sessions) numbers.insert(session.get());
  // 64 different numbers of which the greatest is 64: no two sessions shared one, and the hundred
  // silent connections didn't push the count up.
  EXPECT_EQ(numbers.size(), 64u);
  EXPECT_EQ(*numbers.rbegin(), 64u);
}

TEST_P(BothWays, ASilentPeerTakesTheWholeTimeOut) {
  // The peer takes in what the client sends and answers nothing, so the connection is made but the
  // session isn't.
  ScriptedService service([](RawPeer& peer) { peer.readRest(); });
  Client client(service.address(), nullptr, tls);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(client.connect({}, 1), 200);
  EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);
  EXPECT_EQ(client.transportObjects(), 0);
}

TEST_P(BothWays, TheListenerDropsASilentPeer) {
  net::ListenerSettings hasty = settings();
  hasty.connectTime = 50ms;
  EchoService service(hasty);
  const std::string last = RawPeer::to(service.listener.port()).readRest();
  // Without TLS the listener says goodbye with a packet before it closes. Under TLS no handshake
  // took place, and the empty suffix matches whatever came, so that run checks just that the
  // connection ends.
  EXPECT_THAT(last, EndsWith(GetParam() ? "" : hex("00 19 010105 06020011")));
}

TEST(Sessions, EveryFailedConnectHasItsDiagnostic) {
  EchoService service, tiny({.hosts = {"127.0.0.1"}, .unitSize = 20});
  const struct {
    std::string address, data;
    int diagnostic;
    int32_t seconds = kSESMGR_NO_TIME_LIMIT;
  } cases[] = {
      {"", "", 468},
      {"localhost", "", 455},
      {" [] :5", "", 471},
      {"localhost: ", "", 472},
      {"localhost:0", "", 462},
      {"localhost:65535", "", 453},
      {"localhost:99999999999", "", 453},
      {"localhost:no-such-service", "", 470},
      {"localhost:+70000", "", 470},
      {"no..such..host:5", "", 469},
      {service.address("127.0.0.2"), "", 306},
      {service.address("127.0.0.2"), "", 306, 60},
      {service.address(), "", 200, 0},
      {service.address(), "", 208, -1},
      {service.address(), pattern(513), 208},
      {service.address(), "40", 400},
      {service.address(), "41", 401},
      {service.address(), "5", 402},
      {service.address(), "42", 404},
      {service.address(), "77", 449},
      {tiny.address(), "", 207},
  };
  for (const auto& test : cases) {
    Client client(test.address);
    EXPECT_EQ(client.connect(test.data, test.seconds), test.diagnostic) << test.address;
    EXPECT_EQ(client.transportObjects(), 0) << test.address;
  }
  // Five rows get as far as the service and are refused by it: those with data 40, 41, 5, 42 and
  // 77. Such a refusal is counted as a close too, while the rows that fail earlier add nothing.
  EXPECT_EQ(service.closes, 5);

  for (const auto& [id, diagnostic] :
       {std::pair{kSESMGR_ATTR_IIOP_OBJECT_KEY, 219}, {kSESMGR_ATTR_IIOP_OPERATION_TARGET, 221}}) {
    Client client(service.address());
    client.set(id, "other");
    EXPECT_EQ(client.connect(), diagnostic);
  }
}

TEST(Sessions, AThousandFailedConnectsLeaveNothingOpenAndTheNextSucceeds) {
  const size_t before = openDescriptors();
  EchoService service;
  // What the running service itself holds, taken before the first connect, so the comparison at
  // the end is about sessions alone.
  const size_t listening = openDescriptors() - before;
  Client client("");
  for (int i = 0; i < 1000; ++i) {
    ASSERT_EQ(client.set(kSESMGR_ATTR_CONNECT_ADDRESS,
                         service.address(i % 2 ? "127.0.0.2" : "127.0.0.1")),
              0);
    // Odd rounds fail because nobody listens at that address, even ones because the service
    // refuses the data. One client goes through both, so leftovers of either kind would pile up in
    // it.
    ASSERT_EQ(client.connect("40"), i % 2 ? 306 : 400);
  }
  client.set(kSESMGR_ATTR_CONNECT_ADDRESS, service.address());
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(client.connect(), 0);
    EXPECT_EQ(client.disconnect(), 0);
  }
  service.listener.stop();
  // stop() comes first so that the listener's side of the last sessions is done with. The
  // service's own descriptors are still in the expected number.
  EXPECT_EQ(openDescriptors(), before + listening);
}

TEST(Sessions, AbortsOfTheServiceAndMistakesOfTheCaller) {
  EchoService service;
  Client client(service.address(), "IIOP.1.0");
  EXPECT_EQ(client.send("early"), 208);
  const std::pair<std::function<int()>, int> cases[] = {
      {[&] { return client.exchange("throw"); }, 223},
      {[&] { return client.exchange(pattern(65537)); }, 203},
      {[&] { return client.receive(); }, 204},
      {[&] { return client.connect(); }, 204},
  };
  for (const auto& [call, diagnostic] : cases) {
    // The case before has ended the session, so each starts by connecting again. In the last one
    // the call under test is therefore a second connect on an open session.
    ASSERT_EQ(client.connect(), 0);
    EXPECT_EQ(call(), diagnostic);
    EXPECT_EQ(client.transportObjects(), 0);
    // Lets the service finish with the broken session before the next case connects, since the
    // client can be done sooner.
    service.awaitCount(service.closes, service.connects);
  }

  // The limit may change while the session waits for a request.
  ASSERT_EQ(client.connect(), 0);
  ASSERT_EQ(client.exchange(pattern(65536)), 0);
  // The first exchange goes exactly to the old limit of 65536, the one after the change exactly to
  // the new one of 1048576. The limit is set for this session by its number.
  service.listener.setLargestRequest(client.attribute<uint32_t>(kSESMGR_ATTR_SESSION_ID), 1 << 20);
  EXPECT_EQ(client.exchange(pattern(1 << 20)), 0);
}

TEST(Sessions, AReplyWithoutMemoryIsDroppedAndTheSessionGoesOn) {
  // The reply comes in one piece with the first unit size and in fragments with the second, so
  // memory runs out once for a whole reply and once while joining it.
  for (const uint32_t unitSize : {INT32_MAX, 100000}) {
    EchoService service({.hosts = {"127.0.0.1"}, .unitSize = unitSize});
    Client client(service.address());
    ASSERT_EQ(client.connect(), 0);
    resizeLimit = 1 << 20;
    EXPECT_EQ(client.exchange("large"), 202);
    // The limit is shared by the whole test program, so it has to be lifted before the next
    // exchange and for the tests that follow.
    resizeLimit = UINT32_MAX;
    EXPECT_EQ(client.exchange("small"), 0);
    EXPECT_EQ(client.data, "small");
  }
}

TEST(Sessions, Attributes) {
  EchoService service;
  Client client(service.address());
  EXPECT_EQ(client.set(kSESMGR_ATTR_LOCAL_ADDRESS, "x"), 96);
  EXPECT_EQ(client.set(20, "x"), 7);
  EXPECT_EQ(client.set(kSESMGR_ATTR_INTERRUPT_MODE, "xx"), 80);
  EXPECT_EQ(client.set(kSESMGR_ATTR_INTERRUPT_MODE, bytesOf(2)), 85);
  EXPECT_EQ(client.set(kSESMGR_ATTR_PROTOCOL, bytesOf(1)), 12);
  EXPECT_EQ(client.get(kSESMGR_ATTR_SESSION_ID, 4), 13);
  // Four bytes are too few for the address. The call fails but still reports the full length,
  // which lets a caller come back with enough room.
  EXPECT_EQ(client.get(kSESMGR_ATTR_CONNECT_ADDRESS, 4), 12);
  EXPECT_EQ(client.data.size(), service.address().size());
  EXPECT_EQ(client.attribute<uint32_t>(kSESMGR_ATTR_HEADER_SIZE), 219u);
  EXPECT_EQ(client.attribute<uint32_t>(kSESMGR_ATTR_INTERRUPT_MODE), 1u);
  ASSERT_EQ(client.set(kSESMGR_ATTR_INTERRUPT_MODE, bytesOf(0)), 0);

  // A connect without data passes a null buffer and, as the service has nothing to echo, gets null
  // back.
  BUFMGR_Buffer* none = nullptr;
  ASSERT_EQ(SESMGR_Session_Connect(client.session, &none, 60, nullptr, nullptr), 0);
  EXPECT_EQ(none, nullptr);
  // The interrupt mode was set to 0 above, which gives 206. With the mode left alone, a cancel
  // with nothing to cancel gives 209.
  EXPECT_EQ(client.cancel(), 206);
  EXPECT_EQ(client.attribute<uint32_t>(kSESMGR_ATTR_SESSION_ID), 1u);
  EXPECT_EQ(client.set(kSESMGR_ATTR_CONNECT_ADDRESS, "x:1"), 12);
  EXPECT_EQ(client.get(kSESMGR_ATTR_REQUEST_TO_CANCEL, 4), 12);
  EXPECT_EQ(client.get(kSESMGR_ATTR_TLS_INFO, sizeof(void*)), 12);
  const int socket = client.attribute<int>(kSESMGR_ATTR_ENDPOINT_ID);
  EXPECT_EQ(fcntl(socket, F_GETFD), FD_CLOEXEC);
  const std::string ownPort = std::to_string(net::GNSKT_LocAddr_Get(socket).port());
  const std::pair<SESMGR_AttributeId, std::string> texts[] = {
      {kSESMGR_ATTR_LOCAL_HOST_NAME, "localhost"},
      {kSESMGR_ATTR_LOCAL_ADDRESS, "127.0.0.1:" + ownPort},
      {kSESMGR_ATTR_PEER_NAME, service.address("localhost")},
      {kSESMGR_ATTR_PEER_ADDRESS, service.address()}};
  for (const auto& [id, text] : texts) {
    EXPECT_EQ(client.get(id, 100), 0);
    EXPECT_EQ(client.data, text);
  }
}

TEST(Sessions, AConnectWithATimeOutTriesEveryAddress) {
  EchoService service;
  const std::string port = std::to_string(service.listener.port());
  // The first address has no listener, so the attempt must go on to the second, within the same
  // deadline.
  const net::SocketAddress addresses[] = {net::resolve({"127.0.0.2", port}).front(),
                                          net::resolve({"127.0.0.1", port}).front()};
  const auto endpoint = net::TrEndPoint::activeOpen(
      std::make_shared<net::TransportManager>(nullptr), addresses, net::Deadline::in(kPatience));
  EXPECT_EQ(endpoint->peerAddress().host(), "127.0.0.1");
}

TEST(Listener, BindsEveryAddressAtOnePort) {
  // Two of the names usually mean the same address. Binding it twice at one port would fail, so
  // the listener has to cope with the repetition.
  std::vector<std::string> hosts = {"127.0.0.1", "localhost", "127.0.0.2"};
  if (hasIpv6()) hosts.push_back("::1");
  EchoService service({.hosts = hosts});
  for (const std::string& host : hosts) {
    Client client(service.address("[" + host + "]"));
    ASSERT_EQ(client.connect(), 0) << host;
    client.get(kSESMGR_ATTR_PEER_ADDRESS, 100);
    // Which address localhost leads to depends on the machine, so the empty prefix accepts
    // whatever it is.
    EXPECT_THAT(client.data, StartsWith(host == "localhost" ? "" : host));
  }

  const auto diagnosticOf = [](net::ListenerSettings settings) {
    try {
      net::Listener(settings, nullptr);
      return 0;
    } catch (const net::Failure& failure) {
      return static_cast<int>(failure.diagnostic);
    }
  };
  const uint16_t port = service.listener.port();
  EXPECT_EQ(diagnosticOf({.hosts = {"127.0.0.3", "127.0.0.2"}, .port = port}), 321);
  EXPECT_EQ(diagnosticOf({.port = port}), 321);
  EXPECT_EQ(diagnosticOf({.hosts = {"203.0.113.77"}}), 301);
  EXPECT_EQ(diagnosticOf({.hosts = {"no..such..host"}}), 469);
  EXPECT_EQ(diagnosticOf({.hosts = {"127.0.0.1", "0.0.0.0"}}), 0);
}

TEST(Listener, StrangersGetOnlyHalfOfItsDescriptors) {
  EchoService service;
  Client client(service.address());
  ASSERT_EQ(client.connect(), 0);
  // Of which this process also has the strangers' ends.
  constexpr rlim_t kDescriptors = 160;
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // Just the soft limit goes down. The hard one stays, because a process without privileges
  // couldn't raise it again afterwards.
  const rlimit few{kDescriptors, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  std::vector<RawPeer> silent;
  while (silent.size() < 60) silent.push_back(RawPeer::to(service.listener.port()));
  // Sixty strangers would take 120 of the 160 descriptors, two apiece. The last is closed without
  // a word, while the client that connected before them still gets its answer.
  EXPECT_EQ(silent.back().readRest(), "");
  EXPECT_EQ(client.exchange("hello"), 0);
  setrlimit(RLIMIT_NOFILE, &usual);
}

TEST(Sessions, ASlowServiceIsWaitedForAndAFrozenOneIsNot) {
  constexpr int32_t kSeconds = 5;
  Authority authority;
  const Identity server = authority.issue({"server"});
  EchoService plain, secure({.hosts = {"127.0.0.1"},
                             .tls = net::TlsContext::forServer(server.file, server.keyFile)});
  Program frozen(PROGRAM_FOLDER "/sessionecho serve 0");
  const std::string address = "localhost:" + frozen.lineAfter("listening on ");
  Client slow(plain.address()),
      slowOverTls(secure.address(), nullptr, net::TlsContext::forClient(server.file));
  Client asking(address), leaving(address);
  for (Client* client : {&slow, &slowOverTls, &asking, &leaving})
    ASSERT_EQ(client->connect({}, kSeconds), 0);

  // These two requests stay unanswered while the frozen and the stalled service below run into
  // their time-outs. If a time-out also ended requests to a living service, get() at the end would
  // show it.
  std::map<Client*, std::future<int>> replies;
  for (Client* client : {&slow, &slowOverTls})
    replies[client] = std::async([client] { return client->exchange("wait"); });
  frozen.freeze();
  EXPECT_EQ(leaving.disconnect(), 200);
  EXPECT_EQ(asking.exchange("hello"), 320);

  // Stands between the client and the real service. It passes on the connect and its answer, then
  // packets up to the one with the request, then answers up to the reply, which it cuts two bytes
  // short. The client thus has the beginning of a reply and waits for an end that doesn't come.
  ScriptedService stallingMidway([&](RawPeer& peer) {
    std::string packet = peer.readPacket();
    if (packet.empty()) return;  // the client only looks whether anybody is there
    RawPeer service = RawPeer::to(plain.listener.port());
    service.write(packet);
    peer.write(service.readPacket());
    // A probe may go ahead of the request, and its answer ahead of the reply.
    const auto isEcho = [](const std::string& bytes) { return bytes.find("hello") != bytes.npos; };
    while (!isEcho(packet)) service.write(packet = peer.readPacket());
    std::string reply;
    while (!isEcho(reply = service.readPacket())) peer.write(reply);
    peer.write(reply.substr(0, reply.size() - 2));
    peer.readRest();
  });
  Client cutShort(stallingMidway.address());
  ASSERT_EQ(cutShort.connect({}, 1), 0);
  EXPECT_EQ(cutShort.exchange("hello"), 320);

  frozen.kill(SIGKILL);
  for (auto& [client, reply] : replies) {
    EXPECT_EQ(client->cancel(), 0);
    EXPECT_EQ(reply.get(), 0);
  }
}

TEST(SessionEcho, ServesAndCalls) {
  const std::string tool = PROGRAM_FOLDER "/sessionecho ";
  Authority authority;
  const Identity server = authority.issue({"server", nullptr, "DNS:localhost"});
  Program plain(tool + "serve 0"), secure(tool + "serve 0 " + server.file + " " + server.keyFile);
  const std::string port = plain.lineAfter("listening on ");
  // Holds the port and the options after it, so that putting a host in front gives the rest of the
  // command line.
  const std::string tls = secure.lineAfter("listening on ") + " --tls " + server.file;
  const std::string call = "echo hello | " + tool + "call ";

  EXPECT_EQ(outputOf(call + "localhost:" + port + " --conversation BREM --timeout 60"),
            "hello\nstatus 0");
  EXPECT_EQ(outputOf(call + "localhost:" + tls), "hello\nstatus 0");
  // The certificate was issued for the name localhost alone, so the same listener is refused when
  // called by its number.
  EXPECT_EQ(outputOf(call + "127.0.0.1:" + tls),
            "8 The certificate was not issued for the host '127.0.0.1'.\n"
            "319 Transport layer security handshake failure\nstatus 1");
  EXPECT_THAT(outputOf(tool + "serve " + port), StartsWith("321 Network problem, listener could"));

  // Killed in the middle of its reply.
  Client client("localhost:" + port);
  ASSERT_EQ(client.connect(), 0);
  // The reply echoes more than the socket buffers hold and the client doesn't read, so the service
  // is still writing when it is killed.
  ASSERT_EQ(client.send(pattern(kBeyondSocketBuffers)), 0);
  awaitInput(client);
  plain.kill(SIGKILL);
  EXPECT_THAT(client.receive(), testing::AnyOf(300, 310));
}

}  // namespace
}  // namespace network
