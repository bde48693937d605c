// The way of a request to the service and of its reply back. Every request travels in a chain:
// first what its connection, logon and cursor have deferred, then the request itself, then the
// request for a description that the caller is about to need.
#pragma once

#include "odbc/client/middleware/work_area.h"

namespace odbc::middleware {

// What a request can carry besides its own fields.
inline constexpr size_t kPieceSize = kPacketSize - 100;

// The two halves of a verb. Texts pass through the connection's transliterator, and a reader cannot
// read beyond its own part of the reply.
struct Request {
  platform::Callback<void(STRM_Stream&)> write;
  platform::Callback<void(STRM_Stream&)> read = {};
  // Reads instead of `read` what the service still reports beside an error.
  platform::Callback<void(STRM_Stream&)> readAfterError = {};
};

// Sends the work area's verb and reads the reply, with the service's diagnostics. Throws `Failed`
// when any part of the chain failed.
void CCQ_Exchange(CCWorkArea& work, const Request& request);

// Attaches a buffer to the connection's stream for a new packet.
STRM_Stream& startPacket(CCWorkArea& work);

// The parts of other verbs that a chain needs.
void CL_SendExecution(CCWorkArea& work, STRM_Stream& stream, const Execution& execution);
void CL_RcveExecution(CCWorkArea& work, STRM_Stream& stream, Verb verb, bool hasFailed,
                      CCOutcome& outcome);
void CL_SendDescribe(STRM_Stream& stream, const CCCursorContext& cursor, DescribeKind kind);
void CL_RcveDescribe(CCWorkArea& work, STRM_Stream& stream, DescribeKind kind);
void CL_PutProvideBody(STRM_Stream& stream, const CCContext& context, Direction direction,
                       std::span<const CCProvideItem> items);

template <typename Enum>
void putEnum(STRM_Stream& stream, Enum value) {
  stream.putSigned(static_cast<int32_t>(value));
}

// Reads a count of things that take at least one byte each, so that it is safe to allocate for.
inline size_t getCount(CCWorkArea& work, STRM_Stream& stream, int64_t count) {
  if (count < 0 || static_cast<uint64_t>(count) > stream.remaining())
    stream.fail(STRM_Stream::kUnderflow);
  work.requireSound(stream);
  return count;
}

}  // namespace odbc::middleware
