// The tree that a profile's actions build, and the shared monitor into which the "Sh" actions copy
// their values. For libsvclayer.so itself, and for one thread at a time.
//
// An action on a missing node does nothing, creating an existing node keeps it, and destroying
// takes the subtree. A node's kind shows in its attributes, of which the tools show the first:
//
//   object           Value, if it has one          average     Average, Sum, Population
//   counter          Counter                       statistic   Average, Sum, Population, Min, Max
//   min-max counter  Counter, Min, Max             reference   References
//
// A shared object also has Index, its entry; a shared counter has Offset, its place in the entry of
// its parent.
#pragma once

#include "svclayer/config/service_places.h"
#include "svclayer/events/object_tree.h"
#include "svclayer/events/profile.h"
#include "svclayer/events/shared_monitor.h"

namespace svclayer {

class MonitorTree {
 public:
  // The shared monitor is made beside the service's other files, when an action first needs it.
  MonitorTree(ServiceFiles files, FaultReporter report);
  ~MonitorTree();

  void run(const ProfileAction& action, const EventView& event);
  // Null when there is none.
  const TREE_Node* find(std::string_view path) const;

 private:
  TREE_Node* find(const BREV_TreePathDescriptor& path, const EventView& event) const;
  bool hasRoom();
  TREE_Node* create(TREE_Node& parent, const ProfileAction& action, const EventView& event);
  void destroy(TREE_Node& node);
  SharedMonitor_Entry* entryOf(const TREE_Node* node);
  int32_t* sharedCounterOf(const TREE_Node& node);
  void publish(const TREE_Node& node);
  void withdraw(const TREE_Node& node);

  const ServiceFiles files_;
  const FaultReporter report_;
  const TreePointer tree_ = makeTree();
  size_t bytes_ = 0;  // that the nodes take
  bool hasBeenFull_ = false;
  bool hasTriedSharing_ = false;
  SharedMonitor* shared_ = nullptr;
};

}  // namespace svclayer
