// Whom we trust. Every certificate that a trust manager holds is an anchor, whether it is a root,
// an intermediate or a server's own; OpenSSL checks the way from a peer's certificate to one of
// them: signatures, dates, the right to sign, the purpose and the host name. Threads may share a
// manager. Failures are thrown.
#pragma once

#include <span>

#include "admin/net/certificates.h"

namespace net {

class TrustManager {
 public:
  // Every certificate of these PEM files.
  static std::shared_ptr<const TrustManager> fromFiles(std::span<const std::string> paths);
  // The machine's, which SSL_CERT_FILE and SSL_CERT_DIR can replace.
  static std::shared_ptr<const TrustManager> ofMachine();
  // The files that the section [Certificates] of an INI file names, one a key and relative to it.
  // When there is no such file, the machine's.
  static std::shared_ptr<const TrustManager> fromList(const std::string& path);

  // Verifies the chain that OpenSSL has set up in `check`. A refusal's first record says why, for
  // the user.
  void verify(X509_STORE_CTX* check, const std::string& host) const;

  X509_STORE* store() const { return store_.get(); }
  const std::string& hash() const { return hash_; }

 private:
  explicit TrustManager(const CERT_Chain& anchors);
  bool holdsNamesake(const X509* certificate) const;

  std::shared_ptr<X509_STORE> store_;
  CERT_Chain anchors_;
  std::string hash_;
};

}  // namespace net
