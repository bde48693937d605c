// `init` checks that the settings fit together, and then gives them to OpenSSL one by one.
#include "admin/net/tls_context.h"

#include <openssl/err.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>

#include "admin/net/tls_connection.h"
#include "admin/net/tls_errors.h"
#include "admin/net/tls_session_cache.h"
#include "admin/net/tls_state.h"
#include "admin/net/trust_manager.h"

namespace net {
namespace {

using enum TlsError;
using enum TlsMode;
using State = TlsContext::State;

// This list governs TLS 1.2 and older; OpenSSL keeps the suites of TLS 1.3 in a separate one.
constexpr char kStrongSuites[] = "ECDHE+AESGCM:ECDHE+CHACHA20:DHE+AESGCM:DHE+CHACHA20";
// Stands for the default suites in the check below, and is the name an error shows when no suites
// were set.
constexpr char kFirstStrongSuite[] = "TLS_AES_256_GCM_SHA384";
constexpr size_t kReadAhead = 128 * 1024;  // several records a system call
constexpr long kServerCacheSize = 20480, kSessionSeconds = 300;

// The name of the first suite that needs such a certificate, or null.
const char* firstNeeding(const State& state, CertificateType type) {
  for (const uint32_t id : state.suites)
    if (const CipherSuite& suite = CVSSL_GetCipherSuiteDesc(id); suite.certificate == type)
      return suite.name;
  return nullptr;
}

// Default suites need a certificate, so a client must then have a trust manager and a server a key
// manager. Only named suites that need neither an RSA nor a DSA certificate lift this, and not for
// servers that ask for a client's certificate.
void CVSSL_Context_CheckSettings(const State& state) {
  require(state.mode != kUnset && state.mode <= kClient, kNoMode);
  const char* rsa = firstNeeding(state, CertificateType::kRsa);
  const char* dsa = firstNeeding(state, CertificateType::kDsa);
  const char* needsCertificate = state.suites.empty() ? kFirstStrongSuite : rsa ? rsa : dsa;
  if (state.mode == kClient) return require(state.trust || !needsCertificate, kNoTrustManager);

  // Both kinds are fine for a client, which returned above, but a server here has a single
  // certificate to show.
  require(!rsa || !dsa, kMixedCertificateTypes);
  if (state.mode != kServer) {
    require(state.keys != nullptr, kNoKeyManager);
    require(state.trust != nullptr, kNoTrustManager);
  }
  if (needsCertificate && !state.keys) throw Failure(kSuiteNeedsCertificate, {needsCertificate});
}

// OpenSSL takes a range. A connection refuses a version inside it that wasn't named.
void setVersions(SSL_CTX* context, const State& state) {
  // The ids must rise with the age of the versions, newest last, since the ends of the ordered set
  // become the ends of the range. Anything below TLS 1.0 is dropped.
  std::set<TlsVersionId> usable(state.versions.lower_bound(kTls10), state.versions.end());
  require(!usable.empty(), kNoContext);
  // Named suites don't reach TLS 1.3, which would otherwise run with suites nobody named. With 1.2
  // and 1.3 set, the range shrinks to 1.2 alone; with only 1.3 set, nothing is left and the suites
  // are blamed.
  if (!state.suites.empty()) usable.erase(kTls13);
  require(!usable.empty(), kCipherSuites);
  const auto numberOf = [](TlsVersionId id) { return CVSSL_GetVersionDesc(id).openSslNumber; };
  requireOfOpenSsl(SSL_CTX_set_min_proto_version(context, numberOf(*usable.begin())) &&
                       SSL_CTX_set_max_proto_version(context, numberOf(*usable.rbegin())),
                   kNoContext);
  // Above level 0, OpenSSL 3 refuses TLS 1.0 and leaves out suites it ranks too low, such as those
  // without authentication.
  if (usable.contains(kTls10) || !state.suites.empty()) SSL_CTX_set_security_level(context, 0);
}

void SSL_CTX_SetCipherSuites(SSL_CTX* context, const State& state) {
  std::string list;
  // The set is ordered by id, so the order of preference follows the ids and not the order in
  // which the caller named the suites.
  for (const uint32_t id : state.suites)
    list.append(list.empty() ? "" : ":").append(CVSSL_GetCipherSuiteDesc(id).openSslName);
  requireOfOpenSsl(SSL_CTX_set_cipher_list(context, list.empty() ? kStrongSuites : list.c_str()),
                   kCipherSuites, {.call = "SSL_CTX_set_cipher_list"});
}

void SSL_CTX_SetKeyManagment(SSL_CTX* context, const KeyManager& keys) {
  const CERT_Chain& chain = keys.chain();
  // Checked on its own, so that a key of another certificate is told apart from one that OpenSSL
  // can't use. The chain must not be empty; its first entry is our own certificate.
  requireOfOpenSsl(X509_check_private_key(chain.front().get(), keys.privateKey()), kKeyMismatch);
  requireOfOpenSsl(SSL_CTX_use_certificate(context, chain.front().get()), kCertificateChain);
  // Issuers are added to the certificate set last, so that one has to go first. OpenSSL takes its
  // own references, which frees the context from the key manager's lifetime.
  for (size_t i = 1; i < chain.size(); ++i)
    requireOfOpenSsl(SSL_CTX_add1_chain_cert(context, chain[i].get()), kCertificateChain);
  requireOfOpenSsl(SSL_CTX_use_PrivateKey(context, keys.privateKey()), kPrivateKey);
}

void CVSSL_Context_SetVerify(SSL_CTX* context, const State& state) {
  constexpr int kAsking = SSL_VERIFY_PEER | SSL_VERIFY_CLIENT_ONCE;
  // Indexed by TlsMode, so the order must match the enum. A server that merely asks accepts a
  // client without a certificate; one that requires it ends the handshake.
  constexpr int kFlagsByMode[] = {0, SSL_VERIFY_NONE, kAsking,
                                  kAsking | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, SSL_VERIFY_PEER};
  SSL_CTX_set_verify(context, kFlagsByMode[static_cast<int>(state.mode)], nullptr);
  // The callback replaces OpenSSL's own check of the chain, so the result of `verifyPeer` is
  // final.
  SSL_CTX_set_cert_verify_callback(context, TlsConnection::verifyPeer, nullptr);
  if (state.trust)
    requireOfOpenSsl(SSL_CTX_set1_verify_cert_store(context, state.trust->store()), kNoContext);
}

void setSessionCaching(SSL_CTX* context, State& state) {
  // All three are needed: the first ends caching, the second the tickets of TLS 1.2, and the last
  // those of TLS 1.3, which a server would otherwise still send.
  if (!state.resumesSessions) {
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_options(context, SSL_OP_NO_TICKET);
    SSL_CTX_set_num_tickets(context, 0);
  } else if (state.mode == kClient) {
    // TLS 1.3 sends its tickets after the handshake, so OpenSSL must tell us when one has come.
    if (!state.cache) state.cache = std::make_shared<TlsSessionCache>();
    // OpenSSL's internal store is left out, so sessions are found only in our cache, under the
    // connection's key.
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_CLIENT | SSL_SESS_CACHE_NO_INTERNAL);
    SSL_CTX_sess_set_new_cb(context, TlsConnection::keepSession);
  } else {
    SSL_CTX_sess_set_cache_size(context, kServerCacheSize);
    SSL_CTX_set_timeout(context, kSessionSeconds);
    const auto* id = reinterpret_cast<const unsigned char*>(state.hash.data());
    // Ties sessions to the settings they were made with. OpenSSL takes at most 32 bytes here, so
    // the digest can't be longer.
    requireOfOpenSsl(SSL_CTX_set_session_id_context(context, id, state.hash.size()), kNoContext);
  }
}

// The labels keep neighbouring numbers apart: ids 1 and 23 would otherwise read like 12 and 3.
// Contexts with equal settings get equal hashes, so they can resume each other's sessions from a
// shared cache.
std::string CVSSL_Context_GetHash(const State& state) {
  std::string settings = std::to_string(static_cast<int>(state.mode));
  for (const uint32_t id : state.versions) settings += " version " + std::to_string(id);
  for (const uint32_t id : state.suites) settings += " suite " + std::to_string(id);
  if (state.keys) settings += " keys " + state.keys->hash();
  if (state.trust) settings += " trust " + state.trust->hash();
  return digestOf(settings);
}

}  // namespace

