// The operations on one plain socket. Those on the socket with reconnect support go to the
// ReconnectThread.
#include "sockcore/sockcore_impl.h"

#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "backend/sockets/core/client_ports.h"
#include "backend/sockets/core/reconnect_thread.h"
#include "backend/sockets/core/system_calls.h"
#include "sockcore/resolver.h"

using namespace sockcore;

namespace {

// Passes socket calls on to the system and turns a failing errno into a socket error, which
// WSAGetLastError then returns. send, recv and closesocket first ask the ReconnectThread whether
// it serves the socket. If so, send and recv are left to it, and closesocket lets it close its
// side before the descriptor goes. The ReconnectThread works on this object's record_, so it is
// stopped before record_ is overwritten or destroyed. The constructor runs Initialize itself, so a
// new object counts as started.
constexpr int kVersionMajor = 2, kVersionMinor = 2;
// 200 passes with a pause of 50 ms each let a bind wait about 10 seconds for a listed port to
// become free.
constexpr int kPortListPasses = 200;
constexpr std::chrono::milliseconds kPortListPause(50);

// The casts below let the system write a socklen_t through an int pointer, which needs equal
// sizes.
static_assert(sizeof(socklen_t) == sizeof(int));
socklen_t* asSystemLength(int* length) { return reinterpret_cast<socklen_t*>(length); }
sockaddr* asSystemAddress(sockaddr_storage* address) {
  return reinterpret_cast<sockaddr*>(address);
}
const sockaddr* asSystemAddress(const sockaddr_storage* address) {
  return reinterpret_cast<const sockaddr*>(address);
}

// Limits the length before it becomes an int. A larger one would turn negative, and send and recv
// would refuse it.
int lengthOf(const WSABUF& buffer) { return std::min<unsigned long>(buffer.len, INT_MAX); }

// Tries the listed ports in order, pass after pass, until one can be bound. False leaves the
// socket unbound, and bind then goes on with the address as it was given.
bool bindToListedPort(SOCKET socket, const sockaddr_storage* address, int length) {
  const char* const list = std::getenv("TABULON_CLIENT_PORTS");
  if (!list || length < 0 || length > int{sizeof *address}) return false;
  const std::vector<uint16_t> ports = parseClientPorts(list);
  sockaddr_storage candidate{};
  std::memcpy(&candidate, address, length);
  for (int pass = 0; pass < kPortListPasses && !ports.empty(); ++pass) {
    for (const uint16_t port : ports) {
      const uint16_t onWire = htons(port);
      // The port has the same offset in sockaddr_in and sockaddr_in6, so this serves both
      // families.
      std::memcpy(reinterpret_cast<char*>(&candidate) + offsetof(sockaddr_in, sin_port), &onWire,
                  sizeof onWire);
      if (::bind(socket, asSystemAddress(&candidate), length) == 0) return true;
      if (errno != EADDRINUSE && errno != EACCES) return false;  // no other port will do either
    }
    std::this_thread::sleep_for(kPortListPause);
  }
  return false;
}

// An interrupted connect goes on in the background, and can't be called again.
int finishConnect(SOCKET socket) {
  pollfd writable{.fd = socket, .events = POLLOUT};
  if (resumed([&] { return poll(&writable, 1, -1); }) < 0) return SOCKET_ERROR;
  // Writable only means that the connect has ended. Whether it succeeded is in SO_ERROR, where 0
  // stands for success.
  int error = 0;
  socklen_t size = sizeof error;
  if (checked(getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size)) < 0) return SOCKET_ERROR;
  return error ? FailSocketCall(SocketErrorOfErrno(error)) : 0;
}

}  // namespace

SocketBase* GetSocketBase() {
  // Never deleted, so it can still be used while other static objects are being destroyed.
  static SocketBase* const implementation = new SockcoreImpl;
  return implementation;
}

SockcoreImpl::SockcoreImpl() : reconnect_(std::make_unique<ReconnectThread>(*this, record_)) {
  SockcoreImpl::Initialize(kVersionMajor, kVersionMinor);
}

