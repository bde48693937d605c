// Keys, as sorting, grouping, DISTINCT and joins share them.
//
// The values of a key become bytes that compare with memcmp, so that equal keys are equal bytes and
// can be hashed. That is impossible when a provider has its own way to compare texts, or when the
// values of one part may be of different types. Then the bytes are a record of the values, and are
// compared by reading them back. Either way the order is total, with NULL first.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "engine/cache/record.h"
#include "engine/exec/row_stream.h"
#include "engine/types/large_blocks.h"

namespace engine {

struct KeyPart {
  int slot;
  XoType type;
  unsigned flags = 0;  // how texts compare
  bool descending = false;
  int places = -1;  // of a decimal: only so many digits behind the point count
};

class KeyEncoder {
 public:
  explicit KeyEncoder(std::vector<KeyPart> parts);
  // A copy has the same parts and its own buffer.
  KeyEncoder(const KeyEncoder& other) : KeyEncoder(other.parts_) {}

  const std::vector<KeyPart>& parts() const { return parts_; }
  bool comparesAsBytes() const { return asBytes_; }
  int compare(std::string_view a, std::string_view b) const {
    return asBytes_ ? a.compare(b) : compareRecords(a, b);
  }

  // Valid until the next key is begun.
  std::string_view keyOf(const SqlRow& row) {
    begin();
    for (size_t i = 0; i < parts_.size(); ++i) append(i, row.read(parts_[i].slot));
    return key();
  }
  // The same part by part. Fails for a value that can't be converted to its part's type.
  void begin() { key_.clear(); }
  void append(size_t part, const Value& value);
  std::string_view key() const { return key_.view(); }

 private:
  void appendLiteral(const KeyPart& part, const Value& value);
  int compareRecords(std::string_view a, std::string_view b) const;

  const std::vector<KeyPart> parts_;
  const bool asBytes_;
  ByteBuffer key_;
  FieldWriter writer_;
  mutable Arena scratch_;
};

// Whether the bytes of a key treat values of these two types alike.
bool encodeAlike(XoType a, XoType b);

// Numbers distinct keys from 0, in the order of their arrival: a hash table, or a search tree for
// keys that don't compare as bytes.
class KeyIndex {
 public:
  static constexpr uint32_t kAbsent = UINT32_MAX;

  explicit KeyIndex(const KeyEncoder& encoder) : encoder_(encoder), tree_(Less{&encoder}) {}

  uint32_t find(std::string_view key) const;
  // The key's number, which is the former size() if the key is new.
  uint32_t insert(std::string_view key);
  void clear();

  size_t size() const { return keys_.size(); }
  std::string_view keyAt(uint32_t number) const { return keys_[number]; }
  size_t bytes() const;

 private:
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

  size_t bucketOf(std::string_view key, uint32_t hash) const;
  void grow();
  uint32_t keep(std::string_view key);

  const KeyEncoder& encoder_;
  Arena memory_;
  LargeVector<std::string_view> keys_;
  LargeVector<Bucket> buckets_;  // a power of two, at most half full
  std::map<std::string_view, uint32_t, Less> tree_;
};

}  // namespace engine
