// The socket classes as a program uses them: what frame_echo doesn't reach.
#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include <future>

#include "backend/sockets/core/testing/waiting.h"
#include "hostlayer/completion_port.h"
#include "platform/file.h"
#include "platform/library.h"
#include "socktls/socktls.h"

namespace {

constexpr Socket::Opts kQueued = Socket::OptCreate;
constexpr Socket::Opts kBlocking = kQueued | Socket::OptBlocking;
constexpr Socket::Opts kTls = kBlocking | Socket::OptTLS;

using Texts = std::vector<std::string>;

// Builds one message with a block for each payload. Nothing here frees the blocks: the caller
// hands the list to SendBuffer, as send does, or frees it with FreeBlocks.
BlockList blocksOf(const Texts& payloads, uint8_t kind = 0) {
  BlockList blocks;
  for (const std::string& payload : payloads) {
    PREHEADER* const block = blocks.emplace_back(NewBlock(payload.size()));
    payload.copy(block->Payload(), payload.size());
    block->blockKind = kind;
    // The block is already in the list, so size counts it: of two payloads the first gives 1 < 2
    // and is marked, the second gives 2 < 2 and ends the message.
    block->moreFollows = blocks.size() < payloads.size();
  }
  return blocks;
}

bool send(Socket& socket, const Texts& payloads, uint8_t kind = 0) {
  BlockList message = blocksOf(payloads, kind);
  return socket.SendBuffer(message);
}

// Copies by length, so empty payloads and zero bytes survive, and frees the blocks after the copy,
// since the payloads lie inside them.
Texts takeTexts(BlockList& message) {
  Texts texts;
  for (const PREHEADER* block : message)
    texts.emplace_back(block->Payload(), block->PayloadLength());
  FreeBlocks(message);
  return texts;
}

Texts receive(Socket& socket) {
  BlockList message;
  socket.ReceiveBuffer(message);
  return takeTexts(message);
}

// Gives code and value of the ErrorException, or two zeros if the call returns. Other exceptions
// pass through and fail the test.
template <typename Call>
std::pair<int, int> thrownBy(Call call) {
  try {
    call();
  } catch (const ErrorException& error) {
    return {error.code, error.value};
  }
  return {};
}

std::string connectStringOf(const Socket& listener, const std::string& host = "localhost") {
  return "tcp:" + host + ":" + std::to_string(listener.HostAddress().getPortNumber());
}

// Makes a connected server and client through a short-lived listener. The accept runs beside
// Connect because a TLS handshake needs both ends at work at the same time; get() collects the
// accepted socket before the listener goes out of scope.
struct Pair {
  Pair(Socket::Opts ofServer, Socket::Opts ofClient, Socket::Opts ofListener = kBlocking)
      : client(ofClient) {
    Socket listener(ofListener);
    listener.Initialize("tcp:localhost:0");
    auto accepted = std::async([&] { return listener.Listen(ofServer); });
    EXPECT_EQ(client.Connect(connectStringOf(listener)), 0);
    server = accepted.get();
  }

