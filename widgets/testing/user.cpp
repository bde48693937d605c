// A modal dialog runs an event loop of its own, so it is answered from a timer that fires there.
#include "widgets/testing/user.h"

#include <QtTest/qtestkeyboard.h>
#include <QtTest/qtestmouse.h>
#include <gtest/gtest.h>

#include <QApplication>
#include <QMessageBox>
#include <QPointer>
#include <QScopedValueRollback>
#include <QSet>
#include <QTabBar>
#include <QTimer>
#include <deque>

void PrintTo(const QString& text, std::ostream* stream) {
  *stream << '"' << text.toStdString() << '"';
}

namespace widgets::testing {
namespace {

constexpr int kWatchMilliseconds = 2;

std::deque<ExpectedDialog> expected;        // of the innermost `answering`
std::function<void(QWidget&)> answerToAny;  // if that is an `answeringAny`
QSet<QWidget*> beingAnswered;

std::string describe(const QWidget& dialog) {
  // A message box has its text as a property, the dialog for failures in a field.
  const QWidget* field = dialog.findChild<QWidget*>("message");
  const QString text = (field ? field->property("plainText") : dialog.property("text")).toString();
  return ('"' + dialog.windowTitle() + "\" " + text).toStdString();
}

void answer(QWidget& dialog) {
  if (answerToAny) expected.push_back({"", answerToAny});
  if (expected.empty() || !dialog.windowTitle().contains(expected.front().title)) {
    ADD_FAILURE() << "unexpected dialog " << describe(dialog);
    return;
  }
  const ExpectedDialog next = std::move(expected.front());
  expected.pop_front();
  const QPointer<QWidget> stillThere(&dialog);
  dialog.activateWindow();
  QApplication::processEvents();
  // On a display without a window manager, a dialog now and then falls back to the 100 by 30 pixels
  // that its window was made with, and its buttons are too small to be hit.
  if (dialog.height() < dialog.minimumHeight()) {
    dialog.adjustSize();
    QApplication::processEvents();
  }
  try {
    next.answer(dialog);
  } catch (const std::exception& error) {
    ADD_FAILURE() << error.what();
  }
  if (stillThere && dialog.isVisible()) ADD_FAILURE() << "left open: " << describe(dialog);
}

QWidget& usable(const QWidget& window, const QString& name) {
  QWidget& widget = find(window, name);
  if (!widget.isEnabled() || !widget.isVisibleTo(&window))
    throw std::runtime_error("hidden or disabled: " + name.toStdString());
  return widget;
}

}  // namespace

void click(const QWidget& window, const QString& name) {
  QWidget& widget = usable(window, name);
  // A check box takes clicks only on its box and text, which lie at the left.
  const int middle = widget.height() / 2;
  QTest::mouseClick(&widget, Qt::LeftButton, {}, {std::min(middle, widget.width() / 2), middle});
}

void type(const QWidget& window, const QString& name, const QString& text) {
  QWidget& edit = usable(window, name);
  edit.setFocus();
  QTest::keyClick(&edit, Qt::Key_A, Qt::ControlModifier);
  QTest::keyClick(&edit, Qt::Key_Delete);
  for (const QChar character : text)
    QTest::sendKeyEvent(QTest::Click, &edit, Qt::Key_unknown, QString(character), {});
}

void turnToPage(const QWidget& sheet, const QString& title) {
  QTabBar* tabs = find(sheet, "pages").findChild<QTabBar*>({}, Qt::FindDirectChildrenOnly);
  for (int index = 0; index < tabs->count(); ++index) {
    if (tabs->tabText(index) == title)
      return QTest::mouseClick(tabs, Qt::LeftButton, {}, tabs->tabRect(index).center());
  }
  throw std::runtime_error("no page is titled " + title.toStdString());
}

void press(QWidget& window, Qt::Key key, Qt::KeyboardModifiers modifiers) {
  // Shortcuts work in the active window only.
  window.activateWindow();
  QApplication::processEvents();
  QTest::keyClick(window.focusWidget() ? window.focusWidget() : &window, key, modifiers);
}

QString textOf(const QWidget& window, const QString& name) {
  const QWidget& widget = find(window, name);
  for (const char* property : {"currentText", "plainText", "text"})
    if (const QVariant text = widget.property(property); text.isValid()) return text.toString();
  ADD_FAILURE() << name.toStdString() << " has no text";
  return {};
}

ExpectedDialog box(const QString& title, const QString& text, const QString& button) {
  return {title, [=](QWidget& dialog) {
            EXPECT_TRUE(dialog.property("text").toString().contains(text))
                << describe(dialog) << " lacks " << text.toStdString();
            click(dialog, button);
          }};
}

void answering(const std::function<void()>& action, std::vector<ExpectedDialog> dialogs) {
  const QScopedValueRollback outer(expected, {dialogs.begin(), dialogs.end()});
  const QScopedValueRollback outerAnswer(answerToAny, {});
  action();
  for (const ExpectedDialog& missing : expected)
    ADD_FAILURE() << "never opened: " << missing.title.toStdString();
}

void answeringAny(const std::function<void()>& action,
                  const std::function<void(QWidget&)>& answer) {
  const QScopedValueRollback outer(expected, {});
  const QScopedValueRollback outerAnswer(answerToAny, answer);
  action();
}

void watchForDialogs() {
  // A timer doesn't fire again while its own call is running, so each look has a new one.
  QTimer::singleShot(kWatchMilliseconds, qApp, watchForDialogs);
  QWidget* const modal = QApplication::activeModalWidget();
  if (!modal || beingAnswered.contains(modal)) return;
  const QPointer<QDialog> dialog = qobject_cast<QDialog*>(modal);
  beingAnswered.insert(modal);
  answer(*modal);
  beingAnswered.remove(modal);
  if (dialog && dialog->isVisible()) dialog->QDialog::done(QDialog::Rejected);
}

}  // namespace widgets::testing
