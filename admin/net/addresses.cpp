// Names are the system resolver's business; its errors are records of module 27.
#include "admin/net/addresses.h"

#include <netdb.h>
#include <netinet/in.h>

#include <charconv>
#include <cstring>
#include <memory>

#include "admin/net/transport_errors.h"
#include "admin/net/wire.h"
#include "platform/text.h"

namespace net {
namespace {

using enum TransportError;

constexpr size_t kIpv4Size = 4, kIpv6Size = 16, kPortSize = 2;
constexpr uint16_t kNoPort = 65535;

Failure resolverFailure(const char* call, int code, const char* function = __builtin_FUNCTION()) {
  return Failure({svclayer::kAddressInfoModule, static_cast<uint32_t>(code)}, {.call = call},
                 function);
}

template <typename Family>
Family viewAs(const SocketAddress& address) {
  Family view;
  std::memcpy(&view, &address.storage, sizeof view);
  return view;
}

template <typename Family>
SocketAddress addressOf(const Family& view) {
  SocketAddress address{.length = sizeof view};
  std::memcpy(&address.storage, &view, sizeof view);
  return address;
}

// The host's bytes of a binary address; none for what is no address.
std::string_view hostIn(std::string_view binary) {
  if (binary.size() == kIpv4Size + kPortSize) return binary.substr(0, kIpv4Size);
  const bool isIpv6 = binary.size() == kIpv6Size || binary.size() == kIpv6Size + kPortSize;
  return binary.substr(0, isIpv6 ? kIpv6Size : 0);
}

SocketAddress addressOfHost(std::string_view host) {
  sockaddr_in ipv4{.sin_family = AF_INET};
  sockaddr_in6 ipv6{.sin6_family = AF_INET6};
  const bool isIpv4 = host.size() == kIpv4Size;
  std::memcpy(isIpv4 ? static_cast<void*>(&ipv4.sin_addr) : &ipv6.sin6_addr, host.data(),
              host.size());
  return isIpv4 ? addressOf(ipv4) : addressOf(ipv6);
}

}  // namespace

ServiceAddress TrEndPoint_ServiceUrl_Check(std::string_view text) {
  const size_t colon = text.rfind(':');
  require(colon != text.npos, kNoSeparator);
  const std::string_view host =
      platform::trim(text.substr(0, colon), std::string(platform::kWhiteSpace) + "[]");
  const std::string_view port = platform::trim(text.substr(colon + 1), platform::kWhiteSpace);
  require(!host.empty(), kEmptyHost);
  require(!port.empty(), kEmptyPort);

  uint16_t number = 0;
  if (const auto [end, error] = std::from_chars(port.begin(), port.end(), number);
      end == port.end()) {
    require(error == std::errc() && number != kNoPort, kOutOfRange);
    require(number != 0, kZero);
  }
  return {std::string(host), std::string(port)};
}

uint16_t SocketAddress::port() const { return ntohs(viewAs<sockaddr_in>(*this).sin_port); }

void SocketAddress::setPort(uint16_t port) {
  static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));
  auto start = viewAs<sockaddr_in>(*this);
  start.sin_port = htons(port);
  std::memcpy(&storage, &start, sizeof start);
}

std::string SocketAddress::hostBytes() const {
  if (family() == AF_INET) {
    const in_addr host = viewAs<sockaddr_in>(*this).sin_addr;
    return std::string(reinterpret_cast<const char*>(&host), kIpv4Size);
  }
  const in6_addr host = viewAs<sockaddr_in6>(*this).sin6_addr;
  const std::string bytes(reinterpret_cast<const char*>(&host), kIpv6Size);
  return IN6_IS_ADDR_V4MAPPED(&host) ? bytes.substr(kIpv6Size - kIpv4Size) : bytes;
}

std::string SocketAddress::binary() const {
  std::string bytes = hostBytes();
  putNumber<uint16_t>(bytes, port());
  return bytes;
}

std::string SocketAddress::host() const {
  return TrEndPoint_AddrStr_Get(binary(), AddressFormat::kHost, false);
}

std::vector<SocketAddress> resolve(const ServiceAddress& address) {
  const addrinfo wanted{.ai_socktype = SOCK_STREAM, .ai_protocol = IPPROTO_TCP};
  addrinfo* first = nullptr;
  // The resolver would take "+70000" for a number, and cut it to 16 bits.
  const int code = address.port.starts_with('+')
                       ? EAI_SERVICE
                       : getaddrinfo(address.host.c_str(), address.port.c_str(), &wanted, &first);
  if (code != 0)
    throw resolverFailure("getaddrinfo", code)
        .add(code == EAI_SERVICE ? kUnknownService : kUnknownHost);
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(first, freeaddrinfo);
  std::vector<SocketAddress> addresses;
  for (const addrinfo* entry = first; entry; entry = entry->ai_next) {
    addresses.push_back({.length = entry->ai_addrlen});
    std::memcpy(addresses.back().get(), entry->ai_addr, entry->ai_addrlen);
  }
  return addresses;
}

std::string TrEndPoint_AddrStr_Get(std::string_view binary, AddressFormat format, bool withName) {
  const std::string_view host = hostIn(binary);
  require(!host.empty(), kBadArgument);
  const SocketAddress address = addressOfHost(host);
  char name[NI_MAXHOST];
  const auto convert = [&](int flags) {
    return getnameinfo(address.get(), address.length, name, sizeof name, nullptr, 0, flags);
  };
  if (!withName || convert(0) != 0)
    if (const int code = convert(NI_NUMERICHOST)) throw resolverFailure("getnameinfo", code);
  if (format == AddressFormat::kHost) return name;

  WireReader rest(binary.substr(host.size()), kBadArgument);
  const char* separator = format == AddressFormat::kHostColonPort     ? ":"
                          : format == AddressFormat::kHostTwoDotsPort ? ".."
                                                                      : ".";
  return name + (separator + std::to_string(rest.isEmpty() ? kNoPort : rest.number<uint16_t>()));
}

bool TrEndPoint_AddrBin_IsUnspecified(std::string_view binary) {
  return hostIn(binary).find_first_not_of('\0') == binary.npos;
}

}  // namespace net
