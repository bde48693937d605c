// An id is a place in its table, whose first row stands for "none".
#include "admin/net/tls_names.h"

#include <openssl/prov_ssl.h>
#include <openssl/ssl2.h>

#include "admin/net/tls_errors.h"
#include "platform/text.h"

namespace net {
namespace {

using enum CertificateType;
using platform::equalsIgnoreCase;

// Translates between the names used in settings, ids and OpenSSL's own designations by searching
// two constant tables. The order of the rows is binding: kVersions must match TlsVersionId, so
// that kTls12, which is 4, finds "TLS 1.2" in row 4. A name from the settings that is unknown
// throws, while an unknown value from a connection gives 0.
constexpr CipherSuite kSuites[] = {
#include "admin/net/cipher_suites.inc"
};

constexpr TlsVersion kVersions[] = {
    {"UNDEFINED", 0},          {"SSL 2.0", SSL2_VERSION},   {"SSL 3.0", SSL3_VERSION},
    {"TLS 1.0", TLS1_VERSION}, {"TLS 1.2", TLS1_2_VERSION}, {"TLS 1.3", TLS1_3_VERSION},
};

uint32_t idWhere(const auto& table, auto matches) {
  // Starting at 1 keeps the row for "none" from matching, so 0 can only mean not found; the name
  // "UNDEFINED" is therefore unknown too.
  for (uint32_t id = 1; id < std::size(table); ++id)
    if (matches(table[id])) return id;
  return 0;
}

uint32_t idOfName(const auto& table, std::string_view name, TlsError ifUnknown) {
  const uint32_t id = idWhere(table, [&](auto& row) { return equalsIgnoreCase(row.name, name); });
  if (id == 0) throw Failure(ifUnknown, {std::string(name)});
  return id;
}

}  // namespace

uint32_t CVSSL_GetCipherSuiteID(std::string_view name) {
  return idOfName(kSuites, name, TlsError::kUnknownSuite);
}

const CipherSuite& CVSSL_GetCipherSuiteDesc(uint32_t id) {
  // Id 0 passes and gives the row for "none".
  require(id < std::size(kSuites), TlsError::kUnknownSuiteId);
  return kSuites[id];
}

TlsVersionId CVSSL_GetVersionId(std::string_view name) {
  return TlsVersionId{idOfName(kVersions, name, TlsError::kUnknownVersion)};
}

const TlsVersion& CVSSL_GetVersionDesc(uint32_t id) {
  require(id < std::size(kVersions), TlsError::kUnknownVersionId);
  return kVersions[id];
}

uint32_t CVSSL_Connection_GetCipherSuiteId(std::string_view openSslName) {
  return idWhere(kSuites,
                 [&](auto& row) { return equalsIgnoreCase(row.openSslName, openSslName); });
}

TlsVersionId CVSSL_Connection_GetVersionId(int openSslNumber) {
  // TLS 1.1, for example, has no row and gives kNoTlsVersion.
  return TlsVersionId{
      idWhere(kVersions, [&](auto& row) { return row.openSslNumber == openSslNumber; })};
}

}  // namespace net
