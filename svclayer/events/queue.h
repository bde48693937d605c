// Where the processes of one service meet. For libsvclayer.so itself; tools use management.h.
//
// NAME.queue2 is written by all whose applications are watched: a ring of events that the service's
// process reads, the next session number, and a table of the sessions of all processes. Through
// NAME.control2 the service is managed, and manages the sessions. So only its owner and root may
// write that, and the kernel sees to it; applications read it.
//
// Nothing stays locked when a process is killed, and nobody waits long for one that is frozen.
// Threads may share a queue, but only one at a time may read its events.
#pragma once

#include <chrono>
#include <functional>

#include "svclayer/config/service_places.h"
#include "svclayer/events/ring.h"

namespace svclayer {

// What the receiver is to do with an event. It is the record's tag; any higher tag is the ticket of
// a management event.
enum QueueTag : uint32_t {
  // An application's event, for the tree of its service.
  kForService = 1,
  // A service's event, for the agent's entries of its profiles.
  kForAgent = 2,
  kFirstTicket = 16,
};

// The service's process runs, but was started before an upgrade and reads another queue.
struct OtherVersion : AdminError {
  explicit OtherVersion(const std::string& service)
      : AdminError(kBREMDM_ERR_QUEUE,
                   service + " was started by another version, so start it anew") {}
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
  // `control` may be null.
  SessionSeat(platform::File queue, std::shared_ptr<const SharedFile> control, size_t index,
              const SessionRow& row);
  SessionSeat(const SessionSeat&) = delete;
  ~SessionSeat();

  // As the service wants the session to be.
  SessionRow read() const;

 private:
  platform::File queue_;
  const platform::UnsharedDescriptor unshared_;
  const std::shared_ptr<const SharedFile> control_;
  const size_t index_;
  const SessionRow row_;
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

  // False when the file has been deleted, moved or damaged: a new EventQueue is needed then.
  // Without a sound file, the other functions do nothing, or find nothing.
  bool isSound() const;
  // Whether its control file could be opened. An application can do without.
  bool hasControl() const { return control_ != nullptr; }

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
  // Sends a management event and returns its result. Throws AdminError when none comes, which is
  // OtherVersion if nobody reads it.
  svclayer::protocol::AdminResult ask(const BREV_Event& event, std::chrono::milliseconds patience);

  // ---- Receiving ----

  // Where the next event will be written, and the next one that nobody has read.
  uint64_t position() const;
  uint64_t unreadPosition() const;
  // For the service's process: whether applications that were started before an upgrade write to
  // the queue of their version, which nobody reads.
  bool hasFormerMembers() const;
  // To be called by the process that has just become the service's. It passes over the events
  // before `position`, which were meant for another, and removes what an upgrade has left.
  void beginReceiving(uint64_t position);
  // Has the applications know that their events are read. To be called now and then: a lock of some
  // reader of the control file may have prevented it.
  void showItself();
  // Hands over all that have arrived, and returns whether there were any.
  bool receive(const std::function<void(uint32_t tag, const svclayer::EventView&)>& take);
  void answer(uint32_t ticket, svclayer::protocol::AdminResult result);
  // Returns early when an event arrives, or at `wake`.
  void waitForEvents(std::chrono::milliseconds longest);
  void wake();

 private:
  // The mapped word on which the receiver sleeps. Only the kernel touches it, which survives it
  // when someone cuts the file short.
  class Bell {
   public:
    explicit Bell(const platform::File& file);
    Bell(const Bell&) = delete;
    ~Bell();
    void wait(std::chrono::milliseconds longest) const;
    void ring() const;

   private:
    void* page_;
  };

  void openControl(Role role);
  void removeFormerQueue() const;
  bool isQueueSound() const;
  std::vector<svclayer::SessionRow> rows() const;
  std::optional<size_t> findRow(int32_t session) const;
  bool isHeld(size_t index) const;
  bool change(int32_t session, const std::function<void(svclayer::SessionRow&)>& edit);
  bool trySend(svclayer::RecordBatch& records);
  uint32_t tryAsk(const BREV_Event& event);
  void wakeReceiver();
  bool isOwnersOnly() const;
  bool isReceiverThere() const;
  bool isReadByItsProcess() const;
  bool receiveFrom(const svclayer::SharedFile& file, bool isControl,
                   const std::function<void(uint32_t tag, const svclayer::EventView&)>& take);

  const svclayer::ServiceFiles files_;
  std::unique_ptr<svclayer::SharedFile> file_;
  // Null when this process may not even read it.
  std::shared_ptr<svclayer::SharedFile> control_;
  std::unique_ptr<Bell> bell_;
  // The receiver's alone: the control file opened once more, with a lock that all who may read it
  // can see, and only those who may write it can take.
  platform::File receiversLock_;

  std::mutex sendMutex_;
  bool isDropping_ = false;
  // What `hasReceiver` has last found, and when.
  bool hadReceiver_ = false;
  uint32_t checkedGeneration_ = 0;
  time_t checkedAt_ = 0;

  std::mutex seatMutex_;
};
