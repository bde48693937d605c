// A service and its node "Service Settings" share one instance.
#include "admin/snapin/nodes/service_node.h"

#include "admin/management/services.h"
#include "admin/snapin/nodes/data_source_nodes.h"
#include "admin/snapin/nodes/profile_node.h"
#include "admin/snapin/nodes/profile_rows.h"
#include "admin/snapin/nodes/service_pages.h"

namespace snapin {
namespace {

// Puts services and service templates into the tree and carries out the commands on them. A
// service node makes its instance once and hands it to its child "Service Settings" on expansion,
// so both show and edit the same attributes. The logging page reads and writes the level through
// that instance too, after which the child is refreshed. A template node only passes its key on
// when a service is to be made from it.
constexpr int32_t kNoServiceType = -1;

Instance makeService(DataInterface& data, const AttributeList& attributes) {
  // A missing type is passed on as -1, because 0 is a type of its own, that of the agent.
  const BREM_Attr* type = attributes.find(kBREM_ATTRIB_BREMSERVICE_TYPE);
  return std::make_shared<InstanceInterface>(
      data, kBREM_ENTITY_SERVICE, attributes,
      InstanceFilter{{kBREM_ATTRIB_BREMSERVICE_NAME, kBREM_ATTRIB_BREMSERVICE_HOST,
                      kBREM_ATTRIB_BREMSERVICE_TYPE, kBREM_ATTRIB_BREMSERVICE_IDENTIFICATION},
                     type ? BREM_Attr_GetInteger(type) : kNoServiceType});
}

}  // namespace

ServiceNode::ServiceNode(DataInterface& data, const AttributeList& attributes, bool isConfiguration)
    : InstanceNode(
          isConfiguration ? "Configuration" : attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME),
          kServiceKind, makeService(data, attributes), Layout::kGrouped),
      isConfiguration_(isConfiguration) {}

std::string ServiceNode::name() const {
  // Read from the key and not from the display name, which is "Configuration" for that kind of
  // node.
  return instance_->getKeyList().text(kBREM_ATTRIB_BREMSERVICE_NAME);
}

void ServiceNode::showChangedSettings() {
  // The first child is "Service Settings". Before the node is expanded there are no children and
  // nothing to refresh.
  if (!children().empty()) children().front()->refresh();
}

void ServiceNode::onExpand() {
  // Has to stay the first child inserted, since showChangedSettings refreshes whichever child is
  // in front.
  insertChild(
      makeRef<InstanceNode>("Service Settings", kServiceSettingsKind, instance_, Layout::kGrouped));
  // A service whose file leaves its type out has the usual one, and so has data sources.
  const AttributeList& service = instance_->getCurrentAttributes();
  if (!admin::isAgent(service))
    insertChild(makeRef<DataSourcesFolder>(data(), instance_->getKeyList(),
                                           service.integer(kBREM_ATTRIB_BREMSERVICE_TYPE)));
  insertChild(makeRef<ServiceProfilesNode>(data(), name()));
}

QString ServiceNode::getTypeText() {
  return textOf(isConfiguration_ ? Text::kFolder : Text::kService);
}

Images ServiceNode::getImages() {
  return {isConfiguration_ ? Image::kOfflineFile : Image::kStoppedService};
}

void ServiceNode::onSelect(IConsoleVerb& verbs) {
  // Goes past InstanceNode to its base, so that the verbs for an instance aren't offered here.
  if (isConfiguration_)
    ScopeNode::onSelect(verbs);
  else
    InstanceNode::onSelect(verbs);
}

void ServiceNode::createPropertyPages(IPropertySheetCallback& sheet) {
  // The node is passed twice: as the object that the page belongs to, and as the service or the
  // logging interface that the page works on.
  addServiceGeneralPage(sheet, *this, *this);
  addLoggingPage(sheet, *this, *this);
}

// The engine takes the service off its profiles and sees to its registration. Those that serve only
// this one go with it.
HRESULT ServiceNode::onDelete() {
  if (!confirm(
          "Delete Service",
          withInserts("Are you sure you want to delete Service \"%1\"?\n\n Click Yes to continue.",
                      {name()}),
          Answer::kNo))
    return S_FALSE;
  // Collected before the removal, because the service is taken off its profiles by it and they
  // could no longer be found by its name. The references keep them alive until the loop below.
  const std::vector<Ref<ProfileNode>> profiles = profilesOfService(data(), name());
  // If the removal fails, the profiles haven't been touched.
  if (!instance_->removeInstance()) return S_FALSE;
  for (const Ref<ProfileNode>& profile : profiles)
    if (profile->profileKind() != ProfileKind::kUnrecognized) profile->removeInstance();
  return S_OK;
}

std::string ServiceNode::getLogPath() {
  return instance_->getCurrentAttributes().text(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
}

std::optional<int32_t> ServiceNode::getLevel() {
  // The level in the configuration, which can differ from the one that a running service has.
  return admin::logLevelOf(instance_->getCurrentAttributes());
}

bool ServiceNode::setLevel(int32_t level) {
  if (!instance_->setAttributes(logLevelValue(level)))
    return instance_->reportRefusal(kBREM_ATTRIB_BREMSERVICE_LOGGING);
  // Needed even for one attribute: it may be the first of its category, which the settings node
  // then has to show.
  showChangedSettings();
  return true;
}

// ---- Templates ----

TemplateNode::TemplateNode(DataInterface& data, const AttributeList& attributes)
    : InstanceNode(attributes.text(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION), kTemplateKind,
                   std::make_shared<InstanceInterface>(data, kBREM_ENTITY_SERVICETEMPLATE,
                                                       attributes, InstanceFilter{},
                                                       !data.isSettingEnabled("EditTemplates")),
                   Layout::kGrouped) {}

void TemplateNode::addMenuItems(IContextMenuCallback& menu) {
  InstanceNode::addMenuItems(menu);
  // With global settings the item is left out and only the inherited ones remain.
  if (!data().hasGlobalSettings())
    addMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kCreateService,
                textOf(Text::kCreateServiceItem), textOf(Text::kCreateServiceStatus));
}

HRESULT TemplateNode::onMenuCommand(CommandId command) {
  // Commands other than the one added above belong to the base class. A double-click arrives here
  // too, with kCreateService.
  if (command != CommandId::kCreateService) return InstanceNode::onMenuCommand(command);
  // The template's key tells addService which template to start from.
  data().addService(&instance_->getKeyList());
  return S_OK;
}

}  // namespace snapin
