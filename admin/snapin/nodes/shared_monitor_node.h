// The node "Shared Monitor" of a local service. It reads the service's mapped file without asking
// anybody: each entry in use is a child, and a child's rows are the entry's nine counters.
#pragma once

#include "admin/snapin/nodes/running_service.h"

namespace snapin {

class SharedMonitorNode : public ScopeNode {
 public:
  explicit SharedMonitorNode(const RunningServiceInterface& service);

  Images getImages() override { return {Image::kMonitor}; }
  void onExpand() override;
  void onShow() override;
  void onSelect(IConsoleVerb& verbs) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;

 private:
  std::string queueId_;
};

}  // namespace snapin
