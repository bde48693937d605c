// What an application sees of reconnect support, which keeps one conversation alive while its TCP
// connections break. docs/sockets.md describes the protocol and the application's part in it.
#pragma once

#include <atomic>
#include <functional>

#include "sockcore/socket_base.h"

class ReconnectThread;

// What `send` gives while the connection is broken and the send buffer full. Nothing was taken.
inline constexpr int kSendWhileDisconnected = -2;

// A value that one thread may read or copy while another changes it.
template <typename T>
struct LiveValue : std::atomic<T> {
  LiveValue(T value = {}) : std::atomic<T>(value) {}
  LiveValue(const LiveValue& other) : std::atomic<T>(other.load()) {}
  LiveValue& operator=(const LiveValue& other) { return *this = other.load(); }
  LiveValue& operator=(T value) {
    this->store(value, std::memory_order_release);
    return *this;
  }
};

struct ReconnectClientState {
  enum ReconnectState { kInitial = 1, kConnected, kDisconnected, kStopped, kReconnecting };

  // The thread belongs to one record: a copy has none.
  struct ThreadPointer : std::atomic<ReconnectThread*> {
    ThreadPointer() : atomic(nullptr) {}
    ThreadPointer(const ThreadPointer&) : ThreadPointer() {}
    ThreadPointer& operator=(const ThreadPointer&) {
      store(nullptr);
      return *this;
    }
  };

  LiveValue<int> timeoutMinutes;       // how long to wait for a connected application socket
  LiveValue<int> acknowledgementSize;  // more received bytes than this are acknowledged unasked
  LiveValue<int> sendBufferSize;
  LiveValue<bool> listening;  // or holding the port
  LiveValue<bool> answerReconnect;
  LiveValue<int> port;
  LiveValue<int> connectionIdentifier;
  LiveValue<ReconnectState> state = kInitial;
  LiveValue<bool> closedByPeer;  // tells its CLOSE from the other ways to kStopped
  ThreadPointer thread;

  // The bytes that the peer hasn't acknowledged, in a ring that the thread owns.
  LiveValue<char*> sendBuffer;
  LiveValue<int> start;
  LiveValue<int> length;

  // Totals of bytes, which wrap at 2^30. `received` counts whole frames.
  LiveValue<int> acknowledged;
  LiveValue<int> sent;
  LiveValue<int> received;
  LiveValue<int> sinceAcknowledgement;

  LiveValue<SOCKET> listeningSocket = INVALID_SOCKET;
  LiveValue<SOCKET> controlSocket = INVALID_SOCKET;
  LiveValue<SOCKET> applicationSocket = INVALID_SOCKET;
  LiveValue<bool> applicationConnected;
};

#pragma GCC visibility push(default)

// A send with MSG_DONTWAIT that reconnect support has refused waits for an acknowledgement or a new
// state, which `poll` doesn't show. While a watcher lives, it is told when to try again. It is
// called on any thread, and must call no socket operation.
class ReconnectWatcher {
 public:
  explicit ReconnectWatcher(std::function<void(SOCKET)> onProgress);
  ReconnectWatcher(const ReconnectWatcher&) = delete;
  ReconnectWatcher& operator=(const ReconnectWatcher&) = delete;
  ~ReconnectWatcher();

  static void TellAll(SOCKET socket);

 private:
  const std::function<void(SOCKET)> onProgress_;
};

#pragma GCC visibility pop
