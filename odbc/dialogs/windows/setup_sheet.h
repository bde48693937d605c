// The sheet in which a user edits and tests a data source. It writes nothing itself.
#pragma once

#include <functional>

#include "odbc/dialogs/channel.h"

namespace odbc::dialogs {

// Shows the sheet until it is closed. `request` comes from BaseSetup::sheetRequest, and `save`
// leads to BaseSetup::save.
void runSetupSheet(const Message& request, std::function<Message(const Message&)> save);

}  // namespace odbc::dialogs
