// The ring in which sent bytes wait for their acknowledgement. It keeps its fields of the reconnect
// record up to date. From the oldest byte on it holds:
//
//   | out on this connection | out on an earlier one only | never out |   free   |
//   0                    written_                   everWritten_    length      size
#pragma once

#include <memory>
#include <string_view>

#include "sockcore/reconnect_state.h"

namespace sockcore {

class SendBuffer {
 public:
  explicit SendBuffer(ReconnectClientState& record) : record_(record) {}

  // Gives up the content and the memory. False when the new memory can't be had.
  bool reset(int size);
  // An empty ring has room for anything, since it can grow.
  bool hasRoomFor(size_t count) const;
  // Needs room. False when the ring can't grow.
  bool append(std::string_view bytes);

  // The next piece to go out; empty when all is out.
  std::string_view unwritten() const;
  void noteWritten(int count);
  // For a new connection: all has to go out again.
  void rewind() { written_ = 0; }
  // Frees the bytes up to the peer's total. A stale total, or one of bytes that never went out,
  // has no effect.
  void acknowledge(uint32_t total);

 private:
  ReconnectClientState& record_;
  std::unique_ptr<char[]> memory_;
  int written_ = 0;
  int everWritten_ = 0;
};

}  // namespace sockcore
