// The bytes of a compressed stream that starts at offset S of its file:
//
//   heading   S, the table's offset, the table's length          three numbers of 64 bits
//   blocks    one zlib stream each, without gaps
//   table     {-100, 0, block size, blocks}, then a `filePosRecord` for each block
//
// Five million bytes from S = 5000 that shrink to 900 and 200: the heading is {5000, 6124, 72}, and
// the table {-100, 0, 4190208, 2} {5000, 5024, 4190208, 900} {4195208, 5924, 809792, 200}.
#pragma once

#include <cstdint>
#include <string>

#include "filestream/block_table.h"
#include "filestream/positional_file.h"
#include "filestream/stream_buffer.h"

namespace filestream {

struct BlockLayout {
  // Checks everything against the file before it is believed. Throws `SystemFileException`.
  static BlockLayout read(DORV_File& file, int64_t start, bool reversed);

  int64_t dataEnd() const;    // the position after the last uncompressed byte
  int64_t blocksEnd() const;  // the offset after the last block, where the table lies
  std::string headingBytes() const;
  std::string tableBytes() const;

  int64_t start = 0;
  bool reversed = false;  // the file has the other byte order
  filePosInfo table;
};

// Fills `target` with the block's `orginalSize` bytes, or throws `SystemFileException`.
void inflateBlock(DORV_File& file, const filePosRecord& block, StreamBuffer& scratch, void* target);

}  // namespace filestream
