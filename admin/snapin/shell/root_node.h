// A manager's own item in the console. Its one child is the configuration node. While no manager is
// configured, its page is the wizard that adds one.
#pragma once

#include "admin/snapin/shell/scope_node.h"

namespace snapin {

class RootNode : public ScopeNode {
 public:
  // Its name and kind follow the manager's.
  explicit RootNode(DataInterface& data);

  QString getTypeText() override;
  Images getImages() override { return {Image::kManager}; }
  void onExpand() override;
  void onSelect(IConsoleVerb& verbs) override;
  HRESULT onRename(const QString& name) override;
  // With one of the installer's settings, an unconfigured manager becomes a placeholder instead.
  HRESULT queryPagesFor() override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;
};

}  // namespace snapin
