// Accounts of the service's machine, for the logon mechanism: the checks of a user name, and the
// error records for what the system answers. Each function returns kOk or kFailed, and no record
// holds a password.
#pragma once

#include <optional>

#include "platform/accounts.h"
#include "svclayer/runtime/errors.h"

namespace auth {

// The messages of kUserAccessModule.
enum UserAccessMessage : uint32_t {
  kDomainTooLong = 5,
  kBadUserName = 6,
  kLogonFailed = 9,
  kAccountExpired = 12,
  kNoSuchUser = 13,
  kWrongPassword = 14,
  kPasswordExpired = 16,
  kNoDialog = 100,
};

// A user who has logged on. Destroying it logs the user off.
struct UAM_User {
  // PAM may admit a user whom the user database doesn't know.
  std::optional<platform::Account> account;
  std::optional<platform::Impersonation> impersonation;
};

// A name is "user" or "domain\user".
uint32_t UAM_User_Logon(const char* name, const char* password, UAM_User& user,
                        ERRLIB_ErrorStack* stack);
// Also logs the user on, so nothing can fail once the password has been changed.
uint32_t UAM_Passwd_Change(const char* name, const char* password, const char* newPassword,
                           UAM_User& user, ERRLIB_ErrorStack* stack);

uint32_t UAM_User_GetUid(const UAM_User& user, uint32_t& id, ERRLIB_ErrorStack* stack);
// These act on the calling thread.
uint32_t UAM_User_Impersonate(UAM_User& user, ERRLIB_ErrorStack* stack);
void UAM_User_Revert(UAM_User& user);

}  // namespace auth
