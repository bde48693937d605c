// What the user does with the selected item: its verbs, its commands, its sheet.
#include <QWizardPage>

#include "admin/console/console.h"
#include "widgets/property_sheet.h"

namespace console {
namespace {

// Turns what the user asks of an item into calls to the snap-in behind it. target() settles which
// item is meant, the selected row or the shown node, and updateVerbs() has the snap-in say which
// verbs suit it. perform() carries out a verb, while menuItems() and runCommand() pass on the
// snap-in's own commands. Objects are fetched when an action starts and not kept, apart from the
// copied one, because a call may rebuild the tree.
struct Pages : IPropertySheetCallback {
  void AddPage(const QString& name, widgets::PropertyPage* page) override {
    ofSheet.emplace_back(name, page);
  }
  void AddWizardPage(QWizardPage* page) override { ofWizard.push_back(page); }
  void SetTitle(const QString& text) override { title = text; }

  QString title;
  std::vector<std::pair<QString, widgets::PropertyPage*>> ofSheet;
  std::vector<QWizardPage*> ofWizard;
};

struct MenuItems : IContextMenuCallback {
  void AddItem(const CONTEXTMENUITEM& item) override { items.push_back(item); }
  std::vector<CONTEXTMENUITEM> items;
};

// The last UTF-16 unit, the closing zero, is left off: "Web" comes as 8 bytes or 4 units and gets
// length 3. No bytes at all give max(0, 1) - 1 = 0, an empty name.
QString nameOf(IDataObject& object) {
  std::string bytes;
  object.GetDataHere("CCF_DISPLAY_NAME", bytes);
  return QString::fromUtf16(reinterpret_cast<const char16_t*>(bytes.data()),
                            std::max<qsizetype>(bytes.size() / sizeof(char16_t), 1) - 1);
}

}  // namespace

void Console::Verbs::SetVerbState(MMC_CONSOLE_VERB verb, bool isEnabled) {
  if (isEnabled)
    enabled.insert(verb);
  else
    enabled.erase(verb);
}

// Without a shown item, or when its snap-in has no data part, the result has no object, which
// callers must test. A row that stands for a node yields that node's object and number; another
// row keeps scopeItem 0, which the verbs take for "not in the tree".
Console::Target Console::target(bool ofShownItem) {
  const ScopeItem* item = shownItem();
  if (!item || !item->snapIn.data()) return {};
  SnapIn& snapIn = item->snapIn;
  const auto row = isPaneActive_ && !ofShownItem ? pane_->selectedRow() : std::nullopt;
  if (!row) return {&snapIn, snapIn.scopeObject(item->cookie), item->id};
  if (row->scopeItem) return {&snapIn, snapIn.scopeObject(row->cookie), row->scopeItem};
  Target result{&snapIn, {}};
  snapIn.component()->QueryDataObject(row->cookie, result.object);
  return result;
}

void Console::setPaneActive(bool isActive) {
  if (depth_ == 0) call([&] { isPaneActive_ = isActive; });
}

// ---- Verbs ----

void Console::updateVerbs() {
  verbs_ = {};
  const auto [snapIn, object, scopeItem] = target();
  if (!object) return;
  IComponent& component = *snapIn->component();
  // The verbs were emptied above, so what is enabled after this call is the snap-in's answer. The
  // last argument tells it whether the target is the shown node itself.
  component.Notify(object.get(), MMCN_SELECT, true, scopeItem == shown_);
  const auto copied = reinterpret_cast<LPARAM>(copied_.object.get());
  // Paste stays if the copied item is from the same snap-in and that one agrees. With nothing
  // copied, copied_.snapIn is null and differs, so the snap-in isn't asked.
  if (isEnabled(MMC_VERB_PASTE) &&
      (copied_.snapIn != snapIn ||
       component.Notify(object.get(), MMCN_QUERY_PASTE, copied, 0) != S_OK))
    verbs_.SetVerbState(MMC_VERB_PASTE, false);
  // Renaming is done in the tree, and perform() dereferences the node it finds there, so a row
  // without one can't have this verb.
  if (!scopeItem) verbs_.SetVerbState(MMC_VERB_RENAME, false);
  if (!scopeItem || scopeItem == shown_) verbs_.SetVerbState(MMC_VERB_OPEN, false);
}

void Console::runVerb(MMC_CONSOLE_VERB verb) {
  settle();
  if (isEnabled(verb)) call([&] { perform(verb, target()); });
}

void Console::activateRow() {
  setPaneActive(true);
  if (depth_ > 0 || !pane_->selectedRow()) return;
  call([&] {
    const Target row = target();
    if (row.object &&
        row.snapIn->component()->Notify(row.object.get(), MMCN_DBLCLICK, 0, 0) == S_FALSE &&
        verbs_.usual && isEnabled(*verbs_.usual))
      perform(*verbs_.usual, row);
  });
}

void Console::perform(MMC_CONSOLE_VERB verb, const Target& target) {
  IDataObject* object = target.object.get();
  IComponent& component = *target.snapIn->component();
  switch (verb) {
    case MMC_VERB_OPEN: pending_.toSelect = target.scopeItem; break;
    case MMC_VERB_COPY: copied_ = target; break;
    case MMC_VERB_PASTE:
      component.Notify(object, MMCN_PASTE, reinterpret_cast<LPARAM>(copied_.object.get()), 0);
      break;
    case MMC_VERB_DELETE:
      // A plain row's object came from the component, so the component deletes it; a node goes to
      // the snap-in's data.
      if (target.scopeItem)
        target.snapIn->data()->Notify(object, MMCN_DELETE, 0, 0);
      else
        component.Notify(object, MMCN_DELETE, 0, 0);
      break;
    case MMC_VERB_PROPERTIES: showPages(target); break;
    case MMC_VERB_RENAME: beginRename(*tree_->find(target.scopeItem)); break;
    case MMC_VERB_REFRESH: component.Notify(object, MMCN_REFRESH, 0, 0);
  }
}

void Console::beginRename(ScopeItem& item) {
  tree_->scrollTo(item.index());
  tree_->edit(item.index());
}

void Console::rename(HSCOPEITEM id, const QString& name) {
  call([&] {
    ScopeItem* item = tree_->find(id);
    const Ref<IDataObject> object = item ? item->snapIn.scopeObject(item->cookie) : nullptr;
    // The snap-in may rebuild its tree while it renames, so the item is looked up again by number
    // before it is used.
    if (!object ||
        item->snapIn.data()->Notify(object.get(), MMCN_RENAME, reinterpret_cast<LPARAM>(&name),
                                    0) != S_OK ||
        !(item = tree_->find(id)))
      return;
    update(*item);
    if (item->parent()) return;
    // The name gets a single line in the console file; simplified() turns line breaks into spaces.
    item->snapIn.saved().name = name.simplified().toStdString();
    hasOtherSnapIns_ = true;
  });
}

bool Console::showPages(const Target& target) {
  // No extension, or no pages for this object, counts as success, so addManager() goes on with a
  // snap-in that has nothing to ask.
  auto* extension = target.snapIn->extension<IExtendPropertySheet>();
  if (!extension || extension->QueryPagesFor(target.object.get()) != S_OK) return true;
  // A row's pages may use the node that shows it.
  const Target shown = this->target(true);
  Pages pages;
  pages.title = nameOf(*target.object) + " Properties";
  extension->CreatePropertyPages(pages, target.object.get());
  if (!pages.ofWizard.empty()) return target.snapIn->RunWizard(pages.title, pages.ofWizard);
  if (pages.ofSheet.empty()) return true;
  widgets::PropertySheet sheet(dialogOwner(), pages.title);
  for (const auto& [name, page] : pages.ofSheet) sheet.addPage(name, page);
  return sheet.run();
}

// ---- The snap-in's own commands ----

std::vector<CONTEXTMENUITEM> Console::menuItems(bool ofShownItem) {
  MenuItems menu;
  settle();
  call([&] {
    const auto [snapIn, object, scopeItem] = target(ofShownItem);
    if (auto* extension = object ? snapIn->extension<IExtendContextMenu>() : nullptr)
      extension->AddMenuItems(object.get(), menu);
  });
  return menu.items;
}

void Console::runCommand(int command, bool ofShownItem) {
  settle();
  call([&] {
    // The object is fetched anew, since the menu may have been open for a while. `ofShownItem`
    // must be what menuItems() was given, or the command reaches another item.
    const auto [snapIn, object, scopeItem] = target(ofShownItem);
    if (auto* extension = object ? snapIn->extension<IExtendContextMenu>() : nullptr)
      extension->Command(command, object.get());
  });
}

void Console::fillToolbar(IToolbar& toolbar) {
  const auto [snapIn, object, scopeItem] = target(true);
  if (auto* extension = object ? dynamic_cast<IExtendControlbar*>(snapIn->component()) : nullptr)
    extension->SetControlbar(toolbar, object.get());
}

}  // namespace console
