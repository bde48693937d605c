// Sizes count characters of the user's font, never pixels.
#include "widgets/forms.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QToolButton>

namespace widgets {
namespace {

// Builds the rows of a form and the OK/Cancel row beneath it. labelFor names each field and
// derives its label's name from it, and disableRow later finds the label by that derived name, so
// the two must keep the same suffix. The widgets start without a parent and get one from their
// layout, which disableRow relies on when it searches from the field's parent.
constexpr int kCharactersOfAnEdit = 46;

QLabel* labelFor(QWidget* field, const QString& text, const QString& name) {
  field->setObjectName(name);
  auto* label = new QLabel(text);
  label->setTextFormat(Qt::PlainText);
  label->setObjectName(name + " label");
  label->setBuddy(field);
  return label;
}

}  // namespace

QLabel* plainLabel(const QString& text, const QString& name) {
  auto* label = new QLabel;
  label->setTextFormat(Qt::PlainText);
  label->setWordWrap(true);
  label->setText(text);
  label->setObjectName(name);
  return label;
}

void addRow(QFormLayout& form, const QString& label, const QString& name, QWidget* field) {
  form.addRow(labelFor(field, label, name), field);
}

QLineEdit* addEdit(QFormLayout& form, const QString& label, const QString& name,
                   const QString& text, int longest, std::function<void(QLineEdit&)> browse) {
  auto* edit = new QLineEdit;
  // The limit comes before the text, because setText cuts at it. With `longest` 40 and a text of
  // 60 characters the limit becomes 60, so nothing is lost.
  edit->setMaxLength(std::max<int>(longest, text.size()));
  edit->setText(text);
  edit->setMinimumWidth(kCharactersOfAnEdit * edit->fontMetrics().averageCharWidth());
  if (!browse) {
    addRow(form, label, name, edit);
    return edit;
  }

  auto* button = new QToolButton;
  button->setText("...");
  button->setObjectName("browse " + name);
  button->setAccessibleName("Browse");
  // With the edit as context, the connection ends when the edit is destroyed, so `browse` never
  // gets a dangling reference.
  QObject::connect(button, &QToolButton::clicked, edit,
                   [edit, browse = std::move(browse)] { browse(*edit); });
  auto* row = new QHBoxLayout;
  row->addWidget(edit);
  row->addWidget(button);
  // The buddy is the edit itself, since a layout cannot take the focus.
  form.addRow(labelFor(edit, label, name), row);
  return edit;
}

void disableRow(QWidget& field) {
  field.setEnabled(false);
  field.parentWidget()->findChild<QLabel*>(field.objectName() + " label")->setEnabled(false);
}

void keepReadable(QWidget& widget) {
  QPalette palette = widget.palette();
  // Copies the active brushes as they are at the time of the call.
  for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
    palette.setBrush(QPalette::Disabled, role, palette.brush(QPalette::Active, role));
  widget.setPalette(palette);
}

QPushButton* addOkCancel(QDialog& dialog, QBoxLayout& layout) {
  auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  buttons->button(QDialogButtonBox::Ok)->setObjectName("ok");
  buttons->button(QDialogButtonBox::Cancel)->setObjectName("cancel");
  QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
  QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  layout.addSpacing(dialog.fontMetrics().height() / 3);
  layout.addWidget(buttons);
  // Comes after addWidget, since a button tells its dialog that it is the default only when it is
  // already inside it.
  buttons->button(QDialogButtonBox::Ok)->setDefault(true);
  // PropertySheet casts this button's parent to QDialogButtonBox, so it must stay a direct child
  // of the box.
  return buttons->button(QDialogButtonBox::Ok);
}

}  // namespace widgets
