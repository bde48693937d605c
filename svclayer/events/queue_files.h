// The layout of NAME.queue2 and NAME.control2. Each is a header and then a ring of events. For
// queue.cpp and queue_sessions.cpp; whoever changes it also changes the names (service_places.cpp).
#pragma once

#include <fcntl.h>

#include <cstddef>

#include "svclayer/events/queue.h"

namespace svclayer {

inline constexpr size_t kSessionRows = 1024;
inline constexpr size_t kResultSlots = 256;

// How both files begin.
struct RingState {
  uint64_t magic;
  uint64_t head, tail;
};

struct QueueHeader {
  RingState ring;
  int32_t lastSession;
  // Counts the starts of the service's process.
  uint32_t generation;
  uint32_t isReceiverAsleep;
  uint32_t unused;
  SessionRow rows[kSessionRows];
};

struct ControlHeader {
  RingState ring;
  uint32_t lastTicket;
  uint32_t hasServiceMask, serviceMask;
  // The number of the process that reads the ring, as in NAME.pid.
  int32_t receiver;
  // For a management event, at its ticket's remainder: the ticket above the lowest byte, and in
  // that byte the result.
  uint32_t results[kResultSlots];
  // What the service wants of the session in the same row of the queue. One for another session is
  // an old one.
  SessionRow orders[kSessionRows];
};

inline constexpr uint64_t kQueueMagic = 0x324555455551464C;  // "LFQUEUE2"
inline constexpr size_t kQueueRingSize = 1 << 20, kControlRingSize = 1 << 16;
inline constexpr size_t kQueueFileSize = sizeof(QueueHeader) + kQueueRingSize;
inline constexpr size_t kControlFileSize = sizeof(ControlHeader) + kControlRingSize;

constexpr uint64_t offsetOfSlot(uint32_t ticket) {
  return offsetof(ControlHeader, results) + ticket % kResultSlots * sizeof(uint32_t);
}

constexpr uint64_t offsetOfRow(size_t index) {
  return offsetof(QueueHeader, rows) + index * sizeof(SessionRow);
}
constexpr uint64_t offsetOfOrder(size_t index) {
  return offsetof(ControlHeader, orders) + index * sizeof(SessionRow);
}

inline struct flock firstByteAt(uint64_t offset) {
  return {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = off_t(offset), .l_len = 1};
}

inline bool isLocked(const platform::File& file, struct flock range) {
  return fcntl(file.descriptor(), F_OFD_GETLK, &range) == 0 && range.l_type != F_UNLCK;
}

}  // namespace svclayer
