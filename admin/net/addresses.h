// Addresses in their four shapes: the text "host:port" that a user writes, the socket address that
// the system wants, the compact binary form that travels in a CONNECT, and the texts made of that.
//
//   "[::1] : 2003"    is the host "::1" with the port "2003"
//   127.0.0.1:2003    is 7F 00 00 01 07 D3 in binary; IPv6 takes 18 bytes, or 16 without a port
//
// Failures are thrown as Failure.
#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace net {

struct ServiceAddress {
  std::string host;
  std::string port;  // a number from 1 to 65534, or the name of a service
};

// Splits at the last colon, and drops blanks and square brackets.
ServiceAddress TrEndPoint_ServiceUrl_Check(std::string_view text);

struct SocketAddress {
  sockaddr_storage storage = {};
  socklen_t length = sizeof storage;

  sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }
  int family() const { return storage.ss_family; }
  uint16_t port() const;
  void setPort(uint16_t port);

  // 6 or 18 bytes. In these three, an IPv4 address that is mapped into IPv6 counts as IPv4.
  std::string binary() const;
  // The same without the port: equal for two addresses of one host.
  std::string hostBytes() const;
  // The numeric text without the port.
  std::string host() const;
};

// All addresses of a host for TCP, in the order in which to try them.
std::vector<SocketAddress> resolve(const ServiceAddress& address);

enum class AddressFormat { kHost = 2, kHostColonPort, kHostTwoDotsPort, kHostDotPort };

// The text of a binary address. With `withName` the host is looked up, and numeric if that fails.
std::string TrEndPoint_AddrStr_Get(std::string_view binary, AddressFormat format, bool withName);
// Also true for bytes that are no address.
bool TrEndPoint_AddrBin_IsUnspecified(std::string_view binary);

}  // namespace net
