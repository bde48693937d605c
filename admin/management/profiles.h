// A service can have one profile of each class: one that says what its monitor keeps, and one that
// says which events it traces. A running service goes on with the profiles that it started with.
#pragma once

#include "admin/client/profile_generator.h"
#include "admin/management/handle.h"

namespace admin {

enum class ProfileClass { kMonitoring, kEventTracing };

// With `performance`, the service's own counters also go into the shared monitor.
void MAM_MonitorProfile_Create(MAM_Handle& handle, const ServiceNames& service, bool performance);
void MAM_EventTraceProfile_Create(MAM_Handle& handle, const ServiceNames& service);
void MAM_Profile_Delete(MAM_Handle& handle, const ServiceNames& service, ProfileClass kind);

struct MAM_Profile {
  int32_t number;
  PROFGEN_Generator stored;  // its actions, with their filters
  PROFGEN_CounterSet set;    // which of its entries it has
};
MAM_Profile MAM_Profile_Get(const MAM_Handle& handle, const ServiceNames& service,
                            ProfileClass kind);
// Rewrites the profile from its set. An event that stays enabled keeps the filter of `stored`.
void MAM_Profile_Edit(MAM_Handle& handle, const ServiceNames& service, ProfileClass kind,
                      const MAM_Profile& profile);

// Whether the service has a profile of that class.
bool MAM_Profile_IsEnabledFor(const MAM_Handle& handle, const ServiceNames& service,
                              ProfileClass kind);
// Whether the profile names the service.
bool isEnabledFor(const BRADM_Entity& profile, const std::string& service);
// The set that the profile was made from; null when that is none of the class.
const PROFGEN_CounterSet* counterSetOf(const BRADM_Entity& profile, ProfileClass kind);
void queueProfileDeletion(Exchange& exchange, int32_t number);

// The filter that accepts the events of one service. For a name that would change its meaning, the
// first gives nothing and the second throws.
std::optional<std::string> filterForService(const std::string& service);
std::string filterForService(const MAM_Handle& handle, const std::string& service);

}  // namespace admin
