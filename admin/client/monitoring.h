// Questions about the monitor of a running service, for remote handles. The answers are stored in
// the caller's tree, which must already have the node that is asked about: ask from the root down,
// in one list or in several. An answer replaces the nodes below its own.
#pragma once

#include "admin/client/administration.h"
#include "svclayer/events/object_tree.h"

namespace admin {

using svclayer::protocol::MonitorVerb;
using BRADMCLT_MonitorList = RequestList<odbc::middleware::CCMonitorRecord>;

BRADMCLT_Result BRADMCLT_Monitor_Execute(BRADMCLT_Admin& admin, BRADMCLT_MonitorList& list);

// Without a list, a path that the tree lacks is NoSuchNode and nothing is sent.
BRADMCLT_Result BRADMCLT_Monitor_DoSubVerb(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                           TREE_Handle* tree, MonitorVerb subVerb,
                                           std::string path);

// A node with its children, or with `subtree` with everything below it.
BRADMCLT_Result BRADMCLT_Monitor_QueryRoot(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                           TREE_Handle* tree, bool subtree);
BRADMCLT_Result BRADMCLT_Monitor_QueryServices(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                               TREE_Handle* tree, bool subtree);
BRADMCLT_Result BRADMCLT_Monitor_QueryService(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                              TREE_Handle* tree, const ServiceNames& service,
                                              bool subtree);
BRADMCLT_Result BRADMCLT_Monitor_QuerySessions(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                               TREE_Handle* tree, const ServiceNames& service,
                                               bool subtree);
BRADMCLT_Result BRADMCLT_Monitor_QuerySession(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                              TREE_Handle* tree, const ServiceNames& service,
                                              int32_t session, bool subtree);
BRADMCLT_Result BRADMCLT_Monitor_QueryChildren(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                               TREE_Handle* tree, const TREE_Node* node,
                                               bool subtree);
// A node alone. It is deleted from the tree if the service no longer has it.
BRADMCLT_Result BRADMCLT_Monitor_QueryObject(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                             TREE_Handle* tree, const TREE_Node* node);
BRADMCLT_Result BRADMCLT_Monitor_QueryObject(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                             TREE_Handle* tree, std::string path);

// The places of a monitor tree; null when a step is missing.
TREE_Node* BRADMCLT_Tree_GetRoot(TREE_Handle* tree);
TREE_Node* BRADMCLT_Tree_FindService(TREE_Handle* tree, const ServiceNames& service);
TREE_Node* BRADMCLT_Tree_FindServiceChild(TREE_Handle* tree, const ServiceNames& service,
                                          std::string_view child);
TREE_Node* BRADMCLT_Tree_FindSessions(TREE_Handle* tree, const ServiceNames& service);
TREE_Node* BRADMCLT_Tree_FindSession(TREE_Handle* tree, const ServiceNames& service,
                                     int32_t session);
TREE_Node* BRADMCLT_Tree_FindSessionChild(TREE_Handle* tree, const ServiceNames& service,
                                          int32_t session, std::string_view child);
TREE_Node* BRADMCLT_Tree_FindStatements(TREE_Handle* tree, const ServiceNames& service,
                                        int32_t session);
TREE_Node* BRADMCLT_Tree_FindStatement(TREE_Handle* tree, const ServiceNames& service,
                                       int32_t session, int32_t statement);
TREE_Node* BRADMCLT_Tree_FindStatementChild(TREE_Handle* tree, const ServiceNames& service,
                                            int32_t session, int32_t statement,
                                            std::string_view child);
// One step; `parent` may be null.
TREE_Node* childOf(TREE_Handle* tree, const TREE_Node* parent, std::string_view name);

}  // namespace admin
