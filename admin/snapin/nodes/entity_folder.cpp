// The children are always made from the working copy, also after something has been added.
#include "admin/snapin/nodes/entity_folder.h"

#include "admin/snapin/nodes/instance_node.h"

namespace snapin {

void EntityFolder::ShowNewInstance() {
  Refresh();
  Expand();
  if (!children().empty()) children().back()->Select();
}

void EntityFolder::OnExpand() {
  int number = 0;
  for (const BRADM_Entity& entity : instancesOf(data(), entityType_)) {
    Ref<InstanceNode> node;
    if (kind() != kRawFolderKind) node = InstanceNode::CreateForEntityType(data(), entity);
    if (!node)
      node = makeRef<InstanceNode>(
          withInserts("%1 #%2", {GetDisplayName(), number++}), kRawInstanceKind,
          std::make_shared<InstanceInterface>(data(), entityType_, entity.attributes));
    InsertChild(node);
  }
}

void EntityFolder::OnShow() {
  if (kind() == kProfilesKind) SetDescBarText("Open a profile to see which Service it is for.");
  if (kind() == kTemplatesKind && !data().HasGlobalSettings())
    SetDescBarText("Double-click a template to create a Service from it.");
}

Images EntityFolder::GetImages() {
  const bool staysClosed =
      entityType_ == kBREM_ENTITY_SERVICE || entityType_ == kBREM_ENTITY_PROFILE;
  return staysClosed ? Images{Image::kFolder} : ScopeNode::GetImages();
}

void EntityFolder::OnSelect(IConsoleVerb& verbs) {
  ScopeNode::OnSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_PASTE, MMC_VERB_REFRESH});
}

void EntityFolder::AddMenuItems(IContextMenuCallback& menu) {
  if (kind() == kRawFolderKind)
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kNewInstance,
                textOf(Text::kInstanceItem, {menuText(GetDisplayName())}),
                textOf(Text::kInstanceStatus, {GetDisplayName()}));
  else if (entityType_ == kBREM_ENTITY_SERVICE && !data().HasGlobalSettings())
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kAddService,
                textOf(Text::kServiceItem), textOf(Text::kServiceStatus));
  ScopeNode::AddMenuItems(menu);
}

HRESULT EntityFolder::OnMenuCommand(CommandId command) {
  if (command != CommandId::kNewInstance) return ScopeNode::OnMenuCommand(command);
  if (data().AddInstanceInteractive(entityType_)) ShowNewInstance();
  return S_OK;
}

HRESULT EntityFolder::OnQueryPaste(DataObject& copied) {
  auto* node = dynamic_cast<InstanceNode*>(&copied);
  const bool fits = node && node->CanCopy() && &node->data() == &data() &&
                    node->instance().GetEntityType() == entityType_;
  return fits ? S_OK : S_FALSE;
}

HRESULT EntityFolder::OnPaste(DataObject& copied) {
  if (OnQueryPaste(copied) != S_OK) return S_FALSE;
  if (static_cast<InstanceNode&>(copied).CreateInstance()) ShowNewInstance();
  return S_OK;
}

}  // namespace snapin
