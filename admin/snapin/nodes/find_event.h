// Searching an event trace, from the row that was last found or selected. A search doesn't wrap,
// and a text matches from its start.
#pragma once

#include "admin/snapin/nodes/event_trace_node.h"

namespace snapin {

// Runs the dialog "Find Event", which selects each hit and stays open for the next.
void runFindEventDialog(EventTraceNode& trace);

}  // namespace snapin
