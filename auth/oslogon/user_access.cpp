// The machine's administrator says in /etc/pam.d/authoslogon how users are checked.
#include "auth/oslogon/user_access.h"

#include <algorithm>
#include <system_error>

#include "platform/passwords.h"
#include "platform/text.h"

namespace auth {
namespace {

using namespace svclayer;
using platform::PasswordVerdict;

constexpr char kPamService[] = "authoslogon";
// Both limits count characters, not bytes.
constexpr size_t kMaxDomainCharacters = 15;
constexpr size_t kMaxUserCharacters = 512;

// Each character has one byte that isn't a continuation, so "é", two bytes in UTF-8, counts as 1.
size_t charactersOf(std::string_view text) {
  return text.size() - std::ranges::count_if(text, platform::isUtf8Continuation);
}

// A domain stays in the name, for the PAM module that knows domains; an empty one is none.
uint32_t checkName(const char*& name, ERRLIB_ErrorStack* stack) {
  // This view is only for measuring; `name` is what goes to PAM. "CORP\bob" is checked as "CORP"
  // and "bob" but passed on whole, while "\bob" has its pointer moved on to "bob".
  std::string_view user = name;
  if (const size_t end = user.find('\\'); end != user.npos) {
    if (charactersOf(user.substr(0, end)) > kMaxDomainCharacters)
      return pushError(stack, kUserAccessModule, kDomainTooLong);
    user.remove_prefix(end + 1);
    if (end == 0) ++name;
  }
  // "CORP\" ends here too, as nothing follows the domain.
  if (user.empty() || charactersOf(user) > kMaxUserCharacters)
    return pushError(stack, kUserAccessModule, kBadUserName);
  return kOk;
}

// Takes over the account of an accepted user, or reports the refusal.
uint32_t settle(const PasswordVerdict& verdict, UAM_User& user, ERRLIB_ErrorStack* stack,
                const char* inFunction = __builtin_FUNCTION()) {
  UserAccessMessage message = kLogonFailed;
  switch (verdict.kind) {
    case PasswordVerdict::kAccepted:
      // This may find no account and still be a success. UAM_User_GetUid and UAM_User_Impersonate
      // then report kNoSuchUser.
      user.account = platform::findAccount(verdict.account);
      return kOk;
    case PasswordVerdict::kUnknownUser: message = kNoSuchUser; break;
    case PasswordVerdict::kWrongPassword: message = kWrongPassword; break;
    // Keeps its message even when there is an explanation, so that callers can tell an expired
    // password from other refusals.
    case PasswordVerdict::kPasswordExpired: message = kPasswordExpired; break;
    case PasswordVerdict::kAccountExpired: message = kAccountExpired; break;
    case PasswordVerdict::kOther: break;
  }
  // What the machine tells its users says more than our own texts, which have no place for it.
  if (verdict.hasExplanation && message != kPasswordExpired) message = kLogonFailed;
  // `inFunction` is a default argument, evaluated where settle is called, so the record names
  // UAM_User_Logon or UAM_Passwd_Change instead of settle.
  return pushError(stack, kUserAccessModule, message, {.params = verdict.reason.c_str()},
                   inFunction);
}

}  // namespace

uint32_t UAM_User_Logon(const char* name, const char* password, UAM_User& user,
                        ERRLIB_ErrorStack* stack) {
  // The record is already on the stack, and PAM is never asked about a malformed name.
  if (checkName(name, stack) != kOk) return kFailed;
  return settle(platform::checkPassword(kPamService, name, password), user, stack);
}

uint32_t UAM_Passwd_Change(const char* name, const char* password, const char* newPassword,
                           UAM_User& user, ERRLIB_ErrorStack* stack) {
  if (checkName(name, stack) != kOk) return kFailed;
  return settle(platform::changePassword(kPamService, name, password, newPassword), user, stack);
}

// On failure `id` is left untouched.
uint32_t UAM_User_GetUid(const UAM_User& user, uint32_t& id, ERRLIB_ErrorStack* stack) {
  if (!user.account) return pushError(stack, kUserAccessModule, kNoSuchUser);
  id = user.account->user;
  return kOk;
}

uint32_t UAM_User_Impersonate(UAM_User& user, ERRLIB_ErrorStack* stack) try {
  if (!user.account) return pushError(stack, kUserAccessModule, kNoSuchUser);
  // Ends an earlier impersonation before starting the new one. If that throws, the optional stays
  // empty.
  user.impersonation.emplace(*user.account);
  return kOk;
} catch (const std::system_error& error) {
  // The exception stops here, and its error number becomes the message of the record.
  return pushError(stack, kOperatingSystemModule, error.code().value(),
                   {.fromFunction = "setfsuid"});
}

// Does nothing when no impersonation is active.
void UAM_User_Revert(UAM_User& user) { user.impersonation.reset(); }

}  // namespace auth
