// Saving makes all these nodes anew, so starting and stopping look their node up by name.
#include "admin/snapin/nodes/manager_service_node.h"

#include "admin/snapin/nodes/event_trace_node.h"
#include "admin/snapin/nodes/monitor_node.h"
#include "admin/snapin/nodes/service_pages.h"
#include "admin/snapin/nodes/shared_monitor_node.h"

namespace snapin {
namespace {

ManagerServiceNode* FindServiceNode(DataInterface& data, const std::string& name) {
  const ScopeNode* folder = findFolder(data, kServicesKind);
  const auto hasName = [&](ManagerServiceNode& node) { return node.service().GetName() == name; };
  return folder ? findChild<ManagerServiceNode>(*folder, hasName) : nullptr;
}

bool showNewState(DataInterface& data, const std::string& name) {
  data.WaitAfterUpdate();
  if (ManagerServiceNode* node = FindServiceNode(data, name))
    data.UpdateAllViews(*node, Hint::kRefresh);
  return true;
}

}  // namespace

ManagerServiceNode::ManagerServiceNode(DataInterface& data, const AttributeList& attributes)
    : ScopeNode({}, kManagerServiceKind, data),
      service_(std::make_shared<RunningServiceInterface>(
          data, attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME))),
      configuration_(makeRef<ServiceNode>(data, attributes, true)),
      isAgent_(admin::isAgent(attributes)) {
  service_->Update();
  showState();
  service_->onStateChanged = [this] { showState(); };
}

ManagerServiceNode::~ManagerServiceNode() { service_->onStateChanged = {}; }

bool ManagerServiceNode::canStartAndStop() const { return !isAgent_ && data().CanManageServices(); }

// A node further down may be the one that notices the change, so the others are left as they are.
void ManagerServiceNode::showState() {
  const char* state = data().IsSessionLost()  ? "unknown"
                      : service_->IsActive()  ? "active"
                      : service_->IsHanging() ? "not responding"
                                              : "inactive";
  SetDisplayName(withInserts("%1 [%2]", {GetKey(), state}));
  UpdateScopeItem();
  deleteChildOfKind(kMonitorKind);
  deleteChildOfKind(kSharedMonitorKind);
  if (IsExpanded()) insertMonitors();
}

void ManagerServiceNode::insertMonitors() {
  if (!service_->IsActive()) return;
  InsertChild(makeRef<MonitorNode>(service_));
  if (kSharedMonitorView.isOn(data()) && data().GetManagerKind() == ManagerKind::kLocal)
    InsertChild(makeRef<SharedMonitorNode>(*service_));
}

void ManagerServiceNode::deleteChildOfKind(NodeKind kind) {
  const auto isOfKind = [&](ScopeNode& child) { return child.kind() == kind; };
  if (auto* child = findChild<ScopeNode>(*this, isOfKind)) DeleteChild(*child);
}

void ManagerServiceNode::OnExpand() {
  InsertChild(configuration_);
  insertMonitors();
  auto trace = makeRef<EventTraceNode>(service_);
  if (!trace->location().isEmpty() || trace->hasProfile()) InsertChild(trace);
}

bool ManagerServiceNode::Reload() {
  service_->Update();
  return false;
}

QString ManagerServiceNode::GetTypeText() {
  if (data().IsSessionLost()) return "Service (its Agent cannot be asked)";
  if (service_->IsHanging()) return "Service that doesn't respond";
  return service_->IsActive() ? "Active Service" : "Inactive Service";
}

Images ManagerServiceNode::GetImages() {
  if (data().IsSessionLost()) return {Image::kNotConnected};
  return {service_->IsActive() ? Image::kRunningService : Image::kStoppedService};
}

ResultView ManagerServiceNode::GetResultViewType() {
  return {.isTaskpad = !isAgent_ && data().IsTaskpadPreferred()};
}

Taskpad ManagerServiceNode::GetTaskpad() {
  Taskpad pad{GetKey(), GetTypeText(), {}};
  if (!canStartAndStop()) return pad;
  pad.tasks = {hasProcess()
                   ? Task{"Stop Service", "Stop this Service", iconName(Image::kStoppedService),
                          int(CommandId::kStopService)}
                   : Task{"Start Service", "Start this Service", iconName(Image::kRunningService),
                          int(CommandId::kStartService)}};
  return pad;
}

void ManagerServiceNode::OnSelect(IConsoleVerb& verbs) {
  ScopeNode::OnSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_REFRESH, MMC_VERB_PROPERTIES});
  verbs.SetVerbState(MMC_VERB_DELETE, !hasProcess() && !data().IsSessionLost());
}

