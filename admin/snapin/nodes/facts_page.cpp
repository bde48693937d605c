// A long text wraps and scrolls; a short one shows its beginning.
#include "admin/snapin/nodes/facts_page.h"

#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTreeWidget>

#include "admin/snapin/shell/admin_engine.h"
#include "admin/snapin/shell/texts.h"
#include "widgets/forms.h"

namespace snapin {

FactsPage::FactsPage(DataObject* item, const std::vector<Fact>& facts)
    : NodePage(item), form_(new QFormLayout(this)) {
  for (const Fact& fact : facts) {
    const QString name = nameOfLabel(fact.label);
    if (fact.isLong)
      widgets::addRow(*form_, fact.label, name, makeTextView(name, fact.text));
    else
      addReadOnly(*form_, fact.label, name, fact.text);
  }
}

void FactsPage::addValues(const QString& label, const AttributeInformation& names,
                          const AttributeList& values) {
  QTreeWidget* table = makeValuesTable();
  showValues(*table, names, values);
  addWideRow(*form_, label, table);
}

void FactsPage::setText(const QString& name, const QString& text) {
  auto* field = findChild<QLineEdit*>(name);
  field->setText(text);
  field->setCursorPosition(0);
}

void showValues(QTreeWidget& table, const AttributeInformation& names,
                const AttributeList& values) {
  table.clear();
  for (const BREM_Attr* value : values)
    new QTreeWidgetItem(&table, {names.getAttributeLabel(value->id), attrValueToString(value)});
  table.setColumnWidth(0, 28 * table.fontMetrics().averageCharWidth());
}

QTreeWidget* makeValuesTable() {
  return makeTable("values", {textOf(Text::kAttribute), textOf(Text::kValue)});
}

QPlainTextEdit* makeTextView(const QString& name, const QString& text) {
  auto* view = new QPlainTextEdit(text);
  view->setObjectName(name);
  view->setReadOnly(true);
  view->setTabChangesFocus(true);
  return view;
}

void addWideRow(QFormLayout& form, const QString& label, QWidget* field) {
  QLabel* heading = widgets::plainLabel(label, field->objectName() + " label");
  heading->setWordWrap(false);  // else it takes a share of the spare height
  heading->setBuddy(field);
  form.addRow(heading);
  form.addRow(field);
}

QPushButton* addButton(QBoxLayout& layout, const QString& label, std::function<void()> action) {
  auto* button = new QPushButton(label);
  button->setObjectName(nameOfLabel(label));
  button->setAutoDefault(false);
  QObject::connect(button, &QPushButton::clicked, button, std::move(action));
  layout.addWidget(button);
  return button;
}

QString nameOfLabel(const QString& label) {
  return label.toLower().remove('&').remove(':').remove("...");
}

}  // namespace snapin
