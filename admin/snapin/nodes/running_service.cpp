// The service's own session goes to the manager's host. Only on this machine does the host that its
// connect info names count.
#include "admin/snapin/nodes/running_service.h"

#include "admin/management/profiles.h"
#include "admin/management/services.h"
#include "admin/snapin/shell/diagnostics.h"
#include "platform/paths.h"
#include "svclayer/events/event.h"

namespace snapin {

RunningServiceInterface::RunningServiceInterface(DataInterface& data, std::string name)
    : data_(data), name_(std::move(name)) {}

const AttributeList& RunningServiceInterface::GetAttributes() const {
  static const AttributeList none;
  const AttributeList* attributes = data_.FindInstance(kBREM_ENTITY_SERVICE, GetKeyList());
  return attributes ? *attributes : none;
}

std::string RunningServiceInterface::GetFolder(uint32_t id) const {
  std::string folder = GetAttributes().text(id);
  if (folder.empty() || data_.GetManagerKind() != ManagerKind::kLocal) return folder;
  const std::string file = platform::canonicalPath(data_.GetConfigFile());
  return platform::canonicalPath(platform::joinPath(platform::folderOf(file), folder));
}

// ---- Reaching it ----

void RunningServiceInterface::Update() {
  data_.SetStatusText(withInserts("Getting status of %1...", {name_}));
  const std::pair before(isActive_, isHanging_);
  isActive_ = data_.PingService(name_);
  isHanging_ = !isActive_ && data_.HasProcess(name_);
  data_.SetStatusText(textOf(Text::kDone));
  monitor_.Close();
  connection_.Close();
  ++generation_;
  if (isActive_) {
    const AgentConnection* connection =
        isMonitoredByAgent() ? &data_.GetAgentAdminHandle().connection() : directConnection();
    if (connection) monitor_.Attach(*connection);
  }
  if (std::pair(isActive_, isHanging_) != before && onStateChanged) onStateChanged();
}

void RunningServiceInterface::UpdateIfStale() {
  if (connection_.IsBroken() || data_.PingService(name_) != isActive_) Update();
}

bool RunningServiceInterface::isMonitoredByAgent() const {
  const auto isAgentsProfile = [&](const BRADM_Entity& profile) {
    const auto* set = admin::counterSetOf(profile, admin::ProfileClass::kMonitoring);
    return set && set->name.ends_with("(Agent)") && admin::isEnabledFor(profile, name_);
  };
  return admin::isWatchedByAgent(GetAttributes()) ||
         std::ranges::any_of(instancesOf(data_, kBREM_ENTITY_PROFILE), isAgentsProfile);
}

bool RunningServiceInterface::WouldExposePassword() const {
  return data_.IsSecure() && data_.GetLogonAttributes().find(kBRSEC_ATTRIB_PWD) &&
         !GetAttributes().integer(kBREM_ATTRIB_BREMSERVICE_SSLENABLED) &&
         name_ != data_.GetAgentName();
}

// Null when it may have none.
const AgentConnection* RunningServiceInterface::directConnection() {
  const AttributeList& attributes = GetAttributes();
  const std::string port =
      GetLastPathComponent(attributes.text(kBREM_ATTRIB_BREMSERVICE_CONNECTINFO));
  if (name_ == data_.GetAgentName() || port == data_.GetPort())
    return &data_.GetAdminHandle().connection();
  if (WouldExposePassword()) return nullptr;
  const bool isLocal = data_.GetManagerKind() == ManagerKind::kLocal;
  if (!connection_.IsRemote())
    connection_.SetAddress(
        {isLocal ? admin::hostOfOwnService(attributes) : data_.GetHost(), port,
         attributes.integer(kBREM_ATTRIB_BREMSERVICE_SSLENABLED) != 0, data_.GetServiceAccount()},
        data_.GetLogonAttributes());
  return &connection_;
}

// The manager can read any service's trace file.
const AgentConnection& RunningServiceInterface::GetTraceConnection() {
  const bool answersItself = isActive_ && !admin::isWatchedByAgent(GetAttributes());
  const AgentConnection* direct = answersItself ? directConnection() : nullptr;
  return direct ? *direct : data_.GetAdminHandle().connection();
}

// ---- The monitor ----

RunningServiceInterface::Reply RunningServiceInterface::Query(
    const std::function<void(MonitorEngine&)>& queue) {
  if (!tree()) Update();
  for (bool isRetry = false;; isRetry = true) {
    if (!tree()) return Reply::kFailed;
    if (!monitor_.IsAvailable()) {
      monitor_.Close();
      UpdateIfStale();
      return Reply::kFailed;
    }
    Diagnostics diagnostics;
    bool isAnswered = true;
    if (!FindNode(GetMonitorPath())) {
      monitor_.QueueRoot(false);
      monitor_.QueueServices(false);
      monitor_.QueueService(GetKeyList(), false);
      isAnswered = monitor_.ExecuteRequests(&diagnostics);
    }
    if (isAnswered) {
      queue(monitor_);
      if (monitor_.ExecuteRequests(&diagnostics)) return Reply::kAnswered;
    }
    if (monitor_.GetLastErrorNumber() == kTREE_NOT_FOUND) return Reply::kNotFound;
    if (!tree() && !isRetry) {
      Update();
      if (isActive_) continue;
    }
    // A manager that is lost too has said so itself.
    if (!data_.GetAdminHandle().IsOpen()) return Reply::kFailed;
    if (!isActive_)
      diagnostics.AddMessage(withInserts("The Service %1 has ended or no longer answers.", {name_}),
                             true);
    diagnostics.DoModal();
    return Reply::kFailed;
  }
}

std::string RunningServiceInterface::GetMonitorPath() const { return "root.Services." + name_; }

TREE_Node* RunningServiceInterface::FindNode(const std::string& path) const {
  TREE_Node* node = nullptr;
  if (tree()) TREE_Node_FindByPath(tree(), path, &node);
  return node;
}

const BREM_Attr* RunningServiceInterface::FindValue(const TREE_Node* node,
                                                    std::string_view child) const {
  const TREE_Node* found = admin::childOf(tree(), node, child);
  return found ? *found->info.attributes.begin() : nullptr;
}

std::optional<int32_t> RunningServiceInterface::QueryLogLevel(const std::string& path) {
  const std::string parameters = path + ".Parameters";
  if (!isActive_ ||
      Query([&](MonitorEngine& monitor) { monitor.QueueSession(parameters); }) != Reply::kAnswered)
    return std::nullopt;
  const TREE_Node* node = FindNode(parameters);
  const BREM_Attr* level =
      node ? node->info.attributes.find(kBREM_ATTRIB_BREMSERVICE_LOGGING) : nullptr;
  return level ? std::optional(BREM_Attr_GetInteger(level)) : std::nullopt;
}

std::optional<int32_t> RunningServiceInterface::GetActiveSessionCount() {
  constexpr const char* kCounter = "active sessions";
  const auto queue = [&](MonitorEngine& monitor) {
    monitor.QueueSession(GetMonitorPath() + '.' + kCounter);
  };
  if (!isActive_ || Query(queue) != Reply::kAnswered) return std::nullopt;
  const BREM_Attr* count = FindValue(FindNode(GetMonitorPath()), kCounter);
  return count ? std::optional(BREM_Attr_GetInteger(count)) : std::nullopt;
}

std::string RunningServiceInterface::GetLogPath() {
  return GetFolder(kBREM_ATTRIB_BREMSERVICE_LOGGINGPATH);
}

bool RunningServiceInterface::SetLevel(int32_t level) {
  return data_.SendServiceEvent(GetKeyList(), kBREV_SET_SERVICE_LOGGING, logLevelValue(level));
}

}  // namespace snapin
