// Keys come before the other rows. Of the categories "General" comes first and "Invisible" last.
#include "admin/snapin/nodes/instance_node.h"

#include <set>

#include "admin/snapin/nodes/attribute_row.h"
#include "admin/snapin/nodes/facts_page.h"
#include "admin/snapin/nodes/profile_node.h"
#include "admin/snapin/nodes/service_node.h"
#include "admin/snapin/shell/attribute_dialogs.h"

namespace snapin {
namespace {

constexpr uint32_t kEntityDescription = 9;

int rankOf(const QString& category) {
  if (category == textOf(Text::kGeneral)) return 0;
  return category == textOf(Text::kInvisible) ? 2 : 1;
}

// An instance that differs from others only in its kind and in the attribute that names it.
template <NodeKind kKind, uint32_t kNamingAttribute>
struct NamedInstanceNode : InstanceNode {
  NamedInstanceNode(DataInterface& data, const BRADM_Entity& entity)
      : InstanceNode(entity.attributes.text(kNamingAttribute), kKind,
                     std::make_shared<InstanceInterface>(data, entity.type, entity.attributes)) {}
};
using RdxInterfaceNode =
    NamedInstanceNode<kRdxInterfaceKind, kBREM_ATTRIB_KOS_SERVICERDXINTERFACEID>;
using UidMapNode = NamedInstanceNode<kUidMapKind, kBREM_ATTRIB_KOS_SERVICEUIDMAP>;

}  // namespace

InstanceNode::InstanceNode(QString name, NodeKind kind, Instance instance, Layout layout)
    : ScopeNode(std::move(name), kind, instance->data()),
      instance_(std::move(instance)),
      layout_(layout) {}

Ref<InstanceNode> InstanceNode::CreateForEntityType(DataInterface& data,
                                                    const BRADM_Entity& entity) {
  switch (entity.type) {
    case kBREM_ENTITY_SERVICE: return makeRef<ServiceNode>(data, entity.attributes, false);
    case kBREM_ENTITY_PROFILE: return makeRef<ProfileNode>(data, entity.attributes);
    case kBREM_ENTITY_SERVICETEMPLATE: return makeRef<TemplateNode>(data, entity.attributes);
    case kBREM_ENTITY_RDXINTERFACE: return makeRef<RdxInterfaceNode>(data, entity);
    case kBREM_ENTITY_UIDMAP: return makeRef<UidMapNode>(data, entity);
    default: return {};
  }
}

// Such a node stands for some of the attributes, so it is neither deleted nor described.
bool InstanceNode::isPartOfInstance() const {
  return kind() == kCategoryKind || kind() == kServiceSettingsKind;
}

QString InstanceNode::categoryOf(uint32_t id) const {
  const BRADMCLT_AttrInfo* definition = data().GetAttributeDefinition(id);
  return definition && !definition->displayGroup.empty() ? fromUtf8(definition->displayGroup)
                                                         : textOf(Text::kInvisible);
}

void InstanceNode::OnExpand() {
  if (layout_ != Layout::kGrouped) return;
  std::set<std::pair<int, QString>> categories;
  for (const BREM_Attr* value : instance_->GetCurrentAttributes()) {
    if (!instance_->IsAllowed(value->id)) continue;
    const QString category = categoryOf(value->id);
    categories.emplace(rankOf(category), category);
  }
  for (const auto& [rank, name] : categories)
    InsertChild(makeRef<InstanceNode>(name, kCategoryKind, instance_));
}

std::vector<Column> InstanceNode::GetColumns() {
  return layout_ == Layout::kGrouped ? resultColumns() : attributeColumns();
}

void InstanceNode::OnShow() {
  if (layout_ == Layout::kGrouped) {
    if (!instance_->IsReadOnly())
      SetDescBarText(
          "An attribute that is not listed has its default. Action, New, Attribute adds it.");
    return;
  }
  std::vector<Ref<ResultRow>> rows;
  std::map<uint32_t, int32_t> valuesSeen;
  for (const bool isKey : {true, false})
    for (const BREM_Attr* value : instance_->GetCurrentAttributes())
      if (instance_->IsKey(value->id) == isKey && instance_->IsAllowed(value->id) &&
          (kind() != kCategoryKind || categoryOf(value->id) == GetDisplayName()))
        rows.push_back(makeRef<AttributeRow>(instance_, value, valuesSeen[value->id]++));
  SetDescBarText(textOf(Text::kAttributeCount, {rows.size()}));
  SetResultItems(std::move(rows));
}

Images InstanceNode::GetImages() {
  return isPartOfInstance() ? Images{Image::kCategory} : ScopeNode::GetImages();
}

void InstanceNode::OnSelect(IConsoleVerb& verbs) {
  ScopeNode::OnSelect(verbs);
  if (isPartOfInstance()) return;
  enableVerbs(verbs, {MMC_VERB_PASTE, MMC_VERB_PROPERTIES});
  verbs.SetVerbState(MMC_VERB_DELETE, !instance_->IsReadOnly());
}

void InstanceNode::AddMenuItems(IContextMenuCallback& menu) {
  if (!instance_->IsReadOnly())
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kNewAttribute,
                textOf(Text::kAttributeItem), textOf(Text::kAttributeStatus));
  ScopeNode::AddMenuItems(menu);
}

