// What the tests of the driver's libraries share: a current error list to look into.
#pragma once

#include "odbc/base/errors.h"
#include "platform/text.h"

namespace odbc {

// The thread's current error list while it lives.
class CapturedErrors : public KvErrorList {
 public:
  // Both empty the list. The first gives the texts, the second the SQLSTATEs, with "|" between
  // them.
  std::string takeTexts() {
    return take([](const KvError& error) { return error.getText(); });
  }
  std::string takeStates() {
    return take([](const KvError& error) { return kvSqlStateText(error.state); });
  }

 private:
  template <class Part>
  std::string take(Part part) {
    std::string joined;
    for (const auto& error : *this)
      joined += (joined.empty() ? "" : "|") + platform::toUtf8(part(*error));
    clear();
    return joined;
  }

  KvErrorScope scope_{*this};
};

}  // namespace odbc
