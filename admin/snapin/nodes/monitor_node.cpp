// The node stays whatever a request brings: it is the service's node that removes it, once the
// service has stopped.
#include "admin/snapin/nodes/monitor_node.h"

#include "admin/snapin/nodes/session_nodes.h"

namespace snapin {

MonitorNode::MonitorNode(const RunningService& service)
    : MonitorTreeNode(textOf(Text::kMonitor), kMonitorKind, service, service->GetMonitorPath()) {}

bool MonitorNode::Reload() {
  if (kRawMonitor.isOn(data()))
    service_->Query([](MonitorEngine& monitor) { monitor.QueueRoot(true); });
  else if (isLoaded())
    Fetch(data().GetOption(Option::kRefreshChildren));
  else
    Fetch(data().DetailLevelAtMost(kPreloadService));
  return false;
}

void MonitorNode::OnExpand() {
  EnsureLoaded(kPreloadService);
  if (!kRawMonitor.isOn(data())) {
    InsertMissingChildren([this](const std::string& name, std::string path) {
      return name == "Sessions" ? makeActiveSessionsNode(service_, std::move(path)) : nullptr;
    });
  } else if (service_->tree() && children().empty()) {
    InsertChild(makeRef<MonitorTreeNode>("root", kRawMonitorKind, service_, "root"));
  }
}

// Empty when there is something to list.
QString MonitorNode::noticePage() const {
  if (treeNode()) return {};
  return MakeResUrl(service_->WouldExposePassword() && !service_->tree() ? "monitor_needs_tls.htm"
                                                                         : "html1.htm");
}

ResultView MonitorNode::GetResultViewType() {
  EnsureLoaded(kPreloadService);
  return {.page = shownPage_ = noticePage()};
}

void MonitorNode::OnShow() {
  if (shownPage_.isEmpty()) ShowItems(CounterRows("Sessions"), Text::kItemCount);
}

void MonitorNode::Refresh() {
  MonitorTreeNode::Refresh();
  if (IsShown() && noticePage() != shownPage_) Select();
}

void MonitorNode::AddMenuItems(IContextMenuCallback& menu) {
  MonitorTreeNode::AddMenuItems(menu);
  if (data().IsSettingEnabled("EnableRawView"))
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kRawView,
                textOf(Text::kRawViewItem), textOf(Text::kRawMonitorStatus),
                checkedIf(kRawMonitor.isOn(data())));
}

HRESULT MonitorNode::OnMenuCommand(CommandId command) {
  if (command != CommandId::kRawView) return MonitorTreeNode::OnMenuCommand(command);
  kRawMonitor.toggle(data());
  DeleteAllChildren();
  return OnRefresh();
}

}  // namespace snapin
