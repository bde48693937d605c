// A stream of bytes that only grows, kept as zlib blocks in a file whose index is in memory. Its
// bytes are in three places, in this order:
//
//   stored blocks | the block on its way to the file | the tail, which is still being filled
//
// A stored block never changes, so readers keep and inflate it without any lock. A flush stores the
// tail as a block of whatever size it has; that is why blocks are found by position, not by number.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <exception>
#include <mutex>
#include <optional>
#include <vector>

#include "backend/casebook/temporary/pooled_buffer.h"
#include "filestream/positional_file.h"

namespace temporary {

// Any thread may call. Once a block could not be written it is lost, and so is all that follows.
class BlockFile {
 public:
  struct Block {
    int64_t position;
    size_t size;
    int64_t offset;  // in the file
    size_t compressedSize;

    int64_t end() const { return position + static_cast<int64_t>(size); }
  };

  BlockFile(DORV_File& file, size_t blockSize, bool padded);
  ~BlockFile();

  int64_t size() const;
  bool isIntact() const;

  // Both fail with errno. What the write-behind has raised, the next of them raises once more.
  size_t append(int64_t position, const char* source, size_t count);
  bool flush();

  // Gives the stored block that holds `position`. Where there is none, copies from the tail and
  // sets `count` to the bytes copied, 0 outside the data. Raises an error for a lost position.
  std::optional<Block> findOrRead(int64_t position, char* target, size_t& count);
  // Never waits.
  std::optional<Block> storedBlockAt(int64_t position) const;
  // Fills `target` with the block's bytes, or raises an error.
  void inflate(const Block& block, char* target) const;

 private:
  using Lock = std::unique_lock<std::mutex>;

  int64_t storedEnd() const { return blocks_.empty() ? 0 : blocks_.back().end(); }
  std::optional<Block> find(int64_t position) const;
  bool checkIntact();
  bool settle(Lock& lock);
  void sendTail();
  void storeOutgoing(Lock& lock);
  [[noreturn]] void raiseUnreadable(int error) const;

  const RefCountPtr<DORV_File> file_;
  const size_t blockSize_;
  const bool padded_;

  mutable std::mutex mutex_;
  std::condition_variable stored_;
  std::vector<Block> blocks_;
  PooledBuffer outgoing_;    // this and the next two belong to whoever is storing
  size_t outgoingSize_ = 0;  // 0 while nobody is
  int64_t fileEnd_ = 0;
  PooledBuffer tail_;
  size_t tailSize_ = 0;
  int64_t size_ = 0;
  int failure_ = 0;
  std::exception_ptr unreported_;
};

}  // namespace temporary
