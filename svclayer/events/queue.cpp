// Senders take turns under the file's lock. The receiver takes none: it owns `tail` as they own
// `head`, so it cannot hold an application up when it freezes. It sleeps on a futex.
//
// A row of the table belongs to whoever holds a lock on its first byte. Such a lock goes with its
// process, which tells that a session has gone without trusting a stored process number.
#include "svclayer/events/queue.h"

#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"

namespace svclayer {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using protocol::AdminResult;

constexpr size_t kSessionRows = 1024;
constexpr size_t kResultSlots = 256;

// How both files begin.
struct RingState {
  uint64_t magic;
  uint64_t head, tail;
};

struct QueueHeader {
  RingState ring;
  int32_t lastSession;
  // Counts the starts of the service's process.
  uint32_t generation;
  uint32_t isReceiverAsleep;
  uint32_t unused;
  SessionRow rows[kSessionRows];
};

struct ControlHeader {
  RingState ring;
  uint32_t lastTicket;
  uint32_t hasServiceMask, serviceMask;
  uint32_t unused;
  // For a management event, at its ticket's remainder: the ticket above the lowest byte, and in
  // that byte the result.
  uint32_t results[kResultSlots];
  // What the service wants of the session in the same row of the queue. One for another session is
  // an old one.
  SessionRow orders[kSessionRows];
};

constexpr uint64_t kMagic = 0x324555455551464C;  // "LFQUEUE2"
const std::string_view kFileHead(reinterpret_cast<const char*>(&kMagic), sizeof kMagic);
constexpr size_t kRingSize = 1 << 20, kControlRingSize = 1 << 16;
constexpr size_t kFileSize = sizeof(QueueHeader) + kRingSize;
constexpr size_t kControlFileSize = sizeof(ControlHeader) + kControlRingSize;
constexpr auto kPatienceWithFullRing = 50ms;
// From when the service's process shows itself until it reads its queue.
constexpr auto kLongestBeginning = 500ms;

constexpr uint32_t kTickets = 1 << 24;
constexpr uint32_t kAwaited = 0xFF;
constexpr uint32_t slotValue(uint32_t ticket, uint32_t result) { return ticket << 8 | result; }
constexpr uint64_t offsetOfSlot(uint32_t ticket) {
  return offsetof(ControlHeader, results) + ticket % kResultSlots * sizeof(uint32_t);
}

constexpr uint64_t offsetOfRow(size_t index) {
  return offsetof(QueueHeader, rows) + index * sizeof(SessionRow);
}
constexpr uint64_t offsetOfOrder(size_t index) {
  return offsetof(ControlHeader, orders) + index * sizeof(SessionRow);
}

struct flock firstByteAt(uint64_t offset) {
  return {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = off_t(offset), .l_len = 1};
}

bool isLocked(const platform::File& file, struct flock range) {
  return fcntl(file.descriptor(), F_OFD_GETLK, &range) == 0 && range.l_type != F_UNLCK;
}

bool isSoundFile(const SharedFile& file, size_t size) {
  return file.size() == size && file.isInUse() && file.load<uint64_t>(0) == kMagic;
}

Ring ringOf(const SharedFile& file, bool isControl) {
  return isControl ? Ring(file, sizeof(ControlHeader), kControlRingSize)
                   : Ring(file, sizeof(QueueHeader), kRingSize);
}

// All of the records, or none when there is no room. Under the file's lock.
bool append(const SharedFile& file, bool isControl, const RecordBatch& records) {
  const Ring ring = ringOf(file, isControl);
  const auto [magic, head, tail] = file.loadSettled<RingState>(0);
  const std::span<const char> bytes = records.bytes();
  if (head - tail > ring.capacity() || head - tail + bytes.size() > ring.capacity()) return false;
  ring.write(head, bytes);
  file.store<uint64_t>(offsetof(RingState, head), head + bytes.size());
  return true;
}

// What the service wants of the session in a row; else the row itself. `control` may be null.
SessionRow orderFor(const SharedFile* control, size_t index, const SessionRow& row) {
  SessionRow order{};
  const bool isRead = control && pread(control->file().descriptor(), &order, sizeof order,
                                       offsetOfOrder(index)) == sizeof order;
  return isRead && order.number == row.number && order.process == row.process ? order : row;
}

}  // namespace

