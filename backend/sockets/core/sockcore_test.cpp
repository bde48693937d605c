// Plain sockets, and reconnect support message by message.
#include "sockcore/sockcore.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>
#include <future>

#include "backend/sockets/core/client_ports.h"
#include "backend/sockets/core/control_message.h"
#include "backend/sockets/core/frame_counter.h"
#include "backend/sockets/core/testing/waiting.h"

namespace {

using sockcore::ControlMessage;
using testing::ElementsAre;
using enum ControlMessage::Type;
using enum ReconnectClientState::ReconnectState;

// Runs SockcoreImpl over real loopback connections. The Sockets fixture makes connected pairs and
// closes at the end what was handed to keep. The Reconnect fixture builds on it and plays the
// remote side: application is the served socket, peer the other end of its data connection, and
// control carries ControlMessages to the port in the record. Tests send with tell, read answers
// with hear, and use askForTotal or waitFor to let the other thread catch up before they look at
// the record.
class Sockets : public testing::Test {
 protected:
  ~Sockets() override {
    for (const SOCKET socket : opened) sockets.closesocket(socket);
  }

  SOCKET keep(SOCKET socket) { return opened.emplace_back(socket); }
  void close(SOCKET socket) {
    // Forgotten first, so the destructor doesn't close the same number again, which may belong to
    // another socket by then.
    std::erase(opened, socket);
    sockets.closesocket(socket);
  }

  SystemAddress addressOf(const char* host, int port) {
    return ResolveHost(host, port, false).addresses.at(0);
  }

  int portOf(SOCKET socket) {
    // The length goes in as the room available and comes back as the size of the address.
    SystemAddress address{.length = sizeof address.storage};
    sockets.getsockname(socket, &address.storage, &address.length);
    return sockets.get_sockaddr_port(&address.storage, address.length);
  }

  SOCKET tryToConnect(int port) {
    const SOCKET socket = sockets.socket(AF_INET, SOCK_STREAM, 0);
    const SystemAddress address = addressOf("127.0.0.1", port);
    if (sockets.connect(socket, &address.storage, address.length, nullptr) == 0)
      return keep(socket);
    // A successful close leaves the last error alone, so a test can still read why the connect
    // failed.
    sockets.closesocket(socket);
    return INVALID_SOCKET;
  }

  std::pair<SOCKET, SOCKET> connectedPair() {
    const SOCKET listener = keep(BindToAllAddresses(sockets, 0));
    sockets.listen(listener, 1);
    // The system completes the connection from the listener's queue, so one thread can connect
    // first and accept afterwards.
    const SOCKET client = tryToConnect(portOf(listener));
    return {keep(sockets.accept(listener, nullptr, nullptr)), client};
  }

  int send(SOCKET socket, std::string_view bytes, int flags = 0) {
    return sockets.send(socket, bytes.data(), bytes.size(), flags);
  }

  std::string receive(SOCKET socket, int count, int flags = MSG_WAITALL) {
    std::string bytes(count, 0);
    // A failed recv returns -1, which becomes an empty text here.
    bytes.resize(std::max(sockets.recv(socket, bytes.data(), count, flags), 0));
    return bytes;
  }

