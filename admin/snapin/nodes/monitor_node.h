// The node "Monitor" of a running service: its counters, and below it the active sessions, or the
// raw tree. Without a monitor it shows a page that says how to get one.
#pragma once

#include "admin/snapin/nodes/monitor_tree_node.h"

namespace snapin {

class MonitorNode : public MonitorTreeNode {
 public:
  explicit MonitorNode(const RunningService& service);

  Images GetImages() override { return {Image::kMonitor}; }
  void OnExpand() override;
  ResultView GetResultViewType() override;
  void OnShow() override;
  bool Reload() override;
  void Refresh() override;
  void AddMenuItems(IContextMenuCallback& menu) override;
  HRESULT OnMenuCommand(CommandId command) override;

 private:
  QString noticePage() const;

  QString shownPage_;
};

}  // namespace snapin
