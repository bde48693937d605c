// One stream's view of a `BlockFile`: the block that it is reading, inflated, and while it reads
// straight on the next one too, which a thread of the pool prepares.
#pragma once

#include <future>

#include "backend/casebook/temporary/block_file.h"

namespace temporary {

// For one thread at a time. The file must outlive it.
class BlockReader {
 public:
  explicit BlockReader(BlockFile& file) : file_(file) {}
  ~BlockReader() { awaitNext(); }

  // Fewer bytes than asked only at the end of the data.
  size_t read(int64_t position, char* target, size_t count);

 private:
  struct Inflated {
    bool holds(int64_t position) const { return position >= start && position < end; }

    PooledBuffer bytes;
    int64_t start = 0;
    int64_t end = 0;
  };

  void load(const BlockFile::Block& block);
  void fill(Inflated& target, const BlockFile::Block& block) const;
  void awaitNext();

  BlockFile& file_;
  Inflated current_;
  Inflated next_;  // the pool's until `awaitNext`
  std::future<void> nextDone_;
};

}  // namespace temporary