  SockcoreImpl sockets;
  std::vector<SOCKET> opened;
};

TEST(ClientPorts, OddTextsKeepTheirMeaning) {
  // Numbers wrap to 16 bits, as in 70000 - 65536 = 4464, and port 0 is left out. A range that runs
  // backwards keeps just its start.
  const std::pair<const char*, std::vector<uint16_t>> cases[] = {
      {"5000-5002,6000", {5000, 5001, 5002, 6000}},
      {"5002-5000", {5002}},
      {"5000-9-5001", {5000, 5001}},
      {"a5b0c", {50}},
      {"0-10", {10}},
      {"70000", {4464}},
      {"", {}},
      {"0,-,", {}}};
  for (const auto& [text, ports] : cases)
    EXPECT_EQ(sockcore::parseClientPorts(text), ports) << text;
  // However far a range reaches, the list stops at 65536 entries.
  EXPECT_EQ(sockcore::parseClientPorts("1-4000000000").size(), 65536u);
}

TEST_F(Sockets, PortZeroBecomesTheFirstFreeListedPort) {
  // This socket stays open, so the first listed port is in use and the search has to move on to
  // the range.
  const int taken = portOf(keep(BindToAllAddresses(sockets, 0)));
  // Below those that the system hands out.
  setenv("TABULON_CLIENT_PORTS", (std::to_string(taken) + ",21000-21999").c_str(), 1);
  const int port = portOf(keep(BindToAllAddresses(sockets, 0)));
  unsetenv("TABULON_CLIENT_PORTS");
  EXPECT_EQ(port / 1000, 21);
}

TEST_F(Sockets, ATextLosesOnlyAPortThatWasAppended) {
  // In the first case the host itself ends in 80, so only the appended ":80" may go. In the last
  // one nothing is appended for port 0, and the ":0" belongs to the address.
  const std::tuple<const char*, int, const char*, const char*> cases[] = {
      {"127.0.0.80", 80, "127.0.0.80:80", "127.0.0.80"},
      {"127.0.0.0", 0, "127.0.0.0", "127.0.0.0"},
      {"::1", 80, "[::1]:80", "[::1]"},
      {"1::2:0", 0, "1::2:0", "1::2:0"}};
  for (const auto& [host, port, whole, hostOnly] : cases) {
    std::string text;
    SystemAddress address;
    ASSERT_EQ(sockets.InitSocket(host, port, true, text, address.storage, address.length), 0);
    EXPECT_EQ(text, host);
    sockets.get_sock_ntop(&address.storage, address.length, text);
    EXPECT_EQ(text, whole);
    sockets.get_sock_ntop_host(&address.storage, address.length, text);
    EXPECT_EQ(text, hostOnly);
  }
}

TEST_F(Sockets, ErrorsBelongToTheirThreadAndRaiseNoSignal) {
  EXPECT_EQ(tryToConnect(portOf(keep(BindToAllAddresses(sockets, 0)))), INVALID_SOCKET);
  const auto [server, client] = connectedPair();
  // The flags are combined with &, so the bit survives only if both the accepted and the
  // connecting socket have it.
  EXPECT_TRUE(fcntl(server, F_GETFD) & fcntl(client, F_GETFD) & FD_CLOEXEC);
  close(client);
  std::thread([&, server = server] {
    // The first sends may still succeed, until the peer's reset has arrived.
    waitUntil([&] { return send(server, "x") < 0; });
    // Sending on a connection known to be broken gives EPIPE, which normally raises SIGPIPE and
    // would end the test process. The error table turns EPIPE into WSAECONNRESET.
    EXPECT_EQ(send(server, "x"), -1);
    EXPECT_EQ(sockets.WSAGetLastError(), WSAECONNRESET);
  }).join();
  // The refused connect at the start set this thread's error. The calls that succeeded since
  // haven't cleared it, and the other thread's failure hasn't replaced it.
  EXPECT_EQ(sockets.WSAGetLastError(), WSAECONNREFUSED);
}

TEST_F(Sockets, SelectServesMoreThan64Sockets) {
  SocketSet read, write;
  std::pair<SOCKET, SOCKET> last;
  for (int count = 0; count < 70; ++count) {
    last = connectedPair();
    sockets.Set_FD_Mask(last.first, &read);
  }
  // select removes what isn't ready from the sets it is given, so the timeout is tried on a copy.
  SocketSet idle = read;
  EXPECT_EQ(sockets.select(0, &idle, nullptr, nullptr, 1), 0);
  send(last.second, "x");
  EXPECT_EQ(sockets.select(0, &read, nullptr, nullptr, 60'000), 1);
  EXPECT_THAT(read.sockets, ElementsAre(last.first));
  write = read;
  // The unread byte makes the socket readable, and it is writable as well. A socket that is ready
  // in two sets counts twice.
  EXPECT_EQ(sockets.select(0, &read, &write, nullptr, 0), 2);
  sockets.Clear_FD_Mask(last.first, &read);
  EXPECT_FALSE(sockets.IsSet_FD_Mask(last.first, &read));
  EXPECT_TRUE(sockets.IsSet_FD_Mask(last.first, &write));
}

TEST_F(Sockets, TheOlderLookUpAndTheBufferListsReachAPeer) {
  const auto [server, client] = connectedPair();
  SystemAddress peer{.length = sizeof peer.storage};
  ASSERT_EQ(sockets.getpeername(server, &peer.storage, &peer.length), 0);
  EXPECT_EQ(sockets.get_sockaddr_port(&peer.storage, peer.length), portOf(client));
  const hostent* host = sockets.gethostbyname("localhost");
  ASSERT_TRUE(host);
  EXPECT_STREQ(sockets.inet_ntoa(*reinterpret_cast<in_addr*>(host->h_addr_list[0])), "127.0.0.1");
  // A name with an empty label is malformed, so the look-up has to fail.
  EXPECT_FALSE(sockets.gethostbyname("a..b"));
  EXPECT_EQ(sockets.WSAGetLastError(), WSAHOST_NOT_FOUND);

  char sent[] = "abc", seen[4] = {};
  WSABUF out{.len = 3, .buf = sent}, in{.len = 2, .buf = seen};
  // Peeking leaves the bytes queued. The first read sees "ab", and the second still gets the whole
  // "abc".
  unsigned flags = MSG_PEEK;
  EXPECT_EQ(sockets.WSASend(client, &out, 1, nullptr, 0, nullptr, nullptr), 3);
  EXPECT_EQ(sockets.WSARecv(server, &in, 1, nullptr, &flags, nullptr, nullptr), 2);
  EXPECT_EQ(seen + receive(server, 3), "ababc");
}

TEST_F(Sockets, ASignalDoesNotFailAConnect) {
  const SOCKET listener = keep(BindToAllAddresses(sockets, 0));
  sockets.listen(listener, 0);
  const int port = portOf(listener);
  tryToConnect(port);  // fills the backlog, so the next one waits
  // With no SA_RESTART among the flags, a signal makes the waiting connect return EINTR. The empty
  // handler keeps SIGUSR1 from ending the process.
  struct sigaction interrupting = {}, before;
  interrupting.sa_handler = [](int) {};
  sigaction(SIGUSR1, &interrupting, &before);
  // pthread_self runs here, in the thread that is about to connect, so the signals reach that one.
  // Accepting after ten signals makes room in the backlog.
  auto first = std::async(std::launch::async, [&, waiter = pthread_self()] {
    for (int signals = 0; signals < 10; ++signals) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      pthread_kill(waiter, SIGUSR1);
    }
    return sockets.accept(listener, nullptr, nullptr);
  });
  EXPECT_EQ(send(tryToConnect(port), "x"), 1);
  keep(first.get());
  sigaction(SIGUSR1, &before, nullptr);
}

// The first four bytes hold the frame's length, high byte first, with those four included. The
// length must therefore be at least 4.
std::string frameOf(uint8_t length) {
  std::string frame(length, 'f');
  return frame.replace(0, 4, {0, 0, 0, char(length)});
}

TEST(FrameCounter, CountsHoweverTheBytesAreSplit) {
  // The three whole frames make 24 + 30 + 48 = 102 bytes. The fourth lacks its last byte and
  // mustn't count.
  const std::string stream = frameOf(24) + frameOf(30) + frameOf(48) + frameOf(40).substr(0, 39);
  for (size_t step = 1; step <= stream.size(); ++step) {
    sockcore::FrameCounter counter;
    uint64_t total = 0;
    for (size_t place = 0; place < stream.size(); place += step)
      total += counter.take(stream.substr(place, step));
    EXPECT_EQ(total, 102u) << step;
  }
}

// A connection in state 2, with a ring of 100 bytes and an acknowledgement after more than 50.
class Reconnect : public Sockets {
 protected:
  // The first send is used up once per process, by whichever test runs first. All tests can then
  // expect totals that start at 0.
  void SetUp() override {
    start();
    static bool isFirst = true;
    if (!std::exchange(isFirst, false)) return;
    ASSERT_EQ(send(application, "hello"), 5);
    ASSERT_EQ(receive(peer, 5), "hello");
    ASSERT_EQ(record.sent, 0) << "the first send of a process isn't counted";
  }

  void start() {
    markNewConnection();
    sockets.StartReconnectSocket(5, 50, 100, application);
    identifier = record.connectionIdentifier;
    connectControl();
    tell(FIRST_CONNECT, 0, 0);
    // Two answers come to a first connect: one with identifier 0, then one with the connection's
    // own identifier.
    ASSERT_EQ(hear(), Heard(0, FIRST_CONNECT, 0));
    ASSERT_EQ(hear(), Heard(identifier, FIRST_CONNECT, 0));
    waitFor(kConnected);
  }

  void markNewConnection() {
    std::tie(application, peer) = connectedPair();
    sockets.SetAppSocketConnected(true, application);
  }

  void connectControl() {
    // The port may not be listening yet when the start returns, so the connect is repeated.
    waitUntil([&] { return (control = tryToConnect(record.port)) != INVALID_SOCKET; });
  }

  void tell(ControlMessage::Type type, int data, std::optional<uint32_t> sender = {}) {
    const ControlMessage message{sender.value_or(identifier), type, {}, data};
    // Sent byte by byte, so the receiver has to put a message together from pieces.
    for (size_t place = 0; place < sizeof message; ++place)
      send(control, {reinterpret_cast<const char*>(&message) + place, 1});
  }

  using Heard = std::tuple<uint32_t, ControlMessage::Type, uint32_t>;

  // Skips what may come at any time, unless that is awaited.
  Heard hear(ControlMessage::Type awaited = CLOSE) {
    for (ControlMessage message;;) {
      // When the connection ends before a whole message has come, the result is all zeros.
      if (::recv(control, &message, sizeof message, MSG_WAITALL) != sizeof message) return {};
      // The default, CLOSE, changes nothing, since a CLOSE is returned in any case. Only awaiting
      // a HEARTBEAT or REQ_ACK makes a difference.
      if (message.type == awaited || (message.type != HEARTBEAT && message.type != REQ_ACK))
        return {message.identifier, message.type, message.data};
    }
  }

  // Also proves that all earlier messages have been handled.
  uint32_t askForTotal() {
    tell(REQ_ACK, 0);
    return std::get<2>(hear());
  }

  void waitFor(ReconnectClientState::ReconnectState state) {
    waitUntil([&] { return record.state == state; });
  }

  // A reference to the live record, which changes while the test runs.
  const ReconnectClientState& record = sockets.GetReconnectState();
  SOCKET application, peer, control;
  uint32_t identifier;
};

TEST_F(Reconnect, OnlyATrueAcknowledgementFreesBytes) {
  send(application, std::string(80, 'a'));
  // With 80 bytes sent, 81 covers a byte that never went out, and -1 becomes a total beyond the
  // limit. 30 leaves 80 - 30 = 50 bytes, 20 is then stale, and 80 frees the rest.
  for (const auto& [total, length] : {std::pair{81, 80}, {-1, 80}, {30, 50}, {20, 50}, {80, 0}}) {
    tell(ACK, total);
    askForTotal();
    EXPECT_EQ(record.length, length) << total;
  }
}

TEST_F(Reconnect, ASendWaitsForRoomBeforeItGoesOutAndAHugeOneForAnEmptyRing) {
  send(application, std::string(80, 'a'));
  // The ring has 100 - 80 = 20 bytes free, so 50 more don't fit.
  EXPECT_EQ(send(application, std::string(50, 'b'), MSG_DONTWAIT), -1);
  EXPECT_EQ(sockets.WSAGetLastError(), WSAEWOULDBLOCK);
  auto huge = std::async([&] { return send(application, std::string(300, 'c')); });
  EXPECT_EQ(hear(REQ_ACK), Heard(identifier, REQ_ACK, 0));
  // Reads whatever is there, up to 1000 bytes. Only the first 80 have gone out, neither the
  // refused send nor the waiting one.
  EXPECT_EQ(receive(peer, 1000, 0), std::string(80, 'a'));
  tell(ACK, 80);
  // The acknowledgement empties the ring, which may then grow from 100 to 300 bytes.
  EXPECT_EQ(huge.get(), 300);
  EXPECT_EQ(receive(peer, 300), std::string(300, 'c'));
}

TEST_F(Reconnect, WholeFramesAreCountedAndAcknowledged) {
  EXPECT_EQ(receive(application, 1, MSG_DONTWAIT), "");
  send(peer, frameOf(50) + frameOf(30) + frameOf(40));
  // Peeked bytes will be read again, so they mustn't count yet.
  receive(application, 60, MSG_WAITALL | MSG_PEEK);
  // 79 bytes hold the frame of 50 and all but one byte of the frame of 30, so the total is 50.
  receive(application, 79);
  EXPECT_EQ(askForTotal(), 50u);
  // At 90 bytes the second frame is complete, which makes 50 + 30 = 80. The third has only begun.
  receive(application, 11);
  EXPECT_EQ(hear(), Heard(identifier, ACK, 80));
  EXPECT_EQ(hear(HEARTBEAT), Heard(identifier, HEARTBEAT, 0));
}

TEST_F(Reconnect, AStrangerGetsNothingAndThePeerAllInOrder) {
  send(application, "0123456789");
  for (const ControlMessage::Type type : {FIRST_CONNECT, RECONNECT, ACK, CLOSE}) {
    tell(type, 10, identifier + 1);
    // A message with a wrong identifier is echoed with identifier 0. Even a total of 10, which
    // would be valid from the peer, frees nothing.
    EXPECT_EQ(hear(), Heard(0, type, 10));
  }
  EXPECT_EQ(record.length, 10);

  close(control);
  waitFor(kDisconnected);
  EXPECT_EQ(send(application, "abc"), 3);
  // The ring holds 10 + 3 bytes, and 90 more would make 103 of 100.
  EXPECT_EQ(send(application, std::string(90, 'x')), kSendWhileDisconnected);
  const SOCKET old = application;
  markNewConnection();
  // Once a new connection is marked, the old socket can't add to the stream.
  EXPECT_EQ(send(old, "x"), kSendWhileDisconnected);
  close(old);
  EXPECT_EQ(send(application, "def"), 3);

  connectControl();
  tell(RECONNECT, 10, identifier + 1);
  EXPECT_EQ(hear(), Heard(0, RECONNECT, 10));
  EXPECT_EQ(receive(control, 1), "");
  connectControl();
  // The peer says it has 4 bytes, so "0123" is freed and the rest goes out on the new connection,
  // ahead of the later "g".
  tell(RECONNECT, 4);
  EXPECT_EQ(hear(), Heard(identifier, RECONNECT, 0));
  send(application, "g");
  EXPECT_EQ(receive(peer, 13), "456789abcdefg");
}

TEST_F(Reconnect, ACloseDeliversWhatWasTakenAndAllowsASecondStart) {
  // 20 MiB, meant to exceed what the system buffers, so that much of it still waits when the
  // socket is closed.
  const std::string much(20 << 20, 'm');
  EXPECT_EQ(send(application, much), std::ssize(much));
  auto received = std::async([&] { return receive(peer, much.size()); });
  close(application);
  // Compared with == so that a failure doesn't print the whole text.
  EXPECT_TRUE(received.get() == much);
  EXPECT_EQ(hear(), Heard(identifier, CLOSE, 0));
  EXPECT_EQ(record.state, kStopped);

  sockets.SetReconnectState(kInitial);
  start();
  send(application, "again");
  EXPECT_EQ(receive(peer, 5), "again");
  // The total carries on over the second start instead of beginning at 0 again.
  EXPECT_EQ(record.sent, std::ssize(much) + 5);
}

TEST_F(Sockets, ReconnectSupportStopsWhenItsTimeIsUp) {
  // With no minutes allowed, the support has already stopped when the call returns.
  EXPECT_EQ(sockets.StartReconnectSocket(0, 1, 1, connectedPair().first).state, kStopped);
}

}  // namespace
