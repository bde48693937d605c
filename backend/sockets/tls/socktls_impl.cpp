// The TLS implementation: its settings, its two contexts, and the table from socket to connection.
// A socket without an entry is plain.
#include <map>

#include "backend/sockets/tls/openssl_use.h"
#include "backend/sockets/tls/tls_connection.h"
#include "backend/sockets/tls/tls_context.h"
#include "backend/sockets/tls/tls_errors.h"
#include "socktls/socktls.h"

using namespace socktls;
using platform::Deadline;
using Phase = Connection::Phase;

namespace {

// A peer that is silent, or speaks something else, must not hold a server or a client for ever.
constexpr std::chrono::seconds kHandshakeLimit(15);

// What a handshake prints.
struct HandshakeLines {
  // The success text is a whole line, while the failure text is only its beginning: `shakeHands`
  // adds both codes, as in "SSL_connect failed retcode=-1 sslerrcode=1".
  const char *success, *failure;
};
constexpr HandshakeLines kAcceptLines{"SSL_accept success\n", "SSL_accept failed"};
constexpr HandshakeLines kSecureAcceptLines{"SSL_accept 2 success\n", "SSL_accept 2 failed"};
constexpr HandshakeLines kConnectLines{"SSL_connect success\n", "SSL_connect 2 failed"};
constexpr HandshakeLines kSecureConnectLines{"SSL_connect success\n", "SSL_connect failed"};

// The defaults suit `secureAccept` and `secureConnect`: no time limit, and a failure code of 0,
// which leaves the thread's TLS code as the handshake set it.
struct HandshakeOrder {
  bool isServer;
  HandshakeLines lines;
  const char* host = nullptr;
  int failureCode = 0;
  Deadline deadline = Deadline::never();
};

}  // namespace

// One lock guards the settings, contexts and table. It is recursive because `getSSL` holds it
// while `find`, `newObject` and `initContext` take it again. Connections are shared, so a thread
// can finish its call on one that another thread has just forgotten.
struct SocktlsImpl::State {
  using Lock = std::lock_guard<std::recursive_mutex>;

  std::shared_ptr<Connection> find(SOCKET socket) {
    const Lock lock(mutex);
    const auto found = connections.find(socket);
    return found == connections.end() ? nullptr : found->second;
  }

  void forget(SOCKET socket) {
    const Lock lock(mutex);
    connections.erase(socket);
  }

  // The first non-empty value stays; null and later values are ignored. The result is the thread's
  // last TLS code, so it does not tell whether the value was taken.
  int setOnce(std::string& setting, const char* value) {
    const Lock lock(mutex);
    if (value && setting.empty()) setting = value;
    return lastTlsCode();
  }

  const char* textOf(const std::string& setting) {
    const Lock lock(mutex);
    return setting.c_str();
  }

  // The context is made at the first need, and `isServer` is its index: 0 for the client's, 1 for
  // the server's. Null if there is no context.
  SSL* newObject(SocktlsImpl& tls, bool isServer) {
    const Lock lock(mutex);
    return tls.initContext(isServer) ? SSL_new(contexts[isServer].get()) : nullptr;
  }

  bool shakeHands(SocktlsImpl& tls, SOCKET socket, const HandshakeOrder& order);

  std::recursive_mutex mutex;
  Settings settings;
  std::string hostName;
  Context contexts[2];  // the client's and the server's
  std::map<SOCKET, std::shared_ptr<Connection>> connections;
};

// Finds or makes the connection under the table's lock, but shakes hands without it, so that a
// slow peer does not hold up the other sockets.
bool SocktlsImpl::State::shakeHands(SocktlsImpl& tls, SOCKET socket, const HandshakeOrder& order) {
  setTlsCode(0);
  // After `secureClose` the peer's close notification may still lie ahead in the stream, where the
  // new handshake would read it as its own first record. If the time runs out, the handshake is
  // tried all the same.
  if (const auto earlier = find(socket); earlier && earlier->phase() == Phase::kReleased)
    earlier->skipPeersClose(Deadline::in(kHandshakeLimit));

  std::unique_lock lock(mutex);
  if (!tls.getSSL(socket, order.isServer)) {
    // A failed connection takes the place in the table, since a socket without an entry would send
    // and receive in the clear. This also happens if the known connection has failed or was ended
    // by its peer, as `getSSL` then returns null.
    connections[socket] = std::make_shared<Connection>(socket, nullptr);
    // A server goes on with the empty connection: its handshake reports -1 without calling
    // OpenSSL, so the failure line is printed and the order's failure code set.
    if (!order.isServer) return false;  // with the code of the context
  }
  // Both copies are for the time after the unlocking: another thread may close the socket or
  // record another host name during the handshake.
  const std::shared_ptr<Connection> connection = connections[socket];
  const std::string ownName = hostName;
  lock.unlock();

  return connection->shakeHands(order.isServer, order.deadline, [&](int result, int error) {
    if (result != 1) {
      print(order.lines.failure + (" retcode=" + std::to_string(result)) +
            " sslerrcode=" + std::to_string(error) + "\n");
      // This replaces a more exact code, such as that of an unreadable key, with the general one
      // of `accept` or `connect`.
      if (order.failureCode) setTlsCode(order.failureCode);
      return false;
    }
    print(order.lines.success);
    // Only a client checks its peer. A refusal here returns false without touching the code that
    // `checkServer` has set. A null host becomes an empty one, which matches no name, so only the
    // own name can then be accepted.
    return order.isServer ||
           checkServer(connection->object(), order.host ? order.host : "", ownName);
  });
}

