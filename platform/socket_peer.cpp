// The peer's socket is the row of /proc/self/net/tcp or tcp6 that mirrors ours. Seen from
// 127.0.0.1:7430, a client at port 54321 with the user number 1000 is
//
//   sl  local_address rem_address   st tx_queue:rx_queue tr:tm->when retrnsmt  uid timeout inode
//    4: 0100007F:D431 0100007F:1D06 01 00000000:00000000 00:00000000 00000000 1000       0 81734
#include "platform/socket_peer.h"

#include <ifaddrs.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include <array>
#include <charconv>
#include <cstring>
#include <memory>

#include "platform/accounts.h"
#include "platform/file.h"

namespace platform {
namespace {

// The four words of an IPv6 address, as they lie in memory. IPv4 is in its mapped form.
using Host = std::array<uint32_t, 4>;

struct Endpoint {
  Host host = {};
  unsigned port = 0;
  bool operator==(const Endpoint&) const = default;
};

Host mapped(uint32_t ipv4) { return {0, 0, htonl(0xFFFF), ipv4}; }

Endpoint endpointOf(const sockaddr* address) {
  Endpoint endpoint;
  if (address->sa_family == AF_INET) {
    const auto* ipv4 = reinterpret_cast<const sockaddr_in*>(address);
    endpoint = {mapped(ipv4->sin_addr.s_addr), ntohs(ipv4->sin_port)};
  } else if (address->sa_family == AF_INET6) {
    const auto* ipv6 = reinterpret_cast<const sockaddr_in6*>(address);
    std::memcpy(endpoint.host.data(), &ipv6->sin6_addr, sizeof(Host));
    endpoint.port = ntohs(ipv6->sin6_port);
  }
  return endpoint;
}

Endpoint endpointOf(std::string_view text) {
  constexpr size_t kDigitsOfWord = 8;
  const auto hexadecimal = [](std::string_view digits) {
    uint32_t number = 0;
    std::from_chars(digits.begin(), digits.end(), number, 16);
    return number;
  };
  const size_t colon = text.find(':');
  Endpoint endpoint{mapped(hexadecimal(text.substr(0, colon))),
                    hexadecimal(text.substr(colon + 1))};
  if (colon == kDigitsOfWord * endpoint.host.size())
    for (size_t i = 0; i < endpoint.host.size(); ++i)
      endpoint.host[i] = hexadecimal(text.substr(i * kDigitsOfWord, kDigitsOfWord));
  return endpoint;
}

std::optional<uid_t> findOwner(const char* table, const Endpoint& local, const Endpoint& remote) {
  char ports[16];
  snprintf(ports, sizeof ports, ":%04X ", local.port);
  const std::string text = tryReadFile(table).value_or("");
  for (size_t at = 0; (at = text.find(ports, at + 1)) != text.npos;) {
    const size_t start = text.rfind('\n', at) + 1;
    char from[40], to[40];
    unsigned state, owner;
    unsigned long inode;
    if (sscanf(text.substr(start, text.find('\n', at) - start).c_str(),
               "%*s %39s %39s %x %*s %*s %*s %u %*s %lu", from, to, &state, &owner, &inode) == 5 &&
        endpointOf(from) == local && endpointOf(to) == remote &&
        // A socket that its program has closed has no inode, and shows as root's.
        state == TCP_ESTABLISHED && inode != 0)
      return owner;
  }
  return std::nullopt;
}

}  // namespace

bool isConnected(int socket) {
  tcp_info information;
  socklen_t size = sizeof information;
  // Not every system that runs Linux programs can tell.
  return getsockopt(socket, IPPROTO_TCP, TCP_INFO, &information, &size) != 0 ||
         information.tcpi_state == TCP_ESTABLISHED;
}

std::optional<uid_t> ownerOfPeerSocket(int socket) {
  sockaddr_storage own, peer;
  socklen_t ownSize = sizeof own, peerSize = sizeof peer;
  auto *ownAddress = reinterpret_cast<sockaddr*>(&own),
       *peerAddress = reinterpret_cast<sockaddr*>(&peer);
  if (getsockname(socket, ownAddress, &ownSize) != 0 ||
      getpeername(socket, peerAddress, &peerSize) != 0 || !isAddressOfThisMachine(peerAddress))
    return std::nullopt;

  // The kernel may leave a row out when others come and go while the table is read.
  constexpr int kReadings = 3;
  for (int reading = 0; reading < kReadings && isConnected(socket); ++reading) {
    for (const char* table : {"/proc/self/net/tcp", "/proc/self/net/tcp6"}) {
      const auto owner = findOwner(table, endpointOf(peerAddress), endpointOf(ownAddress));
      // If our connection has ended meanwhile, the row may be of another that took its port.
      if (owner)
        return isConnected(socket) && !standsForUnmappedUsers(*owner) ? owner : std::nullopt;
    }
  }
  return std::nullopt;
}

bool isPeerOnThisMachine(int socket) {
  sockaddr_storage peer;
  socklen_t size = sizeof peer;
  auto* address = reinterpret_cast<sockaddr*>(&peer);
  return getpeername(socket, address, &size) == 0 && isAddressOfThisMachine(address);
}

bool isAddressOfThisMachine(const sockaddr* address) {
  const Host host = endpointOf(address).host;
  if (host == mapped(host[3]) && ntohl(host[3]) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET) return true;
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return false;
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owned(first, freeifaddrs);
  for (const ifaddrs* each = first; each; each = each->ifa_next)
    if (each->ifa_addr && host != Host() && endpointOf(each->ifa_addr).host == host) return true;
  return false;
}

}  // namespace platform
