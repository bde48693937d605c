// Saving makes all these nodes anew, so starting and stopping look their node up by name.
#include "admin/snapin/nodes/manager_service_node.h"

#include "admin/snapin/nodes/event_trace_node.h"
#include "admin/snapin/nodes/monitor_node.h"
#include "admin/snapin/nodes/service_pages.h"
#include "admin/snapin/nodes/shared_monitor_node.h"

namespace snapin {
namespace {

ManagerServiceNode* findServiceNode(DataInterface& data, const std::string& name) {
  const ScopeNode* folder = findFolder(data, kServicesKind);
  const auto hasName = [&](ManagerServiceNode& node) { return node.service().getName() == name; };
  return folder ? findChild<ManagerServiceNode>(*folder, hasName) : nullptr;
}

// Also after a failure, which may mean that others have started or stopped it.
bool showingNewState(DataInterface& data, const std::string& name, bool isDone) {
  data.waitAfterUpdate();
  if (ManagerServiceNode* node = findServiceNode(data, name))
    data.updateAllViews(*node, Hint::kRefresh);
  return isDone;
}

}  // namespace

ManagerServiceNode::ManagerServiceNode(DataInterface& data, const AttributeList& attributes)
    : ScopeNode({}, kManagerServiceKind, data),
      service_(std::make_shared<RunningServiceInterface>(
          data, attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME))),
      configuration_(makeRef<ServiceNode>(data, attributes, true)),
      isAgent_(admin::isAgent(attributes)) {
  service_->update();
  showState();
  service_->onStateChanged = [this] { showState(); };
}

ManagerServiceNode::~ManagerServiceNode() { service_->onStateChanged = {}; }

bool ManagerServiceNode::canStartAndStop() const { return !isAgent_ && data().canManageServices(); }

// A node further down may be the one that notices the change, so the others are left as they are.
void ManagerServiceNode::showState() {
  const char* state = data().isSessionLost()  ? "unknown"
                      : service_->isActive()  ? "active"
                      : service_->isHanging() ? "not responding"
                                              : "inactive";
  setDisplayName(withInserts("%1 [%2]", {getKey(), state}));
  updateScopeItem();
  deleteChildOfKind(kMonitorKind);
  deleteChildOfKind(kSharedMonitorKind);
  if (isExpanded()) insertMonitors();
}

void ManagerServiceNode::insertMonitors() {
  if (!service_->isActive()) return;
  insertChild(makeRef<MonitorNode>(service_));
  if (kSharedMonitorView.isOn(data()) && data().getManagerKind() == ManagerKind::kLocal)
    insertChild(makeRef<SharedMonitorNode>(*service_));
}

void ManagerServiceNode::deleteChildOfKind(NodeKind kind) {
  const auto isOfKind = [&](ScopeNode& child) { return child.kind() == kind; };
  if (auto* child = findChild<ScopeNode>(*this, isOfKind)) deleteChild(*child);
}

void ManagerServiceNode::onExpand() {
  insertChild(configuration_);
  insertMonitors();
  auto trace = makeRef<EventTraceNode>(service_);
  if (!trace->location().isEmpty() || trace->hasProfile()) insertChild(trace);
}

bool ManagerServiceNode::reload() {
  service_->update();
  return false;
}

QString ManagerServiceNode::getTypeText() {
  if (data().isSessionLost()) return "Service (its Agent cannot be asked)";
  if (service_->isHanging()) return "Service that doesn't respond";
  return service_->isActive() ? "Active Service" : "Inactive Service";
}

Images ManagerServiceNode::getImages() {
  if (data().isSessionLost()) return {Image::kNotConnected};
  return {service_->isActive() ? Image::kRunningService : Image::kStoppedService};
}

ResultView ManagerServiceNode::getResultViewType() {
  return {.isTaskpad = !isAgent_ && data().isTaskpadPreferred()};
}

Taskpad ManagerServiceNode::getTaskpad() {
  Taskpad pad{getKey(), getTypeText(), {}};
  if (!canStartAndStop()) return pad;
  pad.tasks = {hasProcess()
                   ? Task{"Stop Service", "Stop this Service", iconName(Image::kStoppedService),
                          int(CommandId::kStopService)}
                   : Task{"Start Service", "Start this Service", iconName(Image::kRunningService),
                          int(CommandId::kStartService)}};
  return pad;
}

void ManagerServiceNode::onSelect(IConsoleVerb& verbs) {
  ScopeNode::onSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_REFRESH, MMC_VERB_PROPERTIES});
  verbs.SetVerbState(MMC_VERB_DELETE, !hasProcess() && !data().isSessionLost());
}

