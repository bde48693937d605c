// The user of a console's window in a test. Dialogs that an action opens are answered with
// widgets::testing::answering around it. What cannot be found or is greyed throws, which fails the
// test. Without a maker the window loads the built snap-in, so the test NEEDS mmcsnapin.
//
//   Administrator user;
//   user.add("offline", path);
//   user.select({"", "Services", "Local"});
//   answering([&] { user.choose({"Action", "New", "Attribute"}); }, {...});
#pragma once

#include "admin/console/console_window.h"
#include "platform/file.h"

namespace console::testing {

class Administrator {
 public:
  // The window is open. The registry store is an empty one of its own while this lives.
  explicit Administrator(SnapInMaker make = createSnapIn);

  ConsoleWindow& window() { return *window_; }
  Console& console() { return window_->console(); }
  // One of the snap-in's settings, such as "ShowProfiles".
  void enableSetting(const std::string& name);
  // As from the command line; its first child is then shown.
  void add(const char* option, const std::string& value, bool isSecure = false);

  // Goes down from the first manager, each time to the first child whose name begins so.
  void select(const QStringList& path);
  // The names from below the manager down to the shown item.
  QStringList shownPath();
  // Of the result pane, with "|" between the cells.
  QStringList rows();
  // The first whose row begins so. The second also presses Enter.
  void selectRow(const QString& start);
  void openRow(const QString& start);

  // From the menu bar down, by the start of each text without its "&".
  void choose(const QStringList& path);
  // The texts of a menu; a greyed one is in parentheses, a checked one has "*" in front.
  QStringList menu(const QStringList& path);
  // A button of the toolbar ("Save") or a task ("Start the Agent").
  void press(const QString& text);
  // Types into the edit that a rename has opened in the tree, and presses Enter.
  void typeName(const QString& name);

  // Lets the window do what it has put off.
  void wait();

 private:
  QAction* findAction(const QStringList& path);

  platform::TemporaryFolder registry_;
  std::unique_ptr<ConsoleWindow> window_;
};

}  // namespace console::testing
