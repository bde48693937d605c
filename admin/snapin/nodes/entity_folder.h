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
  void ShowNewInstance();

  void OnExpand() override;
  void OnShow() override;
  Images GetImages() override;
  void OnSelect(IConsoleVerb& verbs) override;
  void AddMenuItems(IContextMenuCallback& menu) override;
  HRESULT OnMenuCommand(CommandId command) override;
  HRESULT OnQueryPaste(DataObject& copied) override;
  HRESULT OnPaste(DataObject& copied) override;

 private:
  const int32_t entityType_;
};

}  // namespace snapin
