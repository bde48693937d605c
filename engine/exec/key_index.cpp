#include "engine/exec/key_index.h"

#include <sys/random.h>

#include <algorithm>

namespace engine {
namespace {

constexpr size_t kFewestBuckets = 16, kMostSparseBuckets = 8192;
constexpr size_t kTreeNodeBytes = 64;
// So many buckets are asked for before the first is used, and their cache misses overlap.
constexpr uint32_t kBucketsAhead = 16;

// Every hash begins with it. Otherwise a table could be made up whose keys all meet in one bucket.
const uint64_t secret = [] {
  uint64_t number = 0;
  (void)!getrandom(&number, sizeof number, GRND_NONBLOCK);
  return number;
}();

uint64_t mix(uint64_t hash, uint64_t word) {
  const __uint128_t product = static_cast<__uint128_t>(hash ^ word) * 0x9E37'79B9'7F4A'7C15;
  return static_cast<uint64_t>(product >> 64) ^ static_cast<uint64_t>(product);
}

// The key has at least one word. Its last word may overlap the one before.
uint64_t hashOfLong(std::string_view key) {
  const auto wordAt = [&](size_t at) { return platform::loadUnaligned<uint64_t>(&key[at]); };
  const size_t last = key.size() - sizeof(uint64_t);
  uint64_t hash = secret ^ key.size();
  for (size_t at = 0; at < last; at += sizeof(uint64_t)) hash = mix(hash, wordAt(at));
  return mix(hash, wordAt(last));
}

// At most half of them are in use. A small table is kept far emptier: it fits the processor's cache
// anyway, and each collision is a branch that is guessed wrongly.
size_t bucketsFor(size_t keys) {
  return std::bit_ceil(
      std::max(std::clamp(8 * keys, kFewestBuckets, kMostSparseBuckets), 2 * keys));
}

}  // namespace

inline KeyIndex::Key::Key(std::string_view key) {
  if (key.size() < KeyPrefix::kBytes) {
    const KeyPrefix prefix(key);
    first_ = __builtin_bswap64(prefix.high);
    second_ = __builtin_bswap64(prefix.low | key.size());
  } else {
    first_ = std::bit_cast<uint64_t>(key.data());
    second_ = kLong << kLastByteShift | key.size();
  }
}

inline uint32_t KeyIndex::Key::hash() const {
  return static_cast<uint32_t>(isShort() ? mix(mix(secret, first_), second_)
                                         : mix(hashOfLong(view()), 0));
}

inline bool KeyIndex::Key::operator==(const Key& other) const {
  return second_ == other.second_ && (isShort() ? first_ == other.first_ : view() == other.view());
}

inline bool KeyIndex::Key::operator<(const Key& other) const {
  return first_ != other.first_ ? __builtin_bswap64(first_) < __builtin_bswap64(other.first_)
                                : __builtin_bswap64(second_) < __builtin_bswap64(other.second_);
}

// Moves to the first key that is not below `key`, or to the end. False if the walk can't find it.
inline bool KeyIndex::walkTo(const Key& key) {
  if (!key.isShort() || (walked_ > 0 && !(keys_[walked_ - 1] < key))) return false;
  while (walked_ < size() && keys_[walked_] < key) ++walked_;
  return true;
}

inline KeyIndex::Bucket& KeyIndex::bucketOf(const Key& key, uint32_t hash) {
  const size_t mask = buckets_.size() - 1;
  for (size_t i = hash & mask;; i = (i + 1) & mask) {
    Bucket& bucket = buckets_[i];
    if (bucket.number == kAbsent || (bucket.hash == hash && key == keys_[bucket.number]))
      return bucket;
  }
}

uint32_t KeyIndex::findInTree(std::string_view key) const {
  const auto found = tree_.find(key);
  return found == tree_.end() ? kAbsent : found->second;
}

uint32_t KeyIndex::find(std::string_view bytes) {
  if (!encoder_.comparesAsBytes()) return findInTree(bytes);
  const Key key(bytes);
  if (!isHashed()) {
    if (walkTo(key)) return walked_ < size() && key == keys_[walked_] ? walked_ : kAbsent;
    hashAll();
  }
  return bucketOf(key, key.hash()).number;
}

inline uint32_t KeyIndex::keep(const Key& key) {
  const std::string_view bytes = key.view();
  keys_.append(
      key.isShort() ? key : Key({copyBytes(bytes.data(), bytes.size(), longKeys_), bytes.size()}));
  return static_cast<uint32_t>(size() - 1);
}

uint32_t KeyIndex::insert(std::string_view bytes) {
  const Key key(bytes);
  if (!encoder_.comparesAsBytes()) {
    uint32_t number = findInTree(bytes);
    if (number == kAbsent) {
      number = keep(key);
      tree_.emplace(keyAt(number), number);
    }
    return number;
  }
  if (!isHashed()) {
    if (key.isShort()) {
      if (size() == 0 || keys_[size() - 1] < key) return keep(key);
      if (key == keys_[size() - 1]) return static_cast<uint32_t>(size() - 1);
    }
    hashAll();
  }
  const uint32_t hash = key.hash();
  Bucket& bucket = bucketOf(key, hash);
  if (bucket.number != kAbsent) return bucket.number;
  const uint32_t number = keep(key);
  bucket = {hash, number};
  if (bucketsFor(size()) > buckets_.size()) grow();
  return number;
}

inline void KeyIndex::place(Bucket bucket) {
  const size_t mask = buckets_.size() - 1;
  size_t i = bucket.hash & mask;
  while (buckets_[i].number != kAbsent) i = (i + 1) & mask;
  buckets_[i] = bucket;
}

void KeyIndex::hashAll() {
  buckets_.resize(bucketsFor(size()));
  for (uint32_t number = 0; number < size(); ++number) {
    if (number + kBucketsAhead < size())
      __builtin_prefetch(&buckets_[keys_[number + kBucketsAhead].hash() & (buckets_.size() - 1)]);
    place({keys_[number].hash(), number});
  }
}

void KeyIndex::grow() {
  for (const Bucket bucket : std::exchange(buckets_, LargeVector<Bucket>(2 * buckets_.size()))) {
    if (bucket.number != kAbsent) place(bucket);
  }
}

void KeyIndex::clear() {
  tree_.clear();
  keys_.clear();
  buckets_ = decltype(buckets_)();
  longKeys_.release();
  walked_ = 0;
}

size_t KeyIndex::bytes() const {
  const size_t search =
      encoder_.comparesAsBytes() ? bucketsFor(size()) * sizeof(Bucket) : size() * kTreeNodeBytes;
  return longKeys_.reservedBytes() + size() * sizeof(Key) + search;
}

}  // namespace engine
