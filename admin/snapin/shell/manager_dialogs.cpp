// Auto Refresh, Start/Stop Services and Logon to Service.
#include "admin/snapin/shell/manager_dialogs.h"

#include <unistd.h>

#include <QDialog>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTreeWidget>

#include "admin/snapin/shell/data_interface.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/pages.h"
#include "admin/snapin/shell/texts.h"
#include "platform/accounts.h"
#include "widgets/forms.h"
#include "widgets/icons.h"

namespace snapin {
namespace {

// Builds three forms and runs each through runDialog, which tells whether it was left by OK. The
// refresh form only returns a number. The other two act while they are open: the service table
// sends a request at each click, and the logon form calls `logOn` from accept and closes only when
// that gives no reasons. In the service table ping writes a row's state and enableButtons reads it
// back, so a row has to be pinged before it can be selected.
class StartStopDialog : public QDialog {
 public:
  explicit StartStopDialog(DataInterface& data) : QDialog(dialogOwner()), data_(data) {
    setWindowTitle("Start/Stop Services");
    auto* side = new QVBoxLayout;
    start_ = addButton(*side, "&Start", "start", true);
    stop_ = addButton(*side, "Sto&p", "stop", false);
    side->addStretch();
    auto* row = new QHBoxLayout;
    row->addWidget(table_);
    row->addLayout(side);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(widgets::plainLabel("Select a Service, then start or stop it."));
    layout->addLayout(row);
    widgets::addOkCancel(*this, *layout);
    table_->setMinimumWidth(24 * fontMetrics().height());

    // The service that `data` itself names is left out, so it can't be stopped from here. Without
    // a list the table stays empty.
    if (const Entities* services = data.getInstanceList(kBREM_ENTITY_SERVICE))
      for (const BRADM_Entity& service : *services)
        if (const std::string name = service.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME);
            name != data.getServiceName())
          ping(*new QTreeWidgetItem(table_, {fromUtf8(name)}));
    connect(table_, &QTreeWidget::itemSelectionChanged, this, [this] { enableButtons(); });
    table_->setCurrentItem(table_->topLevelItem(0));
    // With no rows the selection never changes, so without this call both buttons would stay
    // enabled.
    enableButtons();
    table_->setFocus();
  }

 private:
  QPushButton* addButton(QBoxLayout& layout, const QString& text, const QString& name,
                         bool starts) {
    auto* button = new QPushButton(text);
    button->setObjectName(name);
    layout.addWidget(button);
    connect(button, &QPushButton::clicked, this, [=, this] {
      // The buttons are enabled only while a row is selected, so front() has one. The reference
      // outlasts the selection.
      QTreeWidgetItem& row = *table_->selectedItems().front();
      // This runs enableButtons through the signal, which disables both buttons until a row is
      // selected again.
      table_->clearSelection();
      row.setIcon(0, widgets::icon("view-refresh"));
      row.setText(1, textOf(starts ? Text::kStarting : Text::kStopping));
      const AttributeList service = admin::ServiceNames{row.text(0).toStdString()}.keys();
      starts ? data_.startService(service) : data_.stopService(service);
      // The result is read from a new ping, which replaces the icon and text set above.
      ping(row);
      table_->setFocus();
    });
    return button;
  }

  void ping(QTreeWidgetItem& row) {
    const std::string name = row.text(0).toStdString();
    const bool isRunning = data_.pingService(name);
    // The process is looked for only when the ping gets no answer. With a process but no answer
    // the row reads as not responding and still offers Stop; with neither it offers Start.
    row.setData(0, Qt::UserRole, isRunning || data_.hasProcess(name));
    row.setIcon(
        0, widgets::icon(iconName(isRunning ? Image::kRunningService : Image::kStoppedService)));
    row.setText(1, textOf(isRunning ? Text::kRunning : Text::kNotResponding));
  }

  void enableButtons() {
    // For an empty selection value(0) gives null, which disables both buttons.
    const QTreeWidgetItem* row = table_->selectedItems().value(0);
    // One that hangs can only be stopped.
    const bool hasProcess = row && row->data(0, Qt::UserRole).toBool();
    start_->setEnabled(row && !hasProcess);
    stop_->setEnabled(hasProcess);
  }

