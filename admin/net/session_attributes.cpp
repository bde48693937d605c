// An attribute is one row, with what sets it and what reads it.
#include "admin/net/session_attributes.h"

#include <cstdio>

#include "platform/bytes.h"
#include "svclayer/protocol/session.h"
#include "svclayer/runtime/buffers.h"

namespace net {
namespace {

using enum SessionError;
using enum SessionState;
using Bytes = std::string_view;

constexpr size_t kLongestObjectKey = 64, kLongestOperation = 32;
constexpr size_t kNumber = sizeof(uint32_t), kPointer = sizeof(void*);
constexpr size_t kSelector = 1 + kLongestSelector;
// Texts have any size.
constexpr size_t kText = 0, kTextWithTerminator = SIZE_MAX;

template <typename Value>
Value valueIn(Bytes bytes) {
  return platform::loadUnaligned<Value>(bytes.data());
}
template <typename Value>
std::string copyOf(Value value) {
  return std::string(bytesOf(value));
}

void requireInitial(const SESSION& session) { require(session.isInitial(), kWrongState); }
void requireInitiator(const SESSION& session) {
  require(session.role == Role::kInitiator, kNotForResponder);
}
// An initiator before it opens, a responder in that state.
void requireBeforeOffer(const SESSION& session, SessionState ofResponder) {
  require(session.state == kIdleInitiator || session.state == ofResponder, kWrongState);
}

void SESSION_ServiceUrl_Set(SESSION& session, Bytes text) {
  requireInitiator(session);
  requireInitial(session);
  session.serviceUrl = text;
}

std::string SESSION_ServiceUrl_Get(SESSION& session) {
  requireInitiator(session);
  require(session.serviceUrl.has_value(), kNoServiceUrl);
  return *session.serviceUrl;
}

void SESSION_TrMgrProtoId_Set(SESSION& session, Bytes value) {
  require(valueIn<int32_t>(value) == kSESMGR_PROTOCOL_TCP, kUnknownProtocol);
  requireInitiator(session);
  requireInitial(session);
}

void SESSION_CvrnBuf_Set(SESSION& session, Bytes value) {
  auto* buffer = valueIn<BUFMGR_Buffer*>(value);
  require(buffer && buffer->size >= kHeadRoom, kNoRoomForHeads);
  buffer->dataOffset = buffer->length = 0;
  session.buffer = buffer;
}

std::string SESSION_CvrnBuf_Get(SESSION& session) {
  require(session.buffer != nullptr, kNoSessionBuffer);
  session.buffer->dataOffset = kHeadRoom;
  session.buffer->length = 0;
  return copyOf(session.buffer);
}

Bytes selectorIn(Bytes value) {
  const auto length = valueIn<uint8_t>(value);
  require(length <= kLongestSelector, kValueLength);
  return value.substr(1, length);
}

void SESSION_CallingSelector_Set(SESSION& session, Bytes value) {
  requireInitiator(session);
  require(session.state == kOpened, kWrongState);
  session.agreed.callingSelector = selectorIn(value);
}

void SESSION_CalledSelector_Set(SESSION& session, Bytes value) {
  require(session.role == Role::kResponder, kNotForInitiator);
  require(session.state == kAwaitingConnect, kWrongState);
  session.agreed.calledSelector = selectorIn(value);
}

template <bool withName>
std::string SESSION_CallingSelectorUrl_Get(SESSION& session) {
  std::string address = session.agreed.callingSelector;
  if (session.role == Role::kResponder && TrEndPoint_AddrBin_IsUnspecified(address))
    address = SESSION_FirstChannel_Get(session).peerAddress().binary();
  const auto format = withName ? AddressFormat::kHost : AddressFormat::kHostColonPort;
  return within(kEndpoint, [&] { return TrEndPoint_AddrStr_Get(address, format, withName); });
}

template <bool withName>
std::string SESSION_CalledSelectorUrl_Get(SESSION& session) {
  return within(kEndpoint, [&] {
    return TrEndPoint_AddrStr_Get(session.agreed.calledSelector, AddressFormat::kHostColonPort,
                                  withName);
  });
}

std::string SESSION_CancelRequest_Get(SESSION& session) {
  require(session.isCancelPending, kNoCancelPending);
  require(session.requestToCancel != 0, kNoRequestToCancel);
  return copyOf(session.requestToCancel);
}

void SESSION_ProtocolOptions_Set(SESSION& session, Bytes value) {
  const auto options = valueIn<uint32_t>(value);
  require((options & ~kAllOptions) == 0, kUnknownOptions);
  requireBeforeOffer(session, kOwingAccept);
  session.protocolOptions = options;
}

void SESSION_Conversation_Set(SESSION& session, Bytes value) {
  const auto conversation = valueIn<Conversation>(value);
  const auto [framing, major, minor] = conversation;
  if (session.role == Role::kInitiator) requireInitial(session);
  require(framing == Framing::kGiop ? major == 1 && minor <= 1
                                    : framing == Framing::kNative && (major == 1 || minor == 0),
          kBadConversation);
  session.conversation = conversation;
}

void SESSION_ConvStr_Set(SESSION& session, Bytes text) {
  Conversation conversation;
  if (!text.starts_with("IIOP")) {
    require(text.starts_with("CVRN") || text.starts_with("BREM"), kBadConversation);
    conversation = {Framing::kNative, 1, 0};
  }
  if (const size_t point = text.find('.'); point != text.npos)
    std::sscanf(std::string(text.substr(point + 1)).c_str(), "%u.%u", &conversation.major,
                &conversation.minor);
  SESSION_Conversation_Set(session, bytesOf(conversation));
}

template <uint32_t Offer::*size>
void SESSION_MaxTduSize_Set(SESSION& session, Bytes value) {
  requireBeforeOffer(session, kAwaitingConnect);
  session.agreed.*size = valueIn<uint32_t>(value);
}

void SESSION_ObjectKey_Set(SESSION& session, Bytes text) {
  require(text.size() <= kLongestObjectKey, kObjectKeyLength);
  requireInitial(session);
  session.objectKey = text;
}

void SESSION_Operation_Set(SESSION& session, Bytes text) {
  require(text.size() <= kLongestOperation, kOperationLength);
  requireInitial(session);
  session.operation = text;
}

std::string SESSION_TlsConnInfo_Get(SESSION& session) {
  require(session.state == kTransfer || session.state == kAwaitingAccept ||
              session.state == kOwingAccept,
          kWrongState);
  session.tlsInfo = within(kEndpoint, [&] { return SESSION_FirstChannel_Get(session).tlsInfo(); });
  return copyOf(&session.tlsInfo);
}

void SESSION_SSLContext_Set(SESSION& session, Bytes value) {
  require(session.isInitial() && !session.hasTlsContext, kWrongState);
  const auto* context = valueIn<const TlsContext*>(value);
  session.tls = context ? std::optional(*context) : std::nullopt;
  session.tlsHandle = context;
  session.hasTlsContext = true;
}

template <auto member>
void store(SESSION& session, Bytes value) {
  session.*member = valueIn<std::remove_reference_t<decltype(session.*member)>>(value);
}
template <auto member>
std::string field(SESSION& session) {
  return copyOf(session.*member);
}
template <uint32_t value>
std::string constant(SESSION&) {
  return copyOf(value);
}

// By number, from 1.
constexpr struct Row {
  size_t size;
  std::string (*get)(SESSION&);
  uint32_t ifNotRead = 0;  // a message, for those that can fail
  void (*set)(SESSION&, Bytes) = nullptr;
  uint32_t ifNotSet = 0;
} kAttributes[] = {
    {kText, SESSION_ServiceUrl_Get, 64, SESSION_ServiceUrl_Set, 63},
    {kNumber, constant<kSESMGR_PROTOCOL_TCP>, 0, SESSION_TrMgrProtoId_Set, 62},
    {kPointer, SESSION_CvrnBuf_Get, 66, SESSION_CvrnBuf_Set, 65},
    {kSelector, nullptr, 0, SESSION_CallingSelector_Set, 55},
    {kSelector, nullptr, 0, SESSION_CalledSelector_Set, 54},
    {kText, SESSION_CallingSelectorUrl_Get<true>, 59},
    {kText, SESSION_CalledSelectorUrl_Get<true>, 60},
    {kText, SESSION_CallingSelectorUrl_Get<false>, 59},
    {kText, SESSION_CalledSelectorUrl_Get<false>, 60},
    {kNumber, SESSION_CancelRequest_Get, 58},
    {kNumber, constant<kHeadRoom>},
    {kNumber, constant<0>},
    {kNumber, [](SESSION& of) { return copyOf(of.options()); }, 0, SESSION_ProtocolOptions_Set, 74},
    {kPointer, field<&SESSION::ecbList>, 0, store<&SESSION::ecbList>},
    {kNumber, field<&SESSION::probesAnswered>},
    {sizeof(Conversation), field<&SESSION::conversation>, 0, SESSION_Conversation_Set, 88},
    {kNumber, field<&SESSION::lastProbe>},
    {kNumber, [](SESSION& of) { return copyOf(of.agreed.maxSendUnit); }, 0,
     SESSION_MaxTduSize_Set<&Offer::maxSendUnit>, 97},
    {kNumber, [](SESSION& of) { return copyOf(of.agreed.maxReceiveUnit); }, 0,
     SESSION_MaxTduSize_Set<&Offer::maxReceiveUnit>, 97},
    {kTextWithTerminator, [](SESSION& of) { return of.objectKey; }, 108, SESSION_ObjectKey_Set,
     106},
    {kTextWithTerminator, [](SESSION& of) { return of.operation; }, 109, SESSION_Operation_Set,
     107},
    {kNumber, field<&SESSION::mostProbesAnswered>},
    {kPointer, SESSION_TlsConnInfo_Get, 112},
    {kPointer, field<&SESSION::tlsHandle>, 0, SESSION_SSLContext_Set, 113},
    {kNumber, field<&SESSION::inactivity>, 0, store<&SESSION::inactivity>},
    {kText, nullptr, 0, SESSION_ConvStr_Set, 88},
};
static_assert(std::size(kAttributes) == kSESSION_ATTR_CONVERSATIONTEXT);

bool isText(const Row& row) { return row.size == kText || row.size == kTextWithTerminator; }

const Row& SESSION_Attribute_ValueLen_Validate(uint32_t attribute, size_t size) {
  require(size != 0, kZeroLength);
  require(attribute >= 1 && attribute <= std::size(kAttributes), kUnknownAttribute);
  const Row& row = kAttributes[attribute - 1];
  require(isText(row) || size == row.size, kValueLength);
  return row;
}

}  // namespace

void SESSION_Attribute_Set(SESSION& session, uint32_t attribute, Bytes value) {
  const Row& row = SESSION_Attribute_ValueLen_Validate(attribute, value.size());
  require(row.set != nullptr, kUnknownAttribute);
  if (isText(row)) value = value.substr(0, value.find('\0'));
  within({svclayer::kSessionProtocolModule, row.ifNotSet}, [&] { row.set(session, value); });
}

void SESSION_Attribute_Get(SESSION& session, uint32_t attribute, std::span<char> target,
                           uint32_t& length) {
  const Row& row = SESSION_Attribute_ValueLen_Validate(attribute, target.size());
  require(row.get != nullptr, kUnknownAttribute);
  within({svclayer::kSessionProtocolModule, row.ifNotRead}, [&] {
    std::string value = row.get(session);
    length = value.size() + (row.size == kTextWithTerminator);
    if (isText(row)) value.push_back('\0');
    require(value.size() <= target.size(), kBufferTooSmall);
    value.copy(target.data(), value.size());
  });
}

bool SESSION_Attribute_IsSet(const SESSION& session, uint32_t attribute) {
  switch (attribute) {
    case kSESSION_ATTR_SERVICEURL: return session.serviceUrl.has_value();
    case kSESSION_ATTR_BUFFER: return session.buffer != nullptr;
    case kSESSION_ATTR_CALLINGSELECTOR:
    case kSESSION_ATTR_CALLINGNAME:
    case kSESSION_ATTR_CALLINGADDRESS: return !session.agreed.callingSelector.empty();
    case kSESSION_ATTR_CALLEDSELECTOR:
    case kSESSION_ATTR_CALLEDNAME:
    case kSESSION_ATTR_CALLEDADDRESS: return !session.agreed.calledSelector.empty();
    case kSESSION_ATTR_REQUESTTOCANCEL:
      return session.isCancelPending && session.requestToCancel != 0;
    case kSESSION_ATTR_ECBLIST:
    case kSESSION_ATTR_TLSINFO:
    case kSESSION_ATTR_TLSCONTEXT: throw Failure(kUnknownAttribute);
    default:
      require(attribute >= 1 && attribute <= kSESSION_ATTR_INACTIVITY, kUnknownAttribute);
      return true;
  }
}

}  // namespace net
