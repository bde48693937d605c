// The inside of a TlsContext, for the connections that are made from it.
#pragma once

#include <openssl/types.h>

#include <optional>
#include <set>

#include "admin/net/tls_context.h"
#include "admin/net/tls_names.h"

namespace net {

// Starts OpenSSL and makes sure that it has random numbers. May be repeated.
void initTlsLibrary();

struct TlsContext::State {
  TlsMode mode = TlsMode::kUnset;
  std::set<TlsVersionId> versions = {kTls12, kTls13};
  std::set<uint32_t> suites;  // none: OpenSSL's strong ones
  std::shared_ptr<const KeyManager> keys;
  std::shared_ptr<const TrustManager> trust;
  bool resumesSessions = true;
  std::shared_ptr<TlsSessionCache> cache;

  // From `init` on.
  bool isFrozen = false;
  std::shared_ptr<SSL_CTX> openSsl;  // null if that failed
  std::string hash;                  // equal for equal settings
};

}  // namespace net
