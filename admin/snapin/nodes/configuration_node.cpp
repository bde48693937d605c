// The one child of a manager's root. Its name, image and taskpad say whether the manager is
// connected, and while it is, its children are the folders of the configuration.
#include "admin/snapin/nodes/add_service_wizard.h"
#include "admin/snapin/nodes/manager_service_node.h"

namespace snapin {
namespace {

// Shows a manager's connection as a single node and hangs the configuration's folders below it.
// state() reduces what the data interface reports to one State, and viewOf turns that into the
// name and the taskpad's description and tasks. The first onExpand or getResultViewType, whichever
// comes first, runs reload, which opens or closes the manager. Once connected, onExpand inserts
// either the raw folders or the usual ones. Menu commands change the connection or the raw setting
// and then refresh the node, so that name and children follow.
enum class State {
  kAgentStopped,
  kLocalConnected,
  kLocalNotConnected,
  kRemoteNotConnected,
  kBusy,
  kRemoteConnected,
  kTarskConnected,
  kAgentUnknown,
  kLocalLost,
  kRemoteLost,
};

// A state given without tasks, such as kBusy, gets an empty list and so offers nothing to click.
struct StateView {
  Text name;
  const char* description;
  std::vector<Task> tasks = {};
};

// Builds the whole table on each call and returns a copy of one entry.
StateView viewOf(State state) {
  const Task start{"Start the Agent", "Starts the Agent on the local machine",
                   iconName(Image::kRunningService), int(CommandId::kStartAgent)};
  const Task stop{"Stop the Agent", "Stops the Agent on the local machine",
                  iconName(Image::kStoppedService), int(CommandId::kStopAgent)};
  const Task control{"Start/Stop a Service", "Start or stop a Service", "system-run",
                     int(CommandId::kStartStopServices)};
  const Task create{"Create a Service", "Create a new Service", "list-add",
                    int(CommandId::kAddService)};
  const Task connect{"Connect", "Connect to the Agent again", iconName(Image::kConnected),
                     int(CommandId::kConnect)};
  constexpr const char* kLost = "The connection to the Agent was lost.";
  // In the order of the states.
  const StateView views[] = {
      {Text::kNotRunning, "Agent not running.", {start}},
      {Text::kConnectedTo, "Choose one of the following tasks", {stop, control, create}},
      {Text::kNotConnectedTo, "Not connected to agent", {connect, stop}},
      {Text::kNotConnectedTo,
       "Could not connect to Agent. Its host and port can be changed in the properties of the "
       "manager, the item above this one.",
       {connect}},
      {Text::kConnectingTo, "Connecting to Agent..."},
      {Text::kConnectedTo, "Choose one of the following tasks", {control, create}},
      {Text::kConnectedTo, "Connected to Tarsk Agent"},
      {Text::kAgentNotFound, "Failed to get connection information"},
      {Text::kNotConnectedTo, kLost, {connect, start}},
      {Text::kNotConnectedTo, kLost, {connect}}};
  // The enum value is the index, so a state added or moved in State needs the same change in the
  // table. For example, kRemoteConnected is 5 and picks the sixth entry, with the tasks to control
  // and create services but none to stop the Agent.
  return views[int(state)];
}

class ManagerConfigurationNode : public ConfigurationNode {
 public:
  // The manager's kind is turned into the node's kind here, and isOffline reads it back from there
  // later.
  explicit ManagerConfigurationNode(DataInterface& data)
      : ConfigurationNode({},
                          data.getManagerKind() == ManagerKind::kOffline ? kOfflineConfigurationKind
                                                                         : kAgentConfigurationKind,
                          data) {
    showState();
  }

  QString getKey() override { return "configuration"; }

  Images getImages() override {
    if (isOffline()) return {Image::kOfflineFile};
    return {hasSession() ? Image::kConnected : Image::kNotConnected};
  }

  // Opening may show dialogs, from which the console may come back here.
  bool reload() override {
    // exchange returns the old value, so a nested call finds true and leaves at once, while the
    // outer call finds false and goes on.
    if (std::exchange(isReloading_, true)) return false;
    // Set before the manager is opened, so that a nested onExpand or getResultViewType does not
    // ask for another reload.
    isLoaded_ = true;
    // Only a local agent can be checked this way. The result is kept so that state() can tell an
    // agent that was not running from one that ran but gave no connection.
    isAgentStopped_ = isLocal() && !data().isAgentRunning();
    if (isAgentStopped_)
      data().closeManager();
    else
      data().openManager();
    isReloading_ = false;
    showState();
    return false;
  }

