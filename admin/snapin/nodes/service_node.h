// A service as the configuration has it, with its settings, data sources and profiles below it, and
// the templates from which services are made.
#pragma once

#include "admin/snapin/nodes/instance_node.h"
#include "admin/snapin/nodes/logging_page.h"

namespace snapin {

class ServiceNode : public InstanceNode, public LoggingInterface {
 public:
  // With `isConfiguration` it is the child "Configuration" of a manager's service, which has the
  // verbs in its stead.
  ServiceNode(DataInterface& data, const AttributeList& attributes, bool isConfiguration);

  // A page has changed attributes, which may be the first of their category.
  void showChangedSettings();

  void onExpand() override;
  void onShow() override {}
  QString getTypeText() override;
  Images getImages() override;
  void onSelect(IConsoleVerb& verbs) override;
  void addMenuItems(IContextMenuCallback& menu) override { ScopeNode::addMenuItems(menu); }
  void createPropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT onDelete() override;

  std::string getLogPath() override;
  std::optional<int32_t> getLevel() override;
  bool setLevel(int32_t level) override;

 private:
  std::string name() const;

  const bool isConfiguration_;
};

class TemplateNode : public InstanceNode {
 public:
  TemplateNode(DataInterface& data, const AttributeList& attributes);

  QString getTypeText() override { return textOf(Text::kServiceTemplate); }
  Images getImages() override { return {Image::kTemplate}; }
  void addMenuItems(IContextMenuCallback& menu) override;
  HRESULT onMenuCommand(CommandId command) override;
  HRESULT onDoubleClick() override { return onMenuCommand(CommandId::kCreateService); }
};

}  // namespace snapin
