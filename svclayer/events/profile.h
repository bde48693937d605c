// What the profiles of a file want done with the events of one service, ready to run. For
// libsvclayer.so itself. Threads may share a profile.
#pragma once

#include <array>
#include <functional>

#include "svclayer/config/data_model.h"
#include "svclayer/events/action.h"
#include "svclayer/events/filter.h"

namespace svclayer {

// Hears of what goes wrong with events. That never fails the work that they report on.
using FaultReporter = std::function<void(const std::string& text)>;

class Profile {
 public:
  // Attribute 17: who runs an entry.
  enum Destination { kService = 1, kAgent = 2 };

  // The entries of all profiles that list the service. A faulty one is reported and left out.
  Profile(const BREMDM_Handle& model, const std::string& service, Destination destination,
          const FaultReporter& report);

  bool empty() const { return isEmpty_; }
  bool hasTreeActions() const { return hasTreeActions_; }
  bool sendsToAgent() const { return sendsToAgent_; }
  bool hasEntriesFor(int32_t event) const {
    return !entriesOf(kBREV_ANY_EVENT).empty() || !entriesOf(event).empty();
  }

  // Calls `run` with the actions of each entry whose filter accepts the event, in order.
  template <typename Run>
  void forEachAction(const EventView& event, Run run) const {
    if (event.id < 0 || event.id > kBREV_LAST_EVENT) return;
    for (int32_t id : {int32_t{kBREV_ANY_EVENT}, event.id})
      for (const Entry& entry : entriesOf(id))
        if (EventFilter_Accepts(entry.filter.get(), event))
          for (const ProfileAction& action : entry.actions) run(action);
  }

 private:
  struct Entry {
    std::shared_ptr<const EventFilter> filter;
    std::vector<ProfileAction> actions = {};
  };
  const std::vector<Entry>& entriesOf(int32_t event) const { return entries_[event + 1]; }
  void add(const AttributeList& entry);

  std::array<std::vector<Entry>, kBREV_LAST_EVENT + 2> entries_;
  bool isEmpty_ = true;
  bool hasTreeActions_ = false;
  bool sendsToAgent_ = false;
};

inline bool isTreeAction(const ProfileAction& action) {
  return keywordOf(action.kind).role != ActionRole::kNoObject;
}

}  // namespace svclayer