HRESULT InstanceNode::OnMenuCommand(CommandId command) {
  if (command != CommandId::kNewAttribute) return ScopeNode::OnMenuCommand(command);
  addAttribute();
  return S_OK;
}

void InstanceNode::addAttribute() {
  const AttributeFilter isAddable = [this](uint32_t id) { return instance_->IsAddable(id); };
  const QString category = kind() == kCategoryKind ? GetDisplayName() : QString();
  const std::optional<AttributeList> values = data().GetManagerKind() == ManagerKind::kOffline
                                                  ? askForAttribute(data(), isAddable, category)
                                                  : askForUser(data(), isAddable, category);
  if (!values || values->empty()) return;
  for (const BREM_Attr* value : *values) {
    if (!isAddable(value->id))
      showMessage(textOf(Text::kAddAttribute), textOf(Text::kAttributeExists), Sign::kStop);
    else if (!instance_->AddAttribute(value))
      instance_->ReportRefusal(value->id);
  }
  Refresh();
  if (layout_ != Layout::kGrouped) return;
  // The new row lies one level down: show it.
  Expand();
  const QString itsCategory = categoryOf((*values->begin())->id);
  const auto holdsRow = [&](InstanceNode& child) { return child.GetDisplayName() == itsCategory; };
  if (auto* child = findChild<InstanceNode>(*this, holdsRow)) child->Select();
}

void InstanceNode::CreatePropertyPages(IPropertySheetCallback& sheet) {
  QString type;
  if (const AttributeList* definition = data().GetTypeDefinition(instance_->GetEntityType()))
    type = definition->text(definition->find(kEntityDescription) ? kEntityDescription
                                                                 : +kBREM_ATTRIB_ENTITYNAME);
  auto* page = new FactsPage(this, {{"&Type:", type}});
  page->addValues("&Primary Key:", data(), instance_->GetKeyList());
  sheet.AddPage(textOf(Text::kGeneral), page);
}

HRESULT InstanceNode::OnDelete() {
  const bool isGone =
      !isPartOfInstance() && !instance_->IsReadOnly() &&
      confirm(textOf(Text::kDeleteInstance),
              textOf(Text::kDeleteInstanceQuestion, {GetDisplayName()}), Answer::kNo) &&
      instance_->RemoveInstance();
  if (isGone && kind() == kRawInstanceKind) refreshOtherFolders();
  return isGone ? S_OK : S_FALSE;
}

// A service takes its data sources along, and a profile its entries.
void InstanceNode::refreshOtherFolders() {
  for (const Ref<ScopeNode>& folder : data().GetConfigurationNode()->children())
    if (folder.get() != GetParentNode()) folder->Refresh();
}

// What is pasted on an instance goes into its folder.
HRESULT InstanceNode::OnQueryPaste(DataObject& copied) {
  return GetParentNode() ? GetParentNode()->OnQueryPaste(copied) : S_FALSE;
}

HRESULT InstanceNode::OnPaste(DataObject& copied) {
  return GetParentNode() ? GetParentNode()->OnPaste(copied) : S_FALSE;
}

std::optional<AttributeList> InstanceNode::CreateInstance() {
  std::optional<AttributeList> copy = askForInstance(data(), instance_->GetKeyList());
  if (!copy) return std::nullopt;
  std::map<uint32_t, uint32_t> valuesSeen;
  for (const BREM_Attr* value : instance_->GetCurrentAttributes())
    if (!BREM_AttrList_FindNth(copy->get(), value->id, valuesSeen[value->id]++)) copy->add(value);
  if (!data().AddInstance(instance_->GetEntityType(), *copy)) return std::nullopt;
  return copy;
}

}  // namespace snapin
