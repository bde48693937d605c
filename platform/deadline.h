// A moment on the monotonic clock by which something must be done. One deadline is handed down
// through all steps of an operation, so that they share its time.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace platform {

class Deadline {
 public:
  using Clock = std::chrono::steady_clock;

  static constexpr Deadline never() { return Deadline(Clock::time_point::max()); }
  // Takes what is there and waits for nothing.
  static constexpr Deadline passed() { return Deadline(Clock::time_point::min()); }
  static Deadline in(Clock::duration time) { return Deadline(Clock::now() + time); }

  bool isNever() const { return end_ == never().end_; }
  bool hasPassed() const { return !isNever() && left() == Clock::duration::zero(); }
  Deadline orEarlier(Deadline other) const { return Deadline(std::min(end_, other.end_)); }
  // The end of the first of `count` equal shares of the time left.
  Deadline share(size_t count) const { return isNever() ? *this : in(left() / count); }

  // As poll(2) wants it, rounded up.
  int milliseconds() const {
    if (isNever()) return -1;
    return std::min<int64_t>(std::chrono::ceil<std::chrono::milliseconds>(left()).count(),
                             INT32_MAX);
  }

 private:
  constexpr explicit Deadline(Clock::time_point end) : end_(end) {}
  Clock::duration left() const {
    const Clock::time_point now = Clock::now();
    return end_ > now ? end_ - now : Clock::duration::zero();
  }

  Clock::time_point end_;
};

}  // namespace platform
