// The disk cache: files of equal blocks, and chains of records in them.
//
// A connection has one result file, which its statements share. It is made by the first chain that
// needs it and goes with the last. No file has a name for longer than it takes to open it, so not
// even a killed process leaves one behind, and for the same reason the list of free blocks need
// not be on disk.
//
// A block begins with 12 bytes: the number of records that start in it, the bytes used (16 bits
// each), four bytes of zero, and the number of the chain's next block, or 0. Blocks count from 1.
// Records follow each other without gaps and run on into the next block. Each begins with its
// length, itself included: 16 bits, or 0xFFFF and 32 bits.
#pragma once

#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/connection.h"
#include "platform/kept_file.h"

namespace engine {

// Whatever fails here records its cause and throws.
class BlockFile {
 public:
  // `maxBytes` of 0 is no limit.
  BlockFile(const std::string& path, const DiskCacheOptions& options, int64_t maxBytes);
  ~BlockFile();

  int descriptor() const { return file_->descriptor(); }

  size_t blockBytes() const { return blockBytes_; }
  int64_t fileBytes() const { return static_cast<int64_t>(blockCount_ * blockBytes_); }

  // The block freed last, else the next that was never used; grows the file when there is none.
  uint32_t allocate();
  void release(const std::vector<uint32_t>& blocks) noexcept;
  void write(uint32_t block, const char* bytes, size_t size);
  void read(uint32_t block, char* bytes, size_t size) const;

 private:
  void grow(int64_t bytes);
  bool mayGrow() const;

  platform::KeptFile file_;
  size_t blockBytes_;
  int64_t incrementBytes_, maxBytes_;
  bool leavesRoom_;
  uint32_t blockCount_ = 0;
  uint32_t everUsed_ = 0;
  std::vector<uint32_t> free_;  // always has room for every block
};

class DiskCache {
 public:
  static std::shared_ptr<BlockFile> resultFile(DamConn& connection);
  // One of the two files between which a long merge goes back and forth. It has no size limit.
  static std::shared_ptr<BlockFile> sortFile(DamConn& connection, int number);
  // A file of its own with small blocks, for records that are read a few at a time.
  static std::shared_ptr<BlockFile> indexFile(DamConn& connection);

 private:
  std::weak_ptr<BlockFile> resultFile_;
};

// Records that are written once, in order, and then read any number of times. The blocks go back
// to the file with the chain, also after a failed write.
class RecordChain {
 public:
  // The statement and its node tell the trace whose records these are.
  explicit RecordChain(std::shared_ptr<BlockFile> file, const DamStmt* statement = nullptr,
                       const void* node = nullptr);
  RecordChain(const RecordChain&) = delete;
  ~RecordChain();

  struct Position {
    size_t block;  // counted along the chain, from 0
    size_t offset;
  };
  size_t blockBytes() const { return file_->blockBytes(); }
  size_t blockCount() const { return blocks_.size(); }
  size_t lastRecordBytes() const { return lastRecordBytes_; }
  // Where the next record will begin.
  Position end() const;

  // Appends one record, which may be given in several parts.
  template <std::same_as<std::string_view>... More>
  void append(std::string_view first, More... more) {
    beginRecord((first.size() + ... + more.size()));
    put(first.data(), first.size());
    (put(more.data(), more.size()), ...);
  }
  // Writes the last block. From here on the chain takes no memory but the numbers of its blocks.
  void finish();
  // Of the blocks that are read from here on, as many stay in memory as take up to `bytes`.
  void keepBlocks(size_t bytes);

  // Holds one block, and the current record if that is split.
  class Reader {
   public:
    explicit Reader(const RecordChain& chain);
    // Begins with the record at `start`.
    Reader(const RecordChain& chain, Position start);
    // Valid until the next call; none at the end.
    std::optional<std::string_view> next();

   private:
    const char* take(size_t size) {
      if (size > block_.size() - position_) [[unlikely]]
        return takeAcrossBlocks(size);
      return block_.data() + std::exchange(position_, position_ + size);
    }
    const char* takeAcrossBlocks(size_t size);
    void readNextBlock();

    const RecordChain& chain_;
    size_t blocksRead_ = 0;
    std::vector<char> block_, joined_;
    size_t position_ = 0;
  };

 private:
  void beginRecord(size_t size);
  void put(const void* bytes, size_t size) {
    if (size == 0 || size > block_.size() - filled_) [[unlikely]]
      return putAcrossBlocks(bytes, size);
    std::memcpy(block_.data() + std::exchange(filled_, filled_ + size), bytes, size);
  }
  void putAcrossBlocks(const void* bytes, size_t size);
  void startBlock();
  void writeBlock(uint32_t block, uint32_t next);

  std::shared_ptr<BlockFile> file_;
  const DamStmt* statement_;
  const void* node_;
  std::vector<uint32_t> blocks_;
  std::vector<char> block_;  // being written
  size_t filled_ = 0;        // of the last block, its header included
  uint16_t recordsInBlock_ = 0;
  size_t lastRecordBytes_ = 0;
  // By their number along the chain; empty for one that isn't kept.
  mutable std::vector<std::vector<char>> keptBlocks_;
  mutable size_t blocksToKeep_ = 0;
};

}  // namespace engine
