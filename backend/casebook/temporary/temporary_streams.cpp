// The base stream opens the file and keeps the position; the bytes go through a `BlockFile`.
#include "casebook/temporary_streams.h"

#include <cerrno>

#include "backend/casebook/temporary/block_reader.h"

BlockFileStream::BlockFileStream(bool encrypt, size_t blockSize, bool padded)
    : DORV_FileStream(encrypt), blockSize_(blockSize), padded_(padded) {}

// The copy shares the blocks but not the reader: it makes its own at its first read, and so moves
// independently of the source.
BlockFileStream::BlockFileStream(const BlockFileStream& source)
    : DORV_FileStream(source),
      blockSize_(source.blockSize_),
      padded_(source.padded_),
      blocks_(source.blocks_) {}

// Nothing is flushed: copies read the tail from memory, and without them nobody can read the file.
BlockFileStream::~BlockFileStream() = default;

int BlockFileStream::Open(const ExtNameStr& name, const ExtNameStr& password, const char* mode,
                          int share) {
  // Comes first, so that a failed Open leaves no blocks of the previous file behind.
  Detach();
  if (!DORV_FileStream::Open(name, password, mode, share)) return 0;
  blocks_ = std::make_shared<temporary::BlockFile>(*GetFile(), blockSize_, padded_);
  position_ = 0;
  return 1;
}

// The reader was made from *blocks_ and must go first. The blocks themselves live on while a copy
// shares them.
void BlockFileStream::Detach() {
  reader_.reset();
  blocks_.reset();
}

int BlockFileStream::Good() const {
  return DORV_FileStream::Good() && (!blocks_ || blocks_->isIntact());
}

// Asking for 10 bytes when 4 are left returns 4 and sets atEnd_; asking for exactly those 4 clears
// it. A count of 0 leaves atEnd_ alone, and a stream without blocks is at its end at once.
size_t BlockFileStream::Read(void* target, size_t count) {
  if (count == 0) return 0;
  if (blocks_ && !reader_) reader_ = std::make_unique<temporary::BlockReader>(*blocks_);
  const size_t done = reader_ ? reader_->read(position_, static_cast<char*>(target), count) : 0;
  position_ += done;
  atEnd_ = done < count;
  return done;
}

size_t BlockFileStream::Write(const void* source, size_t count) {
  if (count == 0) return 0;
  if (!blocks_) errno = EBADF;
  const size_t done =
      blocks_ ? blocks_->append(position_, static_cast<const char*>(source), count) : 0;
  position_ += done;
  return done;
}

int BlockFileStream::Seek(int64_t offset, SeekDirection direction) {
  return MoveTo(offset, direction, direction == SeekFromEnd && blocks_ ? blocks_->size() : 0);
}

int BlockFileStream::Flush() const { return blocks_ ? blocks_->flush() : DORV_FileStream::Flush(); }

ZCompressed_FileStream::ZCompressed_FileStream() : ZCompressed_FileStream(false) {}

ZCompressed_FileStream::ZCompressed_FileStream(bool encrypt)
    : BlockFileStream(encrypt, kBlockSize, true) {}

ZCompressed_FileStream::ZCompressed_FileStream(const char* name, const char* mode, bool encrypt)
    : ZCompressed_FileStream(encrypt) {
  Open(name, mode);
}

// Keeps the blocks, so the stream can still be read after Close, unlike the owner of a sort file.
int ZCompressed_FileStream::Close() { return Flush(); }

unsigned ZCompressed_FileStream::Footprint() const { return 2 * kBlockSize; }

zcmpsSort_FileStream::zcmpsSort_FileStream() : zcmpsSort_FileStream(false) {}

zcmpsSort_FileStream::zcmpsSort_FileStream(bool encrypt)
    : BlockFileStream(encrypt, kBlockSize, encrypt) {}

zcmpsSort_FileStream::zcmpsSort_FileStream(const char* name, const char* mode, bool encrypt)
    : zcmpsSort_FileStream(encrypt) {
  Open(name, mode);
}

// A copy of a copy is a copy too, so one stream at most can append to the blocks.
zcmpsSort_FileStream::zcmpsSort_FileStream(const zcmpsSort_FileStream& source)
    : BlockFileStream(source), isCopy_(true) {}

size_t zcmpsSort_FileStream::Write(const void* source, size_t count) {
  if (!isCopy_) return BlockFileStream::Write(source, count);
  errno = EINVAL;
  return 0;
}

// For a copy, seeking from the end gives 0 and leaves the position where it was.
int zcmpsSort_FileStream::Seek(int64_t offset, SeekDirection direction) {
  return isCopy_ && direction == SeekFromEnd ? 0 : BlockFileStream::Seek(offset, direction);
}

// For the owner, a successful Close gives up the blocks: later reads give nothing and writes fail
// with EBADF, while copies go on reading. A copy has nothing to write, so its Close changes
// nothing.
int zcmpsSort_FileStream::Close() {
  if (isCopy_) return 1;
  // A file that has lost a block stays, so that every later call tells of it.
  if (!Flush()) return 0;
  Detach();
  return 1;
}

unsigned zcmpsSort_FileStream::Footprint() const {
  constexpr unsigned kBookkeeping = 64;
  return kBlockSize + kBookkeeping;
}
