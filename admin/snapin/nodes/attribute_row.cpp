// A row keeps a copy of its value. Deleting one moves the indexes of others, so its node then makes
// all rows anew.
#include "admin/snapin/nodes/attribute_row.h"

#include <QFormLayout>
#include <QLabel>
#include <QPushButton>

#include "admin/snapin/nodes/facts_page.h"
#include "admin/snapin/shell/attribute_dialogs.h"
#include "admin/snapin/shell/value_editor.h"
#include "widgets/forms.h"

namespace snapin {
namespace {

// Presents one attribute value as a result row and lets the user edit or delete it. The page
// passes the editor's value to the row's apply, which stores it in the shared instance under the
// row's index and renews the row's own copy only once the instance has accepted it. Deleting goes
// to the same instance and index, after which the parent node shows its rows again. The page, the
// verbs and onDelete ask isReadOnly before they allow a change.
class AttributePage : public NodePage {
 public:
  explicit AttributePage(AttributeRow& row) : NodePage(&row), row_(row) {
    const uint32_t id = row.getAttr()->id;
    auto* column = new QVBoxLayout(this);
    const BRADMCLT_AttrInfo* definition = row.instance().data().getAttributeDefinition(id);
    // Without a definition the editor still shows the value, under a substitute definition, but
    // read-only.
    editor_->setup(definition ? *definition : AttributeControls::unknownDefinition(id),
                   row.getAttr(), row.isReadOnly() || !definition);
    editor_->onModified = [this] { setModified(); };
    // In the editor's own form, so that the labels line up.
    auto& form = static_cast<QFormLayout&>(*editor_->layout());
    QLabel* name = widgets::plainLabel(row.getDisplayName(), "attribute");
    name->setTextInteractionFlags(Qt::TextSelectableByMouse);
    form.insertRow(0, "Attribute:", name);
    column->addWidget(editor_, 1);
    if (const auto accounts = accountsOfAttribute(id); accounts && !row.isReadOnly()) {
      QPushButton* button = addButton(*column, "&Browse...", [=, this] { browse(*accounts); });
      column->setAlignment(button, Qt::AlignRight);
    }
  }

  void activate() override { editor_->focusValue(); }

  // An unmodified page succeeds without touching the instance. When the editor yields no value,
  // the row is not asked to store anything and the page reports failure.
  bool apply() override {
    if (!isModified()) return true;
    const std::optional<AttributeList> value = editor_->getValue();
    return value && row_.apply(*value->begin());
  }

 private:
  void browse(Accounts accounts) {
    const auto chosen = browseUsers(row_.instance().data(), false, accounts);
    if (!chosen) return;
    editor_->setText(attrValueToString(*chosen->begin()));
    // Without this mark apply would take the page for unmodified and drop the chosen account.
    setModified();
  }

  AttributeRow& row_;
  AttributeControls* editor_ = new AttributeControls;
};

}  // namespace

AttributeRow::AttributeRow(Instance instance, const BREM_Attr* value, int32_t index)
    : instance_(std::move(instance)), index_(index) {
  setAttribute(value);
}

void AttributeRow::setAttribute(const BREM_Attr* value) {
  value_ = AttributeList().add(value);
  setDisplayName(instance_->data().getAttributeLabel(value->id));
  firstColumn_ = attrTypeName(value->type);
  secondColumn_ = attrValueToString(value);
  const bool isNumber = value->type == kBREM_TYPE_INTEGER;
  // Being a key is tested first, then the type: an integer key gets kKeyNumber, an integer that is
  // no key gets kNumber.
  image_ = instance_->isKey(value->id) ? (isNumber ? Image::kKeyNumber : Image::kKeyText)
                                       : (isNumber ? Image::kNumber : Image::kText);
}

bool AttributeRow::isReadOnly() const {
  // For a key attribute the raw view alone decides, and the instance's own read-only state is not
  // asked.
  if (instance_->isKey(getAttr()->id)) return !kRawConfiguration.isOn(instance_->data());
  return instance_->isReadOnly();
}

bool AttributeRow::apply(const BREM_Attr* value) {
  // The instance comes first: when it refuses, the row's value, columns and image stay as they
  // were.
  if (!instance_->changeAttribute(value, index_)) return instance_->reportRefusal(value->id);
  setAttribute(value);
  if (ScopeNode* node = getParentNode()) node->updateResultItems();
  return true;
}

void AttributeRow::onSelect(IConsoleVerb& verbs) {
  verbs.SetVerbState(MMC_VERB_DELETE, !isReadOnly() && !instance_->isKey(getAttr()->id));
  offerProperties(verbs);
}

void AttributeRow::createPropertyPages(IPropertySheetCallback& sheet) {
  sheet.AddPage(textOf(Text::kGeneral), new AttributePage(*this));
}

HRESULT AttributeRow::onDelete() {
  if (isReadOnly()) return S_FALSE;
  if (!instance_->deleteAttribute(getAttr()->id, index_)) {
    instance_->reportRefusal(getAttr()->id);
    return S_FALSE;
  }
  // The rows are made anew in this call, so no member of this one is used after it.
  if (ScopeNode* node = getParentNode()) node->onShow();
  return S_OK;
}

}  // namespace snapin
