// TLS codes and texts.
#include "backend/sockets/tls/tls_errors.h"

#include <openssl/err.h>

#include "backend/sockets/tls/openssl_use.h"
#include "sockcore/socket_errors.h"

namespace socktls {
namespace {

// Keeps each thread's last TLS code and turns codes and OpenSSL's error queue into text. The code
// is thread-local, so a failure in one thread does not overwrite another's, and setTlsCode passes
// it on to the socket errors as well.
thread_local int tlsCode = 0;

}  // namespace

int lastTlsCode() { return tlsCode; }

void setTlsCode(int code) {
  tlsCode = code;
  FailSocketCall(code);
}

void print(const std::string& text, FILE* stream) {
  std::fputs(text.c_str(), stream);
  std::fflush(stream);
}

std::string takeErrorQueue() {
  std::string texts;
  const OpensslUse use;
  if (!use) return texts;
  while (const unsigned long error = ERR_get_error()) {
    char text[256];
    ERR_error_string_n(error, text, sizeof text);
    texts.append(text).append("\n");
  }
  return texts;
}

std::string errorName(int code) {
  constexpr const char* kNames[] = {
      "NONE",    "SSL",         "WANT_READ",    "WANT_WRITE", "WANT_X509_LOOKUP",
      "SYSCALL", "ZERO_RETURN", "WANT_CONNECT", "WANT_ACCEPT"};
  // The table is indexed by the code itself, so 2 gives SSL_ERROR_WANT_READ and 9 is already past
  // its end.
  if (code < 0 || code >= std::ssize(kNames)) return "UNKNOWN SSL ERROR";
  return std::string("SSL_ERROR_") + kNames[code];
}

}  // namespace socktls
