// Pages know each other through one list, in which a node's sheet is looked for.
#include "admin/snapin/shell/pages.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QRegularExpressionValidator>
#include <QSlider>
#include <QSpinBox>
#include <QTreeWidget>

#include "widgets/forms.h"

namespace snapin {
namespace {

std::vector<NodePage*> openPages;

}  // namespace

NodePage::NodePage(DataObject* item) : item_(item) { openPages.push_back(this); }

NodePage::~NodePage() { std::erase(openPages, this); }

void NodePage::closeOpenPropertySheet(const DataObject& item) {
  for (NodePage* page : openPages)
    if (page->item_.get() == &item && page->sheet() && page->sheet()->isVisible())
      page->sheet()->reject();
}

void NodePage::watchFields() {
  const auto watch = [this]<typename Field, typename Signal>(Signal Field::*signal) {
    for (Field* field : findChildren<Field*>())
      connect(field, signal, this, [this] { setModified(); });
  };
  for (QLineEdit* edit : findChildren<QLineEdit*>())
    if (!edit->isReadOnly())
      connect(edit, &QLineEdit::textChanged, this, [this] { setModified(); });
  watch(&QAbstractButton::toggled);
  watch(&QComboBox::currentIndexChanged);
  watch(&QListWidget::itemChanged);
  watch(&QPlainTextEdit::undoAvailable);
  for (QSlider* slider : findChildren<QSlider*>())
    connect(slider, &QSlider::valueChanged, this, [this] { setModified(); });
  watch(&QSpinBox::valueChanged);
}

WizardPage::WizardPage(const QString& title, const QString& subtitle) {
  setTitle(title);
  setSubTitle(subtitle);
}

QLineEdit* addReadOnly(QFormLayout& form, const QString& label, const QString& name,
                       const QString& text) {
  QLineEdit* edit = widgets::addEdit(form, label, name, text, INT32_MAX);
  edit->setReadOnly(true);
  edit->setCursorPosition(0);
  QPalette palette = edit->palette();
  palette.setBrush(QPalette::Base, Qt::transparent);
  edit->setPalette(palette);
  return edit;
}

void limitEditText(QLineEdit& edit, int32_t minimum, int32_t maximum) {
  edit.setMaxLength(std::max(QString::number(minimum).size(), QString::number(maximum).size()));
  if (!edit.validator())
    edit.setValidator(new QRegularExpressionValidator(QRegularExpression("[-0-9]*"), &edit));
}

std::optional<int32_t> parseInteger(const QString& text) {
  bool isNumber = false;
  const int32_t number = text.toInt(&isNumber);
  return isNumber ? std::optional(number) : std::nullopt;
}

QListWidgetItem* addCheckItem(QListWidget& list, const QString& text, bool isChecked) {
  auto* item = new QListWidgetItem(text);
  item->setCheckState(isChecked ? Qt::Checked : Qt::Unchecked);
  list.addItem(item);
  return item;
}

QTreeWidget* makeTable(const QString& name, const QStringList& columns) {
  auto* table = new QTreeWidget;
  table->setObjectName(name);
  table->setHeaderLabels(columns);
  table->setRootIsDecorated(false);
  table->setAllColumnsShowFocus(true);
  table->setUniformRowHeights(true);
  table->setColumnWidth(0, 13 * table->fontMetrics().height());
  return table;
}

}  // namespace snapin
