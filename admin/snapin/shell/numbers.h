// The numberings that the whole snap-in shares: commands, images, hints and the kinds of node.
#pragma once

#include <QString>

namespace snapin {

// Of menu items, toolbar buttons and tasks. A node gives its own further ones names of this type:
//   constexpr CommandId kKill{7};
enum class CommandId : int {
  kStartAgent = 0,
  kStopAgent = 1,
  kReload = 2,
  kSave = 3,
  kSaveAs = 4,
  kStartService = 5,
  kStopService = 6,
  kAddService = 8,
  kStartStopServices = 11,
  kRawView = 12,
  kNewAttribute = 13,
  kNewDataSource = 14,
  kNewInstance = 17,
  kCreateService = 18,
  kSharedMonitor = 21,
  kTaskpads = 22,
  kCloseTrace = 27,
  kConnect = 29,
  kDisconnect = 30,
  kAutoRefreshMenu = 31,
  kRefreshSlow = 38,
  kRefreshNormal = 39,
  kRefreshFast = 40,
  kRefreshCustom = 41,
  kSeparator = 42,
};

// From 0 to 49; the manager's record keeps a view mode for each. The nodes name theirs.
using NodeKind = int;
inline constexpr NodeKind kUnconfiguredRootKind = 0;
inline constexpr NodeKind kAgentRootKind = 1;
inline constexpr NodeKind kOfflineRootKind = 2;

enum class Image : int {
  kFolder,
  kOpenFolder,
  kManager,
  kConnected,
  kNotConnected,
  kOfflineFile,
  kMonitor,
  kCategory,
  kDataSource,
  kProfile,
  kRunningService,
  kStoppedService,
  kClientSession,
  kAdministrationSession,
  kKeyText,
  kKeyNumber,
  kText,
  kNumber,
  kStatement,
  kCounter,
  kSharedEntry,
  kEventTrace,
  kEvent,
  kErrorEvent,
  kTemplate,
  kCount
};
// Its freedesktop.org name.
QString iconName(Image image);

struct Images {
  Image closed;
  Image open = closed;
};

// What UpdateAllViews asks of an item.
enum class Hint : int {
  kChanged = 9,           // a node runs `refresh`; a row is painted again
  kRemoved = 0x8009,      // a row leaves the pane
  kRefresh = 0x8012,      // a node runs OnRefresh
  kRowInserted = 0x8016,  // a node that is shown inserts the row given with it
};

}  // namespace snapin
