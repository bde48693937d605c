// Any range of bytes in a file of cipher blocks. Blocks don't depend on each other, so a write that
// covers part of one reads it, changes it and writes it back.
//
// Five bytes at offset 14 of an empty file: block 0 becomes 14 zeros and two of the bytes, block 1
// the other three and 13 zeros of filler. The file has 32 bytes, and the size is 19.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/file.h"

namespace filestream {

// Failures are thrown as `Failure`, or as the std::system_error of a read or a resize.
class EncipheredBytes {
 public:
  explicit EncipheredBytes(platform::File& file) : file_(file) {}

  // Starts on a file that has just been opened. If it is the one from before and has kept its
  // length, its filler is still known; else all of it counts as data.
  void attach(bool isSameFile);

  int64_t size() const { return size_; }
  size_t read(char* target, size_t count, int64_t offset) const;
  void write(const char* source, size_t count, int64_t offset);
  void truncate(int64_t size);

 private:
  void load(char* plain, size_t length, int64_t start) const;

  platform::File& file_;
  int64_t size_ = 0;
};

}  // namespace filestream
