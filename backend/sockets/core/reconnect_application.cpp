// Reconnect support as the application's threads meet it: start and end, send and receive.
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/random.h>
#include <unistd.h>

#include <climits>
#include <utility>

#include "backend/sockets/core/reconnect_thread.h"
#include "backend/sockets/core/system_calls.h"
#include "platform/no_signals.h"

using namespace sockcore;

namespace {

// The first send of a process tells the peer the port and the identifier. The peer starts counting
// after it, so it is neither counted nor kept.
std::atomic<bool> isFirstSend = true;

// Positive, or 0 when the system has no random bytes.
int randomIdentifier() {
  int identifier = 0;
  // 0 stands for failure, so it is drawn again. Clearing the sign bit can produce it too:
  // 0x80000000 becomes 0.
  while (identifier == 0) {
    if (resumed([&] { return getrandom(&identifier, sizeof identifier, 0); }) < 0) return 0;
    identifier &= INT_MAX;
  }
  return identifier;
}

}  // namespace

void ReconnectThread::start(int timeoutMinutes, int acknowledgementSize, int bufferSize,
                            SOCKET socket) {
  // `stop` can leave kStopped behind, but `run` has to begin in the state that the caller has set,
  // so that state is saved here and put back under the lock.
  const State state = record_.state;
  stop();
  // Taken after `stop`, which locks the same mutex itself.
  const std::lock_guard life(lifeMutex_);
  Lock lock(mutex_);
  record_.state = state;
  record_.timeoutMinutes = timeoutMinutes;
  record_.acknowledgementSize = acknowledgementSize;
  record_.applicationSocket = socket;
  record_.listening = false;
  record_.port = 0;
  record_.answerReconnect = true;
  record_.closedByPeer = false;
  record_.connectionIdentifier = randomIdentifier();
  frames_ = {};
  greeting_.clear();
  replaced_ = INVALID_SOCKET;
  isBroken_ = false;
  noteActivity();
  giveUpAt_ = Deadline::in(std::chrono::minutes(timeoutMinutes));

  wakeEvent_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  // The ring stays smaller than kTotalLimit, the span after which the totals repeat. On failure no
  // thread exists and record_.thread stays null, so `serves` is false.
  if (wakeEvent_ < 0 || record_.connectionIdentifier == 0 ||
      !buffer_.reset(std::clamp(bufferSize, 0, kTotalLimit - 1))) {
    ::close(std::exchange(wakeEvent_, -1));
    return enter(kStopped);
  }
  {
    const platform::NoSignals noSignals;
    // `run` begins by locking `mutex_`, which is held here, so it does nothing until the wait
    // below releases it.
    thread_ = std::thread(&ReconnectThread::run, this);
  }
  record_.thread.store(this);
  isRunning_ = true;
  // Returns when the port is known or the thread has ended. The thread listens only once the
  // application is marked as connected, so this may last until a `mark`, a stop or the end of the
  // timeout.
  changed_.wait(lock, [&] { return record_.listening || !isRunning_; });
}

void ReconnectThread::stop() {
  if (!record_.thread) return;
  // Comes before lifeMutex_, because a waiting `start` holds that one and returns only when the
  // thread ends.
  setState(kStopped);  // also ends a `start` that waits
  const std::lock_guard life(lifeMutex_);
  if (!thread_.joinable()) return;
  // Joins without `mutex_`, which the thread needs for its last steps. The thread itself must not
  // come here; it ends with enter(kStopped).
  thread_.join();
  const Lock lock(mutex_);
  ::close(std::exchange(wakeEvent_, -1));
  record_.thread.store(nullptr);
}

void ReconnectThread::setState(State state) {
  const Lock lock(mutex_);
  // A disconnection reported from outside is handled as a break. Before `start` there is nothing
  // to shut down, and the state is merely recorded.
  if (state == kDisconnected && isRunning_ && !isBroken_) disconnect();
  // A state set from outside has no transition limit; that is for acceptControl.
  transitionEnd_ = Deadline::never();
  enter(state);
}

void ReconnectThread::mark(bool isConnected, SOCKET socket) {
  const Lock lock(mutex_);
  if (isConnected && socket != record_.applicationSocket) {
    if (isRunning_) {
      disconnect();  // the application may know of the break before we do
      // Keeps `serves` true for the old socket until it is closed. The disconnect comes first
      // because it shuts down the socket that is still marked.
      replaced_ = record_.applicationSocket.load();
    }
    record_.applicationSocket = socket;
  }
  if (isConnected) isBroken_ = false;
  // Only the change from connected to not connected starts the time, so repeated marks don't
  // prolong it.
  if (!isConnected && record_.applicationConnected)
    giveUpAt_ = Deadline::in(std::chrono::minutes(record_.timeoutMinutes));
  record_.applicationConnected = isConnected;
  wakeThread();
}

