// An application that may not open the service's files goes unwatched, and works as ever.
#include "svclayer/service/session_events.h"

#include <unistd.h>

#include "platform/text.h"
#include "svclayer/events/event_router.h"
#include "svclayer/service/service.h"

namespace svclayer {
namespace {

// As far as this account may know.
bool isProcessRunning(const ServiceFiles& files) try {
  return files.isActive();
} catch (const std::system_error&) {
  return false;
}

}  // namespace

struct SessionEvents::Watch {
  Watch(std::shared_ptr<EventRouter> router, std::shared_ptr<EventQueue> queue,
        std::unique_ptr<SessionSeat> seat)
      : source(router->files().name),
        // Without a row the service's process would take the session for one that has gone.
        outbox(router, seat ? queue : nullptr),
        seat(std::move(seat)) {}

  const pid_t process = getpid();
  const std::string source;
  Outbox outbox;
  const std::unique_ptr<SessionSeat> seat;
  AttributeList attributes;
  bool hasEvents = false;
  bool isStopped = false;
};

SessionEvents::SessionEvents(BREMSRVC& service) {
  std::shared_ptr<EventQueue> queue;
  std::unique_ptr<SessionSeat> seat;
  const std::shared_ptr<EventRouter> router = service.router();
  if (router) {
    try {
      queue = router->queue();
      static std::atomic<bool> hasReported = false;
      const bool hasReceiver = queue->hasReceiver();
      if (!hasReceiver && !hasReported && isProcessRunning(router->files()) &&
          !hasReported.exchange(true))
        router->report(
            "Its process does not watch this application. If that was started before an upgrade, "
            "start it anew.");
      const auto setByAdministrator = hasReceiver ? queue->serviceMask() : std::nullopt;
      std::tie(number_, seat) =
          queue->addSession(setByAdministrator.value_or(service.trace().mask()));
    } catch (const std::runtime_error& fault) {
      router->report(std::string("A session is not watched: ") + fault.what());
    }
  }
  if (number_ == 0) {
    number_ = service.nextConnectionNumber();
    return;
  }
  watch_ = std::make_unique<Watch>(router, queue, std::move(seat));
  for (int32_t id = 0; id <= kBREV_LAST_EVENT; ++id) wanted_ |= uint64_t{router->wants(id)} << id;
}

SessionEvents::~SessionEvents() { flush(); }

bool SessionEvents::isOwn() const { return watch_ && watch_->process == getpid(); }

AttributeList& SessionEvents::beginEvent() {
  BREM_AttrList_Init(watch_->attributes.get());
  return watch_->attributes.add(kBREM_EVATTRIB_SESSIONID, number_);
}

void SessionEvents::endEvent(BREV_EventId id) {
  EventView event;
  event.id = id;
  event.time = time(nullptr);
  event.source = watch_->source;
  event.attributes = watch_->attributes.get();
  watch_->hasEvents = true;
  watch_->outbox.add(event);
}

void SessionEvents::flush() noexcept try {
  if (watch_ && std::exchange(watch_->hasEvents, false) && isOwn()) watch_->outbox.send();
} catch (const std::exception&) {
  watch_->outbox.discard();
}

bool SessionEvents::follow(BREMTRACE& trace) {
  if (!canBeStopped()) return true;
  const SessionRow row = watch_->seat->read();
  trace.setMask(row.mask);
  watch_->isStopped |= row.flags & SessionRow::kStopped;
  if (row.flags & SessionRow::kClosed) wanted_ = 0;
  return !watch_->isStopped;
}

bool SessionEvents::canBeStopped() const { return watch_ && watch_->seat; }

bool SessionEvents::isStopped() const { return watch_->seat->read().flags & SessionRow::kStopped; }

std::string eventText(std::string_view text) {
  constexpr size_t kLongest = 32000;
  return std::string(mayHoldPassword(text) ? "********" : platform::cutText(text, kLongest));
}

// SQL gives a password as "CREATE USER ... IDENTIFIED BY ...", and either half may be mistyped.
// Zero bytes are dropped like blanks, so that the words are also found in the UTF-16 of a packet.
bool mayHoldPassword(std::string_view text) {
  std::string letters;
  for (char byte : text)
    if (byte != '\0' && !platform::isSpace(byte)) letters += platform::asciiUpper(byte);
  const auto holds = [&](std::string_view words) { return letters.find(words) != letters.npos; };
  return holds("IDENTIFIED") || holds("CREATEUSER") || holds("ALTERUSER");
}

}  // namespace svclayer
