// Deleting a row takes the service off the profile, without a question.
#include "admin/snapin/nodes/profile_rows.h"

#include "admin/snapin/nodes/facts_page.h"
#include "admin/snapin/nodes/profile_pages.h"

namespace snapin {
namespace {

// Lists the profiles that name a service and lets each be opened or taken off it. Showing the node
// asks for the matching profiles and wraps each in a row, which holds a reference to the profile
// and its own copy of the service's name. Deleting a row passes that name to the profile, and its
// kind decides which page a row opens.
class ServiceProfileRow : public ResultRow {
 public:
  ServiceProfileRow(Ref<ProfileNode> profile, std::string service)
      : ResultRow(profile->getDisplayName(), Image::kProfile, profile->getTypeText()),
        profile_(profile),
        service_(std::move(service)) {}

  void onSelect(IConsoleVerb& verbs) override {
    enableVerbs(verbs, {MMC_VERB_DELETE});
    offerProperties(verbs);
  }

  HRESULT onDelete() override {
    // The profile itself isn't deleted here. S_FALSE still passes SUCCEEDED, so a caller that
    // wants to know whether the service was taken off must compare with S_OK.
    return profile_->setEnabledForService(service_, false) ? S_OK : S_FALSE;
  }

  void createPropertyPages(IPropertySheetCallback& sheet) override {
    switch (profile_->profileKind()) {
      case ProfileKind::kMonitoring: return addMonitoringPage(sheet, *this, *profile_);
      case ProfileKind::kEventTrace: return addEventsPage(sheet, *this, *profile_, service_);
      case ProfileKind::kUnrecognized:
        sheet.AddPage(textOf(Text::kGeneral), new FactsPage(this, {{"&Name:", getDisplayName()},
                                                                   {"&Type:", getTypeText()}}));
    }
  }

 private:
  const Ref<ProfileNode> profile_;
  const std::string service_;
};

}  // namespace

ServiceProfilesNode::ServiceProfilesNode(DataInterface& data, std::string service)
    : ScopeNode(textOf(Text::kProfiles), kServiceProfilesKind, data),
      service_(std::move(service)) {}

void ServiceProfilesNode::onShow() {
  for (const Ref<ProfileNode>& profile : profilesOfService(data(), service_))
    insertResultItem(makeRef<ServiceProfileRow>(profile, service_));
  // Tested after the loop, because it counts the rows just inserted.
  if (rows().empty())
    setDescBarText("None. Create them in lfcla: ProfileMonitorCreate, ProfileEventTraceCreate");
}

}  // namespace snapin
