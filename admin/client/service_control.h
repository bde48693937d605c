// Requests to running services: each is a management event. A remote handle has its manager deliver
// it; a local one does that itself, on this machine.
#pragma once

#include "admin/client/administration.h"
#include "svclayer/events/event.h"

namespace admin {

using svclayer::protocol::ManagementVerb;
using BRADMCLT_ManagList = RequestList<odbc::middleware::CCManagementRecord>;

BRADMCLT_Result BRADMCLT_Manag_Execute(BRADMCLT_Admin& admin, BRADMCLT_ManagList& list);

// Whether the service answers, and whether it has a process. "No" is an answer, not a failure.
BRADMCLT_Result BRADMCLT_Manag_ServicePing(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                           const ServiceNames& service, bool& answer);
BRADMCLT_Result BRADMCLT_Manag_IsServiceActive(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                               const ServiceNames& service, bool& answer);

// The service starts on the file as it was last saved.
BRADMCLT_Result BRADMCLT_Manag_ServiceStart(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                            const ServiceNames& service);
BRADMCLT_Result BRADMCLT_Manag_ServiceStop(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                           const ServiceNames& service);
BRADMCLT_Result BRADMCLT_Manag_SessionStop(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                           const ServiceNames& service, int32_t session);

// Any event, for a service or for one of its sessions.
BRADMCLT_Result BRADMCLT_Manag_SendEvent(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                         const ServiceNames& service, int32_t event,
                                         const AttributeList& attributes = {});
BRADMCLT_Result BRADMCLT_Manag_SessionEvent(BRADMCLT_Admin& admin, BRADMCLT_ManagList* list,
                                            const ServiceNames& service, int32_t session,
                                            int32_t event, const AttributeList& attributes = {});

}  // namespace admin
