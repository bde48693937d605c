// A cancel's expedited data is five bytes: its kind, and a request id or an abort reason.
#include "admin/net/session.h"

#include <utility>

#include "admin/net/wire.h"

namespace net {
namespace {

using enum SessionError;
using enum SessionState;
using enum Role;

namespace table {

using enum Event;
using enum Direction;
using enum DataToken;

constexpr struct {
  Role role;
  SessionState state;
  DataToken token;
  Event event;
  Direction direction;
  SessionState newState;
  DataToken newToken;
  FunctionalUnit unit;
} kTransitions[] = {
#include "admin/net/transitions.inc"
};

constexpr std::pair<SpduType, Event> kEvents[] = {
    {SpduType::kData, kData},
    {SpduType::kUserAbort, kUserAbort},
    {SpduType::kProviderAbort, kProviderAbort},
    {SpduType::kConnect, kConnect},
    {SpduType::kAccept, kAccept},
    {SpduType::kRefuse, kRefuse},
    {SpduType::kType8, kType8},
    {SpduType::kTypedData, kTypedData},
    {SpduType::kExpeditedData, kExpeditedData},
    {SpduType::kType17, kType17},
    {SpduType::kFinish, kFinish},
    {SpduType::kDisconnect, kDisconnect},
    {SpduType::kType16, kType16},
    {SpduType::kExceptionData, kExceptionData},
    {SpduType::kExceptionReport, kExceptionReport},
};

}  // namespace table

enum ExpeditedKind : uint8_t { kCancelKind = 1, kErrorKind };
constexpr size_t kExpeditedSize = 5;
constexpr uint32_t kRoomForProbes = 1024;  // bytes

Event SESSION_SpduTypeToIndication(SpduType type) {
  for (const auto& [unit, event] : table::kEvents)
    if (unit == type) return event;
  throw Failure(kNoEventForUnit).because(localAbort(AbortReason::kProtocolError));
}

SPDU_Param expeditedUnit(ExpeditedKind kind, uint32_t value) {
  SPDU_Param unit{.type = SpduType::kExpeditedData};
  putNumber<uint8_t>(unit.expeditedData, kind);
  putNumber<uint32_t>(unit.expeditedData, value);
  return unit;
}

uint32_t expeditedValue(const SPDU_Param& unit) {
  if (unit.expeditedData.size() < kExpeditedSize)
    throw Failure(kBadDataUnit).because(localAbort(AbortReason::kBadDataUnit));
  return WireReader(std::string_view(unit.expeditedData).substr(1), kBadDataUnit)
      .number<uint32_t>();
}

// Each size meets the peer's at the same position, not its opposite.
void SESSION_Attributes_Negotiate(SESSION& session, const Offer& peer) {
  Offer& agreed = session.agreed;
  agreed.functionalUnits &= peer.functionalUnits;
  agreed.protocolOptions &= peer.protocolOptions;
  agreed.maxSendUnit = std::min(agreed.maxSendUnit, peer.maxSendUnit);
  agreed.maxReceiveUnit = std::min(agreed.maxReceiveUnit, peer.maxReceiveUnit);
}

// Takes the step, and fills in the parameters that don't depend on the role.
MessageHead outgoing(SESSION& session, SpduType type, uint32_t requestId) {
  SESSION_Protocol(session, SESSION_SpduTypeToIndication(type), Direction::kOut);
  MessageHead head{SESSION_PktCntxt_Fill(session, requestId), session.key, {.type = type}};
  switch (type) {
    case SpduType::kConnect:
    case SpduType::kAccept:
      head.unit.offer = session.agreed;
      head.unit.offer.protocolOptions = session.options();
      break;
    case SpduType::kRefuse:
    case SpduType::kUserAbort:
    case SpduType::kProviderAbort:
      require(static_cast<bool>(session.abort), kNoAbortParameters);
      head.unit.value = static_cast<uint32_t>(session.abort.reason);
      break;
    case SpduType::kExceptionReport:
      require(session.exceptionReason != 0, kNoExceptionReason);
      head.unit.value = session.exceptionReason;
      break;
    default: break;
  }
  return head;
}

SessionProgress initialProgress(Role role) {
  return role == kInitiator ? SessionProgress{kIdleInitiator, DataToken::kOurs}
                            : SessionProgress{kIdleResponder, DataToken::kTheirs};
}

}  // namespace

SESSION::SESSION(CNTXT_Context* parent, Role role)
    : SessionProgress(initialProgress(role)),
      role(role),
      node(parent, ContextNode::kSession, this) {}

void SESSION_Destroy(std::unique_ptr<SESSION> session) {
  uint32_t children = 0;
  CNTXT_CountAllInstances(session->node.get(), &children, nullptr);
  require(children == 0, kHasChildren);
}

void SESSION_Renew(SESSION& session) {
  if (session.hasEnded()) static_cast<SessionProgress&>(session) = initialProgress(session.role);
}

void SESSION_Protocol(SESSION& session, Event event, Direction direction) {
  if (event == Event::kProviderAbort || event == Event::kLocalAbort) {
    session.state = event == Event::kLocalAbort ? kAborted : kReleased;
    session.token = DataToken::kTheirs;
    return;
  }
  for (const auto& row : table::kTransitions) {
    if (row.role != session.role || row.state != session.state || row.token != session.token ||
        row.event != event || row.direction != direction ||
        !(row.unit & session.agreed.functionalUnits))
      continue;
    session.state = row.newState;
    session.token = row.newToken;
    return;
  }
  if (direction == Direction::kOut) session.token = DataToken::kTheirs;
  throw Failure(kWrongState).because(localAbort(AbortReason::kProtocolError));
}

void SESSION_Open(SESSION& session, std::unique_ptr<TrEndPoint> endpoint) {
  SESSION_Protocol(session, Event::kOpen, Direction::kIn);
  (session.role == kInitiator ? session.agreed.callingSelector : session.agreed.calledSelector) =
      endpoint->localAddress().binary();
  session.firstChannel = std::move(endpoint);
}

TrEndPoint& SESSION_FirstChannel_Get(SESSION& session) {
  require(session.firstChannel != nullptr, kWrongState);
  return *session.firstChannel;
}

void SESSION_Close(SESSION& session) {
  SESSION_Protocol(session, Event::kClose,
                   session.role == kInitiator ? Direction::kOut : Direction::kIn);
  session.firstChannel.reset();
}

void SESSION_Abort(SESSION& session, Abort abort) {
  SESSION_Protocol(session, Event::kLocalAbort, Direction::kIn);
  session.abort = abort;
  session.firstChannel.reset();
  session.key.clear();
}

bool SESSION_ExchangePending_Get(const SESSION& session) {
  if (session.state == kOwingAccept || session.state == kOwingDisconnect) return true;
  return session.state == kTransfer &&
         (session.token == DataToken::kOurs) == (session.role == kResponder);
}

PKTLIB SESSION_PktCntxt_Fill(const SESSION& session, uint32_t requestId) {
  return {.role = session.role,
          .conversation = session.conversation,
          .objectKey = session.objectKey,
          .operation = session.operation,
          .type = session.role == kInitiator ? MessageType::kRequest : MessageType::kReply,
          .requestId = requestId};
}

MessageHead SESSION_HandleUserRequest(SESSION& session, SpduType type) {
  MessageHead head = outgoing(session, type, session.requestsSent + 1);
  ++session.requestsSent;
  if (type == SpduType::kData) session.lastDataRequest = session.requestsSent;
  if (type == SpduType::kTypedData) session.lastProbe = session.requestsSent;
  if (type == SpduType::kExpeditedData)
    head.unit = expeditedUnit(kCancelKind, session.lastDataRequest);
  return head;
}

MessageHead SESSION_HandleUserReply(SESSION& session, SpduType type, uint32_t requestId) {
  require(session.role == kResponder, kNotForInitiator);
  if (type == SpduType::kExceptionReport) session.token = DataToken::kOurs;
  MessageHead head = outgoing(session, type, requestId);
  switch (type) {
    case SpduType::kAccept:
      session.mostProbesAnswered =
          kRoomForProbes / (SPDU_GetLen(SpduType::kTypedData) + PKTLIB_GetLen(head.packet));
      break;
    case SpduType::kUserAbort: head.packet.type = MessageType::kClose; break;
    case SpduType::kTypedData: ++session.probesAnswered; break;
    case SpduType::kExpeditedData:
      head.unit = expeditedUnit(kCancelKind, std::exchange(session.requestToCancel, 0));
      session.isCancelPending = false;
      break;
    default: break;
  }
  return head;
}

void SESSION_HandleIncomingRequest(SESSION& session, const MessageHead& request) {
  const SPDU_Param& unit = request.unit;
  SESSION_Protocol(session, SESSION_SpduTypeToIndication(unit.type), Direction::kIn);
  switch (unit.type) {
    case SpduType::kConnect:
      session.agreed.callingSelector = unit.offer.callingSelector;
      SESSION_Attributes_Negotiate(session, unit.offer);
      [[fallthrough]];
    case SpduType::kData:
    case SpduType::kFinish: session.probesAnswered = session.inactivity = 0; break;
    case SpduType::kUserAbort:
    case SpduType::kProviderAbort: session.abort = SESSION_AbortOf(unit); break;
    case SpduType::kTypedData: session.lastProbe = request.packet.requestId; break;
    case SpduType::kExpeditedData:
      session.requestToCancel = expeditedValue(unit);
      session.isCancelPending = true;
      break;
    default: break;
  }
}

Abort SESSION_HandleIncomingReply(SESSION& session, const MessageHead& reply) {
  require(session.role == kInitiator, kNotForResponder);
  const SPDU_Param& unit = reply.unit;
  SESSION_Protocol(session, SESSION_SpduTypeToIndication(unit.type), Direction::kIn);
  if (unit.type == SpduType::kAccept) {
    session.agreed.calledSelector = unit.offer.calledSelector;
    SESSION_Attributes_Negotiate(session, unit.offer);
  }
  if (unit.type == SpduType::kDisconnect) session.key.clear();
  const Abort abort = SESSION_AbortOf(unit);
  if (abort && session.state == kReleased) session.abort = abort;
  return abort;
}

Abort SESSION_AbortOf(const SPDU_Param& unit) {
  const AbortReason reason{unit.value};
  switch (unit.type) {
    case SpduType::kRefuse: return {AbortSource::kRefusal, reason};
    case SpduType::kUserAbort: return {AbortSource::kService, reason};
    case SpduType::kProviderAbort:
    case SpduType::kExceptionReport: return {AbortSource::kRemote, reason};
    case SpduType::kExpeditedData:
      if (const uint32_t value = expeditedValue(unit);
          value != 0 && unit.expeditedData[0] != kCancelKind)
        return {AbortSource::kRemote, AbortReason{value}};
      return {};
    default: return {};
  }
}

SPDU_Param SESSION_Cancel_Error(AbortReason reason) {
  return expeditedUnit(kErrorKind, static_cast<uint32_t>(reason));
}

}  // namespace net
