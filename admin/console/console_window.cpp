// The menus Action and View are filled each time they open, from what the snap-in offers then.
#include "admin/console/console_window.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCloseEvent>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QLabel>
#include <QMenuBar>
#include <QMessageBox>
#include <QProgressBar>
#include <QPushButton>
#include <QScreen>
#include <QSplitter>
#include <QStatusBar>
#include <QTextBrowser>
#include <QToolBar>

#include "widgets/forms.h"
#include "widgets/icons.h"

namespace console {
namespace {

using widgets::Answer;

// Puts a window around a Console: menus, a toolbar and a status bar, with the tree and the pane
// side by side. The fixed actions are made once and lent to the menus, while the snap-in's own
// commands are made anew whenever a menu opens. Actions lead to the console's methods, and the
// console answers through onChanged and onStatus. followConsole() then brings the title, the verbs
// and the toolbar in line with the current item. Whatever replaces or closes the console passes
// mayLeaveConsole() first.
struct Verb {
  MMC_CONSOLE_VERB verb;
  const char* text;
  const char* statusText;
  const char* icon;
  const char* key;
};
// Their mnemonics keep clear of those of the snap-in's commands.
constexpr Verb kVerbs[] = {
    {MMC_VERB_OPEN, "&Open", "Shows what the selected item holds", "", ""},
    {MMC_VERB_COPY, "Cop&y", "Copies the selected item", "edit-copy", "Ctrl+C"},
    {MMC_VERB_PASTE, "Past&e", "Makes an item here like the copied one", "edit-paste", "Ctrl+V"},
    {MMC_VERB_DELETE, "De&lete", "Deletes the selected item", "edit-delete", "Del"},
    {MMC_VERB_RENAME, "Rena&me", "Renames the selected item", "edit-rename", "F2"},
    {MMC_VERB_REFRESH, "Refres&h", "Reads the selected item again", "view-refresh", "F5"},
    {MMC_VERB_PROPERTIES, "Propert&ies", "Opens the property sheet of the selected item",
     "document-properties", "Alt+Return"}};

QString nameOf(QString text) {
  // A doubled & is set aside as a line break while the single ones go: "R&&D" becomes "R&D", and
  // "Save &Console As..." becomes "Save Console As".
  return text.replace("&&", "\n").remove('&').replace('\n', '&').remove("...");
}

void empty(QMenu& menu) {
  menu.clear();
  // clear() deletes the actions that the menu owns but not its submenus, which would pile up with
  // each opening. The verbs and up_ belong to the window and survive.
  qDeleteAll(menu.findChildren<QMenu*>(Qt::FindDirectChildrenOnly));
}

}  // namespace

ConsoleWindow::ConsoleWindow(SnapInMaker make)
    : console_(std::make_unique<Console>(this, std::move(make))),
      toolbar_(addToolBar("Toolbar")),
      status_(widgets::plainLabel({}, "status")),
      unsaved_(new QLabel("Unsaved changes")),
      progress_(new QProgressBar) {
  // Sizes are multiples of the font's height and so follow it: at 16 pixels the tree gets 384, the
  // pane 800, and the window 1184 by 704 if the screen has room.
  const int line = fontMetrics().height();
  ScopeTree& tree = console_->tree();
  ResultPane& pane = console_->pane();
  setWindowIcon(widgets::icon("network-server", QStyle::SP_ComputerIcon));
  // Keeps away the menu of QMainWindow, with which the toolbar could be hidden.
  setContextMenuPolicy(Qt::NoContextMenu);
  auto* splitter = new QSplitter;
  splitter->addWidget(&tree);
  splitter->addWidget(&pane);
  splitter->setChildrenCollapsible(false);
  splitter->setStretchFactor(1, 1);
  splitter->setSizes({24 * line, 50 * line});
  setCentralWidget(splitter);
  // The desktop adds a title bar.
  resize(QSize(74 * line, 44 * line).boundedTo(screen()->availableSize() - QSize(0, 3 * line)));

  status_->setWordWrap(false);
  status_->setIndent(line / 3);
  widgets::keepReadable(*status_);  // it says what the greyed window is waiting for
  // A long message is cut off instead of widening the window.
  status_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
  progress_->setObjectName("progress");
  progress_->setMaximumSize(10 * line, line);
  progress_->setTextVisible(false);
  statusBar()->addWidget(status_, 1);
  statusBar()->addPermanentWidget(progress_);
  statusBar()->addPermanentWidget(unsaved_);
  progress_->hide();
  toolbar_->setObjectName("toolbar");
  toolbar_->setMovable(false);
  toolbar_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);

