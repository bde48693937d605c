// One class is all three forms of "New Attribute". The browser for accounts is in
// account_browser.cpp.
#include "admin/snapin/shell/attribute_dialogs.h"

#include <QComboBox>
#include <QDialog>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

#include "admin/snapin/shell/data_interface.h"
#include "admin/snapin/shell/environment.h"
#include "admin/snapin/shell/pages.h"
#include "admin/snapin/shell/texts.h"
#include "admin/snapin/shell/value_editor.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

class NewAttributeDialog : public QDialog {
 public:
  // With `browsed`, access lists take several names and can be browsed for.
  NewAttributeDialog(const AttributeInformation& information, DataInterface* browsed)
      : QDialog(dialogOwner()), information_(information), browsed_(browsed) {
    setWindowTitle(textOf(Text::kNewAttribute));
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(editor_);
    auto* form = static_cast<QFormLayout*>(editor_->layout());
    auto* label = new QLabel("&Attribute:");
    label->setBuddy(attributes_);
    attributes_->setObjectName("attribute");
    attributes_->setPlaceholderText("Choose an attribute");
    attributes_->setMaxVisibleItems(20);
    form->insertRow(0, label, attributes_);

    auto* row = new QHBoxLayout(browsing_);
    row->setContentsMargins({});
    row->addWidget(widgets::plainLabel("Separate names with \";\"."), 1);
    auto* browse = new QPushButton("&Browse...");
    browse->setObjectName("browse");
    row->addWidget(browse);
    form->addRow(QString(), browsing_);
    browsing_->hide();
    layout->addStretch();
    ok_ = widgets::addOkCancel(*this, *layout);
    ok_->setEnabled(false);
    attributes_->setFocus();
    connect(browse, &QPushButton::clicked, this, [this] { browseAccounts(); });
    connect(attributes_, &QComboBox::currentIndexChanged, this, [this] { setUp(nullptr); });
  }

  // `proposed` is chosen at first, if it is there.
  std::optional<AttributeList> choose(const AttributeFilter& isAddable, const QString& category,
                                      uint32_t proposed = 0) {
    for (const BRADMCLT_AttrInfo& each : information_.getAttributeDefinitions())
      if ((!isAddable || isAddable(each.id)) &&
          (category.isEmpty() || information_.attributeDescriptionEquals(category, each.id)))
        offer(each.id);
    if (attributes_->count() == 0)
      attributes_->setPlaceholderText("There is none left to add here");
    if (const int place = attributes_->findData(proposed); place >= 0) {
      attributes_->setCurrentIndex(place);
      editor_->focusValue();
    }
    return runDialog(*this) ? values_ : std::nullopt;
  }

  std::optional<AttributeList> edit(const BREM_Attr* current) {
    offer(current->id);
    attributes_->setCurrentIndex(0);
    attributes_->setEnabled(false);
    widgets::keepReadable(*attributes_);
    setUp(current);
    editor_->focusValue();
    return runDialog(*this) ? values_ : std::nullopt;
  }

  void accept() override {
    if (!accounts_) {
      if ((values_ = editor_->getValue())) QDialog::accept();
      return;
    }
    values_.emplace();
    const BRADMCLT_AttrInfo* definition = information_.getAttributeDefinition(chosen());
    for (const QString& piece : editor_->text().split(';')) {
      const QString name = piece.trimmed();
      if (definition && !checkLength(*definition, name)) return editor_->focusValue();
      if (!name.isEmpty()) values_->add(chosen(), name.toStdString());
    }
    done(values_->empty() ? Rejected : Accepted);
  }

 private:
  uint32_t chosen() const { return attributes_->currentData().toUInt(); }

  void offer(uint32_t id) {
    const QString label = information_.getAttributeLabel(id);
    int place = attributes_->count();
    while (place > 0 && label.compare(attributes_->itemText(place - 1), Qt::CaseInsensitive) < 0)
      --place;
    attributes_->insertItem(place, label, id);
  }

  void setUp(const BREM_Attr* current) {
    if (attributes_->currentIndex() < 0) return;
    const BRADMCLT_AttrInfo* definition = information_.getAttributeDefinition(chosen());
    editor_->setup(definition ? *definition : AttributeControls::unknownDefinition(chosen()),
                   current);
    accounts_ = browsed_ ? accountsOfAttribute(chosen()) : std::nullopt;
    browsing_->setVisible(accounts_.has_value());
    ok_->setEnabled(true);
  }

