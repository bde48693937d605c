// For tests of what another thread, or the network, does in its own time.
#pragma once

#include <functional>
#include <stdexcept>
#include <thread>

#include "platform/deadline.h"

inline void waitUntil(const std::function<bool()>& condition) {
  const auto deadline = platform::Deadline::in(std::chrono::minutes(1));
  while (!condition()) {
    if (deadline.hasPassed()) throw std::runtime_error("waited in vain");
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}
