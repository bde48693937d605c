// The 12 bytes that travel on the control connection of reconnect support. An acknowledgement of
// 300 bytes on the connection 7 is:   00 00 00 07   02   00 00 00   00 00 01 2C
#pragma once

#include <cstdint>

#include "sockcore/big_endian.h"

namespace sockcore {

struct ControlMessage {
  enum Type : uint8_t { FIRST_CONNECT, RECONNECT, ACK, REQ_ACK, HEARTBEAT, CLOSE };

  BigEndian<uint32_t> identifier = 0;
  Type type = FIRST_CONNECT;
  uint8_t reserved[3] = {};      // an answer keeps those of its question
  BigEndian<uint32_t> data = 0;  // of RECONNECT and ACK: the total of the bytes received
};
static_assert(sizeof(ControlMessage) == 12);

// Totals run from 0 to this, and go on with 1.
inline constexpr int kTotalLimit = 1 << 30;

inline int addToTotal(int total, uint64_t count) {
  return total + count == 0 ? 0 : (total + count - 1) % kTotalLimit + 1;
}

}  // namespace sockcore
