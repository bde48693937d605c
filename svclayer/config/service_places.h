// Where a service is found: the address at which its process listens, and the files through which
// the processes of one machine meet. There is no system service manager; these files take its
// place.
#pragma once

#include <optional>
#include <string>

#include "svclayer/config/data_model.h"

namespace svclayer {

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

  std::string name;
  // The logging path, else the folder of the configuration file.
  std::string folder;
  std::string process, queue, registration, trace;
};

}  // namespace svclayer
