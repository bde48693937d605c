// Shutting a listening socket down frees its port and wakes whoever polls it.
#include "admin/net/listening_sockets.h"

#include <netinet/in.h>
#include <poll.h>

#include <set>
#include <thread>

#include "admin/net/transport_errors.h"

namespace net {
namespace {

constexpr int kTriesForFreePort = 20;
// While descriptors or memory are short, the waiting connection would wake us at once.
constexpr std::chrono::milliseconds kPauseWhenShort(50);

Socket listenAt(const SocketAddress& address) {
  Socket socket = Socket::create(address.family());
  if (!socket) throw socketFailure("socket", errno);
  const int descriptor = socket.descriptor(), on = 1;
  GNSKT_NonBlocking(descriptor);
  if (setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
      (address.family() == AF_INET6 &&
       setsockopt(descriptor, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on) != 0))
    throw socketFailure("setsockopt", errno);
  if (bind(descriptor, address.get(), address.length) != 0) throw socketFailure("bind", errno);
  if (listen(descriptor, SOMAXCONN) != 0) throw socketFailure("listen", errno);
  return socket;
}

std::vector<std::vector<SocketAddress>> addressesOf(const std::vector<std::string>& hosts) {
  if (hosts.empty()) return {{resolve({"0.0.0.0", "0"}).front(), resolve({"::", "0"}).front()}};
  std::vector<std::vector<SocketAddress>> addresses;
  addresses.reserve(hosts.size());
  for (const std::string& host : hosts) addresses.push_back(resolve({host, "0"}));
  return addresses;
}

}  // namespace

ListeningSockets::ListeningSockets(const std::vector<std::string>& hosts, uint16_t port) try {
  const auto addresses = addressesOf(hosts);
  // The port that was free at the first address may be taken at another.
  for (int triesLeft = port == 0 ? kTriesForFreePort : 1;;) {
    try {
      bindAll(addresses, port);
      return;
    } catch (const Failure& failure) {
      if (--triesLeft == 0 || !failure.has(TransportError::kAddressInUse)) throw;
    }
  }
} catch (Failure& failure) {
  failure.because(SESSION_TrEndPoint_ErrorToAbort(failure));
  const Failure::Record cause = failure.records().front();
  if (failure.has(TransportError::kAddressInUse)) {
    failure.shownAs(Diagnostic::kPortInUse);
  } else {
    failure.add(cause.message, {.isForUser = true}).shownAs(SESMGR_AbortToDiag(failure.abort));
  }
}

void ListeningSockets::bindAll(const std::vector<std::vector<SocketAddress>>& hosts,
                               uint16_t port) {
  sockets_.clear();
  port_ = port;
  // A family's unspecified address covers its others, and can't be bound beside them.
  std::set<int> wholeFamilies;
  for (const auto& addresses : hosts)
    for (const SocketAddress& address : addresses)
      if (TrEndPoint_AddrBin_IsUnspecified(address.binary()))
        wholeFamilies.insert(address.family());

  std::set<std::string> bound;
  for (const auto& addresses : hosts) {
    size_t missing = 0;
    for (SocketAddress address : addresses) {
      if (bound.contains(address.hostBytes()) ||
          (wholeFamilies.contains(address.family()) &&
           !TrEndPoint_AddrBin_IsUnspecified(address.binary())))
        continue;
      address.setPort(port_);
      try {
        sockets_.push_back(listenAt(address));
      } catch (const Failure& failure) {
        const bool isNotOurs = failure.has(TransportError::kAddressNotAvailable) ||
                               failure.has(TransportError::kAddressFamily);
        if (!isNotOurs || ++missing == addresses.size()) throw;
        continue;
      }
      bound.insert(address.hostBytes());
      port_ = GNSKT_LocAddr_Get(sockets_.back().descriptor()).port();
    }
  }
}

void ListeningSockets::acceptAll(const std::function<void(Socket)>& take) {
  std::vector<pollfd> watched;
  watched.reserve(sockets_.size());
  for (const Socket& socket : sockets_) watched.push_back({socket.descriptor(), POLLIN});
  while (!isClosed_) {
    if (poll(watched.data(), watched.size(), -1) < 0) continue;
    for (const pollfd& listening : watched) {
      if (!listening.revents) continue;
      if (Socket socket(accept4(listening.fd, nullptr, nullptr, SOCK_CLOEXEC)); socket)
        take(std::move(socket));
      else if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM)
        std::this_thread::sleep_for(kPauseWhenShort);
    }
  }
}

void ListeningSockets::close() {
  isClosed_ = true;
  for (const Socket& socket : sockets_) shutdown(socket.descriptor(), SHUT_RDWR);
}

}  // namespace net
