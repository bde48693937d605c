// The node's rows are the services that the profile is enabled for.
#include "admin/snapin/nodes/profile_node.h"

#include <QStringList>

#include "admin/management/profiles.h"
#include "admin/snapin/nodes/event_types.h"
#include "admin/snapin/nodes/profile_pages.h"

namespace snapin {

ProfileNode::ProfileNode(DataInterface& data, const AttributeList& attributes)
    : InstanceNode(attributes.text(kBREM_ATTRIB_PROFILEDESCRIPTION), kProfileKind,
                   std::make_shared<InstanceInterface>(
                       data, kBREM_ENTITY_PROFILE, attributes,
                       InstanceFilter{{kBREM_ATTRIB_PROFILEID, kBREM_ATTRIB_PROFILEDESCRIPTION}})) {
  const BRADM_Entity profile{kBREM_ENTITY_PROFILE, attributes};
  descriptor_ = admin::counterSetOf(profile, admin::ProfileClass::kMonitoring);
  if (!descriptor_) {
    descriptor_ = admin::counterSetOf(profile, admin::ProfileClass::kEventTracing);
    kind_ = descriptor_ ? ProfileKind::kEventTrace : ProfileKind::kUnrecognized;
  }
  if (!attributes.find(kBREM_ATTRIB_PROFILEID))
    TraceStream(TraceStream::kError) << textOf(Text::kNoProfileId);
}

QString ProfileNode::getTypeText() {
  constexpr Text kTexts[] = {Text::kMonitoringProfile, Text::kEventTraceProfile,
                             Text::kUnrecognizedProfile};
  return textOf(kTexts[int(kind_)]);
}

// ---- Its services ----

bool ProfileNode::isEnabledForService(const std::string& service) const {
  return data().isServiceInProfile(instance_->getKeyList(), keyOfService(service));
}

bool ProfileNode::setEnabledForService(const std::string& service, bool isEnabled) {
  if (isEnabledForService(service) == isEnabled) return false;
  if (!isEnabled && kind_ != ProfileKind::kUnrecognized) return removeInstance();
  return data().setServiceInProfile(instance_->getKeyList(), keyOfService(service), isEnabled);
}

bool ProfileNode::removeInstance() {
  const Ref self(this);
  if (!instance_->removeInstance()) return false;
  const auto isThis = [this](ProfileNode& node) { return node.number() == number(); };
  if (ScopeNode* folder = findFolder(data(), kProfilesKind))
    if (auto* node = findChild<ProfileNode>(*folder, isThis)) folder->deleteChild(*node);
  return true;
}

HRESULT ProfileNode::onDelete() {
  const bool isGone =
      confirm(textOf(Text::kDeleteProfile),
              textOf(Text::kDeleteProfileQuestion, {getDisplayName()}), Answer::kNo) &&
      removeInstance();
  return isGone ? S_OK : S_FALSE;
}

std::vector<Ref<ProfileNode>> profilesOfService(DataInterface& data, const std::string& service) {
  std::vector<Ref<ProfileNode>> profiles;
  for (const BRADM_Entity& profile : instancesOf(data, kBREM_ENTITY_PROFILE))
    if (admin::isEnabledFor(profile, service))
      profiles.push_back(makeRef<ProfileNode>(data, profile.attributes));
  return profiles;
}

// ---- Its actions ----

AttributeList ProfileNode::getActionKey(int32_t event, int32_t level) const {
  return AttributeList(instance_->getKeyList())
      .add(kBREM_ATTRIB_PROFILEENTRYEVENTID, event)
      .add(kBREM_ATTRIB_PROFILEENTRYDESTINATION, level);
}

const AttributeList* ProfileNode::findAction(int32_t event, int32_t level) const {
  return data().findInstance(kBREM_ENTITY_PROFILEENTRY, getActionKey(event, level));
}

std::optional<admin::PROFGEN_CounterSet> ProfileNode::getCounterSet() const {
  if (!descriptor_) return std::nullopt;
  admin::PROFGEN_Generator stored;
  const BRADMCLT_Result result =
      PROFGEN_Profile_Load(stored, number(), instancesOf(data(), kBREM_ENTITY_PROFILEENTRY));
  if (result == BRADMCLT_Result::Success)
    return PROFGEN_CounterSet_FromProfile(stored, *descriptor_);
  TraceStream(TraceStream::kError) << "ProfileGen() failed (" << int32_t(result) << ")";
  return std::nullopt;
}

QStringList ProfileNode::linesMissingFrom(const admin::PROFGEN_Generator& generator) const {
  using Action = admin::PROFGEN_Generator::Action;
  QStringList lines;
  for (const auto& [type, entry] : instancesOf(data(), kBREM_ENTITY_PROFILEENTRY)) {
    if (entry.integer(kBREM_ATTRIB_PROFILEID) != number()) continue;
    const int32_t event = entry.integer(kBREM_ATTRIB_PROFILEENTRYEVENTID);
    const int32_t level = entry.integer(kBREM_ATTRIB_PROFILEENTRYDESTINATION);
    const auto noteUnless = [&](const std::string& text, const auto& isIt) {
      if (std::ranges::none_of(generator.actions, [&](const Action& action) {
            return action.event == event && action.level == level && isIt(action);
          }))
        lines << withInserts("%1: %2", {nameOfEvent(event), text});
    };
    if (const std::string filter = entry.text(kBREM_ATTRIB_PROFILEENTRYFILTER); !filter.empty())
      noteUnless(filter, [&](const Action& action) { return action.filter == filter; });
    for (const BREM_Attr* line : admin::valuesOf(entry, kBREM_ATTRIB_PROFILEEVENTACTION)) {
      const char* text = BREM_Attr_GetString(line);
      ProfileAction parsed;
      const bool isSound = ProfileAction_Parse(text, false, &parsed, nullptr) == 0;
      noteUnless(text, [&](const Action& action) {
        return isSound && Action_Compare(&action.parsed, &parsed) == 0;
      });
    }
  }
  return lines;
}

bool ProfileNode::saveGeneratedActions(const admin::PROFGEN_Generator& generator,
                                       const admin::PROFGEN_Generator& shown) {
  constexpr int kMostListed = 8;
  QStringList lost = linesMissingFrom(shown);
  if (const int more = lost.size() - kMostListed; more > 0)
    lost = lost.first(kMostListed) << withInserts("and %1 more", {more});
  if (!lost.empty() &&
      !confirm(getDisplayName(),
               withInserts("This profile has actions or filters that this page does not show. "
                           "Storing your change removes them:\n\n%1\n\nDo you want to continue?",
                           {lost.join('\n')}),
               Answer::kNo))
    return false;
  return data().saveProfile(instance_->getKeyList(), generator) ||
         instance_->reportRefusal(kBREM_ATTRIB_PROFILEEVENTACTION);
}

bool ProfileNode::reportNotEditable() const {
  showMessage(getDisplayName(), "This profile cannot be edited here.\nIt has been left as it is.",
              Sign::kStop);
  return false;
}

void ProfileNode::createPropertyPages(IPropertySheetCallback& sheet) {
  addProfilePages(sheet, *this);
}

}  // namespace snapin