// The copy gets a ReconnectThread of its own from the default constructor. Only the plain state is
// then taken over from the other object.
SockcoreImpl::SockcoreImpl(const SockcoreImpl& other) : SockcoreImpl() { *this = other; }

SockcoreImpl& SockcoreImpl::operator=(const SockcoreImpl& other) {
  if (this == &other) return *this;
  // The thread shares record_, so it must be stopped before the record is replaced below.
  reconnect_->stop();
  isStarted_ = other.isStarted_;
  major_ = other.major_;
  minor_ = other.minor_;
  record_ = other.record_;
  return *this;
}

SockcoreImpl::~SockcoreImpl() { reconnect_->stop(); }

int SockcoreImpl::Initialize(int major, int minor) {
  // The constructor has already started the object, so a later call succeeds without changing the
  // version.
  if (isStarted_) return 0;
  WSAData data;
  // The major version goes into the low byte: 2 and 2 make 2 + 256 * 2 = 514.
  if (const int error = WSAStartup(major + 256 * minor, &data)) return error;
  major_ = major;
  minor_ = minor;
  return 0;
}

int SockcoreImpl::WSAStartup(unsigned short version, WSAData* data) {
  if (data) data->version = version;
  isStarted_ = true;
  return 0;
}

bool SockcoreImpl::IsInitialized() const { return isStarted_; }

void SockcoreImpl::GetCurrentVersion(int& major, int& minor) {
  major = major_;
  minor = minor_;
}

int SockcoreImpl::WSAGetLastError() { return LastSocketError(); }

int SockcoreImpl::getsockname(SOCKET socket, sockaddr_storage* address, int* length) {
  return checked(::getsockname(socket, asSystemAddress(address), asSystemLength(length)));
}

int SockcoreImpl::getpeername(SOCKET socket, sockaddr_storage* address, int* length) {
  return checked(::getpeername(socket, asSystemAddress(address), asSystemLength(length)));
}

int SockcoreImpl::bind(SOCKET socket, const sockaddr_storage* address, int length) {
  if (!address) return FailSocketCall(WSAEINVAL);
  // A fixed port is bound with SO_REUSEADDR, so remains of earlier connections don't block it.
  // Port 0 goes through the listed ports first. When there is no list, or none of its ports can be
  // had, the plain bind below lets the system choose.
  if (get_sockaddr_port(address, length) != 0)
    setOption(socket, SOL_SOCKET, SO_REUSEADDR, 1);
  else if (bindToListedPort(socket, address, length))
    return 0;
  return checked(::bind(socket, asSystemAddress(address), length));
}

int SockcoreImpl::reconnectBind(SOCKET socket, const sockaddr_storage* address, int length) {
  return SockcoreImpl::bind(socket, address, length);
}

SOCKET SockcoreImpl::socket(int family, int type, int protocol) {
  return checked(::socket(family, type | SOCK_CLOEXEC, protocol));
}

int SockcoreImpl::listen(SOCKET socket, int backlog) {
  // The connections inherit this. Without it, their remains would keep the next server out.
  setOption(socket, SOL_SOCKET, SO_REUSEADDR, 1);
  return checked(::listen(socket, backlog));
}

SOCKET SockcoreImpl::accept(SOCKET listener, sockaddr_storage* address, int* length) {
  SOCKET accepted;
  // A connection that was aborted while it waited in the queue is no failure of the listener, so
  // the next one is taken instead.
  do {
    accepted = resumed([&] {
      return accept4(listener, asSystemAddress(address), asSystemLength(length), SOCK_CLOEXEC);
    });
  } while (accepted == INVALID_SOCKET && LastSocketError() == WSAECONNABORTED);
  if (accepted != INVALID_SOCKET) setOption(accepted, IPPROTO_TCP, TCP_NODELAY, 1);
  return accepted;
}

int SockcoreImpl::connect(SOCKET socket, const sockaddr_storage* address, int length, const char*) {
  setOption(socket, IPPROTO_TCP, TCP_NODELAY, 1);
  if (::connect(socket, asSystemAddress(address), length) == 0) return 0;
  // The system carries on with an interrupted connect, so its outcome is awaited rather than
  // reported as an error.
  return errno == EINTR ? finishConnect(socket) : FailSocketCall(SocketErrorOfErrno(errno));
}

