// On disk an entry is the size of its key in 32 bits, the key, and the payload.
#include "engine/exec/external_sort.h"

#include <algorithm>

#include "engine/base/trace.h"

namespace engine {
namespace {

constexpr size_t kFewestOpenRuns = 8, kMostOpenRuns = 256;
constexpr size_t kEntriesAhead = 16;
constexpr size_t kFewWanted = 32;  // it isn't worth dropping fewer

// Both ends, since an entry's bytes often lie in two lines of the processor's cache.
void prefetch(const SortEntry& entry) {
  __builtin_prefetch(entry.bytes);
  __builtin_prefetch(entry.bytes + entry.keySize + entry.payloadSize);
}

// Adds the sort's own error behind the cause.
template <class Work>
auto asPartOfTheSort(Work work) {
  try {
    return work();
  } catch (const Failure&) {
    TRACE(TM_ERROR, "Returning error from dam_externalSort()");
    fail(Message::ExternalSort);
  }
}

}  // namespace

void SortEntry::appendRecord(RecordChain& chain, std::string_view key, std::string_view payload) {
  const auto keySize = static_cast<uint32_t>(key.size());
  chain.append(std::string_view(reinterpret_cast<const char*>(&keySize), sizeof keySize), key,
               payload);
}

SortEntry SortEntry::ofRecord(std::string_view record) {
  uint32_t keySize = 0;
  if (record.size() >= sizeof keySize) std::memcpy(&keySize, record.data(), sizeof keySize);
  if (record.size() < sizeof keySize + keySize) fail(Message::CacheChainCorrupted);
  return {record.data() + sizeof keySize, keySize, record.size() - sizeof keySize - keySize};
}

// A heap of the runs by their current entries; of equal ones, the earlier run's comes first.
class ExternalSort::Merge {
 public:
  Merge(const RecordChain& chain, std::span<const Run> runs, const KeyEncoder& keys) : keys_(keys) {
    inputs_.reserve(runs.size());
    for (const Run& run : runs) {
      Input& input = inputs_.emplace_back(Input{{chain, run.start}, run.size, {}});
      if (advance(input)) heap_.push_back(&input);
    }
    for (size_t i = heap_.size(); i-- > 0;) siftDown(i);
  }

  const SortEntry* next() {
    if (std::exchange(started_, true) && !heap_.empty()) {
      if (!advance(*heap_.front())) {
        heap_.front() = heap_.back();
        heap_.pop_back();
      }
      siftDown(0);
    }
    return heap_.empty() ? nullptr : &heap_.front()->entry;
  }

 private:
  struct Input {
    RecordChain::Reader reader;
    size_t unread;
    SortEntry entry;
  };

  static bool advance(Input& input) {
    if (input.unread == 0) return false;
    --input.unread;
    input.entry = SortEntry::ofRecord(input.reader.next().value_or(""));
    return true;
  }

  bool before(const Input* a, const Input* b) const {
    const int order = compareKeys(a->entry, b->entry, keys_);
    return order ? order < 0 : a < b;
  }

  void siftDown(size_t parent) {
    for (size_t child; (child = 2 * parent + 1) < heap_.size(); parent = child) {
      if (child + 1 < heap_.size() && before(heap_[child + 1], heap_[child])) ++child;
      if (!before(heap_[child], heap_[parent])) return;
      std::swap(heap_[parent], heap_[child]);
    }
  }

