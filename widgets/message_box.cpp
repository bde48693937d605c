// QMessageBox, with the project's own words for signs, buttons and answers.
#include "widgets/message_box.h"

#include <QMessageBox>
#include <QPushButton>
#include <algorithm>
#include <map>
#include <vector>

#include "widgets/application.h"
#include "widgets/icons.h"
#include "widgets/waiting.h"

namespace widgets {
namespace {

// Shows a QMessageBox and translates between its standard buttons and the project's answers. rowOf
// turns the requested set into a row of Button entries, and showMessage uses that one row to add
// the buttons, to choose the default and to translate the click back. The order of a row matters:
// its first entry is the fallback for Enter, its last the answer to Escape.
void showSign(QMessageBox& box, Sign sign) {
  static const std::map<Sign, std::pair<const char*, QStyle::StandardPixmap>> icons = {
      {Sign::kInformation, {"dialog-information", QStyle::SP_MessageBoxInformation}},
      {Sign::kQuestion, {"dialog-question", QStyle::SP_MessageBoxQuestion}},
      {Sign::kWarning, {"dialog-warning", QStyle::SP_MessageBoxWarning}},
      {Sign::kStop, {"dialog-error", QStyle::SP_MessageBoxCritical}}};
  // The map has no entry for kNone, so at() would throw without this return.
  if (sign == Sign::kNone) return;
  const auto [name, standard] = icons.at(sign);
  box.setIconPixmap(
      icon(name, standard).pixmap(box.style()->pixelMetric(QStyle::PM_MessageBoxIconSize)));
}

struct Button {
  Answer answer;
  QMessageBox::StandardButton standard;
  const char* name;
};
constexpr Button kOk{Answer::kOk, QMessageBox::Ok, "ok"};
constexpr Button kCancel{Answer::kCancel, QMessageBox::Cancel, "cancel"};
constexpr Button kYes{Answer::kYes, QMessageBox::Yes, "yes"};
constexpr Button kNo{Answer::kNo, QMessageBox::No, "no"};

std::vector<Button> rowOf(Buttons buttons) {
  switch (buttons) {
    case Buttons::kOkCancel: return {kOk, kCancel};
    case Buttons::kYesNo: return {kYes, kNo};
    case Buttons::kYesNoCancel: return {kYes, kNo, kCancel};
    // Covers kOk, whose single button is both the default and the answer to Escape.
    default: return {kOk};
  }
}

}  // namespace

Answer showMessage(QWidget* parent, const QString& caption, const QString& text, Sign sign,
                   Buttons buttons, Answer preferred) {
  QMessageBox box(QMessageBox::NoIcon, caption, {}, QMessageBox::NoButton, parent);
  showSign(box, sign);
  box.setTextFormat(Qt::PlainText);
  box.setTextInteractionFlags(Qt::TextSelectableByMouse);
  box.setText(text);
  const std::vector<Button> row = rowOf(buttons);
  for (const Button& button : row) box.addButton(button.standard)->setObjectName(button.name);
  const auto wanted = std::ranges::find(row, preferred, &Button::answer);
  // With kYesNo and `preferred` left at kOk, nothing matches and "yes" becomes the default.
  box.setDefaultButton((wanted == row.end() ? row.front() : *wanted).standard);
  box.setEscapeButton(row.back().standard);

  const WaitCursor notWaiting(Qt::ArrowCursor);
  // The result is dropped: it only compares with QDialog::Accepted, which doesn't tell which
  // button of a message box was pressed.
  runInFront(box);
  const auto pressed =
      std::ranges::find(row, box.standardButton(box.clickedButton()), &Button::standard);
  // Without a click on a button of the row, the last one answers: kCancel for kYesNoCancel, kNo
  // for kYesNo.
  return (pressed == row.end() ? row.back() : *pressed).answer;
}

}  // namespace widgets