  addFileMenu();
  addVerbs();
  QMenu* actionMenu = menuBar()->addMenu("&Action");
  QMenu* viewMenu = menuBar()->addMenu("&View");
  connect(actionMenu, &QMenu::aboutToShow, this, [=, this] { fillActionMenu(*actionMenu); });
  connect(viewMenu, &QMenu::aboutToShow, this, [=, this] { fillViewMenu(*viewMenu); });
  addHelpMenu();

  tree.setContextMenuPolicy(Qt::CustomContextMenu);
  connect(&tree, &QWidget::customContextMenuRequested, this, [this, &tree](const QPoint& at) {
    // The right click decides the target before the menu is filled, even if the focus is
    // elsewhere.
    console_->setPaneActive(false);
    showContextMenu(tree.viewport()->mapToGlobal(at));
  });
  pane.onContextMenu = [this](const QPoint& onScreen) {
    console_->setPaneActive(true);
    showContextMenu(onScreen);
  };
  // Focus that goes to neither side, as to a dialog, changes nothing, so commands still act on the
  // side that was used last.
  connect(qApp, &QApplication::focusChanged, &tree, [this, &tree, &pane](QWidget*, QWidget* now) {
    if (now == &tree || (now && pane.isAncestorOf(now))) console_->setPaneActive(now != &tree);
  });
  console_->onChanged = [this] { followConsole(); };
  // The snap-in may go on working without a return to the event loop.
  console_->onStatus = [this](const QString& text, int percent) {
    status_->setText(text);
    progress_->setVisible(percent >= 0);
    progress_->setValue(percent);
    // After a save its message comes first, and the end of the command that tells all else.
    if (percent < 0) showUnsavedWork();
    statusBar()->repaint();
  };
  followConsole();
  tree.setFocus();
}

// Focus may still move while the widgets are destroyed, and the handler would then reach into a
// console that is going.
ConsoleWindow::~ConsoleWindow() { disconnect(qApp, nullptr, &console_->tree(), nullptr); }

// ---- The menus that stay ----

QAction* ConsoleWindow::makeAction(QObject* owner, const QString& text, const QString& statusText,
                                   std::function<void()> run, const QString& icon,
                                   const QKeySequence& key) {
  auto* action = new QAction(text, owner);
  action->setObjectName(nameOf(text));
  action->setStatusTip(statusText);
  action->setToolTip(statusText);
  action->setShortcut(key);
  if (!icon.isEmpty()) action->setIcon(widgets::icon(icon));
  // Neither a key nor a toolbar button takes the focus from a name that is being typed.
  connect(action, &QAction::triggered, this, [this, run = std::move(run)] {
    // The edit must end before run(), which may remove or replace the item that is being named.
    console_->tree().finishEditing();
    run();
  });
  return action;
}

void ConsoleWindow::addFileMenu() {
  QMenu* menu = menuBar()->addMenu("&File");
  const auto add = [&](auto... arguments) {
    QAction* action = makeAction(menu, arguments...);
    menu->addAction(action);
    return action;
  };
  add(
      "&Add Manager...", "Adds a local, a remote or an offline manager to this console",
      [this] { console_->addManager(); }, "list-add", QKeySequence("Ctrl+M"));
  remove_ = add(
      "&Remove Manager", "Removes the selected manager from this console",
      [this] { console_->removeManager(); }, "list-remove");
  menu->addSeparator();
  // mayLeaveConsole() comes first, since clear() drops the managers without asking.
  add(
      "&New Console", "Starts an empty console",
      [this] { mayLeaveConsole() ? console_->clear() : void(); }, "document-new",
      QKeySequence("Ctrl+N"));
  add(
      "&Open Console...", "Opens a console file, which lists managers", [this] { openFile(); },
      "document-open", QKeySequence("Ctrl+O"));
  add("&Save Console", "Saves the list of managers; not their configurations",
      [this] { saveFile(false); });
  add("Save &Console As...", "Saves the list of managers in another file",
      [this] { saveFile(true); });
  menu->addSeparator();
  add(
      "E&xit", "Closes the window", [this] { close(); }, "application-exit",
      QKeySequence("Ctrl+Q"));
}

