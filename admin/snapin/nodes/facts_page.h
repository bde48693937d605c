// A page that only tells: labelled fields that can be selected but not changed, and perhaps a table
// of attributes with their values below them.
#pragma once

#include "admin/snapin/shell/pages.h"
#include "svclayer/config/attribute_list.h"

class QBoxLayout;
class QPlainTextEdit;
class QPushButton;

namespace snapin {

class AttributeInformation;

struct Fact {
  QString label;  // it also names the field, see nameOfLabel
  QString text;
  bool isLong = false;  // it gets several lines
};

class FactsPage : public NodePage {
 public:
  FactsPage(DataObject* item, const std::vector<Fact>& facts);

  // Adds the table "values".
  void addValues(const QString& label, const AttributeInformation& names,
                 const svclayer::AttributeList& values);
  // Of the field with that name.
  void setText(const QString& name, const QString& text);
  QFormLayout& form() const { return *form_; }

 private:
  QFormLayout* form_;
};

// Replaces the rows of a table of makeTable whose columns are Attribute and Value.
void showValues(QTreeWidget& table, const AttributeInformation& names,
                const svclayer::AttributeList& values);
QTreeWidget* makeValuesTable();
// Several lines of text that cannot be changed. The caller puts it into a layout.
QPlainTextEdit* makeTextView(const QString& name, const QString& text);
// A label above a field that takes the form's whole width.
void addWideRow(QFormLayout& form, const QString& label, QWidget* field);
// A button that Enter doesn't press, named after its label.
QPushButton* addButton(QBoxLayout& layout, const QString& label, std::function<void()> action);
// The object name that goes with a label: "connect info" for "&Connect Info:".
QString nameOfLabel(const QString& label);

}  // namespace snapin
