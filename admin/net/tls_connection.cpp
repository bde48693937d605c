// A transfer that runs out of time looks to OpenSSL like one that would block, so the connection
// stays usable: polling for input is a read with a deadline that has passed.
#include "admin/net/tls_connection.h"

#include <arpa/inet.h>
#include <openssl/err.h>
#include <openssl/ssl.h>

#include <utility>

#include "admin/net/tls_errors.h"
#include "admin/net/tls_session_cache.h"
#include "admin/net/tls_state.h"
#include "admin/net/trust_manager.h"

namespace net {
namespace {

using enum TlsError;

// Both lookups return the `this` that the constructor stored with OpenSSL. A connection can be
// neither copied nor moved, so the pointer holds as long as the object lives.
TlsConnection& connectionOf(BIO* bio) { return *static_cast<TlsConnection*>(BIO_get_data(bio)); }
TlsConnection& connectionOf(SSL* ssl) {
  return *static_cast<TlsConnection*>(SSL_get_app_data(ssl));
}

bool isNumeric(const std::string& host) {
  in_addr address;
  return host.find(':') != host.npos || inet_pton(AF_INET, host.c_str(), &address) == 1;
}

}  // namespace

BIO* TlsConnection::newBio(TlsConnection* connection) {
  // The method table is made once, on first use, and shared by all connections. Its callbacks
  // capture nothing and find their connection, with the deadline of the running call, through the
  // BIO's data.
  static const BIO_METHOD* const kMethod = [] {
    BIO_METHOD* method = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "socket");
    if (!method) throw std::bad_alloc();
    BIO_meth_set_read_ex(method, [](BIO* bio, char* target, size_t size, size_t* count) {
      TlsConnection& self = connectionOf(bio);
      return self.finishTransfer(bio, self.socket_.receive({target, size}, self.deadline_),
                                 BIO_FLAGS_READ, count);
    });
    BIO_meth_set_write_ex(method, [](BIO* bio, const char* bytes, size_t size, size_t* count) {
      TlsConnection& self = connectionOf(bio);
      return self.finishTransfer(bio, self.socket_.send({bytes, size}, {}, self.deadline_),
                                 BIO_FLAGS_WRITE, count);
    });
    // OpenSSL flushes during a handshake and gives up if that fails. Writes go straight to the
    // socket, so there is nothing to do but report success; every other order gets 0.
    BIO_meth_set_ctrl(method,
                      [](BIO*, int order, long, void*) -> long { return order == BIO_CTRL_FLUSH; });
    return method;
  }();
  BIO* bio = BIO_new(kMethod);
  requireOfOpenSsl(bio, kNoConnection);
  BIO_set_data(bio, connection);
  BIO_set_init(bio, true);
  return bio;
}

// OpenSSL learns only success, failure or "try again", so the full outcome is kept for
// `checkResult`. The old flags are cleared first, or an earlier timeout would make a later failure
// look like one that can be repeated.
int TlsConnection::finishTransfer(BIO* bio, Transfer transfer, int direction, size_t* count) {
  lastTransfer_ = transfer;
  *count = transfer.count;
  BIO_clear_retry_flags(bio);
  if (transfer.outcome == Transfer::kTimedOut)
    BIO_set_flags(bio, direction | BIO_FLAGS_SHOULD_RETRY);
  return transfer.outcome == Transfer::kDone;
}

TlsConnection::TlsConnection(TlsContext context, Socket& socket, const SocketAddress& peer,
                             std::string host)
    : context_(std::move(context)),
      socket_(socket),
      host_(std::move(host)),
      openSsl_(nullptr, SSL_free) {
  const TlsContext::State& state = context_.state();
  require(state.openSsl != nullptr, kNotInitialised);
  openSsl_.reset(SSL_new(state.openSsl.get()));
  SSL* ssl = openSsl_.get();
  // The pointer must be in place before the handshake, since the callbacks for certificates and
  // sessions start from it.
  requireOfOpenSsl(ssl && SSL_set_app_data(ssl, this), kNoConnection);
  BIO* bio = newBio(this);
  // Given the same BIO for both directions, OpenSSL takes over the one reference, and SSL_free
  // releases it.
  SSL_set_bio(ssl, bio, bio);
  if (!isClient()) {
    SSL_set_accept_state(ssl);
    return;
  }
  require(!host_.empty(), kNoConnection);
  SSL_set_connect_state(ssl);
  if (!isNumeric(host_))
    requireOfOpenSsl(SSL_set_tlsext_host_name(ssl, host_.c_str()), kNoConnection);
  // A resumed session skips the check of the peer's certificate. The key therefore joins the
  // settings, the peer's address and the host, so that a session is offered only where all three
  // are the same. The offer has to precede the handshake, whose first message carries it.
  sessionKey_ = state.hash + digestOf(peer.binary()) + host_;
  if (state.cache) state.cache->offer(sessionKey_, ssl);
}

bool TlsConnection::isClient() const { return context_.state().mode == TlsMode::kClient; }

// No exception may pass through OpenSSL's C code. A refusal is parked in `refusal_`, false ends
// the handshake, and `checkResult` throws with the parked reason.
int TlsConnection::verifyPeer(X509_STORE_CTX* check, void*) noexcept {
  TlsConnection& self = connectionOf(
      static_cast<SSL*>(X509_STORE_CTX_get_ex_data(check, SSL_get_ex_data_X509_STORE_CTX_idx())));
  try {
    const auto& trust = self.context_.state().trust;
    require(trust != nullptr, kNoTrustManager);
    trust->verify(check, self.host_);
    return true;
  } catch (Failure& failure) {
    self.refusal_ = std::move(failure);
  } catch (const std::bad_alloc&) {
    X509_STORE_CTX_set_error(check, X509_V_ERR_OUT_OF_MEM);
  }
  return false;
}

