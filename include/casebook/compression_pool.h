// The threads and block buffers that compressed temporary files borrow. It knows nothing of files,
// lends as many as are asked for, and keeps at most nine idle ones of each. Any thread may call.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <vector>

#include "filestream/stream_buffer.h"

#pragma GCC visibility push(default)

class ZCompressionPool {
 public:
  static constexpr size_t kMostIdle = 9;

  // The pool of this process, which is never destroyed.
  static ZCompressionPool& Instance();

  // Runs `job` at once on another thread, on which errors print nothing.
  std::future<void> Start(std::function<void()> job);

  // A buffer with room for `size` bytes.
  StreamBuffer Borrow(size_t size);
  void GiveBack(StreamBuffer buffer);

  size_t IdleThreads() const;
  size_t IdleBuffers() const;

 private:
  ZCompressionPool();
  void Serve();

  const int process_;
  mutable std::mutex mutex_;
  std::condition_variable queued_;
  std::deque<std::packaged_task<void()>> jobs_;
  size_t idleThreads_ = 0;  // that no queued job is meant for
  std::vector<StreamBuffer> idleBuffers_;
};

#pragma GCC visibility pop
