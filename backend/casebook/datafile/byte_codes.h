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
  // Both must outlive the reader. The cursor stands at the first case; nothing else may move it.
  ByteCodeReader(Cursor& in, const CaseLayout& layout);

  // False at the end of the data. A case or a block that is cut short gives error 1205.
  bool DecodeCompressedCase(OBS* cells);
  std::int64_t CodeAddress() const;
  void SeekCodeAddress(std::int64_t address);
  // The current block as far as it has been decoded: eight bytes for codes, and the raw cells.
  std::string blockSoFar() const;

 private:
  static constexpr std::size_t kRunBlocks = 64;

  // A code's cell is `bits | (the next raw cell & rawMask)`.
  struct Meaning {
    std::uint64_t bits;
    std::uint64_t rawMask;
  };

  void decodeBlock(const std::uint8_t* codes, const char* raw, OBS* cells) const;
  bool ReadCodeBlocks();
  std::size_t takeOneByOne(OBS* cells, std::size_t cell);

  Cursor& in_;
  const CaseLayout& layout_;
  std::array<Meaning, 256> meanings_;  // by code
  std::vector<char> isReversed_;       // by cell; empty in a file of our byte order

  // A run of blocks that have been decoded ahead: their codes, and a cell for each code.
  std::array<std::uint8_t, kRunBlocks * kKeySize> codes_;
  std::array<OBS, kRunBlocks * kKeySize> cells_;
  std::array<std::int64_t, kRunBlocks + 1> addresses_ = {};  // of each, and of what follows
  std::size_t next_ = 0;
  std::size_t end_ = 0;
  bool hasFillers_ = false;
  bool endsData_ = false;  // an end code stands at `end_`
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
