// The folder of all instances of one entity type. In the raw view they are numbered, and new ones
// can be made or pasted.
#pragma once

#include "admin/snapin/nodes/node_tools.h"

namespace snapin {

class EntityFolder : public ScopeNode {
 public:
  EntityFolder(QString name, NodeKind kind, DataInterface& data, int32_t entityType)
      : ScopeNode(std::move(name), kind, data), entityType_(entityType) {}

  // Shows the instance that has just been added as the last of its type, and selects it.
  void showNewInstance();

  void onExpand() override;
  void onShow() override;
  Images getImages() override;
  void onSelect(IConsoleVerb& verbs) override;
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;
  HRESULT onQueryPaste(DataObject& copied) override;
  HRESULT onPaste(DataObject& copied) override;

 private:
  const int32_t entityType_;
};

}  // namespace snapin