// Success means that the bytes were taken, not that they have left. If `write` meets a break, the
// size is returned all the same, and what the ring holds goes out after a reconnect.
int ReconnectThread::send(SOCKET socket, std::string_view bytes, int flags) {
  if (bytes.empty()) return 0;
  if (bytes.size() >= kTotalLimit) return FailSocketCall(WSAEMSGSIZE);
  Lock lock(mutex_);
  if (const int refusal = waitForRoom(lock, socket, bytes.size(), !(flags & MSG_DONTWAIT)))
    return refusal;
  if (record_.state == kStopped) {
    // Nobody will write from the ring any more, so the socket has to answer for the bytes.
    if (!isCurrent(socket) || !buffer_.unwritten().empty()) return FailSocketCall(WSAESHUTDOWN);
    // This send may block, so it must not hold the mutex.
    lock.unlock();
    return sendBytes(socket, bytes.data(), bytes.size(), flags);
  }
  if (isFirstSend.exchange(false))
    greeting_ = bytes;
  else if (!buffer_.append(bytes))
    return FailSocketCall(WSAENOBUFS);
  noteActivity();
  write();
  return bytes.size();
}

// Gives 0, or the result of the refused send.
int ReconnectThread::waitForRoom(Lock& lock, SOCKET socket, size_t count, bool mayWait) {
  bool hasWaitedInVain = false;
  for (;;) {
    const State state = record_.state;
    const bool isReplaced = socket != record_.applicationSocket;
    if (!isReplaced && state != kReconnecting && buffer_.hasRoomFor(count)) return 0;
    if (state == kStopped) return FailSocketCall(WSAESHUTDOWN);
    // Remembered so that tellSenders also informs the watchers; a caller that doesn't wait can't
    // be reached through `changed_`.
    hasRefusedSend_ |= !mayWait;
    // A waiting send gets one full second without news before it gives up on a disconnected peer.
    // A replaced socket is refused at once, since it can't come back.
    if (isReplaced || (state == kDisconnected && (hasWaitedInVain || !mayWait))) {
      FailSocketCall(WSAENOTCONN);
      return kSendWhileDisconnected;
    }
    // The first sender without room sets the time and later ones don't postpone it. The thread has
    // to wake because its poll still uses the old deadline.
    if (askForRoomAt_.isNever()) {
      askForRoomAt_ = Deadline::in(kAskForRoomAfter);
      wakeThread();
    }
    if (!mayWait) return FailSocketCall(WSAEWOULDBLOCK);
    hasWaitedInVain = changed_.wait_for(lock, kAskForRoomAfter) == std::cv_status::timeout;
  }
}

// What may go out now.
std::string_view ReconnectThread::unwritten() const {
  if (isBroken_ || (record_.state != kInitial && record_.state != kConnected)) return {};
  // What is left of the first send goes before the ring, or the bytes would be out of order.
  return greeting_.empty() ? buffer_.unwritten() : greeting_;
}

void ReconnectThread::write() {
  for (std::string_view bytes; !(bytes = unwritten()).empty();) {
    const int count =
        sendBytes(record_.applicationSocket, bytes.data(), bytes.size(), MSG_DONTWAIT);
    if (count < 0) {
      if (LastSocketError() != WSAEWOULDBLOCK) return disconnect();
      // The thread needs a wake only if its poll doesn't watch for room yet; `sleep` then adds the
      // socket.
      if (!std::exchange(isWaitingToWrite_, true)) wakeThread();
      return;
    }
    if (greeting_.empty())
      buffer_.noteWritten(count);
    else
      greeting_.erase(0, count);
  }
}

