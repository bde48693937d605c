// Sends every message back. It shows the three ways to use the socket classes: blocking, through a
// completion port, and with reconnect support. docs/sockets.md describes its options.
#include <hostlayer/completion_port.h>

#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <ranges>
#include <system_error>
#include <thread>
#include <vector>

namespace {

// Parses the options, opens one socket and echoes on it in the way chosen. A blocking listener
// gives each client a detached thread in echoBlocking(). A queued one registers its clients with a
// completion port, where servePort() takes one status at a time and echoQueued() acts on it.
// Reconnect support serves a single client and puts a new connection in place of a lost one. With
// --connect the program is itself the client, and ends with its connection. An ErrorException from
// setting up ends in main, while the accept loop reports it and goes on.
constexpr char kUsage[] =
    "usage: frame_echo [--queued] [--tls CA[,CHAIN,KEY]] [--reconnect ACKSIZE,BUFFERSIZE] "
    "(PORT | --connect STRING)\n";
constexpr int kUsageStatus = 2;
constexpr int kReconnectMinutes = 10;
constexpr int kIdleMilliseconds = 1000;
// An accept includes the TLS handshake, so a slow client holds up the thread that has taken it.
constexpr int kAcceptingThreads = 8;
constexpr std::chrono::milliseconds kPauseAfterFailedAccept(100);

struct Options {
  bool isQueued = false;
  std::vector<std::string> tlsFiles;
  std::vector<int> reconnectSizes;
  std::optional<unsigned short> port;
  std::optional<std::string> connectString;

