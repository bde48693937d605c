// Keys, as sorting, grouping, DISTINCT and joins share them.
//
// The values of a key become bytes that compare with memcmp, so that equal keys are equal bytes and
// can be hashed. That is impossible when a provider has its own way to compare texts, or when the
// values of one part may be of different types. Then the bytes are a record of the values, and are
// compared by reading them back. Either way the order is total, with NULL first.
#pragma once

#include <cmath>
#include <optional>
#include <vector>

#include "engine/cache/record.h"
#include "engine/exec/row_stream.h"
#include "engine/types/decimal.h"
#include "platform/bytes.h"

namespace engine {

struct KeyPart {
  int slot;
  XoType type;
  unsigned flags = 0;  // how texts compare
  bool descending = false;
  int places = -1;  // of a decimal: only so many digits behind the point count
  Rounding rounding = Rounding::HalfAwayFromZero;  // to those places
};

// A NUMERIC is shown with its scale, and two rows that look alike must not count as different.
KeyPart asShown(const DamConn& connection, KeyPart part, int scale);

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
  void append(size_t number, const Value& value) {
    const KeyPart& part = parts_[number];
    if (asBytes_ && value.isLiteral() && value.type == part.type && !part.descending) {
      if (isInteger(part.type)) return appendWord(orderedBits(value.integer));
      if (part.type == SQL_DOUBLE) return appendWord(orderedBits(value.real));
    }
    appendAny(number, value);
  }
  std::string_view key() const { return key_.view(); }

 private:
  static constexpr uint64_t kSignBit = uint64_t{1} << 63;

  // A number as bits that are in its order.
  static uint64_t orderedBits(int64_t n) { return static_cast<uint64_t>(n) ^ kSignBit; }
  static uint64_t orderedBits(double x) {
    const uint64_t bits = std::bit_cast<uint64_t>(x == 0 ? 0.0 : x);
    return std::isnan(x) ? UINT64_MAX : bits & kSignBit ? ~bits : bits | kSignBit;
  }

  // The short cut for most keys: a whole part, which is not NULL.
  void appendWord(uint64_t bits) {
    bits = __builtin_bswap64(bits);
    char* part = key_.extend(1 + sizeof bits);
    part[0] = true;
    std::memcpy(part + 1, &bits, sizeof bits);
  }
  void appendAny(size_t number, const Value& value);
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

// The first bytes of a key, filled up with zeros, as numbers that compare as the bytes do.
struct KeyPrefix {
  static constexpr size_t kBytes = 2 * sizeof(uint64_t);

  KeyPrefix() = default;
  explicit KeyPrefix(std::string_view key) {
    const auto wordAt = [&](size_t at) {
      return __builtin_bswap64(platform::loadUnaligned<uint64_t>(&key[at]));
    };
    const auto byteAt = [&](size_t at) {
      return uint64_t{static_cast<uint8_t>(key[at])} << (56 - 8 * at);
    };
    if (key.size() <= sizeof high) {
      for (size_t at = 0; at < key.size(); ++at) high |= byteAt(at);
      return;
    }
    // A number has just been stored as a byte and a word, and a load across both would have to
    // wait.
    const size_t size = std::min(key.size(), kBytes);
    high = byteAt(0) | wordAt(1) >> 8;
    low = wordAt(size - sizeof low) << 8 * (kBytes - size);
  }

  auto operator<=>(const KeyPrefix&) const = default;

  uint64_t high = 0, low = 0;
};

}  // namespace engine
