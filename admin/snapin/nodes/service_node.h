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
  void ShowChangedSettings();

  void OnExpand() override;
  void OnShow() override {}
  QString GetTypeText() override;
  Images GetImages() override;
  void OnSelect(IConsoleVerb& verbs) override;
  void AddMenuItems(IContextMenuCallback& menu) override { ScopeNode::AddMenuItems(menu); }
  void CreatePropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT OnDelete() override;

  std::string GetLogPath() override;
  std::optional<int32_t> GetLevel() override;
  bool SetLevel(int32_t level) override;

 private:
  std::string name() const;

  const bool isConfiguration_;
};

class TemplateNode : public InstanceNode {
 public:
  TemplateNode(DataInterface& data, const AttributeList& attributes);

  QString GetTypeText() override { return textOf(Text::kServiceTemplate); }
  Images GetImages() override { return {Image::kTemplate}; }
  void AddMenuItems(IContextMenuCallback& menu) override;
  HRESULT OnMenuCommand(CommandId command) override;
  HRESULT OnDoubleClick() override { return OnMenuCommand(CommandId::kCreateService); }
};

}  // namespace snapin
