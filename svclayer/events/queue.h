// NAME.queue, where the processes of one service meet: a ring of events that the service's process
// reads, the next session number, and a table of the sessions of all processes. For libsvclayer.so
// itself; tools use management.h.
//
// Nothing stays locked when a process is killed, and nobody waits long for one that is frozen.
// Threads may share a queue, but only one at a time may read its events.
#pragma once

#include <chrono>
#include <functional>

#include "svclayer/config/service_places.h"
#include "svclayer/events/ring.h"

namespace svclayer {

struct QueueHeader;

// What the receiver is to do with an event. It is the record's tag; any higher tag is the ticket of
// a management event.
enum QueueTag : uint32_t {
  // An application's event, for the tree of its service.
  kForService = 1,
  // A service's event, for the agent's entries of its profiles.
  kForAgent = 2,
  kFirstTicket = 16,
};

struct SessionRow {
  enum Flag : uint32_t {
    kStopped = 1,
    // The service's process has raised the session's closing events for it.
    kClosed = 2,
    // Its mask was set for it alone, and no longer follows the service's.
    kHasOwnMask = 4,
  };

  // 0 in a free row.
  int32_t number;
  int32_t process;
  uint32_t mask;
  uint32_t flags;
};

// A session's hold on its row, which ends with this object or with the process.
class SessionSeat {
 public:
  SessionSeat(platform::File file, uint64_t offset, int32_t number);
  SessionSeat(const SessionSeat&) = delete;
  ~SessionSeat();

  // Nothing when the file has been damaged.
  std::optional<SessionRow> read() const;

 private:
  platform::File file_;
  const uint64_t offset_;
  const int32_t number_;
  const int32_t process_;
};

}  // namespace svclayer

struct EventQueue {
  enum Role {
    // Needs the queue to be there.
    kAdministrator,
    // Makes it if it is missing or damaged.
    kMember,
  };
  // Throws AdminError.
  EventQueue(svclayer::ServiceFiles files, Role role);

  // False when the file has been deleted or damaged: a new EventQueue is needed then. The other
  // functions do nothing, or find nothing, on such a queue.
  bool isSound() const;

  // ---- Sessions ----

  // The number, and the seat unless the table is full.
  std::pair<int32_t, std::unique_ptr<svclayer::SessionSeat>> addSession(uint32_t mask);
  void setNextSessionNumber(int32_t number);
  // The rows of the sessions whose processes still run.
  std::vector<svclayer::SessionRow> sessions() const;
  // False when there is no such session.
  bool addFlags(int32_t session, uint32_t flags);
  bool setMask(int32_t session, uint32_t mask);
  // The mask that an administrator gave the running service, in place of the configured one.
  std::optional<uint32_t> serviceMask() const;
  void setServiceMask(std::optional<uint32_t> mask);

  // ---- Sending ----

  // Whether the service's process runs. That it has ended may be noticed a second late.
  bool hasReceiver();
  // Waits 50 ms for room, and then drops records without waiting until there is room again.
  void send(svclayer::RecordBatch& records);
  // Sends a management event and returns its result. Throws AdminError when none comes.
  svclayer::protocol::AdminResult ask(const BREV_Event& event, std::chrono::milliseconds patience);

  // ---- Receiving ----

  // Where the next event will be written.
  uint64_t position() const;
  // To be called by the process that has just become the service's. It passes over the events
  // before `position`, which were meant for another.
  void beginReceiving(uint64_t position);
  // Hands over all that have arrived, and returns whether there were any.
  bool receive(const std::function<void(uint32_t tag, const svclayer::EventView&)>& take);
  void answer(uint32_t ticket, svclayer::protocol::AdminResult result);
  // Returns early when an event arrives, or at `wake`.
  void waitForEvents(std::chrono::milliseconds longest);
  void wake();

 private:
  svclayer::QueueHeader& header() const;
  svclayer::SessionRow* findRow(int32_t session) const;
  bool isHeld(const svclayer::SessionRow& row) const;
  bool trySend(svclayer::RecordBatch& records);

  const svclayer::ServiceFiles files_;
  std::unique_ptr<svclayer::SharedFile> file_;
  svclayer::Ring ring_;

  std::mutex sendMutex_;
  bool isDropping_ = false;
  // What `hasReceiver` has last found, and when.
  bool hadReceiver_ = false;
  uint32_t checkedGeneration_ = 0;
  time_t checkedAt_ = 0;

  std::mutex seatMutex_;
};
