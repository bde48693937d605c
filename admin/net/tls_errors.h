// The messages of the TLS layer, and OpenSSL's own errors as records.
#pragma once

#include "admin/net/failure.h"

namespace net {

enum class TlsError : uint32_t {
  kFrozen = 2,
  kUnknownVersionId = 3,
  kNoVersion = 4,
  kUnknownSuiteId = 5,
  kUnsupportedSuite = 6,
  kNoMode = 8,
  kMixedCertificateTypes = 12,
  kSuiteNeedsCertificate = 13,
  kNoTrustManager = 14,
  kNoKeyManager = 15,
  kNoContext = 16,
  kPrivateKey = 17,
  kCertificateChain = 18,
  kKeyMismatch = 19,
  kNoConnection = 20,
  kHandshake = 24,
  kSend = 26,
  kHandshakeWhileReceiving = 27,
  kReceive = 28,
  kNotInitialised = 29,
  kCipherSuites = 30,
  kRandomGenerator = 32,
  kClosed = 33,
  kUnexpectedEnd = 34,
  kSocket = 35,
  kUnknownSuite = 46,
  kUnknownVersion = 47,
};
constexpr uint32_t moduleOf(TlsError) { return svclayer::kTlsModule; }

// Empties this thread's queue of OpenSSL errors into records, the newest first.
Failure SSL_ConvertOpenSSLErrorStack(Failure failure = {});

// Throws OpenSSL's errors and then `otherwise`.
inline void requireOfOpenSsl(bool condition, Message otherwise, Details details = {},
                             const char* function = __builtin_FUNCTION()) {
  if (!condition) throw SSL_ConvertOpenSSLErrorStack().add(otherwise, std::move(details), function);
}

}  // namespace net
