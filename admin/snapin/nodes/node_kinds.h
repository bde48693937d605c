// The kinds of the nodes below a manager. A console file keeps a view mode for each, so the numbers
// never change.
#pragma once

#include "admin/snapin/shell/numbers.h"

namespace snapin {

enum : NodeKind {
  kAgentConfigurationKind = 3,
  kServicesKind = 5,
  kManagerServiceKind = 7,
  kMonitorKind = 8,
  kActiveSessionsKind = 9,
  kSessionKind = 10,
  kActiveStatementsKind = 11,
  kRawMonitorKind = 13,
  kOfflineConfigurationKind = 14,
  kRawFolderKind = 15,
  kRawInstanceKind = 16,
  kCategoryKind = 17,
  kOfflineServicesKind = 18,
  kServiceKind = 19,
  kServiceSettingsKind = 20,
  kDataSourceKind = 21,
  kServiceProfilesKind = 22,
  kProfilesKind = 23,
  kProfileKind = 24,
  kTemplatesKind = 25,
  kTemplateKind = 26,
  kDataSourcesKind = 27,
  kEventTraceKind = 29,
  kGlobalSettingsKind = 30,
  kRdxInterfacesKind = 31,
  kUidMapsKind = 34,
  kRdxInterfaceKind = 35,
  kUidMapKind = 38,
  kSharedMonitorKind = 39,
  kSharedEntryKind = 40,
};

}  // namespace snapin
