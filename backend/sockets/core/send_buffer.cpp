// The ring of unacknowledged bytes.
#include "backend/sockets/core/send_buffer.h"

#include <new>

#include "backend/sockets/core/control_message.h"

namespace sockcore {

// Moves bytes through a ring: append copies them in behind the content, unwritten and noteWritten
// hand them out in order, and acknowledge frees them from the front. Places wrap at the ring's
// size, the stream's totals at kTotalLimit. The caller checks hasRoomFor before append, and
// reports what it wrote before it asks for the next piece.
bool SendBuffer::reset(int size) {
  std::unique_ptr<char[]> memory(size > 0 ? new (std::nothrow) char[size] : nullptr);
  if (size > 0 && !memory) return false;
  memory_ = std::move(memory);
  record_.sendBuffer = memory_.get();
  record_.sendBufferSize = size;
  record_.start = 0;
  record_.length = 0;
  record_.acknowledged = record_.sent;
  written_ = everWritten_ = 0;
  return true;
}

bool SendBuffer::hasRoomFor(size_t count) const {
  return record_.length == 0 || count <= size_t(record_.sendBufferSize - record_.length);
}

bool SendBuffer::append(std::string_view bytes) {
  const int count = bytes.size();
  // With more bytes than the ring's size, hasRoomFor agrees only when the ring is empty, so this
  // reset drops nothing.
  if (count > record_.sendBufferSize && !reset(count)) return false;
  const int end = (record_.start + record_.length) % record_.sendBufferSize;
  // With size 100, start 80 and length 10, 30 bytes go in as 10 at place 90 and 20 at place 0.
  const size_t beforeTurn = bytes.copy(memory_.get() + end, record_.sendBufferSize - end);
  bytes.copy(memory_.get(), bytes.npos, beforeTurn);
  record_.length = record_.length + count;
  record_.sent = addToTotal(record_.sent, count);
  return true;
}

std::string_view SendBuffer::unwritten() const {
  if (!memory_) return {};
  const int from = (record_.start + written_) % record_.sendBufferSize;
  const size_t count = std::min(record_.length - written_, record_.sendBufferSize - from);
  return {memory_.get() + from, count};
}

void SendBuffer::noteWritten(int count) {
  written_ += count;
  everWritten_ = std::max(everWritten_, written_);
}

void SendBuffer::acknowledge(uint32_t total) {
  const int count = (total - record_.acknowledged) % kTotalLimit;
  if (total > kTotalLimit || count == 0 || count > everWritten_) return;
  record_.start = (record_.start + count) % record_.sendBufferSize;
  record_.length = record_.length - count;
  record_.acknowledged = total;
  // After a rewind the peer may acknowledge bytes that haven't been repeated on this connection
  // yet, so the difference can be negative.
  written_ = std::max(written_ - count, 0);
  everWritten_ -= count;
}

}  // namespace sockcore
