// A profile's class follows from its description, which is the name of its counter set.
#include "admin/management/profiles.h"

#include <algorithm>

#include "admin/management/services.h"
#include "svclayer/events/event.h"

namespace admin {
namespace {

using enum MAM_Error;
using enum ProfileClass;

AttributeList keysOf(int32_t number) { return AttributeList().add(kBREM_ATTRIB_PROFILEID, number); }

Entities allProfiles(const MAM_Handle& handle) {
  return MAM_Entity_Find(handle, kBREM_ENTITY_PROFILE, true);
}

// Only a file that was written by hand has more than one.
Entities profilesOf(const MAM_Handle& handle, const ServiceNames& service, ProfileClass kind) {
  Entities profiles = allProfiles(handle);
  std::erase_if(profiles, [&](const BRADM_Entity& profile) {
    return !isEnabledFor(profile, service.name) || !counterSetOf(profile, kind);
  });
  return profiles;
}

Entities existingProfilesOf(const MAM_Handle& handle, const ServiceNames& service,
                            ProfileClass kind) {
  MAM_Service_GetAttributes(handle, service);
  Entities profiles = profilesOf(handle, service, kind);
  if (profiles.empty())
    throw handle.failure(kind == kMonitoring ? kNoMonitorProfile : kNoTraceProfile, {service.name});
  return profiles;
}

void queueEntries(Exchange& exchange, const PROFGEN_Generator& generator, int32_t number) {
  exchange.add([&](BRADMCLT_Admin& admin, BRADMCLT_AdminList* list) {
    return PROFGEN_Profile_Write(generator, number, admin, *list);
  });
}

void create(MAM_Handle& handle, const ServiceNames& service, ProfileClass kind,
            const PROFGEN_CounterSet& set) {
  if (MAM_Profile_IsEnabledFor(handle, service, kind))
    throw handle.failure(kind == kMonitoring ? kMonitorProfileExists : kTraceProfileExists,
                         {service.name});
  const int32_t number = BRADMCLT_Entity_NextNumber(allProfiles(handle));
  PROFGEN_Generator generator;
  PROFGEN_CounterSet_Apply(generator, set);
  Exchange exchange(handle);
  queueEntries(exchange, generator, number);
  exchange.add(BRADMCLT_Admin_Entity_Add, kBREM_ENTITY_PROFILE,
               keysOf(number)
                   .add(kBREM_ATTRIB_PROFILEDESCRIPTION, set.name)
                   .add(kBREM_ATTRIB_PROFILEENABLELIST, service.name));
  exchange.commit();
}

void copyFilters(const MAM_Handle& handle, const MAM_Profile& profile, PROFGEN_Generator& target) {
  for (const PROFGEN_Entry& entry : profile.set.entries) {
    for (const int32_t level : {kServiceLevel, kAgentLevel}) {
      std::string filter;
      handle.check(PROFGEN_GetActionParam(profile.stored, entry.kindOrEvent, level, filter),
                   handle.admin());
      PROFGEN_SetActionParam(target, entry.kindOrEvent, level, filter);
    }
  }
}

}  // namespace

bool isEnabledFor(const BRADM_Entity& profile, const std::string& service) {
  return std::ranges::count(valuesOf(profile.attributes, kBREM_ATTRIB_PROFILEENABLELIST), service,
                            BREM_Attr_GetString) > 0;
}

const PROFGEN_CounterSet* counterSetOf(const BRADM_Entity& profile, ProfileClass kind) {
  return findCounterSet(
      kind == kMonitoring ? PROFGEN_MonitoringDescriptors() : PROFGEN_EventTraceDescriptors(),
      profile.attributes.text(kBREM_ATTRIB_PROFILEDESCRIPTION));
}

bool MAM_Profile_IsEnabledFor(const MAM_Handle& handle, const ServiceNames& service,
                              ProfileClass kind) {
  return !profilesOf(handle, service, kind).empty();
}

std::optional<std::string> filterForService(const std::string& service) {
  if (!isSafeServiceName(service)) return std::nullopt;
  return "${ServiceName} = \"" + service + '"';
}

std::string filterForService(const MAM_Handle& handle, const std::string& service) {
  requireSafeServiceName(handle, service);
  return *filterForService(service);
}

void MAM_MonitorProfile_Create(MAM_Handle& handle, const ServiceNames& service, bool performance) {
  create(handle, service, kMonitoring,
         CNTRPACK_GetMonitorTemplate(MAM_Service_GetAttributes(handle, service), performance));
}

void MAM_EventTraceProfile_Create(MAM_Handle& handle, const ServiceNames& service) {
  create(handle, service, kEventTracing,
         CNTRPACK_GetEventTraceTemplate(MAM_Service_GetAttributes(handle, service)));
}

void queueProfileDeletion(Exchange& exchange, int32_t number) {
  exchange.add(BRADMCLT_Admin_Entity_Delete, kBREM_ENTITY_PROFILE, keysOf(number))
      .add(BRADMCLT_Admin_Entity_DeleteAll, kBREM_ENTITY_PROFILEENTRY, keysOf(number));
}

void MAM_Profile_Delete(MAM_Handle& handle, const ServiceNames& service, ProfileClass kind) {
  const Entities profiles = existingProfilesOf(handle, service, kind);
  Exchange exchange(handle);
  queueProfileDeletion(exchange, profiles.front().attributes.integer(kBREM_ATTRIB_PROFILEID));
  exchange.commit();
}

MAM_Profile MAM_Profile_Get(const MAM_Handle& handle, const ServiceNames& service,
                            ProfileClass kind) {
  const BRADM_Entity entity = existingProfilesOf(handle, service, kind).back();
  MAM_Profile profile{entity.attributes.integer(kBREM_ATTRIB_PROFILEID)};
  const Entities entries =
      MAM_Entity_Find(handle, kBREM_ENTITY_PROFILEENTRY, true, keysOf(profile.number));
  handle.check(PROFGEN_Profile_Load(profile.stored, profile.number, entries), handle.admin());
  profile.set = PROFGEN_CounterSet_FromProfile(profile.stored, *counterSetOf(entity, kind));
  return profile;
}

void MAM_Profile_Edit(MAM_Handle& handle, const ServiceNames& service, ProfileClass kind,
                      const MAM_Profile& profile) {
  const AttributeList attributes = MAM_Service_GetAttributes(handle, service);
  PROFGEN_Generator generator;
  PROFGEN_CounterSet_Apply(generator, profile.set);
  if (kind == kEventTracing) copyFilters(handle, profile, generator);
  // The agent gets the events of many services, and runs these actions for this one.
  if (kind == kEventTracing && isWatchedByAgent(attributes))
    PROFGEN_SetActionParam(generator, kBREV_ANY_EVENT, kAgentLevel,
                           filterForService(handle, service.name));
  Exchange exchange(handle);
  queueEntries(exchange, generator, profile.number);
  exchange.commit();
}

}  // namespace admin
