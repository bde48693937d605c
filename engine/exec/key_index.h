// Numbers distinct keys from 0, in the order of their arrival, and finds them again.
//
// Tables are often in the order of their key, and a large hash table misses the processor's cache
// with every key. So nothing is hashed for as long as keys arrive in ascending order and are asked
// for in ascending order: a new key goes to the end, and a search walks on from where the last one
// stopped. With the keys 10, 20, 30, the searches for 20, 20, 25 and 30 take two steps in all. A
// search for 10 after these makes the hash table, which serves from then on.
//
// Keys that don't compare as bytes are in a search tree.
#pragma once

#include <map>

#include "engine/exec/keys.h"
#include "engine/types/large_blocks.h"

namespace engine {

class KeyIndex {
 public:
  static constexpr uint32_t kAbsent = UINT32_MAX;

  explicit KeyIndex(const KeyEncoder& encoder) : encoder_(encoder), tree_(Less{&encoder}) {}

  uint32_t find(std::string_view key);
  // The key's number, which is the former size() if the key is new.
  uint32_t insert(std::string_view key);
  void clear();

  size_t size() const { return keys_.size(); }
  // Valid until `clear`.
  std::string_view keyAt(uint32_t number) const { return keys_[number].view(); }
  // With the hash table, even if that has not been needed yet.
  size_t bytes() const;

 private:
  // A key in two words, so that the usual ones are compared without following a pointer. A short
  // key is its bytes, zeros, and its size in the last byte. A long one is its address and its size,
  // with kLong in the last byte.
  class Key {
   public:
    // A long key is not copied.
    explicit Key(std::string_view key);

    bool isShort() const { return second_ >> kLastByteShift != kLong; }
    std::string_view view() const;
    uint32_t hash() const;
    bool operator==(const Key& other) const;
    // Of two short keys.
    bool operator<(const Key& other) const;

   private:
    static constexpr uint64_t kLong = 0xFF, kLastByteShift = 56;
    uint64_t first_, second_;
  };
  struct Bucket {
    uint32_t hash = 0;
    uint32_t number = kAbsent;
  };
  struct Less {
    const KeyEncoder* encoder;
    bool operator()(std::string_view a, std::string_view b) const {
      return encoder->compare(a, b) < 0;
    }
  };

  bool isHashed() const { return !buckets_.empty(); }
  bool walkTo(const Key& key);
  Bucket& bucketOf(const Key& key, uint32_t hash);
  void place(Bucket bucket);
  void hashAll();
  void grow();
  uint32_t keep(const Key& key);
  uint32_t findInTree(std::string_view key) const;

  const KeyEncoder& encoder_;
  SegmentedVector<Key> keys_;
  Arena longKeys_;
  uint32_t walked_ = 0;          // the keys before this one are below the last one asked for
  LargeVector<Bucket> buckets_;  // none, or a power of two
  std::map<std::string_view, uint32_t, Less> tree_;
};

inline std::string_view KeyIndex::Key::view() const {
  if (isShort()) return {reinterpret_cast<const char*>(this), second_ >> kLastByteShift};
  return {std::bit_cast<const char*>(first_), static_cast<uint32_t>(second_)};
}

}  // namespace engine
