// One line to syslog. The C library's own function would leave its socket open. A program that
// becomes a daemon closes that, and the next line would go into whichever of its files has got the
// number.
#include "platform/system_log.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <cerrno>
#include <ctime>
#include <string>

#include "platform/file.h"
#include "platform/text.h"

namespace platform {

// As "<11>Mar 16 12:00:00 python3: text".
void writeSystemLog(int priority, std::string_view text) {
  constexpr size_t kDateStart = 4, kDateLength = 15;  // in "Wed Mar 16 12:00:00 2011"
  const time_t now = time(nullptr);
  char date[32] = "";
  ctime_r(&now, date);
  const std::string line = '<' + std::to_string(LOG_USER | priority) + '>' +
                           std::string(date + kDateStart, kDateLength) + ' ' +
                           program_invocation_short_name + ": " + escapeControls(text);

  constexpr sockaddr_un kLog{AF_UNIX, _PATH_LOG};
  for (const int type : {SOCK_DGRAM, SOCK_STREAM}) {
    const File log(socket(AF_UNIX, type | SOCK_CLOEXEC, 0), _PATH_LOG);
    if (connect(log.descriptor(), reinterpret_cast<const sockaddr*>(&kLog), sizeof kLog) != 0)
      continue;
    // On a stream, a zero ends the line.
    send(log.descriptor(), line.c_str(), line.size() + (type == SOCK_STREAM), MSG_NOSIGNAL);
    return;
  }
}

}  // namespace platform
