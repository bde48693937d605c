// A dialog library whose "window" is the test's function that plays the user.
#include "tests/odbc/dialogs.h"

#include <memory>

#include "platform/export.h"

using odbc::client::LogonDialogParams;

// Hands dialog calls from the driver to the std::function that a test passes as its window.
// Connect and logon share the caller's block with that function; a message box gets a block made
// for the call. The function's answer becomes the dialog's result.
extern "C" EXPORTED int32_t DoConnectDialog(stack::User* user, LogonDialogParams* block) {
  return (*user)("connect", *block);
}
extern "C" EXPORTED int32_t DoLogonDialog(stack::User* user, LogonDialogParams* block) {
  return (*user)("logon", *block);
}
extern "C" EXPORTED int32_t DoMessageBox(stack::User* user, const char16_t* caption,
                                         const char16_t* text, int32_t* cancelled) {
  // No caller's block exists here, so this one takes caption and text in and brings the cancelled
  // flag back out.
  const auto block = std::make_unique<LogonDialogParams>();
  block->host.store(caption);
  block->customProperties.store(text);
  const int32_t result = (*user)("box", *block);
  *cancelled = block->cancelled;
  return result;
}
