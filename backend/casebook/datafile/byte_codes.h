// The compression of cases in a data file. Every cell becomes a code of one byte (cell_codes.h).
// Eight codes make a block, after which come the cells that had no code of their own. Blocks take
// no notice of where cases end. Two cases of 1, system-missing and 3.5 are one block:
//
//     101 255 253  101 255 253  0 0    <the 8 bytes of 3.5> <the 8 bytes of 3.5>
//
// A code's address is the position of its block, from the first case on, plus its place there.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "backend/casebook/datafile/file_header.h"

namespace casebook {

inline constexpr int kKeySize = 8;  // the codes of a block

class ByteCodeReader {
 public:
  // Both must outlive the reader, and nothing else may move the cursor.
  ByteCodeReader(Cursor& in, const CaseLayout& layout);

  // False at the end of the data. A case or a block that is cut short gives error 1205.
  bool DecodeCompressedCase(OBS* cells);
  std::int64_t CodeAddress() const;
  void SeekCodeAddress(std::int64_t address);
  // The current block as far as it has been decoded: eight bytes for codes, and the raw cells.
  std::string blockSoFar() const;

 private:
  bool ReadCodeBlock();

  Cursor& in_;
  const CaseLayout& layout_;
  std::array<OBS, 256> cellOf_;   // by code
  std::vector<char> isReversed_;  // by cell; empty in a file of our byte order

  // These point into the cursor's buffer.
  const std::uint8_t* block_ = nullptr;
  const std::uint8_t* code_ = nullptr;
  const std::uint8_t* codesEnd_ = nullptr;  // before the end code, if the block has one
  const std::uint8_t* raw_ = nullptr;
  std::int64_t blockAddress_ = 0;
};

// Writes at the stream's position. Failures are error 1202.
class ByteCodeWriter {
 public:
  // To append, `begun` is the reader's `blockSoFar` and `codes` the number of codes in it.
  ByteCodeWriter(DORV_StrBaseIO& stream, std::size_t cellsPerCase, std::string_view begun = {},
                 int codes = 0);

  void WriteCompressedCase(const OBS* cells);
  // Hands the rest to the stream.
  void finish();

 private:
  DORV_StrBaseIO& stream_;
  const std::size_t cellsPerCase_;
  std::vector<char> buffer_;
  // Offsets in the buffer: of the current block, and of what follows it.
  std::size_t block_ = 0;
  std::size_t end_ = 0;
  int codes_;  // in that block
};

}  // namespace casebook
