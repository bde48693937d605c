// One block of memory compressed into another in one call. Nothing carries over between blocks.
#pragma once

#include <cstddef>

#pragma GCC visibility push(default)

// A block is one complete zlib stream, at the fastest level.
class zlibCompressBlock {
 public:
  // `targetCount` is the room at `target`; on success it becomes the bytes made, which are also the
  // result. Too little room, and a damaged or cut source, give 0.
  static int compressBlock(const void* source, size_t count, void* target, size_t& targetCount);
  static int decompressBlock(const void* source, size_t count, void* target, size_t& targetCount);

  // The room that always suffices for compressing `count` bytes.
  static size_t bound(size_t count);
};

// The LZ4 block format, without a frame. No pointer may be null and no count 0.
class lz4CompressBlock {
 public:
  // The compressed size; 0 when it doesn't fit.
  static size_t compressBlock(const void* source, size_t count, void* target, size_t capacity,
                              int highCompression);
  // The size; for a damaged source or too little room, a number that is negative as a signed one.
  static size_t decompressBlock(const void* source, size_t count, void* target, size_t capacity);
};

#pragma GCC visibility pop
