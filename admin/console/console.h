// A console: its snap-ins, their tree, the item that is shown, and what can be done with the one
// that is selected. The window puts menus around it; without a window it only prints.
//
// A snap-in may rebuild its tree in the middle of any call. So the console holds items by number,
// notes what was open and selected in whatever is deleted, and does what has piled up (`settle`)
// only when its outermost call has returned.
#pragma once

#include <memory>
#include <set>

#include "admin/console/result_pane.h"
#include "admin/console/scope_tree.h"
#include "admin/console/snap_in.h"

namespace console {

class Console {
 public:
  // The window, if there is one, must take tree() and pane() for its children, and outlive this.
  Console(QWidget* window, SnapInMaker make);
  ~Console();

  ScopeTree& tree() const { return *tree_; }
  ResultPane& pane() const { return *pane_; }
  std::function<void()> onChanged;  // verbs, commands or the file's name may be others
  std::function<void(const QString& text, int percent)> onStatus;  // -1 without progress

  // ---- Snap-ins and the file. Those that fail have said why. ----

  // Through the snap-in's wizard, or from the command line (see ISnapinArguments).
  bool addManager();
  bool addManager(std::string_view option, const std::string& value, bool isSecure);
  // The one of the shown item, after a question.
  void removeManager();
  bool isEmpty() const { return snapIns_.empty(); }
  // Shows and opens the first child of the last manager, or of the first.
  void showManager(bool isLast);
  // A snap-in of that class that serves no manager, for About and Help. May be null.
  Ref<IComponentData> sampleSnapIn();

  // Replaces all snap-ins, unasked. A file that can't be read changes nothing.
  bool open(const std::string& path);
  bool save(const std::string& path);
  void clear();
  // Has each snap-in save its own work. False when one wants to stay.
  bool mayClose();
  const std::string& path() const { return path_; }
  // Whether the user has changed something that is worth a question.
  bool isDirty() const;
  // Whether a snap-in has unsaved work of its own.
  bool hasUnsavedWork() const;

  // ---- The items ----

  // The first child whose name begins so, or with a null parent the first manager. May be null.
  ScopeItem* findChild(const ScopeItem* parent, const QString& start);
  void select(HSCOPEITEM id);
  ScopeItem* shownItem() const { return tree_->find(shown_); }
  // Does at once what the user's last click has asked for.
  void settle();

  // The selected row while the pane was used last, and else the shown item.
  void setPaneActive(bool isActive);
  bool isEnabled(MMC_CONSOLE_VERB verb) const { return verbs_.enabled.contains(verb); }
  void runVerb(MMC_CONSOLE_VERB verb);
  // With `ofShownItem` a selected row doesn't count.
  std::vector<CONTEXTMENUITEM> menuItems(bool ofShownItem);
  void runCommand(int command, bool ofShownItem);
  void fillToolbar(IToolbar& toolbar);

  // ---- The user ----

  widgets::Answer showMessage(const QString& caption, const QString& text,
                              widgets::Sign sign = widgets::Sign::kStop,
                              widgets::Buttons buttons = widgets::Buttons::kOk,
                              widgets::Answer preferred = widgets::Answer::kOk);
  bool runDialog(QDialog& dialog);
  // The dialog in front, else the window.
  QWidget* dialogOwner() const;
  bool hasPrintedMessages() const { return hasPrinted_; }
  bool isBusy() const;

 private:
  friend SnapIn;
  struct Verbs : IConsoleVerb {
    void SetVerbState(MMC_CONSOLE_VERB verb, bool isEnabled) override;
    void SetDefaultVerb(MMC_CONSOLE_VERB verb) override { usual = verb; }
    std::set<MMC_CONSOLE_VERB> enabled;
    std::optional<MMC_CONSOLE_VERB> usual;
  };
  // An item to act on. Without an object there is none.
  struct Target {
    SnapIn* snapIn = nullptr;
    Ref<IDataObject> object;
    HSCOPEITEM scopeItem = 0;
  };
  struct Pending {
    std::vector<HSCOPEITEM> toExpand;
    std::vector<ScopePath> toOpen;
    std::optional<int> treeScroll;
    HSCOPEITEM toSelect = 0;
    bool showsAgain = false;  // what is at `shownPath_`
    bool renames = false;
  };

  // Every call to a snap-in that may change something goes through here.
  void call(const std::function<void()>& body);
  void settleLater();
  void selectLater(HSCOPEITEM id);
  void doPending(const Pending& pending);

  ScopeItem& insert(ScopeItem* parent, SnapIn& snapIn, MMC_COOKIE cookie);
  void remove(ScopeItem& item);
  void update(ScopeItem& item);
  void expand(HSCOPEITEM id);
  void noteOpenBranches(const ScopeItem& item);
  // The item at that path, or the deepest on the way.
  ScopeItem* follow(const ScopePath& path);
  void show(HSCOPEITEM id);
  void hide();

  Target target(bool ofShownItem = false);
  void updateVerbs();
  void activateRow();
  void perform(MMC_CONSOLE_VERB verb, const Target& target);
  void rename(HSCOPEITEM id, const QString& name);
  void beginRename(ScopeItem& item);
  // A sheet or a wizard. True when it was applied or finished, or there was none.
  bool showPages(const Target& target);

  bool add(const std::function<bool(SnapIn&)>& configure);
  void mount(std::unique_ptr<SnapIn> snapIn);
  void unmount(SnapIn& snapIn);

  QWidget* const window_;
  const SnapInMaker make_;
  std::unique_ptr<ScopeTree> tree_;
  std::unique_ptr<ResultPane> pane_;
  std::vector<std::unique_ptr<SnapIn>> snapIns_;
  std::string path_;
  std::optional<std::string> textOfFile_;  // as it was opened or saved
  bool hasOtherSnapIns_ = false;           // than when it was opened or saved
  bool hasPrinted_ = false;

  int depth_ = 0;
  Pending pending_;
  HSCOPEITEM shown_ = 0;
  ScopePath shownPath_;
  bool isPaneActive_ = false;
  Verbs verbs_;
  Target copied_;
};

inline constexpr char kConsoleTitle[] = "Tabulon Console";

}  // namespace console
