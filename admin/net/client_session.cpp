// Every exchange on the first channel runs inside `onFirstChannel`, which turns any failure into a
// diagnostic and an abort.
#include "admin/net/client_session.h"

#include "admin/net/session_attributes.h"
#include "admin/net/transport_errors.h"
#include "admin/net/wire.h"
#include "platform/bytes.h"
#include "svclayer/protocol/session.h"

namespace net {
namespace {

using enum ManagerError;
using svclayer::kOk;

// For the rest of a control message that has begun to arrive, where the caller has set no limit.
constexpr std::chrono::seconds kReplyTime(30);
// As multiples of the connect's time-out: the silence after which a service is looked after, or a
// disconnect gives up, and the time for the bytes of one message.
constexpr double kShortWait = 1.0 / 3, kTransferTime = 20;
constexpr uint32_t kInterruptOptions = kSecondChannelOption | kInterruptOption;

// By SESMGR_AttributeId, from 1.
constexpr struct Attribute {
  uint32_t ofSession;  // 0: a number that is made here
  bool isSettable = false;
} kAttributes[] = {
    {kSESSION_ATTR_PROTOCOL, true},
    {0, true},
    {kSESSION_ATTR_SERVICEURL, true},
    {kSESSION_ATTR_CALLINGNAME},
    {kSESSION_ATTR_CALLINGADDRESS},
    {kSESSION_ATTR_CALLEDNAME},
    {kSESSION_ATTR_CALLEDADDRESS},
    {kSESSION_ATTR_REQUESTTOCANCEL},
    {kSESSION_ATTR_HEADERLENGTH},
    {kSESSION_ATTR_FOOTERLENGTH},
    {kSESSION_ATTR_ECBLIST},
    {kSESSION_ATTR_CONVERSATION, true},
    {kSESSION_ATTR_OBJECTKEY, true},
    {kSESSION_ATTR_OPERATION, true},
    {0},
    {kSESSION_ATTR_TLSINFO},
    {kSESSION_ATTR_TLSCONTEXT, true},
    {kSESSION_ATTR_CONVERSATIONTEXT, true},
    {0},
};
static_assert(std::size(kAttributes) == kSESMGR_ATTR_ENDPOINT_ID);

const Attribute& attributeOf(int32_t id) {
  require(id >= 1 && id <= std::ssize(kAttributes), kUnknownAttribute);
  return kAttributes[id - 1];
}

uint32_t numberOf(SESSION& session, int32_t id) {
  if (id == kSESMGR_ATTR_INTERRUPT_MODE) return (session.options() & kInterruptOption) != 0;
  if (id == kSESMGR_ATTR_ENDPOINT_ID)
    return within(kSession, [&] { return SESSION_FirstChannel_Get(session).id(); });
  WireReader key(session.key, kSessionKey);
  key.number<uint32_t>();
  return key.number<uint32_t>();
}

BUFMGR_Manager* findBufferManager(CNTXT_Context* node) {
  require(node != nullptr, kNullArgument);
  CNTXT_Context* root;
  void* found;
  require(CNTXT_GetRoot(&root, node, nullptr) == kOk &&
              CNTXT_LookForChildCntxtType(root, svclayer::kBufferManagerContext, nullptr, &found,
                                          nullptr) == kOk,
          kNoContext);
  return static_cast<BUFMGR_Manager*>(found);
}

Deadline deadlineOf(int32_t seconds) {
  require(seconds >= 0, kBadTimeOut);
  return seconds == kSESMGR_NO_TIME_LIMIT ? Deadline::never()
                                          : Deadline::in(std::chrono::seconds(seconds));
}

// Waits for the first byte of a control message, and returns the deadline for the rest.
Deadline waitForEvent(TrEndPoint& endpoint, Deadline deadline) {
  if (!SESSION_TrEndPoint_Poll(endpoint, deadline))
    throw Failure(kTimeOut).because(localAbort(AbortReason::kTimeOut));
  return deadline.isNever() ? Deadline::in(kReplyTime) : deadline;
}

void failIf(Abort abort, const SPDU_Param& unit) {
  if (!abort) return;
  Failure failure;
  if (unit.type == SpduType::kExceptionReport || unit.type == SpduType::kExpeditedData)
    failure.add(kExceptionReport);
  throw failure.add(kReplyFailed).because(abort);
}

}  // namespace

void diagnose(Failure& failure) {
  if (failure.diagnostic != Diagnostic::kNone) return;
  failure.diagnostic = SESMGR_AbortToDiag(failure.abort);
  if (failure.diagnostic != Diagnostic::kNone) return;
  failure.diagnostic = Diagnostic::kInternalError;
  if (!failure.abort) return;
  const auto text = [](auto value) { return std::to_string(static_cast<uint32_t>(value)); };
  failure.add(kUnknownAbort, {"AbortSource = " + text(failure.abort.source) +
                              ", AbortReason = " + text(failure.abort.reason)});
  failure.add(kNoDiagnostic);
}

SessionManager::SessionManager(CNTXT_Context* parent)
    : buffers_(findBufferManager(parent)), node_(parent, ContextNode::kSessionManager, this) {}

std::shared_ptr<TransportManager> SessionManager::loadTransportManager() {
  const std::lock_guard lock(mutex_);
  auto loaded = transportManager_.lock();
  if (!loaded) transportManager_ = loaded = std::make_shared<TransportManager>(node());
  return loaded;
}

ClientSession::ClientSession(SessionManager& manager)
    : manager_(manager),
      session_(std::make_unique<SESSION>(manager.node(), Role::kInitiator)),
      control_(makeBuffer()) {
  SESSION_Attribute_Set(*session_, kSESSION_ATTR_BUFFER, bytesOf(control_.get()));
}

void ClientSession::destroy() {
  // The peer takes the closed connection for the end; waiting for its answer could take forever.
  if (session_->firstChannel && !pending_) {
    try {
      request(SpduType::kFinish, {}, Deadline::passed());
    } catch (const Failure&) {
      // It has gone already.
    }
  }
  within(kNotDestroyed, [&] { SESSION_Destroy(std::move(session_)); });
}

ClientSession::Buffer ClientSession::makeBuffer() const {
  Buffer buffer = svclayer::makeBuffer(manager_.buffers(), kHeadRoom);
  buffer->dataOffset = kHeadRoom;
  buffer->length = 0;
  return buffer;
}

// ---- Attributes ----

void ClientSession::setAttribute(int32_t id, std::string_view value) {
  const Attribute& attribute = attributeOf(id);
  require(attribute.isSettable, kNotConfigurable);
  const std::lock_guard lock(session_->mutex);
  SESSION_Renew(*session_);
  if (attribute.ofSession)
    return within(kSession, [&] { SESSION_Attribute_Set(*session_, attribute.ofSession, value); });

  require(value.size() == sizeof(uint32_t), kValueLength);
  within(kInterruptModeNotSet, [&] {
    const auto mode = platform::loadUnaligned<uint32_t>(value.data());
    require(mode <= 1, kBadInterruptMode);
    const uint32_t options =
        (session_->protocolOptions & ~kInterruptOptions) | (mode ? kInterruptOptions : 0);
    SESSION_Attribute_Set(*session_, kSESSION_ATTR_PROTOCOLOPTIONS, bytesOf(options));
  });
}

void ClientSession::getAttribute(int32_t id, std::span<char> target, uint32_t& length) {
  require(!target.empty(), kZeroLength);
  const Attribute& attribute = attributeOf(id);
  const std::lock_guard lock(session_->mutex);
  if (attribute.ofSession)
    return within(kSession,
                  [&] { SESSION_Attribute_Get(*session_, attribute.ofSession, target, length); });
  require(target.size() == sizeof(uint32_t), kValueLength);
  length = bytesOf(numberOf(*session_, id)).copy(target.data(), target.size());
}

// ---- The steps of an exchange ----

template <typename Work>
void ClientSession::onFirstChannel(Work work) {
  try {
    work();
  } catch (Failure& failure) {
    handleError(failure);
    throw;
  } catch (const std::bad_alloc&) {
    const std::lock_guard lock(session_->mutex);
    SESSION_Abort(*session_, localAbort(AbortReason::kNoBuffer));
    throw;
  }
}

void ClientSession::handleError(Failure& failure) {
  diagnose(failure);
  {
    const std::lock_guard lock(session_->mutex);
    // The whole reply has been dropped, here or there, so the next request may follow.
    const bool isReplyLost = failure.diagnostic == Diagnostic::kNoLocalBuffer ||
                             failure.diagnostic == Diagnostic::kNoRemoteBuffer;
    if (isReplyLost && session_->state == SessionState::kTransfer)
      session_->token = DataToken::kOurs;
    else if (!session_->hasEnded())
      SESSION_Abort(*session_, SESMGR_DiagToAbort(failure.diagnostic));
  }
  failure.add(kRpcFailed);
}

void ClientSession::activeOpen(Deadline deadline) {
  if (!session_->serviceUrl) throw Failure(kNoServiceUrl).shownAs(Diagnostic::kNoAddress);
  {
    const std::lock_guard lock(session_->mutex);
    within(kSession, localAbort(AbortReason::kProtocolError), [&] {
      for (const auto size : {kSESSION_ATTR_MAXSENDTDUSIZE, kSESSION_ATTR_MAXRECVTDUSIZE})
        SESSION_Attribute_Set(*session_, size, bytesOf(TransportManager::kLargestUnit));
    });
  }
  auto endpoint = within(kNoEndpoint, [&] {
    return SESSION_TrEndPoint_Connect(manager_.loadTransportManager(), *session_->serviceUrl,
                                      session_->tls, deadline);
  });
  const std::lock_guard lock(session_->mutex);
  SESSION_Open(*session_, std::move(endpoint));
}

void ClientSession::request(SpduType type, std::string_view data, Deadline deadline) {
  const std::lock_guard lock(session_->mutex);
  within(kRequestFailed, [&] {
    TrEndPoint& endpoint = SESSION_FirstChannel_Get(*session_);
    MessageHead head = within(kSession, [&] { return SESSION_HandleUserRequest(*session_, type); });
    within(kSendFailed, [&] {
      SESSION_TrEndPoint_Send(endpoint, std::move(head), data,
                              {session_->agreed.maxSendUnit, deadline});
    });
  });
}

MessageHead ClientSession::readMessage(BUFMGR_Buffer& buffer, const ReceiveOptions& options) {
  MessageHead head{SESSION_PktCntxt_Fill(*session_)};
  within(kReadFailed, [&] {
    SESSION_TrEndPoint_Recv(SESSION_FirstChannel_Get(*session_), head, buffer, options);
    const std::lock_guard lock(session_->mutex);
    if (session_->key.empty()) session_->key = head.key;
    require(head.key.empty() || head.key == session_->key, kSessionKey);
  });
  return head;
}

Abort ClientSession::takeReply(const MessageHead& reply) {
  const std::lock_guard lock(session_->mutex);
  return within(kReplyFailed, [&] { return SESSION_HandleIncomingReply(*session_, reply); });
}

void ClientSession::awaitReply(SpduType type, BUFMGR_Buffer& buffer, Deadline deadline) {
  for (;;) {
    ReceiveOptions options;
    if (type != SpduType::kData) {
      options.deadline = waitForEvent(SESSION_FirstChannel_Get(*session_), deadline);
    } else {
      awaitFirstByte();
      options.deadline = after(kTransferTime);
      if (!options.deadline.isNever()) {
        options.silence = timeOf(kShortWait);
        options.onSilence = [this] { requireLivingService(); };
      }
    }
    const MessageHead reply = readMessage(buffer, options);
    const bool answersProbe = reply.unit.type == SpduType::kData && session_->lastProbe != 0 &&
                              reply.packet.requestId == session_->lastProbe;
    if (answersProbe) continue;
    failIf(takeReply(reply), reply.unit);
    if (reply.unit.type == type) return;
  }
}

Deadline::Clock::duration ClientSession::timeOf(double timeOuts) const {
  const std::chrono::duration<double> time(std::min(connectSeconds_ * timeOuts, double(INT32_MAX)));
  return std::chrono::ceil<Deadline::Clock::duration>(time);
}

Deadline ClientSession::after(double timeOuts) const {
  if (connectSeconds_ == kSESMGR_NO_TIME_LIMIT || connectSeconds_ == 0) return Deadline::never();
  return Deadline::in(timeOf(timeOuts));
}

// The system completes a connection also for a frozen process, but only a living one closes it in
// answer to our own end. One that refuses it is shutting down, and may yet reply.
bool ClientSession::isServiceAlive() {
  const Deadline deadline = after(1);
  const SocketAddress& peer = SESSION_FirstChannel_Get(*session_).peerAddress();
  try {
    TrEndPoint::activeOpen(manager_.loadTransportManager(), {&peer, 1}, deadline)
        ->releaseInOrder(deadline);
  } catch (const Failure& failure) {
    const AbortReason reason = SESSION_TrEndPoint_ErrorToAbort(failure).reason;
    if (reason == AbortReason::kHostUnreachable || reason == AbortReason::kNetworkUnreachable)
      return false;
  }
  return !deadline.hasPassed();
}

void ClientSession::awaitFirstByte() {
  while (!SESSION_TrEndPoint_Poll(SESSION_FirstChannel_Get(*session_), after(kShortWait)))
    requireLivingService();
}

void ClientSession::requireLivingService() {
  if (!isServiceAlive() &&
      !SESSION_TrEndPoint_Poll(SESSION_FirstChannel_Get(*session_), Deadline::passed()))
    throw Failure(kTimeOut).because(transportAbort(AbortReason::kTimeOut));
}

// Whatever has arrived while we had nothing to wait for is a late answer or an abort.
void ClientSession::checkPendingExceptions() {
  while (SESSION_TrEndPoint_Poll(SESSION_FirstChannel_Get(*session_), Deadline::passed())) {
    const MessageHead head = within(kExceptionHandling, [&] { return readMessage(*control_, {}); });
    if (head.unit.type == SpduType::kUserAbort || head.unit.type == SpduType::kProviderAbort)
      throw Failure(kUserAbort).shownAs(Diagnostic::kKilled);
    if (head.packet.type == MessageType::kReply && head.packet.requestId != session_->lastProbe)
      within(kExceptionHandling, [&] { takeReply(head); });
  }
}

// ---- The calls ----

void ClientSession::connect(BUFMGR_Buffer& buffer, int32_t seconds) {
  require(buffer.length <= kLargestConnectData, kTooMuchConnectData);
  const Deadline deadline = deadlineOf(seconds);
  connectSeconds_ = seconds;
  pending_.reset();
  {
    const std::lock_guard lock(session_->mutex);
    SESSION_Renew(*session_);
  }
  onFirstChannel([&] {
    within(kNotOpened, [&] { activeOpen(deadline); });
    request(SpduType::kConnect, dataOf(buffer), deadline);
    awaitReply(SpduType::kAccept, buffer, deadline);
    if ((session_->options() & kProbeOption) && (session_->agreed.functionalUnits & kTypedUnit))
      within(kProbeFailed, [&] { request(SpduType::kTypedData); });
  });
}

void ClientSession::send(Buffer request) {
  onFirstChannel([&] {
    checkPendingExceptions();
    this->request(SpduType::kData, dataOf(*request), after(kTransferTime));
  });
  pending_ = std::move(request);
}

ClientSession::Buffer ClientSession::receive() {
  Buffer reply = std::move(pending_);
  onFirstChannel([&] {
    if (!reply) throw Failure(kSession).shownAs(Diagnostic::kProtocolError);
    awaitReply(SpduType::kData, *reply);
  });
  return reply;
}

void ClientSession::disconnect() {
  pending_.reset();
  onFirstChannel([&] {
    checkPendingExceptions();
    request(SpduType::kFinish);
    awaitReply(SpduType::kDisconnect, *control_, after(kShortWait));
    const std::lock_guard lock(session_->mutex);
    SESSION_Close(*session_);
  });
}

// ---- Cancel ----

void ClientSession::cancel(int32_t seconds) {
  deadlineOf(seconds);
  {
    const std::lock_guard lock(session_->mutex);
    if ((session_->options() & kInterruptOptions) != kInterruptOptions)
      throw Failure(kCancelNotAllowed).shownAs(Diagnostic::kCancelNotAllowed);
  }
  within(kRpcFailed, [&] { cancelOnSecondChannel(); });
}

void ClientSession::requireRequestToCancel() const {
  if (!SESSION_ExchangePending_Get(*session_))
    throw Failure(kNothingToCancel).shownAs(Diagnostic::kNothingToCancel);
}

// The owner may end the session or set it up anew meanwhile, so this works on copies, and the
// answer doesn't go through the session's machine.
void ClientSession::cancelOnSecondChannel() {
  const std::unique_lock channel(secondChannel_, std::try_to_lock);
  if (!channel) throw Failure(SessionError::kSecondChannelOpen).add(kNoSecondChannel);

  std::unique_lock lock(session_->mutex);
  requireRequestToCancel();
  const SessionSettings settings = *session_;
  MessageHead head = within(kRequestFailed, [&] {
    return SESSION_HandleUserRequest(*session_, SpduType::kExpeditedData);
  });
  lock.unlock();
  head.packet.objectKey = settings.objectKey;
  head.packet.operation = settings.operation;

  const Deadline deadline = after(1);
  const auto endpoint = within(kNoSecondChannel, [&] {
    return SESSION_TrEndPoint_Connect(manager_.loadTransportManager(), *settings.serviceUrl,
                                      settings.tls, deadline);
  });
  within(kSendFailed, [&] { SESSION_TrEndPoint_Send(*endpoint, head, {}); });
  MessageHead answer{head.packet};
  within(kReadFailed, [&] {
    SESSION_TrEndPoint_Recv(*endpoint, answer, *makeBuffer(), {waitForEvent(*endpoint, deadline)});
    require(answer.key.empty() || answer.key == head.key, kSessionKey);
  });
  failIf(SESSION_AbortOf(answer.unit), answer.unit);
  if (answer.unit.type != SpduType::kExpeditedData)
    throw Failure(kReplyFailed).shownAs(Diagnostic::kProtocolError);
}

}  // namespace net
