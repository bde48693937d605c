// Only the connection's own thread writes to it. Another thread ends it by leaving a reason and
// interrupting its read; what fails then is answered with that reason. The handler is closed before
// the last message goes out, so a client that has read it finds the session gone.
#include "admin/net/responder.h"

#include <openssl/crypto.h>
#include <sys/random.h>

#include "admin/net/wire.h"

namespace net {
namespace {

using Reason = AbortReason;

constexpr size_t kLargestConnect = 1024;
constexpr size_t kSecretSize = 4, kKeySize = 8;
constexpr uint32_t kFirstBufferSize = 1024, kLargestKeptBuffer = 4 * 1024 * 1024;
constexpr std::chrono::seconds kTimeToPart(2);

std::string makeKey(uint32_t number) {
  std::string key(kSecretSize, 0);
  if (getentropy(key.data(), key.size()) != 0) throw systemFailure("getentropy", errno);
  putNumber<uint32_t>(key, number);
  return key;
}

bool isSameKey(std::string_view left, std::string_view right) {
  return left.size() == right.size() && CRYPTO_memcmp(left.data(), right.data(), left.size()) == 0;
}

SESSION& opened(SESSION& session, std::unique_ptr<TrEndPoint> endpoint) {
  SESSION_Open(session, std::move(endpoint));
  return session;
}

Failure abortion(Abort abort) { return Failure().because(abort); }

}  // namespace

Responder::Responder(Owner& owner, const ListenerSettings& settings,
                     const svclayer::BufferPool& buffers, std::unique_ptr<TrEndPoint> endpoint)
    : owner_(owner),
      settings_(settings),
      buffers_(buffers),
      connectDeadline_(Deadline::in(settings.connectTime)),
      session_(buffers.root(), Role::kResponder),
      endpoint_(SESSION_FirstChannel_Get(opened(session_, std::move(endpoint)))),
      buffer_(buffers.makeBuffer(kFirstBufferSize)) {
  session_.agreed.maxSendUnit = session_.agreed.maxReceiveUnit = settings.unitSize;
}

void Responder::run() noexcept {
  std::optional<MessageHead> last;
  Abort abort;
  try {
    if (!settings_.tls || endpoint_.startTls(*settings_.tls, {}, connectDeadline_))
      last = converse();
  } catch (const Failure& failure) {
    abort = failure.abort;
  } catch (const std::bad_alloc&) {
    abort = localAbort(Reason::kNoBuffer);
  }
  if (number_ != 0) owner_.leave(number_);
  try {
    if (handler_) handler_->closed();
    if (!last) last = abortFor(abort);
    if (last)
      SESSION_TrEndPoint_Send(endpoint_, *last, {}, {.deadline = Deadline::in(kTimeToPart)});
  } catch (...) {
    // Nobody is left to tell; the peer sees the connection end.
  }
  handler_.reset();
  endpoint_.releaseInOrder(Deadline::in(kTimeToPart));
}

void Responder::end(Reason reason) {
  const std::lock_guard lock(session_.mutex);
  if (ending_ == Reason::kNone) ending_ = reason;
  if (runningRequest_) handler_->cancel();
  endpoint_.interrupt();
}

void Responder::receive(const ReceiveOptions& options) {
  request_.packet = SESSION_PktCntxt_Fill(session_, request_.packet.requestId);
  SESSION_TrEndPoint_Recv(endpoint_, request_, *buffer_, options);
}

MessageHead Responder::reply(SpduType type, Abort abort) {
  const std::lock_guard lock(session_.mutex);
  session_.abort = abort;
  return SESSION_HandleUserReply(session_, type, request_.packet.requestId);
}

MessageHead Responder::converse() {
  receive({.deadline = connectDeadline_, .largestOnWire = kLargestConnect});
  session_.conversation = request_.packet.conversation;
  if (request_.unit.type == SpduType::kExpeditedData) return answerCancel();

  for (;; receive({.largestData = &largestRequest_})) {
    const SpduType type = request_.unit.type;
    if (type == SpduType::kUserAbort || type == SpduType::kProviderAbort)
      throw abortion(SESSION_AbortOf(request_.unit));
    {
      const std::lock_guard lock(session_.mutex);
      if (ending_ != Reason::kNone) throw abortion({});
      if (number_ != 0 && !isSameKey(request_.key, session_.key))
        throw abortion(localAbort(Reason::kUnknownKey));
      SESSION_HandleIncomingRequest(session_, request_);
      if (type == SpduType::kData) runningRequest_ = request_.packet.requestId;
    }
    if (type == SpduType::kData) serveRequest();
    if (type == SpduType::kFinish) return reply(SpduType::kDisconnect);
    // On this channel a cancel is read only when its request is over.
    if (type == SpduType::kExpeditedData)
      SESSION_TrEndPoint_Send(endpoint_, reply(SpduType::kExpeditedData), {});
    if (type == SpduType::kConnect)
      if (auto refusal = admit()) return *refusal;
  }
}

std::optional<MessageHead> Responder::admit() {
  number_ = owner_.enter(shared_from_this());
  SessionHandler::Admission admission = Refusal::kRefused;
  try {
    handler_ = owner_.makeHandler();
    admission = handler_->connect(
        dataOf(*buffer_),
        {number_, endpoint_.id(), endpoint_.localAddress(), endpoint_.peerAddress()});
  } catch (...) {
    // It stays refused.
  }
  if (const Refusal* refusal = std::get_if<Refusal>(&admission))
    return reply(SpduType::kRefuse, {AbortSource::kRefusal, static_cast<Reason>(*refusal)});
  {
    const std::lock_guard lock(session_.mutex);
    if (ending_ != Reason::kNone) throw abortion({});
    session_.key = makeKey(number_);
  }
  SESSION_TrEndPoint_Send(endpoint_, reply(SpduType::kAccept), std::get<std::string>(admission));
  return std::nullopt;
}

void Responder::serveRequest() {
  std::optional<std::string> answer;
  try {
    answer = handler_->request(dataOf(*buffer_));
  } catch (...) {
    // The client is told below.
  }
  {
    const std::lock_guard lock(session_.mutex);
    runningRequest_.reset();
    if (!answer || ending_ != Reason::kNone) throw abortion(localAbort(Reason::kCallFailed));
  }
  if (buffer_->size > kLargestKeptBuffer) buffer_ = buffers_.makeBuffer(kFirstBufferSize);
  SESSION_TrEndPoint_Send(endpoint_, reply(SpduType::kData), *answer,
                          {session_.agreed.maxSendUnit});
  try {
    handler_->replied();
  } catch (...) {
    throw abortion(localAbort(Reason::kCallFailed));
  }
}

MessageHead Responder::answerCancel() {
  std::optional<SPDU_Param> answer;
  if (request_.key.size() == kKeySize) {
    WireReader key(request_.key, SpduError::kKeyLength);
    key.bytes(kSecretSize);
    if (const auto session = owner_.find(key.number<uint32_t>()))
      answer = session->takeCancel(request_, endpoint_.peerAddress());
  }
  return {SESSION_PktCntxt_Fill(session_, request_.packet.requestId), request_.key,
          answer.value_or(SESSION_Cancel_Error(Reason::kUnknownKey))};
}

// Runs on the thread of the connection that brought the cancel.
std::optional<SPDU_Param> Responder::takeCancel(const MessageHead& cancel,
                                                const SocketAddress& from) {
  const std::lock_guard lock(session_.mutex);
  if (!isSameKey(cancel.key, session_.key) || session_.state != SessionState::kTransfer ||
      from.hostBytes() != endpoint_.peerAddress().hostBytes())
    return std::nullopt;
  if (!(session_.options() & kSecondChannelOption))
    throw Failure(SessionError::kOptionsViolated).because(localAbort(Reason::kProtocolError));
  SESSION_HandleIncomingRequest(session_, cancel);
  if (runningRequest_ == session_.requestToCancel) handler_->cancel();
  return SESSION_HandleUserReply(session_, SpduType::kExpeditedData, cancel.packet.requestId).unit;
}

// What the peer is told: the owner's reason, else what our own session layer has found.
std::optional<MessageHead> Responder::abortFor(Abort abort) {
  std::unique_lock lock(session_.mutex);
  const Reason ending = ending_;
  const SessionState state = session_.state;
  if (state == SessionState::kAwaitingConnect) session_.conversation = request_.packet.conversation;
  lock.unlock();

  if (ending == Reason::kNone) {
    if (abort.source != AbortSource::kLocal) return std::nullopt;
    return reply(SpduType::kProviderAbort, abort);
  }
  if (state == SessionState::kTransfer)
    return reply(SpduType::kUserAbort, {AbortSource::kService, ending});
  if (state != SessionState::kOwingAccept) return std::nullopt;
  return reply(SpduType::kRefuse,
               {AbortSource::kRefusal, ending == Reason::kShutdown ? ending : Reason::kRefused});
}

}  // namespace net
