// The tree and what is shown of it. The verbs are in console_commands.cpp, and the snap-ins and the
// file in console_snap_ins.cpp.
#include "admin/console/console.h"

#include <QApplication>
#include <QDialog>
#include <QScrollBar>
#include <QTimer>
#include <cstdio>

#include "widgets/application.h"
#include "widgets/waiting.h"

namespace console {

using widgets::Answer;
using widgets::Buttons;

Console::Console(QWidget* window, SnapInMaker make)
    : window_(window),
      make_(std::move(make)),
      tree_(std::make_unique<ScopeTree>()),
      pane_(std::make_unique<ResultPane>()) {
  // What happens to the views during a call is not the user's doing.
  tree_->onSelected = [this](HSCOPEITEM id) {
    if (depth_ > 0 || id == shown_) return;
    pending_.toSelect = id;
    settleLater();
  };
  tree_->onOpened = [this](HSCOPEITEM id) {
    if (tree_->find(id)->isExpanded) return;
    pending_.toExpand.push_back(id);
    settleLater();
  };
  tree_->onRenamed = [this](HSCOPEITEM id, const QString& name) {
    QTimer::singleShot(0, tree_.get(), [=, this] { rename(id, name); });
  };
  pane_->onRowSelected = [this] { setPaneActive(true); };
  pane_->onRowActivated = [this] { activateRow(); };
  pane_->onTask = [this](int command) {
    isEmpty() ? void(addManager()) : runCommand(command, true);
  };
  clear();
}

Console::~Console() {
  onChanged = {};
  onStatus = {};
  clear();
}

// ---- Calls, and what they leave to do ----

void Console::call(const std::function<void()>& body) {
  ++depth_;
  body();
  --depth_;
  settle();
}

void Console::settleLater() {
  QTimer::singleShot(0, tree_.get(), [this] { settle(); });
}

void Console::selectLater(HSCOPEITEM id) {
  if (id == shown_)
    pending_.showsAgain = true;
  else
    pending_.toSelect = id;
  if (depth_ == 0) settleLater();
}

void Console::settle() {
  // A node that asks to be shown again whenever it is shown must not hang the console.
  constexpr int kMostRounds = 8;
  if (depth_ > 0) return;
  ++depth_;
  for (int round = 0; round < kMostRounds; ++round) {
    if (pending_.toExpand.empty() && pending_.toOpen.empty() && !pending_.treeScroll &&
        !pending_.toSelect && !pending_.showsAgain && !pending_.renames)
      break;
    doPending(std::exchange(pending_, {}));
  }
  pane_->bringUpToDate();
  updateVerbs();
  --depth_;
  if (onChanged) onChanged();
}

void Console::doPending(const Pending& pending) {
  for (const HSCOPEITEM id : pending.toExpand) expand(id);
  for (const ScopePath& path : pending.toOpen) {
    const ScopeItem* found = follow(path);
    if (!found || pathOf(*found) != path) continue;
    const HSCOPEITEM id = found->id;
    expand(id);
    if (const ScopeItem* item = tree_->find(id)) tree_->expand(item->index());
  }
  const bool selectsAnother = tree_->find(pending.toSelect);
  if (selectsAnother) {
    isPaneActive_ = false;
    show(pending.toSelect);
  } else if (pending.showsAgain) {
    const ScopeItem* item = shown_ ? shownItem() : follow(shownPath_);
    show(item ? item->id : isEmpty() ? 0 : snapIns_.front()->root);
  }
  if (pending.treeScroll && !selectsAnother) {
    tree_->doItemsLayout();
    tree_->verticalScrollBar()->setValue(*pending.treeScroll);
  }
  if (pending.renames && shownItem()) beginRename(*shownItem());
}

// ---- The tree ----

ScopeItem& Console::insert(ScopeItem* parent, SnapIn& snapIn, MMC_COOKIE cookie) {
  ScopeItem& item = tree_->insert(parent, snapIn, cookie);
  if (parent && parent->id == shown_) pane_->invalidate();
  update(item);
  return item;
}

void Console::remove(ScopeItem& item) {
  const bool isFirst = !pending_.treeScroll;
  if (isFirst) pending_.treeScroll = tree_->verticalScrollBar()->value();
  noteOpenBranches(item);
  ++depth_;
  if (shownItem() && shownItem()->isWithin(item)) {
    hide();
    pending_.showsAgain = true;
  }
  if (item.parent() && item.parentItem()->id == shown_) pane_->invalidate();
  tree_->remove(item);
  if (--depth_ == 0 && isFirst) settleLater();
}

void Console::noteOpenBranches(const ScopeItem& item) {
  if (!item.isExpanded || !tree_->isExpanded(item.index())) return;
  pending_.toOpen.push_back(pathOf(item));
  for (int row = 0; row < item.rowCount(); ++row) noteOpenBranches(*item.childItem(row));
}

void Console::update(ScopeItem& item) {
  if (IComponentData* data = item.snapIn.data()) data->GetDisplayInfo(item.cookie, item.display);
  tree_->repaintItems();
  if (item.id == shown_) pane_->invalidate();
  if (item.parent() && item.parentItem()->id == shown_) pane_->UpdateItems();
}

void Console::expand(HSCOPEITEM id) {
  ScopeItem* item = tree_->find(id);
  if (!item || std::exchange(item->isExpanded, true)) return;
  const widgets::WaitCursor waiting;
  if (const Ref<IDataObject> object = item->snapIn.scopeObject(item->cookie))
    item->snapIn.data()->Notify(object.get(), MMCN_EXPAND, true, id);
  if ((item = tree_->find(id))) update(*item);
}

ScopeItem* Console::follow(const ScopePath& path) {
  HSCOPEITEM id = path.root;
  for (const QString& key : path.keys) {
    expand(id);
    const ScopeItem* item = tree_->find(id);
    int row = 0;
    while (item && row < item->rowCount() && item->childItem(row)->display.key != key) ++row;
    if (!item || row == item->rowCount()) break;
    id = item->childItem(row)->id;
  }
  return tree_->find(id);
}

ScopeItem* Console::findChild(const ScopeItem* parent, const QString& start) {
  if (!parent) return isEmpty() ? nullptr : tree_->find(snapIns_.front()->root);
  const HSCOPEITEM id = parent->id;
  call([&] { expand(id); });
  parent = tree_->find(id);
  for (int row = 0; parent && row < parent->rowCount(); ++row)
    if (parent->childItem(row)->display.name.startsWith(start)) return parent->childItem(row);
  return nullptr;
}

// ---- The shown item ----

void Console::select(HSCOPEITEM id) {
  call([&] { pending_.toSelect = id; });
}

void Console::hide() {
  const ScopeItem* item = shownItem();
  if (!item) return;
  shownPath_ = pathOf(*item);
  if (const Ref<IDataObject> object = item->snapIn.scopeObject(item->cookie))
    item->snapIn.component()->Notify(object.get(), MMCN_SHOW, false, shown_);
  shown_ = 0;
  pane_->begin(nullptr, true);
}

void Console::show(HSCOPEITEM id) {
  hide();
  ScopeItem* item = tree_->find(id);
  if (!item)
    return pane_->showTaskpad(
        {"No manager yet",
         "A manager is a configuration of Services: on this computer, on another, or in a file.\n"
         "Add one here or from the File menu, or open a console file.",
         {{"Add Manager...", "Choose a local, a remote or an offline manager", "list-add", 0}}});

  const ScopePath path = pathOf(*item);
  SnapIn& snapIn = item->snapIn;
  const Ref<IDataObject> object = snapIn.scopeObject(item->cookie);
  for (const ScopeItem* above = item->parentItem(); above; above = above->parentItem())
    tree_->expand(above->index());
  tree_->setCurrentIndex(item->index());
  ResultView view;
  expand(id);
  if (object && tree_->find(id)) snapIn.component()->GetResultViewType(object.get(), view);
  const bool isSame = std::exchange(shownPath_, path) == path;
  if (!(item = tree_->find(id))) {
    pending_.showsAgain = true;
    return;
  }

  shown_ = id;
  pane_->begin(item, isSame);
  update(*item);
  if (!object)
    return pane_->showTaskpad({"This manager could not be loaded", snapIn.failure(), {}});
  snapIn.component()->Notify(object.get(), MMCN_SHOW, true, id);
  auto* extension = dynamic_cast<IExtendTaskPad*>(snapIn.component());
  if (Taskpad pad; view.isTaskpad && extension && extension->GetTaskpad(object.get(), pad) == S_OK)
    return pane_->showTaskpad(pad);
  view.page.isEmpty() ? pane_->showList() : pane_->showPage(view.page);
}

// ---- The user ----

QWidget* Console::dialogOwner() const {
  return window_ && QApplication::activeModalWidget() ? QApplication::activeModalWidget() : window_;
}

Answer Console::showMessage(const QString& caption, const QString& text, widgets::Sign sign,
                            Buttons buttons, Answer preferred) {
  if (window_) return widgets::showMessage(dialogOwner(), caption, text, sign, buttons, preferred);
  std::fprintf(stderr, "%s\n", qUtf8Printable(text));
  hasPrinted_ = true;
  return buttons == Buttons::kYesNo ? Answer::kNo : Answer::kCancel;
}

bool Console::runDialog(QDialog& dialog) {
  if (!window_) {
    showMessage({}, '"' + dialog.windowTitle() + "\" needs a window, and was cancelled.");
    return false;
  }
  const widgets::WaitCursor notWaiting(Qt::ArrowCursor);
  return widgets::runInFront(dialog);
}

bool Console::isBusy() const {
  return depth_ > 0 || QApplication::activeModalWidget() || QApplication::activePopupWidget() ||
         tree_->isEditing();
}

}  // namespace console
