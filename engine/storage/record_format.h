// One line of a data or schema file:
//
//   !"1","say ""when""",""
//
// A status character ("#" for a deleted record, anything else for a live one), then the fields in
// double quotes, with commas between them and inner quotes doubled. An empty field is NULL. Text is
// UTF-8, and nothing can stand for a line feed.
#pragma once

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

inline constexpr char kLiveRecord = '!';
inline constexpr char kDeletedRecord = '#';
inline constexpr size_t kMaxRecordBytes = 10239;
inline constexpr size_t kMaxFieldBytes = 2048;  // between the quotes
inline constexpr size_t kMaxWideUnits = 254;

// A field as it lies in its line, without the outer quotes.
struct RawField {
  const char* start;
  uint32_t size;
  bool hasQuotes;  // doubled ones

  std::string_view raw() const { return {start, size}; }
  // The value: the field itself, or a copy in `buffer`, which must have room for `size` bytes.
  std::string_view unquoted(char* buffer) const;
};

// Finds the fields of a line in place, and no further than it is asked to.
class RecordFields {
 public:
  static constexpr size_t kWindowBytes = 64;

  explicit RecordFields(size_t fieldCount) : fields_(fieldCount) {}

  // `line` must not be empty.
  void start(std::string_view line) {
    next_ = line.data() + 1;
    end_ = line.data() + line.size();
    found_ = 0;
  }

  // Null when the line has no such field, or is malformed up to it. `number` is below the count.
  [[gnu::always_inline]] const RawField* find(size_t number) {
    while (found_ <= number)
      if (!findNext()) return nullptr;
    return &fields_[number];
  }

  // Does the work of `find` for the first `count` fields beforehand, several times as fast. It
  // stops at a field that is malformed, has quotes inside or is longer than a window. The line's
  // end must be followed by its line end, and a whole window must be readable from there.
  void findAhead(size_t count) {
    while (found_ < count && findInWindow(count)) continue;
  }

  // Whether the line is well-formed to its end and has at least the fields counted.
  bool isComplete();

 private:
  // A bit for each byte of a window that is a quote.
  static uint64_t quotesIn(const char* window) {
    uint64_t quotes = 0;
#ifdef __SSE2__
#pragma GCC unroll 4
    for (size_t at = 0; at < kWindowBytes; at += sizeof(__m128i)) {
      const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(window + at));
      const unsigned some = _mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('"')));
      quotes |= uint64_t{some} << at;
    }
#else
    for (size_t at = 0; at < kWindowBytes; ++at) quotes |= uint64_t{window[at] == '"'} << at;
#endif
    return quotes;
  }

  // Each field uses up the two lowest bits of the quotes. False if not even one was found.
  bool findInWindow(size_t count) {
    const char *const window = next_, *const end = end_, *next = next_;
    RawField *field = fields_.data() + found_, *const wantedEnd = fields_.data() + count;
    for (uint64_t quotes = quotesIn(window); field != wantedEnd && *next == '"'; ++field) {
      quotes &= quotes - 1;
      if (!quotes) break;
      const char* const after = window + std::countr_zero(quotes) + 1;
      quotes &= quotes - 1;
      if (after > end || (*after != ',' && after != end)) break;
      *field = {next + 1, static_cast<uint32_t>(after - next - 2), false};
      next = after + (after != end);
    }
    found_ = field - fields_.data();
    next_ = next;
    return next != window;
  }

  // Fields are short, so this beats a call to memchr.
  static const char* findQuote(const char* at, const char* end) {
    constexpr uint64_t kOnes = 0x0101010101010101, kHighBits = kOnes << 7;
    for (uint64_t word; end - at >= 8; at += 8) {
      std::memcpy(&word, at, sizeof word);
      word ^= kOnes * '"';
      if (const uint64_t zeros = (word - kOnes) & ~word & kHighBits)
        return at + std::countr_zero(zeros) / 8;
    }
    while (at != end && *at != '"') ++at;
    return at;
  }

  bool readField(RawField& field) {
    if (next_ == end_ || *next_ != '"') return false;
    const char* start = next_ + 1;
    bool hasQuotes = false;
    const char* quote = findQuote(start, end_);
    for (; end_ - quote >= 2 && quote[1] == '"'; quote = findQuote(quote + 2, end_))
      hasQuotes = true;
    if (quote == end_) return false;
    const bool isLast = quote + 1 == end_;
    if (!isLast && quote[1] != ',') return false;
    next_ = isLast ? end_ : quote + 2;
    field = {start, static_cast<uint32_t>(quote - start), hasQuotes};
    return true;
  }

  [[gnu::noinline]] bool findNext() { return readField(fields_[found_]) && ++found_; }

  std::vector<RawField> fields_;
  size_t found_ = 0;
  const char* next_ = nullptr;
  const char* end_ = nullptr;
};

// Builds a live record. It fails for whatever could not be read back.
class RecordBuilder {
 public:
  void clear() {
    line_.assign(1, kLiveRecord);
    count_ = 0;
  }
  // A line feed is refused, and then the column named, or else numbered.
  void add(std::string_view value, std::u16string_view column = {});
  void add(std::u16string_view value, std::u16string_view column = {});
  void add(int value) { add(std::to_string(value)); }
  // Takes over one field or several, with their quotes, from another line.
  void addRaw(std::string_view fields);

  std::string_view line() const;

 private:
  std::string line_{kLiveRecord};
  size_t count_ = 0;
};

// makeRecord(u"EMP", "", 4)
template <class... Values>
std::string makeRecord(const Values&... values) {
  RecordBuilder builder;
  (builder.add(values), ...);
  return std::string(builder.line());
}

}  // namespace engine
