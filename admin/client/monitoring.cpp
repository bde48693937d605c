// The paths of the monitor: root.Services.<service>.Sessions.<number>.Statements.<number>.
#include "admin/client/monitoring.h"

namespace admin {

using odbc::middleware::CCMonitorRecord;
using Result = BRADMCLT_Result;

namespace {

constexpr char kServices[] = "Services", kSessions[] = "Sessions", kStatements[] = "Statements";

std::string pathOfServices() { return std::string("root.") + kServices; }
std::string pathOf(const ServiceNames& service) { return pathOfServices() + '.' + service.name; }
std::string pathOfSessions(const ServiceNames& service) {
  return pathOf(service) + '.' + kSessions;
}

Result queryList(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list, TREE_Handle* tree,
                 std::string path, bool subtree) {
  return BRADMCLT_Monitor_DoSubVerb(admin, list, tree,
                                    subtree ? MonitorVerb::ObjectListAll : MonitorVerb::ObjectList,
                                    std::move(path));
}

}  // namespace

Result BRADMCLT_Monitor_Execute(BRADMCLT_Admin& admin, BRADMCLT_MonitorList& list) {
  if (admin.kind != BRADMCLT_Admin::Kind::kRemote)
    return admin.expect(BRADMCLT_Admin::Kind::kRemote);
  const Result result = list.run([&](auto records) {
    return sendRecords(records, Result::MonitorFailed,
                       [&] { return CQMonitor(admin.connection, records, nullptr); });
  });
  // The middleware gives a record the tree's own code when an answer finds no place there.
  return result == Result{kTREE_NOT_FOUND} ? Result::NoSuchNode : result;
}

Result BRADMCLT_Monitor_DoSubVerb(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                  TREE_Handle* tree, MonitorVerb subVerb, std::string path) {
  if (TREE_Node * node; !list && TREE_Node_FindByPath(tree, path, &node) != kTREE_OK)
    return Result::NoSuchNode;
  return queueOrRun(admin, list, BRADMCLT_Monitor_Execute,
                    CCMonitorRecord{subVerb, std::move(path), tree});
}

Result BRADMCLT_Monitor_QueryRoot(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                  TREE_Handle* tree, bool subtree) {
  return queryList(admin, list, tree, "root", subtree);
}

Result BRADMCLT_Monitor_QueryServices(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                      TREE_Handle* tree, bool subtree) {
  return queryList(admin, list, tree, pathOfServices(), subtree);
}

Result BRADMCLT_Monitor_QueryService(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                     TREE_Handle* tree, const ServiceNames& service, bool subtree) {
  return queryList(admin, list, tree, pathOf(service), subtree);
}

Result BRADMCLT_Monitor_QuerySessions(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                      TREE_Handle* tree, const ServiceNames& service,
                                      bool subtree) {
  return queryList(admin, list, tree, pathOfSessions(service), subtree);
}

Result BRADMCLT_Monitor_QuerySession(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                     TREE_Handle* tree, const ServiceNames& service,
                                     int32_t session, bool subtree) {
  return queryList(admin, list, tree, pathOfSessions(service) + '.' + std::to_string(session),
                   subtree);
}

Result BRADMCLT_Monitor_QueryChildren(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                      TREE_Handle* tree, const TREE_Node* node, bool subtree) {
  std::string path;
  if (TREE_Node_GetPath(node, &path) != kTREE_OK) return Result::NoSuchNode;
  return queryList(admin, list, tree, std::move(path), subtree);
}

Result BRADMCLT_Monitor_QueryObject(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                    TREE_Handle* tree, const TREE_Node* node) {
  std::string path;
  if (TREE_Node_GetPath(node, &path) != kTREE_OK) return Result::NoSuchNode;
  return BRADMCLT_Monitor_QueryObject(admin, list, tree, std::move(path));
}

Result BRADMCLT_Monitor_QueryObject(BRADMCLT_Admin& admin, BRADMCLT_MonitorList* list,
                                    TREE_Handle* tree, std::string path) {
  return BRADMCLT_Monitor_DoSubVerb(admin, list, tree, MonitorVerb::ObjectGetAll, std::move(path));
}

TREE_Node* childOf(TREE_Handle* tree, const TREE_Node* parent, std::string_view name) {
  TREE_Node* child = nullptr;
  if (parent) TREE_Node_FindChild(tree, parent, name, &child);
  return child;
}

TREE_Node* BRADMCLT_Tree_GetRoot(TREE_Handle* tree) {
  TREE_Node* root;
  TREE_GetRoot(tree, &root);
  return root;
}

TREE_Node* BRADMCLT_Tree_FindService(TREE_Handle* tree, const ServiceNames& service) {
  return childOf(tree, childOf(tree, BRADMCLT_Tree_GetRoot(tree), kServices), service.name);
}

TREE_Node* BRADMCLT_Tree_FindServiceChild(TREE_Handle* tree, const ServiceNames& service,
                                          std::string_view child) {
  return childOf(tree, BRADMCLT_Tree_FindService(tree, service), child);
}

TREE_Node* BRADMCLT_Tree_FindSessions(TREE_Handle* tree, const ServiceNames& service) {
  return BRADMCLT_Tree_FindServiceChild(tree, service, kSessions);
}

TREE_Node* BRADMCLT_Tree_FindSession(TREE_Handle* tree, const ServiceNames& service,
                                     int32_t session) {
  return childOf(tree, BRADMCLT_Tree_FindSessions(tree, service), std::to_string(session));
}

TREE_Node* BRADMCLT_Tree_FindSessionChild(TREE_Handle* tree, const ServiceNames& service,
                                          int32_t session, std::string_view child) {
  return childOf(tree, BRADMCLT_Tree_FindSession(tree, service, session), child);
}

TREE_Node* BRADMCLT_Tree_FindStatements(TREE_Handle* tree, const ServiceNames& service,
                                        int32_t session) {
  return BRADMCLT_Tree_FindSessionChild(tree, service, session, kStatements);
}

TREE_Node* BRADMCLT_Tree_FindStatement(TREE_Handle* tree, const ServiceNames& service,
                                       int32_t session, int32_t statement) {
  return childOf(tree, BRADMCLT_Tree_FindStatements(tree, service, session),
                 std::to_string(statement));
}

TREE_Node* BRADMCLT_Tree_FindStatementChild(TREE_Handle* tree, const ServiceNames& service,
                                            int32_t session, int32_t statement,
                                            std::string_view child) {
  return childOf(tree, BRADMCLT_Tree_FindStatement(tree, service, session, statement), child);
}

}  // namespace admin