int ReconnectThread::receive(SOCKET socket, char* buffer, int size, int flags) {
  if (size == 0) return 0;
  // The lock ends with this statement, so the read below can block without holding up senders.
  // Hence the second check after it.
  if (const Lock lock(mutex_); !isCurrent(socket)) return 0;
  const int count = receiveBytes(socket, buffer, size, flags);
  if (count < 0 && LastSocketError() == WSAEWOULDBLOCK) return SOCKET_ERROR;

  const Lock lock(mutex_);
  // What arrives after a break isn't counted, so the peer will send it again.
  if (!isCurrent(socket)) return 0;
  // The end of the stream and a failed read are both breaks, and the application sees 0 for
  // either.
  if (count <= 0) {
    disconnect();
    return 0;
  }
  // Peeked bytes come again with the real read, and would otherwise count twice.
  if (flags & MSG_PEEK) return count;
  // Counts whole frames only: if a frame of 300 bytes arrives as 100 and 200, the first read adds
  // 0 and the second 300.
  if (const uint64_t completed = frames_.take({buffer, size_t(count)})) {
    noteActivity();
    record_.received = addToTotal(record_.received, completed);
    record_.sinceAcknowledgement =
        std::min<uint64_t>(record_.sinceAcknowledgement + completed, INT_MAX);
    // If the acknowledgement can't go out, the sum stays, and the next finished frame tries again.
    if (record_.sinceAcknowledgement > record_.acknowledgementSize && record_.state == kConnected &&
        sendControl(Message::ACK, record_.received)) {
      record_.sinceAcknowledgement = 0;
    }
  }
  return count;
}

void ReconnectThread::close(SOCKET socket) {
  Lock lock(mutex_);
  if (socket != record_.applicationSocket) {
    if (socket == replaced_) replaced_ = INVALID_SOCKET;
    return;
  }
  // Comes before the state changes, because `unwritten` gives nothing once it is kStopped. The
  // lock is released meanwhile, so the state is checked again afterwards.
  writeLastBytes(lock);
  if (record_.state != kStopped) sendControl(Message::CLOSE);
  enter(kStopped);
  lock.unlock();
  stop();
}

// Bytes that `send` has taken go out before the close, for as long as the peer keeps reading.
void ReconnectThread::writeLastBytes(Lock& lock) {
  pollfd writable{.fd = record_.applicationSocket, .events = POLLOUT};
  for (bool isReading = true; isReading && !unwritten().empty();) {
    // The four seconds start anew in each round, so they limit a standstill and not the whole
    // transfer.
    const Deadline deadline = Deadline::in(kTransitionLimit);
    const char* const before = unwritten().data();
    lock.unlock();
    isReading = resumed([&] { return poll(&writable, 1, deadline.milliseconds()); }) > 0;
    lock.lock();
    // The thread may have written during the poll, which is progress even if the poll timed out.
    isReading |= unwritten().data() != before;
    write();
  }
}

// Both connections end, so that the application and the peer learn of a break of either.
void ReconnectThread::disconnect() {
  // kStopped is final here; going on would turn it back into kDisconnected.
  if (record_.state == kStopped) return;
  if (!std::exchange(isBroken_, true)) {
    // A shutdown and not a close, as the descriptor belongs to the application. It also ends a
    // `receive` that is blocked on it.
    shutdown(record_.applicationSocket, SHUT_RDWR);
    giveUpAt_ = Deadline::in(std::chrono::minutes(record_.timeoutMinutes));
  }
  if (record_.controlSocket != INVALID_SOCKET) {
    // Closes only our direction, so that a CLOSE from the peer can still be read.
    shutdown(record_.controlSocket, SHUT_WR);
    isControlAbandoned_ = true;
  }
  record_.applicationConnected = false;
  isBacklogStale_ = true;
  // A half-received frame is forgotten, since the peer sends it again from its start.
  frames_ = {};
  buffer_.rewind();
  enter(kDisconnected);
}

void ReconnectThread::enter(State state) {
  record_.state = state;
  tellSenders();
  wakeThread();
}

void ReconnectThread::tellSenders() {
  askForRoomAt_ = Deadline::never();
  changed_.notify_all();
  if (std::exchange(hasRefusedSend_, false)) ReconnectWatcher::TellAll(record_.applicationSocket);
}

void ReconnectThread::wakeThread() const {
  if (wakeEvent_ >= 0) eventfd_write(wakeEvent_, 1);
}

bool ReconnectThread::sendControl(Message::Type type, int data, Message question) {
  // Overwrites everything but the reserved bytes, which an answer thus takes over from its
  // question.
  question.identifier = record_.connectionIdentifier.load();
  question.type = type;
  question.data = data;
  return sendControl(question);
}

bool ReconnectThread::sendControl(const Message& message) {
  if (record_.controlSocket == INVALID_SOCKET || isControlAbandoned_) return false;
  // A peer that leaves a socket's worth of these unread is as good as gone.
  if (sendBytes(record_.controlSocket, &message, sizeof message, MSG_DONTWAIT) == sizeof message)
    return true;
  disconnect();
  return false;
}
