// The cipher suites and protocol versions that settings can name, by id. Names are matched without
// regard to case; what is unknown is thrown as a Failure.
#pragma once

#include <cstdint>
#include <string_view>

namespace net {

enum class CertificateType { kNone, kRsa, kDsa, kUndefined };

struct CipherSuite {
  const char* name;
  const char* openSslName;
  CertificateType certificate;
  bool isSupported;  // by us; today's OpenSSL has dropped most of them
};

enum TlsVersionId : uint32_t { kNoTlsVersion, kSsl20, kSsl30, kTls10, kTls12, kTls13 };

struct TlsVersion {
  const char* name;
  int openSslNumber;
};

uint32_t CVSSL_GetCipherSuiteID(std::string_view name);
const CipherSuite& CVSSL_GetCipherSuiteDesc(uint32_t id);
TlsVersionId CVSSL_GetVersionId(std::string_view name);
const TlsVersion& CVSSL_GetVersionDesc(uint32_t id);

// From what OpenSSL says of a connection; 0 for what the tables don't have.
uint32_t CVSSL_Connection_GetCipherSuiteId(std::string_view openSslName);
TlsVersionId CVSSL_Connection_GetVersionId(int openSslNumber);

}  // namespace net
