#include "engine/exec/record_index.h"

#include <algorithm>

namespace engine {
namespace {

// Signposts take no more than this part of the records' bytes, however long the keys are.
constexpr size_t kBytesPerSignpostByte = 64;

}  // namespace

RecordIndex::RecordIndex(DamStmt& statement, const KeyEncoder& keys, Slots slots)
    : statement_(statement), keys_(keys), slots_(std::move(slots)) {
  sort_.emplace(statement, keys, MemoryLimit::of(statement.connection.cacheOptions));
}

void RecordIndex::finish() {
  sort_->finish();
  if (!sort_->onDisk()) return;
  chain_ = std::make_unique<RecordChain>(DiskCache::indexFile(statement_.connection), &statement_);
  size_t bytesSinceSignpost = 0;
  while (const SortEntry* entry = sort_->next()) {
    const RecordChain::Position position = chain_->end();
    if (signposts_.empty() || (position.block != signposts_.back().position.block &&
                               bytesSinceSignpost >= entry->keySize * kBytesPerSignpostByte)) {
      signposts_.push_back({std::string(entry->key()), position});
      bytesSinceSignpost = 0;
    }
    SortEntry::appendRecord(*chain_, entry->key(), entry->payload());
    bytesSinceSignpost += sizeof entry->keySize + entry->keySize + entry->payloadSize;
  }
  chain_->finish();
  sort_.reset();
}

void RecordIndex::seek(std::optional<std::string_view> key) {
  wanted_ = key;
  if (!key) return;
  const auto isBefore = [&](std::string_view other) { return keys_.compare(other, *key) < 0; };
  if (sort_) {
    const std::span<const SortEntry> all = sort_->entriesInMemory();
    unread_ = {std::ranges::partition_point(all, isBefore, &SortEntry::key), all.end()};
  } else {
    const auto after = std::ranges::partition_point(signposts_, isBefore, &Signpost::key);
    reader_.emplace(*chain_, (after == signposts_.begin() ? after : after - 1)->position);
  }
}

std::optional<SortEntry> RecordIndex::nextEntry() {
  if (sort_) {
    if (unread_.empty()) return std::nullopt;
    return std::exchange(unread_, unread_.subspan(1)).front();
  }
  const std::optional<std::string_view> record = reader_->next();
  return record ? std::optional(SortEntry::ofRecord(*record)) : std::nullopt;
}

bool RecordIndex::loadNext(Value* cells) {
  while (wanted_) {
    const std::optional<SortEntry> entry = nextEntry();
    const int order = entry ? keys_.compare(entry->key(), *wanted_) : 1;
    if (order > 0) wanted_.reset();
    if (order != 0) continue;
    values_.reset();
    FieldReader(entry->payload(), values_).decode(slots_, cells);
    return true;
  }
  return false;
}

}  // namespace engine
