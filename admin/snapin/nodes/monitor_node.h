// The node "Monitor" of a running service: its counters, and below it the active sessions, or the
// raw tree. Without a monitor it shows a page that says how to get one.
#pragma once

#include "admin/snapin/nodes/monitor_tree_node.h"

namespace snapin {

class MonitorNode : public MonitorTreeNode {
 public:
  explicit MonitorNode(const RunningService& service);

  Images getImages() override { return {Image::kMonitor}; }
  void onExpand() override;
  ResultView getResultViewType() override;
  void onShow() override;
  bool reload() override;
  void refresh() override;
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;

 private:
  QString noticePage() const;

  QString shownPage_;
};

}  // namespace snapin
