// What identifies a manager and how it is shown: the record that a console file keeps, and what is
// derived from it when the snap-in starts. Texts are UTF-8. Every setter marks the record dirty.
//
// The record has 1796 bytes, little-endian, with texts that end in NUL; the struct is its layout.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace snapin {

enum class ManagerKind : int32_t {
  kNone,
  kRemote,
  kLocal,
  kOffline,
  // An installer's console file has these. They become the two before at their first use.
  kLocalPlaceholder,
  kOfflinePlaceholder,
};

enum class Option {
  kConfigurationView,  // bit 0: the raw view
  kMonitorView,        // bit 0: the raw view; 1: the shared monitor; 2: look hosts up
  kEventBlockSize,
  kWaitAfterUpdate,  // milliseconds
  kDefaultLogLevel,
  kPreloadLevel,  // from 2, the service, to 5, its statements
  kRefreshChildren,
  kOptimizeRefresh,
  kRefreshIcon,
  kCustomRefreshPeriod,  // milliseconds
};

struct ManagerRecord {
  static constexpr int kNodeKinds = 50;
  ManagerRecord();

  int32_t size = 1796;
  int32_t version = 0x60000;
  ManagerKind kind = ManagerKind::kNone;
  char portOrFile[260] = {};
  char host[510] = {};
  uint8_t isSecure = 0;
  char serviceName[260] = {};
  char user[265] = {};
  int32_t customRefreshPeriod = 5000;
  int32_t defaultLogLevel = 7;
  int32_t configurationView = 0;
  int32_t monitorView = 0;
  int32_t viewModes[kNodeKinds];
  int32_t waitAfterUpdate = 2000;
  int32_t preloadLevel = 3;
  uint8_t refreshChildren = 0;
  uint8_t optimizeRefresh = 1;
  uint8_t reserved1[2] = {};
  int32_t eventBlockSize = 256;
  uint8_t refreshIcon = 1;
  uint8_t reserved2[3] = {};
  uint8_t prefersTaskpad = 1;
  uint8_t reserved3[251] = {};
};

class ManagerSettings {
 public:
  ManagerKind getManagerKind() const { return record_.kind; }
  std::string getConfigFile() const { return record_.portOrFile; }
  std::string getHost() const { return record_.host; }
  // By which the agent is connected to, and which its certificate names.
  std::string getAgentHost() const;
  // That of the configuration, for a local manager; else root.
  uid_t getServiceAccount() const;
  // What the host's name was found to be; may be empty.
  const std::string& getHostAddress() const { return hostAddress_; }
  // Of the agent; empty offline, and when the local file names none.
  std::string getPort() const;
  bool isSecure() const;
  bool canConnect() const;
  // Of the agent, as of the last connect.
  std::string getServiceName() const { return record_.serviceName; }

  void setManagerKind(ManagerKind kind);
  // False, and nothing changed, for a text that the record has no room for.
  bool setConfigFile(std::string_view path);
  bool setHost(std::string_view host);
  bool setPort(std::string_view port);
  void setSecure(bool isSecure);

  int32_t getOption(Option option) const;
  void setOption(Option option, int32_t value);
  bool detailLevelAtLeast(int level) const { return record_.preloadLevel >= level; }
  bool detailLevelAtMost(int level) const { return record_.preloadLevel <= level; }
  // A kind that the record has no place for gives 0, and is not stored.
  int32_t getViewMode(int nodeKind) const;
  void setViewMode(int nodeKind, int32_t mode);
  bool isTaskpadPreferred() const { return record_.prefersTaskpad != 0; }
  void setTaskpadPreferred(bool isPreferred);

  // Whether that value of the registry's key Settings is "yes": ShowInternalProperties,
  // CreateLocalMscForInstaller, CreateOfflineMscForInstaller, EnableSaveAs, ShowProfiles,
  // EnableRawView, EnableShMonView or EditTemplates.
  static bool isSettingEnabled(std::string_view name);
  // From the snap-in's INI file; empty when it names none.
  static std::string getInstallerConfigFile();

  std::string_view recordBytes() const;
  // False, and nothing changed, for what is not a whole and sound record.
  bool loadRecord(std::string_view bytes);

 protected:
  // Turns a placeholder into a manager, finds the local agent and looks the host up.
  void completeManagerSettings();
  // Reads the agent's name, host, port and TLS flag from the local file. False, after saying why.
  bool readLocalAgent();
  const std::string& localAgentName() const { return localAgentName_; }
  std::string rememberedUser() const { return record_.user; }
  void rememberUser(std::string_view user);
  void rememberServiceName(std::string_view name);

  bool isDirty_ = false;

 private:
  void lookupManagerHost();
  template <size_t kSize>
  bool store(char (&field)[kSize], std::string_view text);

  ManagerRecord record_;
  std::string localAgentName_;
  std::string localHost_;
  std::string localPort_;
  std::string hostAddress_;
};

}  // namespace snapin