int SockcoreImpl::closesocket(SOCKET socket) {
  // This has to come before the shutdown, since bytes that still wait for the peer need an open
  // socket.
  if (reconnect_->serves(socket)) reconnect_->close(socket);
  shutdown(socket, SHUT_RDWR);
  // An interrupted close has released the descriptor.
  return ::close(socket) == 0 || errno == EINTR ? 0 : FailSocketCall(SocketErrorOfErrno(errno));
}

int SockcoreImpl::send(SOCKET socket, const char* data, int length, int flags) {
  // Checked before the cast to size_t, which would make a huge length of a negative one.
  if (length < 0) return FailSocketCall(WSAEINVAL);
  if (reconnect_->serves(socket)) return reconnect_->send(socket, {data, size_t(length)}, flags);
  return sendBytes(socket, data, length, flags);
}

int SockcoreImpl::recv(SOCKET socket, char* buffer, int size, int flags) {
  if (size < 0) return FailSocketCall(WSAEINVAL);
  if (reconnect_->serves(socket)) return reconnect_->receive(socket, buffer, size, flags);
  return receiveBytes(socket, buffer, size, flags);
}

int SockcoreImpl::ioctlsocket(SOCKET socket, long command, unsigned long* argument) {
  if (!argument) return FailSocketCall(WSAEINVAL);
  // The system reads and writes an int here, while the caller's unsigned long may be wider. On
  // failure the caller's value stays as it was.
  int value = *argument;
  if (checked(ioctl(socket, command, &value)) < 0) return SOCKET_ERROR;
  *argument = value;
  return 0;
}

int SockcoreImpl::WSASend(SOCKET socket, WSABUF* buffers, unsigned, unsigned*, unsigned flags,
                          OVERLAPPED*, CompletionRoutine) {
  // The number of bytes is the result, as with send, and isn't stored through a pointer.
  return send(socket, buffers->buf, lengthOf(*buffers), flags);
}

int SockcoreImpl::WSARecv(SOCKET socket, WSABUF* buffers, unsigned, unsigned*, unsigned* flags,
                          OVERLAPPED*, CompletionRoutine) {
  return recv(socket, buffers->buf, lengthOf(*buffers), flags ? *flags : 0);
}

int SockcoreImpl::setsockopt(SOCKET socket, int level, int option, const char* value, int length) {
  return checked(::setsockopt(socket, level, option, value, length));
}

// The returned reference stays tied to record_, so the caller sees later changes of state and
// totals without asking again.
const ReconnectClientState& SockcoreImpl::StartReconnectSocket(int timeoutMinutes,
                                                               int acknowledgementSize,
                                                               int bufferSize, SOCKET socket) {
  reconnect_->start(timeoutMinutes, acknowledgementSize, bufferSize, socket);
  return record_;
}

const ReconnectClientState& SockcoreImpl::GetReconnectState() { return record_; }

void SockcoreImpl::SetReconnectState(const ReconnectClientState::ReconnectState& state) {
  reconnect_->setState(state);
}

void SockcoreImpl::SetAppSocketConnected(bool isConnected, SOCKET socket) {
  reconnect_->mark(isConnected, socket);
}

// Returns a bound socket that isn't listening yet, or INVALID_SOCKET. The caller owns it.
SOCKET BindToAllAddresses(SocketBase& sockets, int port) {
  for (const int family : {AF_INET6, AF_INET}) {
    const SOCKET socket = sockets.socket(family, SOCK_STREAM, IPPROTO_TCP);
    if (socket == INVALID_SOCKET) continue;
    // Lets the IPv6 socket take IPv4 connections too, so one socket covers both families.
    if (family == AF_INET6) setOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 0);
    const SystemAddress address = WildcardAddress(family, port);
    if (sockets.bind(socket, &address.storage, address.length) == 0) return socket;
    ::close(socket);
    // IPv4 is tried only when no IPv6 socket can be created. A failed bind ends the search, and
    // its error remains the last one, since the direct close doesn't record any.
    break;
  }
  return INVALID_SOCKET;
}