  void refresh() override {
    showState();
    ScopeNode::refresh();
  }

  void onExpand() override {
    // A failed first attempt is not repeated here: the node then simply stays without children
    // until a reload or the Connect command succeeds.
    if (!isLoaded_) reload();
    if (!data().isConnected()) return;
    if (kRawConfiguration.isOn(data()))
      insertRawFolders();
    else
      insertFolders();
  }

  ResultView getResultViewType() override {
    // The console may ask for the view before it expands the node, so the first opening can happen
    // here as well.
    if (!isLoaded_) reload();
    return {.isTaskpad = !isOffline() && data().isTaskpadPreferred()};
  }

  Taskpad getTaskpad() override {
    // The state is worked out anew for each request, so the tasks fit the connection as it is at
    // that moment.
    const StateView view = viewOf(state());
    return {textOf(Text::kTaskpadTitle), view.description, view.tasks};
  }

  void onSelect(IConsoleVerb& verbs) override {
    ScopeNode::onSelect(verbs);
    enableVerbs(verbs, {MMC_VERB_REFRESH});
  }

  void addMenuItems(IContextMenuCallback& menu) override {
    const auto add = [&](CommandId command, Text name, Text status, unsigned flags = 0) {
      addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, command, textOf(name), textOf(status),
                  flags);
    };
    addMenuSeparator(menu);
    if (isLocal()) {
      // Asked once for both items, so that exactly one of them is greyed.
      const bool runs = data().isAgentRunning();
      add(CommandId::kStartAgent, Text::kStartAgentItem, Text::kStartAgentStatus,
          greyedUnless(!runs));
      add(CommandId::kStopAgent, Text::kStopAgentItem, Text::kStopAgentStatus, greyedUnless(runs));
    }
    addMenuSeparator(menu);
    // An offline configuration gets neither item. A lost session counts as none, so Connect is
    // offered then even if the data interface still reports a connection.
    if (!isOffline() && hasSession())
      add(CommandId::kDisconnect, Text::kDisconnectItem, Text::kDisconnectStatus);
    else if (!isOffline())
      add(CommandId::kConnect, Text::kConnectItem, Text::kConnectStatus);
    ScopeNode::addMenuItems(menu);
    if (data().isSettingEnabled("EnableRawView"))
      add(CommandId::kRawView, Text::kRawViewItem, Text::kRawConfigurationStatus,
          checkedIf(kRawConfiguration.isOn(data())));
  }

  HRESULT onMenuCommand(CommandId command) override {
    switch (command) {
      // Both views show the same working copy, so the edits stay.
      case CommandId::kRawView: kRawConfiguration.toggle(data()); break;
      case CommandId::kConnect:
        // Set even if opening fails, since otherwise the next expansion would run reload and try a
        // second time.
        isLoaded_ = true;
        // Success shows that the agent runs. After a failure the flag keeps what the last reload
        // found.
        if (data().openManager()) isAgentStopped_ = false;
        break;
      case CommandId::kDisconnect: data().closeManager(); break;
      default: return ScopeNode::onMenuCommand(command);
    }
    // Reached by the three commands handled above; others have already returned through the base
    // class.
    refresh();
    return S_OK;
  }

  bool addService(const AttributeList* templateKey) override {
    const std::optional<std::string> name = runAddServiceWizard(data(), templateKey);
    if (!name) return false;
    // The folders exist only after expansion, so this has to come before the search for one.
    expand();
    // Offline and connected managers keep their services under different kinds. The cast below
    // needs nodes of both kinds to be EntityFolders. If no folder is found the whole node is
    // refreshed instead, and the result is still true because the service has been made.
    ScopeNode* folder = findFolder(data(), isOffline() ? kOfflineServicesKind : kServicesKind);
    if (folder)
      static_cast<EntityFolder*>(folder)->showNewInstance();
    else
      refresh();
    return true;
  }

  bool startService(const AttributeList& service) override {
    // The qualification is needed: inside the class the bare name finds this method, which hides
    // the function of the namespace.
    return snapin::startService(data(), service.text(kBREM_ATTRIB_BREMSERVICE_NAME));
  }

  bool stopService(const AttributeList& service) override {
    return snapin::stopService(data(), service.text(kBREM_ATTRIB_BREMSERVICE_NAME));
  }

 private:
  bool isOffline() const { return kind() == kOfflineConfigurationKind; }
  bool isLocal() const { return data().getManagerKind() == ManagerKind::kLocal; }
  bool hasSession() const { return data().isConnected() && !data().isSessionLost(); }