namespace {

// Keeps the reason of a failure over the close that follows it.
int closeAfterFailure(SocktlsImpl& tls, SOCKET socket) {
  const int code = lastTlsCode();
  tls.closesocket(socket);
  setTlsCode(code);
  return SOCKET_ERROR;
}

}  // namespace

// Never destroyed, since static objects and threads may have sockets until the process ends.
SocketBase* GetSocketBase() {
  static SocktlsImpl& implementation = *new SocktlsImpl;
  return &implementation;
}

// OpenSSL has to be initialized before its first other call, which would otherwise initialize it
// with its own exit handler.
SocktlsImpl::SocktlsImpl() : state_(std::make_unique<State>()) { initializeOpenssl(); }

SocktlsImpl::~SocktlsImpl() {
  const State::Lock lock(state_->mutex);
  if (auto& password = state_->settings.password)
    OPENSSL_cleanse(password->data(), password->size());
}

SOCKET SocktlsImpl::accept(SOCKET listener, sockaddr_storage* address, int* length) {
  setTlsCode(0);
  const SOCKET socket = plainAccept(listener, address, length);
  if (socket == INVALID_SOCKET) return socket;
  state_->forget(socket);  // of an earlier socket that was closed behind our back
  // The time starts after the wait for a peer, so it limits the handshake alone.
  const HandshakeOrder order{true, kAcceptLines, nullptr, kTlsAcceptFailed,
                             Deadline::in(kHandshakeLimit)};
  return state_->shakeHands(*this, socket, order) ? socket : closeAfterFailure(*this, socket);
}

int SocktlsImpl::connect(SOCKET socket, const sockaddr_storage* address, int length,
                         const char* host) {
  setTlsCode(0);
  // Any result but 0 goes straight back and no handshake is tried. Success with TLS is 1, not 0.
  if (const int result = plainConnect(socket, address, length)) return result;
  state_->forget(socket);
  const HandshakeOrder order{false, kConnectLines, host, kTlsConnectFailed,
                             Deadline::in(kHandshakeLimit)};
  return state_->shakeHands(*this, socket, order) ? 1 : closeAfterFailure(*this, socket);
}

// For a socket that is connected already. Unlike after `accept`, a failure leaves the socket open,
// but its failed entry refuses further transfers until it is released or closed.
bool SocktlsImpl::secureAccept(SOCKET socket) {
  return state_->shakeHands(*this, socket, {true, kSecureAcceptLines});
}

bool SocktlsImpl::secureConnect(SOCKET socket, const char* host) {
  return state_->shakeHands(*this, socket, {false, kSecureConnectLines, host});
}

bool SocktlsImpl::secureClose(SOCKET socket) { return releaseSSL(socket, true); }

int SocktlsImpl::closesocket(SOCKET socket) {
  if (const auto connection = state_->find(socket)) {
    const int earlierError = LastSocketError();
    // One attempt without waiting, so a full send buffer cannot delay the close. It may change the
    // last socket error, which is therefore put back.
    connection->notifyClose(Deadline::passed());
    FailSocketCall(earlierError);
    // This comes before the close, because the system may give the number to a new socket at once,
    // and that socket's entry would be erased instead.
    state_->forget(socket);
  }
  return plainClose(socket);
}

int SocktlsImpl::send(SOCKET socket, const char* data, int length, int flags) {
  setTlsCode(0);
  const auto connection = state_->find(socket);
  // A released connection sends in the clear again. A negative length must not reach
  // `Connection::send`, which goes on until the count of sent bytes equals the length.
  if (!connection || connection->phase() == Phase::kReleased || length < 0)
    return plainSend(socket, data, length, flags);
  return connection->send(data, length, flags);
}

