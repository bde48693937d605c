// The listening endpoints of a service: one socket for each address of its hosts, all at one port.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "admin/net/sockets.h"

namespace net {

class ListeningSockets {
 public:
  // No hosts are all addresses, port 0 is any free one. An address that this machine doesn't have
  // is passed over if its host has another. Throws a Failure with a diagnostic.
  ListeningSockets(const std::vector<std::string>& hosts, uint16_t port);

  uint16_t port() const { return port_; }
  // Hands over every new connection, until `close`.
  void acceptAll(const std::function<void(Socket)>& take);
  // For any thread. The port is free afterwards.
  void close();

 private:
  void bindAll(const std::vector<std::vector<SocketAddress>>& hosts, uint16_t port);

  std::vector<Socket> sockets_;
  uint16_t port_ = 0;
  std::atomic<bool> isClosed_ = false;
};

}  // namespace net
