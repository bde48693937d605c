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

class AttributePage : public NodePage {
 public:
  explicit AttributePage(AttributeRow& row) : NodePage(&row), row_(row) {
    const uint32_t id = row.GetAttr()->id;
    auto* column = new QVBoxLayout(this);
    const BRADMCLT_AttrInfo* definition = row.instance().data().GetAttributeDefinition(id);
    editor_->Setup(definition ? *definition : AttributeControls::unknownDefinition(id),
                   row.GetAttr(), row.IsReadOnly() || !definition);
    editor_->onModified = [this] { setModified(); };
    // In the editor's own form, so that the labels line up.
    auto& form = static_cast<QFormLayout&>(*editor_->layout());
    QLabel* name = widgets::plainLabel(row.GetDisplayName(), "attribute");
    name->setTextInteractionFlags(Qt::TextSelectableByMouse);
    form.insertRow(0, "Attribute:", name);
    column->addWidget(editor_, 1);
    if (const auto accounts = accountsOfAttribute(id); accounts && !row.IsReadOnly()) {
      QPushButton* button = addButton(*column, "&Browse...", [=, this] { browse(*accounts); });
      column->setAlignment(button, Qt::AlignRight);
    }
  }

  void activate() override { editor_->FocusValue(); }

  bool apply() override {
    if (!isModified()) return true;
    const std::optional<AttributeList> value = editor_->GetValue();
    return value && row_.Apply(*value->begin());
  }

 private:
  void browse(Accounts accounts) {
    const auto chosen = browseUsers(row_.instance().data(), false, accounts);
    if (!chosen) return;
    editor_->setText(AttrValueToString(*chosen->begin()));
    setModified();
  }

  AttributeRow& row_;
  AttributeControls* editor_ = new AttributeControls;
};

}  // namespace

AttributeRow::AttributeRow(Instance instance, const BREM_Attr* value, int32_t index)
    : instance_(std::move(instance)), index_(index) {
  SetAttribute(value);
}

void AttributeRow::SetAttribute(const BREM_Attr* value) {
  value_ = AttributeList().add(value);
  SetDisplayName(instance_->data().GetAttributeLabel(value->id));
  firstColumn_ = AttrTypeName(value->type);
  secondColumn_ = AttrValueToString(value);
  const bool isNumber = value->type == kBREM_TYPE_INTEGER;
  image_ = instance_->IsKey(value->id) ? (isNumber ? Image::kKeyNumber : Image::kKeyText)
                                       : (isNumber ? Image::kNumber : Image::kText);
}

bool AttributeRow::IsReadOnly() const {
  if (instance_->IsKey(GetAttr()->id)) return !kRawConfiguration.isOn(instance_->data());
  return instance_->IsReadOnly();
}

bool AttributeRow::Apply(const BREM_Attr* value) {
  if (!instance_->ChangeAttribute(value, index_)) return instance_->ReportRefusal(value->id);
  SetAttribute(value);
  if (ScopeNode* node = GetParentNode()) node->UpdateResultItems();
  return true;
}

void AttributeRow::OnSelect(IConsoleVerb& verbs) {
  verbs.SetVerbState(MMC_VERB_DELETE, !IsReadOnly() && !instance_->IsKey(GetAttr()->id));
  offerProperties(verbs);
}

void AttributeRow::CreatePropertyPages(IPropertySheetCallback& sheet) {
  sheet.AddPage(textOf(Text::kGeneral), new AttributePage(*this));
}

HRESULT AttributeRow::OnDelete() {
  if (IsReadOnly()) return S_FALSE;
  if (!instance_->DeleteAttribute(GetAttr()->id, index_)) {
    instance_->ReportRefusal(GetAttr()->id);
    return S_FALSE;
  }
  if (ScopeNode* node = GetParentNode()) node->OnShow();
  return S_OK;
}

}  // namespace snapin
