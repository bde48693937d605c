// The session interface: how a client's packets reach a service and how the replies come back.
// libsvclayer.so implements it inside the process, where a request runs to completion on the
// caller's thread; a client that talks to another machine links the one in admin/net.
//
// Every function returns 0, or 1 after recording why. `errors` takes the client's own mistakes and
// lack of memory, `sessionErrors` what went wrong with the session; either may be null. One thread
// at a time uses a session, except that SESMGR_Session_Cancel may come from any thread until the
// session is destroyed.
#pragma once

#include <cstdint>

#include "platform/export.h"

struct BUFMGR_Buffer;
struct CNTXT_Context;
struct ERRLIB_ErrorStack;
struct SESMGR_Manager;
struct SESMGR_Session;

// Numbers have 32 bits. A text is read with its terminator.
enum SESMGR_AttributeId : int32_t {
  kSESMGR_ATTR_PROTOCOL = 1,        // of the transport: kSESMGR_PROTOCOL_TCP
  kSESMGR_ATTR_INTERRUPT_MODE = 2,  // 1 when requests may be cancelled, else 0
  // "host:port"; inside the process the configuration file, a colon and the name of a service in
  // it, in UTF-8.
  kSESMGR_ATTR_CONNECT_ADDRESS = 3,
  // These eight can only be read.
  kSESMGR_ATTR_LOCAL_HOST_NAME = 4,
  kSESMGR_ATTR_LOCAL_ADDRESS = 5,
  kSESMGR_ATTR_PEER_NAME = 6,
  kSESMGR_ATTR_PEER_ADDRESS = 7,
  kSESMGR_ATTR_REQUEST_TO_CANCEL = 8,
  kSESMGR_ATTR_HEADER_SIZE = 9,  // the bytes to leave free in front of a request
  kSESMGR_ATTR_FOOTER_SIZE = 10,
  kSESMGR_ATTR_SERVER_POINTER = 11,
  kSESMGR_ATTR_CONVERSATION = 12,  // framing, major and minor version
  kSESMGR_ATTR_IIOP_OBJECT_KEY = 13,
  kSESMGR_ATTR_IIOP_OPERATION_TARGET = 14,
  kSESMGR_ATTR_SESSION_ID = 15,         // only read
  kSESMGR_ATTR_TLS_INFO = 16,           // only read: a pointer to a record that the session owns
  kSESMGR_ATTR_TLS_CONTEXT = 17,        // a CVSSL_Context*
  kSESMGR_ATTR_CONVERSATION_TEXT = 18,  // only set: "IIOP.1.1", "BREM"
  kSESMGR_ATTR_ENDPOINT_ID = 19,        // only read: the socket
};
constexpr int32_t kSESMGR_PROTOCOL_TCP = 2;
// As a time-out, which is in seconds.
constexpr int32_t kSESMGR_NO_TIME_LIMIT = INT32_MAX;

// The session manager's module in error records, and its messages inside the process.
constexpr int kSESMGR_MODULE = 52;
enum SESMGR_Message : int {
  kSESMGR_ERR_NO_MEMORY = 1,
  kSESMGR_ERR_INVALID_ARGUMENT = 2,
  kSESMGR_ERR_ALREADY_CONNECTED = 21,
  kSESMGR_ERR_NOT_CONNECTED = 22,
  kSESMGR_ERR_NO_REPLY = 23,
  kSESMGR_ERR_NOTHING_TO_CANCEL = 206,
  kSESMGR_ERR_STOPPED = 251,
  // Follows the record that gives the reason.
  kSESMGR_ERR_CONNECT_FAILED = 301,
};

extern "C" {

EXPORTED int SESMGR_Create(CNTXT_Context* root, SESMGR_Manager** manager,
                           ERRLIB_ErrorStack* errors);
// Ends the services that the manager started. Its sessions must have been destroyed.
EXPORTED int SESMGR_Destroy(SESMGR_Manager* manager, ERRLIB_ErrorStack* errors);

EXPORTED int SESMGR_Session_Create(SESMGR_Manager* manager, SESMGR_Session** session,
                                   ERRLIB_ErrorStack* errors);
// Disconnects first, if need be.
EXPORTED int SESMGR_Session_Destroy(SESMGR_Session* session, ERRLIB_ErrorStack* errors);

// Copies the value. A text ends at `length` or at a terminator before it. Attributes that mean
// nothing to the implementation are ignored.
EXPORTED int SESMGR_Session_Attribute_Set(SESMGR_Session* session, int32_t id, const void* value,
                                          uint32_t length, ERRLIB_ErrorStack* errors,
                                          ERRLIB_ErrorStack* sessionErrors);
// `length` may be null.
EXPORTED int SESMGR_Session_Attribute_Get(SESMGR_Session* session, int32_t id, void* value,
                                          uint32_t size, uint32_t* length,
                                          ERRLIB_ErrorStack* errors,
                                          ERRLIB_ErrorStack* sessionErrors);

// `*packet` holds the handshake, and on success its reply. The buffer stays the caller's.
EXPORTED int SESMGR_Session_Connect(SESMGR_Session* session, BUFMGR_Buffer** packet,
                                    int32_t timeout, ERRLIB_ErrorStack* errors,
                                    ERRLIB_ErrorStack* sessionErrors);
// Sends a request. The session takes the buffer over, also when the call fails.
EXPORTED int SESMGR_Session_Send(SESMGR_Session* session, BUFMGR_Buffer* request, int32_t isLast,
                                 ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors);
// Hands the reply to the last request over to the caller.
EXPORTED int SESMGR_Session_Recv(SESMGR_Session* session, BUFMGR_Buffer** reply,
                                 ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors);
// Interrupts the request that is being served; its reply then reports the interruption.
EXPORTED int SESMGR_Session_Cancel(SESMGR_Session* session, int32_t timeout,
                                   ERRLIB_ErrorStack* errors, ERRLIB_ErrorStack* sessionErrors);
// Frees the session's statements and ends its logons. The session can connect again.
EXPORTED int SESMGR_Session_Disconnect(SESMGR_Session* session, ERRLIB_ErrorStack* errors,
                                       ERRLIB_ErrorStack* sessionErrors);
}
