// A PAM module whose accounts are the files of the folder that is its argument. A file is named
// after its user and holds a state, a colon and the password. Like the system's own module when
// root calls it, this one asks for the old password in a change only if that has expired.
#include <security/pam_ext.h>
#include <security/pam_modules.h>

#include <cstring>

#include "platform/export.h"
#include "platform/file.h"
#include "platform/paths.h"

namespace {

constexpr size_t kShortestPassword = 6;

struct Account {
  Account(pam_handle_t* pam, const char* folder) {
    const char* user = "";
    pam_get_user(pam, &user, nullptr);
    path = platform::joinPath(folder, user);
    const std::string text = platform::tryReadFile(path).value_or(":");
    state = text.substr(0, text.find(':'));
    password = text.substr(state.size() + 1);
  }

  int check(pam_handle_t* pam, int item) const {
    const char* given;
    if (const int failure = pam_get_authtok(pam, item, &given, nullptr)) return failure;
    if (state.empty()) return PAM_USER_UNKNOWN;
    return given == password ? PAM_SUCCESS : PAM_AUTH_ERR;
  }

  std::string path, state, password;
};

}  // namespace

extern "C" {

EXPORTED int pam_sm_authenticate(pam_handle_t* pam, int, int, const char** arguments) {
  return Account(pam, arguments[0]).check(pam, PAM_AUTHTOK);
}

EXPORTED int pam_sm_setcred(pam_handle_t*, int, int, const char**) { return PAM_SUCCESS; }

EXPORTED int pam_sm_acct_mgmt(pam_handle_t* pam, int, int, const char** arguments) {
  const std::string state = Account(pam, arguments[0]).state;
  if (state == "barred") pam_error(pam, "Barred until %s.", "Monday");
  return state == "good"      ? PAM_SUCCESS
         : state == "stale"   ? PAM_NEW_AUTHTOK_REQD
         : state == "expired" ? PAM_ACCT_EXPIRED
         : state == "denied"  ? PAM_AUTH_ERR
                              : PAM_PERM_DENIED;
}

EXPORTED int pam_sm_chauthtok(pam_handle_t* pam, int flags, int, const char** arguments) {
  const Account account(pam, arguments[0]);
  if (flags & PAM_PRELIM_CHECK)
    return flags & PAM_CHANGE_EXPIRED_AUTHTOK ? account.check(pam, PAM_OLDAUTHTOK) : PAM_SUCCESS;
  const char* password;
  if (const int failure = pam_get_authtok(pam, PAM_AUTHTOK, &password, nullptr)) return failure;
  if (*password && std::strlen(password) < kShortestPassword) {
    pam_info(pam, "Changing the password");
    pam_error(pam, "It is shorter than %zu characters", kShortestPassword);
    return PAM_AUTHTOK_ERR;
  }
  platform::writeFile(account.path, std::string("good:") + password);
  return PAM_SUCCESS;
}
}