  const KeyEncoder& keys_;
  std::vector<Input> inputs_;
  std::vector<Input*> heap_;
  bool started_ = false;
};

ExternalSort::ExternalSort(DamStmt& statement, const KeyEncoder& keys, MemoryLimit limit,
                           size_t wanted)
    : statement_(statement), keys_(keys), limit_(limit), wanted_(std::max<size_t>(wanted, 1)) {}

ExternalSort::~ExternalSort() = default;

void ExternalSort::add(std::string_view key, const SqlRow& row, std::span<const int> slots) {
  if (lastWanted_ && keys_.compare(key, *lastWanted_) >= 0) return;
  if (entries_.size() / 2 > std::max(wanted_, kFewWanted)) dropUnwanted();
  if (!entries_.empty() && limit_.reachedBy(entries_.size(), heldBytes_)) writeRun();
  const std::string_view payload = writer_.encode(row, slots);
  const KeyPrefix prefix(key);
  ++size_;
  if (continuesLastRun(prefix, key.size())) {
    writer_.checkFieldLengths();
    lastWritten_ = prefix;
    return asPartOfTheSort([&] { appendToLastRun(key, payload); });
  }
  const size_t size = key.size() + payload.size();
  char* bytes = static_cast<char*>(memory_.allocate(size + 1));
  std::ranges::copy(payload, std::ranges::copy(key, bytes).out);
  if (entries_.size() == entries_.capacity()) reserveEntries();
  entries_.emplace_back(prefix, bytes, key.size(), payload.size());
  heldBytes_ += size + Arena::kAlignment + kBytesPerSorted<SortEntry>;
}

// An equal key that comes later comes behind, so it is as little wanted as a higher one.
void ExternalSort::dropUnwanted() {
  KeySort<SortEntry>(keys_).sort(entries_);
  size_ -= entries_.size() - wanted_;
  entries_.resize(wanted_);
  lastWanted_ = entries_.back().key();
  std::string kept;
  for (const SortEntry& entry : entries_)
    kept.append(entry.bytes, entry.keySize + entry.payloadSize);
  memory_.reset();
  heldBytes_ = 0;
  size_t at = 0;
  for (SortEntry& entry : entries_) {
    const size_t size = entry.keySize + entry.payloadSize;
    char* bytes = static_cast<char*>(memory_.allocate(size + 1));
    kept.copy(bytes, size, std::exchange(at, at + size));
    entry.bytes = bytes;
    heldBytes_ += size + Arena::kAlignment + kBytesPerSorted<SortEntry>;
  }
}

// Doubling would hold the entries twice just when memory is nearly full. So a sort that has used a
// good part of its limit takes room for the rest at once, which costs nothing until it is filled.
void ExternalSort::reserveEntries() {
  constexpr size_t kGoodPart = 16;
  if (!limit_.limitsBytes() || heldBytes_ <= limit_.bytes / kGoodPart) return;
  const size_t expected = limit_.bytes / (heldBytes_ / entries_.size());
  entries_.reserve(expected + expected / 2);  // later records may be shorter
}

// Whether a record can go straight to the end of the last run. It can't while others wait in
// memory: it would overtake one with the same key. An equal prefix proves the order only of a short
// key.
bool ExternalSort::continuesLastRun(KeyPrefix prefix, size_t keySize) const {
  return entries_.empty() && !runs_.empty() && keys_.comparesAsBytes() &&
         (keySize <= KeyPrefix::kBytes ? prefix >= lastWritten_ : prefix > lastWritten_);
}

void ExternalSort::appendToLastRun(std::string_view key, std::string_view payload) {
  statement_.checkAbort();
  SortEntry::appendRecord(*chain_, key, payload);
  ++runs_.back().size;
}

void ExternalSort::writeRun() {
  if (runs_.empty()) {
    TRACE(TM_CALL, "dam_externalSort() called.");
    TRACE(TM_INFORMATION, "Starting external sorting...");
    TRACE(TM_INFORMATION, "Individual block sort started...");
  }
  TRACE(TM_DETAIL, "Sorting Block:%ld. Record Count:%d", runs_.size() + 1, entries_.size());
  writer_.checkFieldLengths();
  KeySort<SortEntry>(keys_).sort(entries_);
  if (!chain_)
    chain_ =
        std::make_unique<RecordChain>(DiskCache::resultFile(statement_.connection), &statement_);
  runs_.push_back({chain_->end(), 0});
  asPartOfTheSort([&] {
    for (size_t i = 0; i < entries_.size(); ++i) {
      if (i + kEntriesAhead < entries_.size()) prefetch(entries_[i + kEntriesAhead]);
      appendToLastRun(entries_[i].key(), entries_[i].payload());
    }
  });
  lastWritten_ = entries_.back().prefix;
  entries_.clear();
  memory_.reset();
  heldBytes_ = 0;
}

// The trace calls a run a bucket, and lists two in a line. Blocks are counted along the chain, and
// one that two runs share counts for both.
void ExternalSort::traceRuns(int pass) const {
  if (!tracing(TM_DETAIL)) return;
  TRACE(TM_DETAIL, "Current pass: %hd", pass);
  TRACE(TM_DETAIL, "No of buckets:%ld", runs_.size());
  const auto start = [&](size_t run) {
    return run < runs_.size() ? std::min(runs_[run].start.block + 1, chain_->blockCount())
                              : chain_->blockCount();
  };
  const auto blocks = [&](size_t run) { return start(run + 1) - start(run) + 1; };
  for (size_t run = 0; run + 1 < runs_.size(); run += 2) {
    TRACE(TM_DETAIL, "No of blocks in Bucket[%ld]:%d Bucket[%ld]: %d", run + 1, blocks(run),
          run + 2, blocks(run + 1));
    TRACE(TM_DETAIL, "Start block nos. Bucket1:%ld Bucket2:%ld", start(run), start(run + 1));
  }
  if (runs_.size() % 2)
    TRACE(TM_DETAIL, "No of blocks in Odd Bucket[%ld]:%d", runs_.size(), blocks(runs_.size() - 1));
}

void ExternalSort::mergeUntilFewRuns() {
  const size_t blockBytes = chain_->blockBytes();
  // Each open run needs one block in memory. With a width of 8, a hundred runs become 13 and then
  // 2, and the third pass is made while the rows are read.
  const size_t width = limit_.limitsBytes()
                           ? std::clamp(limit_.bytes / blockBytes, kFewestOpenRuns, kMostOpenRuns)
                           : kFewestOpenRuns;
  TRACE(TM_INFORMATION, "Merging of disk blocks started...");
  int passes = 1;
  for (size_t merged = width; merged < runs_.size(); merged *= width) ++passes;
  TRACE(TM_INFORMATION, "Total merge passes: %hd", passes);
  // Each pass makes its own output, so there is none yet.
  TRACE(TM_CALL,
        "dam_mergeExternalBlocks(pInHstmtBlock=0x%lx, pOutHstmtBlock=0x0, Total Passes=%d, Total "
        "Buckets=%d).",
        chain_.get(), passes, runs_.size());
  for (int pass = 1; pass < passes; ++pass) {
    traceRuns(pass);
    const auto file = DiskCache::sortFile(statement_.connection, 2 - pass % 2);
    const auto source = std::exchange(chain_, std::make_unique<RecordChain>(file, &statement_));
    const std::vector<Run> runs = std::exchange(runs_, {});
    for (size_t first = 0; first < runs.size(); first += width) {
      Merge merge(*source, {&runs[first], std::min(width, runs.size() - first)}, keys_);
      runs_.push_back({chain_->end(), 0});
      while (const SortEntry* entry = merge.next()) appendToLastRun(entry->key(), entry->payload());
    }
    chain_->finish();
  }
  traceRuns(passes);
  TRACE(TM_INFORMATION, "Final pass started...");
}

void ExternalSort::finish() {
  if (entries_.size() > wanted_) dropUnwanted();
  if (runs_.empty()) return KeySort<SortEntry>(keys_).sort(entries_);
  if (!entries_.empty()) writeRun();
  TRACE(TM_INFORMATION, "Individual block sort ended.");
  entries_ = LargeVector<SortEntry>();
  memory_.release();
  asPartOfTheSort([&] {
    chain_->finish();
    TRACE(TM_DETAIL, "Approx. sort record length %ld", chain_->lastRecordBytes());
    TRACE(TM_DETAIL, "Total sort blocks write: %ld", chain_->blockCount());
    mergeUntilFewRuns();
    merge_ = std::make_unique<Merge>(*chain_, runs_, keys_);
  });
}

// The final pass runs while the rows are read, so it ends only if they all are.
void ExternalSort::endFinalPass() {
  merge_.reset();
  TRACE(TM_DETAIL, "Total sort blocks read: %ld", chain_->blockCount());
  TRACE(TM_INFORMATION, "Final pass ended.");
  TRACE(TM_INFORMATION, "Merging of disk blocks ended.");
  TRACE(TM_INFORMATION, "External sort ended.");
}

const SortEntry* ExternalSort::next() {
  if (merge_) {
    statement_.checkAbort();
    const SortEntry* entry = asPartOfTheSort([&] { return merge_->next(); });
    if (!entry) endFinalPass();
    return entry;
  }
  if (position_ + kEntriesAhead < entries_.size()) prefetch(entries_[position_ + kEntriesAhead]);
  return position_ < entries_.size() ? &entries_[position_++] : nullptr;
}

const SqlRow* RowSorter::next() {
  current_ = sort_.next();
  if (!current_) return nullptr;
  memory_.reset();
  FieldReader(current_->payload(), memory_).decode(slots_, row_->cells());
  return &*row_;
}

}  // namespace engine