void ConsoleWindow::addVerbs() {
  const auto goUp = [this] {
    if (const ScopeItem* item = console_->shownItem(); item && item->parent())
      console_->select(item->parentItem()->id);
  };
  up_ = makeAction(this, "&Up", "Goes up one level", goUp, "go-up", QKeySequence("Alt+Up"));
  // A key works only while its action belongs to a widget. The menus are emptied at each opening,
  // so the window itself holds the action; the verbs below need the same.
  addAction(up_);
  for (const auto& [verb, text, statusText, icon, key] : kVerbs)
    addAction(verbs_[verb] = makeAction(
                  this, text, statusText, [this, verb = verb] { console_->runVerb(verb); }, icon,
                  QKeySequence(key)));
  toolbar_->addActions(
      {up_, verbs_[MMC_VERB_REFRESH], verbs_[MMC_VERB_PROPERTIES], verbs_[MMC_VERB_DELETE]});
  toolbar_->addSeparator();
}

void ConsoleWindow::addHelpMenu() {
  QMenu* menu = menuBar()->addMenu("&Help");
  menu->addAction(makeAction(
      menu, "&Help Topics", "Explains the console and its managers", [this] { showHelp(); },
      "help-contents", QKeySequence("F1")));
  menu->addAction(makeAction(
      menu, "&About...", "Shows the snap-in's maker and version", [this] { showAbout(); },
      "help-about"));
}

// ---- The menus of an item ----

void ConsoleWindow::addSnapInItems(QMenu& menu, const std::vector<CONTEXTMENUITEM>& items,
                                   int place, bool ofShownItem) {
  // The list is flat: an item goes where its insertionPoint says, and a popup's command is the
  // place of its own items. For a popup with command 7, the recursive call picks the items whose
  // insertionPoint is 7. A popup's number must therefore differ from the places it lies in, or the
  // recursion wouldn't end.
  for (const CONTEXTMENUITEM& item : items) {
    if (item.insertionPoint != place) continue;
    if (item.flags & MF_SEPARATOR) {
      menu.addSeparator();
    } else if (item.flags & MF_POPUP) {
      QMenu* submenu = menu.addMenu(item.name);
      submenu->menuAction()->setStatusTip(item.statusText);
      addSnapInItems(*submenu, items, item.command, ofShownItem);
    } else {
      QAction* action = makeAction(
          &menu, item.name, item.statusText,
          [=, this, command = item.command] { console_->runCommand(command, ofShownItem); });
      action->setEnabled(!(item.flags & MF_GRAYED));
      // An item without the flag stays a plain one. A click merely sends the command; the mark
      // shown next time comes from the snap-in again.
      action->setCheckable(item.flags & MF_CHECKED);
      action->setChecked(item.flags & MF_CHECKED);
      menu.addAction(action);
    }
  }
}

void ConsoleWindow::fillActionMenu(QMenu& menu) {
  empty(menu);
  // Must come before isEnabled(), as menuItems() settles the last click, and with it which verbs
  // are enabled.
  const std::vector<CONTEXTMENUITEM> items = console_->menuItems(false);
  if (console_->isEnabled(MMC_VERB_OPEN)) menu.addAction(verbs_[MMC_VERB_OPEN]);
  addSnapInItems(menu, items, CCM_INSERTIONPOINTID_PRIMARY_TOP, false);
  menu.addSeparator();
  for (const auto& [title, place] : {std::pair{"&New", CCM_INSERTIONPOINTID_PRIMARY_NEW},
                                     {"All &Tasks", CCM_INSERTIONPOINTID_PRIMARY_TASK}})
    if (std::ranges::count(items, place, &CONTEXTMENUITEM::insertionPoint) > 0)
      addSnapInItems(*menu.addMenu(title), items, place, false);
  menu.addSeparator();
  // Open stands at the top, and just when it is enabled; the other verbs are there in any case,
  // greyed when they don't apply.
  for (const Verb& each : kVerbs) {
    if (each.verb == MMC_VERB_REFRESH) menu.addSeparator();
    if (each.verb != MMC_VERB_OPEN) menu.addAction(verbs_[each.verb]);
  }
}

