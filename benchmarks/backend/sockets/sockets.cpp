// The socket classes beside bare loops of send and recv, and beside bare OpenSSL, on the loopback.
// Each end has a thread. The figures are ratios of time, so a throughput of 0.9 reads as 1.11.
#include <openssl/ssl.h>
#include <sched.h>
#include <sys/resource.h>

#include <ctime>
#include <future>
#include <thread>

#include "benchmarks/support/timing.h"
#include "hostlayer/completion_port.h"
#include "platform/file.h"

namespace {

// Drives loopback connections with the Socket class, blocking or through a completion port, and
// times them against plain system calls and OpenSSL. Each way of driving one side is wrapped as an
// `End`, so `stream` and `roundTrips` run the same work over whichever ends they get. An `End`
// doesn't own its socket, so the `Pair` behind it must outlive it and the work made from it.
// `main` keeps its bare ends connected for the reconnect measurement, while idling and TLS open
// pairs of their own.
constexpr Socket::Opts kQueued = Socket::OptCreate;
constexpr Socket::Opts kBlocking = kQueued | Socket::OptBlocking;
constexpr int kLarge = 64 * 1024, kSmall = 64;  // whole blocks
constexpr int kBlockCount = 4000, kTripCount = 5000, kRuns = 7;
constexpr int kRingSize = 4 << 20, kIdleCount = 1000;

void require(bool isFine) {
  if (!isFine) throw std::runtime_error("a step of the benchmark has failed");
}

std::string connectStringOf(int port) { return "tcp:localhost:" + std::to_string(port); }

// Port 0 lets the system pick a free port, which is then read back from the listener. Listening
// goes to an async task because the constructor itself has to connect meanwhile.
struct Pair {
  explicit Pair(Socket::Opts ofServer, Socket::Opts ofClient = kBlocking) : client(ofClient) {
    Socket listener(ofServer);
    listener.Initialize("tcp:localhost:0");
    auto accepted = std::async([&] { return listener.Listen(ofServer); });
    require(client.Connect(connectStringOf(listener.HostAddress().getPortNumber())) == 0);
    server = accepted.get();
  }

