// TCP sockets. A Socket stays in blocking mode, so that a read without a deadline is one system
// call; every other transfer tries without blocking and then polls. No transfer raises SIGPIPE, and
// no socket is inherited by a child program.
#pragma once

#include <atomic>
#include <span>
#include <string>
#include <string_view>

#include "admin/net/addresses.h"
#include "platform/deadline.h"

namespace net {

using platform::Deadline;

// These throw a Failure: the system's error, then one of module 50.
void GNSKT_Blocking(int socket);
void GNSKT_NonBlocking(int socket);
void GNSKT_KeepAlive_Set(int socket, bool isOn);
void GNSKT_TCPNoDelay_Set(int socket, bool isOn);
SocketAddress GNSKT_LocAddr_Get(int socket);
SocketAddress GNSKT_PeerAddr_Get(int socket);
// The pending error, as after a connect in the background.
int GNSKT_IntError_Get(int socket);
// `port` is in network byte order, `protocol` "tcp" or "udp".
std::string GNSKT_ServiceName_Get(int port, const char* protocol);

struct Transfer {
  enum Outcome { kDone, kEndOfStream, kTimedOut, kFailed };
  Outcome outcome = kDone;
  size_t count = 0;
  int error = 0;  // the errno of kFailed
};

// Owns a descriptor. Never throws, since OpenSSL calls it.
class Socket {
 public:
  explicit Socket(int descriptor) : descriptor_(descriptor) {}
  // Without a descriptor, and with the reason in errno, when the system refuses.
  static Socket create(int family);
  Socket(Socket&& other) noexcept;
  ~Socket();

  explicit operator bool() const { return descriptor_ >= 0; }
  int descriptor() const { return descriptor_; }

  // At least one byte, when done.
  Transfer receive(std::span<char> target, Deadline deadline);
  // All of both, when done.
  Transfer send(std::string_view first, std::string_view second, Deadline deadline);
  // Waits for events of poll(2).
  Transfer waitFor(short events, Deadline deadline) const;

  // For any thread. From now on every read times out at once, and writes have a short time left in
  // which to say goodbye.
  void interrupt();

 private:
  Transfer waitForRoom(Deadline deadline);

  int descriptor_;
  std::atomic<bool> isInterrupted_ = false;
  Deadline lastWrite_ = Deadline::never();
};

}  // namespace net
