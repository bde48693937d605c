// The children are always made from the working copy, also after something has been added.
#include "admin/snapin/nodes/entity_folder.h"

#include "admin/snapin/nodes/instance_node.h"

namespace snapin {

// Makes a child node for each instance of one entity type and adds further instances by menu
// command or paste. Either way ends in showNewInstance, which rebuilds the children and selects
// the last, so it depends on the working copy appending new instances. With no children nothing is
// selected.
void EntityFolder::showNewInstance() {
  refresh();
  expand();
  if (!children().empty()) children().back()->select();
}

void EntityFolder::onExpand() {
  // Counts only the nodes that get a numbered name, starting at #0. Outside raw folders these are
  // the instances for which createForEntityType gives no node.
  int number = 0;
  for (const BRADM_Entity& entity : instancesOf(data(), entityType_)) {
    Ref<InstanceNode> node;
    if (kind() != kRawFolderKind) node = InstanceNode::createForEntityType(data(), entity);
    if (!node)
      node = makeRef<InstanceNode>(
          withInserts("%1 #%2", {getDisplayName(), number++}), kRawInstanceKind,
          std::make_shared<InstanceInterface>(data(), entityType_, entity.attributes));
    insertChild(node);
  }
}

void EntityFolder::onShow() {
  if (kind() == kProfilesKind) setDescBarText("Open a profile to see which Service it is for.");
  if (kind() == kTemplatesKind && !data().hasGlobalSettings())
    setDescBarText("Double-click a template to create a Service from it.");
}

Images EntityFolder::getImages() {
  // Folders of services and profiles keep one image; the others take theirs from the base class.
  const bool staysClosed =
      entityType_ == kBREM_ENTITY_SERVICE || entityType_ == kBREM_ENTITY_PROFILE;
  return staysClosed ? Images{Image::kFolder} : ScopeNode::getImages();
}

void EntityFolder::onSelect(IConsoleVerb& verbs) {
  ScopeNode::onSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_PASTE, MMC_VERB_REFRESH});
}

void EntityFolder::addMenuItems(IContextMenuCallback& menu) {
  // Tested first, so a raw folder of services offers a new instance and not the service item.
  if (kind() == kRawFolderKind)
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kNewInstance,
                textOf(Text::kInstanceItem, {menuText(getDisplayName())}),
                textOf(Text::kInstanceStatus, {getDisplayName()}));
  else if (entityType_ == kBREM_ENTITY_SERVICE && !data().hasGlobalSettings())
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kAddService,
                textOf(Text::kServiceItem), textOf(Text::kServiceStatus));
  ScopeNode::addMenuItems(menu);
}

HRESULT EntityFolder::onMenuCommand(CommandId command) {
  if (command != CommandId::kNewInstance) return ScopeNode::onMenuCommand(command);
  // The children are rebuilt only if something was added, but the command counts as handled either
  // way.
  if (data().addInstanceInteractive(entityType_)) showNewInstance();
  return S_OK;
}

// Accepts only an instance node that can be copied, has this folder's entity type and belongs to
// the very same data interface object, so nothing is pasted from one manager into another.
HRESULT EntityFolder::onQueryPaste(DataObject& copied) {
  auto* node = dynamic_cast<InstanceNode*>(&copied);
  const bool fits = node && node->canCopy() && &node->data() == &data() &&
                    node->instance().getEntityType() == entityType_;
  return fits ? S_OK : S_FALSE;
}

HRESULT EntityFolder::onPaste(DataObject& copied) {
  // Repeating the query guards the static_cast below, which is valid only for an InstanceNode.
  if (onQueryPaste(copied) != S_OK) return S_FALSE;
  if (static_cast<InstanceNode&>(copied).createInstance()) showNewInstance();
  return S_OK;
}

}  // namespace snapin
