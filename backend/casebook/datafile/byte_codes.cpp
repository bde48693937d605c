// Coding and decoding. Whether a cell is raw is as good as random in survey data, so both inner
// loops choose by arithmetic, not by a branch.
#include "backend/casebook/datafile/byte_codes.h"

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

}  // namespace

ByteCodeReader::ByteCodeReader(Cursor& in, const CaseLayout& layout) : in_(in), layout_(layout) {
  for (int code = 0; code < std::ssize(cellOf_); ++code)
    cellOf_[code] = cellOfCode(static_cast<std::uint8_t>(code), layout.bias);
  if (layout.reversed) isReversed_.resize(layout.fileCells);
  for (const std::uint32_t cell : layout.numberCells) isReversed_[cell] = true;
}

inline bool ByteCodeReader::ReadCodeBlock() {
  if (block_ && codesEnd_ != block_ + kKeySize) return false;
  blockAddress_ = in_.position() - layout_.start;
  block_ = code_ = codesEnd_ = nullptr;
  const std::string_view bytes = in_.ahead(kLargestBlock);
  if (bytes.empty()) return false;
  if (bytes.size() < kKeySize) fail(SystemFileException::kEndsEarly, "nRead == 0");

  const auto key = platform::loadUnaligned<std::uint64_t>(bytes.data());
  const std::uint64_t ends = placesOf(kEndCode, key), beforeEnd = ~ends & (ends - 1);
  const int rawCells = countPlaces(placesOf(kRawCode, key) & beforeEnd);
  block_ = code_ =
      reinterpret_cast<const std::uint8_t*>(in_.take(kKeySize + rawCells * sizeof(OBS)).data());
  codesEnd_ = block_ + std::countr_zero(ends) / 8;
  raw_ = block_ + kKeySize;
  return true;
}

bool ByteCodeReader::DecodeCompressedCase(OBS* cells) {
  const std::size_t count = layout_.fileCells;
  const char* const isReversed = isReversed_.empty() ? nullptr : isReversed_.data();
  for (std::size_t cell = 0; cell < count;) {
    if (code_ == codesEnd_ && !ReadCodeBlock()) {
      if (cell > 0) fail(SystemFileException::kEndsEarly, "iCell == 0");
      return false;
    }
    const std::uint8_t *code = code_, *raw = raw_;
    for (const std::uint8_t* const end = codesEnd_; code != end && cell < count; ++code) {
      if (*code == kFillerCode) [[unlikely]]
        continue;
      const bool isRaw = *code == kRawCode;
      const void* const sources[] = {&cellOf_[*code], raw};
      OBS value = platform::loadUnaligned<OBS>(sources[isRaw]);
      if (isReversed && isRaw && isReversed[cell]) value = reversedBytes(value);
      cells[cell++] = value;
      raw += isRaw * sizeof(OBS);
    }
    code_ = code;
    raw_ = raw;
  }
  return count > 0;
}

std::int64_t ByteCodeReader::CodeAddress() const {
  const bool inBlock = block_ && code_ != block_ + kKeySize;
  return inBlock ? blockAddress_ + (code_ - block_) : in_.position() - layout_.start;
}

void ByteCodeReader::SeekCodeAddress(std::int64_t address) {
  const int place = static_cast<int>(address % kKeySize);
  in_.moveTo(layout_.start + address - place);
  block_ = code_ = codesEnd_ = nullptr;
  if (place == 0 || !ReadCodeBlock()) return;
  code_ = std::min(block_ + place, codesEnd_);
  raw_ += std::count(block_, code_, kRawCode) * sizeof(OBS);
}

std::string ByteCodeReader::blockSoFar() const {
  if (CodeAddress() % kKeySize == 0) return {};
  std::string block(block_, code_);
  block.resize(kKeySize, kFillerCode);
  return block.append(block_ + kKeySize, raw_);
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
