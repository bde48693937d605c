// The user of a widget test: finds widgets by their object names, types, clicks, and answers the
// modal dialogs that open.
//
//   answering([&] { click(window, "save"); },
//             {{"Save As", [](QWidget& dialog) { type(dialog, "name", "x"); click(dialog, "ok");
//             }},
//              box("Replace", "exists already", "yes")});
#pragma once

#include <QWidget>
#include <functional>
#include <iosfwd>
#include <stdexcept>
#include <vector>

// Lets GoogleTest print texts.
void PrintTo(const QString& text, std::ostream* stream);

namespace widgets::testing {

// Throws when there is none, which fails the test.
template <typename Widget = QWidget>
Widget& find(const QWidget& window, const QString& name) {
  if (auto* widget = window.findChild<Widget*>(name)) return *widget;
  throw std::runtime_error("no widget is named " + name.toStdString());
}

// These fail the test when the widget is hidden or disabled. They return when the widget has done
// what it does, so a dialog that it opens must be answered from further out.
void click(const QWidget& window, const QString& name);
// Replaces the content of an edit.
void type(const QWidget& window, const QString& name, const QString& text);
// Clicks the tab with that title.
void turnToPage(const QWidget& sheet, const QString& title);
// A key for the widget that has the focus.
void press(QWidget& window, Qt::Key key, Qt::KeyboardModifiers modifiers = {});

// The content of an edit of one or more lines, a label or a combo box.
QString textOf(const QWidget& window, const QString& name);

struct ExpectedDialog {
  QString title;  // a part of it
  std::function<void(QWidget& dialog)> answer;
};
// A message box whose text contains `text`, and the button to press.
ExpectedDialog box(const QString& title, const QString& text, const QString& button = "ok");

// Does `action`, during which exactly these modal dialogs must open, in this order. An answer may
// open the dialogs that follow it in the list, or call `answering` itself. A dialog that is not
// expected, or that its answer leaves open, fails the test and is closed, so nothing hangs. The
// same goes for one that opens outside any call of this.
void answering(const std::function<void()>& action, std::vector<ExpectedDialog> dialogs);

// The same for any number of dialogs, whatever they are. Each goes to `answer`.
void answeringAny(const std::function<void()>& action,
                  const std::function<void(QWidget& dialog)>& answer);

// Begins the watch for modal dialogs. The tests' main function calls it.
void watchForDialogs();

}  // namespace widgets::testing
