// Compiles the filters and parses the actions of a service's profile entries.
#include "svclayer/events/profile.h"

#include <algorithm>

namespace svclayer {
namespace {

bool lists(const BRADM_Entity& profile, const std::string& service) {
  for (const BREM_Attr* value : profile.attributes)
    if (value->id == kBREM_ATTRIB_PROFILEENABLELIST && BREM_Attr_GetString(value) == service)
      return true;
  return false;
}

// As "sql (last)" of the monitor does.
bool showsStatement(const ProfileAction& action) {
  return action.kind == ActionKind::SetAttribute && action.parameters.size() > 1 &&
         action.parameters[1].isVariable &&
         action.parameters[1].integer == kBREM_EVATTRIB_STATEMENT;
}

}  // namespace

Profile::Profile(const BREMDM_Handle& model, const std::string& service, Destination destination,
                 const FaultReporter& report) {
  for (const BRADM_Entity* profile : findEntities(model, kBREM_ENTITY_PROFILE)) {
    if (!lists(*profile, service)) continue;
    const int32_t number = profile->attributes.integer(kBREM_ATTRIB_PROFILEID);
    AttributeList wanted;
    wanted.add(kBREM_ATTRIB_PROFILEID, number)
        .add(kBREM_ATTRIB_PROFILEENTRYDESTINATION, destination);
    for (const BRADM_Entity* entry : findEntities(model, kBREM_ENTITY_PROFILEENTRY, wanted.get())) {
      try {
        add(entry->attributes);
      } catch (const std::invalid_argument& fault) {
        report("The entry of profile " + std::to_string(number) + " for event " +
               std::to_string(entry->attributes.integer(kBREM_ATTRIB_PROFILEENTRYEVENTID)) +
               " is skipped: " + fault.what());
      }
    }
  }
}

void Profile::add(const AttributeList& attributes) {
  const int32_t event = attributes.integer(kBREM_ATTRIB_PROFILEENTRYEVENTID);
  if (event < kBREV_ANY_EVENT || event > kBREV_LAST_EVENT)
    throw std::invalid_argument("there is no such event");
  const std::string filter = attributes.text(kBREM_ATTRIB_PROFILEENTRYFILTER);
  Entry entry;
  try {
    entry.filter = compileFilter(filter.c_str());
  } catch (const AdminError&) {
    throw std::invalid_argument("its filter is faulty: " + filter);
  }
  for (const BREM_Attr* value : attributes) {
    const char* text = BREM_Attr_GetString(value);
    if (value->id == kBREM_ATTRIB_PROFILEEVENTACTION &&
        ProfileAction_Parse(text, true, &entry.actions.emplace_back(), nullptr) != kOk)
      throw std::invalid_argument(std::string("an action is faulty: ") + text);
  }
  if (entry.actions.empty()) return;

  isEmpty_ = false;
  hasTreeActions_ |= std::ranges::any_of(entry.actions, isTreeAction);
  sendsToAgent_ |= std::ranges::count(entry.actions, ActionKind::SendToAgent, &ProfileAction::kind);
  // Profiles show a statement's text once it has run. An administrator needs it before.
  if (event == kBREV_STATEMENT_EXECUTED) {
    Entry before{entry.filter};
    std::ranges::copy_if(entry.actions, std::back_inserter(before.actions), showsStatement);
    if (!before.actions.empty())
      entries_[kBREV_STATEMENT_PREPARED + 1].push_back(std::move(before));
  }
  entries_[event + 1].push_back(std::move(entry));  // kBREV_ANY_EVENT is -1
}

}  // namespace svclayer
