// Puts a hosted service on the network: one listener, and for each of its sessions one of the
// service's.
#pragma once

#include <chrono>
#include <map>
#include <mutex>

#include "admin/net/listener.h"
#include "svclayer/service/hosted_service.h"

namespace manager {

class Server {
 public:
  // Opens the port, or throws net::Failure. `stopProcess` must not wait; it comes on any thread,
  // when an administrator stops the service.
  Server(svclayer::HostedService& service, std::function<void()> stopProcess);

  uint16_t port() const { return listener_.port(); }
  // Starts the service and serves its clients.
  void start();
  // Cancels running requests, and ends all sessions as lost clients.
  void stop() { listener_.stop(); }
  // Ends the sessions that have been there since before `moment` without authenticating.
  void endStrangersSince(std::chrono::steady_clock::time_point moment);
  // Ends the sessions whose client has gone while a request of it is running.
  void endDeserted();

 private:
  class Handler;

  // By the listener's number for the session.
  struct Seat {
    int socket;
    std::optional<int32_t> sessionNumber = {};
    std::optional<std::chrono::steady_clock::time_point> strangerSince = {};
  };

  net::ListenerSettings listenerSettings();
  bool mayConnect(const net::Peer& peer) const;
  void endSession(int32_t sessionNumber);

  svclayer::HostedService& service_;
  const std::function<void()> stopProcess_;
  // Those that the service's connect information names, where other machines may connect.
  std::vector<net::SocketAddress> publicAddresses_;
  std::mutex mutex_;
  std::map<uint32_t, Seat> seats_;
  net::Listener listener_;
};

}  // namespace manager
