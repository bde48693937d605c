// A console that only prints gets all the texts in one message.
#include "admin/snapin/shell/diagnostics.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>

#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/texts.h"
#include "svclayer/runtime/messages.h"
#include "svclayer/runtime/modules.h"
#include "widgets/forms.h"
#include "widgets/icons.h"

namespace snapin {
namespace {

// The number is set back when MSGMGR_CVMsgNr_Generate fails, so that the text then carries the
// record's own number, whatever the call left in the variable.
QString withNumber(const admin::ErrorRecord& record) {
  int32_t number = record.number;
  if (MSGMGR_CVMsgNr_Generate(record.module, record.number, &number, nullptr) != svclayer::kOk)
    number = record.number;
  return textOf(Text::kErrorWithNumber, {ModuleEnvironment::get().messages.textOf(record), number});
}

}  // namespace

void Diagnostics::addMessage(const QString& text, bool atFront) {
  texts_.insert(atFront ? texts_.begin() : texts_.end(), text);
}

void Diagnostics::addError(admin::BRADMCLT_Result result) {
  if (result != admin::BRADMCLT_Result::Success)
    addMessage(withNumber({svclayer::kServerAdministratorModule, int32_t(result)}));
}

// The walk goes from the last record to the first because each one is put at the very front.
// Records A and B before a text X give first B, X and then A, B, X.
void Diagnostics::addRecords(const admin::ErrorRecords& records) {
  for (auto record = records.rbegin(); record != records.rend(); ++record)
    addMessage(withNumber(*record), true);
}

void Diagnostics::addConnectionErrors(admin::Connection connection) {
  addRecords(admin::errorsOfConnection(connection));
}

void Diagnostics::addAdminHandleErrors(const admin::BRADMCLT_Admin& handle) {
  addRecords(BRADMCLT_Admin_GetErrors(handle));
}

// The records are appended in reverse, after what is there: 1, 2, 3 behind a text X become X, 3,
// 2, 1. Unlike addRecords, this adds no message number to the texts.
void Diagnostics::addErrorStack(ERRLIB_ErrorStack* stack) {
  const admin::ErrorRecords records = admin::takeErrors(stack);
  for (auto record = records.rbegin(); record != records.rend(); ++record)
    addMessage(fromUtf8(ModuleEnvironment::get().messages.textOf(*record)));
}

bool Diagnostics::check(admin::BRADMCLT_Result result, const admin::BRADMCLT_Admin& handle) {
  if (result == admin::BRADMCLT_Result::Success) return true;
  // The result must be added first. The handle's records then go in front of it, and so in front
  // of all texts that were added earlier.
  addError(result);
  addAdminHandleErrors(handle);
  return false;
}

void Diagnostics::doModal() const {
  if (isEmpty()) return;
  if (!dialogOwner()) {
    const QStringList lines(texts_.begin(), texts_.end());
    showMessage(textOf(Text::kManager), lines.join('\n').remove("\n\n"), Sign::kStop);
    return;
  }
  QDialog dialog(dialogOwner());
  dialog.setWindowTitle(textOf(Text::kManager));
  // All sizes follow the height of the font: at 16 pixels the text is at least 480 wide and the
  // dialog starts 208 high.
  const int line = dialog.fontMetrics().height();
  auto* sign = new QLabel;
  sign->setPixmap(widgets::icon("dialog-error", QStyle::SP_MessageBoxCritical).pixmap(2 * line));
  auto* message = new QPlainTextEdit;
  message->setObjectName("message");
  message->setReadOnly(true);
  message->setTabChangesFocus(true);
  message->setMinimumWidth(30 * line);
  QLabel* position = widgets::plainLabel({}, "position");
  position->setWordWrap(false);
  auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
  QPushButton* ok = buttons->button(QDialogButtonBox::Ok);
  // The reset role neither accepts nor rejects, so paging leaves the dialog open.
  QPushButton* previous = buttons->addButton("< &Prev", QDialogButtonBox::ResetRole);
  QPushButton* next = buttons->addButton("&Next >", QDialogButtonBox::ResetRole);
  ok->setObjectName("ok");
  previous->setObjectName("previous");
  next->setObjectName("next");

  // Through the layout the dialog becomes the parent of the widgets made with new. It is on the
  // stack and deletes them when it goes.
  auto* layout = new QGridLayout(&dialog);
  layout->addWidget(sign, 0, 0, 2, 1, Qt::AlignTop);
  layout->addWidget(widgets::plainLabel("Operation failed:"), 0, 1);
  layout->addWidget(position, 0, 2, Qt::AlignRight);
  layout->addWidget(message, 1, 1, 1, 2);
  layout->addWidget(buttons, 2, 1, 1, 2);

  size_t current = 0;
  // There is no check of the range here: the early return for an empty list makes index 0 valid,
  // and the greyed buttons stop a step past either end. With three messages, "previous" is greyed
  // at 0 and "next" at 2; with two, each step ends on "ok". The locals may be captured by
  // reference because the dialog is run before they go out of scope.
  const auto step = [&](int by) {
    message->setPlainText(texts_[current += by]);
    position->setText(withInserts("Message %1 of %2", {current + 1, texts_.size()}));
    // From a button that is greyed, the focus would go to the other, and Enter would page for ever.
    if (current == 0 || current + 1 == texts_.size()) ok->setFocus();
    previous->setEnabled(current > 0);
    next->setEnabled(current + 1 < texts_.size());
  };
  QObject::connect(previous, &QPushButton::clicked, [&] { step(-1); });
  QObject::connect(next, &QPushButton::clicked, [&] { step(1); });
  QObject::connect(ok, &QPushButton::clicked, &dialog, &QDialog::accept);
  step(0);
  ok->setDefault(true);
  // Qt widens the width of 0 to the layout's minimum when the dialog is shown.
  dialog.resize(0, 13 * line);
  runDialog(dialog);
}

}  // namespace snapin
