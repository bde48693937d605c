// liblogondlg.so, through which the driver prompts; odbc/client/logon_dialog.h is its contract. The
// window handle is never looked at.
#include <cstring>

#include "odbc/client/logon_dialog.h"
#include "odbc/dialogs/window_program.h"
#include "platform/export.h"

namespace odbc::dialogs {
namespace {

using client::kDialogFailed;
using client::kDialogShown;
using client::LogonDialogParams;

int32_t prompt(Message::Kind dialog, LogonDialogParams* block) try {
  if (!block) return kDialogFailed;
  const std::string given(reinterpret_cast<const char*>(block), sizeof *block);
  const auto closed = showWindow({dialog, {{field::kBlock, given}}});
  const std::string changed = closed ? (*closed)[field::kBlock] : "";
  if (changed.size() != sizeof *block) return kDialogFailed;
  std::memcpy(static_cast<void*>(block), changed.data(), sizeof *block);
  return kDialogShown;
} catch (const std::exception&) {
  return kDialogFailed;
}

}  // namespace

extern "C" {

EXPORTED client::DialogFunction DoConnectDialog, DoConnectLDAPDialog, DoLogonDialog;
EXPORTED client::MessageBoxFunction DoMessageBox;

int32_t DoConnectDialog(SQLHWND, LogonDialogParams* block) {
  return prompt(Message::Kind::kConnectDialog, block);
}

int32_t DoConnectLDAPDialog(SQLHWND, LogonDialogParams* block) {
  return prompt(Message::Kind::kLdapDialog, block);
}

int32_t DoLogonDialog(SQLHWND, LogonDialogParams* block) {
  return prompt(Message::Kind::kLogonDialog, block);
}

int32_t DoMessageBox(SQLHWND, const char16_t* caption, const char16_t* text,
                     int32_t* cancelled) try {
  const auto closed = showWindow({Message::Kind::kMessageBox,
                                  {{field::kCaption, platform::toUtf8(platform::viewOf(caption))},
                                   {field::kText, platform::toUtf8(platform::viewOf(text))}}});
  if (closed && cancelled) *cancelled = closed->has(field::kCancelled);
  return closed ? kDialogShown : kDialogFailed;
} catch (const std::exception&) {
  return kDialogFailed;
}
}

}  // namespace odbc::dialogs
