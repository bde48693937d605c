// The handshake, transfers and end of one TLS connection.
#include "backend/sockets/tls/tls_connection.h"

#include <fcntl.h>
#include <openssl/err.h>
#include <poll.h>

#include "backend/sockets/tls/openssl_use.h"
#include "backend/sockets/tls/tls_errors.h"
#include "sockcore/socket_errors.h"

namespace socktls {
namespace {

using platform::Deadline;

// OpenSSL's own socket stream would raise SIGPIPE, and block.
struct SocketStream {
  SockcoreImpl& sockets;
  SOCKET socket;
};

SocketStream& streamOf(BIO* bio) { return *static_cast<SocketStream*>(BIO_get_data(bio)); }

// The flags make `SSL_get_error` report a wish to wait instead of a failed call. Old ones are
// cleared first, or a real error after a wait would look like another wait.
int noteRetry(BIO* bio, int count, int direction) {
  BIO_clear_retry_flags(bio);
  if (count < 0 && LastSocketError() == WSAEWOULDBLOCK)
    BIO_set_flags(bio, BIO_FLAGS_SHOULD_RETRY | direction);
  return count;
}

BIO_METHOD* makeStreamMethod() {
  BIO_METHOD* const method = BIO_meth_new(BIO_TYPE_SOURCE_SINK, "socket stream");
  if (!method) return nullptr;
  BIO_meth_set_write(method, [](BIO* bio, const char* data, int length) {
    const auto& [sockets, socket] = streamOf(bio);
    // The base class is named because `sockets` may be the TLS implementation, whose own `send`
    // would find this connection and lock it again.
    return noteRetry(bio, sockets.SockcoreImpl::send(socket, data, length, MSG_DONTWAIT),
                     BIO_FLAGS_WRITE);
  });
  BIO_meth_set_read(method, [](BIO* bio, char* buffer, int size) {
    const auto& [sockets, socket] = streamOf(bio);
    return noteRetry(bio, sockets.SockcoreImpl::recv(socket, buffer, size, MSG_DONTWAIT),
                     BIO_FLAGS_READ);
  });
  // A handshake flushes its stream and fails if that is refused. Nothing is buffered here, so 1 is
  // the whole answer; other commands get 0.
  BIO_meth_set_ctrl(
      method, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
  BIO_meth_set_destroy(method, [](BIO* bio) {
    delete static_cast<SocketStream*>(BIO_get_data(bio));
    return 1;
  });
  return method;
}

// Never freed, since a connection may outlast the static objects.
BIO_METHOD* streamMethod() {
  static BIO_METHOD* const method = makeStreamMethod();
  return method;
}

void reportFailedWrite(int error) {
  if (error != SSL_ERROR_ZERO_RETURN && error != SSL_ERROR_SYSCALL)
    return print("SSL write problem " + errorName(error) + "\n" + takeErrorQueue());
  const std::string how = error == SSL_ERROR_SYSCALL ? "I/O error occurred." : "Closed cleanly.";
  print("SSL Error: Premature close. " + how + "\nSSL write problem\n" + takeErrorQueue(), stderr);
}

// An I/O error prints nothing; the caller learns of it from the socket error.
void reportFailedRead(int error) {
  const std::string queue = takeErrorQueue();
  if (error == SSL_ERROR_SSL)
    print("SSL Error: SSL_read:uninitialized.\n", stderr);
  else if (error != SSL_ERROR_SYSCALL)
    print("SSL read problem " + errorName(error) + "\n" + queue);
}

}  // namespace

bool attachSocketStream(SSL* ssl, SockcoreImpl& sockets, SOCKET socket) {
  BIO* const bio = streamMethod() ? BIO_new(streamMethod()) : nullptr;
  if (!bio) return false;
  // From here on `ssl` owns the stream, with one reference for both directions. Until
  // `BIO_set_init`, reads and writes on it are refused.
  SSL_set_bio(ssl, bio, bio);
  BIO_set_data(bio, new SocketStream{sockets, socket});
  BIO_set_init(bio, 1);
  return true;
}

Connection::Connection(SOCKET socket, SSL* ssl)
    : socket_(socket),
      ssl_(ssl, releaseObject<SSL, SSL_free>),
      phase_(ssl ? Phase::kNew : Phase::kFailed) {}

bool Connection::hasAnswer() const {
  // Read once, as another thread may change it between the comparisons.
  const Phase phase = phase_;
  return phase == Phase::kEndedByPeer || phase == Phase::kFailed ||
         (phase == Phase::kOpen && hasDecryptedBytes_);
}

// Needs `mutex_`.
template <typename Call>
Connection::Attempt Connection::attempt(Call call) {
  const OpensslUse use;
  if (!use) return {-1, SSL_ERROR_SSL};
  ERR_clear_error();
  const int result = call(ssl_.get());
  hasDecryptedBytes_.store(SSL_pending(ssl_.get()) > 0, std::memory_order_relaxed);
  return {result, result > 0 ? SSL_ERROR_NONE : SSL_get_error(ssl_.get(), result)};
}

// Whether another attempt is worth making.
bool Connection::waitAfter(Attempt attempt, Deadline deadline) const {
  if (!attempt.mustWait() || deadline.hasPassed()) return false;
  // The direction comes from OpenSSL, not from the transfer: a read may have to wait until the
  // socket can be written. The result of `poll` does not matter, since the next attempt finds out,
  // and so one more is made after the time is up.
  pollfd wanted{socket_, short(attempt.error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT)};
  poll(&wanted, 1, deadline.milliseconds());
  return true;
}

bool Connection::mayWait(int flags) const {
  return !(flags & MSG_DONTWAIT) && !(fcntl(socket_, F_GETFL) & O_NONBLOCK);
}

int Connection::refuse() const {
  return FailSocketCall(phase_ == Phase::kNew      ? WSAENOTCONN
                        : phase_ == Phase::kFailed ? WSAECONNABORTED
                                                   : WSAESHUTDOWN);
}

// OpenSSL's object cannot be used again after such an error, so the phase never lets another
// transfer reach it.
int Connection::failWith(int error) {
  phase_ = Phase::kFailed;
  return FailSocketCall(error == SSL_ERROR_SYSCALL ? WSAECONNRESET : WSAECONNABORTED);
}

bool Connection::shakeHands(bool isServer, Deadline deadline,
                            const std::function<bool(int result, int error)>& judge) {
  // Held through the waits and the judgement too, so a transfer from another thread sees the final
  // phase.
  const std::lock_guard lock(mutex_);
  Attempt last{-1, SSL_ERROR_SSL};
  if (object()) {
    do last = attempt(isServer ? SSL_accept : SSL_connect);
    while (waitAfter(last, deadline));
  }
  takeErrorQueue();
  FailSocketCall(lastTlsCode());  // the waits were no errors
  const OpensslUse use;
  // If OpenSSL has ended during the handshake, even a success is judged as -1, and the certificate
  // is not looked at.
  const bool isOpen = judge(use ? last.result : -1, last.error);
  phase_ = isOpen ? Phase::kOpen : Phase::kFailed;
  return isOpen;
}

// `sending_` keeps whole messages apart, while `mutex_` is free during waits so that a receiver
// can go on. A write takes one record of at most 16384 bytes: for 40000 bytes, `sent` becomes
// 16384, 32768 and 40000.
int Connection::send(const char* data, int length, int flags) {
  const std::lock_guard sending(sending_);
  for (int sent = 0;;) {
    std::unique_lock lock(mutex_);
    // Looked at again in each round, since a receiver may have ended the connection during the
    // wait.
    if (phase_ != Phase::kOpen) return refuse();
    if (sent == length) return length;
    const Attempt last =
        attempt([&](SSL* ssl) { return SSL_write(ssl, data + sent, length - sent); });
    if (last.result > 0) {
      sent += last.result;
    } else if (!last.mustWait()) {
      reportFailedWrite(last.error);
      return failWith(last.error);
    } else if (flags & MSG_DONTWAIT) {
      // Bytes that are out are reported as a short count; the error is only for none at all.
      return sent > 0 ? sent : FailSocketCall(WSAEWOULDBLOCK);
    } else {
      lock.unlock();
      waitAfter(last, Deadline::never());
    }
  }
}

int Connection::receive(char* buffer, int size, int flags) {
  const auto read = flags & MSG_PEEK ? SSL_peek : SSL_read;
  for (;;) {
    std::unique_lock lock(mutex_);
    if (phase_ == Phase::kEndedByPeer) return 0;
    if (phase_ != Phase::kOpen) return refuse();
    // OpenSSL is not asked for zero bytes, as its result of 0 would not be a success.
    if (size == 0) return 0;
    const Attempt last = attempt([&](SSL* ssl) { return read(ssl, buffer, size); });
    if (last.result > 0) return last.result;
    if (last.error == SSL_ERROR_ZERO_RETURN) {
      phase_ = Phase::kEndedByPeer;
      // Answers with our own notification, in one attempt. The end is reported whether or not it
      // gets out.
      attempt(SSL_shutdown);
      return 0;
    }
    if (!last.mustWait()) {
      reportFailedRead(last.error);
      return failWith(last.error);
    }
    lock.unlock();
    if (!mayWait(flags)) return FailSocketCall(WSAEWOULDBLOCK);
    waitAfter(last, Deadline::never());
  }
}

bool Connection::notifyClose(Deadline deadline) {
  const std::lock_guard lock(mutex_);
  if (phase_ != Phase::kOpen) return false;
  // A second `SSL_shutdown` would begin to read the peer's notification, which is left to
  // `receive` or `skipPeersClose`.
  if (!(SSL_get_shutdown(ssl_.get()) & SSL_SENT_SHUTDOWN)) {
    Attempt last;
    do last = attempt(SSL_shutdown);
    while (last.result < 0 && last.error == SSL_ERROR_WANT_WRITE && waitAfter(last, deadline));
    takeErrorQueue();
  }
  return true;
}

// A peer may also go on in the clear without a notification. Its first byte tells.
bool Connection::skipPeersClose(Deadline deadline) {
  Attempt last;
  do {
    const std::lock_guard lock(mutex_);
    char bytes[1024];
    if (!isSkipping_) {
      // Peeking leaves the byte in place, so that plain data stays whole for the plain receive. At
      // the end of the stream the count is 0, and nothing is left to skip.
      const int count = ::recv(socket_, bytes, 1, MSG_PEEK | MSG_DONTWAIT);
      last = {0, count < 0 && errno == EAGAIN ? SSL_ERROR_WANT_READ : SSL_ERROR_NONE};
      // TLS records of these kinds begin with 21 or 23, whereas a plain "G" is 71 and ends the
      // skipping. The answer is kept for later calls, because OpenSSL may by then have taken the
      // first byte of a record that is still incomplete.
      isSkipping_ =
          count > 0 && (bytes[0] == SSL3_RT_ALERT || bytes[0] == SSL3_RT_APPLICATION_DATA);
    }
    if (isSkipping_) last = attempt([&](SSL* ssl) { return SSL_read(ssl, bytes, sizeof bytes); });
  } while (last.result > 0 || waitAfter(last, deadline));
  // Still wanting to wait means that the deadline ended the loop.
  if (last.mustWait()) FailSocketCall(WSAEWOULDBLOCK);
  return !last.mustWait();
}

}  // namespace socktls
