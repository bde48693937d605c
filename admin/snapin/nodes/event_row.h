// One row of an event trace. It stands for an index, and is made whenever the console asks for it.
// Its sheet can step through the other rows.
#pragma once

#include "admin/snapin/nodes/event_trace_node.h"

namespace snapin {

class EventRow : public ResultRow {
 public:
  EventRow(EventTraceNode& trace, uint32_t index);

  QString getColumnText(int column) override;
  void onSelect(IConsoleVerb& verbs) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;

 private:
  const Ref<EventTraceNode> trace_;
  const uint32_t index_;
  std::optional<int32_t> time_;  // nothing when the event cannot be fetched
};

}  // namespace snapin
