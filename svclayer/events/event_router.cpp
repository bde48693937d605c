// Several profiles may ask for the same thing, as both of a "Process/Connection" service ask for
// SendToAgent. It is done once for an event, or the agent would count everything twice.
#include "svclayer/events/event_router.h"

#include "platform/system_log.h"
#include "platform/text.h"
#include "svclayer/events/open_sessions.h"

namespace svclayer {
namespace {

// Produces one line such as "Local: event 10; 1002=4", with an id=value pair for each attribute in
// list order.
void writeToSystemLog(const EventView& event) {
  std::string line = std::string(event.source) + ": event " + std::to_string(event.id);
  for (const BREM_Attr* attribute : AttributeList(event.attributes))
    line += "; " + std::to_string(attribute->id) + '=' + valueText(attribute);
  platform::writeSystemLog(LOG_INFO, line);
}

}  // namespace

// The initialisers lean on the order of the fields in the class: both profiles and service_ read
// files_, and the profiles are handed report_, so those two must stay declared first.
EventRouter::EventRouter(const BREMDM_Handle& model, const BRADM_Entity& service,
                         FaultReporter report)
    : files_(model, service),
      report_(std::move(report)),
      profile_(model, files_.name, Profile::kService, report_),
      agentsProfile_(model, files_.name, Profile::kAgent, report_),
      service_(files_, findAgent(model) == &service) {
  // One bit for each event, so kBREV_LAST_EVENT must stay below 64. An empty profile leaves the
  // mask 0, and then even the events that OpenSessions follows aren't wanted.
  for (int32_t event = 0; event <= kBREV_LAST_EVENT && !profile_.empty(); ++event)
    if (profile_.hasEntriesFor(event) || OpenSessions::follows(event))
      wantedEvents_ |= uint64_t{1} << event;
  // agent_ stays empty unless the profile sends something to the agent, so Outbox must check it
  // before each use.
  if (const BRADM_Entity* agent = findAgent(model); agent && profile_.sendsToAgent())
    agent_.emplace(ServiceFiles(model, *agent), true);
}

void EventRouter::report(const std::string& fault) {
  constexpr size_t kMostReports = 100;
  {
    const std::lock_guard lock(reportsMutex_);
    const auto now = std::chrono::steady_clock::now();
    // Dropping the whole set bounds its size: the 101st different fault empties it and starts a
    // new hour, after which the earlier ones may be reported again.
    if (now >= forgetsReports_ || reported_.size() == kMostReports) {
      reported_.clear();
      forgetsReports_ = now + std::chrono::hours(1);
    }
    if (!reported_.insert(fault).second) return;
  }
  // Called after the lock is released, so a slow reporter doesn't hold up other threads.
  report_(fault);
}

std::shared_ptr<EventQueue> EventRouter::queue() { return queueOf(service_); }

std::shared_ptr<EventQueue> EventRouter::queueToReceiveFrom() {
  {
    // The lock must end before queue() is called, since queueOf takes the same mutex, which isn't
    // recursive.
    std::lock_guard lock(queuesMutex_);
    if (service_.queue && !service_.queue->hasControl()) service_.queue = nullptr;
  }
  return queue();
}

// Callers share ownership, so an Outbox that still holds a replaced queue can go on using it.
std::shared_ptr<EventQueue> EventRouter::queueOf(Station& station) {
  std::lock_guard lock(queuesMutex_);
  if (!station.queue || !station.queue->isSound())
    station.queue = std::make_shared<EventQueue>(station.files, EventQueue::kMember);
  return station.queue;
}

void EventRouter::append(Station& station, RecordBatch& records) try {
  // A trace that fails is tried again once a second, and reported only the first time.
  if (!records.empty() && station.traceFailedAt != time(nullptr)) station.trace.append(records);
} catch (const std::runtime_error& fault) {
  // Zero means that no failure is on record. Only tryTraceAgain sets it back to zero, so until
  // then further failures just move the time on.
  if (station.traceFailedAt.exchange(time(nullptr)) == 0)
    report_(std::string("The event trace cannot be written: ") + fault.what());
}

Outbox::Outbox(std::shared_ptr<EventRouter> router, std::shared_ptr<EventQueue> servicesQueue)
    : router_(std::move(router)), servicesQueue_(std::move(servicesQueue)) {}

// Flags rather than a list, so two entries that both ask for SendToAgent set the same one. An
// action of any other kind counts as one for the tree.
Outbox::Wishes Outbox::wishesOf(const Profile& profile, const EventView& event) {
  Wishes wishes;
  profile.forEachAction(event, [&](const ProfileAction& action) {
    switch (action.kind) {
      case ActionKind::CorvantisLog: wishes.trace = true; break;
      case ActionKind::SystemLog: wishes.systemLog = true; break;
      case ActionKind::SendToAgent: wishes.agent = true; break;
      default: wishes.tree = true;
    }
  });
  return wishes;
}

// The trace record waits in the batch until send(), but the system log is written at once, so
// discard() cannot take that line back.
void Outbox::log(const EventView& event, Wishes wishes, RecordBatch& trace) {
  if (wishes.trace) trace.add(event);
  if (wishes.systemLog) writeToSystemLog(event);
}

// Asked once for all the events that are sent together.
bool Outbox::isAgentRunning() {
  if (!isAgentRunning_) {
    try {
      agentsQueue_ = router_->queueOf(*router_->agent_);
      isAgentRunning_ = agentsQueue_->hasReceiver();
    } catch (const AdminError&) {
      // A queue that cannot be opened counts as an agent that isn't running, so its entries are
      // run here instead.
      isAgentRunning_ = false;
    }
  }
  return *isAgentRunning_;
}

void Outbox::add(const EventView& event) {
  const Wishes wishes = wishesOf(router_->profile_, event);
  log(event, wishes, toTrace_);
  // The service's process must know what is open, to close it if we are killed.
  if (servicesQueue_ && (wishes.tree || OpenSessions::follows(event.id)))
    toService_.add(event, kForService);
  // Past this point agent_ is set, which isAgentRunning() relies on when it dereferences it.
  if (!wishes.agent || !router_->agent_) return;
  if (isAgentRunning())
    toAgent_.add(event, kForAgent);
  else
    log(event, wishesOf(router_->agentsProfile_, event), toAgentsTrace_);
}

// The tree and agent wishes are ignored here; the records go to the trace of the router's own
// service.
void Outbox::addAsAgent(const EventView& event, const Profile& entries) {
  log(event, wishesOf(entries, event), toTrace_);
}

void Outbox::send() {
  // Traces go first, so a queue that fails cannot keep them from being written.
  router_->append(router_->service_, toTrace_);
  if (router_->agent_) router_->append(*router_->agent_, toAgentsTrace_);
  try {
    // Neither pointer can be null here: toAgent_ is filled only after isAgentRunning() has set
    // agentsQueue_, and toService_ only if servicesQueue_ exists.
    if (!toAgent_.empty()) agentsQueue_->send(toAgent_);
    if (!toService_.empty() && servicesQueue_->hasReceiver()) servicesQueue_->send(toService_);
  } catch (const std::system_error& fault) {
    router_->report(std::string("Events cannot be sent: ") + fault.what());
  }
  discard();
}

void Outbox::discard() {
  for (RecordBatch* batch : {&toTrace_, &toService_, &toAgent_, &toAgentsTrace_}) batch->clear();
  // Makes the next batch ask again, as the agent may have started or stopped meanwhile.
  isAgentRunning_.reset();
}

}  // namespace svclayer
