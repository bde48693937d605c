// The small dialogs about a manager as a whole. Each function runs one.
#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "admin/client/errors.h"

namespace snapin {

class DataInterface;

// "Auto Refresh": a period of 1 to 4294966 seconds, or nothing when it is cancelled.
std::optional<uint32_t> askForRefreshPeriod(uint32_t seconds);

// "Start/Stop Services". True when it is left by OK.
bool runStartStopDialog(DataInterface& data);

// "Logon to Service". It stays until `logOn` gives no reasons for a failure, or it is cancelled.
// Without a user it proposes the account's name.
using LogOn =
    std::function<admin::ErrorRecords(const std::string& user, const std::string& password)>;
bool runLogonDialog(const QString& target, const std::string& user, const LogOn& logOn);

}  // namespace snapin
