// The pages General, Advanced and Security of a service. Each holds both `node`, whose sheet it is,
// and `service`, whose attributes it shows and edits.
#pragma once

#include "admin/snapin/nodes/service_node.h"

namespace snapin {

void addServiceGeneralPage(IPropertySheetCallback& sheet, DataObject& node, ServiceNode& service);
void addServiceAdvancedPage(IPropertySheetCallback& sheet, DataObject& node, ServiceNode& service);
// That of the agent is about administrators, that of another service about its users.
void addServiceSecurityPage(IPropertySheetCallback& sheet, DataObject& node, ServiceNode& service);

}  // namespace snapin
