// A service is started as a program, and everything else reaches it through its queue.
#include "svclayer/events/management.h"

#include <signal.h>

#include <thread>

#include "platform/detached_process.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "platform/text.h"
#include "svclayer/events/queue.h"

namespace svclayer {
namespace {

using namespace std::chrono_literals;
using protocol::AdminResult;

using Clock = std::chrono::steady_clock;

// Limits one answer in ask and, separately, each wait for a process to end. A stop can use it
// three times: for the answer, for the end, and for the end after SIGKILL.
constexpr auto kLongestWait = 5s;
constexpr auto kLongestStart = 8s;
constexpr auto kLongestRepair = 2s;

// Turns a system_error into an AdminError, the one kind of error that the callers here deal with.
bool isActive(const ServiceFiles& files) try {
  return files.isActive();
} catch (const std::system_error& error) {
  throw AdminError(kBREMDM_ERR_QUEUE, error.what());
}

// A running service notices within a second that its files are gone or damaged, and makes them
// anew.
std::unique_ptr<EventQueue> attach(const ServiceFiles& files) {
  // Tries every 20 ms for about two seconds. The clock is read after a failed try, so there is at
  // least one. Asking isActive in each round ends the wait at once when the service goes away
  // meanwhile.
  for (const auto deadline = Clock::now() + kLongestRepair;; std::this_thread::sleep_for(20ms)) {
    if (!isActive(files))
      throw AdminError(AdminResult::CannotAttachToQueue, files.name + " is not running");
    try {
      return std::make_unique<EventQueue>(files, EventQueue::kAdministrator);
    } catch (const AdminError&) {
      // Passes on the last failure itself, so that the caller learns why the queue could not be
      // opened.
      if (Clock::now() > deadline) throw;
    }
  }
}

// Returns for Success and throws for any other result. The error's text is the number that the
// result is about: the session for UnknownSession, otherwise the event.
void ask(EventQueue& queue, const BREV_Event& event, std::chrono::milliseconds patience) {
  // The type is spelled out because the two durations have different units, seconds and
  // milliseconds. INT32_MAX milliseconds become 5000 here.
  const AdminResult result = queue.ask(event, std::min<decltype(patience)>(patience, kLongestWait));
  if (result == AdminResult::Success) return;
  const bool isAboutSession = result == AdminResult::UnknownSession;
  throw AdminError(
      result, std::to_string(isAboutSession ? event.attributes.integer(kBREM_EVATTRIB_SESSIONID)
                                            : event.id));
}

// Tells a service that gives no answer from one that refuses. The first may be killed by a stop,
// the second not.
bool isTimeOut(const AdminError& error) {
  return error.module == kBREMDM_MODULE && error.number == kBREMDM_ERR_QUEUE_TIMEOUT;
}

bool endsWithin(std::chrono::milliseconds patience, const ServiceFiles& files) {
  // The process is looked at once more after each pause and before the clock, so one that ends
  // during the last pause still counts as ended.
  for (const auto deadline = Clock::now() + patience; isActive(files);
       std::this_thread::sleep_for(5ms))
    if (Clock::now() > deadline) return false;
  return true;
}

// Without a path in the entity, the program is sought from the place of this library, not from the
// working directory. A given path is joined to the model's folder.
std::string programOf(const BREMDM_Handle& model, const BRADM_Entity& service) {
  const std::string given = service.attributes.text(kBREM_ATTRIB_BREMSERVICE_EXECPATH);
  return given.empty() ? platform::canonicalPath(platform::ownLibraryFolder() + "/../bin/lfservice")
                       : platform::joinPath(model.folder, given);
}

}  // namespace

// For callers that cannot go on without the service; pingService and isServiceActive use
// findService, where null is an answer. It must return the model's own entity and no copy, as
// startService compares its address with the agent's.
const BRADM_Entity& serviceNamed(const BREMDM_Handle& model, const std::string& name) {
  return findUniqueEntity(model, kBREM_ENTITY_SERVICE,
                          AttributeList().add(kBREM_ATTRIB_BREMSERVICE_NAME, name).get());
}

const BRADM_Entity& agentOf(const BREMDM_Handle& model) {
  const BRADM_Entity* agent = findAgent(model);
  if (!agent) throw AdminError(kBREMDM_ERR_NO_AGENT, model.path);
  return *agent;
}

void manageService(const BREMDM_Handle& model, const std::string& name, const BREV_Event& event) {
  // A start cannot go through the queue, because no process reads it yet.
  if (event.id == kBREV_START_SERVICE) {
    const std::string named = event.attributes.text(kBREM_ATTRIB_BREMSERVICE_NAME);
    return startService(model, named.empty() ? name : named);
  }
  const ServiceFiles files(model, serviceNamed(model, name));
  const bool isStop = event.id == kBREV_STOP_SERVICE;
  try {
    // The queue is detached at the end of this statement, before the wait for the process below.
    ask(*attach(files), event, kLongestWait);
  } catch (const OtherVersion&) {
    // A process that cannot be asked for this reason can still be told to stop by a signal. Other
    // events fail, and so does a stop whose signal finds no process.
    if (!isStop || !platform::signalOwnerOf(files.process, SIGTERM)) throw;
  } catch (const AdminError& error) {
    // After a timeout SIGTERM is not tried. Once the signal is sent, control goes on to the wait
    // below, as after a proper answer.
    if (!isStop || !isTimeOut(error) || !platform::signalOwnerOf(files.process, SIGKILL)) throw;
  }
  // For a stop, the answer is not the end: the caller may rely on the process being gone, so it is
  // watched until then.
  if (!isStop || endsWithin(kLongestWait, files)) return;
  // It has answered, but some work in it doesn't come to an end.
  if (!platform::signalOwnerOf(files.process, SIGKILL) || !endsWithin(kLongestWait, files))
    throw AdminError(kBREMDM_ERR_QUEUE_TIMEOUT, files.name + " does not end");
}

bool pingService(const BREMDM_Handle& model, const std::string& name) {
  const BRADM_Entity* service = findService(model, name);
  if (!service) return false;
  const ServiceFiles files(model, *service);
  // The deadline is for failures that may pass, such as a queue that is replaced between attaching
  // and asking. A timeout gives the answer no at once, since the full wait is already over.
  for (const auto deadline = Clock::now() + kLongestRepair;; std::this_thread::sleep_for(20ms)) {
    if (!isActive(files)) return false;
    try {
      ask(*attach(files), makeEvent(kBREV_PING, name), kLongestWait);
      return true;
    } catch (const AdminError& error) {
      if (isTimeOut(error) || Clock::now() > deadline) return false;
    }
  }
}

bool isServiceActive(const BREMDM_Handle& model, const std::string& name) {
  const BRADM_Entity* service = findService(model, name);
  return service && isActive(ServiceFiles(model, *service));
}

// An agent first starts the registered services, one after the other.
void startService(const BREMDM_Handle& model, const std::string& name) {
  // Has to stay first: further down, the model decides which program is run.
  requireHarmless(model);
  const BRADM_Entity& service = serviceNamed(model, name);
  // Compares addresses, not names. An agent in a model with four services, itself included, gets 4
  // * 8 = 32 seconds; any other service gets 8.
  const auto mayStartOthers = findAgent(model) == &service;
  const auto starts = mayStartOthers ? findEntities(model, kBREM_ENTITY_SERVICE).size() : 1;
  // The quoted words are how the program tells that it is ready. If it worded this differently, a
  // good start would be taken for a failure.
  const platform::StartReport report = platform::startDetached(
      {programOf(model, service), "-datamodel", model.path, "-servicename", name}, "listening on ",
      starts * kLongestStart);
  if (report.isReady) return;
  // Line ends have to go before the full stop can be seen: "Port in use.\n" becomes "Port in use".
  std::string reason(platform::trim(report.output, " \n"));
  if (reason.ends_with('.')) reason.pop_back();  // the message adds its own
  throw AdminError(
      AdminResult::CannotStartService,
      name + ": " +
          (reason.empty() ? "its program did not begin to listen, and was ended" : reason));
}

}  // namespace svclayer

