// Why a session ended: an abort source and a reason, as the protocol knows them, and the diagnostic
// of module 52 that the user is shown for the pair.
#pragma once

#include <cstdint>

namespace net {

enum class AbortSource : uint32_t {
  kNone,
  kRemote,  // the peer's session layer
  kLocal,   // our own
  kTransport,
  kService,
  kAddress,
  kRefusal,
};

// One range for all sources. A peer may send any number; these are the ones that arise here.
enum class AbortReason : uint32_t {
  kNone = 0,
  kProtocolError = 2,
  kNoBuffer = 3,
  kKilled = 4,
  kShutdown = 5,
  kClosedByPeer = 7,
  kAddressNotAvailable = 8,
  kHostUnreachable = 9,
  kNetworkUnreachable = 10,
  kNetworkDown = 11,
  kNoResources = 12,
  kConnectionRefused = 13,
  kAddressInUse = 14,
  kConnectionDropped = 15,
  kTimeOut = 17,
  kConnectionReset = 20,
  kNetworkError = 21,
  kInternalError = 22,
  kPortOutOfRange = 26,
  kNoSeparator = 28,
  kPortZero = 35,
  kLoadLimit = 40,
  kNoNewSessions = 41,
  kRefused = 42,
  kBadDataUnit = 43,
  kUnknownKey = 44,
  kUnknownHost = 46,
  kUnknownService = 47,
  kUnknownConversation = 49,
  kUserException = 50,
  kSystemException = 51,
  kMessageError = 52,
  kEncryption = 54,
  kDecryption = 55,
  kBadObjectKey = 56,
  kBadOperation = 57,
  kCallFailed = 58,
  kHandshake = 59,
  kSecurity = 60,
  kUnexpectedTls = 61,
  kAddressFamily = 62,
  kProtocolUnsupported = 63,
  kEmptyHost = 64,
  kEmptyPort = 65,
};

struct Abort {
  AbortSource source = AbortSource::kNone;
  AbortReason reason = AbortReason::kNone;

  explicit operator bool() const { return source != AbortSource::kNone; }
  bool operator==(const Abort&) const = default;
};

constexpr Abort localAbort(AbortReason reason) { return {AbortSource::kLocal, reason}; }
constexpr Abort transportAbort(AbortReason reason) { return {AbortSource::kTransport, reason}; }

// Those that the code names; abort_table.inc has the others.
enum class Diagnostic : uint32_t {
  kNone = 0,
  kTimeOut = 200,
  kNoLocalBuffer = 202,
  kNoRemoteBuffer = 203,
  kProtocolError = 204,
  kCancelNotAllowed = 206,
  kInternalError = 208,
  kNothingToCancel = 209,
  kProviderAbort = 250,
  kKilled = 251,
  kPortInUse = 321,
  kRefused = 449,
  kNoAddress = 468,
};

// kNone for a pair that has no diagnostic. What a peer sends always has one.
Diagnostic SESMGR_AbortToDiag(Abort abort);
// No source for a diagnostic that isn't about an abort.
Abort SESMGR_DiagToAbort(Diagnostic diagnostic);

}  // namespace net
