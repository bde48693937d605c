// Work that is done in a process of its own, so that the peak memory is that of this work alone.
#pragma once

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <stdexcept>

struct Measurement {
  double seconds = INFINITY;
  double megabytes = 0;
  double processorSeconds = INFINITY;
};

// Throws if the work does.
inline Measurement inChildProcess(const std::function<void()>& work) {
  std::fflush(stdout);
  const auto start = std::chrono::steady_clock::now();
  const pid_t child = fork();
  if (child == 0) {
    try {
      work();
      _exit(EXIT_SUCCESS);
    } catch (const std::exception& error) {
      std::fprintf(stderr, "%s\n", error.what());
      _exit(EXIT_FAILURE);
    }
  }
  int status = 0;
  rusage usage{};
  if (child < 0 || wait4(child, &status, 0, &usage) < 0 || status != 0) {
    throw std::runtime_error("a run failed");
  }
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
  const auto secondsOf = [](timeval time) { return time.tv_sec + time.tv_usec / 1e6; };
  return {elapsed.count(), static_cast<double>(usage.ru_maxrss) / 1024,
          secondsOf(usage.ru_utime) + secondsOf(usage.ru_stime)};
}
