// Most of what a snap-in asks is the console's to do.
#include "admin/console/snap_in.h"

#include <QAbstractButton>
#include <QScopedValueRollback>
#include <QWizard>
#include <future>

#include "admin/console/console.h"
#include "widgets/icons.h"
#include "widgets/waiting.h"

namespace console {

// Takes a snap-in from its class id to live objects, then passes its requests on to the console.
// start() has to succeed before connect(), which gives up without a data object. A failure in
// either drops both objects and keeps the reason, so later methods test for null. Scope items are
// looked up by id on each insert, delete or update, so a stale id does nothing.
bool SnapIn::start(const SnapInMaker& make, bool hasRecord) {
  try {
    data_ = make(saved_.classId);
  } catch (const std::runtime_error& error) {
    return fail(error.what());
  }
  if (failed(data_->Initialize(*this))) return fail("Its snap-in could not be initialized.");
  // An unreadable record matters only if the file had one and the snap-in implements
  // IPersistStream.
  const std::optional<std::string> record = fromHexadecimal(saved_.record);
  auto* stream = extension<IPersistStream>();
  if (hasRecord && stream && (!record || failed(stream->Load(*record))))
    return fail("Its record in the console file is damaged, or is of another version.");
  return true;
}

bool SnapIn::connect() {
  if (!data_) return false;
  // Only S_OK will do: another success code, such as S_FALSE, is refused too. Cookie 0 must also
  // yield a data object.
  if (data_->CreateComponent(component_) != S_OK || failed(component_->Initialize(*this)) ||
      !scopeObject(0))
    return fail("It has not been configured.");
  return true;
}

bool SnapIn::fail(const QString& reason) {
  failure_ = reason;
  stop();
  return false;
}

void SnapIn::stop() {
  // The component is let go before Destroy() is called on the data object that created it.
  component_ = {};
  if (data_) data_->Destroy();
  data_ = {};
}

Ref<IDataObject> SnapIn::scopeObject(MMC_COOKIE cookie) const {
  Ref<IDataObject> object;
  if (data_) data_->QueryDataObject(cookie, object);
  return object;
}

void SnapIn::SetImageList(std::vector<QString> iconNames) {
  iconNames_ = std::move(iconNames);
  icons_.assign(iconNames_.size(), {});
}

QIcon SnapIn::icon(int image) const {
  if (!data_) return widgets::icon("dialog-error", QStyle::SP_MessageBoxCritical);
  // The cast turns -1 into a huge number, so this one test refuses negative indexes too.
  if (size_t(image) >= icons_.size()) return {};
  if (icons_[image].isNull()) icons_[image] = widgets::icon(iconNames_[image]);
  return icons_[image];
}

// ---- The console ----

IResultData& SnapIn::QueryResultData() { return console_.pane(); }
IConsoleVerb& SnapIn::QueryConsoleVerb() { return console_.verbs_; }

void SnapIn::UpdateAllViews(IDataObject* item, LPARAM data, LPARAM hint) {
  const Ref held(item);
  if (component_) console_.call([&] { component_->Notify(item, MMCN_VIEW_CHANGE, data, hint); });
}

void SnapIn::SelectScopeItem(HSCOPEITEM item) { console_.selectLater(item); }
void SnapIn::BeginRename() { console_.pending_.renames = true; }

void SnapIn::ShowChanges() {
  // Settling runs with a depth of 0; the old depth comes back on return, even after an exception.
  const QScopedValueRollback outsideCalls(console_.depth_, 0);
  console_.settle();
}

void SnapIn::SetStatusText(const QString& text) {
  // "Loading|%40" gives "Loading" and 40. Without a mark, left(-1) keeps the whole text, and the
  // percentage is -1.
  const qsizetype mark = text.lastIndexOf("|%");
  if (console_.onStatus)
    console_.onStatus(text.left(mark), mark < 0 ? -1 : text.mid(mark + 2).toInt());
}

QWidget* SnapIn::GetMainWindow() { return console_.window_; }

widgets::Answer SnapIn::MessageBox(const QString& text, const QString& caption, widgets::Sign sign,
                                   widgets::Buttons buttons, widgets::Answer preferred) {
  return console_.showMessage(caption, text, sign, buttons, preferred);
}

bool SnapIn::RunDialog(QDialog& dialog) { return console_.runDialog(dialog); }

bool SnapIn::RunWizard(const QString& title, std::vector<QWizardPage*> pages) {
  QWizard wizard(console_.dialogOwner());
  wizard.setWindowTitle(title);
  wizard.setWizardStyle(QWizard::ModernStyle);
  wizard.setTitleFormat(Qt::PlainText);
  wizard.setSubTitleFormat(Qt::PlainText);
  wizard.setButtonText(QWizard::FinishButton, "F&inish");  // "F" is for a page's "File"
  wizard.setOption(QWizard::NoBackButtonOnStartPage);
  // The wizard takes ownership, so the pages must be on the heap and are gone when this method
  // returns.
  for (QWizardPage* page : pages) wizard.addPage(page);
  for (const auto& [button, name] : {std::pair{QWizard::BackButton, "back"},
                                     {QWizard::NextButton, "next"},
                                     {QWizard::FinishButton, "finish"},
                                     {QWizard::CancelButton, "cancel"}})
    wizard.button(button)->setObjectName(name);
  return RunDialog(wizard);
}

// Most work is over before anyone could see the window go grey.
void SnapIn::RunInBackground(const std::function<void()>& work) {
  constexpr std::chrono::milliseconds kUnnoticed{150};
  QWidget* owner = console_.dialogOwner();
  if (!owner) return work();
  std::future<void> done = std::async(std::launch::async, work);
  // Work of 100 ms ends within this plain wait; at 150 ms the waiting is handed to
  // widgets::runInBackground().
  if (done.wait_for(kUnnoticed) == std::future_status::timeout)
    console_.call([&] { widgets::runInBackground(*owner, [&] { done.wait(); }); });
  // Rethrows on the calling thread whatever the work threw; wait() alone would not.
  done.get();
}

bool SnapIn::IsBusy() { return console_.isBusy(); }

// ---- The name space ----

HSCOPEITEM SnapIn::InsertItem(HSCOPEITEM parent, MMC_COOKIE cookie) {
  ScopeItem* above = console_.tree().find(parent);
  // The tree numbers its items from 1, so 0 can only mean that the parent was not found.
  return above ? console_.insert(above, *this, cookie).id : 0;
}

void SnapIn::DeleteItem(HSCOPEITEM id) {
  if (ScopeItem* item = console_.tree().find(id)) console_.remove(*item);
}

void SnapIn::SetItem(HSCOPEITEM id) {
  if (ScopeItem* item = console_.tree().find(id)) console_.update(*item);
}

bool SnapIn::IsExpanded(HSCOPEITEM id) {
  const ScopeItem* item = console_.tree().find(id);
  return item && item->isExpanded;
}

void SnapIn::Expand(HSCOPEITEM id) { console_.expand(id); }

}  // namespace console
