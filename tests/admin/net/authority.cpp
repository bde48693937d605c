// Every subject is "O=Acme, CN=" and the name.
#include "tests/admin/net/authority.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace network {
namespace {

// BIO_get_mem_data yields a pointer into the BIO's own storage, without a closing zero, so the
// text is copied by its size before the BIO is freed.
template <typename Write>
std::string pemOf(Write write) {
  const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new(BIO_s_mem()), BIO_free);
  write(memory.get());
  char* text;
  const long size = BIO_get_mem_data(memory.get(), &text);
  return std::string(text, size);
}

}  // namespace

Identity Authority::issue(const Order& order) {
  Identity made{{X509_new(), X509_free},
                {order.isRsa ? EVP_RSA_gen(2048) : EVP_EC_gen("P-256"), EVP_PKEY_free}};
  X509* certificate = made.certificate.get();
  X509_set_version(certificate, X509_VERSION_3);
  // The first certificate gets serial 1, and the same number names its files: 1.pem and 1.key.
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), ++serial_);
  X509_time_adj_ex(X509_getm_notBefore(certificate), order.firstDay, 0, nullptr);
  X509_time_adj_ex(X509_getm_notAfter(certificate), order.lastDay, 0, nullptr);
  X509_set_pubkey(certificate, made.key.get());
  for (const auto& [field, value] : {std::pair{"O", "Acme"}, {"CN", order.name.c_str()}})
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), field, MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(value), -1, -1, 0);
  for (const auto& [id, value] :
       {std::pair{NID_subject_alt_name, order.hosts},
        {NID_basic_constraints, order.maySign ? "critical,CA:TRUE" : "CA:FALSE"}}) {
    // X509_add_ext stores a copy, so the extension made here is still ours to free.
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, id, value);
    X509_add_ext(certificate, extension, -1);
    X509_EXTENSION_free(extension);
  }
  // Without an issuer the certificate is its own: it names itself and is signed with its own key.
  const Identity& issuer = order.issuer ? *order.issuer : made;
  X509_set_issuer_name(certificate, X509_get_subject_name(issuer.certificate.get()));
  // The signature covers the names, dates, key and extensions, so none of them may be changed
  // after it.
  X509_sign(certificate, issuer.key.get(), EVP_sha256());

  const std::string own = pemOf([&](BIO* out) { PEM_write_bio_X509(out, certificate); });
  // A root's chain stays empty, so a leaf below an intermediate gets leaf and intermediate, and
  // one directly below the root only itself.
  if (order.issuer) made.chain = own + issuer.chain;
  const std::string stem = std::to_string(serial_);
  made.file = folder.write(stem + ".pem", order.issuer ? made.chain : own);
  made.keyFile = folder.write(stem + ".key", pemOf([&](BIO* out) {
                                PEM_write_bio_PrivateKey(out, made.key.get(), nullptr, nullptr, 0,
                                                         nullptr, nullptr);
                              }));
  return made;
}

}  // namespace network
