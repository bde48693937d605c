// Where the compressed blocks of a data file's cases lie.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#pragma GCC visibility push(default)

// One block, as the file has it too. The spelling is the format's.
struct filePosRecord {
  int64_t orginalPos;    // of its first byte in the uncompressed stream
  int64_t translatePos;  // of its compressed bytes in the file
  int32_t orginalSize;
  int32_t translateSize;
};

class filePosInfo {
 public:
  static constexpr int64_t kNoBlock = -200;
  static constexpr size_t kLargestBlock = 0x3FF000;

  // The block that holds a position; without one, a record whose `orginalPos` is `kNoBlock`.
  filePosRecord find(int64_t position) const;

  size_t blockSize = kLargestBlock;
  // Each begins where the one before it ends.
  std::vector<filePosRecord> blocks;
};

#pragma GCC visibility pop
