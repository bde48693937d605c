// The node of one entity of the configuration. Its attributes are its rows, or, when it is grouped,
// the rows of one child for each category. Such a child is a node of this class on the same
// instance. Rows are made from the working copy whenever they are shown.
#pragma once

#include "admin/snapin/nodes/instance.h"

namespace snapin {

class InstanceNode : public ScopeNode {
 public:
  enum class Layout { kRows, kGrouped };
  InstanceNode(QString name, NodeKind kind, Instance instance, Layout layout = Layout::kRows);

  // The node of a service, profile, template, interface or map; null for any other type.
  static Ref<InstanceNode> createForEntityType(DataInterface& data, const BRADM_Entity& entity);

  InstanceInterface& instance() const { return *instance_; }
  // Asks for new keys, and adds a copy of the instance under them. Its attributes, or nothing.
  std::optional<AttributeList> createInstance();

  void onExpand() override;
  std::vector<Column> getColumns() override;
  void onShow() override;
  Images getImages() override;
  bool canCopy() override { return kind() == kRawInstanceKind; }
  void onSelect(IConsoleVerb& verbs) override;
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT onDelete() override;
  HRESULT onQueryPaste(DataObject& copied) override;
  HRESULT onPaste(DataObject& copied) override;

 protected:
  const Instance instance_;

 private:
  bool isPartOfInstance() const;
  QString categoryOf(uint32_t id) const;
  void addAttribute();
  void showCategory(const QString& name);
  void refreshOtherFolders();

  const Layout layout_;
};

}  // namespace snapin
