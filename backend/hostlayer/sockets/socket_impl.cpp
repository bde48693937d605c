// Listening, accepting, connecting and closing.
#include "hostlayer/socket_impl.h"

#include <netinet/tcp.h>
#include <sys/ioctl.h>

#include <climits>
#include <optional>

#include "platform/no_cancellation.h"

namespace {

using Lock = CriticalSection::Lock;

// Opens, accepts, connects and closes a descriptor that other threads may be using. Listening runs
// from Initialize through listenOn to Accept, and connecting from Connect through ConnectSocket;
// both hand the new connection to Adopt. stateLock_ covers the flags and addresses and is taken
// again by nested calls, so it must be reentrant. useMutex_ covers the count of running calls,
// which closeDescriptor waits for. A thread that holds a Use must therefore not wait for the same
// socket's stateLock_, which the closing thread keeps while it waits.
constexpr size_t kLongestHostName = 255;
// How often a listener that doesn't block asks whether reconnect support has stopped.
constexpr int kAcceptMilliseconds = 100;

struct Endpoint {
  std::string host;
  unsigned short port = 0;
};

std::optional<Endpoint> parse(const std::string& connectString) {
  std::string kind;
  Endpoint endpoint, proxy;
  if (!Socket::ParseConnect(connectString, kind, endpoint.host, endpoint.port, proxy.host,
                            proxy.port))
    return {};
  return endpoint;
}

// Throws on a failed lookup whatever shouldThrow_ says. The canonical name is never left empty by
// the resolver's silence, since the given host takes its place.
Resolution resolveOrThrow(const std::string& host, int port, bool isForListening) {
  Resolution resolution = ResolveHost(host.c_str(), port, isForListening);
  if (resolution.error) {
    throw ErrorException(ErrorException::kSocketCallFailed, resolution.error,
                         resolution.errorText.c_str(), __LINE__);
  }
  if (resolution.canonicalName.empty()) resolution.canonicalName = host;
  return resolution;
}

std::string machineName(SockAPIWrap& facade) {
  // The buffer is zeroed and one longer than the length passed on, so the name is terminated even
  // if it fills the whole length, and empty if the call writes nothing.
  char name[kLongestHostName + 1] = {};
  facade.gethostname(name, kLongestHostName);
  return name;
}

void switchOn(SockAPIWrap& facade, SOCKET socket, int level, int option) {
  const int isOn = 1;
  facade.setsockopt(socket, level, option, reinterpret_cast<const char*>(&isOn), sizeof isOn);
}

// Closes a socket on which a call has just failed, and keeps that call's error.
void discard(SockAPIWrap& facade, SOCKET socket) {
  const int error = facade.WSAGetLastError();
  facade.closesocket(socket);
  FailSocketCall(error);
}

}  // namespace

// Copies the descriptor and counts the call in one step under useMutex_, so closeDescriptor either
// sees the count or has already taken the descriptor away. An invalid descriptor isn't counted.
SocketImpl::Use::Use(SocketImpl& socket, Length length) : socket_(socket), length_(length) {
  const std::lock_guard lock(socket_.useMutex_);
  descriptor_ = socket_.descriptor_;
  if (descriptor_ != INVALID_SOCKET) ++socket_.useCounts_[length_];
}

SocketImpl::Use::~Use() {
  // Tests the copy made at construction, not the socket's present descriptor, which may have been
  // invalidated since. That way the count falls exactly when it was raised.
  if (descriptor_ == INVALID_SOCKET) return;
  const std::lock_guard lock(socket_.useMutex_);
  --socket_.useCounts_[length_];
  socket_.useEnded_.notify_all();
}

SocketImpl::SocketImpl(SSL_OPTIONS transport) : facade_(transport) {}

SocketImpl::~SocketImpl() { closeDescriptor(); }

// Returns false when it doesn't throw, so a caller can write `return fail(error)` for both
// behaviours.
bool SocketImpl::fail(int error, const char* file, int line) const {
  FailSocketCall(error);
  if (shouldThrow_) throw ErrorException(ErrorException::kSocketCallFailed, error, file, line);
  return false;
}

const SockAddress& SocketImpl::HostAddress() const {
  const Lock lock(stateLock_);
  return hostAddress_;
}

const SockAddress& SocketImpl::PeerAddress() const {
  const Lock lock(stateLock_);
  return peerAddress_;
}

// Without a name, the address stands for it.
void SocketImpl::noteHostAddress(const std::string& name) {
  SystemAddress address{.length = sizeof address.storage};
  if (facade_.getsockname(descriptor_, &address.storage, &address.length) != 0) return;
  std::string text = name;
  if (text.empty()) facade_.get_sock_ntop_host(&address.storage, address.length, text);
  hostAddress_.SetToHost(text.c_str(), facade_.get_sockaddr_port(&address.storage, address.length));
  hostAddress_.SetAddr(address.storage, address.length);
}