void ConsoleWindow::fillViewMenu(QMenu& menu) {
  empty(menu);
  // The view is that of the shown item, so a selected row is passed over here and when the command
  // runs.
  const std::vector<CONTEXTMENUITEM> items = console_->menuItems(true);
  ResultPane& pane = console_->pane();
  const auto addMode = [&](ViewMode mode, const QString& text, const QString& statusText) {
    QAction* action =
        makeAction(&menu, text, statusText, [&pane, mode] { pane.SetViewMode(mode); });
    action->setCheckable(true);
    // A pane without view modes isn't asked for one; both entries are then unchecked and greyed.
    action->setChecked(pane.hasViewModes() && pane.GetViewMode() == mode);
    action->setEnabled(pane.hasViewModes());
    menu.addAction(action);
  };
  menu.addAction(up_);
  menu.addSeparator();
  addMode(MMCLV_VIEWSTYLE_ICON, "&Icons", "Shows the items as icons");
  addMode(MMCLV_VIEWSTYLE_REPORT, "&Details", "Shows the items in a list with columns");
  menu.addSeparator();
  addSnapInItems(menu, items, CCM_INSERTIONPOINTID_PRIMARY_VIEW, true);
}

void ConsoleWindow::showContextMenu(const QPoint& onScreen) {
  if (console_->isEmpty()) return;
  QMenu menu(this);
  fillActionMenu(menu);
  menu.addSeparator();
  // This submenu is new and has no aboutToShow handler, so it is filled at once.
  fillViewMenu(*menu.addMenu("&View"));
  menu.exec(onScreen);
}

// ---- Following the console ----

void ConsoleWindow::followConsole() {
  const QString file = QFileInfo(QString::fromStdString(console_->path())).fileName();
  // With the file main.lfconsole the title is "main.lfconsole - Tabulon Console". Qt puts an
  // asterisk in place of [*] while the window is marked as modified.
  setWindowTitle((file.isEmpty() ? file : file + " - ") + kConsoleTitle + "[*]");
  showUnsavedWork();
  const ScopeItem* shown = console_->shownItem();
  remove_->setEnabled(shown);
  up_->setEnabled(shown && shown->parent());
  for (const auto& [verb, action] : verbs_) action->setEnabled(console_->isEnabled(verb));
  // fillToolbar() may call back into AddButtons() and SetButtonState(), which fill offered_ anew.
  // Buttons made for an earlier item are hidden unless they are offered again.
  offered_.clear();
  console_->fillToolbar(*this);
  for (const auto& [command, action] : buttons_) {
    action->setVisible(offered_.contains(command));
    action->setEnabled(offered_.contains(command) && offered_[command]);
  }
}

void ConsoleWindow::showUnsavedWork() {
  setWindowModified(console_->hasUnsavedWork());
  unsaved_->setVisible(isWindowModified());
}

// A button is kept once it is made, since it may be the one that is being pressed.
void ConsoleWindow::AddButtons(std::vector<Task> buttons) {
  for (const auto& [text, help, icon, command, key] : buttons) {
    // A command counts as enabled until SetButtonState() says otherwise. That call must come
    // later, since it ignores commands that aren't offered yet.
    offered_[command] = true;
    // Buttons are told apart by command alone: a second offer of the same number keeps the first
    // text and icon.
    if (buttons_.contains(command)) continue;
    const auto run = [this, command = command] { console_->runCommand(command, true); };
    toolbar_->addAction(buttons_[command] = makeAction(toolbar_, text, help, run, icon, key));
  }
}