  Socket server, client;
};

std::unique_ptr<CompletionStatus> nextStatus(CompletionPort& port) {
  std::unique_ptr<CompletionStatus> status;
  // GetStatus gives null when nothing has come within its wait, so it is asked again until a
  // status is there. The comma stores the result before the test looks at it.
  waitUntil([&] { return status.reset(port.GetStatus(10)), status != nullptr; });
  return status;
}

// Hands one status back, and gives the message that it completes.
Texts handBack(CompletionStatus& status) {
  // From here the unique_ptr owns the operation, and RemoveOperation takes it out of the status so
  // that the two don't both hold it.
  const std::unique_ptr<OverlappedOperation> operation(status.GetOperation());
  status.RemoveOperation();
  BlockList message;
  bool isBlockComplete = false;
  // Only ReadBody is given the message to fill, so a header read or a finished write yields an
  // empty list.
  switch (operation->Kind()) {
    case OverlappedOperation::OpReadHeader:
      status.Sock()->ReadPreheader(status, &*operation);
      break;
    case OverlappedOperation::OpWriteBlock: status.Sock()->WroteBlock(status, &*operation); break;
    default: status.Sock()->ReadBody(status, &*operation, message, isBlockComplete);
  }
  // A framed socket reads one block per StartReading, so the next read is asked for here. A raw
  // read isn't: after one StartRawReading further statuses come by themselves.
  if (isBlockComplete && operation->Kind() == OverlappedOperation::OpReadBody)
    status.Sock()->StartReading();
  return takeTexts(message);
}

TEST(Socket, ParsesConnectStrings) {
  std::string kind, host, proxy;
  unsigned short port, proxyPort;
  // Each of these lacks a part, has an empty kind or host, or has a port that isn't a number an
  // unsigned short can hold; 65536 is the first that is too large.
  for (const char* bad : {"", "tcp", "tcp:h", "tcp:h:", "tcp::1", ":h:1", "tcp:h:x", "tcp:h:65536",
                          "tcp:h:-1", "proxy:p:9000", "proxy::1:t:2"})
    EXPECT_FALSE(Socket::ParseConnect(bad, kind, host, port, proxy, proxyPort)) << bad;
  // The port is what follows the last colon, so the colons of an IPv6 address stay in the host.
  ASSERT_TRUE(Socket::ParseConnect("tcp:fe80::1:5000", kind, host, port, proxy, proxyPort));
  EXPECT_EQ(std::tuple(kind, host, port), std::tuple("tcp", "fe80::1", 5000));
  // With a proxy, host still holds everything between the kind and the last port, here p:8080:t,
  // and the proxy's own name and port come out beside it.
  ASSERT_TRUE(Socket::ParseConnect("proxy:p:8080:t:9000", kind, host, port, proxy, proxyPort));
  EXPECT_EQ(std::tuple(host, port, proxy, proxyPort), std::tuple("p:8080:t", 9000, "p", 8080));
}

TEST(Socket, ReportsFailuresByResultOrException) {
  EXPECT_EQ(thrownBy([] { Socket().Send("x", 1); }), std::pair(-22, -1));
  Socket listener(kBlocking), client(kBlocking);
  ASSERT_TRUE(listener.Initialize(0, true));
  EXPECT_EQ(listener.Connect(connectStringOf(listener)), WSAECONNREFUSED);
  EXPECT_EQ(client.Connect("nonsense"), WSAEINVAL);
  // No name server is asked about a name with an empty label.
  EXPECT_EQ(thrownBy([&] { client.Connect("tcp:a..b:1"); }), std::pair(-22, 11001));

  ASSERT_EQ(client.Connect(connectStringOf(listener, "127.0.0.1")), 0);
  Socket server = listener.Listen(kBlocking);
  const unsigned short taken = listener.HostAddress().getPortNumber();
  // The port is in use by listener, so this gives an unconnected socket and no exception. The
  // error must be read straight afterwards, before another call can replace it.
  EXPECT_FALSE(Socket(kBlocking).Listen(taken, kBlocking).IsConnected());
  EXPECT_EQ(SockAPIWrap(kPlainSockets).WSAGetLastError(), WSAEADDRINUSE);
  server.SetThrowOnError(true);
  // Zero bytes arrive where a block's header is expected. The server throws on them and gives up
  // its handle, which is why the send below finds no socket.
  client.Send(std::string(24, 0).c_str(), 24);
  EXPECT_EQ(thrownBy([&] { receive(server); }), std::pair(-6, 0));
  EXPECT_EQ(thrownBy([&] { send(server, {"a", "b"}); }), std::pair(-22, int(WSAENOTSOCK)));
}

TEST(Socket, ABlockThatIsCutOffIsNotHandedOut) {
  Pair pair(kBlocking, kBlocking);
  BlockList whole = blocksOf({"payload"});
  // Sends the header, which promises seven payload bytes, and just three of them. The block is one
  // run of memory with the payload behind the header.
  pair.client.Send(reinterpret_cast<const char*>(whole.front()), sizeof(PREHEADER) + 3);
  FreeBlocks(whole);
  pair.client.Disconnect();
  BlockList message;
  EXPECT_FALSE(pair.server.ReceiveBuffer(message));
  EXPECT_EQ(takeTexts(message), Texts());
}

TEST(Socket, ServesIpv6AndAdoptedHandles) {
  SockAPIWrap sockets(kPlainSockets);
  Socket listener(kBlocking), client(kBlocking), server(kBlocking);
  const SOCKET bound = sockets.BindToAllAddresses(0);
  sockets.listen(bound, 1);
  listener.InitializeWithSocket(bound);
  if (client.Connect(connectStringOf(listener, "::1")) != 0) GTEST_SKIP() << "no IPv6 here";
  ASSERT_EQ(server.Connect(sockets.accept(bound, nullptr, nullptr)), 0);
  EXPECT_STREQ(server.HostAddress().getHostName(), "[::1]");
  EXPECT_EQ(client.PeerAddress().getHostAndPort(),
            "::1." + std::to_string(listener.HostAddress().getPortNumber()));
  send(client, {"six", ""});
  EXPECT_EQ(receive(server), Texts({"six", ""}));
}

TEST(Socket, ADisconnectEndsTheWaitsOfOthersAndTheUseOfItsNumber) {
  Pair pair(kBlocking, kBlocking);
  auto received = std::async([&] { return receive(pair.server); });
  for (const bool isBlocking : {true, false}) {
    Socket listener(kBlocking);
    listener.Initialize(0, isBlocking);
    auto accepted = std::async([&] { return listener.Listen(kBlocking).IsConnected(); });
    accepted.wait_for(std::chrono::milliseconds(20));
    EXPECT_TRUE(listener.Disconnect());
    EXPECT_FALSE(accepted.get());
  }
  pair.server.Disconnect();
  EXPECT_EQ(received.get(), Texts());
  // The system gives new sockets the lowest free numbers, so this pair can take the number that
  // pair.server had. The old object must not send on it or close it.
  const Pair heirsOfTheNumber(kBlocking, kBlocking);
  EXPECT_EQ(pair.server.Send("x", 1), 0u);
  EXPECT_FALSE(pair.server.Disconnect());
}

TEST(SockAddress, ItsRecordIsItsSignatureAndVersion) {
  SockAddress address;
  EXPECT_FALSE(address.SetToHost("host", 0));
  VStream stored;
  address.VSInitSerialization(stored);
  // A little-endian length of 0x17, which is 23, the 23 characters and a version of 1 make 4 + 23
  // + 4 = 31 bytes. The count is passed because the text holds zero bytes. Cutting at 30 takes the
  // last byte of the version.
  EXPECT_EQ(stored.Bytes(), std::string("\x17\0\0\0XFramework::SockAddress\1\0\0\0", 31));
  VStream cut(stored.Bytes().substr(0, 30));
  EXPECT_THROW(address.Process(cut), SerializationError);
}

TEST(CompletionPort, RawBlocksHaveNoHeaderOnTheWire) {
  Pair pair(kQueued, kBlocking);
  CompletionPort port;
  EXPECT_EQ(port.GetStatus(1), nullptr);
  port.Register(pair.server);
  send(pair.server, {"", "bare"}, PREHEADER::kRawKind);
  while (pair.server.getWriteBuf()) handBack(*nextStatus(port));
  char bytes[5] = {};
  pair.client.Receive(bytes, 4);
  EXPECT_STREQ(bytes, "bare");

  pair.server.StartRawReading();
  pair.client.Send("abcdefghijklmnopqrstuvwxyz", 26);
  EXPECT_EQ(handBack(*nextStatus(port)), Texts({"abcdefghijklmnopqrstuvwx"}));
  EXPECT_EQ(handBack(*nextStatus(port)), Texts({"yz"}));
  pair.client.Disconnect();
  const auto closed = nextStatus(port);
  EXPECT_EQ(closed->Status(), CompletionStatus::kFailed);
  EXPECT_EQ(closed->NumTransferred(), 0);
}

TEST(CompletionPort, AClearedSocketBringsNothingOldToItsNextConnection) {
  Pair pair(kBlocking, kQueued);
  CompletionPort port;
  port.Register(pair.client);
  // Two messages and a read are under way when Clear comes, and their statuses aren't fetched. The
  // socket then connects and registers again, and the new server must see neither old text.
  send(pair.client, {"old", "older"});
  pair.client.StartReading();
  pair.client.Clear();
  EXPECT_FALSE(pair.client.IsConnected() || pair.client.getReadBuf() || pair.client.getWriteBuf());

  Socket listener(kBlocking);
  listener.Initialize(0, true);
  auto accepted = std::async([&] { return listener.Listen(kBlocking); });
  waitUntil([&] { return pair.client.Connect(connectStringOf(listener)) == 0; });
  Socket server = accepted.get();
  port.Register(pair.client);
  send(pair.client, {"new"});
  while (pair.client.getWriteBuf()) handBack(*nextStatus(port));
  EXPECT_EQ(receive(server), Texts({"new"}));
}

TEST(CompletionPort, ATransferKeepsEachBlockOnceThoughItsStatusIsStillOut) {
  for (const bool isTaken : {false, true}) {
    Pair old(kQueued, kBlocking), next(kQueued, kBlocking);
    CompletionPort port;
    port.Register(old.server);
    old.server.StartReading();
    send(old.client, {"arrived"});
    handBack(*nextStatus(port));
    // The payload has arrived, but its status is held back until after the transfer, to see that
    // the block isn't handed out twice.
    const auto payloadRead = nextStatus(port);
    send(old.server, {"in flight"});
    send(old.server, {"queued"});
    // Taking the status of the first write counts it as sent, so the transfer carries over just
    // the second message. While the status still lies in the port, the first is sent again on the
    // new connection.
    if (isTaken) nextStatus(port);

    old.server.TransferReconnectBuffers(next.server);
    port.ReplaceSocket(old.server, next.server);
    EXPECT_EQ(handBack(*payloadRead), Texts());
    EXPECT_EQ(receive(next.server), Texts({"arrived"}));
    next.server.StartReading();
    while (next.server.getWriteBuf()) handBack(*nextStatus(port));
    EXPECT_EQ(receive(next.client), Texts({isTaken ? "queued" : "in flight"}));
  }
}

TEST(CompletionPort, SeveralWorkersServeSeveralSockets) {
  CompletionPort port;
  std::vector<std::jthread> workers(3);
  for (std::jthread& worker : workers) {
    worker = std::jthread([&](std::stop_token stop) {
      while (!stop.stop_requested()) {
        const std::unique_ptr<CompletionStatus> status(port.GetStatus(10));
        if (!status || status->Status() == CompletionStatus::kFailed) continue;
        // Two workers can hold statuses of the same socket. The lock spans reading and answering,
        // so they don't work on it at once.
        const CriticalSection::Lock lock(status->Sock()->OverlappedSynch());
        if (const Texts texts = handBack(*status); !texts.empty()) send(*status->Sock(), texts);
      }
    });
  }
  std::vector<std::jthread> clients(4);
  for (std::jthread& client : clients) {
    client = std::jthread([&] {
      Pair pair(kQueued, kBlocking);
      port.Register(pair.server);
      pair.server.StartReading();
      for (int turn = 0; turn < 100; ++turn) {
        const Texts texts = {std::to_string(turn), std::string(turn * 1000, 'x')};
        send(pair.client, texts);
        ASSERT_TRUE(receive(pair.client) == texts);
      }
      port.Unregister(pair.server);
    });
  }
  // Clearing joins the clients, whose echoes need the workers; the workers are told to stop after
  // that.
  clients.clear();
  for (std::jthread& worker : workers) worker.request_stop();
}

TEST(Facade, WithoutItsLibraryNothingGoesOutInTheClear) {
  ASSERT_TRUE(SockAPIWrap::SetSSLType(SockAPIWrap::kTypeSockauth));
  EXPECT_FALSE(SockAPIWrap::SetSSLType(3));
  // The call fails, yet the switch counts as on for the facade made next, and that facade keeps it
  // after disableGlobalSSL. TLS that was asked for thus fails in Init instead of falling back to
  // plain sockets.
  EXPECT_FALSE(SockAPIWrap::enableGlobalSSL());
  SockAPIWrap facade(kUseGlobalSwitches);
  SockAPIWrap::disableGlobalSSL();
  EXPECT_TRUE(facade.isSSLenabled());
  EXPECT_FALSE(facade.Init(2, 2, true));
  EXPECT_EQ(SockAPIWrap::SetSSLRootKeyPath("x"), 4067);

  Socket listener(kTls), client(kTls);
  listener.Initialize("tcp:localhost:0");
  EXPECT_EQ(client.Connect(connectStringOf(listener)), 4074);
  listener.SetThrowOnError(true);
  EXPECT_EQ(thrownBy([&] { listener.Listen(kTls); }), std::pair(-22, 4074));
  EXPECT_FALSE(client.secureConnect());
  // The type holds for the process, so the later tests need it set back.
  SockAPIWrap::SetSSLType(SockAPIWrap::kTypeSocktls);
}

TEST(Facade, TakesAnOutsideImplementationByName) {
  EXPECT_FALSE(SockAPIWrap::enableGlobalPLKSSL());
  EXPECT_FALSE(SockAPIWrap::isGlobalPLKSSLenabled());
  // From now on the loader knows the name.
  const auto plugin = platform::Library::load(LIBRARY_FOLDER "/test_sockets/libsockplk.so");
  // With both options calls reach the plugin: 77 is its answer, and the exception from its
  // closesocket becomes -1. SetPLKCertLabel gives the plugin's count of 5 letters while the facade
  // asks for the key store, and 4068 while it asks for plain TLS.
  for (const SSL_OPTIONS option : {kUseKeyStoreTls, kUseTls}) {
    SockAPIWrap facade(option);
    EXPECT_TRUE(facade.Init(2, 2, false));
    EXPECT_EQ(facade.fcntlsocket(0, 0, 0), 77);
    EXPECT_EQ(facade.closesocket(INVALID_SOCKET), -1);
    EXPECT_EQ(SockAPIWrap::GetSSLType(), SockAPIWrap::kTypeSockplk);
    EXPECT_EQ(SockAPIWrap::SetPLKCertLabel("label"), option == kUseTls ? 4068 : 5);
  }
  SockAPIWrap::unloadSSL();
  EXPECT_FALSE(SockAPIWrap::isPLKloaded());
  SockAPIWrap::SetSSLType(SockAPIWrap::kTypeSocktls);
}

class Tls : public testing::Test {
 protected:
  // The settings hold for the whole process.
  static void SetUpTestSuite() {
    static const platform::TemporaryFolder temporary;
    const std::string folder = temporary.path() + "/";
    const std::string script = SOURCE_FOLDER "/tests/backend/sockets/certificates.py";
    ASSERT_EQ(std::system(("/usr/bin/python3 '" + script + "' '" + folder + "'").c_str()), 0);
    const SockAPIWrap facade(kUseTls);
    SockAPIWrap::SetSSLProtocol(kTls12Protocol);
    SockAPIWrap::SetSSLRootKeyPath((folder + "foreign.pem").c_str());
    // A second root path must change nothing. If it took over, the checks of the peers would have
    // no file to go by.
    SockAPIWrap::SetSSLRootKeyPath("the first one holds");
    SockAPIWrap::SetSSLPublicKeyPath((folder + "foreign.pem").c_str());
    SockAPIWrap::SetSSLPrivateKeyPath((folder + "foreign.key").c_str());
    ASSERT_EQ(SockAPIWrap::SetSSLPassword(""), 0);
  }

