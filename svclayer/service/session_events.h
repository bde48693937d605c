// A session as an administrator sees it: its number, its row in the service's queue, and the events
// that it raises. Without a profile all of this costs a test of one bit for each event.
#pragma once

#include <memory>
#include <string_view>

#include "svclayer/events/event.h"

namespace svclayer {

class BREMSRVC;
class BREMTRACE;

class SessionEvents {
 public:
  explicit SessionEvents(BREMSRVC& service);
  ~SessionEvents();

  int32_t number() const { return number_; }
  bool wants(BREV_EventId id) const { return wanted_ >> id & 1 && isOwn(); }

  // `fill` adds the attributes that follow the session's number. Never throws.
  template <typename Fill>
  void raise(BREV_EventId id, Fill fill) noexcept {
    if (!wants(id)) return;
    try {
      fill(beginEvent());
      endEvent(id);
    } catch (const std::exception&) {
      // No failure here fails the client's request.
    }
  }
  void raise(BREV_EventId id) noexcept {
    raise(id, [](AttributeList&) {});
  }
  // Sends what has been raised.
  void flush() noexcept;

  // Reads the session's row and gives its mask to the trace. False once an administrator has
  // stopped the session.
  bool follow(BREMTRACE& trace);
  // Whether an administrator can stop it, and whether one has. Any thread may ask.
  bool canBeStopped() const;
  bool isStopped() const;

 private:
  struct Watch;
  // A forked child has only inherited the session: the events are its parent's to raise, and the
  // locks on the event files don't tell the two apart.
  bool isOwn() const;
  AttributeList& beginEvent();
  void endEvent(BREV_EventId id);

  int32_t number_ = 0;
  uint64_t wanted_ = 0;
  std::unique_ptr<Watch> watch_;
};

// A text as an event may hold it: cut to size, and hidden whole if it may hold a password.
std::string eventText(std::string_view text);
// CREATE USER and its kin give a password after one word. The text may be of either width.
bool mayHoldPassword(std::string_view text);

}  // namespace svclayer
