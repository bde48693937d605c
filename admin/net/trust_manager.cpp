// The manager is OpenSSL's store of certificates, and the words for its verdicts.
#include "admin/net/trust_manager.h"

#include <openssl/x509v3.h>

#include <algorithm>
#include <filesystem>

#include "admin/net/tls_errors.h"
#include "platform/ini_file.h"
#include "platform/paths.h"

namespace net {
namespace {

// Builds a store of trusted certificates and turns OpenSSL's verdict on a peer's chain into a
// Failure. The factories all go through one constructor, which fills the store from the anchors;
// ofMachine adds OpenSSL's default places, and fromList chooses between the other two. The hash
// has to reflect everything that decides whom the manager trusts. On a refusal, verify starts from
// OpenSSL's own text, looks for a closer message in kVerdicts, and throws the reason followed by
// kNotTrusted.
enum class TrustError : uint32_t {
  kBadCertificate = 2,
  kNotTrusted = 6,
  kOtherThanTrusted = 7,
  kOtherHost = 8,
  kUnknownSigner = 9,
  kRefused = 10,
  kUnreadableList = 11,
  kEmptyList = 12,
};
constexpr uint32_t moduleOf(TrustError) { return svclayer::kTrustManagerModule; }
using enum TrustError;

constexpr uint32_t kWarningSeverity = 10;

// The verdicts whose message names the certificate.
constexpr std::pair<int, Message> kVerdicts[] = {
    {X509_V_ERR_CERT_HAS_EXPIRED, {svclayer::kCertificateModule, 36}},
    {X509_V_ERR_CERT_NOT_YET_VALID, {svclayer::kCertificateModule, 37}},
    {X509_V_ERR_CERT_SIGNATURE_FAILURE, {svclayer::kCertificateModule, 38}},
    {X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT, kUnknownSigner},
    {X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN, kUnknownSigner},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, kUnknownSigner},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY, kUnknownSigner},
    {X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE, kUnknownSigner},
};

void expectHost(X509_VERIFY_PARAM* wanted, const std::string& host) {
  // A label such as www* doesn't count as a wildcard, while a lone * still does.
  X509_VERIFY_PARAM_set_hostflags(wanted, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
  // Cuts off an IPv6 zone, as in %eth0, which means something only on this machine. Without a %
  // the whole host is kept.
  const std::string withoutZone = host.substr(0, host.find('%'));
  // The first call fails for anything but an IP address, and the host is then taken as a DNS name.
  requireOfOpenSsl(X509_VERIFY_PARAM_set1_ip_asc(wanted, withoutZone.c_str()) ||
                       X509_VERIFY_PARAM_set1_host(wanted, host.data(), host.size()),
                   kBadCertificate);
}

}  // namespace

TrustManager::TrustManager(const CERT_Chain& anchors)
    : store_(X509_STORE_new(), X509_STORE_free), anchors_(anchors), hash_(digestOf(anchors)) {
  if (!store_) throw std::bad_alloc();
  // The store holds its own references; anchors_ is kept besides for holdsNamesake to search.
  for (const Certificate& anchor : anchors)
    requireOfOpenSsl(X509_STORE_add_cert(store(), anchor.get()), kBadCertificate);
}

std::shared_ptr<const TrustManager> TrustManager::fromFiles(std::span<const std::string> paths) {
  CERT_Chain anchors;
  for (const std::string& path : paths)
    std::ranges::move(readCertificates(path), std::back_inserter(anchors));
  // make_shared can't reach the private constructor, so a temporary is made here and moved.
  return std::make_shared<TrustManager>(TrustManager(anchors));
}

std::shared_ptr<const TrustManager> TrustManager::ofMachine() {
  // OpenSSL would pass over a file that it cannot read without a word.
  const std::string file = platform::environmentValue(X509_get_default_cert_file_env());
  TrustManager manager(file.empty() ? CERT_Chain() : readCertificates(file));
  requireOfOpenSsl(X509_STORE_set_default_paths(manager.store()), kBadCertificate);
  // Without this, the hash would equal that of a manager made by fromFiles from the same file,
  // although this one also trusts the default places.
  manager.hash_ = digestOf(manager.hash_ + "machine " +
                           platform::environmentValue(X509_get_default_cert_dir_env()));
  return std::make_shared<TrustManager>(std::move(manager));
}

std::shared_ptr<const TrustManager> TrustManager::fromList(const std::string& path) {
  // A list that is there but out of our reach must not pass for none.
  std::error_code error;
  // symlink_status doesn't follow a link, so a dangling one counts as a list that is there.
  if (std::filesystem::symlink_status(path, error).type() == std::filesystem::file_type::not_found)
    return ofMachine();
  const auto list = platform::IniFile::read(path);
  if (!list) throw Failure(kUnreadableList, {path});
  std::vector<std::string> files;
  if (const auto* section = list->section("Certificates"))
    for (const auto& entry : section->entries)
      files.push_back(platform::joinPath(platform::folderOf(path), entry.value));
  // A missing section and an empty one both end here, rather than in a manager without anchors.
  if (files.empty()) throw Failure(kEmptyList, {path});
  return fromFiles(files);
}

bool TrustManager::holdsNamesake(const X509* certificate) const {
  // Certificates that came from the default places are not in anchors_ and so are not found here.
  return std::ranges::any_of(anchors_, [&](const Certificate& anchor) {
    return X509_subject_name_cmp(anchor.get(), certificate) == 0;
  });
}

void TrustManager::verify(X509_STORE_CTX* check, const std::string& host) const {
  // Lets a chain end at an anchor that is not self-signed; otherwise a trusted intermediate or
  // server certificate would not be enough.
  X509_STORE_CTX_set_flags(check, X509_V_FLAG_PARTIAL_CHAIN);
  // An empty host leaves out the comparison of names.
  if (!host.empty()) expectHost(X509_STORE_CTX_get0_param(check), host);
  if (X509_verify_cert(check) == 1) return;

  const int verdict = X509_STORE_CTX_get_error(check);
  // May be null, and then the general reason with OpenSSL's text stands.
  const X509* culprit = X509_STORE_CTX_get_current_cert(check);
  Message reason = kRefused;
  std::string parameter = X509_verify_cert_error_string(verdict);
  if (verdict == X509_V_ERR_HOSTNAME_MISMATCH || verdict == X509_V_ERR_IP_ADDRESS_MISMATCH) {
    reason = kOtherHost;
    parameter = host;
  }
  for (const auto& [known, message] : kVerdicts) {
    if (known != verdict || !culprit) continue;
    // If a server shows a self-signed certificate and an anchor has the same subject but another
    // key, the verdict is an unknown signer, and the namesake turns it into kOtherThanTrusted.
    reason = message == kUnknownSigner && holdsNamesake(culprit) ? kOtherThanTrusted : message;
    parameter = CERT_GetSubjectDN(culprit);
  }
  throw Failure(reason, {.parameter = parameter, .isForUser = true})
      .add(kNotTrusted, {.severity = kWarningSeverity});
}

}  // namespace net
