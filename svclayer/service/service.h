// A running service: one Service section of one configuration file, with its trace, its
// authentication mechanisms and its own engine environment. Its connections share it, on any
// threads.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "svclayer/config/settings.h"
#include "svclayer/service/trace.h"

namespace svclayer {

struct BREMIPENV;
class Mechanisms;

// What one version of the file says about a service.
struct ServiceSettings {
  // Null when there is none. Names are compared byte by byte.
  const Settings* findDataSource(const std::string& name) const;
  bool allowsMechanism(std::string_view name) const;

  Settings service;
  std::vector<Settings> dataSources = {};
  // These two as BREMSRVC_HandleAuthMethods completes them.
  std::vector<std::string> authMethods = {};
  std::string kerberosPrincipal = {};
};

// Throws ServiceError when the file is faulty or has no such service.
ServiceSettings BREMSRVC_LoadSettings(const std::string& path, const std::string& name);

class BREMSRVC {
 public:
  // Starts the service, or throws ServiceError and leaves nothing behind.
  BREMSRVC(const std::string& path, const std::string& name);
  ~BREMSRVC();

  // Reads the file again if it has changed. A faulty file is traced and changes nothing.
  void refresh();
  // The current settings; they stay as they are for whoever holds them.
  std::shared_ptr<const ServiceSettings> settings() const;

  const std::string& name() const { return name_; }
  BREMTRACE& trace() { return trace_; }
  Mechanisms& mechanisms() { return *mechanisms_; }
  BREMIPENV& database() { return *database_; }
  uint32_t nextConnectionNumber() { return ++connectionCount_; }

 private:
  // Tells one version of a file from the next.
  struct FileStamp {
    int64_t seconds = 0, nanoseconds = 0, size = 0;
    uint64_t inode = 0;
    bool operator==(const FileStamp&) const = default;
  };
  static FileStamp stampOf(const std::string& path);

  const std::string path_;
  const std::string name_;
  std::mutex refreshMutex_;
  FileStamp stamp_;
  mutable std::mutex settingsMutex_;
  std::shared_ptr<ServiceSettings> settings_;
  BREMTRACE trace_;
  std::unique_ptr<Mechanisms> mechanisms_;
  std::unique_ptr<BREMIPENV> database_;
  std::atomic<uint32_t> connectionCount_ = 0;
};

}  // namespace svclayer
