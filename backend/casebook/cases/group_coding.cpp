// Writing, reading, skipping and copying groups of coded and raw cells.
#include "casebook/group_coding.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>

#include "backend/casebook/cases/cell_codes.h"

using namespace casebook;

namespace {

constexpr std::size_t kLongestRun = 15;
constexpr int kRunBits = 4;
constexpr std::size_t kLongestGroup = 1 + kLongestRun + kLongestRun * sizeof(OBS);

struct Group {
  explicit Group(std::uint8_t header) : codes(header >> kRunBits), raws(header & kLongestRun) {}
  std::size_t cells() const { return codes + raws; }
  // Without the header.
  std::size_t bytes() const { return codes + raws * sizeof(OBS); }

  std::size_t codes;
  std::size_t raws;
};

[[noreturn]] void fail() { throw CompressedStreamError(errno); }

void writeAll(DORV_StrBaseIO& stream, const std::uint8_t* bytes, std::size_t count) {
  if (stream.Write(bytes, count) != count) fail();
}

// Encodes one group from `cells` on, moves `cells` past it, and returns the end of its bytes.
std::uint8_t* encodeGroup(const OBS*& cells, const OBS* end, std::uint8_t* header) {
  std::uint8_t* out = header + 1;
  std::size_t codes = 0;
  std::size_t raws = 0;
  for (; cells != end; ++cells) {
    const std::uint8_t code = codeOf(*cells);
    if (code == kRawCode) {
      if (raws == kLongestRun) break;
      std::memcpy(out, cells, sizeof(OBS));
      out += sizeof(OBS);
      ++raws;
    } else {
      if (raws > 0 || codes == kLongestRun) break;
      *out++ = code;
      ++codes;
    }
  }
  *header = static_cast<std::uint8_t>(codes << kRunBits | raws);
  return out;
}

// Calls `take` with the header and the bytes after it of each group, until `count` cells are past.
// A group that is not the last is read together with the next header, which halves the reads.
template <typename Take>
bool readGroups(DORV_StrBaseIO& stream, std::size_t count, Take take) {
  errno = 0;
  std::uint8_t bytes[kLongestGroup + 1];
  if (count > 0 && stream.Read(bytes, 1) != 1) {
    if (errno != 0 && !stream.Good()) fail();
    return false;
  }
  while (count > 0) {
    const Group group(bytes[0]);
    if (group.cells() > count) fail();
    count -= group.cells();
    const std::size_t wanted = group.bytes() + (count > 0 ? 1 : 0);
    if (stream.Read(bytes + 1, wanted) != wanted) fail();
    take(group, bytes);
    if (count > 0) bytes[0] = bytes[wanted];
  }
  return true;
}

}  // namespace

void WriteCompressed(DORV_StrBaseIO& stream, const OBS* cells, std::size_t count) {
  constexpr std::size_t kBatchBytes = 4096;
  errno = 0;
  std::uint8_t batch[kBatchBytes + kLongestGroup];
  const OBS* const end = cells + count;
  do {
    std::uint8_t* out = batch;
    do out = encodeGroup(cells, end, out);
    while (cells != end && out < batch + kBatchBytes);
    writeAll(stream, batch, out - batch);
  } while (cells != end);
}

bool ReadCompressed(DORV_StrBaseIO& stream, OBS* cells, std::size_t count) {
  return readGroups(stream, count, [&](Group group, const std::uint8_t* header) {
    const std::uint8_t* in = header + 1;
    for (std::size_t code = 0; code < group.codes; ++code) *cells++ = cellOfCode(*in++);
    std::memcpy(cells, in, group.raws * sizeof(OBS));
    cells += group.raws;
  });
}

// By reading, since a seek beyond the end of a cut file would succeed.
bool SkipCompressed(DORV_StrBaseIO& stream, std::size_t count) {
  return readGroups(stream, count, [](Group, const std::uint8_t*) {});
}

bool CopyPrecompressed(DORV_StrBaseIO& source, DORV_StrBaseIO& destination, std::size_t count) {
  return readGroups(source, count, [&](Group group, const std::uint8_t* header) {
    writeAll(destination, header, 1 + group.bytes());
  });
}
