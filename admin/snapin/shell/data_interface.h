// A manager as its nodes see it: its settings, its configuration with the definitions of its
// attributes, and the commands that concern all of it. There is one for each manager of the
// console, and it outlives its nodes. Operations that fail have told the user why.
#pragma once

#include "admin/snapin/shell/admin_engine.h"
#include "admin/snapin/shell/configuration_node.h"
#include "admin/snapin/shell/manager_settings.h"

namespace snapin {

class DataInterface : public ManagerSettings, public AdminEngine {
 public:
  // ---- The console ----

  IConsole& console() const { return *console_; }
  // Has the item's onViewChange called, at once. Use it for work that doesn't begin in the console,
  // such as a timer's.
  void updateAllViews(DataObject& item, Hint hint, DataObject* row = nullptr);
  void setStatusText(const QString& text);
  // By the keys of a node and those above it.
  std::map<std::vector<QString>, ViewState> viewStates;
  // Made at the first call; null while the manager is of no usable kind.
  ConfigurationNode* getConfigurationNode();

  // ---- The connection ----

  // Connects or opens the file, and loads. If it was open with unsaved edits, it offers to save
  // them first; when that is cancelled or fails, it stays as it was and this is false.
  bool openManager();
  // False when it stays open, for the same reasons.
  bool closeManager();
  // While it is being opened.
  bool isBusy() const { return isBusy_; }
  bool isConnected() const { return !isBusy_ && isLoaded(); }
  bool isAgentRunning();
  // Whether services can be added, started and stopped now.
  bool canManageServices() const;
  // Has the configuration node refreshed soon, if the session was lost or made anew since the last.
  void followSession();
  // The handle of the agent, which is the manager's own unless that is another service.
  AdminHandle& getAgentAdminHandle();
  // The user and password of the last logon, for further connections.
  const AttributeList& getLogonAttributes() { return getAdminHandle().connection().logon(); }

  // ---- Services. A list for one needs only its name. ----

  // Null when the configuration has none.
  const AttributeList* getManagerServiceAttributes() const;
  const AttributeList* getAgentServiceAttributes() const;
  bool pingService(const std::string& name);
  // True also for one that hangs.
  bool hasProcess(const std::string& name);
  bool sendServiceEvent(const AttributeList& service, int32_t event, const AttributeList& values);
  bool sendSessionEvent(const AttributeList& service, int32_t session, int32_t event,
                        const AttributeList& values);
  // Pauses for the option "Wait after Service update".
  void waitAfterUpdate();

  // ---- The commands. Each asks its own questions. ----

  bool startAgent();
  bool stopAgent();
  bool revertManager();
  bool saveConfiguration();
  bool saveConfigurationAs();
  bool showStartStopDialog();
  bool addService(const AttributeList* templateKey = nullptr);
  bool startService(const AttributeList& service);
  bool stopService(const AttributeList& service);
  // Asks for the keys of a new instance and adds it. Its attributes, for which the caller makes a
  // node, or nothing.
  std::optional<AttributeList> addInstanceInteractive(int32_t type);

 protected:
  explicit DataInterface(ConfigurationNodeMaker* makeNode);
  ~DataInterface();
  // If there are unsaved edits. False when the caller must stop.
  bool offerToSave(const QString& caption);

  IConsole* console_ = nullptr;
  Ref<ConfigurationNode> configurationNode_;
  std::unique_ptr<QTimer> sessionTimer_;

 private:
  void showProgress(Progress state, int percent);
  bool saveShowingStatus();
  void dropConnection();
  void showSession();
  bool controlAgent(bool start);
  void reloadConfigurationNode();

  ConfigurationNodeMaker* makeNode_;
  AdminHandle agent_;
  bool isBusy_ = false;
  bool isShownAsLost_ = false;
};

}  // namespace snapin
