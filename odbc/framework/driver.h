// What a concrete driver gives the framework: the library that links the entry points defines the
// function `startDriver`. Everything else it supplies by overriding the hooks of `BaseConnection`
// and `BaseStatement`.
#pragma once

#include <atomic>
#include <memory>
#include <string>

namespace odbc {

class BaseConnection;
class BaseEnv;

// The files that belong to the driver library, found from where it was loaded.
struct DriverPaths {
  std::string library;
  std::string folder;
  std::string messageLibrary;  // libNAMEm.so
  std::string settingsFile;    // libNAME.ini

  static DriverPaths of(const std::string& library);
};

// The locale that the settings ask for, such as "de_CH"; empty when they name no language.
std::string messageLocale(const std::string& settingsFile);

// Lives from the first environment until the library is unloaded.
class Driver {
 public:
  virtual ~Driver() = default;
  virtual std::unique_ptr<BaseConnection> createConnection(BaseEnv& environment) = 0;

  std::atomic<int> environments = 0;  // alive at this moment
};

// Defined by the driver library. Called once, at the first environment; null fails that allocation,
// and the next one tries again.
std::unique_ptr<Driver> startDriver(const DriverPaths& paths);

// Selects the language of messages, opens their catalogue and starts the driver, unless that is
// done. Null when it fails.
Driver* loadDriver();

}  // namespace odbc
