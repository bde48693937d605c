// Showing a window from inside somebody else's process. Qt ends a process whose display fails,
// wants the main thread, and can't be unloaded or share a process with another Qt. So the windows
// are in the program odbcdialogs, which lies beside the libraries and is started for each of them.
#pragma once

#include "odbc/dialogs/channel.h"
#include "platform/callback.h"

namespace odbc::dialogs {

// Waits until the user has closed the window, and gives the program's last message. Whatever else
// the program says goes to `answer`. Gives nothing when there is no display, or the program is
// missing or dies. Any number of threads may call at once.
std::optional<Message> showWindow(const Message& request,
                                  platform::Callback<Message(const Message&)> answer = {});

}  // namespace odbc::dialogs