SessionSeat::SessionSeat(platform::File queue, std::shared_ptr<const SharedFile> control,
                         size_t index, const SessionRow& row)
    : queue_(std::move(queue)), control_(std::move(control)), index_(index), row_(row) {}

SessionSeat::~SessionSeat() {
  // A forked child has only inherited the seat.
  const SessionRow free{};
  if (getpid() == row_.process)
    std::ignore = pwrite(queue_.descriptor(), &free, sizeof free, offsetOfRow(index_));
}

SessionRow SessionSeat::read() const { return orderFor(control_.get(), index_, row_); }

}  // namespace svclayer

using namespace svclayer;

EventQueue::Bell::Bell(const platform::File& file)
    : page_(mmap(nullptr, sizeof(QueueHeader), PROT_READ, MAP_SHARED, file.descriptor(), 0)) {
  if (page_ == MAP_FAILED) throw std::system_error(errno, std::generic_category(), file.path());
}

EventQueue::Bell::~Bell() { munmap(page_, sizeof(QueueHeader)); }

void EventQueue::Bell::wait(std::chrono::milliseconds longest) const {
  const timespec timeout{longest / 1s, (longest % 1s) / 1ns};
  syscall(SYS_futex, static_cast<char*>(page_) + offsetof(QueueHeader, isReceiverAsleep),
          FUTEX_WAIT, 1, &timeout);
}

void EventQueue::Bell::ring() const {
  syscall(SYS_futex, static_cast<char*>(page_) + offsetof(QueueHeader, isReceiverAsleep),
          FUTEX_WAKE, INT32_MAX);
}

EventQueue::EventQueue(ServiceFiles files, Role role) try : files_(std::move(files)) {
  const auto open = [&] {
    if (role == kMember) {
      file_ = SharedFile::openOrCreate(files_.queue, kFileHead, kFileSize, files_.accounts,
                                       files_.formerQueue);
    } else {
      platform::File file = platform::tryOpenTrusted(files_.queue, O_RDWR, 0, files_.accounts);
      if (!file && errno == ENOENT) throw OtherVersion(files_.name);
      if (!file) throw std::system_error(errno, std::generic_category(), files_.queue);
      file_ = std::make_unique<SharedFile>(std::move(file));
    }
  };
  open();
  if (!isQueueSound() && role == kMember) {
    // Under the lock, so that of several who find the damage none replaces another's new file.
    if (file_->lock() && file_->isInUse()) file_->replace(kFileHead, kFileSize);
    open();
  }
  if (!isQueueSound()) throw AdminError(kBREMDM_ERR_QUEUE, files_.queue + " is damaged");
  bell_ = std::make_unique<Bell>(file_->file());
  openControl(role);
} catch (const std::system_error& error) {
  throw AdminError(kBREMDM_ERR_QUEUE, error.what());
}

void EventQueue::openControl(Role role) {
  const auto open = [&] {
    try {
      control_ = SharedFile::openOrCreate(files_.control, kFileHead, kControlFileSize,
                                          files_.accounts, files_.formerControl);
    } catch (const std::system_error&) {
      // An application of another account may only read it, or not even that.
      platform::File file = platform::tryOpenTrusted(files_.control, O_RDONLY, 0, files_.accounts);
      if (file) control_ = std::make_shared<SharedFile>(std::move(file));
    }
  };
  open();
  if (!control_ || isSoundFile(*control_, kControlFileSize)) return;
  try {
    if (role == kMember && control_->lock() && control_->isInUse()) {
      control_->replace(kFileHead, kControlFileSize);
      open();
    }
  } catch (const std::system_error&) {
    // Those who may not do it leave it to the service.
  }
  if (control_ && !isSoundFile(*control_, kControlFileSize)) control_ = nullptr;
}

