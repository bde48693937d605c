// The settings from which TLS connections are made. A context is filled on one thread, checked and
// frozen by `init`, and then shared by any number of connections and threads. Copies are handles to
// the same context. Without further settings it speaks TLS 1.2 and 1.3, with OpenSSL's strong
// suites that authenticate the server. Failures are thrown as Failure.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace net {

class KeyManager;
class TlsSessionCache;
class TrustManager;

enum class TlsMode : uint32_t {
  kUnset,
  kServer,
  kServerAskingForCertificate,
  kServerRequiringCertificate,
  kClient,
};

class TlsContext {
 public:
  TlsContext();

  // Ready contexts for the usual cases, from PEM files. A certificate file may go on with the
  // certificate's issuers; the key must not have a pass phrase.
  static TlsContext forServer(const std::string& certificateFile, const std::string& keyFile);
  static TlsContext forClient(const std::string& trustedFile);

  // A setter that fails changes nothing. All fail after `init`.
  void setMode(TlsMode mode);
  // "TLS 1.0" lowers this context's security level.
  void setProtocolVersions(std::span<const char* const> names);
  // So do named suites, which also switch TLS 1.3 off.
  void setCipherSuites(std::span<const char* const> names);
  void setKeyManager(std::shared_ptr<const KeyManager> keys);
  void setTrustManager(std::shared_ptr<const TrustManager> trust);
  // For a client, in place of a cache of its own. Null switches resumption off, in any mode.
  void setSessionCache(std::shared_ptr<TlsSessionCache> cache);

  void init();

  struct State;  // see tls_state.h
  const State& state() const { return *state_; }

 private:
  State& changeable();

  std::shared_ptr<State> state_;
};

}  // namespace net
