// Senders take turns under the file's lock. The receiver takes none: it owns `tail` as they own
// `head`, so it cannot hold an application up when it freezes. It sleeps on a futex. The part about
// sessions is in queue_sessions.cpp.
//
// Whoever may read a file can lock it, and applications may read the control file. So no
// administrator needs a lock there: they take turns at NAME.pid, which is closed to others.
#include "svclayer/events/queue.h"

#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

#include "platform/descriptor_path.h"
#include "platform/file_status.h"
#include "platform/paths.h"
#include "platform/trusted_file.h"
#include "svclayer/events/queue_files.h"

namespace svclayer {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using protocol::AdminResult;

constexpr auto kPatienceWithFullRing = 50ms;
// From when the service's process shows itself until it reads its queue.
constexpr auto kLongestBeginning = 500ms;

constexpr uint32_t kTickets = 1 << 24;
constexpr uint32_t kAwaited = 0xFF;
constexpr uint32_t slotValue(uint32_t ticket, uint32_t result) { return ticket << 8 | result; }

const std::string_view kFileHead(reinterpret_cast<const char*>(&kQueueMagic), sizeof kQueueMagic);

bool isSoundFile(const SharedFile& file, size_t size) {
  return file.size() == size && file.isInUse() && file.load<uint64_t>(0) == kQueueMagic;
}

Ring ringOf(const SharedFile& file, bool isControl) {
  return isControl ? Ring(file, sizeof(ControlHeader), kControlRingSize)
                   : Ring(file, sizeof(QueueHeader), kQueueRingSize);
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

}  // namespace
}  // namespace svclayer

using namespace svclayer;

// The file is opened once more, since a forked child keeps the mapping, and with that a lock on
// what was mapped.
EventQueue::Bell::Bell(const platform::File& file) {
  const platform::File again =
      platform::File::tryOpen(platform::pathOfDescriptor(file.descriptor()));
  const int descriptor = (again ? again : file).descriptor();
  page_ = mmap(nullptr, sizeof(QueueHeader), PROT_READ, MAP_SHARED, descriptor, 0);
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
      file_ = SharedFile::openOrCreate(files_.queue, kFileHead, kQueueFileSize, files_.accounts,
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
    // Under the lock, so that of several who find the damage none replaces another's new file. But
    // whoever did the damage may keep the lock.
    file_->lock();
    if (file_->isInUse()) file_->replace(kFileHead, kQueueFileSize);
    open();
  }
  // An administrator's word goes through the control file, which applications can't damage.
  if (isQueueSound())
    bell_ = std::make_unique<Bell>(file_->file());
  else if (role == kMember)
    throw AdminError(kBREMDM_ERR_QUEUE, files_.queue + " is damaged");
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
    if (role == kMember) control_->lock();
    if (role == kMember && control_->isInUse()) {
      control_->replace(kFileHead, kControlFileSize);
      open();
    }
  } catch (const std::system_error&) {
    // Those who may not do it leave it to the service.
  }
  if (control_ && !isSoundFile(*control_, kControlFileSize)) control_ = nullptr;
}

bool EventQueue::isQueueSound() const { return isSoundFile(*file_, kQueueFileSize); }

bool EventQueue::isSound() const {
  return isQueueSound() && file_->isInPlace() &&
         (!control_ || (control_->isInUse() && control_->isInPlace()));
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

// The ticket, or 0 when there is no room yet, or it is another's turn.
uint32_t EventQueue::tryAsk(const BREV_Event& event) {
  std::lock_guard threads(sendMutex_);
  // This lock is of another kind than the one that the service's process holds there.
  const platform::File turn = platform::tryOpenTrusted(files_.process, O_RDWR, 0, files_.accounts);
  struct flock range = firstByteAt(0);
  if (!turn || fcntl(turn.descriptor(), F_OFD_SETLK, &range) != 0) return 0;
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
    if (!ticket && (ticket = tryAsk(event)) && bell_ && isQueueSound()) wakeReceiver();
    // Asked first, since a process may answer and end at once.
    const bool isActive = files_.isActive();
    if (!control_->isInUse()) throw AdminError(kBREMDM_ERR_QUEUE, files_.control + " is damaged");
    const uint32_t value = ticket ? control_->load<uint32_t>(offsetOfSlot(ticket)) : 0;
    if (ticket && value >> 8 == ticket && value != slotValue(ticket, kAwaited))
      return AdminResult(value & 0xFF);
    if (!isActive) throw AdminError(AdminResult::CannotSendEvent, files_.name + " has stopped");
    if (Clock::now() > start + kLongestBeginning && !isReadByItsProcess())
      throw OtherVersion(files_.name);
    if (Clock::now() < deadline) continue;
    // Taking the ticket back keeps a process that wakes up later from acting on it.
    if (ticket) control_->store<uint32_t>(offsetOfSlot(ticket), 0);
    throw AdminError(kBREMDM_ERR_QUEUE_TIMEOUT, files_.name + " does not answer");
  }
}

// For administrators, who can read NAME.pid.
bool EventQueue::isReadByItsProcess() const {
  const int number = std::atoi(platform::tryReadFile(files_.process).value_or("").c_str());
  return isReceiverThere() || control_->load<int32_t>(offsetof(ControlHeader, receiver)) == number;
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

uint64_t EventQueue::unreadPosition() const {
  return isQueueSound() ? file_->loadSettled<RingState>(0).tail : 0;
}

void EventQueue::beginReceiving(uint64_t position) {
  removeFormerQueue();
  if (!isSound()) return;
  file_->store<uint64_t>(offsetof(RingState, tail), position);
  if (control_) {
    receiversLock_ = {};
    showItself();
    control_->store<uint64_t>(offsetof(RingState, tail), control_->loadSettled<RingState>(0).head);
    setServiceMask(std::nullopt);
  }
  // Last, since it has the senders look for us.
  constexpr uint64_t kPlace = offsetof(QueueHeader, generation);
  file_->store<uint32_t>(kPlace, file_->load<uint32_t>(kPlace) + 1);
}

void EventQueue::showItself() {
  if (!control_) return;
  control_->store<int32_t>(offsetof(ControlHeader, receiver), getpid());
  if (receiversLock_) return;
  platform::File file = platform::tryOpenTrusted(files_.control, O_RDWR, 0, files_.accounts);
  struct flock range = firstByteAt(0);
  if (file && fcntl(file.descriptor(), F_OFD_SETLK, &range) == 0) receiversLock_ = std::move(file);
}

bool EventQueue::receive(const std::function<void(uint32_t, const EventView&)>& take) {
  // First what the applications have to say, which a request may be about.
  const bool hadEvents = isQueueSound() && receiveFrom(*file_, false, take);
  const bool hearsOwner = control_ && control_->isInUse() && isOwnersOnly();
  return (hearsOwner && receiveFrom(*control_, true, take)) || hadEvents;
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
  if (control_ && control_->isInUse())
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