bool SocketImpl::InitializeWithSocket(SOCKET listener) {
  const Lock lock(stateLock_);
  // Passing the descriptor already held must not close it. Another one is closed first, and the
  // new one then belongs to this object.
  if (listener != descriptor_) closeDescriptor();
  descriptor_ = listener;
  isInitialized_ = true;
  noteHostAddress("");
  return true;
}

bool SocketImpl::Initialize(unsigned short port, bool blockingAccept) {
  const Lock lock(stateLock_);
  // Calling again is harmless: the first port and accept mode stay in force.
  if (isInitialized_) return true;
  const std::string machine = machineName(facade_);
  std::string canonical;
  facade_.GetCanonicalHostByName(machine.c_str(), canonical);
  // Has to be set before listenOn, which derives the descriptor's blocking mode from it.
  isAcceptBlocking_ = blockingAccept;
  return listenOn(facade_.BindToAllAddresses(port), canonical.empty() ? machine : canonical);
}

bool SocketImpl::Initialize(const std::string& connectString) {
  const Lock lock(stateLock_);
  if (isInitialized_) return true;
  const std::optional<Endpoint> endpoint = parse(connectString);
  if (!endpoint) {
    // A malformed string is reported by the error code alone, without fail(), so it doesn't throw
    // here even if shouldThrow_ is set. A failed lookup below does throw.
    FailSocketCall(WSAEINVAL);
    return false;
  }
  const auto& [host, port] = *endpoint;
  const Resolution resolution =
      resolveOrThrow(host.size() <= kLongestHostName ? host : machineName(facade_), port, true);
  isAcceptBlocking_ = true;
  // "tcp:localhost:0" binds to a resolved address of localhost and lets the system pick the port,
  // which noteHostAddress reads back. "tcp:localhost:5000" binds to all addresses like other
  // strings.
  const bool isPrivate = port == 0 && host == "localhost";
  return listenOn(isPrivate ? bindToFirst(resolution) : facade_.BindToAllAddresses(port),
                  resolution.canonicalName);
}

SOCKET SocketImpl::bindToFirst(const Resolution& resolution) {
  for (const auto& [address, length] : resolution.addresses) {
    const SOCKET socket = facade_.socket(address.ss_family, SOCK_STREAM, IPPROTO_TCP);
    if (socket == INVALID_SOCKET) continue;
    // Keeps an IPv6 socket from taking the IPv4 side of the port as well.
    if (address.ss_family == AF_INET6) switchOn(facade_, socket, IPPROTO_IPV6, IPV6_V6ONLY);
    if (facade_.bind(socket, &address, length) == 0) return socket;
    discard(facade_, socket);
  }
  return INVALID_SOCKET;
}

// Takes over `bound`: on success it becomes the descriptor, on failure it is closed here.
bool SocketImpl::listenOn(SOCKET bound, const std::string& hostName) {
  if (bound == INVALID_SOCKET) return fail(facade_.WSAGetLastError());
  unsigned long isNonBlocking = !isAcceptBlocking_;
  if (facade_.ioctlsocket(bound, FIONBIO, &isNonBlocking) != 0 ||
      facade_.listen(bound, INT_MAX) != 0) {
    discard(facade_, bound);
    // discard has saved the error of the failed call, which closing might have overwritten, so it
    // is read from there.
    return fail(LastSocketError());
  }
  descriptor_ = bound;
  isInitialized_ = true;
  noteHostAddress(hostName);
  return true;
}

bool SocketImpl::Accept(SocketImpl& target) {
  if (!isInitialized_) return false;
  for (;;) {
    // Made anew in each round, so that a closing thread waits for one round at most and the next
    // round finds the descriptor invalid.
    const Use listener(*this, Use::kMayBlock);
    SystemAddress peer{.length = sizeof peer.storage};
    const SOCKET connection = facade_.accept(listener, &peer.storage, &peer.length);
    if (connection != INVALID_SOCKET) {
      const Lock lock(target.stateLock_);
      target.Adopt(connection);
      // Adopt fills in the local address but not the peer's, which is known from accept.
      target.peerAddress_.SetAddr(peer.storage, peer.length);
      return true;
    }
    const int error = facade_.WSAGetLastError();
    // A blocking listener gives up on the first error. One that doesn't block goes on when no
    // client is waiting or when a client's TLS handshake has failed.
    if (isAcceptBlocking_ || (error != WSAEWOULDBLOCK && error != kTlsAcceptFailed))
      return fail(error);
    SocketSet waiting{{listener}};
    // Returns early when a client arrives; otherwise the timeout makes sure that the reconnect
    // state is looked at again.
    facade_.select(listener + 1, &waiting, nullptr, nullptr, kAcceptMilliseconds);
    if (SockAPIWrap::GetReconnectState().state == ReconnectClientState::kStopped) return false;
  }
}

// Takes ownership of the connection and overwrites the old descriptor without closing it, so the
// object must not hold one.
void SocketImpl::Adopt(SOCKET connection) {
  const Lock lock(stateLock_);
  descriptor_ = connection;
  noteHostAddress("");
  isInitialized_ = isConnected_ = true;
}

