// Kerberos's own code says more than GSSAPI's major status, so it is looked at first. SPNEGO hides
// that code; its failures are told apart by the major status alone.
#include "auth/sspi/statuses.h"

#include <gssapi/gssapi.h>
#include <krb5.h>

#include <cerrno>
#include <cstdio>

namespace auth {
namespace {

constexpr std::pair<uint32_t, const char*> kTexts[] = {
#define STATUS(name, value, explanation) {name, #name explanation},
#include "auth/sspi/statuses.inc"
#undef STATUS
};

constexpr std::pair<krb5_error_code, PackageStatus> kByKerberosCode[] = {
    {ENOMEM, SEC_E_INSUFFICIENT_MEMORY},
    {KRB5_FCC_NOFILE, SEC_E_NO_CREDENTIALS},
    {KRB5_CC_NOTFOUND, SEC_E_NO_CREDENTIALS},
    {KRB5_KT_NOTFOUND, SEC_E_NO_CREDENTIALS},
    {KRB5_FCC_PERM, SEC_E_NOT_OWNER},
    {KRB5_CC_FORMAT, SEC_E_UNKNOWN_CREDENTIALS},
    {KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN, SEC_E_UNKNOWN_CREDENTIALS},
    {KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN, SEC_E_TARGET_UNKNOWN},
    {KRB5_KDC_UNREACH, SEC_E_NO_AUTHENTICATING_AUTHORITY},
    {KRB5_REALM_UNKNOWN, SEC_E_NO_AUTHENTICATING_AUTHORITY},
    {KRB5_REALM_CANT_RESOLVE, SEC_E_NO_AUTHENTICATING_AUTHORITY},
    {KRB5_CONFIG_NODEFREALM, SEC_E_NO_AUTHENTICATING_AUTHORITY},
    {KRB5_CONFIG_BADFORMAT, SEC_E_CANNOT_INSTALL},
    {KRB5KRB_AP_ERR_SKEW, SEC_E_TIME_SKEW},
    {KRB5KRB_AP_ERR_TKT_NYV, SEC_E_TIME_SKEW},
    {KRB5_KDCREP_SKEW, SEC_E_TIME_SKEW},
    {KRB5KRB_AP_ERR_TKT_EXPIRED, SEC_E_CONTEXT_EXPIRED},
    {KRB5KRB_AP_ERR_NOT_US, SEC_E_WRONG_PRINCIPAL},
    {KRB5KRB_AP_WRONG_PRINC, SEC_E_WRONG_PRINCIPAL},
    {KRB5KRB_AP_ERR_NOKEY, SEC_E_WRONG_PRINCIPAL},
    {KRB5KRB_AP_ERR_BADKEYVER, SEC_E_WRONG_PRINCIPAL},
    {KRB5KRB_AP_ERR_BAD_INTEGRITY, SEC_E_MESSAGE_ALTERED},
    {KRB5KRB_AP_ERR_MODIFIED, SEC_E_MESSAGE_ALTERED},
    {KRB5KRB_AP_ERR_REPEAT, SEC_E_OUT_OF_SEQUENCE},
};

constexpr std::pair<OM_uint32, PackageStatus> kByMajorStatus[] = {
    {GSS_S_BAD_MECH, SEC_E_SECPKG_NOT_FOUND},
    {GSS_S_BAD_NAME, SEC_E_TARGET_UNKNOWN},
    {GSS_S_BAD_NAMETYPE, SEC_E_TARGET_UNKNOWN},
    {GSS_S_BAD_SIG, SEC_E_MESSAGE_ALTERED},
    {GSS_S_NO_CRED, SEC_E_NO_CREDENTIALS},
    {GSS_S_NO_CONTEXT, SEC_E_INVALID_HANDLE},
    {GSS_S_DEFECTIVE_TOKEN, SEC_E_INVALID_TOKEN},
    {GSS_S_DEFECTIVE_CREDENTIAL, SEC_E_UNKNOWN_CREDENTIALS},
    {GSS_S_CREDENTIALS_EXPIRED, SEC_E_CONTEXT_EXPIRED},
    {GSS_S_CONTEXT_EXPIRED, SEC_E_CONTEXT_EXPIRED},
    {GSS_S_BAD_QOP, SEC_E_QOP_NOT_SUPPORTED},
    {GSS_S_UNAVAILABLE, SEC_E_UNSUPPORTED_FUNCTION},
};

}  // namespace

PackageStatus nearestStatus(uint32_t major, uint32_t minor) {
  const auto asKerberosCode = static_cast<krb5_error_code>(minor);
  for (const auto& [code, status] : kByKerberosCode)
    if (code == asKerberosCode) return status;
  for (const auto& [code, status] : kByMajorStatus)
    if (code == GSS_ROUTINE_ERROR(major)) return status;
  return GSS_CALLING_ERROR(major) ? SEC_E_INVALID_TOKEN : SEC_E_LOGON_DENIED;
}

std::string statusText(uint32_t status, size_t capacity) {
  for (const auto& [known, text] : kTexts)
    if (known == status) return text;
  char digits[sizeof "0x12345678"];
  std::snprintf(digits, sizeof digits, "0x%08X", status);
  return capacity >= sizeof digits ? digits : "";
}

}  // namespace auth
