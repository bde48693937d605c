// The three differ in their fields, and in which of the empty ones gets the focus.
#include "odbc/dialogs/windows/logon_dialogs.h"

#include <QDialog>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>

#include "odbc/dialogs/installer.h"
#include "odbc/dialogs/windows/choosers.h"
#include "widgets/application.h"
#include "widgets/forms.h"

namespace odbc::dialogs {
namespace {

using namespace client;

template <size_t kLongest>
QString textOf(const DialogSlot<kLongest>& slot) {
  return QString::fromStdU16String(slot.load().value_or(u""));
}

class Prompt : public QDialog {
 public:
  // The title gives way to the value of `captionKey` in the driver's section of odbcinst.ini.
  Prompt(LogonDialogParams& block, const char* title, const char* captionKey) : block_(block) {
    const std::string caption =
        componentSetting(textOf(block.driverName).toStdString(), captionKey);
    const bool isCustom = !caption.empty() && caption != "-999";  // which stands for "none"
    setWindowTitle(isCustom ? caption.c_str() : title);
    (new QVBoxLayout(this))->addLayout(form);
  }

  // After OK the edit's text goes into the slot.
  template <size_t kLongest>
  void bind(QLineEdit* edit, DialogSlot<kLongest>& slot) {
    connect(this, &QDialog::accepted, [edit, &slot] { slot.store(edit->text().toStdU16String()); });
  }

  // A field that isn't wanted is empty and grey, and leaves its slot alone.
  template <size_t kLongest>
  QLineEdit* addField(const char* label, const char* name, DialogSlot<kLongest>& slot,
                      bool isWanted = true) {
    QLineEdit* edit = widgets::addEdit(*form, label, name, isWanted ? textOf(slot) : "", kLongest);
    if (isWanted)
      bind(edit, slot);
    else
      widgets::disableRow(*edit);
    return edit;
  }

  // The focus goes to the first of the edits that is wanted and empty, else to `otherwise`, else
  // to OK.
  void run(std::initializer_list<QLineEdit*> edits, QLineEdit* otherwise = nullptr) {
    auto& column = static_cast<QVBoxLayout&>(*layout());
    column.addStretch();
    widgets::addOkCancel(*this, column)->setFocus();
    const auto empty = std::ranges::find_if(
        edits, [](QLineEdit* edit) { return edit->isEnabled() && edit->text().isEmpty(); });
    if (QLineEdit* first = empty == edits.end() ? otherwise : *empty) {
      first->setFocus();
      first->selectAll();
    }
    block_.cancelled = !widgets::runInFront(*this);
  }

  QFormLayout* const form = new QFormLayout;

 private:
  LogonDialogParams& block_;
};

}  // namespace

void runConnectDialog(LogonDialogParams& block) {
  Prompt prompt(block, "Connect to Service", "CaptionLogonHost");
  const auto [host, port, source] = addServiceFields(
      *prompt.form, {textOf(block.host), textOf(block.port), textOf(block.serverDataSource)},
      textOf(block.driverName));
  prompt.bind(host, block.host);
  prompt.bind(port, block.port);
  prompt.bind(source, block.serverDataSource);
  prompt.run({host, port, source}, host);
}

void runLdapDialog(LogonDialogParams& block) {
  Prompt prompt(block, "Connect through Directory", "CaptionLogonLDAP");
  QLineEdit* host = prompt.addField("Directory &Host:", "directory host", block.host);
  QLineEdit* port = prompt.addField("Directory &Port:", "directory port", block.port);
  QLineEdit* entry = prompt.addField("&Distinguished Name:", "entry", block.distinguishedName);
  prompt.run({host, entry, port}, host);
}

void runLogonDialog(LogonDialogParams& block) {
  Prompt prompt(block, "Logon to Data Source", "CaptionLogonDatabase");
  const bool wantsUser = block.wanted & (kTakesLogonId | kTakesDbLogonId);
  const bool isOwnLogon = block.wanted & kTakesLogonId;
  QLineEdit* user = prompt.addField("Data Source &User Name:", "user name",
                                    isOwnLogon ? block.logonId : block.dbLogonId, wantsUser);
  QLineEdit* password = prompt.addField("Data Source &Password:", "password",
                                        isOwnLogon ? block.password : block.dbPassword, wantsUser);
  password->setEchoMode(QLineEdit::Password);
  QLineEdit* catalog = prompt.addField("&Data Source Catalog:", "catalog", block.databaseName,
                                       block.wanted & kTakesDatabaseName);
  prompt.addField("Custo&m Properties:", "custom properties", block.customProperties);
  prompt.run({user, password, catalog});
}

}  // namespace odbc::dialogs
