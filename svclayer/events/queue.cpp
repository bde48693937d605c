// Senders take turns under the file's lock. The receiver takes none: it owns `tail` as they own
// `head`, so it cannot hold an application up when it freezes. It sleeps on a futex.
//
// A row of the table belongs to whoever holds a lock on its first byte. Such a lock goes with its
// process, which tells that a session has gone without trusting a stored process number.
#include "svclayer/events/queue.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

#include "platform/paths.h"

namespace svclayer {

constexpr size_t kSessionRows = 1024;
constexpr size_t kResultSlots = 256;

struct QueueHeader {
  uint64_t magic;
  uint64_t head, tail;
  int32_t lastSession;
  uint32_t lastTicket;
  // Counts the starts of the service's process.
  uint32_t generation;
  uint32_t isReceiverAsleep;
  uint32_t hasServiceMask, serviceMask;
  // For a management event, at its ticket's remainder: the ticket above the lowest byte, and in
  // that byte the result.
  uint32_t results[kResultSlots];
  SessionRow rows[kSessionRows];
};

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using protocol::AdminResult;

constexpr uint64_t kMagic = 0x314555455551464C;  // "LFQUEUE1"
constexpr size_t kRingSize = 1 << 20;
constexpr size_t kFileSize = sizeof(QueueHeader) + kRingSize;
constexpr auto kPatienceWithFullRing = 50ms;

constexpr uint32_t kTickets = 1 << 24;
constexpr uint32_t kAwaited = 0xFF;
constexpr uint32_t slotValue(uint32_t ticket, uint32_t result) { return ticket << 8 | result; }

void futexWait(uint32_t& word, uint32_t whileItIs, std::chrono::milliseconds longest) {
  const timespec timeout{longest / 1s, (longest % 1s) / 1ns};
  syscall(SYS_futex, &word, FUTEX_WAIT, whileItIs, &timeout);
}

void futexWake(uint32_t& word) { syscall(SYS_futex, &word, FUTEX_WAKE, INT32_MAX); }

uint64_t offsetOfRow(size_t index) {
  return offsetof(QueueHeader, rows) + index * sizeof(SessionRow);
}

struct flock firstByteAt(uint64_t offset) {
  return {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = off_t(offset), .l_len = 1};
}

}  // namespace

SessionSeat::SessionSeat(platform::File file, uint64_t offset, int32_t number)
    : file_(std::move(file)), offset_(offset), number_(number), process_(getpid()) {}

SessionSeat::~SessionSeat() {
  // A forked child has only inherited the seat.
  const SessionRow free{};
  if (getpid() == process_ && read())
    std::ignore = pwrite(file_.descriptor(), &free, sizeof free, offset_);
}

// Not through the mapping: that would kill the application if someone cut the file short.
std::optional<SessionRow> SessionSeat::read() const {
  SessionRow row;
  if (pread(file_.descriptor(), &row, sizeof row, offset_) != sizeof row || row.number != number_)
    return std::nullopt;
  return row;
}

}  // namespace svclayer

using namespace svclayer;

EventQueue::EventQueue(ServiceFiles files, Role role) try : files_(std::move(files)) {
  const auto open = [&] {
    file_ =
        role == kAdministrator
            ? std::make_unique<SharedFile>(platform::File::open(files_.queue, O_RDWR), true)
            : SharedFile::openOrCreate(
                  files_.queue, {reinterpret_cast<const char*>(&kMagic), sizeof kMagic}, kFileSize);
  };
  open();
  if (!isSound() && role == kMember) {
    // Under the lock, so that of several who find the damage none deletes another's new file.
    if (file_->lock() && file_->isInUse()) platform::removeFile(files_.queue);
    open();
  }
  if (!isSound()) throw AdminError(kBREMDM_ERR_QUEUE, files_.queue + " is damaged");
  ring_ = Ring(file_->bytes().subspan(sizeof(QueueHeader)));
} catch (const std::system_error& error) {
  throw AdminError(kBREMDM_ERR_QUEUE, error.what());
}

QueueHeader& EventQueue::header() const {
  return *reinterpret_cast<QueueHeader*>(file_->bytes().data());
}

bool EventQueue::isSound() const {
  return file_->bytes().size() == kFileSize && file_->isInUse() &&
         loadShared(header().magic) == kMagic;
}

