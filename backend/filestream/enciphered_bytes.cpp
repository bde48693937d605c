// Bytes pass through the cipher in pieces that stay in the processor's cache.
#include "backend/filestream/enciphered_bytes.h"

#include <algorithm>
#include <cstring>

#include "backend/filestream/failures.h"
#include "stashroom/cipher.h"

namespace filestream {
namespace {

constexpr size_t kBlock = kCipherBlockSize;
constexpr size_t kPiece = 64 << 10;
constexpr char kZeros[kBlock] = {};

uint64_t inWholeBlocks(uint64_t size) { return (size + kBlock - 1) / kBlock * kBlock; }

// The first blocks that a range touches, as many as make a piece.
struct Piece {
  Piece(int64_t offset, size_t wanted)
      : skipped(offset % kBlock),
        count(std::min(wanted, kPiece - skipped)),
        start(offset - skipped),
        length(inWholeBlocks(skipped + count)) {}

  size_t skipped;  // of the first block, before the range
  size_t count;    // of the range
  int64_t start;
  size_t length;
};

}  // namespace

void EncipheredBytes::attach(bool isSameFile) {
  const uint64_t length = file_.size();
  if (!isSameFile || length != inWholeBlocks(size_)) size_ = length;
}

// What a write beyond the end has skipped is a hole, and reads as zeros as in a plain file. No
// real cipher block is all zeros, except once in 2^128.
void EncipheredBytes::load(char* plain, size_t length, int64_t start) const {
  char stored[kPiece];
  if (file_.readAt(start, stored, length) != length || !DecryptBlocks(stored, plain, length))
    throw Failure{kCannotDecrypt, EIO};
  for (size_t at = 0; at < length; at += kBlock)
    if (std::memcmp(stored + at, kZeros, kBlock) == 0) std::memset(plain + at, 0, kBlock);
}

size_t EncipheredBytes::read(char* target, size_t count, int64_t offset) const {
  count = offset < size_ ? std::min<uint64_t>(count, size_ - offset) : 0;
  for (size_t done = 0; done < count;) {
    const Piece piece(offset + done, count - done);
    char plain[kPiece];
    load(plain, piece.length, piece.start);
    std::memcpy(target + done, plain + piece.skipped, piece.count);
    done += piece.count;
  }
  return count;
}

void EncipheredBytes::write(const char* source, size_t count, int64_t offset) {
  for (size_t done = 0; done < count;) {
    const Piece piece(offset + done, count - done);
    char blocks[kPiece];
    const auto keepOld = [&](size_t at) {
      if (piece.start + at < static_cast<uint64_t>(size_))
        load(blocks + at, kBlock, piece.start + at);
      else
        std::memset(blocks + at, 0, kBlock);
    };
    const bool joins = piece.skipped > 0;
    if (joins) keepOld(0);
    if (piece.skipped + piece.count < piece.length) keepOld(piece.length - kBlock);
    std::memcpy(blocks + piece.skipped, source + done, piece.count);

    if (!EncryptBlocks(blocks, blocks, piece.length))
      throw Failure{joins ? kCannotEncryptJoinedBlock : kCannotEncrypt, EIO};
    try {
      file_.writeAt(piece.start, blocks, piece.length);
    } catch (const std::system_error& failure) {
      succeeds([this] { file_.resize(inWholeBlocks(size_)); });  // leaves no half of a block
      throw Failure{joins ? kCannotWriteJoinedBlock : kCannotWriteEncrypted,
                    failure.code().value()};
    }
    done += piece.count;
    size_ = std::max<int64_t>(size_, offset + done);
  }
}

void EncipheredBytes::truncate(int64_t size) {
  write(kZeros, inWholeBlocks(size) - size, size);
  file_.resize(inWholeBlocks(size));
  size_ = size;
}

}  // namespace filestream
