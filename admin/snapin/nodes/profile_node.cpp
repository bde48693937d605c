// The node's rows are the services that the profile is enabled for.
#include "admin/snapin/nodes/profile_node.h"

#include "admin/management/profiles.h"
#include "admin/snapin/nodes/profile_pages.h"

namespace snapin {

CProfDataObject::CProfDataObject(DataInterface& data, const AttributeList& attributes)
    : CInstDataObject(
          attributes.text(kBREM_ATTRIB_PROFILEDESCRIPTION), kProfileKind,
          std::make_shared<CInstanceInfce>(
              data, kBREM_ENTITY_PROFILE, attributes,
              AttribFilterInfce{{kBREM_ATTRIB_PROFILEID, kBREM_ATTRIB_PROFILEDESCRIPTION}})) {
  const BRADM_Entity profile{kBREM_ENTITY_PROFILE, attributes};
  descriptor_ = admin::counterSetOf(profile, admin::ProfileClass::kMonitoring);
  if (!descriptor_) {
    descriptor_ = admin::counterSetOf(profile, admin::ProfileClass::kEventTracing);
    kind_ = descriptor_ ? ProfileKind::kEventTrace : ProfileKind::kUnrecognized;
  }
  if (!attributes.find(kBREM_ATTRIB_PROFILEID))
    TraceStream(TraceStream::kError) << textOf(Text::kNoProfileId);
}

QString CProfDataObject::GetTypeText() {
  constexpr Text kTexts[] = {Text::kMonitoringProfile, Text::kEventTraceProfile,
                             Text::kUnrecognizedProfile};
  return textOf(kTexts[int(kind_)]);
}

// ---- Its services ----

bool CProfDataObject::IsEnabledForService(const std::string& service) const {
  return data().IsServiceInProfile(instance_->GetKeyList(), keyOfService(service));
}

bool CProfDataObject::SetEnabledForService(const std::string& service, bool isEnabled) {
  if (IsEnabledForService(service) == isEnabled) return false;
  if (!isEnabled && kind_ != ProfileKind::kUnrecognized) return RemoveInstance();
  return data().SetServiceInProfile(instance_->GetKeyList(), keyOfService(service), isEnabled);
}

bool CProfDataObject::RemoveInstance() {
  const Ref self(this);
  if (!instance_->RemoveInstance()) return false;
  const auto isThis = [this](CProfDataObject& node) { return node.number() == number(); };
  if (CScopeDataObject* folder = findFolder(data(), kProfilesKind))
    if (auto* node = findChild<CProfDataObject>(*folder, isThis)) folder->DeleteChild(*node);
  return true;
}

HRESULT CProfDataObject::OnDelete() {
  const bool isGone =
      confirm(textOf(Text::kDeleteProfile),
              textOf(Text::kDeleteProfileQuestion, {GetDisplayName()}), Answer::kNo) &&
      RemoveInstance();
  return isGone ? S_OK : S_FALSE;
}

std::vector<Ref<CProfDataObject>> profilesOfService(DataInterface& data,
                                                    const std::string& service) {
  std::vector<Ref<CProfDataObject>> profiles;
  for (const BRADM_Entity& profile : instancesOf(data, kBREM_ENTITY_PROFILE))
    if (admin::isEnabledFor(profile, service))
      profiles.push_back(makeRef<CProfDataObject>(data, profile.attributes));
  return profiles;
}

// ---- Its actions ----

AttributeList CProfDataObject::GetActionKey(int32_t event, int32_t level) const {
  return AttributeList(instance_->GetKeyList())
      .add(kBREM_ATTRIB_PROFILEENTRYEVENTID, event)
      .add(kBREM_ATTRIB_PROFILEENTRYDESTINATION, level);
}

const AttributeList* CProfDataObject::FindAction(int32_t event, int32_t level) const {
  return data().FindInstance(kBREM_ENTITY_PROFILEENTRY, GetActionKey(event, level));
}

std::optional<admin::PROFGEN_CounterSet> CProfDataObject::GetCounterSet() const {
  if (!descriptor_) return std::nullopt;
  admin::PROFGEN_Generator stored;
  const BRADMCLT_Result result =
      PROFGEN_Profile_Load(stored, number(), instancesOf(data(), kBREM_ENTITY_PROFILEENTRY));
  if (result == BRADMCLT_Result::Success)
    return PROFGEN_CounterSet_FromProfile(stored, *descriptor_);
  TraceStream(TraceStream::kError) << "ProfileGen() failed (" << int32_t(result) << ")";
  return std::nullopt;
}

bool CProfDataObject::SaveGeneratedActions(const admin::PROFGEN_Generator& generator) {
  return data().SaveProfile(instance_->GetKeyList(), generator) ||
         instance_->ReportRefusal(kBREM_ATTRIB_PROFILEEVENTACTION);
}

bool CProfDataObject::ReportNotEditable() const {
  showMessage(GetDisplayName(), "This profile cannot be edited here.\nIt has been left as it is.",
              Sign::kStop);
  return false;
}

void CProfDataObject::CreatePropertyPages(IPropertySheetCallback& sheet) {
  addProfilePages(sheet, *this);
}

}  // namespace snapin
