// General and Actions. The actions are read from the working copy each time they are shown, and an
// edited line is stored at once.
#include "admin/snapin/nodes/profile_pages.h"

#include <QComboBox>
#include <QDialog>
#include <QFontDatabase>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>

#include "admin/snapin/nodes/event_types.h"
#include "admin/snapin/nodes/facts_page.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

class ProfilePage : public NodePage {
 public:
  explicit ProfilePage(ProfileNode& profile) : NodePage(&profile), profile_(profile) {
    auto* form = new QFormLayout(this);
    addReadOnly(*form, "&Name:", "name", profile.getDisplayName());
    for (const BRADM_Entity& service : instancesOf(profile.data(), kBREM_ENTITY_SERVICE))
      if (const char* name = service.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME); *name)
        addCheckItem(*services_, name, profile.isEnabledForService(name));
    widgets::addRow(*form, "Enabled for\nthese &Services:", "services", services_);
    if (profile.profileKind() != ProfileKind::kUnrecognized)
      form->addRow(widgets::plainLabel(
          "A profile of this kind serves one Service. Unticking a Service deletes the profile."));
    watchFields();
  }

  bool apply() override {
    if (!isModified()) return true;
    for (int row = 0; row < services_->count(); ++row) {
      const QListWidgetItem& service = *services_->item(row);
      profile_.setEnabledForService(service.text().toStdString(),
                                    service.checkState() == Qt::Checked);
      if (profile_.instance().getCurrentAttributes().empty()) return true;
    }
    profile_.refresh();
    return true;
  }

 private:
  ProfileNode& profile_;
  QListWidget* services_ = new QListWidget;
};

std::optional<QString> editAction(const QString& text) {
  QDialog dialog(dialogOwner());
  dialog.setWindowTitle("Edit Action");
  auto* column = new QVBoxLayout(&dialog);
  column->addWidget(widgets::plainLabel(
      "One action, such as CorvantisLog ( ), which writes the event to the trace."));
  QPlainTextEdit* edit = makeTextView("action", text);
  edit->setReadOnly(false);
  edit->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
  edit->setMinimumWidth(70 * edit->fontMetrics().averageCharWidth());
  column->addWidget(edit);
  widgets::addOkCancel(dialog, *column);
  // It is stored as one line of a file.
  return runDialog(dialog) ? std::optional(edit->toPlainText().replace('\n', ' ')) : std::nullopt;
}

class ActionsPage : public NodePage {
 public:
  explicit ActionsPage(ProfileNode& profile) : NodePage(&profile), profile_(profile) {
    auto* form = new QFormLayout(this);
    for (const EventType& type : kEventTypes) events_->addItem(nameOfEvent(type.id));
    levels_->addItems({"Local Service", "Local Agent"});
    lines_->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    lines_->setMinimumWidth(70 * lines_->fontMetrics().averageCharWidth());
    widgets::addRow(*form, "When &Event:", "event", events_);
    widgets::addRow(*form, "&Occurs in:", "occurs in", levels_);
    filter_ = addReadOnly(*form, "&Filter:", "filter", {});
    widgets::addRow(*form, "&Do:", "do", lines_);
    form->addRow(
        "", widgets::plainLabel("Events in bold have actions. Double-click an action to edit it."));
    connect(events_, &QListWidget::currentRowChanged, this, [this] { showActions(); });
    connect(levels_, &QComboBox::currentIndexChanged, this, [this] { showActions(); });
    connect(lines_, &QListWidget::activated, this, [this](QModelIndex line) { edit(line.row()); });
    showActions();
  }

 private:
  int32_t chosenEvent() const { return kEventTypes[events_->currentRow()].id; }
  int32_t chosenLevel() const { return admin::kServiceLevel + levels_->currentIndex(); }

  void showActions() {
    for (int row = 0; row < events_->count(); ++row) {
      QFont font = events_->font();
      font.setBold(profile_.findAction(kEventTypes[row].id, chosenLevel()));
      events_->item(row)->setFont(font);
    }
    lines_->clear();
    filter_->clear();
    const AttributeList* entry =
        events_->currentRow() < 0 ? nullptr : profile_.findAction(chosenEvent(), chosenLevel());
    if (!entry) return;
    filter_->setText(entry->text(kBREM_ATTRIB_PROFILEENTRYFILTER));
    for (const BREM_Attr* line : admin::valuesOf(*entry, kBREM_ATTRIB_PROFILEEVENTACTION))
      lines_->addItem(attrValueToString(line));
  }

  void edit(int line) {
    const std::optional<QString> text = editAction(lines_->item(line)->text());
    if (!text) return;
    InstanceInterface entry(profile_.data(), kBREM_ENTITY_PROFILEENTRY,
                            profile_.getActionKey(chosenEvent(), chosenLevel()));
    const auto value = AttributeList().add(kBREM_ATTRIB_PROFILEEVENTACTION, text->toStdString());
    if (entry.changeAttribute(*value.begin(), line))
      lines_->item(line)->setText(*text);
    else
      entry.reportRefusal(kBREM_ATTRIB_PROFILEEVENTACTION);
  }

  ProfileNode& profile_;
  QListWidget* events_ = new QListWidget;
  QComboBox* levels_ = new QComboBox;
  QLineEdit* filter_;
  QListWidget* lines_ = new QListWidget;
};

}  // namespace

void addProfilePages(IPropertySheetCallback& sheet, ProfileNode& profile) {
  sheet.AddPage(textOf(Text::kGeneral), new ProfilePage(profile));
  sheet.AddPage("Actions", new ActionsPage(profile));
}

}  // namespace snapin
