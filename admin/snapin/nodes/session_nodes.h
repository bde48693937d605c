// The folder "Active Sessions" of a monitor. Below it each open session has a node, with which it
// is described, given a log level or killed, and below that the folder of its statements.
#pragma once

#include "admin/snapin/nodes/monitor_tree_node.h"

namespace snapin {

// `path` is that of the service's "Sessions".
Ref<MonitorTreeNode> makeActiveSessionsNode(RunningService service, std::string path);

}  // namespace snapin
