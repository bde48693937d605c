// A service as a process: whether it runs, the session through which it is watched, and the copy of
// its monitor. Its node, the nodes below that and their pages share it.
//
// A thread-pooled service answers for itself, on a session of our own that is opened at first use.
// One with a process for each connection is watched by the agent. A session that is lost is opened
// again if the service still answers; if it doesn't, the user is told once.
#pragma once

#include "admin/snapin/nodes/logging_page.h"
#include "admin/snapin/shell/service_engines.h"

namespace snapin {

class RunningServiceInterface final : public LoggingInterface {
 public:
  RunningServiceInterface(DataInterface& data, std::string name);

  DataInterface& data() const { return data_; }
  const std::string& getName() const { return name_; }
  AttributeList getKeyList() const { return keyOfService(name_); }
  // They last until the next edit. Empty once the service is gone.
  const AttributeList& getAttributes() const;
  // A path of its attributes as the service reads it. Only a local manager's can be made absolute.
  std::string getFolder(uint32_t id) const;

  // Asks whether it runs, drops the session and the monitor, and chooses anew how to reach it.
  void update();
  // The same, but only if it has started or stopped, or the session was lost.
  void updateIfStale();
  // As of the last update.
  bool isActive() const { return isActive_; }
  // It has a process that doesn't answer.
  bool isHanging() const { return isHanging_; }
  // Called when an update finds that it has started, stopped or begun to hang.
  std::function<void()> onStateChanged;
  // It speaks no TLS, and the password that we have was given for TLS. It gets no session.
  bool wouldExposePassword() const;
  void closeConnection() { connection_.close(); }
  const AgentConnection& getTraceConnection();

  // ---- The monitor ----

  enum class Reply { kAnswered, kNotFound, kFailed };
  // Sends what `queue` queues; it may be called twice. The nodes from the root down to the
  // service's children are asked for first, if the tree lacks them. A failure has been shown.
  Reply query(const std::function<void(MonitorEngine&)>& queue);
  // "root.Services.NAME"
  std::string getMonitorPath() const;
  // Null when the tree has none. It lasts until the next query or update.
  TREE_Node* findNode(const std::string& path) const;
  // The first value of a child of `node`, which may be null; null when there is none.
  const BREM_Attr* findValue(const TREE_Node* node, std::string_view child) const;
  TREE_Handle* tree() const { return monitor_.tree(); }
  // Changes whenever the tree starts anew.
  int generation() const { return generation_; }
  // The active log level of the service or session with that path, asked for now.
  std::optional<int32_t> queryLogLevel(const std::string& path);
  std::optional<int32_t> getActiveSessionCount();

  std::string getLogPath() override;
  std::optional<int32_t> getLevel() override { return queryLogLevel(getMonitorPath()); }
  bool setLevel(int32_t level) override;

 private:
  const AgentConnection* directConnection();
  bool isMonitoredByAgent() const;

  DataInterface& data_;
  const std::string name_;
  bool isActive_ = false;
  bool isHanging_ = false;
  int generation_ = 0;
  AgentConnection connection_;
  MonitorEngine monitor_;
};
using RunningService = std::shared_ptr<RunningServiceInterface>;

}  // namespace snapin
