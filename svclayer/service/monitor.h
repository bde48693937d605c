// What only a service's own process does with events: it reads the queue on a thread of its own,
// keeps the tree, carries out management events, and closes what killed applications have left
// open. The agent also runs its entries for the events that other services send it.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <thread>

#include "svclayer/events/event_router.h"
#include "svclayer/events/monitor_tree.h"
#include "svclayer/events/open_sessions.h"
#include "svclayer/service/service.h"

namespace svclayer {

class Monitor {
 public:
  // What is up to the program. Both come on the monitor's thread.
  struct Hooks {
    std::function<void()> stopProcess;
    // For a session that may be one of its own.
    std::function<void(int32_t session)> endSession;
  };

  // Makes this process the service's, or throws AdminError when it has another.
  explicit Monitor(BREMSRVC& service);
  // Raises the events of a stop. The process's sessions must have ended.
  ~Monitor();

  // Raises the events of a start, and begins to read the queue.
  void start(Hooks hooks);
  // Calls `read` with the tree, which has all events that were sent before.
  void inspect(const std::function<void(const MonitorTree&)>& read);

 private:
  // A service that sends its events to this agent.
  struct Source {
    std::optional<Profile> entries;
    std::optional<ServiceFiles> files;
    OpenSessions sessions;
    bool isStarted = false;
  };

  void run();
  void keepTraceFolder();
  void keepProcessFile();
  bool receive();
  void raise(const EventView& event);
  void raiseOfProcess(BREV_EventId id);
  void applyToTree(const EventView& event, const Profile& entries, OpenSessions& sessions);
  void closeSession(int32_t session);
  void closeWhatHasGone();

  protocol::AdminResult manage(const EventView& request);
  bool setSessionMask(int32_t session, uint32_t mask);
  void announceMask();

  Source* sourceNamed(const std::string& name);
  void takeAsAgent(const EventView& event);
  void endSource(const std::string& name, Source& source);

  BREMSRVC& service_;
  const std::shared_ptr<EventRouter> router_;
  platform::File processFile_;
  bool hasLostProcessFile_ = false;  // and could not make it again
  Hooks hooks_;
  std::atomic<bool> isStopping_ = false;
  std::thread thread_;

  // Guards the rest.
  std::mutex mutex_;
  std::shared_ptr<EventQueue> queue_;
  Outbox outbox_;
  MonitorTree tree_;
  OpenSessions sessions_;
  uint32_t announcedMask_ = 0;
  std::map<std::string, Source> sources_;
  // From which the sources' entries were read, and whether it was looked at for these events.
  std::shared_ptr<const ServiceSettings> settingsOfSources_;
  bool areSourcesCurrent_ = false;
  bool hasFormerMembers_ = false;
};

}  // namespace svclayer
