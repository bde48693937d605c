// TLS on one socket. OpenSSL's object serves one thread at a time, yet a sender and a receiver must
// not wait for each other. So its transfers never block: a thread tries one under the lock, and
// waits for the socket outside.
#pragma once

#include <openssl/ssl.h>

#include <atomic>
#include <functional>
#include <mutex>

#include "platform/deadline.h"
#include "sockcore/sockcore_impl.h"

namespace socktls {

// Lets `ssl` transfer through `sockets`, never waiting and never closing the socket.
bool attachSocketStream(SSL* ssl, SockcoreImpl& sockets, SOCKET socket);

class Connection {
 public:
  enum class Phase {
    kNew,  // before the handshake
    kOpen,
    kEndedByPeer,  // with its close notification
    kFailed,
    kReleased,  // the socket is plain again, but the peer's close notification is still to come
  };

  // Owns `ssl`. With null the connection has failed.
  Connection(SOCKET socket, SSL* ssl);

  Phase phase() const { return phase_; }
  // Null when TLS has ended.
  SSL* object() const { return phase_ <= Phase::kOpen ? ssl_.get() : nullptr; }
  // Whether `receive` would return without a byte from the socket.
  bool hasAnswer() const;

  // Whether a receive with these flags is to wait for bytes.
  bool mayWait(int flags) const;

  // `judge` sees the outcome and says whether data may flow.
  bool shakeHands(bool isServer, platform::Deadline deadline,
                  const std::function<bool(int result, int error)>& judge);
  // As SocketBase's.
  int send(const char* data, int length, int flags);
  int receive(char* buffer, int size, int flags);

  // Sends our close notification, unless it is out or the connection has failed. Then true if the
  // peer's is still to come.
  bool notifyClose(platform::Deadline deadline);
  void release() { phase_ = Phase::kReleased; }
  // After `release`: discards up to the peer's close notification. False, with the error set, when
  // the time is up first.
  bool skipPeersClose(platform::Deadline deadline);

 private:
  struct Attempt {
    int result, error;
    bool mustWait() const { return error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE; }
  };

  template <typename Call>
  Attempt attempt(Call call);
  bool waitAfter(Attempt attempt, platform::Deadline deadline) const;
  int refuse() const;
  int failWith(int error);

  const SOCKET socket_;
  const std::unique_ptr<SSL, void (*)(SSL*)> ssl_;
  std::mutex sending_;  // for a whole send; before `mutex_`
  std::mutex mutex_;
  std::atomic<Phase> phase_;
  std::atomic<bool> hasDecryptedBytes_ = false;
  bool isSkipping_ = false;  // the peer's last records have begun to arrive
};

}  // namespace socktls
