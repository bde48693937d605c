// Keys come before the other rows. Of the categories "General" comes first and "Invisible" last.
#include "admin/snapin/nodes/instance_node.h"

#include <set>

#include "admin/management/services.h"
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

Ref<InstanceNode> InstanceNode::createForEntityType(DataInterface& data,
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
  const BRADMCLT_AttrInfo* definition = data().getAttributeDefinition(id);
  return definition && !definition->displayGroup.empty() ? fromUtf8(definition->displayGroup)
                                                         : textOf(Text::kInvisible);
}

void InstanceNode::onExpand() {
  if (layout_ != Layout::kGrouped) return;
  std::set<std::pair<int, QString>> categories;
  for (const BREM_Attr* value : instance_->getCurrentAttributes()) {
    if (!instance_->isAllowed(value->id)) continue;
    const QString category = categoryOf(value->id);
    categories.emplace(rankOf(category), category);
  }
  for (const auto& [rank, name] : categories)
    insertChild(makeRef<InstanceNode>(name, kCategoryKind, instance_));
}

std::vector<Column> InstanceNode::getColumns() {
  return layout_ == Layout::kGrouped ? resultColumns() : attributeColumns();
}

void InstanceNode::onShow() {
  if (layout_ == Layout::kGrouped) {
    if (!instance_->isReadOnly())
      setDescBarText(
          "An attribute that is not listed has its default. Action, New, Attribute adds it.");
    return;
  }
  std::vector<Ref<ResultRow>> rows;
  std::map<uint32_t, int32_t> valuesSeen;
  for (const bool isKey : {true, false})
    for (const BREM_Attr* value : instance_->getCurrentAttributes())
      if (instance_->isKey(value->id) == isKey && instance_->isAllowed(value->id) &&
          (kind() != kCategoryKind || categoryOf(value->id) == getDisplayName()))
        rows.push_back(makeRef<AttributeRow>(instance_, value, valuesSeen[value->id]++));
  setDescBarText(textOf(Text::kAttributeCount, {rows.size()}));
  setResultItems(std::move(rows));
}

Images InstanceNode::getImages() {
  return isPartOfInstance() ? Images{Image::kCategory} : ScopeNode::getImages();
}

void InstanceNode::onSelect(IConsoleVerb& verbs) {
  ScopeNode::onSelect(verbs);
  if (isPartOfInstance()) return;
  enableVerbs(verbs, {MMC_VERB_PASTE, MMC_VERB_PROPERTIES});
  verbs.SetVerbState(MMC_VERB_DELETE, !instance_->isReadOnly());
}

void InstanceNode::addMenuItems(IContextMenuCallback& menu) {
  if (!instance_->isReadOnly())
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_NEW, CommandId::kNewAttribute,
                textOf(Text::kAttributeItem), textOf(Text::kAttributeStatus));
  ScopeNode::addMenuItems(menu);
}

HRESULT InstanceNode::onMenuCommand(CommandId command) {
  if (command != CommandId::kNewAttribute) return ScopeNode::onMenuCommand(command);
  addAttribute();
  return S_OK;
}

void InstanceNode::addAttribute() {
  const AttributeFilter isAddable = [this](uint32_t id) { return instance_->isAddable(id); };
  const QString category = kind() == kCategoryKind ? getDisplayName() : QString();
  const std::optional<AttributeList> values = data().getManagerKind() == ManagerKind::kOffline
                                                  ? askForAttribute(data(), isAddable, category)
                                                  : askForUser(data(), isAddable, category);
  if (!values || values->empty()) return;
  for (const BREM_Attr* value : *values) {
    if (!isAddable(value->id))
      showMessage(textOf(Text::kAddAttribute), textOf(Text::kAttributeExists), Sign::kStop);
    else if (!instance_->addAttribute(value))
      instance_->reportRefusal(value->id);
  }
  refresh();
  if (layout_ == Layout::kGrouped) showCategory(categoryOf((*values->begin())->id));
  if (!values->find(kBREM_ATTRIB_BREMSERVICE_AUTHMETHODS)) return;
  const std::string warning = admin::warningAboutMethods(instance_->getCurrentAttributes());
  if (!warning.empty()) showMessage(textOf(Text::kAddAttribute), fromUtf8(warning), Sign::kWarning);
}

// The rows of a grouped instance lie one level down.
void InstanceNode::showCategory(const QString& name) {
  expand();
  const auto hasName = [&](InstanceNode& child) { return child.getDisplayName() == name; };
  if (auto* child = findChild<InstanceNode>(*this, hasName)) child->select();
}

void InstanceNode::createPropertyPages(IPropertySheetCallback& sheet) {
  QString type;
  if (const AttributeList* definition = data().getTypeDefinition(instance_->getEntityType()))
    type = definition->text(definition->find(kEntityDescription) ? kEntityDescription
                                                                 : +kBREM_ATTRIB_ENTITYNAME);
  auto* page = new FactsPage(this, {{"&Type:", type}});
  page->addValues("&Primary Key:", data(), instance_->getKeyList());
  sheet.AddPage(textOf(Text::kGeneral), page);
}

HRESULT InstanceNode::onDelete() {
  const bool isGone =
      !isPartOfInstance() && !instance_->isReadOnly() &&
      confirm(textOf(Text::kDeleteInstance),
              textOf(Text::kDeleteInstanceQuestion, {getDisplayName()}), Answer::kNo) &&
      instance_->removeInstance();
  if (isGone && kind() == kRawInstanceKind) refreshOtherFolders();
  return isGone ? S_OK : S_FALSE;
}

// A service takes its data sources along, and a profile its entries.
void InstanceNode::refreshOtherFolders() {
  for (const Ref<ScopeNode>& folder : data().getConfigurationNode()->children())
    if (folder.get() != getParentNode()) folder->refresh();
}

// What is pasted on an instance goes into its folder.
HRESULT InstanceNode::onQueryPaste(DataObject& copied) {
  return getParentNode() ? getParentNode()->onQueryPaste(copied) : S_FALSE;
}

HRESULT InstanceNode::onPaste(DataObject& copied) {
  return getParentNode() ? getParentNode()->onPaste(copied) : S_FALSE;
}

std::optional<AttributeList> InstanceNode::createInstance() {
  std::optional<AttributeList> copy = askForInstance(data(), instance_->getKeyList());
  if (!copy) return std::nullopt;
  std::map<uint32_t, uint32_t> valuesSeen;
  for (const BREM_Attr* value : instance_->getCurrentAttributes())
    if (!BREM_AttrList_FindNth(copy->get(), value->id, valuesSeen[value->id]++)) copy->add(value);
  if (!data().addInstance(instance_->getEntityType(), *copy)) return std::nullopt;
  return copy;
}

}  // namespace snapin
