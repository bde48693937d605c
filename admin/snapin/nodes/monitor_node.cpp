// The node stays whatever a request brings: it is the service's node that removes it, once the
// service has stopped.
#include "admin/snapin/nodes/monitor_node.h"

#include "admin/snapin/nodes/session_nodes.h"

namespace snapin {

MonitorNode::MonitorNode(const RunningService& service)
    : MonitorTreeNode(textOf(Text::kMonitor), kMonitorKind, service, service->getMonitorPath()) {}

bool MonitorNode::reload() {
  if (kRawMonitor.isOn(data()))
    service_->query([](MonitorEngine& monitor) { monitor.queueRoot(true); });
  else if (isLoaded())
    fetch(data().getOption(Option::kRefreshChildren));
  else
    fetch(data().detailLevelAtMost(kPreloadService));
  return false;
}

void MonitorNode::onExpand() {
  ensureLoaded(kPreloadService);
  if (!kRawMonitor.isOn(data())) {
    insertMissingChildren([this](const std::string& name, std::string path) {
      return name == "Sessions" ? makeActiveSessionsNode(service_, std::move(path)) : nullptr;
    });
  } else if (service_->tree() && children().empty()) {
    insertChild(makeRef<MonitorTreeNode>("root", kRawMonitorKind, service_, "root"));
  }
}

// Empty when there is something to list.
QString MonitorNode::noticePage() const {
  if (treeNode()) return {};
  if (service_->tree()) return makeResUrl("html1.htm");
  return makeResUrl(service_->wouldExposePassword() ? "monitor_needs_tls.htm"
                                                    : "monitor_not_connected.htm");
}

ResultView MonitorNode::getResultViewType() {
  ensureLoaded(kPreloadService);
  return {.page = shownPage_ = noticePage()};
}

void MonitorNode::onShow() {
  if (shownPage_.isEmpty()) showItems(counterRows("Sessions"), Text::kItemCount);
}

void MonitorNode::refresh() {
  MonitorTreeNode::refresh();
  if (isShown() && noticePage() != shownPage_) select();
}

void MonitorNode::addMenuItems(IContextMenuCallback& menu) {
  MonitorTreeNode::addMenuItems(menu);
  if (data().isSettingEnabled("EnableRawView"))
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kRawView,
                textOf(Text::kRawViewItem), textOf(Text::kRawMonitorStatus),
                checkedIf(kRawMonitor.isOn(data())));
}

HRESULT MonitorNode::onMenuCommand(CommandId command) {
  if (command != CommandId::kRawView) return MonitorTreeNode::onMenuCommand(command);
  kRawMonitor.toggle(data());
  deleteAllChildren();
  return onRefresh();
}

}  // namespace snapin