int SocketImpl::Connect(SOCKET connection) {
  const Lock lock(stateLock_);
  // After a refusal the connection still belongs to the caller.
  if (isInitialized_) return WSAECONNREFUSED;
  // Small messages then go out at once instead of being held back to be joined with later ones.
  switchOn(facade_, connection, IPPROTO_TCP, TCP_NODELAY);
  Adopt(connection);
  return 0;
}

int SocketImpl::Connect(const std::string& connectString) {
  const Lock lock(stateLock_);
  if (isInitialized_) return WSAECONNREFUSED;
  const std::optional<Endpoint> peer = parse(connectString);
  int error = WSAEINVAL;
  if (peer) {
    peerName_ = peer->host;
    peerPort_ = peer->port;
    if (const SOCKET connection = ConnectSocket(); connection != INVALID_SOCKET) {
      Adopt(connection);
      return 0;
    }
    error = LastSocketError();
  }
  fail(error);
  // The result must not be 0, which means success, so kConnectFailed stands in when no error was
  // recorded, as when the lookup gives no addresses.
  return error != 0 ? error : Socket::kConnectFailed;
}

SOCKET SocketImpl::ConnectSocket() {
  const Lock lock(stateLock_);
  peerAddress_.Clear();
  if (!facade_.Init(2, 2, true)) return FailSocketCall(kTlsKeyUnavailable);
  const Resolution resolution = resolveOrThrow(peerName_, peerPort_, false);
  peerAddress_.SetToHost(resolution.canonicalName.c_str(), peerPort_);
  int error = 0;
  std::optional<int> handshakeError;  // says more than a later address that nobody listens on
  for (const auto& [address, length] : resolution.addresses) {
    // Set before each attempt, so after a success it holds the address that answered.
    peerAddress_.SetAddr(address, length);
    const SOCKET socket = facade_.socket(address.ss_family, SOCK_STREAM, IPPROTO_TCP);
    if (socket != INVALID_SOCKET &&
        facade_.connect(socket, &address, length, peerName_.c_str()) != SOCKET_ERROR)
      return socket;
    error = facade_.WSAGetLastError();
    if (error < WSABASEERR)
      handshakeError = error;
    else if (socket != INVALID_SOCKET)
      facade_.closesocket(socket);
  }
  // If one address fails in the handshake and the next refuses the connection, the handshake's
  // error is reported. Without a handshake error it is the last address's.
  return FailSocketCall(handshakeError.value_or(error));
}

// Returns 0 or an error that is never 0. The order matters: the descriptor is withdrawn, blocked
// calls are woken, the running ones are awaited, and then it is closed. Closing earlier would let
// the system give the number to a new socket while a call still uses it.
int SocketImpl::closeDescriptor() {
  const platform::NoCancellation noCancellation;  // a destructor may be calling
  const Lock lock(stateLock_);
  isConnected_ = false;
  std::unique_lock uses(useMutex_);
  // Swapped under useMutex_, so no later Use can count itself, and a second closer finds nothing
  // to do.
  const SOCKET descriptor = descriptor_.exchange(INVALID_SOCKET);
  if (descriptor == INVALID_SOCKET) return 0;
  // Only if need be: it leaves the implementation no way to say goodbye.
  if (useCounts_[Use::kMayBlock] > 0) shutdown(descriptor, SHUT_RDWR);
  useEnded_.wait(uses, [&] { return useCounts_[Use::kBrief] + useCounts_[Use::kMayBlock] == 0; });
  uses.unlock();
  if (facade_.closesocket(descriptor) == 0) return 0;
  return facade_.WSAGetLastError() ? facade_.WSAGetLastError() : SOCKET_ERROR;
}

bool SocketImpl::Disconnect() {
  const Lock lock(stateLock_);
  if (descriptor_ == INVALID_SOCKET) return false;
  // Read first, because closeDescriptor clears the flag. An error in closing is reported for a
  // connected socket, not for a listener.
  const bool wasConnected = isConnected_;
  if (const int error = closeDescriptor(); error && wasConnected) fail(error);
  return true;
}

void SocketImpl::Clear() {
  const Lock lock(stateLock_);
  Disconnect();
  // Disconnect leaves this set, so without Clear a later Connect would still be refused.
  isInitialized_ = false;
  hostAddress_.Clear();
  peerAddress_.Clear();
  peerName_.clear();
}

bool SocketImpl::secureAccept() {
  const Use socket(*this, Use::kMayBlock);
  return facade_.secureAccept(socket);
}

bool SocketImpl::secureConnect() {
  // The name is copied and stateLock_ released before the Use begins; otherwise this thread and a
  // closing one could wait for each other.
  const std::string host = [&] {
    const Lock lock(stateLock_);
    return peerName_;
  }();
  const Use socket(*this, Use::kMayBlock);
  return facade_.secureConnect(socket, host.c_str());
}

bool SocketImpl::secureClose() {
  const Use socket(*this, Use::kMayBlock);
  return facade_.secureClose(socket);
}
