// Nothing here ever asks the terminal for a pass phrase, as OpenSSL would by itself.
#include "admin/net/certificates.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include "admin/net/tls_errors.h"

namespace net {
namespace {

constexpr Message kNoDigest{svclayer::kCertificateModule, 12};
constexpr Message kNoNameText{svclayer::kCertificateModule, 49};
constexpr Message kUnreadableCertificates{svclayer::kCertificateModule, 58};
constexpr Message kUnreadableKey{svclayer::kKeyModule, 13};

int noPassPhrase(char*, int, int, void*) { return -1; }

std::unique_ptr<BIO, decltype(&BIO_free)> openPem(const std::string& path, Message otherwise) {
  ERR_clear_error();
  BIO* file = BIO_new_file(path.c_str(), "re");
  requireOfOpenSsl(file, otherwise, {path});
  return {file, BIO_free};
}

// A slash, one or two capitals and an equals sign.
bool startsComponent(std::string_view text) {
  const size_t end = text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ", 1);
  return text.starts_with('/') && (end == 2 || end == 3) && text[end] == '=';
}

}  // namespace

std::string CERT_PrintOpenSSLDN(const X509_NAME* name) {
  const std::shared_ptr<char> line(X509_NAME_oneline(name, nullptr, 0),
                                   [](char* text) { OPENSSL_free(text); });
  requireOfOpenSsl(line != nullptr, kNoNameText);
  const std::string_view slashed = line.get();
  std::string text;
  for (size_t i = 1; i < slashed.size(); ++i)
    text += startsComponent(slashed.substr(i)) ? ", " : slashed.substr(i, 1);
  return text;
}

std::string CERT_GetSubjectDN(const X509* certificate) {
  return CERT_PrintOpenSSLDN(X509_get_subject_name(certificate));
}

CERT_Chain CERT_Chain_FromStack(const STACK_OF(X509) * list) {
  CERT_Chain chain;
  for (int i = 0; i < sk_X509_num(list); ++i) {
    X509* certificate = sk_X509_value(list, i);
    X509_up_ref(certificate);
    chain.push_back(Certificate(certificate, X509_free));
  }
  return chain;
}

CERT_Chain readCertificates(const std::string& path) {
  const auto file = openPem(path, kUnreadableCertificates);
  CERT_Chain chain;
  while (X509* certificate = PEM_read_bio_X509_AUX(file.get(), nullptr, noPassPhrase, nullptr))
    chain.push_back(Certificate(certificate, X509_free));
  const bool isAtEnd = ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
  requireOfOpenSsl(isAtEnd && !chain.empty(), kUnreadableCertificates, {path});
  ERR_clear_error();
  return chain;
}

std::string digestOf(std::string_view bytes) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  requireOfOpenSsl(EVP_Digest(bytes.data(), bytes.size(), digest, &size, EVP_sha256(), nullptr),
                   kNoDigest);
  return std::string(digest, digest + size);
}

std::string digestOf(const CERT_Chain& chain) {
  std::string digests;
  for (const Certificate& certificate : chain) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    requireOfOpenSsl(X509_digest(certificate.get(), EVP_sha256(), digest, &size), kNoDigest);
    digests.append(digest, digest + size);
  }
  return digestOf(digests);
}

KeyManager::KeyManager(const std::string& certificateFile, const std::string& keyFile)
    : chain_(readCertificates(certificateFile)),
      key_(PEM_read_bio_PrivateKey(openPem(keyFile, kUnreadableKey).get(), nullptr, noPassPhrase,
                                   nullptr),
           EVP_PKEY_free) {
  requireOfOpenSsl(key_ != nullptr, kUnreadableKey, {keyFile});
}

}  // namespace net