  void browseAccounts() {
    if (!source_ || source_->accounts != *accounts_)
      source_ = AccountSource::ofAgent(*browsed_, *accounts_);
    const std::optional<AttributeList> selection = browseUsers(*source_, true);
    editor_->focusValue();
    if (!selection) return;
    source_.reset();
    QStringList names;
    for (const BREM_Attr* name : *selection) names << BREM_Attr_GetString(name);
    editor_->setText(names.join("; "));
  }

  const AttributeInformation& information_;
  DataInterface* browsed_;
  // Made before the editor, so that Tab comes to it first.
  QComboBox* attributes_ = new QComboBox(this);
  AttributeControls* editor_ = new AttributeControls;
  QWidget* browsing_ = new QWidget;
  QPushButton* ok_;
  std::optional<Accounts> accounts_;
  std::optional<AccountSource> source_;  // of a browse that was cancelled
  std::optional<AttributeList> values_;
};

}  // namespace

std::optional<AttributeList> askForAttribute(const AttributeInformation& information,
                                             const AttributeFilter& isAddable,
                                             const QString& category) {
  return NewAttributeDialog(information, nullptr).choose(isAddable, category);
}

std::optional<AttributeList> askForAttribute(const AttributeInformation& information,
                                             const BREM_Attr* current) {
  return NewAttributeDialog(information, nullptr).edit(current);
}

std::optional<AttributeList> askForUser(DataInterface& data, const AttributeFilter& isAddable,
                                        const QString& category, const QString& caption,
                                        uint32_t proposed) {
  NewAttributeDialog dialog(data, &data);
  if (!caption.isEmpty()) dialog.setWindowTitle(caption);
  return dialog.choose(isAddable, category, proposed);
}

std::optional<Accounts> accountsOfAttribute(uint32_t id) {
  switch (id) {
    case kBREM_ATTRIB_BREMSERVICE_USERACL:
    case kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORACL: return Accounts::kUsers;
    case kBREM_ATTRIB_BREMSERVICE_USERGROUPACL:
    case kBREM_ATTRIB_BREMSERVICE_ADMINISTRATORGROUPACL: return Accounts::kGroups;
    default: return std::nullopt;
  }
}

std::optional<AttributeList> askForInstance(const AttributeInformation& information,
                                            AttributeList keys) {
  QDialog dialog(dialogOwner());
  dialog.setWindowTitle(textOf(Text::kAddInstance));
  QTreeWidget* table = makeTable("keys", {textOf(Text::kAttribute), textOf(Text::kValue)});
  for (const BREM_Attr* key : keys)
    (new QTreeWidgetItem(table, {information.getAttributeLabel(key->id), attrValueToString(key)}))
        ->setData(0, Qt::UserRole, key->id);
  table->setCurrentItem(table->topLevelItem(0));
  table->setMinimumWidth(28 * dialog.fontMetrics().height());
  auto* change = new QPushButton("&Change...");
  change->setObjectName("change");
  auto* layout = new QVBoxLayout(&dialog);
  layout->addWidget(widgets::plainLabel("These values tell the new instance from the others."));
  layout->addWidget(table);
  layout->addWidget(change, 0, Qt::AlignLeft);
  QPushButton* ok = widgets::addOkCancel(dialog, *layout);

  // Enter goes through the keys that have no value yet, and then accepts.
  const auto proposeNext = [&] {
    QTreeWidgetItem* blank = table->findItems({}, Qt::MatchFixedString, 1).value(0);
    if (blank) table->setCurrentItem(blank);
    table->setFocus();
    (blank ? change : ok)->setDefault(true);
  };
  proposeNext();
  const auto edit = [&] {
    QTreeWidgetItem* row = table->currentItem();
    if (!row) return;
    const BREM_Attr* key = keys.find(row->data(0, Qt::UserRole).toUInt());
    if (const std::optional<AttributeList> value = askForAttribute(information, key))
      row->setText(1,
                   attrValueToString(BREM_AttrList_Replace(keys.address(), key, *value->begin())));
    proposeNext();
  };
  QObject::connect(change, &QPushButton::clicked, edit);
  QObject::connect(table, &QTreeWidget::itemDoubleClicked, edit);
  return runDialog(dialog) ? std::optional(keys) : std::nullopt;
}

}  // namespace snapin
