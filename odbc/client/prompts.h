// The driver's side of prompting: calling the dialog library of logon_dialog.h.
#pragma once

#include "odbc/base/errors.h"
#include "odbc/client/logon_dialog.h"

namespace odbc::client {

// Calls the library's export `entry`, and answers whether the dialog ran. If not, the diagnostic
// tells the user to supply `keywords` instead.
[[nodiscard]] bool loadDialogLibrary(SQLHWND window, LogonDialogParams& block, const char* entry,
                                     std::string_view keywords);

// Shows a box for each error of the list from the record `first` on, until the user cancels one.
// The list stays as it is.
enum class ErrorBoxes { kAcknowledged, kCancelled, kNotShown };
ErrorBoxes showConnectErrors(SQLHWND window, std::u16string_view driverName,
                             const KvErrorList& errors, size_t first);

}  // namespace odbc::client
