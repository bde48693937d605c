// What the waits of this library share: time limits, and sleeping on a word of memory.
#pragma once

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <climits>

#include "platform/no_cancellation.h"

namespace hostlayer {

using platform::NoCancellation;

using Clock = std::chrono::steady_clock;
using Deadline = Clock::time_point;
inline constexpr Deadline kNever = Deadline::max();

// The greatest number of milliseconds means no limit.
inline Deadline deadlineIn(unsigned milliseconds) {
  return milliseconds == ~0u ? kNever : Clock::now() + std::chrono::milliseconds(milliseconds);
}

// Sleeps while `word` is `value`, until somebody wakes it or the deadline; it may also return
// early. The word may lie in shared memory, and a signal handler may call. Unlike a condition
// variable, this takes no harm when a process dies in it.
void sleepWhile(const std::atomic<int>& word, int value, Deadline deadline = kNever);
// The same as a point of cancellation.
void sleepCancellablyWhile(const std::atomic<int>& word, int value, Deadline deadline);
// Wakes as many as `most`, and returns how many there were. The dead don't count.
int wakeSleepers(const std::atomic<int>& word, int most = INT_MAX);

}  // namespace hostlayer
