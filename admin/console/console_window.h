// The window around a console: the menus File, Action, View and Help, the toolbar and the status
// bar. Each action's object name is its text without "&" and "...".
#pragma once

#include <QMainWindow>
#include <map>

#include "admin/console/console.h"

class QLabel;
class QProgressBar;

namespace console {

class ConsoleWindow : public QMainWindow, private IToolbar {
 public:
  explicit ConsoleWindow(SnapInMaker make = createSnapIn);
  ~ConsoleWindow() override;

  Console& console() { return *console_; }

 private:
  QAction* makeAction(QObject* owner, const QString& text, const QString& statusText,
                      std::function<void()> run, const QString& icon = {},
                      const QKeySequence& key = {});
  void addFileMenu();
  void addVerbs();
  void addHelpMenu();
  void addSnapInItems(QMenu& menu, const std::vector<CONTEXTMENUITEM>& items, int place,
                      bool ofShownItem);
  void fillActionMenu(QMenu& menu);
  void fillViewMenu(QMenu& menu);
  void showContextMenu(const QPoint& onScreen);
  void followConsole();
  void showUnsavedWork();

  void AddButtons(std::vector<Task> buttons) override;
  void SetButtonState(int command, bool isEnabled) override;

  bool mayLeaveConsole();
  void openFile();
  bool saveFile(bool asAnother);
  QString chooseFile(bool toSave);
  void showAbout();
  void showHelp();
  void closeEvent(QCloseEvent* event) override;

  std::unique_ptr<Console> console_;
  QToolBar* toolbar_;
  QLabel* status_;
  QLabel* unsaved_;
  QProgressBar* progress_;
  QAction* remove_;
  QAction* up_;
  std::map<MMC_CONSOLE_VERB, QAction*> verbs_;
  std::map<int, QAction*> buttons_;  // of all snap-ins, by command
  std::map<int, bool> offered_;      // those of the shown item, and whether they are enabled
};

}  // namespace console
