// One snap-in of a console: its objects, and the console as that snap-in sees it. One that could
// not be loaded keeps what the console file had for it, and the reason.
#pragma once

#include <QIcon>

#include "admin/console/console_file.h"
#include "admin/console/snap_in_classes.h"

namespace console {

class Console;

class SnapIn final : public IConsole, public IConsoleNameSpace {
 public:
  SnapIn(Console& console, SavedSnapIn saved) : console_(console), saved_(std::move(saved)) {}
  SnapIn(const SnapIn&) = delete;
  ~SnapIn() { stop(); }

  // Makes and initialises the snap-in's object and, if the file had one, loads its record.
  bool start(const SnapInMaker& make, bool hasRecord);
  // Once it is configured: makes its component and its root.
  bool connect();
  // Why one of these two failed.
  const QString& failure() const { return failure_; }

  // Null after a failure.
  IComponentData* data() const { return data_.get(); }
  IComponent* component() const { return component_.get(); }
  template <typename Interface>
  Interface* extension() const {
    return dynamic_cast<Interface*>(data_.get());
  }
  Ref<IDataObject> scopeObject(MMC_COOKIE cookie) const;
  QIcon icon(int image) const;

  SavedSnapIn& saved() { return saved_; }
  HSCOPEITEM root = 0;

  IConsoleNameSpace& QueryNameSpace() override { return *this; }
  IResultData& QueryResultData() override;
  IConsoleVerb& QueryConsoleVerb() override;
  void SetImageList(std::vector<QString> iconNames) override;
  void UpdateAllViews(IDataObject* item, LPARAM data, LPARAM hint) override;
  void SelectScopeItem(HSCOPEITEM item) override;
  void BeginRename() override;
  void ShowChanges() override;
  void SetStatusText(const QString& text) override;
  QWidget* GetMainWindow() override;
  widgets::Answer MessageBox(const QString& text, const QString& caption, widgets::Sign sign,
                             widgets::Buttons buttons, widgets::Answer preferred) override;
  bool RunDialog(QDialog& dialog) override;
  bool RunWizard(const QString& title, std::vector<QWizardPage*> pages) override;
  void RunInBackground(const std::function<void()>& work) override;
  bool IsBusy() override;

  HSCOPEITEM InsertItem(HSCOPEITEM parent, MMC_COOKIE cookie) override;
  void DeleteItem(HSCOPEITEM item) override;
  void SetItem(HSCOPEITEM item) override;
  bool IsExpanded(HSCOPEITEM item) override;
  void Expand(HSCOPEITEM item) override;

 private:
  bool fail(const QString& reason);
  void stop();

  Console& console_;
  SavedSnapIn saved_;
  QString failure_;
  Ref<IComponentData> data_;
  Ref<IComponent> component_;
  std::vector<QString> iconNames_;
  mutable std::vector<QIcon> icons_;  // found when they are first painted
};

}  // namespace console
