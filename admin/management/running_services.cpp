// A monitor is read from its root down, since an answer needs its node in the tree.
#include "admin/management/running_services.h"

#include <thread>

#include "admin/client/service_control.h"
#include "admin/management/activation.h"
#include "admin/management/profiles.h"
#include "admin/management/services.h"

namespace admin {
namespace {

using namespace std::chrono_literals;
using enum MAM_Error;

constexpr auto kLongestStart = 8s, kLongestStop = 2s;

template <typename Question>
bool askAbout(const MAM_Handle& handle, const ServiceNames& service, Question question) {
  BRADMCLT_Admin& admin = handle.admin();
  try {
    bool answer = false;
    ask(handle, admin, question, service, answer);
    return answer;
  } catch (const Failure& cause) {
    throw cause.causing(handle.failure(kActivityUnknown, {service.name}));
  }
}

// Whether `isThere` came true in time. A question that fails counts as `ifUnknown`.
template <typename Question>
bool waitFor(std::chrono::seconds limit, bool ifUnknown, Question isThere) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  for (; std::chrono::steady_clock::now() < deadline; std::this_thread::sleep_for(20ms)) {
    try {
      if (isThere()) return true;
    } catch (const Failure&) {
      if (ifUnknown) return true;
    }
  }
  return false;
}

BRADMCLT_Admin& linkOf(const MAM_Handle& handle, const ServiceNames& service) {
  MAM_Service_GetAttributes(handle, service);
  return MAM_ServiceConnection_Find(handle, service.name, kNotMonitored).admin;
}

// Reads the service's node with its children, or with all below it, and gives its link.
BRADMCLT_Admin& readService(const MAM_Handle& handle, const ServiceNames& service,
                            TREE_Handle* tree, bool subtree) {
  BRADMCLT_Admin& admin = linkOf(handle, service);
  if (!MAM_Profile_IsEnabledFor(handle, service, ProfileClass::kMonitoring))
    throw handle.failure(kNotMonitored, {service.name});
  try {
    ask(handle, admin, BRADMCLT_Monitor_QueryRoot, tree, false);
    ask(handle, admin, BRADMCLT_Monitor_QueryServices, tree, false);
    ask(handle, admin, BRADMCLT_Monitor_QueryService, tree, service, subtree);
    if (!BRADMCLT_Tree_FindService(tree, service)) handle.check(BRADMCLT_Result::NoSuchNode, admin);
  } catch (const Failure& cause) {
    throw cause.causing(handle.failure(kNotMonitored, {service.name}));
  }
  return admin;
}

AttributeList logLevel(int32_t level) {
  return AttributeList().add(kBREM_ATTRIB_BREMSERVICE_LOGGING, level);
}

}  // namespace

bool MAM_Service_IsActive(const MAM_Handle& handle, const ServiceNames& service) {
  return askAbout(handle, service, BRADMCLT_Manag_ServicePing);
}

bool MAM_Service_HasProcess(const MAM_Handle& handle, const ServiceNames& service) {
  return askAbout(handle, service, BRADMCLT_Manag_IsServiceActive);
}

void requireNoProcess(const MAM_Handle& handle, const ServiceNames& service) {
  if (MAM_Service_HasProcess(handle, service))
    throw handle.failure(kDeletingActiveService, {service.name});
}

void MAM_Service_Start(MAM_Handle& handle, const ServiceNames& service) {
  requireOwnServices(handle);
  const AttributeList attributes = MAM_Service_GetAttributes(handle, service);
  if (MAM_Service_IsActive(handle, service)) throw handle.failure(kRunning, {service.name});
  try {
    ask(handle, handle.admin(), BRADMCLT_Manag_ServiceStart, service);
  } catch (const Failure& cause) {
    const ErrorRecord& last = cause.records.back();
    if (last.module != svclayer::kServerAdministratorModule ||
        BRADMCLT_Result{last.number} != BRADMCLT_Result::CannotStartService)
      throw;
    throw cause.causing(handle.failure(kDidNotStart, {service.name}));
  }
  if (!waitFor(kLongestStart, false, [&] { return MAM_Service_IsActive(handle, service); }))
    throw handle.failure(kDidNotStart, {service.name});
  if (MAM_GetMode(handle) == MAM_Mode::kOffline) return;
  MAM_ServiceConnection_Remove(handle, service.name);  // that of a process which has died
  try {
    MAM_ServiceConnection_Open(handle, attributes,
                               MAM_Entity_Find(handle, kBREM_ENTITY_PROFILE, true));
  } catch (const Failure& cause) {
    throw cause.causing(handle.failure(kCannotLoad));
  }
}

void MAM_Service_Stop(MAM_Handle& handle, const ServiceNames& service) {
  requireOwnServices(handle);
  MAM_Service_GetAttributes(handle, service);
  // One that hangs is running too, and the request fails with that reason.
  if (!MAM_Service_HasProcess(handle, service)) throw handle.failure(kNotRunning, {service.name});
  MAM_ServiceConnection_Remove(handle, service.name);
  ask(handle, handle.admin(), BRADMCLT_Manag_ServiceStop, service);
  // A manager that stops itself shows that by no longer answering.
  waitFor(kLongestStop, true, [&] { return !MAM_Service_HasProcess(handle, service); });
  if (service.name == handle.active().endpointService) MAM_Close(handle);
}

void MAM_ActiveService_SetLogLevel(MAM_Handle& handle, const ServiceNames& service, int32_t level) {
  ask(handle, linkOf(handle, service), BRADMCLT_Manag_SendEvent, service, kBREV_SET_SERVICE_LOGGING,
      logLevel(level));
}

void MAM_Session_SetLogLevel(MAM_Handle& handle, const ServiceNames& service, int32_t session,
                             int32_t level) {
  ask(handle, linkOf(handle, service), BRADMCLT_Manag_SessionEvent, service, session,
      kBREV_SET_SESSION_LOGGING, logLevel(level));
}

void MAM_Session_Stop(MAM_Handle& handle, const ServiceNames& service, int32_t session) {
  MAM_Session_GetInfo(handle, service, session, svclayer::makeTree().get());
  ask(handle, linkOf(handle, service), BRADMCLT_Manag_SessionStop, service, session);
}

void MAM_Monitor_List(const MAM_Handle& handle, const ServiceNames& service, TREE_Handle* tree) {
  ask(handle, linkOf(handle, service), BRADMCLT_Monitor_QueryRoot, tree, true);
}

TREE_Node& MAM_ActiveService_GetInfo(const MAM_Handle& handle, const ServiceNames& service,
                                     TREE_Handle* tree) {
  readService(handle, service, tree, true);
  return *BRADMCLT_Tree_FindService(tree, service);
}

TREE_Node& MAM_Session_GetInfo(const MAM_Handle& handle, const ServiceNames& service,
                               int32_t session, TREE_Handle* tree) {
  BRADMCLT_Admin& admin = readService(handle, service, tree, false);
  if (!BRADMCLT_Tree_FindSessions(tree, service))
    throw handle.failure(kNoSessionsNode, {service.name});
  ask(handle, admin, BRADMCLT_Monitor_QuerySessions, tree, service, false);
  TREE_Node* node = BRADMCLT_Tree_FindSession(tree, service, session);
  if (!node) throw handle.failure(kNoSession, {std::to_string(session)});
  ask(handle, admin, BRADMCLT_Monitor_QuerySession, tree, service, session, true);
  return *node;
}

}  // namespace admin
