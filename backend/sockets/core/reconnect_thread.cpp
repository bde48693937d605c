// The thread of reconnect support. It listens for the control connection, obeys its messages and
// keeps the deadlines; between these it sleeps in one poll(2).
#include "backend/sockets/core/reconnect_thread.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <utility>

#include "backend/sockets/core/system_calls.h"
#include "platform/bytes.h"

using namespace sockcore;

namespace {

// Gives a buffer of 768 bytes. What doesn't fit stays in the socket, and the next poll reports it
// again.
constexpr size_t kMessagesPerRead = 64;

// True if the peer has ended its direction; poll also reports errors and hang-ups unasked. It
// neither waits nor takes any bytes.
bool hasEnded(SOCKET socket) {
  pollfd end{.fd = socket, .events = POLLRDHUP};
  return poll(&end, 1, 0) > 0;
}

}  // namespace

// Holds the mutex except while `listen` binds and `sleep` polls, so the state may have changed
// after either. Whatever ends the loop, the sockets are closed before kStopped is announced.
void ReconnectThread::run() {
  Lock lock(mutex_);
  const bool mayBegin = record_.state == kInitial || record_.state == kDisconnected;
  while (mayBegin && record_.state != kStopped) {
    // An abandoned control connection is kept for a late CLOSE until the application has a new
    // socket.
    if (isControlAbandoned_ && record_.applicationConnected) closeControl();
    // A control connection from before a break would otherwise break the next socket too.
    if (std::exchange(isBacklogStale_, false) && isAccepting_) holdPort();
    const bool needsControl = record_.controlSocket == INVALID_SOCKET && !isAccepting_;
    if (needsControl && record_.applicationConnected && !listen(lock)) {
      // Without a listener there can be no reconnect, so the record gives up its port and
      // identifier, and the support ends.
      closeListener();
      record_.port = 0;
      record_.answerReconnect = false;
      record_.connectionIdentifier = 0;
      break;
    }
    if (record_.state == kStopped) break;
    sleep(lock);
    keepDeadlines();
  }
  closeControl();
  closeListener();
  isRunning_ = false;
  enter(kStopped);
}

bool ReconnectThread::listen(Lock& lock) {
  // After holdPort the socket exists already and holds the known port, so it only has to begin
  // listening again.
  if (record_.listeningSocket == INVALID_SOCKET) {
    lock.unlock();  // a list of ports can take seconds
    const SOCKET bound = BindToAllAddresses(owner_, record_.port);
    lock.lock();
    record_.listeningSocket = bound;
  }
  const SOCKET listener = record_.listeningSocket;
  sockaddr_storage address;
  int length = sizeof address;
  unsigned long isOn = 1;
  // Accepting happens under the mutex and must not block, even if the peer goes away between the
  // poll and the accept. A failed bind also shows here, as a failed getsockname.
  if (owner_.getsockname(listener, &address, &length) != 0 ||
      owner_.ioctlsocket(listener, FIONBIO, &isOn) != 0 || owner_.listen(listener, SOMAXCONN) != 0)
    return false;
  record_.port = owner_.get_sockaddr_port(&address, length);
  record_.listening = isAccepting_ = true;
  // `start` waits for this.
  changed_.notify_all();
  return true;
}

void ReconnectThread::acceptControl() {
  const SOCKET control = owner_.SockcoreImpl::accept(record_.listeningSocket, nullptr, nullptr);
  if (control == INVALID_SOCKET) {
    // The connection that the poll announced is gone again; the listener goes on. Any other
    // failure ends the support.
    if (LastSocketError() == WSAEWOULDBLOCK) return;
    record_.timeoutMinutes = 0;
    return enter(kStopped);
  }
  record_.controlSocket = control;
  holdPort();
  // The peer has four seconds to send its RECONNECT, or keepDeadlines makes this a break again. In
  // kInitial the state waits for FIRST_CONNECT instead.
  if (record_.state == kDisconnected) {
    transitionEnd_ = Deadline::in(kTransitionLimit);
    enter(kReconnecting);
  }
}

// Nobody may connect any more, and nobody may take the port.
void ReconnectThread::holdPort() {
  ::close(record_.listeningSocket);
  isAccepting_ = false;
  // Closing the old listener has dropped the connections in its backlog; the new socket takes the
  // same port but doesn't listen yet.
  record_.listeningSocket = BindToAllAddresses(owner_, record_.port);
  setOption(record_.listeningSocket, SOL_SOCKET, SO_REUSEADDR, 0);
}

void ReconnectThread::closeControl() {
  if (record_.controlSocket == INVALID_SOCKET) return;
  // Unread bytes would make the close a reset, which discards a last message that hasn't left yet.
  unsigned long count = 0;
  owner_.ioctlsocket(record_.controlSocket, FIONREAD, &count);
  std::string unread(count, 0);
  ::recv(record_.controlSocket, unread.data(), count, MSG_DONTWAIT);
  ::close(record_.controlSocket);
  record_.controlSocket = INVALID_SOCKET;
  isControlAbandoned_ = false;
  // The start of a message from the old connection would shift all messages of the next one.
  partialMessage_.clear();
}

void ReconnectThread::closeListener() {
  if (record_.listeningSocket != INVALID_SOCKET) ::close(record_.listeningSocket);
  record_.listeningSocket = INVALID_SOCKET;
  record_.listening = isAccepting_ = false;
}

