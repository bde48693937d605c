// On disk an entry is the size of its key in 32 bits, the key, and the payload.
#include "engine/exec/external_sort.h"

#include <algorithm>

#include "engine/base/trace.h"

namespace engine {
namespace {

constexpr size_t kPrefixBytes = 2 * sizeof(uint64_t);
// An entry, and its share of the room that a stable sort borrows.
constexpr size_t kBytesPerEntry = sizeof(SortEntry) * 3 / 2;
constexpr size_t kFewestOpenRuns = 8, kMostOpenRuns = 256;
constexpr size_t kPrefetchDistance = 8;

int compare(const SortEntry& a, const SortEntry& b, const KeyEncoder& keys) {
  if (keys.comparesAsBytes()) {
    if (a.high != b.high) return a.high < b.high ? -1 : 1;
    if (a.low != b.low) return a.low < b.low ? -1 : 1;
    if (a.keySize <= kPrefixBytes) return 0;  // no key is the beginning of another
  }
  return keys.compare(a.key(), b.key());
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

SortEntry::SortEntry(const char* bytes, size_t keySize, size_t payloadSize)
    : bytes(bytes),
      keySize(static_cast<uint32_t>(keySize)),
      payloadSize(static_cast<uint32_t>(payloadSize)) {
  uint64_t prefix[2] = {};
  if (keySize >= kPrefixBytes) {
    std::memcpy(prefix, bytes, kPrefixBytes);
  } else {
    std::copy_n(bytes, keySize, reinterpret_cast<char*>(prefix));
  }
  high = __builtin_bswap64(prefix[0]);
  low = __builtin_bswap64(prefix[1]);
}

std::string_view SortEntry::toRecord(ByteBuffer& buffer) const {
  buffer.clear();
  buffer.put(keySize);
  buffer.append({bytes, size_t{keySize} + payloadSize});
  return buffer.view();
}

SortEntry SortEntry::ofRecord(std::string_view record) {
  uint32_t keySize = 0;
  if (record.size() >= sizeof keySize) std::memcpy(&keySize, record.data(), sizeof keySize);
  if (record.size() < sizeof keySize + keySize) fail(Message::CacheChainCorrupted);
  return {record.data() + sizeof keySize, keySize, record.size() - sizeof keySize - keySize};
}

void sortEntries(LargeVector<SortEntry>& entries, const KeyEncoder& keys) {
  TRACE(TM_CALL, "dam_sort_result() called.");
  TRACE(TM_PROVIDER_RESULT, "dam_sort_result() Sorting %d rows.", entries.size());
  const auto less = [&](const SortEntry& a, const SortEntry& b) { return compare(a, b, keys) < 0; };
  if (!std::ranges::is_sorted(entries, less)) std::ranges::stable_sort(entries, less);
  TRACE(TM_PROVIDER_RESULT, "dam_sort_result() Sorting %d rows completed.", entries.size());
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
    const int order = compare(a->entry, b->entry, keys_);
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

ExternalSort::ExternalSort(DamStmt& statement, const KeyEncoder& keys, MemoryLimit limit)
    : statement_(statement), keys_(keys), limit_(limit) {}

ExternalSort::~ExternalSort() = default;

void ExternalSort::add(std::string_view key, const SqlRow& row, std::span<const int> slots) {
  if (limit_.reachedBy(entries_.size(), heldBytes_)) writeRun();
  const std::string_view payload = writer_.encode(row, slots);
  const size_t size = key.size() + payload.size();
  char* bytes = static_cast<char*>(memory_.allocate(size + 1));
  std::ranges::copy(payload, std::ranges::copy(key, bytes).out);
  entries_.emplace_back(bytes, key.size(), payload.size());
  heldBytes_ += size + Arena::kAlignment + kBytesPerEntry;
  ++size_;
}

void ExternalSort::appendToLastRun(const SortEntry& entry) {
  statement_.checkAbort();
  chain_->append(entry.toRecord(record_));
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
  sortEntries(entries_, keys_);
  if (!chain_)
    chain_ =
        std::make_unique<RecordChain>(DiskCache::resultFile(statement_.connection), &statement_);
  runs_.push_back({chain_->end(), 0});
  asPartOfTheSort([&] {
    for (size_t i = 0; i < entries_.size(); ++i) {
      if (i + kPrefetchDistance < entries_.size()) {
        __builtin_prefetch(entries_[i + kPrefetchDistance].bytes);
      }
      appendToLastRun(entries_[i]);
    }
  });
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
      while (const SortEntry* entry = merge.next()) appendToLastRun(*entry);
    }
    chain_->finish();
  }
  traceRuns(passes);
  TRACE(TM_INFORMATION, "Final pass started...");
}

void ExternalSort::finish() {
  if (runs_.empty()) return sortEntries(entries_, keys_);
  writeRun();
  TRACE(TM_INFORMATION, "Individual block sort ended.");
  entries_ = LargeVector<SortEntry>();
  memory_.release();
  asPartOfTheSort([&] {
    chain_->finish();
    TRACE(TM_DETAIL, "Approx. sort record length %ld", record_.view().size());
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
  if (position_ + kPrefetchDistance < entries_.size()) {
    __builtin_prefetch(entries_[position_ + kPrefetchDistance].bytes);
  }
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