// The return value tells OpenSSL that its reference was not taken over, so it releases that
// itself. The cache is there whenever this runs, because the context creates it before registering
// the callback. With TLS 1.3 the call can come during a `receive`.
int TlsConnection::keepSession(SSL* connection, SSL_SESSION* session) noexcept {
  constexpr int kReferenceNotTaken = 0;
  const TlsConnection& self = connectionOf(connection);
  try {
    self.context_.state().cache->add(self.sessionKey_, session);
  } catch (const std::bad_alloc&) {
    // The next handshake is a full one.
  }
  return kReferenceNotTaken;
}

// SSL_get_error looks at the thread's error queue. An error left by some other call would turn a
// mere timeout into a failure, so each operation starts with an empty queue.
void TlsConnection::begin(Deadline deadline) {
  require(!isClosed_ && !hasFailed_, kClosed);
  ERR_clear_error();
  deadline_ = deadline;
  lastTransfer_ = {};
}

Transfer::Outcome TlsConnection::checkResult(int result, Message otherwise) {
  if (result > 0) return Transfer::kDone;
  switch (SSL_get_error(openSsl_.get(), result)) {
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE: return Transfer::kTimedOut;
    case SSL_ERROR_ZERO_RETURN: return Transfer::kEndOfStream;
  }
  // Set before the throws below, so that `begin` rejects further calls and `close` no longer
  // writes.
  hasFailed_ = true;
  // With an empty queue OpenSSL has no complaint of its own, and the socket's last outcome tells
  // the cause. Otherwise its errors are converted, together with the refusal if `verifyPeer` left
  // one.
  if (ERR_peek_error() == 0 && lastTransfer_.outcome == Transfer::kEndOfStream)
    throw Failure(kUnexpectedEnd);
  if (ERR_peek_error() == 0 && lastTransfer_.outcome == Transfer::kFailed)
    throw systemFailure("socket", lastTransfer_.error).add(kSocket);
  throw SSL_ConvertOpenSSLErrorStack(std::exchange(refusal_, {})).add(otherwise);
}

bool TlsConnection::handshake(Deadline deadline) {
  SSL* ssl = openSsl_.get();
  begin(deadline);
  // TLS 1.3 has no renegotiation, so a key update that asks the peer for the same takes its place.
  // A first handshake that ran out of time isn't finished yet, so calling again just continues it.
  if (SSL_is_init_finished(ssl))
    requireOfOpenSsl(SSL_version(ssl) == TLS1_3_VERSION
                         ? SSL_key_update(ssl, SSL_KEY_UPDATE_REQUESTED)
                         : SSL_renegotiate(ssl),
                     kHandshake);
  const Transfer::Outcome outcome = checkResult(SSL_do_handshake(ssl), kHandshake);
  if (outcome == Transfer::kTimedOut) return false;
  // OpenSSL knows only a range of versions. If TLS 1.0 and 1.2 were named, it would also agree on
  // 1.1, which is turned down here.
  hasFailed_ = outcome != Transfer::kDone ||
               !context_.state().versions.contains(CVSSL_Connection_GetVersionId(SSL_version(ssl)));
  require(!hasFailed_, kHandshake);
  return true;
}

bool TlsConnection::send(std::string_view bytes, Deadline deadline) {
  if (bytes.empty()) return true;
  begin(deadline);
  size_t count;
  const Transfer::Outcome outcome =
      checkResult(SSL_write_ex(openSsl_.get(), bytes.data(), bytes.size(), &count), kSend);
  require(outcome != Transfer::kEndOfStream, kClosed);
  return outcome == Transfer::kDone;
}

Transfer TlsConnection::receive(std::span<char> target, Deadline deadline) {
  begin(deadline);
  // In TLS 1.3 a client hears that its certificate was refused only at its first read.
  const TlsError otherwise = hasReceived_ ? kReceive : kHandshakeWhileReceiving;
  size_t count = 0;
  const Transfer::Outcome outcome =
      checkResult(SSL_read_ex(openSsl_.get(), target.data(), target.size(), &count), otherwise);
  hasReceived_ |= count > 0;
  // The peer's close notification is answered with ours. The connection is closed from then on,
  // and a further `receive` throws kClosed.
  if (outcome == Transfer::kEndOfStream) close();
  return {outcome, count};
}

void TlsConnection::close() noexcept {
  // The exchange comes first, so the connection counts as closed even when it had failed. After a
  // failure OpenSSL must not be asked to shut down.
  if (std::exchange(isClosed_, true) || hasFailed_) return;
  // A deadline that has passed allows an attempt but no waiting. The peer's answer isn't awaited,
  // and errors are dropped.
  deadline_ = Deadline::passed();
  SSL_shutdown(openSsl_.get());
  ERR_clear_error();
}

TlsConnectionInfo TlsConnection::info() const {
  const SSL* ssl = openSsl_.get();
  const char* openSslName = SSL_get_cipher_name(ssl);
  const uint32_t suite = CVSSL_Connection_GetCipherSuiteId(openSslName);
  const TlsVersionId version = CVSSL_Connection_GetVersionId(SSL_version(ssl));
  CERT_Chain chain = CERT_Chain_FromStack(SSL_get_peer_cert_chain(ssl));
  // A server's list lacks the client's own certificate.
  if (X509* own = isClient() ? nullptr : SSL_get1_peer_certificate(ssl))
    chain.insert(chain.begin(), Certificate(own, X509_free));
  return {suite,
          suite ? CVSSL_GetCipherSuiteDesc(suite).name : openSslName,
          version,
          CVSSL_GetVersionDesc(version).name,
          std::move(chain),
          SSL_session_reused(ssl) == 1};
}

}  // namespace net
