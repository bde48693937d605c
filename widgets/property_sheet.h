// A modal dialog with tabbed pages and the buttons "ok", "cancel" and "apply". A page keeps the
// user's edits in its widgets until it is asked to apply them.
#pragma once

#include <QDialog>
#include <functional>
#include <vector>

class QDialogButtonBox;
class QPushButton;
class QTabWidget;

namespace widgets {

class PropertySheet;

class PropertyPage : public QWidget {
 public:
  // The page has come to the front.
  virtual void activate() {}
  // The user wants another page, or to apply. False keeps this one in front; it has said why.
  virtual bool leave() { return true; }
  // OK or Apply, for every page in order, modified or not. False stops there and shows this page.
  virtual bool apply() { return true; }
  // The sheet is closing without applying.
  virtual void cancel() {}

  // Apply is enabled while some page is modified. Applying a page clears its mark.
  void setModified(bool isModified = true);
  bool isModified() const { return isModified_; }
  // Null until the page is added to one.
  PropertySheet* sheet() const { return sheet_; }

 private:
  friend PropertySheet;
  PropertySheet* sheet_ = nullptr;
  bool isModified_ = false;
};

class PropertySheet : public QDialog {
 public:
  PropertySheet(QWidget* parent, const QString& title);

  // The sheet owns the page. Its tab widget is named "pages".
  void addPage(const QString& title, PropertyPage* page);
  // A further button in the sheet's own row.
  QPushButton* addButton(const QString& text, const QString& name, std::function<void()> action);
  // Adds the button "help", which F1 presses too.
  void setHelp(std::function<void()> showHelp);

  // Shows the sheet until it is closed. True when it was applied, by OK or by an earlier Apply.
  bool run();

  void accept() override;
  void reject() override;

 private:
  friend PropertyPage;
  void turnTo(int index);
  bool applyPages();
  void updateApplyButton();

  QTabWidget* tabs_;
  QDialogButtonBox* buttons_;
  std::vector<PropertyPage*> pages_;
  int front_ = -1;  // the page that was last activated
  bool wasApplied_ = false;
};

}  // namespace widgets