bool EventQueue::isQueueSound() const { return isSoundFile(*file_, kFileSize); }

bool EventQueue::isSound() const { return isQueueSound() && (!control_ || control_->isInUse()); }

std::vector<SessionRow> EventQueue::rows() const {
  std::vector<SessionRow> rows(kSessionRows);
  file_->read(offsetOfRow(0), rows.data(), rows.size() * sizeof(SessionRow));
  return rows;
}

std::pair<int32_t, std::unique_ptr<SessionSeat>> EventQueue::addSession(uint32_t mask) {
  platform::File own = platform::tryOpenTrusted(files_.queue, O_RDWR, 0, files_.accounts);
  if (!isQueueSound()) return {};
  std::scoped_lock threads(seatMutex_, sendMutex_);
  const bool isAlone = file_->lock();
  int32_t number = file_->load<int32_t>(offsetof(QueueHeader, lastSession));
  do number = (number + 1u) & INT32_MAX;
  while (number == 0 || findRow(number));
  file_->store<int32_t>(offsetof(QueueHeader, lastSession), number);
  if (isAlone) file_->unlock();

  // The rows that killed processes have left come last: each costs a system call to find.
  const std::vector<SessionRow> known = rows();
  for (bool takesAny : {false, true}) {
    for (size_t index = 0; own && index < kSessionRows; ++index) {
      struct flock range = firstByteAt(offsetOfRow(index));
      if ((!takesAny && known[index].number != 0) ||
          fcntl(own.descriptor(), F_OFD_SETLK, &range) != 0)
        continue;
      const SessionRow row{number, getpid(), mask, 0};
      file_->store<SessionRow>(offsetOfRow(index), row);
      return {number, std::make_unique<SessionSeat>(std::move(own), control_, index, row)};
    }
  }
  return {number, nullptr};
}

void EventQueue::setNextSessionNumber(int32_t number) {
  if (isQueueSound())
    file_->store<int32_t>(offsetof(QueueHeader, lastSession), std::max(number, 1) - 1);
}

bool EventQueue::isHeld(size_t index) const {
  return isLocked(file_->file(), firstByteAt(offsetOfRow(index)));
}

std::optional<size_t> EventQueue::findRow(int32_t session) const {
  const std::vector<SessionRow> known = rows();
  for (size_t index = 0; session != 0 && index < known.size(); ++index)
    if (known[index].number == session && isHeld(index)) return index;
  return std::nullopt;
}

std::vector<SessionRow> EventQueue::sessions() const {
  std::vector<SessionRow> found;
  if (!isQueueSound()) return found;
  const std::vector<SessionRow> known = rows();
  for (size_t index = 0; index < known.size(); ++index)
    if (known[index].number != 0 && isHeld(index))
      found.push_back(orderFor(control_.get(), index, known[index]));
  return found;
}

bool EventQueue::change(int32_t session, const std::function<void(SessionRow&)>& edit) {
  const auto index = isSound() && control_ ? findRow(session) : std::nullopt;
  if (!index) return false;
  SessionRow order = orderFor(control_.get(), *index, file_->load<SessionRow>(offsetOfRow(*index)));
  edit(order);
  control_->store<SessionRow>(offsetOfOrder(*index), order);
  return true;
}

bool EventQueue::addFlags(int32_t session, uint32_t flags) {
  return change(session, [=](SessionRow& order) { order.flags |= flags; });
}

bool EventQueue::setMask(int32_t session, uint32_t mask) {
  return change(session, [=](SessionRow& order) { order.mask = mask; });
}

std::optional<uint32_t> EventQueue::serviceMask() const {
  if (!control_ || !control_->load<uint32_t>(offsetof(ControlHeader, hasServiceMask)))
    return std::nullopt;
  return control_->load<uint32_t>(offsetof(ControlHeader, serviceMask));
}

void EventQueue::setServiceMask(std::optional<uint32_t> mask) {
  if (!isSound() || !control_) return;
  control_->store<uint32_t>(offsetof(ControlHeader, serviceMask), mask.value_or(0));
  control_->store<uint32_t>(offsetof(ControlHeader, hasServiceMask), mask.has_value());
}