void ManagerServiceNode::AddMenuItems(IContextMenuCallback& menu) {
  AddMenuSeparator(menu);
  if (canStartAndStop()) {
    const QString name = menuText(GetKey());
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kStartService,
                withInserts("&Start \"%1\"", {name}), "Starts the specified Service.",
                greyedUnless(!hasProcess()));
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kStopService,
                withInserts("Sto&p \"%1\"", {name}), "Stops the specified Service.",
                greyedUnless(hasProcess()));
  }
  if (data().GetManagerKind() == ManagerKind::kLocal && data().IsSettingEnabled("EnableShMonView"))
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, CommandId::kSharedMonitor,
                "&Shared Monitor", "View the shared monitor",
                checkedIf(kSharedMonitorView.isOn(data())));
  ScopeNode::AddMenuItems(menu);
}

HRESULT ManagerServiceNode::OnMenuCommand(CommandId command) {
  switch (command) {
    case CommandId::kStartService: data().StartService(service_->GetKeyList()); break;
    case CommandId::kStopService: data().StopService(service_->GetKeyList()); break;
    case CommandId::kSharedMonitor:
      kSharedMonitorView.toggle(data());
      Refresh();
      break;
    case CommandId::kCloseTrace: deleteChildOfKind(kEventTraceKind); break;
    default: return ScopeNode::OnMenuCommand(command);
  }
  return S_OK;
}

void ManagerServiceNode::CreatePropertyPages(IPropertySheetCallback& sheet) {
  sheet.SetTitle(withInserts("%1 Properties", {GetKey()}));
  addServiceGeneralPage(sheet, *this, *configuration_);
  addServiceAdvancedPage(sheet, *this, *configuration_);
  addServiceSecurityPage(sheet, *this, *configuration_);
  addLoggingPage(sheet, *this, *service_);
}

// An "inactive" one may have been started meanwhile. Once deleted, it could not be stopped.
HRESULT ManagerServiceNode::OnDelete() {
  const bool runs = data().HasProcess(service_->GetName());
  if (data().IsSessionLost()) return S_FALSE;
  if (!runs) return configuration_->OnDelete();
  showMessage("Delete Service",
              withInserts("The Service \"%1\" is running, or has a process that hangs.\n"
                          "It can be deleted once that has ended.",
                          {GetKey()}),
              Sign::kStop);
  OnRefresh();
  return S_FALSE;
}

// ---- The folder ----

ServicesFolder::ServicesFolder(DataInterface& data)
    : EntityFolder(textOf(Text::kServices), kServicesKind, data, kBREM_ENTITY_SERVICE) {}

void ServicesFolder::OnExpand() {
  Entities services = instancesOf(data(), kBREM_ENTITY_SERVICE);
  std::ranges::stable_partition(services, admin::isAgent, &BRADM_Entity::attributes);
  for (const BRADM_Entity& service : services)
    InsertChild(makeRef<ManagerServiceNode>(data(), service.attributes));
}

void ServicesFolder::AddMenuItems(IContextMenuCallback& menu) {
  AddAutoRefreshMenuItems(menu);
  EntityFolder::AddMenuItems(menu);
}

// ---- Starting and stopping ----

bool startService(DataInterface& data, const std::string& name) {
  const AttributeList key = keyOfService(name);
  const QString caption = withInserts("Start %1", {name});
  if (data.IsServiceChanged(key)) {
    const Answer answer = showMessage(
        caption, "You have made modifications to this Service.\nDo you want to save first?",
        Sign::kWarning, Buttons::kYesNoCancel);
    if (answer == Answer::kCancel || (answer == Answer::kYes && !data.SaveConfiguration()))
      return false;
  }
  return confirm(caption,
                 withInserts("You are going to start the Service %1 on %2.\nAre you sure you want "
                             "to continue?\n\nClick Yes to continue.",
                             {name, data.GetHost()})) &&
         ManagementEngine::StartService(data.GetAdminHandle(), key) && showNewState(data, name);
}

bool stopService(DataInterface& data, const std::string& name) {
  const Ref node = FindServiceNode(data, name);
  const auto sessions = node ? node->service().GetActiveSessionCount() : std::nullopt;
  const bool hangs = node && node->service().IsHanging();
  const QString question = withInserts(
      "You are going to stop the Service %1 on %2.\nStopping this Service will cause all open "
      "%3sessions to be terminated.\nOpen sessions may have running transactions which will be "
      "rolled back.\n\n%4Are you sure you want to continue?\n\nClick Yes to continue.",
      {name, data.GetHost(), sessions ? withInserts("(%1) ", {*sessions}) : QString(),
       hangs ? "It doesn't respond. If it still doesn't, its process is ended.\n\n" : ""});
  if (!confirm(withInserts("Stop %1", {name}), question, Answer::kNo)) return false;
  if (node) node->service().CloseConnection();
  return ManagementEngine::StopService(data.GetAdminHandle(), keyOfService(name)) &&
         showNewState(data, name);
}

}  // namespace snapin