  // The two handshakes must overlap, so the accept has its own thread. The single & also collects
  // the accept's result when the connect fails.
  static bool begin(Pair& pair) {
    auto accepted = std::async([&] { return pair.server.secureAccept(); });
    return pair.client.secureConnect() & accepted.get();
  }

  static bool carries(Socket& from, Socket& to) {
    return send(from, {"text"}) && receive(to) == Texts({"text"});
  }

  static void TearDownTestSuite() { SockAPIWrap::unloadSSL(); }

  SockAPIWrap facade{kUseTls};
};

TEST_F(Tls, BeginsAndEndsOnAnOpenConnection) {
  Pair pair(kTls, kTls, kTls);
  for (int turn = 0; turn < 2; ++turn) {
    EXPECT_TRUE(carries(pair.client, pair.server));
    // This stays unread when TLS ends. It must not turn up in the plain exchange that follows,
    // which goes in the same direction.
    send(pair.server, {"never read"});
    EXPECT_TRUE(pair.client.secureClose() & pair.server.secureClose());
    EXPECT_FALSE(pair.client.secureClose());
    EXPECT_TRUE(carries(pair.server, pair.client));
    ASSERT_TRUE(begin(pair));
  }
}

TEST_F(Tls, AfterItsEndASocketIsSilentUntilItsOwnerSaysSo) {
  Pair pair(kTls, kTls, kTls);
  const SOCKET server = pair.server.Sock();
  char byte;
  pair.client.secureClose();
  pair.client.Send("p", 1);
  // The plain p is waiting behind the end of TLS, but recv gives 0 both times. The byte comes out
  // after the server's own secureClose.
  EXPECT_EQ(facade.recv(server, &byte, 1, 0), 0);
  EXPECT_EQ(facade.recv(server, &byte, 1, 0), 0);
  EXPECT_EQ(facade.send(server, "x", 1, 0), -1);
  EXPECT_TRUE(pair.server.secureClose());
  EXPECT_EQ(facade.recv(server, &byte, 1, 0), 1);
  EXPECT_TRUE(carries(pair.server, pair.client));

  Pair cut(kTls, kTls, kTls);
  // Here the stream stops without the closing message of TLS, so recv gives -1 and not the 0 of a
  // proper end.
  shutdown(cut.client.Sock(), SHUT_WR);
  EXPECT_EQ(facade.recv(cut.server.Sock(), &byte, 1, 0), -1);
  EXPECT_EQ(facade.send(cut.server.Sock(), "x", 1, 0), -1);
}

TEST_F(Tls, SendingToAPeerThatIsGoneFailsAndSaysWhy) {
  Pair pair(kTls, kTls, kTls);
  shutdown(pair.server.Sock(), SHUT_RDWR);
  testing::internal::CaptureStderr();
  // The system can accept bytes before it learns that the peer is gone, so sending is repeated
  // until it fails.
  waitUntil([&] { return facade.send(pair.client.Sock(), "x", 1, 0) == -1; });
  EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("SSL Error: Premature close."));
}

