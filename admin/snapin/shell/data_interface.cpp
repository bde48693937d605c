// No command goes on over unsaved edits: when saving them fails, it stops.
#include "admin/snapin/shell/data_interface.h"

#include <QScopeGuard>
#include <QTimer>
#include <thread>

#include "admin/snapin/shell/attribute_dialogs.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/manager_dialogs.h"
#include "admin/snapin/shell/service_engines.h"
#include "admin/snapin/shell/texts.h"
#include "platform/paths.h"

namespace snapin {

using admin::ServiceNames;

DataInterface::DataInterface(ConfigurationNodeMaker* makeNode)
    : AdminEngine([this](Progress state, int percent) { showProgress(state, percent); }),
      makeNode_(makeNode) {}

DataInterface::~DataInterface() = default;

// ---- The console ----

void DataInterface::UpdateAllViews(DataObject& item, Hint hint, DataObject* row) {
  console_->UpdateAllViews(&item, reinterpret_cast<LPARAM>(row), LPARAM(hint));
}

void DataInterface::SetStatusText(const QString& text) { console_->SetStatusText(text); }

ConfigurationNode* DataInterface::GetConfigurationNode() {
  const ManagerKind kind = GetManagerKind();
  if (!configurationNode_ && kind >= ManagerKind::kRemote && kind <= ManagerKind::kOffline)
    configurationNode_ = makeNode_(*this);
  return configurationNode_.get();
}

void DataInterface::showProgress(Progress state, int percent) {
  switch (state) {
    case Progress::kConnecting:
      if (configurationNode_) {
        configurationNode_->SetDisplayName(textOf(Text::kConnectingTo, {GetServiceName()}));
        configurationNode_->UpdateScopeItem();
      }
      return SetStatusText(textOf(Text::kConnectingProgress, {GetHost(), GetPort(), percent}));
    case Progress::kOpening:
      return SetStatusText(textOf(Text::kOpeningProgress, {GetConfigFile(), percent}));
    case Progress::kLoading: return SetStatusText(textOf(Text::kLoadingProgress, {percent}));
    default: return SetStatusText(textOf(Text::kDone));
  }
}

void DataInterface::reloadConfigurationNode() {
  if (!configurationNode_) return;
  configurationNode_->Reload();
  configurationNode_->Refresh();
}

// ---- The connection ----

bool DataInterface::OpenManager() {
  if (!CloseManager()) return false;
  if (GetManagerKind() != ManagerKind::kOffline && !CanConnect()) return false;
  isBusy_ = true;
  const QScopeGuard done([&] { isBusy_ = false; });
  if (GetManagerKind() == ManagerKind::kOffline) return OpenFile(GetConfigFile());

  // A password that has worked is tried once more; one that no longer does is asked for next time.
  AttributeList logon = std::exchange(logonAttributes_, {});
  if (logon.empty() && !rememberedUser().empty()) logon.add(kBRSEC_ATTRIB_UID, rememberedUser());
  if (!OpenRemote({GetAgentHost(), GetPort(), IsSecure(), GetServiceAccount()}, logon))
    return false;
  logonAttributes_ = logon;
  rememberUser(logon.text(kBRSEC_ATTRIB_UID));
  if (!GetAgentName().empty()) rememberServiceName(GetAgentName());
  return true;
}

bool DataInterface::CloseManager() {
  if (isBusy_ || !offerToSave(textOf(Text::kManager))) return false;
  dropConnection();
  return true;
}

void DataInterface::dropConnection() {
  agent_.Close();
  Reset();
  isShownAsLost_ = false;
}

// The nodes are made anew, so this waits until none of them is at work.
void DataInterface::FollowSession() {
  constexpr std::chrono::milliseconds kPause{100};
  if (IsSessionLost() == isShownAsLost_) return;
  if (!sessionTimer_) {
    sessionTimer_ = std::make_unique<QTimer>();
    sessionTimer_->callOnTimeout([this, kPause] {
      if (console_->IsBusy()) return sessionTimer_->start(kPause);
      sessionTimer_->stop();
      isShownAsLost_ = IsSessionLost();
      if (isShownAsLost_) GetAdminHandle().Close();
      if (configurationNode_) UpdateAllViews(*configurationNode_, Hint::kChanged);
    });
  }
  sessionTimer_->start(0);
}

bool DataInterface::CanManageServices() const {
  return IsConnected() && !HasGlobalSettings() && !IsSessionLost();
}

bool DataInterface::offerToSave(const QString& caption) {
  if (!IsModified()) return true;
  const Answer answer = showMessage(caption, textOf(Text::kSaveChangesQuestion), Sign::kWarning,
                                    Buttons::kYesNoCancel);
  return answer == Answer::kNo || (answer == Answer::kYes && saveShowingStatus());
}

bool DataInterface::IsAgentRunning() {
  if (GetManagerKind() == ManagerKind::kRemote) return IsConnected() && !IsSessionLost();
  AdminHandle file;
  Diagnostics ignored;  // said when the manager was opened
  return CanConnect() && file.OpenConfigFile(GetConfigFile(), ignored) &&
         ManagementEngine::PingService(file, localAgentName());
}

AdminHandle& DataInterface::GetAgentAdminHandle() {
  const AttributeList* agent = GetAgentServiceAttributes();
  if (!agent || agent_.connection().IsRemote()) return agent_;
  const std::string port = GetLastPathComponent(agent->text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
  if (port == GetPort() || GetAgentName() == agent->text(kBREM_ATTRIB_BREMSERVICE_NAME))
    agent_.ShareConnection(GetAdminHandle().connection());
  else
    agent_.connection().SetAddress({GetHost(), port, IsSecure(), GetServiceAccount()}, {});
  return agent_;
}

// ---- Services ----

const AttributeList* DataInterface::GetManagerServiceAttributes() const {
  return FindInstance(kBREM_ENTITY_SERVICE, ServiceNames{GetServiceName()}.keys());
}

const AttributeList* DataInterface::GetAgentServiceAttributes() const {
  return FindInstance(kBREM_ENTITY_SERVICE,
                      AttributeList().add(kBREM_ATTRIB_BREMSERVICE_TYPE, kBREM_SERVICETYPE_AGENT));
}

// The manager would call it a failure to be asked about a service that it hasn't been sent yet.
bool DataInterface::PingService(const std::string& name) {
  return IsSaved(kBREM_ENTITY_SERVICE, ServiceNames{name}.keys()) &&
         ManagementEngine::PingService(GetAdminHandle(), name);
}

bool DataInterface::HasProcess(const std::string& name) {
  return IsSaved(kBREM_ENTITY_SERVICE, ServiceNames{name}.keys()) &&
         ManagementEngine::HasProcess(GetAdminHandle(), name);
}

bool DataInterface::SendServiceEvent(const AttributeList& service, int32_t event,
                                     const AttributeList& values) {
  return ManagementEngine::SendServiceEvent(GetAdminHandle(), service, event, values);
}

bool DataInterface::SendSessionEvent(const AttributeList& service, int32_t session, int32_t event,
                                     const AttributeList& values) {
  return ManagementEngine::SendSessionEvent(GetAdminHandle(), service, session, event, values);
}

void DataInterface::WaitAfterUpdate() {
  const std::chrono::milliseconds pause(GetOption(Option::kWaitAfterUpdate));
  runInBackground([&] { std::this_thread::sleep_for(pause); });
}

// ---- The commands ----

bool DataInterface::StartAgent() {
  return confirm(textOf(Text::kStartAgent), textOf(Text::kStartAgentQuestion, {GetHost()})) &&
         controlAgent(true);
}

bool DataInterface::StopAgent() {
  const QString caption = textOf(Text::kStopAgent);
  if (!confirm(caption, textOf(Text::kStopAgentQuestion, {GetHost()}), Answer::kNo) ||
      !offerToSave(caption))
    return false;
  dropConnection();
  return controlAgent(false);
}

bool DataInterface::controlAgent(bool start) {
  Diagnostics diagnostics;
  AdminHandle file;
  bool isDone = ReadLocalAgent() && file.OpenConfigFile(GetConfigFile(), diagnostics);
  if (isDone && !CanConnect()) diagnostics.AddMessage(textOf(Text::kAgentNotFound));
  diagnostics.DoModal();
  const auto control = start ? ManagementEngine::StartService : ManagementEngine::StopService;
  isDone = isDone && CanConnect() && control(file, ServiceNames{localAgentName()}.keys());
  if (isDone) WaitAfterUpdate();
  // After a stop that failed, this connects again.
  if (isDone || !start) reloadConfigurationNode();
  return isDone;
}

bool DataInterface::RevertManager() {
  if (isBusy_ || !offerToSave(textOf(Text::kReload))) return false;
  dropConnection();
  if (GetManagerKind() == ManagerKind::kLocal) ReadLocalAgent();
  reloadConfigurationNode();
  return true;
}

bool DataInterface::saveShowingStatus() {
  SetStatusText(textOf(Text::kSavingConfiguration));
  const bool isSaved = Save();
  SetStatusText(textOf(Text::kDone));
  return isSaved;
}

bool DataInterface::SaveConfiguration() {
  const QString caption = textOf(Text::kSaveConfiguration);
  if (!IsModified() && !confirm(caption, textOf(Text::kSaveUnmodifiedQuestion))) return true;
  const bool isSaved = saveShowingStatus();
  showMessage(caption, textOf(isSaved ? Text::kSaved : Text::kNotSaved), Sign::kInformation);
  if (isSaved && configurationNode_) configurationNode_->Refresh();
  return isSaved;
}

bool DataInterface::SaveConfigurationAs() {
  const std::string path =
      chooseFile(textOf(Text::kSelectConfigurationFile), textOf(Text::kIniFileFilter), true)
          .toStdString();
  if (path.empty()) return false;
  if (platform::canonicalPath(path) == platform::canonicalPath(GetConfigFile()))
    return SaveConfiguration();
  return SaveAs(path);
}

bool DataInterface::ShowStartStopDialog() { return runStartStopDialog(*this); }

bool DataInterface::AddService(const AttributeList* templateKey) {
  return IsConnected() && GetConfigurationNode()->AddService(templateKey);
}

bool DataInterface::StartService(const AttributeList& service) {
  return IsConnected() && GetConfigurationNode()->StartService(service);
}

bool DataInterface::StopService(const AttributeList& service) {
  return IsConnected() && GetConfigurationNode()->StopService(service);
}

std::optional<AttributeList> DataInterface::AddInstanceInteractive(int32_t type) {
  AttributeList keys;
  for (const uint32_t id : GetKeyAttributes(type)) {
    const BRADMCLT_AttrInfo* definition = GetAttributeDefinition(id);
    if (!definition) continue;
    const std::unique_ptr<BREM_Attr, decltype(&BREM_Attr_Destroy)> value(
        BREM_Attr_CreateDefault(id, definition->type, definition->cardinality,
                                definition->validationValues.get()),
        BREM_Attr_Destroy);
    if (value) keys.add(value.get());
  }
  std::optional<AttributeList> instance = askForInstance(*this, keys);
  return instance && AddInstance(type, *instance) ? instance : std::nullopt;
}

}  // namespace snapin
