// The base of the nodes of the tree. A node holds its children and the rows of its pane, remembers
// the view mode for its kind, refreshes itself and what is below it, and has the commands that all
// nodes share, among them auto refresh.
//
// When a node is selected it gets onExpand (the first time), getResultViewType, onShow and
// onSelect, in that order, and onHide when it is left. The pane is emptied and its rows are
// released then.
#pragma once

#include <memory>

#include "admin/snapin/shell/data_object.h"

class QTimer;

namespace snapin {

class DataInterface;

// What the user has chosen for a place in the tree. It outlives the node there, which a save or a
// refresh makes anew.
struct ViewState {
  std::optional<CommandId> refreshRate;
  // The types of event that a trace lists; nothing for all.
  std::optional<std::vector<int32_t>> events;
};

class ScopeNode : public DataObject {
 public:
  ScopeNode(QString name, NodeKind kind, DataInterface& data);
  ~ScopeNode() override;

  // Whether the cookie is that of a node which exists.
  static bool isLiving(MMC_COOKIE cookie);

  NodeKind kind() const { return kind_; }
  DataInterface& data() const { return data_; }

  // ---- For derived nodes to replace ----

  // Insert the children. Called when they are first needed, and again by each `refresh` after that.
  virtual void onExpand() {}
  // What stays the same when the node is made anew by a refresh, so that it stays selected and
  // open: by default its name. Replace it where the name shows a state.
  virtual QString getKey() { return getDisplayName(); }
  // The list, by default.
  virtual ResultView getResultViewType() { return {}; }
  virtual Taskpad getTaskpad() { return {}; }
  // By default Name and Type.
  virtual std::vector<Column> getColumns();
  // The pane has its columns and the node's children: insert the rows, set the description bar.
  // Also called for a taskpad and a page.
  virtual void onShow() {}
  virtual void onHide() {}
  // The row of a virtual list (SetItemCount), or null. It may be made anew each time.
  virtual Ref<ResultRow> getResultItem(int /*index*/) { return {}; }
  // Reads the node's own data again. True when what it stands for no longer exists.
  virtual bool reload() { return false; }
  // Brings name and images up to date, makes the children anew if there have been any, and has the
  // pane filled again if the node is shown.
  virtual void refresh();
  // For a node that keeps its children: refreshChildren, then onExpand, which adds the new ones.
  virtual void refreshTree();
  // Reloads each child, and removes or refreshes it.
  virtual void refreshChildren();
  // Whether the verb Copy is offered.
  virtual bool canCopy() { return false; }

  QString getTypeText() override;
  HRESULT compareResultItem(DataObject& other, int column, int& order) override;
  // Enables Open, as the default, and Copy if canCopy.
  void onSelect(IConsoleVerb& verbs) override;
  // Save, Save As and Taskpads.
  void addMenuItems(IContextMenuCallback& menu) override;
  // The manager's commands and auto refresh. Any other goes to the parent.
  HRESULT onMenuCommand(CommandId command) override;
  // `reload`, then `refresh` or removal, with the progress in the status bar.
  HRESULT onRefresh() override;
  void onViewChange(Hint hint, DataObject* row) override;

  // ---- The tree ----

  // Null for the root, and for a node that is not in the tree.
  ScopeNode* getParentNode() const { return parent_; }
  bool isInTree() const { return item_ != 0; }
  // Of the node's place; only for one that is in the tree.
  ViewState& viewState();
  // Copy it before a loop that may change it.
  const std::vector<Ref<ScopeNode>>& children() const { return children_; }
  // As the last child. False, and nothing done, unless this node is in the tree and the child not.
  bool insertChild(Ref<ScopeNode> child);
  // With all below it, whose sheets are closed. Nothing happens for a node that is no child. One
  // that somebody else holds may be inserted again, and is then expanded anew.
  void deleteChild(ScopeNode& child);
  void deleteAllChildren();
  // Whether onExpand has been called since it was inserted, and having that done.
  bool isExpanded() const;
  void expand();
  // Tells the console of a new name, new images or new column texts.
  void updateScopeItem();
  // These two take effect when the console's call has returned.
  void select();
  void beginRename();

  // ---- The result pane. All but the first do nothing unless the node is shown. ----

  bool isShown() const { return isShown_; }
  const std::vector<Ref<ResultRow>>& rows() const { return rows_; }
  void insertResultItem(Ref<ResultRow> row);
  // Closes its sheet too.
  void deleteResultItem(ResultRow& row);
  // Replaces all rows. The selection and the scroll position stay.
  void setResultItems(std::vector<Ref<ResultRow>> rows);
  // The rows' texts have changed.
  void updateResultItems();
  void setDescBarText(const QString& text);
  // See IResultData: makes the pane a virtual list, and selects and scrolls to one of its rows.
  void setItemCount(int count, int added);
  void selectResultItem(int index);

 protected:
  // For nodes that offer auto refresh. It runs while the node is shown and the console is idle.
  void addAutoRefreshMenuItems(IContextMenuCallback& menu);

 private:
  friend class ComponentData;
  friend class Component;
  void show();
  void hide();
  Ref<ResultRow> virtualRow(int index);
  void leaveTree();
  void releaseRows();
  void chooseRefreshRate(CommandId rate);
  void setAutoRefresh();

  const NodeKind kind_;
  DataInterface& data_;
  HSCOPEITEM item_ = 0;
  ScopeNode* parent_ = nullptr;
  std::vector<Ref<ScopeNode>> children_;
  bool isShown_ = false;
  bool isVirtualList_ = false;
  std::vector<Ref<ResultRow>> rows_;
  std::unique_ptr<QTimer> refreshTimer_;
};

// Name and Type; with Value; with Attribute in place of Name; with a session's address and user.
std::vector<Column> resultColumns();
std::vector<Column> monitorColumns();
std::vector<Column> attributeColumns();
std::vector<Column> sessionColumns();

}  // namespace snapin
