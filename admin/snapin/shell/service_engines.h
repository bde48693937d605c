// The engines for running services: one starts, stops and pings them and sends them events, the
// other keeps a copy of a service's monitor. A list for a service needs only its name.
#pragma once

#include "admin/client/monitoring.h"
#include "admin/snapin/shell/agent_connection.h"

namespace snapin {

// Each shows its own failure.
struct ManagementEngine {
  static bool startService(AdminHandle& manager, const AttributeList& service);
  static bool stopService(AdminHandle& manager, const AttributeList& service);
  static bool sendServiceEvent(AdminHandle& manager, const AttributeList& service, int32_t event,
                               const AttributeList& values);
  static bool sendSessionEvent(AdminHandle& manager, const AttributeList& service, int32_t session,
                               int32_t event, const AttributeList& values);
  // Whether it answers. A closed manager gives false, and no message. One whose session turns out
  // to be lost is closed, so that is said once.
  static bool pingService(AdminHandle& manager, const std::string& name);
  // True also for a service that hangs.
  static bool hasProcess(AdminHandle& manager, const std::string& name);
};

// To refresh a part of the tree: queue requests, executeRequests, read tree().
// Paths are dotted, from "root". With `preload` an answer has all that is below its node.
class MonitorEngine {
 public:
  // Shares the session, and starts with a tree that has only its root.
  void attach(const AgentConnection& connection);
  void close();
  void resetTree();
  // Makes a pending connect.
  bool isAvailable() { return tree_ && manager_.isOpen(); }
  // Null while closed. Its nodes last until the next executeRequests, resetTree, `attach` or
  // `close`.
  TREE_Handle* tree() const { return tree_.get(); }

  bool queueRoot(bool preload);
  bool queueServices(bool preload);
  bool queueService(const AttributeList& service, bool preload);
  // A node alone; it leaves the tree if the service no longer has it.
  bool queueSession(const std::string& path);
  // False for a path that the tree lacks.
  bool queueChildren(const std::string& path, bool preload);
  // Empties the list. It shows nothing: the reasons go to `diagnostics`. When the session is lost
  // the engine closes.
  bool executeRequests(Diagnostics* diagnostics = nullptr);
  // The number of the last failure, if that is one of the common library's module (TREE_Result).
  std::optional<int32_t> getLastErrorNumber() const { return lastError_; }

 private:
  template <typename Builder, typename... Arguments>
  bool queue(Builder builder, const Arguments&... arguments);

  AdminHandle manager_;
  svclayer::TreePointer tree_;
  admin::BRADMCLT_MonitorList requests_;
  std::optional<int32_t> lastError_;
};

}  // namespace snapin
