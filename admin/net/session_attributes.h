// A session's settings and counters by number. A value is its bytes: a number has four, a handle is
// a pointer, a selector is its length and 20 bytes. Most can be set only before the session opens.
// Failures are thrown: the reason, then the message of the attribute.
#pragma once

#include <span>
#include <string_view>

#include "admin/net/session.h"

namespace net {

enum SessionAttribute : uint32_t {
  kSESSION_ATTR_SERVICEURL = 1,
  kSESSION_ATTR_PROTOCOL,
  kSESSION_ATTR_BUFFER,  // reading it empties the buffer, behind the room for the heads
  kSESSION_ATTR_CALLINGSELECTOR,
  kSESSION_ATTR_CALLEDSELECTOR,
  kSESSION_ATTR_CALLINGNAME,
  kSESSION_ATTR_CALLEDNAME,
  kSESSION_ATTR_CALLINGADDRESS,
  kSESSION_ATTR_CALLEDADDRESS,
  kSESSION_ATTR_REQUESTTOCANCEL,
  kSESSION_ATTR_HEADERLENGTH,
  kSESSION_ATTR_FOOTERLENGTH,
  kSESSION_ATTR_PROTOCOLOPTIONS,
  kSESSION_ATTR_ECBLIST,
  kSESSION_ATTR_PROBESANSWERED,
  kSESSION_ATTR_CONVERSATION,
  kSESSION_ATTR_LASTPROBE,
  kSESSION_ATTR_MAXSENDTDUSIZE,
  kSESSION_ATTR_MAXRECVTDUSIZE,
  kSESSION_ATTR_OBJECTKEY,
  kSESSION_ATTR_OPERATION,
  kSESSION_ATTR_MOSTPROBESANSWERED,
  kSESSION_ATTR_TLSINFO,     // a TlsConnectionInfo*, valid until it is read again
  kSESSION_ATTR_TLSCONTEXT,  // a TlsContext*
  kSESSION_ATTR_INACTIVITY,
  kSESSION_ATTR_CONVERSATIONTEXT,
};

template <typename Value>
std::string_view bytesOf(const Value& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// A text ends at a terminator, if it has one.
void SESSION_Attribute_Set(SESSION& session, uint32_t attribute, std::string_view value);
// Texts are terminated. `length` is set also when `target` is too small; it counts the terminator
// only for the object key and the operation.
void SESSION_Attribute_Get(SESSION& session, uint32_t attribute, std::span<char> target,
                           uint32_t& length);
bool SESSION_Attribute_IsSet(const SESSION& session, uint32_t attribute);

}  // namespace net
