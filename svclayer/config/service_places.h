// Where a service is found: the address at which its process listens, and the files through which
// the processes of one machine meet. There is no system service manager; these files take its
// place.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "svclayer/config/data_model.h"

namespace svclayer {

// To the tools' addresses, 65535 is no port.
constexpr uint16_t kHighestPort = 65534;

// Attribute 24, as in "tcp://localhost.7430".
struct ConnectInfo {
  std::string host;
  std::optional<uint16_t> port;

  std::string text() const { return "tcp://" + host + '.' + std::to_string(port.value_or(0)); }
};
ConnectInfo parseConnectInfo(std::string_view text);

// They show statements and can stop sessions, so only their owner may use them.
constexpr unsigned kServiceFileMode = 0600;

struct ServiceFiles {
  ServiceFiles(const BREMDM_Handle& model, const BRADM_Entity& service);

  // Whether a process of the service runs: it holds a lock on the file `process`. Throws
  // std::system_error when that file may not be opened.
  bool isActive() const;
  // Whether the agent starts it.
  bool isRegistered() const;
  // For the service's process: takes away what others have laid in these files' places, if it runs
  // as one of the service's accounts.
  void removeForeign() const;

  std::string name;
  // The logging path, else the folder of the configuration file.
  std::string folder;
  std::string process, queue, control, registration, trace, monitor;
  // The queue and its control file in the layout before this one. Programs that were started before
  // an upgrade may still use them, and the present ones get their rights.
  std::string formerQueue, formerControl;
  // Several may write to the folder. So the files count only if they belong to this user, to root,
  // or to one of these: the owners of the configuration file and of the folders.
  std::vector<uid_t> accounts;
};

}  // namespace svclayer
