// Where the shell meets the nodes: the one child of a manager's root. The shell makes it through a
// function that the library's exports hand in, and knows no other node.
#pragma once

#include "admin/snapin/shell/scope_node.h"
#include "svclayer/config/attribute_list.h"

namespace snapin {

// The shell calls `reload` and then `refresh` when the agent has been started or stopped, and for
// the command Reload; `refresh` alone after a save, which has read the working copy anew, and when
// the session is lost.
class ConfigurationNode : public ScopeNode {
 public:
  using ScopeNode::ScopeNode;

  // Behind DataInterface's operations of these names. Each asks the user what it needs to.
  virtual bool addService(const svclayer::AttributeList* templateKey) = 0;
  virtual bool startService(const svclayer::AttributeList& service) = 0;
  virtual bool stopService(const svclayer::AttributeList& service) = 0;
};

// For a remote, a local or an offline manager.
using ConfigurationNodeMaker = Ref<ConfigurationNode>(DataInterface& data);
// The nodes define it.
ConfigurationNodeMaker makeConfigurationNode;

}  // namespace snapin