// Sleeps until there is something to do, and does it.
void ReconnectThread::sleep(Lock& lock) {
  // Asked again after the poll, because a break or a `mark` may have come while the mutex was
  // free.
  const auto mayAccept = [&] {
    return isAccepting_ && !isBacklogStale_ && record_.applicationConnected;
  };
  // Tells `write` whether the poll below already watches for room, or a wake is needed.
  isWaitingToWrite_ = !unwritten().empty();
  pollfd polled[] = {
      {wakeEvent_, POLLIN},
      {record_.controlSocket, POLLIN},
      {mayAccept() ? record_.listeningSocket.load() : INVALID_SOCKET, POLLIN},
      {isWaitingToWrite_ ? record_.applicationSocket.load() : INVALID_SOCKET, POLLOUT}};
  const auto& [wake, control, listener, application] = polled;
  // Takes just the deadlines that matter in the present state; keepDeadlines tests the same
  // conditions.
  Deadline deadline = askForRoomAt_;
  if (record_.state == kConnected) deadline = deadline.orEarlier(heartbeatAt_);
  if (record_.state == kReconnecting) deadline = deadline.orEarlier(transitionEnd_);
  if (!record_.applicationConnected && record_.state != kConnected)
    deadline = deadline.orEarlier(giveUpAt_);

  lock.unlock();
  resumed([&] { return poll(polled, std::size(polled), deadline.milliseconds()); });
  lock.lock();

  eventfd_t wakeCount;
  // Resets the event's counter; otherwise each later poll would return at once.
  if (wake.revents) eventfd_read(wakeEvent_, &wakeCount);
  if (control.revents) readControl();
  if (listener.revents && mayAccept() && record_.state != kStopped) acceptControl();
  if (application.revents) write();
}

void ReconnectThread::readControl() {
  char bytes[kMessagesPerRead * sizeof(Message)];
  // The start of a message from the last read goes before the new bytes. If 30 bytes arrive, two
  // messages are handled and 6 bytes kept, and the next read continues behind those.
  const size_t kept = partialMessage_.copy(bytes, sizeof bytes);
  const int count =
      receiveBytes(record_.controlSocket, bytes + kept, sizeof bytes - kept, MSG_DONTWAIT);
  if (count < 0 && LastSocketError() == WSAEWOULDBLOCK) return;
  if (count <= 0) {
    // The end of an abandoned connection is expected and no new break.
    if (!isControlAbandoned_) disconnect();
    return closeControl();
  }
  std::string_view rest(bytes, kept + count);
  for (; rest.size() >= sizeof(Message); rest.remove_prefix(sizeof(Message))) {
    handle(platform::loadUnaligned<Message>(rest.data()));
    // A message may have closed the connection or ended the support; the rest is then dropped, and
    // must not be kept for the next connection.
    if (record_.controlSocket == INVALID_SOCKET || record_.state == kStopped) return;
  }
  partialMessage_ = rest;
}

void ReconnectThread::handle(Message message) {
  const State state = record_.state;
  const bool isOurs = message.identifier == uint32_t(record_.connectionIdentifier);
  const bool isGreeting = state == kInitial && message.type == Message::FIRST_CONNECT;
  // The echo with identifier 0 tells the peer that its message didn't fit. A FIRST_CONNECT in
  // kInitial is still accepted with a foreign identifier, and its answer carries ours.
  if (!isOurs || (state == kInitial && !isGreeting)) {
    Message echo = message;
    echo.identifier = 0;
    sendControl(echo);
  }
  if (!isOurs && !isGreeting) {
    // Read anew, since a failed echo has made a break already. Otherwise the stranger is dropped,
    // and `run` can listen for the right peer.
    if (record_.state == kReconnecting) {
      closeControl();
      enter(kDisconnected);
    }
    return;
  }
  // The peer's CLOSE may be read only after the end of its data connection has made a break.
  if (isControlAbandoned_ && message.type != Message::CLOSE) return;

  switch (message.type) {
    case Message::FIRST_CONNECT:
      // The answer goes out before the state changes. If it fails, the state is kDisconnected and
      // `write` finds nothing to send.
      if (sendControl(Message::FIRST_CONNECT, 0, message)) enter(kConnected);
      return write();
    case Message::RECONNECT:
      // The marked socket is then one that the peer has given up, and not the one that it means.
      if (hasEnded(record_.applicationSocket)) return disconnect();
      // First drops what the peer has, then goes back to the first byte that it lacks: with 1000
      // bytes sent and a total of 700 reported, the last 300 go out again.
      buffer_.acknowledge(message.data);
      buffer_.rewind();
      // Our own total lets the peer do the same with its bytes.
      if (sendControl(Message::RECONNECT, record_.received, message)) enter(kConnected);
      return write();
    case Message::ACK: buffer_.acknowledge(message.data); return tellSenders();
    case Message::REQ_ACK: sendControl(Message::ACK, record_.received, message); return;
    case Message::HEARTBEAT: return noteActivity();
    case Message::CLOSE: record_.closedByPeer = true; return enter(kStopped);
  }
}

void ReconnectThread::keepDeadlines() {
  if (askForRoomAt_.hasPassed()) {
    // Repeats the request each second while senders lack room; tellSenders ends this.
    askForRoomAt_ = Deadline::in(kAskForRoomAfter);
    if (record_.state == kConnected) sendControl(Message::REQ_ACK);
  }
  if (record_.state == kConnected && heartbeatAt_.hasPassed()) {
    // Sets the next heartbeat first, so the time is renewed even if the sending fails.
    noteActivity();
    sendControl(Message::HEARTBEAT);
  }
  if (record_.state == kReconnecting && transitionEnd_.hasPassed()) disconnect();
  // Also covers kInitial, so a peer that never comes doesn't keep the thread for ever. An accepted
  // reconnect ends the wait by way of kConnected.
  if (!record_.applicationConnected && record_.state != kConnected && giveUpAt_.hasPassed())
    enter(kStopped);
}