int SocktlsImpl::recv(SOCKET socket, char* buffer, int size, int flags) {
  setTlsCode(0);
  if (const auto connection = state_->find(socket); connection && size >= 0) {
    if (connection->phase() != Phase::kReleased) return connection->receive(buffer, size, flags);
    // The socket is plain again, but the rest of the peer's TLS records must not reach the caller
    // as data. Once they are skipped, the entry goes and later calls are wholly plain.
    if (!connection->skipPeersClose(connection->mayWait(flags) ? Deadline::never()
                                                               : Deadline::passed()))
      return SOCKET_ERROR;
    state_->forget(socket);
  }
  return plainRecv(socket, buffer, size, flags);
}

// Bytes that OpenSSL has already decrypted are invisible to the system, which would wait although
// `recv` has an answer. Such sockets are found first and added to the system's result.
int SocktlsImpl::select(int count, SocketSet* read, SocketSet* write, SocketSet* except,
                        int milliseconds) {
  setTlsCode(0);
  SocketSet asked = read ? *read : SocketSet(), answering = asked;
  std::erase_if(answering.sockets, [&](SOCKET socket) {
    const auto connection = state_->find(socket);
    return !connection || !connection->hasAnswer();
  });
  if (answering.sockets.empty()) return plainSelect(count, read, write, except, milliseconds);

  // An answer is at hand, so the system is asked about the other sockets without waiting. `read`
  // is not null from here on, since `answering` came from it.
  const int ready = plainSelect(count, read, write, except, 0);
  if (ready < 0) return ready;
  std::erase_if(asked.sockets, [&](SOCKET socket) {
    return !read->Contains(socket) && !answering.Contains(socket);
  });
  // Counts only what the system did not report. With 5 and 7 asked, 5 answering and 7 readable,
  // `read` holds one socket and `asked` two, so 1 is added to 1 and the result is 2.
  const int added = asked.sockets.size() - read->sockets.size();
  *read = asked;
  return ready + added;
}

// The first password that is not null counts, even an empty one. It makes the server's context at
// once, so the three paths have to be set before. If that fails, the next server handshake tries
// again.
int SocktlsImpl::SetSSLPassword(const char* password) {
  const State::Lock lock(state_->mutex);
  if (password && !state_->settings.password) {
    state_->settings.password = password;
    initContext(true);
  }
  return lastTlsCode();
}

const char* SocktlsImpl::GetSSLPassword() {
  const State::Lock lock(state_->mutex);
  return state_->settings.password ? state_->settings.password->c_str() : "";
}

// The paths are read when a context is made. One that is set later has no effect on a context that
// exists.
int SocktlsImpl::SetSSLRootKeyPath(const char* path) {
  return state_->setOnce(state_->settings.authorities, path);
}
const char* SocktlsImpl::GetSSLRootKeyPath() {
  return state_->textOf(state_->settings.authorities);
}

int SocktlsImpl::SetSSLPublicKeyPath(const char* path) {
  return state_->setOnce(state_->settings.chain, path);
}
const char* SocktlsImpl::GetSSLPublicKeyPath() { return state_->textOf(state_->settings.chain); }

int SocktlsImpl::SetSSLPrivateKeyPath(const char* path) {
  return state_->setOnce(state_->settings.key, path);
}
const char* SocktlsImpl::GetSSLPrivateKeyPath() { return state_->textOf(state_->settings.key); }

// The plain calls name the base class, since an unqualified `accept` would come back to the one
// above and start a handshake.
SOCKET SocktlsImpl::plainAccept(SOCKET listener, sockaddr_storage* address, int* length) {
  return SockcoreImpl::accept(listener, address, length);
}

int SocktlsImpl::plainConnect(SOCKET socket, const sockaddr_storage* address, int length) {
  return SockcoreImpl::connect(socket, address, length, nullptr);
}

int SocktlsImpl::plainClose(SOCKET socket) { return SockcoreImpl::closesocket(socket); }

int SocktlsImpl::plainSend(SOCKET socket, const char* data, int length, int flags) {
  return SockcoreImpl::send(socket, data, length, flags);
}

int SocktlsImpl::plainRecv(SOCKET socket, char* buffer, int size, int flags) {
  return SockcoreImpl::recv(socket, buffer, size, flags);
}

int SocktlsImpl::plainSelect(int count, SocketSet* read, SocketSet* write, SocketSet* except,
                             int milliseconds) {
  return SockcoreImpl::select(count, read, write, except, milliseconds);
}

bool SocktlsImpl::initContext(bool isServer) {
  const State::Lock lock(state_->mutex);
  const OpensslUse use;
  if (!use) return false;
  Context& context = state_->contexts[isServer];
  // A failure leaves the context null, so the next call tries again with the settings of that
  // time.
  if (!context) context = makeContext(state_->settings, isServer);
  return context != nullptr;
}

