// Contexts and certificates. No context has a verification mode: a server asks for no certificate,
// and a client looks at the result after the handshake.
#include "backend/sockets/tls/tls_context.h"

#include <openssl/rand.h>

#include "backend/sockets/tls/openssl_use.h"
#include "backend/sockets/tls/tls_errors.h"
#include "hostlayer/socket_facade.h"
#include "platform/text.h"

namespace socktls {
namespace {

int givePassword(char* buffer, int size, int, void* password) {
  const std::string& text = *static_cast<const std::string*>(password);
  // A password that does not fit is refused rather than cut: a buffer of 1024 bytes takes at most
  // 1023. The returned length counts, as no terminating zero is written.
  if (std::ssize(text) >= size) return 0;
  return text.copy(buffer, text.size());
}

// Empties OpenSSL's error queue and leaves `code` as the reason. The null result lets
// `makeContext` return the call directly; `checkServer` uses only the effects.
Context fail(int code, const std::string& line) {
  print(line);
  takeErrorQueue();
  setTlsCode(code);
  return nullptr;
}

bool loadKey(SSL_CTX* context, const Settings& settings) {
  std::string password = settings.password.value_or("");
  SSL_CTX_set_default_passwd_cb(context, givePassword);
  SSL_CTX_set_default_passwd_cb_userdata(context, &password);
  // A key of another kind than the certificate's loads well, and fails every handshake.
  const bool isLoaded =
      SSL_CTX_use_PrivateKey_file(context, settings.key.c_str(), SSL_FILETYPE_PEM) == 1 &&
      SSL_CTX_check_private_key(context) == 1;
  // The context outlives this function, so it must not keep the address of the local password. The
  // copy is wiped once the key is loaded or refused.
  SSL_CTX_set_default_passwd_cb(context, nullptr);
  SSL_CTX_set_default_passwd_cb_userdata(context, nullptr);
  OPENSSL_cleanse(password.data(), password.size());
  return isLoaded;
}

}  // namespace

// Any failure returns null, and `owner` frees what was made so far. A missing protocol or context
// sets no code, unlike the later failures.
Context makeContext(const Settings& settings, bool isServer) {
  print("initialize_ctx called with INIT_CONNECT\n");
  const SSLProtocol protocol = SockAPIWrap::GetSSLProtocol();
  // The setting only decides whether there is a context: each protocol within the range leads to
  // TLS 1.2, as both limits below are the same.
  if (protocol < kFirstSSLProtocol || protocol > kTls12Protocol) {
    print("No TLS protocol is chosen\n");
    return nullptr;
  }
  print("Using TLS 1.2\n");
  Context owner(SSL_CTX_new(TLS_method()), releaseObject<SSL_CTX, SSL_CTX_free>);
  SSL_CTX* const context = owner.get();
  if (!context) return nullptr;
  SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
  SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION);
  // A second handshake could bring a certificate that nobody checks.
  SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION);
  // Partial writes let `Connection::send` count its progress by records. A moving buffer lets a
  // caller who was told to try again do so from another address.
  SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);

  if (!isServer) print("Client authentication is not required\n");
  // A server needs a certificate, while a client presents one only if a password that is not empty
  // was set.
  if (isServer || (settings.password && !settings.password->empty())) {
    print((isServer ? "keyfile is " : "server keyfile is ") + settings.chain + "\n");
    if (SSL_CTX_use_certificate_chain_file(context, settings.chain.c_str()) != 1)
      return fail(kTlsChainUnreadable, "Can't read certificate file\n");
    if (!loadKey(context, settings)) return fail(kTlsKeyUnavailable, "");
  }

  const std::string list = "CA list ctx=" + std::to_string(reinterpret_cast<uintptr_t>(context)) +
                           " " + settings.authorities + "\n";
  if (SSL_CTX_load_verify_file(context, settings.authorities.c_str()) != 1)
    return fail(kTlsAuthoritiesUnreadable, "Can't read " + list);
  print("Success reading " + list);
  if (RAND_status() != 1) return fail(kTlsRandomNotSeeded, "PRNG is not properly seeded\n");
  print("PRNG is successfully seeded\n");
  return owner;
}

std::string commonNameOf(const X509* certificate) {
  if (!certificate) return {};
  const X509_NAME* const subject = X509_get_subject_name(certificate);
  // Starting after -1 finds the first common name; further ones are ignored.
  const int place = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
  if (place < 0) return {};
  unsigned char* text = nullptr;
  const int length =
      ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, place)));
  if (length < 0) return {};
  // The length is used, not a terminating zero, so a zero byte inside the name stays part of it
  // and a longer name cannot pass for its beginning.
  std::string name(text, text + length);
  OPENSSL_free(text);
  return name;
}

bool checkServer(const SSL* ssl, const std::string& host, const std::string& ownName) {
  setTlsCode(0);
  const X509* const certificate = SSL_get0_peer_certificate(ssl);
  // Without a certificate the verification result is `X509_V_OK` as well, so both have to be
  // tested.
  if (!certificate || SSL_get_verify_result(ssl) != X509_V_OK) {
    fail(kTlsPeerNotVerified, "Certificate doesn't verify\n");
    return false;
  }
  const std::string name = commonNameOf(certificate);
  // The name may be the host's, in any case of letters, or exactly that of our own certificate. An
  // empty name is excluded first, since it would equal an empty host.
  if (!name.empty() && (platform::equalsIgnoreCase(name, host) || name == ownName)) return true;
  print("peer_CN is " + name);
  fail(kTlsWrongPeerName, "\nhost is " + host + "\nCommon name doesn't match host name\n");
  return false;
}

}  // namespace socktls
