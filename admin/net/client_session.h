// The initiating side: the session manager and its sessions, which the doors SESMGR_* open onto.
// A call that talks to the peer fails with a Failure that has a diagnostic, and aborts the session,
// which closes its connection; only a reply that found no memory leaves it usable. A session that
// has ended can be set up and connected again.
//
// A request may take any time, yet a frozen service must not hold its client for ever. So a session
// that was connected with a time-out goes on watching: while a reply is late, it checks now and
// then that the service still attends to a new connection within that time-out, and else gives up.
//
// One thread at a time uses a session, but any may cancel. The session's mutex is held for the
// steps of its protocol machine and while a request is written, never while a reply is awaited.
#pragma once

#include <span>

#include "admin/net/session_io.h"
#include "svclayer/runtime/owned.h"

namespace net {

enum class ManagerError : uint32_t {
  kNullArgument = 1,
  kBadTimeOut = 3,
  kZeroLength = 4,
  kBadInterruptMode = 6,
  kUnknownAttribute = 7,
  kUnknownAbort = 9,
  kNoMemory = 11,
  kSession = 12,
  kSessionKey = 13,
  kNoContext = 22,
  kTimeOut = 24,
  kRequestFailed = 33,
  kReplyFailed = 36,
  kReadFailed = 39,
  kSendFailed = 40,
  kNoEndpoint = 54,
  kNoDiagnostic = 58,
  kUserAbort = 64,
  kExceptionReport = 65,
  kNoSecondChannel = 75,
  kValueLength = 80,
  kCancelNotAllowed = 82,
  kNoServiceUrl = 83,
  kInterruptModeNotSet = 85,
  kTooMuchConnectData = 87,
  kNotDestroyed = 90,
  kNotOpened = 91,
  kNothingToCancel = 93,
  kRpcFailed = 95,
  kNotConfigurable = 96,
  kExceptionHandling = 97,
  kProbeFailed = 98,
};
constexpr uint32_t moduleOf(ManagerError) { return svclayer::kSessionManagerModule; }

// Gives a failure without a diagnostic the one of its abort.
void diagnose(Failure& failure);

// Outlives its sessions. Any thread may use it.
class SessionManager {
 public:
  // The root of `parent` must have a started buffer manager.
  explicit SessionManager(CNTXT_Context* parent);

  CNTXT_Context* node() const { return node_.get(); }
  BUFMGR_Manager* buffers() const { return buffers_; }
  // The one that all connections share; it goes with the last of them.
  std::shared_ptr<TransportManager> loadTransportManager();

 private:
  BUFMGR_Manager* buffers_;
  ContextNode node_;
  std::mutex mutex_;
  std::weak_ptr<TransportManager> transportManager_;
};

class ClientSession {
 public:
  static constexpr uint32_t kLargestConnectData = 512;
  using Buffer = svclayer::Owned<BUFMGR_Buffer>;

  explicit ClientSession(SessionManager& manager);
  // Disconnects if need be. Nothing else may be called afterwards.
  void destroy();

  // By the numbers of SESMGR_AttributeId; otherwise as in session_attributes.h.
  void setAttribute(int32_t id, std::string_view value);
  void getAttribute(int32_t id, std::span<char> target, uint32_t& length);

  // An empty buffer for a connect without data.
  Buffer makeBuffer() const;
  // `buffer` holds the connect data, and afterwards that of the ACCEPT.
  void connect(BUFMGR_Buffer& buffer, int32_t seconds);
  void send(Buffer request);
  // The reply comes in the buffer of its request.
  Buffer receive();
  // Returns when the service has heard of it. The time-out is checked, but that of `connect` holds.
  void cancel(int32_t seconds);
  void disconnect();

 private:
  template <typename Work>
  void onFirstChannel(Work work);
  void handleError(Failure& failure);
  void activeOpen(Deadline deadline);
  void request(SpduType type, std::string_view data = {}, Deadline deadline = Deadline::never());
  MessageHead readMessage(BUFMGR_Buffer& buffer, const ReceiveOptions& options);
  Abort takeReply(const MessageHead& reply);
  // The deadline is for a control message.
  void awaitReply(SpduType type, BUFMGR_Buffer& buffer, Deadline deadline = Deadline::never());
  Deadline::Clock::duration timeOf(double timeOuts) const;
  Deadline after(double timeOuts) const;
  bool isServiceAlive();
  void awaitFirstByte();
  void requireLivingService();
  void checkPendingExceptions();
  void requireRequestToCancel() const;
  void cancelOnSecondChannel();

  SessionManager& manager_;
  std::unique_ptr<SESSION> session_;
  Buffer control_;  // takes the messages that have no data for the caller
  Buffer pending_;  // between `send` and `receive`
  std::mutex secondChannel_;
  std::atomic<int32_t> connectSeconds_ = 0;
};

}  // namespace net