void ManagerServiceNode::addMenuItems(IContextMenuCallback& menu) {
  addMenuSeparator(menu);
  if (canStartAndStop()) {
    const QString name = menuText(getKey());
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kStartService,
                withInserts("&Start \"%1\"", {name}), "Starts the specified Service.",
                greyedUnless(!hasProcess()));
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kStopService,
                withInserts("Sto&p \"%1\"", {name}), "Stops the specified Service.",
                greyedUnless(hasProcess()));
  }
  if (data().getManagerKind() == ManagerKind::kLocal && data().isSettingEnabled("EnableShMonView"))
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_VIEW, CommandId::kSharedMonitor,
                "&Shared Monitor", "View the shared monitor",
                checkedIf(kSharedMonitorView.isOn(data())));
  ScopeNode::addMenuItems(menu);
}

HRESULT ManagerServiceNode::onMenuCommand(CommandId command) {
  switch (command) {
    case CommandId::kStartService: data().startService(service_->getKeyList()); break;
    case CommandId::kStopService: data().stopService(service_->getKeyList()); break;
    case CommandId::kSharedMonitor:
      kSharedMonitorView.toggle(data());
      refresh();
      break;
    case CommandId::kCloseTrace: deleteChildOfKind(kEventTraceKind); break;
    default: return ScopeNode::onMenuCommand(command);
  }
  return S_OK;
}

void ManagerServiceNode::createPropertyPages(IPropertySheetCallback& sheet) {
  sheet.SetTitle(withInserts("%1 Properties", {getKey()}));
  addServiceGeneralPage(sheet, *this, *configuration_);
  addServiceAdvancedPage(sheet, *this, *configuration_);
  addServiceSecurityPage(sheet, *this, *configuration_);
  addLoggingPage(sheet, *this, *service_);
}

// An "inactive" one may have been started meanwhile. Once deleted, it could not be stopped.
HRESULT ManagerServiceNode::onDelete() {
  const bool runs = data().hasProcess(service_->getName());
  if (data().isSessionLost()) return S_FALSE;
  if (!runs) return configuration_->onDelete();
  showMessage("Delete Service",
              withInserts("The Service \"%1\" is running, or has a process that hangs.\n"
                          "It can be deleted once that has ended.",
                          {getKey()}),
              Sign::kStop);
  onRefresh();
  return S_FALSE;
}

// ---- The folder ----

ServicesFolder::ServicesFolder(DataInterface& data)
    : EntityFolder(textOf(Text::kServices), kServicesKind, data, kBREM_ENTITY_SERVICE) {}

void ServicesFolder::onExpand() {
  Entities services = instancesOf(data(), kBREM_ENTITY_SERVICE);
  std::ranges::stable_partition(services, admin::isAgent, &BRADM_Entity::attributes);
  for (const BRADM_Entity& service : services)
    insertChild(makeRef<ManagerServiceNode>(data(), service.attributes));
}

void ServicesFolder::addMenuItems(IContextMenuCallback& menu) {
  addAutoRefreshMenuItems(menu);
  EntityFolder::addMenuItems(menu);
}

// ---- Starting and stopping ----

bool startService(DataInterface& data, const std::string& name) {
  const AttributeList key = keyOfService(name);
  const QString caption = withInserts("Start %1", {name});
  if (data.isServiceChanged(key)) {
    const Answer answer = showMessage(
        caption, "You have made modifications to this Service.\nDo you want to save first?",
        Sign::kWarning, Buttons::kYesNoCancel);
    if (answer == Answer::kCancel || (answer == Answer::kYes && !data.saveConfiguration()))
      return false;
  }
  return confirm(caption,
                 withInserts("You are going to start the Service %1 on %2.\nAre you sure you want "
                             "to continue?\n\nClick Yes to continue.",
                             {name, data.getHost()})) &&
         showingNewState(data, name, ManagementEngine::startService(data.getAdminHandle(), key));
}

bool stopService(DataInterface& data, const std::string& name) {
  const Ref node = findServiceNode(data, name);
  const auto sessions = node ? node->service().getActiveSessionCount() : std::nullopt;
  const bool hangs = node && node->service().isHanging();
  const QString question = withInserts(
      "You are going to stop the Service %1 on %2.\nStopping this Service will cause all open "
      "%3sessions to be terminated.\nOpen sessions may have running transactions which will be "
      "rolled back.\n\n%4Are you sure you want to continue?\n\nClick Yes to continue.",
      {name, data.getHost(), sessions ? withInserts("(%1) ", {*sessions}) : QString(),
       hangs ? "It doesn't respond. If it still doesn't, its process is ended.\n\n" : ""});
  if (!confirm(withInserts("Stop %1", {name}), question, Answer::kNo)) return false;
  if (node) node->service().closeConnection();
  return showingNewState(data, name,
                         ManagementEngine::stopService(data.getAdminHandle(), keyOfService(name)));
}

}  // namespace snapin
