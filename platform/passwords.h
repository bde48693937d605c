// Checks and changes the passwords of the machine's accounts through PAM, without asking anyone.
// `service` names the file in /etc/pam.d that says how. Users of this file link platform_passwords.
#pragma once

#include <string>

namespace platform {

struct PasswordVerdict {
  enum Kind { kAccepted, kUnknownUser, kWrongPassword, kPasswordExpired, kAccountExpired, kOther };
  Kind kind;
  std::string reason;   // in PAM's words, followed by what its modules told the user
  bool hasExplanation;  // whether they told anything
  std::string account;  // PAM's name for an accepted user, which may differ from the one given
};

// Whether the password is right and the account may be used now. An empty password is never right.
PasswordVerdict checkPassword(const char* service, const char* user, const char* password);

// Changes nothing unless `password` is right and the account is usable but for its password's age.
PasswordVerdict changePassword(const char* service, const char* user, const char* password,
                               const char* newPassword);

}  // namespace platform
