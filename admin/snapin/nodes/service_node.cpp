// A service and its node "Service Settings" share one instance.
#include "admin/snapin/nodes/service_node.h"

#include "admin/management/services.h"
#include "admin/snapin/nodes/data_source_nodes.h"
#include "admin/snapin/nodes/profile_node.h"
#include "admin/snapin/nodes/profile_rows.h"
#include "admin/snapin/nodes/service_pages.h"

namespace snapin {
namespace {

constexpr int32_t kNoServiceType = -1;

Instance makeService(DataInterface& data, const AttributeList& attributes) {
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
  return instance_->GetKeyList().text(kBREM_ATTRIB_BREMSERVICE_NAME);
}

void ServiceNode::ShowChangedSettings() {
  if (!children().empty()) children().front()->Refresh();
}

void ServiceNode::OnExpand() {
  InsertChild(
      makeRef<InstanceNode>("Service Settings", kServiceSettingsKind, instance_, Layout::kGrouped));
  // A service whose file leaves its type out has the usual one, and so has data sources.
  const AttributeList& service = instance_->GetCurrentAttributes();
  if (!admin::isAgent(service))
    InsertChild(makeRef<DataSourcesFolder>(data(), instance_->GetKeyList(),
                                           service.integer(kBREM_ATTRIB_BREMSERVICE_TYPE)));
  InsertChild(makeRef<ServiceProfilesNode>(data(), name()));
}

QString ServiceNode::GetTypeText() {
  return textOf(isConfiguration_ ? Text::kFolder : Text::kService);
}

Images ServiceNode::GetImages() {
  return {isConfiguration_ ? Image::kOfflineFile : Image::kStoppedService};
}

void ServiceNode::OnSelect(IConsoleVerb& verbs) {
  if (isConfiguration_)
    ScopeNode::OnSelect(verbs);
  else
    InstanceNode::OnSelect(verbs);
}

void ServiceNode::CreatePropertyPages(IPropertySheetCallback& sheet) {
  addServiceGeneralPage(sheet, *this, *this);
  addLoggingPage(sheet, *this, *this);
}

// The engine takes the service off its profiles and sees to its registration. Those that serve only
// this one go with it.
HRESULT ServiceNode::OnDelete() {
  if (!confirm(
          "Delete Service",
          withInserts("Are you sure you want to delete Service \"%1\"?\n\n Click Yes to continue.",
                      {name()}),
          Answer::kNo))
    return S_FALSE;
  const std::vector<Ref<ProfileNode>> profiles = profilesOfService(data(), name());
  if (!instance_->RemoveInstance()) return S_FALSE;
  for (const Ref<ProfileNode>& profile : profiles)
    if (profile->profileKind() != ProfileKind::kUnrecognized) profile->RemoveInstance();
  return S_OK;
}

std::string ServiceNode::GetLogPath() {
  return instance_->GetCurrentAttributes().text(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
}

std::optional<int32_t> ServiceNode::GetLevel() {
  return admin::logLevelOf(instance_->GetCurrentAttributes());
}

bool ServiceNode::SetLevel(int32_t level) {
  if (!instance_->SetAttributes(logLevelValue(level)))
    return instance_->ReportRefusal(kBREM_ATTRIB_BREMSERVICE_LOGGING);
  ShowChangedSettings();
  return true;
}

// ---- Templates ----

TemplateNode::TemplateNode(DataInterface& data, const AttributeList& attributes)
    : InstanceNode(attributes.text(kBREM_ATTRIB_BREMSERVICE_DESCRIPTION), kTemplateKind,
                   std::make_shared<InstanceInterface>(data, kBREM_ENTITY_SERVICETEMPLATE,
                                                       attributes, InstanceFilter{},
                                                       !data.IsSettingEnabled("EditTemplates")),
                   Layout::kGrouped) {}

void TemplateNode::AddMenuItems(IContextMenuCallback& menu) {
  InstanceNode::AddMenuItems(menu);
  if (!data().HasGlobalSettings())
    AddMenuItem(menu, CCM_INSERTIONPOINTID_PRIMARY_TOP, CommandId::kCreateService,
                textOf(Text::kCreateServiceItem), textOf(Text::kCreateServiceStatus));
}

HRESULT TemplateNode::OnMenuCommand(CommandId command) {
  if (command != CommandId::kCreateService) return InstanceNode::OnMenuCommand(command);
  data().AddService(&instance_->GetKeyList());
  return S_OK;
}

}  // namespace snapin