std::pair<int32_t, std::unique_ptr<SessionSeat>> EventQueue::addSession(uint32_t mask) {
  platform::File own = platform::File::tryOpen(files_.queue, O_RDWR | O_NOFOLLOW);
  if (!isSound()) return {};
  std::lock_guard lock(seatMutex_);
  int32_t number;
  do number = (std::atomic_ref(header().lastSession).fetch_add(1) + 1u) & INT32_MAX;
  while (number == 0 || findRow(number));

  // The rows that killed processes have left come last: each costs a system call to find.
  for (bool takesAny : {false, true}) {
    for (size_t index = 0; own && index < kSessionRows; ++index) {
      SessionRow& row = header().rows[index];
      struct flock range = firstByteAt(offsetOfRow(index));
      if ((!takesAny && loadShared(row.number) != 0) ||
          fcntl(own.descriptor(), F_OFD_SETLK, &range) != 0)
        continue;
      storeShared(row.process, getpid());
      storeShared(row.mask, mask);
      storeShared(row.flags, 0);
      storeShared(row.number, number);
      return {number, std::make_unique<SessionSeat>(std::move(own), offsetOfRow(index), number)};
    }
  }
  return {number, nullptr};
}

void EventQueue::setNextSessionNumber(int32_t number) {
  if (isSound()) storeShared(header().lastSession, std::max(number, 1) - 1);
}

bool EventQueue::isHeld(const SessionRow& row) const {
  struct flock range = firstByteAt(offsetOfRow(&row - header().rows));
  return fcntl(file_->file().descriptor(), F_OFD_GETLK, &range) == 0 && range.l_type != F_UNLCK;
}

SessionRow* EventQueue::findRow(int32_t session) const {
  for (SessionRow& row : header().rows)
    if (session != 0 && loadShared(row.number) == session && isHeld(row)) return &row;
  return nullptr;
}

std::vector<SessionRow> EventQueue::sessions() const {
  std::vector<SessionRow> found;
  if (!isSound()) return found;
  for (const SessionRow& row : header().rows)
    if (const int32_t number = loadShared(row.number); number != 0 && isHeld(row))
      found.push_back(
          {number, loadShared(row.process), loadShared(row.mask), loadShared(row.flags)});
  return found;
}

bool EventQueue::addFlags(int32_t session, uint32_t flags) {
  SessionRow* row = isSound() ? findRow(session) : nullptr;
  if (row) std::atomic_ref(row->flags).fetch_or(flags);
  return row;
}

bool EventQueue::setMask(int32_t session, uint32_t mask) {
  SessionRow* row = isSound() ? findRow(session) : nullptr;
  if (row) storeShared(row->mask, mask);
  return row;
}

std::optional<uint32_t> EventQueue::serviceMask() const {
  if (!isSound() || !loadShared(header().hasServiceMask)) return std::nullopt;
  return loadShared(header().serviceMask);
}

void EventQueue::setServiceMask(std::optional<uint32_t> mask) {
  if (!isSound()) return;
  storeShared(header().serviceMask, mask.value_or(0));
  storeShared(header().hasServiceMask, mask.has_value());
}

bool EventQueue::hasReceiver() try {
  std::lock_guard lock(sendMutex_);
  const time_t now = time(nullptr);
  if (hadReceiver_ && checkedAt_ == now) return true;
  // A process that has just started must be noticed at once.
  uint32_t generation = 0;
  file_->file().readAt(offsetof(QueueHeader, generation), &generation, sizeof generation);
  if (std::exchange(checkedAt_, now) != now || generation != checkedGeneration_)
    hadReceiver_ = files_.isActive();
  checkedGeneration_ = generation;
  return hadReceiver_;
} catch (const std::system_error&) {
  return false;
}

// All of the records, or none when there is no room.
bool EventQueue::trySend(RecordBatch& records) {
  if (!file_->lock()) return false;
  const std::lock_guard otherProcesses(*file_, std::adopt_lock);
  if (!isSound()) return false;
  const uint64_t tail = loadShared(header().tail);
  uint64_t head = loadShared(header().head);
  bool fits = head - tail <= kRingSize;
  records.forEach([&](std::span<char> record) {
    fits = fits && head - tail + record.size() <= kRingSize;
    if (fits) ring_.write(std::exchange(head, head + record.size()), record);
  });
  if (fits) storeShared(header().head, head);
  if (loadShared(header().isReceiverAsleep)) {
    storeShared(header().isReceiverAsleep, false);
    futexWake(header().isReceiverAsleep);
  }
  return fits;
}

