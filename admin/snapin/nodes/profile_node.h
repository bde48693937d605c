// A profile tells services what to keep in their monitor, or which events to trace. Its kind
// follows from its name, which is that of the counter set it was made from. One of a known kind
// serves one service, and goes whole when that is taken off it.
//
// A node holds nothing but the profile's key, so one may also be made just to work on a profile,
// outside the tree.
#pragma once

#include "admin/client/profile_generator.h"
#include "admin/snapin/nodes/instance_node.h"

namespace snapin {

enum class ProfileKind { kMonitoring, kEventTrace, kUnrecognized };

class ProfileNode : public InstanceNode {
 public:
  ProfileNode(DataInterface& data, const AttributeList& attributes);

  ProfileKind profileKind() const { return kind_; }
  bool isEnabledForService(const std::string& service) const;
  // These two are true when something has changed. A deleted profile leaves the tree.
  bool setEnabledForService(const std::string& service, bool isEnabled);
  bool removeInstance();

  // The key of its entry for that event and level, whether or not there is one.
  AttributeList getActionKey(int32_t event, int32_t level) const;
  // That entry, or null. It lasts until the next edit.
  const AttributeList* findAction(int32_t event, int32_t level) const;
  // With those entries enabled whose actions it has. Nothing when its actions cannot be read.
  std::optional<admin::PROFGEN_CounterSet> getCounterSet() const;
  // Replaces all its actions. `shown` is what the page made of the profile before it was edited:
  // whatever else the profile has was written by hand, and goes only if the user agrees. False when
  // nothing was stored, and the user knows why.
  bool saveGeneratedActions(const admin::PROFGEN_Generator& generator,
                            const admin::PROFGEN_Generator& shown);
  // Tells the user that no page can edit it. Always false.
  bool reportNotEditable() const;

  QString getTypeText() override;
  Images getImages() override { return {Image::kProfile}; }
  QString getKey() override { return QString::number(number()); }
  void createPropertyPages(IPropertySheetCallback& sheet) override;
  HRESULT onDelete() override;

 private:
  int32_t number() const { return instance_->getKeyList().integer(kBREM_ATTRIB_PROFILEID); }
  // Its actions and filters that the generator lacks, each as a line for the user.
  QStringList linesMissingFrom(const admin::PROFGEN_Generator& generator) const;

  const admin::PROFGEN_CounterSet* descriptor_;
  ProfileKind kind_ = ProfileKind::kMonitoring;
};

// New nodes, outside the tree, for the profiles that name the service.
std::vector<Ref<ProfileNode>> profilesOfService(DataInterface& data, const std::string& service);

}  // namespace snapin
