#include "engine/storage/record_memory.h"

#include <algorithm>

namespace engine {
namespace {

constexpr uint64_t kMostBytesOfFile = 128 << 10, kMostBytes = 8 << 20;

// With what is known of the file itself. A program may make a table a minute for years.
uint64_t bytesOf(const OpenRecords& records) { return records.length + 1024; }

}  // namespace

// Who doesn't get the mutex at once goes on without the memory. In a forked child, it may belong to
// a thread that isn't there.
bool RecordMemory::find(Files& files) {
  const std::unique_lock lock(mutex_, std::try_to_lock);
  return lock && std::ranges::all_of(files, [&](auto& file) {
           const auto known = files_.find(file.first);
           if (known != files_.end()) file.second = known->second;
           return known != files_.end();
         });
}

void RecordMemory::remember(const std::shared_ptr<OpenRecords>& records) {
  if (records->length > kMostBytesOfFile || !records->takeIn()) return;
  const std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock) return;
  if (bytes_ + bytesOf(*records) > kMostBytes) {
    files_.clear();
    bytes_ = 0;
  }
  auto& known = files_[records->file.path];
  if (known) bytes_ -= bytesOf(*known);
  bytes_ += bytesOf(*records);
  known = records;
}

}  // namespace engine
