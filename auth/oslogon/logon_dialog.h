// Asks the user for what a logon lacks. This is all that the mechanism knows of how that is done.
#pragma once

#include <string>

namespace auth {

enum class LogonDialog {
  kLogon = 101,                 // user and password
  kLogonWithNewPassword = 102,  // and a new password
  kPasswordExpired = 103,       // only a new password
};

struct LogonFields {
  std::string user, password, newPassword;
};

// Offers the fields as they are and puts the answers in. False when the user cancels. `driver`
// names the ODBC driver whose caption, if it has one, replaces the dialog's. Throws
// std::system_error when the dialog cannot be shown.
bool VGSSHU_RunLogonDialog(LogonDialog dialog, const std::string& driver, LogonFields& fields);

}  // namespace auth