SSL* SocktlsImpl::findSSL(SOCKET socket) {
  const auto connection = state_->find(socket);
  return connection ? connection->object() : nullptr;
}

// Looks up and inserts under one lock, so two threads cannot make two connections for one socket.
// Only a missing or released connection is replaced; for a failed or ended one the result is null.
SSL* SocktlsImpl::getSSL(SOCKET socket, bool isServer) {
  const State::Lock lock(state_->mutex);
  if (const auto known = state_->find(socket); known && known->phase() != Phase::kReleased)
    return known->object();
  SSL* const ssl = newSSLBySocketStream(socket, isServer);
  if (!ssl) return nullptr;
  state_->connections[socket] = std::make_shared<Connection>(socket, ssl);
  // This comes before the handshake, as `shakeHands` copies the name right after this call and
  // compares the peer's with it.
  if (!isServer && state_->settings.password) recordHostCN(ssl);
  return ssl;
}

// Makes no entry in the table, so the caller owns the result. `use` needs no test: `newObject`
// returns null once OpenSSL has ended, and `SSL_free` ignores null.
SSL* SocktlsImpl::newSSLByDescriptor(SOCKET socket, bool isServer) {
  const OpensslUse use;
  SSL* const ssl = state_->newObject(*this, isServer);
  if (ssl && SSL_set_fd(ssl, socket) == 1) return ssl;
  SSL_free(ssl);
  return nullptr;
}

SSL* SocktlsImpl::newSSLBySocketStream(SOCKET socket, bool isServer) {
  const OpensslUse use;
  SSL* const ssl = state_->newObject(*this, isServer);
  if (ssl && attachSocketStream(ssl, *this, socket)) return ssl;
  SSL_free(ssl);
  return nullptr;
}

bool SocktlsImpl::releaseSSL(SOCKET socket, bool shouldNotify) {
  const auto connection = state_->find(socket);
  if (!connection || connection->phase() == Phase::kReleased) return false;
  // While the peer's notification is to come, the entry stays so that `recv` can skip it.
  // Otherwise the socket is plain at once.
  if (shouldNotify && connection->notifyClose(Deadline::in(kHandshakeLimit)))
    connection->release();
  else
    state_->forget(socket);
  return true;
}

bool SocktlsImpl::shutdownSSL(SOCKET socket) {
  const auto connection = state_->find(socket);
  if (!connection || !connection->object()) return false;
  connection->notifyClose(Deadline::never());
  char discarded[1024];
  // Reads and discards until the peer's notification or a failure changes the phase. `select` may
  // wait 2147483647 ms, about 24 days, and the loop then asks again. The receive does not wait, in
  // case the readable bytes are no whole record.
  while (connection->phase() == Phase::kOpen) {
    SocketSet readable{{socket}};
    if (select(0, &readable, nullptr, nullptr, INT_MAX) < 0) return false;
    recv(socket, discarded, sizeof discarded, MSG_DONTWAIT);
  }
  // After a failure the entry stays, and keeps the socket silent.
  return connection->phase() == Phase::kEndedByPeer && releaseSSL(socket, false);
}

void SocktlsImpl::printSSLError(SSL* ssl, int result) {
  if (ssl)
    printErrorName(SSL_get_error(ssl, result), true);
  else
    print("NO SSL AVAILABLE\n");
}

void SocktlsImpl::printErrorQueue() { print(takeErrorQueue()); }

void SocktlsImpl::printErrorName(int code, bool withLineFeed) {
  print(errorName(code) + (withLineFeed ? "\n" : ""));
}

// Zero is kept for the peer's close notification alone. A zero from a broken connection becomes
// -1.
int SocktlsImpl::checkResult(SSL* ssl, int result) {
  if (!ssl) return -1;
  if (result > 0) return result;
  return result == 0 && SSL_get_error(ssl, result) == SSL_ERROR_ZERO_RETURN ? 0 : -1;
}

void SocktlsImpl::recordHostCN(SSL* ssl) {
  const OpensslUse use;
  const bool isResolved = use && ssl && SSL_get_verify_result(ssl) == X509_V_OK;
  // This is our own certificate, not the peer's. Before a handshake the verification result is
  // still `X509_V_OK`.
  const std::string name = isResolved ? commonNameOf(SSL_get_certificate(ssl)) : "";
  print(isResolved ? "host CN is " + name + "\n" : "host CN is not resolved\n");
  const State::Lock lock(state_->mutex);
  if (state_->hostName != name) state_->hostName = name;  // another thread may be reading it
}

const char* SocktlsImpl::GetHostCN() { return state_->textOf(state_->hostName); }
