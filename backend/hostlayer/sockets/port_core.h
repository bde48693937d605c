// The inside of a CompletionPort. A posted operation is simply tried, without waiting. Only when it
// can't be done does the socket go to epoll, whose next edge has it tried again. So the cost of a
// transfer doesn't depend on the number of sockets, and bytes that TLS has already decrypted, which
// no poll would show, are never overlooked.
//
// A socket calls in while it holds its own mutex. So the port never calls a socket, nor drops a
// reference to one, while it holds its own.
#pragma once

#include <deque>
#include <unordered_map>

#include "hostlayer/completion_port.h"
#include "hostlayer/socket_impl.h"
#include "platform/deadline.h"
#include "platform/file.h"

namespace hostlayer {

class PortCore : public std::enable_shared_from_this<PortCore> {
 public:
  PortCore();

  void add(SocketImpl& socket);
  void remove(SocketImpl& socket);
  // Lets go of all sockets and statuses, which in turn refer to the port.
  void clear();
  std::unique_ptr<CompletionStatus> nextStatus(int milliseconds);

  // For the sockets: an operation is worth trying; and report, or no longer, this descriptor.
  void noteReady(SocketImpl* socket);
  bool watch(SOCKET descriptor, SocketImpl* socket) const;
  void unwatch(SOCKET descriptor) const;

 private:
  using Lock = std::unique_lock<std::mutex>;
  using Statuses = std::deque<std::unique_ptr<CompletionStatus>>;

  struct Entry {
    Pntr<SocketImpl> socket;
    bool isReady = false;  // it is in `ready_`
  };

  void noteRoomToSend(SOCKET descriptor);

  // These need the mutex.
  void markReady(SocketImpl* socket);
  void wakeSleeper() const;
  void tryReadySockets(Lock& lock);
  void collectEvents(Lock& lock, platform::Deadline deadline);
  std::chrono::milliseconds patience(int milliseconds) const;

  const SockAPIWrap facade_{kPlainSockets};  // keeps the reconnect record alive
  const ReconnectClientState& reconnect_ = SockAPIWrap::GetReconnectState();
  platform::File epoll_;
  platform::File wakeEvent_;

  std::mutex mutex_;
  std::unordered_map<SocketImpl*, Entry> registry_;
  std::deque<SocketImpl*> ready_;
  Statuses reads_, writes_;
  int sleeperCount_ = 0;
  int triesSinceEvents_ = 0;

  const ReconnectWatcher watcher_{[this](SOCKET descriptor) { noteRoomToSend(descriptor); }};
};

}  // namespace hostlayer
