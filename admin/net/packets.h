// The framing of packets. Each begins with a magic word, a packet header and a message header, in
// one of two framings; its body is the subject of data_units.h. Request 7 with a body of 3 bytes:
//
//   native   "BREM"  00 00 fragment type  00000007        magic, packet header with the length
//            00000007                                     the request id
//   GIOP     "GIOP"  01 01 flags type  00000030
//            00000000 00000007 01 000000                  no contexts, id, "answer expected"
//            0000000A "IIOP:cvx::" 0000                   object key; the padding is never empty
//            00000004 "CVP" 00  00000000                  operation, no principal
//            00000003 00                                  the body's length
//
// A GIOP reply has no contexts, the id, a status, the body's length and a zero. We send big-endian;
// a peer's GIOP header may declare little-endian. "Put" appends to a string and "Get" consumes from
// a view, and both throw a Failure of module 66.
#pragma once

#include <string>
#include <string_view>

#include "admin/net/failure.h"

namespace net {

enum class Role : uint8_t { kInitiator, kResponder };
enum class Framing : uint32_t { kGiop, kNative };
enum class MessageType : uint8_t { kRequest, kReply, kCancel, kClose, kError };
enum class Fragment : uint8_t { kNone, kFirst, kFurther, kLast };
enum class ReplyStatus : uint32_t { kNoException, kUserException, kSystemException, kForward };

struct Conversation {
  Framing framing = Framing::kGiop;
  uint32_t major = 1, minor = 1;
  bool operator==(const Conversation&) const = default;
};

enum class PacketError : uint32_t {
  kTooShort = 2,
  kUnknownMagic = 5,
  kOtherObjectKey = 11,
  kOtherOperation = 12,
  kMajorVersion = 15,
  kMinorVersion = 16,
  kServiceContext = 17,
  kPrincipal = 18,
  kReplyFlag = 19,
  kReplyStatus = 20,
  kMessageType = 33,
  kFragmentInVersion10 = 34,
  kByteOrder = 35,
  kNoGiopType = 36,
  kLength = 39,
};
constexpr uint32_t moduleOf(PacketError) { return svclayer::kPacketModule; }

// The values of one packet's headers.
struct PKTLIB {
  Role role = Role::kInitiator;  // ours
  Conversation conversation;
  // Of GIOP requests: sent, or expected. They are the session's.
  std::string_view objectKey, operation;
  MessageType type = MessageType::kRequest;
  Fragment fragment = Fragment::kNone;
  uint32_t length = 0;  // of message header and body
  uint32_t requestId = 0;

  // Only received.
  bool isBigEndian = true;
  ReplyStatus replyStatus = ReplyStatus::kNoException;
  struct {
    std::string id;
    uint32_t minorCodesetId = 0, code = 0, completion = 0;
  } systemException;

  bool hasMoreFragments() const {
    return fragment == Fragment::kFirst || fragment == Fragment::kFurther;
  }
  // GIOP has one in requests and replies only.
  bool hasBody() const {
    return conversation.framing == Framing::kNative || type <= MessageType::kReply;
  }
};

inline constexpr size_t kMagicSize = 4, kPacketHeaderSize = 8;

// The size of the three headers.
size_t PKTLIB_GetLen(const PKTLIB& packet);
// Appends them, for a body of that size.
void PKTLIB_Put(const PKTLIB& packet, size_t bodySize, std::string& bytes);

Framing PKTLIB_Protocol_Get(std::string_view magic);
// A header that continues a GIOP message leaves the type as it was.
void PKTLIB_Header_Get(PKTLIB& packet, std::string_view header, bool isContinuation);
// Leaves the body in `bytes`.
void PKTLIB_Message_Get(PKTLIB& packet, std::string_view& bytes);

}  // namespace net
