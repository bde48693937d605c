// Menus are filled as if they opened, but are not shown: an open menu would block the test.
#include "admin/console/testing/administrator.h"

#include <QtTest/qtestkeyboard.h>

#include <QAbstractButton>
#include <QApplication>
#include <QLineEdit>
#include <QMenuBar>
#include <QToolBar>

#include "admin/console/registration.h"

namespace console::testing {
namespace {

[[noreturn]] void missing(const QString& what) {
  throw std::runtime_error("missing or greyed: " + what.toStdString());
}

QString plainText(const QAction& action) { return action.text().remove('&'); }

QList<QAction*> opened(QMenu& menu) {
  Q_EMIT menu.aboutToShow();
  return menu.actions();
}

}  // namespace

Administrator::Administrator(SnapInMaker make) {
  setenv("TABULON_REGISTRY", registry_.path().c_str(), 1);
  window_ = std::make_unique<ConsoleWindow>(std::move(make));
  window_->show();
  window_->activateWindow();
  wait();
}

void Administrator::enableSetting(const std::string& name) {
  platform::RegistryKey(kRegistrationRoots[0], classKey(kManagerClass) + "\\Settings")
      .setText(name, "yes");
}

void Administrator::add(const char* option, const std::string& value, bool isSecure) {
  if (console().addManager(option, value, isSecure)) console().showManager(true);
  wait();
}

void Administrator::wait() {
  // What is put off may put off something else.
  for (int round = 0; round < 3; ++round) QApplication::processEvents();
}

void Administrator::select(const QStringList& path) {
  const ScopeItem* item = console().findChild(nullptr, {});
  for (const QString& name : path)
    if (item) item = console().findChild(item, name);
  if (!item) missing(path.join('/'));
  console().tree().setFocus();
  console().setPaneActive(false);
  console().tree().setCurrentIndex(item->index());
  wait();
}

QStringList Administrator::shownPath() {
  QStringList names;
  for (const ScopeItem* item = console().shownItem(); item && item->parent();
       item = item->parentItem())
    names.prepend(item->display.name);
  return names;
}

QStringList Administrator::rows() {
  const QAbstractItemModel& table = console().pane().table();
  QStringList rows;
  for (int row = 0; row < table.rowCount(); ++row) {
    QStringList cells;
    for (int column = 0; column < table.columnCount(); ++column)
      cells << table.index(row, column).data().toString();
    rows << cells.join('|');
  }
  return rows;
}

void Administrator::selectRow(const QString& start) {
  const QStringList all = rows();
  const auto found = std::ranges::find_if(all, [&](auto& row) { return row.startsWith(start); });
  if (found == all.end()) missing(start + " in " + all.join(", "));
  QAbstractItemView& view = console().pane().view();
  view.setFocus();
  view.setCurrentIndex(view.model()->index(found - all.begin(), 0));
  console().setPaneActive(true);
}

void Administrator::openRow(const QString& start) {
  selectRow(start);
  QTest::keyClick(&console().pane().view(), Qt::Key_Return);
  wait();
}

QAction* Administrator::findAction(const QStringList& path) {
  QAction* action = nullptr;
  for (const QString& name : path) {
    if (action && !action->menu()) missing(path.join('/'));
    const QList<QAction*> actions =
        action ? opened(*action->menu()) : window_->menuBar()->actions();
    const auto found = std::ranges::find_if(
        actions, [&](QAction* each) { return plainText(*each).startsWith(name); });
    if (found == actions.end() || !(*found)->isEnabled()) missing(path.join('/'));
    action = *found;
  }
  return action;
}

void Administrator::choose(const QStringList& path) {
  findAction(path)->trigger();
  wait();
}

QStringList Administrator::menu(const QStringList& path) {
  QStringList texts;
  for (const QAction* action : opened(*findAction(path)->menu())) {
    const QString text = (action->isChecked() ? "*" : "") + plainText(*action);
    if (!action->isSeparator()) texts << (action->isEnabled() ? text : '(' + text + ')');
  }
  return texts;
}

void Administrator::press(const QString& text) {
  QAbstractButton* button = console().pane().findChild<QAbstractButton*>(text);
  auto* toolbar = window_->findChild<QToolBar*>();
  for (QAction* action : toolbar->actions())
    if (plainText(*action) == text && action->isVisible())
      button = qobject_cast<QAbstractButton*>(toolbar->widgetForAction(action));
  if (!button || !button->isEnabled()) missing(text);
  button->click();
  wait();
}

void Administrator::typeName(const QString& name) {
  const QList<QLineEdit*> edits = console().tree().findChildren<QLineEdit*>();
  if (!console().tree().isEditing()) missing("the edit for a name");
  edits.back()->setText(name);
  QTest::keyClick(edits.back(), Qt::Key_Return);
  wait();
}

}  // namespace console::testing
