// QMessageBox, with the project's own words for signs, buttons and answers.
#include "widgets/message_box.h"

#include <QMessageBox>
#include <QPushButton>
#include <algorithm>
#include <vector>

#include "widgets/application.h"
#include "widgets/waiting.h"

namespace widgets {
namespace {

// In the order of Sign.
constexpr QMessageBox::Icon kIcons[] = {QMessageBox::NoIcon, QMessageBox::Information,
                                        QMessageBox::Question, QMessageBox::Warning,
                                        QMessageBox::Critical};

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
    default: return {kOk};
  }
}

}  // namespace

Answer showMessage(QWidget* parent, const QString& caption, const QString& text, Sign sign,
                   Buttons buttons) {
  QMessageBox box(kIcons[static_cast<int>(sign)], caption, {}, QMessageBox::NoButton, parent);
  box.setTextFormat(Qt::PlainText);
  box.setTextInteractionFlags(Qt::TextSelectableByMouse);
  box.setText(text);
  const std::vector<Button> row = rowOf(buttons);
  for (const Button& button : row) box.addButton(button.standard)->setObjectName(button.name);
  box.setDefaultButton(row.front().standard);
  box.setEscapeButton(row.back().standard);

  const WaitCursor notWaiting(Qt::ArrowCursor);
  runInFront(box);
  const auto pressed =
      std::ranges::find(row, box.standardButton(box.clickedButton()), &Button::standard);
  return (pressed == row.end() ? row.back() : *pressed).answer;
}

}  // namespace widgets
