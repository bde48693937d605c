// The page "Debug Log Level". It edits a trace mask without knowing whose: the configured one of a
// service, or the active one of a running service or of a session.
#pragma once

#include "admin/snapin/nodes/node_tools.h"

namespace snapin {

struct LoggingInterface {
  // Empty when it has none.
  virtual std::string getLogPath() { return {}; }
  // Nothing when it is not available.
  virtual std::optional<int32_t> getLevel() = 0;
  // 0 turns logging off. False when it failed, and the user has been told why.
  virtual bool setLevel(int32_t level) = 0;

 protected:
  ~LoggingInterface() = default;
};

// The page holds `node`, which must keep `logging` alive.
void addLoggingPage(IPropertySheetCallback& sheet, ScopeNode& node, LoggingInterface& logging);

// The list that carries a level, to the configuration or to a service.
inline AttributeList logLevelValue(int32_t level) {
  return AttributeList().add(kBREM_ATTRIB_BREMSERVICE_LOGGING, level);
}

}  // namespace snapin
