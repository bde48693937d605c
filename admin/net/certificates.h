// Certificates and private keys, which are OpenSSL's objects, and the key manager: the certificate
// chain and key with which we introduce ourselves. None of them changes once it is made, so threads
// may share them. Failures are thrown.
#pragma once

#include <openssl/types.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct stack_st_X509;

namespace net {

using Certificate = std::shared_ptr<X509>;
// The owner's certificate first, then its issuers.
using CERT_Chain = std::vector<Certificate>;

// "/C=US/O=Acme/CN=host" as "C=US, O=Acme, CN=host".
std::string CERT_PrintOpenSSLDN(const X509_NAME* name);
std::string CERT_GetSubjectDN(const X509* certificate);
// The list may be null.
CERT_Chain CERT_Chain_FromStack(const stack_st_X509* list);
// All certificates of a PEM file, which must have one.
CERT_Chain readCertificates(const std::string& path);

// Tells contents apart inside this process.
std::string digestOf(std::string_view bytes);
std::string digestOf(const CERT_Chain& chain);

class KeyManager {
 public:
  // From PEM files, which may be the same. The key must not have a pass phrase.
  KeyManager(const std::string& certificateFile, const std::string& keyFile);

  const CERT_Chain& chain() const { return chain_; }
  EVP_PKEY* privateKey() const { return key_.get(); }
  // A context accepts only the key of the first certificate, so the chain stands for both.
  std::string hash() const { return digestOf(chain_); }

 private:
  CERT_Chain chain_;
  std::shared_ptr<EVP_PKEY> key_;
};

}  // namespace net
