/*
 * Sorts packed records by key and then answers lookups in one of two ways, depending on whether
 * `sort_` still exists. If the sort stayed in memory, a search bisects its entries. If it spilled,
 * finish copies the sorted records to a file, and a search bisects the signposts and reads on from
 * there. The calls go in the order add, finish, and then for each key a seek with loadNext until
 * it returns false.
 */
#include "engine/exec/record_index.h"

#include <algorithm>

namespace engine {
namespace {

// Signposts to blocks take no more than this part of the records' bytes, however long the keys are.
constexpr size_t kBytesPerSignpostByte = 64;
// Others stand between them, so many bytes apart at first, and half of them go when memory gets
// short.
constexpr size_t kFineDistance = 256;
// Shares of the memory.
constexpr size_t kSignpostShare = 8, kBlockShare = 2;

}  // namespace

RecordIndex::RecordIndex(DamStmt& statement, const KeyEncoder& keys, Slots slots)
    : statement_(statement),
      keys_(keys),
      slots_(std::move(slots)),
      limit_(MemoryLimit::of(statement.connection.cacheOptions)) {
  sort_.emplace(statement, keys, limit_);
}

void RecordIndex::finish() {
  sort_->finish();
  if (!sort_->onDisk()) return;
  chain_ = std::make_unique<RecordChain>(DiskCache::indexFile(statement_.connection), &statement_);
  size_t lastOpened = 0, signpostBytes = 0, sinceBlock = 0, sinceLast = 0;
  size_t fineDistance = limit_.limitsBytes() ? kFineDistance : chain_->blockBytes();
  while (const SortEntry* entry = sort_->next()) {
    // Taken before the record is appended, so that a signpost leads to the start of its own
    // record.
    const RecordChain::Position position = chain_->end();
    // The first record gets a signpost in any case, which seek relies on. Later, a 10-byte key
    // opens a block only when 640 bytes of records have followed the last opening one.
    const bool opensBlock =
        signposts_.empty() ||
        (position.block != lastOpened && sinceBlock >= entry->keySize * kBytesPerSignpostByte);
    if (opensBlock || sinceLast >= fineDistance) {
      signposts_.push_back({std::string(entry->key()), position, opensBlock});
      signpostBytes += sizeof(Signpost) + entry->keySize;
      sinceLast = 0;
    }
    if (opensBlock) lastOpened = position.block, sinceBlock = 0;
    // Thinning doubles the distance, from 256 to 512 at first, drops every second signpost that
    // doesn't open a block, and counts the bytes of the rest anew. It ends when the distance
    // reaches a block's size, so without a limit it never starts.
    if (signpostBytes > limit_.bytes / kSignpostShare && fineDistance < chain_->blockBytes()) {
      fineDistance *= 2;
      signpostBytes = 0;
      std::erase_if(signposts_, [&, drops = false](const Signpost& signpost) mutable {
        if (!signpost.opensBlock && (drops = !drops)) return true;
        signpostBytes += sizeof(Signpost) + signpost.key.size();
        return false;
      });
    }
    SortEntry::appendRecord(*chain_, entry->key(), entry->payload());
    const size_t bytes = sizeof entry->keySize + entry->keySize + entry->payloadSize;
    sinceBlock += bytes;
    sinceLast += bytes;
  }
  chain_->finish();
  if (limit_.limitsBytes()) chain_->keepBlocks(limit_.bytes / kBlockShare);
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
    // At the first signpost there is nothing to step back to, as no record stands before it.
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

// Entries below the wanted key, met on the way from a signpost, are skipped. The first one above
// it, or the end, clears `wanted_`, so further calls return false until the next seek.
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
