// The left pane: the scope items of all snap-ins, each snap-in with one item at the top. It shows
// them and reports what the user does; it never calls a snap-in.
#pragma once

#include <QStandardItem>
#include <QTreeView>
#include <unordered_map>

#include "admin/console/interfaces.h"

namespace console {

class SnapIn;

class ScopeItem : public QStandardItem {
 public:
  ScopeItem(SnapIn& snapIn, MMC_COOKIE cookie, HSCOPEITEM id)
      : snapIn(snapIn), cookie(cookie), id(id) {}

  ScopeItem* parentItem() const { return static_cast<ScopeItem*>(parent()); }
  ScopeItem* childItem(int row) const { return static_cast<ScopeItem*>(child(row)); }
  // Whether it is that item, or lies below it.
  bool isWithin(const ScopeItem& ancestor) const;

  SnapIn& snapIn;
  const MMC_COOKIE cookie;
  const HSCOPEITEM id;
  SCOPEDATAITEM display;
  // Whether its snap-in has been asked for its children. Until then it looks as if it had some.
  bool isExpanded = false;
};

// Where an item is, in words that outlast it.
struct ScopePath {
  HSCOPEITEM root = 0;
  std::vector<QString> keys;
  bool operator==(const ScopePath&) const = default;
};
ScopePath pathOf(const ScopeItem& item);

class ScopeTree : public QTreeView {
 public:
  ScopeTree();

  // A null parent is the top.
  ScopeItem& insert(ScopeItem* parent, SnapIn& snapIn, MMC_COOKIE cookie);
  void remove(ScopeItem& item);
  // Null when there is none, or none any more.
  ScopeItem* find(HSCOPEITEM id) const;
  ScopeItem* itemAt(const QModelIndex& index) const;
  // After a change of some item's `display` or `isExpanded`.
  void repaintItems();
  bool isEditing() const { return state() == EditingState; }
  // Takes a name that is being typed as Enter would, and returns when it has been dealt with.
  void finishEditing();

  // What the user has done.
  std::function<void(HSCOPEITEM)> onSelected;
  std::function<void(HSCOPEITEM)> onOpened;
  std::function<void(HSCOPEITEM, const QString& name)> onRenamed;

 private:
  class Model;
  void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
  void forget(const ScopeItem& item);

  QStandardItemModel* model_;
  std::unordered_map<HSCOPEITEM, ScopeItem*> items_;
  HSCOPEITEM lastId_ = 0;
};

}  // namespace console
