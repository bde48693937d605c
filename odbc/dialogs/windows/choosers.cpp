// unixODBC's own translator dialog always fails, hence ours.
#include "odbc/dialogs/windows/choosers.h"

#include <QFileDialog>
#include <QFormLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

#include "odbc/dialogs/installer.h"
#include "odbc/dialogs/windows/driver_calls.h"
#include "widgets/application.h"
#include "widgets/forms.h"
#include "widgets/message_box.h"
#include "widgets/waiting.h"

namespace odbc::dialogs {
namespace {

using namespace widgets;

// The edits of all three service fields stop at this many characters, whether the text is typed or
// pasted.
constexpr int kLongestAddressPart = 512;
// 4294967295, the largest option a uint32_t holds, has ten digits. Ten digits can still be too
// many, as in 4294967296, so selectTranslator() also checks the parsed value.
constexpr int kDigitsOfAnOption = 10;

// A list with OK and Cancel. OK, or a double click, needs a selected entry.
class Picker : public QDialog {
 public:
  Picker(QWidget& parent, const QString& title) : QDialog(&parent) {
    setWindowTitle(title);
    list->setObjectName("list");
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(list);
    layout->addLayout(furtherFields);
    ok_ = addOkCancel(*this, *layout);
    // The selection can be cleared while an entry stays current, so OK follows the selection.
    connect(list, &QListWidget::itemSelectionChanged, this, [this] { updateOk(); });
    // click() does nothing on a disabled button, so a double click can't get past an invalid
    // further field.
    connect(list, &QListWidget::itemDoubleClicked, ok_, &QPushButton::click);
  }

  // The row that was chosen.
  std::optional<int> run() {
    // An empty list never emits a change of selection, so the state of OK is set once before the
    // dialog shows.
    updateOk();
    list->setFocus();
    // OK is enabled only with a selected entry, so front() has one to return.
    return runInFront(*this) ? std::optional(list->row(list->selectedItems().front()))
                             : std::nullopt;
  }
  void updateOk() { ok_->setEnabled(!list->selectedItems().empty() && areFieldsValid); }

  QListWidget* const list = new QListWidget;
  QFormLayout* const furtherFields = new QFormLayout;
  // Whoever changes this must call updateOk() afterwards, as nothing watches it.
  bool areFieldsValid = true;

 private:
  QPushButton* ok_;
};

void browse(QLineEdit& target, const QString& title, const std::function<Listing()>& fetch) {
  Listing listing;
  // `listing` is filled by reference and read right after, so this relies on the call returning
  // only when `fetch` is done.
  runInBackground(target, [&] { listing = fetch(); });
  for (const auto& [caption, text] : listing.complaints) {
    showMessage(&target, QString::fromStdU16String(caption), QString::fromStdU16String(text),
                Sign::kWarning);
  }
  // After a complaint the target keeps its text. A list that is empty without complaint still
  // opens, with OK disabled.
  if (!listing.complaints.empty()) return;

  Picker picker(target, title);
  for (const std::u16string& name : listing.names)
    picker.list->addItem(QString::fromStdU16String(name));
  // Without a current entry the arrow keys would begin at the second.
  const auto present = picker.list->findItems(target.text(), Qt::MatchExactly);
  // With "Local" and "Archive" on offer, a target of "Archive" starts at row 1, and one of
  // "Nowhere" at row 0.
  picker.list->setCurrentRow(present.empty() ? 0 : picker.list->row(present.front()));
  if (const auto row = picker.run()) target.setText(picker.list->item(*row)->text());
}

void browseFiles(QLineEdit& target) {
  const QString path = QFileDialog::getOpenFileName(&target, "Configuration File", target.text(),
                                                    "Configuration files (*.ini);;All files (*)");
  if (!path.isEmpty()) target.setText(path);
}

std::vector<Translator> installedTranslators() {
  std::vector<Translator> translators;
  // Components without a Translator setting, such as drivers, are passed over.
  for (const std::string& name : installedComponents()) {
    if (const std::string path = componentSetting(name, "Translator"); !path.empty())
      translators.push_back({QString::fromStdString(name), QString::fromStdString(path)});
  }
  return translators;
}

}  // namespace

ServiceFields addServiceFields(QFormLayout& form, const ServiceAddress& shown,
                               const QString& driver) {
  QLineEdit* host = addEdit(form, "Configuration &File:", "configuration file", shown.host,
                            kLongestAddressPart, browseFiles);
  QLineEdit* port =
      addEdit(form, "Service &Name:", "service name", shown.port, kLongestAddressPart,
              [=](QLineEdit& edit) {
                // The bind copies the edit's text here, on the window's thread, so the background
                // call touches no widget. It is read at each click, and thus is what the user has
                // typed by then.
                browse(edit, "Services", std::bind(listServices, host->text().toStdU16String()));
              });
  QLineEdit* source =
      addEdit(form, "&Service Data Source:", "service data source", shown.serverDataSource,
              kLongestAddressPart, [=](QLineEdit& edit) {
                browse(edit, "Service Data Sources",
                       std::bind(listServerDataSources, host->text().toStdU16String(),
                                 port->text().toStdU16String(), driver.toStdU16String()));
              });
  // A placeholder isn't text: the edit shows "Default" but still yields an empty string.
  source->setPlaceholderText("Default");
  return {host, port, source};
}

std::optional<Translator> selectTranslator(QWidget& parent, const Translator& current) {
  std::vector<Translator> offered = installedTranslators();
  // The entry without a path goes first, so row 0 means no translator, and each row number is also
  // an index into `offered`.
  offered.insert(offered.begin(), Translator());
  // With two installed translators `offered` has three entries. A current path of neither gives
  // index 3, which equals the size, so the current one is appended and becomes row 3. An empty
  // path gives row 0.
  const size_t currentRow =
      std::ranges::find(offered, current.path, &Translator::path) - offered.begin();
  if (currentRow == offered.size()) offered.push_back(current);

  Picker picker(parent, "Select Translator");
  for (const auto& [name, path, option] : offered)
    picker.list->addItem(path.isEmpty() ? "<No Translator>" : name.isEmpty() ? path : name);
  QLineEdit* option = addEdit(*picker.furtherFields, "O&ption:", "option",
                              QString::number(current.option), kDigitsOfAnOption);
  // This runs on each change of row or text. For row 0 the option is disabled and counts as valid
  // whatever it says; otherwise toUInt() rejects empty, non-numeric and too large text.
  const auto update = [&] {
    option->setEnabled(picker.list->currentRow() > 0);
    picker.areFieldsValid = true;
    if (option->isEnabled()) option->text().toUInt(&picker.areFieldsValid);
    picker.updateOk();
  };
  QObject::connect(option, &QLineEdit::textChanged, option, update);
  QObject::connect(picker.list, &QListWidget::currentRowChanged, option, update);
  // The signals are connected by now, so this also sets the first state of the option field.
  picker.list->setCurrentRow(currentRow);

  const auto row = picker.run();
  // Destroying the list can change its current row, and `update` must not run on a picker that is
  // half gone.
  picker.list->disconnect(option);
  if (!row) return std::nullopt;
  if (*row > 0) offered[*row].option = option->text().toUInt();
  return offered[*row];
}

}  // namespace odbc::dialogs
