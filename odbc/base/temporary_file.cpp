// The page cache of a temporary store. A page belongs to the set of its number modulo the number of
// sets; a set has two places, and gives up the one that was used less recently.
#include "odbc/base/temporary_file.h"

#include <algorithm>
#include <cstring>

namespace odbc {

KvTmpFile::KvTmpFile(size_t cacheSize, bool unlocked)
    : setCount_(std::max<size_t>(1, cacheSize / (2 * kPageSize))), lock_(!unlocked) {}

KvTmpFile::Page* KvTmpFile::load(uint64_t number, bool willOverwrite) {
  if (pages_.empty()) pages_.resize(2 * setCount_);
  Page* set = &pages_[2 * (number % setCount_)];
  if (set[0].number == number) return &set[0];
  if (set[1].number == number) return &set[1];

  Page& page = set[set[1].lastUse < set[0].lastUse];
  if (page.changed) {
    if (!file_.isOpen() && !file_.openTemporary()) return nullptr;
    if (!file_.write(page.number * kPageSize, page.bytes, kPageSize)) return nullptr;
    page.changed = false;
  }
  page.number = kNoPage;
  if (!willOverwrite) {
    const bool mayBeInFile = file_.isOpen() && number * kPageSize < size_;
    const auto stored = mayBeInFile ? file_.read(number * kPageSize, page.bytes, kPageSize) : 0;
    if (!stored) return nullptr;
    std::fill(page.bytes + *stored, page.bytes + kPageSize, 0);
  }
  page.number = number;
  return &page;
}

// Calls `visit(place in the cache, bytes done, bytes here)` for each page of the range.
template <class Visit>
bool KvTmpFile::walk(uint64_t offset, size_t count, bool writing, Visit visit) {
  const std::lock_guard guard(lock_);
  for (size_t done = 0, piece; done < count; done += piece, offset += piece) {
    piece = std::min<size_t>(kPageSize - offset % kPageSize, count - done);
    Page* page = load(offset / kPageSize, writing && piece == kPageSize);
    if (!page) return false;
    page->lastUse = ++useCount_;
    page->changed |= writing;
    visit(page->bytes + offset % kPageSize, done, piece);
    if (writing) size_ = std::max(size_, offset + piece);
  }
  return true;
}

bool KvTmpFile::write(uint64_t offset, const void* bytes, size_t count) {
  return walk(offset, count, true, [bytes](char* cached, size_t done, size_t piece) {
    std::memcpy(cached, static_cast<const char*>(bytes) + done, piece);
  });
}

bool KvTmpFile::read(uint64_t offset, void* bytes, size_t count) {
  return walk(offset, count, false, [bytes](const char* cached, size_t done, size_t piece) {
    std::memcpy(static_cast<char*>(bytes) + done, cached, piece);
  });
}

void KvTmpFile::reset(bool keepCache) {
  const std::lock_guard guard(lock_);
  pages_.clear();
  if (!keepCache) pages_.shrink_to_fit();
  file_ = {};
  size_ = 0;
}

}  // namespace odbc
