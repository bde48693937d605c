// A running service: one Service section of one configuration file, with its trace, its
// authentication mechanisms and its own engine environment. Its connections share it, on any
// threads.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <tuple>

#include "platform/file_status.h"
#include "svclayer/config/settings.h"
#include "svclayer/service/trace.h"

namespace svclayer {

struct BREMIPENV;
class EventRouter;
class Mechanisms;

// Who may get in, and how they prove it.
struct AccessRules {
  bool allowsMechanism(std::string_view name) const;

  std::vector<std::string> mechanisms = {};
  std::string kerberosPrincipal = {};
  std::vector<std::string> users = {}, groups = {};
};

// What one version of the file says about a service.
struct ServiceSettings {
  // Null when there is none. Names are compared byte by byte.
  const Settings* findDataSource(const std::string& name) const;

  // The whole file, without what the program's options override in the settings below.
  std::shared_ptr<const BREMDM_Handle> file;
  Settings service;
  std::vector<Settings> dataSources = {};
  // As BREMSRVC_HandleAuthMethods fills them in. Those of administrators are the agent's.
  AccessRules clients = {}, administrators = {};
};

// Throws ServiceError when the file is faulty or has no such service.
ServiceSettings BREMSRVC_LoadSettings(const std::string& path, const std::string& name,
                                      const AttributeList& overrides);

// When a file is to be read again: after a change, and once more when that has settled, since
// another in the same tick of the clock would not have shown. So it is when others may write it,
// which decides what it may say.
struct FileStamp {
  explicit FileStamp(const platform::FileStatus& file)
      : version(file.version()),
        rights(file.st_uid, file.st_gid, file.st_mode),
        isSettled(file.isSettled()) {}
  bool operator==(const FileStamp&) const = default;

  platform::FileVersion version;
  std::tuple<uid_t, gid_t, mode_t> rights;
  bool isSettled;
};

class BREMSRVC {
 public:
  // Starts the service, or throws ServiceError and leaves nothing behind.
  // In a process of its own it is given the attributes that the program overrides, if only none.
  BREMSRVC(const std::string& path, const std::string& name,
           std::optional<AttributeList> ofOwnProcess = {});
  ~BREMSRVC();

  // Reads the file again if it has changed. A faulty file is traced and changes nothing.
  void refresh();
  // The current settings; they stay as they are for whoever holds them.
  std::shared_ptr<const ServiceSettings> settings() const;

  const std::string& name() const { return name_; }
  BREMTRACE& trace() { return trace_; }
  Mechanisms& mechanisms() { return *mechanisms_; }
  // Null in an application, as long as the service has no profile. A process of the service keeps
  // the profiles of its start.
  std::shared_ptr<EventRouter> router();
  // The agent has none.
  bool hasDatabase() const { return database_ != nullptr; }
  BREMIPENV& database() { return *database_; }
  uint32_t nextConnectionNumber() { return ++connectionCount_; }

 private:
  void start();
  void settleMechanisms(ServiceSettings& settings);
  void notice(const std::string& text) const;

  const std::string path_;
  const std::string name_;
  const std::optional<AttributeList> overrides_;
  std::mutex refreshMutex_;
  FileStamp stamp_;
  mutable std::mutex settingsMutex_;
  std::shared_ptr<ServiceSettings> settings_;
  BREMTRACE trace_;
  std::unique_ptr<Mechanisms> mechanisms_;
  std::unique_ptr<BREMIPENV> database_;
  std::atomic<uint32_t> connectionCount_ = 0;

  std::mutex routerMutex_;
  std::shared_ptr<EventRouter> router_;
  // What it was made from, and in which process.
  std::shared_ptr<const ServiceSettings> routerSettings_;
  pid_t routerProcess_ = 0;
};

}  // namespace svclayer
