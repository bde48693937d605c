// Thin layers over the administration client's requests.
#include "admin/snapin/shell/service_engines.h"

#include "admin/client/service_control.h"
#include "admin/snapin/shell/diagnostics.h"
#include "admin/snapin/shell/environment.h"
#include "svclayer/runtime/modules.h"
#include "widgets/waiting.h"

namespace snapin {

using namespace admin;

namespace {

ServiceNames namesOf(const AttributeList& service) {
  return {service.text(kBREM_ATTRIB_BREMSERVICE_NAME)};
}

// A service may take seconds to start, to stop, or not to answer.
template <typename Builder, typename... Arguments>
bool manage(AdminHandle& manager, Builder builder, const ServiceNames& service,
            Arguments&&... arguments) {
  if (service.name.empty()) return false;
  BRADMCLT_Admin& handle = manager.getHandle();
  BRADMCLT_Result result;
  runInBackground([&] { result = builder(handle, nullptr, service, arguments...); });
  Diagnostics diagnostics;
  if (manager.check(result, diagnostics)) return true;
  diagnostics.doModal();
  return false;
}

}  // namespace

bool ManagementEngine::startService(AdminHandle& manager, const AttributeList& service) {
  return manage(manager, BRADMCLT_Manag_ServiceStart, namesOf(service));
}

bool ManagementEngine::stopService(AdminHandle& manager, const AttributeList& service) {
  return manage(manager, BRADMCLT_Manag_ServiceStop, namesOf(service));
}

bool ManagementEngine::sendServiceEvent(AdminHandle& manager, const AttributeList& service,
                                        int32_t event, const AttributeList& values) {
  return manage(manager, BRADMCLT_Manag_SendEvent, namesOf(service), event, values);
}

bool ManagementEngine::sendSessionEvent(AdminHandle& manager, const AttributeList& service,
                                        int32_t session, int32_t event,
                                        const AttributeList& values) {
  return manage(manager, BRADMCLT_Manag_SessionEvent, namesOf(service), session, event, values);
}

bool ManagementEngine::pingService(AdminHandle& manager, const std::string& name) {
  bool answers = false;
  return manager.isOpen() && manage(manager, BRADMCLT_Manag_ServicePing, {name}, answers) &&
         answers;
}

bool ManagementEngine::hasProcess(AdminHandle& manager, const std::string& name) {
  bool runs = false;
  return manager.isOpen() && manage(manager, BRADMCLT_Manag_IsServiceActive, {name}, runs) && runs;
}

// ---- The monitor ----

void MonitorEngine::attach(const AgentConnection& connection) {
  manager_.shareConnection(connection);
  resetTree();
}

void MonitorEngine::close() {
  manager_.close();
  requests_.clear();
  tree_.reset();
}

void MonitorEngine::resetTree() {
  requests_.clear();
  tree_ = svclayer::makeTree();
}

template <typename Builder, typename... Arguments>
bool MonitorEngine::queue(Builder builder, const Arguments&... arguments) {
  return isAvailable() && builder(manager_.getHandle(), &requests_, tree_.get(), arguments...) ==
                              BRADMCLT_Result::Success;
}

bool MonitorEngine::queueRoot(bool preload) { return queue(BRADMCLT_Monitor_QueryRoot, preload); }

bool MonitorEngine::queueServices(bool preload) {
  return queue(BRADMCLT_Monitor_QueryServices, preload);
}

bool MonitorEngine::queueService(const AttributeList& service, bool preload) {
  const ServiceNames names = namesOf(service);
  return !names.name.empty() && queue(BRADMCLT_Monitor_QueryService, names, preload);
}

bool MonitorEngine::queueSession(const std::string& path) {
  return queue([&](BRADMCLT_Admin& handle, BRADMCLT_MonitorList* list, TREE_Handle* tree) {
    return BRADMCLT_Monitor_QueryObject(handle, list, tree, path);
  });
}

bool MonitorEngine::queueChildren(const std::string& path, bool preload) {
  TREE_Node* node = nullptr;
  return tree_ && TREE_Node_FindByPath(tree_.get(), path, &node) == kTREE_OK &&
         queue(BRADMCLT_Monitor_QueryChildren, node, preload);
}

bool MonitorEngine::executeRequests(Diagnostics* diagnostics) {
  const widgets::WaitCursor waiting;
  lastError_.reset();
  BRADMCLT_Admin& handle = manager_.getHandle();
  BRADMCLT_Result result;
  runInBackground([&] { result = BRADMCLT_Monitor_Execute(handle, requests_); });
  requests_.clear();
  if (result == BRADMCLT_Result::Success) return true;
  if (diagnostics) diagnostics->check(result, handle);
  const std::optional<ErrorRecord> error = manager_.connection().getLastServerError();
  if (error && error->module == svclayer::kCommonLibraryModule) lastError_ = error->number;
  if (manager_.connection().isBroken()) close();
  return false;
}

}  // namespace snapin
