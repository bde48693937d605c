// Threads are detached and the pool is never destroyed: a temporary file may still be written while
// the process ends, and no exit should wait for it.
#include "casebook/compression_pool.h"

#include <unistd.h>

#include <atomic>
#include <thread>
#include <utility>

#include "errtexts/error_text.h"
#include "platform/library.h"
#include "platform/no_signals.h"

ZCompressionPool::ZCompressionPool() : process_(getpid()) { idleBuffers_.reserve(kMostIdle); }

// A forked child has none of its parent's threads, and so needs a pool of its own.
ZCompressionPool& ZCompressionPool::Instance() {
  static std::atomic<ZCompressionPool*> current;
  ZCompressionPool* pool = current;
  if (pool && pool->process_ == getpid()) return *pool;
  // Idle threads run this library's code, so it must stay loaded.
  platform::Library::load(platform::ownLibraryPath()).pin();
  std::unique_ptr<ZCompressionPool> fresh(new ZCompressionPool);
  return current.compare_exchange_strong(pool, fresh.get()) ? *fresh.release() : *pool;
}

std::future<void> ZCompressionPool::Start(std::function<void()> job) {
  std::packaged_task<void()> task(std::move(job));
  std::future<void> done = task.get_future();
  const std::lock_guard lock(mutex_);
  if (idleThreads_ == 0) {
    const platform::NoSignals noSignals;
    std::thread(&ZCompressionPool::Serve, this).detach();
    ++idleThreads_;
  }
  jobs_.push_back(std::move(task));
  --idleThreads_;
  queued_.notify_one();
  return done;
}

void ZCompressionPool::Serve() {
  const QuietErrors quiet;
  std::unique_lock lock(mutex_);
  for (;;) {
    queued_.wait(lock, [this] { return !jobs_.empty(); });
    std::packaged_task<void()> task = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    std::exchange(task, {})();
    lock.lock();
    if (idleThreads_ >= kMostIdle) return;
    ++idleThreads_;
  }
}

StreamBuffer ZCompressionPool::Borrow(size_t size) {
  StreamBuffer buffer;
  if (size > StreamBuffer::kSmall) {
    const std::lock_guard lock(mutex_);
    if (!idleBuffers_.empty()) {
      buffer = std::move(idleBuffers_.back());
      idleBuffers_.pop_back();
    }
  }
  buffer.reserve(size);
  return buffer;
}

void ZCompressionPool::GiveBack(StreamBuffer buffer) {
  if (buffer.capacity() <= StreamBuffer::kSmall) return;
  const std::lock_guard lock(mutex_);
  if (idleBuffers_.size() < kMostIdle) idleBuffers_.push_back(std::move(buffer));
}

size_t ZCompressionPool::IdleThreads() const {
  const std::lock_guard lock(mutex_);
  return idleThreads_;
}

size_t ZCompressionPool::IdleBuffers() const {
  const std::lock_guard lock(mutex_);
  return idleBuffers_.size();
}
