// Coding and decoding. Whether a cell is raw is as good as random in survey data, so both inner
// loops choose by arithmetic, not by a branch. Reading decodes whole blocks, with no thought of
// where cases end, and a case is then a copy of some of those cells.
#include "backend/casebook/datafile/byte_codes.h"

#include <climits>

#include "backend/casebook/datafile/failures.h"
#include "platform/bytes.h"

namespace casebook {
namespace {

constexpr std::uint8_t kFillerCode = 0;
constexpr std::uint8_t kEndCode = 252;
constexpr std::size_t kLargestBlock = kKeySize + kKeySize * sizeof(OBS);
constexpr std::size_t kWritingUnit = 64 << 10;

// The top bit of each byte of `key` that is this code.
std::uint64_t placesOf(std::uint8_t code, std::uint64_t key) {
  constexpr std::uint64_t kOnes = 0x0101010101010101, kLowBits = 0x7F * kOnes;
  const std::uint64_t differences = key ^ (code * kOnes);
  return ~(((differences & kLowBits) + kLowBits) | differences | kLowBits);
}

// Multiplying adds all bytes up in the highest.
int countPlaces(std::uint64_t places) { return ((places >> 7) * 0x0101010101010101) >> 56; }

// With fillers in place of the first of `ends` and all after it.
std::uint64_t keyBefore(std::uint64_t ends, std::uint64_t key) {
  const std::uint64_t lowBits = ends >> (CHAR_BIT - 1);
  return key & ~lowBits & (lowBits - 1);
}

}  // namespace

ByteCodeReader::ByteCodeReader(Cursor& in, const CaseLayout& layout) : in_(in), layout_(layout) {
  for (int code = 0; code < std::ssize(meanings_); ++code)
    meanings_[code] = {bitsOf(cellOfCode(static_cast<std::uint8_t>(code), layout.bias)), 0};
  meanings_[kRawCode] = {0, UINT64_MAX};
  if (layout.reversed) isReversed_.resize(layout.fileCells);
  for (const std::uint32_t cell : layout.numberCells) isReversed_[cell] = true;
}

// Makes a cell for each code. It looks at the next raw cell whether or not there is one, so as many
// bytes must be there as the largest block has.
inline void ByteCodeReader::decodeBlock(const std::uint8_t* codes, const char* raw,
                                        OBS* cells) const {
#pragma GCC unroll 8
  for (int place = 0; place < kKeySize; ++place) {
    const auto [bits, rawMask] = meanings_[codes[place]];
    cells[place] = cellWithBits(bits | (platform::loadUnaligned<std::uint64_t>(raw) & rawMask));
    raw += sizeof(OBS) & rawMask;
  }
}

// False at the end of the data. Only the first block may fail or make the cursor read, so damage
// shows at the case that it hits and no sooner.
bool ByteCodeReader::ReadCodeBlocks() {
  if (endsData_) return false;
  const std::int64_t address = addresses_[0] = in_.position() - layout_.start;
  next_ = end_ = 0;
  std::string_view bytes = in_.ahead(kLargestBlock);
  if (bytes.empty()) return false;
  if (bytes.size() < kKeySize) fail(SystemFileException::kEndsEarly, "nRead == 0");
  std::string padded;
  if (bytes.size() < kLargestBlock)
    bytes = padded.assign(bytes).append(kLargestBlock - bytes.size(), '\0');

  const char* block = bytes.data();
  std::size_t count = 0;
  std::uint64_t fillers = 0, ends = 0;
  do {
    std::uint64_t key = platform::loadUnaligned<std::uint64_t>(block);
    ends = placesOf(kEndCode, key);
    if (ends) [[unlikely]]
      key = keyBefore(ends, key);
    fillers |= placesOf(kFillerCode, key);
    std::uint8_t* const codes = &codes_[count * kKeySize];
    std::memcpy(codes, &key, kKeySize);
    decodeBlock(codes, block + kKeySize, &cells_[count * kKeySize]);
    // Counted apart, so that the processor can start on the next block before this one is done.
    block += kKeySize + countPlaces(placesOf(kRawCode, key)) * sizeof(OBS);
    addresses_[++count] = address + (block - bytes.data());
  } while (!ends && count < kRunBlocks && block - bytes.data() + kLargestBlock <= bytes.size());

  in_.take(block - bytes.data());  // which fails if padding has been taken for raw cells
  end_ = (count - 1) * kKeySize + std::countr_zero(ends) / CHAR_BIT;
  hasFillers_ = fillers != 0;
  endsData_ = ends != 0;
  return true;
}

bool ByteCodeReader::DecodeCompressedCase(OBS* cells) {
  const std::size_t count = layout_.fileCells;
  for (std::size_t cell = 0; cell < count;) {
    if (next_ == end_ && !ReadCodeBlocks()) {
      if (cell > 0) fail(SystemFileException::kEndsEarly, "iCell == 0");
      return false;
    }
    if (hasFillers_ || layout_.reversed) {
      cell = takeOneByOne(cells, cell);
    } else {
      const std::size_t piece = std::min(count - cell, end_ - next_);
      std::memcpy(cells + cell, &cells_[next_], piece * sizeof(OBS));
      cell += piece;
      next_ += piece;
    }
  }
  return count > 0;
}

// Fills the case from `cell` on as far as the run goes, and returns the first cell that is left.
std::size_t ByteCodeReader::takeOneByOne(OBS* cells, std::size_t cell) {
  std::size_t next = next_;
  for (; next < end_ && cell < layout_.fileCells; ++next) {
    if (codes_[next] == kFillerCode) continue;
    const bool turns = layout_.reversed && codes_[next] == kRawCode && isReversed_[cell];
    cells[cell++] = turns ? reversedBytes(cells_[next]) : cells_[next];
  }
  next_ = next;
  return cell;
}

std::int64_t ByteCodeReader::CodeAddress() const {
  return addresses_[next_ / kKeySize] + static_cast<std::int64_t>(next_ % kKeySize);
}

void ByteCodeReader::SeekCodeAddress(std::int64_t address) {
  const int place = static_cast<int>(address % kKeySize);
  addresses_[0] = address - place;
  in_.moveTo(layout_.start + addresses_[0]);
  next_ = end_ = 0;
  endsData_ = false;
  if (place > 0 && ReadCodeBlocks()) next_ = std::min<std::size_t>(place, end_);
}

std::string ByteCodeReader::blockSoFar() const {
  const std::size_t first = next_ - next_ % kKeySize;
  if (first == next_) return {};
  std::string block(codes_.begin() + first, codes_.begin() + next_);
  block.resize(kKeySize, kFillerCode);
  for (std::size_t at = first; at < next_; ++at) {
    if (codes_[at] == kRawCode) block.append(bytesOf(&cells_[at]), sizeof(OBS));
  }
  return block;
}

ByteCodeWriter::ByteCodeWriter(DORV_StrBaseIO& stream, std::size_t cellsPerCase,
                               std::string_view begun, int codes)
    : stream_(stream),
      cellsPerCase_(cellsPerCase),
      buffer_(kWritingUnit + kLargestBlock + sizeof(OBS)),
      end_(begun.size()),
      codes_(begun.empty() ? kKeySize : codes) {
  std::ranges::copy(begun, buffer_.begin());
}

void ByteCodeWriter::WriteCompressedCase(const OBS* cells) {
  char* const buffer = buffer_.data();
  std::size_t block = block_, end = end_;
  int codes = codes_;
  for (const OBS* const last = cells + cellsPerCase_; cells != last; ++cells) {
    if (codes == kKeySize) {
      if (end >= kWritingUnit) writeAll(stream_, {buffer, std::exchange(end, 0)});
      block = std::exchange(end, end + kKeySize);
      std::memset(buffer + block, kFillerCode, kKeySize);
      codes = 0;
    }
    const std::uint8_t code = codeOf(*cells);
    buffer[block + codes++] = static_cast<char>(code);
    std::memcpy(buffer + end, cells, sizeof(OBS));
    end += (code == kRawCode) * sizeof(OBS);
  }
  block_ = block;
  end_ = end;
  codes_ = codes;
}

void ByteCodeWriter::finish() { writeAll(stream_, {buffer_.data(), std::exchange(end_, 0)}); }

}  // namespace casebook
