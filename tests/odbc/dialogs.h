// What a test passes as its window when the driver is to prompt through libtest_dialogs.so.
#pragma once

#include <functional>

#include "odbc/client/logon_dialog.h"

namespace stack {

// `dialog` is "connect", "logon" or "box"; the answer is the dialog function's. A box has its
// caption in the slot `host` and its text in `customProperties`.
using User =
    std::function<int32_t(std::string_view dialog, odbc::client::LogonDialogParams& block)>;

}  // namespace stack