TEST_F(Tls, AProgramMayDriveAnObjectOfItsOwn) {
  Pair pair(kBlocking, kBlocking);
  SocktlsImpl own;
  own.SetSSLRootKeyPath(SockAPIWrap::GetSSLPublicKeyPath());
  EXPECT_STREQ(own.GetSSLRootKeyPath(), SockAPIWrap::GetSSLPublicKeyPath());
  const std::unique_ptr<SSL, decltype(&SSL_free)> ssl(
      own.newSSLByDescriptor(pair.client.Sock(), false), SSL_free);
  ASSERT_TRUE(ssl);
  auto accepted = std::async([&] { return facade.secureAccept(pair.server.Sock()); });
  ASSERT_TRUE((SSL_connect(ssl.get()) == 1) & accepted.get());
  facade.send(pair.server.Sock(), "ab", 2, 0);
  facade.secureClose(pair.server.Sock());
  char bytes[4];
  for (const int expected : {2, 0})
    EXPECT_EQ(own.checkResult(ssl.get(), SSL_read(ssl.get(), bytes, sizeof bytes)), expected);
  testing::internal::CaptureStdout();
  own.printSSLError(ssl.get(), 0);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "SSL_ERROR_ZERO_RETURN\n");
}

TEST_F(Tls, ATwoWayShutdownDiscardsWhatIsUnderWay) {
  const auto library = platform::Library::load(LIBRARY_FOLDER "/libsocktls.so");
  auto& tls = static_cast<SocktlsImpl&>(*library.find<SocketBase*()>("GetSocketBase")());
  Pair pair(kTls, kTls, kTls);
  send(pair.server, {std::string(5000, 'u')});
  ASSERT_NE(tls.findSSL(pair.client.Sock()), nullptr);
  // Each side waits for the other's closing message, so the two calls must overlap. The 5000
  // unread bytes are dropped on the way, and the plain exchange afterwards starts without them.
  auto ended = std::async([&] { return tls.shutdownSSL(pair.server.Sock()); });
  EXPECT_TRUE(tls.shutdownSSL(pair.client.Sock()) & ended.get());
  EXPECT_EQ(tls.findSSL(pair.client.Sock()), nullptr);
  EXPECT_TRUE(carries(pair.server, pair.client));
}

