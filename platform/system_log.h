// The machine's own log, for what must be told although no trace file is open.
#pragma once

#include <syslog.h>

#include <string_view>

namespace platform {

// `priority` is LOG_ERR, LOG_INFO or the like. The text stays one line, whatever it holds.
void writeSystemLog(int priority, std::string_view text);

}  // namespace platform