bool EventQueue::hasReceiver() try {
  std::lock_guard lock(sendMutex_);
  const time_t now = time(nullptr);
  if (hadReceiver_ && checkedAt_ == now) return true;
  // A process that has just started must be noticed at once.
  const auto generation = file_->load<uint32_t>(offsetof(QueueHeader, generation));
  if (std::exchange(checkedAt_, now) != now || generation != checkedGeneration_)
    hadReceiver_ = isReceiverThere();
  checkedGeneration_ = generation;
  return hadReceiver_;
} catch (const std::system_error&) {
  return false;
}

bool EventQueue::isReceiverThere() const {
  if (!control_) return files_.isActive();
  struct flock range = firstByteAt(0);
  range.l_type = F_RDLCK;
  return isLocked(control_->file(), range);
}

void EventQueue::wakeReceiver() {
  constexpr uint64_t kPlace = offsetof(QueueHeader, isReceiverAsleep);
  if (!file_->load<uint32_t>(kPlace)) return;
  file_->store<uint32_t>(kPlace, 0);
  bell_->ring();
}

bool EventQueue::trySend(RecordBatch& records) {
  if (!file_->lock()) return false;
  const std::lock_guard otherProcesses(*file_, std::adopt_lock);
  if (!isQueueSound()) return false;
  const bool fits = append(*file_, false, records);
  wakeReceiver();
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

// The ticket, or 0 when there is no room yet.
uint32_t EventQueue::tryAsk(const BREV_Event& event) {
  std::lock_guard threads(sendMutex_);
  if (!control_->lock()) return 0;
  const std::lock_guard otherProcesses(*control_, std::adopt_lock);
  constexpr uint64_t kPlace = offsetof(ControlHeader, lastTicket);
  const uint32_t last = control_->load<uint32_t>(kPlace);
  const uint32_t ticket = kFirstTicket + last % (kTickets - kFirstTicket);
  RecordBatch record;
  record.add(event, ticket);
  control_->store<uint32_t>(offsetOfSlot(ticket), slotValue(ticket, kAwaited));
  if (!append(*control_, true, record)) return 0;
  control_->store<uint32_t>(kPlace, last + 1);
  return ticket;
}

AdminResult EventQueue::ask(const BREV_Event& event, std::chrono::milliseconds patience) {
  if (!control_ || (fcntl(control_->file().descriptor(), F_GETFL) & O_ACCMODE) == O_RDONLY)
    throw AdminError(kBREMDM_ERR_QUEUE, "Only its owner and root may write " + files_.control);
  if (!isOwnersOnly())
    throw AdminError(kBREMDM_ERR_QUEUE, "Others than its owner may write " + files_.control);
  const auto start = Clock::now(), deadline = start + patience;
  for (uint32_t ticket = 0;; std::this_thread::sleep_for(1ms)) {
    if (!ticket && (ticket = tryAsk(event))) wakeReceiver();
    // Asked first, since a process may answer and end at once.
    const bool isActive = files_.isActive();
    if (!isSound()) throw AdminError(kBREMDM_ERR_QUEUE, files_.queue + " is damaged");
    const uint32_t value = ticket ? control_->load<uint32_t>(offsetOfSlot(ticket)) : 0;
    if (ticket && value >> 8 == ticket && value != slotValue(ticket, kAwaited))
      return AdminResult(value & 0xFF);
    if (!isActive) throw AdminError(AdminResult::CannotSendEvent, files_.name + " has stopped");
    if (Clock::now() > start + kLongestBeginning && !isReceiverThere())
      throw OtherVersion(files_.name);
    if (Clock::now() < deadline) continue;
    // Taking the ticket back keeps a process that wakes up later from acting on it.
    if (ticket) control_->store<uint32_t>(offsetOfSlot(ticket), 0);
    throw AdminError(kBREMDM_ERR_QUEUE_TIMEOUT, files_.name + " does not answer");
  }
}

bool EventQueue::hasFormerMembers() const {
  return bool(platform::tryOpenTrusted(files_.formerQueue, O_RDONLY, 0, files_.accounts));
}

// Sessions hold locks, wherever the table of their version lies. Others who still need the queue
// make it anew, which shows that they are there.
void EventQueue::removeFormerQueue() const {
  const platform::File former =
      platform::tryOpenTrusted(files_.formerQueue, O_RDWR, 0, files_.accounts);
  if (former && isLocked(former, {.l_type = F_WRLCK, .l_whence = SEEK_SET})) return;
  unlink(files_.formerQueue.c_str());
  unlink(files_.formerControl.c_str());
}

uint64_t EventQueue::position() const {
  return isQueueSound() ? file_->loadSettled<RingState>(0).head : 0;
}

void EventQueue::beginReceiving(uint64_t position) {
  removeFormerQueue();
  if (!isSound()) return;
  file_->store<uint64_t>(offsetof(RingState, tail), position);
  if (control_) {
    receiversLock_ = {};
    receiversLock_ = platform::tryOpenTrusted(files_.control, O_RDWR, 0, files_.accounts);
    struct flock range = firstByteAt(0);
    fcntl(receiversLock_.descriptor(), F_OFD_SETLK, &range);
    control_->store<uint64_t>(offsetof(RingState, tail), control_->loadSettled<RingState>(0).head);
    setServiceMask(std::nullopt);
  }
  // Last, since it has the senders look for us.
  constexpr uint64_t kPlace = offsetof(QueueHeader, generation);
  file_->store<uint32_t>(kPlace, file_->load<uint32_t>(kPlace) + 1);
}

bool EventQueue::receive(const std::function<void(uint32_t, const EventView&)>& take) {
  if (!isSound()) return false;
  // First what the applications have to say, which a request may be about.
  const bool hadEvents = receiveFrom(*file_, false, take);
  return (control_ && isOwnersOnly() && receiveFrom(*control_, true, take)) || hadEvents;
}

// Nobody else's word makes a management event, even if the file has been opened to others.
bool EventQueue::isOwnersOnly() const {
  const auto status = platform::FileStatus::of(control_->file().descriptor());
  return !(status.st_mode & (S_IWGRP | S_IWOTH));
}

bool EventQueue::receiveFrom(const SharedFile& file, bool isControl,
                             const std::function<void(uint32_t, const EventView&)>& take) {
  Ring ring = ringOf(file, isControl);
  auto [magic, head, tail] = file.loadSettled<RingState>(0);
  const bool hasEvents = tail != head;
  while (tail != head) {
    const auto record =
        head - tail <= ring.capacity() ? ring.read(tail, head - tail) : std::nullopt;
    // After a damaged record nothing says where the next one begins.
    file.store<uint64_t>(offsetof(RingState, tail), tail = record ? tail + record->size : head);
    if (!record) break;
    const uint32_t tag = record->tag;
    const bool isAwaited =
        isControl && file.load<uint32_t>(offsetOfSlot(tag)) == slotValue(tag, kAwaited);
    if (isControl ? tag >= kFirstTicket && isAwaited : tag < kFirstTicket) take(tag, record->event);
  }
  return hasEvents;
}

void EventQueue::answer(uint32_t ticket, AdminResult result) {
  if (isSound() && control_)
    control_->store<uint32_t>(offsetOfSlot(ticket), slotValue(ticket, uint32_t(result)));
}

void EventQueue::waitForEvents(std::chrono::milliseconds longest) {
  if (!isSound()) return;
  file_->store<uint32_t>(offsetof(QueueHeader, isReceiverAsleep), 1);
  const auto isEmpty = [](const SharedFile& file) {
    const auto [magic, head, tail] = file.loadSettled<RingState>(0);
    return head == tail;
  };
  if (isEmpty(*file_) && (!control_ || isEmpty(*control_))) bell_->wait(longest);
}

void EventQueue::wake() {
  if (!isQueueSound()) return;
  file_->store<uint32_t>(offsetof(QueueHeader, isReceiverAsleep), 0);
  bell_->ring();
}