  DataInterface& data_;
  // Column 0 holds the name by which ping and the buttons address the service, column 1 its state.
  QTreeWidget* table_ = makeTable("services", {textOf(Text::kService), textOf(Text::kState)});
  QPushButton* start_;
  QPushButton* stop_;
};

class LogonDialog : public QDialog {
 public:
  LogonDialog(const QString& target, const std::string& user, const LogOn& logOn)
      : QDialog(dialogOwner()), logOn_(logOn) {
    constexpr int kLongest = 255;
    setWindowTitle("Logon to Service");
    auto* layout = new QVBoxLayout(this);
    QLabel* prompt = widgets::plainLabel(textOf(Text::kLogonPrompt, {target}), "prompt");
    prompt->setWordWrap(false);
    layout->addWidget(prompt);
    auto* form = new QFormLayout;
    layout->addLayout(form);
    user_ = widgets::addEdit(*form, "&User ID:", "user", fromUtf8(user), kLongest);
    password_ = widgets::addEdit(*form, "&Password:", "password", {}, kLongest);
    password_->setEchoMode(QLineEdit::Password);
    widgets::addOkCancel(*this, *layout);
    password_->setFocus();
  }

  // Tries the logon before closing. On failure each reason gets its own message, and the password
  // is selected so that typing replaces it.
  void accept() override {
    const admin::ErrorRecords reasons =
        logOn_(user_->text().toStdString(), password_->text().toStdString());
    if (reasons.empty()) return QDialog::accept();
    for (const admin::ErrorRecord& reason : reasons)
      showMessage(textOf(Text::kLogonFailed), fromUtf8(reason.text), Sign::kStop);
    password_->selectAll();
    password_->setFocus();
  }

 private:
  // Only a reference: the function must outlive the dialog, as it does in runLogonDialog.
  const LogOn& logOn_;
  QLineEdit* user_;
  QLineEdit* password_;
};

}  // namespace

std::optional<uint32_t> askForRefreshPeriod(uint32_t seconds) {
  constexpr int kLongest = 4294966;  // as milliseconds, it fills 32 bits
  QDialog dialog(dialogOwner());
  dialog.setWindowTitle("Auto Refresh");
  auto* period = new QSpinBox;
  period->setRange(1, kLongest);
  period->setSuffix(" s");
  // The box clamps to its range, so 0 seconds appear as 1.
  period->setValue(seconds);
  auto* layout = new QVBoxLayout(&dialog);
  auto* form = new QFormLayout;
  layout->addLayout(form);
  widgets::addRow(*form, "&Refresh Period:", "period", period);
  QPushButton* ok = widgets::addOkCancel(dialog, *layout);
  // An emptied field gets its last period back without a change of its text being told.
  const auto followPeriod = [=] { ok->setEnabled(period->hasAcceptableInput()); };
  // Emptying the field changes its text but not the value, so valueChanged alone would leave OK
  // enabled.
  QObject::connect(period->findChild<QLineEdit*>(), &QLineEdit::textChanged, ok, followPeriod);
  QObject::connect(period, &QSpinBox::valueChanged, ok, followPeriod);
  QObject::connect(period, &QSpinBox::editingFinished, ok, followPeriod);
  period->setFocus();
  period->selectAll();
  return runDialog(dialog) ? std::optional<uint32_t>(period->value()) : std::nullopt;
}

// Each start or stop was sent at its click, so leaving by Cancel takes none of them back.
bool runStartStopDialog(DataInterface& data) {
  StartStopDialog dialog(data);
  return runDialog(dialog);
}

bool runLogonDialog(const QString& target, const std::string& user, const LogOn& logOn) {
  // geteuid gives the account that the process acts as, which can differ from the one that started
  // it.
  LogonDialog dialog(target, user.empty() ? platform::accountName(geteuid()) : user, logOn);
  return runDialog(dialog);
}

}  // namespace snapin
