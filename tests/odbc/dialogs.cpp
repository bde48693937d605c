// A dialog library whose "window" is the test's function that plays the user.
#include "tests/odbc/dialogs.h"

#include "platform/export.h"

using odbc::client::LogonDialogParams;

extern "C" EXPORTED int32_t DoConnectDialog(stack::User* user, LogonDialogParams* block) {
  return (*user)("connect", *block);
}
extern "C" EXPORTED int32_t DoLogonDialog(stack::User* user, LogonDialogParams* block) {
  return (*user)("logon", *block);
}
