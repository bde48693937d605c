// The completion port.
#include "hostlayer/completion_port.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <utility>

#include "backend/hostlayer/sockets/port_core.h"

namespace hostlayer {
namespace {

// Carries out the posted operations of registered sockets and hands out their results one at a
// time. A socket with something to try is put into ready_; a thread in nextStatus takes it out,
// lets it transfer, and queues the statuses that come of it. With nothing queued or ready, the
// thread sleeps in epoll, whose events put sockets back into ready_. The threads share all this
// under the port's mutex, which is let go while a socket transfers or a thread sleeps.
constexpr std::chrono::seconds kWaitForPending(2);
// Busy sockets keep the port from sleeping. After so many tries it asks about the others.
constexpr int kTriesBetweenEvents = 32;
constexpr int kEventsAtOnce = 256;

// Null for a socket of another kind, which can be registered but has no operations to try.
SockOverlapped* asQueued(SocketImpl& socket) { return dynamic_cast<SockOverlapped*>(&socket); }

bool addToEpoll(int epoll, int descriptor, uint32_t events, void* owner) {
  epoll_event event{.events = events | EPOLLET, .data = {.ptr = owner}};
  return epoll_ctl(epoll, EPOLL_CTL_ADD, descriptor, &event) == 0 || errno == EEXIST;
}

}  // namespace

// The wake event has a null owner. Such an event ends the sleep, and markReady then finds no
// socket for it.
PortCore::PortCore()
    : epoll_(epoll_create1(EPOLL_CLOEXEC), "epoll"),
      wakeEvent_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK), "eventfd") {
  // Each write to the event is an edge, so nobody has to read it.
  if (!epoll_ || !wakeEvent_ ||
      !addToEpoll(epoll_.descriptor(), wakeEvent_.descriptor(), EPOLLIN, nullptr)) {
    throw ErrorException(ErrorException::kSocketCallFailed, SocketErrorOfErrno(errno), __FILE__,
                         __LINE__);
  }
}

bool PortCore::watch(SOCKET descriptor, SocketImpl* socket) const {
  return addToEpoll(epoll_.descriptor(), descriptor, EPOLLIN | EPOLLOUT, socket);
}

void PortCore::unwatch(SOCKET descriptor) const {
  epoll_ctl(epoll_.descriptor(), EPOLL_CTL_DEL, descriptor, nullptr);
}

// The entry has to be there before joinPort, which reports operations that are already pending:
// markReady would ignore an unknown socket. The lock has to be gone by then, because that report
// takes it again.
void PortCore::add(SocketImpl& socket) {
  {
    const Lock lock(mutex_);
    registry_.try_emplace(&socket, &socket);
  }
  if (SockOverlapped* const queued = asQueued(socket)) queued->joinPort(shared_from_this());
}

void PortCore::remove(SocketImpl& socket) {
  if (SockOverlapped* const queued = asQueued(socket)) queued->leavePort(*this);
  // Made before the lock and so destroyed after it: erasing the entry can't drop the last
  // reference while the mutex is held.
  const Pntr<SocketImpl> keptBeyondTheLock(&socket);
  const Lock lock(mutex_);
  registry_.erase(&socket);
}

void PortCore::clear() {
  Lock lock(mutex_);
  // The sockets refer to the port and the registry to them, so this circle has to be broken by
  // hand. What is moved out here is destroyed only after the unlock.
  const auto registry = std::exchange(registry_, {});
  const Statuses statuses[] = {std::exchange(reads_, {}), std::exchange(writes_, {})};
  lock.unlock();
  for (const auto& [socket, entry] : registry) remove(*socket);
}

void PortCore::noteReady(SocketImpl* socket) {
  const Lock lock(mutex_);
  markReady(socket);
  wakeSleeper();
}

void PortCore::noteRoomToSend(SOCKET descriptor) {
  const Lock lock(mutex_);
  for (const auto& [socket, entry] : registry_)
    if (socket->Sock() == descriptor) markReady(socket);
  wakeSleeper();
}

// `socket` may be gone: it is only looked up.
void PortCore::markReady(SocketImpl* socket) {
  // While isReady is set, a further report adds nothing, since the coming try will serve both.
  const auto found = registry_.find(socket);
  if (found != registry_.end() && !std::exchange(found->second.isReady, true))
    ready_.push_back(socket);
}

void PortCore::wakeSleeper() const {
  // A sleeper is counted before it lets go of the mutex. So a report finds it counted, or came
  // early enough for it to see the work itself.
  if (sleeperCount_ > 0 && !(ready_.empty() && reads_.empty() && writes_.empty()))
    eventfd_write(wakeEvent_.descriptor(), 1);
}

