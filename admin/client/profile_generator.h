// Turns a counter set into the entries of a profile, and reads stored entries back into a counter
// set. A generator is a plain value that holds actions: fill it from a set or from a profile, give
// it filters, then write it or ask it.
//
// A profile has one entry for each event and level that has actions. Within an entry, objects are
// created first, parents before children, and destroyed last, children before parents.
#pragma once

#include "admin/client/administration.h"
#include "admin/client/counter_sets.h"

namespace admin {

struct PROFGEN_Generator {
  struct Action {
    int32_t event;
    int32_t level;
    std::string text;
    std::string filter;  // empty when there is none
    ProfileAction parsed;
    // Of its object, if it has one.
    std::string parentPath = {};
    std::string name = {};
  };
  std::vector<Action> actions;
};

void PROFGEN_Clear(PROFGEN_Generator& generator);
// Adds the actions of the enabled entries. An object that the generator has already stays as it is.
void PROFGEN_CounterSet_Apply(PROFGEN_Generator& generator, const PROFGEN_CounterSet& set);
// Adds the actions of a profile's entries, or with a negative number those of all. An action that
// doesn't parse is left out; one that is no text is Unexpected.
BRADMCLT_Result PROFGEN_Profile_Load(PROFGEN_Generator& generator, int32_t profile,
                                     const Entities& entries);

// A copy of the template in which those entries are enabled that have all their actions here.
PROFGEN_CounterSet PROFGEN_CounterSet_FromProfile(const PROFGEN_Generator& generator,
                                                  const PROFGEN_CounterSet& set);
// Queues the requests that replace all entries of the profile.
BRADMCLT_Result PROFGEN_Profile_Write(const PROFGEN_Generator& generator, int32_t profile,
                                      BRADMCLT_Admin& admin, BRADMCLT_AdminList& list);

// The filter of the actions of one event and level; empty when they have none. Setting it for
// kBREV_ANY_EVENT sets it for each numbered event. A generator that holds objects of the monitor
// answers NotImplemented.
BRADMCLT_Result PROFGEN_GetActionParam(const PROFGEN_Generator& generator, int32_t event,
                                       int32_t level, std::string& filter);
BRADMCLT_Result PROFGEN_SetActionParam(PROFGEN_Generator& generator, int32_t event, int32_t level,
                                       const std::string& filter);

}  // namespace admin