using namespace svclayer;

int EventQueue_AttachFromEntity(EventQueue** queue, const BREMDM_Handle* model,
                                const BRADM_Entity* service, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    // Checked first, as the next line writes through queue. That line puts null there before
    // attaching, so a failure leaves no old pointer behind. On success the caller owns the queue
    // until EventQueue_Detach.
    requireArguments(queue && model && service);
    *queue = nullptr;
    *queue = attach(ServiceFiles(*model, *service)).release();
  });
}

int EventQueue_AttachAgent(EventQueue** queue, const BREMDM_Handle* model,
                           ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(queue && model);
    *queue = nullptr;
    *queue = attach(ServiceFiles(*model, agentOf(*model))).release();
  });
}

// Takes the queue over and deletes it. Null is allowed, and deletes nothing.
int EventQueue_Detach(EventQueue* queue, ERRLIB_ErrorStack*) {
  std::unique_ptr<EventQueue> owned(queue);
  return 0;
}

int EventQueue_SendEvents(EventQueue* queue, std::span<const BREV_Event> events,
                          int32_t milliseconds, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(queue);
    // Sends in order and stops at the first failure; the events before it stay carried out. The
    // patience is for each event, so three of them may take 15 seconds.
    for (const BREV_Event& event : events)
      ask(*queue, event, std::chrono::milliseconds(milliseconds));
  });
}

int BRADM_Management_Agent(const BREMDM_Handle* model, const BREV_Event* event,
                           ERRLIB_ErrorStack* errors) {
  // Adds a general error on top of the one that the failed call has already recorded.
  const auto fail = [errors](AdminResult code) {
    return pushError(errors, kServerAdministratorModule, uint32_t(code), {},
                     "BRADM_Management_Agent");
  };
  EventQueue* queue = nullptr;
  if (EventQueue_AttachAgent(&queue, model, errors) != 0)
    return fail(AdminResult::CannotAttachToQueue);
  // Owns the queue from here on, so that both returns below detach it.
  const std::unique_ptr<EventQueue> attached(queue);
  if (!event || EventQueue_SendEvents(queue, {event, 1}, INT32_MAX, errors) != 0)
    return fail(AdminResult::CannotSendEvent);
  return 0;
}

int BRADM_Management_Service(const BREMDM_Handle* model, const char* service,
                             const BREV_Event* event, ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && event);
    // The name may be missing, because a start can take it from the event.
    manageService(*model, service ? service : "", *event);
  });
}

int BRADM_Management_ServicePing(const BREMDM_Handle* model, const char* service, bool* answers,
                                 ERRLIB_ErrorStack* errors) {
  // No answer is a result, not an error: it gives 0 and false. When this returns 1, *answers is
  // left as it was.
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && service && answers);
    *answers = pingService(*model, service);
  });
}

int BRADM_Management_IsServiceActive(const BREMDM_Handle* model, const char* service,
                                     bool* isActive, ERRLIB_ErrorStack* errors) {
  // The parameter hides the function isActive in this body.
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && service && isActive);
    *isActive = isServiceActive(*model, service);
  });
}

int BRADM_Management_ServiceStart(const BREMDM_Handle* model, const char* service,
                                  ERRLIB_ErrorStack* errors) {
  return reportingAdminErrors(errors, [&] {
    requireArguments(model && service);
    startService(*model, service);
  });
}
