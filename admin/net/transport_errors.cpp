// One table leads from an errno to a message, and from a message to an abort.
#include "admin/net/transport_errors.h"

#include <cerrno>

namespace net {
namespace {

using enum TransportError;
using Reason = AbortReason;

// Turns system errors into transport messages, and those into the aborts a session reports. Both
// searches go through kErrors from the top and take the first match, so a message with two rows,
// such as kConnectionReset, gets the abort of the upper one. socketFailure puts the system's
// record first and the transport's last, which is where SESSION_TrEndPoint_ErrorToAbort looks.
constexpr Abort addressAbort(Reason reason) { return {AbortSource::kAddress, reason}; }
constexpr Abort kUnexplained = transportAbort(Reason::kInternalError);

constexpr struct {
  TransportError message;
  Abort abort;
  // 0 marks a message that no errno leads to. Our own expired deadline, kTimeOut, thus stays apart
  // from ETIMEDOUT, which gives kConnectionDropped.
  int error = 0;
} kErrors[] = {
    {kAddressNotAvailable, transportAbort(Reason::kAddressNotAvailable), EADDRNOTAVAIL},
    {kHostUnreachable, transportAbort(Reason::kHostUnreachable), EHOSTUNREACH},
    {kNetworkUnreachable, transportAbort(Reason::kNetworkUnreachable), ENETUNREACH},
    {kNetworkDown, transportAbort(Reason::kNetworkDown), ENETDOWN},
    {kNoResources, transportAbort(Reason::kNoResources), ENOBUFS},
    {kConnectionRefused, transportAbort(Reason::kConnectionRefused), ECONNREFUSED},
    {kAddressInUse, transportAbort(Reason::kAddressInUse), EADDRINUSE},
    {kConnectionDropped, transportAbort(Reason::kConnectionDropped), ETIMEDOUT},
    {kConnectionReset, transportAbort(Reason::kConnectionReset), ECONNRESET},
    {kConnectionReset, transportAbort(Reason::kConnectionReset), ECONNABORTED},
    {kShutDown, transportAbort(Reason::kConnectionReset), ESHUTDOWN},
    {kShutDown, transportAbort(Reason::kConnectionReset), EPIPE},
    {kAddressFamily, transportAbort(Reason::kAddressFamily), EAFNOSUPPORT},
    {kProtocolUnsupported, transportAbort(Reason::kProtocolUnsupported), EPROTONOSUPPORT},
    {kTooManyFiles, kUnexplained, EMFILE},
    {kNetworkError, transportAbort(Reason::kNetworkError)},
    {kTimeOut, transportAbort(Reason::kTimeOut)},
    {kSecurity, transportAbort(Reason::kSecurity)},
    {kHandshake, transportAbort(Reason::kHandshake)},
    {kOutOfRange, addressAbort(Reason::kPortOutOfRange)},
    {kZero, addressAbort(Reason::kPortZero)},
    {kNoSeparator, addressAbort(Reason::kNoSeparator)},
    {kUnknownHost, addressAbort(Reason::kUnknownHost)},
    {kUnknownService, addressAbort(Reason::kUnknownService)},
    {kEmptyHost, addressAbort(Reason::kEmptyHost)},
    {kEmptyPort, addressAbort(Reason::kEmptyPort)},
};

}  // namespace

TransportError TrEndPoint_SysError_Classify(int error, TransportError otherwise) {
  // Without the test for 0, an error of 0 would match the first row that has no errno, instead of
  // giving `otherwise`.
  for (const auto& row : kErrors)
    if (row.error != 0 && row.error == error) return row.message;
  return otherwise;
}

Failure socketFailure(const char* call, int error, TransportError otherwise, const char* function) {
  // A connect that fails with ECONNREFUSED gets kConnectionRefused whatever `otherwise` is; EACCES
  // has no row and gets `otherwise`.
  return systemFailure(call, error, function)
      .add(TrEndPoint_SysError_Classify(error, otherwise), {.call = call}, function);
}

Abort SESSION_TrEndPoint_ErrorToAbort(const Failure& failure) {
  // The failure must have a record. A message without a row, such as kWrongState, ends as an
  // internal error.
  for (const auto& row : kErrors)
    if (failure.records().back().message == row.message) return row.abort;
  return kUnexplained;
}

}  // namespace net
