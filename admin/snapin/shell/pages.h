// The bases of the snap-in's property pages and wizard pages, and the fields that they share. A
// page is a plain widget: make its fields in its constructor (widgets/forms.h), store them in
// apply(), and hand it to IPropertySheetCallback::AddPage. Sheets are modal.
#pragma once

#include <QWizardPage>

#include "admin/snapin/shell/data_object.h"
#include "widgets/property_sheet.h"

class QFormLayout;
class QLineEdit;
class QListWidget;
class QListWidgetItem;
class QTreeWidget;

namespace snapin {

class NodePage : public widgets::PropertyPage {
 public:
  // The page holds `item`, whose sheet is closed when it is taken out of the tree or the pane.
  explicit NodePage(DataObject* item = nullptr);
  ~NodePage() override;

  // As if the user had cancelled it.
  static void closeOpenPropertySheet(const DataObject& item);

 protected:
  // From now on, a change of any edit, box, button or list on the page enables Apply.
  void watchFields();

 private:
  Ref<DataObject> item_;
};

// Run them with runWizard. Replace isComplete and validatePage.
class WizardPage : public QWizardPage {
 public:
  WizardPage(const QString& title, const QString& subtitle);
};

// Adds a row whose text can be selected but not changed.
QLineEdit* addReadOnly(QFormLayout& form, const QString& label, const QString& name,
                       const QString& text);
// Lets only digits and a minus be typed, and no more of them than the bounds have.
void limitEditText(QLineEdit& edit, int32_t minimum, int32_t maximum);
// Nothing unless the whole text is one number of 32 bits.
std::optional<int32_t> parseInteger(const QString& text);

// Adds a row that the user can tick.
QListWidgetItem* addCheckItem(QListWidget& list, const QString& text, bool isChecked);
// A list with these columns, whose rows are selected whole. The caller puts it into a layout.
QTreeWidget* makeTable(const QString& name, const QStringList& columns);

}  // namespace snapin
