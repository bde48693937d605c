// TLS on a connected socket. OpenSSL reads and writes through our Socket, so a deadline holds for
// all that a call needs, and no write raises SIGPIPE. One thread at a time uses a connection.
// Failures are thrown, with a message of tls_errors.h as the newest, and end the connection.
#pragma once

#include <optional>

#include "admin/net/certificates.h"
#include "admin/net/failure.h"
#include "admin/net/sockets.h"
#include "admin/net/tls_context.h"

struct ssl_session_st;

namespace net {

struct TlsConnectionInfo {
  uint32_t cipherSuiteId = 0;  // 0 for one that settings cannot name, which has OpenSSL's name
  std::string cipherSuite;
  uint32_t versionId = 0;
  std::string version;
  CERT_Chain peerChain;  // empty when the peer showed none
  bool isResumed = false;
};

class TlsConnection {
 public:
  // A client's peer must have a certificate for `host`, a name or a numeric address.
  TlsConnection(TlsContext context, Socket& socket, const SocketAddress& peer, std::string host);
  TlsConnection(const TlsConnection&) = delete;

  // These two return false when the time ran out. Once the connection is established, a further
  // handshake renews its keys.
  bool handshake(Deadline deadline);
  bool send(std::string_view bytes, Deadline deadline);
  // The end of the stream is the peer's close notification. Never gives kFailed.
  Transfer receive(std::span<char> target, Deadline deadline);
  // Sends the close notification, if there is room for it.
  void close() noexcept;

  // After the handshake.
  TlsConnectionInfo info() const;

  // OpenSSL calls these two.
  static int verifyPeer(X509_STORE_CTX* check, void*) noexcept;
  static int keepSession(SSL* connection, ssl_session_st* session) noexcept;

 private:
  static BIO* newBio(TlsConnection* connection);
  int finishTransfer(BIO* bio, Transfer transfer, int direction, size_t* count);
  bool isClient() const;
  void begin(Deadline deadline);
  Transfer::Outcome checkResult(int result, Message otherwise);

  const TlsContext context_;
  Socket& socket_;
  const std::string host_;
  std::string sessionKey_;  // in the cache
  std::unique_ptr<SSL, void (*)(SSL*)> openSsl_;
  bool isClosed_ = false, hasFailed_ = false, hasReceived_ = false;
  // Of the running call.
  Deadline deadline_ = Deadline::never();
  Transfer lastTransfer_;
  Failure refusal_;  // of the peer's certificate
};

}  // namespace net
