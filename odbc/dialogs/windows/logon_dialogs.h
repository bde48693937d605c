// The three dialogs with which the driver prompts. Each shows the block's values, and after OK has
// stored what the user left in its fields; after Cancel it has only set `cancelled`.
#pragma once

#include "odbc/client/logon_dialog.h"

namespace odbc::dialogs {

void runConnectDialog(client::LogonDialogParams& block);
void runLdapDialog(client::LogonDialogParams& block);
void runLogonDialog(client::LogonDialogParams& block);

}  // namespace odbc::dialogs
