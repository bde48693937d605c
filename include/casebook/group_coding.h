// Compresses cells on their way into a stream. Small integers, system-missing and eight blanks take
// one byte, a code; any other cell stays raw. Cells travel in groups of up to 15 codes followed by
// up to 15 raw cells, after a byte with the two counts. The cells 1, 2, 3.5, 1 are two groups:
//
//     0x21  101 102  <the 8 bytes of 3.5>     0x10  101
//
// Each call ends its last group, so a reader asks for the counts that the writer wrote, or for sums
// of them. Counts are in cells.
#pragma once

#include <cstddef>

#include "casebook/cells.h"
#include "filestream/file_stream.h"

#pragma GCC visibility push(default)

// Thrown after a short read or write, or a group with more cells than are wanted.
class CompressedStreamError {
 public:
  explicit CompressedStreamError(int errorNumber) : errorNumber_(errorNumber) {}
  // errno at the failure; 0 when the stream is merely cut or damaged.
  [[nodiscard]] int ErrorNumber() const { return errorNumber_; }

 private:
  int errorNumber_;
};

void WriteCompressed(DORV_StrBaseIO& stream, const OBS* cells, std::size_t count);

// These return false when the stream has ended before the first group.
bool ReadCompressed(DORV_StrBaseIO& stream, OBS* cells, std::size_t count);
bool SkipCompressed(DORV_StrBaseIO& stream, std::size_t count);
// Copies the groups as they are.
bool CopyPrecompressed(DORV_StrBaseIO& source, DORV_StrBaseIO& destination, std::size_t count);

#pragma GCC visibility pop
