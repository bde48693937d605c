// GSSAPI has no call for the default realm, so this file speaks to the Kerberos library itself.
#include "auth/sspi/principal.h"

#include <gssapi/gssapi.h>
#include <krb5.h>
#include <netdb.h>
#include <unistd.h>

#include <memory>

#include "auth/mechanism.h"
#include "auth/sspi/statuses.h"
#include "platform/text.h"

namespace auth {
namespace {

// In lower case, as hosts are written in principals.
std::string officialHostName() {
  // A name that is cut short may come without a terminator. The array starts zeroed and its last
  // byte is never offered, so the text always ends.
  char name[256] = "";
  if (gethostname(name, sizeof name - 1) != 0) throw Failure{VGSS_S_FAILURE, uint32_t(errno)};
  const addrinfo wanted{.ai_flags = AI_CANONNAME};
  addrinfo* found;
  if (const int error = getaddrinfo(name, nullptr, &wanted, &found))
    throw Failure{VGSS_S_FAILURE, uint32_t(error)};
  // Frees the list even if making the string throws.
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);
  // Falls back on the machine's own name when the resolver gives no canonical one.
  return platform::toLower(found->ai_canonname ? found->ai_canonname : name);
}

class RealmFinder {
 public:
  RealmFinder() { check(krb5_init_context(&library_)); }
  RealmFinder(const RealmFinder&) = delete;
  // The context goes last because the other calls need it. Closing is the one call here that can't
  // take null, so it alone is tested.
  ~RealmFinder() {
    krb5_free_default_realm(library_, defaultRealm_);
    krb5_free_principal(library_, user_);
    if (tickets_) krb5_cc_close(library_, tickets_);
    krb5_free_context(library_);
  }

  std::string find() {
    // A failure here is no error: without a user's tickets, the configured default realm is used.
    // The realm is copied by its length before the destructor frees the principal.
    if (krb5_cc_default(library_, &tickets_) == 0 &&
        krb5_cc_get_principal(library_, tickets_, &user_) == 0)
      return {user_->realm.data, user_->realm.length};
    check(krb5_get_default_realm(library_, &defaultRealm_));
    return defaultRealm_;
  }

 private:
  static void check(krb5_error_code code) {
    // Lends the Kerberos code a GSSAPI major status, so that the same mapping serves both
    // libraries.
    if (code != 0) throw Failure{VGSS_S_FAILURE, nearestStatus(GSS_S_NO_CRED, code)};
  }

  krb5_context library_ = nullptr;
  krb5_ccache tickets_ = nullptr;
  krb5_principal user_ = nullptr;
  char* defaultRealm_ = nullptr;
};

}  // namespace

std::string completePrincipal(std::string_view principal) {
  if (principal.find('@') != principal.npos) return std::string(principal);
  const std::string realm = RealmFinder().find();
  require(!realm.empty(), VGSS_S_BAD_NAME);
  // On host "web1" in realm "CORP", "http" becomes "http/web1@CORP" and an empty principal
  // "host/web1@CORP".
  return std::string(principal.empty() ? "host" : principal) + '/' + officialHostName() + '@' +
         realm;
}

}  // namespace auth