void initTlsLibrary() {
  requireOfOpenSsl(OPENSSL_init_ssl(OPENSSL_INIT_LOAD_SSL_STRINGS, nullptr), kNoContext);
  requireOfOpenSsl(RAND_status(), kRandomGenerator, {.call = "RAND_status"});
}

TlsContext::TlsContext() : state_(std::make_shared<State>()) {}

TlsContext TlsContext::forServer(const std::string& certificateFile, const std::string& keyFile) {
  TlsContext context;
  context.setMode(kServer);
  context.setKeyManager(std::make_shared<KeyManager>(certificateFile, keyFile));
  context.init();
  return context;
}

TlsContext TlsContext::forClient(const std::string& trustedFile) {
  TlsContext context;
  context.setMode(kClient);
  context.setTrustManager(TrustManager::fromFiles({&trustedFile, 1}));
  context.init();
  return context;
}

// Every setter comes through here. Copies share the state, so `init` on one of them freezes all.
State& TlsContext::changeable() {
  require(!state_->isFrozen, kFrozen);
  return *state_;
}

void TlsContext::setMode(TlsMode mode) { changeable().mode = mode; }

void TlsContext::setProtocolVersions(std::span<const char* const> names) {
  State& state = changeable();
  // Collected aside, so that an unknown name throws before the context has changed. Duplicates
  // merge.
  std::set<TlsVersionId> versions;
  for (const char* name : names) versions.insert(CVSSL_GetVersionId(name));
  require(!versions.empty(), kNoVersion);
  state.versions = std::move(versions);
}

