// Two pieces of work, timed in turn so that a busy machine weighs on both alike.
#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>

using Work = std::function<void()>;

inline double secondsOf(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline void report(const char* what, double ours, double theirs, const char* other) {
  std::printf("%-44s %9.4f s  %5.2f times %s\n", what, ours, ours / theirs, other);
}

// Reports the best of `runs`. `prepare` comes before each, and is not timed.
inline void compare(
    const char* what, const Work& ours, const char* other, const Work& theirs, int runs,
    const Work& prepare = [] {}) {
  double best[] = {INFINITY, INFINITY};
  for (int turn = 0; turn < 2 * runs; ++turn) {
    prepare();
    best[turn % 2] = std::min(best[turn % 2], secondsOf(turn % 2 ? theirs : ours));
  }
  report(what, best[0], best[1], other);
}
