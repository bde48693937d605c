// The processes of services: starting and stopping them, and looking into them while they run.
// Starting and stopping go through the active configuration, so for a file they act on this
// machine. All else needs the service's own link (activation.h), and so a manager.
#pragma once

#include "admin/client/monitoring.h"
#include "admin/management/handle.h"

namespace admin {

// Whether the service answers, and whether it has a process at all.
bool MAM_Service_IsActive(const MAM_Handle& handle, const ServiceNames& service);
bool MAM_Service_HasProcess(const MAM_Handle& handle, const ServiceNames& service);
// Throws if it has one. Nobody could stop that once the service is deleted.
void requireNoProcess(const MAM_Handle& handle, const ServiceNames& service);

// Waits up to eight seconds for the service to answer.
void MAM_Service_Start(MAM_Handle& handle, const ServiceNames& service);
// Waits up to two seconds for its process to go. Stopping the manager closes the configuration.
void MAM_Service_Stop(MAM_Handle& handle, const ServiceNames& service);

// These last until the service or the session ends.
void MAM_ActiveService_SetLogLevel(MAM_Handle& handle, const ServiceNames& service, int32_t level);
void MAM_Session_SetLogLevel(MAM_Handle& handle, const ServiceNames& service, int32_t session,
                             int32_t level);
void MAM_Session_Stop(MAM_Handle& handle, const ServiceNames& service, int32_t session);

// Fill the caller's tree with the whole monitor, or with all about the service or the session,
// whose node they return.
void MAM_Monitor_List(const MAM_Handle& handle, const ServiceNames& service, TREE_Handle* tree);
TREE_Node& MAM_ActiveService_GetInfo(const MAM_Handle& handle, const ServiceNames& service,
                                     TREE_Handle* tree);
TREE_Node& MAM_Session_GetInfo(const MAM_Handle& handle, const ServiceNames& service,
                               int32_t session, TREE_Handle* tree);

}  // namespace admin