void EventQueue::send(RecordBatch& records) {
  std::lock_guard lock(sendMutex_);
  // A full ring is waited for once. While the receiver stays behind, later events are dropped at
  // once.
  bool isSent = trySend(records);
  if (!isSent && !isDropping_) {
    for (const auto deadline = Clock::now() + kPatienceWithFullRing;
         !isSent && Clock::now() < deadline; isSent = trySend(records))
      std::this_thread::sleep_for(1ms);
  }
  isDropping_ = !isSent;
}

AdminResult EventQueue::ask(const BREV_Event& event, std::chrono::milliseconds patience) {
  constexpr auto kBetweenChecks = 10ms;
  const auto deadline = Clock::now() + patience;
  const uint32_t ticket =
      kFirstTicket + std::atomic_ref(header().lastTicket).fetch_add(1) % (kTickets - kFirstTicket);
  uint32_t& slot = header().results[ticket % kResultSlots];
  const uint32_t awaited = slotValue(ticket, kAwaited);
  storeShared(slot, awaited);
  RecordBatch record;
  record.add(event, ticket);

  for (bool isSent = false;;) {
    if (!isSent) {
      std::lock_guard lock(sendMutex_);
      isSent = trySend(record);
    }
    futexWait(slot, awaited, kBetweenChecks);
    // Asked first, since a process may answer and end at once.
    const bool isActive = files_.isActive();
    if (!isSound()) throw AdminError(kBREMDM_ERR_QUEUE, files_.queue + " is damaged");
    uint32_t value = loadShared(slot);
    if (value != awaited && value >> 8 == ticket) return AdminResult(value & 0xFF);
    if (!isActive) throw AdminError(AdminResult::CannotSendEvent, files_.name + " has stopped");
    // Taking the ticket back keeps a process that wakes up later from acting on it.
    if (Clock::now() >= deadline && std::atomic_ref(slot).compare_exchange_strong(value, 0))
      throw AdminError(kBREMDM_ERR_QUEUE_TIMEOUT, files_.name + " does not answer");
  }
}

uint64_t EventQueue::position() const { return isSound() ? loadShared(header().head) : 0; }

void EventQueue::beginReceiving(uint64_t position) {
  if (!isSound()) return;
  storeShared(header().tail, position);
  storeShared(header().hasServiceMask, false);
  std::atomic_ref(header().generation).fetch_add(1);
}

bool EventQueue::receive(const std::function<void(uint32_t, const EventView&)>& take) {
  if (!isSound()) return false;
  const uint64_t head = loadShared(header().head);
  uint64_t tail = loadShared(header().tail);
  const bool hasEvents = tail != head;
  while (tail != head) {
    const auto record = head - tail <= kRingSize ? ring_.read(tail, head - tail) : std::nullopt;
    // After a damaged record nothing says where the next one begins.
    storeShared(header().tail, tail = record ? tail + record->size : head);
    if (!record) break;
    const uint32_t tag = record->tag;
    if (tag < kFirstTicket ||
        loadShared(header().results[tag % kResultSlots]) == slotValue(tag, kAwaited))
      take(tag, record->event);
  }
  return hasEvents;
}

void EventQueue::answer(uint32_t ticket, AdminResult result) {
  if (!isSound()) return;
  uint32_t& slot = header().results[ticket % kResultSlots];
  storeShared(slot, slotValue(ticket, uint32_t(result)));
  futexWake(slot);
}

void EventQueue::waitForEvents(std::chrono::milliseconds longest) {
  if (!isSound()) return;
  storeShared(header().isReceiverAsleep, true);
  if (loadShared(header().head) == loadShared(header().tail))
    futexWait(header().isReceiverAsleep, true, longest);
}

void EventQueue::wake() {
  if (!isSound()) return;
  storeShared(header().isReceiverAsleep, false);
  futexWake(header().isReceiverAsleep);
}
