// A session's record and its protocol machine, for both roles. The machine does no input or output:
// it turns what the user wants to send into the head of a message, and takes in the heads of those
// that arrive, refusing whatever its table (transitions.inc) has no step for.
//
//   initiator            responder
//   CONNECT         ->
//                   <-   ACCEPT with the session's key, or REFUSE
//   TYPED DATA      ->                 a probe; no answer
//   DATA            ->
//                   <-   DATA          the data token goes to and fro with these
//   FINISH          ->
//                   <-   DISCONNECT
//
// An abort ends it at any time, and EXPEDITED DATA on a second connection cancels a request. No
// function here takes the session's mutex. Failures are thrown, with messages of module 51.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "admin/net/data_units.h"
#include "admin/net/packets.h"
#include "admin/net/transport.h"

struct BUFMGR_Buffer;

namespace net {

enum class SessionError : uint32_t {
  kZeroLength = 4,
  kEndpoint = 9,
  kBadDataUnit = 12,
  kWrongState = 15,
  kPacket = 17,
  kNoEventForUnit = 18,
  kNotForInitiator = 23,
  kNotForResponder = 24,
  kNoBuffer = 25,
  kBufferTooSmall = 34,
  kNoAbortParameters = 35,
  kNoExceptionReason = 36,
  kTimeOut = 37,
  kNoSessionBuffer = 40,
  kReleasedByPeer = 41,
  kSecondChannelOpen = 42,
  kNoCancelPending = 49,
  kNoServiceUrl = 50,
  kUnknownProtocol = 51,
  kUnknownAttribute = 56,
  kValueLength = 57,
  kNoRoomForHeads = 70,
  kNoRequestToCancel = 71,
  kOptionsViolated = 72,
  kUnknownOptions = 73,
  kBadConversation = 86,
  kException = 89,
  kFragmentedSend = 93,
  kFragmentedReceive = 95,
  kOtherKeyInChain = 96,
  kEncryption = 102,
  kDecryption = 103,
  kObjectKeyLength = 104,
  kOperationLength = 105,
  kSystemException = 111,
  kHasChildren = 115,
};
constexpr uint32_t moduleOf(SessionError) { return svclayer::kSessionProtocolModule; }

enum class SessionState {
  kIdleResponder = 1,
  kIdleInitiator,
  kOpened,
  kAwaitingConnect,
  kAwaitingAccept,
  kAwaitingDisconnect,
  kOwingAccept,
  kOwingDisconnect,
  kExceptionSent,
  kExceptionReceived,
  kTransfer,
  kReleased,  // or refused, or aborted by the peer; the transport may still be open
  kClosed,
  kAborted,
};

enum class Event {
  kOpen = 1,
  kClose,
  kUserAbort,
  kProviderAbort,
  kLocalAbort,
  kConnect,
  kAccept,
  kRefuse,
  kType8,
  kTypedData,
  kExpeditedData,
  kType7,
  kType17,
  kFinish,
  kDisconnect,
  kType16,
  kData,
  kExceptionData,
  kExceptionReport,
  kTimeOut,
};

enum class Direction { kIn, kOut };
// Who may send the next request or reply.
enum class DataToken { kTheirs, kOurs };

enum FunctionalUnit : uint32_t {
  kKernelUnit = 0x01,
  kExpeditedUnit = 0x04,
  kExceptionsUnit = 0x10,
  kTypedUnit = 0x20,
  kAllUnits = 0x35,
};
enum ProtocolOption : uint32_t {
  kSecondChannelOption = 0x2,
  kInterruptOption = 0x4,
  kProbeOption = 0x8,
  kAllOptions = 0xE,
};

// The most that any packet has in front of the user's data: an ACCEPT in a GIOP request with the
// longest object key and operation.
inline constexpr uint32_t kHeadRoom = 219;

// All of a message but the user's data.
struct MessageHead {
  PKTLIB packet;
  std::string key;
  SPDU_Param unit;
};

// What the user has set. It outlasts a connection.
struct SessionSettings {
  std::optional<std::string> serviceUrl;
  std::optional<TlsContext> tls;
  const void* tlsHandle = nullptr;  // as it was given
  Conversation conversation;
  std::string objectKey = "IIOP:cvx::", operation = "CVP";
  uint32_t protocolOptions = kAllOptions;
  BUFMGR_Buffer* buffer = nullptr;  // not owned
  void* ecbList = nullptr;          // only kept
};

// How far one connection has come.
struct SessionProgress {
  SessionState state;
  DataToken token;
  // What is left of our offer; its options narrow those of the settings.
  Offer agreed = {.functionalUnits = kAllUnits, .protocolOptions = kAllOptions};
  std::string key;
  Abort abort;
  uint32_t exceptionReason = 0;
  uint32_t requestsSent = 0;
  uint32_t lastDataRequest = 0, lastProbe = 0, requestToCancel = 0;  // request ids
  uint32_t probesAnswered = 0, mostProbesAnswered = 0, inactivity = 0;
  bool isCancelPending = false;
  bool hasTlsContext = false;  // one is taken for each connection
};

struct SESSION : SessionSettings, SessionProgress {
  SESSION(CNTXT_Context* parent, Role role);

  uint32_t options() const { return protocolOptions & agreed.protocolOptions; }
  bool isInitial() const { return state <= SessionState::kIdleInitiator; }
  bool hasEnded() const { return state >= SessionState::kClosed; }

  const Role role;
  const ContextNode node;
  std::mutex mutex;
  std::unique_ptr<TrEndPoint> firstChannel;
  TlsConnectionInfo tlsInfo;  // as last asked for
};

// Fails, and destroys all the same, when something is still registered under the session.
void SESSION_Destroy(std::unique_ptr<SESSION> session);
// Takes an ended session back to its initial state.
void SESSION_Renew(SESSION& session);

// One step of the table. A refused step of our own costs the data token.
void SESSION_Protocol(SESSION& session, Event event, Direction direction);

void SESSION_Open(SESSION& session, std::unique_ptr<TrEndPoint> endpoint);
TrEndPoint& SESSION_FirstChannel_Get(SESSION& session);
// Both close the first channel.
void SESSION_Close(SESSION& session);
void SESSION_Abort(SESSION& session, Abort abort);
// Whether the initiator waits for a reply, or the responder owes one.
bool SESSION_ExchangePending_Get(const SESSION& session);

// The packet's values for what this session sends or is about to receive.
PKTLIB SESSION_PktCntxt_Fill(const SESSION& session, uint32_t requestId = 0);

// These two take the reason of a refusal or an abort from `session.abort`, and that of an exception
// report from `session.exceptionReason`.
MessageHead SESSION_HandleUserRequest(SESSION& session, SpduType type);
MessageHead SESSION_HandleUserReply(SESSION& session, SpduType type, uint32_t requestId);

void SESSION_HandleIncomingRequest(SESSION& session, const MessageHead& request);
// Returns what SESSION_AbortOf does.
Abort SESSION_HandleIncomingReply(SESSION& session, const MessageHead& reply);

// The bad news in a refusal, an abort, an exception report or a failed cancel; else nothing.
Abort SESSION_AbortOf(const SPDU_Param& unit);
// The answer to a cancel that could not be delivered.
SPDU_Param SESSION_Cancel_Error(AbortReason reason);

}  // namespace net