// Tries all that are ready now before any of them gets a second turn.
void PortCore::tryReadySockets(Lock& lock) {
  // The count is taken at the start, so a socket that is reported again during the round waits for
  // the next one. The second test is needed because other threads take from the same queue.
  for (size_t left = ready_.size(); left > 0 && !ready_.empty(); --left) {
    const auto found = registry_.find(ready_.front());
    ready_.pop_front();
    if (found == registry_.end()) continue;
    // Cleared before the try, so that a report that comes during it queues the socket again and
    // isn't lost.
    found->second.isReady = false;
    Pntr<SocketImpl> socket = found->second.socket;
    ++triesSinceEvents_;
    // A wake may have reached only this thread, so it is passed on if there is more to do.
    wakeSleeper();

    lock.unlock();
    std::unique_ptr<CompletionStatus> read, write;
    if (SockOverlapped* const queued = asQueued(*socket)) {
      write = queued->transfer(false);  // first, since the peer may be waiting for it
      read = queued->transfer(true);
    }
    // Dropped before the mutex is taken again, as this may be the last reference.
    socket.Reset();
    lock.lock();
    if (read) reads_.push_back(std::move(read));
    if (write) writes_.push_back(std::move(write));
  }
}

void PortCore::collectEvents(Lock& lock, platform::Deadline deadline) {
  epoll_event events[kEventsAtOnce];
  triesSinceEvents_ = 0;
  ++sleeperCount_;
  lock.unlock();
  const int count = epoll_wait(epoll_.descriptor(), events, kEventsAtOnce, deadline.milliseconds());
  lock.lock();
  --sleeperCount_;
  // A count of 0, or of -1 for an interrupted wait, marks nothing.
  for (int place = 0; place < count; ++place)
    markReady(static_cast<SocketImpl*>(events[place].data.ptr));
}

// How long a call waits in all, as things are now.
std::chrono::milliseconds PortCore::patience(int milliseconds) const {
  // With GetStatus(500), an empty registry gives 500 ms, and idle sockets give 0 unless the
  // reconnect state is kDisconnected. A pending operation adds 2000 ms to either, so a pending
  // read waits 2000 ms, or 2500 while disconnected.
  std::chrono::milliseconds time(0);
  if (registry_.empty() || reconnect_.state == ReconnectClientState::kDisconnected)
    time += std::chrono::milliseconds(milliseconds);
  // The two getters take no lock.
  const bool hasPending = std::ranges::any_of(registry_, [](const auto& entry) {
    return entry.first->getReadBuf() || entry.first->getWriteBuf();
  });
  return hasPending ? time + kWaitForPending : time;
}

std::unique_ptr<CompletionStatus> PortCore::nextStatus(int milliseconds) {
  const auto start = platform::Deadline::Clock::now();
  Lock lock(mutex_);
  // When the time is up, the loop goes round once more, since the last events may have made
  // sockets ready.
  for (bool isLastLook = false;;) {
    for (Statuses* queue : {&reads_, &writes_}) {
      if (queue->empty()) continue;
      std::unique_ptr<CompletionStatus> status = std::move(queue->front());
      queue->pop_front();
      wakeSleeper();
      return status;
    }
    if (!ready_.empty()) {
      // Doesn't sleep, as the deadline has already passed.
      if (triesSinceEvents_ >= kTriesBetweenEvents)
        collectEvents(lock, platform::Deadline::passed());
      tryReadySockets(lock);
    } else if (isLastLook) {
      return nullptr;
    } else {
      // Counted from the start of the call, so that being woken for nothing doesn't prolong the
      // wait.
      const auto deadline =
          platform::Deadline::in(start + patience(milliseconds) - platform::Deadline::Clock::now());
      collectEvents(lock, deadline);
      isLastLook = deadline.hasPassed();
    }
  }
}

}  // namespace hostlayer

CompletionStatus::~CompletionStatus() = default;

CompletionPort::CompletionPort() { CheckInitialization(); }

// The sockets share ownership of the core, so letting go of it here wouldn't be enough to free it.
CompletionPort::~CompletionPort() { core_->clear(); }

void CompletionPort::CheckInitialization() {
  if (!core_) core_ = std::make_shared<hostlayer::PortCore>();
}

void CompletionPort::Register(const Socket& socket) { core_->add(socket.Impl()); }

void CompletionPort::Unregister(const Socket& socket) { core_->remove(socket.Impl()); }

void CompletionPort::ReplaceSocket(const Socket& old, const Socket& replacement) {
  Unregister(old);
  Register(replacement);
}

// The caller owns the status. Null means that the time ran out.
CompletionStatus* CompletionPort::GetStatus(int milliseconds) {
  return core_->nextStatus(milliseconds).release();
}
