// No command goes on over unsaved edits: when saving them fails, it stops.
#include "admin/snapin/shell/data_interface.h"

#include <QScopeGuard>
#include <QTimer>
#include <thread>

#include "admin/client/service_control.h"
#include "admin/snapin/shell/attribute_dialogs.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/manager_dialogs.h"
#include "admin/snapin/shell/service_engines.h"
#include "admin/snapin/shell/texts.h"
#include "platform/paths.h"

namespace snapin {

using admin::ServiceNames;

// The callback captures `this` before the members of this class exist, so the engine must not
// report progress from its constructor. showProgress also needs the console, which Initialize
// provides.
DataInterface::DataInterface(ConfigurationNodeMaker* makeNode)
    : AdminEngine([this](Progress state, int percent) { showProgress(state, percent); }),
      makeNode_(makeNode) {}

// Defined here, where QTimer is a complete type: the destructor deletes one through its
// unique_ptr, and the header doesn't include it.
DataInterface::~DataInterface() = default;

// ---- The console ----

void DataInterface::updateAllViews(DataObject& item, Hint hint, DataObject* row) {
  // Component::Notify unpacks the two numbers in this order, the row as `arg` and the hint as
  // `param`.
  console_->UpdateAllViews(&item, reinterpret_cast<LPARAM>(row), LPARAM(hint));
}

void DataInterface::setStatusText(const QString& text) { console_->SetStatusText(text); }

ConfigurationNode* DataInterface::getConfigurationNode() {
  const ManagerKind kind = getManagerKind();
  // The range relies on the order of ManagerKind, where the usable kinds lie from kRemote to
  // kOffline. A node once made is returned whatever the kind is later.
  if (!configurationNode_ && kind >= ManagerKind::kRemote && kind <= ManagerKind::kOffline)
    configurationNode_ = makeNode_(*this);
  return configurationNode_.get();
}

void DataInterface::showProgress(Progress state, int percent) {
  switch (state) {
    case Progress::kConnecting:
      // Connecting is also shown in the tree, in place of the node's name; the other states touch
      // the status bar alone. The node may not exist yet, for instance when the connection comes
      // first.
      if (configurationNode_) {
        configurationNode_->setDisplayName(textOf(Text::kConnectingTo, {getServiceName()}));
        configurationNode_->updateScopeItem();
      }
      return setStatusText(textOf(Text::kConnectingProgress, {getHost(), getPort(), percent}));
    case Progress::kOpening:
      return setStatusText(textOf(Text::kOpeningProgress, {getConfigFile(), percent}));
    case Progress::kLoading: return setStatusText(textOf(Text::kLoadingProgress, {percent}));
    default: return setStatusText(textOf(Text::kDone));
  }
}

void DataInterface::reloadConfigurationNode() {
  if (!configurationNode_) return;
  configurationNode_->reload();
  configurationNode_->refresh();
}

// ---- The connection ----

bool DataInterface::openManager() {
  // Closing comes first, since it may ask about unsaved edits. When it refuses, nothing has
  // changed; when a later step fails, the manager is left closed.
  if (!closeManager()) return false;
  if (getManagerKind() != ManagerKind::kOffline && !canConnect()) return false;
  // Opening reports progress and may ask for a logon, so other commands can arrive meanwhile. With
  // this flag closeManager and revertManager refuse, and isConnected is false. The guard clears it
  // on every way out.
  isBusy_ = true;
  const QScopeGuard done([&] { isBusy_ = false; });
  if (getManagerKind() == ManagerKind::kOffline) return openFile(getConfigFile());

  const AgentAddress address{getAgentHost(), getPort(), isSecure(), getServiceAccount()};
  AttributeList logon;
  // Nobody else gets the password.
  if (address == getAdminHandle().connection().address()) logon = getLogonAttributes();
  // Without a logon to reuse, the remembered name is a mere proposal and comes without a password.
  if (logon.empty() && !rememberedUser().empty()) logon.add(kBRSEC_ATTRIB_UID, rememberedUser());
  if (!openRemote(address, logon)) return false;
  // Reached after success only, so a failed logon doesn't replace the remembered user. An empty
  // agent name is skipped below for the same reason: the old one stays.
  rememberUser(logon.text(kBRSEC_ATTRIB_UID));
  if (!getAgentName().empty()) rememberServiceName(getAgentName());
  return true;
}

bool DataInterface::closeManager() {
  // Busy is tested first, so that no question appears in the middle of opening.
  if (isBusy_ || !offerToSave(textOf(Text::kManager))) return false;
  dropConnection();
  return true;
}

void DataInterface::dropConnection() {
  // The agent's handle may share the manager's connection, see getAgentAdminHandle, so the two are
  // let go together. Without a connection there is no loss to show either, hence the flag.
  agent_.close();
  reset();
  isShownAsLost_ = false;
}

// The nodes are made anew, so this waits until none of them is at work.
void DataInterface::followSession() {
  constexpr std::chrono::milliseconds kPause{100};
  // Compares what the session is with what the nodes show. After a loss the two differ and the
  // timer starts; showSession makes them equal, and further calls return here until the session
  // changes again.
  if (isSessionLost() == isShownAsLost_) return;
  if (!sessionTimer_) {
    sessionTimer_ = std::make_unique<QTimer>();
    sessionTimer_->callOnTimeout([this, kPause] {
      // While the console is at work the timer is set again, to look once more after 100 ms.
      if (console_->IsBusy()) return sessionTimer_->start(kPause);
      // A QTimer repeats until it is stopped; without this the nodes would be refreshed again and
      // again.
      sessionTimer_->stop();
      showSession();
      if (configurationNode_) updateAllViews(*configurationNode_, Hint::kChanged);
    });
  }
  // Zero means on return to the event loop, not within this call, which may come from a node that
  // the refresh would replace. A second call before then just restarts the timer.
  sessionTimer_->start(0);
}

// The nodes must be refreshed afterwards.
void DataInterface::showSession() {
  isShownAsLost_ = isSessionLost();
  if (isShownAsLost_) getAdminHandle().close();
}

bool DataInterface::canManageServices() const {
  return isConnected() && !hasGlobalSettings() && !isSessionLost();
}

bool DataInterface::offerToSave(const QString& caption) {
  if (!isModified()) return true;
  const Answer answer = showMessage(caption, textOf(Text::kSaveChangesQuestion), Sign::kWarning,
                                    Buttons::kYesNoCancel);
  // Yes goes on only if the save succeeds. No goes on with the edits unsaved, and Cancel stops the
  // caller.
  return answer == Answer::kNo || (answer == Answer::kYes && saveShowingStatus());
}

// One that hangs is running, too: it can be stopped, and no other started.
bool DataInterface::isAgentRunning() {
  if (getManagerKind() == ManagerKind::kRemote) return isConnected() && !isSessionLost();
  // For a local or an offline manager the file tells, whether or not the manager is open. A handle
  // of its own reads it, so the question doesn't go through the manager's.
  AdminHandle file;
  Diagnostics ignored;  // said when the manager was opened
  if (!canConnect() || !file.openConfigFile(getConfigFile(), ignored)) return false;
  bool runs = false;
  // An administrator may be one who can't read the files that tell. Then a connect will.
  return admin::BRADMCLT_Manag_IsServiceActive(file.getHandle(), nullptr, {localAgentName()},
                                               runs) != admin::BRADMCLT_Result::Success ||
         runs;
}

AdminHandle& DataInterface::getAgentAdminHandle() {
  const AttributeList* agent = getAgentServiceAttributes();
  // Without an agent in the configuration, or once agent_ has a remote connection, the handle is
  // returned as it is.
  if (!agent || agent_.connection().isRemote()) return agent_;
  const std::string port = getLastPathComponent(agent->text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
  // Same port or same name means that the manager is itself the agent, and its connection is
  // shared instead of logging on twice. With the manager on 7000 and an agent of another name on
  // 7100, agent_ gets the address of 7100 on the same host and an empty logon.
  if (port == getPort() || getAgentName() == agent->text(kBREM_ATTRIB_BREMSERVICE_NAME))
    agent_.shareConnection(getAdminHandle().connection());
  else
    agent_.connection().setAddress({getHost(), port, isSecure(), getServiceAccount()}, {});
  return agent_;
}

// ---- Services ----

const AttributeList* DataInterface::getManagerServiceAttributes() const {
  return findInstance(kBREM_ENTITY_SERVICE, ServiceNames{getServiceName()}.keys());
}

const AttributeList* DataInterface::getAgentServiceAttributes() const {
  // Searched by type and not by name, since the agent can bear any name.
  return findInstance(kBREM_ENTITY_SERVICE,
                      AttributeList().add(kBREM_ATTRIB_BREMSERVICE_TYPE, kBREM_SERVICETYPE_AGENT));
}

// The four requests from here on go through the manager's own handle, not through the agent's.
bool DataInterface::pingService(const std::string& name) {
  return ManagementEngine::pingService(getAdminHandle(), name);
}

bool DataInterface::hasProcess(const std::string& name) {
  return ManagementEngine::hasProcess(getAdminHandle(), name);
}

bool DataInterface::sendServiceEvent(const AttributeList& service, int32_t event,
                                     const AttributeList& values) {
  return ManagementEngine::sendServiceEvent(getAdminHandle(), service, event, values);
}

bool DataInterface::sendSessionEvent(const AttributeList& service, int32_t session, int32_t event,
                                     const AttributeList& values) {
  return ManagementEngine::sendSessionEvent(getAdminHandle(), service, session, event, values);
}

void DataInterface::waitAfterUpdate() {
  const std::chrono::milliseconds pause(getOption(Option::kWaitAfterUpdate));
  // The sleep is off the user's thread. `pause` is captured by reference, so runInBackground must
  // not return before the sleep is over; controlAgent counts on that too, as it reloads right
  // afterwards.
  runInBackground([&] { std::this_thread::sleep_for(pause); });
}

// ---- The commands ----

bool DataInterface::startAgent() {
  return confirm(textOf(Text::kStartAgent), textOf(Text::kStartAgentQuestion, {getHost()})) &&
         controlAgent(true);
}

bool DataInterface::stopAgent() {
  const QString caption = textOf(Text::kStopAgent);
  if (!confirm(caption, textOf(Text::kStopAgentQuestion, {getHost()}), Answer::kNo)) return false;
  // One that hangs can't save our edits, which wait for the next.
  if (isSessionLost()) return controlAgent(false);
  // The order matters: the edits are saved while the agent still runs, then the connection goes,
  // and then the agent is stopped.
  if (!offerToSave(caption)) return false;
  dropConnection();
  return controlAgent(false);
}

// Starts or stops the local agent and brings the nodes up to date. A start that succeeds reloads
// them, and one that fails merely refreshes them. A stop reloads them whether it worked or not,
// unless the session is lost: then they are refreshed, and the edits in them survive.
bool DataInterface::controlAgent(bool start) {
  Diagnostics diagnostics;
  AdminHandle file;
  bool isDone = readLocalAgent() && file.openConfigFile(getConfigFile(), diagnostics);
  // Says why nothing will happen, but leaves isDone true; that is why canConnect is tested again
  // below. After an earlier failure the diagnostics already have their reason.
  if (isDone && !canConnect()) diagnostics.addMessage(textOf(Text::kAgentNotFound));
  diagnostics.doModal();
  const auto control = start ? ManagementEngine::startService : ManagementEngine::stopService;
  isDone = isDone && canConnect() && control(file, ServiceNames{localAgentName()}.keys());
  // The pause comes before the reload, which would otherwise look at a service still on its way up
  // or down.
  if (isDone) waitAfterUpdate();
  // After a stop that failed, this connects again.
  if (start ? isDone : !isSessionLost())
    reloadConfigurationNode();
  else if (configurationNode_)
    configurationNode_->refresh();
  return isDone;
}

bool DataInterface::revertManager() {
  if (isBusy_ || !offerToSave(textOf(Text::kReload))) return false;
  dropConnection();
  // The local agent's settings may have changed outside the console, so they are read again before
  // the nodes connect by them.
  if (getManagerKind() == ManagerKind::kLocal) readLocalAgent();
  reloadConfigurationNode();
  return true;
}

bool DataInterface::saveShowingStatus() {
  setStatusText(textOf(Text::kSavingConfiguration));
  const bool isSaved = save();
  setStatusText(textOf(Text::kDone));
  return isSaved;
}

bool DataInterface::saveConfiguration() {
  const QString caption = textOf(Text::kSaveConfiguration);
  // Declining to save what is unmodified counts as success: nothing is left unsaved.
  if (!isModified() && !confirm(caption, textOf(Text::kSaveUnmodifiedQuestion))) return true;
  // After a failed save the nodes are refreshed only if the session changed with it. If it is as
  // it was shown before, they still hold the edits and are left alone.
  const bool isSaved = saveShowingStatus();
  // Behind the message the window says whether the agent has been lost or reached anew.
  if (configurationNode_ && (isSaved || isSessionLost() != isShownAsLost_)) {
    showSession();
    configurationNode_->refresh();
    console_->ShowChanges();
  }
  showMessage(caption, textOf(isSaved ? Text::kSaved : Text::kNotSaved), Sign::kInformation);
  return isSaved;
}

bool DataInterface::saveConfigurationAs() {
  const std::string path =
      chooseFile(textOf(Text::kSelectConfigurationFile), textOf(Text::kIniFileFilter), true)
          .toStdString();
  if (path.empty()) return false;
  // Compared in canonical form, so that another spelling of the manager's own file is recognized.
  // That choice is an ordinary save, with its refresh and its message.
  if (platform::canonicalPath(path) == platform::canonicalPath(getConfigFile()))
    return saveConfiguration();
  return saveAs(path);
}

bool DataInterface::showStartStopDialog() { return runStartStopDialog(*this); }

bool DataInterface::addService(const AttributeList* templateKey) {
  // Tested first: while the manager is being opened or has nothing loaded, the node is not asked,
  // nor made for this.
  return isConnected() && getConfigurationNode()->addService(templateKey);
}

bool DataInterface::startService(const AttributeList& service) {
  return isConnected() && getConfigurationNode()->startService(service);
}

bool DataInterface::stopService(const AttributeList& service) {
  return isConnected() && getConfigurationNode()->stopService(service);
}

std::optional<AttributeList> DataInterface::addInstanceInteractive(int32_t type) {
  AttributeList keys;
  for (const uint32_t id : getKeyAttributes(type)) {
    const BRADMCLT_AttrInfo* definition = getAttributeDefinition(id);
    // A key without a definition, or without a default value below, is left out of the proposal;
    // the rest are still offered.
    if (!definition) continue;
    const std::unique_ptr<BREM_Attr, decltype(&BREM_Attr_Destroy)> value(
        BREM_Attr_CreateDefault(id, definition->type, definition->cardinality,
                                definition->validationValues.get()),
        BREM_Attr_Destroy);
    if (value) keys.add(value.get());
  }
  std::optional<AttributeList> instance = askForInstance(*this, keys);
  // The attributes come back only if the user gave them and the engine took them. A cancelled
  // question and a refused instance look alike to the caller.
  return instance && addInstance(type, *instance) ? instance : std::nullopt;
}

}  // namespace snapin
