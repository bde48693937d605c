// Threads that do a stream's input or output while its caller works. Each serves one caller, one
// block at a time, and must end before its file and its table. The owner calls `initWorker` and
// `startWorker`; `stopWorker` and `releasePool`, or the destructor, end the thread.
//
// A worker prints nothing. What goes wrong on its thread is raised by the caller's next call, and
// for a block that was read ahead only if that block is asked for.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <mutex>
#include <thread>

#include "filestream/block_table.h"
#include "filestream/positional_file.h"
#include "filestream/stream_buffer.h"

#pragma GCC visibility push(default)

class PreIOThreadBase : public DORV_RefCntObject {
 public:
  ~PreIOThreadBase() override;

  // All of these return true.
  virtual bool initWorker(bool forReading);
  virtual bool startWorker();
  virtual bool isUsable() const;
  // Returns when the thread has done what it was given, and has ended.
  virtual bool stopWorker();
  virtual bool releasePool();

  // A worker has one of the two; calling the other is a mistake. A size of 0 ends the thread.
  virtual size_t readBlock(void* target, size_t size, int64_t position) = 0;
  virtual size_t writeBlock(const void* source, size_t size, int64_t position) = 0;
  // What the thread repeats until it returns true: wait for a block's work, and do it.
  virtual bool writeStep() = 0;
  virtual bool readStep() = 0;

 protected:
  // The hand-over. From `assignWork` to `finishWork` a worker's fields belong to its thread, and
  // otherwise to the caller. The first three are the caller's.
  void awaitIdle();
  void assignWork();
  void requestStop();
  bool awaitWork();  // false when the thread is to end
  void finishWork();

  bool isServing() const { return thread_.joinable() && !stopping_; }

 private:
  bool writing_ = false;
  bool busy_ = false;
  bool stopping_ = false;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::thread thread_;
};

// After each block that is asked for, fetches the one that follows it.
class ReadAheadWorker : public PreIOThreadBase {
 public:
  // Returns the bytes of the block at `position`; `size` is the room at `target`.
  size_t readBlock(void* target, size_t size, int64_t position) final;
  size_t writeBlock(const void* source, size_t size, int64_t position) final;
  bool writeStep() final;
  bool readStep() final;

 protected:
  ReadAheadWorker(DORV_File& file, size_t blockSize) : file_(file), blockSize_(blockSize) {}

  // Runs on either thread, but never on both at once.
  virtual size_t fetch(void* target, size_t room, int64_t position) = 0;

  DORV_File& file_;

 private:
  const size_t blockSize_;
  StreamBuffer ahead_;
  int64_t aheadPosition_ = 0;
  size_t aheadSize_ = 0;           // 0 when there is no block to serve
  uint64_t aheadChangeCount_ = 0;  // the file's, before the block was fetched
};

// Reads a file's bytes as they are.
class multiThreadForFilestr final : public ReadAheadWorker {
 public:
  // No thread can outlive its object, so it ends with it whatever `ownsThread` says.
  multiThreadForFilestr(DORV_File& file, size_t blockSize, bool ownsThread = true);
  ~multiThreadForFilestr() override;

 private:
  size_t fetch(void* target, size_t room, int64_t position) override;
};

// Reads and inflates the blocks of a table. A position that starts no block gives nothing.
class PreIOThread_R_D final : public ReadAheadWorker {
 public:
  PreIOThread_R_D(DORV_File& file, const filePosInfo& table, size_t blockSize);
  ~PreIOThread_R_D() override;

 private:
  size_t fetch(void* target, size_t room, int64_t position) override;

  const filePosInfo& table_;
  StreamBuffer compressed_;
};

// Compresses blocks, writes them one after the other and adds them to a table, which the caller
// leaves alone until `drain`. While no thread runs, that happens within `writeBlock`.
class PreIOThread_W_C final : public PreIOThreadBase {
 public:
  PreIOThread_W_C(DORV_File& file, filePosInfo& table, size_t blockSize, int64_t firstPosition,
                  int64_t firstOffset);
  ~PreIOThread_W_C() override;

  // Takes a copy of the block and returns `size`; once a write has failed, 0 with its errno.
  // Blocks follow each other, so `position` is not used.
  size_t writeBlock(const void* source, size_t size, int64_t position) override;
  // Waits for the last block. False, with errno, when any write has failed.
  bool drain();

  size_t readBlock(void* target, size_t size, int64_t position) override;
  bool writeStep() override;
  bool readStep() override;

 private:
  void store(const void* block, size_t size);

  DORV_File& file_;
  filePosInfo& table_;
  const size_t blockSize_;
  int64_t nextPosition_;
  int64_t nextOffset_;
  StreamBuffer input_;
  size_t inputSize_ = 0;
  StreamBuffer compressed_;
  int failure_ = 0;
  std::exception_ptr unreported_;
};

#pragma GCC visibility pop
