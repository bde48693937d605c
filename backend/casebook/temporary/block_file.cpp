// One block at a time is on its way to the file: a writer that has filled the next one waits for
// it. A full block is stored by a thread of the pool, a flushed one by the caller, who would only
// be waiting anyway.
#include "backend/casebook/temporary/block_file.h"

#include <algorithm>
#include <cerrno>

#include "errtexts/error_text.h"
#include "filestream/block_codecs.h"
#include "filestream/system_file_exception.h"
#include "hostlayer/file_name.h"
#include "stashroom/cipher.h"

namespace temporary {

BlockFile::BlockFile(DORV_File& file, size_t blockSize, bool padded)
    : file_(&file), blockSize_(blockSize), padded_(padded) {}

// A job of the pool uses this object, so it can't go before that job has emptied `outgoing_`. The
// tail isn't stored here: what should reach the file must be flushed before.
BlockFile::~BlockFile() {
  Lock lock(mutex_);
  stored_.wait(lock, [this] { return outgoingSize_ == 0; });
}

int64_t BlockFile::size() const {
  const Lock lock(mutex_);
  return size_;
}

bool BlockFile::isIntact() const {
  const Lock lock(mutex_);
  return failure_ == 0;
}

// Call it with the lock held. A failure stays for good, but its exception is raised only once;
// later calls set errno and return false.
bool BlockFile::checkIntact() {
  if (failure_ == 0) return true;
  errno = failure_;
  if (unreported_) std::rethrow_exception(std::exchange(unreported_, nullptr));
  return false;
}

// Waits until no block is on its way.
bool BlockFile::settle(Lock& lock) {
  stored_.wait(lock, [this] { return outgoingSize_ == 0; });
  return checkIntact();
}

// Only the end of the data can be written to. With blocks of 100 and 90 bytes in the tail, 30 more
// fill it with 10, send it off, and put 20 in the new one. Waiting lets go of the lock, so the
// position is compared again in each round, and a short count can be returned.
size_t BlockFile::append(int64_t position, const char* source, size_t count) {
  Lock lock(mutex_);
  size_t done = 0;
  while (checkIntact() && done < count) {
    if (position + static_cast<int64_t>(done) != size_) {
      errno = EINVAL;
      break;
    }
    if (tailSize_ == blockSize_) {
      if (!settle(lock) || tailSize_ < blockSize_) continue;  // a copy may have flushed meanwhile
      // The job can't go on before this thread lets go of the lock, by which time sendTail has
      // filled `outgoing_`. Starting it first leaves the tail as it was if no job can be started.
      ZCompressionPool::Instance().Start([this] {
        Lock handedOver(mutex_);
        storeOutgoing(handedOver);
      });
      sendTail();
    }
    const size_t piece = std::min(count - done, blockSize_ - tailSize_);
    std::memcpy(tail_.reserve(tailSize_ + piece, tailSize_) + tailSize_, source + done, piece);
    tailSize_ += piece;
    size_ += piece;
    done += piece;
  }
  return done;
}

bool BlockFile::flush() {
  Lock lock(mutex_);
  if (!settle(lock)) return false;
  // Nothing to store, and an empty block must not be sent: a size of 0 means that nobody is
  // storing.
  if (tailSize_ == 0) return true;
  sendTail();
  storeOutgoing(lock);
  return checkIntact();
}

// Only after `settle`, as a block still on its way would be overwritten. The buffers change
// places, so no bytes are copied.
void BlockFile::sendTail() {
  outgoing_.swap(tail_);
  outgoingSize_ = std::exchange(tailSize_, 0);
}

// Lets go of the lock while it works.
void BlockFile::storeOutgoing(Lock& lock) {
  Block block = {storedEnd(), outgoingSize_, fileEnd_, zlibCompressBlock::bound(outgoingSize_)};
  bool isStored = false;
  // From here `outgoing_` is read without the lock. That works because others leave it alone while
  // `outgoingSize_` isn't 0.
  lock.unlock();
  try {
    PooledBuffer scratch;
    char* const bytes = scratch.reserve(block.compressedSize + kCipherBlockSize);
    if (!zlibCompressBlock::compressBlock(outgoing_.data(), block.size, bytes,
                                          block.compressedSize))
      throw std::bad_alloc();  // with that much room, nothing else can fail
    const size_t excess = block.compressedSize % kCipherBlockSize;
    // If the cipher's blocks had 16 bytes, 100 compressed ones would get 12 zeros. The index keeps
    // 100 as the size, while `fileEnd_` moves by what was written.
    const size_t pad = padded_ && excess > 0 ? kCipherBlockSize - excess : 0;
    std::memset(bytes + block.compressedSize, 0, pad);
    const int64_t written = file_->Write(bytes, block.compressedSize + pad, block.offset);
    lock.lock();
    if (written > 0) {
      // Entered only after the write, so that no reader finds a block whose bytes aren't in the
      // file yet.
      blocks_.push_back(block);
      fileEnd_ += written;
      isStored = true;
    }
  } catch (...) {
    // The lock is already held if push_back was what failed, and locking it twice would raise
    // another error.
    if (!lock) lock.lock();
    unreported_ = std::current_exception();
  }
  // EIO stands in where the file names no error, because a `failure_` of 0 would pass for success.
  if (!isStored) failure_ = file_->WriteError() != 0 ? file_->WriteError() : EIO;
  outgoing_.release();
  outgoingSize_ = 0;
  stored_.notify_all();
}

std::optional<BlockFile::Block> BlockFile::find(int64_t position) const {
  if (position < 0 || position >= storedEnd()) return std::nullopt;
  // Finds the first block that starts after the position and steps back one. With starts 0, 100
  // and 140, position 120 leads to 140 and so to 100. The range check above ensures that there is
  // one to step back to.
  return std::ranges::upper_bound(blocks_, position, {}, &Block::position)[-1];
}

std::optional<BlockFile::Block> BlockFile::storedBlockAt(int64_t position) const {
  const Lock lock(mutex_);
  return find(position);
}

std::optional<BlockFile::Block> BlockFile::findOrRead(int64_t position, char* target,
                                                      size_t& count) {
  Lock lock(mutex_);
  // Waits only for a position inside the block on its way; stored blocks and the tail can be had
  // at once.
  stored_.wait(lock, [&] {
    return position < storedEnd() || position >= storedEnd() + static_cast<int64_t>(outgoingSize_);
  });
  if (const auto block = find(position)) return block;
  // Has to come before the copy: a lost position lies before the tail, and the offset below would
  // be negative.
  if (position >= 0 && failure_ != 0) raiseUnreadable(failure_);
  if (position < 0 || position >= size_) {
    count = 0;
  } else {
    count = std::min<size_t>(count, size_ - position);
    // Counted back from the end: with `size_` 350, 50 bytes in the tail and position 320, the copy
    // starts at 50 - 30 = 20.
    std::memcpy(target, tail_.data() + tailSize_ - (size_ - position), count);
  }
  return std::nullopt;
}

void BlockFile::inflate(const Block& block, char* target) const {
  PooledBuffer scratch;
  const size_t count =
      file_->Read(scratch.reserve(block.compressedSize), block.compressedSize, block.offset);
  size_t made = block.size;
  if (!zlibCompressBlock::decompressBlock(scratch.data(), count, target, made) ||
      made != block.size)
    raiseUnreadable(EIO);
}

void BlockFile::raiseUnreadable(int error) const {
  const ExtNameStr name = file_->GetNameStr();  // its generic form is not for several threads
  // Set after the name was fetched, which might change errno.
  errno = error;
  ThrowError::StringSys(kCasebookCatalogue, kCannotReadFile, name.GetGenericZ());
}

}  // namespace temporary
