// Serves any number of queued sockets with a few threads. A socket posts a read and a write; a
// worker calls `GetStatus`, which carries out one that is ready, and hands the status back to the
// socket. examples/frame_echo has the whole loop.
#pragma once

#include <memory>

#include "hostlayer/socket.h"

namespace hostlayer {
class PortCore;
}

#pragma GCC visibility push(default)

class CompletionStatus {
 public:
  enum ConnectionStatus { kSucceeded = 0, kFailed = 1 };

  CompletionStatus(const Socket& socket, unsigned transferred, OVERLAPPED* overlapped,
                   ConnectionStatus status)
      : socket_(socket), transferred_(transferred), overlapped_(overlapped), status_(status) {}
  CompletionStatus(const CompletionStatus&) = default;
  CompletionStatus& operator=(const CompletionStatus&) = default;
  virtual ~CompletionStatus();

  Socket* Sock() { return &socket_; }
  // With kFailed: 0 when the peer has closed, else -1.
  int NumTransferred() const { return transferred_; }
  ConnectionStatus Status() const { return status_; }
  // Null when the socket has been cleared since.
  OverlappedOperation* GetOperation() { return socket_.GetOperation(overlapped_); }
  // The caller then owns the operation.
  void RemoveOperation() { socket_.RemoveOperation(overlapped_); }

 private:
  Socket socket_;
  int transferred_;
  OVERLAPPED* overlapped_;
  ConnectionStatus status_;
};

// Any thread may call any operation at any time. A socket is served by one port.
class CompletionPort {
 public:
  CompletionPort();
  CompletionPort(const CompletionPort&) = delete;
  CompletionPort& operator=(const CompletionPort&) = delete;
  virtual ~CompletionPort();

  // The port keeps a handle on the socket until it is unregistered, also when it is disconnected;
  // its pending operations then fail.
  void Register(const Socket& socket);
  void Unregister(const Socket& socket);
  void ReplaceSocket(const Socket& old, const Socket& replacement);

  // The next finished transfer, which the caller deletes; reads come before writes. Null when
  // there is none. It waits two seconds if an operation is pending, and `milliseconds` more while
  // no socket is registered or reconnect support is disconnected.
  CompletionStatus* GetStatus(int milliseconds);
  // Has no effect.
  void Unlock(Socket*) {}

 protected:
  // Throws ErrorException when the system has no descriptors left.
  void CheckInitialization();

 private:
  std::shared_ptr<hostlayer::PortCore> core_;
};

#pragma GCC visibility pop