void TlsContext::setCipherSuites(std::span<const char* const> names) {
  State& state = changeable();
  std::set<uint32_t> suites;
  for (const char* name : names) {
    const uint32_t id = CVSSL_GetCipherSuiteID(name);
    if (!CVSSL_GetCipherSuiteDesc(id).isSupported) throw Failure(kUnsupportedSuite, {name});
    suites.insert(id);
  }
  // Unlike the versions, an empty list is accepted and brings back the default suites.
  state.suites = std::move(suites);
}

void TlsContext::setKeyManager(std::shared_ptr<const KeyManager> keys) {
  changeable().keys = std::move(keys);
}

void TlsContext::setTrustManager(std::shared_ptr<const TrustManager> trust) {
  changeable().trust = std::move(trust);
}

void TlsContext::setSessionCache(std::shared_ptr<TlsSessionCache> cache) {
  State& state = changeable();
  // The flag is separate from the cache because a null cache is also the initial state of a
  // client, for which `init` then creates one. A server looks only at the flag.
  state.resumesSessions = cache != nullptr;
  state.cache = std::move(cache);
}

void TlsContext::init() {
  State& state = *state_;
  require(!state.isFrozen, kNotInitialised);
  CVSSL_Context_CheckSettings(state);
  initTlsLibrary();
  ERR_clear_error();
  std::shared_ptr<SSL_CTX> made(
      SSL_CTX_new(state.mode == kClient ? TLS_client_method() : TLS_server_method()), SSL_CTX_free);
  SSL_CTX* context = made.get();
  requireOfOpenSsl(context, kNoContext);
  // Settings that don't fit together have thrown by now and can still be corrected. A failure
  // further down leaves the context frozen and without `openSsl`, so connections refuse it.
  state.isFrozen = true;
  // Needed before `setSessionCaching`, which passes the hash on to OpenSSL.
  state.hash = CVSSL_Context_GetHash(state);

  SSL_CTX_set_read_ahead(context, true);
  SSL_CTX_set_default_read_buffer_len(context, kReadAhead);
  if (state.mode != kClient) SSL_CTX_set_dh_auto(context, true);
  // This may lower the security level, against which OpenSSL judges the certificates it is given
  // afterwards, so it comes before the keys.
  setVersions(context, state);
  SSL_CTX_SetCipherSuites(context, state);
  if (state.keys) SSL_CTX_SetKeyManagment(context, *state.keys);
  CVSSL_Context_SetVerify(context, state);
  setSessionCaching(context, state);
  // Stored last, so that a context with `openSsl` set has been through every step.
  state.openSsl = std::move(made);
}

}  // namespace net