  Socket::Opts ofSockets() const {
    return Socket::OptCreate | (isQueued ? 0 : Socket::OptBlocking) |
           (tlsFiles.empty() ? 0 : Socket::OptTLS);
  }
};

[[noreturn]] void exitWithUsage() {
  std::fputs(kUsage, stderr);
  std::exit(kUsageStatus);
}

template <typename Number>
Number parseNumber(std::string_view text) {
  Number number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  // from_chars stops at the first character that doesn't fit, so "80x" is caught by `end`, and
  // 70000 for a port by `error`. The minus has a test of its own because an int would accept it.
  if (error != std::errc() || end != text.end() || text.starts_with('-')) exitWithUsage();
  return number;
}

Options parseOptions(char** arguments) {
  Options options;
  while (*arguments) {
    const std::string_view word = *arguments++;
    // Consumes the option's value too, so that the outer loop goes on with the argument after it.
    // It doesn't step past the null that ends the arguments.
    const auto value = [&] { return std::string_view(*arguments ? *arguments++ : ""); };
    if (word == "--queued") {
      options.isQueued = true;
    } else if (word == "--tls") {
      for (const auto file : std::views::split(value(), ','))
        options.tlsFiles.emplace_back(file.begin(), file.end());
      if (options.tlsFiles.size() != 1 && options.tlsFiles.size() != 3) exitWithUsage();
    } else if (word == "--reconnect") {
      for (const auto size : std::views::split(value(), ','))
        options.reconnectSizes.push_back(parseNumber<int>({size.begin(), size.end()}));
      if (options.reconnectSizes.size() != 2) exitWithUsage();
      // serveWithReconnect() works on a completion port, so the listening socket is made without
      // OptBlocking, as for --queued.
      options.isQueued = true;
    } else if (word == "--connect") {
      options.connectString = value();
    } else {
      // Whatever is no known option must be a port, so a misspelt option ends in the usage text.
      options.port = parseNumber<unsigned short>(word);
    }
  }
  // Equal means both or neither, and exactly one side must be chosen.
  if (options.port.has_value() == options.connectString.has_value()) exitWithUsage();
  // Reconnect support is for the listening side, and for plain sockets.
  if (!options.reconnectSizes.empty() && !(options.port && options.tlsFiles.empty()))
    exitWithUsage();
  return options;
}

void reportError(int error) { std::fprintf(stderr, "error %d\n", error); }

void check(int error) {
  if (error != 0) throw ErrorException(ErrorException::kSocketCallFailed, error);
}

// Needs a socket with OptTLS, which has loaded the library.
void setUpTls(const Options& options) {
  const std::vector<std::string>& files = options.tlsFiles;
  SockAPIWrap::SetSSLProtocol(kTls12Protocol);
  check(SockAPIWrap::SetSSLRootKeyPath(files[0].c_str()));
  if (files.size() > 1) {
    check(SockAPIWrap::SetSSLPublicKeyPath(files[1].c_str()));
    check(SockAPIWrap::SetSSLPrivateKeyPath(files[2].c_str()));
  }
  // A listener sets a password even if only the CA is named, a client only with a key of its own.
  if (files.size() > 1 || options.port) {
    const char* const password = std::getenv("FRAME_ECHO_PASSWORD");
    check(SockAPIWrap::SetSSLPassword(password ? password : ""));
  }
}

void echoBlocking(Socket socket) {
  BlockList message;
  while (socket.ReceiveBuffer(message) && socket.SendBuffer(message)) {
  }
  FreeBlocks(message);
}

// Both serving loops decide by this. servePort() lets a client that has closed get its pending
// writes and drops a failed one at once; serveWithReconnect() replaces the connection in either
// case.
enum class Outcome { kRead, kWrote, kPeerClosed, kFailed };

// Hands a status back to its socket, and sends the message that it may complete.
Outcome echoQueued(CompletionStatus& status) {
  Socket& socket = *status.Sock();
  // Owns the operation from here, so that each return below deletes it. The status gives it up in
  // the next step.
  const std::unique_ptr<OverlappedOperation> operation(status.GetOperation());
  status.RemoveOperation();
  // A missing operation must be ruled out first, since its kind is asked for below.
  if (!operation || status.NumTransferred() < 0) return Outcome::kFailed;
  if (status.Status() == CompletionStatus::kFailed) return Outcome::kPeerClosed;
  if (operation->Kind() == OverlappedOperation::OpWriteBlock) {
    socket.WroteBlock(status, operation.get());
    return Outcome::kWrote;
  }
  if (operation->Kind() == OverlappedOperation::OpReadHeader) {
    socket.ReadPreheader(status, operation.get());
    return Outcome::kRead;
  }
  BlockList message;
  bool isBlockComplete = false;
  // The two results are used apart: true means that there is a message to echo, isBlockComplete
  // that the next read has to be started.
  if (socket.ReadBody(status, operation.get(), message, isBlockComplete))
    socket.SendBuffer(message);
  if (isBlockComplete) socket.StartReading();
  return Outcome::kRead;
}

// Serves the port for ever, or until its only client has gone. A client that has closed its own
// direction still gets what is queued for it.
void servePort(CompletionPort& port, bool hasOneClient) {
  struct Client {
    bool isWriting = false, hasClosed = false;
  };
  std::map<const SockAddress*, Client> clients;  // by something that all handles of one share
  for (;;) {
    const std::unique_ptr<CompletionStatus> status(port.GetStatus(kIdleMilliseconds));
    if (!status) continue;
    Socket& socket = *status->Sock();
    const Outcome outcome = echoQueued(*status);
    Client& client = clients[&socket.HostAddress()];
    // An empty write buffer alone doesn't end the writing; a finished write must be reported too.
    // After an echo the flag is set, a close by the peer leaves it so, and the kWrote that finds
    // no buffer clears it, which lets the next line but one disconnect.
    client.isWriting = socket.getWriteBuf() || (client.isWriting && outcome != Outcome::kWrote);
    client.hasClosed |= outcome == Outcome::kPeerClosed;
    if (outcome == Outcome::kFailed || (client.hasClosed && !client.isWriting)) socket.Disconnect();
    if (socket.IsConnected()) continue;
    // The key is a mere address. Left in the map, the entry would pass its flags on to a later
    // client whose SockAddress lies in the same place.
    clients.erase(&socket.HostAddress());
    port.Unregister(socket);
    if (hasOneClient) return;
  }
}

void startQueued(CompletionPort& port, Socket socket) {
  socket.StartReading();
  port.Register(socket);
}

void acceptClients(Socket listener, const Options& options, CompletionPort& port) {
  for (;;) {
    try {
      const Socket client = listener.Listen(options.ofSockets());
      if (options.isQueued)
        startQueued(port, client);
      else
        std::thread(echoBlocking, client).detach();
    } catch (const ErrorException& error) {
      reportError(error.value);
      // An error that persists would otherwise make this loop spin and flood stderr. A failed
      // handshake concerns one client only, so the next is accepted at once.
      if (error.value != kTlsAcceptFailed) std::this_thread::sleep_for(kPauseAfterFailedAccept);
    } catch (const std::system_error&) {
      // No thread is to be had: this client is turned away, and the others go on.
      reportError(WSAENOBUFS);
    }
  }
}

void serveClients(const Socket& listener, const Options& options) {
  CompletionPort port;
  // Declared after the port, which the threads use by reference, so that they are joined before it
  // is destroyed.
  std::vector<std::jthread> threads(options.tlsFiles.empty() ? 1 : kAcceptingThreads);
  for (std::jthread& thread : threads)
    thread = std::jthread([&] { acceptClients(listener, options, port); });
  // This thread alone takes the statuses of all clients, so the map in servePort() needs no lock.
  if (options.isQueued) servePort(port, false);
  threads.clear();  // waits for ever
}

void sendGreeting(Socket& client, const ReconnectClientState& support) {
  // Eight bytes, the port and then the identifier, each with its high byte first: port 5000 goes
  // out as 00 00 13 88. The greeting is sent before reading starts, so it precedes every echo.
  const BigEndian<uint32_t> numbers[] = {uint32_t(support.port),
                                         uint32_t(support.connectionIdentifier)};
  BlockList greeting{NewBlock(sizeof numbers)};
  std::memcpy(greeting.front()->Payload(), numbers, sizeof numbers);
  client.SendBuffer(greeting);
}

// Goes on with the next connection, unless reconnect support stops first.
void replaceConnection(Socket& client, Socket& listener, CompletionPort& port) {
  Socket next = listener.Listen(Socket::OptCreate);
  if (!next.IsConnected()) return;
  SockAPIWrap::SetAppSocketConnected(true, next.Sock());
  // The old socket hands over its buffers while it is still there; only then is it replaced in the
  // port and disconnected.
  client.TransferReconnectBuffers(next);
  port.ReplaceSocket(client, next);
  client.Disconnect();
  // `client` is the caller's own object, so from here on its loop accepts the statuses of the new
  // socket.
  client = next;
  for (BlockList message; client.ReceiveBuffer(message);) client.SendBuffer(message);
  client.StartReading();
}

int serveWithReconnect(Socket& listener, const Options& options) {
  CompletionPort port;
  Socket client = listener.Listen(Socket::OptCreate);
  SockAPIWrap::SetAppSocketConnected(true, client.Sock());
  // A reference, not a copy: the loop below watches `state` through it, and the exit status
  // depends on `closedByPeer`.
  const ReconnectClientState& support = SockAPIWrap::StartReconnectSocket(
      kReconnectMinutes, options.reconnectSizes[0], options.reconnectSizes[1], client.Sock());
  sendGreeting(client, support);
  startQueued(port, client);
  while (support.state != ReconnectClientState::kStopped) {
    const std::unique_ptr<CompletionStatus> status(port.GetStatus(0));
    // After a replacement the port may still deliver statuses of the old socket. They mustn't
    // count as a loss of the new one.
    if (!status || status->Sock()->Sock() != client.Sock()) continue;
    const Outcome outcome = echoQueued(*status);
    if (outcome == Outcome::kPeerClosed || outcome == Outcome::kFailed)
      replaceConnection(client, listener, port);
  }
  if (!support.closedByPeer) reportError(WSAECONNABORTED);
  return support.closedByPeer ? EXIT_SUCCESS : EXIT_FAILURE;
}

int run(const Options& options) {
  Socket socket(options.ofSockets());
  if (!options.tlsFiles.empty()) setUpTls(options);
  if (options.port) {
    const bool hasReconnect = !options.reconnectSizes.empty();
    // Failures of the listening socket then arrive as exceptions, which acceptClients() relies on.
    // The connecting side checks a returned code instead.
    socket.SetThrowOnError(true);
    socket.Initialize(*options.port, !hasReconnect);
    std::fprintf(stderr, "port %d\n", socket.HostAddress().getPortNumber());
    if (hasReconnect) return serveWithReconnect(socket, options);
    serveClients(socket, options);
    return EXIT_SUCCESS;
  }
  check(socket.Connect(*options.connectString));
  if (options.isQueued) {
    CompletionPort port;
    startQueued(port, socket);
    servePort(port, true);
  } else {
    echoBlocking(socket);
  }
  return EXIT_SUCCESS;
}

}  // namespace

int main(int, char** arguments) {
  try {
    return run(parseOptions(arguments + 1));
  } catch (const ErrorException& error) {
    reportError(error.value);
    return EXIT_FAILURE;
  }
}
