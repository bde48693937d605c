// The node stays whatever a request brings: it is the service's node that removes it, once the
// service has stopped.
#include "admin/snapin/nodes/monitor_node.h"

#include "admin/snapin/nodes/session_nodes.h"

namespace snapin {

CMonDataObject::CMonDataObject(const RunningService& service)
    : CNodeDataObject(textOf(Text::kMonitor), kMonitorKind, service, service->GetMonitorPath()) {}

bool CMonDataObject::Reload() {
  if (kRawMonitor.isOn(data()))
    service_->Query([](MonitorEngine& monitor) { monitor.QueueRoot(true); });
  else if (isLoaded())
    Fetch(data().GetOption(Option::kRefreshChildren));
  else
    Fetch(data().DetailLevelAtMost(kPreloadService));
  return false;
}

void CMonDataObject::OnExpand() {
  EnsureLoaded(kPreloadService);
  if (!kRawMonitor.isOn(data())) {
    InsertMissingChildren([this](const std::string& name, std::string path) {
      return name == "Sessions" ? makeActiveSessionsNode(service_, std::move(path)) : nullptr;
    });
  } else if (service_->tree() && children().empty()) {
    InsertChild(makeRef<CNodeDataObject>("root", kRawMonitorKind, service_, "root"));
  }
}

// Empty when there is something to list.
QString CMonDataObject::noticePage() const {
  if (treeNode()) return {};
  return MakeResUrl(service_->WouldExposePassword() && !service_->tree() ? "monitor_needs_tls.htm"
                                                                         : "html1.htm");
}

ResultView CMonDataObject::GetResultViewType() {
  EnsureLoaded(kPreloadService);
  return {.page = shownPage_ = noticePage()};
}

void CMonDataObject::OnShow() {
  if (shownPage_.isEmpty()) ShowItems(CounterRows("Sessions"), Text::kItemCount);
}

void CMonDataObject::Refresh() {
  CNodeDataObject::Refresh();
  if (IsShown() && noticePage() != shownPage_) Select();
}

void CMonDataObject::AddMenuItems(IContextMenuCallback& menu) {
  CNodeDataObject::AddMenuItems(menu);
  if (data().IsSettingEnabled("EnableRawView"))
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kRawView,
                textOf(Text::kRawViewItem), textOf(Text::kRawMonitorStatus),
                checkedIf(kRawMonitor.isOn(data())));
}

HRESULT CMonDataObject::OnMenuCommand(CommandId command) {
  if (command != CommandId::kRawView) return CNodeDataObject::OnMenuCommand(command);
  kRawMonitor.toggle(data());
  DeleteAllChildren();
  return OnRefresh();
}

}  // namespace snapin