  // The order of the tests matters. A busy manager is reported as busy whatever else holds, and a
  // lost session is looked at before isConnected, since hasSession allows for both being true at
  // once. For a local manager with a lost session, a running agent gives kLocalNotConnected with
  // the tasks Connect and Stop, and one that has ended gives kLocalLost with Connect and Start.
  State state() const {
    if (!data().canConnect()) return State::kAgentUnknown;
    if (data().isBusy()) return State::kBusy;
    if (data().isSessionLost() && !isLocal()) return State::kRemoteLost;
    // One that hangs has to be stopped first.
    if (data().isSessionLost())
      return data().isAgentRunning() ? State::kLocalNotConnected : State::kLocalLost;
    const bool isConnected = data().isConnected();
    if (isLocal()) {
      if (isConnected) return State::kLocalConnected;
      return isAgentStopped_ ? State::kAgentStopped : State::kLocalNotConnected;
    }
    if (!isConnected) return State::kRemoteNotConnected;
    return data().hasGlobalSettings() ? State::kTarskConnected : State::kRemoteConnected;
  }

  // Until an agent has answered, its name is not known.
  void showState() {
    const std::string agent = data().getServiceName();
    // Offline the name comes from the configuration file and the state plays no part in it.
    setDisplayName(isOffline()
                       ? textOf(Text::kOfflineName, {data().getConfigFile()})
                       : textOf(viewOf(state()).name, {agent.empty() ? data().getHost() : agent}));
    updateScopeItem();
  }

  void insertFolder(Text name, NodeKind kind, int32_t entityType) {
    insertChild(makeRef<EntityFolder>(textOf(name), kind, data(), entityType));
  }

  void insertFolders() {
    // The global settings, RDX and UID folders appear only if a KOSGLOBAL entity exists. If there
    // are several, an error is traced and the first is used.
    if (const Entities& globals = instancesOf(data(), kBREM_ENTITY_KOSGLOBAL); !globals.empty()) {
      if (globals.size() > 1) TraceStream(TraceStream::kError) << "Multiple KOS globals defined";
      insertChild(makeRef<InstanceNode>(
          textOf(Text::kGlobalSettings), kGlobalSettingsKind,
          std::make_shared<InstanceInterface>(data(), globals[0].type, globals[0].attributes)));
      insertFolder(Text::kRdxInterfaces, kRdxInterfacesKind, kBREM_ENTITY_RDXINTERFACE);
      insertFolder(Text::kUidMaps, kUidMapsKind, kBREM_ENTITY_UIDMAP);
    }
    // Only a manager that is not offline gets the special ServicesFolder; offline, services are
    // listed by a plain EntityFolder.
    if (isOffline())
      insertFolder(Text::kServices, kOfflineServicesKind, kBREM_ENTITY_SERVICE);
    else
      insertChild(makeRef<ServicesFolder>(data()));
    if (data().isSettingEnabled("ShowProfiles"))
      insertFolder(Text::kProfiles, kProfilesKind, kBREM_ENTITY_PROFILE);
    insertFolder(Text::kServiceTemplates, kTemplatesKind, kBREM_ENTITY_SERVICETEMPLATE);
  }

  void insertRawFolders() {
    // A copy, since loading a type changes the working copy.
    for (const BRADM_Entity& definition :
         Entities(instancesOf(data(), kBREM_ENTITY_TYPEDEFINITION))) {
      // A definition without a type or name is traced and skipped, and if both are absent the type
      // is the one reported. A type that cannot be loaded ends the loop instead, leaving the
      // folders inserted so far.
      const BREM_Attr* type = definition.attributes.find(kBREM_ATTRIB_ENTITYTYPE);
      const BREM_Attr* name = definition.attributes.find(kBREM_ATTRIB_ENTITYNAME);
      if (!type || !name)
        TraceStream(TraceStream::kError)
            << textOf(type ? Text::kNoEntityName : Text::kNoEntityType);
      else if (!data().loadEntityType(BREM_Attr_GetInteger(type)))
        return;
      else
        insertChild(makeRef<EntityFolder>(attrValueToString(name), kRawFolderKind, data(),
                                          BREM_Attr_GetInteger(type)));
    }
  }

  // Says that opening has been tried, not that it succeeded.
  bool isLoaded_ = false;
  bool isReloading_ = false;
  // What the last reload saw, not the present state; a successful Connect clears it.
  bool isAgentStopped_ = false;
};

}  // namespace

Ref<ConfigurationNode> makeConfigurationNode(DataInterface& data) {
  return makeRef<ManagerConfigurationNode>(data);
}

}  // namespace snapin