TEST_F(Tls, AnUncheckedPeerGetsNothing) {
  Pair pair(kTls, kTls, kTls);
  pair.client.secureClose();
  pair.server.secureClose();
  auto accepted = std::async([&] { return pair.server.secureAccept(); });
  // The name doesn't match the certificate, so the connection isn't used: send fails instead of
  // going out in the clear. The error is kept per thread, and another thread reads 0.
  EXPECT_FALSE(facade.secureConnect(pair.client.Sock(), "another.host"));
  EXPECT_EQ(facade.WSAGetLastError(), kTlsWrongPeerName);
  EXPECT_EQ(std::async([&] { return facade.WSAGetLastError(); }).get(), 0);
  EXPECT_EQ(facade.send(pair.client.Sock(), "x", 1, 0), -1);
}

TEST_F(Tls, SelectSeesDecryptedBytesOfTheSocketsAskedAbout) {
  Pair pair(kBlocking, kTls, kTls);  // the accepted socket has TLS unasked
  char byte;
  // Reading one of the two bytes leaves b already decrypted inside the TLS library, where the
  // system's own select can't see it.
  pair.client.Send("ab", 2);
  pair.server.Receive(&byte, 1);
  SocketSet both{{pair.client.Sock(), pair.server.Sock()}}, other{{pair.client.Sock()}};
  // With so long a timeout, a select that asked just the system would hang instead of returning 1.
  // The set is cut down to the socket that has bytes.
  EXPECT_EQ(facade.select(1000, &both, nullptr, nullptr, 3'600'000), 1);
  EXPECT_EQ(both.sockets, std::vector{pair.server.Sock()});
  EXPECT_EQ(facade.select(1000, &other, nullptr, nullptr, 0), 0);
}

TEST_F(Tls, BothEndsSendAndReceiveAtOnce) {
  Pair pair(kTls, kTls, kTls);
  // 12 << 20 is 12,582,912 bytes, more than the buffers between the ends are likely to hold, so
  // neither send can finish unless the peer reads meanwhile.
  const Texts much = {std::string(12 << 20, 'm')};
  const std::jthread senders[] = {std::jthread([&] { send(pair.client, much); }),
                                  std::jthread([&] { send(pair.server, much); })};
  EXPECT_TRUE(receive(pair.client) == much);
  EXPECT_TRUE(receive(pair.server) == much);
}

}  // namespace
