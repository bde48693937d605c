// The sheets of an event trace: what it holds and how full it is, and which events to list.
#pragma once

#include "admin/snapin/nodes/event_trace_node.h"

namespace snapin {

// "General" and "Space Usage", as of the last load.
void addEventTracePages(IPropertySheetCallback& sheet, EventTraceNode& trace);
void runEventFilterSheet(EventTraceNode& trace);

}  // namespace snapin
