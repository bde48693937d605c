// Finding the end of what is sound in a file of records, whatever a killed writer or a power cut
// has left behind it.
#pragma once

#include "engine/storage/record_files.h"
#include "engine/storage/record_format.h"

namespace engine {

inline constexpr size_t kMaxLineBytes = kMaxRecordBytes + 2;  // with CR LF

// The last line of records that aren't all there yet.
inline constexpr std::string_view kDone = "#done";
inline constexpr size_t kOpenLineBytes =
    sizeof "#open from 00000000000000000020 to 00000000000000000040";

std::string openLine(uint64_t from, uint64_t to);

std::string bytesBefore(const platform::File& opened, uint64_t end, size_t count);

struct SoundPart {
  uint64_t length;
  bool endsLine;  // a last record may lack its line end
};

// The file, of this size, without what no writer has finished: blank lines at its end, zeros, which
// a power cut leaves for what was never written, a last line that has no line end and is no
// complete record, and records that are still open.
SoundPart soundPart(const RecordFile& file, const platform::File& opened, uint64_t size);

}  // namespace engine
