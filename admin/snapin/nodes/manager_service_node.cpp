// Saving makes all these nodes anew, so starting and stopping look their node up by name.
#include "admin/snapin/nodes/manager_service_node.h"

#include "admin/snapin/nodes/event_trace_node.h"
#include "admin/snapin/nodes/monitor_node.h"
#include "admin/snapin/nodes/service_pages.h"
#include "admin/snapin/nodes/shared_monitor_node.h"

namespace snapin {
namespace {

CMgrSrvcDataObject* FindServiceNode(DataInterface& data, const std::string& name) {
  const CScopeDataObject* folder = findFolder(data, kServicesKind);
  const auto hasName = [&](CMgrSrvcDataObject& node) { return node.service().GetName() == name; };
  return folder ? findChild<CMgrSrvcDataObject>(*folder, hasName) : nullptr;
}

bool showNewState(DataInterface& data, const std::string& name) {
  data.WaitAfterUpdate();
  if (CMgrSrvcDataObject* node = FindServiceNode(data, name))
    data.UpdateAllViews(*node, Hint::kRefresh);
  return true;
}

}  // namespace

CMgrSrvcDataObject::CMgrSrvcDataObject(DataInterface& data, const AttributeList& attributes)
    : CScopeDataObject({}, kManagerServiceKind, data),
      service_(std::make_shared<ServiceManagerInfce>(
          data, attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME))),
      configuration_(makeRef<CSrvcDataObject>(data, attributes, true)),
      isAgent_(admin::isAgent(attributes)) {
  service_->Update();
  showState();
  service_->onStateChanged = [this] { showState(); };
}

CMgrSrvcDataObject::~CMgrSrvcDataObject() { service_->onStateChanged = {}; }

bool CMgrSrvcDataObject::canStartAndStop() const { return !isAgent_ && data().CanManageServices(); }

// A node further down may be the one that notices the change, so the others are left as they are.
void CMgrSrvcDataObject::showState() {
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

void CMgrSrvcDataObject::insertMonitors() {
  if (!service_->IsActive()) return;
  InsertChild(makeRef<CMonDataObject>(service_));
  if (kSharedMonitorView.isOn(data()) && data().GetManagerKind() == ManagerKind::kLocal)
    InsertChild(makeRef<CShMonDataObject>(*service_));
}

void CMgrSrvcDataObject::deleteChildOfKind(NodeKind kind) {
  const auto isOfKind = [&](CScopeDataObject& child) { return child.kind() == kind; };
  if (auto* child = findChild<CScopeDataObject>(*this, isOfKind)) DeleteChild(*child);
}

void CMgrSrvcDataObject::OnExpand() {
  InsertChild(configuration_);
  insertMonitors();
  auto trace = makeRef<CLogDataObject>(service_);
  if (!trace->location().isEmpty() || trace->hasProfile()) InsertChild(trace);
}

bool CMgrSrvcDataObject::Reload() {
  service_->Update();
  return false;
}

QString CMgrSrvcDataObject::GetTypeText() {
  if (data().IsSessionLost()) return "Service (its Agent cannot be asked)";
  if (service_->IsHanging()) return "Service that doesn't respond";
  return service_->IsActive() ? "Active Service" : "Inactive Service";
}

Images CMgrSrvcDataObject::GetImages() {
  if (data().IsSessionLost()) return {Image::kNotConnected};
  return {service_->IsActive() ? Image::kRunningService : Image::kStoppedService};
}

ResultView CMgrSrvcDataObject::GetResultViewType() {
  return {.isTaskpad = !isAgent_ && data().IsTaskpadPreferred()};
}

Taskpad CMgrSrvcDataObject::GetTaskpad() {
  Taskpad pad{GetKey(), GetTypeText(), {}};
  if (!canStartAndStop()) return pad;
  pad.tasks = {hasProcess()
                   ? Task{"Stop Service", "Stop this Service", iconName(Image::kStoppedService),
                          int(CommandId::kStopService)}
                   : Task{"Start Service", "Start this Service", iconName(Image::kRunningService),
                          int(CommandId::kStartService)}};
  return pad;
}

void CMgrSrvcDataObject::OnSelect(IConsoleVerb& verbs) {
  CScopeDataObject::OnSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_REFRESH, MMC_VERB_PROPERTIES});
  verbs.SetVerbState(MMC_VERB_DELETE, !hasProcess() && !data().IsSessionLost());
}

void CMgrSrvcDataObject::AddMenuItems(IContextMenuCallback& menu) {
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
  CScopeDataObject::AddMenuItems(menu);
}

HRESULT CMgrSrvcDataObject::OnMenuCommand(CommandId command) {
  switch (command) {
    case CommandId::kStartService: data().StartService(service_->GetKeyList()); break;
    case CommandId::kStopService: data().StopService(service_->GetKeyList()); break;
    case CommandId::kSharedMonitor:
      kSharedMonitorView.toggle(data());
      Refresh();
      break;
    case CommandId::kCloseTrace: deleteChildOfKind(kEventTraceKind); break;
    default: return CScopeDataObject::OnMenuCommand(command);
  }
  return S_OK;
}

void CMgrSrvcDataObject::CreatePropertyPages(IPropertySheetCallback& sheet) {
  sheet.SetTitle(withInserts("%1 Properties", {GetKey()}));
  addServiceGeneralPage(sheet, *this, *configuration_);
  addServiceAdvancedPage(sheet, *this, *configuration_);
  addServiceSecurityPage(sheet, *this, *configuration_);
  addLoggingPage(sheet, *this, *service_);
}

// An "inactive" one may have been started meanwhile. Once deleted, it could not be stopped.
HRESULT CMgrSrvcDataObject::OnDelete() {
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

CSREDataObject::CSREDataObject(DataInterface& data)
    : CEntDataObject(textOf(Text::kServices), kServicesKind, data, kBREM_ENTITY_SERVICE) {}

void CSREDataObject::OnExpand() {
  Entities services = instancesOf(data(), kBREM_ENTITY_SERVICE);
  std::ranges::stable_partition(services, admin::isAgent, &BRADM_Entity::attributes);
  for (const BRADM_Entity& service : services)
    InsertChild(makeRef<CMgrSrvcDataObject>(data(), service.attributes));
}

void CSREDataObject::AddMenuItems(IContextMenuCallback& menu) {
  AddAutoRefreshMenuItems(menu);
  CEntDataObject::AddMenuItems(menu);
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
