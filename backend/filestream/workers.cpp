// Caller and thread take turns: the lock only guards the passing of the turn, and whoever has the
// turn uses the worker's buffers without one.
#include "filestream/workers.h"

#include <cerrno>
#include <cstring>
#include <utility>

#include "backend/filestream/block_layout.h"
#include "backend/filestream/failures.h"
#include "filestream/block_codecs.h"
#include "hostlayer/contract.h"
#include "platform/no_signals.h"

// The class that has the steps must stop the thread before its own members go. This one only
// catches a thread that is idle.
PreIOThreadBase::~PreIOThreadBase() { PreIOThreadBase::stopWorker(); }

// Has to come before startWorker, as the thread picks its kind of step by `writing_`.
bool PreIOThreadBase::initWorker(bool forReading) {
  writing_ = !forReading;
  return true;
}

bool PreIOThreadBase::startWorker() {
  // Assigning to a std::thread that is still joinable would end the process.
  REQUIRE(!thread_.joinable());
  stopping_ = false;
  // A new thread inherits the signal mask of its creator, so this has to be in force while the
  // thread is made.
  const platform::NoSignals noSignals;
  thread_ = std::thread([this] {
    const QuietErrors quiet;
    while (!(writing_ ? writeStep() : readStep())) continue;
  });
  return true;
}

bool PreIOThreadBase::isUsable() const { return true; }

// Work that was already assigned is finished before the join returns. A second call does no harm,
// which the destructors rely on: the derived one calls this, then the base one again.
bool PreIOThreadBase::stopWorker() {
  requestStop();
  if (thread_.joinable()) thread_.join();
  return true;
}

bool PreIOThreadBase::releasePool() { return stopWorker(); }

void PreIOThreadBase::awaitIdle() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !busy_; });
}

// Needs a running thread: without one nobody would clear `busy_`, and the next awaitIdle would
// wait forever. Callers ask isServing first.
void PreIOThreadBase::assignWork() {
  const std::lock_guard lock(mutex_);
  busy_ = true;
  changed_.notify_all();
}

void PreIOThreadBase::requestStop() {
  const std::lock_guard lock(mutex_);
  stopping_ = true;
  changed_.notify_all();
}

bool PreIOThreadBase::awaitWork() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return busy_ || stopping_; });
  // Returns `busy_` and not the stop request, so a block handed over just before the stop is still
  // processed. The call after that returns false and ends the thread.
  return busy_;
}

void PreIOThreadBase::finishWork() {
  const std::lock_guard lock(mutex_);
  busy_ = false;
  changed_.notify_all();
}

// Serves the block that was read ahead if it fits the request, or else fetches in the caller's own
// turn, then has the thread fetch the following one. Size 0 asks the thread to stop.
size_t ReadAheadWorker::readBlock(void* target, size_t size, int64_t position) {
  if (size == 0) {
    requestStop();
    return 0;
  }
  awaitIdle();
  // Emptying the size here means a block is used once at most, and that a failed step leaves 0
  // behind.
  size_t count = std::exchange(aheadSize_, 0);
  if (count > 0 && count <= size && position == aheadPosition_ &&
      aheadChangeCount_ == file_.ChangeCount())
    std::memcpy(target, ahead_.data(), count);
  else
    count = fetch(target, std::min(size, blockSize_), position);

  // Set before the work is assigned, since the thread starts from it. After 64 bytes at 0 the next
  // block is expected at 64; a request for any other position is fetched directly.
  aheadPosition_ = position + count;
  if (count > 0 && isServing()) assignWork();
  return count;
}

// A block that fails here is fetched again by the caller who asks for it, and who gets the error.
bool ReadAheadWorker::readStep() {
  if (!awaitWork()) return true;
  // Noted before fetching, so that a write during the fetch makes the block count as outdated.
  aheadChangeCount_ = file_.ChangeCount();
  filestream::succeeds(
      [this] { aheadSize_ = fetch(ahead_.reserve(blockSize_), blockSize_, aheadPosition_); });
  // Reached after a failure too, as awaitIdle would otherwise never return.
  finishWork();
  return false;
}

size_t ReadAheadWorker::writeBlock(const void*, size_t, int64_t) {
  DorvAbortOnFailedCheck("the worker is a writer", __FILE__, __LINE__);
}

