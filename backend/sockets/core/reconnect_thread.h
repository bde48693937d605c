// Reconnect support for one application socket: the paths of the application's threads
// (reconnect_application.cpp) and the thread that serves the control connection
// (reconnect_thread.cpp). docs/sockets.md has the protocol.
//
// One mutex guards everything, and nobody waits for the network while holding it. A send only fills
// the ring; whoever holds the mutex writes from there what the socket takes, and the thread writes
// the rest when there is room. So bytes go out in order, and a retransmission is just a rewind.
#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include "backend/sockets/core/control_message.h"
#include "backend/sockets/core/frame_counter.h"
#include "backend/sockets/core/send_buffer.h"
#include "platform/deadline.h"
#include "sockcore/sockcore_impl.h"

// Lives as long as its owner, so that a close can't pull it from under a send. Its thread runs from
// `start` to the state kStopped.
class ReconnectThread {
 public:
  using State = ReconnectClientState::ReconnectState;

  ReconnectThread(SockcoreImpl& owner, ReconnectClientState& record)
      : owner_(owner), record_(record), buffer_(record) {}

  void start(int timeoutMinutes, int acknowledgementSize, int bufferSize, SOCKET socket);
  // Ends the support, if there is any, without telling the peer.
  void stop();
  void setState(State state);
  void mark(bool isConnected, SOCKET socket);

  // The next three are for the sockets of which this is true: the marked one and the one before.
  bool serves(SOCKET socket) const {
    return record_.thread && (socket == record_.applicationSocket || socket == replaced_);
  }
  int send(SOCKET socket, std::string_view bytes, int flags);
  int receive(SOCKET socket, char* buffer, int size, int flags);
  // Comes before the socket is closed.
  void close(SOCKET socket);

 private:
  using enum ReconnectClientState::ReconnectState;
  using Deadline = platform::Deadline;
  using Lock = std::unique_lock<std::mutex>;
  using Message = sockcore::ControlMessage;

  static constexpr std::chrono::seconds kAskForRoomAfter{1};
  static constexpr std::chrono::seconds kHeartbeatAfter{2};
  static constexpr std::chrono::seconds kTransitionLimit{4};

  // All of these need the mutex.
  bool isCurrent(SOCKET socket) const { return socket == record_.applicationSocket && !isBroken_; }
  int waitForRoom(Lock& lock, SOCKET socket, size_t count, bool mayWait);
  std::string_view unwritten() const;
  void write();
  void writeLastBytes(Lock& lock);
  void disconnect();
  void enter(State state);
  void tellSenders();
  void wakeThread() const;
  void noteActivity() { heartbeatAt_ = Deadline::in(kHeartbeatAfter); }
  bool sendControl(Message::Type type, int data = 0, Message question = {});
  bool sendControl(const Message& message);

  // These too, and only the thread calls them.
  void run();
  bool listen(Lock& lock);
  void acceptControl();
  void holdPort();
  void closeControl();
  void closeListener();
  void sleep(Lock& lock);
  void readControl();
  void handle(Message message);
  void keepDeadlines();

  SockcoreImpl& owner_;
  ReconnectClientState& record_;
  std::mutex lifeMutex_;  // for starting and stopping; before `mutex_`
  std::mutex mutex_;
  std::condition_variable changed_;  // the state, or the room in the ring
  std::thread thread_;
  int wakeEvent_ = -1;
  bool isRunning_ = false;

  sockcore::SendBuffer buffer_;
  std::string greeting_;  // what is still to go out of the uncounted first send
  sockcore::FrameCounter frames_;
  std::atomic<SOCKET> replaced_ = INVALID_SOCKET;  // until it is closed
  bool isBroken_ = false;                          // the marked socket carries nothing any more
  bool hasRefusedSend_ = false;                    // the watchers wait for news
  bool isWaitingToWrite_ = false;                  // the thread watches the application socket
  bool isAccepting_ = false;                       // the listening socket does more than hold
  bool isBacklogStale_ = false;                    // there has been a break since it began to
  bool isControlAbandoned_ = false;                // only a CLOSE is still heard on it
  std::string partialMessage_;

  Deadline giveUpAt_ = Deadline::never();
  Deadline heartbeatAt_ = Deadline::never();
  Deadline askForRoomAt_ = Deadline::never();
  Deadline transitionEnd_ = Deadline::never();
};
