// The children are always made from the working copy, also after something has been added.
#include "admin/snapin/nodes/entity_folder.h"

#include "admin/snapin/nodes/instance_node.h"

namespace snapin {

void CEntDataObject::ShowNewInstance() {
  Refresh();
  Expand();
  if (!children().empty()) children().back()->Select();
}

void CEntDataObject::OnExpand() {
  int number = 0;
  for (const BRADM_Entity& entity : instancesOf(data(), entityType_)) {
    Ref<CInstDataObject> node;
    if (kind() != kRawFolderKind) node = CInstDataObject::CreateForEntityType(data(), entity);
    if (!node)
      node = makeRef<CInstDataObject>(
          withInserts("%1 #%2", {GetDisplayName(), number++}), kRawInstanceKind,
          std::make_shared<CInstanceInfce>(data(), entityType_, entity.attributes));
    InsertChild(node);
  }
}

void CEntDataObject::OnShow() {
  if (kind() == kProfilesKind) SetDescBarText("Open a profile to see which Service it is for.");
  if (kind() == kTemplatesKind && !data().HasGlobalSettings())
    SetDescBarText("Double-click a template to create a Service from it.");
}

Images CEntDataObject::GetImages() {
  const bool staysClosed =
      entityType_ == kBREM_ENTITY_SERVICE || entityType_ == kBREM_ENTITY_PROFILE;
  return staysClosed ? Images{Image::kFolder} : CScopeDataObject::GetImages();
}

void CEntDataObject::OnSelect(IConsoleVerb& verbs) {
  CScopeDataObject::OnSelect(verbs);
  enableVerbs(verbs, {MMC_VERB_PASTE, MMC_VERB_REFRESH});
}

void CEntDataObject::AddMenuItems(IContextMenuCallback& menu) {
  if (kind() == kRawFolderKind)
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kNewInstance,
                textOf(Text::kInstanceItem, {menuText(GetDisplayName())}),
                textOf(Text::kInstanceStatus, {GetDisplayName()}));
  else if (entityType_ == kBREM_ENTITY_SERVICE && !data().HasGlobalSettings())
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kAddService,
                textOf(Text::kServiceItem), textOf(Text::kServiceStatus));
  CScopeDataObject::AddMenuItems(menu);
}

HRESULT CEntDataObject::OnMenuCommand(CommandId command) {
  if (command != CommandId::kNewInstance) return CScopeDataObject::OnMenuCommand(command);
  if (data().AddInstanceInteractive(entityType_)) ShowNewInstance();
  return S_OK;
}

HRESULT CEntDataObject::OnQueryPaste(CDataObject& copied) {
  auto* node = dynamic_cast<CInstDataObject*>(&copied);
  const bool fits = node && node->CanCopy() && &node->data() == &data() &&
                    node->instance().GetEntityType() == entityType_;
  return fits ? S_OK : S_FALSE;
}

HRESULT CEntDataObject::OnPaste(CDataObject& copied) {
  if (OnQueryPaste(copied) != S_OK) return S_FALSE;
  if (static_cast<CInstDataObject&>(copied).CreateInstance()) ShowNewInstance();
  return S_OK;
}

}  // namespace snapin
