// What the pages "Enable Monitoring" and "Events" share: each shows a profile's counter set, and
// stores a change by generating all of the profile's actions anew.
#pragma once

#include <optional>

#include "admin/snapin/nodes/profile_node.h"
#include "admin/snapin/shell/pages.h"

namespace snapin {

class GeneratedProfilePage : public NodePage {
 public:
  bool apply() override {
    if (!set_) return profile_.reportNotEditable();
    if (!isModified()) return true;  // generating would drop the actions that were written by hand
    admin::PROFGEN_Generator generator = generateActions();
    if (!profile_.saveGeneratedActions(generator, shown_)) return false;
    shown_ = std::move(generator);
    return true;
  }

 protected:
  GeneratedProfilePage(DataObject& row, ProfileNode& profile)
      : NodePage(&row), set_(profile.getCounterSet()), profile_(profile) {}

  // The actions that the page's fields stand for.
  virtual admin::PROFGEN_Generator generateActions() = 0;
  // To be called once the fields are filled.
  void rememberShownActions() { shown_ = generateActions(); }

  std::optional<admin::PROFGEN_CounterSet> set_;  // nothing if the profile cannot be edited here

 private:
  ProfileNode& profile_;
  admin::PROFGEN_Generator shown_;  // as of the opening, or the last Apply
};

}  // namespace snapin
