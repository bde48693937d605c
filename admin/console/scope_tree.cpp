// Names and icons are taken from the items when they are painted, so that changing one is cheap.
#include "admin/console/scope_tree.h"

#include <QCoreApplication>

#include "admin/console/snap_in.h"

namespace console {

bool ScopeItem::isWithin(const ScopeItem& ancestor) const {
  return this == &ancestor || (parent() && parentItem()->isWithin(ancestor));
}

ScopePath pathOf(const ScopeItem& item) {
  if (!item.parent()) return {item.id, {}};
  ScopePath path = pathOf(*item.parentItem());
  path.keys.push_back(item.display.key);
  return path;
}

class ScopeTree::Model : public QStandardItemModel {
 public:
  explicit Model(ScopeTree& tree) : QStandardItemModel(0, 1, &tree), tree_(tree) {}

  bool hasChildren(const QModelIndex& index) const override {
    const ScopeItem* item = tree_.itemAt(index);
    return (item && !item->isExpanded) || QStandardItemModel::hasChildren(index);
  }

  QVariant data(const QModelIndex& index, int role) const override {
    const ScopeItem* item = tree_.itemAt(index);
    if (!item) return {};
    const SCOPEDATAITEM& display = item->display;
    if (role == Qt::DisplayRole || role == Qt::EditRole) return display.name;
    if (role == Qt::ToolTipRole) return "<nobr>" + display.name.toHtmlEscaped() + "</nobr>";
    if (role != Qt::DecorationRole) return {};
    return item->snapIn.icon(tree_.isExpanded(index) ? display.openImage : display.image);
  }

  // The snap-in decides on a new name.
  bool setData(const QModelIndex& index, const QVariant& name, int) override {
    const ScopeItem* item = tree_.itemAt(index);
    if (item && name != item->display.name) tree_.onRenamed(item->id, name.toString());
    return false;
  }

 private:
  ScopeTree& tree_;
};

ScopeTree::ScopeTree() : model_(new Model(*this)) {
  setObjectName("tree");
  setAccessibleName("Console tree");
  setModel(model_);
  setHeaderHidden(true);
  setUniformRowHeights(true);
  setIndentation(fontMetrics().height());  // the tree is up to ten levels deep
  setTextElideMode(Qt::ElideMiddle);
  setEditTriggers(NoEditTriggers);
  connect(this, &QTreeView::expanded, this,
          [this](const QModelIndex& index) { onOpened(itemAt(index)->id); });
}

ScopeItem& ScopeTree::insert(ScopeItem* parent, SnapIn& snapIn, MMC_COOKIE cookie) {
  auto* item = new ScopeItem(snapIn, cookie, ++lastId_);
  items_[item->id] = item;
  // With a layout pending, the view doesn't make one for each row.
  scheduleDelayedItemsLayout();
  (parent ? parent : model_->invisibleRootItem())->appendRow(item);
  return *item;
}

void ScopeTree::remove(ScopeItem& item) {
  forget(item);
  // Else the view would look for the next item to make current, after each of a thousand.
  if (const ScopeItem* current = itemAt(currentIndex()); current && current->isWithin(item))
    selectionModel()->clear();
  (item.parent() ? item.parent() : model_->invisibleRootItem())->removeRow(item.row());
}

void ScopeTree::forget(const ScopeItem& item) {
  items_.erase(item.id);
  for (int row = 0; row < item.rowCount(); ++row) forget(*item.childItem(row));
}

ScopeItem* ScopeTree::find(HSCOPEITEM id) const {
  const auto found = items_.find(id);
  return found == items_.end() ? nullptr : found->second;
}

ScopeItem* ScopeTree::itemAt(const QModelIndex& index) const {
  return static_cast<ScopeItem*>(model_->itemFromIndex(index));
}

void ScopeTree::repaintItems() {
  scheduleDelayedItemsLayout();
  viewport()->update();
}

void ScopeTree::finishEditing() {
  QWidget* editor = isEditing() ? viewport()->focusWidget() : nullptr;
  if (!editor) return;
  commitData(editor);
  closeEditor(editor, QAbstractItemDelegate::NoHint);
  // The console takes the name in a queued call.
  QCoreApplication::sendPostedEvents(this, QEvent::MetaCall);
}

void ScopeTree::currentChanged(const QModelIndex& current, const QModelIndex& previous) {
  QTreeView::currentChanged(current, previous);
  if (const ScopeItem* item = itemAt(current)) onSelected(item->id);
}

}  // namespace console
