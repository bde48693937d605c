// The sessions of this process send their events through the queue like those of any application,
// so there is one road into the tree, and one way to stop a session.
#include "svclayer/service/monitor.h"

#include <unistd.h>

#include <algorithm>

#include "platform/file_status.h"
#include "platform/no_signals.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"

namespace svclayer {
namespace {

using namespace std::chrono_literals;
using protocol::AdminResult;

// How soon a killed application leaves the tree.
constexpr auto kBetweenChecks = 500ms;
// While events keep coming we pause without asking to be woken, which spares each sender a system
// call.
constexpr auto kBetweenBatches = 2ms;

platform::File becomeProcessOf(const ServiceFiles& files) {
  // Whoever asks whether the service is active holds the lock for a moment.
  constexpr auto kPatience = 500ms;
  platform::File file =
      platform::tryOpenTrusted(files.process, O_RDWR | O_CREAT, kServiceFileMode, files.accounts);
  if (!file) throw std::system_error(errno, std::generic_category(), files.process);
  if (!file.tryLock(platform::File::Lock::kExclusive, kPatience))
    throw AdminError(AdminResult::CannotStartService, files.name + " is already running");
  file.resize(0);
  file.write(std::to_string(getpid()) + '\n');
  return file;
}

}  // namespace

Monitor::Monitor(BREMSRVC& service)
    : service_(service),
      router_(service.router()),
      outbox_(router_, nullptr),
      tree_(router_->files(), [this](const std::string& fault) { router_->report(fault); }) {
  const ServiceFiles& files = router_->files();
  platform::createFolders(files.folder);
  platform::createFolders(std::string(platform::folderOf(files.trace)));
  files.removeForeign();
  queue_ = router_->queue();
  // No tool could find or stop this process.
  if (!queue_->hasControl())
    throw AdminError(kBREMDM_ERR_QUEUE, files.control + " cannot be opened");
  const uint64_t position = queue_->position();
  processFile_ = becomeProcessOf(files);
  queue_->beginReceiving(position);
}

Monitor::~Monitor() {
  if (!thread_.joinable()) return;
  isStopping_ = true;
  {
    std::lock_guard lock(mutex_);
    queue_->wake();
  }
  thread_.join();
  receive();
  raiseOfProcess(kBREV_SERVICE_STOPPING);
  raiseOfProcess(kBREV_PROCESSING_STOPPING);
  outbox_.send();
}

void Monitor::start(Hooks hooks) {
  hooks_ = std::move(hooks);
  raiseOfProcess(kBREV_PROCESSING_STARTING);
  raiseOfProcess(kBREV_SERVICE_STARTED);
  announceMask();
  outbox_.send();
  const platform::NoSignals noSignals;
  thread_ = std::thread([this] { run(); });
}

void Monitor::inspect(const std::function<void(const MonitorTree&)>& read) {
  std::lock_guard lock(mutex_);
  receive();
  read(tree_);
}

void Monitor::run() {
  auto nextCheck = std::chrono::steady_clock::now();
  while (!isStopping_) {
    std::unique_lock lock(mutex_);
    bool isBusy = true;
    try {
      // First, so that no request waits for a queue that others keep damaging.
      isBusy = receive();
      const bool isTimeToCheck = std::chrono::steady_clock::now() >= nextCheck;
      if (isTimeToCheck) {
        nextCheck = std::chrono::steady_clock::now() + kBetweenChecks;
        keepTraceFolder();
        keepProcessFile();
      }
      // The router has had to open one of its files anew, or to make it.
      if (const auto current = isTimeToCheck ? router_->queueToReceiveFrom() : router_->queue();
          current != queue_) {
        receive();  // the requests that came meanwhile
        queue_ = current;
        queue_->beginReceiving(queue_->unreadPosition());
      }
      if (isTimeToCheck) {
        queue_->showItself();
        closeWhatHasGone();
      }
      // The file's mask has changed.
      if (service_.trace().mask() != announcedMask_) announceMask();
      outbox_.send();
    } catch (const std::exception& fault) {
      router_->report(std::string("Events cannot be received: ") + fault.what());
      lock.unlock();
      std::this_thread::sleep_for(kBetweenChecks);
      continue;
    }
    const std::shared_ptr<EventQueue> queue = queue_;
    lock.unlock();
    if (isBusy)
      std::this_thread::sleep_for(kBetweenBatches);
    else if (!isStopping_)
      queue->waitForEvents(kBetweenChecks);
  }
}

// If somebody deletes that folder, the applications' traces would end until the next start. Whoever
// then can't write there reports it.
void Monitor::keepTraceFolder() {
  const std::string folder(platform::folderOf(router_->files().trace));
  if (platform::pathExists(folder) || !platform::pathExists(service_.settings()->file->path))
    return;
  try {
    platform::createFolders(folder);
    router_->tryTraceAgain();
  } catch (const std::system_error&) {
  }
}

// Without that file no tool finds this process. If somebody has deleted it, it is made again, and
// its folder too, unless the configuration has gone with that.
void Monitor::keepProcessFile() {
  const ServiceFiles& files = router_->files();
  if (platform::FileStatus::of(files.process)
          .isSameFile(platform::FileStatus::of(processFile_.descriptor())))
    return;
  try {
    if (platform::pathExists(service_.settings()->file->path))
      platform::createFolders(files.folder);
    processFile_ = becomeProcessOf(files);
    hasLostProcessFile_ = false;
  } catch (const std::exception& fault) {
    if (!std::exchange(hasLostProcessFile_, true))
      router_->report(std::string("The tools do not find this process: ") + fault.what());
  }
}

bool Monitor::receive() {
  areSourcesCurrent_ = false;
  const bool hadEvents = queue_->receive([&](uint32_t tag, const EventView& event) {
    if (tag == kForService) applyToTree(event, router_->profile(), sessions_);
    if (tag == kForAgent) takeAsAgent(event);
    // Any higher tag is the ticket of a management request, whose sender waits for the answer.
    if (tag < kFirstTicket) return;
    const AdminResult result = manage(event);
    outbox_.send();
    queue_->answer(tag, result);
    if (event.id == kBREV_STOP_SERVICE) hooks_.stopProcess();
  });
  outbox_.send();
  return hadEvents;
}

void Monitor::raise(const EventView& event) {
  outbox_.add(event);
  applyToTree(event, router_->profile(), sessions_);
}

void Monitor::raiseOfProcess(BREV_EventId id) { raise(makeEvent(id, service_.name())); }

void Monitor::applyToTree(const EventView& event, const Profile& entries, OpenSessions& sessions) {
  if (sessions.note(event))
    entries.forEachAction(event, [&](const ProfileAction& action) { tree_.run(action, event); });
}

void Monitor::closeSession(int32_t session) {
  for (const BREV_Event& event : sessions_.closingEvents(service_.name(), session)) raise(event);
}

// Whoever ends in good order sends its last events first, so those are read before anything is
// closed for it.
void Monitor::closeWhatHasGone() {
  const bool hadFormerMembers = std::exchange(hasFormerMembers_, queue_->hasFormerMembers());
  if (hasFormerMembers_ && !hadFormerMembers)
    router_->report(
        "Applications that were started before an upgrade are not watched, and the events that "
        "they send here are lost. Start them anew.");
  std::vector<int32_t> goneSessions = sessions_.numbers();
  if (!goneSessions.empty())
    for (const SessionRow& row : queue_->sessions()) std::erase(goneSessions, row.number);
  std::vector<std::string> goneSources;
  for (const auto& [name, source] : sources_)
    if (source.isStarted && !source.files->isActive()) goneSources.push_back(name);

  receive();
  for (int32_t session : goneSessions) closeSession(session);
  for (const std::string& name : goneSources)
    if (Source& source = sources_.at(name); !source.files->isActive()) endSource(name, source);
}

AdminResult Monitor::manage(const EventView& request) {
  const int32_t session = request.integer(kBREM_EVATTRIB_SESSIONID);
  const BREM_Attr* mask = request.find(kBREM_ATTRIB_BREMSERVICE_LOGGING);
  switch (request.id) {
    case kBREV_PING:
    case kBREV_STOP_SERVICE: return AdminResult::Success;

    case kBREV_STOP_SESSION:
      // An idle application learns of it only at its next request, so we close the session now.
      if (!queue_->addFlags(session, SessionRow::kStopped |
                                         (sessions_.contains(session) ? SessionRow::kClosed : 0u)))
        return AdminResult::UnknownSession;
      closeSession(session);
      hooks_.endSession(session);
      return AdminResult::Success;

    case kBREV_SET_SERVICE_LOGGING:
      if (!mask) return AdminResult::InvalidArgument;
      service_.trace().setMask(BREM_Attr_GetInteger(mask));
      queue_->setServiceMask(service_.trace().mask());
      announceMask();
      for (const SessionRow& row : queue_->sessions())
        if (!(row.flags & (SessionRow::kHasOwnMask | SessionRow::kStopped)))
          setSessionMask(row.number, announcedMask_);
      return AdminResult::Success;

    case kBREV_SET_SESSION_LOGGING:
      if (!mask) return AdminResult::InvalidArgument;
      return queue_->addFlags(session, SessionRow::kHasOwnMask) &&
                     setSessionMask(session, BREM_Attr_GetInteger(mask))
                 ? AdminResult::Success
                 : AdminResult::UnknownSession;
  }
  return AdminResult::UnknownEvent;
}

bool Monitor::setSessionMask(int32_t session, uint32_t mask) {
  if (!queue_->setMask(session, mask)) return false;
  BREV_Event event = makeEvent(kBREV_SESSION_PARAMETERS, service_.name());
  event.attributes.add(kBREM_EVATTRIB_SESSIONID, session)
      .add(kBREM_EVATTRIB_CLIENTINFO, sessions_.addressOf(session))
      .add(kBREM_ATTRIB_BREMSERVICE_LOGGING, mask);
  raise(event);
  return true;
}

void Monitor::announceMask() {
  announcedMask_ = service_.trace().mask();
  if (queue_->serviceMask()) queue_->setServiceMask(announcedMask_);
  BREV_Event event = makeEvent(kBREV_SERVICE_PARAMETERS, service_.name());
  event.attributes.add(kBREM_ATTRIB_BREMSERVICE_LOGGING, announcedMask_)
      .add(kBREM_EVATTRIB_PROCESSID, getpid());
  raise(event);
}

// Null for a service that the file, as last saved, doesn't have.
Monitor::Source* Monitor::sourceNamed(const std::string& name) {
  if (!std::exchange(areSourcesCurrent_, true)) {
    service_.refresh();
    if (const auto current = service_.settings();
        std::exchange(settingsOfSources_, current) != current)
      for (auto& [known, source] : sources_) source.entries.reset();
  }
  if (const auto known = sources_.find(name); known != sources_.end() && known->second.entries)
    return &known->second;

  const BREMDM_Handle& model = *settingsOfSources_->file;
  const BRADM_Entity* entity = findService(model, name);
  if (!entity) return nullptr;
  Source& source = sources_[name];
  source.entries.emplace(model, name, Profile::kAgent,
                         [this](const std::string& fault) { router_->report(fault); });
  // A running process keeps the files that it started with.
  if (!source.isStarted) source.files.emplace(model, *entity);
  return &source;
}

void Monitor::takeAsAgent(const EventView& event) {
  const std::string name(event.source);
  Source* source = sourceNamed(name);
  if (!source) return;
  outbox_.addAsAgent(event, *source->entries);
  if (!source->entries->hasTreeActions()) return;

  // If the service's previous process was killed and we haven't noticed yet, what it left in the
  // tree must go before the new one enters.
  if (event.id == kBREV_SERVICE_STARTED) endSource(name, *source);
  applyToTree(event, *source->entries, source->sessions);
  if (event.id == kBREV_SERVICE_STARTED || event.id == kBREV_SERVICE_STOPPING) {
    source->isStarted = event.id == kBREV_SERVICE_STARTED;
    source->sessions = {};
  }
}

void Monitor::endSource(const std::string& name, Source& source) {
  if (!std::exchange(source.isStarted, false) || !sourceNamed(name)) return;
  applyToTree(makeEvent(kBREV_SERVICE_STOPPING, name), *source.entries, source.sessions);
  source.sessions = {};
}

}  // namespace svclayer