void ConsoleWindow::SetButtonState(int command, bool isEnabled) {
  if (offered_.contains(command)) offered_[command] = isEnabled;
}

// ---- Files ----

bool ConsoleWindow::mayLeaveConsole() {
  if (!console_->mayClose()) return false;
  if (!console_->isDirty()) return true;
  const Answer answer = console_->showMessage(
      kConsoleTitle, "Do you want to save this console, with its list of managers and their views?",
      widgets::Sign::kQuestion, widgets::Buttons::kYesNoCancel);
  // Yes counts only when the file was written, so a cancelled file dialog keeps the console as it
  // is.
  return answer == Answer::kNo || (answer == Answer::kYes && saveFile(false));
}

void ConsoleWindow::closeEvent(QCloseEvent* event) {
  console_->tree().finishEditing();
  event->setAccepted(!console_->isBusy() && mayLeaveConsole());
}

QString ConsoleWindow::chooseFile(bool toSave) {
  QFileDialog dialog(this, toSave ? "Save Console" : "Open Console",
                     QString::fromStdString(console_->path()),
                     "Console files (*.lfconsole);;All files (*)");
  // A name typed as "main" becomes "main.lfconsole".
  if (toSave) dialog.setDefaultSuffix("lfconsole");
  dialog.setAcceptMode(toSave ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  dialog.setFileMode(toSave ? QFileDialog::AnyFile : QFileDialog::ExistingFile);
  return console_->runDialog(dialog) ? dialog.selectedFiles().value(0) : QString();
}

void ConsoleWindow::openFile() {
  const QString path = chooseFile(false);
  // The file is chosen before mayLeaveConsole(), so cancelling the dialog costs no further
  // questions. open() comes last, as it replaces the snap-ins unasked.
  if (!path.isEmpty() && mayLeaveConsole() && console_->open(path.toStdString()))
    console_->showManager(false);
}

bool ConsoleWindow::saveFile(bool asAnother) {
  // A console without a file needs the dialog even for a plain save.
  const std::string path =
      asAnother || console_->path().empty() ? chooseFile(true).toStdString() : console_->path();
  return !path.empty() && console_->save(path);
}

// ---- Help ----

void ConsoleWindow::showAbout() {
  const Ref<IComponentData> snapIn = console_->sampleSnapIn();
  // `about` points into the object that snapIn holds, so snapIn must live as long as it is used. A
  // null snapIn gives a null `about`.
  auto* about = dynamic_cast<ISnapinAbout*>(snapIn.get());
  if (!about) return;
  QMessageBox box(QMessageBox::NoIcon, "About",
                  about->GetSnapinDescription() + "\nVersion " + about->GetSnapinVersion() + '\n' +
                      about->GetProvider(),
                  QMessageBox::Ok, this);
  // Otherwise text from the snap-in that looks like markup could be shown as such.
  box.setTextFormat(Qt::PlainText);
  box.setIconPixmap(widgets::icon(about->GetSnapinImage()).pixmap(3 * fontMetrics().height()));
  box.button(QMessageBox::Ok)->setObjectName("ok");
  console_->runDialog(box);
}

void ConsoleWindow::showHelp() {
  const Ref<IComponentData> snapIn = console_->sampleSnapIn();
  auto* help = dynamic_cast<ISnapinHelp*>(snapIn.get());
  if (!help) return;
  QDialog dialog(this);
  dialog.setWindowTitle("Help");
  auto* page = new QTextBrowser;
  page->setObjectName("page");
  loadPage(*page, help->GetHelpTopic());
  auto* buttons = new QDialogButtonBox(QDialogButtonBox::Close);
  buttons->button(QDialogButtonBox::Close)->setObjectName("close");
  connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  auto* layout = new QVBoxLayout(&dialog);
  layout->addWidget(page);
  layout->addWidget(buttons);
  // Four fifths of the window: 1184 by 704 gives 947 by 563.
  dialog.resize(size() * 0.8);
  console_->runDialog(dialog);
}

}  // namespace console