bool ReadAheadWorker::writeStep() {
  DorvAbortOnFailedCheck("the worker is a writer", __FILE__, __LINE__);
}

multiThreadForFilestr::multiThreadForFilestr(DORV_File& file, size_t blockSize, bool)
    : ReadAheadWorker(file, blockSize) {}

multiThreadForFilestr::~multiThreadForFilestr() { stopWorker(); }

size_t multiThreadForFilestr::fetch(void* target, size_t room, int64_t position) {
  return file_.Read(target, room, position);
}

PreIOThread_R_D::PreIOThread_R_D(DORV_File& file, const filePosInfo& table, size_t blockSize)
    : ReadAheadWorker(file, blockSize), table_(table) {}

PreIOThread_R_D::~PreIOThread_R_D() { stopWorker(); }

// Only the start of a block in the table can be read; any other position gives 0, which readBlock
// passes on as the end. The size is checked first because inflating fills the whole block.
size_t PreIOThread_R_D::fetch(void* target, size_t room, int64_t position) {
  const filePosRecord block = table_.find(position);
  if (block.orginalSize == 0 || block.orginalPos != position) return 0;
  REQUIRE(static_cast<size_t>(block.orginalSize) <= room);
  filestream::inflateBlock(file_, block, compressed_, target);
  return block.orginalSize;
}

PreIOThread_W_C::PreIOThread_W_C(DORV_File& file, filePosInfo& table, size_t blockSize,
                                 int64_t firstPosition, int64_t firstOffset)
    : file_(file),
      table_(table),
      blockSize_(blockSize),
      nextPosition_(firstPosition),
      nextOffset_(firstOffset) {}

PreIOThread_W_C::~PreIOThread_W_C() { stopWorker(); }

// Blocks follow one another, so the position is ignored. The source is copied and can be reused at
// once. With a running thread, the returned size means accepted, not stored: a failure shows at
// the next call or in drain.
size_t PreIOThread_W_C::writeBlock(const void* source, size_t size, int64_t) {
  REQUIRE(size <= blockSize_);
  if (size == 0) requestStop();
  if (!drain() || size == 0) return 0;
  if (!isServing()) {
    store(source, size);
    return drain() ? size : 0;
  }
  std::memcpy(input_.reserve(size), source, size);
  inputSize_ = size;
  assignWork();
  return size;
}

// A failure is final. The first call after it rethrows the exception, if there was one; later
// calls return false and set errno again.
bool PreIOThread_W_C::drain() {
  awaitIdle();
  if (failure_ == 0) return true;
  errno = failure_;
  if (unreported_) std::rethrow_exception(std::exchange(unreported_, nullptr));
  return false;
}

bool PreIOThread_W_C::writeStep() {
  if (!awaitWork()) return true;
  store(input_.data(), inputSize_);
  finishWork();
  return false;
}

void PreIOThread_W_C::store(const void* block, size_t size) {
  try {
    size_t stored = zlibCompressBlock::bound(size);
    if (!zlibCompressBlock::compressBlock(block, size, compressed_.reserve(stored), stored))
      throw std::bad_alloc();  // with that much room, nothing else can fail
    // The table gets its entry only after the bytes are written. A block of 1000 bytes stored in
    // 300 moves the position by 1000 and the offset by 300.
    if (file_.Write(compressed_.data(), stored, nextOffset_) > 0) {
      table_.blocks.push_back(
          {nextPosition_, nextOffset_, static_cast<int32_t>(size), static_cast<int32_t>(stored)});
      nextPosition_ += size;
      nextOffset_ += stored;
      return;
    }
  } catch (...) {
    unreported_ = std::current_exception();
  }
  // EIO stands in when the file noted no error of its own, as when memory ran out.
  failure_ = file_.WriteError() != 0 ? file_.WriteError() : EIO;
}

size_t PreIOThread_W_C::readBlock(void*, size_t, int64_t) {
  DorvAbortOnFailedCheck("the worker is a reader", __FILE__, __LINE__);
}

bool PreIOThread_W_C::readStep() {
  DorvAbortOnFailedCheck("the worker is a reader", __FILE__, __LINE__);
}
