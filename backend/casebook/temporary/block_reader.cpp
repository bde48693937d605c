// A block that fails on the pool's thread is simply not there. If it is wanted, the reader tries it
// itself, and gets the error.
#include "backend/casebook/temporary/block_reader.h"

#include <algorithm>

namespace temporary {

size_t BlockReader::read(int64_t position, char* target, size_t count) {
  size_t done = 0;
  while (done < count) {
    size_t piece = count - done;
    if (current_.holds(position)) {
      piece = std::min<size_t>(piece, current_.end - position);
      std::memcpy(target + done, current_.bytes.data() + (position - current_.start), piece);
    } else if (const auto block = file_.findOrRead(position, target + done, piece)) {
      load(*block);
      // Nothing was copied in this round. `load` has either made the block current, so that the
      // next round copies from it, or raised an error.
      continue;
    }
    if (piece == 0) break;
    position += piece;
    done += piece;
  }
  return done;
}

void BlockReader::load(const BlockFile::Block& block) {
  // Must be known before the swap below changes `current_`. In a new reader `end` is 0, so a read
  // from the start counts as going on at once.
  const bool goesOn = block.position == current_.end;
  awaitNext();
  const bool isPrepared = next_.holds(block.position);
  if (isPrepared) {
    current_.bytes.swap(next_.bytes);
    current_.start = next_.start;
    // `next_` now has the old block's bytes, so its range is made empty.
    current_.end = std::exchange(next_.end, next_.start);
  }
  // Started before this thread inflates its own block, so that both are worked on at the same
  // time.
  if (const auto next = goesOn ? file_.storedBlockAt(block.end()) : std::nullopt)
    nextDone_ = ZCompressionPool::Instance().Start([this, next] { fill(next_, *next); });
  if (!isPrepared) fill(current_, block);
}

void BlockReader::fill(Inflated& target, const BlockFile::Block& block) const {
  // The range stays empty until the bytes are complete. If `inflate` raises an error, `holds` is
  // false for what is left in the buffer.
  target.start = target.end = block.position;
  file_.inflate(block, target.bytes.reserve(block.size));
  target.end = block.end();
}

void BlockReader::awaitNext() {
  if (nextDone_.valid()) std::exchange(nextDone_, {}).wait();
}

}  // namespace temporary
