// The four verbs that carry batches of administration requests over a connection, and as much of
// the administration client as it takes to ask a connected service about itself. Each record holds
// a request and receives its answer. `replyWord` (may be null) is the service's word on the batch.
#pragma once

#include "odbc/client/middleware/client.h"
#include "svclayer/config/administration.h"
#include "svclayer/events/event_log.h"
#include "svclayer/events/object_tree.h"

namespace odbc::middleware {

using CCAdminRecord = BRADM_AdminRecord;
Status CQAdmin(Handle connection, std::span<CCAdminRecord> records, uint32_t* replyWord);

struct CCManagementRecord {
  int32_t action;
  std::string serviceName = {};
  std::string secondName = {};
  BRADM_NamedEntity event = {};

  int32_t resultCode = 0;
  bool isSuccess = false;
};
Status CQManagement(Handle connection, std::span<CCManagementRecord> records, uint32_t* replyWord);

struct CCMonitorRecord {
  MonitorVerb subVerb;
  std::string path;  // of a node that the tree has, as in "root.Services"
  // The answer is stored in that node. But for ObjectGet it replaces all that was below it, and a
  // node that ObjectGet or ObjectGetAll no longer finds is deleted.
  TREE_Handle* tree;

  int32_t resultCode = 0;
};
Status CQMonitor(Handle connection, std::span<CCMonitorRecord> records, uint32_t* replyWord);

using CCEventLogRecord = BREVLOG_Record;
Status CQQueryEventLog(Handle connection, uint8_t option, std::string_view serviceName,
                       std::span<CCEventLogRecord> records, uint32_t* replyWord);

// ---- What the driver needs of the administration client; admin/client has the rest ----

using BRADMCLT_Result = AdminResult;

// Owns nothing, so it needs no destruction; nor does a list.
struct BRADMCLT_Admin {
  Handle connection = 0;
};
using BRADMCLT_AdminList = std::vector<CCAdminRecord>;

// Binds the handle to a connection and checks that both sides speak of the same data model.
BRADMCLT_Result BRADMCLT_Admin_CreateRemote(BRADMCLT_Admin& admin, Handle connection);
BRADMCLT_Result BRADMCLT_Admin_GetVersion(const BRADMCLT_Admin& admin, int32_t& version);
BRADMCLT_Result BRADMCLT_Admin_CheckVersion(const BRADMCLT_Admin& admin);
inline Handle BRADMCLT_Admin_GetSession(const BRADMCLT_Admin& admin) { return admin.connection; }
// Copies `keys` and `values`, which may be null.
BRADMCLT_Result BRADMCLT_AdminList_Add(BRADMCLT_AdminList& list, AdminVerb subVerb,
                                       int32_t entityType, const BREM_AttrList* keys,
                                       const BREM_AttrList* values);
// Sends the whole list in one request.
BRADMCLT_Result BRADMCLT_Admin_Execute(const BRADMCLT_Admin& admin, BRADMCLT_AdminList& list);

}  // namespace odbc::middleware
