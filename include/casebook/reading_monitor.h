// Lets a caller end the reading of a data file that takes too long.
#pragma once

#include <functional>

#pragma GCC visibility push(default)

// While it lives, this thread's reading of data files calls `ask` many times a second, however
// little the file has to say. What that throws ends the reading.
class ReadingMonitor {
 public:
  explicit ReadingMonitor(std::function<void()> ask);
  ReadingMonitor(const ReadingMonitor&) = delete;
  ~ReadingMonitor();

  // Calls the innermost one of this thread.
  static void Ask();

 private:
  const std::function<void()> ask_;
  ReadingMonitor* const outer_;
};

#pragma GCC visibility pop
