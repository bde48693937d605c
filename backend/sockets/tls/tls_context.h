// From the settings to an OpenSSL context, and the check of a server's certificate.
#pragma once

#include <openssl/ssl.h>

#include <memory>
#include <optional>
#include <string>

namespace socktls {

struct Settings {
  std::string authorities, chain, key;  // files in PEM
  std::optional<std::string> password;
};

using Context = std::shared_ptr<SSL_CTX>;

// Null after a failure, with its TLS code set; there is no code for a missing choice of protocol.
Context makeContext(const Settings& settings, bool isServer);

// In UTF-8 and whole, with any NUL bytes. Empty when there is none.
std::string commonNameOf(const X509* certificate);
// Whether the handshake has shown a server that is `host`, or that has our own name. Sets the code.
bool checkServer(const SSL* ssl, const std::string& host, const std::string& ownName);

}  // namespace socktls
