// A node that stands for one node of a service's monitor, by its dotted path. Used as it is, it is
// the raw node: a child for each child, and a row for each attribute.
//
// The preload level decides who fetches. A node above that level asks for its own children, the one
// at it for all that is below it, and those further down only read what the tree holds. A refresh
// always asks.
#pragma once

#include "admin/snapin/nodes/running_service.h"

namespace snapin {

enum PreloadLevel { kPreloadService = 2, kPreloadSessions, kPreloadSession, kPreloadStatements };

class MonitorTreeNode : public ScopeNode {
 public:
  MonitorTreeNode(QString name, NodeKind kind, RunningService service, std::string path);

  QString getKey() override { return fromUtf8(path_); }
  void onExpand() override;
  std::vector<Column> getColumns() override { return monitorColumns(); }
  void onShow() override;
  bool reload() override;
  // With "Optimize GUI Refresh", children that still exist are kept.
  void refresh() override;
  void refreshChildren() override;
  void onSelect(IConsoleVerb& verbs) override;
  void addMenuItems(IContextMenuCallback& menu) override;
  void createPropertyPages(IPropertySheetCallback& sheet) override;

 protected:
  using Rows = std::vector<Ref<ResultRow>>;

  // Null when the tree has none. It lasts until the next request.
  const TREE_Node* treeNode() const { return service_->findNode(path_); }
  // Takes name and images from the tree.
  virtual void readTree() {}
  // Reloads once, if the preload level is at least the node's or the tree has started anew.
  void ensureLoaded(PreloadLevel level);
  bool isLoaded() const { return loadedGeneration_ == service_->generation(); }
  // Asks for the node's children, or with `deep` for all below it. Otherwise what was known of the
  // deeper levels stays, below the children that still exist. False when the node is gone.
  bool fetch(bool deep);
  // Inserts what `make` gives for each child in the tree that has no node yet.
  void insertMissingChildren(
      const std::function<Ref<MonitorTreeNode>(const std::string& name, std::string path)>& make);
  // A row for each child in the tree, but for the parameters and the folder of that name.
  Rows counterRows(std::string_view folder) const;
  void showItems(Rows rows, Text description);

  const RunningService service_;
  const std::string path_;

 private:
  std::optional<int> loadedGeneration_;
};

}  // namespace snapin
