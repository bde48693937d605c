// The pages on which a profile is edited: General and Actions for its own node, and for its row
// under a service the one of its kind. A row's page holds the row, which holds the profile.
#pragma once

#include "admin/snapin/nodes/profile_node.h"

namespace snapin {

inline constexpr char kProfileChangesNote[] =
    "Changes take effect when they have been saved and the Service is started again.";

void addProfilePages(IPropertySheetCallback& sheet, ProfileNode& profile);
// "Enable Monitoring", in monitoring_page.cpp.
void addMonitoringPage(IPropertySheetCallback& sheet, DataObject& row, ProfileNode& profile);
// "Events", in events_page.cpp.
void addEventsPage(IPropertySheetCallback& sheet, DataObject& row, ProfileNode& profile,
                   const std::string& service);

}  // namespace snapin
