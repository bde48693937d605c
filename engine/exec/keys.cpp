// A part is a byte that tells NULL from a value, and then the value with its most significant byte
// first and in such a form that no value is the beginning of another. Descending inverts all of it.
#include "engine/exec/keys.h"

#include <cmath>

#include "engine/base/strings.h"
#include "engine/types/compare.h"
#include "engine/types/conversion.h"
#include "engine/types/decimal.h"
#include "platform/text.h"

namespace engine {
namespace {

constexpr uint64_t kSignBit = uint64_t{1} << 63;
constexpr size_t kFirstBuckets = 16;
constexpr size_t kTreeNodeBytes = 64;

bool hasByteForm(const KeyPart& part) {
  if (isText(part.type)) return !stringFunctionsReplaced();
  return isNumber(part.type) || isDateTime(part.type) || isBinary(part.type);
}

void putSigned(ByteBuffer& key, int32_t n) {
  key.put(__builtin_bswap32(static_cast<uint32_t>(n) ^ 0x8000'0000));
}

void invertFrom(ByteBuffer& key, size_t start) {
  for (size_t i = start; i < key.size(); ++i) key.data()[i] = static_cast<char>(~key.data()[i]);
}

void appendFloating(ByteBuffer& key, double x) {
  const uint64_t bits = std::bit_cast<uint64_t>(x == 0 ? 0.0 : x);
  key.put(__builtin_bswap64(std::isnan(x)     ? UINT64_MAX
                            : bits & kSignBit ? ~bits
                                              : bits | kSignBit));
}

void appendDecimal(ByteBuffer& key, const DecimalDigits& number) {
  key.put<uint8_t>(number.size() == 0 ? 1 : number.negative ? 0 : 2);
  if (number.size() == 0) return;
  const size_t start = key.size();
  putSigned(key, number.magnitude);
  key.append(number.head);
  key.append(number.tail);
  key.put('\0');
  if (number.negative) invertFrom(key, start);
}

void appendDateTime(ByteBuffer& key, const SqlDateTime& t, XoType type) {
  if (type != SQL_TIME) putSigned(key, (t.year * 16 + t.month) * 32 + t.day);
  if (type != SQL_DATE) putSigned(key, (t.hour * 64 + t.minute) * 64 + t.second);
  if (type == SQL_TIMESTAMP) putSigned(key, t.fraction);
}

template <class Text>
Text significantPart(Text text, unsigned flags) {
  return flags & kCompareIgnoresBlanks ? text.substr(0, text.find_last_not_of(' ') + 1) : text;
}

// Lower-case UTF-8 is in the order of lower-case code points.
void appendText(ByteBuffer& key, const Value& value, unsigned flags) {
  if (!isWideText(value.type)) {
    const std::string_view text = significantPart(value.text(), flags);
    char* target = key.extend(text.size() + 1);
    *(flags & kCompareIgnoresCase
          ? std::ranges::transform(text, target, platform::asciiLower<char>).out
          : std::ranges::copy(text, target).out) = '\0';
    return;
  }
  const std::u16string_view text = significantPart(value.wideText(), flags);
  if (flags & kCompareIgnoresCase) {
    key.append(platform::toUtf8(platform::toLower(text)));
  } else {
    for (const char16_t unit : text) key.put(__builtin_bswap16(unit));
  }
  key.put(u'\0');
}

uint32_t hashOf(std::string_view key) {
  const auto mix = [](uint64_t hash, uint64_t word) {
    const __uint128_t product = static_cast<__uint128_t>(hash ^ word) * 0x9E37'79B9'7F4A'7C15;
    return static_cast<uint64_t>(product >> 64) ^ static_cast<uint64_t>(product);
  };
  uint64_t hash = key.size(), word = 0;
  // From the end, where a number has just been stored in one piece: a load across two fresh stores
  // would have to wait for both.
  for (; key.size() >= sizeof word; key.remove_suffix(sizeof word)) {
    std::memcpy(&word, key.end() - sizeof word, sizeof word);
    hash = mix(hash, word);
  }
  word = 1;
  for (const char byte : key) word = word << 8 | static_cast<uint8_t>(byte);
  return static_cast<uint32_t>(mix(mix(hash, word), 0));
}

}  // namespace

bool encodeAlike(XoType a, XoType b) {
  if (a == b) return true;
  for (const auto family : {isInteger, isFloating, isDecimal, isNarrowText, isWideText, isBinary}) {
    if (family(a)) return family(b);
  }
  return false;
}

KeyEncoder::KeyEncoder(std::vector<KeyPart> parts)
    : parts_(std::move(parts)), asBytes_(std::ranges::all_of(parts_, hasByteForm)) {}

void KeyEncoder::append(size_t number, const Value& value) {
  const KeyPart& part = parts_[number];
  if (part.places >= 0 && value.isLiteral() && isDecimal(value.type) &&
      DecimalDigits(value.text()).places() > part.places) [[unlikely]] {
    const Arena::Scope scope(scratch_);
    return append(number, dam_cvrtNumStr(value, part.places, scratch_));
  }
  if (!asBytes_) return writer_.appendField(key_, number, value);
  const size_t start = key_.size();
  const bool null = value.isNull() || value.isEmpty();
  key_.put(!null);
  if (value.isLiteral() && value.type == part.type) {
    appendLiteral(part, value);
  } else if (!null) {
    const Arena::Scope scope(scratch_);
    const bool alike = encodeAlike(value.type, part.type);
    appendLiteral(part, flatten(alike ? value : convert(value, part.type, scratch_), scratch_));
  }
  if (part.descending) invertFrom(key_, start);
}

void KeyEncoder::appendLiteral(const KeyPart& part, const Value& value) {
  if (isInteger(part.type)) {
    key_.put(__builtin_bswap64(static_cast<uint64_t>(value.integer) ^ kSignBit));
  } else if (isFloating(part.type)) {
    appendFloating(key_, value.floating());
  } else if (isText(part.type)) {
    appendText(key_, value, part.flags);
  } else if (isDecimal(part.type)) {
    appendDecimal(key_, DecimalDigits(value.text()));
  } else if (isDateTime(part.type)) {
    appendDateTime(key_, *value.dateTime, part.type);
  } else {
    putSigned(key_, value.length);
    key_.append(value.text());
  }
}

int KeyEncoder::compareRecords(std::string_view a, std::string_view b) const {
  const Arena::Scope scope(scratch_);
  FieldReader left(a, scratch_), right(b, scratch_);
  for (const KeyPart& part : parts_) {
    const Value x = left.nextField(), y = right.nextField();
    const bool noX = x.isNull() || x.isEmpty(), noY = y.isNull() || y.isEmpty();
    const int order = noX || noY ? noY - noX : compareValues(x, y, part.flags);
    if (order) return (order < 0) != part.descending ? -1 : 1;
  }
  return 0;
}

size_t KeyIndex::bucketOf(std::string_view key, uint32_t hash) const {
  const size_t mask = buckets_.size() - 1;
  for (size_t i = hash & mask;; i = (i + 1) & mask) {
    const Bucket& bucket = buckets_[i];
    if (bucket.number == kAbsent || (bucket.hash == hash && keys_[bucket.number] == key)) return i;
  }
}

uint32_t KeyIndex::find(std::string_view key) const {
  if (keys_.empty()) return kAbsent;
  if (encoder_.comparesAsBytes()) return buckets_[bucketOf(key, hashOf(key))].number;
  const auto found = tree_.find(key);
  return found == tree_.end() ? kAbsent : found->second;
}

uint32_t KeyIndex::keep(std::string_view key) {
  char* copy = static_cast<char*>(memory_.allocate(key.size()));
  std::ranges::copy(key, copy);
  keys_.emplace_back(copy, key.size());
  return static_cast<uint32_t>(keys_.size() - 1);
}

uint32_t KeyIndex::insert(std::string_view key) {
  if (!encoder_.comparesAsBytes()) {
    uint32_t number = find(key);
    if (number == kAbsent) {
      number = keep(key);
      tree_.emplace(keys_.back(), number);
    }
    return number;
  }
  if (2 * keys_.size() >= buckets_.size()) grow();
  const uint32_t hash = hashOf(key);
  Bucket& bucket = buckets_[bucketOf(key, hash)];
  if (bucket.number == kAbsent) bucket = {hash, keep(key)};
  return bucket.number;
}

void KeyIndex::grow() {
  const LargeVector<Bucket> old =
      std::exchange(buckets_, LargeVector<Bucket>(std::max(kFirstBuckets, 2 * buckets_.size())));
  const size_t mask = buckets_.size() - 1;
  for (const Bucket& bucket : old) {
    if (bucket.number == kAbsent) continue;
    size_t i = bucket.hash & mask;
    while (buckets_[i].number != kAbsent) i = (i + 1) & mask;
    buckets_[i] = bucket;
  }
}

void KeyIndex::clear() {
  tree_.clear();
  keys_ = decltype(keys_)();
  buckets_ = decltype(buckets_)();
  memory_.release();
}

size_t KeyIndex::bytes() const {
  return memory_.reservedBytes() + keys_.size() * sizeof(std::string_view) +
         buckets_.size() * sizeof(Bucket) + tree_.size() * kTreeNodeBytes;
}

}  // namespace engine
