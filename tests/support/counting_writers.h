// Proves that no answer is older than its statement: ten writers count, each in a place of its own,
// and ten readers look on. Half of them have a process of their own. After each round the files
// rest for long enough to be remembered.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <csignal>
#include <functional>
#include <thread>
#include <vector>

namespace support {

inline constexpr int kCountingWriters = 10;

struct CountingWorker {
  std::function<void(int writer, int count)> write;
  std::function<std::vector<int>()> read;  // the counts of all writers, by one statement
};

// `start` makes a worker for the thread that calls it. The caller must not have started threads.
inline void expectNoOldAnswers(const std::function<CountingWorker(bool inOwnProcess)>& start) {
  using namespace std::chrono_literals;
  constexpr int kRounds = 5, kMostWaits = 20'000;
  using Counts = std::array<std::atomic<int>, kCountingWriters>;
  void* const shared =
      mmap(nullptr, sizeof(Counts), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(shared, MAP_FAILED);
  Counts& acknowledged = *new (shared) Counts{};

  const auto write = [&](bool inOwnProcess, int writer) {
    const CountingWorker worker = start(inOwnProcess);
    for (int count = 1; count <= kRounds; ++count) {
      worker.write(writer, count);
      acknowledged[writer] = count;
      const auto isBehind = [=](int other) { return other < count; };
      for (int waits = 0; waits < kMostWaits && std::ranges::any_of(acknowledged, isBehind);
           ++waits)
        std::this_thread::sleep_for(1ms);
      std::this_thread::sleep_for(100ms);
    }
  };
  const auto read = [&](bool inOwnProcess, int) {
    const CountingWorker worker = start(inOwnProcess);
    for (bool isOver = false; !isOver && !testing::Test::HasFailure();) {
      const std::vector<int> least(acknowledged.begin(), acknowledged.end());
      isOver = std::ranges::count(least, kRounds) == kCountingWriters;
      const std::vector<int> counts = worker.read();
      EXPECT_TRUE(std::ranges::equal(counts, least, std::ranges::greater_equal()))
          << testing::PrintToString(counts) << " after " << testing::PrintToString(least);
      std::this_thread::sleep_for(1ms);
    }
  };

  std::vector<pid_t> processes;
  const auto startProcess = [&](const auto& work, int writer) {
    const pid_t process = fork();
    if (process != 0) return processes.push_back(process);
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // it would wait for ever for what the others write
    [&]() noexcept { work(true, writer); }();
    std::fflush(nullptr);
    _exit(testing::Test::HasFailure());
  };
  for (int writer = 0; writer < kCountingWriters; writer += 2) {
    startProcess(write, writer);
    startProcess(read, writer);
  }
  std::vector<std::jthread> threads;
  for (int writer = 1; writer < kCountingWriters; writer += 2) {
    threads.emplace_back(write, false, writer);
    threads.emplace_back(read, false, writer);
  }
  threads.clear();
  for (const pid_t process : processes) {
    int status = -1;
    waitpid(process, &status, 0);
    EXPECT_EQ(status, 0) << "a child process has failed";
  }
  munmap(shared, sizeof(Counts));
}

}  // namespace support
