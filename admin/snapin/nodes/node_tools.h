// Small things that nodes of every family do alike.
#pragma once

#include "admin/snapin/nodes/node_kinds.h"
#include "admin/snapin/shell/data_interface.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/texts.h"

namespace snapin {

// A bit of one of the two options that switch views.
struct ViewSwitch {
  Option option;
  int32_t bit;

  bool isOn(const DataInterface& data) const { return data.getOption(option) & bit; }
  void toggle(DataInterface& data) const { data.setOption(option, data.getOption(option) ^ bit); }
};
inline constexpr ViewSwitch kRawConfiguration{Option::kConfigurationView, 1};
inline constexpr ViewSwitch kRawMonitor{Option::kMonitorView, 1};
inline constexpr ViewSwitch kSharedMonitorView{Option::kMonitorView, 2};
inline constexpr ViewSwitch kHostLookup{Option::kMonitorView, 4};

inline void enableVerbs(IConsoleVerb& verbs, std::initializer_list<MMC_CONSOLE_VERB> wanted) {
  for (const MMC_CONSOLE_VERB verb : wanted) verbs.SetVerbState(verb, true);
}

// For a row whose double click opens its sheet.
inline void offerProperties(IConsoleVerb& verbs) {
  verbs.SetVerbState(MMC_VERB_PROPERTIES, true);
  verbs.SetDefaultVerb(MMC_VERB_PROPERTIES);
}

// The first child of that class which `isWanted`, or null.
template <typename Node>
Node* findChild(const ScopeNode& parent, const auto& isWanted) {
  for (const Ref<ScopeNode>& child : parent.children())
    if (auto* node = dynamic_cast<Node*>(child.get()); node && isWanted(*node)) return node;
  return nullptr;
}

// A folder of the manager's configuration node; null while that has none of the kind.
inline ScopeNode* findFolder(DataInterface& data, NodeKind kind) {
  return findChild<ScopeNode>(*data.getConfigurationNode(),
                              [&](const ScopeNode& folder) { return folder.kind() == kind; });
}

// Empty for a type that is not loaded. They last until the next edit.
inline const Entities& instancesOf(const DataInterface& data, int32_t type) {
  static const Entities none;
  const Entities* instances = data.getInstanceList(type);
  return instances ? *instances : none;
}

inline AttributeList keyOfService(const std::string& name) {
  return AttributeList().add(kBREM_ATTRIB_BREMSERVICE_NAME, name);
}

}  // namespace snapin
