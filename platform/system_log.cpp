// One line to syslog.
#include "platform/system_log.h"

#include "platform/text.h"

namespace platform {

void writeSystemLog(int priority, std::string_view text) {
  syslog(LOG_USER | priority, "%s", escapeControls(text).c_str());
}

}  // namespace platform
