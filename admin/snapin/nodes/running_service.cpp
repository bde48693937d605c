// The service's own session goes to the manager's host. Only on this machine does the host that its
// connect info names count.
#include "admin/snapin/nodes/running_service.h"

#include "admin/management/profiles.h"
#include "admin/management/services.h"
#include "admin/snapin/shell/diagnostics.h"
#include "platform/paths.h"
#include "svclayer/events/event.h"

namespace snapin {

// Follows one service by its name, from a ping to the values in its monitor. An update sets the
// two state flags, drops the old session and tree, and attaches the monitor to the agent's
// connection, the manager's or one of its own. A query makes sure that there is a tree, sends the
// requests and tries once more if the session was lost meanwhile. The level and session count are
// then read from the tree, so the query has to come before the lookup.
RunningServiceInterface::RunningServiceInterface(DataInterface& data, std::string name)
    : data_(data), name_(std::move(name)) {}

const AttributeList& RunningServiceInterface::getAttributes() const {
  // Stands in when the service is gone, so that a reference can be returned and callers needn't
  // test for null.
  static const AttributeList none;
  const AttributeList* attributes = data_.findInstance(kBREM_ENTITY_SERVICE, getKeyList());
  return attributes ? *attributes : none;
}

std::string RunningServiceInterface::getFolder(uint32_t id) const {
  std::string folder = getAttributes().text(id);
  // An empty folder is returned as it is, or the join below would turn it into the folder of the
  // configuration file. With that file in /srv/conf, the folder "logs" becomes /srv/conf/logs.
  // Another machine's path can't be resolved here.
  if (folder.empty() || data_.getManagerKind() != ManagerKind::kLocal) return folder;
  const std::string file = platform::canonicalPath(data_.getConfigFile());
  return platform::canonicalPath(platform::joinPath(platform::folderOf(file), folder));
}

// ---- Reaching it ----

void RunningServiceInterface::update() {
  data_.setStatusText(withInserts("Getting status of %1...", {name_}));
  // Kept for the comparison at the end, so that an update that finds nothing new calls nobody.
  const std::pair before(isActive_, isHanging_);
  isActive_ = data_.pingService(name_);
  // Only a service that failed the ping can count as hanging; the process is looked up just for
  // that case.
  isHanging_ = !isActive_ && data_.hasProcess(name_);
  data_.setStatusText(textOf(Text::kDone));
  // The monitor is closed before the session that it may be attached to. Nodes found earlier must
  // not be used after this, which the new generation tells those who remember the old one.
  monitor_.close();
  connection_.close();
  ++generation_;
  if (isActive_) {
    const AgentConnection* connection =
        isMonitoredByAgent() ? &data_.getAgentAdminHandle().connection() : directConnection();
    // Without a connection the monitor stays closed, and a query ends in kFailed.
    if (connection) monitor_.attach(*connection);
  }
  // Comes last, so that the callback sees the new flags and the new monitor.
  if (std::pair(isActive_, isHanging_) != before && onStateChanged) onStateChanged();
}

void RunningServiceInterface::updateIfStale() {
  // Comparing the ping with the flag catches both a start and a stop.
  if (connection_.isBroken() || data_.pingService(name_) != isActive_) update();
}

bool RunningServiceInterface::isMonitoredByAgent() const {
  const auto isAgentsProfile = [&](const BRADM_Entity& profile) {
    const auto* set = admin::counterSetOf(profile, admin::ProfileClass::kMonitoring);
    // Case counts: a set named "Threads (Agent)" matches, "Threads (agent)" doesn't. The profile
    // must also be enabled for this service.
    return set && set->name.ends_with("(Agent)") && admin::isEnabledFor(profile, name_);
  };
  return admin::isWatchedByAgent(getAttributes()) ||
         std::ranges::any_of(instancesOf(data_, kBREM_ENTITY_PROFILE), isAgentsProfile);
}

bool RunningServiceInterface::wouldExposePassword() const {
  return data_.isSecure() && data_.getLogonAttributes().find(kBRSEC_ATTRIB_PWD) &&
         !getAttributes().integer(kBREM_ATTRIB_BREMSERVICE_SSLENABLED) &&
         name_ != data_.getAgentName();
}

// Null when it may have none.
const AgentConnection* RunningServiceInterface::directConnection() {
  const AttributeList& attributes = getAttributes();
  const std::string port =
      getLastPathComponent(attributes.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
  // On the agent's or the manager's own port the administration session already reaches it, so no
  // second one is opened. This is settled before the password is considered.
  if (name_ == data_.getAgentName() || port == data_.getPort())
    return &data_.getAdminHandle().connection();
  if (wouldExposePassword()) return nullptr;
  const bool isLocal = data_.getManagerKind() == ManagerKind::kLocal;
  // Skipped once the session has its address, so that calls in a row share one session.
  if (!connection_.isRemote())
    connection_.setAddress(
        {isLocal ? admin::hostOfOwnService(attributes) : data_.getHost(), port,
         attributes.integer(kBREM_ATTRIB_BREMSERVICE_SSLENABLED) != 0, data_.getServiceAccount()},
        data_.getLogonAttributes());
  return &connection_;
}

// The manager can read any service's trace file.
const AgentConnection& RunningServiceInterface::getTraceConnection() {
  // Looks at the service's attributes alone, unlike isMonitoredByAgent: a profile of the agent
  // doesn't keep the trace from being read directly. If there is no direct session, the manager's
  // is used.
  const bool answersItself = isActive_ && !admin::isWatchedByAgent(getAttributes());
  const AgentConnection* direct = answersItself ? directConnection() : nullptr;
  return direct ? *direct : data_.getAdminHandle().connection();
}

// ---- The monitor ----

RunningServiceInterface::Reply RunningServiceInterface::query(
    const std::function<void(MonitorEngine&)>& queue) {
  if (!tree()) update();
  // Two passes at most, since only the first may reach `continue`.
  for (bool isRetry = false;; isRetry = true) {
    if (!tree()) return Reply::kFailed;
    if (!monitor_.isAvailable()) {
      monitor_.close();
      updateIfStale();
      return Reply::kFailed;
    }
    Diagnostics diagnostics;
    bool isAnswered = true;
    // Asked for from the root downwards, since each node hangs below the one before. After a retry
    // the tree is new, so this runs again, and so does `queue`.
    if (!findNode(getMonitorPath())) {
      monitor_.queueRoot(false);
      monitor_.queueServices(false);
      monitor_.queueService(getKeyList(), false);
      isAnswered = monitor_.executeRequests(&diagnostics);
    }
    if (isAnswered) {
      queue(monitor_);
      if (monitor_.executeRequests(&diagnostics)) return Reply::kAnswered;
    }
    // An answer, not a failure: the node has gone, for instance with its session. No message is
    // shown.
    if (monitor_.getLastErrorNumber() == kTREE_NOT_FOUND) return Reply::kNotFound;
    // A tree that has vanished means that the session was lost, which a fresh one may mend.
    if (!tree() && !isRetry) {
      update();
      if (isActive_) continue;
    }
    // A manager that is lost too has said so itself.
    if (!data_.getAdminHandle().isOpen()) return Reply::kFailed;
    if (!isActive_)
      diagnostics.addMessage(withInserts("The Service %1 has ended or no longer answers.", {name_}),
                             true);
    diagnostics.doModal();
    return Reply::kFailed;
  }
}

std::string RunningServiceInterface::getMonitorPath() const { return "root.Services." + name_; }

TREE_Node* RunningServiceInterface::findNode(const std::string& path) const {
  TREE_Node* node = nullptr;
  if (tree()) TREE_Node_FindByPath(tree(), path, &node);
  return node;
}

const BREM_Attr* RunningServiceInterface::findValue(const TREE_Node* node,
                                                    std::string_view child) const {
  const TREE_Node* found = admin::childOf(tree(), node, child);
  return found ? *found->info.attributes.begin() : nullptr;
}

std::optional<int32_t> RunningServiceInterface::queryLogLevel(const std::string& path) {
  const std::string parameters = path + ".Parameters";
  // An inactive service isn't queried, which spares the user a message. No value means that the
  // level is unknown, not that it is 0.
  if (!isActive_ ||
      query([&](MonitorEngine& monitor) { monitor.queueSession(parameters); }) != Reply::kAnswered)
    return std::nullopt;
  const TREE_Node* node = findNode(parameters);
  const BREM_Attr* level =
      node ? node->info.attributes.find(kBREM_ATTRIB_BREMSERVICE_LOGGING) : nullptr;
  return level ? std::optional(BREM_Attr_GetInteger(level)) : std::nullopt;
}

std::optional<int32_t> RunningServiceInterface::getActiveSessionCount() {
  constexpr const char* kCounter = "active sessions";
  const auto queue = [&](MonitorEngine& monitor) {
    // For a service NAME this asks for "root.Services.NAME.active sessions"; the value is then
    // looked up as a child of "root.Services.NAME".
    monitor.queueSession(getMonitorPath() + '.' + kCounter);
  };
  if (!isActive_ || query(queue) != Reply::kAnswered) return std::nullopt;
  const BREM_Attr* count = findValue(findNode(getMonitorPath()), kCounter);
  return count ? std::optional(BREM_Attr_GetInteger(count)) : std::nullopt;
}

std::string RunningServiceInterface::getLogPath() {
  return getFolder(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
}

bool RunningServiceInterface::setLevel(int32_t level) {
  // Goes out as an event for the service, whereas ServiceNode's setLevel changes the configured
  // attributes.
  return data_.sendServiceEvent(getKeyList(), kBREV_SET_SERVICE_LOGGING, logLevelValue(level));
}

}  // namespace snapin
