// Takes the events of one service where its profiles want them. For libsvclayer.so itself.
//
//                      CorvantisLog ──► NAME.trc
//   event ── profile ─ SystemLog ─────► syslog
//                      SendToAgent ───► the agent's queue ──► its entries: its tree, its trace
//                      tree actions ──► the service's queue ──► the service's process: its tree
//
// All of that happens on the thread that raises the event, so an application needs no thread for
// it, and tracing needs no manager. Nothing here fails: a fault is reported, and the event is lost.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <set>
#include <string>

#include "svclayer/events/profile.h"
#include "svclayer/events/queue.h"
#include "svclayer/events/trace_file.h"

namespace svclayer {

// What all sessions of a service in one process share.
class EventRouter {
 public:
  EventRouter(const BREMDM_Handle& model, const BRADM_Entity& service, FaultReporter report);

  const ServiceFiles& files() const { return files_; }
  const Profile& profile() const { return profile_; }
  bool wants(int32_t event) const { return wantedEvents_ >> event & 1; }

  // The service's queue, opened anew if it has been deleted or damaged. Throws AdminError.
  std::shared_ptr<EventQueue> queue();
  // For the service's process, which is found and managed through the control file: the queue is
  // opened anew also if it lacks that.
  std::shared_ptr<EventQueue> queueToReceiveFrom();
  // Once the cause of a failure is mended, the next event needn't wait.
  void tryTraceAgain() { service_.traceFailedAt = 0; }
  // Once an hour, since a fault may come back with every session, for months.
  void report(const std::string& fault);

 private:
  friend class Outbox;

  struct Station {
    Station(ServiceFiles files, bool isAgent)
        : files(std::move(files)),
          trace(this->files.trace, {this->files.name, isAgent}, this->files.accounts) {}
    const ServiceFiles files;
    TraceWriter trace;
    // A trace that has failed is left alone for the rest of that second.
    std::atomic<time_t> traceFailedAt = 0;
    std::shared_ptr<EventQueue> queue;
  };
  std::shared_ptr<EventQueue> queueOf(Station& station);
  void append(Station& station, RecordBatch& records);

  const ServiceFiles files_;
  const FaultReporter report_;
  const Profile profile_;
  // For when the agent doesn't run: its trace is then written for it.
  const Profile agentsProfile_;
  uint64_t wantedEvents_ = 0;
  Station service_;
  std::optional<Station> agent_;
  std::mutex queuesMutex_;
  std::set<std::string> reported_;
  std::chrono::steady_clock::time_point forgetsReports_;
  std::mutex reportsMutex_;
};

// Gathers the events of one thread, so that a whole request costs one turn at each file.
class Outbox {
 public:
  // Without `servicesQueue`, nothing is sent for the tree.
  Outbox(std::shared_ptr<EventRouter> router, std::shared_ptr<EventQueue> servicesQueue);

  // Runs the service's entries, but for their tree actions.
  void add(const EventView& event);
  // The same for entries that the agent runs.
  void addAsAgent(const EventView& event, const Profile& entries);
  void send();
  void discard();

 private:
  struct Wishes {
    bool trace = false, systemLog = false, agent = false, tree = false;
  };
  static Wishes wishesOf(const Profile& profile, const EventView& event);
  void log(const EventView& event, Wishes wishes, RecordBatch& trace);
  bool isAgentRunning();

  const std::shared_ptr<EventRouter> router_;
  const std::shared_ptr<EventQueue> servicesQueue_;
  std::shared_ptr<EventQueue> agentsQueue_;
  std::optional<bool> isAgentRunning_;
  RecordBatch toTrace_, toService_, toAgent_, toAgentsTrace_;
};

}  // namespace svclayer
