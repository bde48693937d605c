// The messages of the transport layer, and what the system's errors and the session layer have to
// do with them.
#pragma once

#include "admin/net/failure.h"

namespace net {

enum class TransportError : uint32_t {
  kBadArgument = 1,
  kNetworkError = 13,
  kNoSocket = 14,
  kNoConnection = 18,
  kWrongState = 19,
  kNoOptions = 26,
  kAddressNotAvailable = 41,
  kHostUnreachable = 42,
  kNetworkUnreachable = 43,
  kNetworkDown = 44,
  kNoResources = 45,
  kConnectionRefused = 46,
  kAddressInUse = 47,
  kConnectionDropped = 48,
  kConnectionReset = 49,
  kTooManyFiles = 51,
  kTimeOut = 60,
  kShutDown = 61,
  kSecurity = 63,
  kHandshake = 65,
  kNotSecure = 66,
  kOutOfRange = 71,
  kZero = 74,
  kNoSeparator = 79,
  kUnknownHost = 84,
  kUnknownService = 85,
  kAddressFamily = 88,
  kProtocolUnsupported = 89,
  kEmptyHost = 90,
  kEmptyPort = 91,
};
constexpr uint32_t moduleOf(TransportError) { return svclayer::kTransportModule; }

TransportError TrEndPoint_SysError_Classify(
    int error, TransportError otherwise = TransportError::kNetworkError);

// A failed socket call: the system's error, then the transport's message for it.
Failure socketFailure(const char* call, int error,
                      TransportError otherwise = TransportError::kNetworkError,
                      const char* function = __builtin_FUNCTION());

// What a failure's newest record, one of the transport layer, means for a session.
Abort SESSION_TrEndPoint_ErrorToAbort(const Failure& failure);

}  // namespace net
