// Time that goes on while the machine sleeps, as that of std::chrono::steady_clock doesn't.
#pragma once

#include <chrono>
#include <ctime>

namespace platform {

struct BootClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<BootClock>;
  static constexpr bool is_steady = true;

  static time_point now() { return time_point(timeOf(CLOCK_BOOTTIME)); }
  // How long the machine has slept since its start.
  static duration asleep() { return timeOf(CLOCK_BOOTTIME) - timeOf(CLOCK_MONOTONIC); }

 private:
  static duration timeOf(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
  }
};

}  // namespace platform
