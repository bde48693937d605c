// One GSSAPI exchange and the credentials that it is made with. Every failure of the library is
// thrown as a Failure whose minor status is a PackageStatus.
#pragma once

#include <gssapi/gssapi.h>

#include <optional>
#include <string>
#include <string_view>

#include "platform/accounts.h"
#include "svclayer/runtime/security.h"

namespace auth {

// Owns something that GSSAPI has made.
template <typename T, OM_uint32 (*release)(OM_uint32*, T*)>
struct GssOwned {
  GssOwned() = default;
  GssOwned(const GssOwned&) = delete;
  ~GssOwned() { clear(); }
  void clear() {
    OM_uint32 unused;
    release(&unused, &value);
  }
  T value{};
};
using GssName = GssOwned<gss_name_t, gss_release_name>;
using GssBuffer = GssOwned<gss_buffer_desc, gss_release_buffer>;
using GssCredentials = GssOwned<gss_cred_id_t, gss_release_cred>;

// The user's ticket, or the service's key from the key table.
struct Credentials {
  // `package` is "Kerberos", "Negotiate" or "NTLM". An empty principal is the default one, which
  // for a service is any of its key table. `usage` is a VGSS_Usage, or 0 for both.
  Credentials(std::string_view principal, std::string_view package, uint32_t usage);

  gss_OID mechanism;
  GssCredentials handle;
};

class Exchange {
 public:
  // A step returns its status and leaves the token to send in `output`. `target` counts in the
  // first step only; an empty one is the service "host" of this machine.
  uint32_t initiate(const Credentials& credentials, std::string_view target, gss_buffer_desc input);
  uint32_t accept(const Credentials& credentials, gss_buffer_desc input);
  GssBuffer output;

  // These need a complete exchange. To impersonate is to use files as the local account that the
  // user's principal maps to.
  std::string userName() const;
  void impersonate();
  void revert() { impersonation_.reset(); }

 private:
  static OM_uint32 deleteContext(OM_uint32* minor, gss_ctx_id_t* context) {
    return gss_delete_sec_context(minor, context, GSS_C_NO_BUFFER);
  }
  void findUser(GssName& user) const;
  std::optional<platform::Account> localAccount() const;

  GssName target_;
  GssOwned<gss_ctx_id_t, deleteContext> context_;
  GssCredentials delegated_;
  std::optional<platform::Impersonation> impersonation_;
};

}  // namespace auth
