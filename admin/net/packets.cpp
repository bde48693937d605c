// The native framing takes a few lines; the rest is GIOP.
#include "admin/net/packets.h"

#include <algorithm>

#include "admin/net/wire.h"

namespace net {
namespace {

using enum PacketError;
using enum MessageType;

constexpr std::string_view kGiopMagic = "GIOP", kNativeMagic = "BREM";
constexpr uint8_t kLittleEndianFlag = 0x01, kMoreFragmentsFlag = 0x02;
constexpr uint8_t kGiopFragment = 7;
constexpr uint8_t kGiopTypes[] = {0, 1, 2, 5, 6};  // by MessageType
constexpr size_t kFixedRequestSize = 34, kReplySize = 17, kReservedSize = 3, kWordSize = 4;

bool isNative(const PKTLIB& packet) { return packet.conversation.framing == Framing::kNative; }
size_t paddingAfter(size_t size) { return kWordSize - size % kWordSize; }

size_t PKTLIB_Message_GetLen(const PKTLIB& packet) {
  if (packet.type > kReply) return 0;
  if (isNative(packet)) return sizeof packet.requestId;
  if (packet.type == kReply) return kReplySize;
  return kFixedRequestSize + packet.objectKey.size() / kWordSize * kWordSize +
         packet.operation.size();
}

void checkGiopVersion(const Conversation& conversation) {
  require(conversation.major == 1, kMajorVersion);
  require(conversation.minor <= 1, kMinorVersion);
}

void checkGiopLength(MessageType type, size_t length) {
  require(type <= kReply ? length != 0 : length == (type == kCancel ? kWordSize : 0), kLength);
}

// A number in the byte order that the packet declares.
uint32_t declaredNumber(const PKTLIB& packet, WireReader& reader) {
  const auto value = reader.number<uint32_t>();
  return packet.isBigEndian ? value : __builtin_bswap32(value);
}

std::string_view PKTLIB_IIOP_String_Get(WireReader& reader) {
  const std::string_view text = reader.bytes(reader.number<uint32_t>());
  return text.substr(0, text.find('\0'));
}

void PKTLIB_IIOP_Header_Put(const PKTLIB& packet, size_t length, std::string& bytes) {
  checkGiopVersion(packet.conversation);
  require(packet.fragment == Fragment::kNone || packet.conversation.minor > 0,
          kFragmentInVersion10);
  require(packet.type != kError, kNoGiopType);
  checkGiopLength(packet.type, length);
  const bool isContinuation = packet.type <= kReply && packet.fragment >= Fragment::kFurther;
  putNumber<uint8_t>(bytes, packet.conversation.major);
  putNumber<uint8_t>(bytes, packet.conversation.minor);
  putNumber<uint8_t>(bytes, packet.hasMoreFragments() ? kMoreFragmentsFlag : 0);
  putNumber<uint8_t>(bytes,
                     isContinuation ? kGiopFragment : kGiopTypes[static_cast<int>(packet.type)]);
}

void PKTLIB_IIOP_Message_Put(const PKTLIB& packet, size_t bodySize, std::string& bytes) {
  putNumber<uint32_t>(bytes, 0);  // service contexts
  putNumber<uint32_t>(bytes, packet.requestId);
  if (packet.type == kRequest) {
    putNumber<uint8_t>(bytes, true);  // an answer is expected
    bytes.append(kReservedSize, 0);
    putNumber<uint32_t>(bytes, packet.objectKey.size());
    bytes.append(packet.objectKey).append(paddingAfter(packet.objectKey.size()), 0);
    putNumber<uint32_t>(bytes, packet.operation.size() + 1);
    bytes.append(packet.operation).push_back(0);
    putNumber<uint32_t>(bytes, 0);  // the principal's length
  } else {
    putNumber<uint32_t>(bytes, ReplyStatus::kNoException);
  }
  putNumber<uint32_t>(bytes, bodySize);
  bytes.push_back(0);
}

void PKTLIB_CVRN_Header_Get(PKTLIB& packet, WireReader& reader) {
  reader.bytes(2);  // unused
  packet.conversation = {Framing::kNative, 1, 0};
  packet.fragment = Fragment{reader.number<uint8_t>()};
  packet.type = MessageType{reader.number<uint8_t>()};
  require(packet.type <= kClose, kMessageType);
  packet.length = reader.number<uint32_t>();
}

MessageType messageTypeOf(uint8_t giopType, Role role) {
  if (giopType == kGiopFragment) return role == Role::kResponder ? kRequest : kReply;
  const uint8_t* found = std::ranges::find(kGiopTypes, giopType);
  require(found != std::end(kGiopTypes), kMessageType);
  return static_cast<MessageType>(found - kGiopTypes);
}

void PKTLIB_IIOP_Header_Get(PKTLIB& packet, WireReader& reader, bool isContinuation) {
  packet.conversation.major = reader.number<uint8_t>();
  packet.conversation.minor = reader.number<uint8_t>();
  const auto flags = reader.number<uint8_t>(), giopType = reader.number<uint8_t>();
  const bool hasMore = flags & kMoreFragmentsFlag;
  checkGiopVersion(packet.conversation);
  require(packet.conversation.minor == 1 || !(hasMore || isContinuation), kMinorVersion);
  packet.isBigEndian = !(flags & kLittleEndianFlag);
  packet.length = declaredNumber(packet, reader);
  if (isContinuation) {
    require(packet.isBigEndian, kByteOrder);
    packet.fragment = hasMore ? Fragment::kFurther : Fragment::kLast;
  } else {
    packet.type = messageTypeOf(giopType, packet.role);
    packet.fragment = hasMore ? Fragment::kFirst : Fragment::kNone;
  }
  checkGiopLength(packet.type, packet.length);
}

// The end of both message headers.
void getBodyLength(WireReader& reader) {
  const auto length = reader.number<uint32_t>();
  reader.bytes(1);
  require(length <= reader.rest().size(), kLength);
}

void PKTLIB_IIOP_Message_Request_Get(PKTLIB& packet, WireReader& reader) {
  packet.requestId = reader.number<uint32_t>();
  require(reader.number<uint8_t>() <= 1, kReplyFlag);
  reader.bytes(kReservedSize);
  const std::string_view objectKey = reader.bytes(reader.number<uint32_t>());
  reader.bytes(paddingAfter(objectKey.size()));
  require(objectKey == packet.objectKey, kOtherObjectKey);
  require(PKTLIB_IIOP_String_Get(reader) == packet.operation, kOtherOperation);
  require(reader.number<uint32_t>() == 0, kPrincipal);
  getBodyLength(reader);
}

void PKTLIB_IIOP_Message_Reply_Get(PKTLIB& packet, WireReader& reader) {
  constexpr uint32_t kExceptionCodeBits = 0xFFF;
  constexpr size_t kLongestExceptionId = 1024;  // that is worth showing
  packet.requestId = declaredNumber(packet, reader);
  packet.replyStatus = ReplyStatus{declaredNumber(packet, reader)};
  require(packet.replyStatus <= ReplyStatus::kForward, kReplyStatus);
  if (packet.replyStatus == ReplyStatus::kNoException) getBodyLength(reader);
  if (packet.replyStatus != ReplyStatus::kSystemException) return;
  packet.systemException.id = PKTLIB_IIOP_String_Get(reader).substr(0, kLongestExceptionId);
  const uint32_t minorCode = declaredNumber(packet, reader);
  packet.systemException.minorCodesetId = minorCode & ~kExceptionCodeBits;
  packet.systemException.code = minorCode & kExceptionCodeBits;
  packet.systemException.completion = declaredNumber(packet, reader);
}

}  // namespace

size_t PKTLIB_GetLen(const PKTLIB& packet) {
  return kMagicSize + kPacketHeaderSize + PKTLIB_Message_GetLen(packet);
}

void PKTLIB_Put(const PKTLIB& packet, size_t bodySize, std::string& bytes) {
  const size_t length = PKTLIB_Message_GetLen(packet) + bodySize;
  bytes += isNative(packet) ? kNativeMagic : kGiopMagic;
  if (isNative(packet)) {
    require(packet.type <= kClose, kMessageType);
    putNumber<uint16_t>(bytes, 0);
    putNumber<uint8_t>(bytes, packet.fragment);
    putNumber<uint8_t>(bytes, packet.type);
  } else {
    PKTLIB_IIOP_Header_Put(packet, length, bytes);
  }
  putNumber<uint32_t>(bytes, length);
  if (packet.type > kReply) return;
  if (isNative(packet))
    putNumber<uint32_t>(bytes, packet.requestId);
  else
    PKTLIB_IIOP_Message_Put(packet, bodySize, bytes);
}

Framing PKTLIB_Protocol_Get(std::string_view magic) {
  require(magic == kGiopMagic || magic == kNativeMagic, kUnknownMagic);
  return magic == kGiopMagic ? Framing::kGiop : Framing::kNative;
}

void PKTLIB_Header_Get(PKTLIB& packet, std::string_view header, bool isContinuation) {
  WireReader reader(header, kTooShort);
  if (isNative(packet))
    PKTLIB_CVRN_Header_Get(packet, reader);
  else
    PKTLIB_IIOP_Header_Get(packet, reader, isContinuation);
}

void PKTLIB_Message_Get(PKTLIB& packet, std::string_view& bytes) {
  if (packet.type > kReply) return;
  WireReader reader(bytes, kTooShort);
  if (isNative(packet)) {
    packet.requestId = reader.number<uint32_t>();
  } else {
    require(reader.number<uint32_t>() == 0, kServiceContext);
    if (packet.type == kRequest)
      PKTLIB_IIOP_Message_Request_Get(packet, reader);
    else
      PKTLIB_IIOP_Message_Reply_Get(packet, reader);
  }
  bytes = reader.rest();
}

}  // namespace net
