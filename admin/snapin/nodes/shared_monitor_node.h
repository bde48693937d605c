// The node "Shared Monitor" of a local service. It reads the service's mapped file without asking
// anybody: each entry in use is a child, and a child's rows are the entry's nine counters.
#pragma once

#include "admin/snapin/nodes/running_service.h"

namespace snapin {

class SharedMonitorNode : public ScopeNode {
 public:
  explicit SharedMonitorNode(const RunningServiceInterface& service);

  Images GetImages() override { return {Image::kMonitor}; }
  void OnExpand() override;
  void OnShow() override;
  void OnSelect(IConsoleVerb& verbs) override;
  void CreatePropertyPages(IPropertySheetCallback& sheet) override;

 private:
  std::string queueId_;
};

}  // namespace snapin