  Socket server, client;
};

// One end of a connection, however it is driven: sends so many blocks of a size, or receives one.
struct End {
  std::function<void(int size, int count)> send;
  std::function<void(int size)> receive;
};

// `write` and `read` take a place and a size and return how many bytes they moved. Both functions
// and all copies of the `End` share one buffer, whose content doesn't matter; no size may exceed
// `kLarge`.
template <typename Write, typename Read>
End bareEnd(Write write, Read read) {
  const auto buffer = std::make_shared<char[]>(kLarge);
  const auto whole = [buffer](auto transfer, int size) {
    // A transfer may move only a part: if 40,000 of 65,536 bytes go first, the next call starts at
    // 40,000 and asks for 25,536. Zero or a negative count throws.
    for (int done = 0, count; done < size; done += count)
      require((count = transfer(buffer.get() + done, size - done)) > 0);
  };
  return {[=](int size, int count) {
            while (count-- > 0) whole(write, size);
          },
          [=](int size) { whole(read, size); }};
}

End systemEnd(const Socket& socket) {
  const SOCKET descriptor = socket.Sock();
  return bareEnd([=](char* bytes, int size) { return send(descriptor, bytes, size, 0); },
                 [=](char* bytes, int size) { return recv(descriptor, bytes, size, 0); });
}

End openSslEnd(const Socket& socket, SSL_CTX* context, bool isServer) {
  const std::shared_ptr<SSL> ssl(SSL_new(context), SSL_free);
  SSL_set_fd(ssl.get(), socket.Sock());
  // The handshake waits for the peer's part in it, so the two ends can't be made one after the
  // other on one thread.
  require((isServer ? SSL_accept : SSL_connect)(ssl.get()) == 1);
  return bareEnd([=](char* bytes, int size) { return SSL_write(ssl.get(), bytes, size); },
                 [=](char* bytes, int size) { return SSL_read(ssl.get(), bytes, size); });
}

void sendBlock(Socket& socket, int size) {
  // The header counts towards `size`, as the bare loops have none.
  BlockList message{NewBlock(size - sizeof(PREHEADER))};
  require(socket.SendBuffer(message));
}

End blockingEnd(Socket& socket) {
  return {[&](int size, int count) {
            while (count-- > 0) sendBlock(socket, size);
          },
          [&](int) {
            BlockList message;
            require(socket.ReceiveBuffer(message));
            FreeBlocks(message);
          }};
}

// Hands the next status back. True when it completes a message.
bool serveOnce(CompletionPort& port) {
  const std::unique_ptr<CompletionStatus> status(port.GetStatus(0));
  if (!status) return false;
  require(status->Status() == CompletionStatus::kSucceeded);
  // From here the operation belongs to this function, and the status lets go of it. It is freed on
  // return, so the handlers below must not keep the pointer.
  const std::unique_ptr<OverlappedOperation> operation(status->GetOperation());
  status->RemoveOperation();
  Socket& socket = *status->Sock();
  BlockList message;
  bool isComplete = false;
  switch (operation->Kind()) {
    case OverlappedOperation::OpWriteBlock: socket.WroteBlock(*status, &*operation); break;
    case OverlappedOperation::OpReadHeader: socket.ReadPreheader(*status, &*operation); break;
    default: socket.ReadBody(*status, &*operation, message, isComplete);
  }
  FreeBlocks(message);
  // Asks for the next message, as `queuedEnd` did for the first.
  if (isComplete) socket.StartReading();
  return isComplete;
}

End queuedEnd(Socket& socket) {
  const auto port = std::make_shared<CompletionPort>();
  port->Register(socket);
  socket.StartReading();
  return {[&, port](int size, int count) {
            while (count-- > 0) {
              // After each block, statuses are served until the socket has no write pending, so
              // blocks never pile up.
              sendBlock(socket, size);
              while (socket.getWriteBuf()) serveOnce(*port);
            }
          },
          [port](int) {
            while (!serveOnce(*port)) {
            }
          }};
}

struct Ends {
  End server, client;
};

// Keeps this thread on the first or the last processor that it may use. Two ends that happen to
// share one run twice as fast or half as fast as two that don't, which would decide the ratio.
void stayOnProcessor(bool first) {
  cpu_set_t set;
  require(sched_getaffinity(0, sizeof set, &set) == 0);
  // Walks inwards from one end of the set: if processors 2 to 5 are allowed, the first is 2 and
  // the last 5. If only one is, both ends share it.
  int processor = first ? 0 : CPU_SETSIZE - 1;
  while (!CPU_ISSET(processor, &set)) processor += first ? 1 : -1;
  CPU_ZERO(&set);
  CPU_SET(processor, &set);
  require(sched_setaffinity(0, sizeof set, &set) == 0);
}

// The threads are new in each run, so pinning them leaves the caller's thread alone. Their
// destructors join them, so the work ends only when the last block has been received.
Work stream(const Ends& ends) {
  return [ends] {
    const std::jthread sender([&] {
      stayOnProcessor(true);
      ends.server.send(kLarge, kBlockCount);
    });
    const std::jthread receiver([&] {
      stayOnProcessor(false);
      for (int count = 0; count < kBlockCount; ++count) ends.client.receive(kLarge);
    });
  };
}

Work roundTrips(const Ends& ends) {
  return [ends] {
    const std::jthread echo([&] {
      for (int trip = 0; trip < kTripCount; ++trip) {
        ends.server.receive(kSmall);
        ends.server.send(kSmall, 1);
      }
    });
    for (int trip = 0; trip < kTripCount; ++trip) {
      ends.client.send(kSmall, 1);
      ends.client.receive(kSmall);
    }
  };
}

void measureReconnect(const Ends& bare) {
  Pair pair(kQueued);
  SockAPIWrap::SetAppSocketConnected(true, pair.server.Sock());
  const auto& support =
      SockAPIWrap::StartReconnectSocket(1, kRingSize, kRingSize, pair.server.Sock());
  Socket control(kBlocking);
  require(control.Connect(connectStringOf(support.port)) == 0);
  // Three big-endian words: the connection, the type in the top byte, so that 2 becomes
  // 0x02000000, and a byte count.
  const auto tell = [&](uint32_t type, uint32_t total) {
    const BigEndian<uint32_t> words[] = {uint32_t(support.connectionIdentifier), type << 24, total};
    control.Send(reinterpret_cast<const char*>(words), sizeof words);
  };
  constexpr uint32_t kFirstConnect = 0, kAcknowledge = 2, kWrap = 1 << 30;
  tell(kFirstConnect, 0);

  const End server = queuedEnd(pair.server), client = blockingEnd(pair.client);
  server.send(kSmall, 1);  // the first send isn't counted
  client.receive(kSmall);
  uint32_t total = 0;
  const auto receiveAndAcknowledge = [&](int size) {
    client.receive(size);
    // Stays between 1 and 2^30: after 16,384 blocks of 64 KB it is 2^30 itself, and the next block
    // makes it 65,536. It carries over from run to run.
    total = total % kWrap + size;
    // A quarter of the ring is 1 MB, so every 16th block is acknowledged.
    if (total % (kRingSize / 4) == 0) tell(kAcknowledge, total);
  };
  compare("64 KB blocks, reconnect support (2.0)", stream({server, {{}, receiveAndAcknowledge}}),
          "send and recv", stream(bare), kRuns);
}

void measureTls() {
  const platform::TemporaryFolder folder;
  const std::string file = folder.path() + "/own.pem";
  // Key and certificate both go to standard output and so into one file, which is why one path
  // serves for root, certificate and key below. Without a passphrase, nothing prompts.
  const std::string command =
      "openssl req -x509 -newkey rsa -nodes -subj /CN=localhost -keyout - 2>/dev/null >'" + file +
      "'";
  require(std::system(command.c_str()) == 0);
  require(SockAPIWrap::enableGlobalSSL());
  SockAPIWrap::SetSSLProtocol(kTls12Protocol);
  SockAPIWrap::SetSSLRootKeyPath(file.c_str());
  SockAPIWrap::SetSSLPublicKeyPath(file.c_str());
  SockAPIWrap::SetSSLPrivateKeyPath(file.c_str());
  Pair ours(kBlocking | Socket::OptTLS, kBlocking | Socket::OptTLS), plain(kBlocking);

  const std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
  SSL_CTX_set_max_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_use_certificate_chain_file(context.get(), file.c_str());
  SSL_CTX_use_PrivateKey_file(context.get(), file.c_str(), SSL_FILETYPE_PEM);
  auto server = std::async([&] { return openSslEnd(plain.server, context.get(), true); });
  const End client = openSslEnd(plain.client, context.get(), false);
  compare("64 KB blocks, TLS (1.11)", stream({blockingEnd(ours.server), blockingEnd(ours.client)}),
          "OpenSSL", stream({server.get(), client}), kRuns);
}

void measureIdling() {
  rlimit limit;
  // A thousand pairs need at least 2000 descriptors, more than the usual soft limit of 1024.
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
  CompletionPort port;
  // A list never moves its elements, so the registered sockets stay where they are.
  std::list<Pair> pairs;
  for (int count = 0; count < kIdleCount; ++count) {
    Socket& socket = pairs.emplace_back(kQueued).server;
    socket.StartReading();
    port.Register(socket);
  }
  serveOnce(port);
  // `clock` counts the processor time of the whole process: 2 ms of it in 10 s of waiting print as
  // 0.020 %.
  const std::clock_t start = std::clock();
  const double seconds = secondsOf([&] { serveOnce(port); });
  std::printf("%d idle connections (1 %%): %.3f %% of a core\n", kIdleCount,
              100.0 * (std::clock() - start) / CLOCKS_PER_SEC / seconds);
}

}  // namespace

int main() {
  std::puts("The bound of each line stands in brackets.");
  // Declared before the ends, so destroyed after them.
  Pair first(kBlocking), second(kBlocking), third(kQueued, kQueued);
  const Ends bare{systemEnd(first.server), systemEnd(first.client)};
  const Ends blocking{blockingEnd(second.server), blockingEnd(second.client)};
  const Ends queued{queuedEnd(third.server), queuedEnd(third.client)};
  const char* const other = "send and recv";
  compare("64 KB blocks, blocking (1.11)", stream(blocking), other, stream(bare), kRuns);
  compare("64 KB blocks, queued (1.33)", stream(queued), other, stream(bare), kRuns);
  compare("round trips, blocking (1.5)", roundTrips(blocking), other, roundTrips(bare), kRuns);
  compare("round trips, queued (2.5)", roundTrips(queued), other, roundTrips(bare), kRuns);
  measureIdling();
  measureReconnect(bare);
  measureTls();
}
