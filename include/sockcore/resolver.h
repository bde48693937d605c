// From the name of a host to its addresses.
#pragma once

#include <sys/socket.h>

#include <string>
#include <vector>

struct SystemAddress {
  sockaddr_storage storage{};
  int length = 0;
};

struct Resolution {
  int error = 0;  // as WSAHOST_NOT_FOUND
  std::string errorText;
  std::string canonicalName;             // empty if there is none
  std::vector<SystemAddress> addresses;  // for stream sockets, the best first
};

#pragma GCC visibility push(default)

// `host` is a name or a numeric address, which may stand in brackets.
Resolution ResolveHost(const char* host, int port, bool isForListening);
// The address that stands for all local ones of the family AF_INET or AF_INET6.
SystemAddress WildcardAddress(int family, int port);

#pragma GCC visibility pop
