// New services are always made from a template. The wizard asks which, and for a name; the port is
// given when the configuration is saved.
#pragma once

#include "admin/snapin/nodes/node_tools.h"

namespace snapin {

// Asks, makes the service in the working copy, and gives its name; nothing when it was cancelled or
// refused. With a `templateKey` only the name is asked for.
std::optional<std::string> runAddServiceWizard(DataInterface& data,
                                               const AttributeList* templateKey);

}  // namespace snapin
