// A stream over blocks of memory.
#include "casebook/in_memory_file.h"

#include <algorithm>

namespace {

// A mebibyte with the allocator's own bytes.
constexpr std::size_t kBlockBytes = 1024 * 1024 - 64;

}  // namespace

// Moves the position on, and calls `copy` for each piece of a block that it passes.
template <typename Copy>
void DORV_InMemoryFile::advance(std::size_t count, Copy copy) {
  for (std::size_t done = 0; done < count;) {
    const std::size_t offset = position_ % kBlockBytes;
    // A piece stops at the end of its block. From position 1048500, 20 bytes go as 12 in the first
    // block and 8 at the start of the second.
    const std::size_t piece = std::min(count - done, kBlockBytes - offset);
    copy(&blocks_[position_ / kBlockBytes][offset], done, piece);
    done += piece;
    position_ += static_cast<std::int64_t>(piece);
  }
}

std::size_t DORV_InMemoryFile::Read(void* buffer, std::size_t count) {
  // Seek keeps position_ within size_, so the difference is not negative, and at the end the count
  // is 0.
  count = std::min<std::size_t>(count, size_ - position_);
  advance(count, [&](const char* bytes, std::size_t done, std::size_t piece) {
    std::copy_n(bytes, piece, static_cast<char*>(buffer) + done);
  });
  return count;
}

std::size_t DORV_InMemoryFile::Write(const void* data, std::size_t count) {
  // New blocks stay uninitialised, which is enough because Read stops at size_.
  while (blocks_.size() * kBlockBytes - position_ < count)
    blocks_.push_back(std::make_unique_for_overwrite<char[]>(kBlockBytes));
  advance(count, [&](char* bytes, std::size_t done, std::size_t piece) {
    std::copy_n(static_cast<const char*>(data) + done, piece, bytes);
  });
  // Overwriting earlier bytes leaves the size as it was.
  size_ = std::max(size_, position_);
  return count;
}

int DORV_InMemoryFile::Seek(std::int64_t offset, SeekDirection direction) {
  if (direction < SeekFromStart || direction > SeekFromEnd) return -2;
  const std::int64_t origins[] = {0, position_, size_};
  const std::int64_t origin = origins[direction];
  // Compared without adding, so a huge offset can't overflow. With size 10 and position 4, offsets
  // from the position may run from -4 to 6; a refused one leaves the position alone.
  if (offset < -origin || offset > size_ - origin) return -1;
  position_ = origin + offset;
  return 0;
}
