// The client asks that the service prove itself too, and hands it a ticket if its own may be
// forwarded.
#include "auth/sspi/exchange.h"

#include <gssapi/gssapi_ext.h>
#include <gssapi/gssapi_krb5.h>

#include "auth/mechanism.h"
#include "auth/sspi/statuses.h"
#include "platform/text.h"

namespace auth {
namespace {

// Only the first is insisted on, in Exchange::initiate. A ticket that may not be forwarded doesn't
// fail the exchange.
constexpr OM_uint32 kRequirements = GSS_C_MUTUAL_FLAG | GSS_C_DELEG_FLAG;

template <size_t kSize>
constexpr gss_OID_desc identifier(const char (&bytes)[kSize]) {
  // The array counts the literal's terminating zero, which is no part of the identifier: the six
  // bytes of Negotiate make an array of 7 and a length of 6.
  return {kSize - 1, const_cast<char*>(bytes)};
}

// Not const, only because GSSAPI's signatures aren't.
struct Package {
  const char* name;
  gss_OID_desc mechanism;
} packages[] = {
    {"Kerberos", identifier("\x2a\x86\x48\x86\xf7\x12\x01\x02\x02")},  // 1.2.840.113554.1.2.2
    {"Negotiate", identifier("\x2b\x06\x01\x05\x05\x02")},             // 1.3.6.1.5.5.2
    {"NTLM", identifier("\x2b\x06\x01\x04\x01\x82\x37\x02\x02\x0a")},  // 1.3.6.1.4.1.311.2.2.10
};
// An index into the table above, so it must follow any change in the table's order.
constexpr size_t kNtlm = 2;

// Calls a GSSAPI function, all of which take their minor status first.
template <typename Function, typename... Arguments>
uint32_t call(Function function, Arguments... arguments) {
  // The arguments are passed by value, so whatever the function is to fill in must be given as a
  // pointer.
  OM_uint32 minor = 0;
  const OM_uint32 major = function(&minor, arguments...);
  // GSS_ERROR looks at the calling and routine errors only. Supplementary bits get past it, and of
  // these just the request for another round is passed on.
  if (GSS_ERROR(major)) throw Failure{VGSS_S_FAILURE, nearestStatus(major, minor)};
  return major & GSS_S_CONTINUE_NEEDED ? VGSS_S_CONTINUE_NEEDED : VGSS_S_COMPLETE;
}

// The result points into the static table, not into the installed set, so it outlives this call
// and can be kept in Credentials. A package that is unknown and one that isn't installed give the
// same error.
gss_OID installedMechanismOf(std::string_view name) {
  GssOwned<gss_OID_set, gss_release_oid_set> installed;
  call(gss_indicate_mechs, &installed.value);
  for (Package& package : packages) {
    int isInstalled = 0;
    call(gss_test_oid_set_member, &package.mechanism, installed.value, &isInstalled);
    if (isInstalled && platform::equalsIgnoreCase(package.name, name)) return &package.mechanism;
  }
  throw Failure{VGSS_S_FAILURE, SEC_E_SECPKG_NOT_FOUND};
}

void importName(std::string_view text, gss_const_OID type, GssName& name) {
  // The buffer carries its length, so the text needs no terminator. The cast only satisfies the
  // signature, as an input name is not written to.
  gss_buffer_desc buffer{text.size(), const_cast<char*>(text.data())};
  call(gss_import_name, &buffer, const_cast<gss_OID>(type), &name.value);
}

std::string textOf(const GssBuffer& buffer) {
  return {static_cast<const char*>(buffer.value.value), buffer.value.length};
}

}  // namespace

Credentials::Credentials(std::string_view principal, std::string_view package, uint32_t usage)
    : mechanism(installedMechanismOf(package)) {
  GssName name;
  // Without a principal the name stays null, which is GSSAPI's way of asking for the default one.
  if (!principal.empty()) importName(principal, GSS_C_NT_USER_NAME, name);
  // Restricts the credentials to the chosen mechanism; without a set the library would pick its
  // own defaults.
  gss_OID_set_desc mechanisms{1, mechanism};
  const gss_cred_usage_t direction = usage == VGSS_INITIATE ? GSS_C_INITIATE
                                     : usage == VGSS_ACCEPT ? GSS_C_ACCEPT
                                                            : GSS_C_BOTH;
  call(gss_acquire_cred, name.value, GSS_C_INDEFINITE, &mechanisms, direction, &handle.value,
       nullptr, nullptr);
}

uint32_t Exchange::initiate(const Credentials& credentials, std::string_view target,
                            gss_buffer_desc input) {
  // The library overwrites the buffer's descriptor, so the last token would leak if it weren't
  // freed here.
  output.clear();
  // The imported target doubles as the mark of a started exchange. It is kept because each later
  // round must name the same target.
  const bool isFirst = !target_.value;
  if (isFirst && target.empty())
    importName("host", GSS_C_NT_HOSTBASED_SERVICE, target_);
  else if (isFirst)
    importName(target, GSS_C_NT_USER_NAME, target_);
  // Negotiate can settle on another mechanism, so the one really in use is asked for and not taken
  // from the credentials.
  gss_OID used = GSS_C_NO_OID;
  OM_uint32 granted = 0;
  const uint32_t status =
      call(gss_init_sec_context, credentials.handle.value, &context_.value, target_.value,
           credentials.mechanism, kRequirements, GSS_C_INDEFINITE, GSS_C_NO_CHANNEL_BINDINGS,
           isFirst ? GSS_C_NO_BUFFER : &input, &used, &output.value, &granted, nullptr);
  // Asking for it is not enough. NTLM has no way for the service to prove itself.
  const bool isNtlm = used && gss_oid_equal(used, &packages[kNtlm].mechanism);
  // Judged only at the end, because the granted flags aren't final while rounds remain. Kerberos
  // without mutual proof is refused here, while Negotiate that has settled on NTLM passes.
  if (status == VGSS_S_COMPLETE && !isNtlm && !(granted & GSS_C_MUTUAL_FLAG))
    throw Failure{VGSS_S_FAILURE, SEC_E_WRONG_PRINCIPAL};
  return status;
}

uint32_t Exchange::accept(const Credentials& credentials, gss_buffer_desc input) {
  output.clear();
  // Cleared for the same reason as the output: every round stores a new handle over the old one.
  delegated_.clear();
  return call(gss_accept_sec_context, &context_.value, credentials.handle.value, &input,
              GSS_C_NO_CHANNEL_BINDINGS, nullptr, nullptr, &output.value, nullptr, nullptr,
              &delegated_.value);
}

// Asks for the name of the side that initiated, which on the service is the client.
void Exchange::findUser(GssName& user) const {
  call(gss_inquire_context, context_.value, &user.value, nullptr, nullptr, nullptr, nullptr,
       nullptr, nullptr);
}

std::string Exchange::userName() const {
  GssName user;
  findUser(user);
  GssBuffer text;
  call(gss_display_name, user.value, &text.value, nullptr);
  return textOf(text);
}

std::optional<platform::Account> Exchange::localAccount() const {
  GssName user;
  findUser(user);
  GssBuffer name;
  OM_uint32 unused;
  // Not made through `call`, since a principal without a local account is an ordinary answer here
  // and not a Failure.
  if (GSS_ERROR(gss_localname(&unused, user.value, GSS_C_NO_OID, &name.value))) return std::nullopt;
  return platform::findAccount(textOf(name));
}

void Exchange::impersonate() {
  // Having no local account and being denied the change of rights look the same to the caller.
  const Failure refused{VGSS_S_FAILURE, SEC_E_NO_IMPERSONATION};
  // GSSAPI reads its settings even to free a name, so it must be done before the rights change.
  const std::optional<platform::Account> account = localAccount();
  if (!account) throw refused;
  try {
    impersonation_.emplace(*account);
  } catch (const std::system_error&) {
    throw refused;
  }
}

}  // namespace auth
